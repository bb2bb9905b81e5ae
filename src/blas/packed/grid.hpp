#pragma once

#include <algorithm>

#include "blas/gemm/engine/cost_model.hpp"
#include "blas/round_up.hpp"
#include "threading/processor.hpp"

// How threads share an operand that is packed, and later the product that it belongs to.
namespace nuq::packed {

// By which a number of threads is taken apart. 27 never divides what 3 has left; with another last number, the grids of packed
// operands would no longer be those of earlier versions.
inline constexpr index_t primes[] = {2, 3, 5, 7, 11, 13, 17, 19, 23, 27};

constexpr index_t at_least_one(index_t count) { return std::max<index_t>(count, 1); }

// One side of a matrix that is cut into parts.
struct grid_side {
  index_t length;
  index_t block;  // that suits one thread
  index_t least;  // length worth a part of its own
};

struct thread_grid {
  index_t first;
  index_t second;
  index_t area() const { return first * second; }
  friend bool operator==(const thread_grid&, const thread_grid&) = default;
};

enum class split_side { first, second, none };

// Which side a factor of the threads goes to, given what it would leave of each. Parts that nobody could use go to no side.
inline split_side shorter_side(const grid_side& first, const grid_side& second) {
  if (first.length < first.least) return second.length < second.least ? split_side::none : split_side::second;
  if (second.length < second.least) return split_side::first;
  return second.length / second.least > first.length / first.least ? split_side::first : split_side::second;
}

inline split_side side_for_factor(const grid_side& first, const grid_side& second, bool few_blocks) {
  if (few_blocks) {
    if (const split_side side = shorter_side(first, second); side != split_side::none) return side;
  }
  const float blocks1 = static_cast<float>(first.length) / static_cast<float>(first.block);
  const float blocks2 = static_cast<float>(second.length) / static_cast<float>(second.block);
  if (blocks1 < 1 && blocks2 < 1) return shorter_side(first, second);
  return blocks1 > blocks2 ? split_side::first : split_side::second;
}

inline thread_grid grid_by_primes(grid_side first, grid_side second, index_t threads) {
  const index_t blocks1 = at_least_one(first.length / first.block), blocks2 = at_least_one(second.length / second.block);
  if (blocks1 == 1 && blocks2 >= threads) return {1, threads};
  if (blocks2 == 1 && blocks1 >= threads) return {threads, 1};
  thread_grid grid{1, 1};
  index_t rest = threads, blocks = blocks1 * blocks2;
  for (const index_t p : primes) {
    for (; rest % p == 0; rest /= p) {
      grid_side cut1 = first, cut2 = second;
      cut1.length /= p;
      cut2.length /= p;
      const split_side side = side_for_factor(cut1, cut2, blocks < threads);
      if (blocks < threads) blocks *= p;
      if (side == split_side::none) return grid;
      if (side == split_side::first) {
        grid.first *= p;
        first = cut1;
      } else {
        grid.second *= p;
        second = cut2;
      }
    }
  }
  return grid;
}

// The grid that fits the shape best, of all threads or nearly.
inline thread_grid fit_grid(const grid_side& first, const grid_side& second, index_t threads) {
  const index_t parts1 = at_least_one(first.length / first.least), parts2 = at_least_one(second.length / second.least);
  if (parts1 == 1) return {1, std::min(at_least_one(quotient_up(second.length, second.least)), threads)};
  if (parts2 == 1) return {std::min(quotient_up(first.length, first.least), threads), 1};
  const double enough = 0.95 * static_cast<double>(threads);
  // A number of threads that doesn't come apart well gives way to the next smaller one.
  thread_grid grid = grid_by_primes(first, second, threads);
  for (index_t fewer = threads; static_cast<double>(grid.area()) < enough;) {
    if (parts1 * parts2 <= grid.area() || fewer <= threads / 2) break;
    grid = grid_by_primes(first, second, --fewer);
  }
  return grid;
}

struct product_size {
  index_t m;
  index_t n;
  index_t k;
};

// Blocks of packed panels, and how much of each side of the product makes up one task: whole blocks.
struct packed_blocks {
  block_sizes block;
  block_sizes task;
};

// One side of the product in parts of whole blocks.
struct side_in_blocks {
  index_t parts;
  index_t block;
  index_t task;

  side_in_blocks(index_t length, index_t wanted, index_t largest, index_t granule) {
    const index_t part = quotient_up(length, wanted), blocks = quotient_up(part, largest);
    block = round_up(quotient_up(part, blocks), granule);
    task = blocks * block;
    parts = std::min(wanted, quotient_up(length, task));
  }
};

// Layers of k when C is too small for the team.
inline index_t layers(const product_size& size, index_t threads, index_t deep) {
  if (size.m / 64 + size.n / 64 >= threads || size.k <= deep) return 1;
  index_t parts = 1, divisor = 1;
  do {
    ++divisor;
    if (threads % divisor == 0) parts = divisor;
  } while (size.k / divisor > deep && parts < 4);
  return parts;
}

inline packed_blocks choose_blocks(const product_size& size, bool low_precision, int cpu_class, index_t threads,
                                   const kernel_map& kernel, const block_sizes& largest) {
  // Empty sides count as one row or column.
  const index_t m = at_least_one(size.m), n = at_least_one(size.n), k = at_least_one(size.k);
  const index_t depth = layers(size, threads, low_precision ? 3072 : 256);
  const thread_grid grid = fit_grid({m, 64, cpu_class == processor::avx512 ? 32 : kernel.mr}, {n, 64, 32}, threads / depth);
  side_in_blocks rows(m, grid.first, largest.mb, kernel.m_block);
  side_in_blocks columns(n, grid.second, largest.nb, kernel.nr);
  const side_in_blocks layer(k, depth, largest.kb, std::max<index_t>(kernel.k_unroll, 4));
  if (low_precision) {
    // Whole blocks may leave threads of one side without work: the other side takes one more part.
    const auto has_room = [&](index_t more_rows, index_t more_columns) {
      return rows.parts * columns.parts * layer.parts < threads &&
             (rows.parts + more_rows) * (columns.parts + more_columns) * layer.parts <= threads;
    };
    if (columns.parts != grid.second && has_room(1, 0)) {
      rows = side_in_blocks(m, rows.parts + 1, rows.block, kernel.m_block);
    }
    if (rows.parts != grid.first && has_room(0, 1)) {
      columns = side_in_blocks(n, columns.parts + 1, columns.block, kernel.nr);
    }
  }
  return {{rows.block, columns.block, layer.block}, {rows.task, columns.task, layer.task}};
}

}  // namespace nuq::packed
