/*
 * Follows handles through creation, export, copies, changes of values, analysis and destruction,
 * for many kinds of storage. Most tests build a `matrix_under_test` from a dense matrix, act on
 * its handle and compare with a dense matrix that is changed in step. Where an analysis has
 * prepared something, the caller's arrays are changed afterwards, to show that what was prepared
 * is renewed or dropped. The last tests let allocations fail and pass wrong arguments.
 */
#include "sparse_handle/optimize/inspectors.hpp"
#include "sparse_handle/support/matrix_under_test.hpp"
#include "support/switches.hpp"

// Handles from their creation to their end: what callers read from them, change in them and announce to them.
namespace nuq::test {
namespace {

template <class Pair>
class HandleLife : public handle_test<Pair> {};
TYPED_TEST_SUITE(HandleLife, handle_types);

TYPED_TEST(HandleLife, ArraysAreReadAsTheyWereGiven) {
  NUQ_HANDLE_TYPES;
  for (const storage_case& c : every_case()) {
    SCOPED_TRACE(c);
    const matrix_under_test<T, I> a(some_entries<T>(6, 12, 1), c);
    // Layout and size begin with the values that should come out, as only the export of blocks
    // takes them; for the other formats a size of 1 leaves the counts below unchanged.
    int base = 7, layout = c.block_layout;
    I rows, columns, size = 1, *starts, *ends, *indices;
    T* values;
    // Statuses stand at the number of their format, with a filler in place 0. All three exports
    // run on each matrix, and only the one for its own format may succeed.
    const int statuses[] = {
        NUQ_SPARSE_NOT_SUPPORTED, call::export_csr(a.handle(), &base, &rows, &columns, &starts, &ends, &indices, &values),
        call::export_csc(a.handle(), &base, &rows, &columns, &starts, &ends, &indices, &values),
        call::export_bsr(a.handle(), &base, &layout, &rows, &columns, &size, &starts, &ends, &indices, &values)};
    for (int format = 1; format < 4; ++format)
      EXPECT_EQ(statuses[format], format == static_cast<int>(c.format) ? 0 : NUQ_SPARSE_NOT_SUPPORTED);
    // No export here fits coordinates, so the pointers were never set.
    if (c.format == storage_format::coo) continue;
    // Rows and columns are exported as counts of blocks and give 6 by 12 once multiplied by the
    // block size.
    EXPECT_EQ(std::tuple(base, layout, rows * size, columns * size, size),
              std::tuple(c.base, c.block_layout, 6, 12, c.block_size));
    EXPECT_EQ(std::tuple(starts, indices), std::tuple(a.starts.data(), a.indices.data()));
    // With gaps the ends are an array of their own; otherwise each line ends where the next one
    // starts.
    EXPECT_EQ(ends, c.gaps ? a.ends.data() : a.starts.data() + 1);
    EXPECT_EQ(values, c.pattern ? nullptr : a.values.data());
  }
}

TYPED_TEST(HandleLife, CopiesOutliveTheirSource) {
  NUQ_HANDLE_TYPES;
  for (const storage_case& c : every_case()) {
    SCOPED_TRACE(c);
    sparse_matrix_handle<I>* copy;
    matrix<T> expected(0, 0);
    {
      // The source ends with this scope. What it holds is read before that, so the copy can be
      // compared after the source's arrays are gone.
      const matrix_under_test<T, I> a(some_entries<T>(6, 12, 1), c);
      expected = dense_of<T>(a.handle());
      ASSERT_EQ(call::copy(a.handle(), {}, &copy), 0);
    }
    EXPECT_EQ(copy->format, c.format);
    EXPECT_EQ(dense_of<T>(copy), expected);
    call::destroy(copy);
  }
}

TYPED_TEST(HandleLife, NewValuesReplaceAllOrNone) {
  NUQ_HANDLE_TYPES;
  for (const storage_case& c : every_case()) {
    if (c.pattern) continue;
    SCOPED_TRACE(c);
    matrix<T> expected = some_entries<T>(6, 12, 1);
    matrix_under_test<T, I> a(expected, c);
    std::vector<I> rows, columns;
    std::vector<T> values;
    const auto add = [&](I row, I column, T value) {
      rows.push_back(row + static_cast<I>(c.base));
      columns.push_back(column + static_cast<I>(c.base));
      values.push_back(value);
    };
    // Takes every second row, and columns from last to first, so the updates come in no stored
    // order. The new value tells its place: row 2, column 3 gets 2 + 30 + 100 = 132. It is written
    // to `expected` in the same step.
    for (I j = 11; j >= 0; --j)
      for (I i = 0; i < 6; i += 2)
        if (expected(i, j) != T{}) add(i, j, expected(i, j) = T(i + 10 * j + 100));
    add(2, 2, expected(2, 2) = T(5));  // a second time: this one counts

    const auto update = [&] {
      return call::update_values(a.handle(), static_cast<I>(rows.size()), rows.data(), columns.data(), values.data());
    };
    // Row 6 is one past the last. This single wrong place, at the end of the list, must keep all
    // the good ones before it from being written. It is then taken off, and the same list
    // succeeds.
    add(6, 0, T{1});
    EXPECT_EQ(update(), NUQ_SPARSE_INVALID);
    EXPECT_TRUE(a.keeps_arrays());
    rows.pop_back(), columns.pop_back(), values.pop_back();
    EXPECT_EQ(update(), 0);
    expected(1, 1) = T(9);
    EXPECT_EQ(call::set_value(a.handle(), 1 + c.base, 1 + c.base, T(9)), 0);
    EXPECT_EQ(dense_of<T>(a.handle()), expected);
    a.accept_changes();
  }
}

// Where an analysis sorts a copy of the caller's arrays, they remain the matrix.
TYPED_TEST(HandleLife, TheCallerMayChangeArraysThatWereAnalysed) {
  NUQ_HANDLE_TYPES;
  auto expected = some_entries<T>(6, 6, 1);
  for (index_t i = 0; i < 6; ++i) expected(i, i) = T{3};
  // Gaps between the lines make the analysis work on a copy, as the last assertion in `analyse`
  // confirms.
  matrix_under_test<T, I> a(expected, {.gaps = true, .repeated = false});
  const auto analyse = [&] {
    const nuq_sparse_descriptor lower{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};
    ASSERT_EQ(call::set_sv_hint(a.handle(), NUQ_SPARSE_AS_IS, lower, 100), 0);
    ASSERT_EQ(call::optimize(a.handle()), 0);
    ASSERT_NE(a.records().storage->values.get(), a.values.data());
  };
  analyse();
  // The caller doubles the values in its own arrays, behind the handle's back. An update without
  // any entries is enough to tell the handle that they changed.
  for (T& value : a.values) value += value;
  for (index_t i = 0; i < 36; ++i) expected(i % 6, i / 6) += expected(i % 6, i / 6);
  a.accept_changes();
  EXPECT_EQ(call::update_values(a.handle(), 0, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(dense_of<T>(a.handle()), expected);

  // A second analysis makes a sorted copy again, yet the export must give the caller's own array,
  // and a value that is set must be written there too.
  analyse();
  int base;
  I rows, columns, *starts, *ends, *indices;
  T* values;
  EXPECT_EQ(call::export_csr(a.handle(), &base, &rows, &columns, &starts, &ends, &indices, &values), 0);
  EXPECT_EQ(values, a.values.data());
  expected(1, 1) = T(9);
  EXPECT_EQ(call::set_value(a.handle(), 1, 1, T(9)), 0);
  EXPECT_EQ(dense_of<T>(a.handle()), expected);
  EXPECT_FALSE(a.keeps_arrays());
  a.accept_changes();
}

// Prepared solves know where entries stand.
TYPED_TEST(HandleLife, SolvesStayRightWhenTheArraysChange) {
  NUQ_HANDLE_TYPES;
  auto stored = some_entries<T>(12, 12, 1);
  for (index_t i = 0; i < 12; ++i) stored(i, i) = T{2};
  const std::vector<T> x(12, T{8});
  I rows, columns, *starts, *indices, is_lent;
  T* values;
  // The plus signs turn the lambdas into plain function pointers of one type, without which the
  // list couldn't be deduced. The last change is an update that names no entry.
  const auto changes = {+[](sparse_matrix_handle<I>* a) { return call::own(a); },
                        +[](sparse_matrix_handle<I>* a) { return call::pack(a); },
                        +[](sparse_matrix_handle<I>* a) { return call::order(a); },
                        +[](sparse_matrix_handle<I>* a) { return call::update_values(a, 0, nullptr, nullptr, nullptr); }};
  for (const storage_case& c : compressed_cases()) {
    const bool unusual_blocks = c.format == storage_format::bsr && c.base == 1 && c.block_layout == NUQ_SPARSE_ROW_MAJOR;
    if (c.pattern || c.format == storage_format::csc || unusual_blocks) continue;
    for (const auto change : changes)
      for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED})
        for (const int type : {NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_DIAGONAL, NUQ_SPARSE_BLOCK_DIAGONAL}) {
          SCOPED_TRACE(testing::Message() << c << ", type " << type << ", operation " << operation);
          const nuq_sparse_descriptor of{type, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};
          matrix_under_test<T, I> a(stored, c);
          std::vector<T> expected(12), y(12);
          // The expected solution is computed before any hint, so it doesn't depend on prepared
          // data.
          ASSERT_EQ(call::trsv(operation, T{1}, a.handle(), of, x.data(), expected.data()), 0);
          ASSERT_EQ(call::set_sv_hint(a.handle(), operation, of, 100), 0);
          ASSERT_EQ(call::optimize(a.handle()), 0);
          // The change comes between `optimize` and the second solve, so whatever was prepared for
          // the old arrays must not be used as it was.
          ASSERT_EQ(change(a.handle()), 0);
          a.accept_changes();
          // Exports of the rows, plain and conjugated, come in between as well and must not
          // disturb the solve that follows.
          if (c.format == storage_format::csr)
            for (const int exported : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_CONJUGATED})
              ASSERT_EQ(call::export_rows(a.handle(), exported, &rows, &columns, &starts, &indices, &values, &is_lent), 0);
          ASSERT_EQ(call::trsv(operation, T{1}, a.handle(), of, x.data(), y.data()), 0);
          // Less or equal, so that an expected zero can pass: the tolerance is relative and
          // becomes zero with it.
          for (index_t i = 0; i < 12; ++i) EXPECT_LE(std::abs(y[i] - expected[i]), 1e-4 * std::abs(expected[i])) << i;
        }
  }
}

// What `optimize` does with the answers of an inspector, here one of the test's own.
TYPED_TEST(HandleLife, HintsReachTheirInspector) {
  NUQ_HANDLE_TYPES;
  // Static, because the inspector below has to be a plain function pointer and so can't capture
  // anything.
  static std::vector<I> calls_seen;
  static int answer;
  // The two tables have different types, so the choice by index size must be made at compile time.
  auto& table = [&]() -> inspector_table<I>& {
    if constexpr (sizeof(I) == 4)
      return nuq_sparse_inspectors_i4;
    else
      return nuq_sparse_inspectors_i8;
  }();
  const with own(
      table.of[mv_hint][static_cast<int>(storage_format::csr)], +[](sparse_matrix_handle<I>* a, hint_node<I>* node) {
        calls_seen.push_back(node->expected_calls);
        // A transposed matrix must be there when a transposed product is inspected, and must not
        // be there yet for the others, so `optimize` has to make it between these nodes.
        EXPECT_EQ(!!typed<T>(a)->transposed[0], node->operation == NUQ_SPARSE_TRANSPOSED);
        if (answer == 0) node->procedure = [] {};
        return answer;
      });

  matrix_under_test<T, I> a(some_entries<T>(6, 12, 1), {});
  const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0}, lower{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_UNIT};
  // These three are refused, and the counts seen by the inspector show that they leave no node
  // behind.
  EXPECT_EQ(call::set_mv_hint(nullptr, NUQ_SPARSE_AS_IS, general, 1), NUQ_SPARSE_MISSING);
  EXPECT_EQ(call::set_mv_hint(a.handle(), 13, general, 1), NUQ_SPARSE_INVALID);
  EXPECT_EQ(call::set_mv_hint(a.handle(), NUQ_SPARSE_AS_IS, {NUQ_SPARSE_SYMMETRIC, 43, NUQ_SPARSE_UNIT}, 1),
            NUQ_SPARSE_INVALID);
  // The first and third hints have the same operation and descriptor and share one node, which
  // keeps the later count: 3, not 1 + 3 = 4. Four hints thus make three nodes.
  EXPECT_EQ(call::set_mv_hint(a.handle(), NUQ_SPARSE_AS_IS, general, 1), 0);
  EXPECT_EQ(call::set_mv_hint(a.handle(), NUQ_SPARSE_AS_IS, lower, 2), 0);
  EXPECT_EQ(call::set_mv_hint(a.handle(), NUQ_SPARSE_AS_IS, general, 3), 0);
  EXPECT_EQ(call::set_mv_hint(a.handle(), NUQ_SPARSE_TRANSPOSED, general, 4), 0);

