/* BLAS routines that run on the calling thread: sparse vectors, and matrices in bands, packed triangles or Hermitian ones.
 *
 * As in blas.h, everything goes by address, integers have 64 bits and matrices are column-major. At the end of a list stand the
 * lengths of its letters, by value: 1 for each. */
#ifndef NUQ_UNTHREADED_BLAS_H
#define NUQ_UNTHREADED_BLAS_H

#include <nuq/export.h>
#include <nuq/types.h>

/* Declares the sparse, banded, packed and Hermitian part of BLAS, with the element type told by
   the letters after nuq_blas_: s and d for real numbers, c and z for complex ones. A caller hands
   over its own arrays with sizes and increments, and results go back into those arrays; only the
   real dot products and the two allocators return a value. There is thus no status to test, so
   sizes, letters and increments have to be right before the call. Sparse work usually gathers from
   a long vector, computes on the short one and scatters it back. */
NUQ_FUNCTIONS_BEGIN

/* ---- Vectors of which only nz elements are stored ----
 * x[i] belongs to element indx[i] of y, counted from 1. No index may occur twice. */

/* x takes its elements from y; with gthrz y has zeros there afterwards. */
void nuq_blas_sgthr(const int64_t* nz, const float* y, float* x, const int64_t* indx);
/* Packs the listed elements together: with nz = 2, indx = {1, 4} and y = {5, 6, 7, 8}, x becomes
   {5, 8}. The length of y is not passed, so the caller has to keep the indices between 1 and that
   length. */
void nuq_blas_dgthr(const int64_t* nz, const double* y, double* x, const int64_t* indx);
void nuq_blas_cgthr(const int64_t* nz, const nuq_cfloat* y, nuq_cfloat* x, const int64_t* indx);
void nuq_blas_zgthr(const int64_t* nz, const nuq_cdouble* y, nuq_cdouble* x, const int64_t* indx);
void nuq_blas_sgthrz(const int64_t* nz, float* y, float* x, const int64_t* indx);
/* Here y is not const, since its listed elements are cleared once they are copied. This is why an
   index must not come twice: the second reading could find the zero that the first one left, and x
   would get 0 instead of the value. */
void nuq_blas_dgthrz(const int64_t* nz, double* y, double* x, const int64_t* indx);
void nuq_blas_cgthrz(const int64_t* nz, nuq_cfloat* y, nuq_cfloat* x, const int64_t* indx);
void nuq_blas_zgthrz(const int64_t* nz, nuq_cdouble* y, nuq_cdouble* x, const int64_t* indx);

/* y takes them from x. */
void nuq_blas_ssctr(const int64_t* nz, const float* x, const int64_t* indx, float* y);
/* The order of parameters differs from gthr: the source x comes first and y last. With nz = 2, x =
   {5, 8} and indx = {1, 4}, y[0] becomes 5 and y[3] becomes 8, while y[1] and y[2] keep what they
   had. */
void nuq_blas_dsctr(const int64_t* nz, const double* x, const int64_t* indx, double* y);
void nuq_blas_csctr(const int64_t* nz, const nuq_cfloat* x, const int64_t* indx, nuq_cfloat* y);
void nuq_blas_zsctr(const int64_t* nz, const nuq_cdouble* x, const int64_t* indx, nuq_cdouble* y);

/* y := y + alpha * x */
void nuq_blas_saxpyi(const int64_t* nz, const float* alpha, const float* x, const int64_t* indx, float* y);
/* Changes just the listed elements of y: alpha = 2, x = {3, 4}, indx = {1, 3} and y = {1, 1, 1}
   give y = {7, 1, 9}. An index that came twice could lose one of its two additions when several
   elements are loaded before they are stored. */
void nuq_blas_daxpyi(const int64_t* nz, const double* alpha, const double* x, const int64_t* indx, double* y);
void nuq_blas_caxpyi(const int64_t* nz, const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* indx, nuq_cfloat* y);
void nuq_blas_zaxpyi(const int64_t* nz, const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* indx, nuq_cdouble* y);

/* Rotations of both vectors. */
void nuq_blas_sroti(const int64_t* nz, float* x, const int64_t* indx, float* y, const float* c, const float* s);
/* For a pair x[i] and its partner in y, x becomes c * x + s * y and y becomes c * y - s * x, both
   from the old values. With c = 0, s = 1, x = {2} and a partner of 5, x ends as 5 and the partner
   as -2. Elements of y without an index stay as they are, though a rotation of the full vectors
   would scale them by c. */
