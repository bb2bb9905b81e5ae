/*
 * Makes the m x n matrix Q that the reflectors stored in A stand for, and puts it in A. The entry
 * points share one driver, which hands small jobs to unthreaded routines and otherwise lets a team
 * run through one shared object. The team first makes the triangular factors of all blocks, then
 * goes from the block applied last to the one applied first. At each block the threads meet twice:
 * before the vectors are used, and before they are overwritten. Two atomic counters hand out
 * blocks and pieces of lines, while the barrier alone orders what the threads write.
 */
#include <atomic>

#include "blas/common_range.hpp"
#include "blas/shared_kernels.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/orth/forms.hpp"
#include "threading/paying_threads.hpp"

// Q from the reflectors of a factorization, in their place. Each block of reflectors is applied to the lines of Q that were
// generated before, and its own lines then follow from a product with its vectors, which they replace.
namespace nuq {
namespace {

// With 7 x 7 x 7 = 343 the unthreaded routine does the job, with 8 x 8 x 8 = 512 the code below
// decides.
constexpr double largest_product_for_one_thread = 400;  // of m, n and k
constexpr double smallest_for_one_block = 200'000;      // likewise
constexpr index_t narrowest_piece = 32;

template <class T, class Form>
class generation {
 public:
  // Enough for k * nb elements of triangular factors, nb for each line that a block is applied to,
  // and the two squares of make_factor(). As k <= lines <= length, these squares fit into what the
  // block's own lines and the length add.
  static index_t work_length(index_t m, index_t n, index_t k, index_t nb) { return std::max<index_t>(1, m + n + k) * nb; }

  generation(index_t m, index_t n, index_t k, T* a, index_t lda, const T* tau, index_t nb, T* work)
      : length_(Form::by_columns ? m : n),
        lines_(Form::by_columns ? n : m),
        a_(a),
        lda_(lda),
        blocks_{a, lda, tau, length_, k, nb, work},
        block_work_(work + k * nb) {}

  index_t count() const { return blocks_.count(); }

  // Those that no other thread has taken.
  void join_blocks() {
    // Relaxed order is enough, since a number only has to be handed out once; the first barrier in
    // work() makes the factors visible to all. Once the counter has passed the end, further calls
    // return at once.
    for (index_t i; (i = joined_.fetch_add(1, std::memory_order_relaxed)) < count();) {
      blocks_.join(blocks_[i], line_of(blocks_[i].first));
    }
  }

  void work(int rank, int size) {
    join_blocks();
    const index_t k = blocks_.k;
    // These lines hold no vectors, so they may be overwritten while other threads still read the
    // reflectors in join_blocks().
    const range without_reflector = Form::is_forward ? range{k, lines_ - k} : range{0, lines_ - k};
    const range share = split::balanced(length_, size, rank);
    make_identity(share, without_reflector);
    for (index_t step = 0; step < count(); ++step) {
      // Q is a product of blocks applied to the identity, so the innermost comes first. Forward
      // with k = 70 and nb = 32, the blocks begin at reflectors 64, 32 and 0.
      const block b = blocks_[Form::is_forward ? count() - 1 - step : step];
      const range lines{line_of(b.first), b.count};
      const range before = Form::is_forward ? range{lines.end(), lines_ - lines.end()} : range{0, lines.start};
      // Behind the part that apply() uses for these lines, so that rank 0 can fill it while the
      // others already apply the block.
      T* const own_factor = block_work_ + before.length * blocks_.nb;
      nuq_barrier_wait(&meeting_, rank, size);  // the lines before are finished
      if (rank == 0) make_factor(b, lines, own_factor);
      apply(b, lines, before, size);
      nuq_barrier_wait(&meeting_, rank, size);  // nobody needs the vectors any more
      // All have left apply() and none enters it again before the next barrier, so the counter
      // can't be reset under a thread that still takes pieces.
      if (rank == 0) taken_.store(0, std::memory_order_relaxed);
      replace_vectors(b, lines, own_factor, share, rank == 0);
    }
  }

 private:
  using block = typename reflector_blocks<T, Form>::block;

  index_t line_of(index_t reflector) const { return Form::is_forward ? reflector : lines_ - blocks_.k + reflector; }
  T& at(index_t place, index_t line) const { return Form::by_columns ? a_[place + line * lda_] : a_[line + place * lda_]; }
  // Where the block's unit triangle V1 stands.
  range triangle(const block& b) const { return {Form::is_forward ? b.places.start : b.places.end() - b.count, b.count}; }

