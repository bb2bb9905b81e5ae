#pragma once

#include <algorithm>
#include <atomic>

#include "sparse_handle/records.hpp"
#include "sparse_handle/solve/walk.hpp"
#include "sparse_handle/storage/lines.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"

// Rows of a triangular system by levels: a row's level is one more than the highest of the rows that it needs, so that the rows
// of a level may be solved side by side. It serves matrices whose levels are wide, whatever their order; where neighbours
// follow each other, a task graph has fewer waits and reads longer pieces of the matrix.
namespace nuq {

// The order of the rows in stages: a wide level, or thin levels in a row, which one thread solves faster than many that have to
// meet. A stage has pieces with about the same work. All cuts depend on the pattern alone, so that any number of threads may
// share them.
template <class I>
struct triangular_structure {
  index_t rows = 0, levels = 0, stages = 0, pieces = 0;
  index_t widest = 0;            // pieces of one stage
  work_array<I> row_order;       // rising within a level
  work_array<I> first_position;  // of each piece in row_order, and the number of rows
  work_array<I> first_piece;     // of each stage, and the number of pieces
  task_graph<I> graph;           // if it is there, it is used in place of all that

  range positions(index_t piece) const {
    return {first_position[piece], index_t{first_position[piece + 1]} - first_position[piece]};
  }
};

namespace level_details {

// A piece has at least so many elements of the matrix: below that, handing it over takes longer than solving it.
inline constexpr index_t least_elements = 1024;
inline constexpr index_t most_pieces = 32;  // of one level

template <class I>
index_t find_levels(const auto& a, bool upper, I* level_of) {
  index_t levels = 0;
  for (index_t k = 0; k < a.lines; ++k) {
    const index_t row = upper ? a.lines - 1 - k : k;
    I level = 0;
    for (index_t p = a.first(row), end = a.last(row); p < end; ++p)
      if (const index_t other = a.indices[p] - a.base; upper ? other > row : other < row)
        level = std::max<I>(level, level_of[other] + 1);
    level_of[row] = level;
    levels = std::max<index_t>(levels, level + 1);
  }
  return levels;
}

// `level_start` has the first position of each level, and the number of rows.
template <class I>
void cut_levels(const auto& a, const I* level_start, triangular_structure<I>& s) {
  const auto elements = [&](index_t position) {
    const index_t row = s.row_order[position];
    return (a.last(row) - a.first(row) + 1) * a.block_elements();
  };
  bool in_thin_run = false;
  for (index_t level = 0; level < s.levels; ++level) {
    const index_t first = level_start[level], end = level_start[level + 1], before = s.pieces;
    index_t work = 0;
    for (index_t position = first; position < end; ++position) work += elements(position);
    const index_t count = std::clamp<index_t>(work / least_elements, 1, std::min(most_pieces, end - first));
    if (count < 2 && in_thin_run) continue;
    in_thin_run = count < 2;
    s.first_piece[s.stages++] = static_cast<I>(before);
    index_t passed = 0;
    for (index_t position = first; position < end; passed += elements(position++))
      if (passed * count >= (s.pieces - before) * work) s.first_position[s.pieces++] = static_cast<I>(position);
    s.widest = std::max(s.widest, s.pieces - before);
  }
  s.first_piece[s.stages] = static_cast<I>(s.pieces);
  s.first_position[s.pieces] = static_cast<I>(s.rows);
}

}  // namespace level_details

// Of one triangle of the lines; null when memory is short. Only the pattern is read, in any order within the lines.
template <class T, class I>
record_ptr<triangular_structure<I>> make_levels(const line_view<T, I>& a, bool upper) {
  auto s = make_record<triangular_structure<I>>();
  const work_array<I> level_of = make_work<I>(a.lines);
  if (!s || !level_of) return {};
  s->rows = a.lines;
  s->levels = level_details::find_levels(a, upper, level_of.get());

  const work_array<I> starts = make_work<I>(s->levels + 2);
  s->row_order = make_work<I>(a.lines);
  if (!starts || !s->row_order) return {};
  std::fill_n(starts.get(), s->levels + 2, I{0});
  for (index_t row = 0; row < a.lines; ++row) ++starts[level_of[row] + 2];
  for (index_t level = 0; level < s->levels; ++level) starts[level + 2] += starts[level + 1];
  for (index_t row = 0; row < a.lines; ++row) s->row_order[starts[level_of[row] + 1]++] = static_cast<I>(row);

  const index_t most = std::min(a.lines, s->levels * level_details::most_pieces);
  s->first_position = make_work<I>(most + 1);
  s->first_piece = make_work<I>(s->levels + 1);
  if (!s->first_position || !s->first_piece) return {};
  level_details::cut_levels(a, starts.get(), *s);
  return s;
}

// One solve of a team over levels. Each member has its part of every stage: rows near each other stay with one thread, which
// has most of what they need in its own cache.
template <class I>
class level_walk {
 public:
  explicit level_walk(const triangular_structure<I>& structure) : structure_(structure) {}

  // Every member of the team calls this once; solve(positions in row_order) runs for each piece after all that it needs.
  template <class Solve>
  void run(int rank, int size, const Solve& solve) {
    for (index_t stage = 0; stage < structure_.stages; ++stage) {
      const index_t before = structure_.first_piece[stage];
      const range own = split::proportional(structure_.first_piece[stage + 1] - before, size, rank);
      if (own.length < 1) continue;
      spin_until([&] { return done_.load(std::memory_order_acquire) >= before; });
      for (index_t i = own.start; i < own.end(); ++i) solve(structure_.positions(before + i));
      done_.fetch_add(own.length, std::memory_order_acq_rel);
    }
  }

 private:
  const triangular_structure<I>& structure_;
  alignas(64) std::atomic<index_t> done_ = 0;  // pieces
};

// solve_row(at, order) for all rows: the row order[at], or `at` itself where `order` is null. One thread takes the rows as they
// lie in memory.
template <class I, class Solve>
void solve_by_levels(const triangular_structure<I>& structure, bool upper, int threads, const Solve& solve_row) {
  const auto solve_rows = [&](range rows) {
    for (index_t i = 0; i < rows.length; ++i)
      solve_row(static_cast<I>(upper ? rows.end() - 1 - i : rows.start + i), static_cast<const I*>(nullptr));
  };
  const task_graph<I>& graph = structure.graph;
  if (threads > 1 && graph) {
    graph_walk<I> walk(graph, !upper);
    return run_team(threads,
                    [&](int rank, int size) { walk.run(rank, size, [&](index_t block) { solve_rows(graph.rows(block)); }); });
  } else if (threads > 1 && structure.widest > 1) {
    level_walk<I> walk(structure);
    return run_team(threads, [&](int rank, int size) {
      walk.run(rank, size, [&](range positions) {
        for (index_t at = positions.start; at < positions.end(); ++at) solve_row(static_cast<I>(at), structure.row_order.get());
      });
    });
  }
  solve_rows({0, structure.rows});
}

}  // namespace nuq
