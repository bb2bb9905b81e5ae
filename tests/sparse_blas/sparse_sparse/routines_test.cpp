/*
 * Runs the routines that sort, add and multiply sparse matrices, for each pair of element and
 * index type, and compares them with dense sums and products. few_entries() makes the operands,
 * operated() and product() the expected matrix. check_requests() then drives a routine through its
 * requests: 1 counts the entries, 2 fills arrays with the starts from that count, and 0 does both
 * at once. expect_matrix() turns each sparse result back into a dense one.
 */
#include "sparse_blas/sparse_sparse/routines.hpp"

#include "sparse_blas/reference.hpp"
#include "support/guarded.hpp"
#include "support/teams.hpp"

// Sparse results against dense ones. The matrices aren't square and have empty rows, columns in any order and repeated columns.
// Their values are small whole numbers, so that any difference is a fault, also one between two numbers of threads.
namespace nuq::test {
namespace {

template <class T, class I>
struct routines;
// `w` is the part of the name for the width of the index, `t` the letter of the element type.
// `value` and `index` let typed tests get both types back from the one parameter they have.
#define NUQ_TABLE(w, t, T, I)                                                  \
  template <>                                                                  \
  struct routines<T, I> {                                                      \
    using value = T;                                                           \
    using index = I;                                                           \
    static constexpr auto* sort = nuq_spblas_##w##t##sortrowpar;               \
    static constexpr auto* add = nuq_spblas_##w##nuq_##t##csradd;              \
    static constexpr auto* multiply = nuq_spblas_##w##nuq_##t##csrmultcsr;     \
    static constexpr auto* multiply_dense = nuq_spblas_##w##nuq_##t##csrmultd; \
  };
NUQ_EACH_SPARSE_PAIR(NUQ_TABLE)

template <class T>
matrix<T> few_entries(index_t rows, index_t columns, unsigned seed) {
  // Rows 2, 7, 12 and so on are emptied. Matrices with more than 200 places also keep just every
  // seventh place of a row, except in row 0, which stays as filled: of 41 columns, row 1 keeps 6,
  // 13, 20, 27 and 34.
  matrix<T> stored = some_entries<T>(rows, columns, seed);
  for (index_t i = 0; i < rows; ++i)
    for (index_t j = 0; j < columns; ++j)
      if (i % 5 == 2 || (rows * columns > 200 && i > 0 && (i + j) % 7 != 0)) stored(i, j) = T{};
  return stored;
}

template <class T>
matrix<T> operated(char letter, const matrix<T>& stored) {
  // Any letter besides N and C means transposed, which the tests try with x.
  const char operation = letter == 'N' ? 'n' : letter == 'C' ? 'c' : 't';
  return meant<T>({.operation = operation, .kind = 'g'}, stored);
}

template <class T>
matrix<T> product(const matrix<T>& a, const matrix<T>& b) {
  matrix<T> c(*a.rows(), *b.columns());
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t l = 0; l < *a.columns(); ++l)
      for (index_t j = 0; j < *b.columns(); ++j) c(i, j) += a(i, l) * b(l, j);
  return c;
}

// C's arrays with room for `capacity` entries; a step beyond them is a crash.
template <class T, class I>
struct result {
  result(index_t rows, index_t room) : capacity(static_cast<I>(room)), values(room), columns(room), starts(rows + 1, true) {}
  // `status` starts with a number that no test expects, so a routine that forgets to set it is
  // noticed.
  I capacity, status = 99;
  guarded<T> values;
  guarded<I> columns, starts;
};

// `in_order` also demands that no column repeats within a row. Without it, repeated columns are
// accepted and add up to the expected value.
template <class T, class I>
void expect_matrix(const matrix<T>& expected, const result<T, I>& c, bool in_order) {
  const index_t rows = *expected.rows();
  // Leaves the function on failure, as the starts of a failed call can't be used to find the rows
  // below.
  ASSERT_EQ(c.status, 0);
  ASSERT_EQ(c.starts.data()[0], 1);
  matrix<T> found(rows, *expected.columns());
  for (index_t row = 0; row < rows; ++row) {
    const I *const first = c.columns.data() + c.starts.data()[row] - 1, *const last =
                                                                            c.columns.data() + c.starts.data()[row + 1] - 1;
    if (in_order) {
      // With less_equal, equal neighbours count as unsorted: columns 1, 3, 3 fail, because 3 <= 3
      // holds for the last pair.
      EXPECT_TRUE(std::is_sorted(first, last, std::less_equal<I>())) << "row " << row;
    }
    for (const I* column = first; column < last; ++column)
      found(row, *column - 1) += c.values.data()[column - c.columns.data()];
  }
  EXPECT_EQ(found, expected);
}

// Counting needs no values.
template <class I, class Values>
auto unless_counting(I request, Values& values) {
  // A null pointer makes a routine crash if it reads values while it counts.
  return request == 1 ? nullptr : values.data();
}

// call(request, c) makes the sparse result, in one step and in two, also with too little room.
template <class T, class I, class Call>
void check_requests(const matrix<T>& expected, bool in_order, const Call& call) {
  const index_t rows = *expected.rows();
  // No room for entries at all: counting may write only the starts.
  result<T, I> pointers(rows, 0);
  call(I(1), pointers);
  ASSERT_EQ(pointers.status, 0);
  // Starts are one-based, so the last one is the number of entries plus 1.
  const index_t entries = pointers.starts.data()[rows] - 1;
  result<T, I> second(rows, entries), whole(rows, entries);
  // Request 2 builds on the starts of the count, so they have to be in place before the call.
  std::copy_n(pointers.starts.data(), rows + 1, second.starts.data());
  call(I(2), second);
  expect_matrix(expected, second, in_order);
  call(I(0), whole);
  expect_matrix(expected, whole, in_order);
  // Both ways have to give the same values in the same order, also where the rows are unsorted.
  EXPECT_TRUE(std::equal(whole.values.data(), whole.values.data() + entries, second.values.data()));
  for (const index_t room : {entries - 1, index_t{0}}) {
    // Without entries, no room is too little. With a single one, both rooms are 0.
    if (room < 0 || room >= entries) continue;
    result<T, I> small(rows, room);
    call(I(0), small);
    // Finds the first row that ends behind the room; the loop stops because the last row does.
    // With starts {1, 3, 3, 6} and room for 4, the rows end at 2, 2 and 5, so `first` is 2 and the
    // status has to be 3, the one-based number of that row.
    index_t first = 0;
    while (pointers.starts.data()[first + 1] - 1 <= room) ++first;
    EXPECT_EQ(small.status, first + 1) << "room for " << room << " of " << entries;
  }
}

template <class Routines>
class SparsePairs : public testing::Test {};
using every_type =
    testing::Types<routines<float, std::int64_t>, routines<double, std::int64_t>, routines<cfloat, std::int64_t>,
                   routines<cdouble, std::int64_t>, routines<float, std::int32_t>, routines<double, std::int32_t>,
                   routines<cfloat, std::int32_t>, routines<cdouble, std::int32_t>>;
TYPED_TEST_SUITE(SparsePairs, every_type);

struct size {
  index_t m, n, k;
};
// A is m by n, and for products k is the number of columns of B. Sums leave k unused.
constexpr size sizes[] = {{7, 5, 9}, {1, 6, 1}, {90, 41, 70}};

TYPED_TEST(SparsePairs, Add) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const T beta(3);
  for (const auto& [rows, columns, _] : sizes)
    for (const char letter : {'N', 'T', 'C', 'x'}) {
      SCOPED_TRACE(testing::Message() << rows << " by " << columns << ' ' << letter);
      const matrix<T> a = few_entries<T>(rows, columns, 1);
      matrix<T> expected = operated(letter, a);
      // B takes the shape of op(A), so its sides are swapped for all letters but N.
      const matrix<T> b = few_entries<T>(*expected.rows(), *expected.columns(), 2);
      for (index_t i = 0; i < *b.rows(); ++i)
        for (index_t j = 0; j < *b.columns(); ++j) expected(i, j) += beta * b(i, j);
      const csr<T, I> left(a, 1), right(b, 1);
      const I m = static_cast<I>(rows), n = static_cast<I>(columns), sort = 0;
      in_every_team([&] {
        // Sorted rows without repeated columns are expected although `sort` is 0 and the operands
        // have neither.
        check_requests<T, I>(expected, true, [&](I request, result<T, I>& c) {
          TypeParam::add(&letter, &request, &sort, &m, &n, unless_counting(request, left.values), left.columns.data(),
                         left.starts.data(), &beta, unless_counting(request, right.values), right.columns.data(),
                         right.starts.data(), c.values.data(), c.columns.data(), c.starts.data(), &c.capacity, &c.status);
        });
      });
    }
}

