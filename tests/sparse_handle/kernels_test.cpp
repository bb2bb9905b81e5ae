/*
 * Calls sparse kernels directly, on arrays built by hand, and compares what they write with
 * results from dense matrices. `row_arrays` turns a dense matrix into row storage counted from 0
 * or 1 and back again. Tests of sparse products first run a structure kernel over parts of the
 * rows to get row lengths, make room from these, and then run the filling kernels over parts again
 * with the same kind of work arrays. The remaining tests cover matrix-vector products, products
 * with the transpose, dense triangles and the data that `optimize` leaves for Gauss-Seidel steps.
 */
#include "sparse_handle/kernels/by_type.hpp"

#include "sparse_handle/solve/sweep_block.hpp"
#include "sparse_handle/support/factors.hpp"
#include "support/switches.hpp"

// Exported kernels as drivers of other programs call them: row range by row range, with arrays moved back by their base, and
// with work arrays that such drivers look at between two calls.
namespace nuq::test {

// A name for one processor only, which has no stub.
template <class T, class I>
struct lone_solve;
// Declares the exported function for one pair of types and ties it to that pair, so that a typed
// test reaches it as `lone_solve<T, I>::call`. The letters p and w are pasted into the function's
// name.
#define NUQ_LONE_SOLVE(p, T, w, I)                                                                            \
  extern "C" int nuq_sparse_##p##_sv_with_symgs_data_avx512_1thr_##w(int, const sparse_matrix_handle<I>*,     \
                                                                     sparse_matrix_descriptor, const T*, T*); \
  template <>                                                                                                 \
  struct lone_solve<T, I> {                                                                                   \
    static constexpr auto* call = nuq_sparse_##p##_sv_with_symgs_data_avx512_1thr_##w;                        \
  };
NUQ_SPARSE_EACH_TYPE(NUQ_LONE_SOLVE)

namespace {

// Rows are stored without gaps, so one array gives both starts and ends. Offsets and columns both
// count from `base`: rows with 2, 0 and 3 entries have starts 1, 3, 3, 6 when the base is 1.
template <class T, class I>
struct row_arrays {
  I base, rows, columns;
  std::vector<I> starts, indices;
  std::vector<T> values;

