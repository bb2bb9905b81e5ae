#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/records.hpp"

// Smoothing steps behind handles. What `optimize` leaves in a hint's node is called like the steps themselves: its first
// procedure is for steps alone, its second for steps with a product.
namespace nuq {

template <class T, class I>
using symgs_procedure = int(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
                            const T* b, T* x);
template <class T, class I>
using symgs_mv_procedure = int(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
                               const T* b, T* x, T* y);
template <class T, class I>
using lu_smoother_procedure = int(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of,
                                  const T* added, const T* inverses, T* x, const T* b);

}  // namespace nuq
