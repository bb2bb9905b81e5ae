// Triangular products with a few columns or rows on one thread against the BLAS underneath.

#include "blas/kernels.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// Times in-place products of a triangular matrix with a narrow one, from the left or the right,
// through our xtrmm and the reference routine. Both get the same arguments from one closure maker
// and overwrite the same b, which needs no restoring between runs.
template <class T>
void trmm(benchmark::State& state, const char* side, const char* trans) {
  const index_t order = state.range(0), others = state.range(1);
  // The triangle's order is the side of b that it multiplies. Order 256 with 4 others makes b 256
  // by 4 from the left and 4 by 256 from the right.
  const index_t m = *side == 'L' ? order : others, n = *side == 'L' ? others : order;
  // The triangle holds zeros and is passed as unit, so its diagonal counts as ones without being
  // read. It acts as the identity, and b stays all ones however often it is multiplied.
  std::vector<T> a(order * order), b(m * n, T{1});
  const T one = 1;
  const auto multiply = [&](const auto& routine) {
    return [&] { routine(side, "L", trans, "U", &m, &n, &one, a.data(), &order, b.data(), &m); };
  };
  compare_kernels(state, static_cast<double>(order) * order * others * (is_complex<T> ? 4 : 1), multiply(xtrmm),
                  multiply(reference::trmm));
}

void sizes(benchmark::internal::Benchmark* benchmark) {
  for (const index_t order : {256, 1000, 4000})
    for (const index_t others : {4, 8, 16}) benchmark->Args({order, others});
  in_turns(benchmark);
}
// Plain names for the instances, since the macros below build the benchmarks' names from them.
constexpr auto *strmm = trmm<float>, *dtrmm = trmm<double>, *ctrmm = trmm<cfloat>, *ztrmm = trmm<cdouble>;
BENCHMARK_CAPTURE(dtrmm, LN, "L", "N")->Apply(sizes);
BENCHMARK_CAPTURE(dtrmm, RN, "R", "N")->Apply(sizes);
BENCHMARK_CAPTURE(dtrmm, LT, "L", "T")->Apply(sizes);
BENCHMARK_CAPTURE(strmm, LN, "L", "N")->Apply(sizes);
BENCHMARK_CAPTURE(ctrmm, LN, "L", "N")->Apply(sizes);
BENCHMARK_CAPTURE(ztrmm, LN, "L", "N")->Apply(sizes);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
