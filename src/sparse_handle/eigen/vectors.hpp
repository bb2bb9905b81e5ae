#pragma once

#include <cmath>
#include <limits>

#include "blas/drivers.hpp"
#include "blas/split.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

// What the eigensolvers do with vectors and blocks of them.
namespace nuq {

inline constexpr index_t unit = 1;

template <class T>
T dot(index_t n, const T* x, const T* y) {
  return driver::dot(&n, x, &unit, y, &unit);
}
template <class T>
double norm_of(index_t n, const T* x) {
  // Squares that are usual numbers are added in a fraction of the time.
  const T squares = dot(n, x, x);
  constexpr T least = std::numeric_limits<T>::min() / std::numeric_limits<T>::epsilon();
  if (squares >= least && squares <= std::numeric_limits<T>::max()) return std::sqrt(static_cast<double>(squares));
  return static_cast<double>(driver::nrm2(&n, x, &unit));
}
// y := y + alpha x
template <class T>
void add(index_t n, T alpha, const T* x, T* y) {
  driver::axpy(&n, &alpha, x, &unit, y, &unit);
}

// body(i) for each element, on threads if that pays. `arrays` of them are read or written.
template <class T, class Body>
void each_element(index_t n, int arrays, const Body& body) {
  const double bytes = static_cast<double>(sizeof(T)) * arrays * static_cast<double>(n);
  run_team(paying_threads(nuq_serv_get_max_threads(), 0, bytes), [&](int rank, int size) {
    const range part = split::balanced(n, size, rank);
    for (index_t i = part.start; i < part.end(); ++i) body(i);
  });
}

// y := x / divisor, and x itself where there is nothing to divide by.
template <class T>
void divide(index_t n, const T* x, T divisor, T* y) {
  if (divisor == T{}) divisor = T{1};
  const T inverse = 1 / divisor;
  if (std::isnormal(inverse)) return each_element<T>(n, 2, [=](index_t i) { y[i] = x[i] * inverse; });
  each_element<T>(n, 2, [=](index_t i) { y[i] = x[i] / divisor; });
}

// C := op(A) B, or with the first columns of A alone.
template <class T>
void multiply(const char* operation, index_t m, index_t n, index_t k, const T* a, index_t lda, const T* b, index_t ldb, T* c,
              index_t ldc) {
  const T one{1}, zero{};
  driver::gemm(operation, "N", &m, &n, &k, &one, a, &lda, b, &ldb, &zero, c, &ldc);
}

// Takes the projections on an orthonormal basis out of w, and tells them.
template <class T>
void project(index_t n, index_t columns, const T* basis, T* w, T* projections) {
  // One thread finds a few columns still in its cache when they are needed again. Several threads have caches for more of them.
  constexpr index_t cache = 1 << 19;
  const index_t few = std::max<index_t>(cache / (n * static_cast<index_t>(sizeof(T))), 4);
  const index_t at_once = nuq_serv_get_max_threads() > 1 ? columns : few;
  const T one{1}, zero{}, minus{-1};
  for (index_t first = 0; first < columns; first += at_once) {
    const index_t count = std::min(at_once, columns - first), place = first * n;
    driver::gemv("T", &n, &count, &one, basis + place, &n, w, &unit, &zero, projections + first, &unit);
    driver::gemv("N", &n, &count, &minus, basis + place, &n, projections + first, &unit, &one, w, &unit);
  }
}

// A caller's array, or where he gives none, one that ends with the call.
template <class T>
class given_array {
 public:
  given_array(T* given, index_t count) : own_(given ? nullptr : make_work<T>(count)), data_(given ? given : own_.get()) {}
  T* get() const { return data_; }  // null if memory is short

 private:
  work_array<T> own_;
  T* data_;
};

// The same numbers in every run. The generator's distributions: 2 is uniform in (-1, 1), 3 normal.
struct random_numbers {
  index_t seed[4];
  template <class T>
  void fill(index_t distribution, index_t n, T* x) {
    core::larnv(&distribution, seed, &n, x);
  }
};

}  // namespace nuq
