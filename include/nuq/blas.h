/* The threaded BLAS: 64-bit integers, column-major matrices, everything by address.
 *
 *   const int64_t m = 2, n = 2, k = 3;
 *   const double a[] = {1, 2, 3, 4, 5, 6}, b[] = {1, 0, 0, 0, 1, 0}, one = 1, zero = 0;      // a: columns of 2, b: of 3
 *   double c[4];
 *   nuq_blas_dgemm("N", "N", &m, &n, &k, &one, a, &m, b, &k, &zero, c, &m);                  // c: 1 2 3 4
 *
 * The letter in front of a routine's name tells the element type: s float, d double, c nuq_cfloat, z nuq_cdouble. For 32-bit
 * integers there is blas_lp64.h.
 *
 * Check your arguments before you call: wrong letters, sizes and leading dimensions are reported for some problems, for others
 * the result is rubbish.
 *
 * scal multiplies by 0 as by any other number: NaN and infinity become NaN, they don't become 0. */
#ifndef NUQ_BLAS_H
#define NUQ_BLAS_H

#include <nuq/blas_lp64.h>
#include <nuq/export.h>
#include <nuq/types.h>

/* Declares C entry points for dense linear algebra, from single vectors up to matrix products and
   triangular solves, then batches, small shapes, low precision and packed operands. Data stays in
   the caller's arrays: inputs come in as const addresses, results go back through a plain pointer
   or, for real reductions and positions, as the return value. None of the functions returns a
   status, so arguments have to be right beforehand. The calls stand alone except in two families:
   compact matrices are packed, computed on and unpacked with one format, and packed operands go
   through size, pack and compute with the same sizes. */
NUQ_FUNCTIONS_BEGIN

/* ---- Vectors ---- */

/* y := alpha * x + y */
void nuq_blas_saxpy(const int64_t* n, const float* alpha, const float* x, const int64_t* incx, float* y, const int64_t* incy);
/* With n = 3, alpha = 2, x = {1, 2, 3}, y = {10, 20, 30} and both increments 1, y becomes {12, 24,
   36}. Increments count elements, so incx = 2 reads x[0], x[2] and x[4]; an array needs 1 + (n -
   1) * |increment| elements. The function `add` in the smoother example is this call with
   increments of 1. */
void nuq_blas_daxpy(const int64_t* n, const double* alpha, const double* x, const int64_t* incx, double* y,
                    const int64_t* incy);
/* Here alpha is a complex number behind the pointer, and x goes in without conjugation: alpha = i
   and x[0] = 1 + 2i add -2 + i to y[0]. If conjugate(x) is wanted, the caller has to make it
   first. */
void nuq_blas_caxpy(const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* incx, nuq_cfloat* y,
                    const int64_t* incy);
/* Increments count whole complex numbers, not their real parts: incx = 2 steps over one
   nuq_cdouble, which is 4 doubles from one used element to the next. */
void nuq_blas_zaxpy(const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* incx, nuq_cdouble* y,
                    const int64_t* incy);

/* y := alpha * x + beta * y */
void nuq_blas_saxpby(const int64_t* n, const float* alpha, const float* x, const int64_t* incx, const float* beta, float* y,
                     const int64_t* incy);
/* Mind the order: beta stands between incx and y, where axpy has y at once. With n = 2, alpha = 2,
   x = {1, 2}, beta = 3 and y = {10, 20}, y becomes {32, 64}. For beta = 1 this is the same sum as
   axpy. */
void nuq_blas_daxpby(const int64_t* n, const double* alpha, const double* x, const int64_t* incx, const double* beta, double* y,
                     const int64_t* incy);
/* Both factors are complex, so one call can turn and scale y while it adds x: alpha = 1, beta = i,
   x[0] = 5 and y[0] = 2 give 5 + 2i. */
void nuq_blas_caxpby(const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* incx,
                     const nuq_cfloat* beta, nuq_cfloat* y, const int64_t* incy);
void nuq_blas_zaxpby(const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* incx,
                     const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy);

/* y := x */
void nuq_blas_scopy(const int64_t* n, const float* x, const int64_t* incx, float* y, const int64_t* incy);
/* The two increments may differ, which moves rows of column-major matrices: with a = {1, 2, 3, 4,
   5, 6} in columns of 2, the call with n = 3, x = a, incx = 2 and incy = 1 gathers the first row,
   1 3 5. For the second row x starts at a + 1. */
void nuq_blas_dcopy(const int64_t* n, const double* x, const int64_t* incx, double* y, const int64_t* incy);
void nuq_blas_ccopy(const int64_t* n, const nuq_cfloat* x, const int64_t* incx, nuq_cfloat* y, const int64_t* incy);
/* Elements are copied as they are, without conjugation. Both vectors have the same n and type;
   there is no copy here that converts between real and complex or between float and double. */
void nuq_blas_zcopy(const int64_t* n, const nuq_cdouble* x, const int64_t* incx, nuq_cdouble* y, const int64_t* incy);

/* x and y change places. */
void nuq_blas_sswap(const int64_t* n, float* x, const int64_t* incx, float* y, const int64_t* incy);
/* Neither vector is const, since both are written. With increments equal to the leading dimension
   it exchanges two rows, as pivoting needs: for a = {1, 2, 3, 4, 5, 6} in columns of 2, the call
   with n = 3, x = a, y = a + 1 and both increments 2 leaves {2, 1, 4, 3, 6, 5}. */
void nuq_blas_dswap(const int64_t* n, double* x, const int64_t* incx, double* y, const int64_t* incy);
void nuq_blas_cswap(const int64_t* n, nuq_cfloat* x, const int64_t* incx, nuq_cfloat* y, const int64_t* incy);
void nuq_blas_zswap(const int64_t* n, nuq_cdouble* x, const int64_t* incx, nuq_cdouble* y, const int64_t* incy);

/* x := alpha * x */
void nuq_blas_sscal(const int64_t* n, const float* alpha, float* x, const int64_t* incx);
/* Works in place and leaves the elements between the steps alone: with n = 2, incx = 3 and alpha =
   10, x = {1, 2, 3, 4} becomes {10, 2, 3, 40}. Because a factor of 0 keeps NaN, this is no way to
   clear an array with unknown contents; write the zeros instead. */
void nuq_blas_dscal(const int64_t* n, const double* alpha, double* x, const int64_t* incx);
/* A complex alpha mixes the parts of each element: alpha = i turns 1 + 2i into -2 + i. Where the
   factor is real, csscal takes it as a plain float. */
void nuq_blas_cscal(const int64_t* n, const nuq_cfloat* alpha, nuq_cfloat* x, const int64_t* incx);
void nuq_blas_zscal(const int64_t* n, const nuq_cdouble* alpha, nuq_cdouble* x, const int64_t* incx);
/* Two letters stand in front of the name: the first for the vector's elements, the second for the
   factor. Here a float scales nuq_cfloat numbers, so 2 turns 1 + 2i into 2 + 4i. The address of a
   nuq_cfloat isn't needed, nor accepted without a cast in C++. */
void nuq_blas_csscal(const int64_t* n, const float* alpha, nuq_cfloat* x, const int64_t* incx);
void nuq_blas_zdscal(const int64_t* n, const double* alpha, nuq_cdouble* x, const int64_t* incx);

/* The pairs (x[i], y[i]) are turned: x := c * x + s * y and y := c * y - conjugate(s) * x. */
void nuq_blas_srot(const int64_t* n, float* x, const int64_t* incx, float* y, const int64_t* incy, const float* c,
                   const float* s);
/* Both new values come from the old pair: with c = 0.6, s = 0.8, x = 3 and y = 4, x becomes 1.8 +
   3.2 = 5 and y becomes 2.4 - 2.4 = 0. If y were computed from the new x, the 0 would be lost. The
   length of the pair is kept when c * c + s * s = 1; other values scale it as well. */
void nuq_blas_drot(const int64_t* n, double* x, const int64_t* incx, double* y, const int64_t* incy, const double* c,
                   const double* s);
/* c is real while s is complex, and the conjugate in the second formula is what keeps the length
   of the pair: with c = 0, s = i, x = 1 and y = 0, x becomes 0 and y becomes -conjugate(i) * 1 =
   i. */
void nuq_blas_crot(const int64_t* n, nuq_cfloat* x, const int64_t* incx, nuq_cfloat* y, const int64_t* incy, const float* c,
                   const nuq_cfloat* s);
void nuq_blas_zrot(const int64_t* n, nuq_cdouble* x, const int64_t* incx, nuq_cdouble* y, const int64_t* incy, const double* c,
                   const nuq_cdouble* s);
/* With a real s the conjugate has no effect, so real and imaginary parts are turned alike, as if
   each were a vector of its own. */
void nuq_blas_csrot(const int64_t* n, nuq_cfloat* x, const int64_t* incx, nuq_cfloat* y, const int64_t* incy, const float* c,
                    const float* s);
void nuq_blas_zdrot(const int64_t* n, nuq_cdouble* x, const int64_t* incx, nuq_cdouble* y, const int64_t* incy, const double* c,
                    const double* s);

/* The same with a matrix in the form of `param`, five numbers. */
void nuq_blas_srotm(const int64_t* n, float* x, const int64_t* incx, float* y, const int64_t* incy, const float* param);
/* The first number of `param` selects the form, and the other four are h11, h21, h12 and h22,
   column by column. For -1 all four count: param = {-1, 1, 0, 2, 1} makes x := x + 2 * y and
   leaves y, so the pair (1, 10) becomes (21, 10). For -2 the matrix is the identity and nothing
   changes; 0 and 1 imply two of the entries, whose places in `param` are then ignored. */
void nuq_blas_drotm(const int64_t* n, double* x, const int64_t* incx, double* y, const int64_t* incy, const double* param);

