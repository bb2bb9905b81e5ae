/*
 * Checks ev and gv on chains by counting instead of by comparing with another solver. A chain_case
 * gives ties and masses, chain makes the tridiagonal matrix and the diagonal masses of them, and
 * chain::below counts the eigenvalues under a number. The test asks for up to four values at
 * either end, shows by two counts that each has its right place among the n, and then that the
 * vectors are orthogonal with respect to the masses.
 */
#include "sparse_handle/support/dense_eigen.hpp"
#include "support/switches.hpp"

// Chains of points, of which a sequence of pivots tells exactly how many eigenvalues lie below a number: free ones, in several
// parts, with ties and masses of very different sizes.
namespace nuq::test {
namespace {

constexpr nuq_sparse_descriptor upper{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT};

struct chain_case {
  const char* name;
  double (*tie)(index_t i, index_t n);   // between points i and i + 1
  double (*mass)(index_t i, index_t n);  // none: of one matrix
  // May be negative, which makes the lowest eigenvalues negative too.
  double held = 0;                       // what each point has besides
};
double one(index_t, index_t) { return 1; }
double tiny_between(index_t i, index_t) { return i % 2 ? 1e-12 : 1; }
double heavy_ends(index_t i, index_t n) { return i == 0 || i + 1 == n ? 1e4 : 1; }
double halves(index_t i, index_t n) { return i + 1 == n / 2 ? 0 : 1; }
// Without n > 2 the remainder would be one by 0. For n = 6 the ties after points 1 and 3 are
// missing, which leaves three pairs; n = 17 splits into 5, 5, 5 and 2.
double thirds(index_t i, index_t n) { return n > 2 && (i + 1) % (n / 3) == 0 ? 0 : 1e6; }
double uneven(index_t i, index_t) { return i % 3 ? 1 : 1e-5; }
// Goes up to 1e11, at i = 5 for example, where 35 % 12 is 11.
double rigid(index_t i, index_t) { return std::pow(10.0, i * 7 % 12); }
double one_weak(index_t i, index_t n) { return i + 2 == n ? 1e-6 : 1; }

constexpr chain_case cases[] = {
    {"free", one, nullptr},
    {"free, with masses", one, one},
    {"two free halves", halves, one},
    {"three free parts, stiff", thirds, one},
    {"uneven ties", uneven, nullptr},
    {"uneven ties, with masses", uneven, one},
    {"some ties nearly rigid, with tiny masses", rigid, tiny_between},
    {"one end tied weakly", one_weak, nullptr},
    {"heavy ends", one, heavy_ends},
    {"tiny masses", one, tiny_between, 1e-3},
    {"free, with tiny masses", one, tiny_between},
    {"unstable, with tiny masses", one, tiny_between, -1e-3},
};

struct chain {
  // Masses of 1 stand for the identity, so below also serves the cases of one matrix. Rows sum to
  // `held`, so with held = 0 the constant vector has the value 0.
  chain(const chain_case& c, index_t n) : n(n), diagonal(n, c.held), beside(n), mass(n, 1) {
    for (index_t i = 0; i < n; ++i) {
      if (c.mass) mass[i] = c.mass(i, n);
      if (i + 1 == n) break;
      const double tie = c.tie(i, n);
      beside[i] = -tie;
      diagonal[i] += tie;
      diagonal[i + 1] += tie;
    }
  }
  // Elimination of A - value * M has as many negative pivots as there are eigenvalues below value,
  // given positive masses. Two free points have 0 and 2: for value 3 the pivots are -2 and -1.5,
  // so both lie below.
  index_t below(long double value) const {
    index_t count = 0;
    long double pivot = 1;
    for (index_t i = 0; i < n; ++i) {
      pivot = diagonal[i] - value * mass[i] - (i > 0 ? beside[i - 1] * beside[i - 1] / pivot : 0);
      // The next step divides by it. With value 1 the two points give 0, then about -1e300: one
      // value lies below 1, which is right.
      if (pivot == 0) pivot = 1e-300L;
      count += pivot < 0;
    }
    return count;
  }
  index_t n;
  std::vector<double> diagonal, beside, mass;
};

template <class T>
class EigenvaluesOfChains : public testing::Test {};
using both_types = testing::Types<float, double>;
TYPED_TEST_SUITE(EigenvaluesOfChains, both_types);

TYPED_TEST(EigenvaluesOfChains, NoneIsMissingAndVectorsDontMix) {
  using T = TypeParam;
  using routines = eigen_routines<T, std::int32_t>;
  const with_threads on_one{1};
  const double digits = sizeof(T) == 8 ? 1e-9 : 1e-3, epsilon = std::numeric_limits<T>::epsilon();
  for (const chain_case& c : cases)
    for (const index_t n : {1, 2, 3, 6, 17, 90, 1050}) {
      const chain points(c, n);
      matrix<T> first(n, n), second(n, n);
      for (index_t i = 0; i < n; ++i) {
        first(i, i) = static_cast<T>(points.diagonal[i]);
        second(i, i) = static_cast<T>(points.mass[i]);
        if (i + 1 < n) first(i, i + 1) = static_cast<T>(points.beside[i]);
      }
      constexpr storage_case rows{.repeated = false};
      const matrix_under_test<T, std::int32_t> a(first, rows), b(second, rows);
      // Small values can't be better than the rounding of the largest entries: a diagonal of 2e6
      // in float allows about 24.
      const double rounding = 100 * epsilon * std::max(1.0, *std::max_element(points.diagonal.begin(), points.diagonal.end()));
      for (const auto& [which, method] : {std::pair{'S', 1}, {'L', 1}, {'S', 2}, {'L', 2}}) {
        if (method == 2 && n > 100) continue;  // takes long
        SCOPED_TRACE(testing::Message() << c.name << ", " << n << " points, " << which << ", method " << method);
        const std::int32_t k = static_cast<std::int32_t>(std::min<index_t>(n, 4));
        std::int32_t parameters[NUQ_SPARSE_EIG_PARAMETERS] = {}, found = 0;
        parameters[NUQ_SPARSE_EIG_VECTORS] = 1;
        parameters[NUQ_SPARSE_EIG_METHOD] = method;
        std::vector<T> values(k), vectors(n * k), residuals(k);
        const int status = c.mass ? routines::gv(&which, parameters, a.handle(), upper, b.handle(), upper, k, &found,
                                                 values.data(), vectors.data(), residuals.data())
                                  : routines::ev(&which, parameters, a.handle(), upper, k, &found, values.data(),
                                                 vectors.data(), residuals.data());
        ASSERT_EQ(status, 0);
        ASSERT_EQ(found, k);
        const double largest = std::max(std::abs(values.front()), std::abs(values.back()));
        for (index_t v = 0; v < k; ++v) {
          // Position in the ascending list of all n: the four largest of 90 have places 86 to 89.
          const index_t place = which == 'S' ? v : n - k + v;
          const double value = static_cast<double>(values[v]), error = digits * largest + rounding;
          // At most `place` values below the interval and more than that below its end: the value
          // with this number lies inside. Equal values have places of their own, so a copy left
          // out shows up in a later place.
          EXPECT_LE(points.below(value - error), place) << value;
          EXPECT_GT(points.below(value + error), place) << value;
          for (index_t other = 0; other <= v; ++other) {
            double product = 0, length = 0, other_length = 0;
            for (index_t i = 0; i < n; ++i) {
              const double x = vectors[v * n + i], y = vectors[other * n + i];
              product += x * points.mass[i] * y;
              length += x * points.mass[i] * x;
              other_length += y * points.mass[i] * y;
            }
            // Vectors of a pencil are orthogonal only with the masses in between. Dividing by both
            // lengths makes the result independent of how they were normalized.
            EXPECT_NEAR(product / std::sqrt(length * other_length), v == other, 1000 * digits) << v << " and " << other;
          }
        }
      }
    }
}

}  // namespace
}  // namespace nuq::test
