#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/records.hpp"

// The arguments of triangular solves behind handles. What `optimize` leaves in a hint's node takes those of the unprepared
// solve behind the node.
namespace nuq {

#define NUQ_SPARSE_ARGS_trsv(T, I) \
  int operation, T alpha, const ::nuq::sparse_matrix_handle<I>*handle, ::nuq::sparse_matrix_descriptor of, const T *x, T *y
#define NUQ_SPARSE_PASS_trsv operation, alpha, handle, of, x, y
#define NUQ_SPARSE_ARGS_default_trsv(T, I) \
  int operation, const ::nuq::sparse_matrix_handle<I>*handle, ::nuq::sparse_matrix_descriptor of, T alpha, const T *x, T *y
#define NUQ_SPARSE_PASS_default_trsv operation, handle, of, alpha, x, y
#define NUQ_SPARSE_ARGS_node_trsv(T, I) [[maybe_unused]] const ::nuq::hint_node<I>*node, NUQ_SPARSE_ARGS_default_trsv(T, I)

#define NUQ_SPARSE_ARGS_default_trsm(T, I)                                                                             \
  int operation, const ::nuq::sparse_matrix_handle<I>*handle, ::nuq::sparse_matrix_descriptor of, T alpha, int layout, \
      const T *x, I columns, I ldx, T *y, I ldy
#define NUQ_SPARSE_PASS_default_trsm operation, handle, of, alpha, layout, x, columns, ldx, y, ldy
#define NUQ_SPARSE_ARGS_node_trsm(T, I) [[maybe_unused]] const ::nuq::hint_node<I>*node, NUQ_SPARSE_ARGS_default_trsm(T, I)

template <class T, class I>
using trsv_procedure = int(NUQ_SPARSE_ARGS_node_trsv(T, I));
template <class T, class I>
using trsm_procedure = int(NUQ_SPARSE_ARGS_node_trsm(T, I));

// The ways that need no preparation.
template <class T, class I>
int default_trsv(NUQ_SPARSE_ARGS_default_trsv(T, I));
template <class T, class I>
int default_trsm(NUQ_SPARSE_ARGS_default_trsm(T, I));

// With what `optimize` keeps of both triangles.
template <class T, class I>
int solve_with_sweeps(const symgs_optimal_data<T, I>& data, int operation, const sparse_matrix_descriptor& of, T alpha,
                      const T* x, T* y);

}  // namespace nuq
