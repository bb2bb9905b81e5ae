// Products of two matrices against plain loops: every way to compute them, for inputs and masks of all kinds.

#include <gtest/gtest.h>

#include <map>
#include <utility>

#include "graph/arrays.hpp"
#include "graph/kernels/stubs.hpp"
#include "graph/product/dot_rows.hpp"
#include "graph/product/product.hpp"
#include "graph/record.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using std::int32_t;
using std::int64_t;
using std::uint32_t;
using numbers = std::vector<int64_t>;
using entries = std::map<std::pair<int64_t, int64_t>, int64_t>;  // (row, column) and value

// A matrix record with the arrays behind it, given by rows or by columns.
struct matrix {
  // The arrays must outlive the record, which is given their addresses: the destructor's body
  // destroys the record first, and only then are the members released. The initializers read the
  // parameter lines, not the member of that name.
  matrix(const sparse_lines& lines, bool by_columns, uint32_t ptr_type, uint32_t idx_type, uint32_t val_type)
      : lines(lines),
        by_columns(by_columns),
        ptr(ptr_type, lines.pointer),
        idx(idx_type, lines.index),
        val(val_type, lines.value) {
    nuq_graph_matrix_create_internal(&m);
    if (by_columns)
      nuq_graph_matrix_set_csc_internal(m, lines.positions, lines.lines, ptr.data(), ptr_type, idx.data(), idx_type, val.data(),
                                        val_type);
    else
      nuq_graph_matrix_set_csr_internal(m, lines.lines, lines.positions, ptr.data(), ptr_type, idx.data(), idx_type, val.data(),
                                        val_type);
  }
  ~matrix() { nuq_graph_matrix_destroy_internal(&m); }
  // A copy would destroy the same record a second time.
  matrix(const matrix&) = delete;
  matrix& operator=(const matrix&) = delete;

  // body(row, column, value) for each entry of the matrix, or of its transpose.
  template <class Body>
  void for_each(bool transposed, const Body& body) const {
    for (int64_t line = 0; line < lines.lines; ++line)
      for (int64_t j = lines.pointer[line]; j < lines.pointer[line + 1]; ++j)
        by_columns == transposed ? body(line, lines.index[j], lines.value[j]) : body(lines.index[j], line, lines.value[j]);
  }

  sparse_lines lines;
  bool by_columns;
  typed_array ptr, idx, val;
  nuq_graph_matrix_t m = nullptr;
};

// One set-up of a product: the semiring's number, which operands are transposed, how they are
// stored, and which have their values taken as 1. An empty initializer means two plain operands
// with their values read.
struct way {
  const char* name;
  uint32_t semiring;
  bool a_turned, b_turned, a_by_columns, b_by_columns;
  bool a_unread = false, b_unread = false;
};

// The expected result, computed row by row: an entry (i, k) of A is multiplied with the whole row
// k of B. Repeated entries add up, and a position whose sum is 0 still gets an entry, so
// comparisons cover the pattern as well as the values.
entries product(const matrix& a, const matrix& b, const way& w) {
  std::map<int64_t, std::vector<std::pair<int64_t, int64_t>>> rows_of_b;
  b.for_each(w.b_turned, [&](int64_t i, int64_t j, int64_t v) { rows_of_b[i].push_back({j, w.b_unread ? 1 : v}); });
  entries c;
  a.for_each(w.a_turned, [&](int64_t i, int64_t k, int64_t v) {
    // A k that B has no row for gets an empty list here and adds nothing to the result.
    for (const auto& [j, u] : rows_of_b[k]) c[{i, j}] += (w.a_unread ? 1 : v) * u;
  });
  return c;
}

// The result as a map, so that the order of entries within a line plays no part. Rows are taken if
// the record has them, otherwise columns; with neither, the map is empty.
entries held(const nuq_graph_matrix& c) {
  entries found;
  const bool rows = c.csr_ptr;
  if (!rows && !c.csc_ptr) return found;
  const int64_t lines = rows ? c.nrows : c.ncols;
  const numbers ptr = numbers_of(rows ? c.csr_ptr_type : c.csc_ptr_type, rows ? c.csr_ptr : c.csc_ptr, lines + 1);
  const numbers idx = numbers_of(rows ? c.csr_idx_type : c.csc_idx_type, rows ? c.csr_idx : c.csc_idx, c.nnz);
  const numbers val = numbers_of(rows ? c.csr_val_type : c.csc_val_type, rows ? c.csr_val : c.csc_val, c.nnz);
  EXPECT_EQ(ptr.back(), c.nnz);
  // A position that is met twice fails the test instead of quietly replacing the first value, so
  // results of masks with repeated entries need another check.
  for (int64_t line = 0; line < lines; ++line)
    for (int64_t j = ptr[line]; j < ptr[line + 1]; ++j)
      EXPECT_TRUE(found.insert({rows ? std::pair{line, idx[j]} : std::pair{idx[j], line}, val[j]}).second) << "twice";
  return found;
}

