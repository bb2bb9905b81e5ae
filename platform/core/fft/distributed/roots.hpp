/*
 * Provides the complex roots of unity that stand between the steps of a long transform, without a
 * table of the whole length. `make` fills two short tables, and `powers` multiplies their entries
 * into a row of evenly spaced roots. None is derived from the one before, so rounding errors don't
 * grow along the row.
 */
#pragma once

#include <cmath>
#include <complex>
#include <cstdint>

#include "blas/times.hpp"
#include "threading/work_array.hpp"

namespace nuq::fft {

// exp(-2 pi i k / n) for all k, as products of two from tables of about sqrt(n).
template <class R>
class roots {
  using T = std::complex<R>;

 public:
  bool make(std::uint64_t n) {
    n_ = n;
    while ((std::uint64_t{1} << 2 * shift_) < n) ++shift_;
    // For n = 1000 the shift is 5, as 4^5 = 1024, and both tables have 32 entries. Root 999 is
    // coarse 31 times fine 7, since 31·32 + 7 = 999.
    const std::uint64_t fine = std::uint64_t{1} << shift_, coarse = (n >> shift_) + 1;
    fine_ = make_work<T>(static_cast<std::int64_t>(fine));
    coarse_ = make_work<T>(static_cast<std::int64_t>(coarse));
    if (!fine_ || !coarse_) return false;
    for (std::uint64_t k = 0; k < fine; ++k) fine_[k] = exactly(k);
    for (std::uint64_t k = 0; k < coarse; ++k) coarse_[k] = exactly(k << shift_);
    return true;
  }

  // The roots of 0, step, 2·step, ..., conjugated for backward transforms.
  void powers(std::uint64_t step, std::uint64_t count, bool backward, T* result) const {
    constexpr std::uint64_t group = 16;
    step %= n_;
    T first[group];
    for (std::uint64_t j = 0, k = 0; j < group; ++j, k = (k + step) % n_) first[j] = at(k, backward);
    // With n = 100 and step 7 this is 112 % 100 = 12. Result 18 is then root 12 times root 2·7,
    // which is root 26, as 18·7 = 126.
    const std::uint64_t stride = group * step % n_;
    for (std::uint64_t start = 0, k = 0; start < count; start += group, k = (k + stride) % n_) {
      const T base = at(k, backward);
      const std::uint64_t length = count - start < group ? count - start : group;
      for (std::uint64_t j = 0; j < length; ++j) result[start + j] = times(base, first[j]);
    }
  }

 private:
  T exactly(std::uint64_t k) const {
    const long double angle = -2 * 3.141592653589793238462643383279502884L * static_cast<long double>(k) / n_;
    return {static_cast<R>(std::cos(angle)), static_cast<R>(std::sin(angle))};
  }
  T at(std::uint64_t k, bool backward) const {
    const T root = times(coarse_[k >> shift_], fine_[k & ((std::uint64_t{1} << shift_) - 1)]);
    return backward ? std::conj(root) : root;
  }

  std::uint64_t n_ = 1;
  int shift_ = 0;
  work_array<T> fine_, coarse_;
};

}  // namespace nuq::fft
