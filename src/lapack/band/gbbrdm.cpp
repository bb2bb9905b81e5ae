/*
 * Reduces a band matrix to upper bidiagonal form in place, returns the two diagonals at the start
 * of work and, on request, multiplies the caller's q and pt by the transformations. After the
 * argument checks, bidiagonal_sweeps runs over the matrix in one or more threads. Real types then
 * let reflector_groups apply the stored reflectors, block by block. Complex types apply each
 * reflector as it arises when there is one thread, and otherwise leave vectors and factors behind.
 * The factors of the first reflectors lie at the end of work, so the diagonals are written last.
 */
#include <nuq/service.h>

#include "blas/split.hpp"
#include "lapack/band/bidiagonal_sweeps.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/services.hpp"
#include "threading/paying_threads.hpp"

// The bidiagonal form of a general band matrix, with Q and P. The sweeps leave their reflectors in the matrix; those of several
// sweeps are then applied together.
namespace nuq {
namespace {

constexpr index_t no_memory = -100;

// Q and P^H, or Q^H and P: whatever the caller has there is multiplied by them.
template <class T>
struct transformations {
  // With is_plain_q, q is multiplied by Q from the right and p by P^H from the left. Without it, q
  // gets Q^H from the left and p gets P from the right.
  bool has_q, has_p, is_plain_q;
  T* q;
  index_t ldq, other_q;  // the other dimension of q
  T* p;
  index_t ldp;
};

template <class T>
index_t sweeps_together(const char* side, index_t size, index_t threads) {
  constexpr index_t which = query::smallest_block, unused = -1;
  const char name[] = {upper(type_letter<T>), 'G', 'B', 'B', 'R', 'D', 'M', 0};
  return std::max<index_t>(1, nuq_lapack_ilaenv_gbbrdm(&which, name, side, &size, &threads, &unused, &unused));
}

// False when memory ran out.
template <class T>
class reflector_groups {
 public:
  // Reflectors of length L from k sweeps, each a row further on, span L - 1 + k rows. With kl = 2,
  // ku = 3 and 32 sweeps the order is 5 - 1 + 32 = 36. The products of `threads` levels lie below
  // each other in one array, hence ld_.
  reflector_groups(const band_shape& s, const transformations<T>& to, int threads)
      : s_(s),
        to_(to),
        left_(sweeps_together<T>("L", s.m, threads)),
        right_(sweeps_together<T>("R", s.n, threads)),
        order_(std::max(s.kl + 1, s.step()) - 1 + std::max(left_, right_)),
        ld_(threads * order_),
        products_(make_work<T>(ld_ * order_)),
        strip_(make_work<T>(std::max(s.n, to.other_q) * order_)) {}
  explicit operator bool() const { return products_ && strip_; }

  void apply(const T* a, index_t lda, first_factors<T> factors) const {
    const index_t layout = to_.is_plain_q, step = s_.step(), first_length = s_.kl + 1;
    // The strip is laid out like the part of q or p that it replaces: full columns when the
    // product comes from the right, order_ rows when it comes from the left.
    const index_t ld_q = to_.is_plain_q ? to_.other_q : order_, ld_p = to_.is_plain_q ? order_ : s_.n;
    if (to_.has_q) {
      for_each_block({0, s_.sweeps()}, left_, false, [&](range sweeps) {
        const index_t j = sweeps.start, extent = s_.m - j;
        driver::lasinc("C", &layout, &extent, &sweeps.length, &first_length, &step, a + j * (lda + 1), &lda, factors.left + j,
                       &to_.other_q, to_.q + j * (to_.is_plain_q ? to_.ldq : 1), &to_.ldq, &order_, products_.get(), &ld_,
                       strip_.get(), &ld_q);
      });
    }
    if (to_.has_p) {
      // Row j's reflector begins in column j + 1, and one of a single element does nothing in real
      // types. With n = 5, sweeps 0 to 2 count; with n = 1 the bound would be negative without the
      // maximum.
      for_each_block({0, std::min(s_.sweeps(), std::max<index_t>(0, s_.n - 2))}, right_, false, [&](range sweeps) {
        const index_t j = sweeps.start, extent = s_.n - 1 - j;
        driver::lasinc("R", &layout, &extent, &sweeps.length, &step, &step, a + j + (j + 1) * lda, &lda, factors.right + j + 1,
                       &s_.n, to_.p + (j + 1) * (to_.is_plain_q ? 1 : to_.ldp), &to_.ldp, &order_, products_.get(), &ld_,
                       strip_.get(), &ld_p);
      });
    }
  }

