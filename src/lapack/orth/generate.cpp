#include <atomic>

#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/orth/forms.hpp"
#include "threading/paying_threads.hpp"

// Q from the reflectors of a factorization, in their place. Each block of reflectors is moved aside, its lines become lines of
// the identity, and it is applied to them and to all that was generated before.
namespace nuq {
namespace {

constexpr double largest_product_for_one_thread = 400;  // of m, n and k
constexpr index_t narrowest_piece = 32;

template <class T, class Form>
class generation {
 public:
  static index_t work_length(index_t m, index_t n, index_t k, index_t nb) { return std::max<index_t>(1, m + n + k) * nb; }

  generation(index_t m, index_t n, index_t k, T* a, index_t lda, const T* tau, index_t nb, T* work)
      : length_(Form::by_columns ? m : n),
        lines_(Form::by_columns ? n : m),
        a_(a),
        lda_(lda),
        blocks_{a, lda, tau, length_, k, nb, work},
        update_work_(work + k * nb),
        vectors_(update_work_ + lines_ * nb),
        vectors_step_(Form::by_columns ? length_ : nb) {}

  index_t count() const { return blocks_.count(); }

  // Those that no other thread has taken.
  void join_blocks() {
    for (index_t i; (i = joined_.fetch_add(1, std::memory_order_relaxed)) < count();) {
      blocks_.join(blocks_[i], line_of(blocks_[i].first));
    }
  }

  void work(int rank, int size) {
    const index_t count = blocks_.count(), k = blocks_.k;
    join_blocks();
    const range without_reflector = Form::is_forward ? range{k, lines_ - k} : range{0, lines_ - k};
    const range share = split::balanced(length_, size, rank);
    make_identity(share, without_reflector);
    for (index_t step = 0; step < count; ++step) {
      const block b = blocks_[Form::is_forward ? count - 1 - step : step];
      const range lines{line_of(b.first), b.count};
      nuq_barrier_wait(&meeting_, rank, size);  // everything that reads these lines is done
      if (rank == 0) taken_.store(0, std::memory_order_relaxed);
      set_aside(share, b, lines);
      make_identity(share, lines);
      nuq_barrier_wait(&meeting_, rank, size);
      apply(b, Form::is_forward ? range{lines.start, lines_ - lines.start} : range{0, lines.end()}, size);
    }
  }

 private:
  using block = typename reflector_blocks<T, Form>::block;

  index_t line_of(index_t reflector) const { return Form::is_forward ? reflector : lines_ - blocks_.k + reflector; }
  T& at(index_t place, index_t line) const { return Form::by_columns ? a_[place + line * lda_] : a_[line + place * lda_]; }
  T& vector_at(index_t place, index_t line) const {
    return Form::by_columns ? vectors_[place + line * vectors_step_] : vectors_[line + place * vectors_step_];
  }

  // In the order in which the elements lie.
  template <class Visit>
  static void for_each(range places, range lines, const Visit& visit) {
    const range outer = Form::by_columns ? lines : places, inner = Form::by_columns ? places : lines;
    for (index_t i = outer.start; i < outer.end(); ++i) {
      for (index_t j = inner.start; j < inner.end(); ++j) Form::by_columns ? visit(j, i) : visit(i, j);
    }
  }

  void set_aside(range places, const block& b, range lines) const {
    const index_t first = std::max(places.start, b.places.start), end = std::min(places.end(), b.places.end());
    for_each({first, end - first}, lines,
             [&](index_t place, index_t line) { vector_at(place - b.places.start, line - lines.start) = at(place, line); });
  }

  void make_identity(range places, range lines) const {
    for_each(places, lines, [&](index_t place, index_t line) { at(place, line) = T{}; });
    for (index_t line = lines.start; line < lines.end(); ++line) {
      const index_t place = Form::is_forward ? line : length_ - lines_ + line;
      if (place >= places.start && place < places.end()) at(place, line) = T{1};
    }
  }

  // The threads take pieces of the lines: fast ones take more.
  void apply(const block& b, range lines, int size) {
    const index_t width = std::max(narrowest_piece, (lines.length + 4 * size - 1) / (4 * size));
    for (index_t piece; (piece = taken_.fetch_add(1, std::memory_order_relaxed)) * width < lines.length;) {
      const range part = clipped(piece * width, width, lines.length);
      const index_t first = lines.start + part.start;
      const range rows = Form::by_columns ? b.places : range{first, part.length};
      const range columns = Form::by_columns ? range{first, part.length} : b.places;
      core::larfb(Form::by_columns ? "L" : "R", Form::by_columns ? "N" : "C", blocks_.direct, blocks_.storev, &rows.length,
                  &columns.length, &b.count, vectors_, &vectors_step_, b.t, &blocks_.nb, a_ + rows.start + columns.start * lda_,
                  &lda_, update_work_ + part.start * blocks_.nb, &part.length);
    }
  }