/* The sum of x[i] * y[i]; dsdot and sdsdot add up in double, sdsdot adds sb. */
float nuq_blas_sdot(const int64_t* n, const float* x, const int64_t* incx, const float* y, const int64_t* incy);
/* {1, 2, 3} with {4, 5, 6} gives 4 + 10 + 18 = 32. The two increments are independent, so a row of
   one matrix can meet a column of another. Called with the same vector twice it gives the squared
   length, which the conjugate gradients in the smoother example compare with that of b. */
double nuq_blas_ddot(const int64_t* n, const double* x, const int64_t* incx, const double* y, const int64_t* incy);
/* The product of two floats has at most 48 significant bits and fits a double's 53, so rounding
   happens in the sum alone. x = {1e8, 1, -1e8} with y all ones gives 1, while adding from left to
   right in float would give 0, since 1e8 + 1 rounds back to 1e8. */
double nuq_blas_dsdot(const int64_t* n, const float* x, const int64_t* incx, const float* y, const int64_t* incy);
/* Takes the start value sb by address, as the other scalars, and returns a float: the sum is
   gathered in double and loses its extra digits at the end. Where those digits matter to the
   caller, dsdot keeps them. */
float nuq_blas_sdsdot(const int64_t* n, const float* sb, const float* x, const int64_t* incx, const float* y,
                      const int64_t* incy);

/* The same for complex vectors: conjugate(x[i]) * y[i], and x[i] * y[i]. */
void nuq_blas_cdotc(nuq_cfloat* result, const int64_t* n, const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* y,
                    const int64_t* incy);
/* The complex result goes to the address in the first argument, in front of n, instead of being
   returned. x is the conjugated one: x = 1 + 2i and y = 3 + 4i give (1 - 2i) * (3 + 4i) = 11 - 2i.
   Exchanging x and y gives the conjugate of that, so their order matters. */
void nuq_blas_zdotc(nuq_cdouble* result, const int64_t* n, const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* y,
                    const int64_t* incy);
/* Without conjugation the same numbers, 1 + 2i and 3 + 4i, give -5 + 10i. The product of a vector
   with itself is then not its squared length: for x = i it is -1, where cdotc gives 1. */
void nuq_blas_cdotu(nuq_cfloat* result, const int64_t* n, const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* y,
                    const int64_t* incy);
void nuq_blas_zdotu(nuq_cdouble* result, const int64_t* n, const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* y,
                    const int64_t* incy);

/* The sum of |x[i]|, for complex elements of |real part| + |imaginary part|. */
float nuq_blas_sasum(const int64_t* n, const float* x, const int64_t* incx);
/* {3, -4} gives 7. The elements are taken at incx steps, so the sum over one row of a column-major
   matrix has its leading dimension as incx. */
double nuq_blas_dasum(const int64_t* n, const double* x, const int64_t* incx);
/* The letters are now the other way round than in csscal: first the type of the result, float,
   then that of the elements. An element 3 + 4i counts 7, not its modulus 5, so the sum is an upper
   bound of the sum of the moduli. */
float nuq_blas_scasum(const int64_t* n, const nuq_cfloat* x, const int64_t* incx);
double nuq_blas_dzasum(const int64_t* n, const nuq_cdouble* x, const int64_t* incx);

/* The Euclidean norm. */
float nuq_blas_snrm2(const int64_t* n, const float* x, const int64_t* incx);
/* {3, 4} gives 5, where dasum gives 7. The square root is already taken, so compare the result
   with a length and not with a squared one, as ddot of a vector with itself would give. */
double nuq_blas_dnrm2(const int64_t* n, const double* x, const int64_t* incx);
float nuq_blas_scnrm2(const int64_t* n, const nuq_cfloat* x, const int64_t* incx);
/* Both parts of an element enter as squares, so 3 + 4i alone gives 5. Here the true modulus
   counts, unlike in dzasum. */
double nuq_blas_dznrm2(const int64_t* n, const nuq_cdouble* x, const int64_t* incx);

/* Where the first largest and the first smallest of these elements stand, counted from 1. */
int64_t nuq_blas_isamax(const int64_t* n, const float* x, const int64_t* incx);
/* Signs don't matter: {1, -5, 5} gives 2, for -5 is the first of the two largest. In C the element
   itself is x[(position - 1) * incx]; forgetting the - 1 picks its neighbour, or reads past the
   end when the last one wins. */
int64_t nuq_blas_idamax(const int64_t* n, const double* x, const int64_t* incx);
/* "These elements" are measured by |real part| + |imaginary part|: 3 + 3i counts 6 and wins
   against 5, though its modulus is about 4.24. Code that needs the largest modulus can't take the
   answer from here. */
int64_t nuq_blas_icamax(const int64_t* n, const nuq_cfloat* x, const int64_t* incx);
int64_t nuq_blas_izamax(const int64_t* n, const nuq_cdouble* x, const int64_t* incx);
int64_t nuq_blas_isamin(const int64_t* n, const float* x, const int64_t* incx);
/* {4, -1, 1} gives 2. A zero in the vector wins against all other finite numbers, so the result
   also finds the first zero if there is one. */
int64_t nuq_blas_idamin(const int64_t* n, const double* x, const int64_t* incx);
/* Uses the same measure as icamax: between 2 + 2i, which counts 4, and 3, which counts 3, the
   second is the smallest, although the modulus of the first is about 2.83. */
int64_t nuq_blas_icamin(const int64_t* n, const nuq_cfloat* x, const int64_t* incx);
int64_t nuq_blas_izamin(const int64_t* n, const nuq_cdouble* x, const int64_t* incx);

/* Many at once, in groups of one length. Each group has one element in `n_array`, `alpha_array`, `incx_array`, `incy_array` and
 * `group_size_array`; the vectors' addresses follow each other, group after group. Lengths, increments and counts are 32-bit
 * integers when `narrow` isn't 0, 64-bit ones otherwise. */
void nuq_blas_saxpy_batch(const void* n_array, const float* alpha_array, const float* const* x_array, const void* incx_array,
                          float* const* y_array, const void* incy_array, const void* group_count, const void* group_size_array,
                          int narrow);
/* With two groups of sizes {2, 3}, `n_array` and the other arrays of parameters have 2 elements,
   but `x_array` and `y_array` have 5 addresses: 0 and 1 belong to the first group, 2 to 4 to the
   second. `group_count` is an address as well, while `narrow` goes by value. */
void nuq_blas_daxpy_batch(const void* n_array, const double* alpha_array, const double* const* x_array, const void* incx_array,
                          double* const* y_array, const void* incy_array, const void* group_count, const void* group_size_array,
                          int narrow);
/* The integers come as const void*, so the compiler can't notice a wrong width. With `narrow` 0
   and arrays of int, two neighbouring ints would be read as one 64-bit number. `narrow` covers all
   the integer arrays and the count together; widths can't be mixed within a call. */
void nuq_blas_caxpy_batch(const void* n_array, const nuq_cfloat* alpha_array, const nuq_cfloat* const* x_array,
                          const void* incx_array, nuq_cfloat* const* y_array, const void* incy_array, const void* group_count,
                          const void* group_size_array, int narrow);
/* The address of problem p in group g stands at the sum of the sizes of the groups before g, plus
   p. `alpha_array` holds the complex factors themselves, not addresses of them, one for each
   group. */
void nuq_blas_zaxpy_batch(const void* n_array, const nuq_cdouble* alpha_array, const nuq_cdouble* const* x_array,
                          const void* incx_array, nuq_cdouble* const* y_array, const void* incy_array, const void* group_count,
                          const void* group_size_array, int narrow);

/* Many at once, of one length, whose vectors lie `stridex` and `stridey` elements apart. */
void nuq_blas_saxpy_batch_strided(const int64_t* n, const float* alpha, const float* x, const int64_t* incx,
                                  const int64_t* stridex, float* y, const int64_t* incy, const int64_t* stridey,
                                  const int64_t* batch_size);
/* With n = 2, incx = 1, stridex = 4 and a batch of 3, the vectors begin at x, x + 4 and x + 8. All
   share n, alpha and the increments. For vectors laid out one after another, stridey has to be at
   least 1 + (n - 1) * |incy|, or neighbouring results overlap; the vectors x are just read and may
   overlap. */
void nuq_blas_daxpy_batch_strided(const int64_t* n, const double* alpha, const double* x, const int64_t* incx,
                                  const int64_t* stridex, double* y, const int64_t* incy, const int64_t* stridey,
                                  const int64_t* batch_size);
void nuq_blas_caxpy_batch_strided(const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* incx,
                                  const int64_t* stridex, nuq_cfloat* y, const int64_t* incy, const int64_t* stridey,
                                  const int64_t* batch_size);
/* The strides count complex elements, as the increments do: a stridey of 8 is 16 doubles from one
   vector to the next. */
void nuq_blas_zaxpy_batch_strided(const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* incx,
                                  const int64_t* stridex, nuq_cdouble* y, const int64_t* incy, const int64_t* stridey,
                                  const int64_t* batch_size);

/* Always on the calling thread. */
void nuq_blas_saxpy_direct(const int64_t* n, const float* alpha, const float* x, const int64_t* incx, float* y,
                           const int64_t* incy);
/* Takes the arguments of daxpy and does the same sum. It fits short vectors, where waking threads
   may cost more than the work, and loops that the caller has already spread over threads of its
   own. */
void nuq_blas_daxpy_direct(const int64_t* n, const double* alpha, const double* x, const int64_t* incx, double* y,
                           const int64_t* incy);
void nuq_blas_caxpy_direct(const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* incx, nuq_cfloat* y,
                           const int64_t* incy);
void nuq_blas_zaxpy_direct(const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* incx,
                           nuq_cdouble* y, const int64_t* incy);

/* The reductions without threads take the same arguments as sdot and ddot. A floating-point sum
   depends on the order in which its terms are added, so don't build tests on equal last bits
   between the two variants. */
