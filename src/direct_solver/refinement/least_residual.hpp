#pragma once

#include <memory>
#include <new>

#include "direct_solver/refinement/sums.hpp"
#include "platform/core/solver/records.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// Solves op(A) x = b with the factor of another matrix, some columns at a time. Each step finds a direction with the factor,
// and x becomes the combination of all directions that leaves the smallest residual: so this never diverges. Where the factor's
// matrix differs from A in rank r, r + 1 directions are enough but for rounding.
template <class T>
class least_residual {
 public:
  least_residual(std::int64_t n, std::int64_t columns, const summing_team& team) : n_(n), columns_(columns), team_(team) {}

  // Takes from x what r = op(A) x - b asks for, and keeps r up to date. `first` is the first direction, if it is known already.
  // multiply(x, y): y = op(A) x. solve(r, d): a status, and d near to the solution of op(A) d = r. is_done(column, size of its
  // r) ends a column. `steps` gets how many there were.
  template <class Multiply, class Solve, class IsDone>
  int run(T* x, T* r, const T* first, std::int64_t most_steps, const Multiply& multiply, const Solve& solve,
          const IsDone& is_done, std::int64_t& steps) const {
    const std::int64_t length = n_ * columns_;
    const std::unique_ptr<direction[]> all(new (std::nothrow) direction[most_steps]);
    const work_array<T> from = make_work<T>(length);
    const work_array<double> sizes = make_work<double>(columns_);
    if (!team_.all_have(all && from && sizes)) return status::out_of_memory;
    std::copy_n(r, length, from.get());
    for (std::int64_t c = 0; c < columns_; ++c) sizes[c] = norm(team_, n_, r + c * n_);
    for (steps = 0; steps < most_steps; ++steps) {
      bool all_done = true;
      for (std::int64_t c = 0; c < columns_; ++c) {
        if (sizes[c] != 0 && is_done(c, sizes[c])) sizes[c] = 0;
        if (sizes[c] == 0) std::fill_n(from.get() + c * n_, n_, T(0));
        all_done = all_done && sizes[c] == 0;
      }
      if (all_done) break;
      direction& next = all[steps];
      next.step = make_work<T>(length);
      next.image = make_work<T>(length);
      if (!team_.all_have(next.step && next.image)) break;  // x is as good as the directions so far
      if (steps == 0 && first != nullptr) {
        std::copy_n(first, length, next.step.get());
      } else if (const int error = solve(from.get(), next.step.get()); error != status::done) {
        return error;
      }
      // Where the other directions leave little of an image, most of its digits are lost with the rest. The second product
      // brings them back.
      bool lacks_digits = true;
      for (int round = 0; round < 2 && lacks_digits; ++round) {
        multiply(next.step.get(), next.image.get());
        lacks_digits = false;
        for (std::int64_t c = 0; c < columns_; ++c) {
          if (sizes[c] == 0) continue;
          const double kept = make_orthogonal(all.get(), steps, c);
          if (kept == 0) sizes[c] = 0;
          lacks_digits = lacks_digits || (kept != 0 && kept < 0.1);
        }
      }
      for (std::int64_t c = 0; c < columns_; ++c) {
        if (sizes[c] == 0) continue;
        T *const own_r = r + c * n_, *const image = next.image.get() + c * n_;
        const T share = scalar_product(team_, n_, own_r, image);
        add(-share, next.step.get() + c * n_, x + c * n_);
        add(-share, image, own_r);
        const double before = std::exchange(sizes[c], norm(team_, n_, own_r));
        // A residual that has hardly changed would lead to the same direction again; the last image leads to a new one.
        std::copy_n(sizes[c] < 0.9 * before ? own_r : image, n_, from.get() + c * n_);
      }
    }
    return status::done;
  }

 private:
  struct direction {
    work_array<T> step, image;  // image = op(A) step; those of one column are orthogonal and have length 1
  };

  void add(T factor, const T* from, T* to) const {
    each_element(team_.threads, n_, 3 * sizeof(T), [&](std::int64_t i) { to[i] += factor * from[i]; });
  }

  // What part of its image the others have left. 0: it leads nowhere that they don't.
  double make_orthogonal(direction* all, std::int64_t last, std::int64_t column) const {
    T *const step = all[last].step.get() + column * n_, *const image = all[last].image.get() + column * n_;
    const double whole = norm(team_, n_, image);
    for (std::int64_t k = 0; k < last; ++k) {
      const T* const other = all[k].image.get() + column * n_;
      const T share = scalar_product(team_, n_, image, other);
      add(-share, other, image);
      add(-share, all[k].step.get() + column * n_, step);
    }
    const double rest = norm(team_, n_, image);
    if (!(rest > 10 * std::numeric_limits<real_of<T>>::epsilon() * whole) || !std::isfinite(rest)) return 0;
    const real_of<T> factor = static_cast<real_of<T>>(1 / rest);
    each_element(team_.threads, n_, 4 * sizeof(T), [&](std::int64_t i) { step[i] *= factor, image[i] *= factor; });
    return rest / whole;
  }

  std::int64_t n_, columns_;
  summing_team team_;
};

}  // namespace nuq::solver
