/*
 * Copies a matrix, straight or transposed, into float or double and adds an integer offset to each
 * element on the way, with one overload for each pair of types in the header's list.
 */
#include "platform/kernels/blas/low_precision/widen.hpp"

#include <bit>

#include "platform/kernels/blas/copy.hpp"

namespace nuq {
namespace {

template <class T, class S>
T wide(S value) {
  // A bfloat16 is the upper half of a float: 0x3F80 moves up to 0x3F800000, which is 1.0.
  if constexpr (std::is_same_v<S, std::uint16_t>)
    return std::bit_cast<float>(std::uint32_t{value} << 16);
  else
    return static_cast<T>(value);
}

}  // namespace

#define NUQ_WIDEN(S, T)                                                                                                    \
  NUQ_PROCESSOR_CLONES void widen(bool transposed, index_t rows, index_t columns, const S* source, index_t ld, int offset, \
                                  T* target, index_t target_ld) {                                                          \
    const T added = static_cast<T>(offset);                                                                                \
    copy_converted(transposed, rows, columns, source, ld, target, target_ld, [=](S x) { return wide<T>(x) + added; });     \
  }
NUQ_FOR_EACH_WIDENING(NUQ_WIDEN)

}  // namespace nuq
