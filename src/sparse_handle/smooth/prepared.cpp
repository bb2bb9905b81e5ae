// Gauss-Seidel steps on what `optimize` has prepared. With A = L + D + U, a step has three half passes and needs no other:
//   above := alpha * U * x
//   rest := b - L * x;  x := (rest - above) / D     from the first row on
//   y := U * x;  x := (rest - y) / D                from the last row back
// and, for the product, y := y + D * x + L * x.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/smooth/calls.hpp"
#include "sparse_handle/solve/prepare_sweeps.hpp"
#include "sparse_handle/solve/walk.hpp"

#define NUQ_SPARSE_ARGS_step(T, I)                                                                       \
  [[maybe_unused]] I rows, const T *b, T *x, [[maybe_unused]] const ::nuq::diagonal_data<T, I>*diagonal, \
      const ::nuq::symgs_optimal_data<T, I>*data, T alpha
#define NUQ_SPARSE_PASS_step rows, b, x, diagonal, data, alpha
#define NUQ_SPARSE_ARGS_step_mv(T, I)                                                                          \
  [[maybe_unused]] I rows, const T *b, T *x, T *y, [[maybe_unused]] const ::nuq::diagonal_data<T, I>*diagonal, \
      const ::nuq::symgs_optimal_data<T, I>*data, T alpha
#define NUQ_SPARSE_PASS_step_mv rows, b, x, y, diagonal, data, alpha
#define NUQ_SPARSE_ARGS_inspect(T, I) ::nuq::sparse_matrix_handle<I>*handle, ::nuq::hint_node<I>*node
#define NUQ_SPARSE_PASS_inspect handle, node

namespace nuq {
namespace {

template <class T, class I>
struct prepared_step {
  const symgs_optimal_data<T, I>& a;
  T alpha;
  const T* b;
  T *x, *y;  // y may be null
  T *rest, *above;

  void multiply_upper(range rows) const {
    for (index_t i = rows.start; i < rows.end(); ++i) above[i] = plain_product(alpha, a.upper.template sum<false>(i, x));
  }
  void forward(range rows) const {
    for (index_t i = rows.start; i < rows.end(); ++i) {
      rest[i] = b[i] - a.lower.template sum<true>(i, x);
      x[i] = plain_product(alpha == T{} ? rest[i] : rest[i] - above[i], a.reciprocal[i]);
    }
  }
  void backward(range rows) const {
    for (index_t i = rows.end() - 1; i >= rows.start; --i) {
      const T sum = a.upper.template sum<false>(i, x);
      x[i] = plain_product(rest[i] - sum, a.reciprocal[i]);
      if (y) y[i] = sum;
    }
  }
  void finish_product(range rows) const {
    for (index_t i = rows.start; i < rows.end(); ++i)
      y[i] += plain_product(a.diagonal[i], x[i]) + a.lower.template sum<true>(i, x);
  }
};

template <class T, class I>
void run_alone(const prepared_step<T, I>& step) {
  const range all{0, step.a.rows};
  if (step.alpha != T{}) step.multiply_upper(all);
  step.forward(all);
  step.backward(all);
  if (step.y) step.finish_product(all);
}

template <class T, class I>
void run_on_graph(const prepared_step<T, I>& step, int threads, graph_walk<I>& forward, graph_walk<I>& backward) {
  nuq_barrier barrier;
  run_team(threads, [&](int rank, int size) {
    const auto meet = [&] { nuq_barrier_wait(&barrier, rank, static_cast<std::uint64_t>(size)); };
    const auto share = [&](const triangle_rows<T, I>& triangle) {
      return split::rows_by_entries(triangle.starts.get(), step.a.rows, size, rank);
    };
    if (step.alpha != T{}) {
      step.multiply_upper(share(step.a.upper));
      meet();
    }
    forward.run([&](range rows) { step.forward(rows); });
    meet();
    backward.run([&](range rows) { step.backward(rows); });
    if (!step.y) return;
    meet();
    step.finish_product(share(step.a.lower));
  });
}

}  // namespace

template <class T, class I>
int symgs_mv_on_graph(NUQ_SPARSE_ARGS_step_mv(T, I)) {
  const symgs_optimal_data<T, I>& a = *data;
  const work_array<T> rest = make_work<T>(a.rows), above = make_work<T>(a.rows);
  if (!rest || !above) return NUQ_SPARSE_NO_MEMORY;
  const prepared_step<T, I> step{a, alpha, b, x, y, rest.get(), above.get()};
  const int threads = a.pays() ? paying_for<T, I>(nuq_serv_get_max_threads(), a.entries()) : 1;
  if (threads > 1)
    if (graph_walk<I> forward(a.graph, true), backward(a.graph, false); forward && backward) {
      run_on_graph(step, threads, forward, backward);
      return NUQ_SPARSE_SUCCESS;
    }
  run_alone(step);
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int symgs_on_graph(NUQ_SPARSE_ARGS_step(T, I)) {
  return symgs_mv_on_graph<T, I>(rows, b, x, nullptr, diagonal, data, alpha);
}

template <class T, class I>
int prepared_symgs(NUQ_SPARSE_ARGS_symgs(T, I)) {
  return symgs_on_graph<T, I>(handle->rows, b, x, nullptr, &sweeps_of<T>(handle, of.fill), alpha);
}
template <class T, class I>
int prepared_symgs_mv(NUQ_SPARSE_ARGS_symgs_mv(T, I)) {
  return symgs_mv_on_graph<T, I>(handle->rows, b, x, y, nullptr, &sweeps_of<T>(handle, of.fill), alpha);
}

template <class T, class I>
int inspect_csr_symgs(NUQ_SPARSE_ARGS_inspect(T, I)) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || matrix->format != storage_format::csr) return NUQ_SPARSE_INVALID;
  const sparse_matrix_descriptor& of = node->descriptor;
  if (of.type != NUQ_SPARSE_SYMMETRIC || node->operation != NUQ_SPARSE_AS_IS || of.diagonal != NUQ_SPARSE_NON_UNIT)
    return NUQ_SPARSE_NOT_SUPPORTED;
  if (const int status = provide_sweeps(*matrix, of)) return status;
  using any_function = typename hint_node<I>::any_function;
  node->procedure = reinterpret_cast<any_function>(prepared_symgs<T, I>);
  node->second_procedure = reinterpret_cast<any_function>(prepared_symgs_mv<T, I>);
  return NUQ_SPARSE_SUCCESS;
}
template <class I>
int inspect_any_csr_symgs(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&]<class T>(typed_handle<T, I>&) { return inspect_csr_symgs<T, I>(handle, node); });
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(optimize_csr_symgs, inspect, inspect_csr_symgs)
NUQ_SPARSE_EXPORT_UNTYPED(optimize_csr_symgs, inspect, inspect_any_csr_symgs)
NUQ_SPARSE_EXPORT(optimized_csr_symgs_ng, symgs, prepared_symgs)
NUQ_SPARSE_EXPORT(optimized_csr_symgs_mv_ng, symgs_mv, prepared_symgs_mv)

// One function has all three names.
NUQ_SPARSE_EXPORT(csr__g_n_symgs, step, symgs_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_avx512, step, symgs_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_avx512_high_opt, step, symgs_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_mv, step_mv, symgs_mv_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_mv_avx512, step_mv, symgs_mv_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_mv_avx512_high_opt, step_mv, symgs_mv_on_graph)