  const index_t length_, lines_;
  T* const a_;
  const index_t lda_;
  const reflector_blocks<T, Form> blocks_;
  T *const update_work_, *const vectors_;  // the latter those of the block in work
  const index_t vectors_step_;
  std::atomic<index_t> joined_{0}, taken_{0};
  nuq_barrier meeting_;
};

// Routines for QR leave wrong arguments to the unthreaded ones.
template <class T, class Form>
bool refuses(index_t m, index_t n, index_t k, index_t lda, index_t lwork, index_t* info) {
  if constexpr (Form::is_forward && Form::by_columns) return false;
  const index_t lines = Form::by_columns ? n : m;
  const bool is_wrong_n = Form::by_columns ? n < 0 || n > m : n < m;
  return Form::template generating<T>.refuses(info, {{1, m < 0},
                                                     {2, is_wrong_n},
                                                     {3, k < 0 || k > lines},
                                                     {5, lda < std::max<index_t>(1, m)},
                                                     {8, lwork < std::max<index_t>(1, lines) && lwork != -1}});
}

template <class T, class Form>
void generate(const index_t* m, const index_t* n, const index_t* k, T* a, const index_t* lda, const T* tau, T* work,
              const index_t* lwork, index_t* info) {
  constexpr routine<T> self = Form::template generating<T>;
  const int threads = nuq_serv_get_max_threads();
  const double product = static_cast<double>(*m) * static_cast<double>(*n) * static_cast<double>(*k);
  const auto on_one_thread = [&] { Form::xgenerate(m, n, k, a, lda, tau, work, lwork, info); };
  if (threads <= 1 || product <= largest_product_for_one_thread) return on_one_thread();
  if (refuses<T, Form>(*m, *n, *k, *lda, *lwork, info)) return;
  *info = 0;
  const bool is_question = *lwork == -1;
  const index_t lines = Form::by_columns ? *n : *m, order = std::max({*m, *n, *k}), sum = std::max<index_t>(1, *m + *n + *k);
  if (lines <= 0) return answer_length(work, 1);
  if (order < smallest_blocked_order<T>) {
    if (!is_question) Form::generate_unblocked(m, n, k, a, lda, tau, work, info);
    return answer_length(work, lines);
  }
  const auto tuning = [&](int query) { return self.tuning(query, " ", *m, *n, *k, threads); };
  const index_t best_nb = tuning(query::block), length = sum * best_nb;
  if (is_question) return answer_length(work, length);

  // Without memory for the whole work array the caller's decides how wide the blocks are.
  const workspace<T> space(work, *lwork, length);
  if (!space && *lwork < sum) return on_one_thread();
  const index_t nb = space ? best_nb : *lwork / sum;
  const index_t smallest = space ? 2 : std::max<index_t>(2, tuning(query::smallest_block));
  T* const used = space ? space.get() : work;
  if (nb >= smallest && nb < *k && tuning(query::crossover) < *k) {
    generation<T, Form> whole(*m, *n, *k, a, *lda, tau, nb, used);
    // The threads meet twice for each block: only very long work gains where they share their cores.
    const int paying = threads_that_pay_for(time_for(4 * product, 0), threads, 5 * long_work);
    if (whole.count() < paying) whole.join_blocks();  // one after the other, on all threads
    run_region(paying, [&](int rank, int size) { whole.work(rank, size); });
  } else {
    Form::generate_unblocked(m, n, k, a, lda, tau, used, info);
  }
  answer_length(work, length);
}

template <class T>
void ungqr(auto... arguments) {
  generate<T, qr_form>(arguments...);
}
template <class T>
void ungql(auto... arguments) {
  generate<T, ql_form>(arguments...);
}
template <class T>
void ungrq(auto... arguments) {
  generate<T, rq_form>(arguments...);
}
template <class T>
void unglq(auto... arguments) {
  generate<T, lq_form>(arguments...);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(orgqr, ungqr)
NUQ_LAPACK_EXPORT(orgql, ungql)
NUQ_LAPACK_EXPORT(orgrq, ungrq)
NUQ_LAPACK_EXPORT(orglq, unglq)
