#include "sparse_handle/smooth/reuse.hpp"

#include "sparse_handle/exports.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/solve/prepare_sweeps.hpp"
#include "sparse_handle/solve/slice_kernels.hpp"

namespace nuq {
namespace {

// One block of rows at a time: what a triangle reads of x for its products, the other one finds in the cache.
template <class T, class I>
class known_product {
 public:
  known_product(const symgs_optimal_data<T, I>& a, const sparse_matrix_descriptor& of, const T* x, T* y)
      : a_(a), of_(of), x_(x), y_(y), threads_(paying_for<T, I>(nuq_serv_get_max_threads(), a.entries)) {}

  void multiply() const {
    take_parts(threads_, parts, [&](int part) { multiply(part); });
  }
  T multiply_with_dot() const {
    return sum_of_parts<T>(threads_, parts, [&](int part) {
      const range rows = multiply(part);
      T sum{};
      for (index_t i = rows.start; i < rows.end(); ++i) sum += times(conjugate(x_[i]), y_[i]);
      return sum;
    });
  }

 private:
  static constexpr int parts = 64;  // for every team, so that dot products don't depend on it

  range multiply(int part) const {
    const range blocks = split::proportional(a_.graph.blocks, parts, part);
    if (blocks.length < 1) return {0, 0};
    for (index_t block = blocks.start; block < blocks.end(); ++block) multiply_block(sweep_block<T, I>(a_, block));
    const index_t start = a_.graph.first_row[blocks.start];
    return {start, a_.graph.first_row[blocks.end()] - start};
  }
  void multiply_block(const sweep_block<T, I>& block) const {
    if (!adds_to_result(of_)) {
      const bool alone = of_.type == NUQ_SPARSE_TRIANGULAR;
      block.multiply_upper(x_, y_);
      for (index_t i = block.rows().start; i < block.rows().end(); ++i)
        y_[i] = alone ? times(a_.diagonal[i], x_[i]) - y_[i] : -y_[i];
      if (alone) return;
    }
    block.add_lower_product(x_, y_);
  }

  const symgs_optimal_data<T, I>& a_;
  const sparse_matrix_descriptor of_;
  const T* x_;
  T* y_;
  int threads_;
};

}  // namespace

template <class T, class I>
int mv_with_symgs_data(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x,
                       T beta, T* y) {
  const hint_node<I>* const step = find_step_for_product(*handle, operation, of, alpha, beta);
  if (!step) return NUQ_SPARSE_INTERNAL;
  known_product<T, I>(sweeps_of<T>(handle, step->descriptor.fill), of, x, y).multiply();
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int dotmv_with_symgs_data(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of,
                          const T* x, T beta, T* y, T* d) {
  const hint_node<I>* const step = find_step_for_product(*handle, operation, of, alpha, beta);
  if (!step) return NUQ_SPARSE_INTERNAL;
  *d = known_product<T, I>(sweeps_of<T>(handle, step->descriptor.fill), of, x, y).multiply_with_dot();
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int sv_with_symgs_data(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x,
                       T* y) {
  const hint_node<I>* const step = find_step(*handle, operation, of, true);
  if (!step) return NUQ_SPARSE_INTERNAL;
  return solve_with_sweeps(sweeps_of<T>(handle, step->descriptor.fill), operation, of, alpha, x, y);
}

#define NUQ_INSTANTIATE(p, T, w, I)                                           \
  template decltype(mv_with_symgs_data<T, I>) mv_with_symgs_data<T, I>;       \
  template decltype(dotmv_with_symgs_data<T, I>) dotmv_with_symgs_data<T, I>; \
  template decltype(sv_with_symgs_data<T, I>) sv_with_symgs_data<T, I>;
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

}  // namespace nuq

// One function has all names of an operation.
NUQ_SPARSE_EXPORT(mv_with_symgs_data, mv_with_symgs_data)
NUQ_SPARSE_EXPORT(mv_with_symgs_data_1thr, mv_with_symgs_data)
NUQ_SPARSE_EXPORT(dotmv_with_symgs_data, dotmv_with_symgs_data)
NUQ_SPARSE_EXPORT(dotmv_with_symgs_data_1thr, dotmv_with_symgs_data)
NUQ_SPARSE_EXPORT(sv_with_symgs_data, sv_with_symgs_data)
NUQ_SPARSE_EXPORT(sv_with_symgs_data_avx512, sv_with_symgs_data)
NUQ_SPARSE_EXPORT(sv_with_symgs_data_avx512_high_opt, sv_with_symgs_data)
NUQ_SPARSE_EXPORT(sv_with_symgs_data_avx512_1thr, sv_with_symgs_data)
