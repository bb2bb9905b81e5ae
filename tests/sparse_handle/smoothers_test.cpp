/*
 * Checks smoothing steps, called directly and after hints and optimize(), against reference sweeps
 * written out over dense matrices. Helpers build matrices with a heavy diagonal, apply the plain
 * step and compare within an absolute tolerance, which is why larger results are scaled down
 * first. Tests of prepared steps take their reference before the analysis or from a plain formula,
 * then give the hint, call optimize() and repeat the step, some of them with teams of several
 * sizes. Others make sure that preparing a step leaves products and solves alone, that lack of
 * memory does no harm, and that refusals come in a fixed order.
 */
#include "sparse_handle/smooth/calls.hpp"
#include "sparse_handle/smooth/lu_record.hpp"
#include "sparse_handle/smooth/reuse.hpp"
#include "sparse_handle/solve/prepare_sweeps.hpp"
#include "sparse_handle/support/products.hpp"
#include "support/teams.hpp"

// Gauss-Seidel steps and the block LU smoother, against plain sweeps over dense matrices.

namespace nuq::test {
namespace {

// Scales the start by alpha, then updates the rows downwards and upwards again. Each update reads
// x as it is at that moment, so it sees the new values of the rows done before it in the same
// sweep.
template <class T>
void plain_step(const matrix<T>& a, T alpha, const std::vector<T>& b, std::vector<T>& x) {
  const index_t order = *a.rows();
  const auto update = [&](index_t i) {
    T rest = b[i];
    for (index_t j = 0; j < order; ++j)
      if (j != i) rest -= a(i, j) * x[j];
    x[i] = rest / a(i, i);
  };
  // A zero alpha has to overwrite, not multiply: 0 * NaN is NaN, and tests start from NaN in that
  // case.
  for (T& value : x) value = alpha == T{} ? T{} : alpha * value;
  for (index_t i = 0; i < order; ++i) update(i);
  // The first update here repeats the last one of the sweep down and changes nothing, as no other
  // row has moved in between.
  for (index_t i = order - 1; i >= 0; --i) update(i);
}

// Mostly near the diagonal, which outweighs each row. The diagonal is real, so that a Hermitian matrix has it too.
template <class T>
matrix<T> some_grid(index_t order) {
  matrix<T> stored(order, order);
  // Entries (i, j) and (j, i) come from different places of this list, so the triangles differ and
  // a step that reads the wrong one is noticed. With 40 rows, row 20 has neighbours in columns 3,
  // 18, 19, 21, 22 and 37.
  const auto numbers = whole_numbers<T>(order * order, 3);
  for (index_t i = 0; i < order; ++i)
    for (index_t j = 0; j < order; ++j)
      if (i == j)
        stored(i, j) = T{16};
      else if (const index_t apart = std::abs(i - j); apart <= 2 || apart == 17)
        stored(i, j) = numbers[i + j * order] / real_of<T>(2);
  return stored;
}

// Three groups of rows: each row needs some of the other groups, anywhere in them. Threads share that by levels.
template <class T>
matrix<T> some_groups(index_t order) {
  matrix<T> stored(order, order);
  // Rows 0 to 319, 320 to 639 and all the rest: without the cap, rows from 960 on would make a
  // fourth group.
  const auto group = [](index_t i) { return std::min<index_t>(i / 320, 2); };
  // Rows of one group never read each other, so they can be updated in any order. The test on i *
  // j gives the same answer for j * i, so the pattern is symmetric while the values aren't. Row 2
  // needs columns that leave 16 when divided by 31, the first of them outside its group being 326:
  // 2 * 326 = 652 = 21 * 31 + 1.
  for (index_t i = 0; i < order; ++i)
    for (index_t j = 0; j < order; ++j)
      if (i == j)
        stored(i, j) = T{32};
      else if (group(i) != group(j) && i * j % 31 == 1)
        stored(i, j) = make_value<T>(1 + j % 3, i % 2) / real_of<T>(4);
  return stored;
}

// The tolerance is absolute, so callers bring their numbers down to a moderate size first. A NaN
// fails too, since no comparison with it holds. The assertion leaves just this function, and the
// caller goes on.
template <class T>
void expect_close(const std::vector<T>& x, const std::vector<T>& expected) {
  const double tolerance = sizeof(real_of<T>) == 4 ? 2e-5 : 1e-13;
  for (std::size_t i = 0; i < x.size(); ++i) ASSERT_LT(std::abs(x[i] - expected[i]), tolerance) << "place " << i;
}

template <class Pair>
class HandleSmoothers : public handle_test<Pair> {};
TYPED_TEST_SUITE(HandleSmoothers, handle_types);

TYPED_TEST(HandleSmoothers, GaussSeidelStepsAreTwoSweeps) {
  NUQ_HANDLE_TYPES;
  const T nan = std::numeric_limits<real_of<T>>::quiet_NaN();
  // 1 has no neighbours at all, and 19 is just enough for a few entries 17 places from the
  // diagonal.
  for (const index_t order : {1, 19, 300}) {
    const auto stored = some_grid<T>(order);
    const auto b = fractions<T>(order, 1);
    for (const storage_case& c : {storage_case{}, storage_case{.base = 1, .gaps = true}}) {
      const matrix_under_test<T, I> a(stored, c);
      for (const nuq_sparse_descriptor& of : std::vector<nuq_sparse_descriptor>{{NUQ_SPARSE_GENERAL, 0, 0},
                                                                                {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, 50},
                                                                                {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, 50},
                                                                                {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_FULL, 50},
                                                                                {NUQ_SPARSE_HERMITIAN, NUQ_SPARSE_LOWER, 50},
                                                                                {NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_UPPER, 50}})
        for (const T alpha : {T{1}, T{}, make_value<T>(2, 1)}) {
          SCOPED_TRACE(testing::Message() << c << ", order " << order << ", type " << of.type << ", fill " << of.fill
                                          << ", alpha " << alpha);
          // The reference needs every entry written out. For a full symmetric matrix that is what
          // is stored, otherwise meant() derives it from the descriptor.
          const auto whole = of.fill == NUQ_SPARSE_FULL ? stored : meant(NUQ_SPARSE_AS_IS, of, stored);
          const auto start = fractions<T>(order, 2);
          // With alpha zero the old x must not be read: it is NaN, which would spread into the
          // result.
          auto expected = start, x = alpha == T{} ? std::vector<T>(order, nan) : start, again = x;
          plain_step(whole, alpha, b, expected);
          ASSERT_EQ(call::symgs(10, a.handle(), of, alpha, b.data(), x.data()), 0);
          expect_close(x, expected);
          if (of.type == NUQ_SPARSE_GENERAL)  // memory only makes it faster
            with_each_allocation_failing([&] {
              // The attempt before has changed x, so each one needs the start again.
              x = start;
              ASSERT_EQ(call::symgs(10, a.handle(), of, alpha, b.data(), x.data()), 0);
              expect_close(x, expected);
            });

          // y is output alone, so a place that the call forgets stays NaN and fails below.
          std::vector<T> y(order, nan), product(order);
          ASSERT_EQ(call::symgs_mv(10, a.handle(), of, alpha, b.data(), again.data(), y.data()), 0);
          expect_close(again, expected);
          // The product belongs to x after both sweeps, so it is built from the expected solution.
          // Both sides are divided by 16, the size of the diagonal, to suit the absolute
          // tolerance.
          for (index_t i = 0; i < order; ++i)
            for (index_t j = 0; j < order; ++j) product[i] += whole(i, j) * expected[j] / real_of<T>(16);
          for (T& value : y) value /= real_of<T>(16);
          expect_close(y, product);
        }
    }
  }
}

// From zero, the sweep forward has no use for what stands above the diagonal.
TYPED_TEST(HandleSmoothers, InfiniteEntriesReachNoRowsBelow) {
  NUQ_HANDLE_TYPES;
  auto stored = some_grid<T>(40);
  // Row 20 is the only one to hold it. Multiplied by the zero that x[21] still is in the sweep
  // down, it would give NaN and reach the rows below.
  stored(20, 21) = std::numeric_limits<real_of<T>>::infinity();
  const matrix_under_test<T, I> a(stored, {.sorted = true, .repeated = false});
  const auto b = fractions<T>(40, 1);
  std::vector<T> x(40);
  ASSERT_EQ(call::symgs(10, a.handle(), {NUQ_SPARSE_GENERAL, 0, 0}, T{}, b.data(), x.data()), 0);
  // On the way up, rows 39 to 21 are done before row 20 meets its infinite entry, so they stay
  // finite. Rows 19 and 18 then read x[20], and from there it gets to all rows above.
  for (index_t i = 0; i < 40; ++i) EXPECT_EQ(std::isfinite(std::abs(x[i])), i > 20) << "row " << i;
}

// Products and solves with the whole matrix and its triangles, one after the other.
template <class T, class I>
std::vector<T> other_operations(const sparse_matrix_handle<I>* a, int fill, const std::vector<T>& x) {
  using call = api<T, I>;
  // Each call adds its numbers and one dot product, which is zero where there is none. Three
  // descriptors, three pairs of factors and three calls make 27 * (n + 1) numbers, 1647 for 60
  // rows. The order is fixed, so two results can be compared place by place.
  std::vector<T> results;
  // Divides by 64, and the dot product also by the length, because expect_close() has an absolute
  // tolerance.
  const auto keep = [&](int status, std::vector<T>& y, T dot) {
    EXPECT_EQ(status, 0);
    for (const T& value : y) results.push_back(value / real_of<T>(64));
    results.push_back(dot / real_of<T>(64 * x.size()));
  };
  for (const nuq_sparse_descriptor& of : {nuq_sparse_descriptor{NUQ_SPARSE_SYMMETRIC, fill, NUQ_SPARSE_NON_UNIT},
                                          nuq_sparse_descriptor{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT},
                                          nuq_sparse_descriptor{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT}})
    for (const auto& [alpha, beta] : std::vector<scale<T>>{{T{1}, T{}}, {T{1}, T{1}}, {T{2}, T{1}}}) {
      // All three start from x. Where beta isn't zero, the products add to these values, so y
      // can't start empty.
      auto y = x, with_dot = x, solution = x;
      T dot{};
      keep(call::mv(10, alpha, a, of, x.data(), beta, y.data()), y, T{});
      keep(call::dotmv(10, alpha, a, of, x.data(), beta, with_dot.data(), &dot), with_dot, dot);
      keep(call::trsv(10, alpha, a, of, x.data(), solution.data()), solution, T{});
    }
  return results;
}

// Products with a symmetric matrix read one triangle. A step for all that is stored reads both.
TYPED_TEST(HandleSmoothers, PreparedStepsLeaveProductsAsTheyWere) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_grid<T>(60);
  const auto x = fractions<T>(60, 1);
  for (const bool one_triangle : {false, true}) {
    const nuq_sparse_descriptor upper{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT};
    // With one triangle stored, a full symmetric step and a product that mirrors a triangle mean
    // different matrices. Data prepared for the one must not serve the other.
    const matrix_under_test<T, I> a(one_triangle ? meant(10, upper, stored) : stored, {});
    const auto before = other_operations<T, I>(a.handle(), NUQ_SPARSE_FULL, x);
    ASSERT_EQ(call::set_symgs_hint(a.handle(), 10, {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_FULL, NUQ_SPARSE_NON_UNIT}, 100), 0);
    ASSERT_EQ(call::optimize(a.handle()), 0);
    // Without a prepared procedure the comparison below would say nothing about preparation.
    ASSERT_TRUE(a.handle()->hints[symgs_hint]->procedure);
    expect_close(other_operations<T, I>(a.handle(), NUQ_SPARSE_FULL, x), before);
  }
}

// Their reciprocals are infinite.
TYPED_TEST(HandleSmoothers, DenormalDiagonalsDivideAfterAnalysisToo) {
  NUQ_HANDLE_TYPES;
  using R = real_of<T>;
  if (is_complex<T>) return;  // these are multiplied by reciprocals everywhere
  auto stored = some_grid<T>(40);
  // Cuts row 9 off from the others, so its solution is just b[9] / stored(9, 9), and its tiny
  // diagonal touches no other row.
  for (index_t i = 0; i < 40; ++i) stored(9, i) = stored(i, 9) = T{};
  // For float this is 2^-126 / 16 = 2^-130. Its reciprocal, 2^130, is beyond the largest float,
  // and double overflows likewise.
  stored(9, 9) = std::numeric_limits<R>::min() / R{16};
  auto b = fractions<T>(40, 1);
  // Three times a power of two is exact even down here, so the quotient is exactly 3 and can be
  // tested without a tolerance.
  b[9] = R{3} * stored(9, 9);
  const nuq_sparse_descriptor of{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};
  for (const int calls : {1, 100}) {
    const matrix_under_test<T, I> a(stored, {.sorted = true, .repeated = false});
    std::vector<T> x[2], y[2];
    // The first turn runs before any analysis, the second after it. What optimize() does at the
    // end of the second turn isn't used any more.
    for (int i = 0; i < 2; ++i) {
      x[i].resize(40), y[i].resize(40);
      EXPECT_EQ(call::symgs(10, a.handle(), of, T{}, b.data(), x[i].data()), 0);
      EXPECT_EQ(call::trsv(10, T{1}, a.handle(), of, b.data(), y[i].data()), 0);
      EXPECT_EQ(std::real(x[i][9]), R{3});
      EXPECT_EQ(std::real(y[i][9]), R{3});
      call::set_symgs_hint(a.handle(), 10, of, calls);
      call::set_sv_hint(a.handle(), 10, of, calls);
      EXPECT_EQ(call::optimize(a.handle()), 0);
    }
    expect_close(x[1], x[0]);
    expect_close(y[1], y[0]);
  }
}

// Teams of all sizes find the same bits, and what else the handle does stays as it was.
TYPED_TEST(HandleSmoothers, PreparedStepsAreTheSameSweeps) {
  NUQ_HANDLE_TYPES;
  const T nan = std::numeric_limits<real_of<T>>::quiet_NaN();
  constexpr index_t order = 1000;
  const auto b = fractions<T>(order, 1), start = fractions<T>(order, 2);
  const struct {
    int fill;
    bool by_levels;
  } cases[] = {{NUQ_SPARSE_LOWER, false}, {NUQ_SPARSE_UPPER, false}, {NUQ_SPARSE_FULL, false}, {NUQ_SPARSE_FULL, true}};
  for (const auto& [fill, by_levels] : cases) {
    auto stored = by_levels ? some_groups<T>(order) : some_grid<T>(order);
    // The full descriptor takes both triangles as they are stored, so they have to mirror each
    // other first. Otherwise the products in other_operations() would depend on which triangle
    // they read.
    if (fill == NUQ_SPARSE_FULL) stored = meant(10, {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT}, stored);
    const matrix_under_test<T, I> a(stored, {.base = 1, .gaps = true});
    const nuq_sparse_descriptor of{NUQ_SPARSE_SYMMETRIC, fill, NUQ_SPARSE_NON_UNIT};
    // Taken before the hint, to show later that the analysis has changed none of it.
    const auto others_before = other_operations<T, I>(a.handle(), fill, b);
    std::vector<std::vector<T>> expected;
    const T alphas[] = {T{1}, T{}, make_value<T>(2, 1)};
    // Runs the step with and without the product and demands the same bits of both. Returns the
    // solution followed by the scaled product, 2000 numbers, so one comparison covers both.
    const auto step = [&](T alpha) {
      auto x = alpha == T{} ? std::vector<T>(order, nan) : start, alone = x;
      std::vector<T> y(order, nan);
      EXPECT_EQ(call::symgs_mv(10, a.handle(), of, alpha, b.data(), x.data(), y.data()), 0);
      EXPECT_EQ(call::symgs(10, a.handle(), of, alpha, b.data(), alone.data()), 0);
      EXPECT_TRUE(x == alone);
      for (T& value : y) value /= real_of<T>(16);
      x.insert(x.end(), y.begin(), y.end());
      return x;
    };
    // The reference is the same handle before it is optimized, so this has to come before the
    // hint.
    for (const T alpha : alphas) expected.push_back(step(alpha));
    ASSERT_EQ(call::set_symgs_hint(a.handle(), 10, of, 100), 0);
    ASSERT_EQ(call::optimize(a.handle()), 0);
    EXPECT_NE(a.handle()->hints[symgs_hint]->procedure, nullptr);
    // Only the matrix in groups should get a numbering of its own. This makes sure that both ways
    // of preparing are really run.
    EXPECT_EQ(!!sweeps_of<T>(a.handle(), fill).numbering, by_levels);
    for (int i = 0; i < 3; ++i) {
      SCOPED_TRACE(testing::Message() << "fill " << fill << ", alpha " << alphas[i]);
      // Preparation may change the rounding, so against the old numbers closeness is enough. Among
      // teams the result must not depend on the number of threads, so there the bits count.
      const auto first = step(alphas[i]);
      expect_close(first, expected[i]);
      in_every_team([&] { EXPECT_TRUE(step(alphas[i]) == first); });
    }
    // Data prepared for the lower or the full fill also hold a step for the lower triangle, those
    // for the upper fill don't.
    EXPECT_EQ(find_step(*a.handle(), 10, {NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT}, true) != nullptr,
              fill != NUQ_SPARSE_UPPER);
    const with_threads three(3);
    expect_close(other_operations<T, I>(a.handle(), fill, b), others_before);
  }
}

// D = 0 and inverse diagonal blocks make a block Gauss-Seidel step. Blocks of a diagonal matrix have an obvious inverse.
TYPED_TEST(HandleSmoothers, BlockStepsAreTwoSweepsOverBlocks) {
  NUQ_HANDLE_TYPES;
  for (const index_t block_size : {1, 3, 4}) {
    const index_t order = 6 * block_size;
    // Clears what couples the rows within a block. Each diagonal block is then diagonal itself,
    // and a sweep over blocks does the same as plain_step() over single rows.
    auto stored = some_grid<T>(order);
    for (index_t i = 0; i < order; ++i)
      for (index_t j = 0; j < order; ++j)
        if (i != j && i / block_size == j / block_size) stored(i, j) = T{};
    const matrix_under_test<T, I> a(stored, {.format = storage_format::bsr, .block_size = static_cast<int>(block_size)});
    // Both hold one block per block row, 6 * block_size * block_size numbers. added stays zero,
    // which is D = 0.
    std::vector<T> added(order * block_size), inverses = added;
    // Row i of the blocks starts at i * block_size. With blocks of 3, row 4 is the middle row of
    // block 1, and its diagonal is at 4 * 3 + 1 = 13.
    for (index_t i = 0; i < order; ++i) inverses[i * block_size + i % block_size] = T{1} / stored(i, i);
    const auto b = fractions<T>(order, 1);
    auto x = fractions<T>(order, 2), expected = x;
    plain_step(stored, T{1}, b, expected);
    const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0};
    const int status = call::lu_smoother(10, a.handle(), general, added.data(), inverses.data(), x.data(), b.data());
    if (is_complex<T>) {
      EXPECT_EQ(status, NUQ_SPARSE_NOT_SUPPORTED);
      continue;
    }
    ASSERT_EQ(status, 0);
    expect_close(x, expected);

    // The same rows behind another one, which isn't the handle's.
    auto starts = a.starts, columns = a.indices;
    auto values = a.values;
    // All rows now start one block later, so the first start is 1 instead of 0. Code that counts
    // blocks from the front of the arrays would pick up the 55s.
    for (I& start : starts) ++start;
    columns.insert(columns.begin(), 0);
    values.insert(values.begin(), block_size * block_size, T{55});
    sparse_matrix_handle<I>* later = nullptr;
    ASSERT_EQ(call::create_bsr(&later, 0, NUQ_SPARSE_ROW_MAJOR, 6, 6, static_cast<I>(block_size), starts.data(),
                               starts.data() + 1, columns.data(), values.data()),
              0);
    x = fractions<T>(order, 2);
    EXPECT_EQ(call::lu_smoother(10, later, general, added.data(), inverses.data(), x.data(), b.data()), 0);
    call::destroy(later);
    expect_close(x, expected);

    // With D, the solution of (A - D) * x = b stays where it is.
    for (index_t i = 0; i < order * block_size; ++i) added[i] = T(i % 3) / real_of<T>(4);
    // Builds b = (A - D) * x for the expected x. With blocks of 3, row 4 takes the added numbers
    // 12 to 14 times x[3] to x[5].
    std::vector<T> right_hand_side(order);
    for (index_t i = 0; i < order; ++i) {
      for (index_t j = 0; j < order; ++j) right_hand_side[i] += stored(i, j) * expected[j];
      for (index_t j = 0; j < block_size; ++j)
        right_hand_side[i] -= added[i * block_size + j] * expected[i / block_size * block_size + j];
    }
    // The residual of this x is zero, so the correction is zero whatever the inverses are, and x
    // may move by no more than rounding.
    x = expected;
    ASSERT_EQ(call::lu_smoother(10, a.handle(), general, added.data(), inverses.data(), x.data(), right_hand_side.data()), 0);
    expect_close(x, expected);
  }
}

