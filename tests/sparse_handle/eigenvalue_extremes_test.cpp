/*
 * Feeds ev, gv and svd with matrices whose eigenvalues or singular values are chosen beforehand,
 * so the right answers are known without a second solver. A spectrum supplies the values,
 * with_values hides them in a dense matrix, times scales this and rounds it to the tested type,
 * and at_end picks from the sorted values_of the six that a call should find. The fixture holds
 * the parameters and the count that calls share; choose resets the parameters, so a setting for
 * one call has to come after it. Further tests take a nearly singular pencil, infinite entries and
 * null arrays.
 */
#include "sparse_handle/support/dense_eigen.hpp"
#include "support/switches.hpp"

// Spectra with ties, zeros and sizes far apart, of matrices of any scale, against what is known of them.
namespace nuq::test {
namespace {

constexpr nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0};
constexpr storage_case whole{.repeated = false};  // as sums, small numbers would lose their digits
constexpr index_t order = 90;                     // longer than the usual Krylov space

struct spectrum {
  const char* name;
  double (*value)(index_t i);  // any order
};
// A smaller matrix takes the first values of the same table. Of 90 values, "two values" has 45
// copies of each, so the six at either end are equal. The last spectrum falls from 10^5 at i = 0
// to 10^(5 - 89 / 8.9) = 10^-5 at i = 89, but only to about 4.15 within the first 40. None has
// negative values: with_values needs that for singular values, and the tests take the last sorted
// value as the largest in size. Two tests pick the fifth one by its index 4.
constexpr spectrum spectra[] = {
    {"two values", [](index_t i) { return i % 2 ? 4.0 : 2.0; }},
    {"one value", [](index_t) { return 3.0; }},
    {"zeros only", [](index_t) { return 0.0; }},
    {"one that isn't zero", [](index_t i) { return i == 7 ? 5.0 : 0.0; }},
    {"a third of them zero", [](index_t i) { return i % 3 ? 1 + static_cast<double>(i) / 8 : 0.0; }},
    {"sizes that differ by 10^10", [](index_t i) { return std::pow(10.0, 5 - static_cast<double>(i % order) / 8.9); }},
};

template <class Pair>
class EigenvalueExtremes : public testing::Test {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
  using routines = eigen_routines<T, I>;
  static constexpr bool is_double = sizeof(T) == 8;
  // Relative to the largest value of a spectrum, not to the value compared: with sizes from 1e-5
  // to 1e5, a double may be off by 1e-11 * 1e5 = 1e-6.
  static constexpr double digits = is_double ? 1e-11 : 1e-4;

  const with_threads on_one{1};
  I parameters[NUQ_SPARSE_EIG_PARAMETERS] = {};
  I found = 0;

  void choose(int method) {
    // The fixture lives through the loops of a test, so settings such as the check or the degree
    // would stay for the next call without this.
    std::fill_n(parameters, NUQ_SPARSE_EIG_PARAMETERS, I{});
    parameters[NUQ_SPARSE_EIG_METHOD] = static_cast<I>(method);
    parameters[NUQ_SPARSE_EIG_VECTORS] = 1;
  }
};
TYPED_TEST_SUITE(EigenvalueExtremes, eigen_types);

// Ascending, as the routines return them, so that results and expected values can be compared
// index by index.
std::vector<double> values_of(const spectrum& s, index_t count) {
  std::vector<double> values;
  for (index_t i = 0; i < count; ++i) values.push_back(s.value(i));
  std::sort(values.begin(), values.end());
  return values;
}

// The product of a reflection, the diagonal matrix and another reflection: dense, with these singular values. With equal
// reflections they are eigenvalues.
matrix<double> with_values(const spectrum& s, index_t rows, index_t columns, bool is_symmetric) {
  // I - 2 x x' / (x' x) is symmetric and its own inverse, so the product below needs no transposed
  // factor. Another turn gives another x and so another reflection.
  const auto reflection = [](index_t n, double turn) {
    matrix<double> q(n, n);
    double length = 0;
    const auto x = [&](index_t i) { return std::sin(turn * static_cast<double>(i + 1)); };
    for (index_t i = 0; i < n; ++i) length += x(i) * x(i);
    for (index_t i = 0; i < n; ++i)
      for (index_t j = 0; j < n; ++j) q(i, j) = (i == j) - 2 * x(i) * x(j) / length;
    return q;
  };
  // Symmetric matrices have to be square, since both reflections must then be the same matrix.
  const matrix<double> left = reflection(rows, 1), right = reflection(columns, is_symmetric ? 1 : 2);
  matrix<double> a(rows, columns);
  // Only the shorter side has values: 90 by 40 takes s.value(0) to s.value(39), which is what
  // values_of(s, 40) lists. Rounding may leave a(i, j) and a(j, i) slightly different.
  for (index_t l = 0; l < std::min(rows, columns); ++l)
    for (index_t j = 0; j < columns; ++j)
      for (index_t i = 0; i < rows; ++i) a(i, j) += left(i, l) * s.value(l) * right(l, j);
  return a;
}

template <class T>
matrix<T> times(const matrix<double>& a, double factor) {
  matrix<T> scaled(*a.rows(), *a.columns());
  // Scaled in double and rounded once, so a float matrix gets the nearest numbers even at 1e-25.
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < *a.columns(); ++j) scaled(i, j) = static_cast<T>(factor * a(i, j));
  return scaled;
}