// A pattern with each position once, as a result should have that is made from it, and some values 0.
sparse_lines each_once(int64_t lines, int64_t positions) {
  sparse_lines pattern(lines, positions, 1);
  // The first pointer is 2: two entries stand before the first line and belong to none. Code that
  // takes the first pointer for 0, or the last one for the number of entries, gives wrong results.
  pattern.pointer = {2}, pattern.index = {0, 0}, pattern.value = {1, 1};
  for (int64_t i = 0; i < lines; ++i) {
    const int64_t step = 1 + i % 5;
    for (int64_t j = i % 4; j < positions; j += step) {
      pattern.index.push_back((j * 31 + i) % positions);
      pattern.value.push_back((i + j) % 3);
    }
    pattern.pointer.push_back(static_cast<int64_t>(pattern.index.size()));
  }
  return pattern;
}

// An 8 in the third word transposes A, in the fourth B. Tests set the mask and output words
// themselves afterwards.
nuq_graph_descriptor words_for(const way& w) { return {0, 0, w.a_turned ? 8u : 0u, w.b_turned ? 8u : 0u, 0, 0}; }

// Holds the result that a test's calls write to, and checks that nothing stays allocated. Matrices
// local to a test are gone before the destructor runs, so what they leave behind would be counted
// too.
struct mxm : testing::Test {
  mxm() { nuq_graph_matrix_create_internal(&c); }
  ~mxm() override {
    nuq_graph_matrix_destroy_internal(&c);
    EXPECT_EQ(controls().allocations, before);
  }
  // Initialized before the constructor's body creates c, so the record itself is part of the
  // balance.
  int64_t before = controls().allocations;
  nuq_graph_matrix_t c = nullptr;
};

TEST_F(mxm, WithoutAMaskEveryTypeAgreesWithLoops) {
  const way ways[] = {
      {"by rows", 0, false, false, false, false},           {"by columns", 0, false, false, true, true},
      {"A has columns only", 2, false, false, true, false}, {"B has columns only", 3, false, false, false, true},
      {"A transposed", 2, true, false, false, false},       {"both transposed", 3, true, true, false, false}};
  for (const way& w : ways)
    for (uint32_t ptr : index_types)
      for (uint32_t idx : index_types)
        for (uint32_t val : value_types) {
          SCOPED_TRACE(testing::Message() << w.name << ", types " << ptr << idx << val);
          // If the lines are rows of the operand as it is used, A has 20 lines of 16, otherwise 16
          // lines of 20. Stored by rows and transposed, it is a 16 by 20 matrix that acts as 20 by
          // 16, so the result is 20 by 18 in all cases.
          const bool a_lines_are_rows = w.a_by_columns == w.a_turned, b_lines_are_rows = w.b_by_columns == w.b_turned;
          const matrix a(a_lines_are_rows ? sparse_lines(20, 16, 1) : sparse_lines(16, 20, 1), w.a_by_columns, ptr, idx, val);
          const matrix b(b_lines_are_rows ? sparse_lines(16, 18, 2) : sparse_lines(18, 16, 2), w.b_by_columns, ptr, idx, val);
          nuq_graph_descriptor words = words_for(w);
          // The same c serves all rounds, so a call must also replace a result that has other
          // types.
          ASSERT_EQ(nuq_graph_mxm_internal(c, nullptr, 0, w.semiring, a.m, b.m, &words, 0, 0), 0);
          EXPECT_TRUE(c->nrows == 20 && c->ncols == 18);
          EXPECT_EQ(held(*c), product(a, b, w));
        }
}

