// The factorization on threads. Each takes the next front; one that waits for a child, or finds no front left, helps those that
// work on large fronts.

#include <numeric>

#include "sparse_handle/qr/assemble.hpp"
#include "sparse_handle/qr/panels.hpp"
#include "sparse_handle/qr/steps.hpp"
#include "sparse_handle/qr/store.hpp"
#include "threading/local_threads.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

template <class T, class I>
class front_team {
  using factorization = front_factorization<T, I>;

 public:
  front_team(sparse_qr_record<T, I>& qr, const pivot_limit<T>& limit, int threads)
      : qr_(qr),
        limit_(limit),
        threads_(threads),
        usual_size_(std::min(qr.max_front_room, std::max(2 * (qr.r_values_total + qr.v_values_total), small_total) / threads)),
        members_(make_work<member>(threads)),
        values_(make_work<T>(threads * usual_size_)),
        is_complete_(make_work<I>(qr.num_fronts)),
        contributions_(make_work<T>(qr.cb_values_total)),
        work_(make_work<T>(threads * front_update<T>::work_size)),
        local_columns_(make_work<I>(threads * qr.factored_cols())),
        places_(make_work<I>(threads * qr.max_front_cols)) {
    if (members_) std::uninitialized_value_construct_n(members_.get(), threads);
    if (is_complete_) std::fill_n(is_complete_.get(), qr.num_fronts, I{0});
  }
  ~front_team() {
    if (members_) std::destroy_n(members_.get(), threads_);
  }
  explicit operator bool() const {
    return members_ && values_ && is_complete_ && contributions_ && work_ && local_columns_ && places_;
  }

  void work(int rank) {
    const local_threads alone(1);
    for (std::int64_t i; (i = next_.fetch_add(1, std::memory_order_relaxed)) < qr_.num_fronts;) {
      const I number = qr_.front_order[i];
      wait_for_children(qr_.fronts[number], rank);
      if (lacks_memory() || !process(number, rank)) {
        lacks_memory_.store(true, std::memory_order_relaxed);
        set_complete(number);  // so that nobody waits for it
      }
      left_.fetch_sub(1, std::memory_order_release);
    }
    help_until([&] { return left_.load(std::memory_order_acquire) == 0; }, rank);
  }
  std::int64_t taken_entries() const {
    return std::accumulate(members_.get(), members_.get() + threads_, std::int64_t{0},
                           [](std::int64_t sum, const member& m) { return sum + m.taken_entries; });
  }
  bool lacks_memory() const { return lacks_memory_.load(std::memory_order_relaxed); }

 private:
  struct member {
    front_update<T> update;  // of the front that it has
    work_array<T> values;    // for one that is larger than usual
    std::int64_t size = 0;
    std::int64_t taken_entries = 0;
  };

  static constexpr std::int64_t small_total = 1 << 20;  // for all threads together

  static std::int64_t size_of(const qr_front<I>& front) { return front.template leading_dimension<T>() * front.num_cols; }
  // One front may be as large as A, and then few threads meet such a one.
  T* room_for(const qr_front<I>& front, int rank) {
    const std::int64_t size = size_of(front) + factorization::blocks_size(front);
    if (size <= usual_size_) return values_.get() + rank * usual_size_;
    member& own = members_[rank];
    if (size > own.size) {
      own.values.reset();
      own.values = make_work<T>(size);
      own.size = own.values ? size : 0;
    }
    return own.values.get();
  }

  void wait_for_children(const qr_front<I>& front, int rank) {
    for (I c = 0; c < front.num_children; ++c) {
      const std::atomic_ref<I> is_complete(is_complete_[front.children[c]]);
      help_until([&] { return is_complete.load(std::memory_order_acquire) != 0; }, rank);
    }
  }

  void set_complete(I number) { std::atomic_ref<I>(is_complete_[number]).store(1, std::memory_order_release); }

  // False: no memory.
  bool process(I number, int rank) {
    qr_front<I>& front = qr_.fronts[number];
    T* values = nullptr;
    members_[rank].taken_entries +=
        assemble(qr_, number, contributions_.get(), local_columns_.get() + rank * qr_.factored_cols(),
                 places_.get() + rank * qr_.max_front_cols, [&] { return values = room_for(front, rank); });
    if (!values) return false;
    pivot_limit<T> limit = limit_;
    if (limit.numbers) limit.numbers += qr_.front_first_col[number];
    factorization(front, values, values + size_of(front), work_of(rank), qr_.max_col_norm, limit, members_[rank].update).run();
    store_contribution(&front, contributions_.get(), values, qr_.cb_row_offset.get());
    set_complete(number);  // the parent needs no more
    store_factor(&front, values, qr_.row_position.get(), qr_.front_first_col[number]);
    return true;
  }

