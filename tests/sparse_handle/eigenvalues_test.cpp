/*
 * Compares ev, gv and svd with dense eigenvalues from all_eigenvalues or with known formulas, for
 * many shapes, storages, descriptors and both methods. A request holds what one call takes and
 * fills, and needs make_room before vectors can be stored. Tests build a dense matrix in double,
 * store the part that the descriptor names, make the call, and hand the request to expect_values
 * and expect_residuals, which work from the dense matrix again. Later tests turn to the
 * surroundings of a call: shared handles, wrong or missing arguments, exhausted iterations,
 * failing products and failing allocations.
 */
#include <barrier>
#include <thread>

#include "sparse_handle/eigen/handles.hpp"
#include "sparse_handle/products/calls.hpp"
#include "sparse_handle/support/dense_eigen.hpp"
#include "support/switches.hpp"

// Declared here because failing_product passes on to this kernel while it isn't failing.
extern "C" nuq::mv_procedure<double, std::int32_t> nuq_sparse_d_default_csr_mv_i4;

// Eigenvalues and singular values against dense LAPACK, by both methods.
namespace nuq::test {
namespace {

constexpr nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0},
    lower{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT},
    upper{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT},
    lower_with_ones{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_UNIT};
// The numbers go straight into the method parameter, so they can't be chosen freely.
enum method { krylov_schur = 1, subspace = 2 };

// Cases with blocks have orders that these sizes divide: 60 by 3, and 24, 40, 60 and 100 by 2.
constexpr storage_case rows{}, rows_from_1{.base = 1, .gaps = true}, blocks{.format = storage_format::bsr, .block_size = 2},
    blocks_from_1{
        .format = storage_format::bsr, .base = 1, .block_size = 3, .block_layout = NUQ_SPARSE_COLUMN_MAJOR, .gaps = true};

template <class Pair>
class Eigenvalues : public testing::Test {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
  using routines = eigen_routines<T, I>;

  // Everything that a call takes and gives.
  struct request {
    char which;
    I k;
    method by = krylov_schur;
    I parameters[NUQ_SPARSE_EIG_PARAMETERS] = {};
    // Length of one vector, and the distance from one to the next in `vectors`. Stays 0 until
    // make_room.
    index_t n = 0;
    I found = 0;
    std::vector<T> values, vectors, residuals;

    // Values and residuals get their size here as they depend on k alone; that of vectors depends
    // on the matrix and, for svd, on the side.
    request(char which, index_t k, method by) : which(which), k(static_cast<I>(k)) {
      parameters[NUQ_SPARSE_EIG_METHOD] = by;
      parameters[NUQ_SPARSE_EIG_VECTORS] = 1;
      values.resize(k);
      residuals.resize(k);
    }
    // Has to come before a call that passes vectors.data(), since the constructor already asks for
    // vectors.
    void make_room(index_t length) {
      n = length;
      vectors.resize(length * k);
    }
  };

  // Tests share out the smallest work, which takes long here: thousands of products, each with a team of its own. One test has
  // more threads.
  const with_threads on_one{1};

  static constexpr double tolerance = sizeof(T) == 8 ? 1e-9 : 2e-4;

  // Expects the values in ascending order, as at_end gives them. A wrong count ends this function
  // only, not the test that called it.
  static void expect_values(const request& r, const std::vector<double>& expected) {
    ASSERT_EQ(r.found, r.k);
    const double size = std::max(std::abs(expected.front()), std::abs(expected.back()));
    // The ends of an ascending list hold the largest size. Below 1 the margin no longer shrinks
    // with it, so values around 1e-6 are compared within the plain tolerance.
    for (I i = 0; i < r.k; ++i) EXPECT_NEAR(r.values[i], expected[i], tolerance * std::max(size, 1.0)) << "value " << i;
  }
  // Each residual is that of the value beside it, as far as rounding allows, whatever the size of B.
  static void expect_residuals(const request& r, const matrix<double>& a, const matrix<double>& b) {
    // Computes for each vector the largest entry of A x - value * B x, divided by |value| times
    // the length of B x, and wants the reported residual to be the same number.
    for (I v = 0; v < r.k; ++v) {
      const T* const x = r.vectors.data() + v * r.n;
      double largest = 0, length = 0, size = 0, image = 0;
      for (index_t i = 0; i < r.n; ++i) {
        double sum = 0, product = 0;
        // `size` adds up the terms without their signs, since the rounding error of a sum follows
        // the size of its terms and not that of its result.
        for (index_t j = 0; j < r.n; ++j) sum += a(i, j) * x[j], product += b(i, j) * x[j], size += std::abs(a(i, j) * x[j]);
        largest = larger(largest, std::abs(sum - r.values[v] * product));
        image = std::hypot(image, product);
        length += static_cast<double>(x[i]) * x[i];
      }
      EXPECT_NEAR(length, 1, tolerance) << "vector " << v;
      const double value = std::abs(static_cast<double>(r.values[v])) * image;
      // A converged residual is the difference of nearly equal numbers and consists of rounding
      // errors, in which two computations never need to agree. So noise is allowed in full, and
      // besides it one percent of the residual.
      const double rounding = 10 * static_cast<double>(std::numeric_limits<T>::epsilon()) * (image + size) / value;
      EXPECT_NEAR(r.residuals[v], largest / value, rounding + 0.01 * largest / value) << "residual " << v;
    }
  }
};
TYPED_TEST_SUITE(Eigenvalues, eigen_types);

// Most eigenvalues are there two, four or eight times.
matrix<double> make_torus(index_t width, index_t height, double added = 0) {
  // A grid whose edges meet, each point tied to four neighbours. Rows sum to `added`, so the
  // constant vector has that value, and it is the smallest one.
  const index_t n = width * height;
  matrix<double> a(n, n);
  for (index_t i = 0; i < n; ++i) {
    const index_t row = i / width * width, x = i % width;
    a(i, i) = 4 + added;
    // In a torus of 16 by 10, point 0 has the neighbours 1, 15, 16 and 144. Entries are set and
    // not summed, so width and height have to be at least 3, or two neighbours would be the same
    // point.
    for (const index_t j : {row + (x + 1) % width, row + (x + width - 1) % width, (i + width) % n, (i + n - width) % n})
      a(i, j) = -1;
  }
  return a;
}

// Some rows lie far below the others.
matrix<double> with_deep_rows(matrix<double> a, int count) {
  // In a torus of width 16, a step of 17 goes one row down and one point to the right, so no two
  // of these rows are neighbours. The matrix has to have more than 17 * (count - 1) rows.
  for (int row = 0; row < count; ++row) a(17 * row, 17 * row) = 6 + 0.1 * row;
  return a;
}

// Its smallest eigenvalues are close to `added`, which no row tells.
matrix<double> make_stiff_ring(index_t n, double added) {
  // The square of a ring with 2 on the diagonal and -1 beside it. Its values are added + (2 - 2
  // cos(2 pi k / n))^2, for n = 120 and k = 1 just 7.5e-6 above `added`. A bound taken from a row
  // gives 6 + added - 10 = added - 4, far too low. Needs n of at least 5 for five separate entries
  // per row.
  matrix<double> a(n, n);
  for (index_t i = 0; i < n; ++i) {
    a(i, i) = 6 + added;
    a(i, (i + 1) % n) = a((i + 1) % n, i) = -4;
    a(i, (i + 2) % n) = a((i + 2) % n, i) = 1;
  }
  return a;
}

struct standard_case {
  const char* name;
  // The whole matrix, also where `of` names one triangle: stored_as takes that part out, while the
  // expected values and residuals come from the whole.
  matrix<double> a;
  nuq_sparse_descriptor of;
  storage_case storage;
  index_t k;
};

TYPED_TEST(Eigenvalues, OfOneMatrix) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // Five values are wanted of the matrices with deep rows. Eight such rows supply all five at the
  // lower end; three leave two that have to come from the rest of the spectrum, from 50 on, after
  // values near 6.
  const standard_case cases[] = {
      {"known values", diagonal(64, -20, 1), general, rows, 5},
      {"random, as a whole", random_symmetric(300, 1), general, rows_from_1, 10},
      {"lower triangle", random_symmetric(200, 2), lower, rows, 8},
      {"upper triangle in blocks", random_symmetric(60, 3), upper, blocks, 6},
      {"blocks by columns", random_symmetric(60, 4), lower, blocks_from_1, 6},
      {"smaller than the usual space", random_symmetric(12, 5), general, rows, 3},
      {"every eigenvalue", random_symmetric(12, 6), upper, rows, 12},
      {"values far below 1", diagonal(64, 1e-6, 1e-6), general, rows, 5},
      {"far from 0", make_torus(16, 10, 50), upper, rows, 9},
      {"far from 0, which no row tells", make_stiff_ring(120, 3), lower, rows, 6},
      {"far below the others", with_deep_rows(make_torus(16, 10, 50), 8), lower, rows, 5},
      {"the first ones far below the others", with_deep_rows(make_torus(16, 10, 50), 3), upper, rows, 5},
  };
  for (const standard_case& c : cases)
    for (const char which : {'L', 'S'})
      for (const method by : {krylov_schur, subspace}) {
        if (by == subspace && *c.a.rows() > 64) continue;  // takes long
        SCOPED_TRACE(testing::Message() << c.name << ", " << which << ", method " << by);
        const matrix_under_test<T, I> a(stored_as<T>(c.a, c.of), c.storage);
        typename TestFixture::request r(which, c.k, by);
        r.make_room(*c.a.rows());
        ASSERT_EQ(TestFixture::routines::ev(&which, r.parameters, a.handle(), c.of, r.k, &r.found, r.values.data(),
                                            r.vectors.data(), r.residuals.data()),
                  0);
        this->expect_values(r, at_end(all_eigenvalues(c.a), which, c.k));
        this->expect_residuals(r, c.a, diagonal(*c.a.rows(), 1, 0));
      }
}

