// Columns made from rows against GrB_transpose, on a graph of 2^18 vertices. "kernel" is our call on one thread.

#include <benchmark/benchmark.h>

#if __has_include(<GraphBLAS.h>)

#include "graph/graphblas.hpp"
#include "graph/record.hpp"
#include "threading/local_threads.hpp"

namespace nuq::bench {
namespace {

// Times how our matrix gets its column form from rows, next to a GraphBLAS transpose of the same
// graph. Our turn resets the matrix and hands over the rows again before it asks for the columns,
// so it starts from rows alone. The reference builds its rows once, outside the returned closure,
// and that closure makes, fills and frees a new matrix in each turn.
void conversion(benchmark::State& state) {
  const int threads = static_cast<int>(state.range(0));
  rmat_graph graph(18, state.range(1));
  nuq_graph_matrix_t a;
  nuq_graph_matrix_create_internal(&a);
  const auto ours = [&](int count) {
    const local_threads use(count);
    nuq_graph_matrix_set_to_default_thr(a, 0);
    // The codes go with the element types: 2 with the 64-bit row pointers, 1 with the 32-bit
    // column indices and values.
    nuq_graph_matrix_set_csr_internal(a, graph.n, graph.n, graph.pointer.data(), 2, graph.index.data(), 1, graph.value.data(),
                                      1);
    if (nuq_graph_create_transposed_format_thr(a, 0, 0, 0)) state.SkipWithError("our conversion failed");
  };
  compare(
      state, [&] { ours(threads); }, [&] { ours(1); },
      [&] {
        const graphblas library(threads);
        const GrB_Matrix rows = library.matrix(graph, "GrB_INT32");
        return [=, n = graph.n] {
          GrB_Matrix columns = nullptr;
          library.call<decltype(GrB_Matrix_new)>("GrB_Matrix_new", &columns, library.object<GrB_Type>("GrB_INT32"), n, n);
          library.call<decltype(GrB_transpose)>("GrB_transpose", columns, nullptr, nullptr, rows, nullptr);
          // The library runs in nonblocking mode and may put work off, so without this wait the
          // transpose could end outside the turn.
          library.call<decltype(GrB_Matrix_wait)>("GrB_Matrix_wait", columns, GrB_MATERIALIZE);
          library.call<decltype(GrB_Matrix_free)>("GrB_Matrix_free", &columns);
        };
      });
  state.counters["threads"] = threads;
  nuq_graph_matrix_destroy_internal(&a);
}
// The arguments are threads, then edges drawn per vertex, 32 or 2.
BENCHMARK(conversion)->Args({1, 32})->Args({8, 32})->Args({1, 2})->Args({8, 2})->Apply(in_turns);

}  // namespace
}  // namespace nuq::bench

#endif

BENCHMARK_MAIN();
