#pragma once

#include "blas/gemm/vector_shapes.hpp"
#include "blas/low_precision/call.hpp"
#include "threading/processor.hpp"

// Products in which C is a single row or column. Each function says whether the matrix-vector driver took the call.
namespace nuq {

inline bool multiply_vector(const low_precision_call<bf16bf16f32>& g) {
  if (*g.n == 1) return multiply_single_column(g), true;
  if (*g.m == 1) return multiply_row(g, 0), true;
  return false;
}

// Plain sums only, of elements that lie in columns of the matrix.
inline bool multiply_vector(const low_precision_call<s8u8s32>& g) {
  const int cpu_class = nuq_serv_cpu_detect();
  if (cpu_class != processor::mc3 && cpu_class != processor::avx && cpu_class != processor::avx2 &&
      cpu_class != processor::avx512)
    return false;
  if (g.offset() != offset_fixed || *g.ao != 0 || *g.bo != 0 || *g.co != 0) return false;
  if (*g.alpha != 1 || (*g.beta != 0 && *g.beta != 1)) return false;
  if (*g.n == 1 && same_letter(g.transa, 'T')) {
    const index_t* incx = g.b_as_stored() ? &one_step : g.ldb;
    nuq_blas_gemv_s8u8s32("T", g.offsetc, g.m, g.k, g.alpha, g.a, g.lda, g.ao, g.b, incx, g.bo, g.beta, g.c, &one_step, g.co,
                          0);
    return true;
  }
  if (*g.m == 1 && g.b_as_stored()) {
    const index_t* incx = g.a_as_stored() ? g.lda : &one_step;
    nuq_blas_gemv_s8u8s32("T", g.offsetc, g.n, g.k, g.alpha, g.b, g.ldb, g.bo, g.a, incx, g.ao, g.beta, g.c, g.ldc, g.co, 1);
    return true;
  }
  return false;
}

inline bool multiply_vector(const low_precision_call<s16s16s32>&) { return false; }

}  // namespace nuq
