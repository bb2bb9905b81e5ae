/*
 * Adds offsets to the records of an ordinary product. The operand functions build each matrix as
 * for gemm_call, then attach its offsets and a function that finds the one for an element;
 * params_of puts the same pointers into the parameters. The offsets stay the caller's and must
 * outlive the records.
 */
#pragma once

#include "blas/low_precision/call.hpp"

// What the engine and its kernels read of a low-precision call: the same records as those of any product, with the offsets.
namespace nuq {

inline char* offset_of_all(index_t, index_t, const blas_matrix* m) { return m->offsets; }
// The step is the size of m's elements, so offsets must be as wide as these: with 4 bytes, that of
// column 3 lies 12 bytes on.
inline char* offset_of_column(index_t, index_t column, const blas_matrix* m) { return m->offsets + column * m->element_size; }
inline char* offset_of_row(index_t row, index_t, const blas_matrix* m) { return m->offsets + row * m->element_size; }

template <class Offset>
blas_matrix with_offsets(blas_matrix m, const Offset* offsets, blas_matrix::address_fn address) {
  m.offsets = reinterpret_cast<char*>(const_cast<Offset*>(offsets));
  m.offset_address = address;
  return m;
}

// A row of offsets holds one for each column of C, so offset_by_row looks up by column, and
// offset_by_column by row.
inline blas_matrix::address_fn offset_address(offset_kind kind) {
  switch (kind) {
    case offset_by_row: return offset_of_column;
    case offset_by_column: return offset_of_row;
    default: return offset_of_all;
  }
}

template <class T>
gemm_params<T> params_of(const low_precision_call<T>& g) {
  gemm_params<T> params{};
  params.transa = g.transa;
  params.transb = g.transb;
  params.offset = g.offsetc;
  params.alpha = *g.alpha;
  params.beta = *g.beta;
  params.side_code = params.uplo_code = params.diag_code = 2;
  params.transa_code = transposition_code(g.transa);
  params.transb_code = transposition_code(g.transb);
  params.offset_code = g.offset();
  params.operation = op_general;
  params.ao = g.ao;
  params.bo = g.bo;
  params.co = reinterpret_cast<const std::int32_t*>(g.co);
  return params;
}

template <class T>
blas_matrix operand_a(const low_precision_call<T>& g) {
  // The cast picks the overload for gemm_call; without it the function would call itself
  // endlessly.
  return with_offsets(operand_a(static_cast<const gemm_call<T>&>(g)), g.ao, offset_of_all);
}
template <class T>
blas_matrix operand_b(const low_precision_call<T>& g) {
  return with_offsets(operand_b(static_cast<const gemm_call<T>&>(g)), g.bo, offset_of_all);
}
template <class T>
blas_matrix operand_c(const low_precision_call<T>& g) {
  return with_offsets(operand_c(static_cast<const gemm_call<T>&>(g)), g.co, offset_address(g.offset()));
}

}  // namespace nuq