// Nothing may need an element for each column. The first row of the result is long, and meets some columns twice.
TEST_F(mxm, ColumnsMayBeManyMoreThanEntries) {
  constexpr int64_t columns = int64_t{1} << 40;
  sparse_lines wide(100, 1, 1), rows(3, 100, 1);
  wide.positions = columns;
  wide.pointer = {0}, wide.index.clear(), wide.value.clear();
  for (int64_t i = 0; i < 100; ++i) {
    for (int64_t k = 0; k < 60; ++k) {
      // The last two columns are shared by all 100 rows; the others are distinct, the largest
      // being 5999 << 20, well below 2^40. Such columns need the wider index type 2.
      wide.index.push_back(k < 2 ? columns - 1 - k : (i * 60 + k) << 20);
      wide.value.push_back(1 + (i + k) % 3);
    }
    wide.pointer.push_back(60 * (i + 1));
  }
  // The first row meets all 100 rows of B: 6000 products for 5802 different columns, 58 from each
  // row and the 2 shared ones. The second row is empty, and the third meets only the rows 0 and 1.
  rows.pointer = {0, 100, 100, 102}, rows.index.resize(102), rows.value.assign(102, 2);
  for (int64_t k = 0; k < 102; ++k) rows.index[k] = k % 100;
  const matrix a(rows, false, 2, 2, 1), b(wide, false, 2, 2, 1);
  ASSERT_EQ(nuq_graph_mxm_internal(c, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, a.m, b.m, nullptr, 0, 0), 0);
  EXPECT_EQ(held(*c), product(a, b, {}));
}

// Every other entry of A meets the long row of B. Looks at some entries miss that, and threads find out on their way.
TEST_F(mxm, AFewLongRowsHaveMostOfTheProducts) {
  constexpr int64_t columns = 260'000, length = 2000, rows = 16, entries_of_a = 512;
  sparse_lines wide(2, 1, 1), few(rows, 2, 1);
  wide.positions = columns;
  // Row 0 of B has one entry and row 1 has 2000. The columns of row 1 are multiples of 130 up to
  // 259,870, so the single entry at 259,999 is not among them.
  wide.pointer = {0, 1, 1 + length}, wide.index.assign(1, columns - 1), wide.value.assign(1 + length, 1);
  for (int64_t k = 0; k < length; ++k) wide.index.push_back(k * 130);
  few.pointer.assign(1, 0), few.index.clear(), few.value.clear();
  // A row of A has 32 entries that alternate between the columns 0 and 1, so they repeat. It makes
  // 16 * 1 + 16 * 2000 = 32,016 products for only 2001 different columns.
  for (int64_t e = 0; e < entries_of_a; ++e) few.index.push_back(e % 2), few.value.push_back(1 + e % 5);
  for (int64_t row = 1; row <= rows; ++row) few.pointer.push_back(row * entries_of_a / rows);
  const matrix a(few, false, 1, 1, 1), b(wide, false, 1, 1, 1);
  ASSERT_EQ(nuq_graph_mxm_internal(c, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, a.m, b.m, nullptr, 0, 0), 0);
  EXPECT_EQ(held(*c), product(a, b, {}));
}

// The mask has entries that no product reaches, and values that are 0.
TEST_F(mxm, AMaskedProductHasTheMasksEntries) {
  const way ways[] = {{"as given", 0, false, false, false, false},
                      {"B transposed", 2, false, true, false, false},
                      {"A transposed, by columns", 3, true, false, true, true},
                      {"B unread", 4, false, false, false, false, false, true},
                      {"A unread", 5, false, true, true, false, true, false},
                      {"both unread", 22, false, true, false, false, true, true},
                      {"both unread, int64", 23, true, false, false, true, true, true}};
  for (const way& w : ways)
    for (uint32_t ptr : index_types)
      for (uint32_t idx : index_types)
        for (uint32_t val : value_types)
          for (uint32_t flags : {0, 1, 2, 3}) {  // the mask's values don't count; its pattern stays
            SCOPED_TRACE(testing::Message() << w.name << ", types " << ptr << idx << val << ", flags " << flags);
            const bool a_lines_are_rows = w.a_by_columns == w.a_turned, b_lines_are_rows = w.b_by_columns == w.b_turned;
            const matrix a(a_lines_are_rows ? sparse_lines(20, 16, 1) : sparse_lines(16, 20, 1), w.a_by_columns, ptr, idx, val);
            const matrix b(b_lines_are_rows ? sparse_lines(16, 18, 2) : sparse_lines(18, 16, 2), w.b_by_columns, ptr, idx, val);
            // 3 - ptr turns the type 1 into 2 and 2 into 1, and the same goes for the indices.
            const matrix mask(each_once(20, 18), false, 3 - ptr, 3 - idx, 0);  // its widths aren't A's
            nuq_graph_descriptor words = words_for(w);
            words.mask = flags & 1;
            words.output = flags & 2;
            ASSERT_EQ(nuq_graph_mxm_internal(c, mask.m, 0, w.semiring, a.m, b.m, &words, 0, 0), 0);
            // The map isn't const because looking up a mask entry without a product adds a 0 to
            // it, which is the value expected there when the pattern stays.
            entries all = product(a, b, w), expected;
            mask.for_each(false, [&](int64_t i, int64_t j, int64_t v) {
              // With flag 2 every entry of the mask is expected, even one whose own value is 0.
              // Without it an entry needs a product, and also a value other than 0 unless flag 1
              // is set.
              if (flags & 2 || (all.count({i, j}) && (flags & 1 || v != 0))) expected[{i, j}] = all[{i, j}];
            });
            EXPECT_EQ(held(*c), expected);
          }
}

