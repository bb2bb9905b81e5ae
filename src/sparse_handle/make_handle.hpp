/*
 * Builds matrix handles from a shape and its arrays, or from a coordinate record. For the first
 * kind the storage record is made before the head and checked for null; for the second the head
 * comes first. Either way the caller gets a handle with its matrix in place, or null.
 */
#pragma once

#include "platform/core/services.h"
#include "sparse_handle/records.hpp"
#include "threading/processor.hpp"

// New records and handles. The arrays pass to them; when memory is short the answer is null and owned arrays are released.
namespace nuq {

inline int cpu_branch() {
  switch (nuq_serv_cpu_detect()) {
    case processor::avx: return 1;
    case processor::avx2: return 2;
    case processor::many_core: return 4;
    case processor::avx512:
    case processor::newest: return 3;
    default: return 0;
  }
}

template <class T, class I>
record_ptr<storage_record<T, I>> make_storage(const storage_shape<I>& shape, storage_arrays<T, I> arrays) {
  return make_record<storage_record<T, I>>(shape, std::move(arrays));
}

// A handle that still lacks its matrix.
template <class T, class I>
record_ptr<typed_handle<T, I>> make_head(const storage_shape<I>& shape) {
  // Only block storage combines its layout with the index base: equal values of the two give 0,
  // and other formats store 0 whatever their base.
  const bool blocks = shape.format == storage_format::bsr;
  return make_record<typed_handle<T, I>>(
      sparse_matrix_handle<I>{.value_type = value_type_of<T>,
                              .format = shape.format,
                              .one_based = shape.base != 0,
                              .cpu_branch = cpu_branch(),
                              .rows = shape.rows,
                              .columns = shape.columns,
                              .layout_base_xor = blocks ? shape.block_layout ^ shape.base : 0});
}

template <class T, class I>
record_ptr<typed_handle<T, I>> make_handle(record_ptr<storage_record<T, I>> matrix) {
  // A failed make_storage arrives here as null, so the overload below can pass its result on
  // unchecked.
  if (!matrix) return {};
  auto handle = make_head<T, I>(*matrix);
  if (handle) handle->storage = std::move(matrix);
  return handle;
}

template <class T, class I>
record_ptr<typed_handle<T, I>> make_handle(const storage_shape<I>& shape, storage_arrays<T, I> arrays) {
  return make_handle(make_storage(shape, std::move(arrays)));
}

template <class T, class I>
record_ptr<typed_handle<T, I>> make_handle(coo_record<T, I> matrix) {
  auto handle = make_head<T>(storage_shape<I>{storage_format::coo, matrix.rows, matrix.columns, matrix.base});
  if (handle) handle->coo = make_record<coo_record<T, I>>(std::move(matrix));
  // If the record could not be made, the finished head is dropped too, so a handle without its
  // matrix never leaves.
  if (!handle || !handle->coo) return {};
  return handle;
}

}  // namespace nuq
