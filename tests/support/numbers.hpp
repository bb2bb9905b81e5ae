#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <cstdint>
#include <random>
#include <type_traits>
#include <vector>

#include "blas/scalar.hpp"

// Test data: small whole numbers, with which sums and products are exact in every type, or random fractions.
namespace nuq::test {

using all_types = testing::Types<float, double, cfloat, cdouble>;
using real_types = testing::Types<float, double>;

template <class T>
T make_value(double re, double im) {
  if constexpr (is_complex<T>)
    return T(static_cast<real_of<T>>(re), static_cast<real_of<T>>(im));
  else
    return static_cast<T>(re);
}

template <class T>
std::vector<T> whole_numbers(std::int64_t count, unsigned seed, int largest = 4) {
  std::mt19937 engine(seed);
  std::uniform_int_distribution<int> number(-largest, largest);
  std::vector<T> values(count);
  for (T& value : values) {
    const double re = number(engine);
    value = make_value<T>(re, number(engine));
  }
  return values;
}

template <class T>
std::vector<T> fractions(std::int64_t count, unsigned seed) {
  std::mt19937 engine(seed);
  std::uniform_real_distribution<double> number(-1, 1);
  std::vector<T> values(count);
  for (T& value : values) {
    const double re = number(engine);
    value = make_value<T>(re, number(engine));
  }
  return values;
}

// What isn't a number is larger than any, so that a result which isn't one fails a test.
template <class R>
R larger(R most, std::type_identity_t<R> error) {
  return std::isnan(most) || most > error ? most : error;
}

}  // namespace nuq::test
