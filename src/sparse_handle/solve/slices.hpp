#pragma once

#include <limits>

#include "sparse_handle/optimize/sliced.hpp"
#include "sparse_handle/storage/lines.hpp"
#include "sparse_handle/storage/transpose.hpp"
#include "threading/team.hpp"

// A strict triangle in slices of 8 rows, for solves that vector registers do side by side. Neighbouring rows of most matrices
// have entries at the same distances from the diagonal: a slice keeps such a diagonal as one column and 8 values. The other
// entries stand by rows.
namespace nuq {

template <class T, class I>
struct sliced_triangle {
  // Slice s has the diagonals starts[s] to starts[s + 1]. Those of an upper triangle are numbered from the last rows on, in the
  // order in which solves read them. Each diagonal is named by its column in the slice's first row, which may be
  // negative. Where a row has no entry there, the value is 0: nobody may read the unknown, which may not be found yet.
  work_array<I> starts, columns;
  work_array<T> values;
  // Null when the diagonals have everything.
  work_array<I> row_starts, row_columns;
  work_array<T> row_values;
};

// Where the slices of a matrix begin: they are cut anew in each block of rows.
template <class I>
struct slice_cuts {
  index_t blocks;
  const I *first_row, *first_slice;  // of each block, and their number

  index_t rows() const { return first_row[blocks]; }
  index_t slices() const { return first_slice[blocks]; }

  // f(slice, its rows) on `threads`; f's calls touch nothing in common.
  template <bool lower, class F>
  void for_each(int threads, const F& f) const {
    const index_t parts = threads < 2 ? 1 : std::min<index_t>(8 * threads, blocks);
    run_parts(threads, parts, [&](long part) {
      const range own = split::proportional(blocks, parts, part);
      for (index_t block = own.start; block < own.end(); ++block)
        for (index_t slice = first_slice[block]; slice < first_slice[block + 1]; ++slice) {
          const index_t row = first_row[block] + (slice - first_slice[block]) * slice_height;
          f(lower ? slice : slices() - 1 - slice, range{row, std::min<index_t>(slice_height, first_row[block + 1] - row)});
        }
    });
  }
};

namespace slices_details {

// found(column in the first row, positions of the rows' entries or -1, their number), in rising order, for sorted rows.
template <bool lower, class T, class I, class Found>
void for_each_diagonal(const line_view<T, I>& a, range rows, const Found& found) {
  constexpr index_t none = std::numeric_limits<index_t>::max();
  index_t next[slice_height], diagonal[slice_height];
  const auto look = [&](index_t lane) {
    const index_t row = rows.start + lane, last = a.last(row);
    for (; next[lane] < last; ++next[lane])
      if (const index_t column = index_t{a.indices[next[lane]]} - a.base; lower ? column < row : column > row) {
        diagonal[lane] = column - lane;
        return;
      }
    diagonal[lane] = none;
  };
  for (index_t lane = 0; lane < rows.length; ++lane) next[lane] = a.first(rows.start + lane), look(lane);
  for (;;) {
    const index_t first = *std::min_element(diagonal, diagonal + rows.length);
    if (first == none) return;
    index_t positions[slice_height], count = 0;
    for (index_t lane = 0; lane < rows.length; ++lane) {
      positions[lane] = -1;
      if (diagonal[lane] != first) continue;
      ++count;
      positions[lane] = next[lane]++;
      look(lane);
    }
    found(first, positions, count);
  }
}

// Storage for 8 values and one column must pay.
constexpr bool is_kept(index_t count, range rows) { return 2 * count > rows.length; }

template <class I>
void add_up(I* starts, index_t count) {
  starts[0] = 0;
  for (index_t i = 0; i < count; ++i) starts[i + 1] += starts[i];
}

// How many diagonals of the slice are kept, and how long its rows are without them.
template <bool lower, class T, class I>
I count_slice(const line_view<T, I>& a, range rows, I* lengths) {
  I kept = 0;
  std::fill_n(lengths, rows.length, I{0});
  for_each_diagonal<lower>(a, rows, [&](index_t, const index_t* positions, index_t count) {
    if (is_kept(count, rows))
      ++kept;
    else
      for (index_t lane = 0; lane < rows.length; ++lane) lengths[lane] += positions[lane] >= 0;
  });
  return kept;
}

template <bool lower, class T, class I>
void fill_slice(const line_view<T, I>& a, range rows, index_t diagonal, sliced_triangle<T, I>& to) {
  index_t next[slice_height];
  std::copy_n(to.row_starts.get() + rows.start, rows.length, next);
  for_each_diagonal<lower>(a, rows, [&](index_t column, const index_t* positions, index_t count) {
    const bool kept = is_kept(count, rows);
    T* const values = &to.values[diagonal * slice_height];
    if (kept) {
      to.columns[diagonal++] = static_cast<I>(column);
      std::fill_n(values, slice_height, T{});
    }
    for (index_t lane = 0; lane < rows.length; ++lane) {
      if (positions[lane] < 0) continue;
      const T value = a.values[positions[lane]];
      if (kept) {
        values[lane] = value;
      } else {
        to.row_columns[next[lane]] = static_cast<I>(column + lane);
        to.row_values[next[lane]++] = value;
      }
    }
  });
}

}  // namespace slices_details

// Of sorted rows. False when memory is short.
template <bool lower, class T, class I>
bool make_slices(const line_view<T, I>& a, const slice_cuts<I>& cuts, sliced_triangle<T, I>& to) {
  using namespace slices_details;
  const int threads = threads_for_entries<T, I>(nuq_serv_get_max_threads(), a.entries(), 1);
  to.starts = make_work<I>(cuts.slices() + 1);
  to.row_starts = make_work<I>(a.lines + 1);
  if (!to.starts || !to.row_starts) return false;
  I *const starts = to.starts.get(), *const row_starts = to.row_starts.get();
  cuts.template for_each<lower>(threads, [&](index_t slice, range rows) {
    starts[slice + 1] = count_slice<lower>(a, rows, row_starts + rows.start + 1);
  });
  add_up(starts, cuts.slices());
  add_up(row_starts, a.lines);

  const index_t diagonals = starts[cuts.slices()], others = row_starts[a.lines];
  to.columns = make_work<I>(diagonals);
  to.values = make_work<T>(diagonals * slice_height);
  to.row_columns = make_work<I>(others);
  to.row_values = make_work<T>(others);
  if (!to.columns || !to.values || !to.row_columns || !to.row_values) return false;
  cuts.template for_each<lower>(threads, [&](index_t slice, range rows) { fill_slice<lower>(a, rows, starts[slice], to); });
  if (others == 0) to.row_starts.reset();
  return true;
}

}  // namespace nuq
