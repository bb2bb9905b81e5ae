// What callers see of the sparse QR factorization.

#include "sparse_handle/codes.hpp"
#include "sparse_handle/qr/steps.hpp"

namespace nuq {
namespace {

template <class T, class I>
struct vectors {
  int operation, layout;
  I columns;
  T* x;
  I ldx;
  const T* b;
  I ldb;

  int status() const {
    if (!x || !b) return NUQ_SPARSE_MISSING;
    if (ldx < 0 || ldb < 0 || columns < 1) return NUQ_SPARSE_INVALID;
    const bool several = (layout == NUQ_SPARSE_ROW_MAJOR && ldx > 1) || (layout == NUQ_SPARSE_COLUMN_MAJOR && columns > 1);
    return operation != NUQ_SPARSE_AS_IS || several ? NUQ_SPARSE_NOT_SUPPORTED : NUQ_SPARSE_SUCCESS;
  }
};

template <class T, class I>
int solve_with_factor(const sparse_matrix_handle<I>* handle, qr_solve_kind kind, const vectors<T, I>& v) {
  if (!handle) return NUQ_SPARSE_MISSING;
  if (const int status = v.status()) return status;
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !matrix->qr || !matrix->qr->is_factored) return NUQ_SPARSE_MISSING;
  return solve_qr<T, I>(*matrix->qr, {kind, v.x, v.b});
}

// Fronts grow with what their children reject. Without the memory for that the record goes: half of the old analysis is lost.
template <class T, class I>
int expect_rejected_pivots(typed_handle<T, I>& matrix) {
  if (matrix.qr->expects_rejected_pivots) return NUQ_SPARSE_SUCCESS;
  matrix.qr->factor_data_ready = false;
  const int status = find_cntr_map_piv<I>(*matrix.qr);
  if (status == NUQ_SPARSE_SUCCESS)
    matrix.qr->expects_rejected_pivots = true;
  else
    matrix.qr.reset();
  return status;
}

template <class T, class I>
int provide_factor(sparse_qr_record<T, I>& qr) {
  qr.alloc_stage = qr_factor_stage;
  return qr.factor_data_ready || alloc_data(qr) == 0 ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

// The limit of a column comes from the rows of R above it: a column that was judged wrongly spoils those behind it, and no
// others. So each new factor is right for more columns than the last one, until all are. Only where values aren't numbers does
// it stand still.
template <class T, class I>
int leave_out_dependent_columns(typed_handle<T, I>& matrix) {
  sparse_qr_record<T, I>& qr = *matrix.qr;
  for (std::int64_t right_before = -1;;) {
    std::int64_t right;
    if (const int status = judge_columns(qr, &right)) return status;
    if (right == qr.factored_cols() || right <= right_before) return NUQ_SPARSE_SUCCESS;
    right_before = right;
    if (const int status = expect_rejected_pivots(matrix)) return status;
    if (const int status = provide_factor(qr)) return status;
    if (const int status = factor_within_limits(qr)) return status;
  }
}

}  // namespace

template <class I>
int qr_reorder(sparse_matrix_handle<I>* handle, nuq_sparse_descriptor descriptor) {
  if (!handle) return NUQ_SPARSE_MISSING;
  if (descriptor.type != NUQ_SPARSE_GENERAL) return NUQ_SPARSE_NOT_SUPPORTED;
  switch (handle->value_type) {
    case value_type::real_double: return do_qr_reorder<double>(handle, descriptor);
    case value_type::real_single: return do_qr_reorder<float>(handle, descriptor);
    default: return NUQ_SPARSE_INTERNAL;
  }
}

template <class T, class I>
int qr_factorize(sparse_matrix_handle<I>* handle, const T* new_values) {
  typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !matrix->qr || !matrix->storage) return NUQ_SPARSE_MISSING;
  sparse_qr_record<T, I>& qr = *matrix->qr;
  qr.is_factored = false;
  const T* const own_values = qr.take_arrays(*matrix->storage);
  qr.values = new_values ? new_values : own_values;
  if (!qr.values && qr.nnz > 0) return NUQ_SPARSE_MISSING;
  if (const int status = qr.pivoting ? expect_rejected_pivots(*matrix) : 0) return status;
  if (const int status = find_epsilon(qr)) return status;
  if (const int status = provide_factor(qr)) return status;
  const bool expects_dependent = qr.expects_dependent_columns();
  int status = num_fct(qr);
  // Few matrices have dependent columns, and the others are done sooner without a look at each pivot.
  if (status == NUQ_SPARSE_SUCCESS && (expects_dependent || has_short_pivots(qr)))
    status = leave_out_dependent_columns(*matrix);
  if (!matrix->qr) return status;
  qr.is_factored = status == NUQ_SPARSE_SUCCESS;
  return status;
}

// `new_values` has no use: the factor is there already.
template <class T, class I>
int qr_solve(int operation, sparse_matrix_handle<I>* handle, const T*, int layout, I columns, T* x, I ldx, const T* b, I ldb) {
  return solve_with_factor<T, I>(handle, qr_solve_kind::whole, {operation, layout, columns, x, ldx, b, ldb});
}
template <class T, class I>
int qr_qmult(int operation, sparse_matrix_handle<I>* handle, int layout, I columns, T* x, I ldx, const T* b, I ldb) {
  return solve_with_factor<T, I>(handle, qr_solve_kind::q_multiply, {operation, layout, columns, x, ldx, b, ldb});
}
template <class T, class I>
int qr_rsolve(int operation, sparse_matrix_handle<I>* handle, int layout, I columns, T* x, I ldx, const T* b, I ldb) {
  return solve_with_factor<T, I>(handle, qr_solve_kind::r_solve, {operation, layout, columns, x, ldx, b, ldb});
}

template <class T, class I>
int qr(int operation, sparse_matrix_handle<I>* handle, nuq_sparse_descriptor descriptor, int layout, I columns, T* x, I ldx,
       const T* b, I ldb) {
  if (!handle) return NUQ_SPARSE_MISSING;
  if (const int status = vectors<T, I>{operation, layout, columns, x, ldx, b, ldb}.status()) return status;
  if (const int status = qr_reorder(handle, descriptor)) return status;
  if (const int status = qr_factorize<T>(handle, nullptr)) return status;
  return qr_solve<T, I>(operation, handle, nullptr, layout, columns, x, ldx, b, ldb);
}

}  // namespace nuq

NUQ_SPARSE_EXPORT_UNTYPED(qr_reorder, qr_reorder)
NUQ_QR_EXPORT(qr_factorize, qr_factorize)
NUQ_QR_EXPORT(qr_solve, qr_solve)
NUQ_QR_EXPORT(qr_qmult, qr_qmult)
NUQ_QR_EXPORT(qr_rsolve, qr_rsolve)
NUQ_QR_EXPORT(qr, qr)
