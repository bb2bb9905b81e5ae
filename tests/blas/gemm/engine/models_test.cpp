#include <gtest/gtest.h>

#include <string>

#include "blas/gemm/engine/models/many_core.hpp"
#include "blas/gemm/engine/models/ordinary.hpp"

namespace nuq::models {
namespace {

std::string times(index_t a, index_t b, index_t c) {
  return std::to_string(a) + "x" + std::to_string(b) + "x" + std::to_string(c);
}

// The decision in words, so that a row of a table can hold it.
std::string decision(const thread_info& ti) {
  if (ti.copy == copy_3d) {
    const block_sizes blocks = get_block_sizes(ti);
    return "3d " + times(ti.grid_rows, ti.grid_columns, ti.grid_depth) + " of " + times(blocks.mb, blocks.nb, blocks.kb);
  }
  const std::string copy = ti.copy == copy_shared_a ? ", shared A" : ti.copy == copy_shared_ab ? ", shared A and B" : "";
  switch (ti.partition) {
    case partition_m: return "rows" + copy;
    case partition_n: return "columns" + copy;
    case partition_grid:
    case partition_grid_3: return "grid " + times(ti.grid_rows, ti.grid_columns, 1) + copy;
    case partition_k: return "k " + times(ti.grid_rows, ti.grid_columns, ti.grid_depth) + copy;
    case partition_lookahead:
      return "look-ahead " + std::to_string(ti.lookahead_group) + "/" + std::to_string(ti.lookahead_divisor);
    default: return "none";
  }
}

struct call {
  index_t m, n, k;
  int team;
  char transb = 'N';
  index_t ld = 1001;
  bool reproducible = false;

