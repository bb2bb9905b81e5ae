// The small routines that count and map the factor's structure, by examples that can be checked by hand.

#include <gtest/gtest.h>
#include <nuq/service.h>
#include <omp.h>

#include <numeric>
#include <set>

#include "direct_solver/exports/analysis/structure.hpp"
#include "direct_solver/matrices.hpp"
#include "platform/core/solver/analysis/separator_tree.hpp"
#include "platform/core/solver/exports/kernels.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using list = std::vector<std::int64_t>;

// The expected counts come from a plain symbolic elimination on sets, and the routine must match
// it on one thread and on three.
TEST(StructureRoutines, CountNonzerosAsEliminationMakesThem) {
  // Row 3 of the small one has an entry that only elimination brings.
  const pattern grid = grid_pattern(23, 17), patterns[] = {{{1, 2}, {0}, {0}}, grid, diagonal_pattern(1)};
  for (const pattern& rows : patterns) {
    const std::int64_t n = rows.size();
    list start{1}, columns, order(n), parent(n), row_counts(n), column_counts(n);
    std::vector<std::set<std::int64_t>> below(n);
    for (std::int64_t i = 0; i < n; ++i) {
      for (std::int64_t j : rows[i]) {
        columns.push_back(j + 1);
        if (j > i) below[i].insert(j);
      }
      start.push_back(columns.size() + 1);
    }
    std::iota(order.begin(), order.end(), 1);
    list expected_rows(n);
    std::int64_t expected_total = n;
    // Column j passes its remaining rows on to its parent, the first row below the diagonal, so
    // columns must be taken in ascending order. In the small pattern column 0 has rows {1, 2}: its
    // parent is 1, and row 2 moves into column 1, where the matrix has no entry. That gives row
    // counts 0, 1, 2, column counts 3, 2, 1 with the diagonal, and a total of 6.
    for (std::int64_t j = 0; j < n; ++j) {
      if (below[j].empty()) continue;
      const std::int64_t first = *below[j].begin();
      parent[j] = first + 1;
      below[first].insert(std::next(below[j].begin()), below[j].end());
      for (std::int64_t i : below[j]) ++expected_rows[i];
      expected_total += below[j].size();
    }
    for (int threads : {1, 3}) {
      with_threads team(threads);
      std::int64_t total = 0, status = 7;
      std::fill(column_counts.begin(), column_counts.end(),
                n == 1 ? 5 : 0);  // counts are added, but not that of a single column
      nuq_pds_lnnt_zarelo(&n, start.data(), columns.data(), order.data(), order.data(), parent.data(), &total,
                          row_counts.data(), column_counts.data(), nullptr, &status);
      EXPECT_EQ(status, 0);
      EXPECT_EQ(total, expected_total);
      EXPECT_EQ(row_counts, expected_rows);
      for (std::int64_t j = 0; j < n; ++j) EXPECT_EQ(column_counts[j], std::ssize(below[j]) + 1);
    }
    with_each_allocation_failing([&] {
      std::int64_t total = 0, status = 7;
      nuq_pds_lnnt_zarelo(&n, start.data(), columns.data(), order.data(), order.data(), parent.data(), &total,
                          row_counts.data(), column_counts.data(), nullptr, &status);
      // The comparison yields 1 or 0: status must be 1 once fail_allocation has run down, meaning
      // an allocation was refused, and 0 on a run that got through.
      EXPECT_EQ(status, controls().fail_allocation <= 0);
    });
  }
}