float nuq_blas_sdot_direct(const int64_t* n, const float* x, const int64_t* incx, const float* y, const int64_t* incy);
double nuq_blas_ddot_direct(const int64_t* n, const double* x, const int64_t* incx, const double* y, const int64_t* incy);

/* ---- Matrix and vectors ----
 * Those with _omp leave the choice of the thread count to the caller. */

/* A := alpha * x * y' + A; gerc conjugates y. */
void nuq_blas_sger(const int64_t* m, const int64_t* n, const float* alpha, const float* x, const int64_t* incx, const float* y,
                   const int64_t* incy, float* a, const int64_t* lda);
/* Element (i, j) stands at a[i + j * lda] and grows by alpha * x[i] * y[j]. With m = n = 2, lda =
   2, alpha = 1, x = {1, 2}, y = {3, 4} and a zero matrix, a becomes {3, 6, 4, 8}. x has m elements
   and y n, and lda has to be at least m; a larger one updates a block within a bigger matrix. */
void nuq_blas_dger(const int64_t* m, const int64_t* n, const double* alpha, const double* x, const int64_t* incx,
                   const double* y, const int64_t* incy, double* a, const int64_t* lda);
/* The c at the end marks the conjugated y: x = 1, y = i and alpha = 1 add -i. With y = x and a
   real alpha the added matrix is Hermitian, which it isn't in general without the conjugation. */
void nuq_blas_cgerc(const int64_t* m, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* incx,
                    const nuq_cfloat* y, const int64_t* incy, nuq_cfloat* a, const int64_t* lda);
void nuq_blas_zgerc(const int64_t* m, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* incx,
                    const nuq_cdouble* y, const int64_t* incy, nuq_cdouble* a, const int64_t* lda);
/* The u at the end marks the unconjugated product: x = 1, y = i and alpha = 1 add i, where cgerc
   adds -i. For vectors with real values both give the same. */
void nuq_blas_cgeru(const int64_t* m, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* incx,
                    const nuq_cfloat* y, const int64_t* incy, nuq_cfloat* a, const int64_t* lda);
void nuq_blas_zgeru(const int64_t* m, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* incx,
                    const nuq_cdouble* y, const int64_t* incy, nuq_cdouble* a, const int64_t* lda);

/* `threads` stands first and goes by value, unlike all numbers after it; the rest is the argument
   list of sger, unchanged. A call can thus be turned from one form into the other by adding or
   dropping the first argument. */
void nuq_blas_sger_omp(int64_t threads, const int64_t* m, const int64_t* n, const float* alpha, const float* x,
                       const int64_t* incx, const float* y, const int64_t* incy, float* a, const int64_t* lda);
void nuq_blas_dger_omp(int64_t threads, const int64_t* m, const int64_t* n, const double* alpha, const double* x,
                       const int64_t* incx, const double* y, const int64_t* incy, double* a, const int64_t* lda);
void nuq_blas_cgerc_omp(int64_t threads, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x,
                        const int64_t* incx, const nuq_cfloat* y, const int64_t* incy, nuq_cfloat* a, const int64_t* lda);
void nuq_blas_zgerc_omp(int64_t threads, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x,
                        const int64_t* incx, const nuq_cdouble* y, const int64_t* incy, nuq_cdouble* a, const int64_t* lda);
void nuq_blas_cgeru_omp(int64_t threads, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* x,
                        const int64_t* incx, const nuq_cfloat* y, const int64_t* incy, nuq_cfloat* a, const int64_t* lda);
void nuq_blas_zgeru_omp(int64_t threads, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* x,
                        const int64_t* incx, const nuq_cdouble* y, const int64_t* incy, nuq_cdouble* a, const int64_t* lda);

/* C := alpha * x * y' + beta * C: gemm for k = 1. */
void nuq_blas_sgemmger(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const float* alpha,
                       const float* x, const int64_t* incx, const float* y, const int64_t* incy, const float* beta, float* c,
                       const int64_t* ldc);
/* Unlike ger it scales the old C too: with m = n = 1, alpha = 2, x = 3, y = 4, beta = 10 and c = 5
   the result is 24 + 50 = 74, while ger would give 29. Seen as gemm, x is a matrix of one column
   and y one of one row, so increments stand where gemm has leading dimensions, and k is gone. */
void nuq_blas_dgemmger(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const double* alpha,
                       const double* x, const int64_t* incx, const double* y, const int64_t* incy, const double* beta,
                       double* c, const int64_t* ldc);
void nuq_blas_cgemmger(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                       const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* y, const int64_t* incy,
                       const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
void nuq_blas_zgemmger(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                       const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* y, const int64_t* incy,
                       const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* The thread count comes before the two letters, by value. What follows is the list of sgemmger in
   the same order, with scalars and sizes by address. */
void nuq_blas_sgemmger_omp(int64_t threads, const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                           const float* alpha, const float* x, const int64_t* incx, const float* y, const int64_t* incy,
                           const float* beta, float* c, const int64_t* ldc);
void nuq_blas_dgemmger_omp(int64_t threads, const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                           const double* alpha, const double* x, const int64_t* incx, const double* y, const int64_t* incy,
                           const double* beta, double* c, const int64_t* ldc);
void nuq_blas_cgemmger_omp(int64_t threads, const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                           const nuq_cfloat* alpha, const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* y,
                           const int64_t* incy, const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
void nuq_blas_zgemmger_omp(int64_t threads, const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                           const nuq_cdouble* alpha, const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* y,
                           const int64_t* incy, const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* y := alpha * op(A) * x + beta * y. op: "N" as it is, "T" transposed, "C" transposed and conjugated, in all routines. */
void nuq_blas_sgemv(const char* trans, const int64_t* m, const int64_t* n, const float* alpha, const float* a,
                    const int64_t* lda, const float* x, const int64_t* incx, const float* beta, float* y, const int64_t* incy);
/* m and n describe A as it is stored, whatever `trans` says. So x has n elements and y has m for
   "N", but x has m and y has n for "T". With a = {1, 2, 3, 4, 5, 6}, m = 2 and n = 3, "N" and an x
   of three ones give {9, 12}; "T" and an x of two ones give {3, 7, 11}. */
void nuq_blas_dgemv(const char* trans, const int64_t* m, const int64_t* n, const double* alpha, const double* a,
                    const int64_t* lda, const double* x, const int64_t* incx, const double* beta, double* y,
                    const int64_t* incy);
/* "T" and "C" differ for complex matrices alone: for the matrix of one element i and x = 1, "T"
   gives i and "C" gives -i. The conjugate belongs to A; x goes in as it is. */
void nuq_blas_cgemv(const char* trans, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a,
                    const int64_t* lda, const nuq_cfloat* x, const int64_t* incx, const nuq_cfloat* beta, nuq_cfloat* y,
                    const int64_t* incy);
/* x is read while y is written, so the two must not share elements, nor may y lie within the
   matrix. For a product in place with a triangular matrix there is trmv. */
void nuq_blas_zgemv(const char* trans, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a,
                    const int64_t* lda, const nuq_cdouble* x, const int64_t* incx, const nuq_cdouble* beta, nuq_cdouble* y,
                    const int64_t* incy);

/* The count is an int64_t by value, so a literal or the int from nuq_serv_get_max_threads can be
   passed directly. As in sgemv, the lengths of x and y follow from `trans`, not from the order of
   m and n. */
void nuq_blas_sgemv_omp(int64_t threads, const char* trans, const int64_t* m, const int64_t* n, const float* alpha,
                        const float* a, const int64_t* lda, const float* x, const int64_t* incx, const float* beta, float* y,
                        const int64_t* incy);
void nuq_blas_dgemv_omp(int64_t threads, const char* trans, const int64_t* m, const int64_t* n, const double* alpha,
                        const double* a, const int64_t* lda, const double* x, const int64_t* incx, const double* beta,
                        double* y, const int64_t* incy);
void nuq_blas_cgemv_omp(int64_t threads, const char* trans, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                        const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* x, const int64_t* incx,
                        const nuq_cfloat* beta, nuq_cfloat* y, const int64_t* incy);
void nuq_blas_zgemv_omp(int64_t threads, const char* trans, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                        const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* x, const int64_t* incx,
                        const nuq_cdouble* beta, nuq_cdouble* y, const int64_t* incy);

/* The same with a symmetric matrix, of which the triangle `uplo` is read: "U" upper, "L" lower. */
void nuq_blas_ssymv(const char* uplo, const int64_t* n, const float* alpha, const float* a, const int64_t* lda, const float* x,
                    const int64_t* incx, const float* beta, float* y, const int64_t* incy);
/* Each stored element off the diagonal serves twice, for its own place and for its mirror image.
   With n = 2, "L" and a = {2, 1, *, 3} the matrix is 2 1 over 1 3, and x = {1, 1} gives {3, 4};
   the place marked * may hold anything. */
void nuq_blas_dsymv(const char* uplo, const int64_t* n, const double* alpha, const double* a, const int64_t* lda,
                    const double* x, const int64_t* incx, const double* beta, double* y, const int64_t* incy);

void nuq_blas_ssymv_omp(int64_t threads, const char* uplo, const int64_t* n, const float* alpha, const float* a,
                        const int64_t* lda, const float* x, const int64_t* incx, const float* beta, float* y,
                        const int64_t* incy);
/* "U" and "L" name the triangle in column-major order. For an array that is filled row by row the
   same triangle has the other letter, as the rows there are the columns here. */
void nuq_blas_dsymv_omp(int64_t threads, const char* uplo, const int64_t* n, const double* alpha, const double* a,
                        const int64_t* lda, const double* x, const int64_t* incx, const double* beta, double* y,
                        const int64_t* incy);

/* A := alpha * x * x' + A, in one triangle. */
void nuq_blas_ssyr(const char* uplo, const int64_t* n, const float* alpha, const float* x, const int64_t* incx, float* a,
                   const int64_t* lda);
/* With n = 2, alpha = 1, x = {1, 2} and "L", a[0] grows by 1, a[1] by 2 and a[3] by 4, while a[2]
   in the upper triangle keeps its old value. Before the result goes to code that reads the full
   matrix, the caller has to mirror it. */
void nuq_blas_dsyr(const char* uplo, const int64_t* n, const double* alpha, const double* x, const int64_t* incx, double* a,
                   const int64_t* lda);

/* Apart from `threads` in front, the list is that of ssyr. The untouched triangle stays untouched
   here as well, so it can keep other data, whichever number of threads is chosen. */
void nuq_blas_ssyr_omp(int64_t threads, const char* uplo, const int64_t* n, const float* alpha, const float* x,
                       const int64_t* incx, float* a, const int64_t* lda);
void nuq_blas_dsyr_omp(int64_t threads, const char* uplo, const int64_t* n, const double* alpha, const double* x,
                       const int64_t* incx, double* a, const int64_t* lda);

/* A := alpha * (x * y' + y * x') + A, in one triangle. */
void nuq_blas_ssyr2(const char* uplo, const int64_t* n, const float* alpha, const float* x, const int64_t* incx, const float* y,
                    const int64_t* incy, float* a, const int64_t* lda);
/* The sum of both products is symmetric though x * y' alone isn't, and that is why one triangle is
   enough. x = {1, 0} and y = {0, 1} with alpha = 1 add 1 to the element beside the diagonal and
   nothing to the diagonal. With x = y the update is twice that of dsyr. */
void nuq_blas_dsyr2(const char* uplo, const int64_t* n, const double* alpha, const double* x, const int64_t* incx,
                    const double* y, const int64_t* incy, double* a, const int64_t* lda);

void nuq_blas_ssyr2_omp(int64_t threads, const char* uplo, const int64_t* n, const float* alpha, const float* x,
                        const int64_t* incx, const float* y, const int64_t* incy, float* a, const int64_t* lda);
/* For the lower triangle column j has n - j elements, for the upper one j + 1: the work isn't even
   over the columns. When you choose `threads`, count about n * n / 2 elements rather than n * n. */
void nuq_blas_dsyr2_omp(int64_t threads, const char* uplo, const int64_t* n, const double* alpha, const double* x,
                        const int64_t* incx, const double* y, const int64_t* incy, double* a, const int64_t* lda);

/* x := op(A) * x for a triangular A. diag "U": its diagonal is all ones and isn't read, "N": it is read. */
void nuq_blas_strmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const float* a, const int64_t* lda,
                    float* x, const int64_t* incx);
/* x is both operand and result, so keep a copy if the old vector is still needed. With "U", "N"
   and a = {2, *, 3, 4} the matrix is 2 3 over 0 4, and x = {1, 1} becomes {5, 4}. With diag "U"
   the 2 and the 4 are taken as ones, which gives {4, 1}. The place marked * isn't part of the
   triangle. */
void nuq_blas_dtrmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const double* a,
                    const int64_t* lda, double* x, const int64_t* incx);
/* `uplo` tells where the elements are stored, before `trans` is applied. A matrix stored as "U"
   with trans "T" or "C" therefore acts as a lower triangular one; don't change both letters at
   once. */
void nuq_blas_ctrmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const nuq_cfloat* a,
                    const int64_t* lda, nuq_cfloat* x, const int64_t* incx);
void nuq_blas_ztrmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const nuq_cdouble* a,
                    const int64_t* lda, nuq_cdouble* x, const int64_t* incx);

