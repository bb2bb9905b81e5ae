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

// count(lengths) and fill(what, starts, columns, values) answer with a status. After a failure the caller still has what he
// brought, and no other array.
template <class T, class I, class Count, class Fill>
int make_in_steps(int request, index_t rows, index_t block_elements, const result_arrays<T, I>& c, const Count& count,
                  const Fill& fill) {
  const product_steps steps = steps_of(request);
  I* starts = *c.starts = steps.counts ? nullptr : *c.starts;
  I* columns = *c.columns = request == NUQ_SPARSE_REST ? *c.columns : nullptr;
  T* values = *c.values = steps.fills && steps.with_values ? *c.values : nullptr;
  if (!steps.counts && !starts) return NUQ_SPARSE_MISSING;

  work_array<I> new_starts, new_columns;
  work_array<T> new_values;
  if (steps.counts) {
    new_starts = make_work<I>(rows + 1);
    if (!new_starts) return NUQ_SPARSE_NO_MEMORY;
    if (const int status = count(new_starts.get())) return status;
    if (!sum_up(new_starts.get(), rows, c.base)) return NUQ_SPARSE_INVALID;
    starts = new_starts.get();
  }
  if (steps.fills) {
    const index_t entries = static_cast<index_t>(starts[rows]) - c.base;
    const filling what = !steps.with_values ? filling::pattern : columns ? filling::values : filling::all;
    if (!columns) new_columns = make_work<I>(entries);
    if (steps.with_values && !values) new_values = make_work<T>(entries * block_elements);
    if (!columns && !(columns = new_columns.get())) return NUQ_SPARSE_NO_MEMORY;
    if (steps.with_values && !values && !(values = new_values.get())) return NUQ_SPARSE_NO_MEMORY;
    if (const int status = fill(what, starts, columns, values)) return status;
  }
  *c.starts = starts;
  *c.columns = columns;
  *c.values = values;
  static_cast<void>(new_starts.release());
  static_cast<void>(new_columns.release());
  static_cast<void>(new_values.release());
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
