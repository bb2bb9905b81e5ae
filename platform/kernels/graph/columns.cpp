// Columns of a matrix times a dense vector, added to the output of one thread.

#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"
#include "graph/rings.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::graph {
namespace {

using family::graph::count;

// Walks each column's entries and adds its element of x, combined with the matrix value if that is
// read, to the sum at the entry's row. Sums are read and written back without locks or atomics, so
// threads that run at once need a y each. The ring decides how to add and multiply, and the tables
// at the end make kernels for each ring with matrix values and without.
enum matrix_values { unread, read };

template <class Ring, matrix_values values_are, class P, class I, class V>
count columns_times_vector(count first, count last, typename Ring::result* y, const V* x, const V* values, const P* starts,
                           const I* rows) {
  using R = typename Ring::result;
  // Rows and values begin at the first column's entries, while starts may count from an earlier
  // one: with starts 100, 103, 107 the second column has entries 3 to 6.
  const P base = starts[0];
  for (count column = 0; column < last - first; ++column) {
    const R element = convert<R>(x[column]);
    if (!Ring::contributes(element)) continue;
    // Just fits in one of the lines from which processors fetch code.
    [[clang::code_align(64)]] for (count j = starts[column] - base; j < starts[column + 1] - base; ++j) {
      R& sum = y[rows[j]];
      // Unread values are never touched, so their address may be null.
      if constexpr (values_are == read)
        sum = Ring::add(sum, Ring::product(convert<R>(values[j]), element));
      else
        sum = Ring::add(sum, element);
    }
  }
  return 0;
}

#define NUQ_COLUMN(name, Ring, values, p, i, v) \
  NUQ_KERNEL(nuq_graph_mxv_csc_##name##_def_##p##_##i##_##v, columns_times_vector<Ring, values, token::p, token::i, token::v>),
#define NUQ_COLUMNS(name, Ring, values) const kernel_rows name = {NUQ_GRAPH_TUPLES(NUQ_COLUMN, name, Ring, values)};

NUQ_COLUMNS(plus_times_fp32, plus_times<float>, read)
NUQ_COLUMNS(plus_times_fp32_nomatval, plus_times<float>, unread)
NUQ_COLUMNS(plus_times_i32, plus_times<std::int32_t>, read)
NUQ_COLUMNS(plus_times_i32_nomatval, plus_times<std::int32_t>, unread)
NUQ_COLUMNS(any_times_fp32, any_times<float>, read)
NUQ_COLUMNS(any_times_fp32_nomatval, any_times<float>, unread)
NUQ_COLUMNS(any_times_i32, any_times<std::int32_t>, read)
NUQ_COLUMNS(any_times_i32_nomatval, any_times<std::int32_t>, unread)
NUQ_COLUMNS(min_plus_i32, min_plus, read)
NUQ_COLUMNS(min_plus_i32_nomatval, min_plus, unread)

}  // namespace
}  // namespace nuq::graph