  row_arrays(const matrix<T>& a, I base)
      : base(base), rows(static_cast<I>(*a.rows())), columns(static_cast<I>(*a.columns())), starts{base} {
    for (I i = 0; i < rows; ++i) {
      // Zeros are left out, and columns come in rising order, which `tell` below depends on.
      for (I j = 0; j < columns; ++j)
        if (a(i, j) != T{}) indices.push_back(j + base), values.push_back(a(i, j));
      starts.push_back(static_cast<I>(indices.size()) + base);
    }
  }
  // Room for rows of known lengths.
  row_arrays(I rows, I columns, I base, std::vector<I> lengths) : base(base), rows(rows), columns(columns), starts(lengths) {
    // The length of row i comes in place i + 1, and place 0 is free for the base. Running sums
    // then turn the lengths into starts: with base 1, lengths 2, 0 and 3 become 1, 3, 3, 6.
    starts[0] = base;
    for (I i = 0; i < rows; ++i) starts[i + 1] += starts[i];
    indices.resize(starts[rows] - base), values.resize(indices.size());
  }
  // Entries are added up, so a column that a kernel wrote twice in one row would show as a wrong
  // sum.
  matrix<T> dense() const {
    matrix<T> a(rows, columns);
    for (I i = 0; i < rows; ++i)
      for (I p = starts[i] - base; p < starts[i + 1] - base; ++p) a(i, indices[p] - base) += values[p];
    return a;
  }
  const I* ends() const { return starts.data() + 1; }
};

template <class Pair>
class SparseKernels : public handle_test<Pair> {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
};
TYPED_TEST_SUITE(SparseKernels, handle_types);

// The markers must all be -1 again after each call, as the next range of rows begins with the same
// array. The ranges include an empty one, 5 to 5, which has to leave them alone too.
TYPED_TEST(SparseKernels, ProductsFindTheirMarkersAgain) {
  NUQ_HANDLE_TYPES;
  const auto left = some_entries<T>(14, 16, 1), right = some_entries<T>(16, 11, 2);
  for (const auto& [of_a, of_b, of_c] : {std::array<I, 3>{0, 0, 0}, {1, 0, 0}, {0, 1, 1}, {1, 1, 1}}) {
    const row_arrays<T, I> a(left, of_a), b(right, of_b);
    // One place more than the 11 columns, as columns counted from 1 reach 11; `lengths` likewise
    // has 14 + 1 places.
    std::vector<I> marks(12, -1), lengths(15);
    for (const auto& [first, last] : {std::pair<I, I>{0, 5}, {5, 5}, {5, 14}}) {
      // The starts of b are moved back by the base of a, not by that of b, because columns of a
      // are what looks them up: with a counted from 1, a stored column 4 must reach `b.starts[3]`.
      // Indices are moved back by the base of their own matrix, whose starts hold the offsets.
      sparse_kernel::csr__g_n_spmm_notr_row_struct<T, I>(first, last, marks.data(), a.starts.data(), a.ends(), a.values.data(),
                                                         a.indices.data() - of_a, b.starts.data() - of_a, b.ends() - of_a,
                                                         b.indices.data() - of_b, lengths.data());
      EXPECT_EQ(marks, std::vector<I>(12, -1));
    }
    // The lengths are complete only now that the ranges together have covered all 14 rows.
    row_arrays<T, I> c(14, 11, of_c, lengths);
    // The three kernels work on the same c, which isn't cleared between them. The comparison at
    // the end therefore sees what the last one left, and values added to those of an earlier
    // kernel would come out too large. The rows are cut at 9 here and at 5 above, so the two
    // passes needn't share their ranges.
    for (const auto kernel : {sparse_kernel::csr__g_n_spmm_notr_row<T, I>, sparse_kernel::csr__g_n_spmm_notr_row_pattern<T, I>,
                              sparse_kernel::csr__g_n_spmm_notr_row_values<T, I>})
      for (const auto& [first, last] : {std::pair<I, I>{0, 9}, {9, 14}}) {
        kernel(11, 0, first, last, marks.data(), a.starts.data(), a.ends(), a.values.data() - of_a, a.indices.data() - of_a,
               b.starts.data() - of_a, b.ends() - of_a, b.indices.data() - of_b, b.values.data() - of_b, of_b, of_c,
               c.starts.data(), c.values.data() - of_c, c.indices.data() - of_c);
        EXPECT_EQ(marks, std::vector<I>(12, -1));
      }
    EXPECT_EQ(c.dense(), product(left, right));
  }
}

// Such a driver tells for each line of the second factor how much of it lies before the rows to come. In its markers it keeps
// which lines it has told: when it fills in the rows, these aren't looked at again.
TYPED_TEST(SparseKernels, UpperProductsTakeWhatTheirCallerKnows) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(14, 16, 1);
  const row_arrays<T, I> x(stored, 1), y(transposed(stored), 0);
  std::vector<I> marks(17), before(16), lengths(15);
  std::vector<std::int64_t> costs(15);
  // Counts, for each line of y that rows `first` to `last` of x refer to, the columns smaller than
  // `first`. Those can't matter to an upper triangle from row `first` on. If a line of y holds
  // columns 1, 4 and 9 and `first` is 4, the count is 1. Without `always`, a line is told only
  // while its marker is still -2, and then gets -1.
  const auto tell = [&](I first, I last, bool always) {
    for (I p = x.starts[first] - 1; p < x.starts[last] - 1; ++p) {
      const I line = x.indices[p] - 1;
      if (!always && marks[line] != -2) continue;
      const auto start = y.indices.begin() + y.starts[line], end = y.indices.begin() + y.starts[line + 1];
      before[line] = static_cast<I>(std::find_if(start, end, [&](I column) { return column >= first; }) - start);
      marks[line] = -1;
    }
  };
  const std::pair<I, I> parts[] = {{0, 4}, {4, 4}, {4, 9}, {9, 14}};
  // Markers go back to -2 before each of the two passes, as the second one has to tell every line
  // anew from row 0 on. Between the parts of one pass they are kept.
  marks.assign(17, -2);
  for (const auto& [first, last] : parts) {
    tell(first, last, true);
    sparse_kernel::csr__g_n_syrk_notr_struct<T, I>(marks.data(), before.data(), first, last, 1, x.values.data(),
                                                   x.indices.data(), x.starts.data(), x.ends(), 0, y.values.data(),
                                                   y.indices.data(), y.starts.data(), y.ends(), lengths.data(), costs.data());
  }
  // Costs stand in places 1 to 14, like the lengths, so place 0 is left out.
  EXPECT_TRUE(std::all_of(costs.begin() + 1, costs.end(), [](std::int64_t cost) { return cost > 0; }));
  row_arrays<T, I> c(14, 14, 1, lengths);
  marks.assign(17, -2);
  for (const auto& [first, last] : parts) {
    tell(first, last, false);
    sparse_kernel::csr__g_n_syrk_notr_row<T, I>(
        marks.data(), before.data(), first, last, 1, x.values.data(), x.indices.data(), x.starts.data(), x.ends(), 0,
        y.values.data(), y.indices.data(), y.starts.data(), y.ends(), 1, c.values.data(), c.indices.data(), c.starts.data());
  }
  // Only columns from the diagonal on are computed, so the expected product loses what lies below
  // it.
  auto expected = product(stored, transposed(stored));
  for (index_t i = 0; i < 14; ++i)
    for (index_t j = 0; j < i; ++j) expected(i, j) = T{};
  EXPECT_EQ(c.dense(), expected);
}