  template <class Condition>
  void help_until(const Condition& reached, int rank) {
    spin_until([&] {
      while (!reached()) {
        bool has_helped = false;
        for (int i = 1; i < threads_; ++i) has_helped |= members_[(rank + i) % threads_].update.take_piece(work_of(rank));
        if (!has_helped) return false;
      }
      return true;
    });
  }
  T* work_of(int rank) const { return work_.get() + rank * front_update<T>::work_size; }

  sparse_qr_record<T, I>& qr_;
  const pivot_limit<T> limit_;
  const int threads_;
  const std::int64_t usual_size_;
  const work_array<member> members_;
  const work_array<T> values_;       // a part for each thread, as in the arrays for work below
  const work_array<I> is_complete_;  // the front's contribution is there
  const work_array<T> contributions_;
  const work_array<T> work_;
  const work_array<I> local_columns_, places_;
  alignas(64) std::atomic<std::int64_t> next_{0};
  alignas(64) std::atomic<std::int64_t> left_{qr_.num_fronts};
  alignas(64) std::atomic<bool> lacks_memory_{false};
};

// Rows of A that have become no row of R follow behind these.
template <class T, class I>
void number_other_rows(sparse_qr_record<T, I>& qr) {
  I next = static_cast<I>(qr.factored_cols());
  for (I r = 0; r < qr.num_rows; ++r)
    if (qr.row_position[r] < 0) qr.row_position[r] = next++;
}

// Threads share what is left of a front when two panels have their own thread: nothing, if it is narrow.
template <class T, class I>
int threads_with_work(const sparse_qr_record<T, I>& qr) {
  const int threads = nuq_serv_get_max_threads();
  const bool shares_fronts = qr.max_front_cols > front_factorization<T, I>::panel_columns;
  return shares_fronts ? threads : static_cast<int>(std::min<std::int64_t>(threads, std::max<std::int64_t>(qr.num_fronts, 1)));
}

