/* The threaded LAPACK: 64-bit integers, column-major matrices, everything by address. Routines that LAPACK has do what they do
 * there, but some, such as getrf, potrf and geqrf, answer info 0 as soon as a size is 0, whatever the other arguments are. For
 * 32-bit integers there is lapack_lp64.h.
 *
 * The solution of A * x = b, for any number of right sides, takes the place of b:
 *   nuq_lapack_dgetrf(&n, &n, a, &n, pivots, &info);                                 // info 0: A has a factorization
 *   nuq_lapack_dlaswp(&nrhs, b, &n, &one, &n, pivots, &one);                         // int64_t one = 1
 *   nuq_blas_dtrsm("L", "L", "N", "U", &n, &nrhs, &factor, a, &n, b, &n);            // double factor = 1
 *   nuq_blas_dtrsm("L", "U", "N", "N", &n, &nrhs, &factor, a, &n, b, &n);
 *
 * There are the steps, but not the drivers that call them one after the other, such as gesv, gels and syev: examples/dense.cpp
 * fits by least squares and finds the eigenvalues of a symmetric matrix. Singular values of dense matrices and eigenvalues of
 * general ones aren't there. */
#ifndef NUQ_LAPACK_H
#define NUQ_LAPACK_H

#include <nuq/blas.h>
#include <nuq/lapack_lp64.h>

/* Hands threaded dense and band linear algebra to C callers, in variants whose letter after
   nuq_lapack_ tells the element: s float, d double, c and z complex. Data stays in the caller's
   arrays: a factorization overwrites its matrix and puts what doesn't fit there into ipiv or tau,
   and a later solve or product with Q needs these together and unchanged. So the order is to
   factor, to look at info, then to solve. Eigenvalues go from sytrd to a tridiagonal matrix, from
   there to laed0 or stein, and the vectors back through ormqr or ormql. Panel routines such as
   latrd, labrd and lasyf do one block and leave the update of the rest to their caller. */
NUQ_FUNCTIONS_BEGIN

/* ---- Factorizations for systems of equations ---- */

/* LU with row interchanges: of a full matrix, and of one in bands. */
void nuq_lapack_sgetrf(const int64_t* m, const int64_t* n, float* a, const int64_t* lda, int64_t* ipiv, int64_t* info);
/* L and U share the array, and the ones on the diagonal of L aren't stored. For A = (1 2; 3 4), a
   is {1, 3, 2, 4}. The larger 3 becomes the pivot, so the rows change places, the multiplier is
   1/3 and the last element 2 - 4/3. That leaves a = {3, 1/3, 4, 2/3} and ipiv = {2, 2}, with rows
   counted from 1. */
void nuq_lapack_dgetrf(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, int64_t* ipiv, int64_t* info);
/* A positive info isn't a wrong argument: info 3 says that u(3,3) is exactly 0. The factors are
   there all the same, but a solve with U would divide by that zero, so look at info before trsm. A
   negative info -i points at argument i. */
void nuq_lapack_cgetrf(const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, int64_t* ipiv, int64_t* info);
/* Element (i, j), counted from 0, is a[i + j * lda], and lda counts elements, not bytes: with lda
   5, row 2 of column 3 is a[17]. It must be at least max(1, m). To solve with A^H the steps turn
   round: first U^H, then L^H, and last laswp with an increment of -1, which takes the interchanges
   back. */
void nuq_lapack_zgetrf(const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, int64_t* ipiv, int64_t* info);

/* Row interchanges widen U to kl + ku diagonals above the main one, so ab needs 2 * kl + ku + 1
   rows, and the band is stored below kl spare ones. Element (i, j), counted from 1, stands in row
   kl + ku + 1 + i - j of column j. A tridiagonal matrix has kl = ku = 1: four rows, with the
   diagonal in the third. */
void nuq_lapack_sgbtrf(const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku, float* ab, const int64_t* ldab,
                       int64_t* ipiv, int64_t* info);
/* The first kl rows of ab needn't be set before the call, but they belong to U afterwards. The
   multipliers below the diagonal stay where their own step put them and don't move with later
   interchanges. So they aren't the L of a plain P * L * U, and trsm can't be used on them: gbtrs
   mixes interchanges and multipliers in the right order. */
void nuq_lapack_dgbtrf(const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku, double* ab,
                       const int64_t* ldab, int64_t* ipiv, int64_t* info);
/* A pivot for column j can come from the kl rows below the diagonal at the furthest, so ipiv(j)
   lies between j and min(m, j + kl). That is what keeps the factors inside the band. Info has the
   meaning it has for getrf. */
void nuq_lapack_cgbtrf(const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku, nuq_cfloat* ab,
                       const int64_t* ldab, int64_t* ipiv, int64_t* info);
/* Storage is what makes bands worth it: 1000 equations with kl = ku = 1 take 4 * 1000 elements
   instead of 1000 * 1000. The matrix may have more rows than columns or fewer, but gbtrs takes
   square systems. */
void nuq_lapack_zgbtrf(const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku, nuq_cdouble* ab,
                       const int64_t* ldab, int64_t* ipiv, int64_t* info);

/* The first nelim columns of an LU factorization without row interchanges; all other columns are updated. */
void nuq_lapack_sgetrfnpi(const int64_t* m, const int64_t* n, const int64_t* nelim, float* a, const int64_t* lda,
                          int64_t* info);
/* nelim may be as large as the smaller of m and n. With A = (2 4; 6 15) and nelim 1, the first
   column is eliminated and the last element becomes 15 - 6 / 2 * 4 = 3, which is the matrix that
   is left to factor. A caller can go on with it by another method, from a + nelim * (lda + 1). */
void nuq_lapack_dgetrfnpi(const int64_t* m, const int64_t* n, const int64_t* nelim, double* a, const int64_t* lda,
                          int64_t* info);
/* There is no ipiv, so the solve has no laswp step either. The price is that a small pivot is used
   as it stands and can make the other elements grow without bound: this suits matrices whose
   diagonal dominates, or of which the caller knows that no interchange is needed. */
void nuq_lapack_cgetrfnpi(const int64_t* m, const int64_t* n, const int64_t* nelim, nuq_cfloat* a, const int64_t* lda,
                          int64_t* info);
void nuq_lapack_zgetrfnpi(const int64_t* m, const int64_t* n, const int64_t* nelim, nuq_cdouble* a, const int64_t* lda,
                          int64_t* info);

/* Cholesky: full and packed. */
void nuq_lapack_spotrf(const char* uplo, const int64_t* n, float* a, const int64_t* lda, int64_t* info);
/* uplo picks the triangle that is read and overwritten; the other one may hold anything and keeps
   it. "L" gives A = L * L', "U" gives A = U' * U. For (4 2; 2 5) the lower factor is (2 0; 1 2):
   the root of 4, then 2 / 2, then the root of 5 - 1. */
void nuq_lapack_dpotrf(const char* uplo, const int64_t* n, double* a, const int64_t* lda, int64_t* info);
/* For Hermitian matrices the second factor is the conjugate transpose, so the second trsm of a
   solve takes "C" and not "T". Imaginary parts on the diagonal count as zero. */
void nuq_lapack_cpotrf(const char* uplo, const int64_t* n, nuq_cfloat* a, const int64_t* lda, int64_t* info);
/* A positive info k says that the leading square of order k isn't positive definite, and the
   factorization stops there. With (1 2; 2 1) the second pivot would be 1 - 4 = -3, so info is 2.
   This makes potrf a cheap test for definiteness too. */
void nuq_lapack_zpotrf(const char* uplo, const int64_t* n, nuq_cdouble* a, const int64_t* lda, int64_t* info);
/* Packed means the columns of one triangle one behind the other, n * (n + 1) / 2 elements without
   gaps. Counted from 1, element (i, j) is number i + (2n - j) * (j - 1) / 2 of a lower triangle
   and number i + j * (j - 1) / 2 of an upper one. For n = 3, (3,2) of the lower one is number 5: 3
   + 4 * 1 / 2. */
void nuq_lapack_spptrf(const char* uplo, const int64_t* n, float* ap, int64_t* info);
/* The uplo given here has to go to pptrs as well, since the array doesn't show which triangle it
   holds: for n = 3 its third number is element (3,1) of a lower triangle, but (2,2) of an upper
   one. A wrong letter isn't noticed and solves another system. */
void nuq_lapack_dpptrf(const char* uplo, const int64_t* n, double* ap, int64_t* info);
void nuq_lapack_cpptrf(const char* uplo, const int64_t* n, nuq_cfloat* ap, int64_t* info);
void nuq_lapack_zpptrf(const char* uplo, const int64_t* n, nuq_cdouble* ap, int64_t* info);

/* The inverse of a triangle. */
void nuq_lapack_strtri(const char* uplo, const char* diag, const int64_t* n, float* a, const int64_t* lda, int64_t* info);
/* With diag "U" the diagonal counts as ones and isn't read. With "N" an exact zero there makes
   info its position, and there is no inverse. The result replaces the triangle: (2 0; 1 4) becomes
   (0.5 0; -0.125 0.25), where -0.125 is -1 / (2 * 4). */
void nuq_lapack_dtrtri(const char* uplo, const char* diag, const int64_t* n, double* a, const int64_t* lda, int64_t* info);
/* The opposite triangle isn't touched, so L and U of getrf can be inverted one after the other in
   the array they share: the lower one with diag "U", because its ones aren't stored, and the upper
   one with "N". */
void nuq_lapack_ctrtri(const char* uplo, const char* diag, const int64_t* n, nuq_cfloat* a, const int64_t* lda, int64_t* info);
/* For solving systems the inverse is rarely the best way: trsm with the triangle itself needs less
   work and gives smaller errors. The inverse pays when its elements are wanted as such. */
void nuq_lapack_ztrtri(const char* uplo, const char* diag, const int64_t* n, nuq_cdouble* a, const int64_t* lda, int64_t* info);

/* LU factorizations that the user may stop: 1 when that happened. `thread` and `offset`, the number of columns on the left of
 * the matrix, only serve the progress report. Those with _omp check no arguments. */
int nuq_lapack_sgetrf_ib(const int64_t* m, const int64_t* n, float* a, const int64_t* lda, int64_t* ipiv, int64_t* info,
                         const int* thread, const int64_t* offset);
/* Two answers come back: the return value tells whether the user stopped the work, info how the
   numbers behaved. After a 1 the factors aren't complete, whatever info says, and mustn't go to a
   solve. The double version returns int64_t while the others return int, so one type of function
   pointer doesn't fit all four. */
int64_t nuq_lapack_dgetrf_ib(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, int64_t* ipiv, int64_t* info,
                             const int* thread, const int64_t* offset);
/* When a large matrix is factored in pieces and this piece begins at its column 129, offset is
   128, so that the report can speak of the whole matrix. It changes nothing in the computation. */
int nuq_lapack_cgetrf_ib(const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, int64_t* ipiv, int64_t* info,
                         const int* thread, const int64_t* offset);
/* Since offset is for the report, ipiv counts from the first row of the matrix that was passed. A
   caller who factors a lower part of a larger matrix has to add the number of rows above it to the
   pivots before using them on the whole. */
