#pragma once

#include "platform/core/solver/analysis/matrix_pattern.hpp"

namespace nuq::solver {

// Which groups of rows meet in the matrix or its transpose. Numbers count from 1, no node is its own neighbour.
template <class I>
struct symmetric_graph {
  I count = 0;
  array<I> start, neighbours;

  // A status: rows out of order or columns out of range are found here, before anything relies on them.
  int build(const matrix_pattern<I>& a, const row_groups<I>& groups, const I* place_of_row, memory_use& memory) {
    count = groups.count;
    if (!is_valid(a)) return status::invalid;
    if (!start.allocate(count + std::int64_t{2}, memory, 0)) return status::out_of_memory;
    if (is_unsymmetric(a.kind) && a.group == nullptr && place_of_row == nullptr && has_both_triangles(a)) {
      return copy(a, memory) ? status::done : status::out_of_memory;
    }
    std::int64_t entries = 0;
    each_pair(a, groups, place_of_row, [&](I i, I j) {
      ++start[i + 1];
      ++start[j + 1];
      entries += 2;
    });
    if (entries >= std::numeric_limits<I>::max()) return status::out_of_memory;  // of this integer width
    if (!neighbours.allocate(entries, memory)) return status::out_of_memory;
    for (I i = 0; i <= count; ++i) start[i + 1] += start[i];  // start[i] + 1 is where the list of node i begins
    each_pair(a, groups, place_of_row, [&](I i, I j) {
      neighbours[start[i]++] = j;
      neighbours[start[j]++] = i;
    });
    return drop_repeated(memory) ? status::done : status::out_of_memory;
  }

  template <class Visit>
  void each_neighbour(I node, const Visit& visit) const {
    for (I e = start[node - 1]; e < start[node]; ++e) visit(neighbours[e - 1]);
  }

 private:
  // Whether each entry has its mirror image, in rows that increase: then the matrix's rows are the graph's lists already. An
  // entry right of the diagonal is the first of its column that no row above has, so its image is the first in its row that
  // isn't found yet.
  bool has_both_triangles(const matrix_pattern<I>& a) {
    I* const next = start.data();
    std::copy_n(a.start, count, next);
    bool found = true;
    for (I row = 1; row <= count && found; ++row) {
      I e = next[row - 1], before = row;
      if (e < a.start[row] && a.columns[e - 1] == row) ++e;
      for (; e < a.start[row] && found; ++e) {
        const I column = a.columns[e - 1];
        found = column > before && next[column - 1] < a.start[column] && a.columns[next[column - 1]++ - 1] == row;
        before = column;
      }
    }
    if (!found) std::fill(start.begin(), start.end(), I{0});
    return found;
  }
  bool copy(const matrix_pattern<I>& a, memory_use& memory) {
    if (!neighbours.allocate(a.start[count] - 1, memory)) return false;
    I next = 1;
    for (I row = 1; row <= count; ++row) {
      start[row - 1] = next;
      for (I e = a.start[row - 1]; e < a.start[row]; ++e) {
        neighbours[next - 1] = a.columns[e - 1];
        next += a.columns[e - 1] != row;
      }
    }
    start[count] = next;
    return true;
  }

  template <class Visit>
  static void each_pair(const matrix_pattern<I>& a, const row_groups<I>& groups, const I* place_of_row, Visit&& visit) {
    for (I row = 1; row <= a.order; ++row) {
      const I i = groups.of(place_of_row != nullptr ? place_of_row[row - 1] : row);
      for (I e = a.start[row - 1]; e < a.start[row]; ++e) {
        const I j = groups.of(a.columns[e - 1]);
        if (i != j) visit(i, j);
      }
    }
  }

  // Each list ends where the next began: start[i] has moved there.
  bool drop_repeated(memory_use& memory) {
    array<I> seen_by;
    if (!seen_by.allocate(count + std::int64_t{1}, memory, 0)) return false;
    I kept = 0, begin = 0;
    for (I i = 1; i <= count; ++i) {
      const I end = start[i];
      start[i] = kept + 1;
      for (I k = begin; k < end; ++k) {
        const I j = neighbours[k];
        if (seen_by[j] == i) continue;
        seen_by[j] = i;
        neighbours[kept++] = j;
      }
      begin = end;
    }
    std::copy(start.data() + 1, start.data() + count + 1, start.data());
    start[count] = kept + 1;
    return true;
  }
};

}  // namespace nuq::solver