TYPED_TEST(EigenvalueExtremes, OfOneMatrix) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  for (const spectrum& s : spectra) {
    const std::vector<double> all = values_of(s, order);
    const matrix<double> dense = with_values(s, order, order, true);
    // Entries fit the type, but their squares don't: 1e200 squared overflows a double and 1e-200
    // squared becomes 0, as do 1e25 and 1e-25 in a float. A norm or product taken without scaling
    // would fail here.
    for (const double scale : {1.0, this->is_double ? 1e-200 : 1e-25, this->is_double ? 1e200 : 1e25}) {
      const matrix_under_test<T, I> a(times<T>(dense, scale), whole);
      for (const char which : {'L', 'S'})
        for (const int method : {1, 2}) {
          SCOPED_TRACE(testing::Message() << s.name << " times " << scale << ", " << which << ", method " << method);
          this->choose(method);
          std::vector<T> values(6), vectors(6 * order);
          ASSERT_EQ(TestFixture::routines::ev(&which, this->parameters, a.handle(), general, 6, &this->found, values.data(),
                                              vectors.data(), nullptr),
                    0);
          const std::vector<double> expected = at_end(all, which, 6);
          // Dividing by the scale brings the result back to the chosen values. With zeros only,
          // all.back() is 0 and so is the margin: the results have to be exactly 0.
          for (index_t i = 0; i < 6; ++i) EXPECT_NEAR(values[i] / scale, expected[i], this->digits * all.back()) << i;
          EXPECT_TRUE(std::is_sorted(values.begin(), values.end()));  // also equal ones, which differ by rounding
        }
    }
  }
}

// With B = D·D for a diagonal D, and D A D, the eigenvalues are those of A.
TYPED_TEST(EigenvalueExtremes, OfAPencil) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // The last d runs from 10^-2.5 to 10^2.5 in jumps: i = 0 gives an entry of 1e-5 in B, and i = 3,
  // with 21 % 11 = 10, gives 1e5.
  const struct {
    const char* name;
    double (*d)(index_t i);
  } diagonals[] = {{"2", [](index_t) { return std::sqrt(2.0); }},
                   {"small", [](index_t) { return 1e-6; }},
                   {"of all sizes", [](index_t i) { return std::pow(10.0, static_cast<double>(i * 7 % 11) / 2 - 2.5); }}};
  for (const spectrum& s : spectra) {
    const std::vector<double> all = values_of(s, order);
    const matrix<double> dense = with_values(s, order, order, true);
    for (const auto& [name, d] : diagonals) {
      matrix<T> first(order, order), second(order, order);
      for (index_t i = 0; i < order; ++i) {
        second(i, i) = static_cast<T>(d(i) * d(i));
        for (index_t j = 0; j < order; ++j) first(i, j) = static_cast<T>(d(i) * dense(i, j) * d(j));
      }
      const matrix_under_test<T, I> a(first, whole), b(second, whole);
      for (const char which : {'L', 'S'})
        for (const int method : {1, 2}) {
          SCOPED_TRACE(testing::Message() << s.name << ", B " << name << ", " << which << ", method " << method);
          this->choose(method);
          this->parameters[NUQ_SPARSE_EIG_CHECK] = 1;
          std::vector<T> values(6), vectors(6 * order), residuals(6);
          ASSERT_EQ(TestFixture::routines::gv(&which, this->parameters, a.handle(), general, b.handle(), general, 6,
                                              &this->found, values.data(), vectors.data(), residuals.data()),
                    0);
          const std::vector<double> expected = at_end(all, which, 6);
          for (index_t i = 0; i < 6; ++i) {
            // D changes the vectors but not the values, so neither the expected numbers nor the
            // margin depend on it.
            EXPECT_NEAR(values[i], expected[i], this->digits * all.back()) << i;
            // Residuals are relative to the size of their value, as expect_residuals in
            // eigenvalues_test.cpp computes them, so a value of 0 may not end in a division by 0.
            EXPECT_TRUE(std::isfinite(residuals[i])) << i;  // also of zeros
          }
        }
    }
  }
}

