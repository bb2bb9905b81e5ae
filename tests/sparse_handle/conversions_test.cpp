/*
 * Converts matrices between forms and compares the dense matrices they stand for, so that neither
 * the order of entries nor places that stand twice disturb the comparison. The first tests give
 * plain arrays to calls that are steered by a control array, whose first element is the direction.
 * The later ones mostly start from a matrix_under_test and turn its handle into new handles or
 * into exported arrays. What a conversion makes is destroyed or freed by the test, except for
 * arrays that are only lent. Refusals and failing allocations are checked for what they leave
 * behind.
 */
#include "platform/core/services.h"
#include "sparse_handle/support/matrix_under_test.hpp"
#include "support/teams.hpp"

// Changes of form: coordinates, rows, blocks of any size, and the matrix of a handle as rows.
namespace nuq::test {
namespace {

// Packed rows, or rows of blocks, as a dense matrix. What stands twice is added up.
template <class T, class I>
matrix<T> dense_rows(index_t rows, index_t columns, I base, const I* starts, const I* indices, const T* values,
                     index_t order = 1, bool by_columns = false, index_t stride = 1) {
  // `rows` and `columns` count blocks, so both sides grow by `order`. Without values each entry
  // counts as 1. Slot p begins at p * stride, and the stride may be longer than the block: with
  // order 2 and stride 6, element (1, 0) of slot 3 is at 18 + 2 by rows and at 18 + 1 by columns.
  matrix<T> dense(rows * order, columns * order);
  for (index_t row = 0; row < rows; ++row)
    for (index_t p = starts[row] - base; p < starts[row + 1] - base; ++p)
      for (index_t i = 0; i < order; ++i)
        for (index_t j = 0; j < order; ++j)
          dense(row * order + i, (indices[p] - base) * order + j) +=
              values ? values[p * stride + (by_columns ? j * order + i : i * order + j)] : T{1};
  return dense;
}

template <class Pair>
class Conversions : public handle_test<Pair> {};
TYPED_TEST_SUITE(Conversions, handle_types);

TYPED_TEST(Conversions, CoordinatesBecomeRowsAndCoordinatesAgain) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(9, 14, 2);
  in_every_team([&] {
    for (const I coo_base : {0, 1})
      for (const I direction : {1, 2}) {
        SCOPED_TRACE(testing::Message() << "from " << coo_base << ", direction " << direction);
        // The two bases are always opposite, so an index written in the base of the other form
        // shows up in the comparison.
        const I row_base = 1 - coo_base, rows = 9;
        coo<T, I> source(stored, coo_base);
        std::vector<I> starts(rows + 1), columns(source.count), back_rows(source.count), back_columns(source.count);
        std::vector<T> values(source.count), back_values(source.count);
        // In order: the direction, the base of the rows, the base of the coordinates, and in the
        // fifth place the number of coordinates there is room for. The 7 in result is a mark,
        // since a successful conversion to rows leaves result as it was.
        I control[] = {direction, row_base, coo_base, 0, source.count, 3}, result = 7;
        call::rows_of_arrays(control, &rows, values.data(), columns.data(), starts.data(), &source.count, source.values.data(),
                             source.rows.data(), source.columns.data(), &result);
        EXPECT_EQ(result, 7);
        EXPECT_EQ(dense_rows(9, 14, row_base, starts.data(), columns.data(), values.data()), stored);

        // Rows have their entries in the order of the coordinates, or strictly sorted.
        I expected_place = 0;
        // expected_place runs on through all rows, so it is the start of the row counted from 0
        // here, and the number of entries after the loop.
        for (I row = 0; row < rows; ++row) {
          EXPECT_EQ(starts[row], expected_place + row_base);
          std::vector<I> expected;
          for (I i = 0; i < source.count; ++i)
            if (source.rows[i] == row + coo_base) expected.push_back(source.columns[i] - coo_base + row_base);
          if (direction == 2) {
            // Direction 2 sorts a row and adds up what stands twice, so a column appears once in
            // it. Direction 1 keeps repeated entries, each in its turn.
            std::sort(expected.begin(), expected.end());
            expected.erase(std::unique(expected.begin(), expected.end()), expected.end());
          }
          for (const I column : expected) EXPECT_EQ(columns[expected_place++], column);
        }

        // Direction 0 goes back from rows to coordinates. The count is written by this call, hence
        // the -1 before it, and it is smaller than the source's if entries were added up on the
        // way.
        control[0] = 0;
        I count = -1;
        call::convert_coo_arrays(control, &rows, values.data(), columns.data(), starts.data(), &count, back_values.data(),
                                 back_rows.data(), back_columns.data(), &result);
        EXPECT_EQ(std::tuple(result, count), std::tuple(0, expected_place));
        matrix<T> back(9, 14);
        for (I i = 0; i < count; ++i) back(back_rows[i] - coo_base, back_columns[i] - coo_base) += back_values[i];
        EXPECT_EQ(back, stored);

        // Room for one entry too few gives result 1. The coordinate arrays are null, so the
        // refusal has to come before the first write to them.
        control[4] = count - 1;
        call::convert_coo_arrays(control, &rows, values.data(), columns.data(), starts.data(), &count, nullptr, nullptr,
                                 nullptr, &result);
        EXPECT_EQ(result, 1);
        // The room is enough again, but 4 in the last place, where 3 was accepted, gives result 2.
        control[4] = count, control[5] = 4;
        call::convert_coo_arrays(control, &rows, values.data(), columns.data(), starts.data(), &count, nullptr, nullptr,
                                 nullptr, &result);
        EXPECT_EQ(result, 2);
      }
  });
}

// Coordinates that stand as rows do are only copied. Few of them among many rows are sorted in their rows.
TYPED_TEST(Conversions, CoordinatesInOrderAndAlmostInOrder) {
  NUQ_HANDLE_TYPES;
  struct order {
    const char* name;
    std::vector<I> rows, columns;
  };
  in_every_team([&] {
    // Rows and columns count from 1. In the third case (2, 5) stands behind (4, 2) and has to move
    // to an earlier row. The fourth has (4, 3) twice, so its six coordinates make five entries.
    // Three rows are filled, which leaves 5 of 8 empty, or 97 of 100.
    for (const order& c : {order{"in order", {2, 2, 4, 4, 4, 7}, {1, 5, 2, 3, 6, 4}},
                           order{"two columns exchanged", {2, 2, 4, 4, 4, 7}, {1, 5, 3, 2, 6, 4}},
                           order{"a row too early", {2, 4, 2, 4, 4, 7}, {1, 2, 5, 3, 6, 4}},
                           order{"a place twice", {2, 2, 4, 4, 4, 7}, {1, 5, 3, 3, 6, 4}}})
      for (const I size : {8, 100}) {
        SCOPED_TRACE(testing::Message() << c.name << ", " << size << " rows");
        std::vector<I> starts(size + 1), columns(6);
        std::vector<T> values(6), given = whole_numbers<T>(6, 1);
        matrix<T> expected(size, 8);
        for (int i = 0; i < 6; ++i) expected(c.rows[i] - 1, c.columns[i] - 1) += given[i];
        const I control[] = {2, 0, 1, 0, 6, 3}, count = 6;
        I result = 0;
        call::rows_of_arrays(control, &size, values.data(), columns.data(), starts.data(), const_cast<I*>(&count), given.data(),
                             c.rows.data(), c.columns.data(), &result);
        EXPECT_EQ(result, 0);
        EXPECT_EQ(starts[size], c.name == std::string("a place twice") ? 5 : 6);
        EXPECT_EQ(dense_rows(size, 8, I{0}, starts.data(), columns.data(), values.data()), expected);
        // With less_equal, is_sorted also fails on two equal neighbours, so this asks for strictly
        // rising columns. Adding to a pointer may reach the end of the vector, where an index
        // would be out of range.
        for (I row = 0; row < size; ++row)
          EXPECT_TRUE(std::is_sorted(&columns[0] + starts[row], &columns[0] + starts[row + 1], std::less_equal<I>()));
      }
  });
}

TYPED_TEST(Conversions, RowsOutsideTheMatrixAreRefusedBeforeAnythingIsWritten) {
  NUQ_HANDLE_TYPES;
  const I control[] = {2, 0, 0, 0, 3, 3}, size = 3, columns[] = {0, 1, 2};
  // There are 3 rows counted from 0, so -1 and 3 are the nearest wrong ones on either side. The
  // wrong row comes after a valid one, and the output arrays are null: the rows have to be checked
  // before any of them is stored.
  for (const I wrong : {-1, 3}) {
    const I rows[] = {0, wrong, 1};
    const T values[] = {T{1}, T{2}, T{3}};
    I count = 3, result = 0;
    call::rows_of_arrays(control, &size, nullptr, nullptr, nullptr, &count, values, rows, columns, &result);
    EXPECT_EQ(result, -1);
  }
}

// A square matrix whose order the block size doesn't divide, in slots that are longer than the blocks.
TYPED_TEST(Conversions, RowsBecomeBlocksAndRowsAgain) {
  NUQ_HANDLE_TYPES;
  const I n = 11;
  const auto stored = some_entries<T>(n, n, 5);
  in_every_team([&] {
    for (const I order : {1, 3, 4, 9, 12})
      for (const I layout : {0, 1}) {
        SCOPED_TRACE(testing::Message() << "blocks of " << order << ", layout " << layout);
        matrix_under_test<T, I> a(stored, {.base = layout ? 1 : 0, .repeated = false});
        // The last block row is filled up: order 4 gives (11 + 3) / 4 = 3 block rows for 12 rows,
        // and order 12 a single block larger than the matrix. Each slot has two places more than
        // its block needs.
        const I base = layout ? 1 : 0, stride = order * order + 2, rows = (n + order - 1) / order;
        I control[] = {0, base, layout, 1, 0, -1};
        std::vector<I> starts(rows + 1);
        // The last place of control picks the step: -1 counts the blocks and leaves their number
        // in starts[0], 0 writes columns without values, 1 writes both. The number has to be read
        // before a later step puts the start of the first row in its place.
        const auto convert = [&](I* columns, T* values) {
          return call::convert_block_arrays(control, &n, &order, &stride, a.values.data(), a.indices.data(), a.starts.data(),
                                            values, columns, starts.data());
        };
        ASSERT_EQ(convert(nullptr, nullptr), 0);
        const I blocks = starts[0];
        std::vector<I> columns(blocks), only_columns(blocks);
        // 77 marks the places between the blocks. It must still stand behind each block when the
        // values have been written.
        std::vector<T> values(blocks * stride, T(77));
        control[5] = 0;
        ASSERT_EQ(convert(only_columns.data(), nullptr), 0);
        control[5] = 1;
        ASSERT_EQ(convert(columns.data(), values.data()), 0);
        EXPECT_EQ(columns, only_columns);
        EXPECT_EQ(starts[rows], base + blocks);
        for (I row = 0; row < rows; ++row)
          EXPECT_TRUE(
              std::is_sorted(&columns[starts[row] - base], columns.data() + starts[row + 1] - base, std::less_equal<I>()));
        for (I block = 0; block < blocks; ++block) EXPECT_EQ(values[block * stride + order * order], T(77));
        // Blocks reach beyond row and column 11 unless their order is 1, and there they must hold
        // zeros, so the comparison is with the matrix padded to whole blocks.
        matrix<T> padded(rows * order, rows * order);
        for (I i = 0; i < n; ++i)
          for (I j = 0; j < n; ++j) padded(i, j) = stored(i, j);
        EXPECT_EQ(dense_rows(rows, rows, base, starts.data(), columns.data(), values.data(), order, layout != 0, stride),
                  padded);

        for (const bool drops_zeros : {false, true}) {
          // Now back to rows, where the size given is the number of block rows. With control[3]
          // set, zeros are dropped and as many entries remain as the source had. Otherwise each
          // block gives order * order entries, its zeros included.
          control[0] = 1, control[3] = drops_zeros;
          std::vector<I> row_starts(rows * order + 1), row_columns(blocks * order * order);
          std::vector<T> row_values(row_columns.size());
          EXPECT_EQ(call::convert_block_arrays(control, &rows, &order, &stride, row_values.data(), row_columns.data(),
                                               row_starts.data(), values.data(), columns.data(), starts.data()),
                    0);
          const I entries = row_starts.back() - base;
          EXPECT_EQ(entries, drops_zeros ? a.records().storage->entries() : blocks * order * order);
          EXPECT_EQ(dense_rows(rows * order, rows * order, base, row_starts.data(), row_columns.data(), row_values.data()),
                    padded);
        }
        control[0] = 0;
        // One element less than a block needs. As all arrays are null, the stride has to be
        // checked before any of them is used.
        const I too_short = order * order - 1;
        EXPECT_EQ(
            call::convert_block_arrays(control, &n, &order, &too_short, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
            NUQ_SPARSE_INVALID);
      }
  });
}

// Of several entries in one place the arrays keep the last. The last block column may be filled beyond the order of the matrix;
// a column behind it is found while blocks are counted.
TYPED_TEST(Conversions, RepeatedAndForeignColumnsInBlockArrays) {
  NUQ_HANDLE_TYPES;
  const I n = 3, order = 2, stride = 4;
  // Row 0 has column 1 twice, with 1 and then 3, so block (0, 0) becomes 2, 3, 4, 0. Row 2 has
  // column 3, outside the 3 by 3 matrix but inside block column 1, which covers columns 2 and 3,
  // so block (1, 1) becomes 0, 5, 0, 0.
  I starts[] = {0, 3, 4, 5}, columns[] = {1, 0, 1, 0, 3}, block_starts[3], block_columns[2];
  T values[] = {T{1}, T{2}, T{3}, T{4}, T{5}}, blocks[8];
  I control[] = {0, 0, 0, 0, 0, -1};
  const auto convert = [&] {
    return call::convert_block_arrays(control, &n, &order, &stride, values, columns, starts, blocks, block_columns,
                                      block_starts);
  };
  ASSERT_EQ(convert(), 0);
  ASSERT_EQ(block_starts[0], 2);
  control[5] = 1;
  EXPECT_EQ(convert(), 0);
  EXPECT_EQ(block_columns[1], 1);
  EXPECT_EQ(std::vector<T>(blocks, blocks + 8), (std::vector<T>{T{2}, T{3}, T{4}, T{}, T{}, T{5}, T{}, T{}}));
  // Column 4 falls into block column 4 / 2 = 2, but the matrix has only block columns 0 and 1.
  control[5] = -1, columns[4] = 4;
  EXPECT_EQ(convert(), NUQ_SPARSE_INVALID);
}

TYPED_TEST(Conversions, BlocksOfAnotherSize) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(12, 24, 4);
  in_every_team([&] {
    for (const int from : {1, 2, 6})
      for (const I to : {0, 1, 2, 3, 4, 6, 12, 24})
        for (const int choice : {0, 1, 2, 3}) {
          // The lower bit of choice is the layout before, the upper one the layout after. The
          // lower bit is the base as well, so source blocks by columns count from 1.
          const int from_layout = choice & 1 ? NUQ_SPARSE_COLUMN_MAJOR : NUQ_SPARSE_ROW_MAJOR;
          const int to_layout = choice & 2 ? NUQ_SPARSE_COLUMN_MAJOR : NUQ_SPARSE_ROW_MAJOR;
          SCOPED_TRACE(testing::Message() << from << " to " << to << ", layouts " << from_layout << " to " << to_layout);
          const matrix_under_test<T, I> a(stored, {.format = storage_format::bsr,
                                                   .base = choice & 1,
                                                   .block_size = from,
                                                   .block_layout = from_layout,
                                                   .gaps = from == 2,
                                                   .repeated = false});
          sparse_matrix_handle<I>* changed = nullptr;
          const I status = call::change_blocks(a.handle(), to, to_layout, 0, &changed);
          // One block size has to divide the other: 2 to 6 works, 6 to 4 gives -9. A size of 0 is
          // tested first, because `from % to` would divide by it. 24 divides the 24 columns but
          // not the 12 rows, which gives -10.
          if (to == 0 || (to % from != 0 && from % to != 0))
            EXPECT_EQ(status, -9);
          else if (to == 24)
            EXPECT_EQ(status, -10);
          else
            EXPECT_EQ(status, 0);
          if (!changed) continue;
          const auto& record = *typed<T>(changed)->storage;
          // choice / 2 is the upper bit of choice, so the record is expected to note blocks by
          // rows as 0 and by columns as 1.
          EXPECT_EQ(std::tuple(record.format, record.block_size, record.block_layout),
                    std::tuple(storage_format::bsr, to, choice / 2));
          EXPECT_EQ(dense_of(record), stored);
          call::destroy(changed);
        }
  });
  // This storage differs from the valid one below in leaving out `.repeated = false`. Blocks that
  // stand twice aren't joined into larger ones.
  const matrix_under_test<T, I> repeated(stored, {.format = storage_format::bsr, .block_size = 2});
  sparse_matrix_handle<I>* none = nullptr;
  EXPECT_EQ(call::change_blocks(repeated.handle(), 4, NUQ_SPARSE_ROW_MAJOR, 0, &none), -20);
  const matrix_under_test<T, I> valid(stored, {.format = storage_format::bsr, .block_size = 2, .repeated = false});
  // 7 is no layout, and it is refused both for smaller and for larger blocks.
  for (const I to : {1, 4}) EXPECT_EQ(call::change_blocks(valid.handle(), to, 7, 0, &none), -20);
  EXPECT_EQ(none, nullptr);
}

TYPED_TEST(Conversions, LargerBlocksLeaveOutColumnsBehindTheMatrix) {
  NUQ_HANDLE_TYPES;
  // Blocks of one element: row 0 has 7 in column 2, behind the two columns of the matrix, and 2 in
  // column 1; row 1 has 3 in column 0. Joined into one block of 2 by 2 they give 0, 2, 3, 0,
  // without the 7.
  I starts[] = {0, 2, 3}, columns[] = {2, 1, 0};
  T values[] = {T{7}, T{2}, T{3}};
  sparse_matrix_handle<I>*made, *changed = nullptr;
  ASSERT_EQ(call::create_bsr(&made, 0, NUQ_SPARSE_ROW_MAJOR, 2, 2, 1, starts, starts + 1, columns, values), 0);
  ASSERT_EQ(call::change_blocks(made, 2, NUQ_SPARSE_ROW_MAJOR, 0, &changed), 0);
  const auto& record = *typed<T>(changed)->storage;
  EXPECT_EQ(record.entries(), 1);
  EXPECT_EQ(std::vector<T>(record.values.get(), record.values.get() + 4), (std::vector<T>{T{}, T{2}, T{3}, T{}}));
  call::destroy(changed);
  call::destroy(made);
}

TYPED_TEST(Conversions, SmallBlocksInLargeOnes) {
  NUQ_HANDLE_TYPES;
  std::vector<T> large = whole_numbers<T>(36, 1), small(4), before = large;
  const std::vector<T> marks = {T(11), T(12), T(13), T(14)};
  for (const I layout : {0, 1}) {
    // Columns 2 and 3, rows 4 and 5 by rows: lines 4 and 5 from place 2 on.
    const index_t first = layout ? 6 * 2 + 4 : 6 * 4 + 2;
    call::take_block(small.data(), 1, 2, large.data(), 6, 2, layout);
    EXPECT_EQ(small, (std::vector<T>{large[first], large[first + 1], large[first + 6], large[first + 7]}));
    // The two sizes are those of the source and then of the target, so they stand the other way
    // round than for take_block.
    call::put_block(large.data(), 1, 2, marks.data(), 2, 6, layout);
    EXPECT_EQ(std::tuple(large[first], large[first + 1], large[first + 6], large[first + 7]),
              std::tuple(marks[0], marks[1], marks[2], marks[3]));
    // Putting the old elements back restores the whole large block, which shows that put_block
    // changed nothing but these four.
    call::put_block(large.data(), 1, 2, small.data(), 2, 6, layout);
    EXPECT_EQ(large, before);
  }
}

TYPED_TEST(Conversions, EveryHandleIsExportedAsRows) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(6, 12, 4);
  in_every_team([&] {
    for (const storage_case& c : every_case())
      for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED, NUQ_SPARSE_CONJUGATED}) {
        SCOPED_TRACE(testing::Message() << c << ", operation " << operation);
        const matrix_under_test<T, I> a(stored, c);
        // Taken from the handle and not from `stored`, because a pattern has no values and its
        // entries count as ones.
        const auto expected = meant(operation, {NUQ_SPARSE_GENERAL, 0, 0}, dense_of<T>(a.handle()));
        // The second turn asks the same handle again: neither what the first export left in it nor
        // what the test has freed since may change the answer.
        for (int turn = 0; turn < 2; ++turn) {
          I rows, columns, *starts, *indices, is_lent;
          T* values;
          ASSERT_EQ(call::export_rows(a.handle(), operation, &rows, &columns, &starts, &indices, &values, &is_lent), 0);
          EXPECT_EQ(is_lent, c.format == storage_format::csr || c.format == storage_format::csc);
          EXPECT_EQ(values == nullptr, c.pattern);
          EXPECT_EQ(dense_rows(rows, columns, static_cast<I>(c.base), starts, indices, values), expected);
          // Lent arrays stay with the handle and mustn't be freed here. Otherwise the arrays are
          // the caller's, who has to give them back after each export.
          if (is_lent) continue;
          nuq_serv_free(starts), nuq_serv_free(indices), nuq_serv_free(values);
        }
      }
  });
}

