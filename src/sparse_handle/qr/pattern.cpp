// The columns of A, and which of them meet in a row.

#include "platform/core/solver/analysis/pattern_rows.hpp"
#include "sparse_handle/qr/steps.hpp"
#include "sparse_handle/storage/transpose.hpp"

namespace nuq {

template <class I>
int find_singletons(qr_analysis<I>& qr) {
  const line_view<float, I> rows = qr.rows();
  const int threads = threads_for_entries<float, I>(nuq_serv_get_max_threads(), qr.nnz, 0);
  const index_t segments = line_counters<I>::segments(threads, rows.width, qr.nnz);
  const auto counters = make_work<I>(segments * rows.width);
  if (!counters) return NUQ_SPARSE_NO_MEMORY;
  transpose_lines<float, I>(rows, false, threads, segments, counters.get(), qr.csc_col_start.get(), qr.csc_row_index.get(),
                            nullptr);

  const auto kind_of = [&](I column) {
    const I entries = qr.csc_col_start[column + 1] - qr.csc_col_start[column];
    return entries == 1 ? 0 : entries > 1 ? 1 : 2;
  };
  I next[3] = {}, count[3] = {};
  for (I j = 0; j < qr.num_cols; ++j) ++count[kind_of(j)];
  next[1] = count[0];
  next[2] = count[0] + count[1];
  qr.num_empty_cols = count[2];
  for (I j = 0; j < qr.num_cols; ++j) {
    const I number = next[kind_of(j)]++;
    qr.compressed_number[j] = number;
    qr.compressed_column[number] = j;
  }
  return NUQ_SPARSE_SUCCESS;
}

namespace {

template <class I>
struct columns_met {
  const qr_analysis<I>& qr;
  line_view<float, I> rows = qr.rows(), columns = qr.columns();
  work_array<I> met_by = make_work<I>(qr.num_cols);  // the last column that met each one, from 1

  explicit columns_met(const qr_analysis<I>& analysis) : qr(analysis) {
    if (met_by) std::fill_n(met_by.get(), qr.num_cols, I{0});
  }
  explicit operator bool() const { return met_by != nullptr; }

  template <class Take>
  void operator()(I k, const Take& take) {
    const I stamp = k + 1, column = qr.compressed_column[k];
    met_by[k] = stamp;
    // Few columns of very many rows have soon met each other.
    std::int64_t left = qr.factored_cols() - 1;
    for (index_t p = columns.first(column), end = columns.last(column); p < end && left > 0; ++p)
      rows.for_each_entry({static_cast<index_t>(columns.indices[p]) - columns.base, 1}, [&](index_t, index_t met, index_t) {
        const I other = qr.compressed_number[met];
        if (met_by[other] == stamp) return;
        met_by[other] = stamp;
        take(other + 1);
        --left;
      });
  }
};

}  // namespace

// The graph of A'A. One full row makes it a full matrix: there may be no memory for that, or no room in the integers.
template <class I>
int find_sym_ptrn(qr_analysis<I>& qr) {
  const I count = static_cast<I>(qr.factored_cols());
  const int threads = solver::threads_for<I>(std::min(nuq_serv_get_max_threads(), 16), 2 * qr.nnz);
  qr.pattern.count = count;
  I* const start = qr.pattern.start.data();
  const bool is_done = solver::write_lists(
      count, threads, start, [&] { return columns_met<I>(qr); },
      [&](I) { return provide_stage(qr, qr_pattern_stage) == 0 ? qr.pattern.neighbours.data() : nullptr; });
  if (!is_done) return NUQ_SPARSE_NO_MEMORY;
  for (I k = 0; k <= count; ++k) ++start[k];
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq

NUQ_QR_EXPORT_PATTERN_STEP(find_singletons, find_singletons)
NUQ_QR_EXPORT_PATTERN_STEP(find_sym_ptrn, find_sym_ptrn)
