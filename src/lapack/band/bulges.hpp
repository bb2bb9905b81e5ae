#pragma once

#include <nuq/service.h>

#include <memory>

#include "blas/split.hpp"
#include "lapack/common/region.hpp"
#include "lapack/kernels.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// A band matrix on the way to tridiagonal form. Sweep j reduces column j. That fills a triangle below the band, whose first
// column the sweep removes by a reflector `kd` rows further down, which fills the next triangle, and so on to the end of the
// matrix; the triangles' other columns are left to the sweeps that follow. These run at the same time, each a little behind the
// one before.
namespace nuq {

template <class T>
class bulge_chase {
 public:
  // `ab` has the lower triangle, with room for the filled triangles below the band.
  bulge_chase(index_t n, index_t kd, T* ab, index_t ldab, real_of<T>* d, real_of<T>* e)
      : n_(n), kd_(kd), a_(ab), lda_(ldab - 1), d_(d), e_(e), reached_(make_work<progress_word>(sweeps(n) + 1)) {
    if (!reached_) return;
    std::uninitialized_default_construct_n(reached_.get(), sweeps(n) + 1);
    reached_[0].publish(n);
  }
  explicit operator bool() const { return reached_ != nullptr; }

  // Before the first sweep. Until then the matrix is the caller's.
  void begin() const {
    for (index_t j = 0; j < n_ - kd_; ++j) std::fill_n(&at(j + kd_ + 1, j), kd_ - 1, T{});
  }

  // With complex elements the last one, of a single element, makes the end of e real.
  static index_t sweeps(index_t n) { return n - 1; }

  // Sweeps may be started in any threads, but in order. `w` has kd elements for this thread. keep(position, length, v, tau)
  // gets each reflector; its vector begins in row j + 1 + position * kd.
  template <class Keep>
  void sweep(index_t j, T* w, const Keep& keep) const {
    progress_word& own = reached_[j + 1];
    const index_t length = std::min(kd_, n_ - 1 - j);
    wait_for(j, j + length);
    e_[j] = reflect(j, j + 1, length, w, [&](const T* v, T tau) { keep(0, length, v, tau); });
    d_[j] = std::real(at(j, j));
    own.publish(j + 1);
    for (index_t column = j + 1, position = 1; column + kd_ < n_; column += kd_, ++position) {
      const index_t head = column + kd_, rows = std::min(kd_, n_ - head);
      wait_for(j, head + rows - 1);
      const real_of<T> edge = reflect(column, head, rows, w, [&](const T* v, T tau) {
        keep(position, rows, v, tau);
        update_beside(column + 1, head, rows, v, tau, w);
      });
      at(head, column) = edge;
      std::fill_n(&at(head, column) + 1, rows - 1, T{});
      own.publish(head);
    }
    own.publish(n_);
  }

  // What no sweep reaches.
  void finish() const { d_[n_ - 1] = std::real(at(n_ - 1, n_ - 1)); }

 private:
  // Dense blocks of the matrix have one row less between their columns.
  T& at(index_t i, index_t j) const { return a_[i + j * lda_]; }

  // Each sweep publishes the first column that it will still touch.
  void wait_for(index_t j, index_t last_column) const { reached_[j].wait_for(last_column + 1); }

  // Removes what the column has below `head`, and changes the blocks from row `head` on, down the diagonal. Returns the element
  // that is left.
  template <class Also>
  real_of<T> reflect(index_t column, index_t head, index_t rows, T* w, const Also& also) const {
    const index_t one = 1;
    T* const v = &at(head, column);
    T tau;
    core::larfg(&rows, v, v + (rows > 1 ? 1 : 0), &one, &tau);
    const real_of<T> left = std::real(*v);
    *v = T{1};
    also(v, tau);
    if (tau != T{}) {
      update_diagonal(head, rows, v, tau, w);
      update_below(head, rows, v, tau, w);
    }
    return left;
  }

  // D := H^H D H, with H = I - tau v v^H.
  void update_diagonal(index_t head, index_t rows, const T* v, T tau, T* w) const {
    const T one = 1, zero = 0, minus_one = -1;
    const index_t unit = 1;
    hemv_nb("L", &rows, &rows, &one, &at(head, head), &lda_, v, &unit, &zero, w, &unit);
    T product{};
    for (index_t i = 0; i < rows; ++i) product += conjugate(w[i]) * v[i];
    const T factor = real_of<T>(-0.5) * conjugate(tau) * product;
    for (index_t i = 0; i < rows; ++i) w[i] = tau * (w[i] + factor * v[i]);
    her2_nb("L", &rows, &rows, &minus_one, v, &unit, w, &unit, &at(head, head), &lda_);
  }

  // B := B H for the rows below the diagonal block.
  void update_below(index_t head, index_t columns, const T* v, T tau, T* w) const {
    const index_t first = head + columns, rows = std::min(kd_, n_ - first), unit = 1;
    if (rows <= 0) return;
    const T one = 1, zero = 0, factor = -tau;
    T* const block = &at(first, head);
    xgemv("N", &rows, &columns, &one, block, &lda_, v, &unit, &zero, w, &unit);
    xgerc(&rows, &columns, &factor, w, &unit, v, &unit, block, &lda_);
  }

  // G := H^H G for the columns between the reflector's own and the diagonal block.
  void update_beside(index_t column, index_t head, index_t rows, const T* v, T tau, T* w) const {
    const index_t columns = head - column, unit = 1;
    if (columns == 0 || tau == T{}) return;
    const T one = 1, zero = 0, factor = -conjugate(tau);
    T* const block = &at(head, column);
    xgemv("C", &rows, &columns, &one, block, &lda_, v, &unit, &zero, w, &unit);
    xgerc(&rows, &columns, &factor, v, &unit, w, &unit, block, &lda_);
  }

  const index_t n_, kd_;
  T* const a_;
  const index_t lda_;
  real_of<T>*const d_, *const e_;
  const work_array<progress_word> reached_;
};

// Threads for sweeps over a band without the transformation. Few fit behind each other in a short band.
inline int threads_for_sweeps(int threads, index_t n, index_t kd) {
  if (nuq_core_least_share > 0 && n < 160 + 12 * kd) return 1;
  return paying_threads_that_meet(threads, 6 * static_cast<double>(n) * static_cast<double>(n) * static_cast<double>(kd), 0);
}

// A lower triangle with at most one diagonal below the main one has its tridiagonal form already, up to the phases of complex
// elements. phase(column, factor) gets what they do to Q.
template <class T, class Phase>
void copy_tridiagonal(index_t n, index_t kd, const T* ab, index_t ldab, real_of<T>* d, real_of<T>* e, const Phase& phase) {
  T turned = 1;
  for (index_t j = 0; j < n; ++j) {
    d[j] = std::real(ab[j * ldab]);
    if (j + 1 == n) break;
    const T below = kd == 0 ? T{} : ab[1 + j * ldab];
    if constexpr (is_complex<T>) {
      e[j] = std::abs(below);
      if (e[j] > 0) turned *= below / e[j];
      phase(j + 1, turned);
    } else {
      e[j] = below;
    }
  }
}

}  // namespace nuq
