#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/records.hpp"

// The triangular solves behind handles: how they are called, and the ways that need no preparation.
namespace nuq {

template <class T, class I>
using trsv_function = int(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
                          const T* x, T* y);
template <class T, class I>
using trsm_function = int(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
                          int layout, const T* x, I columns, I ldx, T* y, I ldy);

template <class T, class I>
using trsv_procedure = procedure_of<trsv_function<T, I>, I>;
template <class T, class I>
using trsm_procedure = procedure_of<trsm_function<T, I>, I>;

template <class T, class I>
trsv_function<T, I> default_trsv;
template <class T, class I>
trsm_function<T, I> default_trsm;

// With what `optimize` keeps of both triangles.
template <class T, class I>
int solve_with_sweeps(const symgs_optimal_data<T, I>& data, int operation, const sparse_matrix_descriptor& of, T alpha,
                      const T* x, T* y);

}  // namespace nuq