int nuq_lapack_zgetrf_ib(const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, int64_t* ipiv, int64_t* info,
                         const int* thread, const int64_t* offset);

/* threads goes by value, all other arguments by address. As nothing is checked, info can't warn of
   a negative size or of an lda below max(1, m): the caller has to see to that before the call. */
int nuq_lapack_sgetrf_ib_omp(int threads, const int64_t* m, const int64_t* n, float* a, const int64_t* lda, int64_t* ipiv,
                             int64_t* info, const int* thread, const int64_t* offset);
/* There is no double version with a number of threads. Code that is generated for all four types
   has to call dgetrf_ib for double, which also returns another type of integer. */
int nuq_lapack_cgetrf_ib_omp(int threads, const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, int64_t* ipiv,
                             int64_t* info, const int* thread, const int64_t* offset);
int nuq_lapack_zgetrf_ib_omp(int threads, const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, int64_t* ipiv,
                             int64_t* info, const int* thread, const int64_t* offset);

/* ---- Solutions from a factorization ----
 * gbtrs and pptrs go with gbtrf and pptrf above. For gttrs, pbtrs, pttrs, sytrs, hetrs, sptrs and hptrs your own LAPACK has to
 * factor, with 64-bit integers. Without one, use gbtrf and gbtrs for any matrix in bands, tridiagonal ones too. */

/* Tridiagonal LU; bands: LU and Cholesky. */
void nuq_lapack_sgttrs(const char* trans, const int64_t* n, const int64_t* nrhs, const float* dl, const float* d,
                       const float* du, const float* du2, const int64_t* ipiv, float* b, const int64_t* ldb, int64_t* info);
/* The arrays are those of gttrf: n - 1 multipliers in dl, the n pivots in d, and two diagonals
   above them in du and du2, with n - 1 and n - 2 elements. An interchange of neighbouring rows is
   what fills the second one. ipiv(i) is i or i + 1. For n = 5 the lengths are 4, 5, 4 and 3. */
void nuq_lapack_dgttrs(const char* trans, const int64_t* n, const int64_t* nrhs, const double* dl, const double* d,
                       const double* du, const double* du2, const int64_t* ipiv, double* b, const int64_t* ldb, int64_t* info);
/* "N" goes through L with its interchanges and then through U. "T" and "C" start with the
   transpose of U and come back through L. For complex numbers the two differ, as "C" also
   conjugates. */
void nuq_lapack_cgttrs(const char* trans, const int64_t* n, const int64_t* nrhs, const nuq_cfloat* dl, const nuq_cfloat* d,
                       const nuq_cfloat* du, const nuq_cfloat* du2, const int64_t* ipiv, nuq_cfloat* b, const int64_t* ldb,
                       int64_t* info);
/* The factors are const and b alone is overwritten, so one factorization can serve for many calls.
   Right sides that are known together are better passed as columns of one b, with ldb at least
   max(1, n). */
void nuq_lapack_zgttrs(const char* trans, const int64_t* n, const int64_t* nrhs, const nuq_cdouble* dl, const nuq_cdouble* d,
                       const nuq_cdouble* du, const nuq_cdouble* du2, const int64_t* ipiv, nuq_cdouble* b, const int64_t* ldb,
                       int64_t* info);

/* ku is the number of diagonals above the main one that A had, the same as for gbtrf, and not the
   kl + ku that U has by now: the routine adds kl itself. Info reports wrong arguments only; a zero
   pivot would be divided by, so the info of gbtrf has to be 0 first. */
void nuq_lapack_sgbtrs(const char* trans, const int64_t* n, const int64_t* kl, const int64_t* ku, const int64_t* nrhs,
                       const float* ab, const int64_t* ldab, const int64_t* ipiv, float* b, const int64_t* ldb, int64_t* info);
/* Take A = (1 2; 3 4) as a band with kl = ku = 1. gbtrf leaves the columns (-, -, 3, 1/3) and (-,
   4, 2/3, -) with ipiv {2, 2}. For b = {5, 11} the interchange gives {11, 5}, the multiplier 5 -
   11/3 = 4/3, and U then gives x2 = (4/3) / (2/3) = 2 and x1 = (11 - 4 * 2) / 3 = 1. */
void nuq_lapack_dgbtrs(const char* trans, const int64_t* n, const int64_t* kl, const int64_t* ku, const int64_t* nrhs,
                       const double* ab, const int64_t* ldab, const int64_t* ipiv, double* b, const int64_t* ldb,
                       int64_t* info);
/* For "T" and "C" the steps of the factorization are undone from the other end: first the
   transpose of U, then the multipliers from the last column to the first, each followed by its
   interchange. Doing all interchanges at once would be wrong, for the reason given at gbtrf. */
void nuq_lapack_cgbtrs(const char* trans, const int64_t* n, const int64_t* kl, const int64_t* ku, const int64_t* nrhs,
                       const nuq_cfloat* ab, const int64_t* ldab, const int64_t* ipiv, nuq_cfloat* b, const int64_t* ldb,
                       int64_t* info);
void nuq_lapack_zgbtrs(const char* trans, const int64_t* n, const int64_t* kl, const int64_t* ku, const int64_t* nrhs,
                       const nuq_cdouble* ab, const int64_t* ldab, const int64_t* ipiv, nuq_cdouble* b, const int64_t* ldb,
                       int64_t* info);

/* The factor has to come from pbtrf with the same uplo and kd. Cholesky makes no interchanges and
   nothing fills in outside the band, so ab needs kd + 1 rows and no spare ones, unlike the LU of a
   band. */
void nuq_lapack_spbtrs(const char* uplo, const int64_t* n, const int64_t* kd, const int64_t* nrhs, const float* ab,
                       const int64_t* ldab, float* b, const int64_t* ldb, int64_t* info);
/* A lower factor has its diagonal in row 1 of ab, an upper one in row kd + 1. With kd = 2, element
   (5,3) of a lower triangle stands in row 1 + 5 - 3 = 3 of column 3, and element (3,5) of an upper
   one in row 3 + 3 - 5 = 1 of column 5. */
void nuq_lapack_dpbtrs(const char* uplo, const int64_t* n, const int64_t* kd, const int64_t* nrhs, const double* ab,
                       const int64_t* ldab, double* b, const int64_t* ldb, int64_t* info);
/* The complex ones take Hermitian matrices: the second of the two triangular solves uses the
   conjugate transpose of the factor. */
void nuq_lapack_cpbtrs(const char* uplo, const int64_t* n, const int64_t* kd, const int64_t* nrhs, const nuq_cfloat* ab,
                       const int64_t* ldab, nuq_cfloat* b, const int64_t* ldb, int64_t* info);
void nuq_lapack_zpbtrs(const char* uplo, const int64_t* n, const int64_t* kd, const int64_t* nrhs, const nuq_cdouble* ab,
                       const int64_t* ldab, nuq_cdouble* b, const int64_t* ldb, int64_t* info);

/* Cholesky of a packed triangle. */
void nuq_lapack_spptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const float* ap, float* b, const int64_t* ldb,
                       int64_t* info);
/* Two triangular solves, the second with the transpose. The packed factor {2, 1, 2} belongs to A =
   (4 2; 2 5). For b = {8, 12} the first gives 8 / 2 = 4 and (12 - 4) / 2 = 4, the second 4 / 2 = 2
   and (4 - 2) / 2 = 1, so x = {1, 2}. */
void nuq_lapack_dpptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const double* ap, double* b, const int64_t* ldb,
                       int64_t* info);
/* Info tells of wrong arguments alone. A factor that pptrf gave up halfway, with a positive info,
   is taken for a complete one and gives a meaningless x. */
void nuq_lapack_cpptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cfloat* ap, nuq_cfloat* b,
                       const int64_t* ldb, int64_t* info);
void nuq_lapack_zpptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cdouble* ap, nuq_cdouble* b,
                       const int64_t* ldb, int64_t* info);

/* L * D * L' of a tridiagonal matrix. */
void nuq_lapack_spttrs(const int64_t* n, const int64_t* nrhs, const float* d, const float* e, float* b, const int64_t* ldb,
                       int64_t* info);
/* pttrf supplies the n elements of D in d and the n - 1 elements beside the diagonal of L in e.
   For A = (2 1; 1 3) these are {2, 2.5} and {0.5}. From b = {3, 4} the way down makes {3, 2.5},
   the division by D {1.5, 1} and the way up {1.5 - 0.5, 1} = {1, 1}. */
void nuq_lapack_dpttrs(const int64_t* n, const int64_t* nrhs, const double* d, const double* e, double* b, const int64_t* ldb,
                       int64_t* info);
/* Complex matrices need uplo, real ones don't: it tells whether e stands above the diagonal, in
   U^H * D * U, or below it, in L * D * L^H. The two differ by a conjugate, so the wrong letter
   solves with the conjugate of A and no error shows. d is real, because a Hermitian matrix has
   real pivots. */
void nuq_lapack_cpttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const float* d, const nuq_cfloat* e,
                       nuq_cfloat* b, const int64_t* ldb, int64_t* info);
void nuq_lapack_zpttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const double* d, const nuq_cdouble* e,
                       nuq_cdouble* b, const int64_t* ldb, int64_t* info);

/* Symmetric and Hermitian matrices with pivots of order 1 and 2: full and packed. */
void nuq_lapack_ssytrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const float* a, const int64_t* lda,
                       const int64_t* ipiv, float* b, const int64_t* ldb, int64_t* info);
/* ipiv also tells the shape of D. A positive ipiv(k) is a pivot of order 1, for which rows k and
   ipiv(k) changed places. Two equal negative neighbours are a pivot of order 2: with "L", rows k +
   1 and -ipiv(k) changed places, with "U" rows k - 1 and -ipiv(k). So the array can't go to laswp. */
void nuq_lapack_dsytrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const double* a, const int64_t* lda,
                       const int64_t* ipiv, double* b, const int64_t* ldb, int64_t* info);
/* Symmetric here means A = A^T without conjugates, also for complex elements. The factor must come
   from sytrf; one of hetrf has the same layout, but stands for a product with conjugates, and the
   mistake wouldn't be noticed. */
void nuq_lapack_csytrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cfloat* a, const int64_t* lda,
                       const int64_t* ipiv, nuq_cfloat* b, const int64_t* ldb, int64_t* info);
/* Pivots of order 2 are there because the diagonal alone can fail: (0 1; 1 0) is regular, yet has
   no element on its diagonal to divide by. Taken as one block of order 2 it is simply inverted. */
void nuq_lapack_zsytrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cdouble* a, const int64_t* lda,
                       const int64_t* ipiv, nuq_cdouble* b, const int64_t* ldb, int64_t* info);
/* The Hermitian counterpart, for factors of hetrf: D has real numbers on its diagonal, and the
   outer factors are each other's conjugate transposes. */
void nuq_lapack_chetrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cfloat* a, const int64_t* lda,
                       const int64_t* ipiv, nuq_cfloat* b, const int64_t* ldb, int64_t* info);
void nuq_lapack_zhetrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cdouble* a, const int64_t* lda,
                       const int64_t* ipiv, nuq_cdouble* b, const int64_t* ldb, int64_t* info);

/* As sytrs, with the factor of sptrf packed by columns and therefore without an lda. The signs in
   ipiv mean the same, and uplo must again be that of the factorization, since it decides where
   each element is looked for. */
