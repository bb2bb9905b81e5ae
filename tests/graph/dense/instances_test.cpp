// Products of a matrix with a dense vector, by rows and by columns: every function of the six tables against plain loops.

#include "graph/dense/instances.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "graph/arrays.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

using std::int32_t;
using std::int64_t;
using std::uint32_t;
using numbers = std::vector<int64_t>;

// Decides how operands::products combines an entry with an element of x, by a sum for min_plus and
// by a product otherwise, and how expect_products reduces what a row has gathered.
enum ring { plus_times, any_times, min_plus };

// Takes a slot number apart into the operand types that its function reads. Slot 57 is odd, so
// values are read; 57 / 2 % 5 is 3, so their type is 4; 57 / 50 is 1, so indices have type 2; 57 /
// 100 is 0, so pointers have type 2. The result's type isn't in here: the tests look it up by slot
// / 200.
struct slot_types {
  explicit slot_types(int slot)
      : reads(slot % 2), pointer(slot / 100 % 2 ? 1 : 2), index(slot / 50 % 2 ? 2 : 1), value((slot / 2 % 5 + 1) % 5) {}
  bool reads;
  uint32_t pointer, index, value;
};

// Whole numbers, which all types add up alike; an int32 result must get them out of what the wider types hold besides.
typed_array values_of(const numbers& whole, uint32_t type, bool int32_result) {
  std::vector<double> v(whole.begin(), whole.end());
  // Keeping the low 32 bits gives the number back: 7 becomes 12884901895, whose low half is 7. A
  // double holds such sums exactly.
  if (int32_result && type == NUQ_GRAPH_INT64)
    for (double& element : v) element += 3 * 4294967296.0;
  // Cutting off the fraction turns 7.75 back into 7, but it has to happen to each operand before
  // they meet: 2.75 * 3.75 is 10.3125, which would end as 10 and not as 6.
  if (int32_result && (type == NUQ_GRAPH_FP32 || type == NUQ_GRAPH_FP64))
    for (double& element : v) element += 0.75;
  return typed_array(type, v);
}

struct operands {
  sparse_lines a{60, 50, 7};
  // By columns x needs an element for each of the 60 lines; by rows it is indexed by positions
  // below 50, and the last ten go unread.
  numbers x = [] {
    numbers x(60);
    for (std::size_t i = 0; i < x.size(); ++i) x[i] = static_cast<int64_t>(i * 7 % 10);
    return x;
  }();
  // Ten borders make nine parts, which is the 9 that both tests pass. Four parts are empty: 0 to
  // 0, 31 to 31 and twice 60 to 60.
  numbers borders{0, 0, 11, 30, 31, 31, 59, 60, 60, 60};  // made for another number of threads
  static constexpr int64_t before = 5;                    // what y holds

  // The entries' products by result row: by columns, the lines reach the rows.
  std::vector<numbers> products(bool by_columns, ring r, bool reads) const {
    std::vector<numbers> of(by_columns ? a.positions : a.lines);
    for (int64_t line = 0; line < a.lines; ++line)
      for (int64_t j = a.pointer[line]; j < a.pointer[line + 1]; ++j) {
        // Where values aren't read, m is the neutral element, 0 for a sum and 1 for a product, so
        // that v alone remains.
        const int64_t v = x[by_columns ? line : a.index[j]], m = reads ? a.value[j] : r == min_plus ? 0 : 1;
        of[by_columns ? a.index[j] : line].push_back(r == min_plus ? m + v : m * v);
      }
    return of;
  }
};

// With joined, what y held counts as one more operand: for the products 6 and 4, plus_times
// expects 15, min_plus 4, and any_times accepts 6, 4 or 5. Rows without products are skipped, so
// this check demands nothing of them.
void expect_products(const std::vector<numbers>& products, ring r, bool joined, uint32_t result_type, const void* y) {
  const numbers got = numbers_of(result_type, y, static_cast<int64_t>(products.size()));
  for (std::size_t row = 0; row < products.size(); ++row) {
    numbers all = products[row];
    if (all.empty()) continue;
    if (joined) all.push_back(operands::before);
    if (r == any_times) EXPECT_TRUE(std::count(all.begin(), all.end(), got[row])) << "row " << row;
    if (r == plus_times) EXPECT_EQ(got[row], std::accumulate(all.begin(), all.end(), int64_t{0})) << "row " << row;
    if (r == min_plus) EXPECT_EQ(got[row], *std::min_element(all.begin(), all.end())) << "row " << row;
  }
}

struct table_of_products {
  const char* name;
  ring r;
  int filled;
  std::vector<uint32_t> result_types;  // by blocks of 200 slots
  std::vector<bool> joins;
};

