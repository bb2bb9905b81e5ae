/*
 * Reduces a symmetric or Hermitian band matrix to a diagonal d and an off-diagonal e by chasing
 * bulges, and makes or updates Q on request. hbrdbm checks the arguments and picks the path: a
 * plain copy if the band is already tridiagonal, the one-thread xhbtrd for upper storage or when
 * the batch gets no memory, otherwise a chase shared by threads. With Q, reduce_with_q repeats
 * three steps: chase and keep reflectors, join them into block reflectors, apply these to Q. The
 * threads share the batch's storage and the next batch reuses it, so a barrier has to follow each
 * step.
 */
#include "blas/round_up.hpp"
#include "lapack/band/bulges.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/drivers.hpp"

// The tridiagonal form of a band matrix and the transformation Q. Sweeps run in batches, and the reflectors of a batch are then
// applied to Q, in which every thread has rows of its own.
namespace nuq {
namespace {

// The reflectors of kd sweeps at one position down the band begin one row after the other, so that they make one block
// reflector. Deeper positions are applied first: what a later sweep does there doesn't touch the rows of an earlier sweep at
// the positions before.
template <class T>
class reflector_batch {
 public:
  // A batch has 64 sweeps rounded up to a multiple of kd: kd = 10 gives 7 groups and 70 sweeps, kd
  // = 100 gives one group and 100 sweeps. kd must not be zero, since it divides here; the caller
  // handles kd <= 1 beforehand.
  reflector_batch(index_t n, index_t kd, int threads)
      : n_(n),
        kd_(kd),
        groups_(quotient_up(shortest, kd)),
        positions_((n - 2) / kd + 1),
        storage_(make_work<T>(groups_ * positions_ * block_length())),
        scratch_(make_work<T>(threads * scratch_length())) {}
  explicit operator bool() const { return storage_ && scratch_; }

  index_t sweeps() const { return groups_ * kd_; }
  T* scratch(int rank) const { return scratch_.get() + rank * scratch_length(); }

  // Each sweep of a batch has its own column in a block, so threads can keep reflectors at the
  // same time without a lock. With kd = 4, sweep 6 goes to group 1, column 2: a vector of length 4
  // fills rows 2 to 5, and rows 6 and 7 must be cleared because they may hold values of an earlier
  // batch.
  void keep(index_t sweep, index_t position, index_t length, const T* v, T tau) const {
    const index_t column = sweep % kd_;
    T* const block = block_of(sweep / kd_ % groups_, position);
    T* const vector = block + column * height() + column;
    std::copy_n(v, length, vector);
    std::fill_n(vector + length, height() - column - length, T{});
    block[kd_ * height() + column] = tau;
  }

  // Each member makes some of the block reflectors of the sweeps from `first` to `end`.
  void join(index_t first, index_t end, int rank, int size) const {
    // The members walk the same list in the same order and count along, so with 3 members rank 1
    // takes blocks 1, 4, 7 and no block is made twice.
    for_each_block_reflector(first, end, [&, part = index_t{0}](const block_reflector& b) mutable {
      if (part++ % size == rank) core::larft("F", "C", &b.rows, &b.columns, b.v, &b.ldv, b.tau, b.t, &kd_);
    });
  }
  // Q is multiplied from the right, which leaves its rows independent of each other. Pieces of at
  // most 64 rows keep the work of larfb within the 64 * kd elements of one scratch area.
  void apply(index_t first, index_t end, range rows_of_q, T* q, index_t ldq, T* scratch) const {
    for_each_block(rows_of_q, rows_at_once, false, [&](range rows) {
      for_each_block_reflector(first, end, [&](const block_reflector& b) {
        core::larfb("R", "N", "F", "C", &rows.length, &b.rows, &b.columns, b.v, &b.ldv, b.t, &kd_,
                    q + rows.start + b.first_row * ldq, &ldq, scratch, &rows.length);
      });
    });
  }

 private:
  struct block_reflector {
    index_t first_row, rows, columns;
    T* v;
    index_t ldv;
    T *tau, *t;
  };

  static constexpr index_t shortest = 64;  // sweeps, so that all threads have some
  static constexpr index_t rows_at_once = 64;
  index_t height() const { return 2 * kd_; }
  // A block holds kd vectors of height 2 * kd, then kd factors tau, then the kd by kd triangle T.
  // For kd = 4, tau begins at 32, T at 36, and the length is 52.
  index_t block_length() const { return kd_ * (height() + 1 + kd_); }
  index_t scratch_length() const { return rows_at_once * kd_; }
  T* block_of(index_t group, index_t position) const {
    return storage_.get() + (group * positions_ + position) * block_length();
  }

  template <class Visit>
  void for_each_block_reflector(index_t first, index_t end, Visit visit) const {
    for (index_t sweep = first; sweep < end; sweep += kd_) {
      for (index_t position = (n_ - 2 - sweep) / kd_; position >= 0; --position) {
        const index_t first_row = sweep + 1 + position * kd_;
        const index_t columns = std::min({kd_, end - sweep, n_ - first_row});  // later sweeps may end before this position
        // Three reflectors of length 3, each starting a row lower, span 5 rows. With n = 10 and kd
        // = 3, the block of sweep 0 at position 2 starts in row 7 and is cut to the 3 rows left.
        const index_t rows = std::min(columns - 1 + kd_, n_ - first_row);
        T* const v = block_of(sweep / kd_ % groups_, position);
        visit(block_reflector{first_row, rows, columns, v, height(), v + kd_ * height(), v + kd_ * (height() + 1)});
      }
    }
  }

