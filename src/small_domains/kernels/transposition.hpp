#pragma once

#include <nuq/transposition.h>

#include "blas/scalar.hpp"
#include "threading/dispatch/precisions.h"

// Scaled copies, transpositions and sums of matrices: typed prototypes of nuq_trans_nuq_domatcopy and its like. Everything
// goes by value: the letters of the order and of the operation as integers, sizes in elements. The ints at the end are the
// letters' lengths: callers pass 1.
namespace nuq::family::trans {

template <class T> using imatcopy_f = void(int order, int trans, index_t rows, index_t columns, T alpha, T* ab, index_t lda,
                                           index_t ldb, int, int);
template <class T> using omatcopy_f = void(int order, int trans, index_t rows, index_t columns, T alpha, const T* a,
                                           index_t lda, T* b, index_t ldb, int, int);
template <class T> using omatcopy2_f = void(int order, int trans, index_t rows, index_t columns, T alpha, const T* a,
                                            index_t lda, index_t inca, T* b, index_t ldb, index_t incb, int, int);
// A thread's band of the matrix.
template <class T> using omatcopy2_seq_f = void(int order, int trans, index_t rows, index_t columns, T alpha, const T* a,
                                                index_t lda, index_t inca, T* b, index_t ldb, index_t incb);
template <class T> using omatadd_f = void(int order, int transa, int transb, index_t rows, index_t columns, T alpha, const T* a,
                                          index_t lda, T beta, const T* b, index_t ldb, T* c, index_t ldc, int, int, int);
// Fills the functions that the record of a distributed transform still lacks.
template <class T> using dsoi_init_f = void(void* record);

}  // namespace nuq::family::trans

extern "C" {
#define K(name, type, family_type) nuq::family::trans::family_type<type> nuq_trans_##name;
#include "small_domains/kernels/transposition.def"
#undef K
}
