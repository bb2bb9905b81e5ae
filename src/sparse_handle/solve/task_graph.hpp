#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <utility>

#include "sparse_blas/split.hpp"
#include "threading/work_array.hpp"

// Which rows of a triangular system may be solved at the same time. Rows that follow each other form blocks, and blocks that
// follow each other form stages: the lines of a grid in two dimensions, the planes of one in three. Each thread has its own
// part of every stage, so that it finds most of what it needs in its cache, and goes on to the next stage while others are
// still busy with this one. Where rows have no such order, blocks go by levels, and the threads meet after each. The graph
// depends on the pattern alone, so that any number of threads may walk it.
namespace nuq {

// For each block some others.
template <class I>
struct block_edges {
  work_array<I> starts, list;

  range of(index_t block) const { return {starts[block], index_t{starts[block + 1]} - starts[block]}; }
};

// Each stage is cut into so many lanes. Threads take neighbouring ones, the same in all stages.
inline constexpr index_t lane_count = 32;

// What lanes wait for, by the steps of a solve: the block of step 0 is the first one, or the last one where it goes back.
template <class I>
struct lane_waits {
  struct wait {
    I lane, step;  // the other lane must have solved that step's block
  };
  struct lanes {
    std::uint8_t first, last;  // none if `last` comes before `first`
  };
  work_array<I> starts;  // of each step's waits
  work_array<wait> list;
  work_array<lanes> waiting;  // for each step
};

template <class I>
struct task_graph {
  index_t blocks = 0, stages = 0;
  work_array<I> first_row;    // of each block, and the number of rows
  work_array<I> first_block;  // of each stage, and the number of blocks
  lane_waits<I> forward, backward;
  index_t level_count = 0;  // in place of stages, where blocks need others all over the matrix
  block_edges<I> levels;    // the blocks of each; they need none of each other
  double gain = 0;          // how many times as fast as one thread eight of them should be
  bool has_lines = false;   // slices suit them, however many threads there are

  explicit operator bool() const { return blocks > 0; }
  range rows(index_t block) const { return {first_row[block], index_t{first_row[block + 1]} - first_row[block]}; }
  // The first block of a lane in a stage.
  index_t lane_start(index_t stage, index_t lane) const {
    const index_t first = first_block[stage];
    return first + (first_block[stage + 1] - first) * lane / lane_count;
  }
  bool pays() const { return gain >= 1.5; }
  bool may_be_shared() const { return pays() || level_count > 0; }
  // How often the threads of a walk wait for each other.
  index_t meetings() const { return level_count > 0 ? level_count : stages; }
};

// The columns of a matrix, row by row. Those without a row of their own don't count.
template <class I>
struct square_pattern {
  index_t rows;
  I base;
  const I *starts, *ends, *columns;

  // f(column) for the entries of one strict triangle.
  template <bool lower, class F>
  void for_each(index_t row, const F& f) const {
    for (index_t p = index_t{starts[row]} - base, end = index_t{ends[row]} - base; p < end; ++p)
      if (const index_t column = index_t{columns[p]} - base; lower ? column < row : column > row && column < rows) f(column);
  }
};

// Shorter blocks cost more signals than they give work to others; longer ones keep a grid in two dimensions on one thread.
struct block_limits {
  index_t shortest = 8, usual = 32;
  double wait = 1;  // for another thread, in the time that a block takes

