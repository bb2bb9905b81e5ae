/*
 * Checks the conversion of a sparse matrix into dense blocks of similar neighbouring rows against
 * bounds and values worked out here by simpler means. The conversion writes into a holder that
 * frees the arrays when it goes; one function derives the expected bounds from the pattern, and
 * another compares bounds, block columns and values. This runs for two type pairs, each time also
 * into arrays that already exist. Further tests cover complex values, malformed input and failing
 * allocations.
 */
#include <set>

#include "direct_solver/exports/analysis/structure.hpp"
#include "direct_solver/matrices.hpp"
#include "platform/core/services.h"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

// The first routine is called if it accepts the argument types, otherwise the second. The branch
// not taken isn't instantiated, so a type pair needs only one routine that fits.
void convert(auto... arguments) {
  if constexpr (requires { nuq_pds_convert_to_vbsr(arguments...); })
    nuq_pds_convert_to_vbsr(arguments...);
  else
    nuq_pds_lp64_sp_convert_to_vbsr(arguments...);
}

// Counts start at -1 and pointers at null so that a test can tell what a conversion wrote. The
// struct owns the arrays it receives and mustn't be copied, as both copies would free them.
template <class I, class S>
struct blocked {
  I blocks = -1, largest = -1, value_count = -1;
  S* values = nullptr;
  I *row_start = nullptr, *columns = nullptr, *first_row = nullptr;

  void read(const sparse_matrix<S, I>& a, I percent, I scalars = 1) {
    convert(&a.n, a.values.data(), a.row_start.data(), a.columns.data(), &blocks, &values, &row_start, &columns, &first_row,
            &largest, percent, &value_count, scalars);
  }
  ~blocked() {
    for (void* array : {static_cast<void*>(values), static_cast<void*>(row_start), static_cast<void*>(columns),
                        static_cast<void*>(first_row)})
      nuq_serv_free(array);
  }
};

// Where blocks begin, by the rule itself.
template <class S>
std::vector<std::int64_t> expected_blocks(const pattern& rows, int percent) {
  std::vector<std::set<std::int64_t>> both(rows.size());
  for (std::size_t i = 0; i < rows.size(); ++i)
    for (std::int64_t j : rows[i]) both[i].insert(j), both[j].insert(i);
  // The precision of S matters right at the limit: for 90 percent, float gives slightly more than
  // 0.1 and double slightly less.
  const double tolerance = S{1} - static_cast<S>(percent) / 100;
  std::vector<std::int64_t> first{1};
  for (std::size_t i = 1; i < rows.size(); ++i) {
    const double before = both[i - 1].size(), now = both[i].size();
    double gone = 0;
    for (std::int64_t j : both[i - 1]) gone += !both[i].contains(j);
    // A row is compared with the one just before it, not with the first of its block. An empty row
    // never joins a block, and that check comes first because before is a divisor. At 100 percent
    // the tolerance is 0 and the two sets must be equal; at 101 it is negative and every row
    // stands alone.
    const bool similar = before > 0 && now > 0 && std::abs(now - before) / before <= tolerance && gone / before <= tolerance;
    if (!similar) first.push_back(i + 1);
  }
  first.push_back(rows.size() + 1);
  return first;
}

template <class I, class S>
void expect_blocks(const sparse_matrix<S, I>& a, const pattern& rows, const blocked<I, S>& b, int percent) {
  const std::vector<std::int64_t> first = expected_blocks<S>(rows, percent);
  ASSERT_EQ(std::vector<std::int64_t>(b.first_row, b.first_row + b.blocks + 1), first);
  I largest = 0;
  std::vector<I> block_of;
  for (I block = 0; block < b.blocks; ++block) {
    const I size = b.first_row[block + 1] - b.first_row[block];
    largest = std::max(largest, size);
    block_of.insert(block_of.end(), size, block);
  }
  EXPECT_EQ(b.largest, largest);

  const std::vector<S> full = dense(a);
  std::int64_t next = 0;
  for (I block = 0; block < b.blocks; ++block) {
    std::set<I> reached;
    for (I i = b.first_row[block] - 1; i < b.first_row[block + 1] - 1; ++i)
      for (I p = a.row_start[i]; p < a.row_start[i + 1]; ++p) reached.insert(block_of[a.columns[p]] + 1);
    ASSERT_EQ(std::vector<I>(b.columns + b.row_start[block] - 1, b.columns + b.row_start[block + 1] - 1),
              std::vector<I>(reached.begin(), reached.end()));
    // Blocks follow by ascending column, each stored column by column, with zeros where the matrix
    // has no entry.
    for (I other : reached)
      for (I j = b.first_row[other - 1] - 1; j < b.first_row[other] - 1; ++j)
        for (I i = b.first_row[block] - 1; i < b.first_row[block + 1] - 1; ++i)
          ASSERT_EQ(b.values[next++], full[i + static_cast<std::int64_t>(j) * a.n]) << "row " << i << ", column " << j;
  }
  EXPECT_EQ(b.value_count, next);
}

