// Symmetric Gauss-Seidel steps, alone or with the product that a caller needs next.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/products/entry.hpp"
#include "sparse_handle/smooth/calls.hpp"

namespace nuq {
namespace {

// What no step serves is refused before anything is looked at.
template <class T, class I, class... Vectors>
int check_step(const sparse_matrix_handle<I>* handle, int operation, const sparse_matrix_descriptor& of,
               const Vectors*... vectors) {
  // The operation is tested even before the handle: a null handle with a transposed operation
  // gives NUQ_SPARSE_NOT_SUPPORTED, not NUQ_SPARSE_MISSING.
  if (operation != NUQ_SPARSE_AS_IS) return NUQ_SPARSE_NOT_SUPPORTED;
  // One null vector is enough to refuse the call. This must precede the next line, which reads the
  // handle.
  if (!handle || !(vectors && ...)) return NUQ_SPARSE_MISSING;
  if (handle->format != storage_format::csr) return NUQ_SPARSE_NOT_SUPPORTED;
  return check_call<T>(handle, operation, of, vectors...);
}

// Demands a square matrix of value type T, with storage and with values. The default procedures
// rely on it when they follow the typed handle and its storage without further tests.
template <class T, class I>
int check_matrix(const sparse_matrix_handle<I>* handle) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || matrix->rows != matrix->columns) return NUQ_SPARSE_INVALID;
  if (!matrix->storage) return NUQ_SPARSE_INTERNAL;
  return matrix->storage->lacks_values() ? NUQ_SPARSE_NOT_SUPPORTED : NUQ_SPARSE_SUCCESS;
}

}  // namespace

template <class T, class I>
int default_symgs(int, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha, const T* b, T* x) {
  if (const int status = check_matrix<T>(handle)) return status;
  const storage_record<T, I>& a = *typed<T>(handle)->storage;
  // Starts and ends go in apart, so the rows need not follow each other without gaps.
  return sparse_kernel::csr__g_n_symgs_def<T, I>(a.rows, a.base, a.values.get(), a.starts.get(), a.ends(), a.indices.get(), b,
                                                 x, of, alpha);
}
template <class T, class I>
int default_symgs_mv(int, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha, const T* b, T* x, T* y) {
  if (const int status = check_matrix<T>(handle)) return status;
  const storage_record<T, I>& a = *typed<T>(handle)->storage;
  return sparse_kernel::csr__g_n_symgs_mv_def<T, I>(a.rows, a.base, a.values.get(), a.starts.get(), a.ends(), a.indices.get(),
                                                    b, x, y, of, alpha);
}

// Checks the arguments, then prefers what `optimize` has prepared. `check_matrix` runs on the
// default way only.
template <class T, class I>
int symgs(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha, const T* b, T* x) {
  if (const int status = check_step<T>(handle, operation, of, b, x)) return status;
  // The cast must name the type of the function that `inspect_csr_symgs` stored, with the same T
  // and I; a call through another type is undefined.
  if (const hint_node<I>* node = find_prepared(*handle, symgs_hint, operation, of))
    return reinterpret_cast<symgs_procedure<T, I>*>(node->procedure)(operation, handle, of, alpha, b, x);
  return default_symgs(operation, handle, of, alpha, b, x);
}
template <class T, class I>
int symgs_mv(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha, const T* b, T* x,
             T* y) {
  if (const int status = check_step<T>(handle, operation, of, b, x, y)) return status;
  // The search is the same as for the plain step, but the call goes to `second_procedure`, which
  // `inspect_csr_symgs` sets along with the first.
  if (const hint_node<I>* node = find_prepared(*handle, symgs_hint, operation, of))
    return reinterpret_cast<symgs_mv_procedure<T, I>*>(node->second_procedure)(operation, handle, of, alpha, b, x, y);
  return default_symgs_mv(operation, handle, of, alpha, b, x, y);
}

}  // namespace nuq

// The default names lead past `check_step`: there `check_matrix` alone stands before the kernel.
NUQ_SPARSE_EXPORT(symgs, symgs)
NUQ_SPARSE_EXPORT(symgs_mv, symgs_mv)
NUQ_SPARSE_EXPORT(default_symgs_procedure, default_symgs)
NUQ_SPARSE_EXPORT(default_symgs_mv_procedure, default_symgs_mv)
