#pragma once

#include <nuq/export.h>

#include "sparse_handle/records.hpp"

// Exported names from one template: NUQ_SPARSE_EXPORT(do_order, handle, order) defines nuq_sparse_s_do_order_i4 to
// nuq_sparse_z_do_order_i8, which call nuq::order<T, I>. `arguments` names a list of parameters; lists that only one file needs
// stand in that file.
#define NUQ_SPARSE_ARGS_handle(T, I) ::nuq::sparse_matrix_handle<I>* handle
#define NUQ_SPARSE_PASS_handle handle
#define NUQ_SPARSE_ARGS_handle_operation(T, I) ::nuq::sparse_matrix_handle<I>*handle, int operation
#define NUQ_SPARSE_PASS_handle_operation handle, operation

#define NUQ_SPARSE_EXPORT_ONE(p, T, w, I, name, arguments, routine)                            \
  extern "C" NUQ_VISIBLE auto nuq_sparse_##p##_##name##_##w(NUQ_SPARSE_ARGS_##arguments(T, I)) \
      ->decltype(::nuq::routine<T, I>(NUQ_SPARSE_PASS_##arguments)) {                          \
    return ::nuq::routine<T, I>(NUQ_SPARSE_PASS_##arguments);                                  \
  }
#define NUQ_SPARSE_EXPORT_WIDTHS(p, T, name, arguments, routine)          \
  NUQ_SPARSE_EXPORT_ONE(p, T, i4, std::int32_t, name, arguments, routine) \
  NUQ_SPARSE_EXPORT_ONE(p, T, i8, std::int64_t, name, arguments, routine)
#define NUQ_SPARSE_EXPORT(name, arguments, routine)                    \
  NUQ_SPARSE_EXPORT_WIDTHS(s, float, name, arguments, routine)         \
  NUQ_SPARSE_EXPORT_WIDTHS(d, double, name, arguments, routine)        \
  NUQ_SPARSE_EXPORT_WIDTHS(c, ::nuq::cfloat, name, arguments, routine) \
  NUQ_SPARSE_EXPORT_WIDTHS(z, ::nuq::cdouble, name, arguments, routine)

// The names without a type's letter take handles of every type: they call nuq::routine<I>.
#define NUQ_SPARSE_EXPORT_UNTYPED_ONE(w, I, name, arguments, routine)                        \
  extern "C" NUQ_VISIBLE int nuq_sparse_##name##_##w(NUQ_SPARSE_ARGS_##arguments(void, I)) { \
    return ::nuq::routine<I>(NUQ_SPARSE_PASS_##arguments);                                   \
  }
#define NUQ_SPARSE_EXPORT_UNTYPED(name, arguments, routine)                 \
  NUQ_SPARSE_EXPORT_UNTYPED_ONE(i4, std::int32_t, name, arguments, routine) \
  NUQ_SPARSE_EXPORT_UNTYPED_ONE(i8, std::int64_t, name, arguments, routine)

// New packed arrays for the caller, which he releases; null ones after a failure.
#define NUQ_SPARSE_ARGS_new_arrays(T, I) const ::nuq::sparse_matrix_handle<I>*handle, I **starts, I **columns, T **values
#define NUQ_SPARSE_PASS_new_arrays handle, starts, columns, values

// A new handle in blocks; each routine reads what it needs of these.
#define NUQ_SPARSE_ARGS_new_blocks(T, I)                                                      \
  const ::nuq::sparse_matrix_handle<I>*handle, I block_size, int block_layout, int operation, \
      ::nuq::sparse_matrix_handle<I>**created
#define NUQ_SPARSE_PASS_new_blocks handle, block_size, block_layout, operation, created

namespace nuq {

template <class T, class I>
void hand_over(storage_arrays<T, I> arrays, I** starts, I** columns, T** values) {
  *starts = arrays.starts.release();
  *columns = arrays.indices.release();
  *values = arrays.values.release();
}

}  // namespace nuq
