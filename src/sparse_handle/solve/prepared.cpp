// Triangular solves with CSR matrices that `optimize` has analysed: a team walks the task graph. Each row is solved by one
// thread in one order of its entries, so that teams of all sizes find the same bits.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/solve/calls.hpp"
#include "sparse_handle/solve/prepare_sweeps.hpp"
#include "sparse_handle/solve/slice_kernels.hpp"
#include "sparse_handle/solve/walk.hpp"

#define NUQ_SPARSE_ARGS_sweep(T, I)                                                                                         \
  [[maybe_unused]] const ::nuq::diagonal_data<T, I>*diagonal, const ::nuq::symgs_optimal_data<T, I>*data, const T *x, T *y, \
      T alpha
#define NUQ_SPARSE_PASS_sweep diagonal, data, x, y, alpha
#define NUQ_SPARSE_ARGS_inspect(T, I) ::nuq::sparse_matrix_handle<I>*handle, ::nuq::hint_node<I>*node
#define NUQ_SPARSE_PASS_inspect handle, node

namespace nuq {

template <bool forward, bool unit>
struct triangle_sweep {
  template <class T, class I>
  static int solve(NUQ_SPARSE_ARGS_sweep(T, I)) {
    const symgs_optimal_data<T, I>& a = *data;
    using kernels = slice_kernels<T, I>;
    const auto solve_block = [&](index_t number) {
      const sweep_block<T, I> block(a, number);
      const range rows = block.rows();
      const T* b = x + rows.start;
      T scaled[block_limits{}.longest];
      if (alpha != T{1}) {
        for (index_t i = 0; i < rows.length; ++i) scaled[i] = plain_product(alpha, b[i]);
        b = scaled;
      }
      if constexpr (forward)
        block.solve_lower(unit ? kernels::solve_unit_lower : kernels::solve_lower, b, y);
      else
        block.solve_upper(unit ? kernels::solve_unit_upper : kernels::solve_upper, b, y);
    };
    const int threads = a.pays() ? paying_for<T, I>(nuq_serv_get_max_threads(), a.entries / 2) : 1;
    if (threads > 1)
      if (graph_walk<I> walk(a.graph, forward); walk) {
        run_team(threads, [&](int rank, int size) { walk.run(rank, size, solve_block); });
        return NUQ_SPARSE_SUCCESS;
      }
    for (index_t i = 0; i < a.graph.blocks; ++i) solve_block(forward ? i : a.graph.blocks - 1 - i);
    return NUQ_SPARSE_SUCCESS;
  }
};

using forward_sweep = triangle_sweep<true, false>;
using forward_unit_sweep = triangle_sweep<true, true>;
using backward_sweep = triangle_sweep<false, false>;
using backward_unit_sweep = triangle_sweep<false, true>;

// The transposed triangle is the other one of the same data.
template <class T, class I>
int graph_trsv(NUQ_SPARSE_ARGS_node_trsv(T, I)) {
  const symgs_optimal_data<T, I>* const data = &sweeps_of<T>(handle, of.fill);
  const bool forward = is_upper(of.fill) == (operation != NUQ_SPARSE_AS_IS), unit = of.diagonal == NUQ_SPARSE_UNIT;
  const auto solve = forward ? (unit ? forward_unit_sweep::solve<T, I> : forward_sweep::solve<T, I>)
                             : (unit ? backward_unit_sweep::solve<T, I> : backward_sweep::solve<T, I>);
  return solve(nullptr, data, x, y, alpha);
}

inline constexpr int least_calls = 4;  // fewer don't pay for the analysis

template <class T, class I>
int inspect_csr_trsv(NUQ_SPARSE_ARGS_inspect(T, I)) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || matrix->format != storage_format::csr) return NUQ_SPARSE_INVALID;
  const sparse_matrix_descriptor& of = node->descriptor;
  const bool is_triangle = of.type >= NUQ_SPARSE_SYMMETRIC && of.type <= NUQ_SPARSE_BLOCK_TRIANGULAR &&
                           of.type != NUQ_SPARSE_DIAGONAL && of.fill != NUQ_SPARSE_FULL;
  const bool conjugates = is_complex<T> && node->operation == NUQ_SPARSE_CONJUGATED;
  const bool may_copy = matrix->memory_hint == NUQ_SPARSE_MEMORY_AGGRESSIVE && node->expected_calls >= least_calls;
  if (!is_triangle || conjugates || !may_copy) return NUQ_SPARSE_NOT_SUPPORTED;
  if (const int status = provide_sweeps(*matrix, of)) return status;
  if (!sweeps_of<T>(handle, of.fill).pays()) return NUQ_SPARSE_NOT_SUPPORTED;
  node->procedure = reinterpret_cast<typename hint_node<I>::any_function>(graph_trsv<T, I>);
  return NUQ_SPARSE_SUCCESS;
}
template <class I>
int inspect_any_csr_trsv(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&]<class T>(typed_handle<T, I>&) { return inspect_csr_trsv<T, I>(handle, node); });
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(optimize_csr_trsv, inspect, inspect_csr_trsv)
NUQ_SPARSE_EXPORT_UNTYPED(optimize_csr_trsv, inspect, inspect_any_csr_trsv)

// The letters: n forward or t back; the diagonal as stored or ones. Both names of each are one function.
#define NUQ_SWEEP(name, direction)                          \
  NUQ_SPARSE_EXPORT(sv_dag_##name, sweep, direction::solve) \
  NUQ_SPARSE_EXPORT(sv_dag_##name##_avx512, sweep, direction::solve)
NUQ_SWEEP(nln, forward_sweep)
NUQ_SWEEP(nlu, forward_unit_sweep)
NUQ_SWEEP(tln, backward_sweep)
NUQ_SWEEP(tlu, backward_unit_sweep)

// One name for each operation, triangle and diagonal; the call's descriptor tells them anyway.
#define NUQ_TRSV(name) NUQ_SPARSE_EXPORT(optimized_csr_trsv_dag_##name, node_trsv, graph_trsv)
NUQ_TRSV(nln)
NUQ_TRSV(nlu)
NUQ_TRSV(nun)
NUQ_TRSV(nuu)
NUQ_TRSV(tln)
NUQ_TRSV(tlu)
NUQ_TRSV(tun)
NUQ_TRSV(tuu)
