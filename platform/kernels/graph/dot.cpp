// Masked products of two matrices: rows of A times the columns of B that the mask has an entry for.

#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"
#include "platform/kernels/graph/fetch_lines.hpp"
#include "platform/kernels/graph/few_entries.hpp"
#include "platform/kernels/graph/spread_line.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::graph {
namespace {

using family::graph::count;

template <class P, class I, class V>
struct compressed {
  const P* starts;
  const I* indices;
  const V* values;

  line<I, V> operator[](count n) const {
    return {starts[n + 1] - starts[n], indices + starts[n], values ? values + starts[n] : nullptr};
  }
};

// A row of the result, which has the mask's columns, and its values if these count. With `mark`, an entry leaves the result
// where the mask's value is 0 or no product exists: its column becomes negative.
template <class T, class I>
struct masked_entries {
  I* columns;
  T* results;
  bool mark, mask_counts;

  bool allowed(count j) const { return !mark || !mask_counts || results[j] != T{}; }
  // Returns whether the entry leaves.
  bool store(count j, T sum, bool found) const {
    const bool leaves = mark && !found;
    if (leaves)  // its value stays unwritten: where few entries stay, much of that memory is never touched
      columns[j] = static_cast<I>(~columns[j]);
    else
      results[j] = sum;
    return leaves;
  }
};

// Returns how many entries leave. Not inlined: all kernels share it. `end` is that of the columns of all rows to come.
template <class T, class P, class I, class V>
[[gnu::noinline]] count masked_row(const line<I, V>& row, const compressed<P, I, V>& b, count length, I* columns, const I* end,
                                   T* results, bool mask_counts, int asked) {
  if (length == 0) return 0;
  const masked_entries<T, I> c{columns, results, has_mark(asked), mask_counts};
  count marked = 0;
  if (row.length <= few_entries<I>::most) {
    const few_entries<I> few(row.indices, row.length);
    const P first_end = static_cast<P>(b.starts[0] + few.most);
    for (count j = 0; j < length; ++j) {
      fetch_lines(b.starts, b.indices, columns + j, end);
      count common = 0;
      if (c.allowed(j)) {
        const line<I, V> other = b[columns[j]];
        const bool fits = other.length <= few.most && b.starts[columns[j] + 1] >= first_end;
        if (fits) common = few.count_common(other.indices + other.length, other.length);
        if (!fits || (common != 0 && (row.values || other.values))) {
          const dot_product<T> product = spread_line<T, I, V>(row, length, long_lines_ascend(asked)) * other;
          marked += c.store(j, product.sum, product.found);
          continue;
        }
      }
      marked += c.store(j, static_cast<T>(common), common != 0);
    }
    return marked;
  }
  spread_line<T, I, V> a(row, length, long_lines_ascend(asked));
  for (count j = 0; j < length; ++j) {
    fetch_lines(b.starts, b.indices, columns + j, end);
    const dot_product<T> product = c.allowed(j) ? a * b[columns[j]] : dot_product<T>{};
    marked += c.store(j, product.sum, product.found);
  }
  return marked;
}

template <class T, class P, class I, class V>
count any_mask(count first, count last, const void* mask, const P* a_starts, const I* a_columns, const V* a, const P* b_starts,
               const I* b_rows, const V* b, const P* c_starts, I* c_columns, T* c, int mark) {
  const compressed<P, I, V> rows{a_starts, a_columns, a}, columns{b_starts, b_rows, b};
  count marked = 0;
  if (first == last) spread_entries<T, I>::of_this_thread().give_back();
  for (count row = first; row < last; ++row) {
    const P start = c_starts[row];
    marked += masked_row(rows[row], columns, c_starts[row + 1] - start, c_columns + start, c_columns + c_starts[last],
                         c + start, mask != nullptr, mark);
  }
  return marked;
}

// The mask is A: its rows are as long as the result's.
template <class T, bool mask_counts, class P, class I, class V>
count own_mask(I first, I last, const P* a_starts, const I* a_columns, const V* a, const P* b_starts, const I* b_rows,
               const V* b, I* c_columns, T* c, int mark) {
  const compressed<P, I, V> rows{a_starts, a_columns, a}, columns{b_starts, b_rows, b};
  count marked = 0;
  if (first == last) spread_entries<T, I>::of_this_thread().give_back();
  const I* const end = c_columns + (a_starts[last] - a_starts[first]);
  for (I row = first; row < last; ++row) {
    const line<I, V> own = rows[row];
    marked += masked_row(own, columns, own.length, c_columns, end, c, mask_counts, mark);
    c_columns += own.length;
    c += own.length;
  }
  return marked;
}

#define NUQ_ANY_MASK(name, T, p, i, v)                                                  \
  NUQ_KERNEL(nuq_graph_mxm_dot_fallback_phase2_plus_times_##name##_def_##p##_##i##_##v, \
             any_mask<T, token::p, token::i, token::v>),
#define NUQ_OWN_MASK(name, T, mask_counts, p, i, v)                                    \
  NUQ_KERNEL(nuq_graph_mxm_dot_aliased_phase2_plus_times_##name##_def_##p##_##i##_##v, \
             own_mask<T, mask_counts, token::p, token::i, token::v>),

const kernel_rows any_i32 = {NUQ_GRAPH_TUPLES(NUQ_ANY_MASK, i32, std::int32_t)};
const kernel_rows any_i64 = {NUQ_GRAPH_TUPLES(NUQ_ANY_MASK, i64, std::int64_t)};
const kernel_rows any_fp32 = {NUQ_GRAPH_TUPLES(NUQ_ANY_MASK, fp32, float)};

// Where values aren't read, their addresses are null.
#define NUQ_OWN_MASKS(name, T)                                                                           \
  const kernel_rows own_##name = {NUQ_GRAPH_TUPLES(NUQ_OWN_MASK, name, T, true) NUQ_GRAPH_TUPLES(        \
      NUQ_OWN_MASK, name##_nomatval, T, true) NUQ_GRAPH_TUPLES(NUQ_OWN_MASK, name##_nomaskval, T, false) \
                                      NUQ_GRAPH_TUPLES(NUQ_OWN_MASK, name##_nomatval_nomaskval, T, false)};
NUQ_OWN_MASKS(i32, std::int32_t)
NUQ_OWN_MASKS(i64, std::int64_t)

}  // namespace
}  // namespace nuq::graph
