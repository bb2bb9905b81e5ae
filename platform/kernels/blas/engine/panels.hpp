#pragma once

#include <algorithm>

#include "blas/gemm/engine/records.hpp"
#include "blas/kernels/families.hpp"

// Packed panels lie in strips, as the tiles of C need them, in general products and in those with a triangle on the left. All
// others are plain column-major matrices: column j is row j of op(A), or column j of op(B), as deep as the panel, and their
// products are ordinary ones. Either way a panel's part from column j on starts j * ld elements behind its base, where j is a
// multiple of the kernel's granule.
namespace nuq {

inline constexpr int pack_for_later = 2;  // kernel_map::mode

enum panel_layout : index_t { panels_in_columns = 0, panels_in_strips = 1 };  // kernel_map::panels

// Narrow elements stay as they are until they are multiplied. B's are as wide as A's.
template <class T>
using panel_element = typename elements<T>::a;

// Panels that were packed for later products carry no leading dimension: each is as long as it is deep.
inline index_t panel_ld(const blas_matrix& packed) { return std::max<index_t>(packed.ld ? packed.ld : packed.rows, 1); }

template <class E>
E* panel_at(const blas_matrix& packed, index_t row = 0, index_t column = 0) {
  return reinterpret_cast<E*>(packed.base) + row + column * panel_ld(packed);
}

}  // namespace nuq
