// Products of two matrices against GraphBLAS: counting triangles on 2^18 vertices, as a masked product, and all paths of length
// two on a smaller graph. "kernel" is our call on one thread.

#include <benchmark/benchmark.h>

#if __has_include(<GraphBLAS.h>)

#include "graph/graphblas.hpp"
#include "graph/record.hpp"
#include "threading/local_threads.hpp"

namespace nuq::bench {
namespace {

// Times products of two sparse matrices. For triangles, the strictly lower half of a graph is
// multiplied with itself under its own pattern as mask; for paths of length two, a whole graph is
// squared without a mask. The half keeps the edges whose column is below their row, gives them the
// value 1 and leaves columns in their old order. our_matrix wraps either graph in our type, and
// the reference side builds the same matrix in GraphBLAS before it returns the closure with the
// product.
rmat_graph lower_half(const rmat_graph& graph) {
  // Scale 0 without edges gives the smallest graph the constructor can make, whose fields are then
  // replaced.
  rmat_graph lower(0, 0);
  lower.n = graph.n;
  lower.pointer = {0};
  lower.index.clear();
  lower.value.clear();
  for (std::int64_t row = 0; row < graph.n; ++row) {
    for (std::int64_t j = graph.pointer[row]; j < graph.pointer[row + 1]; ++j)
      if (graph.index[j] < row) {
        lower.index.push_back(graph.index[j]);
        lower.value.push_back(1);
      }
    // Written for empty rows too, so that there are n + 1 pointers in the end. Row 0 has no column
    // below it, so the pointers start with 0, 0.
    lower.pointer.push_back(static_cast<std::int64_t>(lower.index.size()));
  }
  return lower;
}

// Owns one of our matrices, made from a graph's arrays with the values either as they are or as
// floats. It keeps a reference to the graph, which must therefore outlive it; a temporary graph
// would not do.
struct our_matrix {
  our_matrix(const rmat_graph& graph, bool real) : graph(graph), values(graph.value.begin(), graph.value.end()) {
    nuq_graph_matrix_create_internal(&a);
    const auto address = [](const auto& array) { return const_cast<void*>(static_cast<const void*>(array.data())); };
    // The last code has to fit the values passed: 3 for the float copy, 1 for the 32-bit integers.
    nuq_graph_matrix_set_csr_internal(a, graph.n, graph.n, address(graph.pointer), 2, address(graph.index), 1,
                                      real ? address(values) : address(graph.value), real ? 3 : 1);
  }
  ~our_matrix() { nuq_graph_matrix_destroy_internal(&a); }

