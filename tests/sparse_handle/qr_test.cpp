/*
 * Factorizes sparse matrices through the exported QR functions and compares solutions, ranks and
 * factors with dense computations. The handle keeps the state between calls: reorder studies the
 * pattern, set_hint may then choose how columns are judged, factorize computes the numbers, and
 * solve, or qmult followed by rsolve, uses them. A call that comes too early is refused, and a new
 * reorder discards the old factor. Where columns are independent, x is compared with a LAPACK
 * solution; where they aren't, the tests check the rank and that the residual is orthogonal to the
 * columns.
 */
#include "platform/core/lapack/routines.hpp"
#include "sparse_handle/qr/panels.hpp"
#include "sparse_handle/support/matrix_under_test.hpp"
#include "support/teams.hpp"

// Least-squares solutions from sparse QR factorizations, beside those from dense ones.

namespace nuq::test {
// Declared without a body, so that a pair of types without exported functions fails to compile.
// The macro below specializes it, and the typed tests can then name the C functions without their
// prefixes and widths.
template <class T, class I>
struct qr_api;
// The steps for one front are exported too.
#define NUQ_QR_API(p, T, w, I)                                                                                                 \
  extern "C" {                                                                                                                 \
  int nuq_sparse_##p##_alloc_data_##w(sparse_qr_record<T, I>*);                                                                \
  void nuq_sparse_##p##_prepare_front_##w(const sparse_qr_record<T, I>*, I front, I* row_keys, I* col_map, I*, I* is_complete, \
                                          I*, const T* cb_values, T* front_values);                                            \
  void nuq_sparse_##p##_front_factorization_seq_##w(qr_front<I>*, T* cb_values, T* front_values, T* panel_work,                \
                                                    const std::int64_t* cb_row_offset, T max_col_norm, T pivot_tol);           \
  void nuq_sparse_##p##_compress_CB_##w(const qr_front<I>*, T* cb_values, const T* front_values, const std::int64_t*);         \
  void nuq_sparse_##p##_compress_QR_##w(const qr_front<I>*, const T* front_values, I* row_position, I first_column);           \
  }                                                                                                                            \
  template <>                                                                                                                  \
  struct qr_api<T, I> {                                                                                                        \
    static constexpr auto all = nuq_sparse_##p##_qr_##w;                                                                       \
    static constexpr auto reorder = nuq_sparse_qr_reorder_##w;                                                                 \
    static constexpr auto set_hint = nuq_sparse_set_qr_hint_##w;                                                               \
    static constexpr auto factorize = nuq_sparse_##p##_qr_factorize_##w;                                                       \
    static constexpr auto solve = nuq_sparse_##p##_qr_solve_##w;                                                               \
    static constexpr auto qmult = nuq_sparse_##p##_qr_qmult_##w;                                                               \
    static constexpr auto rsolve = nuq_sparse_##p##_qr_rsolve_##w;                                                             \
    static constexpr auto provide_arrays = nuq_sparse_##p##_alloc_data_##w;                                                    \
    static constexpr auto prepare_front = nuq_sparse_##p##_prepare_front_##w;                                                  \
    static constexpr auto factor_front = nuq_sparse_##p##_front_factorization_seq_##w;                                         \
    static constexpr auto compress_contribution = nuq_sparse_##p##_compress_CB_##w;                                            \
    static constexpr auto compress_factor = nuq_sparse_##p##_compress_QR_##w;                                                  \
  };
// The letter and the width are pasted into the function names. The names of reorder and set_hint
// contain no letter, so float and double share these two.
NUQ_SPARSE_BOTH_WIDTHS(NUQ_QR_API, s, float)
NUQ_SPARSE_BOTH_WIDTHS(NUQ_QR_API, d, double)

namespace {

constexpr nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0};

// Rows of a few random entries, on top of a diagonal that makes the columns independent.
template <class T>
matrix<T> random_rows(index_t rows, index_t columns, int entries, unsigned seed) {
  std::mt19937 engine(seed);
  std::uniform_real_distribution<double> value(-1, 1);
  matrix<T> a(rows, columns);
  for (index_t i = 0; i < rows; ++i) {
    if (i < columns) a(i, i) = T(2 + value(engine));
    // A draw that hits a taken column replaces what is there, so a row has at most entries + 1
    // nonzeros.
    for (int k = 0; k < entries; ++k) a(i, engine() % columns) = T(value(engine));
  }
  return a;
}

// Differences between neighbours on a grid, and a small diagonal.
template <class T>
matrix<T> grid_differences(index_t width, index_t height) {
  // There is one row for each pair of neighbours and one for each point. A grid of 14 by 13 has
  // 182 points, 169 pairs along and 168 across, which makes 519 rows and 182 columns.
  const index_t points = width * height, along = (width - 1) * height, across = width * (height - 1);
  matrix<T> a(along + across + points, points);
  index_t row = 0;
  for (index_t y = 0; y < height; ++y)
    for (index_t x = 0; x < width; ++x) {
      const index_t here = y * width + x;
      // The row number advances in the second assignment, so both entries land in the same row.
      if (x + 1 < width) a(row, here) = T{-1}, a(row++, here + 1) = T{1};
      if (y + 1 < height) a(row, here) = T{-1}, a(row++, here + width) = T{1};
      // These rows keep the columns independent. The value is exact in binary, and other tests
      // find these entries again by comparing with it.
      a(row++, here) = T(0.125);
    }
  return a;
}