TYPED_TEST(SparsePairs, Multiply) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  for (const auto& [rows, columns, more] : sizes)
    for (const char letter : {'N', 'T', 'C', 'x'})
      for (I sort = 0; sort <= (letter == 'N' || rows == 7 ? 8 : 0); ++sort) {
        SCOPED_TRACE(testing::Message() << rows << " by " << columns << ' ' << letter << " sort " << sort);
        const matrix<T> a = few_entries<T>(rows, columns, 1), op = operated(letter, a),
                        b = few_entries<T>(*op.columns(), more, 2);
        const matrix<T> expected = product(op, b);
        const I m = static_cast<I>(rows), n = static_cast<I>(columns), k = static_cast<I>(more);
        // Unlike expect_matrix(), this accepts equal neighbours: sorting an operand doesn't join
        // its repeated columns.
        const auto is_in_order = [](const csr<T, I>& rows_of) {
          bool is = true;
          for (std::size_t i = 0; i + 1 < rows_of.starts.size(); ++i)
            is = is &&
                 std::is_sorted(&rows_of.columns[0] + rows_of.starts[i] - 1, &rows_of.columns[0] + rows_of.starts[i + 1] - 1);
          return is;
        };
        in_every_team([&] {
          // Some values of `sort` reorder the operands in place, so each team starts with new
          // copies. They are shared by all requests of one check.
          csr<T, I> left(a, 1), right(b, 1);
          // For 4 to 7 the rows of the result may come in any order; their sums are compared all
          // the same.
          check_requests<T, I>(expected, sort < 4 || sort > 7, [&](I request, result<T, I>& c) {
            TypeParam::multiply(&letter, &request, &sort, &m, &n, &k, unless_counting(request, left.values),
                                left.columns.data(), left.starts.data(), unless_counting(request, right.values),
                                right.columns.data(), right.starts.data(), c.values.data(), c.columns.data(), c.starts.data(),
                                &c.capacity, &c.status);
          });
          // 1 and 4 have to leave A sorted, 2 and 5 B. The bound keeps 7 out, which has the
          // remainder 1 as well.
          if (sort % 3 == 1 && sort < 7) EXPECT_TRUE(is_in_order(left));
          if (sort % 3 == 2 && sort < 7) EXPECT_TRUE(is_in_order(right));
        });
      }
}