// Its own mask, as in a triangle count; with flags 2 and a preparation, in blocks of rows.
TEST_F(mxm, AMatrixMasksItsOwnProduct) {
  const matrix a(each_once(61, 61), false, 2, 2, 1);  // the last block has one row
  for (const way& w : {way{"int32", 2, false, false, false, false}, way{"int64", 3, false, false, false, false},
                       way{"fp32", 0, false, false, false, false}, way{"counted", 23, false, true, false, false, true, true}})
    for (uint32_t output : {0, 2}) {
      SCOPED_TRACE(testing::Message() << w.name << ", " << output);
      nuq_graph_descriptor words = words_for(w);
      words.output = output;
      words.mask = w.semiring != 2;  // int32 values mask int32 results
      const entries all = product(a, a, w);
      entries expected;
      a.for_each(false, [&](int64_t i, int64_t j, int64_t v) {
        const auto found = all.find({i, j});
        // With output 2 an entry without a product is expected as 0. Otherwise it is dropped, as
        // is one whose mask value is 0 while the mask's values count.
        if (output || (found != all.end() && (v != 0 || words.mask))) expected[{i, j}] = found == all.end() ? 0 : found->second;
      });
      for (bool prepared : {false, true}) {
        // The preparation isn't undone, and the matrix is shared by all rounds. Only the first
        // product of the first round runs before any preparation.
        if (prepared) ASSERT_EQ(nuq_graph_optimize_mxm_internal(a.m), 0);
        ASSERT_EQ(nuq_graph_mxm_internal(c, a.m, 0, w.semiring, a.m, a.m, &words, 0, 0), 0);
        EXPECT_EQ(held(*c), expected);
      }
    }
}

// One matrix in three places, given by columns: its rows are wanted with values by one of them, without by another.
TEST_F(mxm, RowsBuiltForOneUseServeTheOthers) {
  for (const way& w : {way{"the mask without values", 3, false, false, true, true},
                       way{"A without values", 5, false, true, true, true, true, false}}) {
    SCOPED_TRACE(w.name);
    // Made anew for each way, so that rows built for the first can't serve the second.
    const matrix a(each_once(61, 61), true, 2, 2, 1);
    nuq_graph_descriptor words = words_for(w);
    // The mask counts by its pattern, so the entries of value 0 in the matrix take part as well.
    words.mask = 1;
    ASSERT_EQ(nuq_graph_mxm_internal(c, a.m, 0, w.semiring, a.m, a.m, &words, 0, 0), 0);
    entries all = product(a, a, w), expected;
    a.for_each(false, [&](int64_t i, int64_t j, int64_t) {
      if (const auto found = all.find({i, j}); found != all.end()) expected.insert(*found);
    });
    EXPECT_EQ(held(*c), expected);
  }
}

// A path of 1000 vertices with a short cut: one edge of all has a product.
TEST_F(mxm, HardlyAnyEntryStays) {
  constexpr int64_t n = 1000, cut = 600;
  sparse_lines path(n, n, 1);
  path.pointer = {0}, path.index.clear();
  for (int64_t i = 0; i < n; ++i) {
    // Vertex i has an edge to i - 1, and vertex 600 also one to 598. Rows 600 and 599 then share
    // column 598, which gives the edge (600, 599) the count 1. The ends of the other edges share
    // nothing.
    if (i == cut) path.index.push_back(i - 2);
    if (i > 0) path.index.push_back(i - 1);
    path.pointer.push_back(static_cast<int64_t>(path.index.size()));
  }
  path.value.assign(path.index.size(), 1);
  const matrix a(path, false, 2, 1, 1);
  // The mask counts by its pattern, and the second operand is transposed, so the product counts
  // the columns that two rows have in common.
  nuq_graph_descriptor words{0, 1, 0, 8, 0, 0};
  for (int threads : {1, 3}) {
    const with_threads count(threads);
    ASSERT_EQ(nuq_graph_mxm_internal(c, a.m, 0, NUQ_GRAPH_PLUS_PAIR_INT64, a.m, a.m, &words, 0, 0), 0);
    EXPECT_EQ(held(*c), (entries{{{cut, cut - 1}, 1}}));
  }
}

