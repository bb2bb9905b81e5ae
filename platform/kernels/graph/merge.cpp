// The outputs of several threads joined into one.

#include <algorithm>

#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"
#include "graph/rings.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::graph {
namespace {

using family::graph::count;

struct plus {
  template <class V>
  static V join(V a, V b) {
    if constexpr (std::is_same_v<V, bl>)
      return is_set(a) ? a : b;
    else
      return wrapping_sum(a, b);
  }
};
struct least {
  template <class V>
  static V join(V a, V b) {
    return std::min(a, b);
  }
};
// Zero: no thread had anything for this row, or nothing but zero.
struct any {
  template <class V>
  static V join(V a, V b) {
    return is_set(b) ? b : a;
  }
};

// Some rows at a time, so that y stays in the fastest cache while the buffers pass.
template <class Join, class V>
count merge(count first, count last, count rows, int buffers, const V* buffer, V* y) {
  constexpr count block = 2048;
  for (count start = first; start < last; start += block) {
    const count end = std::min(start + block, last);
    for (int b = 0; b < buffers; ++b) {
      const V* const from = buffer + b * rows;
      for (count row = start; row < end; ++row) y[row] = Join::join(y[row], from[row]);
    }
  }
  return 0;
}

#define NUQ_MERGE(name, Join, p, i, v) NUQ_KERNEL(nuq_graph_merge_##name##_def_##p##_##i##_##v, merge<Join, token::v>),

const kernel_rows rows = {NUQ_GRAPH_TUPLES(NUQ_MERGE, plus, plus) NUQ_GRAPH_TUPLES(NUQ_MERGE, any, any)
                              NUQ_GRAPH_TUPLES(NUQ_MERGE, min, least)};

}  // namespace
}  // namespace nuq::graph