TYPED_TEST(SparseKernels, TripleProductsBeginWithEmptyWorkArrays) {
  NUQ_HANDLE_TYPES;
  const auto outer = some_entries<T>(10, 13, 1);
  // The same dense matrix is stored as the middle factor and used for the expected product, so the
  // kernels get both triangles of it.
  const auto middle = meant(10, {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT}, some_entries<T>(13, 13, 2));
  const row_arrays<T, I> x(outer, 1), b(middle, 0), y(transposed(outer), 1);
  // Markers and `of_middle` have one place more than the 13 lines of the middle factor.
  std::vector<I> marks(14, -2), scratch(13 * 13), of_middle(14), lengths(11);
  std::vector<T> sums(13 * 13);
  std::vector<std::int64_t> costs(11);
  const std::pair<I, I> parts[] = {{0, 4}, {4, 10}};
  for (const auto& [first, last] : parts)
    sparse_kernel::csr__g_n_sypr_notr_row_struct<T, I>(
        marks.data(), scratch.data(), of_middle.data(), first, last, 1, x.values.data(), x.indices.data(), x.starts.data(),
        x.ends(), 0, b.values.data(), b.indices.data(), b.starts.data(), b.ends(), 1, y.values.data(), y.indices.data(),
        y.starts.data(), y.ends(), lengths.data(), costs.data());
  row_arrays<T, I> c(10, 10, 1, lengths);
  for (const auto kernel : {sparse_kernel::csr__g_n_sypr_notr_row<T, I>, sparse_kernel::csr__g_n_sypr_notr_row_pattern<T, I>,
                            sparse_kernel::csr__g_n_sypr_notr_row_values<T, I>}) {
    // Each filling kernel gets markers of -2 and zeros in `of_middle`, but the second part of the
    // rows goes on with what the first part left. `scratch` and `sums` aren't cleared at all
    // between calls.
    marks.assign(14, -2), of_middle.assign(14, 0);
    for (const auto& [first, last] : parts)
      kernel(marks.data(), scratch.data(), sums.data(), of_middle.data(), first, last, 10, 1, x.values.data(), x.indices.data(),
             x.starts.data(), x.ends(), 0, b.values.data(), b.indices.data(), b.starts.data(), b.ends(), 1, y.values.data(),
             y.indices.data(), y.starts.data(), y.ends(), 1, c.values.data(), c.indices.data(), c.starts.data());
  }
  EXPECT_EQ(c.dense(), product(product(outer, middle), transposed(outer)));
}

// Rows 3 to 9 of a matrix counted from 1.
TYPED_TEST(SparseKernels, VectorsAreMovedBackByTheBase) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(12, 12, 1);
  const row_arrays<T, I> a(stored, 1);
  // The number of entries before the range. The starts count from 1, so one is taken off before it
  // serves as an index into the values and columns.
  const I first = 3, last = 9, before = a.starts[first] - 1;
  const auto x = whole_numbers<T>(12, 2);
  // The 7 marks places outside the range, which must keep it. Inside the range the factor for the
  // old y is zero, so no trace of the 7 may remain there.
  std::vector<T> expected(12, T{7}), ones = expected;
  T expected_dot{};
  for (I i = first; i < last; ++i) {
    expected[i] = ones[i] = T{};
    // `ones` leaves out the values and adds x wherever an entry is stored, which is what the
    // kernel for patterns has to give.
    for (I j = 0; j < 12; ++j) expected[i] += stored(i, j) * x[j], ones[i] += stored(i, j) != T{} ? x[j] : T{};
    expected_dot += conjugate(x[i]) * expected[i];
  }
  std::vector<T> y(12, T{7}), with_dot = y, of_pattern = y, by_columns = y;
  T dot{};
  // The kernels differ in what they want moved. This one and the next get y, values, starts and
  // columns from the first row of the range on, while x is moved back by one, as stored columns
  // count from 1. The pattern kernel gets the whole of y and of the starts but moved columns, and
  // the last kernel gets whole arrays for all but x.
  sparse_kernel::csr_ng_n_mv_ker<T, I>(first, last, 1, &y[first], x.data() - 1, &a.values[before], &a.starts[first],
                                       &a.indices[before], T{}, T{1});
  sparse_kernel::csr_ng_n_dotmv_ker<T, I>(first, last, 1, &with_dot[first], &dot, x.data() - 1, &a.values[before],
                                          &a.starts[first], &a.indices[before], T{}, T{1});
  sparse_kernel::csr_ng_n_mv_ker_b<T, I>(first, last, 1, of_pattern.data(), x.data() - 1, a.starts.data(), &a.indices[before],
                                         T{}, T{1});
  sparse_kernel::csr_ng_n_mm_f_ker<T, I>(first, last, 1, a.values.data(), a.indices.data(), a.starts.data(), a.ends(),
                                         x.data() - 1, 12, by_columns.data(), 12, 1, T{1}, T{});
  EXPECT_EQ(y, expected);
  EXPECT_EQ(with_dot, expected);
  EXPECT_EQ(by_columns, expected);
  EXPECT_EQ(of_pattern, ones);
  EXPECT_EQ(dot, expected_dot);
}

