// An interval at one end of the spectrum that holds about as many eigenvalues as are wanted, in parts of equal numbers, all by
// estimates.

#include "sparse_handle/eigen/count.hpp"

namespace nuq {
namespace {

// Moments per estimate and random vectors per product; both set the size of the work arrays in
// partition.
constexpr int degree_of_partition = 512, random_vectors = 50;

// Parts follow each other upwards. The expansion counts from the wanted end.
template <class T, class I>
I subdivide(const char* which, const std::complex<T>* coefficients, I target, I parts, I degree, T* lowers, T* uppers, T center,
            T half_width) {
  if (*which != 'L' && *which != 'S') return -1;
  const bool largest = *which == 'L';
  // The division drops a remainder, which the topmost part takes: 10 eigenvalues in 3 parts give a
  // step of 3 and counts of 7 and 4 for L, 3 and 6 for S, so the parts hold 3, 3 and 4 from below.
  const I step = target / parts;
  const T top = uppers[parts - 1];
  for (I part = 0; part + 1 < parts; ++part) {
    const I count = largest ? target - (part + 1) * step : (part + 1) * step;
    // Each cut is searched only above the one before it, so the parts can't overlap. lowers[0] and
    // uppers[parts - 1] must be set before the call.
    const T last = lowers[part];
    T point;
    if (const I error = eigen_routines<T, I>::bisection(degree, coefficients, count, &point, center, half_width,
                                                        largest ? top : last, largest ? last : top)) {
      return error;
    }
    lowers[part + 1] = uppers[part] = point;
  }
  return 0;
}

// Bounds the spectrum, estimates moments on its wanted end, lets find_point set the inner edge and
// leaves the cuts between to subdivide.
template <class T, class I>
I partition(const char* which, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, I rows, I columns, I k, I parts,
            T* lowers, T* uppers, T* lower, T* upper, I of_gram_matrix) {
  using routines = eigen_routines<T, I>;
  if (*which != 'L' && *which != 'S') return -1;
  // Of both Gram matrices the smaller one.
  const I n = of_gram_matrix == 1 ? std::min(rows, columns) : rows, other_size = std::max(rows, columns);
  // A tenth more than wanted, as estimates may fall short: k = 100 aims at 110, k = 5 stays at 5,
  // and never more than there are.
  const I target = std::min<I>(k + k / 10, n);
  const index_t elements = static_cast<index_t>(n) * random_vectors;
  const auto even = make_work<T>(elements), odd = make_work<T>(elements), moments = make_work<T>(degree_of_partition);
  if (!even || !odd || !moments) return -1;
  T least, greatest;
  if (const int status = routines::estimate_eig_interval(a, of_a, rows, columns, of_gram_matrix, &least, &greatest)) {
    return status;
  }
  if (of_gram_matrix == 1) least = T{};  // a bound that always holds, which an estimate is not
  const auto end = wanted_end<T>::around(which, least, greatest, 1.001);
  lowers[0] = *lower = end.lower;
  uppers[parts - 1] = *upper = end.upper;
  I known = 0;
  // The coefficients made from these moments go to subdivide with the same centre and half width.
  if (const I error = routines::cheb_pol_ev(random_vectors, n, other_size, degree_of_partition, &known, a, of_a, moments.get(),
                                            even.get(), odd.get(), of_gram_matrix, end.center(), end.half_width())) {
    return error;
  }
  work_array<std::complex<T>> coefficients;
  index_t place = -1;
  T* const inner = *which == 'L' ? &lowers[0] : &uppers[parts - 1];
  if (const I error = find_point<T, I>(end, degree_of_partition, moments.get(), target, coefficients, place, inner))
    return error;
  // If all are wanted, no estimated point may cut some off.
  if (target == n) *inner = *which == 'L' ? end.lower : end.upper;
  if (parts <= 1) return 0;
  return routines::subdivide(which, coefficients.get(), target, parts, degree_of_partition, lowers, uppers, end.center(),
                             end.half_width());
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(subdivide, subdivide)
NUQ_EIGEN_EXPORT(interval_partition, partition)
