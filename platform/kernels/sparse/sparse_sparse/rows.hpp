#pragma once

#include <algorithm>
#include <limits>

#include "blas/scalar.hpp"
#include "threading/work_array.hpp"

// Rows of one-based CSR matrices, and how kernels that make new ones report.
namespace nuq::sparse {

template <class T, class I>
struct rows_of {
  const T* values;
  const I* columns;
  const I* starts;  // one more than rows

  index_t begin(index_t row) const { return starts[row] - 1; }
  index_t end(index_t row) const { return starts[row + 1] - 1; }
  index_t length(index_t row) const { return starts[row + 1] - starts[row]; }
};

template <class T, class I>
struct new_rows {
  T* values;
  I* columns;
  I* starts;
  index_t capacity;
};

enum : int { no_memory = -1, too_many_entries = -2 };

// Kernels of several threads share the word: success is never stored, and of the rows that don't fit the first one stays.
template <class I>
void report(I* status, index_t failure) {
  const I own = static_cast<I>(failure);
  I before = __atomic_load_n(status, __ATOMIC_RELAXED);
  while ((before == 0 || (before > 0 && own < before)) &&
         !__atomic_compare_exchange_n(status, &before, own, true, __ATOMIC_RELAXED, __ATOMIC_RELAXED)) {
  }
}

// What a kernel shall do: both steps at once, or one of them.
enum class stage { whole = 0, count = 1, fill = 2 };

// Walks the rows of a result. `measure(row)` tells how many entries a row has, `write(row, values, columns)` stores them; for
// the whole stage a row is measured and stored in one go, as long as there is room.
template <class T, class I, class Measure, class Write>
void make_rows(stage s, index_t first, index_t last, const new_rows<T, I>& c, I* status, const Measure& measure,
               const Write& write) {
  if (s == stage::whole) c.starts[first] = 1;
  index_t position = 0;
  for (index_t row = first; row < last; ++row) {
    if (s == stage::fill) {
      write(row, c.values + c.starts[row] - 1, c.columns + c.starts[row] - 1);
      continue;
    }
    const index_t length = measure(row);
    if (s == stage::count) {
      c.starts[row + 1] = static_cast<I>(length);
      continue;
    }
    if (position + length <= c.capacity)
      write(row, c.values + position, c.columns + position);
    else
      report(status, row + 1);
    position += length;
    if (position >= std::numeric_limits<I>::max()) return report(status, too_many_entries);
    c.starts[row + 1] = static_cast<I>(position + 1);
  }
}

}  // namespace nuq::sparse