// Both input forms must give the same lists, each row's neighbours without the row itself. From
// the upper triangle the routine has to mirror the entries as well as drop the diagonal.
TEST(StructureRoutines, FindNeighboursFromOneTriangleOrBoth) {
  const pattern rows = grid_pattern(6, 5);
  const std::int64_t n = rows.size(), upper = 1, both = 0;
  list start{1}, columns, full_start{1}, full_columns, expected_start{1}, expected;
  for (std::int64_t i = 0; i < n; ++i) {
    for (std::int64_t j : rows[i]) {
      full_columns.push_back(j + 1);
      if (j >= i) columns.push_back(j + 1);
      if (j != i) expected.push_back(j + 1);
    }
    start.push_back(columns.size() + 1);
    full_start.push_back(full_columns.size() + 1);
    expected_start.push_back(expected.size() + 1);
  }
  for (std::int64_t threads : {1, 2, 5}) {
    for (std::int64_t on_one_thread : {0, 1}) {
      list found_start(n + 1), found(expected.size()), work(2 * n + 2);
      nuq_pds_ladj_mod_zarelo(&n, nullptr, nullptr, &threads, &on_one_thread, start.data(), columns.data(), nullptr,
                              found_start.data(), found.data(), work.data(), &upper);
      EXPECT_EQ(found_start, expected_start);
      EXPECT_EQ(found, expected);
    }
    list found_start(n + 1), found(expected.size());
    nuq_pds_ladj_mod_zarelo(&n, nullptr, nullptr, &threads, &both, full_start.data(), full_columns.data(), nullptr,
                            found_start.data(), found.data(), nullptr, &both);
    EXPECT_EQ(found_start, expected_start);
    EXPECT_EQ(found, expected);
  }
}

// Two supernodes: columns 1 and 2 with rows 1, 2, 3, 5, and 3 to 5. Entry (5, 1) stands in row 5, so its value isn't mirrored.
TEST(StructureRoutines, MapEntriesIntoTheFactor) {
  const std::int32_t n = 5, supernodes = 2, yes = 1;
  const std::vector<std::int32_t> start{1, 3, 5, 6, 8, 10}, columns{1, 2, 2, 3, 3, 4, 5, 5, 1}, order{1, 2, 3, 4, 5};
  const std::vector<std::int32_t> first{1, 3, 6}, rows{1, 2, 3, 5, 3, 4, 5};
  // Every column of a supernode has room for all the supernode's rows: column 1 takes positions 1
  // to 4, column 2 takes 5 to 8, and columns 3, 4 and 5 take three each from 9, 12 and 15.
  const std::vector<std::int64_t> row_start{1, 5, 8}, column_start{1, 5, 9, 12, 15, 18};
  std::vector<std::int32_t> source(9), list_start(6), lists(13), entries(13), work(15), map_start(6), map_row(9);
  std::vector<std::int64_t> target(9);
  nuq_pds_lp64_invs_perm_mod_zarelo(&n, start.data(), columns.data(), order.data(), order.data(), &supernodes, first.data(),
                                    nullptr, row_start.data(), rows.data(), column_start.data(), source.data(),
                                    list_start.data(), lists.data(), entries.data(), work.data(), work.data() + 5,
                                    work.data() + 10, map_start.data(), target.data(), map_row.data(), &yes);
  EXPECT_EQ(list_start, (std::vector<std::int32_t>{1, 4, 7, 9, 11, 14}));
  EXPECT_EQ(lists, (std::vector<std::int32_t>{1, 2, 5, 1, 2, 3, 2, 3, 4, 5, 1, 4, 5}));
  EXPECT_EQ(map_start, (std::vector<std::int32_t>{1, 4, 6, 7, 9, 10}));
  // A target is the column's start plus the row's offset in its supernode, negative if the value
  // comes from the upper triangle. Entry (2, 3) goes to column 2, where row 3 is the third of 1,
  // 2, 3, 5, so 5 + 2 = 7 with a minus. Entry (5, 1) gets 1 + 3 = 4, and source holds its place in
  // the input, 9.
  EXPECT_EQ(target, (std::vector<std::int64_t>{1, -2, 4, 6, -7, 9, 13, -14, 17}));
  EXPECT_EQ(source, (std::vector<std::int32_t>{1, 2, 9, 3, 4, 5, 6, 7, 8}));
  EXPECT_EQ(map_row, (std::vector<std::int32_t>{1, 2, 5, 2, 3, 3, 4, 5, 5}));
}

