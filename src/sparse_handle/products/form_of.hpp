#pragma once

#include "sparse_blas/form.hpp"
#include "sparse_handle/descriptor.hpp"

namespace nuq {

// A call's operation and descriptor as the letters of a classic kernel, which then works on the stored lines. Lines that are
// columns hold the transposed matrix: the operation and the triangle change sides.
constexpr form form_of(int operation, const sparse_matrix_descriptor& of, bool lines_are_columns) {
  const bool conjugated = operation == NUQ_SPARSE_CONJUGATED, transposed = (operation != NUQ_SPARSE_AS_IS) != lines_are_columns;
  form f{.upper = (of.fill != NUQ_SPARSE_LOWER) != lines_are_columns, .unit = of.diagonal == NUQ_SPARSE_UNIT};
  switch (of.type) {
    case NUQ_SPARSE_SYMMETRIC:
    case NUQ_SPARSE_DIAGONAL:
    case NUQ_SPARSE_BLOCK_DIAGONAL:
      f.kind = of.type == NUQ_SPARSE_SYMMETRIC ? 's' : 'd';
      f.operation = conjugated ? 's' : 'n';
      break;
    case NUQ_SPARSE_HERMITIAN:  // transposed and conjugated, it's the same matrix
      f.kind = 'h';
      f.operation = (operation == NUQ_SPARSE_TRANSPOSED) != lines_are_columns ? 't' : 'n';
      break;
    default:
      f.kind = of.type == NUQ_SPARSE_GENERAL ? 'g' : 't';
      f.unit = f.unit && f.kind == 't';
      f.operation = transposed ? (conjugated ? 'c' : 't') : (conjugated ? 's' : 'n');
  }
  return f;
}

}  // namespace nuq