TEST(dense_products, EveryFunctionByRowsAgreesWithLoops) {
  const operands o;
  const auto check = [&](const auto& table, const table_of_products& t) {
    SCOPED_TRACE(t.name);
    const int filled = for_each_function(table, [&](auto* multiply, int slot) {
      const slot_types types(slot);
      const uint32_t result = t.result_types[slot / 200];
      typed_array ptr(types.pointer, o.a.pointer), idx(types.index, o.a.index);
      typed_array val = values_of(o.a.value, types.value, result == 1), x = values_of(o.x, types.value, result == 1);
      typed_array y(result, numbers(o.a.lines, operands::before));
      ASSERT_EQ(
          multiply(y.data(), ptr.data(), idx.data(), types.reads ? val.data() : nullptr, x.data(), 9, 4, o.borders.data()), 0);
      expect_products(o.products(false, t.r, types.reads), t.r, t.joins[slot / 200], result, y.data());
    });
    EXPECT_EQ(filled, t.filled);
  };
  in_every_team([&] {
    // The lists go by block: slots 200 to 399 are block 1, with fp32 results that include what y
    // held. 120 is three blocks of 40, and 40 is 2 pointer types x 2 index types x 5 value types,
    // with and without values.
    check(nuq_graph_mxv_thr_plus_times_funcptr_table, {"plus-times", plus_times, 120, {3, 3, 1}, {false, true, false}});
    check(nuq_graph_mxv_thr_any_times_funcptr_table, {"any-times", any_times, 80, {3, 1}, {false, false}});
    check(nuq_graph_mxv_thr_min_plus_funcptr_table, {"min-plus", min_plus, 16, {1, 1}, {false, true}});
  });
}

TEST(dense_products, EveryFunctionByColumnsAgreesWithLoops) {
  const operands o;
  const auto check = [&](const auto& table, const table_of_products& t) {
    SCOPED_TRACE(t.name);
    const int filled = for_each_function(table, [&](auto* multiply, int slot) {
      const slot_types types(slot);
      const uint32_t result = t.result_types[slot / 200];
      typed_array ptr(types.pointer, o.a.pointer), idx(types.index, o.a.index);
      typed_array val = values_of(o.a.value, types.value, result == 1), x = values_of(o.x, types.value, result == 1);
      // With very many rows, all threads look for the columns with entries, and one of them adds these up.
      for (const auto [threads, rows] : {std::pair{1, o.a.positions}, {2, o.a.positions}, {5, o.a.positions}, {5, 9999}}) {
        SCOPED_TRACE(testing::Message() << threads << " threads, " << rows << " rows");
        typed_array y(result, numbers(rows, operands::before));
        ASSERT_EQ(multiply(y.data(), rows, ptr.data(), idx.data(), types.reads ? val.data() : nullptr, x.data(), 9, threads,
                           o.borders.data()),
                  0);
        // Even when y has 9999 elements, only the first a.positions rows are compared, as
        // products() has no more. By columns y is joined throughout, so the tables below leave
        // their joins empty.
        expect_products(o.products(true, t.r, types.reads), t.r, true, result, y.data());
      }
    });
    EXPECT_EQ(filled, t.filled);
  };
  const auto check_all = [&] {
    check(nuq_graph_mxv_csc_thr_plus_times_funcptr_table, {"plus-times", plus_times, 80, {3, 1}, {}});
    check(nuq_graph_mxv_csc_thr_any_times_funcptr_table, {"any-times", any_times, 80, {3, 1}, {}});
    check(nuq_graph_mxv_csc_thr_min_plus_funcptr_table, {"min-plus", min_plus, 8, {1}, {}});
  };
  check_all();
  const with_granted cap(2);  // all outputs are filled even so
  check_all();
}

// Long sums are formed in pieces. A thread without columns has none to add, and y is what the last one starts from.
TEST(dense_products, SumsThatAllColumnsMeetBeginWithWhatYHeld) {
  constexpr int64_t columns = 70'000;
  constexpr int slot = nuq::graph::product_slot(false, NUQ_GRAPH_INT64, NUQ_GRAPH_INT64, NUQ_GRAPH_FP32);
  // Each column has a single entry, and since index is all zeros it lies in row 0. The sum is 3 +
  // 70000 = 70003, which a float holds exactly.
  numbers pointer(columns + 1), index(columns);
  std::iota(pointer.begin(), pointer.end(), int64_t{0});
  const std::vector<float> x(columns, 1);
  const int64_t borders[] = {0, columns};
  for (const int threads : {1, 2, 5}) {
    float y = 3;
    ASSERT_EQ(nuq_graph_mxv_csc_thr_plus_times_funcptr_table[slot](&y, 1, pointer.data(), index.data(), nullptr, x.data(), 1,
                                                                   threads, borders),
              0);
    EXPECT_EQ(y, 3 + columns) << threads << " threads";
  }
}

}  // namespace
}  // namespace nuq::test
