#include "blas/exports.hpp"
#include "blas/kernels/stubs.hpp"

// Kernels under exported names, for callers that do their own threading.
NUQ_EXPORT_AS(nuq_blas_saxpy_direct, nuq_blas_xsaxpy)
NUQ_EXPORT_AS(nuq_blas_daxpy_direct, nuq_blas_xdaxpy)
NUQ_EXPORT_AS(nuq_blas_caxpy_direct, nuq_blas_xcaxpy)
NUQ_EXPORT_AS(nuq_blas_zaxpy_direct, nuq_blas_xzaxpy)
NUQ_EXPORT_AS(nuq_blas_sdot_direct, nuq_blas_xsdot)
NUQ_EXPORT_AS(nuq_blas_ddot_direct, nuq_blas_xddot)
