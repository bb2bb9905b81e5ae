#pragma once

#include "blas/gemm/engine/records.hpp"
#include "blas/kernels.hpp"
#include "blas/split.hpp"

namespace nuq {

// The arguments of a product as its caller passed them.
template <class T>
struct gemm_call {
  using type = T;
  using A = typename elements<T>::a;
  using B = typename elements<T>::b;
  using C = typename elements<T>::c;
  const char* transa;
  const char* transb;
  const index_t* m;
  const index_t* n;
  const index_t* k;
  const scalar_of<T>* alpha;
  const A* a;
  const index_t* lda;
  const B* b;
  const index_t* ldb;
  const scalar_of<T>* beta;
  C* c;
  const index_t* ldc;

  bool a_as_stored() const { return !transa || same_letter(transa, 'N'); }
  bool b_as_stored() const { return !transb || same_letter(transb, 'N'); }
  const A* a_row(index_t i) const { return a + i * (a_as_stored() ? 1 : *lda); }
  const B* b_column(index_t j) const { return b + j * (b_as_stored() ? *ldb : 1); }

  // The same for a block of C. The ranges must outlive it.
  gemm_call block(const range& rows, const range& columns) const {
    gemm_call part = *this;
    part.m = &rows.length;
    part.n = &columns.length;
    part.a = a_row(rows.start);
    part.b = b_column(columns.start);
    part.c = c + rows.start + columns.start * *ldc;
    return part;
  }

  // On the calling thread.
  void run_kernel() const { xgemm(transa ? transa : "N", transb ? transb : "N", m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); }
};

// The records in which the engine and its kernels read a call.
template <class T>
gemm_params<T> params_of(const gemm_call<T>& g) {
  return make_gemm_params(g.transa, g.transb, *g.alpha, *g.beta, op_general);
}
template <class T>
blas_matrix operand_a(const gemm_call<T>& g) {
  return make_matrix(g.transa, *g.m, *g.k, g.a, *g.lda);
}
template <class T>
blas_matrix operand_b(const gemm_call<T>& g) {
  return make_matrix(g.transb, *g.k, *g.n, g.b, *g.ldb);
}
template <class T>
blas_matrix operand_c(const gemm_call<T>& g) {
  return make_matrix(nullptr, *g.m, *g.n, g.c, *g.ldc);
}

}  // namespace nuq