void nuq_blas_droti(const int64_t* nz, double* x, const int64_t* indx, double* y, const double* c, const double* s);

/* The sum of x * y; dotci conjugates x. */
float nuq_blas_sdoti(const int64_t* nz, const float* x, const int64_t* indx, const float* y);
double nuq_blas_ddoti(const int64_t* nz, const double* x, const int64_t* indx, const double* y);
/* The complex sums come back through result, which the caller provides, not as a return value like
   those of sdoti and ddoti. No conjugation takes place: x = 1 + 2i and y = 3 + 4i give -5 + 10i. */
void nuq_blas_cdotui(nuq_cfloat* result, const int64_t* nz, const nuq_cfloat* x, const int64_t* indx, const nuq_cfloat* y);
void nuq_blas_zdotui(nuq_cdouble* result, const int64_t* nz, const nuq_cdouble* x, const int64_t* indx, const nuq_cdouble* y);
/* With the same numbers as for a product without conjugation, 1 + 2i and 3 + 4i, this one gives (1
   - 2i) * (3 + 4i) = 11 - 2i. The conjugate falls on the stored elements x, so swapping the roles
   of the vectors conjugates the result. */
void nuq_blas_cdotci(nuq_cfloat* result, const int64_t* nz, const nuq_cfloat* x, const int64_t* indx, const nuq_cfloat* y);
void nuq_blas_zdotci(nuq_cdouble* result, const int64_t* nz, const nuq_cdouble* x, const int64_t* indx, const nuq_cdouble* y);

/* ---- Rotations ---- */

/* The rotation that makes the second of two numbers 0; the same in the form that rotm takes. */
void nuq_blas_srotg(float* a, float* b, float* c, float* s);
/* Both inputs are overwritten: a receives the length r, and b a single number from which c and s
   can be rebuilt. a = 4 and b = 3 give c = 0.8, s = 0.6, r = 5 in a and 0.6 in b. Keep copies if
   the old values are still needed. */
void nuq_blas_drotg(double* a, double* b, double* c, double* s);
/* c stays real even for complex numbers, and s alone carries the phase, hence the differing
   pointer types. The second row of the rotation uses the conjugate of s, which whoever applies c
   and s by hand has to respect. */
void nuq_blas_crotg(nuq_cfloat* a, nuq_cfloat* b, float* c, nuq_cfloat* s);
void nuq_blas_zrotg(nuq_cdouble* a, nuq_cdouble* b, double* c, nuq_cdouble* s);
/* d1, d2 and x1 are updated in place, while y1 is only read. param needs room for five numbers: a
   flag and the four elements of a 2 by 2 matrix. Depending on the flag, some of those elements are
   implied and not stored, so read param together with its flag or hand it to rotm unchanged. */
void nuq_blas_srotmg(float* d1, float* d2, float* x1, const float* y1, float* param);
void nuq_blas_drotmg(double* d1, double* d2, double* x1, const double* y1, double* param);

/* ---- Bands ---- */

/* y := alpha * op(A) * x + beta * y, where A has kl diagonals below and ku above the main one. */
void nuq_blas_sgbmv(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                    const float* alpha, const float* a, const int64_t* lda, const float* x, const int64_t* incx,
                    const float* beta, float* y, const int64_t* incy, int trans_length);
/* Counted from 0, element (i, j) of A lies at a[ku + i - j + j * lda], so lda must be at least kl
   + ku + 1. With kl = 1, ku = 2 and lda = 4, element (3, 2) is a[2 + 3 - 2 + 8] = a[11]. The
   diagonals become rows of a, and the corners that lie outside A are not used. */
void nuq_blas_dgbmv(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                    const double* alpha, const double* a, const int64_t* lda, const double* x, const int64_t* incx,
                    const double* beta, double* y, const int64_t* incy, int trans_length);
/* trans decides the lengths: with N, x has n elements and y has m; with T or C it is the other way
   round. C conjugates A as well, which makes it differ from T for complex types. If beta is 0, y
   need not be set beforehand. */
void nuq_blas_cgbmv(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                    const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* x, const int64_t* incx,
                    const nuq_cfloat* beta, nuq_cfloat* y, const int64_t* incy, int trans_length);
