#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/records.hpp"

// The arguments of smoothing steps behind handles. What `optimize` leaves in a hint's node takes the same: its first procedure
// is for steps alone, its second for steps with a product.
namespace nuq {

#define NUQ_SPARSE_ARGS_symgs(T, I)                                                                                         \
  [[maybe_unused]] int operation, const ::nuq::sparse_matrix_handle<I>*handle, ::nuq::sparse_matrix_descriptor of, T alpha, \
      const T *b, T *x
#define NUQ_SPARSE_PASS_symgs operation, handle, of, alpha, b, x
#define NUQ_SPARSE_ARGS_symgs_mv(T, I) NUQ_SPARSE_ARGS_symgs(T, I), T* y
#define NUQ_SPARSE_PASS_symgs_mv NUQ_SPARSE_PASS_symgs, y
#define NUQ_SPARSE_ARGS_lu_smoother(T, I)                                      \
  [[maybe_unused]] int operation, const ::nuq::sparse_matrix_handle<I>*handle, \
      [[maybe_unused]] ::nuq::sparse_matrix_descriptor of, const T *added, const T *inverses, T *x, const T *b
#define NUQ_SPARSE_PASS_lu_smoother operation, handle, of, added, inverses, x, b

template <class T, class I>
using symgs_procedure = int(NUQ_SPARSE_ARGS_symgs(T, I));
template <class T, class I>
using symgs_mv_procedure = int(NUQ_SPARSE_ARGS_symgs_mv(T, I));
template <class T, class I>
using lu_smoother_procedure = int(NUQ_SPARSE_ARGS_lu_smoother(T, I));

}  // namespace nuq
