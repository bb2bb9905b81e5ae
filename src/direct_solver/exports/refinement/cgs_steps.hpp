#pragma once

#include "direct_solver/refinement/sums.hpp"

// The steps of conjugate gradients squared, for several right-hand sides that don't depend on each other. An iteration consists
// of next_direction, v = M^-1 A p, correct, and r -= M^-1 A v. A column whose residual is 0 has its solution, and is left alone
// from then on: its scalars would become 0/0.
namespace nuq::solver::cgs {

// Why an iteration can't go on.
enum breakdown : int { none, growing_rho, no_beta, no_sigma, no_alpha };

template <class T>
struct scalars {
  T rho, old_rho, beta, alpha, last_beta, last_alpha, sigma;
};

// Quotients and sizes of complex numbers can leave the range of their type on the way.
template <class T>
struct wider {
  using type = T;
};
template <>
struct wider<cfloat> {
  using type = cdouble;
};
template <>
struct wider<cdouble> {
  using type = std::complex<long double>;
};
template <class T>
T quotient(T a, T b) {
  using wide = typename wider<T>::type;
  if constexpr (is_complex<T>) {
    return static_cast<T>(wide(a) * std::conj(wide(b)) / std::norm(wide(b)));
  } else {
    return a / b;
  }
}
template <class T>
auto size(T a) {
  return std::abs(typename wider<T>::type(a));
}

template <class T>
struct iteration {
  std::int64_t n, columns;
  const T* r;
  T *x, *q, *p, *v;
  const T* shadow;  // any vectors that don't change
  scalars<T>* of_column;
  int threads;

  void start() const {
    std::fill_n(q, n * columns, T(0));
    std::fill_n(p, n * columns, T(0));
    for (std::int64_t c = 0; c < columns; ++c) of_column[c].old_rho = T(1);
  }

  // `number` counts from 1. The first one has nothing to be tested against.
  breakdown next_direction(std::int64_t number) const {
    for (std::int64_t c = 0; c < columns; ++c) of_column[c].rho = scalar_product(threads, n, r + c * n, shadow + c * n);
    if (number == 1) {
      std::copy_n(r, n * columns, p);
      for (std::int64_t c = 0; c < columns; ++c) of_column[c].beta = of_column[c].rho;
      return none;
    }
    for (std::int64_t c = 0; c < columns; ++c) {
      scalars<T>& s = of_column[c];
      T* const to = p + c * n;
      if (is_solved(c)) {
        s.beta = T(0);
        std::fill_n(to, n, T(0));
        continue;
      }
      if (size(s.old_rho) * 1e15 < size(s.rho)) return growing_rho;
      s.beta = quotient(s.rho, s.old_rho);
      if (size(s.beta) < 1e-45) return no_beta;
      const T *const from = r + c * n, *const other = q + c * n, beta = s.beta;
      each_element(threads, n, 4 * sizeof(T),
                   [&](std::int64_t i) { to[i] = from[i] + beta * (T(2) * other[i] + beta * to[i]); });
    }
    return none;
  }

  // Leaves in v what x gains.
  breakdown correct(std::int64_t number) const {
    for (std::int64_t c = 0; c < columns; ++c) {
      scalars<T>& s = of_column[c];
      T *const image = v + c * n, *const solution = x + c * n, *const other = q + c * n;
      const T* const residual = r + c * n;
      s.sigma = scalar_product(threads, n, image, shadow + c * n);
      if (is_solved(c)) {
        std::fill_n(image, n, T(0));
        continue;
      }
      if (number > 1 && size(s.sigma) * 1e15 < size(s.rho)) return no_sigma;
      s.alpha = quotient(s.rho, s.sigma);
      if (number > 1 && size(s.alpha) < 1e-10) return no_alpha;
      s.old_rho = s.rho;
      const T alpha = s.alpha, beta = s.beta;
      each_element(threads, n, 7 * sizeof(T), [&](std::int64_t i) {
        const T u = residual[i] + beta * other[i], step = alpha * image[i];
        image[i] = alpha * (T(2) * u - step);
        other[i] = u - step;
        solution[i] += image[i];
      });
      s.last_beta = beta;
      s.last_alpha = alpha;
    }
    return none;
  }

 private:
  bool is_solved(std::int64_t column) const {
    const T* const residual = r + column * n;
    return of_column[column].rho == T(0) && std::all_of(residual, residual + n, [](const T& value) { return value == T(0); });
  }
};

}  // namespace nuq::solver::cgs