  constexpr index_t longest() const { return usual + shortest - 1; }
};

namespace task_graph_details {

// pass(send) calls send(block, other) for each edge; it runs twice. Null lists when memory is short.
template <class I, class Pass>
block_edges<I> collect(index_t blocks, const Pass& pass) {
  block_edges<I> edges{make_work<I>(blocks + 2), nullptr};
  if (!edges.starts) return edges;
  I* const starts = edges.starts.get();
  std::fill_n(starts, blocks + 2, I{0});
  pass([&](index_t block, index_t) { ++starts[block + 2]; });
  std::partial_sum(starts, starts + blocks + 2, starts);
  edges.list = make_work<I>(starts[blocks + 1]);
  if (edges.list) pass([&](index_t block, index_t other) { edges.list[starts[block + 1]++] = static_cast<I>(other); });
  return edges;
}

template <class I>
block_edges<I> reversed(index_t blocks, const block_edges<I>& edges) {
  return collect<I>(blocks, [&](const auto& send) {
    for (index_t block = 0; block < blocks; ++block) {
      const range own = edges.of(block);
      for (index_t e = own.start; e < own.end(); ++e) send(edges.list[e], block);
    }
  });
}

// A block ends where the next rows don't need it at once: its last row's nearest entry to come is far away, or has none after
// others that had. Where there is no such place, it has the usual length. Answers the number of blocks; block_of tells where
// each row is.
template <class I>
index_t cut_rows(const square_pattern<I>& a, block_limits limits, I* block_of) {
  constexpr index_t far = 5;
  index_t block = 0, start = 0, end = 0;  // `end` is the next place at which a block may end
  bool pending = false;
  const auto find_end = [&] {
    while (++end < a.rows) {
      index_t nearest = a.rows;
      a.template for_each<false>(end - 1, [&](index_t column) { nearest = std::min(nearest, column); });
      const bool has_entries = nearest < a.rows;
      if (has_entries ? nearest > end + far : pending) break;
      pending |= has_entries;
    }
    pending = false;
  };
  while (start < a.rows) {
    while (end < a.rows && end < start + limits.shortest) find_end();
    const index_t next = end <= start + limits.longest() ? std::min(end, a.rows) : start + limits.usual;
    std::fill(block_of + start, block_of + next, static_cast<I>(block++));
    start = next;
  }
  return block;
}

// The blocks that each block needs, perhaps some of them twice.
template <class I>
block_edges<I> needed_blocks(const square_pattern<I>& a, bool symmetric, index_t blocks, const I* first_row, const I* block_of,
                             I* marks) {
  return collect<I>(blocks, [&](const auto& send) {
    const auto distinct = [&]<bool lower>(std::bool_constant<lower>, const auto& found) {
      std::fill_n(marks, blocks, I{-1});
      for (index_t block = 0; block < blocks; ++block)
        for (index_t row = first_row[block]; row < first_row[block + 1]; ++row)
          a.template for_each<lower>(row, [&](index_t column) {
            const I other = block_of[column];
            if (other == block || marks[other] == block) return;
            marks[other] = static_cast<I>(block);
            found(block, other);
          });
    };
    distinct(std::true_type(), send);
    if (!symmetric) distinct(std::false_type(), [&](index_t block, index_t other) { send(other, block); });
  });
}

// One more than the highest level of the blocks that it needs is a block's own.
template <class I>
void find_levels(index_t blocks, const block_edges<I>& needs, I* level) {
  for (index_t block = 0; block < blocks; ++block) {
    const range others = needs.of(block);
    level[block] = 0;
    for (index_t e = others.start; e < others.end(); ++e) level[block] = std::max<I>(level[block], level[needs.list[e]] + 1);
  }
}

// False when memory is short; without levels when they are too thin for a team that meets after each.
template <class I>
bool sort_by_levels(index_t blocks, const block_edges<I>& needs, task_graph<I>& graph) {
  constexpr index_t least_width = 24;  // on average
  const work_array<I> level = make_work<I>(blocks);
  if (!level) return false;
  find_levels(blocks, needs, level.get());
  const index_t count = index_t{*std::max_element(level.get(), level.get() + blocks)} + 1;
  if (blocks < least_width * count) return true;
  graph.levels = collect<I>(count, [&](const auto& send) {
    for (index_t block = 0; block < blocks; ++block) send(level[block], block);
  });
  graph.level_count = count;
  return !!graph.levels.list;
}

// Levels rise along a line of a grid and fall where the next one begins; they fall deeper at the end of a plane.
template <class I>
index_t cut_at_falls(index_t blocks, const I* level, index_t least_fall, I* first_block) {
  index_t stages = 0;
  for (index_t block = 0; block < blocks; ++block)
    if (block == 0 || level[block - 1] - level[block] >= least_fall) first_block[stages++] = static_cast<I>(block);
  first_block[stages] = static_cast<I>(blocks);
  return stages;
}

// A lane that has waited for another one knows of all that this one did before. Answers how long eight threads take, in blocks,
// if each wait for another thread takes at least `wait_time`.
template <bool forward, class I>
double find_waits(const task_graph<I>& graph, index_t blocks, const block_edges<I>& needs, double wait_time, I* lane_of,
                  double* done, lane_waits<I>& waits) {
  constexpr index_t threads = 8;
  for (index_t stage = 0; stage < graph.stages; ++stage)
    for (index_t lane = 0; lane < lane_count; ++lane)
      std::fill(lane_of + graph.lane_start(stage, lane), lane_of + graph.lane_start(stage, lane + 1), static_cast<I>(lane));
  const auto exchange = [&](index_t block_or_step) { return forward ? block_or_step : blocks - 1 - block_or_step; };
  std::fill_n(waits.waiting.get(), blocks, typename lane_waits<I>::lanes{lane_count, 0});
  index_t known[lane_count][lane_count] = {}, count = 0;
  double free_at[threads] = {};
  for (index_t step = 0; step < blocks; ++step) {
    const index_t block = exchange(step), lane = lane_of[block], thread = lane * threads / lane_count;
    const range others = needs.of(block);
    double start = free_at[thread];
    waits.starts[step] = static_cast<I>(count);
    for (index_t e = others.start; e < others.end(); ++e) {
      const index_t other = needs.list[e], its_lane = lane_of[other], its_step = exchange(other);
      if (its_lane == lane || known[lane][its_lane] > its_step) continue;
      known[lane][its_lane] = its_step + 1;
      waits.list[count++] = {static_cast<I>(its_lane), static_cast<I>(its_step)};
      auto& [first, last] = waits.waiting[its_step];
      first = static_cast<std::uint8_t>(std::min<index_t>(first, lane));
      last = static_cast<std::uint8_t>(std::max<index_t>(last, lane));
      if (its_lane * threads / lane_count != thread) start = std::max(start, done[its_step]) + wait_time;
    }
    free_at[thread] = done[step] = start + 1;
  }
  waits.starts[blocks] = static_cast<I>(count);
  return *std::max_element(free_at, free_at + threads);
}

// Tries lines, planes and, of other patterns, whatever ends at falls of some depth, and keeps the best. False when memory is
// short.
template <class I>
bool choose_stages(index_t blocks, const block_edges<I>& needs, const block_edges<I>& needed_by, double wait_time,
                   task_graph<I>& graph) {
  const work_array<I> level = make_work<I>(blocks), lane_of = make_work<I>(blocks);
  const work_array<double> done = make_work<double>(blocks);
  work_array<I> kept = make_work<I>(blocks + 1);
  graph.first_block = make_work<I>(blocks + 1);
  for (lane_waits<I>* waits : {&graph.forward, &graph.backward}) {
    waits->starts = make_work<I>(blocks + 1);
    waits->list = make_work<typename lane_waits<I>::wait>(needs.starts[blocks]);
    waits->waiting = make_work<typename lane_waits<I>::lanes>(blocks);
    if (!waits->starts || !waits->list || !waits->waiting) return false;
  }
  if (!level || !lane_of || !done || !kept || !graph.first_block) return false;
  find_levels(blocks, needs, level.get());

  index_t kept_stages = 1, before = 0;
  kept[0] = 0, kept[1] = static_cast<I>(blocks);
  for (index_t fall = 1; before != 1; fall *= 4) {
    graph.stages = cut_at_falls(blocks, level.get(), fall, graph.first_block.get());
    if (graph.stages == std::exchange(before, graph.stages) || graph.stages == 1) continue;
    graph.has_lines = true;
    const double time = find_waits<true>(graph, blocks, needs, wait_time, lane_of.get(), done.get(), graph.forward);
    if (const double gain = static_cast<double>(blocks) / time; gain > graph.gain) {
      graph.gain = gain;
      kept_stages = graph.stages;
      std::copy_n(graph.first_block.get(), kept_stages + 1, kept.get());
    }
  }
  graph.stages = kept_stages;
  graph.first_block = std::move(kept);
  find_waits<true>(graph, blocks, needs, wait_time, lane_of.get(), done.get(), graph.forward);
  find_waits<false>(graph, blocks, needed_by, wait_time, lane_of.get(), done.get(), graph.backward);
  return true;
}

}  // namespace task_graph_details

// Without blocks when memory is short or there are no rows. A symmetric pattern is read by one triangle.
template <class I>
task_graph<I> make_task_graph(const square_pattern<I>& a, bool symmetric, block_limits limits = {}) {
  using namespace task_graph_details;
  const work_array<I> block_of = make_work<I>(a.rows);
  if (!block_of) return {};
  const index_t blocks = cut_rows(a, limits, block_of.get());
  task_graph<I> graph;
  graph.first_row = make_work<I>(blocks + 1);
  const work_array<I> marks = make_work<I>(blocks);
  if (blocks < 1 || !graph.first_row || !marks) return {};
  for (index_t row = a.rows - 1; row >= 0; --row) graph.first_row[block_of[row]] = static_cast<I>(row);
  graph.first_row[blocks] = static_cast<I>(a.rows);

  const block_edges<I> needs = needed_blocks(a, symmetric, blocks, graph.first_row.get(), block_of.get(), marks.get());
  if (!needs.list) return {};
  const bool leads_anywhere = needs.starts[blocks] > a.rows;  // so many waits never pay
  if (leads_anywhere) {
    if (!sort_by_levels(blocks, needs, graph)) return {};
  } else {
    const block_edges<I> needed_by = reversed(blocks, needs);
    if (!needed_by.list || !choose_stages(blocks, needs, needed_by, limits.wait, graph)) return {};
  }
  graph.blocks = blocks;
  return graph;
}

}  // namespace nuq
