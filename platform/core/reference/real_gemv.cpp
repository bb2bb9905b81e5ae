// Real products of a matrix and a vector, with wide matrices in slices. The linker gives the archive's names to these
// functions, so that its LAPACK calls them too, and names the archive's own __real_...

#include "blas/exports.hpp"
#include "blas/shared_kernels.hpp"
#include "platform/core/reference/column_slices.hpp"

extern "C" {
nuq::family::gemv_f<float> __real_sgemv_, __wrap_sgemv_;
nuq::family::gemv_f<double> __real_dgemv_, __wrap_dgemv_;
}

namespace nuq {
namespace {

constexpr detail::kernel_family<__real_sgemv_, __real_dgemv_> archive_gemv;

template <class T>
void gemv(const char* trans, const index_t* m, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x,
          const index_t* incx, const T* beta, T* y, const index_t* incy, auto...) {
  multiply_by_slices(archive_gemv, trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT_AS(__wrap_sgemv_, ::nuq::gemv)
NUQ_EXPORT_AS(__wrap_dgemv_, ::nuq::gemv)