  product_shape shape() const { return {m, n, k, 'N', transb, ld, ld, ld}; }
  thread_info options() const {
    thread_info ti{};
    ti.team = team;
    ti.reproducible = reproducible;
    ti.split_k_allowed = 2;
    return ti;
  }
};

struct row {
  const cost_constants& type;
  call with;
  const char* expected;
};

const cost_constants &s = constants_of<float>, &d = constants_of<double>, &c = constants_of<cfloat>, &z = constants_of<cdouble>;

TEST(CostModels, Avx2) {
  const row rows[] = {
      {d, {100, 100, 1000, 8}, "3d 2x4x1 of 56x25x1000"},
      {d, {100, 100, 50000, 8}, "k 1x1x8"},
      {d, {40, 40, 1500, 4}, "3d 2x1x2 of 24x40x752"},
      {d, {300, 300, 7559, 20}, "3d 5x4x1 of 64x75x7560"},
      {d, {300, 300, 7560, 20}, "k 1x1x20"},
      {d, {100, 100, 1000, 8, 'N', 1001, true}, "columns"},
      {d, {3000, 2000, 2000, 8}, "look-ahead 2/1"},
      {d, {3000, 2000, 2000, 7}, "grid 1x7x1"},
      {d, {2001, 193, 1537, 4}, "look-ahead 4/2"},
      {d, {2001, 769, 1537, 4}, "look-ahead 2/1"},
      {d, {1000, 4001, 300, 4}, "columns, shared A"},
      {d, {385, 100, 300, 4, 'T'}, "grid 2x2x1"},
      {d, {129, 9, 385, 4, 'T'}, "k 1x1x4"},
      {d, {2048, 200, 20000, 8}, "k 2x1x4"},
      // The model for small teams ends at 18 threads.
      {d, {370, 100, 7182, 18}, "k 1x1x18"},
      {d, {370, 100, 7182, 19}, "rows"},
      // Few rows do without a team in single precision only.
      {s, {60, 5000, 5000, 4}, "3d 1x4x1 of 64x1250x5000"},
      {d, {60, 5000, 5000, 4}, "columns"},
      {c, {100, 100, 1000, 8}, "columns"},
      {z, {150, 10, 100, 16}, "rows"},
  };
  for (const row& r : rows) {
    thread_info ti = r.with.options();
    choose_for_avx2(r.type, r.with.shape(), &ti);
    EXPECT_EQ(decision(ti), r.expected) << times(r.with.m, r.with.n, r.with.k) << " with " << r.with.team;
    EXPECT_EQ(ti.team, r.with.team);
  }
}

TEST(CostModels, Avx512) {
  const row rows[] = {
      {d, {100, 100, 10000, 8}, "k 1x1x8"},
      {d, {100, 100, 1000, 8}, "3d 4x1x2 of 32x100x500"},
      {d, {5, 100, 129, 4}, "3d 1x4x1 of 8x25x132"},
      {d, {100, 129, 300, 4, 'T'}, "columns"},
      {d, {300, 129, 600, 4}, "rows"},
      {d, {385, 129, 300, 4}, "grid 2x2x1"},
      {d, {5, 5, 3100, 4}, "k 1x1x4"},
      {d, {1001, 200, 700, 4}, "columns, shared A"},
      {d, {201, 203, 1600, 4}, "columns"},
      {d, {225, 1823, 384, 8}, "look-ahead 1/2"},
      {d, {225, 1822, 384, 8}, "columns"},
      {d, {281, 640, 384, 10}, "columns"},
      {z, {96, 1823, 192, 4}, "look-ahead 1/2"},
      // Leading dimensions that are multiples of 256 make direct access slow.
      {d, {40, 16, 1000, 4, 'N', 512}, "k 2x1x2"},
      {s, {40, 16, 1000, 4, 'N', 512}, "3d 3x1x1 of 16x16x1000"},
      {z, {300, 256, 300, 4}, "grid 2x2x1"},
  };
  for (const row& r : rows) {
    thread_info ti = r.with.options();
    choose_for_avx512(r.type, r.with.shape(), {1, 64, false, 0}, &ti);
    EXPECT_EQ(decision(ti), r.expected) << times(r.with.m, r.with.n, r.with.k) << " with " << r.with.team;
  }
}

TEST(CostModels, TwoPackagesShareNarrowProducts) {
  const call narrow = {200, 32, 100, 8};
  for (const auto& [packages, expected] : {std::pair{1, "3d 7x1x1 of 32x32x100"}, std::pair{2, "3d 4x2x1 of 56x16x100"}}) {
    thread_info ti = narrow.options();
    choose_for_avx512(d, narrow.shape(), {packages, 4, false, 0}, &ti);
    EXPECT_EQ(decision(ti), expected);
  }
}

TEST(CostModels, ManyCores) {
  const kernel_blocking kernel = {8, 4, 192, -1, -1, 16};
  const processor fast = {1, 64, false, std::uint64_t{16} << 30}, slow = {1, 64, false, 0}, small = {1, 4, false, 0};
  const struct {
    const processor& cpu;
    call with;
    const char* expected;
    int team;
  } rows[] = {
      {fast, {4000, 4000, 4000, 64}, "look-ahead 2/1", 64},
      {slow, {4000, 4000, 4000, 64}, "look-ahead 4/1", 64},
      {slow, {4000, 4000, 4000, 10}, "look-ahead 4/1", 8},
      {slow, {500, 3000, 700, 32, 'N', 512}, "grid 2x16x1, shared A and B", 32},
      {slow, {20000, 7, 200, 16, 'N', 512}, "rows", 16},
      {slow, {100, 100, 20000, 64, 'N', 512}, "k 2x1x32", 64},
      // A group of four out of two threads would leave nobody to work.
      {small, {7000, 7000, 2000, 2}, "columns, shared A", 2},
  };
  for (const auto& r : rows) {
    thread_info ti = r.with.options();
    choose_for_many_cores(d, r.with.shape(), r.cpu, kernel, &ti);
    EXPECT_EQ(decision(ti), r.expected) << times(r.with.m, r.with.n, r.with.k) << " with " << r.with.team;
    EXPECT_EQ(ti.team, r.team);
  }
}

// More tiles than threads are folded, fewer are split along k; whatever the shape, the blocks reach the matrix's end.
TEST(CostModels, BlocksOfThreeDimensionsCoverTheProduct) {
  thread_info deep = call{40, 40, 100000, 16}.options();
  size_split_3d_on_avx2(d, {40, 40, 100000, 'N', 'N', 1, 1, 1}, &deep);
  EXPECT_EQ(decision(deep), "3d 2x1x8 of 24x40x12500");

  unsigned state = 1;
  const auto any = [&](index_t limit) { return 1 + static_cast<index_t>((state = state * 1664525 + 1013904223) >> 8) % limit; };
  for (int i = 0; i < 3000; ++i) {
    const call with = {any(i % 3 ? 500 : 50000), any(i % 5 ? 300 : 5000), any(i % 7 ? 500 : 50000), static_cast<int>(any(70))};
    for (const auto size :
         {+[](const product_shape& p, thread_info* ti) { size_split_3d_on_avx2(d, p, ti); },
          +[](const product_shape& p, thread_info* ti) { size_split_3d_on_avx512(s, p, {2, 8, false, 0}, ti); },
          +[](const product_shape& p, thread_info* ti) { size_split_3d_on_many_cores(d, p, ti); }}) {
      thread_info ti = with.options();
      size(with.shape(), &ti);
      const block_sizes b = get_block_sizes(ti);
      SCOPED_TRACE(times(with.m, with.n, with.k) + " with " + std::to_string(with.team) + ": " + decision(ti));
      ASSERT_GE(ti.grid_rows * b.mb, with.m);
      ASSERT_GE(ti.grid_columns * b.nb, with.n);
      ASSERT_GE(ti.grid_depth * b.kb, with.k);
      ASSERT_LT((ti.grid_rows - 1) * b.mb, with.m);
      ASSERT_LT((ti.grid_columns - 1) * b.nb, with.n);
      ASSERT_LE(ti.grid_rows * ti.grid_columns * ti.grid_depth, with.team);
    }
  }
}

}  // namespace
}  // namespace nuq::models