TYPED_TEST(Eigenvalues, OfAPencil) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  struct pencil_case : standard_case {
    // The base is initialized first, so its matrix can tell the order. Cases that name no second
    // matrix get this positive definite one.
    matrix<double> second = random_positive(*a.rows(), 9);
  };
  // Two tori of one shape have the same vectors, so a value m of the plain torus becomes (m + p) /
  // (m + q) with what was added to each: m / (m + 5) in the first such case, which keeps the ties.
  // The indefinite case begins at -3 / 5.
  const pencil_case cases[] = {
      {{"as a whole", random_symmetric(150, 1), general, rows_from_1, 5}},
      {{"lower triangle", random_symmetric(50, 2), lower, rows, 8}},
      {{"upper triangle in blocks", random_symmetric(40, 3), upper, blocks, 4}},
      {{"smaller than the usual space", random_symmetric(12, 5), general, rows, 3}},
      {{"values that it has often", make_torus(10, 10), general, rows, 9}, make_torus(10, 10, 5)},
      {{"free, with masses on the diagonal", make_torus(10, 10), general, rows, 9}, diagonal(100, 1, 0.01)},
      {{"free, with masses elsewhere", make_torus(10, 10), upper, rows, 9}},
      {{"free, in blocks", make_torus(10, 10), lower, blocks, 9}, diagonal(100, 1, 0.01)},
      {{"both positive", make_torus(8, 8, 0.1), general, rows, 9}, make_torus(8, 8, 5)},
      {{"far from 0", make_torus(16, 10, 50), upper, rows, 6}, diagonal(160, 1, 0.001)},
      {{"positive, unlike the second", random_positive(150, 4), upper, rows, 5}},
      {{"indefinite with a positive diagonal", make_torus(8, 8, -3), general, rows, 5}, make_torus(8, 8, 5)},
      {{"diagonals of 1 that aren't stored", with_ones(random_symmetric(50, 2)), lower_with_ones, rows, 8},
       with_ones(random_positive(50, 9))},
  };
  for (const pencil_case& c : cases)
    for (const char which : {'L', 'S'})
      for (const method by : {krylov_schur, subspace}) {
        if (by == subspace && *c.a.rows() > 64) continue;
        SCOPED_TRACE(testing::Message() << c.name << ", " << which << ", method " << by);
        // Both matrices are stored under the same descriptor, so with ones that aren't stored the
        // diagonals of both have to be 1.
        const matrix_under_test<T, I> a(stored_as<T>(c.a, c.of), c.storage), b(stored_as<T>(c.second, c.of), c.storage);
        typename TestFixture::request r(which, c.k, by);
        r.make_room(*c.a.rows());
        ASSERT_EQ(TestFixture::routines::gv(&which, r.parameters, a.handle(), c.of, b.handle(), c.of, r.k, &r.found,
                                            r.values.data(), r.vectors.data(), r.residuals.data()),
                  0);
        this->expect_values(r, at_end(all_eigenvalues(c.a, c.second), which, c.k));
        this->expect_residuals(r, c.a, c.second);
      }
}

