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

// Rows of A are multiplied with columns of B. The three functions answer with how many entries leave; `end` is that of the
// columns of all rows to come.
template <class T, class P, class I, class V>
struct masked_product {
  compressed<P, I, V> a, b;
  bool mask_counts;
  int asked;

  // The result's entries from row `first` on. Not inlined: all kernels share it.
  [[gnu::noinline]] count rows(count first, count last, const P* c_starts, I* columns, T* results) const {
    const I* const end = columns + (c_starts[last] - c_starts[first]);
    count marked = 0;
    for (count row = first; row < last; ++row) {
      const count length = c_starts[row + 1] - c_starts[row];
      if (length == 0) continue;
      const masked_entries<T, I> c{columns, results, has_mark(asked), mask_counts};
      const line<I, V> own = a[row];
      marked += own.length <= few_entries<I>::most ? few_row(own, length, end, c) : long_row(own, length, end, c);
      columns += length;
      results += length;
    }
    return marked;
  }

 private:
  count few_row(const line<I, V>& row, count length, const I* end, const masked_entries<T, I>& c) const {
    const few_entries<I> few(row.indices, row.length);
    const P first_end = static_cast<P>(b.starts[0] + few.most);
    count marked = 0;
    for (count j = 0; j < length; ++j) {
      fetch_lines(b.starts, b.indices, c.columns + j, end);
      dot_product<T> product{};
      if (c.allowed(j)) {
        const P other_end = b.starts[c.columns[j] + 1], other_length = other_end - b.starts[c.columns[j]];
        const bool fits = other_length <= few.most && other_end >= first_end;
        const count common = fits ? few.count_common(b.indices + other_end, other_length) : 0;
        product = {static_cast<T>(common), common != 0};
        if (!fits || (common != 0 && (row.values || b.values))) product = multiply(row, b[c.columns[j]], length);
      }
      marked += c.store(j, product.sum, product.found);
    }
    return marked;
  }
  // Apart from the loops of short rows, which need all registers.
  [[gnu::noinline]] dot_product<T> multiply(const line<I, V>& row, const line<I, V>& other, count length) const {
    return spread_line<T, I, V>(row, length, long_lines_ascend(asked)) * other;
  }
  [[gnu::noinline]] count long_row(const line<I, V>& row, count length, const I* end, const masked_entries<T, I>& c) const {
    spread_line<T, I, V> spread(row, length, long_lines_ascend(asked));
    count marked = 0;
    for (count j = 0; j < length; ++j) {
      fetch_lines(b.starts, b.indices, c.columns + j, end);
      const dot_product<T> product = c.allowed(j) ? spread * b[c.columns[j]] : dot_product<T>{};
      marked += c.store(j, product.sum, product.found);
    }
    return marked;
  }
};

template <class T, class P, class I, class V>
count any_mask(count first, count last, const void* mask, const P* a_starts, const I* a_columns, const V* a, const P* b_starts,
               const I* b_rows, const V* b, const P* c_starts, I* c_columns, T* c, int mark) {
  if (first == last) spread_entries<T, I>::of_this_thread().give_back();
  const masked_product<T, P, I, V> product{{a_starts, a_columns, a}, {b_starts, b_rows, b}, mask != nullptr, mark};
  return product.rows(first, last, c_starts, c_columns + c_starts[first], c + c_starts[first]);
}

// The mask is A: its rows are as long as the result's.
template <class T, bool mask_counts, class P, class I, class V>
count own_mask(I first, I last, const P* a_starts, const I* a_columns, const V* a, const P* b_starts, const I* b_rows,
               const V* b, I* c_columns, T* c, int mark) {
  if (first == last) spread_entries<T, I>::of_this_thread().give_back();
  const masked_product<T, P, I, V> product{{a_starts, a_columns, a}, {b_starts, b_rows, b}, mask_counts, mark};
  return product.rows(first, last, a_starts, c_columns, c);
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
