#pragma once

#include <nuq/sparse.h>

// Which codes a call accepts, and when two calls mean the same.
namespace nuq {

constexpr bool is_operation(int code) { return code >= NUQ_SPARSE_AS_IS && code <= NUQ_SPARSE_CONJUGATED; }
constexpr bool is_dense_layout(int code) { return code == NUQ_SPARSE_ROW_MAJOR || code == NUQ_SPARSE_COLUMN_MAJOR; }

// A general matrix has no use for the rest of the descriptor, a diagonal one none for the triangle: they may hold anything.
constexpr bool is_descriptor(const nuq_sparse_descriptor& of) {
  const bool triangle = of.fill >= NUQ_SPARSE_LOWER && of.fill <= NUQ_SPARSE_FULL;
  const bool diagonal = of.diagonal == NUQ_SPARSE_NON_UNIT || of.diagonal == NUQ_SPARSE_UNIT;
  switch (of.type) {
    case NUQ_SPARSE_GENERAL: return true;
    case NUQ_SPARSE_DIAGONAL:
    case NUQ_SPARSE_BLOCK_DIAGONAL: return diagonal;
    case NUQ_SPARSE_SYMMETRIC:
    case NUQ_SPARSE_HERMITIAN:
    case NUQ_SPARSE_TRIANGULAR:
    case NUQ_SPARSE_BLOCK_TRIANGULAR: return triangle && diagonal;
    default: return false;
  }
}

}  // namespace nuq