// New handles, compared when their source has gone.
TYPED_TEST(Conversions, NewHandlesInEveryFormat) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(6, 12, 4);
  for (const storage_case& c : every_case())
    for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED, NUQ_SPARSE_CONJUGATED}) {
      SCOPED_TRACE(testing::Message() << c << ", operation " << operation);
      // transposed_blocks is filled from block storage only. For other formats it stays null, and
      // the loop at the end passes it to destroy all the same.
      sparse_matrix_handle<I>*rows, *blocks, *transposed_blocks = nullptr;
      auto expected = stored;
      {
        const matrix_under_test<T, I> a(stored, c);
        // Has to be worked out while the source still exists, as the comparison comes after its
        // end.
        expected = meant(operation, {NUQ_SPARSE_GENERAL, 0, 0}, dense_of<T>(a.handle()));
        ASSERT_EQ(call::convert_csr(a.handle(), operation, &rows), 0);
        // 3 divides both 6 and 12, so the matrix falls into whole blocks whether it is transposed
        // or not.
        ASSERT_EQ(call::convert_bsr(a.handle(), 3, NUQ_SPARSE_COLUMN_MAJOR, operation, &blocks), 0);
        if (c.format == storage_format::bsr)
          EXPECT_EQ(call::transposed_blocks(a.handle(), 0, 0, operation, &transposed_blocks), 0);
      }
      EXPECT_EQ(rows->format, storage_format::csr);
      EXPECT_EQ(dense_of<T>(rows), expected);
      EXPECT_EQ(blocks->format, storage_format::bsr);
      // Blocks made from a pattern are checked for their format, but not for their elements.
      if (!c.pattern) EXPECT_EQ(dense_of<T>(blocks), expected);
      if (transposed_blocks && operation != NUQ_SPARSE_AS_IS) EXPECT_EQ(dense_of<T>(transposed_blocks), expected);
      for (auto* handle : {rows, blocks, transposed_blocks}) call::destroy(handle);
    }
}