TYPED_TEST(SparsePairs, KeepInfiniteNumbers) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  constexpr auto infinity = std::numeric_limits<real_of<T>>::infinity();
  // The sum is 2 + 2 * a and the product a * 2, and both have to be a again. A complex product
  // worked out the plain way would multiply infinity by the zero imaginary part of 2 and give NaN.
  T a = make_value<T>(infinity, infinity), b(2), c[2];
  I one = 1, zero = 0, starts[] = {1, 2}, column = 1, new_starts[2], new_columns[2], status;
  TypeParam::add("N", &zero, &zero, &one, &one, &b, &column, starts, &b, &a, &column, starts, c, new_columns, new_starts, &one,
                 &status);
  EXPECT_EQ(c[0], a);
  TypeParam::multiply("N", &zero, &zero, &one, &one, &one, &a, &column, starts, &b, &column, starts, c, new_columns, new_starts,
                      &one, &status);
  EXPECT_EQ(c[0], a);
}

TYPED_TEST(SparsePairs, MultiplyIntoDense) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  for (const auto& [rows, columns, more] : sizes)
    for (const char letter : {'N', 'T', 'C', 'x'}) {
      SCOPED_TRACE(testing::Message() << rows << " by " << columns << ' ' << letter);
      const matrix<T> a = few_entries<T>(rows, columns, 1), op = operated(letter, a),
                      b = few_entries<T>(*op.columns(), more, 2);
      const matrix<T> expected = product(op, b);
      const csr<T, I> left(a, 1), right(b, 1);
      const I m = static_cast<I>(rows), n = static_cast<I>(columns), k = static_cast<I>(more),
              ldc = static_cast<I>(*expected.ld());
      const auto check = [&] {
        // The routine takes no factor for the old c, and `expected` is the product alone, so
        // nothing of what c held may remain.
        matrix<T> c(*expected.rows(), *expected.columns(), 5u);
        TypeParam::multiply_dense(&letter, &m, &n, &k, left.values.data(), left.columns.data(), left.starts.data(),
                                  right.values.data(), right.columns.data(), right.starts.data(), c.data(), &ldc);
        EXPECT_EQ(c, expected);
      };
      const with_dynamic off(false);
      in_every_team(check);
      // The routine has no status to report missing memory with, so it has to finish with the
      // right result even when an allocation fails.
      with_each_allocation_failing(check);
    }
}

