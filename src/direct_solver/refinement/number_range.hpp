#pragma once

#include <cmath>

#include "direct_solver/refinement/wide.hpp"
#include "platform/core/solver/records.hpp"

namespace nuq::solver {

template <class T>
void multiply_by_power(int threads, std::int64_t n, T* column, int power) {
  const real_of<T> factor = std::ldexp(real_of<T>(1), power);
  each_element(threads, n, 2 * sizeof(T), [&](std::int64_t i) { column[i] *= factor; });
}

// Near the ends of the range numbers lose digits or overflow, and residuals show that. So columns with such a b are corrected
// where b is as far above 1 as x is below it, or the other way round, and go back in the end.
template <class T>
class columns_near_one {
 public:
  columns_near_one(std::int64_t n, std::int64_t columns, const summing_team& team) : n_(n), columns_(columns), team_(team) {}

  // Moves a column if that helps; `b` becomes a copy then. False: no memory.
  bool move(std::int64_t c, const T*& b, double size_of_b, T* x) {
    if (size_of_b == 0 || !std::isfinite(size_of_b) || std::abs(std::ilogb(size_of_b)) <= 300) return true;
    if (!b_) {
      b_ = make_work<T>(n_ * columns_);
      power_ = make_work<int>(columns_);
      if (!team_.all_have(b_ && power_)) return false;
      std::copy_n(b, n_ * columns_, b_.get());
      std::fill_n(power_.get(), columns_, 0);
      b = b_.get();
    }
    double size_of_x = norm(team_, n_, x + c * n_);
    if (!std::isfinite(size_of_x)) {  // a solve from 0 may overflow no more
      std::fill_n(x + c * n_, n_, T(0));
      size_of_x = size_of_b;
    }
    const double sizes = std::ilogb(size_of_b) + std::ilogb(std::max(size_of_x, std::numeric_limits<double>::denorm_min()));
    power_[c] = static_cast<int>(std::clamp(-sizes / 2, -1000.0, 1000.0));
    multiply_by_power(team_.threads, n_, x + c * n_, power_[c]);
    multiply_by_power(team_.threads, n_, b_.get() + c * n_, power_[c]);
    return true;
  }
  void move_back(T* x) const {
    for (std::int64_t c = 0; power_ && c < columns_; ++c) multiply_by_power(team_.threads, n_, x + c * n_, -power_[c]);
  }

 private:
  std::int64_t n_, columns_;
  const summing_team& team_;
  work_array<T> b_;
  work_array<int> power_;  // of 2, by which b and x are larger than the caller's
};

// A solve for wide vectors, by one in the precision of the system. `narrow` is room for a vector of that.
template <class T, class Solve>
struct wide_solve {
  using number = wide<T>;

  std::int64_t n, columns;
  const summing_team& team;
  const Solve& solve;
  T* narrow;

  int operator()(const number* r, number* d) const {
    if constexpr (is_wide<T>) {
      return solve(r, d);
    } else {
      // Single precision has no digits near 0: unknowns with a penalty come to that first. So the columns of r get this power
      // of 2.
      constexpr int length = 60;
      const work_array<int> power = make_work<int>(columns);
      if (!team.all_have(power != nullptr)) return status::out_of_memory;
      for (std::int64_t c = 0; c < columns; ++c) {
        const double size = norm(team, n, r + c * n);
        const bool counts = size != 0 && std::isfinite(size);
        power[c] = counts ? std::clamp(length - std::ilogb(size), -1000, 1000) : 0;
        const double factor = counts ? std::ldexp(1.0, power[c]) : 0;
        each_element(team.threads, n, sizeof(number) + sizeof(T),
                     [&](std::int64_t i) { narrow[c * n + i] = counts ? static_cast<T>(r[c * n + i] * factor) : T(0); });
      }
      const int error = solve(narrow, narrow);
      if (error != status::done) return error;
      convert(team.threads, n * columns, narrow, d);
      for (std::int64_t c = 0; c < columns; ++c) multiply_by_power(team.threads, n, d + c * n, -power[c]);
      return error;
    }
  }
};

}  // namespace nuq::solver
