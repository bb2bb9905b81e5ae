#pragma once

#include <atomic>
#include <limits>

#include "direct_solver/refinement/least_residual.hpp"
#include "direct_solver/refinement/wide.hpp"
#include "platform/core/solver/supernode/pivots.hpp"

namespace nuq::solver {

// Corrects solutions x of op(A) x = b, one column behind the other, by what an approximate solve makes of their residuals. What
// counts for a column is the size of its residual against that of its b. A correction that doesn't lower it is taken back, and
// the column is left as it is.
//
// Where the factor belongs to a matrix that isn't near enough for that, x can be searched for instead: see least_residual.hpp.
template <class T>
struct refinement {
  std::int64_t n = 0, columns = 1;
  const T* b = nullptr;
  T* x = nullptr;
  std::int64_t allowed = 0;          // corrections
  bool makes_all = false;            // of them, whether they help or not
  double goal = 1e-9;                // where two corrections are enough
  std::int64_t most_directions = 0;  // of a search; 0: only corrections
  bool doubts_all = false;           // a search also looks at columns that seem right
  summing_team team = {};

  struct outcome {
    std::int64_t corrections = 0;  // that x has
    bool is_useless = false;       // some column of x, as far as a search was allowed
  };

  // With a factor in which some pivots were replaced. That makes it the factor of another matrix, whose solutions need
  // corrections, wanted or not, and may be far away.
  void allow(std::int64_t corrections, std::int64_t replaced_pivots) {
    constexpr std::int64_t until_it_stands_still = 20;
    allowed = replaced_pivots > 0 ? std::max(corrections, until_it_stands_still) : corrections;
    goal = std::numeric_limits<real_of<T>>::epsilon();
    // A factor in single precision is farther from A, and more can be found with it.
    most_directions = std::min<std::int64_t>(replaced_pivots + (is_wide<T> ? 10 : 20), 50);
    doubts_all = replaced_pivots > 0;
  }

  // multiply(x, y): y = op(A) x, both wide. solve(r, d): a status, and d near to the solution of op(A) d = r; they may be the
  // same vectors. Answers with a status; after an error x has the corrections before it.
  template <class Multiply, class Solve>
  int run(const Multiply& multiply, const Solve& solve, outcome& end) const;
};

template <class T, class Multiply, class Solve>
class refinement_run {
 public:
  refinement_run(const refinement<T>& wanted, const Multiply& multiply, const Solve& solve,
                 typename refinement<T>::outcome& end)
      : wanted_(wanted),
        multiply_(multiply),
        solve_(solve),
        end_(end),
        team_(wanted.team),
        n_(wanted.n),
        columns_(wanted.columns),
        b_(wanted.b) {}

  int run() {
    if (!team_.all_have(allocate())) return status::out_of_memory;
    take_x();
    find_residual(x_);
    for (std::int64_t c = 0; c < columns_; ++c) {
      of_[c].left = of_[c].b == 0 ? 0 : norm(team_, n_, r_.get() + c * n_) / of_[c].b;
      of_[c].is_open = wanted_.makes_all || of_[c].left != 0;
    }
    int error = correct();
    if (error == status::done && wanted_.most_directions > 0) error = search();
    hand_over_x();
    return error;
  }

 private:
  using number = wide<T>;
  struct column_state {
    double b, left;   // sizes: of b, and of the residual against that
    double again;     // the size of what the rest makes of x once more
    double of_found;  // the residual of a solution that is searched for
    bool is_open;
  };
  static constexpr double epsilon = std::numeric_limits<real_of<T>>::epsilon();            // what x is rounded to in the end,
  static constexpr double fine_epsilon = std::numeric_limits<real_of<number>>::epsilon();  // and before

  bool allocate() {
    const std::int64_t length = n_ * columns_;
    r_ = make_work<number>(length);
    next_ = make_work<number>(length);
    of_ = make_work<column_state>(columns_);
    if constexpr (!is_wide<T>) {
      wide_x_ = make_work<number>(length);
      if (!wide_x_) return false;
    }
    return r_ && next_ && of_;
  }