 private:
  const band_shape s_;
  const transformations<T>& to_;
  const index_t left_, right_;  // sweeps
  // Initialized in the order of declaration: order_ needs left_ and right_, ld_ needs order_, and
  // the arrays need both.
  const index_t order_, ld_;
  const work_array<T> products_, strip_;
};

// The first dimension of x is that on which the reflector acts if it comes from the left.
template <class T>
void apply_reflector(bool from_left, index_t other, index_t first, index_t length, const T* v, T tau, T* x, index_t ldx,
                     T* work) {
  if (from_left) {
    const T adjoint = conjugate(tau);
    core::larfx("L", &length, &other, v, &adjoint, x + first, &ldx, work);
  } else {
    core::larfx("R", &other, &length, v, &tau, x + first * ldx, &ldx, work);
  }
}

template <class T>
void gbbrdm(const char* vect, const index_t* layout, const index_t* m, const index_t* n, const index_t* ncc, const index_t* kl,
            const index_t* ku, T* a, const index_t* lda, T* q, const index_t* ldq, T* pt, const index_t* ldpt, T*,
            const index_t* ldc, T* work, const index_t* lwork, index_t* info) {
  const bool has_both = same_letter(vect, 'B'), has_q = has_both || same_letter(vect, 'Q');
  const bool has_p = has_both || same_letter(vect, 'P'), is_question = *lwork == -1;
  const band_shape shape{*m, *n, *kl, *ku};
  const index_t longer = std::max(*m, *n), least = 2 * (shape.step() + longer);
  constexpr routine<T> self("GBBRDM");
  // The numbers are argument positions counted without layout: m is 2 and lwork is 16.
  if (self.refuses(info, {{1, !has_q && !has_p && !same_letter(vect, 'N')},
                          {2, *m < 0},
                          {3, *n < 0},
                          {4, *ncc < 0},
                          {5, *kl < 0},
                          {6, *ku < 0},
                          {8, *lda < *m},
                          {10, *ldq < (has_q ? std::max<index_t>(1, *m) : 1)},
                          {12, *ldpt < (has_p ? std::max<index_t>(1, *n) : 1)},
                          {14, *ldc < 1},
                          {16, *lwork < least && !is_question}})) {
    return;
  }
  int threads = std::max(1, nuq_serv_get_max_threads());
  // For complex types the extra `longer` per thread puts the factors behind both diagonals, so
  // they survive for the caller. With 4 threads, step 5 and longer 100 the length is 641 and the
  // left factors begin at 441.
  index_t length = threads * (2 * shape.step() + (is_complex<T> ? longer : 0)) + 1 + 2 * longer;
  if (is_question) return answer_length(work, length);
  if (*m == 0 || *n == 0) return;
  // One thread makes do with the least length, and the factors move forward to fit: for step 5 and
  // longer 100 they begin at 10 and 110 of 210 elements.
  if (threads == 1 || *lwork < length) {
    threads = 1;
    length = least;
  }
  const first_factors<T> factors{work + length - 2 * longer, work + length - longer};
  const transformations<T> to{has_q, has_p, *layout > 0, q, *ldq, *m > *n ? *ncc : *m, pt, *ldpt};

  const index_t scratch_length = bidiagonal_sweeps<T>::scratch_length(shape);
  const work_array<T> scratch = make_work<T>(threads * scratch_length + std::max(longer, to.other_q));
  const bidiagonal_sweeps<T> sweeps(shape, a, *lda, factors, has_q, has_p);
  if (!scratch || !sweeps) {
    *info = no_memory;
    return;
  }
  const auto run = [&](const auto& left, const auto& right) {
    // Few sweeps fit behind each other in a short band.
    constexpr index_t least_order = 350;
    const double area = static_cast<double>(*m) * static_cast<double>(*n);
    const bool is_short = nuq_core_least_share > 0 && shape.sweeps() < least_order;
    run_region(is_short ? 1 : paying_threads_that_meet(threads, 16 * area * static_cast<double>(shape.step()), 0),
               [&](int rank, int size) {
                 // Neighbouring sweeps go to different threads, since sweep j follows closely
                 // behind j - 1. The progress words are not reset, so `run` may be called once for
                 // this object.
                 for (index_t j = rank; j < shape.sweeps(); j += size)
                   sweeps.sweep(j, scratch.get() + rank * scratch_length, left, right);
               });
  };
  const auto nothing = [](index_t, index_t, const T*, T) {};
  if constexpr (is_complex<T>) {
    if (threads == 1) {
      // A short work array has no room for the factors and the result: Q and P are made at once. The callers of the threaded
      // form make them from the reflectors.
      T* const rest = scratch.get() + scratch_length;
      run(
          [&](index_t row, index_t rows, const T* v, T tau) {
            if (has_q) apply_reflector(!to.is_plain_q, to.other_q, row, rows, v, tau, q, *ldq, rest);
          },
          [&](index_t column, index_t columns, const T* v, T tau) {
            if (has_p) apply_reflector(to.is_plain_q, *n, column, columns, v, tau, pt, *ldpt, rest);
          });
    } else {
      run(nothing, nothing);
    }
  } else if (has_q || has_p) {
    // Allocated before the sweeps, so that a failure leaves the matrix as it was.
    const reflector_groups<T> groups(shape, to, threads);
    if (!groups) {
      *info = no_memory;
      return;
    }
    run(nothing, nothing);
    groups.apply(a, *lda, factors);
  } else {
    run(nothing, nothing);
  }
  // A wide matrix gets zeros past its last row: m = 3 and n = 5 give three diagonal elements and
  // two zeros, then three elements beside the diagonal and one zero. In real types this may
  // overwrite the factors, which have been used by now.
  for (index_t i = 0; i < *n; ++i) work[i] = i < *m ? a[i * (*lda + 1)] : T{};
  for (index_t i = 0; i + 1 < *n; ++i) work[*n + i] = i < *m ? a[i + (i + 1) * *lda] : T{};
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(gbbrdm, gbbrdm)
