#pragma once

#include "sparse_handle/codes.hpp"
#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/records.hpp"

// What every operation on a handle does first: it checks its arguments, then looks for a way that `optimize` has prepared.
namespace nuq {

// The first failing check decides: pointers, then codes. A handle of another element type is an invalid argument.
template <class T, class I, class... Arrays>
int check_call(const sparse_matrix_handle<I>* handle, int operation, const sparse_matrix_descriptor& descriptor,
               const Arrays*... arrays) {
  if (!handle || !(arrays && ...)) return NUQ_SPARSE_MISSING;
  if (!is_operation(operation) || !is_descriptor(descriptor) || !typed<T>(handle)) return NUQ_SPARSE_INVALID;
  return NUQ_SPARSE_SUCCESS;
}

// Two dense matrices of one layout.
template <class I>
int check_dense(int layout, I columns, I ldb, I ldc) {
  return is_dense_layout(layout) && columns > 0 && ldb >= 0 && ldc >= 0 ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INVALID;
}

// Hints announce a descriptor as the caller wrote it; fields that the matrix type has no use for don't count.
constexpr bool same_matrix(const sparse_matrix_descriptor& a, const sparse_matrix_descriptor& b) {
  if (a.type != b.type) return false;
  switch (a.type) {
    case NUQ_SPARSE_GENERAL:
    case NUQ_SPARSE_BLOCK_DIAGONAL: return true;
    case NUQ_SPARSE_DIAGONAL: return a.diagonal == b.diagonal;
    case NUQ_SPARSE_BLOCK_TRIANGULAR: return a.fill == b.fill;
    default: return a.fill == b.fill && a.diagonal == b.diagonal;
  }
}

// The first hint that fits the call and for which `optimize` has left a procedure, or null. Only operations on dense matrices
// have a layout.
template <class I>
const hint_node<I>* find_prepared(const sparse_matrix_handle<I>& handle, hint_kind kind, int operation,
                                  const sparse_matrix_descriptor& descriptor, int dense_layout = 0) {
  for (const hint_node<I>* node = handle.hints[kind].get(); node; node = node->next.get())
    if (node->procedure && node->operation == operation && node->dense_layout == dense_layout &&
        same_matrix(node->descriptor, descriptor))
      return node;
  return nullptr;
}

// Calls what an inspector has left in the node; `Procedure` is the function type on which the two agree.
template <class Procedure, class I, class... Arguments>
int call_prepared(const hint_node<I>* node, Arguments... arguments) {
  return reinterpret_cast<Procedure*>(node->procedure)(node, arguments...);
}

}  // namespace nuq
