// Steps of the block LU smoother. With A the matrix, and one block a row in D and E:
//   r := b - A * x + D * x
//   z := E * (r - L * z)          row by row, L the blocks left of the diagonal
//   z := z - E * U * z            from the last row up, U the blocks right of it
//   x := x + z
// With D = 0 and E the inverse diagonal blocks that is a symmetric block Gauss-Seidel step.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/products/drivers.hpp"
#include "sparse_handle/products/entry.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/smooth/calls.hpp"
#include "threading/local_threads.hpp"

namespace nuq {

template <class T, class I>
int lu_smoother_step(const storage_record<T, I>* matrix, const T* added, const T* inverses, T* x, const T* b) {
  const storage_record<T, I>& a = *matrix;
  if (a.rows > a.columns) return NUQ_SPARSE_INVALID;  // these rows have no unknowns
  if (!a.is_packed() || a.lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  const index_t length = index_t{a.rows} * a.block_size;
  const work_array<T> rest = make_work<T>(length), correction = make_work<T>(length);
  if (!rest || !correction) return NUQ_SPARSE_NO_MEMORY;

  // The kernels take the first row's start for the index base. It is another number where a handle stands on the later rows of
  // a larger matrix.
  const index_t before = index_t{a.starts[0]} - a.base;
  const T* const values = a.values.get() + before * a.block_elements();
  const I *const indices = a.indices.get() + before, *starts = a.starts.get();
  work_array<I> starts_from_base;
  if (before != 0) {
    starts_from_base = make_work<I>(a.rows + 1);
    if (!starts_from_base) return NUQ_SPARSE_NO_MEMORY;
    for (index_t row = 0; row <= a.rows; ++row) starts_from_base[row] = static_cast<I>(starts[row] - before);
    starts = starts_from_base.get();
  }

  // A team that has helped waits beside the sweeps, which run on one thread, and slows them down: only where the matrix comes
  // from memory it saves more than that.
  constexpr double far_matrix = 1e8;
  const bool pays = product_bytes<T, I>(a.entries(), a.block_elements(), 0) > far_matrix;
  {
    const local_threads team(pays ? nuq_serv_get_max_threads() : 1);
    xbsr_ng_n_mv<T, I>(a.rows, a.columns, a.block_size, starts, indices, values, x, rest.get(), nullptr, a.base, a.block_layout,
                       T{-1}, T{});
  }
  sparse_kernel::block_diag_mv_ker<T, I>(0, a.rows, a.block_size, added, x, b, rest.get());
  sparse_kernel::bsr_ng_lu_smoother_lower_solve_def<T, I>(0, a.rows, inverses, a.block_size, a.block_layout, values, starts,
                                                          indices, rest.get(), correction.get());
  return sparse_kernel::bsr_ng_lu_smoother_upper_solve_def<T, I>(0, a.rows, a.columns, inverses, a.block_size, a.block_layout,
                                                                 values, starts, indices, correction.get(), x);
}

template <class T, class I>
int default_lu_smoother(int, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor, const T* added, const T* inverses,
                        T* x, const T* b) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix) return NUQ_SPARSE_INVALID;
  if (!matrix->storage) return NUQ_SPARSE_INTERNAL;
  return lu_smoother_step<T, I>(matrix->storage.get(), added, inverses, x, b);
}

template <class T, class I>
int lu_smoother(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* added,
                const T* inverses, T* x, const T* b) {
  if (!handle || !x || !b) return NUQ_SPARSE_MISSING;
  if (!added || !inverses || operation != NUQ_SPARSE_AS_IS || of.type != NUQ_SPARSE_GENERAL) return NUQ_SPARSE_NOT_SUPPORTED;
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix) return NUQ_SPARSE_INVALID;
  if (is_complex<T> || handle->format != storage_format::bsr) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!matrix->storage) return NUQ_SPARSE_INTERNAL;
  if (matrix->storage->base != 0 || matrix->storage->block_layout != 0) return NUQ_SPARSE_NOT_SUPPORTED;
  const bool may_be_prepared = matrix->storage->block_size == 4;
  if (const hint_node<I>* node = may_be_prepared ? find_prepared(*handle, lu_smoother_hint, operation, of) : nullptr)
    return reinterpret_cast<lu_smoother_procedure<T, I>*>(node->procedure)(operation, handle, of, added, inverses, x, b);
  return default_lu_smoother(operation, handle, of, added, inverses, x, b);
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(lu_smoother, lu_smoother)
NUQ_SPARSE_EXPORT(default_lu_smoother_procedure, default_lu_smoother)
NUQ_SPARSE_EXPORT(bsr__g_n_lu_smoother_def, lu_smoother_step)
