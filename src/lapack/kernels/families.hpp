#pragma once

#include "blas/kernels/shared/families.hpp"
#include "threading/dispatch/addresses.hpp"

// One function type for each family of LAPACK kernels, over the element type. Everything goes by address, in the classic
// LAPACK order, with a 32-bit length for each option letter at the end.
namespace nuq::family {

using codes = const int*;

// Factorizations and solves of small matrices.
template <class T> using getrf_small_f = void(ints m, ints n, T* a, ints lda, index_t* ipiv, index_t* info);
template <class T> using getrfnp_small_f = void(ints m, ints n, T* a, ints lda, index_t* info);
template <class T> using getri_small_f = void(ints n, T* a, ints lda, const index_t* ipiv, T* work, ints lwork, index_t* info);
template <class T> using getrinp_small_f = void(ints n, T* a, ints lda, T* work, ints lwork, index_t* info);
template <class T> using getrs_small_f = void(letter trans, ints n, ints nrhs, const T* a, ints lda, const index_t* ipiv, T* b,
                                              ints ldb, index_t* info);
template <class T> using geqrf_small_f = void(ints m, ints n, T* a, ints lda, T* tau, T* work, ints lwork, index_t* info);
template <class T> using potrf_small_f = void(letter uplo, ints n, T* a, ints lda, index_t* info, int);
template <class T> using sytrf_small_f = void(letter uplo, ints n, T* a, ints lda, index_t* ipiv, index_t* info, int);
template <class T> using getc2_f = void(ints n, T* a, ints lda, index_t* ipiv, index_t* jpiv, index_t* info);
template <class T> using gesvd_square_small_f = addresses<is_complex<T> ? 17 : 16>;

// Factorizations of many small matrices at once, interleaved in packs; ap holds real values also for complex elements.
template <class T> using getrfnp_compact_f = void(codes layout, ints m, ints n, real_of<T>* ap, ints ldap, index_t* info,
                                                  codes format, ints count);
template <class T> using getrinp_compact_f = void(codes layout, ints n, real_of<T>* ap, ints ldap, real_of<T>* work, ints lwork,
                                                  index_t* info, codes format, ints count);
template <class T> using potrf_compact_f = void(codes layout, codes uplo, ints n, real_of<T>* ap, ints ldap, index_t* info,
                                                codes format, ints count);
template <class T> using geqrf_compact_f = void(codes layout, ints m, ints n, real_of<T>* ap, ints ldap, real_of<T>* taup,
                                                real_of<T>* work, ints lwork, index_t* info, codes format, ints count);

// Tridiagonal systems.
template <class T> using gtsv_f = void(ints n, ints nrhs, T* dl, T* d, T* du, T* b, ints ldb, index_t* info);
template <class T> using gtts2_f = void(ints itrans, ints n, ints nrhs, const T* dl, const T* d, const T* du, const T* du2,
                                        const index_t* ipiv, T* b, ints ldb);
template <class T> using ptts2_f = void(ints n, ints nrhs, const T* d, const T* e, T* b, ints ldb);
template <class T> using complex_ptts2_f = void(ints iuplo, ints n, ints nrhs, const real_of<T>* d, const T* e, T* b, ints ldb);
template <class T> using dttrfb_f = void(ints n, T* dl, T* d, T* du, index_t* info);
template <class T> using dttrsb_f = void(letter trans, ints n, ints nrhs, const T* dl, const T* d, const T* du, T* b, ints ldb,
                                         index_t* info, int);

// A block of columns of a triangle of order n, for threads that share one product or update: the last columns of the upper,
// the first of the lower triangle. Only the stored elements of these columns take part.
template <class T> using symv_nb_f = void(letter uplo, ints n, ints columns, const T* alpha, const T* a, ints lda, const T* x,
                                          ints incx, const T* beta, T* y, ints incy, int);
template <class T> using syr2_nb_f = void(letter uplo, ints n, ints columns, const T* alpha, const T* x, ints incx, const T* y,
                                          ints incy, T* a, ints lda, int);
template <class T> using syr2k_nb_f = void(letter uplo, letter trans, ints n, ints columns, ints k, const T* alpha, const T* a,
                                           ints lda, const T* b, ints ldb, const void* beta, T* c, ints ldc, int, int);

// Norms. The stub of the general one sets the letter's length itself.
template <class T> using lange_f = real_of<T>(letter norm, ints m, ints n, const T* a, ints lda, real_of<T>* work, int);
template <class T> using lansy_f = real_of<T>(letter norm, letter uplo, ints n, const T* a, ints lda, real_of<T>* work, int,
                                              int);

// Reflectors, rotations and copies.
template <class T> using larfx_f = void(letter side, ints m, ints n, const T* v, const T* tau, T* c, ints ldc, T* work, int);
template <class T> using lartv_f = void(ints n, T* x, ints incx, T* y, ints incy, const real_of<T>* c, const T* s, ints incc);
template <class T> using lasr_f = void(ints m, ints n, const real_of<T>* c, const real_of<T>* s, T* a, ints lda);
template <class T> using apply_2hv_f = addresses<6>;
template <class T> using rot2_f = addresses<7>;
template <class T> using rot3_f = addresses<10>;
template <class T> using lacpy2_f = addresses<9, void, int>;
template <class T> using lacpy3_f = addresses<8, void, int>;

// Merging of singular value problems.
template <class T> using lasd3_f = void(ints nl, ints nr, ints sqre, ints k, T* d, T* q, ints ldq, T* dsigma, T* u, ints ldu,
                                        T* u2, ints ldu2, T* vt, ints ldvt, T* vt2, ints ldvt2, const index_t* idxc,
                                        const index_t* ctot, T* z, index_t* info);
template <class T> using lasd4_f = void(ints n, ints i, const T* d, const T* z, T* delta, const T* rho, T* sigma, T* work,
                                        index_t* info);

}  // namespace nuq::family
