// Products from what `optimize` keeps for Gauss-Seidel steps, for callers with threads of their own: each calls with its
// number.

#include "sparse_handle/smooth/known_product.hpp"

#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// A region of another OpenMP runtime, or other threads, are as many as there were for the analysis.
template <class T, class I>
int callers(const symgs_optimal_data<T, I>& a) {
  // This is the stride at which threads take parts, so it has to be the same for all that share a
  // product.
  return omp_in_parallel() ? omp_get_num_threads() : a.threads;
}

template <class T, class I>
void share_mv(const diagonal_data<T, I>*, const symgs_optimal_data<T, I>* a, sparse_matrix_descriptor of, const T* x, T* y,
              I thread) {
  // Parts are dealt out in turn: of 8 parts among 3 callers, thread 0 takes 0, 3 and 6, thread 1
  // takes 1, 4 and 7, and thread 2 takes 2 and 5. Each number from 0 up has to call once, or its
  // parts of y are not computed. A thread whose number is not below `parts` does nothing.
  const known_product<T, I> product(*a, of, x, y);
  for (int part = static_cast<int>(thread); part < product.parts; part += callers(*a)) product.multiply(part);
}
template <class T, class I>
void share_dotmv(const diagonal_data<T, I>*, const symgs_optimal_data<T, I>* a, sparse_matrix_descriptor of, const T* x, T* y,
                 I thread, T* share) {
  // The thread's part of the dot product is added to what `share` holds. The caller clears it
  // beforehand and adds up the shares of all threads afterwards.
  const known_product<T, I> product(*a, of, x, y);
  for (int part = static_cast<int>(thread); part < product.parts; part += callers(*a))
    *share += product.multiply_with_dot(part);
}

template <class T, class I>
void whole_mv(const diagonal_data<T, I>*, const symgs_optimal_data<T, I>* a, sparse_matrix_descriptor of, const T* x, T* y) {
  // One caller goes through all parts, however many threads the analysis had.
  const known_product<T, I> product(*a, of, x, y);
  for (int part = 0; part < product.parts; ++part) product.multiply(part);
}
template <class T, class I>
void whole_dotmv(const diagonal_data<T, I>*, const symgs_optimal_data<T, I>* a, sparse_matrix_descriptor of, const T* x, T* y,
                 T* dot) {
  // Unlike a share, the result is cleared here, so what the caller left in it doesn't count.
  const known_product<T, I> product(*a, of, x, y);
  *dot = T{};
  for (int part = 0; part < product.parts; ++part) *dot += product.multiply_with_dot(part);
}

#define NUQ_KNOWN_PRODUCTS(p, T, w, I)                                     \
  NUQ_KERNEL(nuq_sparse_##p##_mv_symgs_ker_##w, share_mv<T, I>),           \
      NUQ_KERNEL(nuq_sparse_##p##_mv_symgs_ker_1thr_##w, whole_mv<T, I>),  \
      NUQ_KERNEL(nuq_sparse_##p##_dotmv_symgs_ker_##w, share_dotmv<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_dotmv_symgs_ker_1thr_##w, whole_dotmv<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_KNOWN_PRODUCTS)};

}  // namespace
}  // namespace nuq
