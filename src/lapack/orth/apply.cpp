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
  index_t order() const { return from_left() ? *m : *n; }   // of Q
  index_t others() const { return from_left() ? *n : *m; }  // columns of C from the left, rows from the right
  bool is_empty() const { return std::min({*m, *n, *k}) == 0; }
  bool is_small() const { return std::max({*m, *n, *k}) < smallest_blocked_order<T>; }
  double operations() const { return 4.0 * static_cast<double>(*m) * static_cast<double>(*n) * static_cast<double>(*k); }

  bool refuses(index_t lwork, index_t* info) const {
    const bool is_side = from_left() || same_letter(side, 'R');
    const bool is_trans = same_letter(trans, 'N') || same_letter(trans, is_complex<T> ? 'C' : 'T');
    const index_t least_lda = std::max<index_t>(1, Form::by_columns ? order() : *k);
    return Form::template applying<T>.refuses(info, {{1, !is_side},
                                                     {2, !is_trans},
                                                     {3, *m < 0},
                                                     {4, *n < 0},
                                                     {5, *k < 0 || *k > order()},
                                                     {7, *lda < least_lda},
                                                     {10, *ldc < std::max<index_t>(1, *m)},
                                                     {12, lwork < std::max<index_t>(1, others()) && lwork != -1}});
  }

  void in_one_thread(T* work, const index_t* lwork, index_t* info) const {
    Form::xapply(side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info);
  }
  void one_by_one(T* work, index_t* info) const {
    Form::apply_unblocked(side, trans, m, n, k, a, lda, tau, c, ldc, work, info);
  }

  index_t tuning(int query) const {
    const char options[] = {*side, *trans, 0};
    return Form::template applying<T>.tuning(query, options, *m, *n, *k);
  }
  index_t smallest_block() const { return std::max<index_t>(2, tuning(query::smallest_block)); }
  // To join reflectors takes longer the more there are in a block, which only many columns of C, or rows, make up for.
  index_t best_block() const {
    constexpr index_t few = 300, block_for_few = 32;
    const index_t tuned = tuning(query::block);
    return others() > few ? tuned : std::min(tuned, block_for_few);
  }

  // What several threads want. A single block takes more than they ask for, which would often be larger than the matrix.
  index_t work_length(int threads) const {
    if (is_empty() || is_small()) return std::max<index_t>(1, others());
    // Only the routines for QR look at the smallest block before they answer.
    constexpr bool is_qr = Form::is_forward && Form::by_columns;
    const index_t nb = best_block();
    const bool asks_for_blocks = nb < *k && (!is_qr || nb >= smallest_block());
    return asks_for_blocks ? std::max(others(), application<T, Form>::work_length(threads, *k, nb)) : others();
  }

  int sharing(int threads) const { return threads_by_size(threads, time_for(operations(), 0), nuq_core_least_share); }
  // Short ones stay in the first cache from one reflector to the next.
  bool has_few_columns(int threads) const {
    constexpr index_t longest_short = 1500;
    return from_left() && others() * sharing(threads) <= (*m <= longest_short ? 6 : 2);
  }

  // To join reflectors takes longer than to apply them to a small C, unless many threads share it.
  bool pays_by_blocks(int threads) const {
    if (is_small() || (Form::by_columns && has_few_columns(threads))) return false;
    if (sharing(threads) > 1) return best_block() >= smallest_block();
    if (*k == 1) return false;
    const index_t elements = *m * *n;
    // Rows of C are read across, once for each reflector: blocks repay them sooner. But of a small Q the last reflectors reach
    // few elements, and a block all of them, unless there are so many rows that a block of them all becomes one matrix.
    if (!from_left()) {
      const index_t shortest = others() < 16 ? 18 : 12;
      const bool is_one_matrix = *k == order() && others() > 4 * *k, gets_short = order() - *k * 3 / 4 < shortest;
      return elements >= (is_complex<T> ? 300 : 200) && order() * *k >= 128 && (is_one_matrix || !gets_short);
    }
    // Long reflectors that lie by rows are worth their copy by columns, even for a single column of C.
    const bool is_read_across = !Form::by_columns && (elements >= 1600 || *m >= (is_complex<T> ? 200 : 500));
    return elements * *k >= 12'000 && (is_read_across || elements * others() >= 30'000);
  }

  // Reflectors that lie by rows are read across. A copy by columns is faster, but for real ones in the second cache that are
  // many.
  bool wants_columns() const {
    constexpr index_t few = 10, second_cache = 1024 * 1024;
    return is_complex<T> || *k <= few || *k * order() * index_t{sizeof(T)} > second_cache;
  }

  // False when memory ran out.
  bool by_blocks(int threads, T* work, index_t lwork) const {
    if constexpr (!Form::by_columns) {
      const index_t length = order();
      if (const work_array<T> columns = wants_columns() ? make_work<T>(length * *k) : nullptr) {
        copy('C', 'C', *k, length, T{1}, a, *lda, 1, columns.get(), length, 1);
        const char* const opposite = !same_letter(trans, 'N') ? "N" : is_complex<T> ? "C" : "T";
        const call<T, typename Form::of_adjoint> same{side, opposite, m, n, k, columns.get(), &length, tau, c, ldc};
        if (!same.has_few_columns(threads)) return same.by_blocks(threads, work, lwork);
        index_t info;
        same.one_by_one(work, &info);
        return info == 0;
      }
    }
    const index_t nb = std::min(best_block(), *k);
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

template <class T, class Form>
void apply(const char* side, const char* trans, const index_t* m, const index_t* n, const index_t* k, const T* a,
           const index_t* lda, const T* tau, T* c, const index_t* ldc, T* work, const index_t* lwork, index_t* info) {
  const call<T, Form> q{side, trans, m, n, k, a, lda, tau, c, ldc};
  const int threads = nuq_serv_get_max_threads();
  const bool is_question = *lwork == -1;
  if (q.refuses(*lwork, info)) return;
  if (threads <= 1 && (is_question || q.is_small())) return q.in_one_thread(work, lwork, info);
  T answer;
  if (threads > 1) {
    answer_length(&answer, q.work_length(threads));
  } else {
    constexpr index_t question = -1;
    q.in_one_thread(&answer, &question, info);
  }
  if (!is_question && !q.is_empty()) {
    const bool is_done = q.pays_by_blocks(threads) && q.by_blocks(threads, work, *lwork);
    // The unthreaded routine makes blocks of many reflectors, which a few columns never repay.
    if (!is_done) q.from_left() ? q.one_by_one(work, info) : q.in_one_thread(work, lwork, info);
  }
  *work = answer;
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
