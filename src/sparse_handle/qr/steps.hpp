#pragma once

#include "sparse_handle/exports.hpp"
#include "sparse_handle/qr/record.hpp"

// The steps of the sparse QR factorization, in the order in which they run. All answer with a status of <nuq/sparse.h>.
namespace nuq {

enum qr_stage : std::uint32_t {
  qr_columns_stage,
  qr_pattern_stage,
  qr_fronts_stage,
  qr_front_columns_stage,
  qr_front_rows_stage,
  qr_factor_stage,
  qr_solve_stage
};

// Provides the arrays of the record's stage in the analysis, whose sizes the steps before have found.
template <class I>
int provide_stage(qr_analysis<I>& qr);
// The same for all stages. Answers with 0, or -1 without memory.
template <class T, class I>
int alloc_data(sparse_qr_record<T, I>& qr);

template <class I>
int find_singletons(qr_analysis<I>& qr);
template <class I>
int find_sym_ptrn(qr_analysis<I>& qr);
template <class I>
int prepare_perm(qr_analysis<I>& qr);
template <class I>
int find_snode(qr_analysis<I>& qr);
template <class I>
int elimination_game(qr_analysis<I>& qr);
template <class I>
int find_cntr_map(qr_analysis<I>& qr);
template <class I>
int find_cntr_map_piv(qr_analysis<I>& qr);

template <class T, class I>
int do_qr_reorder(sparse_matrix_handle<I>* handle, nuq_sparse_descriptor descriptor);
template <class T, class I>
int find_epsilon(sparse_qr_record<T, I>& qr);
template <class T, class I>
int num_fct(sparse_qr_record<T, I>& qr);
// Whether columns that depend on others may be among the accepted ones.
template <class T, class I>
bool has_short_pivots(const sparse_qr_record<T, I>& qr);
// Finds the length below which each column depends on earlier ones, and how many columns the factorization has decided like
// that before the first other one. The last step makes a better one.
template <class T, class I>
int judge_columns(sparse_qr_record<T, I>& qr, std::int64_t* right);
template <class T, class I>
int factor_within_limits(sparse_qr_record<T, I>& qr);
template <class T, class I>
int solve_qr(const sparse_qr_record<T, I>& qr, const qr_solve_call<T>& call);

template <class I>
int provide_stage(qr_analysis<I>& qr, qr_stage stage) {
  qr.alloc_stage = stage;
  return provide_stage(qr);
}

}  // namespace nuq

// Exported names for both real types: nuq_sparse_s_<name>_i4 to nuq_sparse_d_<name>_i8.
#define NUQ_QR_EXPORT(name, routine)                \
  NUQ_SPARSE_EXPORT_WIDTHS(s, float, name, routine) \
  NUQ_SPARSE_EXPORT_WIDTHS(d, double, name, routine)

// Steps take the record, and are called by others. Those that read no values are the same function for both types.
#define NUQ_QR_EACH_RECORD(DEFINE, name, routine)    \
  DEFINE(s, float, i4, std::int32_t, name, routine)  \
  DEFINE(d, double, i4, std::int32_t, name, routine) \
  DEFINE(s, float, i8, std::int64_t, name, routine)  \
  DEFINE(d, double, i8, std::int64_t, name, routine)
#define NUQ_QR_STEP_NAME(p, T, w, I, name, routine) \
  extern "C" NUQ_VISIBLE int nuq_sparse_##p##_##name##_##w(::nuq::sparse_qr_record<T, I>* qr) { return ::nuq::routine(*qr); }
#define NUQ_QR_INSTANCE(p, T, w, I, name, routine) template int nuq::routine(nuq::sparse_qr_record<T, I>&);

#define NUQ_QR_EXPORT_VALUE_STEP(name, routine)      \
  NUQ_QR_EACH_RECORD(NUQ_QR_INSTANCE, name, routine) \
  NUQ_QR_EACH_RECORD(NUQ_QR_STEP_NAME, name, routine)
#define NUQ_QR_EXPORT_PATTERN_STEP(name, routine)             \
  template int nuq::routine(nuq::qr_analysis<std::int32_t>&); \
  template int nuq::routine(nuq::qr_analysis<std::int64_t>&); \
  NUQ_QR_EACH_RECORD(NUQ_QR_STEP_NAME, name, routine)
