#pragma once

#include <nuq/export.h>

#include "blas/jit/strategy.h"

// Makes a kernel for one small product: 0 when there is one, 1 when `fallback` has to do its work. Either is called through the
// object's kernel_entry, with the object and the addresses of A, B and C. The object belongs to the caller in both cases; it is
// null only when there was no memory for it.
//
// A row-major product is passed as the column-major one that it is: with the operands exchanged and layout 'R', which makes the
// kernel take the addresses of A and B in the order in which its user has them.
#define NUQ_JIT_GENERATE(name, T)                                                                                 \
  NUQ_VISIBLE int nuq_blas_jit_##name##_generate_internal(                                                        \
      void** jitter, int layout, char transa, char transb, long long m, long long n, long long k, const T* alpha, \
      long long lda, long long ldb, const T* beta, long long ldc, vecisa vecisa, std::uint64_t fallback)
extern "C" {
NUQ_JIT_GENERATE(sgemm, float);
NUQ_JIT_GENERATE(dgemm, double);
NUQ_JIT_GENERATE(cgemm, nuq::cfloat);
NUQ_JIT_GENERATE(zgemm, nuq::cdouble);
}

namespace nuq::jit {

// In front of generated code there is no description of its type, which the sanitizer of indirect calls looks for.
template <class T>
#ifdef __clang__
__attribute__((no_sanitize("function")))
#endif
void run_kernel(std::uint64_t kernel_entry, void* handle, const T* a, const T* b, T* c) {
  reinterpret_cast<void (*)(void*, const T*, const T*, T*)>(kernel_entry)(handle, a, b, c);
}

template <class T>
inline constexpr auto* generate_kernel = nuq_blas_jit_sgemm_generate_internal;
template <>
inline constexpr auto* generate_kernel<double> = nuq_blas_jit_dgemm_generate_internal;
template <>
inline constexpr auto* generate_kernel<cfloat> = nuq_blas_jit_cgemm_generate_internal;
template <>
inline constexpr auto* generate_kernel<cdouble> = nuq_blas_jit_zgemm_generate_internal;

}  // namespace nuq::jit
