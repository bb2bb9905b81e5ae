// A graph's matrix times a dense vector against GraphBLAS, on 2^18 vertices of which a third have no edges. "kernel" is our
// call on one thread.

#include <benchmark/benchmark.h>

#if __has_include(<GraphBLAS.h>)

#include "graph/graphblas.hpp"
#include "graph/record.hpp"
#include "threading/local_threads.hpp"

namespace nuq::bench {
namespace {

// Times products of a graph's matrix with a full vector, with the matrix on the left or on the
// right, under three semirings. The benchmarks share one graph, which is built on the first call
// and kept for the life of the process. A benchmark makes its own vectors and hands compare our
// call with the asked threads, our call on one thread, and a builder that sets up equal operands
// in GraphBLAS and returns a closure with the product alone.
const rmat_graph& graph() {
  static const rmat_graph graph(18);
  return graph;
}

// One semiring under our number and under the library's name, with the element type of the
// operands told in both ways. The two halves must agree, or the sides would work on different
// types.
struct semiring_pair {
  std::uint32_t ours;
  std::uint32_t type;
  const char *reference, *reference_type;
};
constexpr semiring_pair plus_times{NUQ_GRAPH_PLUS_TIMES_FP32, 3, "GrB_PLUS_TIMES_SEMIRING_FP32", "GrB_FP32"};
constexpr semiring_pair min_plus{NUQ_GRAPH_MIN_PLUS_INT32, 1, "GrB_MIN_PLUS_SEMIRING_INT32", "GrB_INT32"};
constexpr semiring_pair any_second{NUQ_GRAPH_ANY_SECOND_INT32, 1, "GxB_ANY_SECOND_INT32", "GrB_INT32"};

void dense_product(benchmark::State& state, semiring_pair ring, bool by_columns) {
  const int threads = static_cast<int>(state.range(0));
  const std::int64_t n = graph().n;
  // Float copies of the integer weights and vector, which the semiring of type 3 takes; the
  // integer ones take the 32-bit arrays.
  std::vector<float> real(graph().value.begin(), graph().value.end()), real_x(n);
  std::vector<std::int32_t> whole_x(n);
  // Values run from 0 to 96 and start over, so entry 97 is 0 and entry 100 is 3. Such small whole
  // numbers are exact as floats, so both element types see the same vector.
  for (std::int64_t i = 0; i < n; ++i) whole_x[i] = i % 97, real_x[i] = static_cast<float>(whole_x[i]);

  nuq_graph_matrix_t a;
  nuq_graph_vector_t x, y;
  nuq_graph_matrix_create_internal(&a);
  nuq_graph_vector_create_internal(&x);
  nuq_graph_vector_create_internal(&y);
  // The set calls take plain void pointers, while the graph is const, so constness has to be cast
  // away.
  const auto address = [](const auto& array) { return const_cast<void*>(static_cast<const void*>(array.data())); };
  nuq_graph_matrix_set_csr_internal(a, n, n, address(graph().pointer), 2, address(graph().index), 1,
                                    ring.type == 3 ? address(real) : address(graph().value), ring.type);
  nuq_graph_vector_set_dense_internal(x, n, ring.type == 3 ? address(real_x) : address(whole_x), ring.type);
  const auto ours = [&](int count) {
    const local_threads use(count);
    // The output is reset before each product, so that a turn does not start from the result of
    // the last one.
    nuq_graph_vector_set_to_default_thr(y, 0);
    // Any status but zero ends the benchmark with an error instead of a time for a product that
    // was not made.
    if (by_columns ? nuq_graph_vxm_internal(y, nullptr, 0, ring.ours, x, a, nullptr, 0, 0)
                   : nuq_graph_mxv_internal(y, nullptr, 0, ring.ours, a, x, nullptr, 0, 0))
      state.SkipWithError("our product failed");
  };
  compare(
      state, [&] { ours(threads); }, [&] { ours(1); },
      [&] {
        const graphblas library(threads);
        GrB_Matrix matrix = library.matrix(graph(), ring.reference_type);
        GrB_Vector from = nullptr, to = nullptr;
        for (GrB_Vector* v : {&from, &to})
          library.call<decltype(GrB_Vector_new)>("GrB_Vector_new", v, library.object<GrB_Type>(ring.reference_type), n);
        // The integer setter serves the float vector too, as GraphBLAS casts the value to the
        // vector's own type.
        for (std::int64_t i = 0; i < n; ++i)
          library.call<decltype(GrB_Vector_setElement_INT32)>("GrB_Vector_setElement_INT32", from, whole_x[i], i);
        // Elements set one by one may still be pending. They are put in place here, or the first
        // product would pay for it.
        library.call<decltype(GrB_Vector_wait)>("GrB_Vector_wait", from, GrB_MATERIALIZE);
        const GrB_Semiring semiring = library.object<GrB_Semiring>(ring.reference);
        // Copies the handles, not the objects behind them, so the turns write into the same vector
        // again and again.
        return [=] {
          if (by_columns)
            library.call<decltype(GrB_vxm)>("GrB_vxm", to, nullptr, nullptr, semiring, from, matrix, nullptr);
          else
            library.call<decltype(GrB_mxv)>("GrB_mxv", to, nullptr, nullptr, semiring, matrix, from, nullptr);
          library.call<decltype(GrB_Vector_wait)>("GrB_Vector_wait", to, GrB_MATERIALIZE);
        };
      });
  state.counters["threads"] = threads;
  nuq_graph_matrix_destroy_internal(&a);
  nuq_graph_vector_destroy_internal(&x);
  nuq_graph_vector_destroy_internal(&y);
}

// The argument is the number of threads, read as range(0).
void counts(benchmark::internal::Benchmark* benchmark) { benchmark->Arg(1)->Arg(8)->Apply(in_turns); }

BENCHMARK_CAPTURE(dense_product, plus_times_rows, plus_times, false)->Apply(counts);
BENCHMARK_CAPTURE(dense_product, plus_times_columns, plus_times, true)->Apply(counts);
BENCHMARK_CAPTURE(dense_product, min_plus_rows, min_plus, false)->Apply(counts);
BENCHMARK_CAPTURE(dense_product, min_plus_columns, min_plus, true)->Apply(counts);
BENCHMARK_CAPTURE(dense_product, any_second_rows, any_second, false)->Apply(counts);
BENCHMARK_CAPTURE(dense_product, any_second_columns, any_second, true)->Apply(counts);

}  // namespace
}  // namespace nuq::bench

#endif

BENCHMARK_MAIN();