  // The initializers of storage_ and scratch_ compute their sizes from these members, which
  // therefore have to be declared first.
  const index_t n_, kd_, groups_, positions_;
  const work_array<T> storage_, scratch_;
};

template <class T>
void reduce_with_q(const bulge_chase<T>& chase, const reflector_batch<T>& batch, index_t n, index_t kd, T* q, index_t ldq,
                   int threads) {
  constexpr index_t least_order = 150, least_bandwidths = 5;
  const double order = static_cast<double>(n);
  const bool is_short = nuq_core_least_share > 0 && n < std::max(least_order, least_bandwidths * kd);
  nuq_barrier meeting;
  run_region(is_short ? 1 : paying_threads_that_meet(threads, 4 * order * order * order, 0), [&](int rank, int size) {
    const range rows = split::balanced(n, size, rank);
    // Since `first` is a multiple of the batch's sweeps, the groups of one batch fall into
    // different slots of the storage.
    for (index_t first = 0; first < chase.sweeps(n); first += batch.sweeps()) {
      const index_t end = std::min(first + batch.sweeps(), chase.sweeps(n));
      for (index_t j = first + rank; j < end; j += size) {
        chase.sweep(j, batch.scratch(rank),
                    [&, j](index_t position, index_t length, const T* v, T tau) { batch.keep(j, position, length, v, tau); });
      }
      // T is computed from vectors that several members kept, so all sweeps of the batch must have
      // ended.
      nuq_barrier_wait(&meeting, rank, size);
      batch.join(first, end, rank, size);
      nuq_barrier_wait(&meeting, rank, size);
      batch.apply(first, end, rows, q, ldq, batch.scratch(rank));
      // Without this wait a fast member would overwrite blocks of the next batch that slower ones
      // are still applying.
      nuq_barrier_wait(&meeting, rank, size);
    }
  });
}

template <class T>
void hbrdbm(const char* vect, const char* uplo, const index_t* n, const index_t* kd, T* ab, const index_t* ldab, real_of<T>* d,
            real_of<T>* e, T* q, const index_t* ldq, T* work, const index_t* lwork, index_t* info) {
  constexpr routine<T> self("SBRDB", "HBRDB");
  constexpr index_t no_memory = -100;
  const bool makes_q = same_letter(vect, 'V'), has_q = makes_q || same_letter(vect, 'U');
  const bool is_upper = same_letter(uplo, 'U'), is_question = *lwork == -1;
  if (self.refuses(info, {{1, !has_q && !same_letter(vect, 'N')},
                          {2, !is_upper && !same_letter(uplo, 'L')},
                          {3, *n < 0},
                          {4, *kd < 0},
                          {6, *ldab < 2 * *kd},
                          {10, has_q && *ldq < std::max<index_t>(1, *n)},
                          {12, !is_question && *lwork < std::max<index_t>(1, has_q ? *n : std::min(*kd, *n))}})) {
    return;
  }
  const int threads = std::max(1, nuq_serv_get_max_threads());
  const index_t for_q = (*kd + 2) * *n + 5 * *kd * (*n + *kd);
  const index_t length = std::max<index_t>(threads * *n + (has_q ? 2 * for_q : 0), 1);
  // Only the one-thread path works in `work`; the threads use the batch's scratch, so the answer
  // written here survives their run.
  answer_length(work, length);
  if (is_question || *n == 0) return;

  const auto on_one_thread = [&] {
    const workspace<T> space(work, *lwork, *n);
    if (!space) {
      *info = no_memory;
      return;
    }
    core::xhbtrd(vect, uplo, n, kd, ab, ldab, d, e, q, ldq, space.get(), info);
    answer_length(work, length);
  };
  if (is_upper) return on_one_thread();
  const T zero = 0, one = 1;
  const auto start_q = [&] {
    if (makes_q) driver::laset("A", n, n, &zero, &one, q, ldq);
  };
  // There is nothing to chase. Column i of Q takes the factor that copy_tridiagonal reports for
  // it, so that Q still matches d and e.
  if (*kd <= 1 || *n == 1) {
    start_q();
    return copy_tridiagonal(*n, *kd, ab, *ldab, d, e, [&](index_t column, T factor) {
      for (index_t i = 0; has_q && i < *n; ++i) q[i + column * *ldq] *= factor;
    });
  }
  const reflector_batch<T> batch(*n, *kd, threads);
  // Falling back is possible only here, while neither Q nor the band has been changed.
  if (!batch) return on_one_thread();
  start_q();
  const bulge_chase<T> chase(*n, *kd, ab, *ldab, d, e);
  if (!chase) {
    *info = no_memory;
    return;
  }
  chase.begin();
  if (has_q) {
    reduce_with_q(chase, batch, *n, *kd, q, *ldq, threads);
  } else {
    // Without Q the reflectors are dropped as they come, so no batches or barriers are needed and
    // the sweeps are dealt out in turn.
    run_region(threads_for_sweeps(threads, *n, *kd), [&](int rank, int size) {
      for (index_t j = rank; j < chase.sweeps(*n); j += size) {
        chase.sweep(j, batch.scratch(rank), [](index_t, index_t, const T*, T) {});
      }
    });
  }
  chase.finish();
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(sbrdbm, hbrdbm)