  const rmat_graph& graph;
  std::vector<float> values;
  nuq_graph_matrix_t a = nullptr;
};

// C<L> = L L' counts, for each edge, the vertices that both its ends know. As dot products or, in the reference, by rows.
void triangles(benchmark::State& state, bool by_rows) {
  const int threads = static_cast<int>(state.range(0));
  // The full graph is a temporary that is gone after this line; the half has arrays of its own.
  // The argument is the scale, so 14 means 16384 vertices.
  const rmat_graph lower = lower_half(rmat_graph(static_cast<int>(state.range(1))));
  const our_matrix l(lower, false);
  nuq_graph_matrix_t c = nullptr;
  nuq_graph_matrix_create_internal(&c);
  nuq_graph_descriptor words{0, 1, 0, 8, 0, 0};
  const auto ours = [&](int count) {
    const local_threads use(count);
    // The matrix is mask and both inputs at once, so counts are made just for pairs that are
    // edges. The output is a matrix of its own and is used again in the next turn.
    if (nuq_graph_mxm_internal(c, l.a, 0, NUQ_GRAPH_PLUS_PAIR_INT64, l.a, l.a, &words, 0, 0)) state.SkipWithError("failed");
  };
  compare(
      state, [&] { ours(threads); }, [&] { ours(1); },
      [&] {
        const graphblas library(threads);
        const GrB_Matrix a = library.matrix(lower, "GrB_INT64");
        GrB_Matrix b = nullptr, count = nullptr;
        for (GrB_Matrix* m : {&b, &count})
          library.call<decltype(GrB_Matrix_new)>("GrB_Matrix_new", m, library.object<GrB_Type>("GrB_INT64"), lower.n, lower.n);
        // The transpose is made ahead, outside the returned closure, so that its cost stays out of
        // the turns. It is used for the product by rows; the other form passes L twice and has the
        // descriptor transpose the second.
        library.call<decltype(GrB_transpose)>("GrB_transpose", b, nullptr, nullptr, a, nullptr);
        library.call<decltype(GrB_Matrix_wait)>("GrB_Matrix_wait", b, GrB_MATERIALIZE);
        return [=] {
          // Structural mask; with the second input transposed the library takes dot products.
          library.call<decltype(GrB_mxm)>("GrB_mxm", count, a, nullptr, library.object<GrB_Semiring>("GxB_PLUS_PAIR_INT64"), a,
                                          by_rows ? b : a,
                                          library.object<GrB_Descriptor>(by_rows ? "GrB_DESC_S" : "GrB_DESC_ST1"));
          library.call<decltype(GrB_Matrix_wait)>("GrB_Matrix_wait", count, GrB_MATERIALIZE);
        };
      });
  state.counters["threads"] = threads;
  nuq_graph_matrix_destroy_internal(&c);
}
// The reference takes seconds for the large graph.
void once(benchmark::internal::Benchmark* benchmark) {
  // Used in place of in_turns for the large inputs: one iteration, with the time taken by hand as
  // compare reports it.
  benchmark->UseManualTime()->Iterations(1)->Unit(benchmark::kMicrosecond);
}
// The arguments are threads and scale, so the small form has 2^14 vertices and the large one 2^18.
BENCHMARK_CAPTURE(triangles, dot, false)->Args({1, 14})->Args({8, 14})->Apply(in_turns);
BENCHMARK_CAPTURE(triangles, rows, true)->Args({1, 14})->Args({8, 14})->Apply(in_turns);
BENCHMARK_CAPTURE(triangles, large_dot, false)->Args({1, 18})->Args({8, 18})->Apply(once);
BENCHMARK_CAPTURE(triangles, large_rows, true)->Args({1, 18})->Args({8, 18})->Apply(once);

// Multiplies a graph's matrix with itself as floats. The arguments are threads, scale and edges
// drawn per vertex.
void square(benchmark::State& state) {
  const int threads = static_cast<int>(state.range(0));
  const rmat_graph graph(static_cast<int>(state.range(1)), state.range(2));
  const our_matrix a(graph, true);
  nuq_graph_matrix_t c = nullptr;
  nuq_graph_matrix_create_internal(&c);
  const auto ours = [&](int count) {
    const local_threads use(count);
    // There is no mask, so the product keeps whatever entries it finds, which can be many more
    // than the graph has edges.
    if (nuq_graph_mxm_internal(c, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_FP32, a.a, a.a, nullptr, 0, 0))
      state.SkipWithError("failed");
  };
  compare(
      state, [&] { ours(threads); }, [&] { ours(1); },
      [&] {
        const graphblas library(threads);
        const GrB_Matrix m = library.matrix(graph, "GrB_FP32");
        // The reference makes and frees its product in each turn, while ours writes into the same
        // c again.
        return [=, n = graph.n] {
          GrB_Matrix product = nullptr;
          library.call<decltype(GrB_Matrix_new)>("GrB_Matrix_new", &product, library.object<GrB_Type>("GrB_FP32"), n, n);
          library.call<decltype(GrB_mxm)>("GrB_mxm", product, nullptr, nullptr,
                                          library.object<GrB_Semiring>("GrB_PLUS_TIMES_SEMIRING_FP32"), m, m, nullptr);
          library.call<decltype(GrB_Matrix_wait)>("GrB_Matrix_wait", product, GrB_MATERIALIZE);
          library.call<decltype(GrB_Matrix_free)>("GrB_Matrix_free", &product);
        };
      });
  state.counters["threads"] = threads;
  // The number of entries in our product, which must be read before c is destroyed below.
  state.counters["entries"] = static_cast<double>(c->nnz);
  nuq_graph_matrix_destroy_internal(&c);
}
// Here {1, 12, 8} is one thread on 4096 vertices with 32768 edges drawn, before duplicates are
// dropped.
BENCHMARK(square)->Args({1, 12, 8})->Args({8, 12, 8})->Apply(in_turns);
BENCHMARK(square)->Args({1, 15, 16})->Args({8, 15, 16})->Apply(once);

}  // namespace
}  // namespace nuq::bench

#endif

BENCHMARK_MAIN();