// A few vertices that nearly all others know. Their lines are searched, though their entries come in any order and repeat.
TEST_F(mxm, LinesOfAllLengthsMeet) {
  constexpr int64_t n = 400;
  sparse_lines hubs(n, n, 1);
  hubs.pointer = {0}, hubs.index.clear(), hubs.value.clear();
  for (int64_t i = 0; i < n; ++i) {
    const int64_t length = i % 200 == 5 ? 320 : i % 50 == 7 ? 30 : 3;
    for (int64_t k = 0; k < length; ++k) {
      hubs.index.push_back(k == 1 ? i / 200 * 200 + 5 : (k * 271 + i * 31) % n);
      hubs.value.push_back(1 + (i + k) % 3);
    }
    hubs.pointer.push_back(static_cast<int64_t>(hubs.index.size()));
  }
  for (const way& w : {way{"counted", 23, false, true, false, false, true, true}, way{"fp32", 0, false, false, false, false},
                       way{"int32", 2, false, true, false, false}}) {
    const uint32_t idx = w.semiring == 23 ? 1 : 2;
    SCOPED_TRACE(w.name);
    const matrix a(hubs, false, 2, idx, 1), few(each_once(n, n), false, 2, idx, 1);
    const entries all = product(a, a, w);
    nuq_graph_descriptor words = words_for(w);
    words.mask = 1;
    for (const matrix* mask : {&a, &few}) {
      ASSERT_EQ(nuq_graph_mxm_internal(c, mask->m, 0, w.semiring, a.m, a.m, &words, 0, 0), 0);
      int64_t found = 0;
      // A position that the mask repeats is counted as often as it occurs, and the result has to
      // have as many entries. That is why held, which allows a position once, isn't used here.
      mask->for_each(false, [&](int64_t i, int64_t j, int64_t) { found += all.count({i, j}); });
      EXPECT_EQ(c->nnz, found);
      const numbers ptr = numbers_of(2, c->csr_ptr, n + 1), columns = numbers_of(idx, c->csr_idx, c->nnz),
                    values = numbers_of(c->csr_val_type, c->csr_val, c->nnz);
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = ptr[i]; j < ptr[i + 1]; ++j) ASSERT_EQ(values[j], all.at({i, columns[j]})) << i << ", " << columns[j];
    }
  }
}

// A's only entry meets none of B's.
TEST_F(mxm, AnEmptyProductHasRowsAndColumnsToWalk) {
  sparse_lines first(5, 5, 1), last(5, 5, 1);
  first.index = last.index = {0}, first.value = last.value = {1};
  // By rows, A has only (0, 0) and B only (4, 0): column 0 of A would need row 0 of B, which is
  // empty.
  first.pointer = {0, 1, 1, 1, 1, 1}, last.pointer = {0, 0, 0, 0, 0, 1};
  for (bool by_columns : {false, true})
    for (bool masked : {false, true})
      for (uint32_t ptr : index_types) {
        SCOPED_TRACE(testing::Message() << "by columns " << by_columns << ", masked " << masked << ", pointers " << ptr);
        const matrix a(first, by_columns, ptr, 1, 1), b(last, by_columns, ptr, 1, 1);
        // By columns the entries are (0, 0) and (0, 4), which would meet in this order. Exchanged,
        // A's column 4 needs B's row 4, which is empty.
        ASSERT_EQ(nuq_graph_mxm_internal(c, masked ? b.m : nullptr, 0, 2, by_columns ? b.m : a.m, by_columns ? a.m : b.m,
                                         nullptr, 0, 0),
                  0);
        ASSERT_EQ(c->nnz, 0);
        for (const auto get : {nuq_graph_matrix_get_csr_internal, nuq_graph_matrix_get_csc_internal}) {
          void *starts = nullptr, *indices = nullptr, *values = nullptr;
          uint32_t type = 0;
          ASSERT_EQ(get(c, nullptr, nullptr, &starts, &type, &indices, nullptr, &values, nullptr), 0);
          // The arrays must exist even though there are no entries, and both halves can be asked
          // for.
          ASSERT_TRUE(starts && indices && values);
          EXPECT_EQ(type, ptr);
          // Five lines have six starts, all 0.
          EXPECT_EQ(numbers_of(type, starts, 6), numbers(6));
        }
      }
}