// Matrices are there for several callers at once, and the second one may get other values between two calls.
TYPED_TEST(Eigenvalues, OfSharedMatrices) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  constexpr int callers = 8, rounds = 20;
  const matrix<double> first = make_torus(8, 8, 0.1), second = make_torus(8, 8, 5);
  const std::vector<double> of_one = all_eigenvalues(first), of_both = all_eigenvalues(first, second);
  for (int round = 0; round < rounds; ++round) {
    // New handles in each round, so that the eight callers are the first to use them, all at the
    // same time.
    const matrix_under_test<T, I> a(stored_as<T>(first, upper), rows), b(stored_as<T>(second, upper), rows);
    // Has a request of its own for each call; callers share nothing but the handles and the
    // expected lists, which they only read.
    const auto find = [&](char which, bool is_pencil, double size_of_b) {
      typename TestFixture::request r(which, 3, krylov_schur);
      r.make_room(64);
      const int status = is_pencil ? TestFixture::routines::gv(&which, r.parameters, a.handle(), upper, b.handle(), upper, r.k,
                                                               &r.found, r.values.data(), nullptr, r.residuals.data())
                                   : TestFixture::routines::ev(&which, r.parameters, a.handle(), upper, r.k, &r.found,
                                                               r.values.data(), nullptr, r.residuals.data());
      EXPECT_EQ(status, 0);
      std::vector<double> expected = at_end(is_pencil ? of_both : of_one, which, 3);
      // A x = v * (s B) x has the values of A and B divided by s.
      for (double& value : expected) value /= size_of_b;
      this->expect_values(r, expected);
    };
    // Holds the threads until the last one is there. Otherwise the first could be done before the
    // others begin, and nothing would overlap.
    std::barrier start(callers);
    {
      // The block ends with the destructor of the team, which joins the threads. Only then may the
      // values of B change below.
      std::vector<std::jthread> team;
      for (int caller = 0; caller < callers; ++caller)
        team.emplace_back([&, caller] {
          const with_threads alone(1);
          start.arrive_and_wait();
          // Two callers for each combination: callers 0 and 4 want the smallest of the pencil, 1
          // and 5 its largest, 2, 3, 6 and 7 the same of the first matrix alone.
          find(caller % 2 ? 'L' : 'S', caller % 4 < 2, 1);
        });
    }
    const storage_record<T, I>& of_b = *typed<T>(b.handle())->storage;
    for (const T size : {2, 1}) {
      // Written straight into the storage, without a call that would tell the handle, so a result
      // kept from the old values would show up as values wrong by a factor of 2. Doubling and
      // halving are exact: the second pass brings back the first numbers.
      for (index_t e = 0; e < of_b.entries(); ++e) of_b.values[e] *= size == 2 ? T{2} : T{0.5};
      for (const char which : {'L', 'S'}) find(which, true, size);
    }
  }
}

// Others may be reading them, and the next product has the same last digits as the one before.
TYPED_TEST(Eigenvalues, LeaveTheCallersHandlesAsTheyWere) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  using routines = typename TestFixture::routines;
  const index_t n = 100;
  const matrix_under_test<T, I> a(stored_as<T>(random_positive(n, 1), upper), rows),
      b(stored_as<T>(random_positive(n, 2), upper), rows);
  // 0.1 has no exact binary form, so another order of the additions is likely to show in the last
  // digits.
  const auto product = [&] {
    std::vector<T> x(n, T{0.1}), y(n);
    EXPECT_EQ(handles::mv(NUQ_SPARSE_AS_IS, T{1}, a.handle(), upper, x.data(), T{}, y.data()), 0);
    return y;
  };
  const std::vector<T> before = product();
  for (const method by : {krylov_schur, subspace}) {
    typename TestFixture::request r('L', 3, by);
    r.make_room(n);
    T *const w = r.values.data(), *const x = r.vectors.data(), *const residuals = r.residuals.data();
    EXPECT_EQ(routines::ev("L", r.parameters, a.handle(), upper, r.k, &r.found, w, x, residuals), 0);
    EXPECT_EQ(routines::gv("S", r.parameters, a.handle(), upper, b.handle(), upper, r.k, &r.found, w, x, residuals), 0);
    EXPECT_EQ(routines::svd("L", "L", r.parameters, a.handle(), upper, r.k, &r.found, w, x, nullptr, residuals), 0);
  }
  // Compared exactly, without a margin: the same kernel has to run on the same storage as before.
  EXPECT_EQ(product(), before);
  // A hint left in a handle would lead later products to another procedure, as
  // NoFailedProductIsOverlooked makes use of.
  for (const auto* handle : {a.handle(), b.handle()})
    for (const auto& hint : handle->hints) EXPECT_FALSE(hint);
}

// So long that its inverse is the way to the smallest values, which are a millionth of the others.
TYPED_TEST(Eigenvalues, SmallestOfALongRod) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const index_t n = 1600;
  matrix<double> rod(n, n);
  for (index_t i = 0; i < n; ++i) {
    rod(i, i) = 2;
    if (i > 0) rod(i, i - 1) = rod(i - 1, i) = -1;
  }
  const matrix_under_test<T, I> a(stored_as<T>(rod, lower), rows);
  typename TestFixture::request r('S', 5, krylov_schur);
  r.make_room(n);
  ASSERT_EQ(TestFixture::routines::ev("S", r.parameters, a.handle(), lower, r.k, &r.found, r.values.data(), r.vectors.data(),
                                      r.residuals.data()),
            0);
  ASSERT_EQ(r.found, r.k);
  for (I v = 0; v < r.k; ++v) {
    // A rod held at both ends has the values 4 sin^2(k pi / (2 n + 2)), k from 1. The first is
    // about 3.85e-6, the last almost 4.
    const double root = 2 * std::sin((v + 1) * std::acos(-1) / static_cast<double>(2 * n + 2)), expected = root * root;
    // Relative to the small value itself. Epsilon times the largest value is 4.8e-7 in float,
    // already an eighth of the smallest, hence the wide margin there.
    EXPECT_NEAR(r.values[v], expected, (sizeof(T) == 8 ? 1e-8 : 0.2) * expected) << "value " << v;
  }
  this->expect_residuals(r, rod, diagonal(n, 1, 0));
}

// What the diagonals gain, the entries beside them lose, so a new tie leaves the sums of both rows
// as they were. The entry is set and not added to, so that holds only for a pair not tied before.
void tie(matrix<double>& a, index_t i, index_t j, double weight = 1) {
  a(i, i) += weight;
  a(j, j) += weight;
  a(i, j) = a(j, i) = -weight;
}
// No point is held, so rows sum to 0 and the constant vector has the eigenvalue 0.
matrix<double> make_free_rod(index_t n) {
  matrix<double> a(n, n);
  for (index_t i = 1; i < n; ++i) tie(a, i - 1, i);
  return a;
}
// Point i hangs on (i - 1) / 2: 1 and 2 on 0, 3 and 4 on 1. With 1023 points this is a complete
// binary tree of ten levels.
matrix<double> make_tree(index_t n) {
  matrix<double> a(n, n);
  for (index_t i = 1; i < n; ++i) tie(a, (i - 1) / 2, i);
  return a;
}
// All entries are there, if hardly so.
matrix<double> filled(matrix<double> a) {
  // Far too small to move the eigenvalues noticeably, but no zero is left, so nothing can be
  // gained from a sparse pattern.
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < *a.rows(); ++j) a(i, j) += 1e-14;
  return a;
}

