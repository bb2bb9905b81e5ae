#include "platform/kernels/sparse/symmetric_vector.hpp"

#include "platform/kernels/sparse/side_by_side.hpp"

namespace nuq::sparse {
namespace {

// The diagonal mostly stands at the end next to the triangle: taken from there first, it leaves a loop with a question that is
// nearly always answered alike. The parts of complex numbers are multiplied together. The loop for several columns takes 1.4 to
// 1.8 times as long with a single one.
template <bool upper, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_triangle(csr_rows<T, I> a, symmetric_kind<T> kind, range rows, const T* x, T* y) {
  using one = side_by_side<T, 1>;
  using numbers = typename one::numbers;
  const auto* const values = reinterpret_cast<const real_of<T>(*)[one::parts]>(a.values);
  for (index_t i = rows.start; i < rows.start + rows.length; ++i) {
    index_t p = a.starts[i] - a.origin, end = a.ends[i] - a.origin;
    const I row = static_cast<I>(i + a.base);
    const numbers own = one::at(x + row);
    numbers factor = own, turned_factor{}, sum = i < kind.ones ? own : numbers{}, turned{};
    one::multiply(factor, kind.mirrored);
    if constexpr (is_complex<T>) one::add_turned(turned_factor, factor, kind.mirrored_sign);
    const auto add_diagonal = [&](const real_of<T>* value) {
      if (!kind.has_diagonal) return;
      sum += value[0] * own;
      if constexpr (is_complex<T>) one::add_turned(sum, own, value[1] * kind.diagonal_sign);
    };
    if (p < end && a.columns[upper ? p : end - 1] == row) [[likely]]
      add_diagonal(values[upper ? p++ : --end]);
#pragma clang loop unroll(disable)
    for (; p < end; ++p) {
      const I column = a.columns[p];
      if (upper ? column <= row : column >= row) [[unlikely]] {
        if (column == row) add_diagonal(values[p]);
        continue;
      }
      const numbers& from = one::at(x + column);
      numbers& to = one::at(y + column);
      sum += values[p][0] * from;
      if constexpr (is_complex<T>) {
        turned += values[p][1] * from;
        to += values[p][0] * factor + values[p][1] * turned_factor;
      } else {
        to += values[p][0] * factor;
      }
    }
    if constexpr (is_complex<T>) one::add_turned(sum, turned, kind.direct_sign);
    one::multiply(sum, kind.direct);
    one::at(y + row) += sum;
  }
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_SYMMETRIC_VECTOR(T, I)                                                                                         \
  void multiply_uncut(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, const T* x, T* y);               \
  NUQ_PROCESSOR_CLONES void multiply_uncut(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, const T* x, \
                                           T* y) {                                                                         \
    kind.upper ? multiply_triangle<true>(a, kind, rows, x, y) : multiply_triangle<false>(a, kind, rows, x, y);             \
  }                                                                                                                        \
  void multiply_symmetric_vector(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, const T* x, T* y) {   \
    multiply_uncut(a, kind, rows, x - a.base, y - a.base);                                                                 \
  }
NUQ_FOR_EACH_ROW_TYPE(NUQ_SYMMETRIC_VECTOR)

}  // namespace nuq::sparse
