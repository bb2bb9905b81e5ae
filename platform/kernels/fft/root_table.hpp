#pragma once

#include <type_traits>
#include <vector>

#include "platform/kernels/fft/root_of_unity.hpp"

namespace nuq::fft {

// A root in two parts: rounded, and what rounding took away.
template <class R>
struct root_parts {
  std::complex<R> rounded, rest;
};

// Many roots of unity: c·f = c + c (f - 1), where c comes from one table of about sqrt(length) and f, which is nearly 1, from
// another. With c in two parts the result is as good as a rounded one, and takes a hundredth of the time. Positions are below
// the length.
class root_table {
  using complex = std::complex<double>;
  using wide = std::complex<long double>;

 public:
  explicit root_table(index_t length) : length_(length) {
    while (index_t{1} << 2 * shift_ < length) ++shift_;
    for (index_t k = 0; k < index_t{1} << shift_; ++k) fine_.emplace_back(root_of_unity(k, length) - wide(1));
    for (index_t k = 0; k < length; k += index_t{1} << shift_) {
      const wide root = root_of_unity(k, length);
      const complex rounded(root);
      coarse_.push_back({rounded, complex(root - wide(rounded))});
    }
  }

  index_t length() const { return length_; }

  template <class R>
  std::complex<R> at(index_t position) const {
    const complex c = coarse_[position >> shift_].rounded, rest = rest_at(position);
    return {static_cast<R>(c.real() + rest.real()), static_cast<R>(c.imag() + rest.imag())};
  }
  template <class R>
  root_parts<R> parts_at(index_t position) const {
    const complex c = coarse_[position >> shift_].rounded, rest = rest_at(position);
    const complex sum = c + rest;
    const std::complex<R> rounded(static_cast<R>(sum.real()), static_cast<R>(sum.imag()));
    const complex left = std::is_same_v<R, double> ? (c - sum) + rest : sum - complex(rounded);
    return {rounded, {static_cast<R>(left.real()), static_cast<R>(left.imag())}};
  }

 private:
  complex rest_at(index_t position) const {
    const auto& [c, rest] = coarse_[position >> shift_];
    const complex f = fine_[position & ((index_t{1} << shift_) - 1)];
    return {rest.real() + (c.real() * f.real() - c.imag() * f.imag()),
            rest.imag() + (c.real() * f.imag() + c.imag() * f.real())};
  }

  index_t length_;
  int shift_ = 0;
  std::vector<complex> fine_;
  std::vector<root_parts<double>> coarse_;
};

}  // namespace nuq::fft
