// Products of a matrix with a sparse vector: every function of the eight tables against plain loops.

#include "graph/sparse/instances.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <numeric>

#include "graph/arrays.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

using std::int64_t;
using std::uint32_t;
using numbers = std::vector<int64_t>;

// Calls the functions in the tables of sparse products and compares what they return with products
// gathered by plain loops. A slot number is decoded into the types its function expects, the same
// small operands are converted to these types, and the result must list its rows once each and
// ascending. The functions allocate the result arrays, and the tests release them. Further tests
// take negative rows, rows very far apart, and the estimate of work per entry of x.
enum ring { plus_times, any_times, min_plus, any_pair };

// Reads a slot number as mixed digits. Slot 213 of a table other than any-pair is odd, so the
// matrix's values are read; 213 / 2 % 5 = 1 gives values of type 2, 213 / 10 % 2 = 1 gives indices
// of type 2, and 213 / 200 % 2 = 1 gives pointers of type 1. The any-pair table has digits for the
// two widths alone.
struct slot_types {
  slot_types(int slot, ring r)
      : reads(r != any_pair && slot % 2),
        pointer(slot / (r == any_pair ? 4 : 200) % 2 ? 1 : 2),
        index((r == any_pair ? slot % 2 : slot / 10 % 2) ? 2 : 1),
        value(r == any_pair ? 1 : (slot / 2 % 5 + 1) % 5) {}
  bool reads;
  uint32_t pointer, index, value;
};

// Columns with unsorted rows, some of them twice, and an x that names one column twice.
struct operands {
  sparse_lines a{60, 50, 7};
  // Column 7 comes twice, with 5 and 1, so its rows get products from both. Column 30 has the
  // value 0: its products are zeros, yet their rows still belong in the result.
  numbers x_at{3, 30, 7, 7, 10, 59, 2}, x{2, 0, 5, 1, 3, 4, 9};
  // Rows 4, 12 and 40 are listed with a zero and count as outside the mask; the 2 at row 44 lets
  // through just like a 1.
  numbers mask_at{0, 4, 8, 12, 16, 20, 33, 40, 44, 49}, mask{1, 0, 1, 0, 1, 1, 1, 0, 2, 1};

  std::map<int64_t, numbers> products(ring r, bool reads) const {
    std::map<int64_t, numbers> of;
    for (std::size_t e = 0; e < x.size(); ++e)
      for (int64_t k = a.pointer[x_at[e]]; k < a.pointer[x_at[e] + 1]; ++k) {
        // Where the matrix's values aren't read, the neutral number takes their place, 0 for a sum
        // and 1 for a product, so x[e] comes out unchanged.
        const int64_t v = reads ? a.value[k] : r == min_plus ? 0 : 1;
        of[a.index[k]].push_back(r == any_pair ? 1 : r == min_plus ? v + x[e] : v * x[e]);
      }
    return of;
  }
  bool lets_through(int64_t row, bool complemented) const {
    const auto found = std::find(mask_at.begin(), mask_at.end(), row);
    return (found != mask_at.end() && mask[found - mask_at.begin()] != 0) != complemented;
  }
};

void expect_rows(std::map<int64_t, numbers> products, ring r, const slot_types& types, uint32_t result, int64_t nnz,
                 void* indices, void* values) {
  ASSERT_EQ(nnz, static_cast<int64_t>(products.size()));
  const numbers rows = numbers_of(types.index, indices, nnz), got = numbers_of(result, values, nnz);
  auto expected = products.begin();
  for (int64_t i = 0; i < nnz; ++i, ++expected) {
    const numbers& all = expected->second;
    EXPECT_EQ(rows[i], expected->first);
    if (r == plus_times)
      EXPECT_EQ(got[i], std::accumulate(all.begin(), all.end(), int64_t{0}));
    else if (r == min_plus)
      EXPECT_EQ(got[i], *std::min_element(all.begin(), all.end()));
    else
      EXPECT_EQ(got[i], all.front());  // with any number of threads
  }
  nuq_serv_free(indices);
  nuq_serv_free(values);
}

struct table_of_products {
  const char* name;
  ring r;
  // For plus-times, 80 is 2 result types by 2 pointer widths by 2 index widths by 5 value types,
  // by 2 for reading the matrix's values or not. The masked tables have 5 times as many, one set
  // for each type of mask values.
  int filled;
  std::vector<uint32_t> result_types;  // by blocks
};