TYPED_TEST(SparseKernels, ProductsWithTheTransposeWriteTheUpperTriangle) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(9, 7, 1);
  const row_arrays<T, I> a(stored, 1);
  const auto full = product(transposed(stored, true), stored);
  for (const bool by_rows : {false, true}) {
    // Seven lines of 8 places each, so there is a gap after each line. The gaps and the strict
    // lower triangle must keep their 3.
    std::vector<T> c(7 * 8, T{3}), expected = c;
    // Two times the product minus the old 3. The entry in row 1, column 2 stands in place 1 * 8 +
    // 2 = 10 by rows and in place 1 + 2 * 8 = 17 by columns.
    for (index_t i = 0; i < 7; ++i)
      for (index_t j = i; j < 7; ++j) expected[by_rows ? i * 8 + j : i + j * 8] = T{2} * full(i, j) - T{3};
    const auto kernel = by_rows ? sparse_kernel::csr__g_t_syrkd_alf_c_ker<T, I> : sparse_kernel::csr__g_t_syrkd_alf_f_ker<T, I>;
    kernel(0, 9, 7, 1, a.values.data(), a.indices.data(), a.starts.data(), a.ends(), c.data(), 8, T{2}, T{-1});
    EXPECT_EQ(c, expected);
  }
}

TYPED_TEST(SparseKernels, DenseTrianglesAreSolved) {
  NUQ_HANDLE_TYPES;
  for (const bool large : {false, true})
    for (const bool upper : {false, true}) {
      const index_t order = large ? 64 : 8;
      const auto x = whole_numbers<T>(order, 1);
      auto a = whole_numbers<T>(order * order, 2, 1);
      std::vector<T> b(order), found(order);
      // The right side is made from a known x with a diagonal of 4 and one triangle of a. What a
      // itself holds on its diagonal and in the other triangle doesn't enter b, so a solve that
      // used it would miss x. The kernel learns of the diagonal through the reciprocals 0.25,
      // which are exact in binary and allow a comparison without tolerance.
      for (index_t i = 0; i < order; ++i) {
        b[i] = T{4} * x[i];
        for (index_t j = 0; j < order; ++j)
          if (upper ? j > i : j < i) b[i] += a[i * order + j] * x[j];
      }
      const auto solve_large = upper ? sparse_kernel::dense_u_sv64x64<T, I> : sparse_kernel::dense_l_sv64x64<T, I>;
      const auto solve_small = upper ? sparse_kernel::dense_u_sv8x8<T, I> : sparse_kernel::dense_l_sv8x8<T, I>;
      (large ? solve_large : solve_small)(a.data(), b.data(), found.data(), std::vector<T>(order, T(0.25)).data());
      EXPECT_EQ(found, x);
    }
}

