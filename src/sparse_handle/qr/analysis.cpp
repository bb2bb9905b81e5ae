// What happens before there are values: the record and its arrays, and the steps of the analysis.

#include "direct_solver/call/orthogonal_factor.hpp"
#include "sparse_handle/qr/steps.hpp"

namespace nuq {
namespace {

template <class X>
bool provide(held_array<X>& array, std::int64_t count) {
  // After a failure the array is empty, whatever it held before, and provide_arrays asks for no
  // more arrays of that stage.
  array = make_work<X>(count);
  return static_cast<bool>(array);
}

template <class I>
bool provide_arrays(qr_analysis<I>& qr) {
  const std::int64_t m = qr.num_rows, n = qr.num_cols, fronts = qr.num_fronts;
  switch (qr.alloc_stage) {
    case qr_columns_stage:
      return provide(qr.csc_col_start, n + 1) && provide(qr.csc_row_index, qr.nnz) && provide(qr.compressed_number, n) &&
             provide(qr.compressed_column, n) && provide(qr.col_order, n) && provide(qr.col_position, n) &&
             provide(qr.row_order, m) && provide(qr.col_row_start, n + 2) && provide(qr.row_position, m) &&
             provide(qr.front_pivot_rejected, n) && qr.pattern.start.allocate(n + 1, qr);
    // The size is read from the starts, so these must be filled in before this stage. The 1 on top
    // keeps the request above zero where there are no neighbours.
    case qr_pattern_stage: return qr.pattern.neighbours.allocate(qr.pattern.start[qr.factored_cols()] + 1, qr);
    case qr_fronts_stage:
      return provide(qr.fronts, fronts) && provide(qr.front_first_col, fronts + 1) && provide(qr.front_parent, fronts) &&
             provide(qr.front_children_index, fronts) && provide(qr.front_order, fronts) && provide(qr.cb_row_offset, m + 1);
    case qr_front_columns_stage:
      return provide(qr.front_col_index, qr.front_cols_total) && provide(qr.front_staircase, qr.front_cols_total);
    case qr_front_rows_stage:
      return provide(qr.front_row_label, qr.front_rows_total) && provide(qr.front_row_source, qr.front_rows_total);
    default: return true;
  }
}

// Cuts both stores into consecutive parts, in the order of front numbers: with r_size() of 6, 3
// and 1, R begins at offsets 0, 6 and 9. The sizes must be final by then and the totals must cover
// their sums. New stores need another call, since the fronts hold pointers into them.
template <class T, class I>
void place_factor(sparse_qr_record<T, I>& qr) {
  T *r = qr.r_values_store.get(), *v = qr.v_values_store.get();
  for (std::int64_t s = 0; s < qr.num_fronts; ++s) {
    qr_front<I>& front = qr.fronts[s];
    front.r_values = r;
    front.v_values = v;
    r += front.r_size();
    v += front.v_size;
  }
}

template <class I>
int analyse(qr_analysis<I>& qr) {
  if (const int status = provide_stage(qr, qr_columns_stage)) return status;
  for (const auto step :
       {find_singletons<I>, find_sym_ptrn<I>, prepare_perm<I>, find_snode<I>, elimination_game<I>, find_cntr_map<I>})
    if (const int status = step(qr)) return status;
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace

template <class I>
int provide_stage(qr_analysis<I>& qr) {
  return provide_arrays(qr) ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

// The caller sets alloc_stage first, as provide_factor does. A ready flag is set only once its
// arrays are there, so that after a failure provide_factor tries again.
template <class T, class I>
int alloc_data(sparse_qr_record<T, I>& qr) {
  if (qr.alloc_stage == qr_factor_stage) {
    if (!provide(qr.r_values_store, qr.r_values_total) || !provide(qr.v_values_store, qr.v_values_total)) return -1;
    place_factor(qr);
    qr.factor_data_ready = true;
  }
  if (qr.alloc_stage == qr_solve_stage) {
    if (!provide(qr.solve_qtb, qr.num_rows) || !provide(qr.solve_row_work, qr.num_rows)) return -1;
    qr.solve_data_ready = true;
  }
  return provide_arrays<I>(qr) ? 0 : -1;
}

template <class T, class I>
int init_struct(sparse_qr_record<T, I>& qr) {
  // Assigning through references to the bases empties just these two parts: other members of the
  // record keep their values.
  static_cast<qr_analysis_arrays<I>&>(qr) = {};
  static_cast<qr_factor_arrays<T>&>(qr) = {};
  return NUQ_SPARSE_SUCCESS;
}

// The record comes to the handle when it is complete: one that is there can be factored.
template <class T, class I>
int do_qr_reorder(sparse_matrix_handle<I>* handle, nuq_sparse_descriptor) {
  typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix) return NUQ_SPARSE_INVALID;
  // The old record goes before the checks below, so that a failure leaves none and qr_factorize
  // answers NUQ_SPARSE_MISSING.
  matrix->qr.reset();
  if (matrix->format != storage_format::csr) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!matrix->storage || matrix->storage->lacks_values() || matrix->rows < 1) return NUQ_SPARSE_INTERNAL;
  if (matrix->rows < matrix->columns) return NUQ_SPARSE_NOT_SUPPORTED;

  auto record = make_record<sparse_qr_record<T, I>>();
  if (!record) return NUQ_SPARSE_NO_MEMORY;
  record->num_rows = matrix->rows;
  record->num_cols = matrix->columns;
  record->nnz = matrix->storage->entries();
  // The values that this returns aren't needed for the analysis. qr_factorize takes the arrays
  // again and picks its values then.
  record->take_arrays(*matrix->storage);
  if (const int status = analyse<I>(*record)) return status;
  matrix->qr = std::move(record);
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq

// Needs a handle of doubles for which do_qr_reorder has succeeded: both pointers are followed
// without a check.
double nuq::solver::operations_of_qr(const nuq_sparse_matrix_i8& handle) { return typed<double>(&handle)->qr->operations; }

NUQ_QR_EXPORT(do_qr_reorder, do_qr_reorder)
NUQ_QR_EXPORT_VALUE_STEP(init_struct, init_struct)
NUQ_QR_EXPORT_VALUE_STEP(alloc_data, alloc_data)
template int nuq::provide_stage(nuq::qr_analysis<std::int32_t>&);
template int nuq::provide_stage(nuq::qr_analysis<std::int64_t>&);