// One step as its formula says: r := b - (A - D) * x; z := E * (r - L * z); z := z - E * U * z; x := x + z.
template <class T>
void plain_block_step(const matrix<T>& a, index_t size, const std::vector<T>& added, const std::vector<T>& inverses,
                      std::vector<T>& x, std::vector<T> rest) {
  const index_t rows = *a.rows();
  std::vector<T> z(rows);
  // Adds a block times a vector. The blocks are dense, stored by rows, one for each block row.
  const auto add_block = [&](const std::vector<T>& blocks, index_t row, const T* from, T* to) {
    for (index_t i = 0; i < size; ++i)
      for (index_t j = 0; j < size; ++j) to[i] += blocks[(row * size + i) * size + j] * from[j];
  };
  // Subtracts one block row of the matrix times a vector, limited to columns from first up to but
  // not including last. The limits pick the part left or right of the diagonal block.
  const auto subtract = [&](index_t row, index_t first, index_t last, const std::vector<T>& from, T* to) {
    for (index_t i = 0; i < size; ++i)
      for (index_t j = first; j < last; ++j) to[i] -= a(row * size + i, j) * from[j];
  };
  // rest starts as b and is turned into the residual block by block. That works in the same loop
  // as the sweep because x itself stays untouched until the end, and the rows before have their z
  // already.
  for (index_t row = 0; row < rows / size; ++row) {
    subtract(row, 0, *a.columns(), x, &rest[row * size]);
    add_block(added, row, &x[row * size], &rest[row * size]);
    subtract(row, 0, row * size, z, &rest[row * size]);
    add_block(inverses, row, &rest[row * size], &z[row * size]);
  }
  // Runs upwards in place: the blocks below have their final z when a row reads them. sums holds
  // -U * z, so adding E * sums gives z - E * U * z.
  for (index_t row = rows / size - 1; row >= 0; --row) {
    std::vector<T> sums(size);
    subtract(row, (row + 1) * size, rows, z, sums.data());
    add_block(inverses, row, sums.data(), &z[row * size]);
  }
  // Columns without a row have no correction, so their x keeps its value.
  for (index_t i = 0; i < rows; ++i) x[i] += z[i];
}

