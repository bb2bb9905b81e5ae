// The public products: checks, then a way that `optimize` has prepared, else the usual one.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/products/calls.hpp"
#include "sparse_handle/products/entry.hpp"
#include "sparse_handle/smooth/reuse.hpp"

namespace nuq {
namespace {

// Blocks by columns counted from 0, or by rows counted from 1.
template <class I>
bool has_unusual_blocks(const sparse_matrix_handle<I>& handle) {
  // The field is read for bsr handles only, so whatever it holds for another format can't turn a
  // call away.
  return handle.format == storage_format::bsr && handle.layout_base_xor != 0;
}

}  // namespace

// The checks run in order of cost to trust: nothing reads the handle before check_call has found
// it non-null and of element type T. Unlike dotmv and mm, this product doesn't turn unusual blocks
// away.
template <class T, class I>
int mv(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T beta, T* y) {
  if (const int status = check_call<T>(handle, operation, of, x, y)) return status;
  if (!is_meaningful(of, *handle)) return NUQ_SPARSE_INVALID;
  if (const hint_node<I>* node = find_prepared(*handle, mv_hint, operation, of))
    return call_prepared<mv_procedure<T, I>>(node, operation, alpha, handle, of, x, beta, y);
  // The callee gets neither alpha nor beta, so only calls whose scalars and descriptor pass
  // is_form_of_step may go this way.
  if (is_form_of_step(of, alpha, beta) && find_step_for_product(*handle, operation, of))
    return mv_with_symgs_data(operation, handle, of, x, y);
  return default_mv(operation, alpha, handle, of, x, beta, y);
}

template <class T, class I>
int dotmv(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T beta, T* y,
          T* d) {
  if (const int status = check_call<T>(handle, operation, of, x, y, d)) return status;
  if (has_unusual_blocks(*handle)) return NUQ_SPARSE_NOT_SUPPORTED;
  // The typed part can be dereferenced because check_call has already answered NUQ_SPARSE_INVALID
  // where typed gives null.
  const operand_sizes sizes = sizes_of(*typed<T>(handle), operation);
  // Sizes of 5 rows and 3 columns end here as invalid, while 3 rows and 5 columns pass.
  if (sizes.rows > sizes.columns || !is_meaningful(of, *handle)) return NUQ_SPARSE_INVALID;
  if (const hint_node<I>* node = find_prepared(*handle, dotmv_hint, operation, of))
    return call_prepared<dotmv_procedure<T, I>>(node, operation, alpha, handle, of, x, beta, y, d);
  if (is_form_of_step(of, alpha, beta) && find_step_for_product(*handle, operation, of))
    return dotmv_with_symgs_data(operation, handle, of, x, y, d);
  return default_dotmv(operation, alpha, handle, of, x, beta, y, d);
}

template <class T, class I>
int mm(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, int layout, const T* b, I n,
       I ldb, T beta, T* c, I ldc) {
  if (const int status = check_call<T>(handle, operation, of, b, c)) return status;
  // A call with n = 0 ends here as invalid, so the ways below see at least one column.
  if (const int status = check_dense(layout, n, ldb, ldc)) return status;
  if (has_unusual_blocks(*handle)) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!is_meaningful(of, *handle)) return NUQ_SPARSE_INVALID;
  // The layout is part of the match: a procedure prepared for one dense layout is passed over when
  // the call comes with the other.
  if (const hint_node<I>* node = find_prepared(*handle, mm_hint, operation, of, layout))
    return call_prepared<mm_procedure<T, I>>(node, operation, alpha, handle, of, layout, b, n, ldb, beta, c, ldc);
  return default_mm(operation, alpha, handle, of, layout, b, n, ldb, beta, c, ldc);
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(mv, mv)
NUQ_SPARSE_EXPORT(dotmv, dotmv)
NUQ_SPARSE_EXPORT(mm, mm)
