// Triangular products and solves against a threaded product of as many operations and against as many threads of the reference.

#include "blas/drivers.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

using reference_trmm = void(const char*, const char*, const char*, const char*, int*, int*, double*, double*, int*, double*,
                            int*);

// With zeros beside a unit diagonal, B stays as it is, however often it is multiplied.
template <class Ours>
void triangular(benchmark::State& state, const Ours& ours, const char* reference, const char* side, const char* trans) {
  index_t order = state.range(0), others = state.range(1), half = order / 2;
  int threads = static_cast<int>(state.range(2));
  index_t m = *side == 'L' ? order : others, n = *side == 'L' ? others : order;
  int order32 = static_cast<int>(order), m32 = static_cast<int>(m), n32 = static_cast<int>(n);
  double one = 1, zero = 0;
  std::vector<double> a(order * order), b(m * n, 1), c(m * n);
  nuq_serv_domain_set_num_threads(threads, NUQ_DOMAIN_BLAS);
  compare(
      state, [&] { ours(side, "L", trans, "U", &m, &n, &one, a.data(), &order, b.data(), &m); },
      [&] {
        if (*side == 'L')
          driver::gemm("N", "N", &m, &n, &half, &one, a.data(), &m, b.data(), &half, &zero, c.data(), &m);
        else
          driver::gemm("N", "N", &m, &n, &half, &one, b.data(), &m, a.data(), &half, &zero, c.data(), &m);
      },
      [&](const reference_library& library) {
        library.get<void(int)>("openblas_set_num_threads")(threads);
        return [&, side, trans, routine = library.get<reference_trmm>(reference)] {
          routine(side, "L", trans, "U", &m32, &n32, &one, a.data(), &order32, b.data(), &m32);
        };
      });
  state.counters["gflops"] = 1e-3 * static_cast<double>(order) * static_cast<double>(m * n) / state.counters["us"];
  state.counters["of_gemm"] = state.counters["times_kernel"];
  state.counters.erase("times_kernel");
}

void dtrmm(benchmark::State& state, const char* side, const char* trans) {
  triangular(state, driver::trmm, "dtrmm_", side, trans);
}
void dtrsm(benchmark::State& state, const char* side, const char* trans) {
  triangular(state, driver::trsm, "dtrsm_", side, trans);
}

// Order of A, lines of B across it, threads. Quick rows come first; the largest would take half a minute on one thread.
void shapes(benchmark::internal::Benchmark* benchmark) {
  for (const std::vector<int64_t>& shape : {std::vector<int64_t>{64, 4000}, {200, 200}, {1000, 1000}, {4000, 64}, {4000, 300}})
    for (int64_t threads : {1, 8}) benchmark->Args({shape[0], shape[1], threads});
  benchmark->Args({4000, 4000, 8});
  in_turns(benchmark);
  benchmark->Iterations(5);
}
BENCHMARK_CAPTURE(dtrmm, left, "L", "N")->Apply(shapes);
BENCHMARK_CAPTURE(dtrmm, right, "R", "N")->Apply(shapes);
BENCHMARK_CAPTURE(dtrsm, left, "L", "N")->Apply(shapes);
BENCHMARK_CAPTURE(dtrsm, right, "R", "N")->Apply(shapes);
BENCHMARK_CAPTURE(dtrmm, left_transposed, "L", "T")->Apply(shapes);
BENCHMARK_CAPTURE(dtrsm, left_transposed, "L", "T")->Apply(shapes);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
