#pragma once

#include <cstddef>
#include <cstdint>

#include "direct_solver/disk/panel_store.hpp"

namespace nuq::solver {

// Arrays that the phase control keeps for the drivers, by the numbers under which they ask for them.
struct kept_arrays {
  enum : int {
    group_levels = 50,    // the lowest level of each group, and one past the last
    branch_nodes = 51,    // of each leaf: its nodes from itself to the root
    final_flags = 52,     // 1 where a leaf's branch is the one that factors the node
    subtree_leaf = 53,    // of each node: its lowest node; 0 where nothing is below
    subtree_height = 54,  // of each node, in levels, itself included
    pivot_values = 58,    // numbers of the factor's type, one or two for each column
  };

  const void* arrays[pivot_values - group_levels + 1] = {};

  const void*& operator[](std::int64_t code) { return arrays[code - group_levels]; }
  static constexpr bool has(std::int64_t code) { return code >= group_levels && code <= pivot_values; }
};

// Ways through a factor on disk.
namespace paging {
enum : int { threads = 0, one_thread = 2, threads_too = 3 };
}

// What drivers of a factor on disk know of it. They take words by their place.
template <class I>
struct ooc_record {
  static constexpr int panel_store_failed = -11;

  std::int64_t unused_0[4];
  std::int64_t value_slot;  // 4: room for one panel at the beginning of the buffers, where one thread works alone
  std::int64_t row_slot;
  std::int64_t unused_6[4];
  std::int64_t error;  // 10
  std::int64_t unused_11[13];
  std::int64_t tree_levels;  // 24
  std::int64_t unused_25[9];
  std::int64_t phase;            // 34
  std::int64_t forbids_forward;  // 0: with one right-hand side, the factorisation of phases 13 and 23 solves the forward step
  std::int64_t unused_36;
  panel_store<I>* store;  // 37
  std::int64_t unused_38[3];
  std::int64_t solve_length;  // 41: most rows below a panel
  std::int64_t unused_42[2];
  std::int64_t entry_slice;  // 44: most entries of the matrix in a panel
  std::int64_t unused_45;
  std::int64_t path;  // 46
  std::int64_t unused_47[2];
  std::int64_t level_groups;  // 49
  std::int64_t unused_50[18];
  kept_arrays* arrays;  // 68
};
static_assert(offsetof(ooc_record<std::int64_t>, error) == 10 * 8 && offsetof(ooc_record<std::int64_t>, tree_levels) == 24 * 8);
static_assert(offsetof(ooc_record<std::int64_t>, phase) == 34 * 8 && offsetof(ooc_record<std::int64_t>, store) == 37 * 8);
static_assert(offsetof(ooc_record<std::int64_t>, level_groups) == 49 * 8 &&
              offsetof(ooc_record<std::int64_t>, arrays) == 68 * 8);

}  // namespace nuq::solver