// The pattern that stays has their types, for the next product to meet the same matrices.
TEST_F(mxm, EmptyOperandsHaveTypes) {
  for (bool by_columns : {false, true})
    for (bool has_indices : {false, true})
      for (uint32_t ptr : index_types)
        for (uint32_t idx : index_types) {
          SCOPED_TRACE(testing::Message() << by_columns << has_indices << ", types " << ptr << idx);
          const matrix mask(each_once(5, 5), false, ptr, idx, 1);
          typed_array starts(ptr, numbers(6)), none(idx, numbers());
          nuq_graph_matrix_t empty;
          nuq_graph_matrix_create_internal(&empty);
          (by_columns ? nuq_graph_matrix_set_csc_internal : nuq_graph_matrix_set_csr_internal)(
              empty, 5, 5, starts.data(), ptr, has_indices ? none.data() : nullptr, idx, has_indices ? none.data() : nullptr,
              1);
          nuq_graph_descriptor keep{2, 0, 0, 0, 0, 0};
          // These are EXPECTs because an ASSERT would leave the test before the record made by
          // hand is destroyed.
          EXPECT_EQ(nuq_graph_mxm_internal(c, mask.m, 0, 2, empty, empty, &keep, 0, 0), 0);
          EXPECT_TRUE(c->csr_ptr_type == ptr && c->csr_idx_type == idx);
          // The result of the call before is now both the first operand and the output, so its
          // types have to fit those of the other matrix.
          EXPECT_EQ(nuq_graph_mxm_internal(c, nullptr, 0, 2, c, mask.m, nullptr, 0, 0), 0);
          nuq_graph_matrix_destroy_internal(&empty);
        }
}

TEST_F(mxm, AMaskOfValuesOnlyIsAppliedToTheWholeProduct) {
  const matrix a(sparse_lines(20, 16, 1), false, 2, 1, 1), b(sparse_lines(16, 18, 2), false, 2, 1, 1);
  numbers allowed(20 * 18);
  for (std::size_t i = 0; i < allowed.size(); ++i) allowed[i] = i % 3;
  typed_array values(1, allowed);
  // The record has values but no pointers and no indices. It lives on the stack and only borrows
  // the array, so no destroy call belongs to it.
  nuq_graph_matrix mask{};
  mask.nrows = 20, mask.ncols = 18, mask.csr_val = values.data(), mask.csr_val_type = 1;
  const way w{"", 2, false, false, false, false};
  entries expected = product(a, b, w);
  // Values are laid out row by row, 18 to a row: (1, 2) is element 20, and 20 % 3 = 2 lets it
  // stay. As 18 is a multiple of 3, the columns 0, 3, 6 and so on are dropped in every row.
  std::erase_if(expected, [&](const auto& e) { return allowed[e.first.first * 18 + e.first.second] == 0; });
  for (bool was_read : {false, true}) {
    void *pointers, *indices, *read = nullptr;
    if (was_read) {  // it has no half to give, and stays what it is
      EXPECT_EQ(nuq_graph_matrix_get_csc_internal(&mask, 0, 0, &pointers, 0, &indices, 0, &read, 0), 0);
      EXPECT_EQ(nuq_graph_matrix_get_csr_internal(&mask, 0, 0, &pointers, 0, &indices, 0, &read, 0), 3);
    }
    ASSERT_EQ(nuq_graph_mxm_internal(c, &mask, 0, 2, a.m, b.m, nullptr, 0, 0), 0);
    EXPECT_EQ(held(*c), expected);
  }
  EXPECT_EQ(nuq_graph_mxm_internal(c, &mask, 0, 3, a.m, b.m, nullptr, 0, 0), 5);         // int64 results
  EXPECT_EQ(nuq_graph_mxm_plus_times_int32_dot_thr(c, &mask, 0, a.m, b.m, nullptr), 3);  // which wants a pattern
  // Neither of the two refused calls may have touched the result.
  EXPECT_EQ(held(*c), expected);
}