// How alike measurements in a cube are, if they are near each other.
matrix<double> make_covariances(index_t side) {
  const index_t n = side * side * side;
  matrix<double> a(n, n);
  for (index_t i = 0; i < n; ++i)
    for (index_t j = 0; j < n; ++j) {
      // Difference in one coordinate of points numbered line by line: a step of 1, side or side *
      // side picks which.
      const auto apart = [&](index_t step) { return static_cast<double>(i / step % side - j / step % side); };
      const double far = std::hypot(apart(1), apart(side), apart(side * side)) / 3;
      // A known positive definite function in three dimensions that ends at distance 3. It is 1 on
      // the diagonal, and neighbours at distance 1 get (2/3)^4 * 7/3 = 0.46.
      if (far < 1) a(i, j) = std::pow(1 - far, 4) * (4 * far + 1);
    }
  return a;
}
// Each row chooses some others anywhere, to which it is tied.
matrix<double> make_network(index_t n, int chosen) {
  matrix<double> a(n, n);
  // The standard fixes the numbers of this engine for a given seed. Taking the remainder instead
  // of a distribution, which may differ between libraries, keeps the network the same everywhere.
  std::mt19937 engine(1);
  // Counts only new ties, so each row ends up with `chosen` or more, as later rows may choose it
  // too. It would not end for a row with fewer untied points left than that, so n has to be well
  // above `chosen`.
  for (index_t i = 0; i < n; ++i)
    for (int ties = 0; ties < chosen;)
      if (const index_t j = static_cast<index_t>(engine() % static_cast<unsigned>(n)); j != i && a(i, j) == 0)
        tie(a, i, j), ++ties;
  return a;
}
// Each of them a network, held more or less firmly.
matrix<double> make_groups(index_t count, index_t size) {
  // One network copied along the diagonal, with nothing between the copies.
  const matrix<double> network = make_network(size, 4);
  matrix<double> a(count * size, count * size);
  for (index_t i = 0; i < count * size; ++i) {
    const index_t first = i / size * size;
    for (index_t j = 0; j < size; ++j) a(i, first + j) = network(i % size, j);
    // The constant vector of a group then has the value 0.001 * (group + 1): with 20 groups there
    // are 0.001, 0.002 and so on up to 0.020, close together and each in a separate part of the
    // matrix.
    a(i, i) += 0.001 * static_cast<double>(i / size + 1);
  }
  return a;
}
// Soil, in which water hardly passes from one layer to the next.
matrix<double> make_layers(index_t side) {
  const index_t n = side * side * side;
  matrix<double> a(n, n);
  // Steps lead to the next point in a line, the next line and the next layer. The condition leaves
  // out the last point of each, or point 11 would be tied to 12, the start of another line.
  for (const auto& [step, weight] : {std::pair{index_t{1}, 1.0}, {side, 1.0}, {side * side, 0.003}})
    for (index_t i = 0; i < n; ++i)
      if (i / step % side + 1 < side) tie(a, i, i + step, weight);
  return a;
}
// Groups of ten, in which ties are far stronger than between them.
matrix<double> grouped(matrix<double> a) {
  // Weakens the ties of the network first, so that those added below keep their weight of 1.
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < *a.rows(); ++j) a(i, j) *= 1e-4;
  // Each pair within a group once, as j stays below i: rows 10 to 19 have i / 10 * 10 = 10 as
  // their first.
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = i / 10 * 10; j < i; ++j) tie(a, i, j);
  return a;
}

// The inverse has them after a few iterations, and the matrix itself after hundreds. But the factor of a network takes longer
// than those.
TYPED_TEST(Eigenvalues, SmallestByTheInverse) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  if (sizeof(T) == 4 || sizeof(I) == 8) return;  // all four are one template
  const matrix<double> network = make_network(640, 5);
  matrix<double> held = make_free_rod(400), masses = filled(diagonal(640, 1, 0)), even(640, 640), uneven(640, 640);
  // Point 0 of the rod keeps its diagonal of 1 but no tie. Point 1 keeps the diagonal of 2 with
  // one tie left, which holds the rest of the rod at that end. In the masses one pair becomes 0,
  // so the two full matrices differ in where they have entries.
  held(0, 1) = held(1, 0) = masses(0, 639) = masses(639, 0) = 0;
  // Even masses are the diagonal of the network itself, so each row is weighed by its ties. Uneven
  // ones go from 1e-3 to 1e3 in turns of seven.
  for (index_t i = 0; i < 640; ++i) even(i, i) = network(i, i), uneven(i, i) = std::pow(10, i % 7 - 3);
  const struct {
    const char* name;
    matrix<double> a;
    const matrix<double>* masses = nullptr;
    // Whether the inverse is worth its factor, and so whether four iterations are expected to be
    // enough.
    bool pays = true;
  } cases[] = {{"first row held", held},
               {"tree", make_tree(1023)},
               {"full matrices", filled(make_free_rod(640)), &masses},
               {"covariances", make_covariances(8)},
               {"groups without ties between them", make_groups(20, 50)},
               {"layers with weak ties between them", make_layers(12)},
               {"network, even masses", network, &even, false},
               {"many ties, even masses", make_network(640, 50), &even, false},
               {"network, uneven masses", network, &uneven},
               {"network, weak ties between groups", grouped(network), &even}};
  for (const auto& [name, dense, second, pays] : cases) {
    SCOPED_TRACE(name);
    const matrix_under_test<T, I> a(stored_as<T>(dense, general), rows),
        b(stored_as<T>(second ? *second : dense, general), rows);
    typename TestFixture::request r('S', 6, krylov_schur);
    r.make_room(*dense.rows());
    // The way taken can't be asked for, so the test tells it by the accuracy after this few
    // iterations.
    r.parameters[NUQ_SPARSE_EIG_LIMIT] = 4;
    const int status = second ? TestFixture::routines::gv("S", r.parameters, a.handle(), general, b.handle(), general, r.k,
                                                          &r.found, r.values.data(), r.vectors.data(), r.residuals.data())
                              : TestFixture::routines::ev("S", r.parameters, a.handle(), general, r.k, &r.found,
                                                          r.values.data(), r.vectors.data(), r.residuals.data());
    ASSERT_EQ(status, 0);
    double largest = 0;
    // Residuals are relative to their value. Multiplying takes that out again, so that a value
    // near 0, as free matrices have, doesn't dominate.
    for (I v = 0; v < r.k; ++v) largest = larger(largest, r.residuals[v] * r.values[v]);
    // Has to agree in both directions: a network with even masses that is accurate this early
    // fails the test too, since its factor was then computed at a loss.
    EXPECT_EQ(largest < 1e-5 * r.values[5], pays) << largest;
  }
}

