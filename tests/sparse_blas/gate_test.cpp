/*
 * Pins the number of threads granted at and just beside each limit, so that a limit cannot move
 * unnoticed.
 */
#include "sparse_blas/gate.hpp"

#include <gtest/gtest.h>

namespace nuq {
namespace {

using namespace sparse_gate;
// The flag lets small work lower the number. Without it 3 entries still get 4 threads.
constexpr limits up_to(index_t most) { return {most, true}; }
constexpr limits always(index_t most) { return {most, false}; }

TEST(SparseGate, OutputsOfTheThreadsOwn) {
  // The second thread comes at 200 rows. With the flag a million rows get 8 of the 16 allowed;
  // without it 100000 rows get all 16.
  const struct {
    limits most;
    index_t rows, threads;
  } cases[] = {{up_to(16), 199, 1},   {up_to(16), 200, 2},     {up_to(16), 350, 3}, {up_to(16), 1000000, 8},
               {up_to(4), 100000, 4}, {always(8), 3, 3},       {always(4), 10, 4},  {always(4), 0, 1},
               {up_to(1), 1000, 1},   {always(16), 100000, 16}};
  for (const auto& c : cases) EXPECT_EQ(with_own_outputs(c.most, c.rows), c.threads) << c.rows << " rows";
}

TEST(SparseGate, Entries) {
  EXPECT_EQ(of_entries(up_to(8), 999, false), 1);
  EXPECT_EQ(of_entries(up_to(8), 1000, false), 2);
  EXPECT_EQ(of_entries(up_to(32), 10000000, false), 16);
  EXPECT_EQ(of_entries(up_to(32), 10000000, true), 8);
  EXPECT_EQ(of_entries(always(4), 3, false), 4);
}

TEST(SparseGate, Columns) {
  // With 8 cores, 31 entries get 7 threads and 32 get 8; more threads than cores come only from
  // 800 on.
  const struct {
    limits most;
    index_t cores, entries, columns, threads;
  } cases[] = {{up_to(16), 8, 31, 100, 7},   {up_to(16), 8, 32, 100, 8},  {up_to(16), 8, 799, 100, 8},
               {up_to(16), 8, 800, 100, 16}, {up_to(16), 1, 10, 1000, 2}, {up_to(16), 8, 0, 2, 1},
               {up_to(16), 8, -5, 2, 1},     {always(8), 8, 1, 3, 3},     {up_to(16), 8, index_t{1} << 40, 1000, 16}};
  for (const auto& c : cases) EXPECT_EQ(of_columns(c.most, c.cores, c.entries, c.columns), c.threads) << c.entries;
}

TEST(SparseGate, Pieces) {
  EXPECT_EQ(of_pieces(up_to(8), 99, 1000), 1);
  // The work would allow more, but three pieces occupy no more than three threads.
  EXPECT_EQ(of_pieces(up_to(8), 100, 3), 3);
  EXPECT_EQ(of_pieces(always(8), 3, 3), 3);
  EXPECT_EQ(of_pieces(always(8), 0, 0), 1);
}

}  // namespace
}  // namespace nuq