// B is the Laplacian of a chain and hardly more, A the same and the identity: so the largest value is close to infinite.
TYPED_TEST(EigenvalueExtremes, SmallestOfANearlySingularPencil) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // Without it B would be singular, as the constant vector gives 0. With it that vector has the
  // quotient order / more = 3 / epsilon, about 1.4e16 in double, which must not spoil the small
  // values.
  const T more = 30 * std::numeric_limits<T>::epsilon();
  matrix<T> first(order, order), second(order, order);
  for (index_t i = 0; i < order; ++i) {
    const double links = i > 0 && i + 1 < order ? 2 : 1;
    first(i, i) = static_cast<T>(links + 1);
    second(i, i) = static_cast<T>(links) + (i == 0 ? more : T{});
    if (i > 0) first(i, i - 1) = first(i - 1, i) = second(i, i - 1) = second(i - 1, i) = -1;
  }
  const matrix_under_test<T, I> a(first, whole), b(second, whole);
  this->choose(1);
  std::vector<T> values(6), vectors(6 * order), residuals(6);
  ASSERT_EQ(TestFixture::routines::gv("S", this->parameters, a.handle(), general, b.handle(), general, 6, &this->found,
                                      values.data(), vectors.data(), residuals.data()),
            0);
  for (index_t i = 0; i < 6; ++i) {
    // The free chain has the values 2 - 2 cos(k pi / order), here counted from the largest, k =
    // order - 1. Each becomes 1 + 1 / value in the pencil, as A is B and the identity but for
    // `more`. For i = 0 that is 1 + 1 / 3.9988 = 1.2501.
    const double of_chain = 2 + 2 * std::cos(static_cast<double>(i + 1) * std::acos(-1) / order);
    EXPECT_NEAR(values[i], 1 + 1 / of_chain, 10 * this->digits) << i;
  }
}

