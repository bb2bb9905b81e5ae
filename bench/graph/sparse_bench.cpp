// A graph's matrix times a sparse vector against GrB_vxm, and breadth-first searches, on 2^18 vertices of which a third have no
// edges. "kernel" is our call on one thread.

#include <benchmark/benchmark.h>

#if __has_include(<GraphBLAS.h>)

#include "graph/graphblas.hpp"
#include "graph/record.hpp"
#include "threading/local_threads.hpp"

namespace nuq::bench {
namespace {

// Times a graph's matrix with a sparse vector, and whole breadth-first searches made of such
// products. The benchmarks share one graph, built on the first call, but each has its own
// our_graph with a matrix and three vectors. The products use vectors of a fixed number of entries
// spread over the vertices. A search keeps a front of vertices just found and an array of levels
// that also serves as mask, and repeats a product until the front is empty.
const rmat_graph& graph() {
  static const rmat_graph graph(18);
  return graph;
}
void* address(const auto& array) { return const_cast<void*>(static_cast<const void*>(array.data())); }

// One semiring under our number and the library's name. No element type is needed, as the products
// below take 32-bit integers on both sides.
struct semiring_pair {
  std::uint32_t ours;
  const char* reference;
};
constexpr semiring_pair plus_times{NUQ_GRAPH_PLUS_TIMES_INT32, "GrB_PLUS_TIMES_SEMIRING_INT32"};
constexpr semiring_pair min_plus{NUQ_GRAPH_MIN_PLUS_INT32, "GrB_MIN_PLUS_SEMIRING_INT32"};
constexpr semiring_pair any_pair{NUQ_GRAPH_ANY_PAIR_BOOL, "GxB_ANY_PAIR_BOOL"};

// Owns the matrix by rows and the vectors for input, output and mask. A benchmark makes its own,
// so a column form added for one search is not there for the next.
struct our_graph {
  our_graph() {
    nuq_graph_matrix_create_internal(&a);
    nuq_graph_matrix_set_csr_internal(a, graph().n, graph().n, address(graph().pointer), 2, address(graph().index), 1,
                                      address(graph().value), 1);
    for (auto* v : {&x, &y, &mask}) nuq_graph_vector_create_internal(v);
  }
  ~our_graph() {
    nuq_graph_matrix_destroy_internal(&a);
    for (auto* v : {&x, &y, &mask}) nuq_graph_vector_destroy_internal(v);
  }
  nuq_graph_matrix_t a;
  nuq_graph_vector_t x, y, mask;
};

void sparse_product(benchmark::State& state, semiring_pair ring) {
  const int threads = static_cast<int>(state.range(0));
  const std::int64_t n = graph().n, entries = state.range(1);
  std::vector<std::int32_t> at(entries), values(entries);
  // Spreads the entries evenly: of 2^18 vertices, 1000 entries take 0, 262, 524 and so on. The
  // places rise and stay distinct as long as there are no more entries than vertices. The product
  // e * n goes past 32 bits for 30000 entries, so e has to be 64 bits wide.
  for (std::int64_t e = 0; e < entries; ++e) at[e] = static_cast<std::int32_t>(e * n / entries), values[e] = e % 97;
  our_graph g;
  nuq_graph_vector_set_sparse_internal(g.x, n, entries, at.data(), 1, values.data(), 1);
  const auto ours = [&](int count) {
    const local_threads use(count);
    // Resets the output, so that the product does not start from what the last turn left in it.
    nuq_graph_vector_set_to_default_thr(g.y, 0);
    if (nuq_graph_vxm_internal(g.y, nullptr, 0, ring.ours, g.x, g.a, nullptr, 0, 0)) state.SkipWithError("failed");
  };
  compare(
      state, [&] { ours(threads); }, [&] { ours(1); },
      [&] {
        const graphblas library(threads);
        const GrB_Matrix matrix = library.matrix(graph(), "GrB_INT32");
        GrB_Vector from = nullptr, to = nullptr;
        library.call<decltype(GrB_Vector_new)>("GrB_Vector_new", &from, library.object<GrB_Type>("GrB_INT32"), n);
        library.call<decltype(GrB_Vector_new)>("GrB_Vector_new", &to, library.object<GrB_Type>("GrB_INT32"), n);
        for (std::int64_t e = 0; e < entries; ++e)
          library.call<decltype(GrB_Vector_setElement_INT32)>("GrB_Vector_setElement_INT32", from, values[e], at[e]);
        // Puts the elements set above in place before the first turn, which would otherwise pay
        // for it.
        library.call<decltype(GrB_Vector_wait)>("GrB_Vector_wait", from, GrB_MATERIALIZE);
        const GrB_Semiring semiring = library.object<GrB_Semiring>(ring.reference);
        return [=] {
          library.call<decltype(GrB_vxm)>("GrB_vxm", to, nullptr, nullptr, semiring, from, matrix, nullptr);
          // Ends work that the nonblocking library may have put off, so that it counts in this
          // turn.
          library.call<decltype(GrB_Vector_wait)>("GrB_Vector_wait", to, GrB_MATERIALIZE);
        };
      });
  state.counters["threads"] = threads;
}
// Six pairs, each of two thread counts with each of three numbers of entries.
void sizes(benchmark::internal::Benchmark* benchmark) {
  for (int threads : {1, 8})
    for (int entries : {10, 1000, 30000}) benchmark->Args({threads, entries});
  benchmark->Apply(in_turns);
}
BENCHMARK_CAPTURE(sparse_product, plus_times, plus_times)->Apply(sizes);
BENCHMARK_CAPTURE(sparse_product, min_plus, min_plus)->Apply(sizes);
BENCHMARK_CAPTURE(sparse_product, any_pair, any_pair)->Apply(sizes);

// From the vertex with the most edges, by products outside the mask of vertices already found. With the matrix by columns too,
// levels with many vertices look at the vertices not found yet, instead of the edges.
void search(benchmark::State& state) {
  const int threads = static_cast<int>(state.range(0));
  const std::int64_t n = graph().n;
  our_graph g;
  // The column form is made once before any turn, so its cost is not part of the search.
  if (state.range(1) != 0) nuq_graph_create_transposed_format_thr(g.a, 0, 0, 0);
  std::vector<std::int32_t> level(n);
  // Each bit of an edge's start is 0 with a chance of 0.76, so vertex 0 is the likeliest start of
  // all.
  std::int32_t source = 0;
  unsigned char yes = 1;
  const nuq_graph_descriptor words{0, 4, 9, 0, 0, 0};
  const auto ours = [&](int count) {
    const local_threads use(count);
    // Level 0 means not found yet. Without this, the levels of the last turn would mask the
    // vertices of this one.
    std::fill(level.begin(), level.end(), 0);
    nuq_graph_vector_set_to_default_thr(g.x, 0);
    nuq_graph_vector_set_sparse_internal(g.x, n, 1, &source, 1, &yes, 0);
    // The mask is given the storage of level once. The loop marks vertices by writing to that
    // array and does not set the mask again, so level must not be resized during a search.
    nuq_graph_vector_set_dense_internal(g.mask, n, level.data(), 1);
    // The source gets level 1 and its neighbours level 2. The loop ends when a product finds no
    // new vertex.
    for (std::int32_t depth = 1; g.x->nnz > 0; ++depth) {
      // The front is marked before the product, so that its own vertices already count as found
      // and cannot come back.
      for (std::int64_t k = 0; k < g.x->nnz; ++k) level[static_cast<std::int32_t*>(g.x->indices)[k]] = depth;
      nuq_graph_descriptor d = words;
      // The front is both input and output: the vertices found now replace those they were found
      // from.
      if (nuq_graph_mxv_internal(g.x, g.mask, 0, NUQ_GRAPH_ANY_PAIR_BOOL, g.a, g.x, &d, 0, 0)) {
        state.SkipWithError("failed");
        // A failed product may leave the front as it was, and the loop would then not end.
        break;
      }
    }
  };
  compare(
      state, [&] { ours(threads); }, [&] { ours(1); },
      [&] {
        const graphblas library(threads);
        const GrB_Matrix matrix = library.matrix(graph(), "GrB_INT32");
        return [=] {
          GrB_Vector front = nullptr, found = nullptr;
          library.call<decltype(GrB_Vector_new)>("GrB_Vector_new", &front, library.object<GrB_Type>("GrB_BOOL"), n);
          library.call<decltype(GrB_Vector_new)>("GrB_Vector_new", &found, library.object<GrB_Type>("GrB_INT32"), n);
          library.call<decltype(GrB_Vector_setElement_BOOL)>("GrB_Vector_setElement_BOOL", front, true, 0);
          // The front starts with the source alone.
          GrB_Index count = 1;
          for (std::int32_t depth = 1; count > 0; ++depth) {
            // Writes the depth at the places where the front has entries, whatever their values,
            // since the mask is structural. GrB_ALL is a variable that holds a pointer, so it is
            // looked up and read through once.
            library.call<decltype(GrB_Vector_assign_INT32)>("GrB_Vector_assign_INT32", found, front, nullptr, depth,
                                                            *library.get<const GrB_Index*>("GrB_ALL"), n,
                                                            library.object<GrB_Descriptor>("GrB_DESC_S"));
            // The descriptor replaces the front and takes the complement of the found vertices'
            // pattern, so that just new vertices remain.
            library.call<decltype(GrB_vxm)>("GrB_vxm", front, found, nullptr, library.object<GrB_Semiring>("GxB_ANY_PAIR_BOOL"),
                                            front, matrix, library.object<GrB_Descriptor>("GrB_DESC_RSC"));
            // Asking for the count also makes the library finish the product, so no wait is needed
            // here.
            library.call<decltype(GrB_Vector_nvals)>("GrB_Vector_nvals", &count, front);
          }
          library.call<decltype(GrB_Vector_free)>("GrB_Vector_free", &front);
          library.call<decltype(GrB_Vector_free)>("GrB_Vector_free", &found);
        };
      });
  state.counters["threads"] = threads;
}
// Four runs: 1 and 8 threads, each with the rows alone and with both forms.
BENCHMARK(search)->ArgNames({"threads", "both_halves"})->ArgsProduct({{1, 8}, {0, 1}})->Apply(in_turns);

}  // namespace
}  // namespace nuq::bench

#endif

BENCHMARK_MAIN();
