// Triangular solves with CSR matrices that `optimize` has analysed. A team walks the task graph where neighbouring rows need
// each other, and takes wide levels where the pattern has no order; otherwise one thread goes from row to row. Each row is
// solved by one thread in one order of its entries, so that teams of all sizes find the same bits.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/solve/calls.hpp"
#include "sparse_handle/solve/prepare_level_rows.hpp"
#include "sparse_handle/solve/prepare_sweeps.hpp"
#include "sparse_handle/solve/row_drivers.hpp"
#include "sparse_handle/solve/sweep_block.hpp"
#include "sparse_handle/solve/walk.hpp"

namespace nuq {

// Solves one triangle of the sweeps' data block by block, from the first block to the last for the
// lower triangle and back for the upper one.
template <bool forward, bool unit>
struct triangle_sweep {
  template <class T, class I>
  static int solve(const diagonal_data<T, I>*, const symgs_optimal_data<T, I>* data, const T* x, T* y, T alpha) {
    const symgs_optimal_data<T, I>& a = *data;
    if (!a.numbering) return solve_rows(a, x, y, alpha);
    // The data number the rows in their own way, so x is brought into that order and the solution
    // put back at the end. Here y is written only by restore, so a failed allocation leaves it
    // untouched.
    const work_array<T> right_hand_side = make_work<T>(a.rows), solution = make_work<T>(a.rows);
    if (!right_hand_side || !solution) return NUQ_SPARSE_NO_MEMORY;
    renumber(a.numbering, a.rows, x, right_hand_side.get());
    solve_rows(a, right_hand_side.get(), solution.get(), alpha);
    restore(a.numbering, a.rows, solution.get(), y);
    return NUQ_SPARSE_SUCCESS;
  }