void nuq_blas_zgbmv(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,
                    const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* x,
                    const int64_t* incx, const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy, int trans_length);

/* The same with a symmetric or Hermitian matrix of k diagonals beside the main one. */
void nuq_blas_ssbmv(const char* uplo, const int64_t* n, const int64_t* k, const float* alpha, const float* a,
                    const int64_t* lda, const float* x, const int64_t* incx, const float* beta, float* y, const int64_t* incy,
                    int uplo_length);
/* uplo tells which half is stored and so where the main diagonal lies: in row k of a for U, in row
   0 for L. Element (i, j) is a[k + i - j + j * lda] or a[i - j + j * lda], and lda must be at
   least k + 1. */
void nuq_blas_dsbmv(const char* uplo, const int64_t* n, const int64_t* k, const double* alpha, const double* a,
                    const int64_t* lda, const double* x, const int64_t* incx, const double* beta, double* y,
                    const int64_t* incy, int uplo_length);
/* The half that is not stored counts as the conjugate of the stored one. The main diagonal of a
   Hermitian matrix is real, so the imaginary parts there are taken as 0 whatever the array holds. */
void nuq_blas_chbmv(const char* uplo, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha, const nuq_cfloat* a,
                    const int64_t* lda, const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y,
                    const int64_t* incy, int uplo_length);
void nuq_blas_zhbmv(const char* uplo, const int64_t* n, const int64_t* k, const nuq_cdouble* alpha, const nuq_cdouble* a,
                    const int64_t* lda, const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* beta, nuq_cdouble* y,
                    const int64_t* incy, int uplo_length);

/* Triangles: x := op(A) * x, and x := inverse(op(A)) * x. */
void nuq_blas_stbmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k, const float* a,
                    const int64_t* lda, float* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);
/* x is both input and result, so a copy is needed if the old vector matters. With diag = U the
   main diagonal counts as ones and is not read, but its row in a still has to be there, because
   the other diagonals keep their places. */
void nuq_blas_dtbmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k, const double* a,
                    const int64_t* lda, double* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);
void nuq_blas_ctbmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k,
                    const nuq_cfloat* a, const int64_t* lda, nuq_cfloat* x, const int64_t* incx, int uplo_length,
                    int trans_length, int diag_length);
void nuq_blas_ztbmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k,
                    const nuq_cdouble* a, const int64_t* lda, nuq_cdouble* x, const int64_t* incx, int uplo_length,
                    int trans_length, int diag_length);

/* Solves op(A) * x = b by substitution, with b in x at the start and the solution there at the
   end. The lower triangle {{2, 0}, {1, 4}} is a = {2, 1, 4, unused} for k = 1 and lda = 2; b = {4,
   10} gives 4 / 2 = 2, then (10 - 1 * 2) / 4 = 2. No test for a singular matrix is made, so a 0 on
   the main diagonal must be ruled out before. */
void nuq_blas_stbsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k, const float* a,
                    const int64_t* lda, float* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);
void nuq_blas_dtbsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k, const double* a,
                    const int64_t* lda, double* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);
void nuq_blas_ctbsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k,
                    const nuq_cfloat* a, const int64_t* lda, nuq_cfloat* x, const int64_t* incx, int uplo_length,
                    int trans_length, int diag_length);
void nuq_blas_ztbsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k,
                    const nuq_cdouble* a, const int64_t* lda, nuq_cdouble* x, const int64_t* incx, int uplo_length,
                    int trans_length, int diag_length);

/* ---- Packed triangles ---- */

void nuq_blas_stpmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const float* ap, float* x,
                    const int64_t* incx, int uplo_length, int trans_length, int diag_length);
/* ap holds one triangle column by column without gaps, n * (n + 1) / 2 elements, and therefore
   needs no lda. Counted from 0, element (i, j) is ap[i + j * (j + 1) / 2] for U and ap[i + j * (2
   * n - j - 1) / 2] for L. With n = 3, both (1, 2) of an upper and (2, 1) of a lower triangle are
   ap[4]. */
void nuq_blas_dtpmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const double* ap, double* x,
                    const int64_t* incx, int uplo_length, int trans_length, int diag_length);
void nuq_blas_ctpmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const nuq_cfloat* ap,
                    nuq_cfloat* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);
void nuq_blas_ztpmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const nuq_cdouble* ap,
                    nuq_cdouble* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);