// A square matrix with up to three entries a row: some rows and columns are empty, and others depend on each other.
template <class T>
matrix<T> hardly_filled(index_t order, unsigned seed) {
  // Takes its numbers straight from the engine, whose sequence the standard fixes, and not from a
  // distribution, which libraries may implement differently. The rank that FindsDependentColumns
  // expects for one seed depends on this.
  std::mt19937 engine(seed);
  matrix<T> a(order, order);
  for (index_t i = 0; i < order; ++i)
    for (unsigned k = engine() % 4; k > 0; --k) {
      const index_t j = engine() % order;
      // The values run from 0.001 to 1 and are never zero, but two draws may hit the same column,
      // and the later one wins.
      a(i, j) = T(engine() % 1000 + 1) / 1000;
    }
  return a;
}

template <class T>
matrix<T> with_column(matrix<T> a, index_t column, T value) {
  // A value of 0 empties the column; any other is varied by row, 3 giving 3 to 9, so that the
  // column isn't constant. The matrix was passed by value, so the caller's stays as it was.
  for (index_t i = 0; i < *a.rows(); ++i) a(i, column) = value == T{} ? T{} : value + T(i % 7);
  return a;
}

template <class T>
std::vector<T> right_side(index_t rows) {
  std::vector<T> b(rows);
  // The remainder is taken before adding 1, so the numbers run from 1 to 11: rows 0, 1 and 2 get
  // 1, 5 and 9.
  for (index_t i = 0; i < rows; ++i) b[i] = T(1 + i * 37 % 11);
  return b;
}

// From LAPACK's dense factorization, with columns without entries left out.
template <class T>
std::vector<T> dense_solution(const matrix<T>& a, std::vector<T> b) {
  const index_t rows = *a.rows(), one = 1;
  std::vector<index_t> used;
  // A column of zeros would put a zero on the diagonal of R, by which the back substitution
  // divides. used maps the packed columns to those of a.
  for (index_t j = 0; j < *a.columns(); ++j)
    if (std::any_of(&a(0, j), &a(0, j) + rows, [](T value) { return value != T{}; })) used.push_back(j);
  const index_t columns = static_cast<index_t>(used.size());
  // The extra element keeps tau and work from being empty when no column is used.
  std::vector<T> dense, tau(columns + 1), work(rows + columns + 1);
  for (const index_t j : used) dense.insert(dense.end(), &a(0, j), &a(0, j) + rows);
  index_t info;
  core::geqr2(&rows, &columns, dense.data(), &rows, tau.data(), work.data(), &info);
  // geqr2 has left R on and above the diagonal and the reflectors below it. Applying the
  // transposed Q to b turns its first elements, one for each used column, into the right side for
  // R.
  core::unm2r("L", "T", &rows, &one, &columns, dense.data(), &rows, tau.data(), b.data(), &rows, work.data(), &info);
  // Columns that were left out keep 77. The tests fill x with 77 before solving too, so a
  // comparison succeeds if the solver doesn't touch those elements.
  std::vector<T> x(*a.columns(), T{77});
  for (index_t j = columns - 1; j >= 0; --j) {
    // Back substitution from the last column up: the x[used[k]] for k > j are final by now. k
    // counts packed columns, while x is in the order of the original ones.
    for (index_t k = j + 1; k < columns; ++k) b[j] -= dense[j + k * rows] * x[used[k]];
    x[used[j]] = b[j] / dense[j + j * rows];
  }
  return x;
}

// Measures the largest difference against the largest expected element, not element by element,
// since small elements next to large ones carry errors of the size of the large ones. For double
// and a largest element of 1, the default allows about 1.1e-13. If all expected elements are 0,
// nothing but exact zeros pass.
template <class T>
void expect_close(const std::vector<T>& x, const std::vector<T>& expected, double errors = 500) {
  ASSERT_EQ(x.size(), expected.size());
  double largest = 0, difference = 0;
  for (std::size_t i = 0; i < x.size(); ++i) {
    largest = std::max(largest, std::abs(double(expected[i])));
    difference = larger(difference, std::abs(double(x[i]) - double(expected[i])));
    ASSERT_TRUE(std::isfinite(x[i]));
  }
  EXPECT_LE(difference, errors * std::numeric_limits<T>::epsilon() * largest);
}

template <class Pair>
class SparseQr : public handle_test<Pair> {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
  using qr = qr_api<T, I>;

  struct named_matrix {
    const char* name;
    matrix<T> a;
    storage_case storage;
  };
  // The matrices whose nonempty columns are independent, so that the solution is unique apart from
  // columns without entries. That is what makes a comparison with dense_solution meaningful.
  static std::vector<named_matrix> cases() {
    const auto tall = random_rows<T>(90, 40, 2, 1);
    // Columns 7 and 31 are emptied here, rows 45, 60 and 89 in the loop below; 89 is the last row,
    // so the matrix also ends with an empty one.
    auto with_gaps = with_column(with_column(tall, 7, T{}), 31, T{});
    for (const index_t row : {45, 60, 89})
      for (index_t j = 0; j < 40; ++j) with_gaps(row, j) = T{};
    matrix<T> diagonal(6, 5);
    // Columns 0 to 4 go to rows 0, 2, 4, 1 and 3. No row is used twice, and row 5 stays empty.
    for (index_t j = 0; j < 5; ++j) diagonal((j * 2) % 6 + j / 3, j) = T(j + 1);
    return {{"grid", grid_differences<T>(14, 13), {}},
            {"tall", tall, {.base = 1, .gaps = true}},
            {"square, repeated entries", random_rows<T>(35, 35, 1, 2), {.repeated = true}},
            {"one dense column", with_column(tall, 11, T{3}), {}},
            {"dense, wider than a panel", random_rows<T>(150, 90, 100, 3), {}},
            {"empty rows and columns", with_gaps, {.base = 1}},
            {"no two columns meet", diagonal, {}},
            {"one column", random_rows<T>(5, 1, 1, 4), {}},
            {"no entries", matrix<T>(5, 3), {}}};
  }