TYPED_TEST(SparsePairs, SortRows) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const matrix<T> stored = few_entries<T>(90, 70, 1);
  // One-based and inclusive: the indices 1 to 88 below. The first and the last row have to stay as
  // they are.
  const I first = 2, last = 89;
  in_every_team([&] {
    csr<T, I> a(stored, 1);
    const csr<T, I> before = a;
    TypeParam::sort(&first, &last, a.starts.data(), a.columns.data(), a.values.data());
    for (index_t row = 0; row < 90; ++row) {
      // Pairs of column and old place sort by column first, then by place. Columns 3, 1, 3 at
      // places 4, 5, 6 become (1, 5), (3, 4), (3, 6), so values of equal columns keep their order.
      std::vector<std::pair<I, index_t>> order;  // equal columns keep theirs
      for (index_t i = before.starts[row] - 1; i < before.starts[row + 1] - 1; ++i) order.emplace_back(before.columns[i], i);
      if (row > 0 && row < 89) std::sort(order.begin(), order.end());
      std::vector<std::pair<I, T>> expected, found;
      for (const auto& [column, place] : order) expected.emplace_back(column, before.values[place]);
      for (index_t i = a.starts[row] - 1; i < a.starts[row + 1] - 1; ++i) found.emplace_back(a.columns[i], a.values[i]);
      EXPECT_EQ(found, expected) << "row " << row;
    }
  });
}

TEST(SparsePairs, TellsMissingMemory) {
  const matrix<double> a = few_entries<double>(90, 90, 1);
  csr<double, std::int32_t> left(a, 1), right(a, 1);
  const std::int32_t order = 90, request = 0, sort = 0;
  const with_threads count(3);
  for (const char letter : {'N', 'T'}) {
    int failures = 0;
    with_each_allocation_failing([&] {
      // Room for all 90 * 90 places, so that a status other than 0 can't come from too little of
      // it.
      result<double, std::int32_t> c(90, 8100);
      nuq_spblas_lp64_nuq_dcsrmultcsr(&letter, &request, &sort, &order, &order, &order, left.values.data(), left.columns.data(),
                                      left.starts.data(), right.values.data(), right.columns.data(), right.starts.data(),
                                      c.values.data(), c.columns.data(), c.starts.data(), &c.capacity, &c.status);
      // A call may also succeed here, but then its result has to be complete and sorted.
      if (c.status == 0) return expect_matrix(product(operated(letter, a), a), c, true);
      EXPECT_EQ(c.status, -1);
      ++failures;
    });
    // At least one failure has to show for T, or the check of the status above would never have
    // run. For N, none is fine too.
    if (letter == 'T') EXPECT_GT(failures, 0);
  }
}

}  // namespace
}  // namespace nuq::test
