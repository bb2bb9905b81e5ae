#include <nuq/transposition.h>

#include <atomic>

#include "blas/round_up.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/orth/forms.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// Products with the Q that a factorization left as reflectors: Q C, C Q and the same with its adjoint. These change every
// column of C by itself, or every row, so each thread takes a piece of C through all blocks of reflectors.
namespace nuq {
namespace {

constexpr index_t widest_piece = 256;

template <class T, class Form>
class application {
 public:
  static index_t work_length(index_t threads, index_t k, index_t nb) { return (widest_piece * threads + k) * nb; }

  application(bool from_left, bool is_adjoint, index_t m, index_t n, index_t k, const T* a, index_t lda, const T* tau, T* c,
              index_t ldc, index_t nb, T* work)
      : from_left_(from_left),
        is_adjoint_(is_adjoint),
        blocks_{a, lda, tau, from_left ? m : n, k, nb, work},
        c_(c),
        ldc_(ldc),
        total_(from_left ? n : m),
        piece_work_(work + k * nb) {}

  index_t count() const { return blocks_.count(); }

  // Those that no other thread has taken.
  void join_blocks() {
    for (index_t step; (step = joined_.fetch_add(1, std::memory_order_relaxed)) < count();) {
      const auto block = block_at(step);
      blocks_.join(block, block.first);
    }
  }

  void work(int rank, int size) {
    join_blocks();
    nuq_barrier_wait(&all_joined_, rank, size);

    const index_t width = std::min(widest_piece, quotient_up(total_, size));
    T* const own_work = piece_work_ + rank * widest_piece * blocks_.nb;
    const auto apply_all = [&](range piece, T* c, index_t ldc) {
      for (index_t step = 0; step < count(); ++step) apply(block_at(step), piece.length, c, ldc, own_work);
    };
    // Rows of several threads share cache lines, which these would take from each other for every reflector: each works on a
    // copy, if there is memory for one. To a single thread that is worth its time only with many blocks.
    const bool stays_in_place = from_left_ || width >= total_ || (size == 1 && count() <= 2);
    const work_array<T> copy = stays_in_place ? nullptr : make_work<T>(width * blocks_.length);
    for (index_t piece; (piece = taken_.fetch_add(1, std::memory_order_relaxed)) * width < total_;) {
      const range own = clipped(piece * width, width, total_);
      T* const c = c_ + own.start * (from_left_ ? ldc_ : 1);
      if (!copy) {
        apply_all(own, c, ldc_);
        continue;
      }
      core::xlacpy("A", &own.length, &blocks_.length, c, &ldc_, copy.get(), &width);
      apply_all(own, copy.get(), width);
      core::xlacpy("A", &own.length, &blocks_.length, copy.get(), &width, c, &ldc_);
    }
  }

 private:
  using block = typename reflector_blocks<T, Form>::block;

  // In the order of their use.
  block block_at(index_t step) const {
    const bool last_first = (from_left_ != is_adjoint_) == (Form::is_forward == Form::by_columns);
    return blocks_[last_first ? count() - 1 - step : step];
  }

  // To `width` columns of C, or rows, which begin at c.
  void apply(const block& block, index_t width, T* c, index_t ldc, T* work) const {
    const range places = block.places;
    // Rows hold the adjoint of what the factorization applied.
    const char* const trans = is_adjoint_ == Form::by_columns ? "C" : "N";
    core::larfb(from_left_ ? "L" : "R", trans, blocks_.direct, blocks_.storev, from_left_ ? &places.length : &width,
                from_left_ ? &width : &places.length, &block.count, blocks_.vectors(block, block.first), &blocks_.lda, block.t,
                &blocks_.nb, c + places.start * (from_left_ ? 1 : ldc), &ldc, work, &widest_piece);
  }

  const bool from_left_, is_adjoint_;
  const reflector_blocks<T, Form> blocks_;
  T* const c_;
  const index_t ldc_, total_;  // columns of C from the left, rows from the right
  T* const piece_work_;
  std::atomic<index_t> joined_{0}, taken_{0};
  nuq_barrier all_joined_;
};

constexpr detail::kernel_family<nuq_trans_nuq_somatcopy2_par, nuq_trans_nuq_domatcopy2_par, nuq_trans_nuq_comatcopy2_par,
                                nuq_trans_nuq_zomatcopy2_par>
    copy;

template <class T, class Form>
struct call {
  const char *side, *trans;
  const index_t *m, *n, *k;
  const T* a;
  const index_t* lda;
  const T* tau;
  T* c;
  const index_t* ldc;

  bool from_left() const { return same_letter(side, 'L'); }
  index_t others() const { return from_left() ? *n : *m; }  // columns of C from the left, rows from the right
  double operations() const { return 4.0 * static_cast<double>(*m) * static_cast<double>(*n) * static_cast<double>(*k); }

  void in_one_thread(T* work, const index_t* lwork, index_t* info) const {
    Form::xapply(side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info);
  }
  void one_by_one(T* work, index_t* info) const {
    Form::apply_unblocked(side, trans, m, n, k, a, lda, tau, c, ldc, work, info);
  }

  // To join reflectors takes longer than to apply them to a few columns, unless many threads share it. Short columns stay in
  // the first cache from one reflector to the next.
  bool has_few_columns(int threads) const {
    constexpr index_t longest_short = 1500;
    const index_t few = *m <= longest_short ? 4 : 2;
    const int sharing = threads_by_size(threads, time_for(operations(), 0), nuq_core_least_share);
    return from_left() && Form::by_columns && others() * sharing <= few;
  }

