// Packed panels of the engine's shapes against an ordinary product of the same shape, both on one thread. In the second form
// the panels are packed each time, as by a thread that shares them with nobody.

#include "blas/gemm/engine/records.hpp"
#include "blas/kernels.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// Times the engine's multiply on packed panels against xgemm on the same matrices. The setup goes
// step by step, as each part feeds the next: parameters and views, the thread map, the kernel
// info, and then one buffer for each operand, which is described before it is allocated and
// allocated before it is packed. With with_packing, both panels are packed again in each run;
// otherwise the packing done before the comparison serves for the whole of it.
template <class T, bool with_packing>
void panels(benchmark::State& state) {
  const index_t m = state.range(0), n = state.range(1), k = 256;
  const std::vector<T> a(m * k, T{1}), b(k * n, T{1});
  std::vector<T> c(m * n, T{1});
  const T one = 1;
  const index_t zero = 0;
  const auto params = make_gemm_params<T>("N", "N", one, one, op_general);
  const blas_matrix view_a = make_matrix("N", m, k, a.data(), m), view_b = make_matrix("N", k, n, b.data(), k);
  const blas_matrix view_c = make_matrix(nullptr, m, n, c.data(), m);
  const thread_info thread{};
  kernel_info<T> info{};
  // The map has to be filled first, since the kernel info and the buffers are set up from it.
  engine_stubs<T>::map_thread(&thread, &info.map);
  engine_stubs<T>::initialize_kernel_info(&params, &view_a, &view_b, &view_c, &info.map, &info);
  buffer_info panel_a, panel_b;
  for (buffer_info* buffer : {&panel_a, &panel_b}) {
    engine_stubs<T>::initialize_buffers(&view_a, &view_b, &info.map, buffer);
    buffer->kind = buffer == &panel_a ? buffer_panel_a : buffer_panel_b;
    // The block is as large as the whole matrix, so that one multiply covers the full product
    // without loops around it.
    buffer->mb = m;
    buffer->nb = n;
    buffer->allocate(buffer);
  }
  panel_a.packed_a.cols = m;
  panel_b.packed_b.cols = n;
  const auto pack = [&] {
    info.pack_a(&view_a, &panel_a.packed_a, &one, &zero, nullptr);
    info.pack_b(&view_b, &panel_b.packed_b, &one, &zero, nullptr);
  };
  pack();
  // A multiplication and an addition for each of m * n * k steps, and four times that for complex
  // numbers. For 1000 by 125 real entries with k = 256 that makes 64 million.
  compare_kernels(
      state, 2.0 * m * n * k * (is_complex<T> ? 4 : 1),
      [&] {
        if (with_packing) pack();
        // Both sides add to the same c. As a and b are all ones, a real run raises each entry by
        // k, that is 256, in exact arithmetic.
        info.multiply(&one, &panel_a.packed_a, &panel_b.packed_b, &one, &view_c, nullptr, nullptr);
      },
      [&] { xgemm("N", "N", &m, &n, &k, &one, a.data(), &m, b.data(), &k, &one, c.data(), &m); });
  // The buffers are freed by their own release function, after the last run that reads them.
  panel_a.release(&panel_a);
  panel_b.release(&panel_b);
}

void shapes(benchmark::internal::Benchmark* benchmark) {
  benchmark->Args({1000, 125})->Args({1000, 500})->Args({3000, 500});
  in_turns(benchmark);
}
BENCHMARK(panels<float, false>)->Apply(shapes);
BENCHMARK(panels<double, false>)->Apply(shapes);
BENCHMARK(panels<cdouble, false>)->Apply(shapes);
BENCHMARK(panels<float, true>)->Apply(shapes);
BENCHMARK(panels<double, true>)->Apply(shapes);
BENCHMARK(panels<cdouble, true>)->Apply(shapes);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
