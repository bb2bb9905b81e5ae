#pragma once

#include "blas/times.hpp"
#include "sparse_blas/slices.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/solve/levels.hpp"
#include "sparse_handle/storage/sort_line.hpp"

// Triangles without order among their rows, renumbered by levels: what one thread solves lies together in memory, and so does
// most of what it needs.
namespace nuq {

// Row k is the caller's row levels->row_order[k]. Its columns are renumbered too, so that all lie left of the diagonal.
template <class T, class I>
struct level_rows {
  record_ptr<triangular_structure<I>> levels;
  work_array<I> place;  // of the caller's rows
  work_array<I> starts, columns;
  work_array<T> values, reciprocal;

  index_t rows() const { return levels->rows; }

  void solve(range some, T* unknowns, bool unit) const {
    some_lines<I>{starts.get(), &starts[1], some}.may_be_long() ? solve<true>(some, unknowns, unit)
                                                                : solve<false>(some, unknowns, unit);
  }

 private:
  template <bool may_be_long>
  void solve(range some, T* unknowns, bool unit) const {
    for (index_t row = some.start; row < some.end(); ++row) {
      T sum{};
      add_terms<may_be_long>(starts[row], starts[row + 1], sum,
                             [&](T& s, index_t p) { s += times(values[p], unknowns[columns[p]]); });
      const T rest = unknowns[row] - sum;
      unknowns[row] = unit ? rest : times(rest, reciprocal[row]);
    }
  }
};

// Fewer don't pay for the threads' meetings.
inline constexpr index_t least_entries_a_level = 10'000;  // on average

// Null when memory is short; without rows when the levels are too thin. `reciprocal` is that of the diagonal.
template <class T, class I>
record_ptr<level_rows<T, I>> make_level_rows(const line_view<T, I>& a, bool upper, const T* reciprocal) {
  auto made = make_record<level_rows<T, I>>();
  if (!made || !(made->levels = make_levels(a, upper))) return {};
  const index_t rows = a.lines;
  const I* const order = made->levels->row_order.get();
  const auto counts = [upper](index_t row, index_t column) { return upper ? column > row : column < row; };
  made->place = make_work<I>(rows);
  made->starts = make_work<I>(rows + 1);
  if (!made->place || !made->starts) return {};
  index_t entries = 0;
  for (index_t k = 0; k < rows; ++k) {
    const index_t row = order[k];
    made->place[row] = static_cast<I>(k);
    made->starts[k] = static_cast<I>(entries);
    for (index_t p = a.first(row); p < a.last(row); ++p) entries += counts(row, a.indices[p] - a.base);
  }
  made->starts[rows] = static_cast<I>(entries);
  if (entries < least_entries_a_level * made->levels->levels) {
    made->levels->rows = 0;
    return made;
  }

  made->columns = make_work<I>(entries);
  made->values = make_work<T>(entries);
  made->reciprocal = make_work<T>(rows);
  if (!made->columns || !made->values || !made->reciprocal) return {};
  run_team(paying_for<T, I>(nuq_serv_get_max_threads(), 4 * entries), [&](int rank, int size) {
    const range own = split::rows_by_entries(made->starts.get(), rows, size, rank);
    line_sorter<T, I> sorter;
    for (index_t k = own.start; k < own.end(); ++k) {
      const index_t row = order[k], first = made->starts[k];
      index_t next = first;
      for (index_t p = a.first(row); p < a.last(row); ++p)
        if (const index_t column = a.indices[p] - a.base; counts(row, column)) {
          made->columns[next] = made->place[column];
          made->values[next++] = a.values[p];
        }
      sorter.sort(&made->columns[first], &made->values[first], next - first);
      made->reciprocal[k] = reciprocal[row];
    }
  });
  return made;
}

// False when memory is short.
template <class T, class I>
bool solve_by_level_rows(const level_rows<T, I>& a, bool unit, T alpha, const T* x, T* y) {
  const work_array<T> unknowns = make_work<T>(a.rows());
  if (!unknowns) return false;
  const I* const order = a.levels->row_order.get();
  level_walk<I> walk(*a.levels);
  nuq_barrier barrier;
  run_team(paying_for_stages<T, I>(a.levels->stages, a.starts[a.rows()]), [&](int rank, int size) {
    walk.run(rank, size, [&](range some) {
      for (index_t k = some.start; k < some.end(); ++k) unknowns[k] = times(alpha, x[order[k]]);
      a.solve(some, unknowns.get(), unit);
    });
    // Written as they are found, neighbours in y would take its cache lines from each other.
    nuq_barrier_wait(&barrier, rank, static_cast<std::uint64_t>(size));
    const range own = split::proportional(a.rows(), size, rank);
    for (index_t row = own.start; row < own.end(); ++row) y[row] = unknowns[a.place[row]];
  });
  return true;
}

}  // namespace nuq
