#pragma once

#include "blas/gemm/engine/records.hpp"
#include "platform/kernels/blas/engine/panels.hpp"
#include "platform/kernels/blas/products.hpp"

// The operands of a product as its kernels read them.
namespace nuq {

template <class T>
T* first_of(const blas_matrix& view) {
  return reinterpret_cast<T*>(view.base);
}

// A view built without a letter tells by its address function alone how it is stored. The function itself can't be compared:
// every library has a copy of its own.
inline char letter_of(const blas_matrix& view) {
  if (view.flags & flag_notrans) return 'N';
  if (view.flags & flag_trans) return 'T';
  if (view.flags & flag_conjtrans) return 'C';
  const bool down_the_column = view.at(1, 0) - view.at(0, 0) == view.element_size;
  // With one element between two columns, both functions give the same addresses.
  return down_the_column && (view.ld > 1 || view.rows <= 1) ? 'N' : 'T';
}

template <class T>
factor<T> factor_of(const blas_matrix& view) {
  return {first_of<T>(view), std::max<index_t>(view.ld, 1), letter_of(view)};
}

// Rows of op(A) are the columns of its panel.
template <class T>
factor<T> packed_a_factor(const blas_matrix& packed) {
  return {panel_at<T>(packed), panel_ld(packed), 'T'};
}
template <class T>
factor<T> packed_b_factor(const blas_matrix& packed) {
  return {panel_at<T>(packed), panel_ld(packed), 'N'};
}

}  // namespace nuq
