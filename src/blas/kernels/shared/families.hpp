#pragma once

#include "blas/scalar.hpp"

struct nuq_barrier;

// One function type for each family of the BLAS kernels that other domains call too, over the element type. Everything goes by
// address, in the classic BLAS order, with a 32-bit length for each option letter at the end. Callers pass 1 for a length.
namespace nuq::family {

using letter = const char*;
using ints = const index_t*;

template <class T> using asum_f = real_of<T>(ints n, const T* x, ints incx);
template <class T> using iamax_f = index_t(ints n, const T* x, ints incx);
template <class T> using scal_f = void(ints n, const T* alpha, T* x, ints incx);
template <class T> using real_scal_f = void(ints n, const real_of<T>* alpha, T* x, ints incx);
template <class T> using dot_f = T(ints n, const T* x, ints incx, const T* y, ints incy);
template <class T> using complex_dot_f = void(T* result, ints n, const T* x, ints incx, const T* y, ints incy);
template <class T> using copy_f = void(ints n, const T* x, ints incx, T* y, ints incy);
template <class T> using swap_f = void(ints n, T* x, ints incx, T* y, ints incy);
template <class T> using axpy_f = void(ints n, const T* alpha, const T* x, ints incx, T* y, ints incy);
template <class T> using axpby_f = void(ints n, const T* alpha, const T* x, ints incx, const T* beta, T* y, ints incy);
template <class T> using rot_f = void(ints n, T* x, ints incx, T* y, ints incy, const real_of<T>* c, const T* s);
template <class T> using real_rot_f = void(ints n, T* x, ints incx, T* y, ints incy, const real_of<T>* c, const real_of<T>* s);
template <class T> using rotm_f = void(ints n, T* x, ints incx, T* y, ints incy, const T* param);

template <class T> using ger_f = void(ints m, ints n, const T* alpha, const T* x, ints incx, const T* y, ints incy, T* a, ints lda);
template <class T> using gemv_f = void(letter trans, ints m, ints n, const T* alpha, const T* a, ints lda, const T* x, ints incx,
                                       const T* beta, T* y, ints incy, int);
template <class T> using symv_f = void(letter uplo, ints n, const T* alpha, const T* a, ints lda, const T* x, ints incx,
                                       const T* beta, T* y, ints incy, int);
template <class T> using syr_f = void(letter uplo, ints n, const T* alpha, const T* x, ints incx, T* a, ints lda, int);
template <class T> using syr2_f = void(letter uplo, ints n, const T* alpha, const T* x, ints incx, const T* y, ints incy, T* a,
                                       ints lda, int);
template <class T> using spr_f = void(letter uplo, ints n, const T* alpha, const T* x, ints incx, T* ap, int);
template <class T> using trmv_f = void(letter uplo, letter trans, letter diag, ints n, const T* a, ints lda, T* x, ints incx, int,
                                       int, int);
template <class T> using tpmv_f = void(letter uplo, letter trans, letter diag, ints n, const T* ap, T* x, ints incx, int, int, int);

template <class T> using gemm_f = void(letter transa, letter transb, ints m, ints n, ints k, const T* alpha, const T* a, ints lda,
                                       const T* b, ints ldb, const T* beta, T* c, ints ldc, int, int);
template <class T> using gemmt_f = void(letter uplo, letter transa, letter transb, ints n, ints k, const T* alpha, const T* a,
                                        ints lda, const T* b, ints ldb, const T* beta, T* c, ints ldc, int, int, int);
template <class T> using symm_f = void(letter side, letter uplo, ints m, ints n, const T* alpha, const T* a, ints lda, const T* b,
                                       ints ldb, const T* beta, T* c, ints ldc, int, int);
template <class T> using syrk_f = void(letter uplo, letter trans, ints n, ints k, const T* alpha, const T* a, ints lda, const T* beta,
                                       T* c, ints ldc, int, int);
template <class T> using herk_f = void(letter uplo, letter trans, ints n, ints k, const real_of<T>* alpha, const T* a, ints lda,
                                       const real_of<T>* beta, T* c, ints ldc, int, int);
template <class T> using syr2k_f = void(letter uplo, letter trans, ints n, ints k, const T* alpha, const T* a, ints lda, const T* b,
                                        ints ldb, const T* beta, T* c, ints ldc, int, int);
template <class T> using her2k_f = void(letter uplo, letter trans, ints n, ints k, const T* alpha, const T* a, ints lda, const T* b,
                                        ints ldb, const real_of<T>* beta, T* c, ints ldc, int, int);
template <class T> using trmm_f = void(letter side, letter uplo, letter transa, letter diag, ints m, ints n, const T* alpha,
                                       const T* a, ints lda, T* b, ints ldb, int, int, int, int);
// A product shared by the threads of a group, with A packed once: operation 0 init, 1 pack, 2 compute, 3 drop, 4 free.
template <class T> using gemm_team_f = index_t(letter transa, letter transb, ints m, ints n, ints k, const T* alpha, const T* a,
                                               ints lda, const T* b, ints ldb, const T* beta, T* c, ints ldc, ints operation,
                                               index_t* handle, ints slot, ints slots, ints team, ints teams, ints rank, ints size,
                                               nuq_barrier* barrier, int, int);
template <class T> using version_f = int();

}  // namespace nuq::family
