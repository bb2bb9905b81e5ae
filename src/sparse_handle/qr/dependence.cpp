// Which columns depend on earlier ones.
//
// What a factorization leaves of such a column is rounding: that of every column in the combination which makes it up, as part
// of that column's length and as often as it's taken. Beside heavy rows that is far more than the column's own rounding, and a
// limit for all would be too high for others. So each column gets its own. To add up those terms for all columns at once, R
// eliminates a few further rows that have no weight in the problem and random parts of the columns' lengths as entries: what is
// left of them in a column is a random sum of the same terms.

#include "sparse_handle/qr/panels.hpp"
#include "sparse_handle/qr/steps.hpp"

namespace nuq {
namespace {

constexpr int random_rows = 8;  // of four, all parts may be small once in a million columns
template <class T>
struct random_entries {
  typedef T type __attribute__((vector_size(random_rows * sizeof(T))));
  type all;
};

template <class T, class I>
void fill_with_lengths(const sparse_qr_record<T, I>& qr, random_entries<T>* columns) {
  std::uint64_t random = 1;
  for (std::int64_t k = 0; k < qr.factored_cols(); ++k)
    for (int i = 0; i < random_rows; ++i) {
      random = random * 6364136223846793005 + 1442695040888963407;
      columns[k].all[i] = T(0x1p-63) * static_cast<T>(static_cast<std::int64_t>(random)) * qr.col_lengths[k];
    }
}

// What rounding may leave of a dependent column, as part of its length. Up to four units were seen, and in wide fronts an
// eighth of a unit for each row of a running sum whose terms are alike.
template <class T, class I>
T rounding_part(const sparse_qr_record<T, I>& qr) {
  I longest = 0;
  for (std::int64_t s = 0; s < qr.num_fronts; ++s)
    if (front_factorization<T, I>::blocks_size(qr.fronts[s]) > 0) longest = std::max(longest, qr.fronts[s].num_rows);
  return std::numeric_limits<T>::epsilon() * static_cast<T>(std::clamp<I>(longest / 4, 6, block_reflector<T>::longest_sum / 4));
}

// Random parts are halves on average.
template <class T>
T length_of(const random_entries<T>& entries) {
  T sum = 0;
  for (int i = 0; i < random_rows; ++i) sum += std::abs(entries.all[i]);
  return sum * 2 / random_rows;
}

// Makes the first column zero with a row of R.
template <class T>
void eliminate(std::int64_t count, const T* r, random_entries<T>* columns) {
  const typename random_entries<T>::type factors = columns[0].all / r[0];
  for (std::int64_t j = 1; j < count; ++j) columns[j].all -= r[j] * factors;
}

}  // namespace

// Most factorizations need no closer look.
template <class T, class I>
bool has_short_pivots(const sparse_qr_record<T, I>& qr) {
  const T epsilon = std::numeric_limits<T>::epsilon(), part = std::sqrt(epsilon),
          least = 2 * epsilon * std::sqrt(static_cast<T>(qr.factored_cols())) * qr.max_col_norm;
  for (std::int64_t s = 0; s < qr.num_fronts; ++s) {
    const qr_front<I>& front = qr.fronts[s];
    for (I p = 0; p < front.num_pivots; ++p)
      if (std::abs(front.template row_of_r<T>(p)[p]) <= std::max(least, part * qr.col_lengths[qr.front_first_col[s] + p]))
        return true;
  }
  return false;
}

template <class T, class I>
int judge_columns(sparse_qr_record<T, I>& qr, std::int64_t* right) {
  const std::int64_t columns = qr.factored_cols();
  const auto all = make_work<random_entries<T>>(columns), of_front = make_work<random_entries<T>>(qr.max_front_cols);
  if (!qr.pivot_limits) qr.pivot_limits = make_work<T>(columns);
  if (!all || !of_front || !qr.pivot_limits) return NUQ_SPARSE_NO_MEMORY;
  fill_with_lengths(qr, all.get());
  const T part = rounding_part(qr);
  *right = columns;
  for (std::int64_t s = 0; s < qr.num_fronts; ++s) {
    const qr_front<I>& front = qr.fronts[s];
    for (I j = 0; j < front.num_cols; ++j) of_front[j] = all[front.cols[j]];
    for (I p = 0; p < front.num_pivots; ++p) {
      const std::int64_t k = qr.front_first_col[s] + p;
      const T* const r = front.template row_of_r<T>(p);
      const bool was_rejected = front.pivot_rejected[p];
      const T limit = qr.pivot_limits[k] = part * std::max(qr.col_lengths[k], length_of(of_front[p]));
      const bool is_rejected = (was_rejected ? r[-1] : std::abs(r[p])) <= limit;
      if (was_rejected != is_rejected) *right = std::min(*right, k);
      if (!was_rejected && !is_rejected) eliminate(front.num_cols - p, r + p, of_front.get() + p);
    }
    for (I j = front.num_pivots; j < front.num_cols; ++j) all[front.cols[j]] = of_front[j];
  }
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq

#define NUQ_INSTANTIATE(p, T, w, I)                                        \
  template bool nuq::has_short_pivots(const nuq::sparse_qr_record<T, I>&); \
  template int nuq::judge_columns(nuq::sparse_qr_record<T, I>&, std::int64_t*);
NUQ_SPARSE_BOTH_WIDTHS(NUQ_INSTANTIATE, s, float)
NUQ_SPARSE_BOTH_WIDTHS(NUQ_INSTANTIATE, d, double)
