#pragma once

#include "sparse_handle/products/calls.hpp"
#include "sparse_handle/solve/calls.hpp"

// What `optimize` keeps for Gauss-Seidel steps also serves products and triangular solves that nobody has announced.
namespace nuq {

// A prepared step that knows the matrix or, of a triangle, at least that; else null. A step for the whole matrix has both
// triangles as they are stored; others have only one of them so.
template <class I>
const hint_node<I>* find_step(const sparse_matrix_handle<I>& handle, int operation, const sparse_matrix_descriptor& of,
                              bool triangle) {
  const bool known = of.type == NUQ_SPARSE_SYMMETRIC || of.type == NUQ_SPARSE_TRIANGULAR;
  if (!known || of.diagonal != NUQ_SPARSE_NON_UNIT || operation != NUQ_SPARSE_AS_IS) return nullptr;
  for (const hint_node<I>* node = handle.hints[symgs_hint].get(); node; node = node->next.get())
    if (const int fill = node->descriptor.fill; node->procedure && (fill == of.fill || (triangle && fill == NUQ_SPARSE_FULL)))
      return node;
  return nullptr;
}

// Products have the forms that steps need: y := A * x, y := U * x and y := y + L * x, where U and L have the diagonal. A
// product with a symmetric matrix reads one triangle, whatever the other one holds, and a step for the whole matrix both.
constexpr bool adds_to_result(const sparse_matrix_descriptor& of) {
  return of.type == NUQ_SPARSE_TRIANGULAR && of.fill == NUQ_SPARSE_LOWER;
}
template <class T>
constexpr bool is_form_of_step(const sparse_matrix_descriptor& of, T alpha, T beta) {
  return alpha == T{1} && beta == (adds_to_result(of) ? T{1} : T{});
}
template <class I>
const hint_node<I>* find_step_for_product(const sparse_matrix_handle<I>& handle, int operation,
                                          const sparse_matrix_descriptor& of) {
  const bool triangle = of.type == NUQ_SPARSE_TRIANGULAR;
  const hint_node<I>* const step = find_step(handle, operation, of, triangle);
  return step && (triangle || step->both_triangles_are_equal) ? step : nullptr;
}

// For calls that the functions above have accepted. They take no scalars: a product has those of its form, a solve has 1.
template <class T, class I>
int mv_with_symgs_data(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T* y);
template <class T, class I>
int dotmv_with_symgs_data(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T* y,
                          T* d);
template <class T, class I>
int sv_with_symgs_data(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T* y);

}  // namespace nuq
