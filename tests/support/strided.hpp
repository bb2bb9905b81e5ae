#pragma once

#include <algorithm>
#include <cstdlib>
#include <ostream>

#include "support/numbers.hpp"

namespace nuq::test {

// A vector with an increment, as the BLAS sees it, and guard elements in the gaps and around it. Two are equal when the
// guards are too, so that a comparison shows what was written where it shouldn't have been.
template <class T>
class strided {
 public:
  strided(index_t n, index_t inc, std::vector<T> values) : n_(n), inc_(inc) {
    const index_t step = std::abs(inc);
    storage_.assign(2 * margin + (n > 0 ? (n - 1) * step : 0) + 1, T(77));
    for (index_t i = 0; i < n; ++i) (*this)[i] = values[i];
  }
  strided(index_t n, index_t inc, unsigned seed) : strided(n, inc, whole_numbers<T>(n, seed)) {}

  T* data() { return storage_.data() + margin; }
  const index_t* n() const { return &n_; }
  const index_t* inc() const { return &inc_; }
  // The i-th element in the routine's order.
  T& operator[](index_t i) { return data()[(inc_ < 0 ? i - (n_ - 1) : i) * inc_]; }

  friend bool operator==(const strided&, const strided&) = default;
  friend std::ostream& operator<<(std::ostream& out, const strided& v) { return out << v.n_ << " elements, step " << v.inc_; }

 private:
  static constexpr index_t margin = 3;
  index_t n_, inc_;
  std::vector<T> storage_;
};

}  // namespace nuq::test