  // Solves for a single right side with the factor that the handle holds. Returning a value rules
  // out ASSERT_EQ, so a failure is recorded and the caller goes on with what is in x.
  static std::vector<T> solve(sparse_matrix_handle<I>* a, const std::vector<T>& b, index_t columns) {
    std::vector<T> x(columns, T{77});
    EXPECT_EQ(qr::solve(10, a, nullptr, 102, 1, x.data(), I(columns), b.data(), I(b.size())), 0);
    return x;
  }
};
using real_types = testing::Types<type_pair<double, std::int32_t>, type_pair<float, std::int64_t>>;
TYPED_TEST_SUITE(SparseQr, real_types);
// The fixture is a dependent base class in a typed test, so its names have to be fetched through
// TestFixture. Not all tests use qr, hence the attribute.
#define NUQ_QR_TYPES \
  NUQ_HANDLE_TYPES;  \
  using qr [[maybe_unused]] = typename TestFixture::qr

TYPED_TEST(SparseQr, SolvesLikeADenseFactorization) {
  NUQ_QR_TYPES;
  for (const auto& c : TestFixture::cases()) {
    SCOPED_TRACE(c.name);
    const matrix_under_test<T, I> a(c.a, c.storage);
    const index_t rows = *c.a.rows(), columns = *c.a.columns();
    const auto b = right_side<T>(rows);
    const auto expected = dense_solution(c.a, b);
    std::vector<T> x(columns, T{77});
    ASSERT_EQ(qr::all(10, a.handle(), general, 102, 1, x.data(), I(columns), b.data(), I(rows)), 0);
    expect_close(x, expected);

    std::vector<T> product(rows), in_steps(columns, T{77});
    // Uses the factor that the call of qr::all has left in the handle. The product has as many
    // elements as b, of which rsolve needs those that belong to rows of R.
    EXPECT_EQ(qr::qmult(10, a.handle(), 102, 1, product.data(), I(rows), b.data(), I(rows)), 0);
    EXPECT_EQ(qr::rsolve(10, a.handle(), 102, 1, in_steps.data(), I(columns), product.data(), I(rows)), 0);
    // The steps must give exactly the numbers of the combined call, including the 77 of columns
    // without entries.
    EXPECT_EQ(in_steps, x);
  }
}

// Nearly all rows are in the front of the first column. Threads that don't have it need no room for it, and a running sum of
// so many numbers of one sign would be wrong in the last three bits.
TYPED_TEST(SparseQr, IsExactAndFrugalWithVeryManyRows) {
  NUQ_QR_TYPES;
  const I rows = 300'000, columns = 9;
  std::vector<I> starts, indices(rows);
  std::vector<T> values(rows), b(rows);
  std::mt19937 engine(1);
  for (I i = 0; i < rows; ++i) {
    starts.push_back(i);
    // Rows 0 to 8 have their entry on the diagonal and all further rows in column 0, which is why
    // that one column is so long.
    indices[i] = i < columns ? i : 0;
    // With b equal to the single entry of each row, x of all ones solves the system without a
    // residual. The result can be checked against 1 to within a few units, without another
    // factorization.
    values[i] = b[i] = T(engine() % 1000 + 1) / 1000;
  }
  starts.push_back(rows);
  sparse_matrix_handle<I>* a = nullptr;
  ASSERT_EQ(call::create_csr(&a, 0, rows, columns, starts.data(), starts.data() + 1, indices.data(), values.data()), 0);
  // The limit for one block is four columns of values, 9.6 million bytes for double. A block with
  // a column for each of 8 threads would be twice as large and fail.
  const with<std::int64_t> little_memory(controls().fail_every_larger, 4 * rows * sizeof(T));
  for (const int threads : {1, 8}) {
    const with_threads count(threads);
    std::vector<T> x(columns);
    ASSERT_EQ(qr::all(10, a, general, 102, 1, x.data(), columns, b.data(), rows), 0) << threads << " threads";
    for (const T value : x) EXPECT_NEAR(value, 1, 4 * std::numeric_limits<T>::epsilon());
  }
  call::destroy(a);
}

// The factor belongs to the columns in their new order, up to the signs of rows.
TYPED_TEST(SparseQr, HasTheDiagonalOfTheDenseFactor) {
  NUQ_QR_TYPES;
  for (const auto& c : TestFixture::cases()) {
    SCOPED_TRACE(c.name);
    const matrix_under_test<T, I> a(c.a, c.storage);
    ASSERT_EQ(qr::reorder(a.handle(), general), 0);
    ASSERT_EQ(qr::factorize(a.handle(), nullptr), 0);
    const sparse_qr_record<T, I>& record = *a.records().qr;
    const index_t rows = *c.a.rows(), columns = record.factored_cols();
    // Columns without entries aren't among the factored ones, and all others are independent in
    // these cases.
    EXPECT_EQ(record.rank, columns);
    std::vector<T> dense, tau(columns), work(columns), expected, diagonal;
    for (index_t k = 0; k < columns; ++k) {
      // The dense matrix takes the columns in the order of the sparse factor, because the diagonal
      // of R depends on that order.
      const T* const column = &c.a(0, record.col_order[k]);
      dense.insert(dense.end(), column, column + rows);
    }
    index_t info;
    core::geqr2(&rows, &columns, dense.data(), &rows, tau.data(), work.data(), &info);
    // Column k starts at k * rows, so element k of it is at k * (rows + 1).
    for (index_t k = 0; k < columns; ++k) expected.push_back(std::abs(dense[k * (rows + 1)]));
    // The pivots of successive fronts are successive columns of the new order. Row p of a front's
    // part of R has its diagonal element at position p, so the appended numbers line up with
    // expected.
    for (index_t s = 0; s < record.num_fronts; ++s)
      for (index_t p = 0; p < record.fronts[s].num_pivots; ++p)
        diagonal.push_back(std::abs(record.fronts[s].template row_of_r<T>(I(p))[p]));
    expect_close(diagonal, expected);
  }
}