// The blocks are points of a grid. Calls the prepared way itself, which also serves what the public function refuses. The last
// columns have no row.
TYPED_TEST(HandleSmoothers, PreparedBlockStepsFollowTheFormula) {
  NUQ_HANDLE_TYPES;
  // Five lines of 40 points, each point a block row.
  constexpr index_t line = 40, rows = 5 * line;
  for (const storage_case& c :
       {storage_case{.format = storage_format::bsr, .block_size = 4},
        storage_case{.format = storage_format::bsr, .base = 1, .block_size = 3, .sorted = false},
        storage_case{.format = storage_format::bsr, .block_size = 4, .block_layout = NUQ_SPARSE_COLUMN_MAJOR}}) {
    const index_t size = c.block_size, order = rows * size;
    // Two more block columns than rows. They are reached from the last line, one line apart: row
    // 160 reads column 200 and row 161 column 201.
    matrix<T> stored(order, order + 2 * size);
    const auto numbers = fractions<T>(order * (order + 2 * size), 3);
    // A point is coupled to itself, to its neighbours within the line and to the points one line
    // away. Rows 39 and 40 are next to each other by number but lie in different lines, so they
    // have no entry.
    for (index_t i = 0; i < order; ++i)
      for (index_t j = 0; j < order + 2 * size; ++j)
        if (const index_t row = i / size, column = j / size, apart = std::abs(row - column);
            apart == 0 || apart == line || (apart == 1 && row / line == column / line))
          stored(i, j) = numbers[i + j * order];
    const matrix_under_test<T, I> a(stored, c);
    const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0};
    ASSERT_EQ(call::set_lu_smoother_hint(a.handle(), 10, general, 100), 0);
    // The second call finds the data of the first already there and must leave a step that works.
    for (int times = 0; times < 2; ++times) ASSERT_EQ(call::optimize(a.handle()), 0);
    EXPECT_TRUE(a.records().storage->optimized->lu_smoother->graph.pays());

    // start is as long as a row of the matrix, longer than b, because the residual also reads the
    // columns without a row.
    const auto b = fractions<T>(order, 1), start = fractions<T>(order + 2 * size, 2), added = fractions<T>(order * size, 4);
    auto inverses = fractions<T>(order * size, 5);
    // These needn't be true inverses, since the formula takes any blocks. Smaller ones keep the
    // solution at a size that suits the tolerance.
    for (T& value : inverses) value /= real_of<T>(16);
    auto expected = start;
    plain_block_step(stored, size, added, inverses, expected, b);
    // The hint keeps the procedure under a general pointer type. The call is valid only after a
    // cast back to the type for this T and I.
    const auto step = reinterpret_cast<lu_smoother_procedure<T, I>*>(a.handle()->hints[lu_smoother_hint]->procedure);
    in_every_team([&] {
      SCOPED_TRACE(testing::Message() << c);
      auto x = start;
      ASSERT_EQ(step(10, a.handle(), general, added.data(), inverses.data(), x.data(), b.data()), 0);
      expect_close(x, expected);
    });

    // What follows goes through the public function, so it is limited to real numbers, base 0 and
    // blocks stored by rows.
    if (is_complex<T> || c.base != 0 || c.block_layout != NUQ_SPARSE_ROW_MAJOR) continue;
    with_each_allocation_failing([&] {  // new data replace the old ones: steps go on without either
      const int status = call::optimize(a.handle());
      EXPECT_TRUE(status == NUQ_SPARSE_SUCCESS || status == NUQ_SPARSE_NO_MEMORY);
      // Suspends the failures for the step and puts the rest of the count back afterwards, so that
      // optimize() alone is put to the test.
      const auto left = std::exchange(controls().fail_allocation, 0);
      auto x = start;
      EXPECT_EQ(call::lu_smoother(10, a.handle(), general, added.data(), inverses.data(), x.data(), b.data()), 0);
      expect_close(x, expected);
      controls().fail_allocation = left;
    });
  }
}

