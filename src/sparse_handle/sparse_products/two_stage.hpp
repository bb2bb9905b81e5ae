#pragma once

#include <limits>

#include "sparse_handle/sparse_products/rows_by_cost.hpp"

// Sparse results of unknown size: the rows' entries are counted, their sums become the row pointer, then the rows are filled. A
// caller may ask for one step at a time, and hands the arrays of the first to the second.
namespace nuq {

// What a call is asked for. The rest after a row pointer is values alone when the columns are there too.
struct product_steps {
  bool counts, fills, with_values;
};
constexpr product_steps steps_of(int request) {
  return {request != NUQ_SPARSE_REST && request != NUQ_SPARSE_REST_OF_PATTERN, request != NUQ_SPARSE_ROW_POINTER,
          request != NUQ_SPARSE_WHOLE_PATTERN && request != NUQ_SPARSE_REST_OF_PATTERN};
}

// Where a driver finds the caller's arrays and leaves the new ones, which pass to him.
template <class T, class I>
struct result_arrays {
  I base;
  T** values;
  I** columns;
  I** starts;
};

enum class filling { all, pattern, values };

// Makes pointers from the rows' lengths, which stand behind the first element. False when the integer type can't count so many
// entries.
template <class I>
bool sum_up(I* starts, index_t rows, I base) {
  index_t next = starts[0] = base;
  for (index_t row = 0; row < rows; ++row) {
    next += starts[row + 1];
    if (next > std::numeric_limits<I>::max()) return false;
    starts[row + 1] = static_cast<I>(next);
  }
  return true;
}

// New arrays, until they pass to the caller.
template <class T, class I>
struct new_arrays {
  work_array<I> starts, columns;
  work_array<T> values;
};

// Where to fill in rows before their lengths are known.
struct no_shortcut {
  template <class T, class I>
  bool operator()(new_arrays<T, I>&) const {
    return false;
  }
};

// One thread fills in each row behind the one before and learns its length from that: counting all of them first would take
// half as long again. How much room they need is told by a few. False when that wasn't enough or there is more than one thread:
// then they have to be counted.
//
// count(run, lengths) and fill(run, what, starts, columns, values) are told how to run(begin), as in rows_by_cost.
template <class T, class I, class Count, class Fill>
bool fill_uncounted(const rows_by_cost& costs, index_t rows, index_t width, index_t block_elements, I base, new_arrays<T, I>& c,
                    const Count& count, const Fill& fill) {
  if (!costs || costs.threads() > 1 || rows < 1) return false;
  I* const starts = c.starts.get();
  const auto most_in = [&](index_t row) { return std::min(costs.of(row), width); };

  constexpr index_t sample = 61;  // one row of so many; odd, as rows often repeat by even numbers
  double expected = 0;
  const int status = count(
      [&](const auto& begin) {
        const auto take = begin(0);
        for (index_t first = 0; first < rows; first += sample) {
          const index_t last = std::min(first + sample, rows), row = (first + last) / 2;
          take(row, row + 1);
          expected += static_cast<double>(starts[row + 1]) / costs.of(row) * costs.of(first, last);
        }
      },
      starts);
  if (status) return false;
  index_t longest = 0;
  for (index_t row = 0; row < rows; ++row) longest = std::max(longest, most_in(row));
  const index_t room = static_cast<index_t>(expected * 17 / 16) + longest;
  if (room > std::numeric_limits<I>::max() - base) return false;
  auto columns = make_work<I>(room);
  auto values = make_work<T>(room * block_elements);
  if (!columns || !values) return false;

  starts[0] = base;
  std::fill_n(starts + 1, rows, I{-1});
  const auto as_room_allows = [&](const auto& begin) {
    const auto take = begin(0);
    for (index_t first = 0, last = 0; first < rows; first = last) {
      index_t left = room - (starts[first] - base);
      while (last < rows && (left -= most_in(last)) >= 0) ++last;
      if (last == first) return;
      take(first, last);
    }
  };
  if (fill(as_room_allows, filling::all, starts, columns.get(), values.get()) || starts[rows] < 0) return false;
  c.columns = std::move(columns);
  c.values = std::move(values);
  return true;
}

// count(lengths) and fill(what, starts, columns, values) answer with a status. After a failure the caller still has what he
// brought, and no other array. shortcut(arrays) may make everything at once.
template <class T, class I, class Count, class Fill, class Shortcut = no_shortcut>
int make_in_steps(int request, index_t rows, index_t block_elements, const result_arrays<T, I>& c, const Count& count,
                  const Fill& fill, const Shortcut& shortcut = {}) {
  const product_steps steps = steps_of(request);
  I* starts = *c.starts = steps.counts ? nullptr : *c.starts;
  I* columns = *c.columns = request == NUQ_SPARSE_REST ? *c.columns : nullptr;
  T* values = *c.values = steps.fills && steps.with_values ? *c.values : nullptr;
  if (!steps.counts && !starts) return NUQ_SPARSE_MISSING;

  new_arrays<T, I> made;
  if (steps.counts) {
    made.starts = make_work<I>(rows + 1);
    if (!(starts = made.starts.get())) return NUQ_SPARSE_NO_MEMORY;
  }
  const bool is_done = steps.counts && steps.fills && steps.with_values && !values && shortcut(made);
  if (is_done) {
    columns = made.columns.get();
    values = made.values.get();
  }
  if (steps.counts && !is_done) {
    if (const int status = count(starts)) return status;
    if (!sum_up(starts, rows, c.base)) return NUQ_SPARSE_INTERNAL;
  }
  if (steps.fills && !is_done) {
    const index_t entries = static_cast<index_t>(starts[rows]) - c.base;
    const filling what = !steps.with_values ? filling::pattern : columns ? filling::values : filling::all;
    if (!columns) made.columns = make_work<I>(entries);
    if (steps.with_values && !values) made.values = make_work<T>(entries * block_elements);
    if (!columns && !(columns = made.columns.get())) return NUQ_SPARSE_NO_MEMORY;
    if (steps.with_values && !values && !(values = made.values.get())) return NUQ_SPARSE_NO_MEMORY;
    if (const int status = fill(what, starts, columns, values)) return status;
  }
  *c.starts = starts;
  *c.columns = columns;
  *c.values = values;
  static_cast<void>(made.starts.release());
  static_cast<void>(made.columns.release());
  static_cast<void>(made.values.release());
  return NUQ_SPARSE_SUCCESS;
}

// Rows of products, `width` columns wide. count and fill are told how to run: see fill_uncounted.
template <class T, class I, class Count, class Fill>
int make_products(int request, const rows_by_cost& costs, index_t rows, index_t width, index_t block_elements,
                  const result_arrays<T, I>& c, const Count& count, const Fill& fill) {
  const auto run = [&](const auto& begin) { costs.run(begin); };
  return make_in_steps(
      request, rows, block_elements, c, [&](I* lengths) { return count(run, lengths); },
      [&](filling what, I* starts, I* columns, T* values) { return fill(run, what, starts, columns, values); },
      [&](new_arrays<T, I>& made) { return fill_uncounted(costs, rows, width, block_elements, c.base, made, count, fill); });
}

}  // namespace nuq