  void take_x() {
    if constexpr (is_wide<T>) {
      x_ = wanted_.x;
    } else {
      x_ = wide_x_.get();
      convert(team_.threads, n_ * columns_, wanted_.x, x_);
    }
    for (std::int64_t c = 0; c < columns_; ++c) {
      of_[c].b = norm(team_, n_, b_ + c * n_);
      if (of_[c].b == 0) std::fill_n(x_ + c * n_, n_, number(0));
    }
  }

  // An infinite x is of no use. Its residual isn't finite either, but a wide x may be finite that the caller's numbers can't
  // hold.
  void hand_over_x() {
    T* const x = wanted_.x;
    std::atomic<bool> may_overflow =
        std::any_of(of_.get(), of_.get() + columns_, [](const column_state& column) { return !std::isfinite(column.left); });
    if constexpr (!is_wide<T>) {
      each_element(team_.threads, n_ * columns_, sizeof(number) + sizeof(T), [&](std::int64_t i) {
        x[i] = static_cast<T>(x_[i]);
        if (!is_finite(x[i])) may_overflow.store(true, std::memory_order_relaxed);
      });
    }
    if (wanted_.most_directions == 0 || team_.all_have(!may_overflow)) return;
    for (std::int64_t c = 0; c < columns_; ++c) {
      const bool is_whole = team_.all_have(std::all_of(x + c * n_, x + (c + 1) * n_, is_finite<T>));
      end_.is_useless = end_.is_useless || (!is_whole && std::isfinite(of_[c].b));
    }
  }

  int solve(const number* r, number* d) const {
    if constexpr (is_wide<T>) {
      return solve_(r, d);
    } else {
      T* const narrow = wanted_.x;  // free until the end
      convert(team_.threads, n_ * columns_, r, narrow);
      each_small_column([&](std::int64_t i) { narrow[i] = static_cast<T>(r[i] * 0x1p40); });
      const int error = solve_(narrow, narrow);
      if (error != status::done) return error;
      convert(team_.threads, n_ * columns_, narrow, d);
      each_small_column([&](std::int64_t i) { d[i] *= 0x1p-40; });
      return error;
    }
  }
  // Near to 0, what is left of b would lose its digits in single precision.
  template <class Visit>
  void each_small_column(const Visit& visit) const {
    for (std::int64_t c = 0; c < columns_; ++c) {
      if (of_[c].b < 1e-20) each_element(team_.threads, n_, 2 * sizeof(number), [&](std::int64_t i) { visit(c * n_ + i); });
    }
  }

  bool any_is_open() const {
    return std::any_of(of_.get(), of_.get() + columns_, [](const column_state& column) { return column.is_open; });
  }