 private:
  template <class T, class I>
  static int solve_rows(const symgs_optimal_data<T, I>& a, const T* x, T* y, T alpha) {
    // x is cut to the block's own rows, but y is passed whole, because the block also needs
    // solutions that earlier blocks have left there.
    const auto solve_block = [&](index_t number) {
      const sweep_block<T, I> block(a, number);
      const range rows = block.rows();
      const T* b = x + rows.start;
      // Each call has its own buffer, so blocks solved side by side share none. No block may have
      // more than longest() rows. With alpha equal to 1, x is read in place.
      T scaled[block_limits{}.longest()];
      if (alpha != T{1}) {
        for (index_t i = 0; i < rows.length; ++i) scaled[i] = times(alpha, b[i]);
        b = scaled;
      }
      if constexpr (forward)
        block.solve_lower(unit ? sparse_kernel::sv_fwd_ker_u<T, I> : sparse_kernel::sv_fwd_ker_n<T, I>, b, y);
      else
        block.solve_upper(unit ? sparse_kernel::sv_bwd_ker0_u<T, I> : sparse_kernel::sv_bwd_ker0<T, I>, b, y);
    };
    // Only one of the two triangles is solved, hence half of the entries count as work. A graph
    // that can't be shared gets one thread whatever its size.
    const int threads = a.graph.may_be_shared() ? paying_for_stages<T, I>(a.graph.meetings(), a.entries / 2) : 1;
    if (threads > 1) {
      // One walk, made for this call, is shared by all ranks and follows the direction of the
      // triangle.
      graph_walk<I> walk(a.graph, forward);
      run_team(threads, [&](int rank, int size) { walk.run(rank, size, solve_block); });
      return NUQ_SPARSE_SUCCESS;
    }
    // One thread needs no walk: of 3 blocks it takes 0, 1, 2 forward and 2, 1, 0 backward, so that
    // each block finds the solutions it needs.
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
int solve_with_sweeps(const symgs_optimal_data<T, I>& data, int operation, const sparse_matrix_descriptor& of, T alpha,
                      const T* x, T* y) {
  // An upper triangle as it is gives true == false, hence backward; transposed it gives true ==
  // true and is solved forward, as a lower one. For a lower fill both turn round.
  const bool forward = is_upper(of.fill) == (operation != NUQ_SPARSE_AS_IS), unit = of.diagonal == NUQ_SPARSE_UNIT;
  const auto solve = forward ? (unit ? forward_unit_sweep::solve<T, I> : forward_sweep::solve<T, I>)
                             : (unit ? backward_unit_sweep::solve<T, I> : backward_sweep::solve<T, I>);
  return solve(nullptr, &data, x, y, alpha);
}

#define NUQ_INSTANTIATE(p, T, w, I) \
  template int solve_with_sweeps<T, I>(const symgs_optimal_data<T, I>&, int, const sparse_matrix_descriptor&, T, const T*, T*);
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

template <class T, class I>
int graph_trsv(const hint_node<I>*, int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
               const T* x, T* y) {
  // sweeps_of follows its pointers unchecked: provide_sweeps must have succeeded before with the
  // same fill, as it has when inspect_csr_trsv installs this.
  return solve_with_sweeps(sweeps_of<T>(handle, of.fill), operation, of, alpha, x, y);
}

using forward_rows = row_sweep<true, false>;
using forward_unit_rows = row_sweep<true, true>;
using backward_rows = row_sweep<false, false>;
using backward_unit_rows = row_sweep<false, true>;
using lower_levels = level_solve<false>;
using upper_levels = level_solve<true>;
using plain_diagonal = diagonal_solve<false>;
using conjugated_diagonal = diagonal_solve<true>;

// Goes through the rows of the record that inspect_rows prepared. A transposed lower triangle, for
// instance, is read from the transposed record, where solves_upper gives false == false, so the
// rows are taken backward.
template <class T, class I>
int row_trsv(const hint_node<I>*, int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
             const T* x, T* y) {
  const storage_record<T, I>& a = record_of_solve(*typed<T>(handle), operation, of.type);
  const bool unit = of.diagonal == NUQ_SPARSE_UNIT;
  const auto solve = solves_upper(operation, of) ? (unit ? backward_unit_rows::solve<T, I> : backward_rows::solve<T, I>)
                                                 : (unit ? forward_unit_rows::solve<T, I> : forward_rows::solve<T, I>);
  return solve(&a, a.diagonal.get(), x, y, alpha);
}

template <class T, class I>
int level_trsv(const hint_node<I>*, int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
               const T* x, T* y) {
  const storage_record<T, I>& a = record_of_solve(*typed<T>(handle), operation, of.type);
  const level_rows<T, I>& rows = *level_rows_of(a, solves_upper(operation, of));
  // On false, default_trsv does the whole call. It gets the caller's handle along with the
  // operation, not the record chosen above, which may be transposed already.
  if (solve_by_level_rows(rows, of.diagonal == NUQ_SPARSE_UNIT, alpha, x, y)) return NUQ_SPARSE_SUCCESS;
  return default_trsv(operation, handle, of, alpha, x, y);
}

template <class T, class I>
int diagonal_trsv(const hint_node<I>*, int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of,
                  T alpha, const T* x, T* y) {
  // Transposing leaves a diagonal in place, so the stored matrix serves each operation, and only
  // conjugation needs another solve.
  const storage_record<T, I>& a = *typed<T>(handle)->storage;
  const auto solve = operation == NUQ_SPARSE_CONJUGATED ? conjugated_diagonal::solve<T, I> : plain_diagonal::solve<T, I>;
  return solve(a.rows, a.values.get(), a.indices.get(), a.starts.get(), a.ends(), x, y, of.diagonal, a.base, a.diagonal.get(),
               alpha);
}

// Prepares the first way that fits: a diagonal, level rows or plain rows. The transposed record
// must exist before record_of_solve follows it, and the diagonal before provide_level_rows reads
// its values.
template <class T, class I>
int inspect_rows(typed_handle<T, I>& matrix, hint_node<I>& node) {
  const bool copies = may_copy(matrix, node);
  const sparse_matrix_descriptor& of = node.descriptor;
  const bool transposed = reads_transposed(node.operation, of.type);
  // Without leave to copy, nothing is transposed or sorted: only a matrix with sorted rows that is
  // read as it stands goes on. A diagonal counts as read so under each operation.
  if (!copies && (transposed || !is_sorted(view_of(*matrix.storage)))) return NUQ_SPARSE_NOT_SUPPORTED;
  if (transposed)
    if (const int status = provide_transposed(matrix, node.operation)) return status;
  storage_record<T, I>& record = record_of_solve(matrix, node.operation, of.type);
  if (const int status = provide_usable_diagonal(matrix, record, of)) return status;
  if (of.type == NUQ_SPARSE_DIAGONAL)
    return provide_diagonal_positions(view_of(record), *record.diagonal) ? install(&node, diagonal_trsv<T, I>)
                                                                         : int{NUQ_SPARSE_NO_MEMORY};
  // NOT_SUPPORTED means either no leave to copy or no level rows made. Both lead to row_trsv,
  // which needs just the record and its diagonal; a lack of memory is returned instead.
  const int status = copies ? provide_level_rows(record, solves_upper(node.operation, of)) : int{NUQ_SPARSE_NOT_SUPPORTED};
  if (status == NUQ_SPARSE_SUCCESS) return install(&node, level_trsv<T, I>);
  return status == NUQ_SPARSE_NOT_SUPPORTED ? install(&node, row_trsv<T, I>) : status;
}

template <class T, class I>
int inspect_csr_trsv(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || matrix->format != storage_format::csr) return NUQ_SPARSE_INVALID;
  const sparse_matrix_descriptor& of = node->descriptor;
  if (of.type == NUQ_SPARSE_GENERAL || of.type == NUQ_SPARSE_BLOCK_DIAGONAL) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!matrix->storage) return NUQ_SPARSE_INTERNAL;
  if (matrix->rows != matrix->columns) return NUQ_SPARSE_INVALID;
  if (matrix->storage->lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;

  if (of.type != NUQ_SPARSE_DIAGONAL) {
    // For real values conjugating changes nothing, so the operation goes on as a plain
    // transposition; complex ones are turned down.
    const bool conjugates = is_complex<T> && node->operation == NUQ_SPARSE_CONJUGATED;
    if (of.fill == NUQ_SPARSE_FULL || conjugates) return NUQ_SPARSE_NOT_SUPPORTED;
    // With `true` the graph is accepted only for patterns with lines, as in a grid. NOT_SUPPORTED
    // lets inspect_rows try; other failures, such as a zero on a diagonal that must be divided by,
    // end the inspection.
    const int status = may_copy(*matrix, *node) ? provide_sweeps(*matrix, of, true) : int{NUQ_SPARSE_NOT_SUPPORTED};
    if (status == NUQ_SPARSE_SUCCESS) return install(node, graph_trsv<T, I>);
    if (status != NUQ_SPARSE_NOT_SUPPORTED) return status;
  }
  return inspect_rows(*matrix, *node);
}
template <class I>
int inspect_any_csr_trsv(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  // Checked first, because the value type T is then found from the handle itself.
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&]<class T>(typed_handle<T, I>&) { return inspect_csr_trsv<T, I>(handle, node); });
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(optimize_csr_trsv, inspect_csr_trsv)
NUQ_SPARSE_EXPORT_UNTYPED(optimize_csr_trsv, inspect_any_csr_trsv)

// The letters: n forward or t back; the diagonal as stored or ones. Both names of each are one function.
#define NUQ_SWEEP(name, direction)                   \
  NUQ_SPARSE_EXPORT(sv_dag_##name, direction::solve) \
  NUQ_SPARSE_EXPORT(sv_dag_##name##_avx512, direction::solve)
NUQ_SWEEP(nln, forward_sweep)
NUQ_SWEEP(nlu, forward_unit_sweep)
NUQ_SWEEP(tln, backward_sweep)
NUQ_SWEEP(tlu, backward_unit_sweep)

#define NUQ_ROWS(name, direction) NUQ_SPARSE_EXPORT(sv_seq_csr_##name, direction::solve)
NUQ_ROWS(nln, forward_rows)
NUQ_ROWS(nlu, forward_unit_rows)
NUQ_ROWS(tln, backward_rows)
NUQ_ROWS(tlu, backward_unit_rows)

NUQ_SPARSE_EXPORT(csr_ntl_sv, lower_levels::solve)
NUQ_SPARSE_EXPORT(csr_ntu_sv, upper_levels::solve)
NUQ_SPARSE_EXPORT(csr_ntd_sv, plain_diagonal::solve)

// One name for each operation, triangle and diagonal; the call's descriptor tells them anyway.
#define NUQ_TRSV(name)                                         \
  NUQ_SPARSE_EXPORT(optimized_csr_trsv_dag_##name, graph_trsv) \
  NUQ_SPARSE_EXPORT(optimized_csr_trsv_seq_##name, row_trsv)
NUQ_TRSV(nln)
NUQ_TRSV(nlu)
NUQ_TRSV(nun)
NUQ_TRSV(nuu)
NUQ_TRSV(tln)
NUQ_TRSV(tlu)
NUQ_TRSV(tun)
NUQ_TRSV(tuu)
NUQ_SPARSE_EXPORT(optimized_csr_trsv_ntl, level_trsv)
NUQ_SPARSE_EXPORT(optimized_csr_trsv_ntu, level_trsv)
NUQ_SPARSE_EXPORT(optimized_csr_trsv_ttl, level_trsv)
NUQ_SPARSE_EXPORT(optimized_csr_trsv_ttu, level_trsv)
NUQ_SPARSE_EXPORT(optimized_csr_trsv_td, diagonal_trsv)

// Only complex diagonals have conjugates.
#define NUQ_CONJUGATED(p, T)                                             \
  NUQ_SPARSE_EXPORT_WIDTHS(p, T, csr_ctd_sv, conjugated_diagonal::solve) \
  NUQ_SPARSE_EXPORT_WIDTHS(p, T, optimized_csr_trsv_cd, diagonal_trsv)
NUQ_CONJUGATED(c, ::nuq::cfloat)
NUQ_CONJUGATED(z, ::nuq::cdouble)