TEST(sparse_products, EveryFunctionAgreesWithLoops) {
  const operands o;
  const auto check = [&](const auto& table, const table_of_products& t) {
    SCOPED_TRACE(t.name);
    const int filled = for_each_function(table, [&](auto* multiply, int slot) {
      const slot_types types(slot, t.r);
      const uint32_t result = t.result_types[slot / 400];
      typed_array ptr(types.pointer, o.a.pointer), idx(types.index, o.a.index), val(types.value, o.a.value);
      typed_array x_at(types.index, o.x_at), x(types.value, o.x);
      int64_t nnz;
      void *indices, *values;
      ASSERT_EQ(multiply(&nnz, &indices, &values, ptr.data(), idx.data(), types.reads ? val.data() : nullptr, o.x.size(),
                         x_at.data(), x.data(), nullptr),
                0);
      expect_rows(o.products(t.r, types.reads), t.r, types, result, nnz, indices, values);
    });
    EXPECT_EQ(filled, t.filled);
  };
  in_every_team([&] {
    check(nuq_graph_mxspv_thr_plus_times_funcptr_table, {"plus-times", plus_times, 80, {3, 1}});
    check(nuq_graph_mxspv_thr_any_times_funcptr_table, {"any-times", any_times, 80, {3, 1}});
    check(nuq_graph_mxspv_thr_min_plus_funcptr_table, {"min-plus", min_plus, 40, {1}});
    check(nuq_graph_mxspv_thr_any_pair_funcptr_table, {"any-pair", any_pair, 4, {0}});
  });
}

TEST(sparse_products, EveryFunctionKeepsToItsMask) {
  operands o;
  const auto check = [&](const auto& table, const table_of_products& t) {
    SCOPED_TRACE(t.name);
    const int block = t.r == any_pair ? 8 : 400;  // of a type of mask values
    const int filled = for_each_function(table, [&](auto* multiply, int slot) {
      const slot_types types(slot % block, t.r);
      // Slot 3013 of plus-times: 3013 / 2000 = 1 selects the second result type, 3013 / 400 % 5 =
      // 2 gives mask values of type 3, and the remaining 213 is decoded by slot_types.
      const uint32_t result = t.result_types[slot / 2000], mask_type = (slot / block % 5 + 1) % 5;
      typed_array ptr(types.pointer, o.a.pointer), idx(types.index, o.a.index), val(types.value, o.a.value);
      typed_array x_at(types.index, o.x_at), x(types.value, o.x), mask_at(types.index, o.mask_at), mask(mask_type, o.mask);
      for (bool complemented : {false, true}) {
        SCOPED_TRACE(complemented ? "complemented" : "as it is");
        int64_t nnz;
        void *indices, *values;
        // A mask without entries is passed as null arrays. As it is it lets no row through;
        // complemented it lets through all of them.
        const bool has_mask = !o.mask.empty();
        ASSERT_EQ(multiply(&nnz, &indices, &values, complemented, o.mask.size(), has_mask ? mask_at.data() : nullptr,
                           has_mask ? mask.data() : nullptr, ptr.data(), idx.data(), types.reads ? val.data() : nullptr,
                           o.x.size(), x_at.data(), x.data(), nullptr),
                  0);
        std::map<int64_t, numbers> products = o.products(t.r, types.reads);
        std::erase_if(products, [&](const auto& row) { return !o.lets_through(row.first, complemented); });
        expect_rows(products, t.r, types, result, nnz, indices, values);
      }
    });
    EXPECT_EQ(filled, t.filled);
  };
  const with_threads count(3);
  const auto check_all = [&](const char* mask) {
    SCOPED_TRACE(mask);
    check(nuq_graph_mxspv_masked_thr_plus_times_funcptr_table, {"plus-times", plus_times, 400, {3, 1}});
    check(nuq_graph_mxspv_masked_thr_any_times_funcptr_table, {"any-times", any_times, 400, {3, 1}});
    check(nuq_graph_mxspv_masked_thr_min_plus_funcptr_table, {"min-plus", min_plus, 200, {1}});
    check(nuq_graph_mxspv_masked_thr_any_pair_funcptr_table, {"any-pair", any_pair, 20, {0}});
  };
  check_all("ascending");
  // Positions and values are reversed together, so each value stays with its row. Only the order
  // differs, and the results must not.
  std::reverse(o.mask_at.begin(), o.mask_at.end());
  std::reverse(o.mask.begin(), o.mask.end());
  check_all("descending");
  o.mask_at.clear(), o.mask.clear();
  check_all("without entries");
}

TEST(sparse_products, NoResultHasARowBelowZero) {
  const numbers ptr{0, 3, 6}, rows{-3, 2, -1, -1, 5, 2}, x_at{0, 1}, a{1, 2, 3, 4, 5, 6}, x{1, 1}, mask_at{2, 5};
  for (const uint32_t type : index_types) {
    typed_array r(type, rows), at(type, x_at), m(type, mask_at);
    for (const int way : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", way " << way);
      int64_t nnz;
      void *indices, *values;
      // In the plain table, 400 selects the second result type, type 1. In the masked table the
      // added 2000 does that, and 400 selects mask values of type 2 instead. These are mask_at
      // itself: 2 and 5 aren't zero, so both rows pass.
      const int slot = 400 + graph::sparse_slot(true, 2, type, 2);
      if (way == 0)
        ASSERT_EQ(nuq_graph_mxspv_thr_plus_times_funcptr_table[slot](&nnz, &indices, &values, ptr.data(), r.data(), a.data(), 2,
                                                                     at.data(), x.data(), nullptr),
                  0);
      else  // the mask, or the complement of none
        ASSERT_EQ(nuq_graph_mxspv_masked_thr_plus_times_funcptr_table[2000 + slot](
                      &nnz, &indices, &values, way == 2, way == 2 ? 0 : 2, m.data(), mask_at.data(), ptr.data(), r.data(),
                      a.data(), 2, at.data(), x.data(), nullptr),
                  0);
      // Row 2 gets 2 + 6 = 8 and row 5 gets 5. The values 1, 3 and 4 stand at negative rows and
      // must vanish.
      EXPECT_EQ(numbers_of(type, indices, nnz), (numbers{2, 5}));
      EXPECT_EQ(numbers_of(1, values, nnz), (numbers{8, 5}));
      nuq_serv_free(indices);
      nuq_serv_free(values);
    }
  }
}

