/*
 * Names the C function types of LAPACK's unthreaded routines as templates over the element type,
 * so that code written once for T can take the kernel of each precision. They are function types,
 * not pointers, and nothing here runs. `ints` points to integers that are only read, be it one
 * number or a whole array such as a finished `ipiv`; a plain `index_t*` is written or scratch.
 * `real_of<T>` stands where a complex routine keeps real numbers. Where real and complex argument
 * lists differ, a second alias starts with `complex_`, or the one alias fits only one kind of T.
 */
#pragma once

#include "lapack/kernels/families.hpp"

// One function type for each family of unthreaded LAPACK routines, over the element type. Everything goes by address, in
// LAPACK's order, with a 32-bit length for each option letter at the end.
namespace nuq::family {

// Factorizations.
template <class T> using getrf_f = void(ints m, ints n, T* a, ints lda, index_t* ipiv, index_t* info);
// Reports how far it is: `offset` columns lie left of the matrix in the caller's. Nonzero when the user wants to stop.
template <class T> using getrf_local_f = int(ints m, ints n, T* a, ints lda, index_t* ipiv, index_t* info, const int* thread,
                                             ints offset);
// Without an `ipiv` the routine can't report row exchanges, so solve with its factors directly and
// apply no permutation.
template <class T> using getrfnpi_f = void(ints m, ints n, ints nelim, T* a, ints lda, index_t* info);
// `ab` needs kl more rows than the band has, for what row exchanges fill in: ldab >= 2 kl + ku +
// 1. With kl = 2 and ku = 3 that is 8 rows, the diagonal in the sixth.
template <class T> using gbtrf_f = void(ints m, ints n, ints kl, ints ku, T* ab, ints ldab, index_t* ipiv, index_t* info);
// An `lwork` of -1 only asks for the best size, which comes back in work[0] as a T.
template <class T> using geqrf_f = void(ints m, ints n, T* a, ints lda, T* tau, T* work, ints lwork, index_t* info);
template <class T> using geqr2_f = void(ints m, ints n, T* a, ints lda, T* tau, T* work, index_t* info);
// A panel with the triangular factor of its reflectors. What lies outside T's triangle is scratch.
template <class T> using geqrf_pf_f = void(ints m, ints n, T* a, ints lda, T* tau, T* t, ints ldt);
template <class T> using gelqf_pf_f = void(ints m, ints n, T* a, ints lda, T* tau, T* t, ints ldt, T* work);
// The first seven arguments are those of the other panels, but the eighth is `info` where
// gelqf_pf_f has `work`: pointers to these kernels can't stand in for each other.
template <class T> using geqlf_pf_f = void(ints m, ints n, T* a, ints lda, T* tau, T* t, ints ldt, index_t* info);
// The same for QR with a work array of n x n.
template <class T> using laqrf_f = void(ints m, ints n, T* a, ints lda, T* tau, T* t, ints ldt, T* work);
// A positive `info` is the order of the first leading minor that isn't positive definite; the
// factorization stops there, and `a` is only partly overwritten.
template <class T> using potrf_f = void(letter uplo, ints n, T* a, ints lda, index_t* info, int);
template <class T> using potrf_local_f = int(letter uplo, ints n, T* a, ints lda, index_t* info, const int* thread, ints offset,
                                             int);
// A packed triangle has n (n + 1) / 2 elements and no leading dimension. In the upper one, element
// (i, j) counted from 0 is at i + j (j + 1) / 2: for n = 4, (1, 3) is number 7 of 0 to 9.
template <class T> using pptrf_f = void(letter uplo, ints n, T* ap, index_t* info, int);
template <class T> using trtri_f = void(letter uplo, letter diag, ints n, T* a, ints lda, index_t* info, int, int);
// Go on from `kb`, not `nb`: a 2 x 2 pivot block can't be cut at the panel's edge, so a panel of
// 64 may end after 63 columns.
template <class T> using lasyf_f = void(letter uplo, ints n, ints nb, index_t* kb, T* a, ints lda, index_t* ipiv, T* w, ints ldw,
                                        index_t* info, int);

// Solutions from a factorization.
template <class T> using gbtrs_f = void(letter trans, ints n, ints kl, ints ku, ints nrhs, const T* ab, ints ldab, ints ipiv, T* b,
                                        ints ldb, index_t* info, int);
// `du2` is the second superdiagonal, which row exchanges in the factorization fill; it has n - 2
// elements, `dl` and `du` n - 1.
template <class T> using gttrs_f = void(letter trans, ints n, ints nrhs, const T* dl, const T* d, const T* du, const T* du2,
                                        ints ipiv, T* b, ints ldb, index_t* info, int);
// Cholesky exchanges no rows, so kd + 1 rows of `ab` are enough, unlike in gbtrs_f.
template <class T> using pbtrs_f = void(letter uplo, ints n, ints kd, ints nrhs, const T* ab, ints ldab, T* b, ints ldb,
                                        index_t* info, int);
template <class T> using pptrs_f = void(letter uplo, ints n, ints nrhs, const T* ap, T* b, ints ldb, index_t* info, int);
template <class T> using pttrs_f = void(ints n, ints nrhs, const T* d, const T* e, T* b, ints ldb, index_t* info);
// Complex `e` may be the diagonal above or the one below, which are conjugates of each other, so a
// letter must tell. For reals both are the same and pttrs_f needs none.
template <class T> using complex_pttrs_f = void(letter uplo, ints n, ints nrhs, const real_of<T>* d, const T* e, T* b, ints ldb,
                                                index_t* info, int);
// Entries of `ipiv` count from 1, and negative ones mark 2 x 2 diagonal blocks: test the sign
// before using one as a row number.
template <class T> using sytrs_f = void(letter uplo, ints n, ints nrhs, const T* a, ints lda, ints ipiv, T* b, ints ldb,
                                        index_t* info, int);
template <class T> using sptrs_f = void(letter uplo, ints n, ints nrhs, const T* ap, ints ipiv, T* b, ints ldb, index_t* info, int);
// A positive `info` names a diagonal element that is exactly zero; `b` is then left unsolved. The
// same holds for tptrs_f.
template <class T> using tbtrs_f = void(letter uplo, letter trans, letter diag, ints n, ints kd, ints nrhs, const T* ab, ints ldab,
                                        T* b, ints ldb, index_t* info, int, int, int);
template <class T> using tptrs_f = void(letter uplo, letter trans, letter diag, ints n, ints nrhs, const T* ap, T* b, ints ldb,
                                        index_t* info, int, int, int);

// Orthogonal factors: generated, applied.
template <class T> using ungqr_f = void(ints m, ints n, ints k, T* a, ints lda, const T* tau, T* work, ints lwork,
                                        index_t* info);
template <class T> using ung2r_f = void(ints m, ints n, ints k, T* a, ints lda, const T* tau, T* work, index_t* info);
// Real kernels take 'T' for the transpose and complex ones 'C', though the type is the same.
// `work` needs at least n elements from the left and m from the right.
template <class T> using unmqr_f = void(letter side, letter trans, ints m, ints n, ints k, const T* a, ints lda, const T* tau,
                                        T* c, ints ldc, T* work, ints lwork, index_t* info, int, int);
template <class T> using unm2r_f = void(letter side, letter trans, ints m, ints n, ints k, const T* a, ints lda, const T* tau, T* c,
                                        ints ldc, T* work, index_t* info, int, int);

// Reflectors and rotations.
template <class T> using larfg_f = void(ints n, T* alpha, T* x, ints incx, T* tau);
// From the squared norm of x, in whose place it leaves the factor by which the caller scales x. A flag above 0 says that the
// norm can't be used, now or on return: x is finished then, and the factor 1.
template <class T> using larfgn_f = void(ints n, T* alpha, T* x, ints incx, T* norm2, T* tau, index_t* flag);
// T is upper for direct 'F' and lower for 'B'. Pass the same `direct` and `storev` on to larfb_f,
// which picks the halves of V and T by them.
template <class T> using larft_f = void(letter direct, letter storev, ints n, ints k, const T* v, ints ldv, const T* tau, T* t,
                                        ints ldt, int, int);
// `work` is a matrix of k columns, with n rows from the left and m from the right: for m = 1000, n
// = 200, k = 32 from the left, 200 x 32.
template <class T> using larfb_f = void(letter side, letter trans, letter direct, letter storev, ints m, ints n, ints k, const T* v,
                                        ints ldv, const T* t, ints ldt, T* c, ints ldc, T* work, ints ldwork, int, int, int, int);
// The cosine is real even for complex T. For f = 3 and g = 4: cs = 0.6, sn = 0.8, r = 5.
template <class T> using lartg_f = void(const T* f, const T* g, real_of<T>* cs, T* sn, T* r);
template <class T> using lasr_sequence_f = void(letter side, letter pivot, letter direct, ints m, ints n, const real_of<T>* c,
                                       const real_of<T>* s, T* a, ints lda, int, int, int);

// Reductions to condensed form.
template <class T> using hetrd_f = void(letter uplo, ints n, T* a, ints lda, real_of<T>* d, real_of<T>* e, T* tau, T* work,
                                        ints lwork, index_t* info, int);
// The tridiagonal matrix is real even if `a` is Hermitian, so solvers for real `d` and `e` serve
// both.
template <class T> using hetd2_f = void(letter uplo, ints n, T* a, ints lda, real_of<T>* d, real_of<T>* e, T* tau, index_t* info,
                                        int);
template <class T> using hptrd_f = void(letter uplo, ints n, T* ap, real_of<T>* d, real_of<T>* e, T* tau, index_t* info, int);
// There is no `tau`: the reduction uses rotations and doesn't keep them, so `q` has to be asked
// for in this call by `vect`.
template <class T> using hbtrd_f = void(letter vect, letter uplo, ints n, ints kd, T* ab, ints ldab, real_of<T>* d, real_of<T>* e,
                                        T* q, ints ldq, T* work, index_t* info, int, int);
// Reduces only nb rows and columns. The rest of `a` is out of date until the caller subtracts V
// W^H + W V^H from it.
template <class T> using latrd_f = void(letter uplo, ints n, ints nb, T* a, ints lda, real_of<T>* e, T* tau, T* w, ints ldw, int);
// Here the caller's update of the rest takes both `x` and `y`: V Y^H + X U^H is subtracted.
template <class T> using labrd_f = void(ints m, ints n, ints nb, T* a, ints lda, real_of<T>* d, real_of<T>* e, T* tauq, T* taup,
                                        T* x, ints ldx, T* y, ints ldy);
// `b` must be upper triangular already; `ilo` and `ihi` count from 1.
template <class T> using gghrd_f = void(letter compq, letter compz, ints n, ints ilo, ints ihi, T* a, ints lda, T* b, ints ldb,
                                        T* q, ints ldq, T* z, ints ldz, index_t* info, int, int);
// This is the complex argument list, with one `alpha` and an `rwork`. Eigenvalues are alpha /
// beta, and beta may be 0, so test it before dividing.
template <class T> using hgeqz_f = void(letter job, letter compq, letter compz, ints n, ints ilo, ints ihi, T* h, ints ldh,
                                        T* t, ints ldt, T* alpha, T* beta, T* q, ints ldq, T* z, ints ldz, T* work, ints lwork,
                                        real_of<T>* rwork, index_t* info, int, int, int);

// Eigenvalues and eigenvectors of tridiagonal matrices.
template <class T> using steqr_f = void(letter compz, ints n, T* d, T* e, T* z, ints ldz, T* work, index_t* info, int);
template <class T> using sterf_f = void(ints n, T* d, T* e, index_t* info);
template <class T> using stedc_f = void(letter compz, ints n, T* d, T* e, T* z, ints ldz, T* work, ints lwork, index_t* iwork,
                                        ints liwork, index_t* info, int);
template <class T> using laed0_f = void(ints icompq, ints qsiz, ints n, T* d, T* e, T* q, ints ldq, T* qstore, ints ldqs,
                                        T* work, index_t* iwork, index_t* info);
// Has no `icompq`, and its real scratch is separate from the complex `qstore`.
template <class T> using complex_laed0_f = void(ints qsiz, ints n, real_of<T>* d, real_of<T>* e, T* q, ints ldq, T* qstore,
                                                ints ldqs, real_of<T>* rwork, index_t* iwork, index_t* info);
// Joins two solved problems whose sizes differ by one at most, the larger one last.
template <class T> using laed1_f = void(ints n, T* d, T* q, ints ldq, index_t* indxq, T* rho, ints cutpnt, T* work, index_t* iwork,
                                        index_t* info);
template <class T> using laed2_f = void(index_t* k, ints n, ints n1, T* d, T* q, ints ldq, index_t* indxq, T* rho, T* z,
                                        T* dlamda, T* w, T* q2, index_t* indx, index_t* indxc, index_t* indxp, index_t* coltyp,
                                        index_t* info);
// `indx` takes what laed2_f left in `indxc`, not its `indx`, and `ctot` the counts at the start of
// `coltyp`.
template <class T> using laed3_f = void(ints k, ints n, ints n1, T* d, T* q, ints ldq, const T* rho, T* dlamda, const T* q2,
                                        ints indx, ints ctot, T* w, T* s, index_t* info);
// `delta` gives the distances from the poles to root i. Take them from here: subtracting `dlam`
// from `d` again would lose digits where they are close.
template <class T> using laed4_f = void(ints n, ints i, const T* d, const T* z, T* delta, const T* rho, T* dlam, index_t* info);
template <class T> using laed8_f = void(ints icompq, index_t* k, ints n, ints qsiz, T* d, T* q, ints ldq, ints indxq, T* rho,
                                        ints cutpnt, T* z, T* dlamda, T* q2, ints ldq2, T* w, index_t* perm, index_t* givptr,
                                        index_t* givcol, T* givnum, index_t* indxp, index_t* indx, index_t* info);
// Not laed8_f with other element types: `k` comes first, `q` before `d`, and `indxq` near the end.
template <class T> using complex_laed8_f = void(index_t* k, ints n, ints qsiz, T* q, ints ldq, real_of<T>* d, real_of<T>* rho,
                                                ints cutpnt, real_of<T>* z, real_of<T>* dlamda, T* q2, ints ldq2, real_of<T>* w,
                                                index_t* indxp, index_t* indx, ints indxq, index_t* perm, index_t* givptr,
                                                index_t* givcol, real_of<T>* givnum, index_t* info);
template <class T> using laed9_f = void(ints k, ints kstart, ints kstop, ints n, T* d, T* q, ints ldq, const T* rho, T* dlamda,
                                        T* w, T* s, ints lds, index_t* info);
template <class T> using laeda_f = void(ints n, ints tlvls, ints curlvl, ints curpbm, ints prmptr, ints perm, ints givptr,
                                        ints givcol, const T* givnum, const T* q, ints qptr, T* z, T* ztemp, index_t* info);
// Moves nothing; `index` gets the order, from 1. For 1 4 and 2 3 with both strides 1 it is 1 3 4
// 2. A stride of -1 reads a descending list from its end.
template <class T> using lamrg_f = void(ints n1, ints n2, const T* a, ints dtrd1, ints dtrd2, index_t* index);
template <class T> using lagtf_f = void(ints n, T* a, const T* lambda, T* b, T* c, const T* tol, T* d, index_t* in, index_t* info);
// Solves with the factors of lagtf_f, `in` included. `tol` isn't const because a negative `job`,
// which allows small pivots to be perturbed, may have it computed here.
template <class T> using lagts_f = void(ints job, ints n, const T* a, const T* b, const T* c, const T* d, ints in, T* y, T* tol,
                                        index_t* info);
// `rt1` is the larger in absolute value: for a = 1, b = 0, c = -3 it is -3.
template <class T> using laev2_f = void(const T* a, const T* b, const T* c, real_of<T>* rt1, real_of<T>* rt2, real_of<T>* cs1,
                                        T* sn1);

// Eigenproblems of small dense matrices.
template <class T> using orgtr_f = void(letter uplo, ints n, T* a, ints lda, const T* tau, T* work, ints lwork, index_t* info, int);
// The real argument list: complex eigenvalues come as neighbouring conjugate pairs in `wr` and
// `wi`.
template <class T> using hseqr_f = void(letter job, letter compz, ints n, ints ilo, ints ihi, T* h, ints ldh, T* wr, T* wi, T* z,
                                        ints ldz, T* work, ints lwork, index_t* info, int, int);
// When `range` is 'V', `m` isn't known before the call, so only n columns of `z` are sure to be
// enough.
template <class T> using syevx_f = void(letter jobz, letter range, letter uplo, ints n, T* a, ints lda, const T* vl, const T* vu,
                                        ints il, ints iu, const T* abstol, index_t* m, T* w, T* z, ints ldz, T* work, ints lwork,
                                        index_t* iwork, index_t* ifail, index_t* info, int, int, int);
// `b` is overwritten by its Cholesky factor. An `info` above n means that b isn't positive
// definite: 13 for n = 10 points to its minor of order 3.
template <class T> using sygvx_f = void(ints itype, letter jobz, letter range, letter uplo, ints n, T* a, ints lda, T* b, ints ldb,
                                        const T* vl, const T* vu, ints il, ints iu, const T* abstol, index_t* m, T* w, T* z,
                                        ints ldz, T* work, ints lwork, index_t* iwork, index_t* ifail, index_t* info, int, int,
                                        int);

// Copies, norms and numbers.
template <class T> using lacpy_f = void(letter uplo, ints m, ints n, const T* a, ints lda, T* b, ints ldb, int);
template <class T> using laset_f = void(letter uplo, ints m, ints n, const T* alpha, const T* beta, T* a, ints lda, int);
// The exchanges are made one after another, so `ipiv` isn't a permutation; incx = -1 runs them
// backwards and undoes them.
template <class T> using laswp_f = void(ints n, T* a, ints lda, ints k1, ints k2, ints ipiv, ints incx);
// Rows i to i + m - 1 and columns j to j + p - 1 of a packed triangle of order n, as the full matrix b.
template <class T> using unpack_f = void(letter uplo, const T* ap, ints n, ints i, ints j, ints m, ints p, T* b, ints ldb, int);
template <class T> using pack_f = void(letter uplo, T* ap, ints n, ints i, ints j, ints m, ints p, const T* b, ints ldb, int);
template <class T> using lacgv_f = void(ints n, T* x, ints incx);
// `rwork` needs 2 m n reals, as real and imaginary parts are multiplied by `b` separately.
template <class T> using lacrm_f = void(ints m, ints n, const T* a, ints lda, const real_of<T>* b, ints ldb, T* c, ints ldc,
                                        real_of<T>* rwork);
template <class T> using lanhs_f = real_of<T>(letter norm, ints n, const T* a, ints lda, real_of<T>* work, int);
// `scale` and `sumsq` are read too: they carry scale² sumsq from call to call without overflow.
// Start with 0 and 1.
template <class T> using lassq_f = void(ints n, const T* x, ints incx, real_of<T>* scale, real_of<T>* sumsq);
// `iseed` holds four numbers and is advanced by the call, so pass it on to get new values; the
// last must be odd.
template <class T> using larnv_f = void(ints idist, index_t* iseed, ints n, T* x);
template <class T> using ladiv_f = T(const T* x, const T* y);
template <class T> using labad_f = void(T* small, T* large);
template <class T> using lamc3_f = T(const T* a, const T* b);
template <class T> using lamch_f = T(letter which, int);
template <class T> using isnan_f = int(const T* x);

}  // namespace nuq::family
