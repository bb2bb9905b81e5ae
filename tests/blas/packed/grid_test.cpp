/*
 * Checks how threads and blocks are laid out for a packed product. One table gives two sides and a
 * thread number and expects a grid of threads; the other gives the sizes of a product and expects
 * the blocks and the larger tasks made of them.
 */
#include "blas/packed/grid.hpp"

#include <gtest/gtest.h>

namespace nuq::packed {
namespace {

TEST(PackedGrid, FactorsOfTheThreads) {
  struct row {
    const char* name;
    grid_side first, second;
    index_t threads;
    thread_grid grid;
  };
  // A grid may leave threads idle: 2 * 14 uses 28 of 29, and 2 * 2 uses 4 of 64 where the sides
  // are short.
  for (const row& r : {row{"all factors to the side with more blocks", {4096, 512, 64}, {4096, 128, 64}, 8, {1, 8}},
                       {"29 gives way to 28", {2000, 64, 16}, {3000, 64, 32}, 29, {2, 14}},
                       {"thin side stays whole", {100, 512, 64}, {500, 128, 64}, 29, {1, 8}},
                       {"one block, and enough on the other side", {40, 64, 16}, {3000, 64, 32}, 8, {1, 8}},
                       {"no part shorter than worth while", {130, 64, 64}, {130, 64, 64}, 64, {2, 2}}}) {
    EXPECT_EQ(fit_grid(r.first, r.second, r.threads), r.grid) << r.name;
  }
}

TEST(PackedGrid, BlocksAndTasks) {
  // The fields not set here are zero. The expected mb and nb are multiples of 16, and kb is a
  // multiple of 4.
  kernel_map kernel{};
  kernel.mr = kernel.nr = kernel.m_block = 16;
  kernel.k_unroll = 4;
  struct row {
    const char* name;
    product_size size;
    bool low_precision;
    index_t threads;
    block_sizes block, task;
  };
  // Tasks are whole numbers of blocks. With low precision k = 1000 fits one task of 4 * 252 =
  // 1008; otherwise tasks of 252 make four layers. An empty product still gets one smallest block,
  // not zero.
  for (const row& r : {row{"k in four layers", {64, 64, 10000}, true, 8, {64, 32, 252}, {64, 32, 2520}},
                       {"low precision keeps k whole for longer", {64, 64, 1000}, true, 8, {16, 32, 252}, {16, 32, 1008}},
                       {"layers from 257 on", {64, 64, 1000}, false, 8, {64, 32, 252}, {64, 32, 252}},
                       {"28 of 29 threads", {2000, 3000, 500}, false, 29, {256, 224, 252}, {1024, 224, 504}},
                       {"one thread", {2000, 3000, 500}, false, 1, {256, 256, 252}, {2048, 3072, 504}},
                       {"nothing", {0, 0, 0}, true, 8, {16, 16, 4}, {16, 16, 4}}}) {
    const packed_blocks blocks = choose_blocks(r.size, r.low_precision, 5, r.threads, kernel, {256, 256, 256});
    const auto text = [](const block_sizes& b) {
      return std::to_string(b.mb) + 'x' + std::to_string(b.nb) + 'x' + std::to_string(b.kb);
    };
    EXPECT_EQ(text(blocks.block), text(r.block)) << r.name;
    EXPECT_EQ(text(blocks.task), text(r.task)) << r.name;
  }
}

}  // namespace
}  // namespace nuq::packed
