/* Copies, transpositions and sums of matrices, each element times a factor:
 *
 *   nuq_trans_nuq_domatcopy('C', 'T', rows, columns, 1.0, a, lda, b, ldb, 1, 1);     // b := a transposed
 *
 * `order` says how all matrices lie: C by columns, R by rows. `trans`: N as it is, T transposed, C transposed and conjugated,
 * R conjugated. `rows` and `columns` are those of a. The last arguments are the lengths of the letters: 1 for each. */
#ifndef NUQ_TRANSPOSITION_H
#define NUQ_TRANSPOSITION_H

#include <nuq/export.h>
#include <nuq/types.h>

NUQ_FUNCTIONS_BEGIN

/* b := alpha * op(a) */
void nuq_trans_nuq_somatcopy(int order, int trans, int64_t rows, int64_t columns, float alpha, const float* a, int64_t lda,
                             float* b, int64_t ldb, int order_length, int trans_length);
void nuq_trans_nuq_domatcopy(int order, int trans, int64_t rows, int64_t columns, double alpha, const double* a, int64_t lda,
                             double* b, int64_t ldb, int order_length, int trans_length);
void nuq_trans_nuq_comatcopy(int order, int trans, int64_t rows, int64_t columns, nuq_cfloat alpha, const nuq_cfloat* a,
                             int64_t lda, nuq_cfloat* b, int64_t ldb, int order_length, int trans_length);
void nuq_trans_nuq_zomatcopy(int order, int trans, int64_t rows, int64_t columns, nuq_cdouble alpha, const nuq_cdouble* a,
                             int64_t lda, nuq_cdouble* b, int64_t ldb, int order_length, int trans_length);

/* The same in place: op(a), with the leading dimension ldb, takes the place of a. */
void nuq_trans_nuq_simatcopy(int order, int trans, int64_t rows, int64_t columns, float alpha, float* ab, int64_t lda,
                             int64_t ldb, int order_length, int trans_length);
void nuq_trans_nuq_dimatcopy(int order, int trans, int64_t rows, int64_t columns, double alpha, double* ab, int64_t lda,
                             int64_t ldb, int order_length, int trans_length);
void nuq_trans_nuq_cimatcopy(int order, int trans, int64_t rows, int64_t columns, nuq_cfloat alpha, nuq_cfloat* ab, int64_t lda,
                             int64_t ldb, int order_length, int trans_length);
void nuq_trans_nuq_zimatcopy(int order, int trans, int64_t rows, int64_t columns, nuq_cdouble alpha, nuq_cdouble* ab,
                             int64_t lda, int64_t ldb, int order_length, int trans_length);

/* c := alpha * op(a) + beta * op(b). `rows` and `columns` are those of c, which may be a matrix that isn't transposed. */
void nuq_trans_nuq_somatadd(int order, int transa, int transb, int64_t rows, int64_t columns, float alpha, const float* a,
                            int64_t lda, float beta, const float* b, int64_t ldb, float* c, int64_t ldc, int order_length,
                            int transa_length, int transb_length);
void nuq_trans_nuq_domatadd(int order, int transa, int transb, int64_t rows, int64_t columns, double alpha, const double* a,
                            int64_t lda, double beta, const double* b, int64_t ldb, double* c, int64_t ldc, int order_length,
                            int transa_length, int transb_length);
void nuq_trans_nuq_comatadd(int order, int transa, int transb, int64_t rows, int64_t columns, nuq_cfloat alpha,
                            const nuq_cfloat* a, int64_t lda, nuq_cfloat beta, const nuq_cfloat* b, int64_t ldb, nuq_cfloat* c,
                            int64_t ldc, int order_length, int transa_length, int transb_length);
void nuq_trans_nuq_zomatadd(int order, int transa, int transb, int64_t rows, int64_t columns, nuq_cdouble alpha,
                            const nuq_cdouble* a, int64_t lda, nuq_cdouble beta, const nuq_cdouble* b, int64_t ldb,
                            nuq_cdouble* c, int64_t ldc, int order_length, int transa_length, int transb_length);

/* b := alpha * op(a), where the elements of a column, or row, lie inca and incb apart. */
void nuq_trans_nuq_somatcopy2(int order, int trans, int64_t rows, int64_t columns, float alpha, const float* a, int64_t lda,
                              int64_t inca, float* b, int64_t ldb, int64_t incb, int order_length, int trans_length);
void nuq_trans_nuq_domatcopy2(int order, int trans, int64_t rows, int64_t columns, double alpha, const double* a, int64_t lda,
                              int64_t inca, double* b, int64_t ldb, int64_t incb, int order_length, int trans_length);
void nuq_trans_nuq_comatcopy2(int order, int trans, int64_t rows, int64_t columns, nuq_cfloat alpha, const nuq_cfloat* a,
                              int64_t lda, int64_t inca, nuq_cfloat* b, int64_t ldb, int64_t incb, int order_length,
                              int trans_length);
void nuq_trans_nuq_zomatcopy2(int order, int trans, int64_t rows, int64_t columns, nuq_cdouble alpha, const nuq_cdouble* a,
                              int64_t lda, int64_t inca, nuq_cdouble* b, int64_t ldb, int64_t incb, int order_length,
                              int trans_length);

/* The same on several threads, for large matrices. */
void nuq_trans_nuq_somatcopy2_par(char order, char trans, uint64_t rows, uint64_t columns, float alpha, const float* a,
                                  int64_t lda, int64_t inca, float* b, int64_t ldb, int64_t incb);
void nuq_trans_nuq_domatcopy2_par(char order, char trans, uint64_t rows, uint64_t columns, double alpha, const double* a,
                                  int64_t lda, int64_t inca, double* b, int64_t ldb, int64_t incb);
void nuq_trans_nuq_comatcopy2_par(char order, char trans, uint64_t rows, uint64_t columns, nuq_cfloat alpha,
                                  const nuq_cfloat* a, int64_t lda, int64_t inca, nuq_cfloat* b, int64_t ldb, int64_t incb);
void nuq_trans_nuq_zomatcopy2_par(char order, char trans, uint64_t rows, uint64_t columns, nuq_cdouble alpha,
                                  const nuq_cdouble* a, int64_t lda, int64_t inca, nuq_cdouble* b, int64_t ldb, int64_t incb);

NUQ_FUNCTIONS_END

#endif