void nuq_lapack_ssptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const float* ap, const int64_t* ipiv, float* b,
                       const int64_t* ldb, int64_t* info);
void nuq_lapack_dsptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const double* ap, const int64_t* ipiv,
                       double* b, const int64_t* ldb, int64_t* info);
void nuq_lapack_csptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cfloat* ap, const int64_t* ipiv,
                       nuq_cfloat* b, const int64_t* ldb, int64_t* info);
void nuq_lapack_zsptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cdouble* ap, const int64_t* ipiv,
                       nuq_cdouble* b, const int64_t* ldb, int64_t* info);
/* Hermitian factors in packed form, from hptrf. csptrs and this one take the same arguments, so
   the compiler can't tell when a factor goes to the wrong one of them. */
void nuq_lapack_chptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cfloat* ap, const int64_t* ipiv,
                       nuq_cfloat* b, const int64_t* ldb, int64_t* info);
void nuq_lapack_zhptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const nuq_cdouble* ap, const int64_t* ipiv,
                       nuq_cdouble* b, const int64_t* ldb, int64_t* info);

/* Triangles in bands and packed. */
void nuq_lapack_stbtrs(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* kd,
                       const int64_t* nrhs, const float* ab, const int64_t* ldab, float* b, const int64_t* ldb, int64_t* info);
/* A single triangle is solved with, not a product of two. Unlike the solves after a factorization,
   this one looks for zeros on the diagonal: a positive info is the place of the first, and then x
   hasn't been computed. With diag "U" there is nothing to look for. */
void nuq_lapack_dtbtrs(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* kd,
                       const int64_t* nrhs, const double* ab, const int64_t* ldab, double* b, const int64_t* ldb,
                       int64_t* info);
/* The triangle is stored as for pbtrs: kd + 1 rows, the diagonal in the first row for "L" and in
   the last for "U". With diag "U" the row of the diagonal still has its place in ab, though it
   isn't read. */
void nuq_lapack_ctbtrs(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* kd,
                       const int64_t* nrhs, const nuq_cfloat* ab, const int64_t* ldab, nuq_cfloat* b, const int64_t* ldb,
                       int64_t* info);
void nuq_lapack_ztbtrs(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* kd,
                       const int64_t* nrhs, const nuq_cdouble* ab, const int64_t* ldab, nuq_cdouble* b, const int64_t* ldb,
                       int64_t* info);

/* The packed counterpart, with the same test for zeros. Called with "L", "N" and then with "L",
   "T" on a factor of pptrf, it does in two calls what pptrs does in one, which helps where
   something has to happen between the two halves. */
void nuq_lapack_stptrs(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* nrhs,
                       const float* ap, float* b, const int64_t* ldb, int64_t* info);
void nuq_lapack_dtptrs(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* nrhs,
                       const double* ap, double* b, const int64_t* ldb, int64_t* info);
/* For complex triangles trans "T" and "C" are both allowed and give different results. The second
   half of a Hermitian solve needs "C". */
void nuq_lapack_ctptrs(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* nrhs,
                       const nuq_cfloat* ap, nuq_cfloat* b, const int64_t* ldb, int64_t* info);
void nuq_lapack_ztptrs(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* nrhs,
                       const nuq_cdouble* ap, nuq_cdouble* b, const int64_t* ldb, int64_t* info);

/* Tridiagonal LU without row interchanges: dl has the multipliers, d the reciprocals of the pivots, du is the
 * matrix's own. */
void nuq_lapack_sdttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const float* dl, const float* d,
                        const float* du, float* b, const int64_t* ldb, int64_t* info);
/* For A = (2 4; 6 15), dl is {3}, d is {1/2, 1/3} and du is {4}. With b = {6, 21} the way down
   gives 21 - 3 * 6 = 3, then x2 = 3 * 1/3 = 1 and x1 = (6 - 4 * 1) * 1/2 = 1. The pivots are
   multiplied by, since d already has their reciprocals. */
void nuq_lapack_ddttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const double* dl, const double* d,
                        const double* du, double* b, const int64_t* ldb, int64_t* info);
/* Arrays of gttrf don't fit: there d has the pivots themselves, and interchanges may have taken
   place. Without these no second diagonal fills in, which is why neither du2 nor ipiv appears. */
void nuq_lapack_cdttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const nuq_cfloat* dl, const nuq_cfloat* d,
                        const nuq_cfloat* du, nuq_cfloat* b, const int64_t* ldb, int64_t* info);
void nuq_lapack_zdttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const nuq_cdouble* dl, const nuq_cdouble* d,
                        const nuq_cdouble* du, nuq_cdouble* b, const int64_t* ldb, int64_t* info);

/* Upper triangular systems, one for each column of x: (A - w(r) I) x(r) = scale(r) b(r). */
void nuq_lapack_clatrsm_uxny(const char* trans, const int64_t* n, const int64_t* k, const nuq_cfloat* a, const int64_t* lda,
                             nuq_cfloat* x, const int64_t* ldx, float* scale, const float* cnorm, const nuq_cfloat* w,
                             const float* smin, const float* tscal);
/* The shift differs from column to column, which trsm can't do, as it has one matrix for the whole
   block. a is const, so the shifts aren't written to its diagonal. Since x(r) belongs to scale(r)
   times its right side, a caller who wants the solution for b(r) itself has to take scale(r) into
   account. The scales and norms are real also for complex matrices. */
void nuq_lapack_zlatrsm_uxny(const char* trans, const int64_t* n, const int64_t* k, const nuq_cdouble* a, const int64_t* lda,
                             nuq_cdouble* x, const int64_t* ldx, double* scale, const double* cnorm, const nuq_cdouble* w,
                             const double* smin, const double* tscal);

/* ---- Orthogonal factorizations ---- */

/* QR and LQ. */
void nuq_lapack_sgeqrf(const int64_t* m, const int64_t* n, float* a, const int64_t* lda, float* tau, float* work,
                       const int64_t* lwork, int64_t* info);
/* R replaces the upper triangle; below it stand the vectors of the reflectors, without their first
   element, which is 1. tau has min(m, n) elements. For the column (3, 4) the new diagonal element
   is -5, with the sign that avoids cancellation, tau is (-5 - 3) / -5 = 1.6 and the vector (1, 4 /
   (3 + 5)) = (1, 0.5). */
void nuq_lapack_dgeqrf(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, double* tau, double* work,
                       const int64_t* lwork, int64_t* info);
/* Q is the product H(1) * H(2) * ... of the reflectors I - tau * v * v^H. With a complex tau a
   reflector isn't its own inverse, so for Q^H the tau are conjugated. The routines for products
   with Q see to that by their trans. */
void nuq_lapack_cgeqrf(const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, nuq_cfloat* tau, nuq_cfloat* work,
                       const int64_t* lwork, int64_t* info);
/* lwork -1 is a question: nothing is factored, and the best size comes back in work[0], for
   complex types as its real part. At least max(1, n) is required; with more, columns can be
   handled in blocks. */
