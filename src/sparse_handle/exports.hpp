#pragma once

#include <nuq/export.h>

#include "sparse_handle/records.hpp"
#include "threading/exported_function.hpp"

// Exported names from one template: NUQ_SPARSE_EXPORT(do_order, order) defines nuq_sparse_s_do_order_i4 to
// nuq_sparse_z_do_order_i8, which call nuq::order<T, I> and take what that takes.
#define NUQ_SPARSE_EXPORT_ONE(exported, ...)                    \
  extern "C" NUQ_VISIBLE decltype(::nuq::__VA_ARGS__) exported; \
  NUQ_EXPORT_AS(exported, ::nuq::__VA_ARGS__)
#define NUQ_SPARSE_EXPORT_WIDTHS(p, T, name, routine)                           \
  NUQ_SPARSE_EXPORT_ONE(nuq_sparse_##p##_##name##_i4, routine<T, std::int32_t>) \
  NUQ_SPARSE_EXPORT_ONE(nuq_sparse_##p##_##name##_i8, routine<T, std::int64_t>)
#define NUQ_SPARSE_EXPORT(name, routine)                    \
  NUQ_SPARSE_EXPORT_WIDTHS(s, float, name, routine)         \
  NUQ_SPARSE_EXPORT_WIDTHS(d, double, name, routine)        \
  NUQ_SPARSE_EXPORT_WIDTHS(c, ::nuq::cfloat, name, routine) \
  NUQ_SPARSE_EXPORT_WIDTHS(z, ::nuq::cdouble, name, routine)

// The names without a type's letter take handles of every type: they call nuq::routine<I>.
#define NUQ_SPARSE_EXPORT_UNTYPED(name, routine)                       \
  NUQ_SPARSE_EXPORT_ONE(nuq_sparse_##name##_i4, routine<std::int32_t>) \
  NUQ_SPARSE_EXPORT_ONE(nuq_sparse_##name##_i8, routine<std::int64_t>)

namespace nuq {

// New packed arrays become the caller's, who releases them; after a failure they are null.
template <class T, class I>
void hand_over(storage_arrays<T, I> arrays, I** starts, I** columns, T** values) {
  *starts = arrays.starts.release();
  *columns = arrays.indices.release();
  *values = arrays.values.release();
}

}  // namespace nuq
