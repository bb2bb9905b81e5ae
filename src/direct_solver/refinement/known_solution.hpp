#pragma once

#include "direct_solver/refinement/units.hpp"

namespace nuq::solver {

// A solve should bring it back, at least the first half of its digits if nothing else is said.
template <class T>
class known_solution {
 public:
  // Its rows from `first` on, whose units these are.
  known_solution(const system_units<real_of<T>>& units, std::int64_t first, std::int64_t count)
      : count_(count), numbers_(make_work<T>(count)) {
    for (std::int64_t i = 0; numbers_ && i < count; ++i) {
      const double turns = 0.618033988749895 * static_cast<double>(first + i);
      const double digits = 1 + turns - static_cast<double>(static_cast<std::int64_t>(turns));  // errors of few may cancel
      numbers_[i] = static_cast<real_of<T>>(units.of_unknown(i) * digits);
    }
  }

  bool has_memory() const { return numbers_ || count_ == 0; }
  const T* numbers() const { return numbers_.get(); }
  bool is_near(const T* x, real_of<T> most = std::sqrt(std::numeric_limits<real_of<T>>::epsilon())) const {
    for (std::int64_t i = 0; i < count_; ++i)
      if (!(abs1(x[i] - numbers_[i]) <= most * abs1(numbers_[i]))) return false;
    return true;
  }

 private:
  std::int64_t count_;
  work_array<T> numbers_;
};

}  // namespace nuq::solver