// A string with a heavy bead: its slow swing is 10^12 times as slow as the others.
TYPED_TEST(Eigenvalues, SmallestOfVeryDifferentSizes) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  if (sizeof(T) == 4) return;  // has no range for this
  // Ten points between two fixed ends, with springs of 1e4 and masses of 1e-6.
  matrix<double> string(10, 10), masses = diagonal(10, 1e-6, 0);
  for (index_t i = 0; i < 10; ++i) {
    string(i, i) = 2e4;
    if (i > 0) string(i, i - 1) = string(i - 1, i) = -1e4;
  }
  masses(5, 5) = 1e6;
  const matrix_under_test<T, I> a(stored_as<T>(string, general), rows), b(stored_as<T>(masses, general), rows);
  typename TestFixture::request r('S', 5, krylov_schur);
  r.make_room(10);
  ASSERT_EQ(TestFixture::routines::gv("S", r.parameters, a.handle(), general, b.handle(), general, r.k, &r.found,
                                      r.values.data(), r.vectors.data(), r.residuals.data()),
            0);
  // The bead at index 5 has six springs in a row on one side and five on the other, together 1e4 /
  // 6 + 1e4 / 5 = 3667, which over its mass of 1e6 gives 0.003667. The light points have values in
  // the order of 1e4 / 1e-6 = 1e10.
  const double expected = 1e4 * (1.0 / 6 + 1.0 / 5) / 1e6;
  EXPECT_NEAR(r.values[0], expected, 1e-9 * expected);
}

TYPED_TEST(Eigenvalues, SingularValues) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // Two columns that are multiples of others make two singular values 0.
  struct {
    const char* name;
    index_t rows, columns;
    bool has_zeros;
    storage_case storage;
  } const cases[] = {{"tall", 30, 20, false, rows},
                     {"wide", 20, 30, false, rows_from_1},
                     {"square, in blocks", 24, 24, false, blocks},
                     {"tall, with zeros", 30, 20, true, rows}};
  for (const auto& c : cases) {
    matrix<double> dense(c.rows, c.columns, fractions<double>(c.rows * c.columns, 3));
    for (index_t i = 0; i < std::min(c.rows, c.columns); ++i) dense(i, i) += static_cast<double>(i) / 4 + 3;
    // After the diagonal has been raised, which would otherwise make the columns independent
    // again.
    for (index_t i = 0; i < c.rows && c.has_zeros; ++i) dense(i, 3) = 2 * dense(i, 4), dense(i, 7) = -dense(i, 5);
    const index_t shorter = std::min(c.rows, c.columns);
    matrix<double> gram(shorter, shorter);
    // The product over the longer side, so that it has no zeros beyond those of the matrix: 30 by
    // 20 gives order 20, and 20 by 30 does as well.
    for (index_t i = 0; i < shorter; ++i)
      for (index_t j = 0; j < shorter; ++j)
        for (index_t l = 0; l < std::max(c.rows, c.columns); ++l)
          gram(i, j) += c.rows < c.columns ? dense(i, l) * dense(j, l) : dense(l, i) * dense(l, j);
    std::vector<double> expected = all_eigenvalues(gram);
    // Rounding can leave a zero slightly negative, and its root would be no number. The order
    // stays ascending.
    for (double& value : expected) value = std::sqrt(std::max(value, 0.0));

    const matrix_under_test<T, I> a(stored_as<T>(dense, general), c.storage);
    for (const char which : {'L', 'S'})
      for (const char side : {'L', 'R'})
        for (const method by : {krylov_schur, subspace}) {
          SCOPED_TRACE(testing::Message() << c.name << ", " << which << ", side " << side << ", method " << by);
          typename TestFixture::request r(which, 4, by);
          r.make_room(side == 'L' ? c.rows : c.columns);
          r.parameters[NUQ_SPARSE_EIG_DEGREE] = 128;
          ASSERT_EQ(TestFixture::routines::svd(&which, &side, r.parameters, a.handle(), general, r.k, &r.found, r.values.data(),
                                               side == 'L' ? r.vectors.data() : nullptr,
                                               side == 'R' ? r.vectors.data() : nullptr, r.residuals.data()),
                    0);
          const std::vector<double> wanted = at_end(expected, which, r.k);
          ASSERT_EQ(r.found, r.k);
          for (I v = 0; v < r.k; ++v) {
            // Squares lose half of the digits of what is small.
            const double rounding = std::sqrt(static_cast<double>(std::numeric_limits<T>::epsilon())) * expected.back();
            // An error e in a square s * s is about e / (2 s) in s, but the root of e where s is
            // 0. So values near 0 get the wide margin, and the others one relative to the largest
            // value.
            EXPECT_NEAR(r.values[v], wanted[v], wanted[v] < 0.01 ? 10 * rounding : 10 * this->tolerance * expected.back());
            // The operator makes a vector as long as the singular value.
            const T* const x = r.vectors.data() + v * r.n;
            double product = 0, length = 0;
            for (index_t i = 0; i < (side == 'L' ? c.columns : c.rows); ++i) {
              double sum = 0;
              for (index_t j = 0; j < r.n; ++j) sum += (side == 'L' ? dense(j, i) : dense(i, j)) * x[j];
              product += sum * sum;
            }
            for (index_t j = 0; j < r.n; ++j) length += static_cast<double>(x[j]) * x[j];
            EXPECT_NEAR(length, 1, 10 * this->tolerance);
            EXPECT_NEAR(std::sqrt(product), wanted[v], 10 * rounding);
          }
        }
  }
}

TYPED_TEST(Eigenvalues, OnThreads) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // Counts in place of the fixture's single thread until the end of this test.
  const with_threads use(3);
  const matrix<double> dense = random_symmetric(60, 1);
  const matrix_under_test<T, I> a(stored_as<T>(dense, general), rows);
  for (const method by : {krylov_schur, subspace}) {
    typename TestFixture::request r('L', 5, by);
    r.make_room(60);
    ASSERT_EQ(TestFixture::routines::ev("L", r.parameters, a.handle(), general, r.k, &r.found, r.values.data(),
                                        r.vectors.data(), r.residuals.data()),
              0);
    this->expect_values(r, at_end(all_eigenvalues(dense), 'L', 5));
  }
}

// The basis is full after one product, and goes on with vectors of which the matrix says nothing new.
TYPED_TEST(Eigenvalues, OfTheIdentity) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const matrix_under_test<T, I> a(stored_as<T>(diagonal(50, 1, 0), general), rows);
  for (const char which : {'L', 'S'}) {
    typename TestFixture::request r(which, 6, krylov_schur);
    r.make_room(50);
    ASSERT_EQ(TestFixture::routines::ev(&which, r.parameters, a.handle(), general, r.k, &r.found, r.values.data(),
                                        r.vectors.data(), r.residuals.data()),
              0);
    this->expect_values(r, std::vector<double>(6, 1.0));
    this->expect_residuals(r, diagonal(50, 1, 0), diagonal(50, 1, 0));
  }
}