// Products and solves with what `optimize` keeps for Gauss-Seidel steps.
TYPED_TEST(SparseKernels, KnownStepsServeThreadsOfOthers) {
  NUQ_HANDLE_TYPES;
  // An odd number of rows, so that slices of an even height can't all be full.
  constexpr index_t order = 1003;
  matrix<T> stored(order, order);
  for (index_t i = 0; i < order; ++i) {
    stored(i, i) = T{64};
    if (i > 0) stored(i, i - 1) = make_value<T>(-1, 1);  // no more, so that slices have every entry
  }
  const matrix_under_test<T, I> a(stored, {.repeated = false});
  const auto x = whole_numbers<T>(order, 1);
  // The assertion leaves only this lambda, at the first place that is too far off; the test itself
  // goes on.
  const auto close = [](const std::vector<T>& found, const std::vector<T>& expected) {
    for (index_t i = 0; i < order; ++i) ASSERT_LT(std::abs(found[i] - expected[i]), 1e-3) << i;
  };
  const nuq_sparse_descriptor symmetric{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};
  std::vector<T> expected(order), y(order), solutions[2];
  T expected_dot{}, dot{};
  // The expected vectors come from ordinary calls before any hint is given, so they don't rest on
  // the data under test.
  ASSERT_EQ(call::dotmv(10, T{1}, a.handle(), symmetric, x.data(), T{}, expected.data(), &expected_dot), 0);
  for (const int upper : {0, 1}) {
    const nuq_sparse_descriptor of{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER + upper, NUQ_SPARSE_NON_UNIT};
    solutions[upper].resize(order);
    // The upper triangle isn't stored: it's the mirror image of the lower one.
    ASSERT_EQ(call::trsv(upper ? 11 : 10, T{1}, a.handle(), {of.type, NUQ_SPARSE_LOWER, of.diagonal}, x.data(),
                         solutions[upper].data()),
              0);
  }
  // The data read below exists only after a hint and `optimize`. The hints name both triangles,
  // and the record is then looked up under the lower one.
  ASSERT_EQ(call::set_symgs_hint(a.handle(), 10, symmetric, 100), 0);
  ASSERT_EQ(call::set_symgs_hint(a.handle(), 10, {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT}, 100), 0);
  ASSERT_EQ(call::optimize(a.handle()), 0);
  const symgs_optimal_data<T, I>& data = *a.records().general_for(NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER)->optimized->symgs;

  // The first argument is null: the product has to come from `data` alone.
  sparse_kernel::mv_symgs_ker_1thr<T, I>(nullptr, &data, symmetric, x.data(), y.data());
  close(y, expected);
  sparse_kernel::dotmv_symgs_ker_1thr<T, I>(nullptr, &data, symmetric, x.data(), y.data(), &dot);
  EXPECT_LT(std::abs(dot - expected_dot), 1e-5 * std::abs(expected_dot));
  // Each rank writes its part of the dot product into a place of its own, and only the sum of the
  // eight parts means something. Clearing y first keeps the result of the previous kernel from
  // passing for this one's.
  std::vector<T> shares(8);
  y.assign(order, T{});
  run_team(8, [&](int rank, int) {
    sparse_kernel::dotmv_symgs_ker<T, I>(nullptr, &data, symmetric, x.data(), y.data(), static_cast<I>(rank), &shares[rank]);
  });
  close(y, expected);
  EXPECT_LT(std::abs(std::accumulate(shares.begin(), shares.end(), T{}) - expected_dot), 1e-5 * std::abs(expected_dot));
  y.assign(order, T{});
  // One thread plays all ranks in turn, so this would never end if a rank waited for a later one.
  for (int rank = 0; rank < data.threads; ++rank)  // no region of ours is running
    sparse_kernel::mv_symgs_ker<T, I>(nullptr, &data, symmetric, x.data(), y.data(), static_cast<I>(rank));
  close(y, expected);

  constexpr auto* solve_alone = lone_solve<T, I>::call;
  ASSERT_EQ(solve_alone(10, a.handle(), {NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER, 50}, x.data(), y.data()), 0);
  close(y, solutions[0]);
  // The entry after the last block gives the number of slices, and `from` is the first row of the
  // last slice. The upper solve runs backwards, so the pointers to rows, x and reciprocals start
  // at that slice, while y and the slice arrays are passed whole.
  const I slices = data.first_slice[data.graph.blocks];
  const index_t from = (index_t{slices} - 1) * slice_height;
  // The call below passes only the arrays of slices. Entries kept apart in rows would be missing
  // from the solve.
  ASSERT_FALSE(data.lower.row_starts || data.upper.row_starts);
  sparse_kernel::sv_esb_bwd_ker0_1thr<T, I>(slices, data.graph.first_row.get() + from, data.first_slice.get(),
                                            data.upper.starts.get(), data.upper.columns.get(), data.upper.values.get(),
                                            x.data() + from, y.data(), data.reciprocal.get() + from);
  close(y, solutions[1]);
}

}  // namespace
}  // namespace nuq::test