/* The three letters follow `threads` in the order of strmv: triangle, transposition, diagonal. As
   all three are of type const char*, the compiler can't notice two that were exchanged. */
void nuq_blas_strmv_omp(int64_t threads, const char* uplo, const char* trans, const char* diag, const int64_t* n,
                        const float* a, const int64_t* lda, float* x, const int64_t* incx);
void nuq_blas_dtrmv_omp(int64_t threads, const char* uplo, const char* trans, const char* diag, const int64_t* n,
                        const double* a, const int64_t* lda, double* x, const int64_t* incx);
void nuq_blas_ctrmv_omp(int64_t threads, const char* uplo, const char* trans, const char* diag, const int64_t* n,
                        const nuq_cfloat* a, const int64_t* lda, nuq_cfloat* x, const int64_t* incx);
void nuq_blas_ztrmv_omp(int64_t threads, const char* uplo, const char* trans, const char* diag, const int64_t* n,
                        const nuq_cdouble* a, const int64_t* lda, nuq_cdouble* x, const int64_t* incx);

/* x := inverse(op(A)) * x */
void nuq_blas_strsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const float* a, const int64_t* lda,
                    float* x, const int64_t* incx);
/* Undoes dtrmv: for the matrix 2 3 over 0 4 and x = {5, 4} the last unknown is 4 / 4 = 1, then the
   first is (5 - 3 * 1) / 2 = 1. x holds the right-hand side on entry and the solution on return.
   No status tells of a singular matrix, so with diag "N" look for zeros on the diagonal
   beforehand. */
void nuq_blas_dtrsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const double* a,
                    const int64_t* lda, double* x, const int64_t* incx);
/* "C" solves with the conjugated transpose, "T" with the plain one. With a Cholesky factor L of a
   Hermitian matrix, the second of the two solves therefore takes "C"; for a real factor "T" does
   the same. */
void nuq_blas_ctrsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const nuq_cfloat* a,
                    const int64_t* lda, nuq_cfloat* x, const int64_t* incx);
/* Unknowns depend on each other in one direction: a lower triangle is solved from the first to the
   last, an upper one from the last to the first, and a transposition turns this round. An error in
   one unknown thus goes into all that come after it. */
void nuq_blas_ztrsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const nuq_cdouble* a,
                    const int64_t* lda, nuq_cdouble* x, const int64_t* incx);

/* ---- Matrices ---- */

/* C := alpha * op(A) * op(B) + beta * C, where C has m rows and n columns, and op(A) has k columns. */
void nuq_blas_sgemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                    const float* alpha, const float* a, const int64_t* lda, const float* b, const int64_t* ldb,
                    const float* beta, float* c, const int64_t* ldc);
/* Leading dimensions belong to the matrices as stored: lda is at least m for "N" and k for a
   transposed A, ldb at least k for "N" and n for a transposed B, ldc at least m. The product
   example multiplies matrices full of 0.5 and 2 of order 2000, so each element is 2000 * 0.5 * 2 =
   2000, and it checks the corners of c for that. */
void nuq_blas_dgemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                    const double* alpha, const double* a, const int64_t* lda, const double* b, const int64_t* ldb,
                    const double* beta, double* c, const int64_t* ldc);
/* With beta = 0 the old C doesn't count, so it may be uninitialized, as the array c in the example
   at the top is. With other values of beta it has to hold numbers. alpha and beta are complex and
   come by address, even when their values are real. */
void nuq_blas_cgemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                    const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b, const int64_t* ldb,
                    const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
/* Blocks are handled by address: the block of A that begins at row i and column j is a + i + j *
   lda, with the lda of the whole matrix. C must not overlap A or B, since their elements are still
   read while C is written. */
void nuq_blas_zgemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                    const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b,
                    const int64_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* Complex products from three real ones, with rounding errors that mix real and imaginary parts. */
void nuq_blas_cgemm3m(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                      const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b, const int64_t* ldb,
                      const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
/* (a + bi) * (c + di) needs a * c, b * d and (a + b) * (c + d); the imaginary part is the third
   less the first two. For (1 + 2i) * (3 + 4i) these are 3, 8 and 21, which gives 3 - 8 = -5 and 21
   - 3 - 8 = 10. A small imaginary part beside large real ones loses digits in that subtraction, so
   use zgemm where each part has to be accurate. */
void nuq_blas_zgemm3m(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                      const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b,
                      const int64_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* A real, B and C complex. */
void nuq_blas_scgemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                     const nuq_cfloat* alpha, const float* a, const int64_t* lda, const nuq_cfloat* b, const int64_t* ldb,
                     const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
/* The first letter is the type of A, the second that of B, C and the scalars. lda counts doubles,
   while ldb and ldc count complex numbers. As A is real, "C" and "T" mean the same for it, but not
   for B. */
void nuq_blas_dzgemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                     const nuq_cdouble* alpha, const double* a, const int64_t* lda, const nuq_cdouble* b, const int64_t* ldb,
                     const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* C := alpha * op(A) * op(A)' + beta * C; the second matrix is conjugated in herk. Here and in the next three routines only one
 * triangle of C is read and written. */
void nuq_blas_ssyrk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const float* alpha, const float* a,
                    const int64_t* lda, const float* beta, float* c, const int64_t* ldc);
/* For "N" A has n rows and k columns, for "T" k rows and n columns; C has order n both times. With
   a = {1, 2, 3, 4}, n = k = 2, alpha = 1, beta = 0 and "L", "N" writes 10, 14 and 20 to c[0], c[1]
   and c[3], and "T" writes 5, 11 and 25. c[2] isn't touched. */
void nuq_blas_dsyrk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const double* alpha,
                    const double* a, const int64_t* lda, const double* beta, double* c, const int64_t* ldc);
/* The second matrix is transposed but not conjugated, so the result is symmetric, not Hermitian:
   the one element i gives i * i = -1, where cherk gives 1. */
void nuq_blas_csyrk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha,
                    const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
void nuq_blas_zsyrk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const nuq_cdouble* alpha,
                    const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* alpha and beta are real numbers although the matrices are complex: a complex factor would put
   imaginary parts on the diagonal, and C would no longer be Hermitian. The letters that fit are
   "N" and "C", because op(A)' is the conjugated transpose. */