// With a number of rows far above the products', rows are found by hashing.
TEST(sparse_products, RowsMayBeFarApart) {
  const int64_t far = int64_t{1} << 40;
  const numbers ptr{0, 3, 5, 6}, rows{far + 7, 5, far, far + 7, 9, 5}, x_at{0, 1, 2}, a{1, 2, 3, 4, 5, 6}, x{1, 1, 1};
  const numbers mask_at{5, far}, mask{1, 0};
  int64_t nnz;
  void *indices, *values;
  for (bool masked : {false, true}) {
    if (masked)
      ASSERT_EQ(nuq_graph_mxspv_masked_thr_plus_times_funcptr_table[2000 + 400 + graph::sparse_slot(true, 2, 2, 2)](
                    &nnz, &indices, &values, 1, 2, mask_at.data(), mask.data(), ptr.data(), rows.data(), a.data(), 3,
                    x_at.data(), x.data(), nullptr),
                0);
    else
      ASSERT_EQ(nuq_graph_mxspv_thr_plus_times_funcptr_table[400 + graph::sparse_slot(true, 2, 2, 2)](
                    &nnz, &indices, &values, ptr.data(), rows.data(), a.data(), 3, x_at.data(), x.data(), nullptr),
                0);
    // Row 5 sums to 2 + 6 = 8 and row far + 7 to 1 + 4 = 5. The complemented mask removes row 5
    // but keeps far, whose mask value is 0.
    const numbers expected = masked ? numbers{9, far, far + 7} : numbers{5, 9, far, far + 7};
    EXPECT_EQ(numbers_of(2, indices, nnz), expected);
    EXPECT_EQ(numbers_of(1, values, nnz), masked ? (numbers{5, 3, 5}) : (numbers{8, 5, 3, 5}));
    nuq_serv_free(indices);
    nuq_serv_free(values);
  }
}

TEST(work_estimate, ColumnsOutsideTheMaskCountNothing) {
  const numbers ptr{0, 2, 4, 6, 9, 9}, rows{12, 25, 31, 40, 1, 9, 5, 15, 35}, x_at{0, 1, 2, 3, 4, 0}, mask{10, 20, 30};
  for (int slot = 0; slot < 16; ++slot) {
    // Four independent widths make the 16 slots, and x has one of its own here. Slot 13 means a
    // mask of type 2, pointers of type 1, rows of type 1 and x of type 2.
    typed_array p(slot / 4 % 2 ? 1 : 2, ptr), r(slot / 2 % 2 + 1, rows), x(slot % 2 + 1, x_at), m(slot / 8 + 1, mask);
    const auto estimate = nuq_graph_mxspv_work_estimate_thr_funcptr_table[slot];
    numbers work(7);
    int64_t count = -1;
    EXPECT_EQ(estimate(&count, work.data(), 0, 3, m.data(), p.data(), r.data(), 6, x.data()), 0);
    // Running totals of column lengths, one per entry of x after the leading 0. No row is itself
    // in the mask, but columns 0 and 3 reach into its span from 10 to 30 and count in full.
    // Columns 1 (from 31) and 2 (up to 9) add nothing, nor does the empty column 4, and count is
    // 3.
    EXPECT_EQ(work, (numbers{0, 2, 2, 2, 5, 5, 7}));
    EXPECT_EQ(count, 3);
    for (uint32_t complemented : {1, 0}) {
      EXPECT_EQ(
          estimate(&count, work.data(), complemented, 3, complemented ? m.data() : nullptr, p.data(), r.data(), 6, x.data()),
          0);
      // A complemented or absent mask rules out no column by its span, so the totals take in the
      // full lengths: 2, 2, 2, 3, 0 and 2 again.
      EXPECT_EQ(work, (numbers{0, 2, 4, 6, 9, 9, 11}));
    }
    EXPECT_EQ(count, 0);
    EXPECT_EQ(estimate(nullptr, work.data(), 0, 3, m.data(), p.data(), r.data(), 6, x.data()), 3);
  }
}

}  // namespace
}  // namespace nuq::test