/* The counterpart of tpmv: x := inverse(op(A)) * x, without forming the inverse. Substitution
   starts at the last element for an upper triangle with trans = N and at the first for a lower
   one; transposing swaps this. As with tbsv, the main diagonal must have no 0 unless diag = U. */
void nuq_blas_stpsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const float* ap, float* x,
                    const int64_t* incx, int uplo_length, int trans_length, int diag_length);
void nuq_blas_dtpsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const double* ap, double* x,
                    const int64_t* incx, int uplo_length, int trans_length, int diag_length);
void nuq_blas_ctpsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const nuq_cfloat* ap,
                    nuq_cfloat* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);
void nuq_blas_ztpsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const nuq_cdouble* ap,
                    nuq_cdouble* x, const int64_t* incx, int uplo_length, int trans_length, int diag_length);

/* y := alpha * A * x + beta * y, for symmetric and Hermitian matrices. */
void nuq_blas_sspmv(const char* uplo, const int64_t* n, const float* alpha, const float* ap, const float* x,
                    const int64_t* incx, const float* beta, float* y, const int64_t* incy, int uplo_length);
/* An element beside the main diagonal is stored once but used for two places. For uplo = U and n =
   2, ap = {1, 2, 3} stands for {{1, 2}, {2, 3}}, so x = {1, 1} with alpha = 1 and beta = 0 gives y
   = {3, 5}. */
void nuq_blas_dspmv(const char* uplo, const int64_t* n, const double* alpha, const double* ap, const double* x,
                    const int64_t* incx, const double* beta, double* y, const int64_t* incy, int uplo_length);
void nuq_blas_chpmv(const char* uplo, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* ap, const nuq_cfloat* x,
                    const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y, const int64_t* incy, int uplo_length);
void nuq_blas_zhpmv(const char* uplo, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* ap, const nuq_cdouble* x,
                    const int64_t* incx, const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy, int uplo_length);

/* A := alpha * x * x' + A */
void nuq_blas_sspr(const char* uplo, const int64_t* n, const float* alpha, const float* x, const int64_t* incx, float* ap,
                   int uplo_length);
/* Just the triangle named by uplo is updated, which is enough as x * x' is symmetric. With uplo =
   U, alpha = 3 and x = {1, 2}, the numbers 3, 6 and 12 are added to ap. */
void nuq_blas_dspr(const char* uplo, const int64_t* n, const double* alpha, const double* x, const int64_t* incx, double* ap,
                   int uplo_length);
/* alpha is real here although x is complex: a complex factor would put imaginary parts on the main
   diagonal, and the sum would no longer be Hermitian. */
void nuq_blas_chpr(const char* uplo, const int64_t* n, const float* alpha, const nuq_cfloat* x, const int64_t* incx,
                   nuq_cfloat* ap, int uplo_length);
void nuq_blas_zhpr(const char* uplo, const int64_t* n, const double* alpha, const nuq_cdouble* x, const int64_t* incx,
                   nuq_cdouble* ap, int uplo_length);

/* A := alpha * x * y' + alpha * y * x' + A; hpr2 conjugates the second alpha. */
void nuq_blas_sspr2(const char* uplo, const int64_t* n, const float* alpha, const float* x, const int64_t* incx, const float* y,
                    const int64_t* incy, float* ap, int uplo_length);
/* The second product is the transpose of the first, which keeps the sum symmetric. With uplo = U,
   alpha = 1, x = {1, 2} and y = {3, 4}, the numbers 6, 10 and 16 are added to ap. */
void nuq_blas_dspr2(const char* uplo, const int64_t* n, const double* alpha, const double* x, const int64_t* incx,
                    const double* y, const int64_t* incy, double* ap, int uplo_length);
/* alpha may be complex, unlike in hpr: a number and its conjugate meet on the main diagonal, and
   their imaginary parts cancel. */
void nuq_blas_chpr2(const char* uplo, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* incx,
                    const nuq_cfloat* y, const int64_t* incy, nuq_cfloat* ap, int uplo_length);
void nuq_blas_zhpr2(const char* uplo, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* incx,
                    const nuq_cdouble* y, const int64_t* incy, nuq_cdouble* ap, int uplo_length);

/* ---- Full matrices ---- */