TYPED_TEST(SparseQr, GivesTheSameInEveryTeamAndForNewValues) {
  NUQ_QR_TYPES;
  const with<int> all_threads_pay(nuq_core_least_share, 0);
  const auto stored = grid_differences<T>(20, 20), dense = random_rows<T>(200, 150, 200, 5);
  for (const auto& original : {stored, dense}) {
    const index_t columns = *original.columns();
    const matrix_under_test<T, I> a(original, {.repeated = false});
    const auto b = right_side<T>(*original.rows());
    ASSERT_EQ(qr::reorder(a.handle(), general), 0);
    ASSERT_EQ(qr::factorize(a.handle(), nullptr), 0);
    const auto x = TestFixture::solve(a.handle(), b, columns);
    std::vector<T> half = a.values;
    // Halving is exact in binary and scales all intermediate results by powers of two, so the
    // rounding is the same. The solution for half the values is then exactly twice x, and halving
    // it has to give x again.
    for (T& value : half) value /= 2;
    in_every_team([&] {
      // Each team makes its own handle from the same original and storage, so the order of its
      // values is that of a.values, from which half was made.
      const matrix_under_test<T, I> own(original, {.repeated = false});
      ASSERT_EQ(qr::reorder(own.handle(), general), 0);
      ASSERT_EQ(qr::factorize(own.handle(), nullptr), 0);
      EXPECT_EQ(TestFixture::solve(own.handle(), b, columns), x);
      // The reordering is kept: new values for the same pattern need just another factorization.
      ASSERT_EQ(qr::factorize(own.handle(), half.data()), 0);
      auto doubled = TestFixture::solve(own.handle(), b, columns);
      for (T& value : doubled) value /= 2;
      EXPECT_EQ(doubled, x);
    });
  }
}

// Other calls may sort entries behind the scenes. New values come in the order that callers know all the same, which is that of
// the original in a copy.
TYPED_TEST(SparseQr, TakesNewValuesInTheCallersOrder) {
  NUQ_QR_TYPES;
  const auto stored = random_rows<T>(35, 35, 3, 2);
  const matrix_under_test<T, I> a(stored, {.repeated = false});
  const auto b = right_side<T>(35);
  const nuq_sparse_descriptor triangle{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};
  sparse_matrix_handle<I>* copy = nullptr;
  ASSERT_EQ(call::copy(a.handle(), general, &copy), 0);
  for (sparse_matrix_handle<I>* const handle : {a.handle(), copy}) {
    ASSERT_EQ(qr::reorder(handle, general), 0);
    // The hint for a triangular solve makes optimize sort the entries, after reorder has already
    // seen them in their old order.
    ASSERT_EQ(call::set_sv_hint(handle, NUQ_SPARSE_AS_IS, triangle, 100), 0);
    ASSERT_EQ(call::optimize(handle), 0);
    // Without sorted arrays in place of the given ones, the rest of the loop would pass without
    // having tested anything.
    ASSERT_TRUE((typed<T>(handle)->storage->replaced.starts)) << "nothing was sorted";
    const std::vector<T> given = a.values;
    // The values go in as they were when the matrix was made. If they were matched with the sorted
    // entries, numbers would end up in the wrong columns and the solution would differ from the
    // dense one.
    ASSERT_EQ(qr::factorize(handle, given.data()), 0);
    expect_close(TestFixture::solve(handle, b, 35), dense_solution(stored, b));
  }
  call::destroy(copy);
}

// A ring of so many columns that no front has all of them, an empty row, and one with a single entry.
TYPED_TEST(SparseQr, NoticesAnotherPattern) {
  NUQ_QR_TYPES;
  const I columns = 200, rows = columns + 2;
  std::vector<I> starts, indices;
  std::vector<T> values;
  for (I row = 0; row <= columns; ++row) starts.push_back(2 * row);
  // Row 200 begins and ends at 400 and is empty; row 201 holds the entry at 400. The ends of the
  // rows are the same array shifted by one.
  starts.insert(starts.end(), {2 * columns, 2 * columns + 1});
  for (I row = 0; row < columns; ++row) {
    // Row i links columns i and i + 1, and the last row links 199 with 0. The first value, 4 to 6,
    // outweighs the second, which is 1, so the columns are independent.
    indices.insert(indices.end(), {row, (row + 1) % columns});
    values.insert(values.end(), {static_cast<T>(4 + row % 3), 1});
  }
  indices.push_back(1);
  values.push_back(1);
  // Indices 4 and 5 belong to row 2. Lowering starts[200] from 400 to 399 moves the end of row 199
  // too, so the entry changes rows while the number of entries stays the same; counting them
  // wouldn't reveal it.
  const struct {
    const char* name;
    void (*change)(std::vector<I>& starts, std::vector<I>& indices);
    int status;
  } cases[] = {{"the same in another order", [](auto&, auto& indices) { std::swap(indices[4], indices[5]); }, 0},
               {"an entry in another column", [](auto&, auto& indices) { indices[5] = 100; }, NUQ_SPARSE_INVALID},
               {"an empty row gets one", [](auto& starts, auto&) { --starts[200]; }, NUQ_SPARSE_INVALID}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<I> given_starts = starts, given_indices = indices;
    sparse_matrix_handle<I>* a = nullptr;
    ASSERT_EQ(call::create_csr(&a, 0, rows, columns, given_starts.data(), given_starts.data() + 1, given_indices.data(),
                               values.data()),
              0);
    ASSERT_EQ(qr::reorder(a, general), 0);
    // The handle was made from these arrays and reads them again in factorize, so changing them
    // here changes the matrix after reorder has studied it.
    c.change(given_starts, given_indices);
    EXPECT_EQ(qr::factorize(a, nullptr), c.status);
    // The changed pattern is fine in itself; it merely doesn't fit the old reordering.
    ASSERT_EQ(qr::reorder(a, general), 0);
    EXPECT_EQ(qr::factorize(a, nullptr), 0);
    call::destroy(a);
  }
}