// A Krylov space that grows from one vector knows one copy of each value. And the end of an interval may part the copies.
TYPED_TEST(Eigenvalues, ThatTheMatrixHasOften) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // Different widths and heights change which values coincide. The last torus is lowered by 1, so
  // its values begin at -1 and have both signs.
  const matrix<double> square = make_torus(12, 12), oblong = make_torus(11, 10), longer = make_torus(10, 12),
                       small = make_torus(4, 5, -1);
  // The product of a vector of 1, 2, 3, 1, 2, ... with itself. Of 17 entries, six are 1, six are 2
  // and five are 3, so one value is 6 + 24 + 45 = 75 and the other sixteen are 0. Nine smallest
  // are all 0, nine largest are eight zeros and 75.
  matrix<double> rank_one(17, 17);
  for (index_t i = 0; i < 17; ++i)
    for (index_t j = 0; j < 17; ++j) rank_one(i, j) = static_cast<double>((i % 3 + 1) * (j % 3 + 1));

  struct often {
    const char* name;
    const matrix<double>& a;
    method by;
    index_t k;
    // With 0 the routine chooses. Otherwise it has to be larger than k, as WrongRequests shows, so
    // 4 is the least for three values.
    I space;
  };
  for (const auto& [name, dense, by, k, space] : {often{"square torus", square, krylov_schur, 9, 0},
                                                  {"torus in a small space", oblong, krylov_schur, 6, 11},
                                                  {"torus in the smallest space", oblong, krylov_schur, 3, 4},
                                                  {"torus with two more vectors", longer, krylov_schur, 3, 5},
                                                  {"most values of a small torus", small, krylov_schur, 16, 0},
                                                  {"rank 1", rank_one, krylov_schur, 9, 0},
                                                  {"rank 1, by subspace", rank_one, subspace, 9, 0}})
    for (const auto& [which, is_pencil] : {std::pair{'L', false}, {'S', false}, {'L', true}, {'S', true}}) {
      SCOPED_TRACE(testing::Message() << name << ", " << which << (is_pencil ? ", with the identity" : ""));
      const index_t n = *dense.rows();
      const matrix_under_test<T, I> a(stored_as<T>(dense, general), rows), b(stored_as<T>(diagonal(n, 1, 0), general), rows);
      typename TestFixture::request r(which, k, by);
      r.parameters[NUQ_SPARSE_EIG_SPACE] = space;
      r.make_room(n);
      const int status = is_pencil
                             ? TestFixture::routines::gv(&which, r.parameters, a.handle(), general, b.handle(), general, r.k,
                                                         &r.found, r.values.data(), r.vectors.data(), r.residuals.data())
                             : TestFixture::routines::ev(&which, r.parameters, a.handle(), general, r.k, &r.found,
                                                         r.values.data(), r.vectors.data(), r.residuals.data());
      ASSERT_EQ(status, 0);
      const std::vector<double> all = all_eigenvalues(dense);
      // One margin for values and vectors, relative to the largest value of the matrix, since many
      // of the wanted ones are 0 or close to it.
      const double allowed = this->tolerance * all.back();
      ASSERT_EQ(r.found, r.k);
      for (I v = 0; v < r.k; ++v) {
        EXPECT_NEAR(r.values[v], at_end(all, which, r.k)[v], allowed);
        for (index_t i = 0; i < n; ++i) {
          // Checks the vector itself and not just its value: a copy made up to fill the count
          // would leave something of A x - value * x. With the identity as second matrix the same
          // equation holds.
          double sum = -static_cast<double>(r.values[v]) * r.vectors[v * n + i];
          for (index_t j = 0; j < n; ++j) sum += dense(i, j) * r.vectors[v * n + j];
          ASSERT_NEAR(sum, 0, allowed) << "vector " << v;
        }
      }
    }
}

// Too few iterations are no failure: the residuals tell which values are good.
TYPED_TEST(Eigenvalues, WhenIterationsRunOut) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const index_t n = 300;
  const matrix<double> dense = random_symmetric(n, 1), second = random_positive(n, 2);
  const matrix_under_test<T, I> a(stored_as<T>(dense, general), rows), b(stored_as<T>(second, general), rows);
  for (const bool is_pencil : {false, true}) {
    SCOPED_TRACE(is_pencil);
    typename TestFixture::request r('L', 8, krylov_schur);
    r.make_room(n);
    // Far too few for eight values of a random matrix of order 300.
    r.parameters[NUQ_SPARSE_EIG_LIMIT] = 2;
    const int status = is_pencil ? TestFixture::routines::gv("L", r.parameters, a.handle(), general, b.handle(), general, r.k,
                                                             &r.found, r.values.data(), r.vectors.data(), r.residuals.data())
                                 : TestFixture::routines::ev("L", r.parameters, a.handle(), general, r.k, &r.found,
                                                             r.values.data(), r.vectors.data(), r.residuals.data());
    ASSERT_EQ(status, 0);
    // Makes sure that the iterations did run out. Otherwise the check below would only see
    // residuals of good vectors.
    EXPECT_GT(*std::max_element(r.residuals.begin(), r.residuals.end()), 10 * TestFixture::tolerance);
    this->expect_residuals(r, dense, is_pencil ? second : diagonal(n, 1, 0));
  }
}

TYPED_TEST(Eigenvalues, WrongRequests) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const matrix_under_test<T, I> a(stored_as<T>(random_symmetric(40, 1), general), rows);
  const matrix_under_test<T, I> by_columns(stored_as<T>(random_symmetric(40, 1), general), {.format = storage_format::csc});
  const matrix_under_test<T, I> wide(matrix<T>(20, 40, 3), rows);
  const matrix_under_test<T, I> pattern(stored_as<T>(random_symmetric(40, 1), general), {.pattern = true});
  const auto ev = [&](const auto& matrix, const char* which, index_t k, I space = 0) {
    // Room for at least one value, so that a request for 0 is refused for its number and not for
    // arrays that are missing. The call still gets k as it was given.
    typename TestFixture::request r(*which, std::max<index_t>(k, 1), krylov_schur);
    r.make_room(40);
    r.parameters[NUQ_SPARSE_EIG_SPACE] = space;
    return TestFixture::routines::ev(which, r.parameters, matrix.handle(), general, static_cast<I>(k), &r.found,
                                     r.values.data(), r.vectors.data(), r.residuals.data());
  };
  EXPECT_EQ(ev(a, "l", 3), NUQ_SPARSE_INVALID);
  EXPECT_EQ(ev(a, "L", 0), NUQ_SPARSE_INVALID);
  EXPECT_EQ(ev(a, "L", 41), NUQ_SPARSE_INVALID);
  // The space has to be larger than the number of values; 10 for 10 isn't enough.
  EXPECT_EQ(ev(a, "L", 10, 10), NUQ_SPARSE_INVALID);
  EXPECT_EQ(ev(wide, "L", 3), NUQ_SPARSE_INVALID);
  EXPECT_EQ(ev(by_columns, "L", 3), NUQ_SPARSE_NOT_SUPPORTED);
  EXPECT_EQ(ev(pattern, "L", 3), NUQ_SPARSE_NOT_SUPPORTED);
  // The matrix takes both places here. It is random and symmetric, which the first place allows
  // but the second doesn't.
  for (const char which : {'L', 'S'}) {
    typename TestFixture::request r(which, 3, krylov_schur);
    EXPECT_EQ(TestFixture::routines::gv(&which, r.parameters, a.handle(), general, a.handle(), general, r.k, &r.found,
                                        r.values.data(), nullptr, nullptr),
              NUQ_SPARSE_NOT_SUPPORTED)
        << which << ": the second matrix isn't positive definite";
  }
}

