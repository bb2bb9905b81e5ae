#pragma once

#include "platform/kernels/sparse/symmetric_by_rows.hpp"

namespace nuq::sparse {

// y := y + alpha * A * x for some rows of the stored triangle. The diagonal mostly stands at the end next to it: taken from
// there first, it leaves a loop with a question that is nearly always answered alike.
template <bool upper, class T, class I>
[[gnu::noinline]] void multiply_symmetric_vector(csr_rows<T, I> a, symmetric_kind<T> kind, range rows, const T* x, T* y) {
  x -= a.base, y -= a.base;  // stored columns lead to their elements at once
  for (index_t i = rows.start; i < rows.end(); ++i) {
    index_t p = a.starts[i] - a.origin, end = a.ends[i] - a.origin;
    const I row = static_cast<I>(i + a.base);
    const T own = x[row], factor = times(kind.mirrored, own);
    T sum = i < kind.ones ? own : T{};
    const auto add_diagonal = [&](T value) {
      if (kind.has_diagonal) sum += times(with_imaginary_sign(value, kind.diagonal_sign), own);
    };
    if (p < end && a.columns[upper ? p : end - 1] == row) [[likely]]
      add_diagonal(a.values[upper ? p++ : --end]);
#pragma clang loop unroll(disable)
    for (; p < end; ++p) {
      const I column = a.columns[p];
      const T value = a.values[p];
      if (upper ? column <= row : column >= row) [[unlikely]] {
        if (column == row) add_diagonal(value);
        continue;
      }
      sum += times(with_imaginary_sign(value, kind.direct_sign), x[column]);
      y[column] += times(with_imaginary_sign(value, kind.mirrored_sign), factor);
    }
    y[row] += times(kind.direct, sum);
  }
}

}  // namespace nuq::sparse
