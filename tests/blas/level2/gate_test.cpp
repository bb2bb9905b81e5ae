/*
 * The functions that choose the number of threads for matrix-vector routines are called with
 * invented machine descriptions, and no matrix is ever touched. One table covers the routines for
 * which a single length, the element type and the machine decide. The other covers gemv, where
 * both dimensions, transposition and the freedom to use fewer threads matter too. A last test asks
 * for which shapes gemv splits its sums.
 */
#include "blas/level2/gate.hpp"

#include <gtest/gtest.h>

#include "blas/level2/gemv_choice.hpp"

namespace nuq {
namespace {

// Only the number of threads must be given. The defaults describe a machine that doesn't hold a
// routine back, so a row spells out just what differs. The second field is fixed at true here, and
// the rows for an unknown maker write out the whole state to make it false.
constexpr machine_state on(int threads, int cpu_class = 5, int branch = reproducibility::off, int automatic = 9) {
  return {cpu_class, true, reproducibility::instructions_of(branch, automatic), threads};
}

TEST(Level2Gate, ChoosesTheThreads) {
  struct row {
    const char* name;
    // Each row names an instantiation, because the limits differ with the element type.
    index_t (*threads)(level2, index_t, const machine_state&);
    level2 routine;
    index_t n;
    // The last rows vary the instructions asked for. With branch 2 the automatic value decides: 5
    // leads to one thread and 9 to all eight. Branch 3 leads to one thread even though automatic
    // is 9.
    machine_state machine;
    index_t wanted;
  };
  constexpr machine_state foreign = {5, false, reproducibility::off, 8};
  // For ger, 127 columns get one thread, not three; 128 get 128 / 32 = 4 of the eight on offer,
  // and 1000 get all eight. For trmv the threads on offer matter as well: 144 rows on 16 threads
  // are 9 each and stay with one thread, while 145 rows get all 16.
  for (const row& r : {
           row{"ger, too few columns", level2_threads<double>, level2::rank1, 127, on(8), 1},
           {"ger, 32 columns each", level2_threads<double>, level2::rank1, 128, on(8), 4},
           {"ger, enough for all", level2_threads<cdouble>, level2::rank1, 1000, on(8), 8},
           {"symv s", level2_threads<float>, level2::symv, 255, on(8), 1},
           {"symv d", level2_threads<double>, level2::symv, 144, on(8), 4},
           {"trmv d", level2_threads<double>, level2::trmv, 128, on(8), 8},
           {"trmv d, too few rows each", level2_threads<double>, level2::trmv, 144, on(16), 1},
           {"trmv d, one more", level2_threads<double>, level2::trmv, 145, on(16), 16},
           {"trmv z", level2_threads<cdouble>, level2::trmv, 96, on(4), 4},
           {"syr", level2_threads<double>, level2::syr, 1499, on(8), 1},
           {"syr, large", level2_threads<double>, level2::syr, 1500, on(8), 8},
           {"unknown maker", level2_threads<double>, level2::rank1, 1000, foreign, 1},
           {"old processor", level2_threads<double>, level2::rank1, 1000, on(8, 1), 1},
           {"COMPATIBLE", level2_threads<double>, level2::rank1, 1000, on(8, 5, 3), 1},
           {"SSE4_2", level2_threads<double>, level2::rank1, 1000, on(8, 5, 8), 8},
           {"AUTO on an old processor", level2_threads<double>, level2::rank1, 1000, on(8, 5, 2, 5), 1},
           {"AUTO", level2_threads<double>, level2::rank1, 1000, on(8, 5, 2, 9), 8},
       }) {
    EXPECT_EQ(r.threads(r.routine, r.n, r.machine), r.wanted) << r.name;
  }
}

TEST(GemvChoice, ChoosesTheThreads) {
  struct row {
    const char* name;
    index_t (*threads)(bool, index_t, index_t, const machine_state&, bool);
    bool transposed;
    index_t m, n;
    machine_state machine;
    // Says whether fewer threads than offered may be chosen. A matrix of 100 by 300 on 16 threads
    // gets 9 when this is true, but 1 when it is false, since the only other choice would be all
    // 16.
    bool dynamic;
    index_t wanted;
  };
  // For double the edge of "small" is crossed between 100 * 107 = 10700 and 100 * 108 = 10800
  // elements. The two float rows with 200 columns show the effect of rows per thread: 32 rows on
  // two threads are 16 each and are split, 20 rows are not.
  for (const row& r : {
           row{"small", gemv_threads<double>, false, 100, 107, on(4), true, 1},
           {"no longer small", gemv_threads<double>, false, 100, 108, on(4), true, 4},
           {"small on an old processor", gemv_threads<double>, false, 63, 63, on(4, 3), true, 1},
           {"c has a second small window", gemv_threads<cfloat>, false, 50, 200, on(4), true, 1},
           {"wide", gemv_threads<double>, false, 2000, 256, on(4), true, 4},
           {"not wide, but enough work", gemv_threads<double>, false, 2004, 256, on(4), true, 4},
           {"s, eight rows each are too few", gemv_threads<float>, false, 20, 200, on(2), true, 1},
           {"s, sixteen rows each", gemv_threads<float>, false, 32, 200, on(2), true, 2},
           {"many threads, fewer of them", gemv_threads<double>, false, 100, 300, on(16), true, 9},
           {"many threads, their number fixed", gemv_threads<double>, false, 100, 300, on(16), false, 1},
           {"many threads, lowered to one", gemv_threads<double>, false, 13, 400, on(13), true, 1},
           {"tall, any number of threads", gemv_threads<double>, true, 10000, 100, on(40), false, 40},
           {"unknown maker", gemv_threads<double>, false, 2000, 2000, {5, false, reproducibility::off, 8}, true, 1},
       }) {
    EXPECT_EQ(r.threads(r.transposed, r.m, r.n, r.machine, r.dynamic), r.wanted) << r.name;
  }
}

// The two calls for 400 by 500 differ in their last argument alone, 7 against 5, and get opposite
// answers, so shape, type and number of threads don't settle the matter by themselves.
TEST(GemvChoice, SplitsSumsOfFewResults) {
  EXPECT_TRUE(splits_sums<double>(false, 1000, 2000, 4, 5));
  EXPECT_FALSE(splits_sums<double>(false, 60, 300, 4, 5));
  EXPECT_TRUE(splits_sums<cfloat>(false, 400, 500, 4, 7));
  EXPECT_FALSE(splits_sums<cfloat>(false, 400, 500, 4, 5));
  EXPECT_TRUE(splits_sums<double>(true, 10000, 100, 8, 5));
}

}  // namespace
}  // namespace nuq