TEST_F(mxm, AFailingCallLeavesCAsItWas) {
  const matrix a(each_once(16, 16), false, 2, 1, 1), b(sparse_lines(16, 18, 2), false, 2, 1, 1);
  const matrix wide(sparse_lines(16, 16, 1), false, 2, 2, 1);
  ASSERT_EQ(nuq_graph_mxm_internal(c, nullptr, 0, 2, a.m, a.m, nullptr, 0, 0), 0);
  // What c has to hold after each refused call below, whatever the reason for the refusal.
  const entries old = held(*c);
  nuq_graph_descriptor complemented{0, 4, 0, 0, 0, 0};
  EXPECT_EQ(nuq_graph_mxm_internal(c, nullptr, 0, 2, b.m, a.m, nullptr, 0, 0), 3);     // 18 columns, 16 rows
  EXPECT_EQ(nuq_graph_mxm_internal(c, b.m, 0, 2, a.m, a.m, nullptr, 0, 0), 3);         // a mask of another size
  EXPECT_EQ(nuq_graph_mxm_internal(c, nullptr, 0, 2, a.m, wide.m, nullptr, 0, 0), 5);  // indices of two widths
  EXPECT_EQ(nuq_graph_mxm_internal(c, nullptr, 0, 22, a.m, a.m, nullptr, 0, 0), 5);    // structure only without a mask
  EXPECT_EQ(nuq_graph_mxm_internal(c, a.m, 0, 2, a.m, a.m, &complemented, 0, 0), 5);
  EXPECT_EQ(held(*c), old);
  for (nuq_graph_matrix_t mask : {nuq_graph_matrix_t{}, a.m}) {
    entries latest = old;
    with_each_allocation_failing([&] {
      // Without a mask, a call that succeeds gives the old result again, so latest needn't change.
      // With a as the mask, success gives fewer entries, and from then on a failing call must
      // leave those.
      const bool done = nuq_graph_mxm_internal(c, mask, 0, 2, a.m, a.m, nullptr, 0, 0) == 0;
      const entries now = held(*c);
      if (done && mask) {
        EXPECT_LT(now.size(), old.size());
        latest = now;  // dot products do without some of the memory: later calls may still fail
      }
      EXPECT_EQ(now, latest);
    });
  }
  // C may be an input, too.
  ASSERT_EQ(nuq_graph_mxm_internal(c, nullptr, 0, 2, a.m, a.m, nullptr, 0, 0), 0);
  // Here c is the mask, the second operand and the output at once, so its old contents must be
  // read before they are replaced. All matrices are 16 by 16, so the sizes fit.
  ASSERT_EQ(nuq_graph_mxm_internal(c, c, 0, 2, a.m, c, nullptr, 0, 0), 0);
  EXPECT_GT(c->nnz, 0);
}

// One line is far longer than the other one and descends: only the driver's lines may be searched. Both have the indices 0, 1.
TEST(dot_products, FindEntriesInAnyOrder) {
  numbers many(300), ones(300, 1);
  // Descending from 299 to 0, so the two columns that matter come last.
  for (std::size_t i = 0; i < many.size(); ++i) many[i] = 299 - static_cast<int64_t>(i);
  const numbers few{0, 1}, values{2, 3};
  const auto check = [&](int slot, bool mask_is_a, graph::masked_rows* multiply) {
    // A function's place in the table tells its types. In the first table, slot 27 has pointers of
    // type 2, indices of type 2, values of type 27 % 5 + 1 = 3 and results of type 2, from 27 / 20
    // = 1. The second table has four functions for each such place.
    const int any_slot = mask_is_a ? slot / 4 : slot;
    const uint32_t ptr = any_slot / 10 % 2 ? 1 : 2, idx = any_slot / 5 % 2 ? 2 : 1, val = (any_slot % 5 + 1) % 5;
    const uint32_t result = (numbers{1, 2, 3})[any_slot / 20];
    const bool reads = !mask_is_a || slot / 2 % 2;
    for (bool a_is_long : {false, true}) {
      if (a_is_long && mask_is_a) continue;  // as many products as entries: B's columns are as long
      typed_array a_idx(idx, a_is_long ? many : few), a_val(val, a_is_long ? ones : values);
      typed_array b_idx(idx, a_is_long ? few : many), b_val(val, a_is_long ? values : ones);
      // B has two lines and the second is empty, so the mask's entry (0, 1) has no product
      // whichever operand is long.
      typed_array a_ptr(ptr, numbers{0, a_is_long ? 300 : 2}), b_ptr(ptr, a_is_long ? numbers{0, 2, 2} : numbers{0, 300, 300});
      for (int32_t mark : {0, 1, -1}) {
        SCOPED_TRACE(testing::Message() << "A is long " << a_is_long << ", mark " << mark);
        typed_array c_ptr(ptr, numbers{0, 2}), c_idx(idx, few), c(result, ones);
        // With mark 0 this must stay -1: the count is written only when entries are marked.
        int64_t marked = -1;
        EXPECT_EQ(multiply(c_ptr.data(), c_idx.data(), c.data(), nullptr, a_ptr.data(), a_idx.data(), a_val.data(),
                           b_ptr.data(), b_idx.data(), b_val.data(), 1, mark, &marked),
                  0);
        EXPECT_EQ(marked, mark ? 1 : -1);
        // Reading values gives 2 * 1 + 3 * 1 = 5, and counting the matches gives 2. The 1 that
        // stood in the result before must not be added.
        EXPECT_EQ(numbers_of(result, c.data(), 1)[0], reads ? 5 : 2);
        // An entry without a product is marked by making its index negative.
        EXPECT_EQ(numbers_of(idx, c_idx.data(), 2)[1] < 0, mark != 0);
      }
    }
    int64_t marked = -1;
    // With no rows the null arrays must not be touched, but the count is still written, as 0.
    EXPECT_EQ(multiply(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 1, &marked),
              0);
    EXPECT_EQ(marked, 0);
  };
  EXPECT_EQ(for_each_function(nuq_graph_mxm_dot_fallback_phase2_thr_plus_times_funcptr_table,
                              [&](auto* multiply, int slot) { check(slot, false, multiply); }),
            60);
  EXPECT_EQ(for_each_function(nuq_graph_mxm_dot_aliased_phase2_thr_plus_times_funcptr_table,
                              [&](auto* multiply, int slot) { check(slot, true, multiply); }),
            160);

  const std::vector<int32_t> a{2, 3}, b(300, 1);
  const numbers b_ptr{0, 300, 300}, c_ptr{0, 2};
  for (const bool alone : {true, false}) {  // a block of one row or of several
    // Starts as -1, so the 0 expected for B's empty line shows that it was written and not left as
    // it was.
    std::vector<int32_t> c(2, -1);
    if (alone)
      nuq_graph_plus_times_int32_sparse_dot_def_i64_i64_i32(2, few.data(), a.data(), b_ptr.data(), many.data(), b.data(),
                                                            c.data());
    else
      nuq_graph_plus_times_int32_vbsr_sparse_dot_def_i64_i64_i32(2, 1, few.data(), a.data(), b_ptr.data(), many.data(),
                                                                 b.data(), nullptr, nullptr, c_ptr.data(), few.data(),
                                                                 c.data());
    EXPECT_EQ(c, (std::vector<int32_t>{5, 0}));
  }
}

