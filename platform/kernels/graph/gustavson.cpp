// Products of two matrices row by row: a row of the result is a sum of rows of B. `marks` has an entry for each column and
// tells where the column was met last. Rows come in ascending order, so that it never needs to be cleared.

#include <algorithm>
#include <type_traits>

#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"
#include "graph/rings.hpp"
#include "platform/kernels/registry.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using family::graph::count;

template <class P, class I>
int row_lengths(count first, count last, const P* a_starts, const I* a_columns, const P* b_starts, const I* b_columns,
                P* c_starts, count* marks) {
  for (count row = first; row < last; ++row) {
    count length = 0;
    for (count k = a_starts[row]; k < a_starts[row + 1]; ++k) {
      const I through = a_columns[k];
      for (count j = b_starts[through]; j < b_starts[through + 1]; ++j) {
        const I column = b_columns[j];
        length += marks[column] != row;
        marks[column] = row;
      }
    }
    c_starts[row + 1] = static_cast<P>(length);
  }
  return 0;
}

// Sums of so many real products would lose digits.
constexpr count many_products = 4096;

// A row that has many entries in A is added up in double precision. Without memory for that it's left to others.
template <class P, class I, class V>
bool add_long_row(count row, const P* a_starts, const I* a_columns, const V* a, const P* b_starts, const I* b_columns,
                  const V* b, const P* c_starts, I* c_columns, float* c, count* marks) {
  const count start = c_starts[row], length = c_starts[row + 1] - start;
  const work_array<double> sums = make_work<double>(length);
  if (!sums) return false;
  std::fill_n(sums.get(), length, 0.0);
  count next = start;
  for (count k = a_starts[row]; k < a_starts[row + 1]; ++k) {
    const double factor = convert<float>(a[k]);
    for (count j = b_starts[a_columns[k]]; j < b_starts[a_columns[k] + 1]; ++j) {
      count& place = marks[b_columns[j]];
      if (place < start) {
        c_columns[next] = b_columns[j];
        place = next++;
      }
      sums[place - start] += factor * convert<float>(b[j]);
    }
  }
  std::copy_n(sums.get(), length, c + start);
  return true;
}

template <class T, class P, class I, class V>
int rows(count first, count last, const P* a_starts, const I* a_columns, const V* a, const P* b_starts, const I* b_columns,
         const V* b, const P* c_starts, I* c_columns, T* c, count* marks) {
  for (count row = first; row < last; ++row) {
    if constexpr (std::is_same_v<T, float>)
      if (a_starts[row + 1] - a_starts[row] > many_products &&
          add_long_row(row, a_starts, a_columns, a, b_starts, b_columns, b, c_starts, c_columns, c, marks))
        continue;
    const count start = c_starts[row];
    count next = start;
    for (count k = a_starts[row]; k < a_starts[row + 1]; ++k) {
      const I through = a_columns[k];
      const T factor = convert<T>(a[k]);
      for (count j = b_starts[through]; j < b_starts[through + 1]; ++j) {
        const I column = b_columns[j];
        const T product = wrapping_product(factor, convert<T>(b[j]));
        const count place = marks[column];
        if (place >= start) {
          c[place] = wrapping_sum(c[place], product);
        } else {
          marks[column] = next;
          c_columns[next] = column;
          c[next++] = product;
        }
      }
    }
  }
  return 0;
}

#define NUQ_LENGTHS(p, i, v) NUQ_KERNEL(nuq_graph_mxm_gus_phase1_def_##p##_##i##_##v, row_lengths<token::p, token::i>),
#define NUQ_ROWS(name, T, p, i, v) \
  NUQ_KERNEL(nuq_graph_mxm_gus_phase2_plus_times_##name##_def_##p##_##i##_##v, rows<T, token::p, token::i, token::v>),

const kernel_rows lengths = {NUQ_GRAPH_TUPLES(NUQ_LENGTHS)};
const kernel_rows rows_i32 = {NUQ_GRAPH_TUPLES(NUQ_ROWS, i32, std::int32_t)};
const kernel_rows rows_i64 = {NUQ_GRAPH_TUPLES(NUQ_ROWS, i64, std::int64_t)};
const kernel_rows rows_fp32 = {NUQ_GRAPH_TUPLES(NUQ_ROWS, fp32, float)};

}  // namespace
}  // namespace nuq::graph