TYPED_TEST(Conversions, BadArgumentsMakeNoHandle) {
  NUQ_HANDLE_TYPES;
  const matrix_under_test<T, I> a(some_entries<T>(6, 12, 4), {});
  // Each of the three has one bad value: the block size, then the layout, then the operation.
  for (const auto& [size, layout, operation] : {std::tuple{0, 101, 10}, {2, 100, 10}, {2, 101, 13}}) {
    // Starts as a valid handle and not as null, so that the refusal itself has to clear it.
    sparse_matrix_handle<I>* created = a.handle();
    EXPECT_EQ(call::convert_bsr(a.handle(), static_cast<I>(size), layout, operation, &created), NUQ_SPARSE_INVALID);
    EXPECT_EQ(created, nullptr);
  }
}

// Each conversion with each of its allocations failing: new arrays are whole or null, and nothing is left.
TYPED_TEST(Conversions, MissingMemoryLeavesNothingBehind) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(6, 12, 4);
  for (const storage_case& c : every_case()) {
    SCOPED_TRACE(c);
    const matrix_under_test<T, I> a(stored, c);
    using conversion = int(sparse_matrix_handle<I>*, sparse_matrix_handle<I>**);
    // Lambdas without captures turn into plain function pointers. The loop compares these pointers
    // to leave out the last two conversions, which are tried on block storage only.
    conversion* const conversions[] = {
        [](auto* a, auto** b) { return call::convert_csr(a, NUQ_SPARSE_CONJUGATED, b); },
        [](auto* a, auto** b) { return call::convert_bsr(a, 2, NUQ_SPARSE_ROW_MAJOR, NUQ_SPARSE_AS_IS, b); },
        [](auto* a, auto** b) { return call::transposed_blocks(a, 0, 0, NUQ_SPARSE_AS_IS, b); },
        [](auto* a, auto** b) { return static_cast<int>(call::change_blocks(a, 6, NUQ_SPARSE_ROW_MAJOR, 0, b)); }};
    for (conversion* const convert : conversions) {
      if (c.format != storage_format::bsr && (convert == conversions[2] || convert == conversions[3])) continue;
      with_each_allocation_failing([&] {
        sparse_matrix_handle<I>* created = nullptr;
        // A failed conversion has to bring the number of allocations back to this one, which it
        // can't if it leaves a half made array behind. Failing and giving no handle must also go
        // together.
        const std::int64_t before = controls().allocations;
        const bool fails = convert(a.handle(), &created) != 0;
        EXPECT_EQ(fails, created == nullptr);
        if (fails) EXPECT_EQ(controls().allocations, before);
        call::destroy(created);
      });
    }
    with_each_allocation_failing([&] {
      I rows, columns, *starts, *indices, is_lent;
      T* values;
      // After a failure is_lent is 0, so the caller frees what it got, be it null or whole. The
      // matrix is 6 by 12 and would have 12 rows once transposed, so 6 rows tell that the arrays
      // left are those from before that step.
      const int status =
          call::export_rows(a.handle(), NUQ_SPARSE_TRANSPOSED, &rows, &columns, &starts, &indices, &values, &is_lent);
      if (status != 0) EXPECT_EQ(std::tuple(status, is_lent), std::tuple(NUQ_SPARSE_NO_MEMORY, 0));
      if (starts && status != 0) EXPECT_EQ(rows, 6);  // not transposed, but whole
      if (!is_lent) nuq_serv_free(starts), nuq_serv_free(indices), nuq_serv_free(values);
    });
  }
}

}  // namespace
}  // namespace nuq::test