  // In the order in which the elements lie.
  template <class Visit>
  static void for_each(range places, range lines, const Visit& visit) {
    // A line of rows runs across the columns of A, so there the places go outermost to keep the
    // inner loop within a column.
    const range outer = Form::by_columns ? lines : places, inner = Form::by_columns ? places : lines;
    for (index_t i = outer.start; i < outer.end(); ++i) {
      for (index_t j = inner.start; j < inner.end(); ++j) Form::by_columns ? visit(j, i) : visit(i, j);
    }
  }

  // The block's own lines are those of I - V T V1^H: with M = -T V1^H, which is a triangle as T is, I + V1 M and V2 M. Rows
  // have the adjoint of that. M is followed by I + V1 M.
  void make_factor(const block& b, range lines, T* m) const {
    // Rows store the adjoint of V, hence the swapped operations.
    const char *const v1_half = Form::by_columns == Form::is_forward ? "L" : "U", *const itself = Form::by_columns ? "N" : "C",
                      *const adjoint = Form::by_columns ? "C" : "N";
    const T *const v1 = &at(triangle(b).start, lines.start), one = 1, minus_one = -1;
    const index_t order = b.count;
    T* const top = m + order * order;
    for (index_t j = 0; j < order; ++j) {
      for (index_t i = 0; i < order; ++i) {
        // The other half must be zero, because the products below take M as a full square.
        m[i + j * order] = (Form::is_forward ? i <= j : i >= j) ? b.t[i + j * blocks_.nb] : T{};
      }
    }
    xtrmm("R", v1_half, adjoint, "U", &order, &order, &minus_one, v1, &lda_, m, &order);
    std::copy_n(m, order * order, top);
    xtrmm("L", v1_half, itself, "U", &order, &order, &one, v1, &lda_, top, &order);
    // For a single reflector with tau = 1.6 and a second element of 0.5, M is -1.6, this gives 1 -
    // 1.6 = -0.6, and the element becomes 0.5 * -1.6 = -0.8: a line of norm 1.
    for (index_t i = 0; i < order; ++i) top[i * (order + 1)] += T{1};
  }

  // Needs M finished and the vectors no longer in use. Threads write disjoint places, and the
  // triangle, which is small, goes to a single one.
  void replace_vectors(const block& b, range lines, const T* m, range places, bool has_triangle) const {
    const index_t order = b.count;
    const range v1 = triangle(b), v2 = Form::is_forward ? range{v1.end(), length_ - v1.end()} : range{0, v1.start};
    const range outside = Form::is_forward ? range{0, v1.start} : range{v1.end(), length_ - v1.end()};
    // The block leaves these places of its own lines zero. Blocks still to come reach them and
    // read them, so what the factorization left there must go.
    for_each(common(places, outside), lines, [&](index_t place, index_t line) { at(place, line) = T{}; });
    if (has_triangle) {
      const T* const top = m + order * order;
      for_each(v1, lines, [&](index_t place, index_t line) {
        const T value = top[place - v1.start + (line - lines.start) * order];
        at(place, line) = Form::by_columns ? value : conjugate(value);
      });
    }
    const range own = common(places, v2);
    if (own.length == 0) return;
    const T one = 1;
    // V2 is multiplied in place, and each thread needs only its own places of it besides M.
    xtrmm(Form::by_columns ? "R" : "L", Form::is_forward ? "U" : "L", Form::by_columns ? "N" : "C", "N",
          Form::by_columns ? &own.length : &order, Form::by_columns ? &order : &own.length, &one, m, &order,
          &at(own.start, lines.start), &lda_);
  }

  void make_identity(range places, range lines) const {
    for_each(places, lines, [&](index_t place, index_t line) { at(place, line) = T{}; });
    for (index_t line = lines.start; line < lines.end(); ++line) {
      const index_t place = Form::is_forward ? line : length_ - lines_ + line;
      if (place >= places.start && place < places.end()) at(place, line) = T{1};
    }
  }

