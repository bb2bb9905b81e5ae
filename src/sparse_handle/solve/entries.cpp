// The public triangular solves: checks, then a way that `optimize` has prepared, else the usual one.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/products/entry.hpp"
#include "sparse_handle/smooth/reuse.hpp"
#include "sparse_handle/solve/calls.hpp"

namespace nuq {
namespace {

// What is left once the arguments themselves are valid.
template <class T, class I>
int check_system(const typed_handle<T, I>& matrix, const sparse_matrix_descriptor& of) {
  // A general matrix names no triangle or diagonal to solve with.
  if (of.type == NUQ_SPARSE_GENERAL) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!matrix.coo && !matrix.storage) return NUQ_SPARSE_INTERNAL;
  if (matrix.rows != matrix.columns) return NUQ_SPARSE_INVALID;
  const bool has_unusual_blocks = matrix.format == storage_format::bsr && matrix.layout_base_xor != 0;
  return has_unusual_blocks ? NUQ_SPARSE_NOT_SUPPORTED : NUQ_SPARSE_SUCCESS;
}

}  // namespace

// The checks run in this order, and the first that fails gives the status; typed() is used only
// once check_call has accepted the handle and element type. After that, a way prepared for this
// operation and descriptor goes before the other two.
template <class T, class I>
int trsv(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T* y) {
  if (const int status = check_call<T>(handle, operation, of, x, y)) return status;
  if (const int status = check_system(*typed<T>(handle), of)) return status;
  if (const hint_node<I>* node = find_prepared(*handle, sv_hint, operation, of))
    return call_prepared<trsv_procedure<T, I>>(node, operation, handle, of, alpha, x, y);
  // This way isn't given alpha, so it serves only an alpha of exactly 1; with 2, say, the call
  // goes on to the default solve.
  if (alpha == T{1} && find_step(*handle, operation, of, true)) return sv_with_symgs_data(operation, handle, of, x, y);
  return default_trsv(operation, handle, of, alpha, x, y);
}

// Like trsv, but the shape of the dense matrices is checked too, before the system, and there is
// no way through the data of symgs.
template <class T, class I>
int trsm(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, int layout, const T* x,
         I columns, I ldx, T* y, I ldy) {
  if (const int status = check_call<T>(handle, operation, of, x, y)) return status;
  if (const int status = check_dense(layout, columns, ldx, ldy)) return status;
  if (const int status = check_system(*typed<T>(handle), of)) return status;
  // The layout is part of the search, unlike in trsv, as the solve depends on how the dense
  // matrices lie.
  if (const hint_node<I>* node = find_prepared(*handle, sm_hint, operation, of, layout))
    return call_prepared<trsm_procedure<T, I>>(node, operation, handle, of, alpha, layout, x, columns, ldx, y, ldy);
  return default_trsm(operation, handle, of, alpha, layout, x, columns, ldx, y, ldy);
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(trsv, trsv)
NUQ_SPARSE_EXPORT(trsm, trsm)