// No memory could hold a row spread out by column here.
TEST(dot_products, AgreeForIndicesOfAnySize) {
  const int64_t far = int64_t{1} << 60;
  const numbers a_starts{0, 3}, a_columns{far, 7, far + 1}, b_starts{0, 2, 4}, b_rows{far + 1, far, 8, far + 2};
  const numbers a{2, 3, 5}, b{10, 100, 1, 1}, c_starts{0, 2};
  numbers c_columns{0, 1}, c{1, 1};
  EXPECT_EQ(nuq_graph_mxm_dot_fallback_phase2_plus_times_i64_def_i64_i64_i64(0, 1, nullptr, a_starts.data(), a_columns.data(),
                                                                             a.data(), b_starts.data(), b_rows.data(), b.data(),
                                                                             c_starts.data(), c_columns.data(), c.data(), 1),
            1);
  EXPECT_EQ(c[0], 250);
  EXPECT_TRUE(c_columns[0] == 0 && c_columns[1] < 0);
}

// Long rows whose columns differ in the highest bits only: marks for them share their places.
TEST(dot_products, TellFarIndicesApart) {
  numbers a_columns, b_rows, ones(40, 1);
  for (int64_t k = 0; k < 40; ++k) {
    a_columns.push_back(k << 50);
    // A has the multiples 0 to 39 of 2^50 and B has 30 to 69, so the ten from 30 to 39 match.
    b_rows.push_back((k + 30) << 50);
  }
  const numbers a_starts{0, 40}, b_starts{0, 40}, c_starts{0, 1};
  numbers c_columns{0}, c{1};
  // The list needs two pointers of one type, hence as_const and the cast. Null values for both
  // operands mean that matches are counted, which gives 10 just as values of 1 do.
  for (const int64_t* values : {std::as_const(ones).data(), static_cast<const int64_t*>(nullptr)}) {
    nuq_graph_mxm_dot_fallback_phase2_plus_times_i64_def_i64_i64_i64(0, 1, nullptr, a_starts.data(), a_columns.data(), values,
                                                                     b_starts.data(), b_rows.data(), values, c_starts.data(),
                                                                     c_columns.data(), c.data(), 1);
    EXPECT_EQ(c[0], 10);
  }
}

}  // namespace
}  // namespace nuq::test