/* The Hermitian routines to symv, syr and syr2 of blas.h. */
void nuq_blas_chemv(const char* uplo, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda,
                    const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y, const int64_t* incy,
                    int uplo_length);
void nuq_blas_zhemv(const char* uplo, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda,
                    const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy,
                    int uplo_length);

/* As in hpr, alpha is real. The other triangle of a is neither read nor written, so code that
   wants the full matrix has to fill it in afterwards. With alpha = 2 and x = {1 + i}, a[0] grows
   by 2 * 2 = 4. */
void nuq_blas_cher(const char* uplo, const int64_t* n, const float* alpha, const nuq_cfloat* x, const int64_t* incx,
                   nuq_cfloat* a, const int64_t* lda, int uplo_length);
void nuq_blas_zher(const char* uplo, const int64_t* n, const double* alpha, const nuq_cdouble* x, const int64_t* incx,
                   nuq_cdouble* a, const int64_t* lda, int uplo_length);

void nuq_blas_cher2(const char* uplo, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* incx,
                    const nuq_cfloat* y, const int64_t* incy, nuq_cfloat* a, const int64_t* lda, int uplo_length);
void nuq_blas_zher2(const char* uplo, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* incx,
                    const nuq_cdouble* y, const int64_t* incy, nuq_cdouble* a, const int64_t* lda, int uplo_length);

/* Two products in one reading of A: y1 := alpha * A * x1 + beta * y1 and y2 := alpha * A' * x2 + beta * y2, with A' conjugated.
 */
void nuq_blas_sgem2vu(const int64_t* m, const int64_t* n, const float* alpha, const float* a, const int64_t* lda,
                      const float* x1, const int64_t* incx1, const float* x2, const int64_t* incx2, const float* beta,
                      float* y1, const int64_t* incy1, float* y2, const int64_t* incy2);
/* x1 and y2 have n elements, x2 and y1 have m, and alpha and beta serve both products. The
   column-major a = {1, 3, 2, 4} with ones in x1 and x2, alpha = 1 and beta = 0 gives y1 = {3, 7}
   and y2 = {4, 6}. Both results grow during the same pass, so neither may overlap a, x1 or x2. */
void nuq_blas_dgem2vu(const int64_t* m, const int64_t* n, const double* alpha, const double* a, const int64_t* lda,
                      const double* x1, const int64_t* incx1, const double* x2, const int64_t* incx2, const double* beta,
                      double* y1, const int64_t* incy1, double* y2, const int64_t* incy2);
void nuq_blas_cgem2vc(const int64_t* m, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda,
                      const nuq_cfloat* x1, const int64_t* incx1, const nuq_cfloat* x2, const int64_t* incx2,
                      const nuq_cfloat* beta, nuq_cfloat* y1, const int64_t* incy1, nuq_cfloat* y2, const int64_t* incy2);
void nuq_blas_zgem2vc(const int64_t* m, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda,
                      const nuq_cdouble* x1, const int64_t* incx1, const nuq_cdouble* x2, const int64_t* incx2,
                      const nuq_cdouble* beta, nuq_cdouble* y1, const int64_t* incy1, nuq_cdouble* y2, const int64_t* incy2);

/* Only A is real. */
void nuq_blas_scgemv(const char* trans, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha, const float* a,
                     const int64_t* lda, const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y,
                     const int64_t* incy, int trans_length);
/* lda counts real numbers here, while incx and incy count complex ones. Real and imaginary parts
   of x do not mix in the product with A; they do so through alpha and beta. As A is real, trans =
   C gives the same as T. */
void nuq_blas_dzgemv(const char* trans, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha, const double* a,
                     const int64_t* lda, const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* beta, nuq_cdouble* y,
                     const int64_t* incy, int trans_length);

/* Memory of the size that nuq_blas_?gemm_pack_get_size tells, for one operand; null where there is none. */
void* nuq_blas_sgemm_alloc(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k, int identifier_length);
/* No matrix is passed, so what comes back is room for a packed operand and not yet its contents.
   The sizes must be those of the later product, since the amount is worked out from them. */
void* nuq_blas_dgemm_alloc(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k, int identifier_length);
void nuq_blas_sgemm_free(void* packed);
/* Takes the pointer that dgemm_alloc gave, once, after the last product that uses the packed
   operand. */
void nuq_blas_dgemm_free(void* packed);

NUQ_FUNCTIONS_END

#endif
