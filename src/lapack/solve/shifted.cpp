#include <atomic>

#include "blas/magnitude.hpp"
#include "blas/shared_kernels.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/lapack/routines.hpp"

// Many upper triangular systems that share one matrix and differ in their shifts, as the eigenvectors of that matrix need.
// Each is solved with care: whenever the next step might overflow, the solution so far and the scale of its system shrink.
namespace nuq {
namespace {

using ints = const index_t*;
constexpr index_t one = 1;

template <class R>
struct limits {
  R precision, smallest, largest;  // numbers between the last two can be divided by each other
};
template <class R>
limits<R> machine_limits() {
  R small, precision;
  if constexpr (sizeof(R) == sizeof(float)) {
    small = nuq_lapack_slamch("s", 1), precision = nuq_lapack_slamch("p", 1);
  } else {
    small = nuq_lapack_dlamch("s", 1), precision = nuq_lapack_dlamch("p", 1);
  }
  R large = 1 / small;
  core::labad(&small, &large);
  return {precision, small / precision, precision / small};
}

template <class T>
struct shifted_problem {
  using real = real_of<T>;
  const T* a;
  index_t lda;
  const real* cnorm;
  real smin, tscal;
  limits<real> limit;
};

// One system: the triangle that begins at `a`, its right-hand side x and its shift.
template <class T>
class shifted_system {
  using real = real_of<T>;

 public:
  // cnorm(j) bounds column j of the triangle above its diagonal.
  shifted_system(const shifted_problem<T>& problem, const T* a, index_t order, T* x, T shift)
      : p_(problem),
        a_(a),
        order_(order),
        x_(x),
        shift_(shift),
        smin_(std::max(problem.smin, p_.limit.precision * abs1(shift))) {
    for (index_t i = 0; i < order; ++i) largest_ = std::max(largest_, abs1(x[i]) / 2);
    if (largest_ > p_.limit.largest / 2) {
      scale_ = p_.limit.largest / 2 / largest_;
      xscal(&order_, &scale_, x_, &one);
      largest_ = p_.limit.largest;
    } else {
      largest_ *= 2;
    }
  }

  // (A - shift) x = scale * b, from the last row up.
  real solve() {
    for (index_t j = order_ - 1; j >= 0; --j) {
      real size = divide(j, diagonal(j) * p_.tscal, std::max<real>(p_.cnorm[j], 1));
      make_room_for(p_.cnorm[j], size);
      if (j == 0) break;
      const T factor = -(x_[j] * p_.tscal);
      xaxpy(&j, &factor, a_ + j * p_.lda, &one, x_, &one);
      largest_ = abs1(x_[xiamax(&j, x_, &one) - 1]);
    }
    return scale_;
  }

  // The conjugate transpose, from the first row down. cnorm may belong to the columns of the whole matrix or to those of this
  // triangle: the larger of the two bounds holds for both.
  real solve_adjoint(const real* whole_cnorm) {
    for (index_t j = 0; j < order_; ++j) {
      const T pivot = std::conj(diagonal(j)) * p_.tscal;
      const bool divided = divide_factor_first(j, pivot, std::max(p_.cnorm[j], whole_cnorm[j]));
      const T sum = product_above(j);
      if (!divided) {
        x_[j] -= sum;
        divide(j, pivot, 1);
      } else {
        x_[j] = core::ladiv(&x_[j], &pivot) - sum;
      }
      largest_ = std::max(largest_, abs1(x_[j]));
    }
    return scale_ / p_.tscal;
  }

 private:
  T diagonal(index_t j) const {
    const T shifted = a_[j + j * p_.lda] - shift_;
    return abs1(shifted) < smin_ ? T(smin_) : shifted;
  }

  void rescale(real by) {
    xscal(&order_, &by, x_, &one);
    scale_ *= by;
    largest_ *= by;
  }

