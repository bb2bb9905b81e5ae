// Least-squares solutions from the factor, for one vector.

#include "sparse_handle/qr/columns.hpp"
#include "sparse_handle/qr/steps.hpp"

namespace nuq {
namespace {

// One sum a lane: the compiler may not change the order of a single one.
template <class T>
T product(std::int64_t count, const T* x, const T* y) {
  constexpr int lanes = 8;
  T sums[lanes] = {};
  std::int64_t i = 0;
  // With a count of 19, two rounds fill the eight lanes and the last three products go to lane 0.
  // A count of 0 gives 0.
  for (; i + lanes <= count; i += lanes)
    for (int lane = 0; lane < lanes; ++lane) sums[lane] += x[i + lane] * y[i + lane];
  for (; i < count; ++i) sums[0] += x[i] * y[i];
  return ((sums[0] + sums[4]) + (sums[1] + sums[5])) + ((sums[2] + sums[6]) + (sums[3] + sums[7]));
}

template <class T>
T long_product(std::int64_t count, const T* x, const T* y) {
  // Pieces of at most summed_at_once products are summed in T, and their sums meet in total_of<T>,
  // which is rounded to T only at the end.
  total_of<T> total = 0;
  for (std::int64_t i = 0; i < count; i += summed_at_once) total += product(std::min(count - i, summed_at_once), x + i, y + i);
  return static_cast<T>(total);
}

template <auto product, class T, class I>
void reflect(const qr_front<I>& front, T* rows_of_front) {
  // The reflectors are packed without gaps, so this pointer finds them only by advancing in the
  // same order and by the same heights as in store_factor.
  const T* reflector = static_cast<const T*>(front.v_values);
  front.for_each_reflector([&](I, I row, I height) {
    T* const met = rows_of_front + row;
    // The first element holds the scalar, and the leading 1 is implied: met[0] enters the sum
    // unmultiplied and below loses the bare factor.
    const T factor = reflector[0] * (met[0] + product(height - 1, met + 1, reflector + 1));
    met[0] -= factor;
    for (I i = 1; i < height; ++i) met[i] -= factor * reflector[i];
    reflector += height;
  });
}

// Q'b, of which `by_column` gets the rows of R. The other rows of a front either go on to its parent, or no column is left to
// which they could contribute. `rows` is b at first.
template <class T, class I>
void multiply_by_q(const sparse_qr_record<T, I>& qr, T* rows, T* rows_of_front, T* by_column) {
  // Children come first because a front gathers the rows that they have written back to `rows`.
  for (std::int64_t s = 0; s < qr.num_fronts; ++s) {
    const qr_front<I>& front = qr.fronts[s];
    for (I i = 0; i < front.num_rows; ++i) rows_of_front[i] = rows[front.row_sources[i]];
    if (front.num_rows > summed_at_once)
      reflect<long_product<T>>(front, rows_of_front);
    else
      reflect<product<T>>(front, rows_of_front);
    T* result = by_column + qr.front_first_col[s];
    const T* from = rows_of_front;
    // A rejected pivot uses up no row. With the second of three rejected, the column values are
    // from[0], 0, from[1], and `from` then stands at row num_accepted, where the contribution
    // begins.
    for (I p = 0; p < front.num_pivots; ++p) *result++ = front.pivot_rejected[p] ? T{} : *from++;
    for (I i = 0; i < front.contribution_rows(); ++i) rows[front.row_sources[front.num_accepted + i]] = *from++;
  }
}

// all := inverse(R) * all, from the last front to the first.
template <class T, class I>
void solve_with_r(const sparse_qr_record<T, I>& qr, T* columns_of_front, T* all) {
  // Backwards, because a front's columns behind its pivots are pivots of later fronts and must be
  // solved already.
  for (std::int64_t s = qr.num_fronts - 1; s >= 0; --s) {
    const qr_front<I>& front = qr.fronts[s];
    for (I j = 0; j < front.num_cols; ++j) columns_of_front[j] = all[front.cols[j]];
    for (I p = front.num_pivots - 1; p >= 0; --p) {
      const T* const r = front.template row_of_r<T>(p);
      // For a rejected pivot the stored row is zero behind the diagonal and the right-hand side is
      // 0, so its unknown stays 0 if the diagonal isn't.
      columns_of_front[p] -= product(front.num_cols - p - 1, r + p + 1, columns_of_front + p + 1);
      columns_of_front[p] /= r[p];
    }
    std::copy_n(columns_of_front, front.num_pivots, all + qr.front_first_col[s]);
  }
}

}  // namespace

template <class T, class I>
int solve_qr(const sparse_qr_record<T, I>& qr, const qr_solve_call<T>& call) {
  const std::int64_t columns = qr.factored_cols();
  // It holds a front's rows during the multiplication and its columns during the solve, hence the
  // larger of both.
  const auto front_vector = make_work<T>(std::max(qr.max_front_rows, qr.max_front_cols), 64);
  const auto by_column = make_work<T>(columns), rows = make_work<T>(qr.num_rows);
  if (!front_vector || !by_column || !rows) return NUQ_SPARSE_NO_MEMORY;
  const auto for_each_row_of_r = [&](const auto& visit) {
    for (std::int64_t i = 0; i < qr.num_rows; ++i)
      if (qr.row_position[i] < columns) visit(i, by_column[qr.row_position[i]]);
  };
  if (call.kind == qr_solve_kind::r_solve) {
    // Rejected columns have no row of A that leads to them, so they keep this zero.
    std::fill_n(by_column.get(), columns, T{});
    for_each_row_of_r([&](std::int64_t i, T& value) { value = call.rhs[i]; });
  } else {
    std::copy_n(call.rhs, qr.num_rows, rows.get());
    multiply_by_q(qr, rows.get(), front_vector.get(), by_column.get());
  }
  if (call.kind == qr_solve_kind::q_multiply) {
    // The result stands at the rows of A that became rows of R, which is where r_solve looks for
    // it. Both steps in turn thus do the work of `whole`.
    std::fill_n(call.solution, qr.num_rows, T{});
    for_each_row_of_r([&](std::int64_t i, T value) { call.solution[i] = value; });
    return NUQ_SPARSE_SUCCESS;
  }
  solve_with_r(qr, front_vector.get(), by_column.get());
  // Back from the order of elimination to the caller's column numbers.
  for (std::int64_t k = 0; k < columns; ++k) call.solution[qr.col_order[k]] = by_column[k];
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int solve_as_asked(sparse_qr_record<T, I>& qr) {
  return solve_qr(qr, qr.call);
}

}  // namespace nuq

// The export below instantiates only solve_as_asked, while other files need solve_qr itself.
#define NUQ_INSTANTIATE(p, T, w, I) \
  template int nuq::solve_qr(const nuq::sparse_qr_record<T, I>&, const nuq::qr_solve_call<T>&);
NUQ_SPARSE_BOTH_WIDTHS(NUQ_INSTANTIATE, s, float)
NUQ_SPARSE_BOTH_WIDTHS(NUQ_INSTANTIATE, d, double)
NUQ_QR_EXPORT_VALUE_STEP(solve, solve_as_asked)