void nuq_blas_cherk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const float* alpha,
                    const nuq_cfloat* a, const int64_t* lda, const float* beta, nuq_cfloat* c, const int64_t* ldc);
void nuq_blas_zherk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const double* alpha,
                    const nuq_cdouble* a, const int64_t* lda, const double* beta, nuq_cdouble* c, const int64_t* ldc);

/* C := alpha * op(A) * op(B)' + alpha * op(B) * op(A)' + beta * C; her2k conjugates the matrices on the right and the second
 * alpha. */
void nuq_blas_ssyr2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const float* alpha,
                     const float* a, const int64_t* lda, const float* b, const int64_t* ldb, const float* beta, float* c,
                     const int64_t* ldc);
/* A and B have the same shape, n by k for "N" and k by n for "T". The second product is the
   transpose of the first, which makes the sum symmetric: for n = k = 1, a = 3, b = 4, alpha = 1
   and beta = 0, c becomes 12 + 12 = 24. With A = B it is syrk with twice the alpha. */
void nuq_blas_dsyr2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const double* alpha,
                     const double* a, const int64_t* lda, const double* b, const int64_t* ldb, const double* beta, double* c,
                     const int64_t* ldc);
/* alpha and beta are both complex here, as nothing is conjugated: both products get the same
   alpha. This is the difference in the argument list to cher2k, whose beta is a float. */
void nuq_blas_csyr2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha,
                     const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b, const int64_t* ldb, const nuq_cfloat* beta,
                     nuq_cfloat* c, const int64_t* ldc);
void nuq_blas_zsyr2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const nuq_cdouble* alpha,
                     const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b, const int64_t* ldb,
                     const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* alpha may be complex, since the second product gets its conjugate and both together stay
   Hermitian: a = b = 1 and alpha = 1 + i give (1 + i) + (1 - i) = 2. beta has to be real, because
   it scales C alone and has no counterpart that would take away an imaginary diagonal. */
void nuq_blas_cher2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha,
                     const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b, const int64_t* ldb, const float* beta,
                     nuq_cfloat* c, const int64_t* ldc);
void nuq_blas_zher2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const nuq_cdouble* alpha,
                     const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b, const int64_t* ldb, const double* beta,
                     nuq_cdouble* c, const int64_t* ldc);

/* Any product whose other triangle isn't wanted. */
void nuq_blas_sgemmt(const char* uplo, const char* transa, const char* transb, const int64_t* n, const int64_t* k,
                     const float* alpha, const float* a, const int64_t* lda, const float* b, const int64_t* ldb,
                     const float* beta, float* c, const int64_t* ldc);
/* C is square, so there is an n and no m. It serves products that are symmetric for reasons their
   factors don't show, such as A * S * A' with a symmetric S: compute S * A' first, then ask here
   for one triangle of A times that. Whether the result is symmetric isn't asked; the elements
   outside `uplo` just stay as they were. */
void nuq_blas_dgemmt(const char* uplo, const char* transa, const char* transb, const int64_t* n, const int64_t* k,
                     const double* alpha, const double* a, const int64_t* lda, const double* b, const int64_t* ldb,
                     const double* beta, double* c, const int64_t* ldc);
void nuq_blas_cgemmt(const char* uplo, const char* transa, const char* transb, const int64_t* n, const int64_t* k,
                     const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b, const int64_t* ldb,
                     const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
/* `uplo` concerns C alone. A and B are full matrices, read according to their own letters and
   leading dimensions as in zgemm, with n in the place of m. */
void nuq_blas_zgemmt(const char* uplo, const char* transa, const char* transb, const int64_t* n, const int64_t* k,
                     const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b,
                     const int64_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc);

/* C := alpha * A * B + beta * C, for side "R" with B * A. A is symmetric or Hermitian, and only one triangle of it is read. */
void nuq_blas_ssymm(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const float* alpha, const float* a,
                    const int64_t* lda, const float* b, const int64_t* ldb, const float* beta, float* c, const int64_t* ldc);
/* m and n are the sizes of B and C. The order of A follows from `side`: m for "L", n for "R", and
   lda has to be at least that. "L" means the left side in the first argument and the lower
   triangle in the second, so an exchange of the two can go unnoticed. */
void nuq_blas_dsymm(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const double* alpha,
                    const double* a, const int64_t* lda, const double* b, const int64_t* ldb, const double* beta, double* c,
                    const int64_t* ldc);
/* The missing triangle is the plain mirror image: an i stored below the diagonal also stands for
   an i above it. For complex matrices that is different from Hermitian ones, which need chemm. */
void nuq_blas_csymm(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                    const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b, const int64_t* ldb, const nuq_cfloat* beta,
                    nuq_cfloat* c, const int64_t* ldc);
void nuq_blas_zsymm(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                    const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b, const int64_t* ldb, const nuq_cdouble* beta,
                    nuq_cdouble* c, const int64_t* ldc);

/* The missing triangle is the conjugated mirror image: an i stored below the diagonal stands for a
   -i above it. Unlike in cherk, alpha and beta are complex, for the product C needn't be
   Hermitian. */
void nuq_blas_chemm(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const nuq_cfloat* alpha,
                    const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b, const int64_t* ldb, const nuq_cfloat* beta,
                    nuq_cfloat* c, const int64_t* ldc);
void nuq_blas_zhemm(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const nuq_cdouble* alpha,
                    const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b, const int64_t* ldb, const nuq_cdouble* beta,
                    nuq_cdouble* c, const int64_t* ldc);

/* B := alpha * op(A) * B, for side "R" B * op(A), with a triangular A. */
void nuq_blas_strmm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                    const int64_t* n, const float* alpha, const float* a, const int64_t* lda, float* b, const int64_t* ldb);
/* B is overwritten with the result. A has order m for side "L" and n for "R". With A = 2 3 over 0
   4, "L", "U", "N", "N", B the column {1, 1} and alpha = 10, B becomes {50, 40}. */
void nuq_blas_dtrmm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                    const int64_t* n, const double* alpha, const double* a, const int64_t* lda, double* b, const int64_t* ldb);
/* `transa` applies to A alone; B goes in as it is. Where op(B) is wanted, B has to be transposed
   beforehand, or the whole product is transposed: the transpose of A * B is B' * A', a call with
   the other side. */
void nuq_blas_ctrmm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                    const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, nuq_cfloat* b,
                    const int64_t* ldb);
void nuq_blas_ztrmm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                    const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, nuq_cdouble* b,
                    const int64_t* ldb);

/* B := alpha * inverse(op(A)) * B, for side "R" B * inverse(op(A)). */
void nuq_blas_strsm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                    const int64_t* n, const float* alpha, const float* a, const int64_t* lda, float* b, const int64_t* ldb);
/* Solves for all columns of B at once, each a right-hand side that its solution replaces. alpha
   scales B: the column {50, 40} with alpha = 0.1 is {5, 4}, and A = 2 3 over 0 4 then gives {1,
   1}. It undoes the dtrmm call with the inverse alpha. */
void nuq_blas_dtrsm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                    const int64_t* n, const double* alpha, const double* a, const int64_t* lda, double* b, const int64_t* ldb);
/* With side "R" the unknown stands on the left, X * op(A) = alpha * B, so A has order n and the
   rows of B are the separate problems. With "L" A has order m and the columns are. */
void nuq_blas_ctrsm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                    const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, nuq_cfloat* b,
                    const int64_t* ldb);
/* As with the solve for one vector, nothing is returned that would tell of a zero on the diagonal.
   With diag "U" the diagonal isn't read, so it may hold something else, such as that of the other
   factor of an LU decomposition kept in the same array. */
void nuq_blas_ztrsm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                    const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, nuq_cdouble* b,
                    const int64_t* ldb);

/* A product with a triangle in packed storage. */
void nuq_blas_sptrmm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                     const int64_t* n, const float* alpha, const float* ap, float* b, const int64_t* ldb);
/* There is no leading dimension for `ap`: the columns of the triangle follow each other without
   gaps. A triangle of order 3 takes 3 * 4 / 2 = 6 elements instead of 9. The order is m for side
   "L" and n for "R"; B stays an ordinary matrix with its ldb. */
void nuq_blas_dptrmm(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                     const int64_t* n, const double* alpha, const double* ap, double* b, const int64_t* ldb);

/* ---- Many products or solves ----
 * They are independent of each other, and must not write the same elements. */

/* In groups: letters, sizes and scalars stand in arrays, one element a group; matrices in arrays of addresses, one a problem,
 * group after group. The integers are 32 bits wide when `narrow` isn't 0, 64 bits otherwise. */
void nuq_blas_sgemm_batch(const char* transa_array, const char* transb_array, const void* m_array, const void* n_array,
                          const void* k_array, const float* alpha_array, const float* const* a_array, const void* lda_array,
                          const float* const* b_array, const void* ldb_array, const float* beta_array, float* const* c_array,
                          const void* ldc_array, const void* group_count, const void* group_size_array, int narrow);
/* The letters are plain arrays of characters, so "NT" serves two groups: both A as they are in the
   first, transposed in the second. With group sizes {3, 1} each array of addresses has 4 entries,
   and entry 3 belongs to the second group, with the second element of each parameter array. */
void nuq_blas_dgemm_batch(const char* transa_array, const char* transb_array, const void* m_array, const void* n_array,
                          const void* k_array, const double* alpha_array, const double* const* a_array, const void* lda_array,
                          const double* const* b_array, const void* ldb_array, const double* beta_array, double* const* c_array,
                          const void* ldc_array, const void* group_count, const void* group_size_array, int narrow);
/* `alpha_array` and `beta_array` hold complex values side by side, whereas `a_array`, `b_array`
   and `c_array` hold addresses. A different alpha for one problem needs a group of its own, which
   may have size 1. */
