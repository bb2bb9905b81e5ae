// From the moments of a spectrum to the number of eigenvalues in a window that is a quarter turn wide, in the angle whose
// cosine the mapped eigenvalue is. One Fourier transform tells the numbers for 4 * degree places of the window. Its real parts
// matter.

#include <nuq/fft.h>

#include <numbers>

#include "sparse_handle/eigen/routines.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {
namespace {

constexpr double pi = std::numbers::pi;

template <class T, class I>
I expand_window(I degree, const T* moments, std::complex<T>* coefficients, I damping, const char* which) {
  coefficients[0] = {moments[0] / 2, T{}};
  if (*which == 'L' || *which == 'S') {
    const bool largest = *which == 'L';
    for (index_t k = 1; k < degree; ++k) {
      const double scale = 2 / (pi * static_cast<double>(k)), quarter = pi / 2 * static_cast<double>(k);
      const double real = std::sin(quarter) * (largest ? scale : -scale);
      const double imaginary = (largest ? std::cos(quarter) - 1 : std::cos(2 * quarter) - std::cos(quarter)) * scale;
      coefficients[k] = {moments[k] * static_cast<T>(real), moments[k] * static_cast<T>(imaginary)};
    }
  }
  if (damping != 1) return 0;
  // The factors that keep a truncated series from overshooting, after Jackson.
  const double count = static_cast<double>(degree) + 2, angle = pi / count;
  for (index_t k = 0; k < degree; ++k) {
    const double turn = static_cast<double>(k) * angle, rest = 1 - static_cast<double>(k) / count;
    const double factor = std::sin(turn) / std::tan(angle) / count + std::cos(turn) * rest;
    coefficients[k] *= static_cast<T>(factor);
  }
  return 0;
}

constexpr int failed = -6;

template <class T, class I>
I count_in_windows(const std::complex<T>* coefficients, std::complex<T>* counts, I degree, const char* which) {
  if (*which != 'L' && *which != 'S') return failed;
  const index_t length = 4 * static_cast<index_t>(degree);
  std::copy_n(coefficients, degree, counts);
  std::fill(counts + degree, counts + length, std::complex<T>{});
  nuq_dft_handle transform = nullptr;
  const auto create = sizeof(T) == 8 ? DftCreateDescriptor_d_1d : DftCreateDescriptor_s_1d;
  const bool done = create(&transform, NUQ_DFT_COMPLEX, length) == 0 && DftCommitDescriptor(transform) == 0 &&
                    (*which == 'L' ? DftComputeForward(transform, counts) : DftComputeBackward(transform, counts)) == 0;
  if (transform) DftFreeDescriptor(&transform);
  return done ? 0 : failed;
}

// The moments themselves, from the polynomials of a small matrix. Entries stand on either side of the diagonal, or on both.
template <class T, class I>
I find_exact_moments(I, I n, I degree, const I* rows, const I* columns, const T* values, T* moments, T center, T half_width) {
  const index_t order = n, elements = order * order;
  const auto x = make_work<T>(elements), product = make_work<T>(elements);
  auto older = make_work<T>(elements), newer = make_work<T>(elements);
  if (!x || !product || !older || !newer) return -1;
  std::fill_n(x.get(), elements, T{});
  for (index_t i = 0; i < order; ++i) {
    for (index_t e = rows[i] - 1; e < rows[i + 1] - 1; ++e) {
      const index_t j = columns[e] - 1;
      x[i + j * order] = x[j + i * order] = values[e] / half_width;
    }
  }
  std::fill_n(older.get(), elements, T{});
  for (index_t i = 0; i < elements; i += order + 1) {
    x[i] -= center / half_width;
    older[i] = T{1};
  }
  std::copy_n(x.get(), elements, newer.get());
  const auto trace = [&](const T* matrix) {
    T sum{};
    for (index_t i = 0; i < elements; i += order + 1) sum += matrix[i];
    return sum;
  };
  if (degree > 0) moments[0] = static_cast<T>(order);
  if (degree > 1) moments[1] = trace(newer.get());
  for (index_t k = 2; k < degree; ++k) {
    multiply("N", order, order, order, x.get(), order, newer.get(), order, product.get(), order);
    each_element<T>(elements, 3, [&](index_t i) { older[i] = 2 * product[i] - older[i]; });
    std::swap(older, newer);
    moments[k] = trace(newer.get());
  }
  return 0;
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(cheb_exp_coeff, expand_window)
NUQ_EIGEN_EXPORT(fft, count_in_windows)
NUQ_EIGEN_EXPORT(cheb_pol_ev_exact, find_exact_moments)