TYPED_TEST(SparseQr, CanBeDoneFrontByFront) {
  NUQ_QR_TYPES;
  const auto stored = grid_differences<T>(14, 13);
  const matrix_under_test<T, I> a(stored, {});
  ASSERT_EQ(qr::reorder(a.handle(), general), 0);
  // Provides the arrays that the steps below write to, and the solution with which their outcome
  // is compared.
  ASSERT_EQ(qr::factorize(a.handle(), nullptr), 0);
  const auto b = right_side<T>(*stored.rows());
  const auto x = TestFixture::solve(a.handle(), b, *stored.columns());

  sparse_qr_record<T, I>& record = *a.records().qr;
  // Erases both parts of the factor, so that the last solve can't succeed with numbers from the
  // first factorization.
  std::fill_n(record.r_values_store.get(), record.r_values_total, T{});
  std::fill_n(record.v_values_store.get(), record.v_values_total, T{});
  std::vector<I> places(record.max_front_cols), local(record.factored_cols()), is_complete(record.num_fronts);
  // contributions has room for what all fronts pass on, as later fronts read it. values is as
  // large as the largest front and is used again for each one.
  std::vector<T> contributions(record.cb_values_total), values(record.max_front_size),
      work(front_update<T>::work_size + front_factorization<T, I>::blocks_size(record.max_front_rows));
  const std::int64_t* const slots = record.cb_row_offset.get();
  for (I s = 0; s < record.num_fronts; ++s) {
    qr_front<I>* const front = &record.fronts[s];
    qr::prepare_front(&record, s, places.data(), local.data(), nullptr, is_complete.data(), nullptr, contributions.data(),
                      values.data());
    qr::factor_front(front, contributions.data(), values.data(), work.data(), slots, record.max_col_norm, record.pivot_tol);
    // What the front passes on and its part of the factor are both copied out of values, which has
    // to happen before the next front overwrites it.
    qr::compress_contribution(front, contributions.data(), values.data(), slots);
    qr::compress_factor(front, values.data(), record.row_position.get(), record.front_first_col[s]);
    // Set once the contribution is in place, before prepare_front sees the flags again for the
    // next front.
    is_complete[s] = 1;
  }
  EXPECT_EQ(TestFixture::solve(a.handle(), b, *stored.columns()), x);
}

TYPED_TEST(SparseQr, ProvidesArraysStageByStage) {
  NUQ_QR_TYPES;
  const matrix_under_test<T, I> a(grid_differences<T>(14, 13), {});
  ASSERT_EQ(qr::reorder(a.handle(), general), 0);
  sparse_qr_record<T, I>& record = *a.records().qr;
  for (const std::uint32_t stage : {5, 6}) {
    // Tells provide_arrays which group to make: 5 stands for the arrays of the factorization, 6
    // for those of the solution.
    record.alloc_stage = stage;
    int status = 77;
    with_each_allocation_failing([&] {
      status = qr::provide_arrays(&record);
      EXPECT_TRUE(status == 0 || status == -1) << status;
      // The flag has to agree with the status, also after a failure, or later calls would use
      // arrays that aren't there.
      EXPECT_EQ(stage == 5 ? record.factor_data_ready : record.solve_data_ready, status == 0);
    });
    EXPECT_EQ(status, 0);
  }
  EXPECT_TRUE(record.solve_qtb && record.solve_row_work);
  const T* r = record.r_values_store.get();
  for (index_t s = 0; s < record.num_fronts; ++s) {
    // The parts of R lie in one block without space between them. A front with 10 columns and 3
    // pivots takes 11 * 3 = 33 values, and the last one has to end where the block does.
    EXPECT_EQ(record.fronts[s].r_values, r) << "front " << s;
    r += (record.fronts[s].num_cols + 1) * record.fronts[s].num_pivots;
  }
  EXPECT_EQ(r, record.r_values_store.get() + record.r_values_total);
}

// A'(b - A x) is 0 for every solution, whichever columns have been left out.
template <class T>
void expect_least_squares(const matrix<T>& a, const std::vector<T>& x, const std::vector<T>& b, double scale) {
  // Computed in double also when T is float, so that the rounding of the check itself stays well
  // below the limit.
  std::vector<double> rest(b.begin(), b.end());
  for (index_t j = 0; j < *a.columns(); ++j)
    for (index_t i = 0; i < *a.rows(); ++i) rest[i] -= double(a(i, j)) * double(x[j]);
  for (index_t j = 0; j < *a.columns(); ++j) {
    double product = 0;
    for (index_t i = 0; i < *a.rows(); ++i) product += double(a(i, j)) * rest[i];
    // x is in units of 1 / scale, so the residual doesn't change with the scale, but the product
    // with a column does. The limit has to grow and shrink along with it.
    EXPECT_LT(std::abs(product), 1e5 * std::numeric_limits<T>::epsilon() * scale) << "column " << j;
  }
}