  // x(j) /= pivot, after scaling down as far as needed, for a tiny pivot by `reserve` more. Returns the size of x(j).
  real divide(index_t j, T pivot, real reserve) {
    const real size = abs1(x_[j]), pivot_size = abs1(pivot);
    if (!(pivot_size > 0)) {  // singular: a vector of the null space
      std::fill_n(x_, order_, T{});
      x_[j] = 1;
      scale_ = largest_ = 0;
      return 1;
    }
    if (size > pivot_size * p_.limit.largest) {
      if (pivot_size <= p_.limit.smallest) {
        rescale(pivot_size * p_.limit.largest / size / reserve);
      } else if (pivot_size < 1) {
        rescale(1 / size);
      }
    }
    x_[j] = core::ladiv(&x_[j], &pivot);
    return abs1(x_[j]);
  }

  // The next update adds x(j) times a column to the rest of x.
  void make_room_for(real column, real size) {
    real by = 1;
    if (size > 1) {
      if (column > (p_.limit.largest - largest_) / size) by = real(0.5) / size;
    } else if (size * column > p_.limit.largest - largest_) {
      by = real(0.5);
    }
    if (by == 1) return;
    xscal(&order_, &by, x_, &one);
    scale_ *= by;
  }

  // When the product with what is above the diagonal might overflow, its factor takes the division by the pivot in advance.
  bool divide_factor_first(index_t j, T pivot, real column) {
    factor_ = T(p_.tscal);
    real by = 1 / std::max<real>(largest_, 1);
    if (column <= (p_.limit.largest - abs1(x_[j])) * by) return false;
    by /= 2;
    const real pivot_size = abs1(pivot);
    if (pivot_size > 1) {
      by = std::min<real>(1, by * pivot_size);
      factor_ = core::ladiv(&factor_, &pivot);
    }
    if (by < 1) rescale(by);
    return factor_ != T(p_.tscal);
  }

  T product_above(index_t j) const {
    T sum{};
    if (j == 0) return sum;
    const T* const column = a_ + j * p_.lda;
    if (factor_ == T(1)) {
      xdotc(&sum, &j, column, &one, x_, &one);
    } else {
      for (index_t i = 0; i < j; ++i) sum += std::conj(column[i]) * factor_ * x_[i];
    }
    return sum;
  }

  const shifted_problem<T>& p_;
  const T* const a_;
  const index_t order_;
  T* const x_;
  const T shift_;
  const real smin_;
  real scale_ = 1;
  real largest_ = 0;  // bound of x
  T factor_{};
};

template <class T>
void latrsm_uxny(const char* trans, ints n, ints k, const T* a, ints lda, T* x, ints ldx, real_of<T>* scale,
                 const real_of<T>* cnorm, const T* w, const real_of<T>* smin, const real_of<T>* tscal) {
  if (*n == 0 || *k <= 0) return;
  const bool plain = same_letter(trans, 'N');
  const shifted_problem<T> problem{a, *lda, cnorm, *smin, *tscal, machine_limits<real_of<T>>()};
  const auto solve = [&](index_t r) {
    const index_t order = std::max<index_t>(plain ? *n - *k + r + 1 : *n - r, 0);
    const index_t first = plain || order == 0 ? 0 : r;
    shifted_system<T> system(problem, a + first + first * *lda, order, x + first + r * *ldx, w[r]);
    scale[r] = plain ? system.solve() : system.solve_adjoint(cnorm + first);
  };

  // Whoever is free takes the largest system that is left.
  const double elements = 0.5 * static_cast<double>(*n) * *n * *k;
  const int threads =
      paying_threads(static_cast<int>(std::min<index_t>(nuq_serv_get_max_threads(), *k)), 8 * elements, elements * sizeof(T));
  std::atomic<index_t> next{0};
  run_region(threads, [&](int, int) {
    for (index_t i; (i = next.fetch_add(1, std::memory_order_relaxed)) < *k;) solve(plain ? *k - 1 - i : i);
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT_COMPLEX(latrsm_uxny)