  // op(A) x - b
  void find_residual(const number* x) const {
    number* const r = r_.get();
    multiply_(x, r);
    each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) { r[i] -= number(b_[i]); });
  }

  int correct() {
    number* const next = next_.get();
    for (std::int64_t tried = 1; tried <= wanted_.allowed && any_is_open(); ++tried) {
      if (const int error = solve(r_.get(), next); error != status::done) return error;
      each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) { next[i] = x_[i] - next[i]; });
      find_residual(next);
      for (std::int64_t c = 0; c < columns_; ++c) {
        column_state& column = of_[c];
        if (!column.is_open) continue;
        const double before = column.left, now = norm(team_, n_, r_.get() + c * n_) / column.b;
        column.is_open = wanted_.makes_all || now < before;
        if (!column.is_open) continue;
        convert(team_.threads, n_, next + c * n_, x_ + c * n_);
        end_.corrections = tried;
        column.left = now;
        column.is_open = wanted_.makes_all || (now != 0 && !is_enough(tried, before, now));
      }
    }
    return status::done;
  }
  // What is small and hardly falls any more has reached the rounding errors. A wide solution of a system in single precision
  // shows at once that it's beyond them.
  bool is_enough(std::int64_t tried, double before, double now) const {
    return ((tried >= 2 || !is_wide<T>) && now <= wanted_.goal) || (now <= std::sqrt(epsilon) && now > before / 2);
  }

  // For columns that corrections have left with more than rounding errors. A solution that isn't sound stays as it was.
  int search() {
    const auto may_be_wrong = [&](const column_state& column) { return wanted_.doubts_all || !(column.left <= usual_rest); };
    if (std::none_of(of_.get(), of_.get() + columns_, may_be_wrong)) return status::done;
    image_ = make_work<number>(n_ * columns_);
    if (!team_.all_have(image_ != nullptr)) return status::out_of_memory;
    multiply_with_signs(nullptr);
    const double size_of_rows = norm(team_, n_, image_.get());
    size_of_a_ = size_of_rows / std::sqrt(team_.add(static_cast<double>(n_)));
    smallest_rest_ = 10 * std::numeric_limits<real_of<T>>::denorm_min() * size_of_rows;
    if (const int error = open_wrong_columns(); error != status::done || !any_is_open()) return error;
    if (const int error = find_solutions(); error != status::done) return error;

    multiply_with_signs(next_.get());
    for (std::int64_t c = 0; c < columns_; ++c) {
      if (!of_[c].is_open) continue;
      const number* const found = next_.get() + c * n_;
      const double of_found = really_left(c, of_[c].of_found);
      if (of_found < of_[c].left && is_sound(c, found, of_found)) {
        std::copy_n(found, n_, x_ + c * n_);
      } else if (!is_sound(c, x_ + c * n_, of_[c].left)) {
        end_.is_useless = true;
      }
    }
    return status::done;
  }

  int open_wrong_columns() {
    // A factor with all its own pivots is that of A but for rounding. A large x may then leave much of b and still be the best
    // there is: unless A is singular but for rounding. Then b has made the same x with each correction, and the rest makes it
    // again.
    if (!wanted_.doubts_all) {
      if (const int error = solve_rest_again(); error != status::done) return error;
    }
    multiply_with_signs(x_);
    for (std::int64_t c = 0; c < columns_; ++c) {
      column_state& column = of_[c];
      column.is_open = false;
      if (column.b == 0 || !std::isfinite(column.b)) continue;
      const number* const x = x_ + c * n_;
      const double measured = std::exchange(column.left, really_left(c, column.left));
      if (wanted_.doubts_all) {
        column.is_open = !(measured <= rounding(c, x) && is_sound(c, x, column.left));
      } else {
        const bool is_exact = measured <= std::max(10 * epsilon * (size_of_terms(c) + 1), rest_of_denormals(c));
        const double times = 1 + static_cast<double>(end_.corrections);
        const auto has_digits = [&] { return column.again <= norm(team_, n_, x) / (2 * times); };
        column.is_open = !(is_exact && (is_sound(c, x, column.left) || has_digits()));
      }
    }
    return status::done;
  }

  // A rest may be small by chance. Those of fractions of x have other rounding errors: the largest counts.
  int solve_rest_again() {
    number *const r = r_.get(), *const next = next_.get();
    for (std::int64_t c = 0; c < columns_; ++c) of_[c].again = 0;
    for (const real_of<number> part : {1.0, 1.0 / 3, 1.0 / 7}) {
      each_element(team_.threads, n_ * columns_, 2 * sizeof(number), [&](std::int64_t i) { next[i] = part * x_[i]; });
      multiply_(next, r);
      each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) { r[i] -= part * number(b_[i]); });
      if (const int error = solve(r, next); error != status::done) return error;
      for (std::int64_t c = 0; c < columns_; ++c) {
        const double again = norm(team_, n_, next + c * n_) / part;
        if (!(again <= of_[c].again) && !std::isnan(of_[c].again)) of_[c].again = again;  // what isn't a number stays
      }
      if (!is_wide<T>) break;  // x has more digits than the factor: chance hides nothing
    }
    return status::done;
  }

  // Of the open columns. They go on from an x that leaves less of b than 0 does: corrections may have been near to their end.
  int find_solutions() {
    number *const r = r_.get(), *const found = next_.get();
    for (std::int64_t c = 0; c < columns_; ++c) {
      column_state& column = of_[c];
      const bool starts_from_x = column.is_open && column.left < 1;
      column.of_found = starts_from_x ? column.left : 1;
      for (std::int64_t i = c * n_; i < (c + 1) * n_; ++i) found[i] = starts_from_x ? x_[i] : number(0);
    }
    find_residual(found);
    for (std::int64_t c = 0; c < columns_; ++c)
      for (std::int64_t i = c * n_; i < (c + 1) * n_; ++i) r[i] = of_[c].is_open ? -r[i] : number(0);
    const least_residual<number> by_directions(n_, columns_, team_);
    const auto is_done = [&](std::int64_t c, double size) { return size <= rounding(c, found + c * n_) / 10 * of_[c].b; };
    for (bool goes_on = true; goes_on;) {
      std::int64_t steps;
      const int error = by_directions.run(
          found, r, wanted_.most_directions, multiply_, [&](const number* from, number* d) { return solve(from, d); }, is_done,
          steps);
      if (error != status::done) return error;
      end_.corrections += steps;
      find_residual(found);
      each_element(team_.threads, n_ * columns_, 2 * sizeof(number), [&](std::int64_t i) { r[i] = -r[i]; });
      goes_on = false;
      for (std::int64_t c = 0; c < columns_; ++c) {
        if (!of_[c].is_open) continue;
        const double now = norm(team_, n_, r + c * n_) / of_[c].b, before = std::exchange(of_[c].of_found, now);
        goes_on = goes_on || (now > rounding(c, found + c * n_) && now < before / 10);
      }
    }
    return status::done;
  }

  // Residuals against b. A solution in single precision has all digits of a wide one until the end: much less of b is left.
  static constexpr double usual_rest = is_wide<T> ? 1.5e-8 : 2e-6, sound_rest = is_wide<T> ? 1.2e-4 : 2e-6;

  // What rounding leaves of b, and at least of A x: for singular matrices that may be more than b.
  double rounding(std::int64_t c, const number* solution) const {
    if (!is_wide<T>) return std::max(sound_rest, rest_of_denormals(c));  // these have double precision to reach it
    const double usual = 10 * (fine_epsilon * size_of_a_ * norm(team_, n_, solution) / of_[c].b + epsilon);
    return std::max(usual, rest_of_denormals(c));
  }
  // Near to 0, numbers have few digits or none. No x can leave less of such a b.
  double rest_of_denormals(std::int64_t c) const { return smallest_rest_ / of_[c].b; }
  bool is_sound(std::int64_t c, const number* solution, double left) const {
    return left <= std::max({sound_rest, std::min(rounding(c, solution), 0.01), rest_of_denormals(c)});
  }

  // Of the solution that `image_` was made of: what is added up to b.
  double size_of_terms(std::int64_t c) const { return norm(team_, n_, image_.get() + c * n_) / of_[c].b; }
  // Large numbers may cancel by chance and seem to leave nothing.
  double really_left(std::int64_t c, double measured) const {
    return std::max(measured, fine_epsilon * size_of_terms(c) + epsilon);
  }

  // Random signs make of A a vector that is about as large as all its entries together, and of the terms of A x one as large as
  // these.
  void multiply_with_signs(const number* x) {
    std::uint64_t random = 1;
    for (std::int64_t i = 0; i < n_ * columns_; ++i) {
      random = random * 6364136223846793005 + 1442695040888963407;
      const number size = x != nullptr ? x[i] : number(1);
      r_[i] = random >> 63 != 0 ? size : -size;
    }
    multiply_(r_.get(), image_.get());
  }

  const refinement<T>& wanted_;
  const Multiply& multiply_;
  const Solve& solve_;
  typename refinement<T>::outcome& end_;
  const summing_team& team_;
  std::int64_t n_, columns_;
  const T* b_;

  number* x_ = nullptr;
  work_array<number> r_, next_, image_, wide_x_;
  work_array<column_state> of_;
  double size_of_a_ = 0;      // of a row, on the average
  double smallest_rest_ = 0;  // that numbers with the least digits leave
};

template <class T>
template <class Multiply, class Solve>
int refinement<T>::run(const Multiply& multiply, const Solve& solve, outcome& end) const {
  end = {};
  return allowed > 0 ? refinement_run<T, Multiply, Solve>(*this, multiply, solve, end).run() : status::done;
}

}  // namespace nuq::solver