  // An inspector that doesn't support a case is no error for `optimize`, while an internal error
  // is passed on. Even then the remaining nodes are visited, as all three counts appear each time.
  // Success comes last, so that a procedure is left for the checks below.
  for (const int status : {NUQ_SPARSE_NOT_SUPPORTED, NUQ_SPARSE_INTERNAL, NUQ_SPARSE_SUCCESS}) {
    answer = status;
    calls_seen.clear();
    // Without this, the transposed matrix of the round before would still be there when the plain
    // products are inspected.
    a.records().transposed[0].reset();
    EXPECT_EQ(call::optimize(a.handle()), status == NUQ_SPARSE_NOT_SUPPORTED ? 0 : status);
    EXPECT_EQ(calls_seen, (std::vector<I>{3, 2, 4}));
  }
  // An update without entries must drop both the procedure and the transposed matrix.
  const hint_node<I>& first = *a.handle()->hints[mv_hint];
  EXPECT_TRUE(first.procedure);
  EXPECT_EQ(call::update_values(a.handle(), 0, nullptr, nullptr, nullptr), 0);
  EXPECT_FALSE(first.procedure || a.records().transposed[0]);  // they had the old values
}

// Everything that a handle can go through, with each allocation failing in turn.
TYPED_TEST(HandleLife, MissingMemoryLeavesNothingBehind) {
  NUQ_HANDLE_TYPES;
  const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0};
  for (const storage_case& c : every_case()) {
    if (c.pattern) continue;
    SCOPED_TRACE(c);
    matrix_under_test<T, I> a(some_entries<T>(6, 12, 1), c);
    // Taken after the matrix under test exists, so its own allocations are part of the count that
    // each run has to return to.
    const std::int64_t before = controls().allocations;
    with_each_allocation_failing([&] {
      sparse_matrix_handle<I>*first = nullptr, *second = nullptr;
      // All changes are made to a copy, so each run starts from the same source. A copy that fails
      // must leave a null pointer, not a half-made handle.
      const bool made = call::copy(a.handle(), general, &first) == 0;
      EXPECT_EQ(made, first != nullptr);
      if (made) {
        // The statuses are ignored, as any of these may fail in some run. What counts is that both
        // handles can be destroyed afterwards, whether or not they were made, and that nothing
        // stays allocated.
        call::set_mv_hint(first, NUQ_SPARSE_TRANSPOSED, general, 1);
        call::optimize(first);
        call::transposed(first, NUQ_SPARSE_CONJUGATED);
        call::transposed(first, NUQ_SPARSE_TRANSPOSED);
        call::set_value(first, 1 + c.base, 1 + c.base, T(9));
        call::copy(first, general, &second);
        call::order(first);
      }
      call::destroy(first);
      call::destroy(second);
      EXPECT_EQ(controls().allocations, before);
    });
  }
}