TEST(StructureRoutines, SortShortAndLongLists) {
  for (std::int64_t n : {0, 1, 2, 32, 33, 1000}) {
    list keys(n), others(n);
    // As 1009 is prime and doesn't divide 7919, all keys here differ; they begin 13, 869, 716.
    // Without ties, the second list can equal the sorted keys only if its elements moved along
    // with them.
    for (std::int64_t i = 0; i < n; ++i) keys[i] = others[i] = (7919 * i + 13) % 1009;
    nuq_pds_kgiqsort_zarelo(&n, keys.data(), others.data(), nullptr, nullptr);
    EXPECT_TRUE(std::is_sorted(keys.begin(), keys.end()));
    EXPECT_EQ(keys, others);
  }
}

// Four leaves, 1 to 4 from the left; separators 5 and 6 below the top one, 7.
TEST(StructureRoutines, RangesOfThreadGroups) {
  const list tree{1, 1, 2, 2, 3, 3, 4, 4, 5, 7, 7, 7, 5, 5, 6, 6};
  const std::int64_t leaves = 4, levels = 3;
  // Each row holds start, level, first and last. Starts count from the right: at level 0, start 0
  // is leaf 4 and start 3 is leaf 1. One level up a group spans two starts, so start 2 gives
  // separator 5.
  const std::int64_t expected[][4] = {{0, 0, 4, 4}, {3, 0, 1, 1}, {0, 1, 6, 6}, {2, 1, 5, 5}, {0, 2, 7, 7}};
  for (const auto& [start, level, first, last] : expected) {
    std::int64_t found_first = 0, found_last = 0;
    EXPECT_EQ(nuq_pds_get_ddist_bounds(&found_first, &found_last, tree.data(), &start, &leaves, &level, &levels), 0);
    EXPECT_EQ(found_first, first);
    EXPECT_EQ(found_last, last);
  }
  const std::int64_t too_high = 3, start = 0;
  std::int64_t untouched = 9;
  EXPECT_NE(nuq_pds_get_ddist_bounds(&untouched, &untouched, tree.data(), &start, &leaves, &too_high, &levels), 0);
}

TEST(StructureRoutines, EachPanelGoesToOneThread) {
  // The counters begin at 2^33 so that a value cut to 32 bits would show.
  std::vector<std::int64_t> counters(40, std::int64_t{1} << 33), seen(1000);
#pragma omp parallel num_threads(4)
  // Each thread has its own panel and draws until its number is past the end. The plain increment
  // of seen needs no lock only because no two threads may get the same panel.
  for (std::int64_t panel;;) {
    nuq_pds_lp64_sp_get_jpanel(33, &panel, counters.data());
    panel -= std::int64_t{1} << 33;
    if (panel >= std::ssize(seen)) break;
    ++seen[panel];
  }
  EXPECT_EQ(seen, std::vector<std::int64_t>(seen.size(), 1));
  EXPECT_EQ(counters[31], std::int64_t{1} << 33);
}

TEST(StructureRoutines, OneThreadInsideARegionWithoutNesting) {
  with_threads team(5);
  std::int64_t outside = 0, inside = 0;
  std::int32_t spread_outside = 0, spread_inside = 0;  // of the solver on several processes
  nuq_pds_pds_get_num_threads(&outside);
  nuq_cpds_lp64_cpds_get_num_threads(&spread_outside);
  EXPECT_EQ(outside, 5);
  EXPECT_EQ(spread_outside, 5);
#pragma omp parallel num_threads(2)
#pragma omp single
  {
    // Five threads are asked for again here, so an answer of 1 comes from being inside the region
    // and not from a smaller setting.
    with_threads own(5);
    nuq_pds_pds_get_omp_num_threads(&inside);
    nuq_cpds_lp64_cpds_get_num_threads(&spread_inside);
  }
  // Under a thread limit of 1 the region above has a single thread and isn't active, so 1 isn't
  // demanded then.
  if (omp_get_thread_limit() > 1) {
    EXPECT_EQ(inside, 1);
    EXPECT_EQ(spread_inside, 1);
  }
}

}  // namespace
}  // namespace nuq::test
