/* BLAS routines that run on the calling thread: sparse vectors, and matrices in bands, packed triangles or Hermitian ones.
 *
 * As in blas.h, everything goes by address, integers have 64 bits and matrices are column-major. At the end of a list stand the
 * lengths of its letters, by value: 1 for each. */
#ifndef NUQ_UNTHREADED_BLAS_H
#define NUQ_UNTHREADED_BLAS_H

#include <nuq/export.h>
#include <nuq/types.h>

/* X(letter of the type, type, real type) */
#define NUQ_BLAS_REAL_TYPES(X) X(s, float, float) X(d, double, double)
#define NUQ_BLAS_COMPLEX_TYPES(X) X(c, nuq_cfloat, float) X(z, nuq_cdouble, double)
#define NUQ_BLAS_ALL_TYPES(X) NUQ_BLAS_REAL_TYPES(X) NUQ_BLAS_COMPLEX_TYPES(X)

NUQ_EXTERN_C_BEGIN

/* Vectors of which only nz elements are stored: x[i] belongs to element indx[i] of y, counted from 1. No index may occur
 * twice. x takes its elements from y (gthr), which then has zeros there (gthrz), or y from x (sctr); y += alpha * x (axpyi). */
#define NUQ_DECLARE(t, T, R)                                                                     \
  NUQ_VISIBLE void nuq_blas_##t##gthr(const int64_t* nz, const T* y, T* x, const int64_t* indx); \
  NUQ_VISIBLE void nuq_blas_##t##gthrz(const int64_t* nz, T* y, T* x, const int64_t* indx);      \
  NUQ_VISIBLE void nuq_blas_##t##sctr(const int64_t* nz, const T* x, const int64_t* indx, T* y); \
  NUQ_VISIBLE void nuq_blas_##t##axpyi(const int64_t* nz, const T* alpha, const T* x, const int64_t* indx, T* y);
NUQ_BLAS_ALL_TYPES(NUQ_DECLARE)
#undef NUQ_DECLARE
#define NUQ_DECLARE(t, T, R)                                                                        \
  NUQ_VISIBLE T nuq_blas_##t##doti(const int64_t* nz, const T* x, const int64_t* indx, const T* y); \
  NUQ_VISIBLE void nuq_blas_##t##roti(const int64_t* nz, T* x, const int64_t* indx, T* y, const T* c, const T* s);
NUQ_BLAS_REAL_TYPES(NUQ_DECLARE)
#undef NUQ_DECLARE

/* dotci conjugates x. */
#define NUQ_DECLARE(t, T, R)                                                                                       \
  NUQ_VISIBLE void nuq_blas_##t##dotui(T* result, const int64_t* nz, const T* x, const int64_t* indx, const T* y); \
  NUQ_VISIBLE void nuq_blas_##t##dotci(T* result, const int64_t* nz, const T* x, const int64_t* indx, const T* y);
NUQ_BLAS_COMPLEX_TYPES(NUQ_DECLARE)
#undef NUQ_DECLARE

/* Rotations */
#define NUQ_DECLARE(t, T, R) NUQ_VISIBLE void nuq_blas_##t##rotg(T* a, T* b, R* c, T* s);
NUQ_BLAS_ALL_TYPES(NUQ_DECLARE)
#undef NUQ_DECLARE
#define NUQ_DECLARE(t, T, R) NUQ_VISIBLE void nuq_blas_##t##rotmg(T* d1, T* d2, T* x1, const T* y1, T* param);
NUQ_BLAS_REAL_TYPES(NUQ_DECLARE)
#undef NUQ_DECLARE

/* Bands and packed triangles */
#define NUQ_DECLARE(t, T, R)                                                                                                \
  NUQ_VISIBLE void nuq_blas_##t##gbmv(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl,             \
                                      const int64_t* ku, const T* alpha, const T* a, const int64_t* lda, const T* x,        \
                                      const int64_t* incx, const T* beta, T* y, const int64_t* incy, int trans_length);     \
  NUQ_VISIBLE void nuq_blas_##t##tbmv(const char* uplo, const char* trans, const char* diag, const int64_t* n,              \
                                      const int64_t* k, const T* a, const int64_t* lda, T* x, const int64_t* incx,          \
                                      int uplo_length, int trans_length, int diag_length);                                  \
  NUQ_VISIBLE void nuq_blas_##t##tbsv(const char* uplo, const char* trans, const char* diag, const int64_t* n,              \
                                      const int64_t* k, const T* a, const int64_t* lda, T* x, const int64_t* incx,          \
                                      int uplo_length, int trans_length, int diag_length);                                  \
  NUQ_VISIBLE void nuq_blas_##t##tpmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* ap, \
                                      T* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);       \
  NUQ_VISIBLE void nuq_blas_##t##tpsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* ap, \
                                      T* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);
