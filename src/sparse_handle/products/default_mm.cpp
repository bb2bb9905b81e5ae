// Products with dense matrices that nothing has been prepared for.

#include "sparse_handle/products/calls.hpp"
#include "sparse_handle/products/drivers.hpp"

namespace nuq {

template <class T, class I>
int default_mm(NUQ_SPARSE_ARGS_mm(T, I)) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !is_meaningful(of, *handle)) return NUQ_SPARSE_INVALID;
  if (matrix->coo) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!matrix->storage) return NUQ_SPARSE_INTERNAL;
  const storage_record<T, I>& a = *matrix->storage;
  if (a.lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  const bool by_rows = layout == NUQ_SPARSE_ROW_MAJOR;
  if (of.type == NUQ_SPARSE_GENERAL && operation == NUQ_SPARSE_AS_IS && a.is_packed()) {
    if (a.format == storage_format::csr)
      return (by_rows ? csr_ng_n_mm_c<T, I> : csr_ng_n_mm_f<T, I>)(a.rows, a.columns, n, a.values.get(), a.indices.get(),
                                                                   a.starts.get(), a.ends(), b, ldb, c, ldc, a.base, nullptr,
                                                                   alpha, beta);
    if (a.format == storage_format::bsr)
      return bsr_ng_n_mm<T, I>(a.rows, a.columns, n, a.block_size, a.block_layout, a.starts.get(), a.indices.get(),
                               a.values.get(), !by_rows, b, ldb, c, ldc, nullptr, a.base, alpha, beta);
  }
  return NUQ_SPARSE_NOT_SUPPORTED;
}

template <class T, class I>
int default_csr_mm(NUQ_SPARSE_ARGS_node_mm(T, I)) {
  return default_mm(NUQ_SPARSE_PASS_mm);
}

#define NUQ_INSTANTIATE(p, T, w, I)                        \
  template int default_mm<T, I>(NUQ_SPARSE_ARGS_mm(T, I)); \
  template int default_csr_mm<T, I>(NUQ_SPARSE_ARGS_node_mm(T, I));
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

}  // namespace nuq

NUQ_SPARSE_EXPORT(default_mm_procedure, mm, default_mm)
NUQ_SPARSE_EXPORT(default_csr_mm, node_mm, default_csr_mm)