// Squares lose half of the digits of what is small.
TYPED_TEST(EigenvalueExtremes, SingularValues) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  if (sizeof(I) == 8) return;  // takes long, and both widths are one template
  // An error of epsilon in a square near 0 is one of its root in the value: about 1.5e-8 in double
  // and 3.5e-4 in float, times the largest value.
  const double digits = this->is_double ? 1e-7 : 1e-2;
  for (const spectrum& s : spectra)
    for (const auto& [rows, columns] : {std::pair<index_t, index_t>{order, 40}, {40, order}}) {
      const std::vector<double> all = values_of(s, 40);
      const matrix<double> dense = with_values(s, rows, columns, false);
      // The large factor for float is 1e12 only: the largest value 1e5 then has the square 1e34,
      // which a float still holds.
      for (const double scale : {1.0, this->is_double ? 1e-200 : 1e-25, this->is_double ? 1e200 : 1e12}) {
        const matrix_under_test<T, I> a(times<T>(dense, scale), whole);
        for (const char which : {'L', 'S'})
          for (const char side : {'L', 'R'})
            for (const int method : {1, 2}) {
              if (method == 2 && (scale != 1 || rows < columns)) continue;  // takes long
              SCOPED_TRACE(testing::Message() << s.name << " times " << scale << ", " << rows << " rows, " << which << ", side "
                                              << side << ", method " << method);
              this->choose(method);
              this->parameters[NUQ_SPARSE_EIG_DEGREE] = 128;
              // A left vector has an entry for each row, a right one for each column. Only the
              // array of the wanted side is passed, the other is null.
              const index_t n = side == 'L' ? rows : columns;
              std::vector<T> values(6), vectors(6 * n);
              ASSERT_EQ(TestFixture::routines::svd(&which, &side, this->parameters, a.handle(), general, 6, &this->found,
                                                   values.data(), side == 'L' ? vectors.data() : nullptr,
                                                   side == 'R' ? vectors.data() : nullptr, nullptr),
                        0);
              const std::vector<double> expected = at_end(all, which, 6);
              for (index_t v = 0; v < 6; ++v) {
                EXPECT_NEAR(values[v] / scale, expected[v], digits * all.back()) << v;
                const T* const x = vectors.data() + v * n;
                double image = 0, length = 0;
                // The image has the length of the other side: 90 by 40 with side L has n = 90 and
                // 40 entries here.
                for (index_t i = 0; i < rows + columns - n; ++i) {
                  double sum = 0;
                  for (index_t j = 0; j < n; ++j) sum += (side == 'L' ? dense(j, i) : dense(i, j)) * x[j];
                  // A unit singular vector has an image as long as its singular value. The matrix
                  // is the unscaled one, so the expected value needs no scale either.
                  image = std::hypot(image, sum);
                }
                for (index_t j = 0; j < n; ++j) length = std::hypot(length, static_cast<double>(x[j]));
                // The fixture's margin, tighter than the local one of the same name: the length
                // doesn't suffer from the squares.
                EXPECT_NEAR(length, 1, this->digits) << v;
                EXPECT_NEAR(image, expected[v], digits * all.back()) << v;
              }
            }
      }
    }
}

TYPED_TEST(EigenvalueExtremes, RefuseInfiniteEntries) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  matrix<T> dense = times<T>(with_values(spectra[4], 30, 30, true), 1);
  // On the diagonal the matrix stays symmetric, so the refusal isn't the one for unsymmetric
  // matrices, which is NUQ_SPARSE_NOT_SUPPORTED.
  dense(7, 7) = std::numeric_limits<T>::infinity();
  const matrix_under_test<T, I> a(dense, whole), b(times<T>(diagonal(30, 2, 0), 1), whole);
  for (const int method : {1, 2}) {
    this->choose(method);
    std::vector<T> values(3), residuals(3);
    EXPECT_EQ(TestFixture::routines::ev("S", this->parameters, a.handle(), general, 3, &this->found, values.data(), nullptr,
                                        residuals.data()),
              NUQ_SPARSE_INTERNAL);
    EXPECT_EQ(TestFixture::routines::gv("S", this->parameters, a.handle(), general, b.handle(), general, 3, &this->found,
                                        values.data(), nullptr, residuals.data()),
              NUQ_SPARSE_INTERNAL);
  }
}

TYPED_TEST(EigenvalueExtremes, NullArraysAreLeftOut) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const matrix_under_test<T, I> a(times<T>(with_values(spectra[4], 30, 30, true), 1), whole),
      b(times<T>(diagonal(30, 2, 0), 1), whole);
  for (const int method : {1, 2}) {
    // Asks for vectors although no array for them follows: a null array takes precedence over the
    // parameter.
    this->choose(method);
    I* const parameters = this->parameters;
    EXPECT_EQ(TestFixture::routines::ev("L", parameters, a.handle(), general, 3, &this->found, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(TestFixture::routines::gv("L", parameters, a.handle(), general, b.handle(), general, 3, &this->found, nullptr,
                                        nullptr, nullptr),
              0);
    EXPECT_EQ(TestFixture::routines::svd("L", "R", parameters, a.handle(), general, 3, &this->found, nullptr, nullptr, nullptr,
                                         nullptr),
              0);
    // The count starts at 0 in the fixture, so it is reported even when nothing else is.
    EXPECT_EQ(this->found, 3);
  }
}

}  // namespace
}  // namespace nuq::test
