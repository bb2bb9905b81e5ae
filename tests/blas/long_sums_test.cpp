/*
 * Checks that single precision kernels do not lose small terms in long sums. A float cannot hold
 * 2^24 + 1 and rounds it back to 2^24, so a running sum that has met one large term ignores each 1
 * added to it singly. Each case reaches the same sum through another routine, from sums of
 * magnitudes to matrix products, and compares it with the exact value. A second test does so for a
 * batch of small products stored in lanes.
 */
#include <functional>
#include <numeric>

#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "support/numbers.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

template <class T>
class LongSums : public testing::Test {};
using single_types = testing::Types<float, cfloat>;
TYPED_TEST_SUITE(LongSums, single_types);

// The first terms are 2^24, enough of them for every running sum that a kernel may have side by side, and the others 1: added
// to the former, they would vanish.
TYPED_TEST(LongSums, KeepSmallTerms) {
  using T = TypeParam;
  // More threads would shorten the running sums and make the test easier to pass.
  const with_threads count(1);
  const index_t n = 1 << 19, large = 64, one = 1, two = 2, half = n / 2, columns = 3;
  const T unit = 1, zero = 0;
  const auto with_large = [=](float value, index_t width) {
    std::vector<T> values(n * width, T{1});
    // With a width of 3 this fills the first 64 columns of a matrix of 3 rows, so each row starts
    // with 64 large elements.
    std::fill_n(values.begin(), large * width, T{value});
    return values;
  };
  // Roots are 2^12 because the products square them: 2^12 * 2^12 = 2^24.
  const auto terms = with_large(0x1p24F, 1), roots = with_large(0x1p12F, 1), rows = with_large(0x1p12F, columns);
  std::vector<T> side_by_side;  // the rows, transposed
  // In the transposed form each column needs its own large elements at the top, so the vector is
  // repeated instead of being filled with a larger width.
  for (index_t j = 0; j < columns; ++j) side_by_side.insert(side_by_side.end(), roots.begin(), roots.end());
  std::vector<index_t> indices(n);
  // The stored-element routines count from 1.
  std::iota(indices.begin(), indices.end(), 1);

  T result[columns * columns];
  const struct {
    const char* name;
    index_t step;
    std::function<T()> sum;
  } cases[] = {
      {"magnitudes", one, [&] { return T{driver::asum(&n, terms.data(), &one)}; }},
      {"every second magnitude", two, [&] { return T{driver::asum(&half, terms.data(), &two)}; }},
      {"dot product", one,
       [&] {
         if constexpr (is_complex<T>)
           driver::dotc(result, &n, roots.data(), &one, roots.data(), &one);
         else
           *result = driver::dot(&n, roots.data(), &one, roots.data(), &one);
         return *result;
       }},
      {"dot product on a caller's own threads", one,
       [&] {
         // There is none of complex numbers: the last result stays.
         if constexpr (!is_complex<T>) *result = nuq_blas_sdot_direct(&n, roots.data(), &one, roots.data(), &one);
         return *result;
       }},
      {"dot product of stored elements", one,
       [&] {
         if constexpr (is_complex<T>)
           nuq_blas_cdotui(result, &n, roots.data(), indices.data(), roots.data());
         else
           *result = nuq_blas_sdoti(&n, roots.data(), indices.data(), roots.data());
         return *result;
       }},
      {"one row times a vector", one,
       [&] {
         // The comma discards the call's value and returns the single result.
         return driver::gemv("N", &one, &n, &unit, roots.data(), &one, roots.data(), &one, &zero, result, &one), *result;
       }},
      {"rows times a vector", one,
       [&] {
         driver::gemv("N", &columns, &n, &unit, rows.data(), &columns, roots.data(), &one, &zero, result, &one);
         // The last of the three results; a kernel may treat rows or columns left over from its
         // block size by other code.
         return result[columns - 1];
       }},
      {"columns times a vector", one,
       [&] {
         driver::gemv("T", &n, &columns, &unit, side_by_side.data(), &n, roots.data(), &one, &zero, result, &one);
         return result[columns - 1];
       }},
      {"columns times columns", one,
       [&] {
         driver::gemm("T", "N", &columns, &columns, &n, &unit, side_by_side.data(), &n, side_by_side.data(), &n, &zero, result,
                      &columns);
         return result[columns * columns - 1];
       }},
      {"rows times rows", one,
       [&] {
         driver::gemm("N", "T", &columns, &columns, &n, &unit, rows.data(), &columns, rows.data(), &columns, &zero, result,
                      &columns);
         return result[columns * columns - 1];
       }},
  };
  for (const auto& c : cases) {
    // The 64 large terms and 524224 ones add up to 1074266048. The ones are about 4.9e-4 of that,
    // ten times the tolerance, so losing them fails. Every second element has half of both kinds,
    // hence the division by the step.
    const double expected = (large * (0x1p24 - 1) + static_cast<double>(n)) / static_cast<double>(c.step);
    EXPECT_NEAR(std::real(c.sum()) / expected, 1, 5e-5) << c.name;
  }
}

TEST(LongSumsOfManyMatrices, KeepSmallTerms) {
  constexpr int by_columns = 102, plain = 111, short_vectors = 181, lanes = 4;
  const index_t n = 1 << 17;
  std::vector<float> roots(n * lanes, 1);
  // The lanes are interleaved, so the first four elements are the first term of each of the four
  // products.
  std::fill_n(roots.begin(), lanes, 0x1p12F);
  float results[lanes];
  nuq_blas_sgemm_compact(by_columns, plain, plain, 1, 1, n, 1, roots.data(), 1, roots.data(), n, 0, results, 1, short_vectors,
                         lanes);
  // The 131071 ones are about 0.8 percent of the sum, against a tolerance of 0.2 percent.
  for (const float result : results) EXPECT_NEAR(result / (0x1p24 + n - 1), 1, 2e-3);
}

}  // namespace
}  // namespace nuq::test
