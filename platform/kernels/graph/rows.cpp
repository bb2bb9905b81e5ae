// Rows of a matrix times a dense vector. A row without entries leaves its element of y as it is.

#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"
#include "graph/rings.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::graph {
namespace {

using family::graph::count;

// With `unread` the element of x stands for the whole product and `values` is never dereferenced.
enum matrix_values { unread, read };
enum old_values { replaced, kept };

// The products [begin, end) of a row, at least one. Several sums side by side: each addition would wait for the one before.
template <class Ring, class Product>
typename Ring::result row_sum(count begin, count end, const Product& product) {
  using R = typename Ring::result;
  // Where one product is enough, the others aren't even computed.
  if constexpr (Ring::first_is_enough) return product(begin);
  constexpr int lanes = 8;
  count j = begin + 1;
  R sum = product(begin);
  // The lanes start with products, so no neutral element is needed. Of 20 products, number 0 goes
  // to `sum`, 1 to 8 fill the lanes, 9 to 16 are added to them, and 17 to 19 are left for the last
  // loop.
  if (end - begin > 2 * lanes) {
    R sums[lanes];
    for (int lane = 0; lane < lanes; ++lane) sums[lane] = product(j + lane);
    for (j += lanes; j + lanes <= end; j += lanes)
      for (int lane = 0; lane < lanes; ++lane) sums[lane] = Ring::add(sums[lane], product(j + lane));
    // This groups additions differently from the order of the row, so a floating-point sum may
    // round differently from a plain loop.
    for (int lane = 0; lane < lanes; ++lane) sum = Ring::add(sum, sums[lane]);
  }
  for (; j < end; ++j) sum = Ring::add(sum, product(j));
  return sum;
}

template <class Ring, matrix_values values_are, old_values old_values_are, class P, class I, class V>
count rows_times_vector(count first, count last, typename Ring::result* y, const V* x, const V* values, const P* starts,
                        const I* columns) {
  using R = typename Ring::result;
  const auto product = [&](count j) {
    const R element = convert<R>(x[columns[j]]);
    if constexpr (values_are == read)
      return Ring::product(convert<R>(values[j]), element);
    else
      return element;
  };
  // `columns` and `values` begin at the entry that starts[0] numbers. Starts of 100, 103, 103, 107
  // give the ranges 0 to 3, an empty one, and 3 to 7.
  const P base = starts[0];
  // Only the difference of `first` and `last` counts: y and `starts` already point to the first
  // row of the range.
  for (count row = 0; row < last - first; ++row) {
    const count begin = starts[row] - base, end = starts[row + 1] - base;
    // `row_sum` reads its first product unasked, so empty rows must not reach it.
    if (begin >= end) continue;
    const R sum = row_sum<Ring>(begin, end, product);
    y[row] = old_values_are == kept ? Ring::add(y[row], sum) : sum;
  }
  return 0;
}

#define NUQ_ROW(name, Ring, values, old, p, i, v) \
  NUQ_KERNEL(nuq_graph_mxv_##name##_def_##p##_##i##_##v, rows_times_vector<Ring, values, old, token::p, token::i, token::v>),
#define NUQ_ROWS(name, Ring, values, old) const kernel_rows name = {NUQ_GRAPH_TUPLES(NUQ_ROW, name, Ring, values, old)};

// Names with `nomatval` go with `unread`; a further `_plus` or `_min` at the end goes with `kept`
// and names the addition that joins the old y.
NUQ_ROWS(plus_times_fp32, plus_times<float>, read, replaced)
NUQ_ROWS(plus_times_fp32_nomatval, plus_times<float>, unread, replaced)
NUQ_ROWS(plus_times_fp32_plus, plus_times<float>, read, kept)
NUQ_ROWS(plus_times_fp32_nomatval_plus, plus_times<float>, unread, kept)
NUQ_ROWS(plus_times_i32, plus_times<std::int32_t>, read, replaced)
NUQ_ROWS(plus_times_i32_nomatval, plus_times<std::int32_t>, unread, replaced)
NUQ_ROWS(any_times_fp32, any_times<float>, read, replaced)
NUQ_ROWS(any_times_fp32_nomatval, any_times<float>, unread, replaced)
NUQ_ROWS(any_times_i32, any_times<std::int32_t>, read, replaced)
NUQ_ROWS(any_times_i32_nomatval, any_times<std::int32_t>, unread, replaced)
NUQ_ROWS(min_plus_i32, min_plus, read, replaced)
NUQ_ROWS(min_plus_i32_nomatval, min_plus, unread, replaced)
NUQ_ROWS(min_plus_i32_min, min_plus, read, kept)
NUQ_ROWS(min_plus_i32_nomatval_min, min_plus, unread, kept)

}  // namespace
}  // namespace nuq::graph
