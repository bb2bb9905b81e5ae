#pragma once

#include <nuq/export.h>

#include "blas/scalar.hpp"

// Sum and product of sparse matrices, product into a dense one, and the order of rows: one-based CSR with one row pointer,
// every argument by address. `status` becomes 0, the first row that doesn't fit into C, -1 without memory, or -2 when C has
// more entries than its row pointer can count.
#define NUQ_SPARSE_PAIRS(w, t, T, I)                                                                                           \
  NUQ_VISIBLE void nuq_spblas_##w##t##sortrowpar(const I* first, const I* last, const I* ia, I* ja, T* a);                     \
  NUQ_VISIBLE void nuq_spblas_##w##nuq_##t##csradd(const char* trans, const I* request, const I* sort, const I* m, const I* n, \
                                                   const T* a, const I* ja, const I* ia, const T* beta, const T* b,            \
                                                   const I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax, I* status);   \
  NUQ_VISIBLE void nuq_spblas_##w##nuq_##t##csrmultcsr(const char* trans, const I* request, const I* sort, const I* m,         \
                                                       const I* n, const I* k, T* a, I* ja, const I* ia, T* b, I* jb,          \
                                                       const I* ib, T* c, I* jc, I* ic, const I* nzmax, I* status);            \
  NUQ_VISIBLE void nuq_spblas_##w##nuq_##t##csrmultd(const char* trans, const I* m, const I* n, const I* k, const T* a,        \
                                                     const I* ja, const I* ia, const T* b, const I* jb, const I* ib, T* c,     \
                                                     const I* ldc);
#define NUQ_EACH_SPARSE_PAIR(X)                                                                                 \
  X(, s, float, std::int64_t)                                                                                   \
  X(, d, double, std::int64_t) X(, c, nuq::cfloat, std::int64_t) X(, z, nuq::cdouble, std::int64_t)             \
      X(lp64_, s, float, std::int32_t) X(lp64_, d, double, std::int32_t) X(lp64_, c, nuq::cfloat, std::int32_t) \
          X(lp64_, z, nuq::cdouble, std::int32_t)

extern "C" {
NUQ_EACH_SPARSE_PAIR(NUQ_SPARSE_PAIRS)
}