NUQ_BLAS_ALL_TYPES(NUQ_DECLARE)
#undef NUQ_DECLARE

/* Symmetric */
#define NUQ_DECLARE(t, T, R)                                                                                               \
  NUQ_VISIBLE void nuq_blas_##t##sbmv(const char* uplo, const int64_t* n, const int64_t* k, const T* alpha, const T* a,    \
                                      const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,            \
                                      const int64_t* incy, int uplo_length);                                               \
  NUQ_VISIBLE void nuq_blas_##t##spmv(const char* uplo, const int64_t* n, const T* alpha, const T* ap, const T* x,         \
                                      const int64_t* incx, const T* beta, T* y, const int64_t* incy, int uplo_length);     \
  NUQ_VISIBLE void nuq_blas_##t##spr(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx,  \
                                     T* ap, int uplo_length);                                                              \
  NUQ_VISIBLE void nuq_blas_##t##spr2(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
                                      const T* y, const int64_t* incy, T* ap, int uplo_length);
NUQ_BLAS_REAL_TYPES(NUQ_DECLARE)
#undef NUQ_DECLARE

/* Hermitian */
#define NUQ_DECLARE(t, T, R)                                                                                               \
  NUQ_VISIBLE void nuq_blas_##t##hemv(const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda,  \
                                      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy,           \
                                      int uplo_length);                                                                    \
  NUQ_VISIBLE void nuq_blas_##t##hbmv(const char* uplo, const int64_t* n, const int64_t* k, const T* alpha, const T* a,    \
                                      const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,            \
                                      const int64_t* incy, int uplo_length);                                               \
  NUQ_VISIBLE void nuq_blas_##t##hpmv(const char* uplo, const int64_t* n, const T* alpha, const T* ap, const T* x,         \
                                      const int64_t* incx, const T* beta, T* y, const int64_t* incy, int uplo_length);     \
  NUQ_VISIBLE void nuq_blas_##t##her(const char* uplo, const int64_t* n, const R* alpha, const T* x, const int64_t* incx,  \
                                     T* a, const int64_t* lda, int uplo_length);                                           \
  NUQ_VISIBLE void nuq_blas_##t##her2(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
                                      const T* y, const int64_t* incy, T* a, const int64_t* lda, int uplo_length);         \
  NUQ_VISIBLE void nuq_blas_##t##hpr(const char* uplo, const int64_t* n, const R* alpha, const T* x, const int64_t* incx,  \
                                     T* ap, int uplo_length);                                                              \
  NUQ_VISIBLE void nuq_blas_##t##hpr2(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
                                      const T* y, const int64_t* incy, T* ap, int uplo_length);
NUQ_BLAS_COMPLEX_TYPES(NUQ_DECLARE)
#undef NUQ_DECLARE

/* Two products in one reading of A: y1 := alpha * A * x1 + beta * y1 and y2 := alpha * A' * x2 + beta * y2, with A' conjugated.
 */
#define NUQ_DECLARE(name, T, R)                                                                                                \
  NUQ_VISIBLE void nuq_blas_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* a, const int64_t* lda,         \
                                   const T* x1, const int64_t* incx1, const T* x2, const int64_t* incx2, const T* beta, T* y1, \
                                   const int64_t* incy1, T* y2, const int64_t* incy2);
NUQ_DECLARE(sgem2vu, float, float)
NUQ_DECLARE(dgem2vu, double, double)
NUQ_DECLARE(cgem2vc, nuq_cfloat, float)
NUQ_DECLARE(zgem2vc, nuq_cdouble, double)
#undef NUQ_DECLARE

/* Only A is real. */
#define NUQ_DECLARE(name, T, R)                                                                                       \
  NUQ_VISIBLE void nuq_blas_##name(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const R* a, \
                                   const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,          \
                                   const int64_t* incy, int trans_length);
NUQ_DECLARE(scgemv, nuq_cfloat, float)
NUQ_DECLARE(dzgemv, nuq_cdouble, double)
#undef NUQ_DECLARE

/* Memory of the size that nuq_blas_?gemm_pack_get_size tells, for one operand; null where there is none. */
#define NUQ_DECLARE(t, T, R)                                                                                               \
  NUQ_VISIBLE void* nuq_blas_##t##gemm_alloc(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k, \
                                             int identifier_length);                                                       \
  NUQ_VISIBLE void nuq_blas_##t##gemm_free(void* packed);
NUQ_BLAS_REAL_TYPES(NUQ_DECLARE)
#undef NUQ_DECLARE

NUQ_EXTERN_C_END

#undef NUQ_BLAS_REAL_TYPES
#undef NUQ_BLAS_COMPLEX_TYPES
#undef NUQ_BLAS_ALL_TYPES

#endif
