#pragma once

#include "blas/drivers.hpp"
#include "sparse_handle/eigen/routines.hpp"
#include "sparse_handle/make_handle.hpp"

// The public functions of handles by element type and index width.
namespace nuq::handles {

#define NUQ_HANDLE_FUNCTION(name)                                                                               \
  inline constexpr driver::family<nuq_sparse_s_##name##_i4, nuq_sparse_s_##name##_i8, nuq_sparse_d_##name##_i4, \
                                  nuq_sparse_d_##name##_i8>                                                     \
      name;
#define NUQ_UNTYPED_HANDLE_FUNCTION(name) inline constexpr driver::family<nuq_sparse_##name##_i4, nuq_sparse_##name##_i8> name;
NUQ_HANDLE_FUNCTION(mv)
NUQ_HANDLE_FUNCTION(mm)
NUQ_HANDLE_FUNCTION(add)
NUQ_HANDLE_FUNCTION(create_csr)
NUQ_HANDLE_FUNCTION(create_bsr)
NUQ_UNTYPED_HANDLE_FUNCTION(set_memory_hint)
NUQ_UNTYPED_HANDLE_FUNCTION(set_mv_hint)
NUQ_UNTYPED_HANDLE_FUNCTION(set_mm_hint)
NUQ_UNTYPED_HANDLE_FUNCTION(optimize)
NUQ_UNTYPED_HANDLE_FUNCTION(convert_csr)
NUQ_UNTYPED_HANDLE_FUNCTION(destroy)
#undef NUQ_HANDLE_FUNCTION
#undef NUQ_UNTYPED_HANDLE_FUNCTION

// A handle that a routine makes for itself.
template <class I>
struct destroy_handle {
  void operator()(sparse_matrix_handle<I>* handle) const { destroy(handle); }
};
template <class I>
using own = std::unique_ptr<sparse_matrix_handle<I>, destroy_handle<I>>;

// Leaves the caller's handle for one over the same arrays. What a call prepares for its own products stays there: others may be
// reading the caller's handle, and his products keep their last digits.
template <class T, class I>
int use_own(sparse_matrix_handle<I>*& matrix, own<I>& mine) {
  const storage_record<T, I>& a = *typed<T>(matrix)->storage;
  storage_arrays<T, I> arrays{held_array<I>::borrowed(a.starts.get()), held_array<I>::borrowed(a.separate_ends.get()),
                              held_array<I>::borrowed(a.indices.get()), held_array<T>::borrowed(a.values.get())};
  mine.reset(make_handle<T, I>(a, std::move(arrays)).release());
  if (!mine) return NUQ_SPARSE_NO_MEMORY;
  mine->memory_hint = matrix->memory_hint;
  matrix = mine.get();
  return NUQ_SPARSE_SUCCESS;
}

template <class I>
int to_rows(const sparse_matrix_handle<I>* source, int operation, own<I>& rows) {
  sparse_matrix_handle<I>* made = nullptr;
  const int status = convert_csr(source, operation, &made);
  rows.reset(made);
  return status;
}

// Leaves a handle of blocks for one with the same entries in rows.
template <class I>
int use_rows(sparse_matrix_handle<I>*& matrix, own<I>& rows) {
  if (matrix->format == storage_format::csr) return NUQ_SPARSE_SUCCESS;
  const int status = to_rows(matrix, NUQ_SPARSE_AS_IS, rows);
  if (status == NUQ_SPARSE_SUCCESS) matrix = rows.get();
  return status;
}

}  // namespace nuq::handles
