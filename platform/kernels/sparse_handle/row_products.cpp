// Products of vectors with rows that follow each other, each ending where the next begins.

#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "sparse_handle/kernels/stubs.hpp"

namespace nuq {
namespace {

using sparse::times;
using sparse::update;

// Four sums, so that additions needn't wait for each other.
template <class T, class I>
[[gnu::always_inline]] inline T row_sum(const T* values, const I* columns, index_t count, I base, const T* x) {
  T sums[4] = {};
  index_t p = 0;
  for (; p + 4 <= count; p += 4)
    for (int lane = 0; lane < 4; ++lane) sums[lane] += times(values[p + lane], x[columns[p + lane] - base]);
  for (; p < count; ++p) sums[0] += times(values[p], x[columns[p] - base]);
  return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}

template <class T, class I>
void csr_mv(I first, I last, I base, T* y, const T* x, const T* values, const I* starts, const I* columns, T beta, T alpha) {
  for (index_t i = 0; i < last - first; ++i) {
    const index_t p = starts[i] - starts[0];
    update(y[i], beta, times(alpha, row_sum(values + p, columns + p, starts[i + 1] - starts[i], base, x)));
  }
}

// Stored places without values count as ones.
template <class T, class I>
void csr_pattern_mv(I first, I last, I base, T* y, const T* x, const I* starts, const I* columns, T beta, T alpha) {
  for (index_t i = first; i < last; ++i) {
    T sum{};
    for (index_t p = starts[i] - base; p < starts[i + 1] - base; ++p) sum += x[columns[p] - base];
    update(y[i], beta, times(alpha, sum));
  }
}

template <class T, class I>
void csr_dotmv(I first, I last, I base, T* y, T* dot, const T* x, const T* values, const I* starts, const I* columns, T beta,
               T alpha) {
  T sum{};
  for (index_t i = 0; i < last - first; ++i) {
    const index_t p = starts[i] - starts[0];
    update(y[i], beta, times(alpha, row_sum(values + p, columns + p, starts[i + 1] - starts[i], base, x)));
    sum += times(conjugate(x[first + i]), y[i]);
  }
  *dot += sum;
}

// All of y is written, whatever the rows reach.
template <class T, class I>
void csr_transposed_mv(I rows, I length, I base, T* y, const T* x, const T* values, const I* starts, const I* columns, T beta,
                       T alpha) {
  sparse::dense<T, false>{y, length}.scale(beta, length, 0, 1);
  for (index_t i = 0; i < rows; ++i) {
    const T factor = times(alpha, x[i]);
    for (index_t p = starts[i] - starts[0]; p < starts[i + 1] - starts[0]; ++p)
      y[columns[p] - base] += times(values[p], factor);
  }
}

template <class T, class I>
T sum_of_copies(index_t place, index_t length, I count, const T* copies) {
  T sum{};
  for (index_t copy = 0; copy < count; ++copy) sum += copies[copy * length + place];
  return sum;
}
template <class T, class I>
void add_copies(I first, I last, I length, I count, const T* copies, T* y) {
  for (index_t i = first; i < last; ++i) y[i] += sum_of_copies(i, length, count, copies);
}
// Alpha is in the copies already.
template <class T, class I>
void merge_copies(I first, I last, I length, I count, const T* copies, T* y, T, T beta) {
  for (index_t i = first; i < last; ++i) update(y[i], beta, sum_of_copies(i, length, count, copies));
}

#define NUQ_ROW_PRODUCTS(p, T, w, I)                                             \
  NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_mv_ker_##w, csr_mv<T, I>),                \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_mv_ker_beta_##w, csr_mv<T, I>),       \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_mv_ker_b_##w, csr_pattern_mv<T, I>),  \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_dotmv_ker_##w, csr_dotmv<T, I>),      \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_dotmv_ker_beta_##w, csr_dotmv<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_t_mv_ker_##w, csr_transposed_mv<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_csr_mv_merge1_##w, add_copies<T, I>),          \
      NUQ_KERNEL(nuq_sparse_##p##_csr_mv_merge_##w, merge_copies<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_ROW_PRODUCTS)};

}  // namespace
}  // namespace nuq
