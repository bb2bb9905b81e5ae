#pragma once

#include <numeric>
#include <utility>

#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/solve/task_graph.hpp"

// Rows without order, renumbered for sweeps over both triangles. They stand level by level, so that no row needs another one of
// its level. Within a level they follow a walk over the matrix that goes from each row to all its neighbours: what rows next to
// each other need lies close together too, and stays in the caches.
namespace nuq {

template <class I>
struct row_numbering {
  work_array<I> row, place;  // the caller's row of each, and back; null where rows keep their numbers

  explicit operator bool() const { return !!row; }
};

namespace renumbering_details {

// A row's level is one more than the highest of the earlier rows that it needs or that need it. Answers the number of levels.
template <class I>
index_t find_row_levels(const square_pattern<I>& a, I* level) {
  std::fill_n(level, a.rows, I{0});
  index_t highest = 0;
  for (index_t row = 0; row < a.rows; ++row) {
    I own = level[row];
    a.template for_each<true>(row, [&](index_t other) { own = std::max<I>(own, level[other] + 1); });
    a.template for_each<false>(row, [&](index_t other) { level[other] = std::max<I>(level[other], own + 1); });
    level[row] = own;
    highest = std::max<index_t>(highest, own);
  }
  return highest + 1;
}

// All rows, each followed by those of its neighbours that weren't there yet. `met` has room for a mark each.
template <class I>
void walk_neighbours(const square_pattern<I>& a, bool* met, I* order) {
  constexpr index_t ahead = 16;  // rows, which lie anywhere in memory
  std::fill_n(met, a.rows, false);
  index_t end = 0;
  const auto append = [&](index_t row) {
    if (!std::exchange(met[row], true)) order[end++] = static_cast<I>(row);
  };
  for (index_t start = 0, next = 0; start < a.rows; ++start)
    for (append(start); next < end; ++next) {
      const index_t row = order[next];
      if (next + ahead < end) __builtin_prefetch(&a.columns[index_t{a.starts[order[next + ahead]]} - a.base]);
      for (index_t p = index_t{a.starts[row]} - a.base, last = index_t{a.ends[row]} - a.base; p < last; ++p)
        if (const index_t column = index_t{a.columns[p]} - a.base; column < a.rows) append(column);
    }
}

}  // namespace renumbering_details

// Fewer don't pay for the threads' meetings.
inline constexpr index_t least_level = 6000;  // entries of both triangles, on average

// Makes the graph that of the new rows. Leaves it as it was when levels are too thin or memory is short.
template <class I>
void renumber_by_levels(const square_pattern<I>& a, index_t entries, task_graph<I>& graph, row_numbering<I>& numbering) {
  using namespace renumbering_details;
  const work_array<I> level = make_work<I>(a.rows), walk = make_work<I>(a.rows);
  const work_array<bool> met = make_work<bool>(a.rows);
  row_numbering<I> made{make_work<I>(a.rows), make_work<I>(a.rows)};
  if (!level || !walk || !met || !made.row || !made.place) return;
  const index_t levels = find_row_levels(a, level.get());
  if (entries < least_level * levels) return;
  walk_neighbours(a, met.get(), walk.get());

  const block_edges<I> rows = task_graph_details::collect<I>(levels, [&](const auto& send) {
    for (index_t i = 0; i < a.rows; ++i) send(level[walk[i]], walk[i]);
  });
  constexpr index_t longest = block_limits{}.usual;
  const index_t most = a.rows / longest + levels;
  task_graph<I> by_levels;
  by_levels.first_row = make_work<I>(most + 1);
  by_levels.levels = {make_work<I>(levels + 1), make_work<I>(most)};
  if (!rows.list || !by_levels.first_row || !by_levels.levels.starts || !by_levels.levels.list) return;
  std::copy_n(rows.list.get(), a.rows, made.row.get());
  for (index_t k = 0; k < a.rows; ++k) made.place[made.row[k]] = static_cast<I>(k);
  for (index_t i = 0; i < levels; ++i) {
    by_levels.levels.starts[i] = static_cast<I>(by_levels.blocks);
    for_each_block(rows.of(i), longest, false,
                   [&](range some) { by_levels.first_row[by_levels.blocks++] = static_cast<I>(some.start); });
  }
  by_levels.levels.starts[levels] = static_cast<I>(by_levels.blocks);
  by_levels.first_row[by_levels.blocks] = static_cast<I>(a.rows);
  std::iota(by_levels.levels.list.get(), &by_levels.levels.list[by_levels.blocks], I{0});
  by_levels.level_count = levels;
  graph = std::move(by_levels);
  numbering = std::move(made);
}

// Vectors in the new order of the rows, and back in the caller's.
template <class T, class I>
void renumber(const row_numbering<I>& numbering, index_t rows, const T* from, T* to) {
  run_team(paying_for<T, I>(nuq_serv_get_max_threads(), rows), [&](int rank, int size) {
    const range own = split::proportional(rows, size, rank);
    for (index_t k = own.start; k < own.end(); ++k) to[k] = from[numbering.row[k]];
  });
}
template <class T, class I>
void restore(const row_numbering<I>& numbering, index_t rows, const T* from, T* to) {
  run_team(paying_for<T, I>(nuq_serv_get_max_threads(), rows), [&](int rank, int size) {
    const range own = split::proportional(rows, size, rank);
    for (index_t row = own.start; row < own.end(); ++row) to[row] = from[numbering.place[row]];
  });
}

}  // namespace nuq