TYPED_TEST(SparseQr, FindsDependentColumns) {
  NUQ_QR_TYPES;
  for (const double scale : {1.0, 1e12, 1e-17}) {
    SCOPED_TRACE(scale);
    auto sums = random_rows<T>(120, 60, 3, 6), rank_one = matrix<T>(210, 200), same_row = matrix<T>(30, 30),
         many_rows = matrix<T>(200'000, 4), differences = grid_differences<T>(25, 25), ring = matrix<T>(60, 60),
         judged_twice = hardly_filled<T>(20, 430);  // the first dependent column spoils the limits of others
    // Differences of neighbours, of unequal weight: rounding leaves more than usual.
    for (index_t i = 0; i < 60; ++i) {
      // The weights run from 1 to 5. Each row is a weighted difference of two neighbours, so the
      // sum of all columns is 0 and the rank is 59 of 60.
      ring(i, i) = T(1 + i * 7 % 5);
      ring(i, (i + 1) % 60) = -ring(i, i);
    }
    for (index_t i = 0; i < 120; ++i) {
      // Two columns are made from others, which leaves 58 of 60 independent.
      sums(i, 20) = sums(i, 3) + sums(i, 40);
      sums(i, 59) = sums(i, 8);
    }
    // Of several panels of columns none is left.
    for (index_t j = 0; j < 200; ++j)
      for (index_t i = 0; i < 210; ++i) rank_one(i, j) = T(1 + i % 7) * T(1 + j % 5);
    // Three columns share each of the rows 0 to 9 and have no other entries, so the rank is 10;
    // the other 20 rows are empty.
    for (index_t j = 0; j < 30; ++j) same_row(j / 3, j) = T(1 + j);
    // Without the small diagonal all columns together make 0.
    for (index_t j = 0; j < 625; ++j)
      for (index_t i = 0; i < *differences.rows(); ++i)
        if (differences(i, j) == T(0.125)) differences(i, j) = T{};
    // Of 200,000 rows just the first 9 have entries. The last column is the sum of two others, and
    // column 1 is a hundred times smaller but still counts, so the rank is 3.
    for (index_t i = 0; i < 9; ++i) {
      for (index_t j = 0; j < 3; ++j) many_rows(i, j) = T(1 + i * j % 4) * (j == 1 ? T(0.01) : T{1});
      many_rows(i, 3) = many_rows(i, 0) + many_rows(i, 2);
    }
    // Refers to the matrices instead of copying them. The loop below can scale them in place even
    // though the structured binding is const, and the next scale begins with newly made ones.
    struct dependent {
      matrix<T>& a;
      index_t rank;
    };
    for (const auto& [stored, rank] : {dependent{sums, 58},
                                       {rank_one, 1},
                                       {same_row, 10},
                                       {many_rows, 3},
                                       {differences, 624},
                                       {ring, 59},
                                       {judged_twice, 15}}) {
      SCOPED_TRACE(rank);
      for (index_t j = 0; j < *stored.columns(); ++j)
        for (index_t i = 0; i < *stored.rows(); ++i) stored(i, j) *= T(scale);
      const matrix_under_test<T, I> a(stored, {.repeated = false});
      const auto b = right_side<T>(*stored.rows());
      ASSERT_EQ(qr::reorder(a.handle(), general), 0);
      // One reordering serves all five factorizations. Each hint is used twice in a row and the
      // first one once more at the end, so that nothing left over from the other way of judging
      // may change the rank.
      for (const int hint : {0, 0, 1, 1, 0}) {
        ASSERT_EQ(qr::set_hint(a.handle(), hint), 0);
        ASSERT_EQ(qr::factorize(a.handle(), nullptr), 0);
        EXPECT_EQ(a.records().qr->rank, rank);
        expect_least_squares(stored, TestFixture::solve(a.handle(), b, *stored.columns()), b, scale);
      }
    }
  }
}

// Terms that are alike are rounded alike, so that their errors add up. But not without end: in long columns, dozens of units
// are no rounding.
TYPED_TEST(SparseQr, TellsDependentColumnsOfAlikeEntries) {
  NUQ_QR_TYPES;
  // In each row one of the first columns has 1.5 and the others have entry, so the sum over these
  // columns is the same in all rows: 1.5 + 99 * 0.1 = 11.4 for 100 columns. A constant last column
  // is a multiple of that sum.
  const struct {
    I rows, columns;
    double entry;  // nearly all are the same
    int units;     // by which another column differs from one that depends on these
  } cases[] = {{1200, 2, 0.1, 0}, {300, 100, 0.1, 0}, {1200, 100, 0.3, 0}, {20'000, 50, 0.1, 0}, {20'000, 50, 0.1, 25}};
  for (const auto& [rows, columns, entry, units] : cases) {
    SCOPED_TRACE(testing::Message() << rows << " rows, " << columns << " columns, " << units << " units");
    std::vector<I> starts = {0}, indices;
    std::vector<T> values;
    for (I i = 0; i < rows; ++i) {
      for (I j = 0; j < columns; ++j) values.push_back(T(i % columns == j ? 1.5 : entry));
      // With 25 units the last column varies by up to 150 units with i % 7, which the first
      // columns can't reproduce. It then counts as independent, and the rank is one higher.
      values.push_back(T(0.7) + units * std::numeric_limits<T>::epsilon() * T(i % 7));
      for (I j = 0; j <= columns; ++j) indices.push_back(j);
      starts.push_back(static_cast<I>(indices.size()));
    }
    sparse_matrix_handle<I>* a = nullptr;
    ASSERT_EQ(call::create_csr(&a, 0, rows, columns + 1, starts.data(), starts.data() + 1, indices.data(), values.data()), 0);
    ASSERT_EQ(qr::reorder(a, general), 0);
    ASSERT_EQ(qr::factorize(a, nullptr), 0);
    EXPECT_EQ(typed<T>(a)->qr->rank, units > 0 ? columns + 1 : columns);
    call::destroy(a);
  }
}

// Each column is judged by its own length: in small units it's no less independent.
TYPED_TEST(SparseQr, LeavesDependentColumnsOutUnasked) {
  NUQ_QR_TYPES;
  struct dependent {
    const char* name;
    I columns;
    std::vector<T> by_rows;  // zeros are stored too
    std::vector<T> units;
    index_t rank;
  };
  // No hint is set for any of these. In the last case the third column is the sum of the first
  // two, as in 1 + 2 = 3, before the units are applied; the second and fourth column then become
  // tiny without becoming dependent.
  for (const dependent& c : {dependent{"a multiple", 2, {1, 2, 2, 4, 3, 6}, {1, 1}, 1},
                             {"zeros", 2, {1, 0, 2, 0, 3, 0}, {1, 1}, 1},
                             {"zeros only", 2, {0, 0, 0, 0, 0, 0}, {1, 1}, 0},
                             {"a sum, and small units",
                              4,
                              {1, 2, 3, 1, 2, 1, 3, 1, 3, 5, 8, 0, 4, 4, 8, 3, 5, 1, 6, 1},
                              {1, T(1e-12), 1, T(1e-18)},
                              3}}) {
    SCOPED_TRACE(c.name);
    const I rows = static_cast<I>(c.by_rows.size()) / c.columns;
    std::vector<I> starts = {0}, indices;
    std::vector<T> values, b = right_side<T>(rows), x(c.columns);
    matrix<T> dense(rows, c.columns);
    // The increment comes first, so what is appended is the end of the row just written.
    for (I i = 0; i < rows; ++i, starts.push_back(i * c.columns))
      for (I j = 0; j < c.columns; ++j) {
        dense(i, j) = c.by_rows[i * c.columns + j];
        indices.push_back(j);
        values.push_back(dense(i, j) * c.units[j]);
      }
    sparse_matrix_handle<I>* a = nullptr;
    ASSERT_EQ(call::create_csr(&a, 0, rows, c.columns, starts.data(), starts.data() + 1, indices.data(), values.data()), 0);
    EXPECT_EQ(qr::all(10, a, general, 102, 1, x.data(), c.columns, b.data(), rows), 0);
    EXPECT_EQ(typed<T>(a)->qr->rank, c.rank);
    // The handle was given each column times its unit, so the solution for the plain columns is x
    // times the same unit. The residual can then be checked without the scale of the tiny columns.
    for (I j = 0; j < c.columns; ++j) x[j] *= c.units[j];
    expect_least_squares(dense, x, b, 1);

    // Other values may be independent.
    for (I i = 0; i < rows * c.columns; ++i) values[i] = T(1 + i * i % 7);
    // The handle reads the overwritten array of values. As zeros were stored from the start, the
    // pattern is full and accepts any numbers; columns left out before have to come back.
    EXPECT_EQ(qr::factorize(a, nullptr), 0);
    EXPECT_EQ(typed<T>(a)->qr->rank, c.columns);
    call::destroy(a);
  }
}

// All columns together make 0, whatever the weights of the rows. Heavy ones leave more rounding than light columns are short.
TYPED_TEST(SparseQr, FindsDependentColumnsBetweenUnequalWeights) {
  NUQ_QR_TYPES;
  const index_t width = 12, columns = width * width;
  // For double this is 13 and for float 6, so the weights below run from 2^-13 to 2^12 or from
  // 2^-6 to 2^5.
  const int binary_digits = std::numeric_limits<T>::digits / 4;
  std::mt19937 engine(1);
  for (int round = 0; round < 20; ++round) {
    SCOPED_TRACE(round);
    auto stored = grid_differences<T>(width, width);
    for (index_t i = 0; i < *stored.rows(); ++i) {
      const T weight = std::ldexp(T{1}, static_cast<int>(engine() % (2 * binary_digits)) - binary_digits);
      // Powers of two multiply without rounding, so 1 and -1 in a row still cancel exactly.
      // Without the small diagonal, 143 of the 144 columns are independent.
      for (index_t j = 0; j < columns; ++j) stored(i, j) = stored(i, j) == T(0.125) ? T{} : stored(i, j) * weight;
    }
    const matrix_under_test<T, I> a(stored, {.repeated = false});
    for (const int hint : {0, 1}) {
      ASSERT_EQ(qr::reorder(a.handle(), general), 0);
      ASSERT_EQ(qr::set_hint(a.handle(), hint), 0);
      ASSERT_EQ(qr::factorize(a.handle(), nullptr), 0);
      EXPECT_EQ(a.records().qr->rank, columns - 1);
    }
  }
}

// Heavy rows state constraints. What they leave of the second column is still far above rounding.
TYPED_TEST(SparseQr, KeepsIndependentColumnsBesideHeavyRows) {
  NUQ_QR_TYPES;
  const T heaviest = T(0.1) / std::numeric_limits<T>::epsilon();
  // With weight w, both columns are about w long, and about 1.4 of the second remains once the
  // first is taken out. Rounding in units of w is about 0.1 for the heaviest, so the remainder
  // still stands out.
  for (const T weight : {std::sqrt(heaviest), heaviest / 10, heaviest}) {
    SCOPED_TRACE(weight);
    std::vector<I> starts = {0, 2, 3, 4}, indices = {0, 1, 0, 1};
    // The heavy row asks for x[0] + x[1] = 2, the light ones for 0.5 and 1. Sharing the missing
    // 0.5 equally gives 0.75 and 1.25.
    std::vector<T> values = {weight, weight, 1, 1}, b = {2 * weight, T(0.5), 1};
    sparse_matrix_handle<I>* a = nullptr;
    ASSERT_EQ(call::create_csr(&a, 0, 3, 2, starts.data(), starts.data() + 1, indices.data(), values.data()), 0);
    for (const int hint : {0, 1}) {
      ASSERT_EQ(qr::reorder(a, general), 0);
      ASSERT_EQ(qr::set_hint(a, hint), 0);
      ASSERT_EQ(qr::factorize(a, nullptr), 0);
      EXPECT_EQ(typed<T>(a)->qr->rank, 2);
      const auto x = TestFixture::solve(a, b, 2);
      EXPECT_NEAR(x[0] + x[1], 2, 1e-5);
      EXPECT_NEAR(x[0], 0.75, 0.2);  // the light rows have lost digits
    }
    call::destroy(a);
  }
}

// Columns that meet in fewer rows than there are of them: some get no row of R, also without a look at their lengths.
TYPED_TEST(SparseQr, LeavesColumnsOutForWhichNoRowIsLeft) {
  NUQ_QR_TYPES;
  // Columns 0 to 3 have entries in rows 0 and 1, the next four in rows 2 and 3, the last four in
  // rows 4 and 5. Two rows allow a rank of at most 2 for each group, so 6 of 12 columns remain.
  matrix<T> stored(30, 12);
  for (index_t j = 0; j < 12; ++j)
    for (index_t i = 0; i < 2; ++i) stored(i + 2 * (j / 4), j) = T(1 + j * j + i * (j % 4));
  const matrix_under_test<T, I> a(stored, {.repeated = false});
  const auto b = right_side<T>(30);
  ASSERT_EQ(qr::reorder(a.handle(), general), 0);
  ASSERT_EQ(qr::factorize(a.handle(), nullptr), 0);
  EXPECT_EQ(a.records().qr->rank, 6);
  expect_least_squares(stored, TestFixture::solve(a.handle(), b, 12), b, 1);
}

TYPED_TEST(SparseQr, SurvivesEveryFailedAllocation) {
  NUQ_QR_TYPES;
  const auto stored = random_rows<T>(90, 40, 2, 1);
  const matrix_under_test<T, I> a(stored, {});
  const auto b = right_side<T>(90);
  const auto expected = dense_solution(stored, b);
  for (const int pivoting : {0, 1}) {
    int failures = 0, status = 0;
    std::vector<T> x(40);
    const auto call = [&] {
      // Starts again from reorder, because an earlier failure may have left nothing to continue
      // from. The first step that fails ends the attempt, and its status is what the checks below
      // look at.
      if ((status = qr::reorder(a.handle(), general)) || (status = qr::set_hint(a.handle(), pivoting)) ||
          (status = qr::factorize(a.handle(), nullptr)))
        return;
      status = qr::solve(10, a.handle(), nullptr, 102, 1, x.data(), 40, b.data(), 90);
    };
    with_each_allocation_failing([&] {
      call();
      failures += status == NUQ_SPARSE_NO_MEMORY;
      EXPECT_TRUE(status == 0 || status == NUQ_SPARSE_NO_MEMORY) << status;
      if (status == 0) return;
      // After a failure the handle must still be in a definite state: either the reordering is
      // complete and the factorization works, or it is reported as missing.
      const int without_reorder = qr::factorize(a.handle(), nullptr);
      EXPECT_TRUE(without_reorder == 0 || without_reorder == NUQ_SPARSE_MISSING) << without_reorder;
    });
    // Makes sure that the failures have really reached the steps, before the final attempt is
    // checked for a right solution.
    EXPECT_GT(failures, 20);
    EXPECT_EQ(status, 0);
    expect_close(x, expected);
  }
}

TYPED_TEST(SparseQr, SaysWhatItCannotDo) {
  NUQ_QR_TYPES;
  const auto tall = random_rows<T>(9, 4, 1, 7), wide = random_rows<T>(4, 9, 1, 7);
  const nuq_sparse_descriptor symmetric{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};
  const matrix_under_test<T, I> a(tall, {}), too_wide(wide, {}), by_columns(tall, {.format = storage_format::csc}),
      pattern(tall, {.pattern = true});
  std::vector<T> x(9), b(9);
  const auto solve = [&](int operation, int layout, I columns, I ldx) {
    return qr::solve(operation, a.handle(), nullptr, layout, columns, x.data(), ldx, b.data(), 9);
  };
  EXPECT_EQ(qr::reorder(nullptr, general), 1);
  EXPECT_EQ(qr::reorder(a.handle(), symmetric), 6);
  EXPECT_EQ(qr::reorder(too_wide.handle(), general), 6);
  EXPECT_EQ(qr::reorder(by_columns.handle(), general), 6);
  EXPECT_EQ(qr::reorder(pattern.handle(), general), 5);
  // Without a reordering there is nothing to attach a hint to or to factorize, and after it a
  // solution still has to wait for the factorization. The calls up to the first successful solve
  // depend on this order.
  EXPECT_EQ(qr::set_hint(a.handle(), 1), 1);
  EXPECT_EQ(qr::factorize(a.handle(), nullptr), 1);
  ASSERT_EQ(qr::reorder(a.handle(), general), 0);
  EXPECT_EQ(solve(10, 102, 1, 9), 1);
  ASSERT_EQ(qr::factorize(a.handle(), nullptr), 0);
  EXPECT_EQ(solve(10, 102, 1, 9), 0);
  // Operation 11 is refused with 6 in the next call, so the 3 here shows that the number of right
  // sides is checked before the operation.
  EXPECT_EQ(solve(11, 102, 0, 9), 3);
  EXPECT_EQ(solve(11, 102, 1, 9), 6);
  EXPECT_EQ(solve(10, 102, 2, 9), 6);
  EXPECT_EQ(solve(10, 101, 1, 2), 6);
  // The same layout gives 6 with a leading dimension of 2, so a negative one is noticed before the
  // layout is refused.
  EXPECT_EQ(solve(10, 101, 1, -1), 3);
  EXPECT_EQ(qr::solve(10, a.handle(), nullptr, 102, 1, nullptr, 9, b.data(), 9), 1);
  ASSERT_EQ(qr::reorder(a.handle(), general), 0);
  EXPECT_EQ(solve(10, 102, 1, 9), 1) << "the old factor is gone";
}

}  // namespace
}  // namespace nuq::test