// One triangle is a matrix of its own: only a symmetric descriptor makes a whole matrix of it.
TYPED_TEST(Eigenvalues, UnsymmetricMatrices) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  using routines = typename TestFixture::routines;
  constexpr nuq_sparse_descriptor triangle{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT};
  const index_t n = 40;
  const matrix<double> whole = make_torus(8, 5, 1);
  // Only (3, 4) is changed in the first two, while (4, 3) stays, so these are no longer symmetric.
  // The third is, as it changes the diagonal.
  matrix<double> nearly = whole, one_missing = whole, one_large = whole;
  nearly(3, 4) *= 1 + 8 * static_cast<double>(std::numeric_limits<float>::epsilon());  // also where doubles were floats before
  one_missing(3, 4) = 0;
  // The other entries are 1e-10 of it, or 1e-5 in float. Measured against the largest entry, a
  // missing triangle would pass for rounding.
  one_large(7, 7) = sizeof(T) == 8 ? 1e10 : 1e5;  // beside which all others look like rounding errors
  // The small scale rules out a fixed bound for the difference too: there every entry, missing or
  // not, is tiny.
  for (const double scale : {1.0, sizeof(T) == 8 ? 1e-200 : 1e-25}) {
    const auto stored = [&](matrix<double> a, nuq_sparse_descriptor of) {
      for (index_t i = 0; i < n; ++i)
        for (index_t j = 0; j < n; ++j) a(i, j) *= scale;
      return matrix_under_test<T, I>(stored_as<T>(a, of), {.repeated = false});
    };
    const auto symmetric = stored(whole, general), one_triangle = stored(whole, upper), rounded = stored(nearly, general),
               incomplete = stored(one_missing, general), large_triangle = stored(one_large, upper),
               large = stored(one_large, general);
    for (const method by : {krylov_schur, subspace}) {
      SCOPED_TRACE(testing::Message() << "times " << scale << ", method " << by);
      // No make_room here, as both lambdas pass null for vectors.
      typename TestFixture::request r('L', 3, by);
      const auto ev = [&](const auto& a, nuq_sparse_descriptor of) {
        return routines::ev("L", r.parameters, a.handle(), of, r.k, &r.found, r.values.data(), nullptr, nullptr);
      };
      const auto gv = [&](const auto& a, const auto& b) {
        return routines::gv("L", r.parameters, a.handle(), general, b.handle(), general, r.k, &r.found, r.values.data(),
                            nullptr, nullptr);
      };
      EXPECT_EQ(ev(one_triangle, upper), 0);
      EXPECT_EQ(ev(rounded, general), 0);
      EXPECT_EQ(gv(rounded, symmetric), 0);
      // The same stored entries as in the first call, which succeeded: the descriptor alone
      // decides whether the other triangle is implied.
      EXPECT_EQ(ev(one_triangle, general), NUQ_SPARSE_NOT_SUPPORTED);
      EXPECT_EQ(ev(symmetric, triangle), NUQ_SPARSE_NOT_SUPPORTED);
      EXPECT_EQ(ev(incomplete, general), NUQ_SPARSE_NOT_SUPPORTED);
      EXPECT_EQ(ev(large_triangle, general), NUQ_SPARSE_NOT_SUPPORTED);
      // Stored whole, the matrix with the large entry is symmetric. Only its single triangle may
      // be refused.
      EXPECT_EQ(ev(large, general), 0);
      // Each place of the pencil in turn, since the check has to cover both matrices.
      EXPECT_EQ(gv(one_triangle, symmetric), NUQ_SPARSE_NOT_SUPPORTED);
      EXPECT_EQ(gv(symmetric, one_triangle), NUQ_SPARSE_NOT_SUPPORTED);
    }
  }
}

// Without vectors too: an estimate would say how good the space is, and nothing about the matrix.
TYPED_TEST(Eigenvalues, ResidualsWithoutVectors) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const matrix<double> dense = random_symmetric(200, 1);
  const matrix_under_test<T, I> a(stored_as<T>(dense, general), rows);
  for (const I limit : {0, 2}) {  // all have converged, or none
    const auto residuals = [&](I vectors) {
      typename TestFixture::request r('S', 5, krylov_schur);
      // Vectors are passed in both runs, so only the parameter differs between them.
      r.make_room(200);
      r.parameters[NUQ_SPARSE_EIG_VECTORS] = vectors;
      r.parameters[NUQ_SPARSE_EIG_LIMIT] = limit;
      EXPECT_EQ(TestFixture::routines::ev("S", r.parameters, a.handle(), general, r.k, &r.found, r.values.data(),
                                          r.vectors.data(), r.residuals.data()),
                0);
      return r.residuals;
    };
    // Compared exactly: the residuals have to come from the same computation in both runs, not
    // from an estimate in one of them.
    EXPECT_EQ(residuals(0), residuals(1)) << "limit " << limit;
  }
}

TYPED_TEST(Eigenvalues, MissingArguments) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  using routines = typename TestFixture::routines;
  const matrix_under_test<T, I> matrix(stored_as<T>(random_symmetric(10, 1), general), rows);
  typename TestFixture::request r('L', 2, krylov_schur);
  // Each turn leaves out one argument: which, parameters, the count, the matrix, and last the
  // side. Result arrays are null throughout, which is allowed, so they aren't the reason for the
  // answer.
  for (int missing = 0; missing < 5; ++missing) {
    SCOPED_TRACE(missing);
    const char* const which = missing == 0 ? nullptr : "L";
    I* const parameters = missing == 1 ? nullptr : r.parameters;
    I* const found = missing == 2 ? nullptr : &r.found;
    const auto a = missing == 3 ? nullptr : matrix.handle();
    const char* const side = missing == 4 ? nullptr : "L";
    T* const none = nullptr;
    EXPECT_EQ(routines::svd(which, side, parameters, a, general, 2, found, none, none, none, none), NUQ_SPARSE_MISSING);
    // Only svd has a side. The other two would have nothing missing in the last turn.
    if (missing == 4) break;
    EXPECT_EQ(routines::ev(which, parameters, a, general, 2, found, none, none, none), NUQ_SPARSE_MISSING);
    EXPECT_EQ(routines::gv(which, parameters, a, general, matrix.handle(), general, 2, found, none, none, none),
              NUQ_SPARSE_MISSING);
  }
}

// Stands in for a handle's prepared product, and fails once.
int products_left;
// Counts down at each call and fails at 0: with products_left = 2 two products succeed, the third
// fails and leaves -1, and later ones succeed again. So an error that the caller ignores isn't
// covered up by a second one. The count is global because a plain function pointer can't carry it.
int failing_product(const hint_node<std::int32_t>* node, int operation, double alpha,
                    const sparse_matrix_handle<std::int32_t>* handle, sparse_matrix_descriptor of, const double* x, double beta,
                    double* y) {
  return products_left-- == 0 ? NUQ_SPARSE_INTERNAL
                              : nuq_sparse_d_default_csr_mv_i4(node, operation, alpha, handle, of, x, beta, y);
}