void nuq_blas_cgemm_batch(const char* transa_array, const char* transb_array, const void* m_array, const void* n_array,
                          const void* k_array, const nuq_cfloat* alpha_array, const nuq_cfloat* const* a_array,
                          const void* lda_array, const nuq_cfloat* const* b_array, const void* ldb_array,
                          const nuq_cfloat* beta_array, nuq_cfloat* const* c_array, const void* ldc_array,
                          const void* group_count, const void* group_size_array, int narrow);
/* The rule against overlap concerns what is written. The same A or B may be named in many
   problems, because it is just read; the same C twice would leave its result to the order in which
   the problems happen to run. */
void nuq_blas_zgemm_batch(const char* transa_array, const char* transb_array, const void* m_array, const void* n_array,
                          const void* k_array, const nuq_cdouble* alpha_array, const nuq_cdouble* const* a_array,
                          const void* lda_array, const nuq_cdouble* const* b_array, const void* ldb_array,
                          const nuq_cdouble* beta_array, nuq_cdouble* const* c_array, const void* ldc_array,
                          const void* group_count, const void* group_size_array, int narrow);

/* Has the argument list of cgemm_batch, so the two can be exchanged in a call. What changes is the
   way complex numbers are multiplied, with the rounding errors described at cgemm3m. */
void nuq_blas_cgemm3m_batch(const char* transa_array, const char* transb_array, const void* m_array, const void* n_array,
                            const void* k_array, const nuq_cfloat* alpha_array, const nuq_cfloat* const* a_array,
                            const void* lda_array, const nuq_cfloat* const* b_array, const void* ldb_array,
                            const nuq_cfloat* beta_array, nuq_cfloat* const* c_array, const void* ldc_array,
                            const void* group_count, const void* group_size_array, int narrow);
void nuq_blas_zgemm3m_batch(const char* transa_array, const char* transb_array, const void* m_array, const void* n_array,
                            const void* k_array, const nuq_cdouble* alpha_array, const nuq_cdouble* const* a_array,
                            const void* lda_array, const nuq_cdouble* const* b_array, const void* ldb_array,
                            const nuq_cdouble* beta_array, nuq_cdouble* const* c_array, const void* ldc_array,
                            const void* group_count, const void* group_size_array, int narrow);

/* There are four arrays of letters and two kinds of matrices. `b_array` points to the right-hand
   sides, which the solutions replace, so each address in it has to be used once. One triangle in
   `a_array` may serve several problems. */
void nuq_blas_strsm_batch(const char* side_array, const char* uplo_array, const char* transa_array, const char* diag_array,
                          const void* m_array, const void* n_array, const float* alpha_array, const float* const* a_array,
                          const void* lda_array, float* const* b_array, const void* ldb_array, const void* group_count,
                          const void* group_size_array, int narrow);
/* `m_array` and `n_array` are the sizes of the matrices B, one of each for a group. Whether lda
   has to reach m or n is decided group by group, by the letter in `side_array`. */
void nuq_blas_dtrsm_batch(const char* side_array, const char* uplo_array, const char* transa_array, const char* diag_array,
                          const void* m_array, const void* n_array, const double* alpha_array, const double* const* a_array,
                          const void* lda_array, double* const* b_array, const void* ldb_array, const void* group_count,
                          const void* group_size_array, int narrow);
void nuq_blas_ctrsm_batch(const char* side_array, const char* uplo_array, const char* transa_array, const char* diag_array,
                          const void* m_array, const void* n_array, const nuq_cfloat* alpha_array,
                          const nuq_cfloat* const* a_array, const void* lda_array, nuq_cfloat* const* b_array,
                          const void* ldb_array, const void* group_count, const void* group_size_array, int narrow);
void nuq_blas_ztrsm_batch(const char* side_array, const char* uplo_array, const char* transa_array, const char* diag_array,
                          const void* m_array, const void* n_array, const nuq_cdouble* alpha_array,
                          const nuq_cdouble* const* a_array, const void* lda_array, nuq_cdouble* const* b_array,
                          const void* ldb_array, const void* group_count, const void* group_size_array, int narrow);

/* All of one shape. Strides are from one matrix to the next, in elements. */
void nuq_blas_sgemm_batch_strided(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                                  const float* alpha, const float* a, const int64_t* lda, const int64_t* stridea,
                                  const float* b, const int64_t* ldb, const int64_t* strideb, const float* beta, float* c,
                                  const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size);
/* Matrix number p of C begins at c + p * stridec. Four-element matrices without gaps, m = n = k =
   2 with all leading dimensions 2, have strides of 4, and a batch of 100 fills 400 elements.
   Matrices laid end to end need a stridec of at least ldc * n, or one result runs into the next. */
void nuq_blas_dgemm_batch_strided(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                                  const double* alpha, const double* a, const int64_t* lda, const int64_t* stridea,
                                  const double* b, const int64_t* ldb, const int64_t* strideb, const double* beta, double* c,
                                  const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size);
/* Each stride stands right behind the leading dimension of its matrix, before the next operand.
   Both are const int64_t*, so a call in which they are exchanged still compiles. */
void nuq_blas_cgemm_batch_strided(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                                  const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const int64_t* stridea,
                                  const nuq_cfloat* b, const int64_t* ldb, const int64_t* strideb, const nuq_cfloat* beta,
                                  nuq_cfloat* c, const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size);
/* Letters, sizes, alpha and beta are shared by the whole batch. Where these differ between
   problems, the variant with groups is needed. The strides count complex numbers, not doubles. */
void nuq_blas_zgemm_batch_strided(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                                  const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const int64_t* stridea,
                                  const nuq_cdouble* b, const int64_t* ldb, const int64_t* strideb, const nuq_cdouble* beta,
                                  nuq_cdouble* c, const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size);

/* ---- Small products ---- */

/* Always on the calling thread. The ints at the end are the lengths of the letters: 1 for each. */
void nuq_blas_sgemm_direct(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                           const float* alpha, const float* a, const int64_t* lda, const float* b, const int64_t* ldb,
                           const float* beta, float* c, const int64_t* ldc, int transa_length, int transb_length);
/* The list is that of dgemm with two ints by value at the end, the way many Fortran compilers pass
   the lengths of character arguments. They come in the order of the letters. As no other thread
   takes part, the call suits small matrices and loops that are parallel themselves. */
void nuq_blas_dgemm_direct(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                           const double* alpha, const double* a, const int64_t* lda, const double* b, const int64_t* ldb,
                           const double* beta, double* c, const int64_t* ldc, int transa_length, int transb_length);
void nuq_blas_cgemm_direct(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                           const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b,
                           const int64_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc, int transa_length,
                           int transb_length);
void nuq_blas_zgemm_direct(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                           const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b,
                           const int64_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc, int transa_length,
                           int transb_length);

/* Brings the product from three real ones to the calling thread. All arguments match those of
   cgemm_direct, the two lengths included, so the choice between them is one of speed against the
   accuracy of each part. */
void nuq_blas_cgemm3m_direct(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                             const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b,
                             const int64_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc, int transa_length,
                             int transb_length);
void nuq_blas_zgemm3m_direct(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                             const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b,
                             const int64_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc, int transa_length,
                             int transb_length);

/* Four letters, hence four lengths at the end, in the same order: side, triangle, transposition,
   diagonal. B is overwritten as in strsm. */
void nuq_blas_strsm_direct(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                           const int64_t* n, const float* alpha, const float* a, const int64_t* lda, float* b,
                           const int64_t* ldb, int side_length, int uplo_length, int transa_length, int diag_length);
void nuq_blas_dtrsm_direct(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                           const int64_t* n, const double* alpha, const double* a, const int64_t* lda, double* b,
                           const int64_t* ldb, int side_length, int uplo_length, int transa_length, int diag_length);
void nuq_blas_ctrsm_direct(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                           const int64_t* n, const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, nuq_cfloat* b,
                           const int64_t* ldb, int side_length, int uplo_length, int transa_length, int diag_length);
void nuq_blas_ztrsm_direct(const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,
                           const int64_t* n, const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, nuq_cdouble* b,
                           const int64_t* ldb, int side_length, int uplo_length, int transa_length, int diag_length);

/* Here no lengths follow, unlike in the gemm and trsm variants: the list is exactly that of ssyrk.
   As there, one triangle of C is read and written. */
void nuq_blas_ssyrk_direct(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const float* alpha,
                           const float* a, const int64_t* lda, const float* beta, float* c, const int64_t* ldc);
void nuq_blas_dsyrk_direct(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const double* alpha,
                           const double* a, const int64_t* lda, const double* beta, double* c, const int64_t* ldc);
void nuq_blas_csyrk_direct(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const nuq_cfloat* alpha,
                           const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc);
void nuq_blas_zsyrk_direct(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const nuq_cdouble* alpha,
                           const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* beta, nuq_cdouble* c,
                           const int64_t* ldc);

/* By code generated for the shape if this is small, otherwise on several threads. */
void nuq_blas_nuq_sgemm_direct_jit(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                                   const float* alpha, const float* a, const int64_t* lda, const float* b, const int64_t* ldb,
                                   const float* beta, float* c, const int64_t* ldc, int transa_length, int transb_length);
/* Has the list of dgemm_direct but not its promise about threads: a shape that isn't small goes to
   several. Inside a loop that the caller has made parallel, the two are therefore not
   interchangeable without a look at the sizes. */
void nuq_blas_nuq_dgemm_direct_jit(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                                   const double* alpha, const double* a, const int64_t* lda, const double* b,
                                   const int64_t* ldb, const double* beta, double* c, const int64_t* ldc, int transa_length,
                                   int transb_length);
void nuq_blas_nuq_cgemm_direct_jit(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                                   const nuq_cfloat* alpha, const nuq_cfloat* a, const int64_t* lda, const nuq_cfloat* b,
                                   const int64_t* ldb, const nuq_cfloat* beta, nuq_cfloat* c, const int64_t* ldc,
                                   int transa_length, int transb_length);
