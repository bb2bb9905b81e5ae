/*
 * Builds kernels behind four exported functions, one for each element type, which all run the same
 * template. That template creates the generator, hands it to the caller at once and then asks
 * make_kernel for the code. When no usable code comes of it, the object stays with the caller and
 * its kernel_entry leads to the fallback.
 */
#include "blas/jit/entry.h"

#include <new>

#include "blas/jit/generator.h"

namespace nuq::jit {
namespace {

constexpr std::size_t code_bytes = 100000;
constexpr long long too_large = 128;       // where the ordinary product is as fast
constexpr long long too_deep = 32 * 1024;  // it adds up long sums in slices, these kernels don't

template <class T>
bool make_kernel(nuq_blas_jit_gemm_t<T>& generator, ::vecisa vecisa) {
  const long long m = generator.get_m(), n = generator.get_n(), k = generator.get_k();
  if (m < 0 || n < 0 || k < 0 || vecisa < vecisa_avx || vecisa > vecisa_avx512) return false;
  // All three sizes have to be large for the second refusal: 128 by 128 by 128 is turned down, 127
  // by 1000 by 1000 goes on.
  if (k > too_deep || (m >= too_large && n >= too_large && k >= too_large)) return false;
  bool small;
  nuq_blas_jit_gemm_strategy strategy = nuq_blas_auto_gemm_strategy(
      m, n, k, is_trans(static_cast<char>(generator.get_transa())), is_trans(static_cast<char>(generator.get_transb())),
      generator.get_lda(), generator.get_ldb(), generator.get_ldc(), vecisa, !is_single<T>, is_complex<T>, true, small);
  strategy.sanity_check(generator);
  return generator.generate(strategy) && generator.getErrorState() == no_error;
}

template <class T>
int generate(void** jitter, int layout, char transa, char transb, long long m, long long n, long long k, const T* alpha,
             long long lda, long long ldb, const T* beta, long long ldc, ::vecisa vecisa, std::uint64_t fallback) {
  *jitter = nullptr;
  // The assembler's lists throw when memory runs out.
  try {
    // The class's operator new is noexcept, so a failed allocation gives null here and the
    // constructor doesn't run.
    auto* generator = new nuq_blas_jit_gemm_t<T>(m, n, k, lda, ldb, ldc, *alpha, *beta, transa, transb,
                                                 static_cast<char>(layout), code_bytes);
    if (!generator) return 1;
    *jitter = generator;
    if (make_kernel(*generator, vecisa)) return 0;
  } catch (const std::bad_alloc&) {
  }
  // An exception from the constructor leaves jitter null. After a later failure there is an
  // object, and its entry is overwritten even if generation had set it.
  if (*jitter) static_cast<nuq_blas_jit_gemm_t<T>*>(*jitter)->kernel_entry = fallback;
  return 1;
}

}  // namespace
}  // namespace nuq::jit

#define NUQ_JIT_GENERATE_BODY(name, T)                                                                                   \
  NUQ_JIT_GENERATE(name, T) {                                                                                            \
    return nuq::jit::generate<T>(jitter, layout, transa, transb, m, n, k, alpha, lda, ldb, beta, ldc, vecisa, fallback); \
  }
extern "C" {
NUQ_JIT_GENERATE_BODY(sgemm, float)
NUQ_JIT_GENERATE_BODY(dgemm, double)
NUQ_JIT_GENERATE_BODY(cgemm, nuq::cfloat)
NUQ_JIT_GENERATE_BODY(zgemm, nuq::cdouble)
}