TEST(HandleCreation, AMatrixWithoutRowsNeedsNoArrays) {
  nuq_sparse_matrix_i4* a;
  ASSERT_EQ(nuq_sparse_d_create_csr_i4(&a, 1, 0, 2, nullptr, nullptr, nullptr, nullptr), 0);
  const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0};
  nuq_sparse_set_mv_hint_i4(a, NUQ_SPARSE_TRANSPOSED, general, 1000);
  EXPECT_EQ(nuq_sparse_optimize_i4(a), 0);
  double y[] = {3, 4};
  // The transpose has two rows and no columns, so nothing is read from x, and y is only doubled: 3
  // and 4 become 6 and 8. That is why y can be passed as x too.
  EXPECT_EQ(nuq_sparse_d_mv_i4(NUQ_SPARSE_TRANSPOSED, 1, a, general, y, 2, y), 0);
  EXPECT_EQ(y[1], 8);
  nuq_sparse_destroy_i4(a);
}

TEST(HandleCreation, WrongArgumentsMakeNoHandle) {
  // A proper matrix counted from 1, with 1, 2 and 0 entries in its rows, so that each call below
  // has just one wrong argument.
  int starts[] = {1, 2, 4, 4}, indices[] = {2, 3, 1};
  double values[] = {5, 6, 7};
  nuq_sparse_matrix_i4* a;
  const auto csr = [&](int base, int rows, int* from, int* columns) {
    // The handle starts as some address other than null, which is never followed. If it is null
    // afterwards, the failed creation must have set it.
    a = reinterpret_cast<nuq_sparse_matrix_i4*>(values);
    return nuq_sparse_d_create_csr_i4(&a, base, rows, 3, from, from + 1, columns, values);
  };
  const auto bsr = [&](int layout, int size) {
    a = reinterpret_cast<nuq_sparse_matrix_i4*>(values);
    return nuq_sparse_d_create_bsr_i4(&a, 1, layout, 3, 3, size, starts, starts + 1, indices, values);
  };
  EXPECT_EQ(csr(2, 3, starts, indices), NUQ_SPARSE_INVALID);
  EXPECT_EQ(csr(1, -1, starts, indices), NUQ_SPARSE_INVALID);
  EXPECT_EQ(csr(1, 3, starts, nullptr), NUQ_SPARSE_MISSING);
  EXPECT_EQ(a, nullptr);
  EXPECT_EQ(bsr(0, 1), NUQ_SPARSE_INVALID);
  EXPECT_EQ(bsr(NUQ_SPARSE_ROW_MAJOR, 0), NUQ_SPARSE_INVALID);
  EXPECT_EQ(a, nullptr);
  EXPECT_EQ(nuq_sparse_d_create_csr_i4(nullptr, 1, 3, 3, starts, starts + 1, indices, values), NUQ_SPARSE_MISSING);
  EXPECT_EQ(nuq_sparse_destroy_i4(nullptr), 0);
}

}  // namespace
}  // namespace nuq::test