TYPED_TEST(HandleSmoothers, WhatNoStepServesIsRefusedFirst) {
  NUQ_HANDLE_TYPES;
  const matrix_under_test<T, I> a(some_grid<T>(4), {}), columns(some_grid<T>(4), {.format = storage_format::csc});
  const nuq_sparse_descriptor symmetric{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, 50};
  std::vector<T> b(4), x(4);
  const sparse_matrix_handle<I>* const none = nullptr;
  // The handle is missing here as well, but the operation is judged first. The next line has an
  // operation that is served, and there the missing handle is what counts.
  EXPECT_EQ(call::symgs(12, none, symmetric, T{1}, b.data(), x.data()), NUQ_SPARSE_NOT_SUPPORTED);
  EXPECT_EQ(call::symgs(10, none, symmetric, T{1}, b.data(), x.data()), NUQ_SPARSE_MISSING);
  // Handle and descriptor are fine here: the one thing absent is the place for the product.
  EXPECT_EQ(call::symgs_mv(10, a.handle(), symmetric, T{1}, b.data(), x.data(), nullptr), NUQ_SPARSE_MISSING);
  EXPECT_EQ(call::symgs(10, columns.handle(), symmetric, T{1}, b.data(), x.data()), NUQ_SPARSE_NOT_SUPPORTED);
  EXPECT_EQ(call::symgs(10, a.handle(), {NUQ_SPARSE_SYMMETRIC, 43, 50}, T{1}, b.data(), x.data()), NUQ_SPARSE_INVALID);
}

}  // namespace
}  // namespace nuq::test