void nuq_lapack_zgeqrf(const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, nuq_cdouble* tau,
                       nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* A = L * Q, the way for matrices with fewer rows than columns: L replaces the lower triangle, and
   the vectors of the reflectors lie in the rows to the right of it. The least lwork is max(1, m),
   not n as for QR. */
void nuq_lapack_sgelqf(const int64_t* m, const int64_t* n, float* a, const int64_t* lda, float* tau, float* work,
                       const int64_t* lwork, int64_t* info);
/* This solves systems with more unknowns than equations: L * y = b by trsm, then y is filled up
   with zeros to n elements and multiplied by Q' with ormlq. Of all solutions that gives the
   shortest x. */
void nuq_lapack_dgelqf(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, double* tau, double* work,
                       const int64_t* lwork, int64_t* info);
/* In complex matrices the rows hold the conjugates of the vectors, and Q is H(k)^H * ... * H(1)^H.
   orglq and ormlq expect just that, so don't conjugate the rows before you pass them on. */
void nuq_lapack_cgelqf(const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, nuq_cfloat* tau, nuq_cfloat* work,
                       const int64_t* lwork, int64_t* info);
void nuq_lapack_zgelqf(const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, nuq_cdouble* tau,
                       nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* Q of a factorization, as a matrix. */
void nuq_lapack_sorgqr(const int64_t* m, const int64_t* n, const int64_t* k, float* a, const int64_t* lda, const float* tau,
                       float* work, const int64_t* lwork, int64_t* info);
/* Q takes the place of the reflectors and of R, so copy R away with lacpy first if it is still
   needed. k is the number of reflectors, and m >= n >= k must hold. */
void nuq_lapack_dorgqr(const int64_t* m, const int64_t* n, const int64_t* k, double* a, const int64_t* lda, const double* tau,
                       double* work, const int64_t* lwork, int64_t* info);
/* n decides how much of Q is made. After the QR of a 100 x 10 matrix, n = 10 gives ten columns
   that span the same space as the matrix. n = 100 gives the whole square Q; then a needs room for
   100 columns, of which the last 90 needn't hold anything before the call. */
void nuq_lapack_cungqr(const int64_t* m, const int64_t* n, const int64_t* k, nuq_cfloat* a, const int64_t* lda,
                       const nuq_cfloat* tau, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zungqr(const int64_t* m, const int64_t* n, const int64_t* k, nuq_cdouble* a, const int64_t* lda,
                       const nuq_cdouble* tau, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* For reflectors of a QL factorization: the last n columns of H(k) * ... * H(1), whose vectors
   stand in the last k columns of a. QR gives the first columns of a product in the other order, so
   the two can't replace each other. */
void nuq_lapack_sorgql(const int64_t* m, const int64_t* n, const int64_t* k, float* a, const int64_t* lda, const float* tau,
                       float* work, const int64_t* lwork, int64_t* info);
/* The vectors that sytrd leaves with uplo "U" are of this kind, but stand one column further to
   the right than orgql wants them. To build that Q as a matrix, first move them one column to the
   left and take order n - 1; the last row and column are those of the identity. */
void nuq_lapack_dorgql(const int64_t* m, const int64_t* n, const int64_t* k, double* a, const int64_t* lda, const double* tau,
                       double* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_cungql(const int64_t* m, const int64_t* n, const int64_t* k, nuq_cfloat* a, const int64_t* lda,
                       const nuq_cfloat* tau, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zungql(const int64_t* m, const int64_t* n, const int64_t* k, nuq_cdouble* a, const int64_t* lda,
                       const nuq_cdouble* tau, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* For RQ factorizations, whose vectors lie in rows: the last m rows of the product of k reflectors
   of order n, with n >= m >= k. The vectors are expected in the last k rows of a. */
void nuq_lapack_sorgrq(const int64_t* m, const int64_t* n, const int64_t* k, float* a, const int64_t* lda, const float* tau,
                       float* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_dorgrq(const int64_t* m, const int64_t* n, const int64_t* k, double* a, const int64_t* lda, const double* tau,
                       double* work, const int64_t* lwork, int64_t* info);
/* For complex elements the product is that of the conjugate transposes H(1)^H * ... * H(k)^H, and
   the rows hold conjugated vectors, as gerqf leaves them. */
void nuq_lapack_cungrq(const int64_t* m, const int64_t* n, const int64_t* k, nuq_cfloat* a, const int64_t* lda,
                       const nuq_cfloat* tau, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zungrq(const int64_t* m, const int64_t* n, const int64_t* k, nuq_cdouble* a, const int64_t* lda,
                       const nuq_cdouble* tau, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* The counterpart for gelqf: the first m rows of Q, with n >= m >= k. L is lost unless it was
   copied away before. */
void nuq_lapack_sorglq(const int64_t* m, const int64_t* n, const int64_t* k, float* a, const int64_t* lda, const float* tau,
                       float* work, const int64_t* lwork, int64_t* info);
/* After the LQ of a 10 x 100 matrix, m = k = 10 gives ten orthonormal rows of 100 elements. For
   all of Q, m is 100 and a needs as many rows, so its lda has to be large enough from the start. */
void nuq_lapack_dorglq(const int64_t* m, const int64_t* n, const int64_t* k, double* a, const int64_t* lda, const double* tau,
                       double* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_cunglq(const int64_t* m, const int64_t* n, const int64_t* k, nuq_cfloat* a, const int64_t* lda,
                       const nuq_cfloat* tau, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zunglq(const int64_t* m, const int64_t* n, const int64_t* k, nuq_cdouble* a, const int64_t* lda,
                       const nuq_cdouble* tau, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* Products with Q. */
void nuq_lapack_sormqr(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const float* a, const int64_t* lda, const float* tau, float* c, const int64_t* ldc, float* work,
                       const int64_t* lwork, int64_t* info);
/* C is replaced by Q * C, Q' * C, C * Q or C * Q', and Q itself isn't formed, which saves both
   time and an m x m array. Least squares take three calls: geqrf of A, this one with "L" and "T"
   on b, and trsm with the upper triangle on the first n rows. The rows below then hold the
   residual in rotated form. */
void nuq_lapack_dormqr(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const double* a, const int64_t* lda, const double* tau, double* c, const int64_t* ldc, double* work,
                       const int64_t* lwork, int64_t* info);
/* For complex types trans is "N" or "C". "T" is refused with an info, so code written for real
   matrices has to change the letter too. */
void nuq_lapack_cunmqr(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* tau, nuq_cfloat* c, const int64_t* ldc,
                       nuq_cfloat* work, const int64_t* lwork, int64_t* info);
/* The order of Q is that of the side it stands on: m for "L", n for "R", and k can't be larger.
   The least lwork is the other dimension, n or m, and -1 asks for the best one. */
void nuq_lapack_zunmqr(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* tau, nuq_cdouble* c, const int64_t* ldc,
                       nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* Products with the Q of a QL factorization, whose vectors are in the k columns of a. Reflectors
   of geqrf don't fit, as here the implied 1 is at the end of the part that is stored. */
void nuq_lapack_sormql(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const float* a, const int64_t* lda, const float* tau, float* c, const int64_t* ldc, float* work,
                       const int64_t* lwork, int64_t* info);
/* Eigenvectors z of the tridiagonal matrix become those of A by a product with the Q of sytrd.
   After uplo "U" that is this routine with m = n - 1, k = n - 1 and the vectors from column 2 on,
   which is a + lda; the last row of z stays. After "L" it is ormqr with a + 1, and z from its
   second row on. */
void nuq_lapack_dormql(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const double* a, const int64_t* lda, const double* tau, double* c, const int64_t* ldc, double* work,
                       const int64_t* lwork, int64_t* info);
void nuq_lapack_cunmql(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* tau, nuq_cfloat* c, const int64_t* ldc,
                       nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zunmql(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* tau, nuq_cdouble* c, const int64_t* ldc,
                       nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* The vectors lie in k rows, so a is k x m for side "L" and k x n for "R", and lda need be no
   larger than k. That differs from ormqr and ormql, where lda goes with the order of Q. */
void nuq_lapack_sormrq(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const float* a, const int64_t* lda, const float* tau, float* c, const int64_t* ldc, float* work,
                       const int64_t* lwork, int64_t* info);
void nuq_lapack_dormrq(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const double* a, const int64_t* lda, const double* tau, double* c, const int64_t* ldc, double* work,
                       const int64_t* lwork, int64_t* info);
void nuq_lapack_cunmrq(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* tau, nuq_cfloat* c, const int64_t* ldc,
                       nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zunmrq(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* tau, nuq_cdouble* c, const int64_t* ldc,
                       nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* Takes the rows that gelqf left, again k of them. trans "N" multiplies by the Q of A = L * Q,
   which goes from n unknowns to the rotated ones; the transpose goes back, and is the one that a
   shortest solution needs. */
void nuq_lapack_sormlq(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const float* a, const int64_t* lda, const float* tau, float* c, const int64_t* ldc, float* work,
                       const int64_t* lwork, int64_t* info);
void nuq_lapack_dormlq(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const double* a, const int64_t* lda, const double* tau, double* c, const int64_t* ldc, double* work,
                       const int64_t* lwork, int64_t* info);
/* As with the other complex products, "C" stands where real code has "T". The conjugated rows of
   gelqf are read as they are. */
void nuq_lapack_cunmlq(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* tau, nuq_cfloat* c, const int64_t* ldc,
                       nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zunmlq(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                       const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* tau, nuq_cdouble* c, const int64_t* ldc,
                       nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* QR of a matrix with far more rows than columns, and products with its Q. t has at least 5 elements, even where its size is
 * asked for. */
void nuq_lapack_sgetsqr(const int64_t* m, const int64_t* n, float* a, const int64_t* lda, float* t, const int64_t* tsize,
                        float* work, const int64_t* lwork, int64_t* info);
/* A tsize or lwork of -1 asks for sizes, which come back in t[0] and work[0]. That is why t must
   have its first five elements even then: after the factorization they also describe how the rows
   were divided into blocks, and gemtsqr reads them. */
void nuq_lapack_dgetsqr(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, double* t, const int64_t* tsize,
                        double* work, const int64_t* lwork, int64_t* info);
/* Blocks of rows are factored one after the other or side by side, and their triangles are joined
   into one, so that a tall matrix is read few times. R is in the upper triangle at the end, but
   the rest of a isn't in the form of geqrf: ormqr and orgqr can't use it. */
void nuq_lapack_cgetsqr(const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, nuq_cfloat* t,
                        const int64_t* tsize, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zgetsqr(const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, nuq_cdouble* t,
                        const int64_t* tsize, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* a, t and tsize have to be exactly those of getsqr, because the division into blocks is read from
   t. The Q that is applied is the large one, of order m for side "L" and n for "R". */
void nuq_lapack_sgemtsqr(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                         const float* a, const int64_t* lda, const float* t, const int64_t* tsize, float* c, const int64_t* ldc,
                         float* work, const int64_t* lwork, int64_t* info);
/* Least squares with very many equations: getsqr, this routine with "L" and "T" on the right
   sides, then trsm with the n x n triangle. It asks for its own lwork, which isn't that of getsqr. */
void nuq_lapack_dgemtsqr(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                         const double* a, const int64_t* lda, const double* t, const int64_t* tsize, double* c,
                         const int64_t* ldc, double* work, const int64_t* lwork, int64_t* info);
/* trans is "N" or "C" for complex elements, as for unmqr. */
void nuq_lapack_cgemtsqr(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                         const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* t, const int64_t* tsize, nuq_cfloat* c,
                         const int64_t* ldc, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zgemtsqr(const char* side, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                         const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* t, const int64_t* tsize, nuq_cdouble* c,
                         const int64_t* ldc, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* A panel, with the triangular factor T of its reflectors: QR, LQ, QL. geqrf_pfnr is QR without T. */
void nuq_lapack_sgeqrf_pf(const int64_t* m, const int64_t* n, float* a, const int64_t* lda, float* tau, float* t,
                          const int64_t* ldt, float* work, const float* threshold, int64_t* info);
/* T lets the reflectors of the panel act at once: their product is I - V * T * V', so the matrix
   to the right is updated by a few matrix products instead of one reflector after another. For two
   reflectors T has tau1 and tau2 on its diagonal and -tau1 * tau2 * (v1' * v2) above it. */
void nuq_lapack_dgeqrf_pf(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, double* tau, double* t,
                          const int64_t* ldt, double* work, const double* threshold, int64_t* info);
/* QR takes a threshold, a real number, at the place where LQ and QL take lwork, an integer. It is
   of the real type also for complex panels. */
void nuq_lapack_cgeqrf_pf(const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, nuq_cfloat* tau, nuq_cfloat* t,
                          const int64_t* ldt, nuq_cfloat* work, const float* threshold, int64_t* info);
void nuq_lapack_zgeqrf_pf(const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, nuq_cdouble* tau,
                          nuq_cdouble* t, const int64_t* ldt, nuq_cdouble* work, const double* threshold, int64_t* info);

/* The panel here is a block of rows, and the rows below it are what the caller updates with T,
   from the right. */
void nuq_lapack_sgelqf_pf(const int64_t* m, const int64_t* n, float* a, const int64_t* lda, float* tau, float* t,
                          const int64_t* ldt, float* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_dgelqf_pf(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, double* tau, double* t,
                          const int64_t* ldt, double* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_cgelqf_pf(const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, nuq_cfloat* tau, nuq_cfloat* t,
                          const int64_t* ldt, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zgelqf_pf(const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, nuq_cdouble* tau,
                          nuq_cdouble* t, const int64_t* ldt, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* QL works from the last column to the first, so what remains to be updated lies to the left of
   the panel. In LAPACK's convention for products in this order T is a lower triangle, while that
   of QR is an upper one. */
void nuq_lapack_sgeqlf_pf(const int64_t* m, const int64_t* n, float* a, const int64_t* lda, float* tau, float* t,
                          const int64_t* ldt, float* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_dgeqlf_pf(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, double* tau, double* t,
                          const int64_t* ldt, double* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_cgeqlf_pf(const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, nuq_cfloat* tau, nuq_cfloat* t,
                          const int64_t* ldt, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zgeqlf_pf(const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, nuq_cdouble* tau,
                          nuq_cdouble* t, const int64_t* ldt, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* There is no info, so nothing tells of a wrong argument. Where T is needed after all, it has to
   be formed from the vectors and tau, or the reflectors go to ormqr, which needs none from its
   caller. */
void nuq_lapack_sgeqrf_pfnr(const int64_t* m, const int64_t* n, float* a, const int64_t* lda, float* tau, float* work,
                            const int64_t* lwork);
void nuq_lapack_dgeqrf_pfnr(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, double* tau, double* work,
                            const int64_t* lwork);
void nuq_lapack_cgeqrf_pfnr(const int64_t* m, const int64_t* n, nuq_cfloat* a, const int64_t* lda, nuq_cfloat* tau,
                            nuq_cfloat* work, const int64_t* lwork);
void nuq_lapack_zgeqrf_pfnr(const int64_t* m, const int64_t* n, nuq_cdouble* a, const int64_t* lda, nuq_cdouble* tau,
                            nuq_cdouble* work, const int64_t* lwork);

/* ---- Eigenvalues of symmetric and Hermitian matrices ---- */

/* To tridiagonal form: full, packed, and a full one column by column. */
void nuq_lapack_ssytrd(const char* uplo, const int64_t* n, float* a, const int64_t* lda, float* d, float* e, float* tau,
                       float* work, const int64_t* lwork, int64_t* info);
/* T = Q' * A * Q has the eigenvalues of A. d takes its n diagonal elements, e the n - 1 beside
   them, tau one number for each of n - 1 reflectors. Their vectors stay in the triangle that uplo
   names, beyond e, and are needed again as soon as eigenvectors are wanted. */
void nuq_lapack_dsytrd(const char* uplo, const int64_t* n, double* a, const int64_t* lda, double* d, double* e, double* tau,
                       double* work, const int64_t* lwork, int64_t* info);
/* The tridiagonal matrix of a Hermitian one is real, hence the float arrays d and e. So the
   eigenvalue steps that follow work with real numbers, and complex ones return with Q, when the
   vectors are carried back. */
void nuq_lapack_chetrd(const char* uplo, const int64_t* n, nuq_cfloat* a, const int64_t* lda, float* d, float* e,
                       nuq_cfloat* tau, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
/* With "L" the vector of reflector i begins at row i + 1 with an implied 1: for n = 4 there are
   three, beginning in rows 2, 3 and 4. Row 1 of the vectors is therefore left alone when Q is
   applied. */
void nuq_lapack_zhetrd(const char* uplo, const int64_t* n, nuq_cdouble* a, const int64_t* lda, double* d, double* e,
                       nuq_cdouble* tau, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* The vectors stay inside ap, between the places of e and the end of the triangle. ormqr and ormql
   read a full array, so to use them the triangle has to be unpacked first, for instance by
   tpunpack. */
void nuq_lapack_ssptrd(const char* uplo, const int64_t* n, float* ap, float* d, float* e, float* tau, int64_t* info);
void nuq_lapack_dsptrd(const char* uplo, const int64_t* n, double* ap, double* d, double* e, double* tau, int64_t* info);
void nuq_lapack_chptrd(const char* uplo, const int64_t* n, nuq_cfloat* ap, float* d, float* e, nuq_cfloat* tau, int64_t* info);
void nuq_lapack_zhptrd(const char* uplo, const int64_t* n, nuq_cdouble* ap, double* d, double* e, nuq_cdouble* tau,
                       int64_t* info);

/* The same result as sytrd without a work array. Taking one column at a time, it can't gather
   updates into matrix products, so it suits small matrices and the last part of a larger one. */
void nuq_lapack_ssytd3(const char* uplo, const int64_t* n, float* a, const int64_t* lda, float* d, float* e, float* tau,
                       int64_t* info);
void nuq_lapack_dsytd3(const char* uplo, const int64_t* n, double* a, const int64_t* lda, double* d, double* e, double* tau,
                       int64_t* info);
void nuq_lapack_chetd3(const char* uplo, const int64_t* n, nuq_cfloat* a, const int64_t* lda, float* d, float* e,
                       nuq_cfloat* tau, int64_t* info);
void nuq_lapack_zhetd3(const char* uplo, const int64_t* n, nuq_cdouble* a, const int64_t* lda, double* d, double* e,
                       nuq_cdouble* tau, int64_t* info);

/* The first nb columns, and in w what the update of the others needs. */
void nuq_lapack_slatrd(const char* uplo, const int64_t* n, const int64_t* nb, float* a, const int64_t* lda, float* e,
                       float* tau, float* w, const int64_t* ldw);
/* The part that isn't reduced yet is left as it was: the caller subtracts V * W' + W * V' by syr2k
   before the next panel starts. With uplo "U" the panel is made of the last nb columns and the
   work goes upwards, as in LAPACK. */
void nuq_lapack_dlatrd(const char* uplo, const int64_t* n, const int64_t* nb, double* a, const int64_t* lda, double* e,
                       double* tau, double* w, const int64_t* ldw);
/* For Hermitian matrices the update is her2k with V * W^H + W * V^H. e is real while tau and w are
   complex. */
void nuq_lapack_clatrd(const char* uplo, const int64_t* n, const int64_t* nb, nuq_cfloat* a, const int64_t* lda, float* e,
                       nuq_cfloat* tau, nuq_cfloat* w, const int64_t* ldw);
/* There is no d: the diagonal of the reduced columns is in a, and the places beside it hold the
   ones that begin the vectors, because the update reads them. After it a caller moves the diagonal
   to d and puts e back into a. */
void nuq_lapack_zlatrd(const char* uplo, const int64_t* n, const int64_t* nb, nuq_cdouble* a, const int64_t* lda, double* e,
                       nuq_cdouble* tau, nuq_cdouble* w, const int64_t* ldw);

/* Eigenvalues and eigenvectors of a tridiagonal matrix, from those of its halves; laed2 and laed3 are steps of it. */
void nuq_lapack_slaed0(const int64_t* icompq, const int64_t* qsiz, const int64_t* n, float* d, float* e, float* q,
                       const int64_t* ldq, float* qstore, const int64_t* ldqs, float* work, int64_t* iwork, int64_t* info);
/* icompq 0 finds eigenvalues alone, 2 also the vectors of the tridiagonal matrix, and 1 multiplies
   the matrix that q has on entry, so that the vectors of the original matrix come out. qstore
   serves for 1. d ends in ascending order and e is destroyed, so keep a copy if the matrix is
   needed afterwards. */
void nuq_lapack_dlaed0(const int64_t* icompq, const int64_t* qsiz, const int64_t* n, double* d, double* e, double* q,
                       const int64_t* ldq, double* qstore, const int64_t* ldqs, double* work, int64_t* iwork, int64_t* info);
/* icompq is missing, as the complex version always does what 1 means above: q comes in with the
   qsiz x n unitary matrix of the reduction and leaves with the vectors. The tridiagonal problem is
   real, hence rwork. */
void nuq_lapack_claed0(const int64_t* qsiz, const int64_t* n, float* d, float* e, nuq_cfloat* q, const int64_t* ldq,
                       nuq_cfloat* qstore, const int64_t* ldqs, float* rwork, int64_t* iwork, int64_t* info);
/* A positive info names the part that failed: its first row is info / (n + 1), its last the
   remainder. With n = 100, an info of 513 is 5 * 101 + 8, so rows 5 to 8. */
void nuq_lapack_zlaed0(const int64_t* qsiz, const int64_t* n, double* d, double* e, nuq_cdouble* q, const int64_t* ldq,
                       nuq_cdouble* qstore, const int64_t* ldqs, double* rwork, int64_t* iwork, int64_t* info);

/* Two solved halves, the first of order n1, are joined by a correction of rank one, rho * z * z'.
   This step sets aside the eigenvalues that the correction doesn't change, and k is the number of
   those that are left for laed3. The smaller k is, the less work follows. */
void nuq_lapack_slaed2(int64_t* k, const int64_t* n, const int64_t* n1, float* d, float* q, const int64_t* ldq, int64_t* indxq,
                       float* rho, float* z, float* dlamda, float* w, float* q2, int64_t* indx, int64_t* indxc, int64_t* indxp,
                       int64_t* coltyp, int64_t* info);
/* An eigenvalue is set aside when its element of z is negligible, or when it lies so close to
   another that a rotation can make one of the two elements zero. indxq has to sort each half in
   ascending order on entry. d, q and rho are changed, so the call can't be repeated with the same
   arrays. */
void nuq_lapack_dlaed2(int64_t* k, const int64_t* n, const int64_t* n1, double* d, double* q, const int64_t* ldq,
                       int64_t* indxq, double* rho, double* z, double* dlamda, double* w, double* q2, int64_t* indx,
                       int64_t* indxc, int64_t* indxp, int64_t* coltyp, int64_t* info);

/* The k new eigenvalues are roots of 1 + rho * sum of z(i)^2 / (d(i) - x) = 0, one between each
   pair of neighbouring d(i) and one beyond the end. Their vectors are then multiplied by the
   packed columns in q2. */
void nuq_lapack_slaed3(const int64_t* k, const int64_t* n, const int64_t* n1, float* d, float* q, const int64_t* ldq,
                       const float* rho, float* dlamda, const float* q2, const int64_t* indx, const int64_t* ctot, float* w,
                       float* s, int64_t* info);
/* dlamda, w, q2 and rho go straight from laed2 to here. indx is what laed2 calls indxc, and ctot
   the counts of the four kinds of columns that it leaves at the start of coltyp. With k = 0 there
   is nothing to do. */
void nuq_lapack_dlaed3(const int64_t* k, const int64_t* n, const int64_t* n1, double* d, double* q, const int64_t* ldq,
                       const double* rho, double* dlamda, const double* q2, const int64_t* indx, const int64_t* ctot, double* w,
                       double* s, int64_t* info);

/* Eigenvectors of a tridiagonal matrix for given eigenvalues. */
void nuq_lapack_sstein(const int64_t* n, const float* d, const float* e, const int64_t* m, const float* w,
                       const int64_t* iblock, const int64_t* isplit, float* z, const int64_t* ldz, float* work, int64_t* iwork,
                       int64_t* ifail, int64_t* info);
/* Inverse iteration: each vector is the solution of a system that is shifted by its eigenvalue and
   so nearly singular. The m values in w must be grouped by block and ascend within each, as stebz
   orders them with "B", because vectors of close eigenvalues are made orthogonal to those before
   them. A positive info counts the vectors that didn't converge, and ifail lists them. */
void nuq_lapack_dstein(const int64_t* n, const double* d, const double* e, const int64_t* m, const double* w,
                       const int64_t* iblock, const int64_t* isplit, double* z, const int64_t* ldz, double* work,
                       int64_t* iwork, int64_t* ifail, int64_t* info);

/* k sequences of rotations, one after the other: cosines and sines stand side by side in 2k columns. Both names of a type do
 * the same. work, lwork and info aren't used. */
void nuq_lapack_slasr3(const char* side, const char* pivot, const char* direct, const int64_t* m, const int64_t* n,
                       const int64_t* k, const float* cs, const int64_t* ldcs, float* a, const int64_t* lda, float* work,
                       const int64_t* lwork, int64_t* info);
/* k = 3 sequences take six columns of cs. Their order matters, as rotations of the same rows or
   columns don't commute. Passing many at once lets a piece of a take several of them while it is
   in the cache, where lasr would go through the matrix once for each. */
void nuq_lapack_dlasr3(const char* side, const char* pivot, const char* direct, const int64_t* m, const int64_t* n,
                       const int64_t* k, const double* cs, const int64_t* ldcs, double* a, const int64_t* lda, double* work,
                       const int64_t* lwork, int64_t* info);
void nuq_lapack_slasr3_csd(const char* side, const char* pivot, const char* direct, const int64_t* m, const int64_t* n,
                           const int64_t* k, const float* cs, const int64_t* ldcs, float* a, const int64_t* lda, float* work,
                           const int64_t* lwork, int64_t* info);
void nuq_lapack_dlasr3_csd(const char* side, const char* pivot, const char* direct, const int64_t* m, const int64_t* n,
                           const int64_t* k, const double* cs, const int64_t* ldcs, double* a, const int64_t* lda, double* work,
                           const int64_t* lwork, int64_t* info);

/* ---- Eigenvalues of a pair of matrices ---- */

/* The second matrix is upper triangular: to Hessenberg and triangular form, then to eigenvalues alpha / beta. */
void nuq_lapack_cgghrd(const char* compq, const char* compz, const int64_t* n, const int64_t* ilo, const int64_t* ihi,
                       nuq_cfloat* a, const int64_t* lda, nuq_cfloat* b, const int64_t* ldb, nuq_cfloat* q, const int64_t* ldq,
                       nuq_cfloat* z, const int64_t* ldz, int64_t* info);
/* compq and compz are "N" for no matrix, "I" to start from the identity, and "V" to multiply the
   one that is passed. If B isn't triangular yet, factor it with geqrf, apply Q^H to A with unmqr,
   and pass that Q here with "V". Rows and columns outside ilo to ihi are taken as triangular in A
   already. */
void nuq_lapack_zgghrd(const char* compq, const char* compz, const int64_t* n, const int64_t* ilo, const int64_t* ihi,
                       nuq_cdouble* a, const int64_t* lda, nuq_cdouble* b, const int64_t* ldb, nuq_cdouble* q,
                       const int64_t* ldq, nuq_cdouble* z, const int64_t* ldz, int64_t* info);

/* h and t are what gghrd left. job "E" is for eigenvalues alone, "S" also for the triangular
   forms. They come as pairs because beta may be 0, which stands for an infinite eigenvalue: test
   beta before you divide. alpha = 4 with beta = 2 is the eigenvalue 2. */
void nuq_lapack_chgeqz(const char* job, const char* compq, const char* compz, const int64_t* n, const int64_t* ilo,
                       const int64_t* ihi, nuq_cfloat* h, const int64_t* ldh, nuq_cfloat* t, const int64_t* ldt,
                       nuq_cfloat* alpha, nuq_cfloat* beta, nuq_cfloat* q, const int64_t* ldq, nuq_cfloat* z,
                       const int64_t* ldz, nuq_cfloat* work, const int64_t* lwork, float* rwork, int64_t* info);
/* After an info from 1 to n the iteration didn't converge; the pairs behind that position are
   right, those up to it aren't. The triangular forms aren't complete either. */
void nuq_lapack_zhgeqz(const char* job, const char* compq, const char* compz, const int64_t* n, const int64_t* ilo,
                       const int64_t* ihi, nuq_cdouble* h, const int64_t* ldh, nuq_cdouble* t, const int64_t* ldt,
                       nuq_cdouble* alpha, nuq_cdouble* beta, nuq_cdouble* q, const int64_t* ldq, nuq_cdouble* z,
                       const int64_t* ldz, nuq_cdouble* work, const int64_t* lwork, double* rwork, int64_t* info);

/* The rotations that both leave to Q and Z: nbat sequences, of which number k turns columns jfirst to jlast. Column k of the
 * four arrays, each n x nbat, has its cosines and sines. gghrd_applycr goes from the last columns to the first, and the
 * rotation of columns i - 1 and i stands in row i; hgeqz_applycr from the first to the last, and there it stands in row i - 1.
 * Before that, column jlast of Z is multiplied by zscale. nbat is 0 afterwards, and all of zscale 1. */
void nuq_lapack_cgghrd_applycr(int64_t* nbat, const int64_t* n, const int64_t* wantq, nuq_cfloat* q, const int64_t* ldq,
                               const int64_t* wantz, nuq_cfloat* z, const int64_t* ldz, const int64_t* jfirst,
                               const int64_t* jlast, float* cq, float* cz, nuq_cfloat* sq, nuq_cfloat* sz, nuq_cfloat* zscale);
/* With jfirst = 2 and jlast = 4 this turns columns 3 and 4 by the numbers in row 4, then columns 2
   and 3 by those in row 3. Rotations are gathered so that Q and Z are passed over once for many
   sequences. Whoever gathers has to call this once more at the end, or the last ones are missing
   from Q and Z. */
void nuq_lapack_zgghrd_applycr(int64_t* nbat, const int64_t* n, const int64_t* wantq, nuq_cdouble* q, const int64_t* ldq,
                               const int64_t* wantz, nuq_cdouble* z, const int64_t* ldz, const int64_t* jfirst,
                               const int64_t* jlast, double* cq, double* cz, nuq_cdouble* sq, nuq_cdouble* sz,
                               nuq_cdouble* zscale);

/* For the same jfirst = 2 and jlast = 4 the order is the other one: columns 2 and 3 by row 2, then
   columns 3 and 4 by row 3. The arguments are those of gghrd_applycr, so the wrong routine
   compiles and gives a wrong Q. */
void nuq_lapack_chgeqz_applycr(int64_t* nbat, const int64_t* n, const int64_t* wantq, nuq_cfloat* q, const int64_t* ldq,
                               const int64_t* wantz, nuq_cfloat* z, const int64_t* ldz, const int64_t* jfirst,
                               const int64_t* jlast, float* cq, float* cz, nuq_cfloat* sq, nuq_cfloat* sz, nuq_cfloat* zscale);
/* As nbat is 0 and zscale 1 afterwards, the arrays can be filled again from their first column
   without further preparation. Cosines are real and sines complex. */
void nuq_lapack_zhgeqz_applycr(int64_t* nbat, const int64_t* n, const int64_t* wantq, nuq_cdouble* q, const int64_t* ldq,
                               const int64_t* wantz, nuq_cdouble* z, const int64_t* ldz, const int64_t* jfirst,
                               const int64_t* jlast, double* cq, double* cz, nuq_cdouble* sq, nuq_cdouble* sz,
                               nuq_cdouble* zscale);

/* ---- To bidiagonal form, and band matrices ---- */

/* The first nb rows and columns on the way to bidiagonal form, and in x and y what the update of the others needs. */
void nuq_lapack_slabrd(const int64_t* m, const int64_t* n, const int64_t* nb, float* a, const int64_t* lda, float* d, float* e,
                       float* tauq, float* taup, float* x, const int64_t* ldx, float* y, const int64_t* ldy);
/* The rest of the matrix then needs A - V * Y' - X * U', two matrix products that the caller
   makes, with V and U the vectors left in the columns and rows of a. If m >= n the form is upper
   bidiagonal, else lower, so e lies above or below the diagonal. */
void nuq_lapack_dlabrd(const int64_t* m, const int64_t* n, const int64_t* nb, double* a, const int64_t* lda, double* d,
                       double* e, double* tauq, double* taup, double* x, const int64_t* ldx, double* y, const int64_t* ldy);
/* x has m rows and y has n, both nb columns. d and e are real for complex matrices as well, and
   the products of the update use conjugate transposes. */
void nuq_lapack_clabrd(const int64_t* m, const int64_t* n, const int64_t* nb, nuq_cfloat* a, const int64_t* lda, float* d,
                       float* e, nuq_cfloat* tauq, nuq_cfloat* taup, nuq_cfloat* x, const int64_t* ldx, nuq_cfloat* y,
                       const int64_t* ldy);
void nuq_lapack_zlabrd(const int64_t* m, const int64_t* n, const int64_t* nb, nuq_cdouble* a, const int64_t* lda, double* d,
                       double* e, nuq_cdouble* tauq, nuq_cdouble* taup, nuq_cdouble* x, const int64_t* ldx, nuq_cdouble* y,
                       const int64_t* ldy);

/* Band matrices with kd diagonals below or above the main one, to tridiagonal form. ab has at least 2 * kd rows, of which the
 * lower triangle uses the first. In an upper one, sbrdbn wants the diagonal in row 2 * kd. sbrdbm also makes Q (vect "V"), or
 * multiplies q by it ("U"); it wants upper triangles as LAPACK does. */
void nuq_lapack_ssbrdbn(const char* uplo, const int64_t* n, const int64_t* kd, float* ab, const int64_t* ldab, float* d,
                        float* e, float* work, const int64_t* lwork, int64_t* info);
/* With kd = 2 ab has at least four rows. The diagonal of an upper triangle goes to row 4, so
   element (1,3) stands in row 4 + 1 - 3 = 2. The routine has no q and is the one to take when
   eigenvalues alone are wanted. */
void nuq_lapack_dsbrdbn(const char* uplo, const int64_t* n, const int64_t* kd, double* ab, const int64_t* ldab, double* d,
                        double* e, double* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_chbrdbn(const char* uplo, const int64_t* n, const int64_t* kd, nuq_cfloat* ab, const int64_t* ldab, float* d,
                        float* e, nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zhbrdbn(const char* uplo, const int64_t* n, const int64_t* kd, nuq_cdouble* ab, const int64_t* ldab, double* d,
                        double* e, nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* An upper triangle with kd = 2 has its diagonal in row 3 here, but in row 4 for sbrdbn, so an
   array that was filled for one can't be passed to the other. */
void nuq_lapack_ssbrdbm(const char* vect, const char* uplo, const int64_t* n, const int64_t* kd, float* ab, const int64_t* ldab,
                        float* d, float* e, float* q, const int64_t* ldq, float* work, const int64_t* lwork, int64_t* info);
/* "U" is for reductions in two stages: if q has the matrix that brought a full A to band form, it
   comes out as the one that leads from A to the tridiagonal matrix, and can then take part in
   finding the vectors of A. */
void nuq_lapack_dsbrdbm(const char* vect, const char* uplo, const int64_t* n, const int64_t* kd, double* ab,
                        const int64_t* ldab, double* d, double* e, double* q, const int64_t* ldq, double* work,
                        const int64_t* lwork, int64_t* info);
/* d and e are real, q is complex: the phases that make the tridiagonal matrix real end up in q. */
void nuq_lapack_chbrdbm(const char* vect, const char* uplo, const int64_t* n, const int64_t* kd, nuq_cfloat* ab,
                        const int64_t* ldab, float* d, float* e, nuq_cfloat* q, const int64_t* ldq, nuq_cfloat* work,
                        const int64_t* lwork, int64_t* info);
void nuq_lapack_zhbrdbm(const char* vect, const char* uplo, const int64_t* n, const int64_t* kd, nuq_cdouble* ab,
                        const int64_t* ldab, double* d, double* e, nuq_cdouble* q, const int64_t* ldq, nuq_cdouble* work,
                        const int64_t* lwork, int64_t* info);

/* a times the reflectors I - tau v v^H whose vectors, of nb elements at most, begin in columns 1, 2, ... of a. That of column c
 * stands in rows c, c + 1, ... of column (c - 1) mod nb + 1 of v, its first element too. Blocks of nb reflectors are applied
 * from the last to the first, those of a block in their order. */
void nuq_lapack_slaeh2(const int64_t* m, const int64_t* n, const int64_t* nb, const float* tau, const float* v,
                       const int64_t* ldv, float* a, const int64_t* lda, float* work);
/* With nb = 3 the vector for column 5 is in rows 5, 6 and 7 of column 4 mod 3 + 1 = 2 of v. For n
   = 7 the blocks begin at 1, 4 and 7, so the order is 7, then 4, 5, 6, then 1, 2, 3. Vectors near
   the end are cut off at n: that of column 6 has two elements. */
void nuq_lapack_dlaeh2(const int64_t* m, const int64_t* n, const int64_t* nb, const double* tau, const double* v,
                       const int64_t* ldv, double* a, const int64_t* lda, double* work);
/* As the first element is stored too, vectors left by geqrf don't fit as they are: their ones
   aren't in the array, but R is in that place. */
void nuq_lapack_claeh2(const int64_t* m, const int64_t* n, const int64_t* nb, const nuq_cfloat* tau, const nuq_cfloat* v,
                       const int64_t* ldv, nuq_cfloat* a, const int64_t* lda, nuq_cfloat* work);
void nuq_lapack_zlaeh2(const int64_t* m, const int64_t* n, const int64_t* nb, const nuq_cdouble* tau, const nuq_cdouble* v,
                       const int64_t* ldv, nuq_cdouble* a, const int64_t* lda, nuq_cdouble* work);

/* An m x n matrix in full storage, zero outside its kl diagonals below and ku above the main one, to upper bidiagonal form
 * B = Q^H A P. Afterwards work has the diagonal in its first n elements and the one above behind them. vect "Q", "P", "B": q
 * and pt are multiplied by Q and P^H (layout > 0: q Q and P^H pt), or by Q^H and P (Q^H q and pt P). The other dimension of q
 * is m, or ncc when m > n. c isn't used. With complex elements and more than one thread, reflectors I - tau v v^H are left
 * instead: from the left in the columns of a, from the right as conjugates in its rows. The tau of the first in each column and
 * row stand in the last 2 max(m, n) elements of work, the others in front of their vectors. */
void nuq_lapack_sgbbrdm(const char* vect, const int64_t* layout, const int64_t* m, const int64_t* n, const int64_t* ncc,
                        const int64_t* kl, const int64_t* ku, float* a, const int64_t* lda, float* q, const int64_t* ldq,
                        float* pt, const int64_t* ldpt, float* c, const int64_t* ldc, float* work, const int64_t* lwork,
                        int64_t* info);
/* For n = 4 the diagonal is in work[0] to work[3] and the elements above it in work[4] to work[6].
   So work isn't mere scratch space: copy these out before it is used again. B has the singular
   values of A, since Q and P are orthogonal. */
void nuq_lapack_dgbbrdm(const char* vect, const int64_t* layout, const int64_t* m, const int64_t* n, const int64_t* ncc,
                        const int64_t* kl, const int64_t* ku, double* a, const int64_t* lda, double* q, const int64_t* ldq,
                        double* pt, const int64_t* ldpt, double* c, const int64_t* ldc, double* work, const int64_t* lwork,
                        int64_t* info);
/* A caller with complex matrices has to be ready for both results, as the number of threads
   decides between them. With reflectors, an m = 6 by n = 4 matrix has the first tau of its columns
   and rows in the last 12 elements of work, so their place depends on lwork. */
void nuq_lapack_cgbbrdm(const char* vect, const int64_t* layout, const int64_t* m, const int64_t* n, const int64_t* ncc,
                        const int64_t* kl, const int64_t* ku, nuq_cfloat* a, const int64_t* lda, nuq_cfloat* q,
                        const int64_t* ldq, nuq_cfloat* pt, const int64_t* ldpt, nuq_cfloat* c, const int64_t* ldc,
                        nuq_cfloat* work, const int64_t* lwork, int64_t* info);
void nuq_lapack_zgbbrdm(const char* vect, const int64_t* layout, const int64_t* m, const int64_t* n, const int64_t* ncc,
                        const int64_t* kl, const int64_t* ku, nuq_cdouble* a, const int64_t* lda, nuq_cdouble* q,
                        const int64_t* ldq, nuq_cdouble* pt, const int64_t* ldpt, nuq_cdouble* c, const int64_t* ldc,
                        nuq_cdouble* work, const int64_t* lwork, int64_t* info);

/* Applies the reflectors of kg sweeps: those from the left, job "C", or from the right. The first ones have l1 elements, the
 * next ones lb. t has a square of order nslot for each thread, one below the other; w as many elements as nslot rows or columns
 * of x. */
void nuq_lapack_slasinc(const char* job, const int64_t* layout, const int64_t* nv, const int64_t* kg, const int64_t* l1,
                        const int64_t* lb, const float* a, const int64_t* lda, const float* tau, const int64_t* nx, float* x,
                        const int64_t* ldx, const int64_t* nslot, float* t, const int64_t* ldt, float* w, const int64_t* ldw);
/* With nslot = 32 and four threads, t has 32 columns and 4 * 32 = 128 rows, so ldt is at least
   128. Each thread builds in its own square, and a smaller ldt would let them overlap. */
void nuq_lapack_dlasinc(const char* job, const int64_t* layout, const int64_t* nv, const int64_t* kg, const int64_t* l1,
                        const int64_t* lb, const double* a, const int64_t* lda, const double* tau, const int64_t* nx, double* x,
                        const int64_t* ldx, const int64_t* nslot, double* t, const int64_t* ldt, double* w, const int64_t* ldw);

/* ---- Copies and norms ---- */

/* Row interchanges; a copy; a matrix with beta on the diagonal and alpha elsewhere. */
void nuq_lapack_slaswp(const int64_t* n, float* a, const int64_t* lda, const int64_t* k1, const int64_t* k2,
                       const int64_t* ipiv, const int64_t* incx);
/* ipiv is a list of swaps, made one after the other, and not a permutation. {3, 3, 3} turns the
   rows a b c into c b a, then into c a b, and the last one changes nothing. A negative incx goes
   from k2 back to k1, which undoes the same list. */
void nuq_lapack_dlaswp(const int64_t* n, double* a, const int64_t* lda, const int64_t* k1, const int64_t* k2,
                       const int64_t* ipiv, const int64_t* incx);
/* n is the number of columns to change, and the number of rows isn't asked for: k1, k2 and the
   pivots say which rows are touched. So for right sides n is their number, while k2 is the order
   of the system. */
void nuq_lapack_claswp(const int64_t* n, nuq_cfloat* a, const int64_t* lda, const int64_t* k1, const int64_t* k2,
                       const int64_t* ipiv, const int64_t* incx);
void nuq_lapack_zlaswp(const int64_t* n, nuq_cdouble* a, const int64_t* lda, const int64_t* k1, const int64_t* k2,
                       const int64_t* ipiv, const int64_t* incx);

/* "U" and "L" copy that triangle with its diagonal, any other letter the whole matrix. The rest of
   b keeps what it had: to get R as a matrix with zeros below the diagonal, clear b first. */
void nuq_lapack_slacpy(const char* uplo, const int64_t* m, const int64_t* n, const float* a, const int64_t* lda, float* b,
                       const int64_t* ldb);
void nuq_lapack_dlacpy(const char* uplo, const int64_t* m, const int64_t* n, const double* a, const int64_t* lda, double* b,
                       const int64_t* ldb);
void nuq_lapack_clacpy(const char* uplo, const int64_t* m, const int64_t* n, const nuq_cfloat* a, const int64_t* lda,
                       nuq_cfloat* b, const int64_t* ldb);
void nuq_lapack_zlacpy(const char* uplo, const int64_t* m, const int64_t* n, const nuq_cdouble* a, const int64_t* lda,
                       nuq_cdouble* b, const int64_t* ldb);

/* alpha, for the elements off the diagonal, comes before beta. The identity is alpha = 0 and beta
   = 1. With "U" or "L" the opposite triangle isn't touched. */
void nuq_lapack_slaset(const char* uplo, const int64_t* m, const int64_t* n, const float* alpha, const float* beta, float* a,
                       const int64_t* lda);
/* To clear what lies below the diagonal of a square matrix, call it with "L", order n - 1, two
   zeros and a + 1. The diagonal of that part is the one below the main one, so R keeps its own. */
void nuq_lapack_dlaset(const char* uplo, const int64_t* m, const int64_t* n, const double* alpha, const double* beta, double* a,
                       const int64_t* lda);
void nuq_lapack_claset(const char* uplo, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* beta,
                       nuq_cfloat* a, const int64_t* lda);
void nuq_lapack_zlaset(const char* uplo, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* beta,
                       nuq_cdouble* a, const int64_t* lda);

/* The rectangle that begins at row i and column j of a packed triangle, from and to the matrix a or its transpose. */
void nuq_lapack_stppack(const char* uplo, const char* trans, const int64_t* n, float* ap, const int64_t* i, const int64_t* j,
                        const int64_t* rows, const int64_t* columns, const float* a, const int64_t* lda, int64_t* info);
/* In a packed lower triangle of order 4 the columns begin at elements 1, 5, 8 and 10. The 2 x 2
   rectangle at row 3 and column 1 is made of elements 3, 4, 6 and 7. As the columns get shorter,
   no single leading dimension describes it, and matrix products need it in a full array. */
void nuq_lapack_dtppack(const char* uplo, const char* trans, const int64_t* n, double* ap, const int64_t* i, const int64_t* j,
                        const int64_t* rows, const int64_t* columns, const double* a, const int64_t* lda, int64_t* info);
void nuq_lapack_ctppack(const char* uplo, const char* trans, const int64_t* n, nuq_cfloat* ap, const int64_t* i,
                        const int64_t* j, const int64_t* rows, const int64_t* columns, const nuq_cfloat* a, const int64_t* lda,
                        int64_t* info);
void nuq_lapack_ztppack(const char* uplo, const char* trans, const int64_t* n, nuq_cdouble* ap, const int64_t* i,
                        const int64_t* j, const int64_t* rows, const int64_t* columns, const nuq_cdouble* a, const int64_t* lda,
                        int64_t* info);

/* The way out of the packed form, for which ap is const. What is changed in a afterwards reaches
   the triangle by a call of tppack with the same position and sizes. */
void nuq_lapack_stpunpack(const char* uplo, const char* trans, const int64_t* n, const float* ap, const int64_t* i,
                          const int64_t* j, const int64_t* rows, const int64_t* columns, float* a, const int64_t* lda,
                          int64_t* info);
void nuq_lapack_dtpunpack(const char* uplo, const char* trans, const int64_t* n, const double* ap, const int64_t* i,
                          const int64_t* j, const int64_t* rows, const int64_t* columns, double* a, const int64_t* lda,
                          int64_t* info);
void nuq_lapack_ctpunpack(const char* uplo, const char* trans, const int64_t* n, const nuq_cfloat* ap, const int64_t* i,
                          const int64_t* j, const int64_t* rows, const int64_t* columns, nuq_cfloat* a, const int64_t* lda,
                          int64_t* info);
void nuq_lapack_ztpunpack(const char* uplo, const char* trans, const int64_t* n, const nuq_cdouble* ap, const int64_t* i,
                          const int64_t* j, const int64_t* rows, const int64_t* columns, nuq_cdouble* a, const int64_t* lda,
                          int64_t* info);

/* Norms: "M" largest element, "O" or "1" largest column, "I" largest row, "F" or "E" all elements. */
float nuq_lapack_slange(const char* norm, const int64_t* m, const int64_t* n, const float* a, const int64_t* lda, float* work);
/* For (1 -2; 3 4), "M" gives 4, "O" the column sum 2 + 4 = 6, "I" the row sum 3 + 4 = 7 and "F"
   the root of 30. work is needed for "I" alone, with m elements, because the sums of all rows grow
   side by side while the columns are read. */
double nuq_lapack_dlange(const char* norm, const int64_t* m, const int64_t* n, const double* a, const int64_t* lda,
                         double* work);
/* The answer and work are real; an element counts with its absolute value as a complex number. An
   empty matrix has norm 0. "M" isn't a norm that fits products: that of A * B can be larger than
   the product of the two. */
float nuq_lapack_clange(const char* norm, const int64_t* m, const int64_t* n, const nuq_cfloat* a, const int64_t* lda,
                        float* work);
double nuq_lapack_zlange(const char* norm, const int64_t* m, const int64_t* n, const nuq_cdouble* a, const int64_t* lda,
                         double* work);

/* One triangle is read and its elements off the diagonal count twice, for themselves and their
   mirror images. So the largest row and column sums are equal, and "O" needs the n elements of
   work as well as "I". */
float nuq_lapack_slansy(const char* norm, const char* uplo, const int64_t* n, const float* a, const int64_t* lda, float* work);
double nuq_lapack_dlansy(const char* norm, const char* uplo, const int64_t* n, const double* a, const int64_t* lda,
                         double* work);
float nuq_lapack_clansy(const char* norm, const char* uplo, const int64_t* n, const nuq_cfloat* a, const int64_t* lda,
                        float* work);
double nuq_lapack_zlansy(const char* norm, const char* uplo, const int64_t* n, const nuq_cdouble* a, const int64_t* lda,
                         double* work);
/* The difference from clansy is the diagonal: a Hermitian matrix has real numbers there, and
   imaginary parts that happen to be stored are left out. */
float nuq_lapack_clanhe(const char* norm, const char* uplo, const int64_t* n, const nuq_cfloat* a, const int64_t* lda,
                        float* work);
double nuq_lapack_zlanhe(const char* norm, const char* uplo, const int64_t* n, const nuq_cdouble* a, const int64_t* lda,
                         double* work);

/* ---- Symmetric matrices that aren't definite, in pieces ---- */

/* At most nb columns of a factorization with diagonal pivots; kb is how many. */
void nuq_lapack_slasyf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, float* a, const int64_t* lda,
                       int64_t* ipiv, float* w, const int64_t* ldw, int64_t* info);
/* Go on by kb and not by nb: when a pivot of order 2 wouldn't fit into the panel any more, it ends
   one column earlier. With n = 100 and nb = 32, kb is 31 or 32. If nb isn't smaller than n, the
   whole matrix is factored. */
void nuq_lapack_dlasyf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, double* a, const int64_t* lda,
                       int64_t* ipiv, double* w, const int64_t* ldw, int64_t* info);
void nuq_lapack_clasyf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, nuq_cfloat* a, const int64_t* lda,
                       int64_t* ipiv, nuq_cfloat* w, const int64_t* ldw, int64_t* info);
/* With "L" the next call begins at row and column kb + 1 and counts its pivots from there, so kb
   is added to its positive ones and subtracted from its negative ones. With "U" the last columns
   are done first, the next call has order n - kb, and its pivots are right as they are. */
void nuq_lapack_zlasyf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, nuq_cdouble* a, const int64_t* lda,
                       int64_t* ipiv, nuq_cdouble* w, const int64_t* ldw, int64_t* info);
/* Hermitian matrices, with conjugates in the factors and real numbers on the diagonal of D. Finish
   such a factorization with Hermitian steps and solve with hetrs. */
void nuq_lapack_clahef(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, nuq_cfloat* a, const int64_t* lda,
                       int64_t* ipiv, nuq_cfloat* w, const int64_t* ldw, int64_t* info);
void nuq_lapack_zlahef(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, nuq_cdouble* a, const int64_t* lda,
                       int64_t* ipiv, nuq_cdouble* w, const int64_t* ldw, int64_t* info);

/* The same for a packed triangle. w has nb * (threads + 2) columns; uplo "T" asks for the threads, which info tells. */
void nuq_lapack_slaspf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, float* ap, int64_t* ipiv, float* w,
                       const int64_t* ldw, int64_t* info);
/* First call it with uplo "T" and read info, which then is a number of threads and no error. If it
   says 8 and nb is 32, w needs 32 * (8 + 2) = 320 columns of ldw elements. */
void nuq_lapack_dlaspf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, double* ap, int64_t* ipiv, double* w,
                       const int64_t* ldw, int64_t* info);
void nuq_lapack_claspf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, nuq_cfloat* ap, int64_t* ipiv,
                       nuq_cfloat* w, const int64_t* ldw, int64_t* info);
void nuq_lapack_zlaspf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, nuq_cdouble* ap, int64_t* ipiv,
                       nuq_cdouble* w, const int64_t* ldw, int64_t* info);
/* The Hermitian version, which goes with hptrs, as claspf does with sptrs. The two have the same
   arguments. */
void nuq_lapack_clahpf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, nuq_cfloat* ap, int64_t* ipiv,
                       nuq_cfloat* w, const int64_t* ldw, int64_t* info);
void nuq_lapack_zlahpf(const char* uplo, const int64_t* n, const int64_t* nb, int64_t* kb, nuq_cdouble* ap, int64_t* ipiv,
                       nuq_cdouble* w, const int64_t* ldw, int64_t* info);

/* A = L D L^T without pivots for the first nfact columns of a packed lower triangle; the rest is updated. The first leaves 1/D
 * (0 for 0, infinite for a denormal D) and L D, the second D and L. Work arrays aren't used. The answer is 0. */
int64_t nuq_lapack_sspffrt2(float* ap, const int64_t* n, const int64_t* nfact, float* work, float* work2);
/* The packed triangle {4, 2, 5} with nfact = 2 has D = 4 and 5 - 0.5 * 2 = 4, and L has 0.5. This
   routine leaves {0.25, 2, 0.25}, that is 1/D with L * D below it; dspffrtx leaves {4, 0.5, 4}.
   The answer 0 says nothing about the pivots: a 0 in the place of 1/D shows that there was one of
   0. */
int64_t nuq_lapack_dspffrt2(double* ap, const int64_t* n, const int64_t* nfact, double* work, double* work2);
/* Complex matrices are taken as symmetric, with L^T and not L^H, so Hermitian ones don't belong
   here. */
int64_t nuq_lapack_cspffrt2(nuq_cfloat* ap, const int64_t* n, const int64_t* nfact, nuq_cfloat* work, nuq_cfloat* work2);
int64_t nuq_lapack_zspffrt2(nuq_cdouble* ap, const int64_t* n, const int64_t* nfact, nuq_cdouble* work, nuq_cdouble* work2);
/* The rest of a packed lower triangle is a packed lower triangle itself: for n = 4 and nfact = 2
   it begins at element 8 and has order 2. So a caller can go on from there with n - nfact, by this
   routine or another. */
int64_t nuq_lapack_sspffrtx(float* ap, const int64_t* n, const int64_t* nfact, float* work, float* work2);
int64_t nuq_lapack_dspffrtx(double* ap, const int64_t* n, const int64_t* nfact, double* work, double* work2);
int64_t nuq_lapack_cspffrtx(nuq_cfloat* ap, const int64_t* n, const int64_t* nfact, nuq_cfloat* work, nuq_cfloat* work2);
int64_t nuq_lapack_zspffrtx(nuq_cdouble* ap, const int64_t* n, const int64_t* nfact, nuq_cdouble* work, nuq_cdouble* work2);

/* ---- Many small matrices in the compact layout of blas.h ----
 * LU without pivots, the inverse from it, Cholesky, QR. Everything goes by value; work arrays and tau hold real numbers too. A
 * positive info is the first column that can't be factored, in the first matrix that has one. */
void nuq_lapack_sgetrfnp_compact(int layout, int64_t m, int64_t n, float* a, int64_t lda, int64_t* info, int format,
                                 int64_t count);
/* One info serves for the whole group: it tells the column, but not which matrix it was found in.
   If it is positive, the caller has to look for that matrix himself, or treat the group as failed. */
void nuq_lapack_dgetrfnp_compact(int layout, int64_t m, int64_t n, double* a, int64_t lda, int64_t* info, int format,
                                 int64_t count);
/* Complex matrices come as plain float arrays, so this has the same arguments as sgetrfnp_compact.
   The compiler can't see it when the wrong one of the two is called. */
void nuq_lapack_cgetrfnp_compact(int layout, int64_t m, int64_t n, float* a, int64_t lda, int64_t* info, int format,
                                 int64_t count);
void nuq_lapack_zgetrfnp_compact(int layout, int64_t m, int64_t n, double* a, int64_t lda, int64_t* info, int format,
                                 int64_t count);

/* a must hold the factors from getrfnp_compact, with the same layout, format and count, as nothing
   in the array tells them. There are no pivots to pass on. The inverses replace the factors. */
void nuq_lapack_sgetrinp_compact(int layout, int64_t n, float* a, int64_t lda, float* work, int64_t lwork, int64_t* info,
                                 int format, int64_t count);
void nuq_lapack_dgetrinp_compact(int layout, int64_t n, double* a, int64_t lda, double* work, int64_t lwork, int64_t* info,
                                 int format, int64_t count);
void nuq_lapack_cgetrinp_compact(int layout, int64_t n, float* a, int64_t lda, float* work, int64_t lwork, int64_t* info,
                                 int format, int64_t count);
void nuq_lapack_zgetrinp_compact(int layout, int64_t n, double* a, int64_t lda, double* work, int64_t lwork, int64_t* info,
                                 int format, int64_t count);

/* uplo is an int here, passed by value, and not the address of a letter as for potrf above. The
   matrices of a group share it, together with their order and lda. */
void nuq_lapack_spotrf_compact(int layout, int uplo, int64_t n, float* a, int64_t lda, int64_t* info, int format,
                               int64_t count);
void nuq_lapack_dpotrf_compact(int layout, int uplo, int64_t n, double* a, int64_t lda, int64_t* info, int format,
                               int64_t count);
void nuq_lapack_cpotrf_compact(int layout, int uplo, int64_t n, float* a, int64_t lda, int64_t* info, int format,
                               int64_t count);
void nuq_lapack_zpotrf_compact(int layout, int uplo, int64_t n, double* a, int64_t lda, int64_t* info, int format,
                               int64_t count);

/* Each matrix has its own reflectors, so tau, too, is for the whole group and not for one matrix:
   reserve min(m, n) numbers for each, and twice as many reals for complex ones. The number of
   matrices follows from count, and tau is read with the same format as a. */
void nuq_lapack_sgeqrf_compact(int layout, int64_t m, int64_t n, float* a, int64_t lda, float* tau, float* work, int64_t lwork,
                               int64_t* info, int format, int64_t count);
void nuq_lapack_dgeqrf_compact(int layout, int64_t m, int64_t n, double* a, int64_t lda, double* tau, double* work,
                               int64_t lwork, int64_t* info, int format, int64_t count);
void nuq_lapack_cgeqrf_compact(int layout, int64_t m, int64_t n, float* a, int64_t lda, float* tau, float* work, int64_t lwork,
                               int64_t* info, int format, int64_t count);
void nuq_lapack_zgeqrf_compact(int layout, int64_t m, int64_t n, double* a, int64_t lda, double* tau, double* work,
                               int64_t lwork, int64_t* info, int format, int64_t count);

NUQ_FUNCTIONS_END

#endif
