#pragma once

#include "sparse_handle/records.hpp"

// The ways to run an announced product. Each is a plain product over a stored matrix, whatever the call asks for.
namespace nuq {

enum class way {
  none,                 // nothing is faster than the usual way
  rows,                 // of the matrix as it was given
  transposed,           // of its transpose, for a complex matrix perhaps with conjugated values
  general,              // of both triangles of a symmetric matrix, of which one is stored
  triangle,             // one triangle of blocks
  transposed_triangle,  // the other triangle of the transpose
  usual                 // the usual way, entered into the node
};

constexpr way way_of(hint_kind kind, storage_format format, int operation, const nuq_sparse_descriptor& of) {
  const bool as_is = operation == NUQ_SPARSE_AS_IS, non_unit = of.diagonal == NUQ_SPARSE_NON_UNIT;
  const bool blocks = format == storage_format::bsr;
  switch (of.type) {
    case NUQ_SPARSE_GENERAL: return as_is ? way::rows : way::transposed;
    case NUQ_SPARSE_SYMMETRIC:
      if (non_unit && operation != NUQ_SPARSE_CONJUGATED) return way::general;
      break;
    case NUQ_SPARSE_TRIANGULAR:
      if (blocks && kind == mv_hint && non_unit) return as_is ? way::triangle : way::transposed_triangle;
      break;
    case NUQ_SPARSE_BLOCK_TRIANGULAR:
      return blocks && kind == mv_hint ? (as_is ? way::triangle : way::transposed_triangle) : way::none;
    case NUQ_SPARSE_BLOCK_DIAGONAL: return way::none;
    default: break;
  }
  return kind == mm_hint && !blocks ? way::usual : way::none;
}

constexpr bool is_transposed(way how) { return how == way::transposed || how == way::transposed_triangle; }
constexpr bool is_triangle(way how) { return how == way::triangle || how == way::transposed_triangle; }
constexpr bool is_upper(int fill) { return fill != NUQ_SPARSE_LOWER; }

// The record that the product runs over; null if nobody has made it.
template <class T, class I>
storage_record<T, I>* record_for(const typed_handle<T, I>& handle, way how, int operation, int fill) {
  if (is_transposed(how)) return handle.transposed_for(operation).get();
  return how == way::general ? handle.general_for(NUQ_SPARSE_SYMMETRIC, fill).get() : handle.storage.get();
}

}  // namespace nuq
