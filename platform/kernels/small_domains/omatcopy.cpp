// Scaled copies and transpositions of matrices.

#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/small_domains/shape.hpp"
#include "small_domains/kernels/transposition.hpp"

namespace nuq {
namespace {

template <class T>
void omatcopy(int order, int trans, index_t rows, index_t columns, T alpha, const T* a, index_t lda, T* b, index_t ldb, int,
              int) {
  const shape s(order, trans, rows, columns);
  if (rows <= 0 || columns <= 0) return;
  copy_matrix(s.trans, s.target_rows(), s.target_columns(), alpha, a, lda, b, ldb);
}

// Elements within a line have strides too.
template <class T>
void omatcopy2_seq(int order, int trans, index_t rows, index_t columns, T alpha, const T* a, index_t lda, index_t inca, T* b,
                   index_t ldb, index_t incb) {
  const shape s(order, trans, rows, columns);
  if (inca == 1 && incb == 1) return copy_matrix(s.trans, s.target_rows(), s.target_columns(), alpha, a, lda, b, ldb);
  const index_t down = s.is_transposed() ? ldb : incb, right = s.is_transposed() ? incb : ldb;
  with_factor(alpha, s.is_conjugated(), [=](auto convert) {
    // Strides rule vectors out; code that tries them nevertheless makes the loops slower.
    const auto copy_rows = [=](index_t first, index_t count) __attribute__((always_inline)) {
      const T* const from = a + first * inca;
      T* const to = b + first * down;
#pragma clang loop vectorize(disable)
      for (index_t j = 0; j < s.columns; ++j)
#pragma clang loop vectorize(disable)
        for (index_t i = 0; i < count; ++i) to[i * down + j * right] = convert(from[i * inca + j * lda]);
    };
    // Transposed, each row of A is a line of B. Eight lines stay in the cache until the next column at any distance; more of
    // them, a multiple of 4 KB apart, would drive each other out.
    index_t done = 0;
    if (s.is_transposed())
      for (; done + 8 <= s.rows; done += 8) copy_rows(done, 8);
    copy_rows(done, s.rows - done);
  });
}
template <class T>
void omatcopy2(int order, int trans, index_t rows, index_t columns, T alpha, const T* a, index_t lda, index_t inca, T* b,
               index_t ldb, index_t incb, int, int) {
  omatcopy2_seq(order, trans, rows, columns, alpha, a, lda, inca, b, ldb, incb);
}

#define NUQ_COPIES(letter, T)                                                                                             \
  NUQ_KERNEL(nuq_trans_nuq_##letter##omatcopy, omatcopy<T>), NUQ_KERNEL(nuq_trans_nuq_##letter##omatcopy2, omatcopy2<T>), \
      NUQ_KERNEL(nuq_trans_nuq_##letter##omatcopy2_seq, omatcopy2_seq<T>)

const kernel_rows kernels = {
    NUQ_COPIES(s, float),
    NUQ_COPIES(d, double),
    NUQ_COPIES(c, cfloat),
    NUQ_COPIES(z, cdouble),
};

}  // namespace
}  // namespace nuq