  // The threads take pieces of the lines: fast ones take more.
  void apply(const block& b, range own, range lines, int size) {
    // About four pieces a thread, but none planned narrower than the minimum: 1000 lines on 4
    // threads give a width of 63 and 16 pieces.
    const index_t width = std::max(narrowest_piece, (lines.length + 4 * size - 1) / (4 * size));
    for (index_t piece; (piece = taken_.fetch_add(1, std::memory_order_relaxed)) * width < lines.length;) {
      const range part = clipped(piece * width, width, lines.length);
      const index_t first = lines.start + part.start;
      const range rows = Form::by_columns ? b.places : range{first, part.length};
      const range columns = Form::by_columns ? range{first, part.length} : b.places;
      // Each piece works in nb elements per line from its own start on, so pieces never overlap in
      // the work array.
      core::larfb(Form::by_columns ? "L" : "R", Form::by_columns ? "N" : "C", blocks_.direct, blocks_.storev, &rows.length,
                  &columns.length, &b.count, blocks_.vectors(b, own.start), &lda_, b.t, &blocks_.nb,
                  a_ + rows.start + columns.start * lda_, &lda_, block_work_ + part.start * blocks_.nb, &part.length);
    }
  }

  const index_t length_, lines_;
  T* const a_;
  const index_t lda_;
  const reflector_blocks<T, Form> blocks_;
  T* const block_work_;
  std::atomic<index_t> joined_{0}, taken_{0};
  nuq_barrier meeting_;
};

template <class T, class Form>
bool refuses(index_t m, index_t n, index_t k, index_t lda, index_t lwork, index_t* info) {
  const index_t lines = Form::by_columns ? n : m;
  // Q by columns can't have more columns than rows, Q by rows not more rows than columns.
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
  // In floating point, as the product of three large orders could overflow an integer.
  const double product = static_cast<double>(*m) * static_cast<double>(*n) * static_cast<double>(*k);
  const auto on_one_thread = [&] { Form::xgenerate(m, n, k, a, lda, tau, work, lwork, info); };
  if (threads <= 1 || product <= largest_product_for_one_thread) return on_one_thread();
  if (refuses<T, Form>(*m, *n, *k, *lda, *lwork, info)) return;
  const bool is_question = *lwork == -1;
  const index_t lines = Form::by_columns ? *n : *m, order = std::max({*m, *n, *k}), sum = std::max<index_t>(1, *m + *n + *k);
  if (lines <= 0) return answer_length(work, 1);
  if (order < smallest_blocked_order<T>) {
    // A question about the work length must leave A untouched.
    if (!is_question) Form::generate_unblocked(m, n, k, a, lda, tau, work, info);
    return answer_length(work, lines);
  }
  const auto tuning = [&](int query) { return self.tuning(query, " ", *m, *n, *k, threads); };
  const index_t best_nb = tuning(query::block), length = sum * best_nb;
  if (is_question) return answer_length(work, length);

  // Without memory for the whole work array the caller's decides how wide the blocks are.
  const workspace<T> space(work, *lwork, length);
  if (!space && *lwork < sum) return on_one_thread();
  // With a sum of 300 and 10000 elements from the caller, blocks are 33 wide.
  const index_t nb = space ? best_nb : *lwork / sum;
  const index_t smallest = space ? 2 : std::max<index_t>(2, tuning(query::smallest_block));
  T* const used = space ? space.get() : work;
  // A single block must be large to pay: with n = k = nb = 32, m = 195 stays unblocked and m = 196
  // doesn't.
  const bool has_blocks = nb < *k || (nb == *k && product >= smallest_for_one_block);
  if (nb >= smallest && has_blocks && tuning(query::crossover) < *k) {
    generation<T, Form> whole(*m, *n, *k, a, *lda, tau, nb, used);
    // The threads meet twice for each block: only very long work gains where they share their cores.
    const int paying = threads_that_pay_for(time_for(4 * product, 0), threads, 5 * long_work);
    // This uses up the counter, so join_blocks() in the region finds nothing left.
    if (whole.count() < paying) whole.join_blocks();  // one after the other, on all threads
    run_region(paying, [&](int rank, int size) { whole.work(rank, size); });
  } else {
    Form::generate_unblocked(m, n, k, a, lda, tau, used, info);
  }
  // Last, since the caller's array may have served as work space until now.
  answer_length(work, length);
}

// T can't be deduced from the arguments, so it has to be named in the call.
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
