/*
 * Computes products, products with a dot result and triangular solves from the data of prepared
 * Gauss-Seidel steps. Each function searches the handle's hints for a step that fits the call,
 * takes the sweeps that belong to it and runs the product or solve on them. The caller should have
 * made the same search before; if it finds nothing here, the result is NUQ_SPARSE_INTERNAL.
 */
#include "sparse_handle/smooth/reuse.hpp"

#include "sparse_handle/exports.hpp"
#include "sparse_handle/smooth/known_product.hpp"
#include "sparse_handle/solve/prepare_sweeps.hpp"

namespace nuq {

template <class T, class I>
int mv_with_symgs_data(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T* y) {
  const hint_node<I>* const step = find_step_for_product(*handle, operation, of);
  if (!step) return NUQ_SPARSE_INTERNAL;
  // The sweeps are looked up by the fill of the step, which may be the whole matrix where the call
  // names a triangle. `of` still tells the product which part is wanted.
  const known_product<T, I> product(sweeps_of<T>(handle, step->descriptor.fill), of, x, y);
  if (!product) return NUQ_SPARSE_NO_MEMORY;
  product.multiply();
  return NUQ_SPARSE_SUCCESS;
}
// `*d` is written only on success.
template <class T, class I>
int dotmv_with_symgs_data(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T* y,
                          T* d) {
  const hint_node<I>* const step = find_step_for_product(*handle, operation, of);
  if (!step) return NUQ_SPARSE_INTERNAL;
  const known_product<T, I> product(sweeps_of<T>(handle, step->descriptor.fill), of, x, y);
  if (!product) return NUQ_SPARSE_NO_MEMORY;
  *d = product.multiply_with_dot();
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int sv_with_symgs_data(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T* y) {
  // `true` lets a step for the whole matrix serve a solve with one of its triangles.
  const hint_node<I>* const step = find_step(*handle, operation, of, true);
  if (!step) return NUQ_SPARSE_INTERNAL;
  return solve_with_sweeps(sweeps_of<T>(handle, step->descriptor.fill), operation, of, T{1}, x, y);
}

// In one call for all rows, where the slices have every entry.
template <class T, class I>
int sv_with_symgs_data_alone(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x,
                             T* y) {
  const hint_node<I>* const step = find_step(*handle, operation, of, true);
  if (!step) return NUQ_SPARSE_INTERNAL;
  const symgs_optimal_data<T, I>& a = sweeps_of<T>(handle, step->descriptor.fill);
  const bool upper = is_upper(of.fill);
  const sliced_triangle<T, I>& triangle = upper ? a.upper : a.lower;
  // Slices with `row_starts` don't hold every entry, so the general solve takes them. It also
  // takes the empty matrix, for which `from` would be negative in an upper solve.
  if (a.rows < 1 || triangle.row_starts) return solve_with_sweeps(a, operation, of, T{1}, x, y);
  const I slices = a.first_slice[a.graph.blocks];
  // The upper solve runs backward and gets x and the reciprocals from its last slice on: with 5
  // slices that is row 4 * `slice_height`.
  const index_t from = upper ? (index_t{slices} - 1) * slice_height : 0;
  const auto solve = upper ? sparse_kernel::sv_esb_bwd_ker0_1thr<T, I> : sparse_kernel::sv_esb_fwd_ker_n_1thr<T, I>;
  solve(slices, a.graph.first_row.get() + from, a.first_slice.get(), triangle.starts.get(), triangle.columns.get(),
        triangle.values.get(), x + from, y, a.reciprocal.get() + from);
  return NUQ_SPARSE_SUCCESS;
}

// The header only declares these templates, so other sources need them instantiated here for each
// type.
#define NUQ_INSTANTIATE(p, T, w, I)                                           \
  template decltype(mv_with_symgs_data<T, I>) mv_with_symgs_data<T, I>;       \
  template decltype(dotmv_with_symgs_data<T, I>) dotmv_with_symgs_data<T, I>; \
  template decltype(sv_with_symgs_data<T, I>) sv_with_symgs_data<T, I>;
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

}  // namespace nuq

// One function has nearly all names of an operation.
NUQ_SPARSE_EXPORT(mv_with_symgs_data, mv_with_symgs_data)
NUQ_SPARSE_EXPORT(mv_with_symgs_data_1thr, mv_with_symgs_data)
NUQ_SPARSE_EXPORT(dotmv_with_symgs_data, dotmv_with_symgs_data)
NUQ_SPARSE_EXPORT(dotmv_with_symgs_data_1thr, dotmv_with_symgs_data)
NUQ_SPARSE_EXPORT(sv_with_symgs_data, sv_with_symgs_data)
NUQ_SPARSE_EXPORT(sv_with_symgs_data_avx512, sv_with_symgs_data)
NUQ_SPARSE_EXPORT(sv_with_symgs_data_avx512_high_opt, sv_with_symgs_data)
NUQ_SPARSE_EXPORT(sv_with_symgs_data_avx512_1thr, sv_with_symgs_data_alone)
