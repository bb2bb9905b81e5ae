// Triangular solves on one thread against the BLAS underneath.

#include "blas/kernels.hpp"
#include "platform/core/reference/blas.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// Times in-place triangular solves through our xtrsm and through the reference, for both sides,
// both triangles and a transposed case. Here the four reference routines are joined into one
// callable, so that one closure maker can pass the same arguments to either side. Both overwrite
// the same b, and a run goes on from the solution of the last.
constexpr detail::kernel_family<nuq_ref_strsm, nuq_ref_dtrsm, nuq_ref_ctrsm, nuq_ref_ztrsm> reference;

template <class T>
void trsm(benchmark::State& state, const char* side, const char* uplo, const char* trans) {
  const index_t order = state.range(0), others = state.range(1);
  const index_t m = *side == 'L' ? order : others, n = *side == 'L' ? others : order;
  // Entries off the diagonal are 0.1 / order, so those of a row add up to less than 0.1 against a
  // diagonal of 1. One solve thus changes b little.
  std::vector<T> a(order * order, T(0.1) / T(order)), b(m * n, T{1});
  // Steps of order + 1 go down the diagonal: 0, 5, 10 and 15 for order 4. The solve is not unit
  // and divides by these entries, so they must not be zero.
  for (index_t i = 0; i < order; ++i) a[i * (order + 1)] = 1;
  const T one = 1;
  const auto solve = [&](const auto& routine) {
    return [&] { routine(side, uplo, trans, "N", &m, &n, &one, a.data(), &order, b.data(), &m); };
  };
  compare_kernels(state, static_cast<double>(order) * order * others * (is_complex<T> ? 4 : 1), solve(xtrsm), solve(reference));
}

void sizes(benchmark::internal::Benchmark* benchmark) {
  for (const index_t order : {4, 16, 32, 64, 128, 256, 1000}) benchmark->Args({order, order});
  // Shapes that are not square: a few right-hand sides, and many for a small triangle.
  benchmark->Args({64, 1})->Args({64, 4})->Args({32, 1000});
  in_turns(benchmark);
}
constexpr auto *strsm = trsm<float>, *dtrsm = trsm<double>, *ztrsm = trsm<cdouble>;
BENCHMARK_CAPTURE(dtrsm, LLN, "L", "L", "N")->Apply(sizes);
BENCHMARK_CAPTURE(dtrsm, LUN, "L", "U", "N")->Apply(sizes);
BENCHMARK_CAPTURE(dtrsm, RLT, "R", "L", "T")->Apply(sizes);
BENCHMARK_CAPTURE(strsm, LLN, "L", "L", "N")->Apply(sizes);
BENCHMARK_CAPTURE(ztrsm, LLN, "L", "L", "N")->Apply(sizes);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
