// Triangular solves with matrices of blocks that `optimize` has analysed: the diagonal blocks are factored, and levels say
// which block rows may be solved side by side. Each of them is solved by one thread in one order of its blocks, so that teams
// of all sizes find the same bits.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/optimize/ways.hpp"
#include "sparse_handle/solve/calls.hpp"
#include "sparse_handle/solve/dense_columns.hpp"
#include "sparse_handle/solve/prepare_rows.hpp"
#include "sparse_handle/storage/services.hpp"

namespace nuq {
namespace {

// For rows that don't need each other: each rank takes one unbroken share, so solve_row may write
// only to its own row's part of y.
template <class T, class I, class Solve>
void for_all_rows(I rows, I block_size, I columns, const Solve& solve_row) {
  // The work is given as rows, elements per block and columns: blocks of order 4 with 3 columns
  // count 16 and 3. The square is formed in index_t, not in I.
  const int threads = paying_for<T, I>(nuq_serv_get_max_threads(), rows, index_t{block_size} * block_size, columns);
  run_team(threads, [&](int rank, int size) {
    const range own = split::proportional(rows, size, rank);
    for (index_t row = own.start; row < own.end(); ++row) solve_row(static_cast<I>(row));
  });
}

// Solves with one triangle of a matrix of blocks, or with its diagonal alone. For a triangle, the
// levels must have been made for the same side as `upper`.
template <bool upper>
struct block_triangle {
  template <class T, class I>
  static int solve(I rows, I block_size, I block_layout, const T* values, const I* indices, const I* starts, const I* ends,
                   const T* x, T* y, int unit_code, I base, const triangular_structure<I>* levels,
                   const diagonal_data<T, I>* diagonal, int type, I transposed, T alpha) {
    // With the diagonal alone no row reads another's solution, so levels may be null and the order
    // of rows is free. A triangle without levels is refused before y is touched.
    const bool rows_need_each_other = type != NUQ_SPARSE_DIAGONAL;
    if (rows_need_each_other && !levels) return NUQ_SPARSE_INTERNAL;
    const auto kernel = upper ? sparse_kernel::bsr_ntu_sv_ker<T, I> : sparse_kernel::bsr_ntl_sv_ker<T, I>;
    // In sorted lines the lower triangle lies at the front and the upper one at the back, so the
    // kernels get the starts or the ends as the outer bound, and both get lower_end.
    const auto solve_row = [&](I at, const I* order) {
      kernel(unit_code == NUQ_SPARSE_UNIT, at, block_size, block_layout, values, indices, upper ? ends : starts, order,
             diagonal->lower_end.get(), x, y, base, diagonal, type, transposed, alpha);
    };
    if (rows_need_each_other) {
      // About half of the blocks lie in one triangle: 1000 entries with blocks of order 3 count as
      // 500 pieces of 9 elements each.
      const index_t about = entries_about(starts, ends, rows) / 2;
      const int threads = paying_for<T, I>(nuq_serv_get_max_threads(), about, index_t{block_size} * block_size);
      solve_by_levels(*levels, upper, threads, solve_row);
    } else {
      for_all_rows<T, I>(rows, block_size, 1, [&](I row) { solve_row(row, nullptr); });
    }
    return NUQ_SPARSE_SUCCESS;
  }
};
using lower_blocks = block_triangle<false>;
using upper_blocks = block_triangle<true>;

// Each diagonal block is solved by itself, so transposing the matrix only transposes within the
// blocks, which the kernel is told by the letter.
template <class T, class I>
int solve_diagonal_blocks(bool transposed, I rows, I block_size, const T* values, const T* x, T* y, int unit_code,
                          const diagonal_data<T, I>* diagonal, T alpha) {
  const index_t order = block_size;
  // With a unit diagonal whole blocks count as identities, so the solve comes down to y = alpha *
  // x, whatever the operation, and `diagonal` isn't read.
  if (unit_code == NUQ_SPARSE_UNIT) {
    copy_scaled(rows * order, 1, alpha, columns_by(false, x, rows * order), columns_by(false, y, rows * order));
    return NUQ_SPARSE_SUCCESS;
  }
  const int letter = transposed ? 'T' : 'N';
  for_all_rows<T, I>(rows, block_size, 1, [&](I row) {
    sparse_kernel::bsr_ntd_sv_ker<T, I>(letter, row, block_size, values, x, y, diagonal, alpha);
  });
  return NUQ_SPARSE_SUCCESS;
}

// Arguments without a name tell where the matrix stands and how its blocks lie; all that is needed of it is in `diagonal`.
template <class T, class I>
int solve_block_diagonal(I rows, I block_size, I, const T* values, const I*, const I*, const I*, const T* x, T* y,
                         int unit_code, I, const diagonal_data<T, I>* diagonal, T alpha) {
  return solve_diagonal_blocks(false, rows, block_size, values, x, y, unit_code, diagonal, alpha);
}

template <class T, class I>
int solve_block_diagonal_columns(I rows, I block_size, I, int layout, I columns, const T*, const I*, const I*, const I*,
                                 const T* x, T* y, int unit_code, I, const diagonal_data<T, I>* diagonal, T alpha) {
  const index_t order = block_size;
  if (unit_code == NUQ_SPARSE_UNIT) {
    const bool by_rows = layout == NUQ_SPARSE_ROW_MAJOR;
    // No distance is passed in, so x and y must be packed: with 5 block rows of order 2 and 3
    // columns, ld is 3 by rows and 10 by columns.
    const index_t ld = by_rows ? columns : rows * order;
    copy_scaled(rows * order, columns, alpha, columns_by(by_rows, x, ld), columns_by(by_rows, y, ld));
    return NUQ_SPARSE_SUCCESS;
  }
  for_all_rows<T, I>(rows, block_size, columns, [&](I row) {
    sparse_kernel::bsr_ntd_sm_ker<T, I>(row, rows, block_size, layout, columns, x, y, diagonal, alpha);
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int block_trsv(const hint_node<I>*, int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
               const T* x, T* y) {
  const typed_handle<T, I>& matrix = *typed<T>(handle);
  // A transposed upper triangle is the lower one of the transposed record: true != true makes
  // `upper` false. inspect_bsr_trsv picks the side of the schedule by the same formula; the two
  // must agree, or levels_of may find none.
  const bool transposed = reads_transposed(operation, of.type), upper = is_upper(of.fill) != transposed;
  const storage_record<T, I>& a = record_of_solve(matrix, operation, of.type);
  const auto solve = upper ? upper_blocks::solve<T, I> : lower_blocks::solve<T, I>;
  return solve(a.rows, a.block_size, a.block_layout, a.values.get(), a.indices.get(), a.starts.get(), a.ends(), x, y,
               of.diagonal, a.base, levels_of(a, upper).get(), a.diagonal.get(), of.type,
               transposed && of.type != NUQ_SPARSE_TRIANGULAR, alpha);
}

// Reads the stored matrix for each operation, as a block diagonal needs no transposed record.
// Conjugated counts as transposed, which fits because inspect_bsr_trsv turns down conjugation of
// complex values.
template <class T, class I>
int block_diagonal_trsv(const hint_node<I>*, int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of,
                        T alpha, const T* x, T* y) {
  const storage_record<T, I>& a = *typed<T>(handle)->storage;
  return solve_diagonal_blocks<T, I>(operation != NUQ_SPARSE_AS_IS, a.rows, a.block_size, a.values.get(), x, y, of.diagonal,
                                     a.diagonal.get(), alpha);
}

// The driver takes packed matrices as they are; others, and transposed blocks, go column by column.
template <class T, class I>
int block_diagonal_trsm(const hint_node<I>*, int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of,
                        T alpha, int layout, const T* x, I columns, I ldx, T* y, I ldy) {
  const storage_record<T, I>& a = *typed<T>(handle)->storage;
  const I order = a.rows * a.block_size;
  if (operation == NUQ_SPARSE_AS_IS && ldx == order && ldy == order)
    return solve_block_diagonal_columns<T, I>(a.rows, a.block_size, a.block_layout, layout, columns, a.values.get(),
                                              a.indices.get(), a.starts.get(), a.ends(), x, y, of.diagonal, a.base,
                                              a.diagonal.get(), alpha);
  // Stepping by ldx and ldy from column to column suits column-major data only, the layout that
  // inspect_bsr_trsm asks for before it installs this.
  for (index_t j = 0; j < columns; ++j)
    block_diagonal_trsv<T, I>(nullptr, operation, handle, of, alpha, x + j * ldx, y + j * ldy);
  return NUQ_SPARSE_SUCCESS;
}

// Shared by both inspectors. Success means a square matrix of blocks with values in storage, so
// they follow `matrix` and its storage without another check.
template <class T, class I>
int check_blocks(const typed_handle<T, I>* matrix, const sparse_matrix_descriptor& of) {
  if (!matrix || matrix->format != storage_format::bsr) return NUQ_SPARSE_INVALID;
  if (of.type == NUQ_SPARSE_GENERAL) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!matrix->storage) return NUQ_SPARSE_INTERNAL;
  if (matrix->rows != matrix->columns) return NUQ_SPARSE_INVALID;
  return matrix->storage->lacks_values() ? NUQ_SPARSE_NOT_SUPPORTED : NUQ_SPARSE_SUCCESS;
}

// Leaves a task graph or levels for one triangle of the record. What exists already is kept, and a
// record without rows goes straight to provide_levels.
template <class T, class I>
int provide_schedule(storage_record<T, I>& record, bool upper) {
  auto& levels = levels_of(record, upper);
  if (levels || record.rows < 1) return provide_levels(record, upper);
  const line_view<T, I> a = view_of(record);
  // The larger the blocks, the less a wait weighs against the work: blocks of 16 elements give 1 /
  // 16 = 0.0625.
  task_graph<I> graph = make_task_graph<I>({a.lines, a.base, a.starts, a.ends, a.indices}, false,
                                           {.wait = 1.0 / static_cast<double>(a.block_elements())});
  if (!graph) return NUQ_SPARSE_NO_MEMORY;
  if (!graph.pays()) return provide_levels(record, upper);
  // `levels` refers to the record's own pointer, so this assignment already stores the structure.
  // Only its rows and graph are filled in here.
  levels = make_record<triangular_structure<I>>();
  if (!levels) return NUQ_SPARSE_NO_MEMORY;
  levels->rows = a.lines;
  levels->graph = std::move(graph);
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace

// The order counts: provide_transposed makes the record that record_of_solve follows, then come
// the diagonal and the schedule. A failure returns before install, so the node's procedure stays
// as it was.
template <class T, class I>
int inspect_bsr_trsv(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  const sparse_matrix_descriptor& of = node->descriptor;
  if (const int status = check_blocks(matrix, of)) return status;
  if (is_complex<T> && node->operation == NUQ_SPARSE_CONJUGATED) return NUQ_SPARSE_NOT_SUPPORTED;
  if (has_triangle(of.type) && of.fill == NUQ_SPARSE_FULL) return NUQ_SPARSE_NOT_SUPPORTED;
  const bool transposed = reads_transposed(node->operation, of.type);
  if (transposed)
    if (const int status = provide_transposed(*matrix, node->operation)) return status;
  storage_record<T, I>& record = record_of_solve(*matrix, node->operation, of.type);
  if (const int status = provide_usable_diagonal(*matrix, record, of)) return status;
  if (of.type == NUQ_SPARSE_BLOCK_DIAGONAL) return install(node, block_diagonal_trsv<T, I>);
  // Needed for a diagonal too, although it gets no schedule: block_trsv calls levels_of in each
  // case, which reads through `optimized`.
  if (!provide_optimized(record)) return NUQ_SPARSE_NO_MEMORY;
  if (has_triangle(of.type))
    if (const int status = provide_schedule(record, is_upper(of.fill) != transposed)) return status;
  return install(node, block_trsv<T, I>);
}

// Only block diagonals have a way of their own.
template <class T, class I>
int inspect_bsr_trsm(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  const sparse_matrix_descriptor& of = node->descriptor;
  if (const int status = check_blocks(matrix, of)) return status;
  if (node->operation == NUQ_SPARSE_CONJUGATED) return NUQ_SPARSE_NOT_SUPPORTED;
  if (const int status = provide_usable_diagonal(*matrix, *matrix->storage, of)) return status;
  // Success without a procedure: the diagonal is prepared on the stored matrix all the same, but
  // only block diagonals with column-major dense data get block_diagonal_trsm.
  if (of.type != NUQ_SPARSE_BLOCK_DIAGONAL || node->dense_layout != NUQ_SPARSE_COLUMN_MAJOR) return NUQ_SPARSE_SUCCESS;
  return install(node, block_diagonal_trsm<T, I>);
}

template <class I>
int inspect_any_bsr_trsv(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  // The value type comes from the handle, so null must be turned down before with_type gets it.
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&]<class T>(typed_handle<T, I>&) { return inspect_bsr_trsv<T, I>(handle, node); });
}
template <class I>
int inspect_any_bsr_trsm(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&]<class T>(typed_handle<T, I>&) { return inspect_bsr_trsm<T, I>(handle, node); });
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(optimize_bsr_trsv, inspect_bsr_trsv)
NUQ_SPARSE_EXPORT(optimize_bsr_trsm, inspect_bsr_trsm)
NUQ_SPARSE_EXPORT_UNTYPED(optimize_bsr_trsv, inspect_any_bsr_trsv)
NUQ_SPARSE_EXPORT_UNTYPED(optimize_bsr_trsm, inspect_any_bsr_trsm)

NUQ_SPARSE_EXPORT(bsr_ntl_sv, lower_blocks::solve)
NUQ_SPARSE_EXPORT(bsr_ntu_sv, upper_blocks::solve)
NUQ_SPARSE_EXPORT(bsr_ntd_sv, solve_block_diagonal)
NUQ_SPARSE_EXPORT(bsr_ntd_sm, solve_block_diagonal_columns)

// The letters: the operation, as it is or transposed; t; the triangle. The call tells them anyway.
NUQ_SPARSE_EXPORT(optimized_bsr_trsv_ntl, block_trsv)
NUQ_SPARSE_EXPORT(optimized_bsr_trsv_ntu, block_trsv)
NUQ_SPARSE_EXPORT(optimized_bsr_trsv_ttl, block_trsv)
NUQ_SPARSE_EXPORT(optimized_bsr_trsv_ttu, block_trsv)
NUQ_SPARSE_EXPORT(optimized_bsr_trsv__bld, block_diagonal_trsv)
NUQ_SPARSE_EXPORT(optimized_bsr_trsm_bld, block_diagonal_trsm)