// Those that build the space, those that check the vectors, and those that look for what was overlooked.
TEST(EigenvaluesOfOneType, NoFailedProductIsOverlooked) {
  const with_threads on_one{1};
  using routines = eigen_routines<double, std::int32_t>;
  const matrix_under_test<double, std::int32_t> a(random_symmetric(40, 1), rows);
  // Makes the hint that the next line takes from the handle; a handle that nobody prepared has
  // none.
  ASSERT_EQ(routines::optimize_krylov(a.handle(), general, 0), 0);
  hint_node<std::int32_t>& product = *a.handle()->hints[mv_hint];
  // The hint keeps a pointer of a general type. Whoever calls it casts it back, so the signature
  // above has to match that of the kernel exactly.
  product.procedure = reinterpret_cast<hint_node<std::int32_t>::any_function>(failing_product);
  std::int32_t parameters[NUQ_SPARSE_EIG_PARAMETERS] = {}, found;
  parameters[NUQ_SPARSE_EIG_VECTORS] = 1;
  double values[3], vectors[3 * 40], residuals[3];
  // Lets the first product fail, then the second and so on, until a run needs fewer products than
  // that.
  for (int which_fails = 0; which_fails < 1000; ++which_fails) {
    products_left = which_fails;
    const int status = routines::krylovshur("L", "L", 40, 40, a.handle(), a.handle(), general, general, {}, 3, &found, values,
                                            vectors, residuals, parameters, 0, 0);
    if (products_left >= 0) {
      EXPECT_EQ(status, 0);
      EXPECT_GE(which_fails, 40);
      return;
    }
    EXPECT_EQ(status, NUQ_SPARSE_INTERNAL) << "product " << which_fails;
  }
}

// Eight hubs in a row, each with points around it, and nothing holds them. What rounding leaves of the last pivot grows with
// the matrix. With these ties so much is left that it hid all values but the 0 it belongs to.
TEST(EigenvaluesOfOneType, SmallestOfManyFreePointsInSinglePrecision) {
  const with_threads on_one{1};
  using call = api<float, std::int32_t>;
  constexpr std::int32_t n = 10'002, hubs = 8;
  // `all` gets one entry more than there are points, as it serves both as the starts and, from its
  // second entry, as the ends of the rows.
  std::vector<std::int32_t> start{0}, columns, all(n + 1);
  std::vector<float> ties, masses(n);
  std::vector<double> sums(n);
  for (std::int32_t i = 0; i < n; ++i) {
    if (i > 0) {
      // Hubs form a chain, and each further point hangs on hub i % 8, which gives every hub 1249
      // or 1250 of them. The other point has the smaller number, so only the lower triangle is
      // stored and columns ascend.
      const std::int32_t other = i < hubs ? i - 1 : i % hubs;
      const double tie = i < hubs ? 100.02 : 0.3;
      columns.push_back(other), ties.push_back(static_cast<float>(-tie));
      sums[i] += tie, sums[other] += tie;
    }
    // The diagonal comes last in its row and is still 0, since later points go on adding to the
    // sum of their hub.
    columns.push_back(i), ties.push_back(0);
    start.push_back(static_cast<std::int32_t>(std::ssize(columns)));
  }
  // start[i + 1] - 1 is the last entry of row i, the diagonal left open above. Masses equal to the
  // diagonal keep the values between 0 and 2.
  for (std::int32_t i = 0; i < n; ++i) masses[i] = ties[start[i + 1] - 1] = static_cast<float>(sums[i]);
  std::iota(all.begin(), all.end(), 0);
  sparse_matrix_handle<std::int32_t>*a, *b;
  ASSERT_EQ(call::create_csr(&a, 0, n, n, start.data(), &start[1], columns.data(), ties.data()), 0);
  // With the numbers 0, 1, 2, ... as starts, ends and columns, row i has the single entry (i, i):
  // a diagonal matrix.
  ASSERT_EQ(call::create_csr(&b, 0, n, n, all.data(), &all[1], all.data(), masses.data()), 0);
  std::int32_t parameters[NUQ_SPARSE_EIG_PARAMETERS] = {}, found;
  float values[6], residuals[6];
  const auto gv = eigen_routines<float, std::int32_t>::gv;
  EXPECT_EQ(gv("S", parameters, a, lower, b, lower, 6, &found, values, nullptr, residuals), 0);
  EXPECT_NEAR(values[0], 0, 1e-4);
  // The value next to 0 is the one that matters. If it were overlooked, a larger one would stand
  // in its place.
  EXPECT_NEAR(values[1], 0.016765, 1e-4);
  call::destroy(a), call::destroy(b);
}

// Whatever allocation fails, the answer is right or no success, and nothing is left behind.
TYPED_TEST(Eigenvalues, MissingMemory) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  if (sizeof(T) == 4 || sizeof(I) == 8) return;  // all four are one template
  // Order 9 keeps the runs short, as the whole call is repeated for one failing allocation after
  // another.
  const matrix<double> second = random_positive(9, 2);
  const matrix_under_test<T, I> b(stored_as<T>(second, general), rows);
  // Each entry leads through another part of the code and so to other allocations. The torus has
  // the eigenvalue 0, so it can't be inverted without a shift.
  const struct {
    const char* name;
    matrix<double> a;
    char which;
    method by;
    I space = 0;
  } ways[] = {{"largest", random_positive(9, 1), 'L', krylov_schur},
              {"largest, in a small space", random_positive(9, 1), 'L', krylov_schur, 6},
              {"smallest, in a small space", random_positive(9, 1), 'S', krylov_schur, 6},
              {"smallest, with a shift", make_torus(3, 3), 'S', krylov_schur},
              {"largest, by subspace", random_positive(9, 1), 'L', subspace}};
  for (const auto& [name, dense, which, by, space] : ways) {
    SCOPED_TRACE(name);
    const matrix_under_test<T, I> a(stored_as<T>(dense, general), rows);
    const std::vector<double> expected = all_eigenvalues(dense, second);
    const auto run = [&, which = which, by = by, space = space] {
      typename TestFixture::request r(which, 2, by);
      r.parameters[NUQ_SPARSE_EIG_SPACE] = space;
      r.make_room(9);
      const int status = TestFixture::routines::gv(&which, r.parameters, a.handle(), general, b.handle(), general, r.k,
                                                   &r.found, r.values.data(), r.vectors.data(), r.residuals.data());
      // A failure may be reported with whatever status, but success obliges to the right values,
      // even if memory ran short on the way.
      if (status == 0) this->expect_values(r, at_end(expected, which, 2));
    };
    // An undisturbed run first: it shows that the case works, and whatever is allocated once and
    // kept is there before the count is taken.
    run();
    const std::int64_t before = controls().allocations;
    with_each_allocation_failing(run);
    EXPECT_EQ(controls().allocations, before);
  }
}

}  // namespace
}  // namespace nuq::test