  // To join them takes longer the more there are in a block, too, which only many columns of C, or rows, make up for.
  index_t best_block() const {
    constexpr index_t few = 300, block_for_few = 32;
    const char options[] = {*side, *trans, 0};
    const index_t tuned = Form::template applying<T>.tuning(query::block, options, *m, *n, *k);
    return others() > few ? tuned : std::min(tuned, block_for_few);
  }

  // Products with few columns are dot products, for which reflectors must lie as C does. The products of the unthreaded BLAS
  // that do without are as fast only with real ones that are short or stay in the second cache.
  bool wants_columns() const {
    constexpr index_t few = 24, second_cache = 1024 * 1024;
    const bool is_slow_by_rows = is_complex<T> || (*m > 64 * *k && *m * *k * index_t{sizeof(T)} > second_cache);
    return from_left() && others() <= few && is_slow_by_rows;
  }

  // False when memory ran out.
  bool by_blocks(int threads, index_t nb, T* work, index_t lwork) const {
    if constexpr (!Form::by_columns) {
      if (const work_array<T> columns = wants_columns() ? make_work<T>(*m * *k) : nullptr) {
        copy('C', 'C', *k, *m, T{1}, a, *lda, 1, columns.get(), *m, 1);
        const char* const opposite = same_letter(trans, 'N') ? "C" : "N";
        return call<T, typename Form::of_adjoint>{side, opposite, m, n, k, columns.get(), m, tau, c, ldc}.by_blocks(
            threads, nb, work, lwork);
      }
    }
    const workspace<T> space(work, lwork, application<T, Form>::work_length(threads, *k, nb));
    if (!space) return false;
    application<T, Form> whole(from_left(), !same_letter(trans, 'N'), *m, *n, *k, a, *lda, tau, c, *ldc, nb, space.get());
    const int paying = paying_threads(threads, operations(), 0);
    if (whole.count() < paying) whole.join_blocks();  // one after the other, on all threads
    // Each thread would read the whole block for its few lines of C: the products share it out instead.
    constexpr index_t too_few_to_share = 32;
    if (whole.count() == 1 && others() <= too_few_to_share) {
      whole.work(0, 1);
    } else {
      run_region(paying, [&](int rank, int size) { whole.work(rank, size); });
    }
    return true;
  }
};

// The unthreaded routine answers questions and reports what is wrong, but takes up to four times as long.
template <class T, class Form>
void apply_alone(const call<T, Form>& q, T* work, const index_t* lwork, index_t* info) {
  const bool is_small = std::max({*q.m, *q.n, *q.k}) < smallest_blocked_order<T>, is_empty = std::min({*q.m, *q.n, *q.k}) < 1;
  if (is_small || is_empty || *lwork < q.others()) return q.in_one_thread(work, lwork, info);
  constexpr index_t question = -1;
  T answer;
  q.in_one_thread(&answer, &question, info);
  if (*info != 0) return;
  if (q.has_few_columns(1)) {
    q.one_by_one(work, info);
  } else if (!q.by_blocks(1, std::min(q.best_block(), *q.k), work, *lwork)) {
    return q.in_one_thread(work, lwork, info);
  }
  *work = answer;
}

template <class T, class Form>
void apply(const char* side, const char* trans, const index_t* m, const index_t* n, const index_t* k, const T* a,
           const index_t* lda, const T* tau, T* c, const index_t* ldc, T* work, const index_t* lwork, index_t* info) {
  const call<T, Form> q{side, trans, m, n, k, a, lda, tau, c, ldc};
  const int threads = nuq_serv_get_max_threads();
  if (threads <= 1) return apply_alone(q, work, lwork, info);
  *info = 0;
  const bool is_question = *lwork == -1;
  const index_t others = q.others();
  if (*m == 0 || *n == 0 || *k == 0) return answer_length(work, 1);

  const auto one_by_one = [&](index_t length) {
    if (!is_question) q.one_by_one(work, info);
    answer_length(work, length);
  };
  if (std::max({*m, *n, *k}) < smallest_blocked_order<T>) return one_by_one(others);
  const char options[] = {*side, *trans, 0};
  const index_t best_nb = q.best_block(), nb = std::min(best_nb, *k);
  const index_t smallest = std::max<index_t>(2, Form::template applying<T>.tuning(query::smallest_block, options, *m, *n, *k));
  // Only the routines for QR look at the smallest block before they answer.
  constexpr bool is_qr = Form::is_forward && Form::by_columns;
  const bool asks_for_blocks = best_nb < *k && (best_nb >= smallest || !is_qr);
  const index_t length = asks_for_blocks ? std::max(others, application<T, Form>::work_length(threads, *k, nb)) : others;
  if (is_question) return answer_length(work, length);
  // A single block takes more than was asked for, which would often be larger than the matrix.
  if (best_nb < smallest || q.has_few_columns(threads) || !q.by_blocks(threads, nb, work, *lwork)) return one_by_one(length);
  answer_length(work, length);
}

template <class T>
void unmqr(auto... arguments) {
  apply<T, qr_form>(arguments...);
}
template <class T>
void unmql(auto... arguments) {
  apply<T, ql_form>(arguments...);
}
template <class T>
void unmrq(auto... arguments) {
  apply<T, rq_form>(arguments...);
}
template <class T>
void unmlq(auto... arguments) {
  apply<T, lq_form>(arguments...);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(ormqr, unmqr)
NUQ_LAPACK_EXPORT(ormql, unmql)
NUQ_LAPACK_EXPORT(ormrq, unmrq)
NUQ_LAPACK_EXPORT(ormlq, unmlq)