template <class T, class I>
int factor_fronts(sparse_qr_record<T, I>& qr, const pivot_limit<T>& limit) {
  const int threads = paying_threads(threads_with_work(qr), qr.operations, 0);
  front_team<T, I> team(qr, limit, threads);
  if (!team) return NUQ_SPARSE_NO_MEMORY;
  std::fill_n(qr.row_position.get(), qr.num_rows, I{-1});
  run_team(threads, [&](int rank, int) { team.work(rank); });
  if (team.lacks_memory()) return NUQ_SPARSE_NO_MEMORY;
  if (team.taken_entries() != qr.rows().entries()) return NUQ_SPARSE_INVALID;  // the pattern has changed since the analysis
  number_other_rows(qr);
  qr.rank = 0;
  for (std::int64_t s = 0; s < qr.num_fronts; ++s) qr.rank += qr.fronts[s].num_accepted;
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace

// The length of each column, and of the longest one with more than one entry. Sum holds the squares: `is_whole` tells whether
// none of them leaves its range.
template <class Sum, class T, class I>
int measure_columns(sparse_qr_record<T, I>& qr, T& longest, bool& is_whole) {
  struct column {
    Sum squares;
    std::int64_t entries;
  };
  const auto columns = make_work<column>(qr.num_cols);
  if (!columns) return NUQ_SPARSE_NO_MEMORY;
  std::fill_n(columns.get(), qr.num_cols, column{});
  qr.rows().for_each_entry({0, qr.num_rows}, [&](index_t, index_t index, index_t position) {
    const Sum value = qr.values[position];
    columns[index].squares += value * value;
    ++columns[index].entries;
  });
  // Where small squares are lost, the sum is small too.
  constexpr Sum least = std::numeric_limits<Sum>::min() / std::numeric_limits<Sum>::epsilon();
  Sum most = 0;
  is_whole = true;
  for (std::int64_t j = 0; j < qr.num_cols; ++j) {
    const column& c = columns[j];
    if (c.entries > 1) most = std::max(most, c.squares);
    is_whole = is_whole && (c.entries == 0 || (c.squares > least && c.squares <= std::numeric_limits<Sum>::max()));
  }
  for (std::int64_t k = 0; k < qr.factored_cols(); ++k)
    qr.col_lengths[k] = static_cast<T>(std::sqrt(columns[qr.col_order[k]].squares));
  longest = static_cast<T>(std::sqrt(most));
  return NUQ_SPARSE_SUCCESS;
}

// The longest column gives the measure for those that are too short, and the diagonal of R where there is none. A column with
// one entry says nothing about the others: the row that it stands in becomes its row of R.
template <class T, class I>
int find_epsilon(sparse_qr_record<T, I>& qr) {
  if (!qr.col_lengths) qr.col_lengths = make_work<T>(qr.factored_cols());
  if (!qr.col_lengths) return NUQ_SPARSE_NO_MEMORY;
  T norm;
  bool is_whole;
  if (const int error = measure_columns<double>(qr, norm, is_whole)) return error;
  if (!is_whole && sizeof(T) == sizeof(double)) {
    if (const int error = measure_columns<long double>(qr, norm, is_whole)) return error;
  }
  // Of a column that depends on others, rounding leaves more the larger the matrix is. But half of the digits are enough: in a
  // large matrix of floats the first bound would reject columns that are merely short.
  constexpr T epsilon = std::numeric_limits<T>::epsilon();
  const T least_part = std::min(20 * epsilon * static_cast<T>(qr.num_rows + qr.num_cols), std::sqrt(epsilon));
  qr.pivot_tol = std::max(least_part * norm, std::numeric_limits<T>::min());
  qr.max_col_norm = norm > 0 ? norm : T{1};
  return NUQ_SPARSE_SUCCESS;
}

// Where dependent columns are expected, a rough limit finds nearly all at once: rounding leaves more of them the more there
// are.
template <class T, class I>
int num_fct(sparse_qr_record<T, I>& qr) {
  if (!qr.expects_dependent_columns()) return factor_fronts(qr, {T{}});
  constexpr T epsilon = std::numeric_limits<T>::epsilon();
  const T several = 10 * std::sqrt(static_cast<T>(qr.factored_cols()));
  return factor_fronts(qr, {std::max(std::sqrt(epsilon * std::sqrt(epsilon)), several * epsilon), qr.col_lengths.get()});
}

template <class T, class I>
int factor_within_limits(sparse_qr_record<T, I>& qr) {
  return factor_fronts(qr, {T{1}, qr.pivot_limits.get()});
}

// The steps by themselves, for one front on the calling thread. Arguments without a name aren't needed: a row keeps its origin
// in the front that has it.
template <class T, class I>
void prepare_front(const sparse_qr_record<T, I>* qr, I front, I* row_keys, I* col_map, I*, I* is_complete, I*,
                   const T* cb_values, T* front_values) {
  const qr_front<I>& own = qr->fronts[front];
  for (I c = 0; c < own.num_children; ++c) {
    const std::atomic_ref<I> child(is_complete[own.children[c]]);
    spin_until([&] { return child.load(std::memory_order_acquire) != 0; });
  }
  assemble(*qr, front, cb_values, col_map, row_keys, [=] { return front_values; });
}
template <class T, class I>
void factor_front(qr_front<I>* front, T*, T* front_values, T* panel_work, const std::int64_t*, T max_col_norm, T pivot_tol) {
  front_update<T> update;
  T* const blocks = panel_work + front_update<T>::work_size;
  front_factorization<T, I>(*front, front_values, blocks, panel_work, max_col_norm, {pivot_tol}, update).run();
}
// Accepts every pivot.
template <class T, class I>
void factor_whole_front(qr_front<I>* front, T* cb_values, T* front_values, T* panel_work, const std::int64_t* cb_row_offset,
                        T max_col_norm, T) {
  factor_front(front, cb_values, front_values, panel_work, cb_row_offset, max_col_norm, T{});
}

}  // namespace nuq

NUQ_QR_EXPORT_VALUE_STEP(find_epsilon, find_epsilon)
NUQ_QR_EXPORT_VALUE_STEP(num_fct, num_fct)
NUQ_QR_EXPORT(prepare_front, prepare_front)
NUQ_QR_EXPORT(prepare_front_piv, prepare_front)
NUQ_QR_EXPORT(front_factorization_seq, factor_whole_front)
NUQ_QR_EXPORT(front_factorization_seq_piv, factor_front)
NUQ_QR_EXPORT(compress_CB, store_contribution)
NUQ_QR_EXPORT(compress_QR, store_factor)

#define NUQ_INSTANTIATE(p, T, w, I) template int nuq::factor_within_limits(nuq::sparse_qr_record<T, I>&);
NUQ_SPARSE_BOTH_WIDTHS(NUQ_INSTANTIATE, s, float)
NUQ_SPARSE_BOTH_WIDTHS(NUQ_INSTANTIATE, d, double)