/* Code made for one shape pays when the same m, n, k and letters come again and again. For a shape
   that is used once, the plain call is the natural choice. */
void nuq_blas_nuq_zgemm_direct_jit(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                                   const nuq_cdouble* alpha, const nuq_cdouble* a, const int64_t* lda, const nuq_cdouble* b,
                                   const int64_t* ldb, const nuq_cdouble* beta, nuq_cdouble* c, const int64_t* ldc,
                                   int transa_length, int transb_length);

/* Many small matrices of one shape, element by element side by side. `format` says how many: as many real numbers as fill 16
 * (181), 32 (182) or 64 bytes (183). A compact array holds whole packs of so many matrices. The codes are those of CBLAS.
 * Everything goes by value, but the scalars of complex routines. */
int nuq_blas_get_format_compact(void);

/* `a` is a list of `count` addresses of ordinary matrices. The same element of neighbouring
   matrices comes to lie side by side in `packed`. Format 183 puts 64 / 4 = 16 floats together, so
   10 matrices of 3 by 3 with ld_packed = 3 still need one whole pack: 3 * 3 * 16 = 144 floats. */
void nuq_blas_sgepack_compact(int layout, int64_t rows, int64_t columns, const float* const* a, int64_t lda, float* packed,
                              int64_t ld_packed, int format, int64_t count);
/* Doubles go 2, 4 or 8 together for the formats 181, 182 and 183. With 182 and a count of 10 there
   are 3 packs, room for 12 matrices; for 3 by 3 that is 3 * 3 * 12 = 108 doubles. Rounding the
   count down, or not at all, makes the array too short. */
void nuq_blas_dgepack_compact(int layout, int64_t rows, int64_t columns, const double* const* a, int64_t lda, double* packed,
                              int64_t ld_packed, int format, int64_t count);
/* Complex matrices come as addresses of floats, not of nuq_cfloat, and each element takes two of
   them. The packed array needs twice the room of the real case with the same sizes, format and
   count. */
void nuq_blas_cgepack_compact(int layout, int64_t rows, int64_t columns, const float* const* a, int64_t lda, float* packed,
                              int64_t ld_packed, int format, int64_t count);
void nuq_blas_zgepack_compact(int layout, int64_t rows, int64_t columns, const double* const* a, int64_t lda, double* packed,
                              int64_t ld_packed, int format, int64_t count);

/* The way back: `packed` is now const and the matrices behind `a` are written. Layout, format and
   ld_packed have to be those used for packing, for with another format the elements would be dealt
   out to the wrong matrices. */
void nuq_blas_sgeunpack_compact(int layout, int64_t rows, int64_t columns, float* const* a, int64_t lda, const float* packed,
                                int64_t ld_packed, int format, int64_t count);
void nuq_blas_dgeunpack_compact(int layout, int64_t rows, int64_t columns, double* const* a, int64_t lda, const double* packed,
                                int64_t ld_packed, int format, int64_t count);
void nuq_blas_cgeunpack_compact(int layout, int64_t rows, int64_t columns, float* const* a, int64_t lda, const float* packed,
                                int64_t ld_packed, int format, int64_t count);
void nuq_blas_zgeunpack_compact(int layout, int64_t rows, int64_t columns, double* const* a, int64_t lda, const double* packed,
                                int64_t ld_packed, int format, int64_t count);

/* `layout` and the transpositions are the integers of CBLAS: 101 for row-major and 102 for
   column-major, 111 as it is, 112 transposed, 113 conjugated as well. A letter such as 'N' would
   compile, since it converts to an int, but has the value 78. One alpha and one beta serve all
   `count` products. */
void nuq_blas_sgemm_compact(int layout, int transa, int transb, int64_t m, int64_t n, int64_t k, float alpha, const float* a,
                            int64_t lda, const float* b, int64_t ldb, float beta, float* c, int64_t ldc, int format,
                            int64_t count);
/* a, b and c have to be packed with the same format and for the same count, because matrix number
   p of one meets number p of the others. The leading dimensions are those of the packed arrays,
   not of the matrices they came from. */
void nuq_blas_dgemm_compact(int layout, int transa, int transb, int64_t m, int64_t n, int64_t k, double alpha, const double* a,
                            int64_t lda, const double* b, int64_t ldb, double beta, double* c, int64_t ldc, int format,
                            int64_t count);
/* alpha and beta go by address and as nuq_cfloat, the exception among arguments that otherwise go
   by value. The arrays remain arrays of floats, as the pack function fills them. */
void nuq_blas_cgemm_compact(int layout, int transa, int transb, int64_t m, int64_t n, int64_t k, const nuq_cfloat* alpha,
                            const float* a, int64_t lda, const float* b, int64_t ldb, const nuq_cfloat* beta, float* c,
                            int64_t ldc, int format, int64_t count);
void nuq_blas_zgemm_compact(int layout, int transa, int transb, int64_t m, int64_t n, int64_t k, const nuq_cdouble* alpha,
                            const double* a, int64_t lda, const double* b, int64_t ldb, const nuq_cdouble* beta, double* c,
                            int64_t ldc, int format, int64_t count);

/* The further codes are 141 left and 142 right, 121 upper and 122 lower, 131 for a diagonal that
   is read and 132 for one of ones. All are ints in a row, so mind their order: layout, side,
   triangle, transposition, diagonal. */
void nuq_blas_strsm_compact(int layout, int side, int uplo, int transa, int diag, int64_t m, int64_t n, float alpha,
                            const float* a, int64_t lda, float* b, int64_t ldb, int format, int64_t count);
/* `b` is overwritten in compact form. To get the solutions as separate matrices, unpack it
   afterwards with the same format and count. */
void nuq_blas_dtrsm_compact(int layout, int side, int uplo, int transa, int diag, int64_t m, int64_t n, double alpha,
                            const double* a, int64_t lda, double* b, int64_t ldb, int format, int64_t count);
void nuq_blas_ctrsm_compact(int layout, int side, int uplo, int transa, int diag, int64_t m, int64_t n, const nuq_cfloat* alpha,
                            const float* a, int64_t lda, float* b, int64_t ldb, int format, int64_t count);
void nuq_blas_ztrsm_compact(int layout, int side, int uplo, int transa, int diag, int64_t m, int64_t n,
                            const nuq_cdouble* alpha, const double* a, int64_t lda, double* b, int64_t ldb, int format,
                            int64_t count);

/* ---- Low precision ----
 * (op(A) + ao) * (op(B) + bo) of 8-bit or 16-bit integers, rounded to 32 bits, or op(A) * op(B) of bfloat16 numbers, which go
 * as 16-bit integers. `offsetc` says what the offsets co belong to: F one for all of C, R one for each column, C one for each
 * row. The second function of each keeps to the older kernels' way. */
void nuq_blas_gemm_s8u8s32(const char* transa, const char* transb, const char* offsetc, const int64_t* m, const int64_t* n,
                           const int64_t* k, const float* alpha, const int8_t* a, const int64_t* lda, const int8_t* ao,
                           const uint8_t* b, const int64_t* ldb, const int8_t* bo, const float* beta, int32_t* c,
                           const int64_t* ldc, const int32_t* co);
/* The offsets are added before the multiplication and co at the end: a = 5 with ao = -1 is 4, b =
   10 with bo = 2 is 12, their product 48; alpha = 0.5, beta = 0 and co = 1 give 25. `co` points to
   1 element for offsetc F, to n for R and to m for C; too short an array is read past its end. */
void nuq_blas_gemm_s8u8s32_v1(const char* transa, const char* transb, const char* offsetc, const int64_t* m, const int64_t* n,
                              const int64_t* k, const float* alpha, const int8_t* a, const int64_t* lda, const int8_t* ao,
                              const uint8_t* b, const int64_t* ldb, const int8_t* bo, const float* beta, int32_t* c,
                              const int64_t* ldc, const int32_t* co);

/* Sums of 16-bit products soon leave the range of 32 bits: 32767 * 32767 is 1073676289, so two
   such terms still fit and three don't. With signed and unsigned bytes a term is at most 128 * 255
   = 32640 in size, and 65793 of them fit. Keep the values small where k is large. */
void nuq_blas_gemm_s16s16s32(const char* transa, const char* transb, const char* offsetc, const int64_t* m, const int64_t* n,
                             const int64_t* k, const float* alpha, const int16_t* a, const int64_t* lda, const int16_t* ao,
                             const int16_t* b, const int64_t* ldb, const int16_t* bo, const float* beta, int32_t* c,
                             const int64_t* ldc, const int32_t* co);
void nuq_blas_gemm_s16s16s32_v1(const char* transa, const char* transb, const char* offsetc, const int64_t* m, const int64_t* n,
                                const int64_t* k, const float* alpha, const int16_t* a, const int64_t* lda, const int16_t* ao,
                                const int16_t* b, const int64_t* ldb, const int16_t* bo, const float* beta, int32_t* c,
                                const int64_t* ldc, const int32_t* co);

/* uint16_t is just the carrier for a bfloat16 number, which is the upper half of a float: 1.0 has
   the bits 0x3F800000 as a float and goes in as 0x3F80. An integer assigned to such an element
   isn't converted to the number of that value. C is made of ordinary floats, so there is no
   rounding to integers and no offsets. */
void nuq_blas_gemm_bf16bf16f32(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                               const float* alpha, const uint16_t* a, const int64_t* lda, const uint16_t* b, const int64_t* ldb,
                               const float* beta, float* c, const int64_t* ldc);
void nuq_blas_gemm_bf16bf16f32_v1(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                                  const float* alpha, const uint16_t* a, const int64_t* lda, const uint16_t* b,
                                  const int64_t* ldb, const float* beta, float* c, const int64_t* ldc);

