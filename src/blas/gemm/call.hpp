#pragma once

#include "blas/kernels.hpp"

namespace nuq {

// The arguments of a product as its caller passed them.
template <class T>
struct gemm_call {
  const char* transa;
  const char* transb;
  const index_t* m;
  const index_t* n;
  const index_t* k;
  const T* alpha;
  const T* a;
  const index_t* lda;
  const T* b;
  const index_t* ldb;
  const T* beta;
  T* c;
  const index_t* ldc;

  bool a_as_stored() const { return !transa || same_letter(transa, 'N'); }
  bool b_as_stored() const { return !transb || same_letter(transb, 'N'); }
  const T* a_row(index_t i) const { return a + i * (a_as_stored() ? 1 : *lda); }
  const T* b_column(index_t j) const { return b + j * (b_as_stored() ? *ldb : 1); }

  // On the calling thread.
  void run_kernel() const {
    xgemm(transa ? transa : "N", transb ? transb : "N", m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }
};

}  // namespace nuq