template <class I, class S>
void test_conversion() {
  const pattern mixed = in_blocks(grid_pattern(9, 8), [](auto v) { return 1 + v % 3; });
  pattern upper = mixed, growing(10);
  for (std::size_t i = 0; i < upper.size(); ++i)
    std::erase_if(upper[i], [&](auto j) { return j < static_cast<std::int64_t>(i); });
  // Rows 0 to 4 hold columns 0 to 4, the others 5 to 9. Both sizes are 5, yet none of row 4's
  // columns is left in row 5, so 5 / 5 = 1 exceeds the tolerance and a block starts.
  for (std::int64_t i = 0; i < 10; ++i)  // row 5 has a tenth more columns than row 4
    for (std::int64_t j = 0; j < 10; ++j)
      if ((i < 5) == (j < 5) || i == j) growing[i].push_back(j);
  const struct {
    const char* name;
    pattern rows;
    int percent;
  } cases[] = {
      {"one row", diagonal_pattern(1), 80},
      {"a dense matrix", dense_pattern(9), 100},
      {"a band", grid_pattern(30, 1), 100},
      {"a band, nearly anything goes", grid_pattern(30, 1), 10},
      {"blocks in a grid", mixed, 100},
      {"rows that drift", mixed, 60},
      {"upper triangle", upper, 80},
      {"nothing is similar", dense_pattern(5), 101},
      {"two dense blocks", growing, 90},
      {"empty rows", {{0, 1}, {0, 1}, {}, {}, {4}}, 50},
      {"rotated rows", shuffled_rows_pattern(8, 9), 50},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto a = make_matrix<S, I>(c.rows, 11), from_one = a.one_based();
    in_every_team([&] {
      blocked<I, S> b;
      b.read(from_one, c.percent);
      ASSERT_NO_FATAL_FAILURE(expect_blocks(a, c.rows, b, c.percent));
      const I* before = b.columns;
      b.read(from_one, c.percent);  // into the arrays that are there
      EXPECT_EQ(b.columns, before);
      ASSERT_NO_FATAL_FAILURE(expect_blocks(a, c.rows, b, c.percent));
    });
  }
}

TEST(VariableBlocks, HoldTheMatrixInDouble) { test_conversion<std::int64_t, double>(); }
TEST(VariableBlocks, HoldTheMatrixInSingle) { test_conversion<std::int32_t, float>(); }

TEST(VariableBlocks, KeepBothNumbersOfAComplexValue) {
  sparse_matrix<double, std::int64_t> a{11, 2, {1, 3, 5}, {1, 2, 1, 2}, {1, 2, 3, 4, 5, 6, 7, 8}};
  blocked<std::int64_t, double> b;
  // Counts are in complex values, so 4 stands for 8 doubles. The block is stored down its columns:
  // 1 + 2i and 5 + 6i, then 3 + 4i and 7 + 8i.
  b.read(a, 100, 2);
  ASSERT_EQ(b.value_count, 4);
  EXPECT_EQ(std::vector(b.values, b.values + 8), (std::vector<double>{1, 2, 5, 6, 3, 4, 7, 8}));
}

TEST(VariableBlocks, LeaveTheResultsAloneAfterAFailure) {
  const auto good = make_matrix<double, std::int64_t>(grid_pattern(12, 10), 11).one_based();
  auto repeated = good, backwards = good, outside = good;
  repeated.columns[1] = repeated.columns[0];
  std::swap(backwards.columns[0], backwards.columns[1]);
  outside.columns.back() = good.n + 1;
  const std::int64_t blocks = controls().allocations;
  // A failed conversion shows by a block count of 0, while largest keeps its -1 and no array is
  // handed over.
  const auto expect_nothing = [](const blocked<std::int64_t, double>& b) {
    EXPECT_EQ(b.blocks, 0);
    EXPECT_EQ(b.largest, -1);
    EXPECT_FALSE(b.values || b.row_start || b.columns || b.first_row);
  };
  for (const auto* bad : {&repeated, &backwards, &outside}) {
    blocked<std::int64_t, double> b;
    b.read(*bad, 80);
    expect_nothing(b);
  }
  for (int threads : {1, 8}) {
    with_threads count(threads);
    with_each_allocation_failing([&] {
      blocked<std::int64_t, double> b;
      b.read(good, 80);
      if (controls().fail_allocation <= 0)
        expect_nothing(b);
      else
        EXPECT_GT(b.blocks, 0);
    });
  }
  // Every holder is destroyed by now, so an unchanged count means that failed conversions gave
  // back what they had already allocated.
  EXPECT_EQ(controls().allocations, blocks);
}

}  // namespace
}  // namespace nuq::test