/* y has m elements, x n. The matrix is unsigned and x signed when the operands are `swapped`, else the other way round. */
void nuq_blas_gemv_s8u8s32(const char* trans, const char* offsetc, const int64_t* m, const int64_t* n, const float* alpha,
                           const void* a, const int64_t* lda, const int8_t* ao, const void* x, const int64_t* incx,
                           const int8_t* bo, const float* beta, int32_t* y, const int64_t* incy, const int32_t* co,
                           int64_t swapped);

/* A and x are bfloat16 bits in uint16_t, while y and both scalars are floats. The results can't be
   fed back as x without turning them into bfloat16 first. */
void nuq_blas_gemv_bf16bf16f32(const char* trans, const int64_t* m, const int64_t* n, const float* alpha, const uint16_t* a,
                               const int64_t* lda, const uint16_t* x, const int64_t* incx, const float* beta, float* y,
                               const int64_t* incy);

/* ---- Operands packed for many products ----
 * Ask for the size of a buffer, pack the operand into it, then hand the buffer to `compute` as the operand's matrix, with the
 * letter P for its transposition, as often as you like. `identifier` is A or B; the packed operand holds alpha * op(X). The
 * sizes m, n and k belong to the buffer; beta, the offsets and the alpha of low precision may change from call to call. A
 * buffer takes 2 MB at least. Functions with _v1 keep the operand as a plain matrix. */
int64_t nuq_blas_sgemm_pack_get_size(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k,
                                     int identifier_length);
/* Call this first, with the m, n and k of the later products and the letter of the operand that
   will be packed. The length of that letter goes by value, 1. Given the least size of a buffer,
   packing doesn't suit a single small product; it pays when one operand meets many others. */
int64_t nuq_blas_dgemm_pack_get_size(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k,
                                     int identifier_length);

/* alpha and the transposition are worked into the buffer here, and that is why sgemm_compute has
   no alpha and gets P instead of N or T. Another alpha needs another packing. Later changes of
   `source` don't reach the buffer. */
void nuq_blas_sgemm_pack(const char* identifier, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                         const float* alpha, const float* source, const int64_t* ld, void* packed);
/* If both operands are packed, both factors count: A with alpha = 2 and B with alpha = 3 give 6
   times the product. Give one of them the factor 1 if a single alpha is meant. `ld` belongs to
   `source` as it is stored, before `trans`. */
void nuq_blas_dgemm_pack(const char* identifier, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                         const double* alpha, const double* source, const int64_t* ld, void* packed);

/* The parameters for the matrices are of type const float*, whereas the buffer was filled as
   void*; C converts it silently, C++ needs a cast. An operand that isn't packed keeps its own
   letter and leading dimension, as in sgemm. */
void nuq_blas_sgemm_compute(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                            const float* a, const int64_t* lda, const float* b, const int64_t* ldb, const float* beta, float* c,
                            const int64_t* ldc);
/* Computes the product of the operands plus beta * C. Where neither is packed nothing brings in an
   alpha, for there is no argument for it. The buffer is const here, so it can serve the next call
   unchanged. */
void nuq_blas_dgemm_compute(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                            const double* a, const int64_t* lda, const double* b, const int64_t* ldb, const double* beta,
                            double* c, const int64_t* ldc);

/* There is no function of its own for the size: the one without _v1 serves these too. Keep to one
   way for a buffer, though: filled here, it holds a plain matrix, which is not what the compute
   function without _v1 is meant to find behind the letter P. */
void nuq_blas_sgemm_pack_v1(const char* identifier, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                            const float* alpha, const float* source, const int64_t* ld, void* packed);
void nuq_blas_dgemm_pack_v1(const char* identifier, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                            const double* alpha, const double* source, const int64_t* ld, void* packed);

/* Belongs with sgemm_pack_v1, and takes the list of sgemm_compute. When you change code from one
   way to the other, change the pack and the compute calls together. */
void nuq_blas_sgemm_compute_v1(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                               const float* a, const int64_t* lda, const float* b, const int64_t* ldb, const float* beta,
                               float* c, const int64_t* ldc);
void nuq_blas_dgemm_compute_v1(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                               const double* a, const int64_t* lda, const double* b, const int64_t* ldb, const double* beta,
                               double* c, const int64_t* ldc);

/* The element types follow from the letter: A has signed bytes, B unsigned ones. So ask for the
   size with the same letter that is used to pack; the answer for A doesn't hold for B, whose shape
   is k by n instead of m by k. */
int64_t nuq_blas_gemm_s8u8s32_pack_get_size(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k,
                                            int identifier_length);
int64_t nuq_blas_gemm_s16s16s32_pack_get_size(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k,
                                              int identifier_length);
/* Each pair of element types has its own size function. An answer for 16-bit integers says nothing
   about bfloat16 numbers, although both are 2 bytes wide. */
int64_t nuq_blas_gemm_bf16bf16f32_pack_get_size(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k,
                                                int identifier_length);

/* No alpha here, unlike in sgemm_pack: it is a float, and the packed bytes couldn't hold the
   scaled values. It is given with each product instead. `source` is void*, because `identifier`
   decides whether it is read as int8_t or uint8_t, and the compiler can't check that they fit. */
void nuq_blas_gemm_s8u8s32_pack(const char* identifier, const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,
                                const void* source, const int64_t* ld, void* packed);
/* The offsets ao and bo aren't asked for either; they come with compute, so one buffer serves
   products with different offsets. Both operands have the type int16_t here, though `source` is
   void* as for bytes. */
void nuq_blas_gemm_s16s16s32_pack(const char* identifier, const char* trans, const int64_t* m, const int64_t* n,
                                  const int64_t* k, const void* source, const int64_t* ld, void* packed);
void nuq_blas_gemm_bf16bf16f32_pack(const char* identifier, const char* trans, const int64_t* m, const int64_t* n,
                                    const int64_t* k, const void* source, const int64_t* ld, void* packed);

/* Everything that packing left out comes together here: alpha, beta and the offsets of A, B and C.
   A packed A is passed as const int8_t* and a packed B as const uint8_t*, with P as its letter;
   the other operand goes in as in gemm_s8u8s32. */
void nuq_blas_gemm_s8u8s32_compute(const char* transa, const char* transb, const char* offsetc, const int64_t* m,
                                   const int64_t* n, const int64_t* k, const float* alpha, const int8_t* a, const int64_t* lda,
                                   const int8_t* ao, const uint8_t* b, const int64_t* ldb, const int8_t* bo, const float* beta,
                                   int32_t* c, const int64_t* ldc, const int32_t* co);
void nuq_blas_gemm_s16s16s32_compute(const char* transa, const char* transb, const char* offsetc, const int64_t* m,
                                     const int64_t* n, const int64_t* k, const float* alpha, const int16_t* a,
                                     const int64_t* lda, const int16_t* ao, const int16_t* b, const int64_t* ldb,
                                     const int16_t* bo, const float* beta, int32_t* c, const int64_t* ldc, const int32_t* co);
/* alpha is an argument here, in contrast to sgemm_compute, since packing bfloat16 numbers doesn't
   take one. Code that is moved from floats to bfloat16 has to move its alpha from the pack call to
   this one. */
void nuq_blas_gemm_bf16bf16f32_compute(const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                                       const int64_t* k, const float* alpha, const uint16_t* a, const int64_t* lda,
                                       const uint16_t* b, const int64_t* ldb, const float* beta, float* c, const int64_t* ldc);

/* Takes the same arguments as the pack function without _v1, and its buffer is sized by the same
   function. It has to be read by the compute function with _v1. */
void nuq_blas_gemm_s8u8s32_pack_v1(const char* identifier, const char* trans, const int64_t* m, const int64_t* n,
                                   const int64_t* k, const void* source, const int64_t* ld, void* packed);
void nuq_blas_gemm_s16s16s32_pack_v1(const char* identifier, const char* trans, const int64_t* m, const int64_t* n,
                                     const int64_t* k, const void* source, const int64_t* ld, void* packed);
void nuq_blas_gemm_bf16bf16f32_pack_v1(const char* identifier, const char* trans, const int64_t* m, const int64_t* n,
                                       const int64_t* k, const void* source, const int64_t* ld, void* packed);

/* The argument list is that of gemm_s8u8s32_compute, alpha and the offsets included. Sizes have to
   be the ones given when the buffer was packed, as k for instance tells how long the rows of A are
   in it. */
void nuq_blas_gemm_s8u8s32_compute_v1(const char* transa, const char* transb, const char* offsetc, const int64_t* m,
                                      const int64_t* n, const int64_t* k, const float* alpha, const int8_t* a,
                                      const int64_t* lda, const int8_t* ao, const uint8_t* b, const int64_t* ldb,
                                      const int8_t* bo, const float* beta, int32_t* c, const int64_t* ldc, const int32_t* co);
void nuq_blas_gemm_s16s16s32_compute_v1(const char* transa, const char* transb, const char* offsetc, const int64_t* m,
                                        const int64_t* n, const int64_t* k, const float* alpha, const int16_t* a,
                                        const int64_t* lda, const int16_t* ao, const int16_t* b, const int64_t* ldb,
                                        const int16_t* bo, const float* beta, int32_t* c, const int64_t* ldc,
                                        const int32_t* co);
/* As in the other bfloat16 products there are no offsets, and C holds floats. Its buffers come
   from gemm_bf16bf16f32_pack_v1. */
void nuq_blas_gemm_bf16bf16f32_compute_v1(const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                                          const int64_t* k, const float* alpha, const uint16_t* a, const int64_t* lda,
                                          const uint16_t* b, const int64_t* ldb, const float* beta, float* c,
                                          const int64_t* ldc);

/* The counterpart of NUQ_FUNCTIONS_BEGIN: declarations of further routines belong between the two. */
NUQ_FUNCTIONS_END

#endif
