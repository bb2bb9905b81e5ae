#pragma once

#include <limits>

#include "direct_solver/refinement/least_residual.hpp"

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
  int threads = 1;

  struct outcome {
    std::int64_t corrections = 0;  // that x has
    bool is_useless = false;       // some column of x, as far as a search was allowed
  };

  // With a factor in which some pivots were replaced. That makes it the factor of another matrix, whose solutions need
  // corrections, wanted or not, and may be far away.
  void allow(std::int64_t corrections, std::int64_t replaced_pivots) {
    constexpr std::int64_t until_it_stands_still = 20;
    allowed = replaced_pivots > 0 ? std::max(corrections, until_it_stands_still) : corrections;
    goal = epsilon;
    most_directions = std::min<std::int64_t>(replaced_pivots + 10, 50);
    doubts_all = replaced_pivots > 0;
  }

  // multiply(x, y): y = op(A) x. solve(r, d): a status, and d near to the solution of op(A) d = r. Answers with a status; after
  // an error x has the corrections before it.
  template <class Multiply, class Solve>
  int run(const Multiply& multiply, const Solve& solve, outcome& end) const {
    end = {};
    if (allowed <= 0) return status::done;
    const work_array<T> r = make_work<T>(n * columns), d = make_work<T>(n * columns);
    const work_array<column_state> states = make_work<column_state>(columns);
    if (!r || !d || !states) return status::out_of_memory;
    column_state* const of = states.get();
    for (std::int64_t c = 0; c < columns; ++c) {
      of[c].b = norm(threads, n, b + c * n);
      if (of[c].b == 0) std::fill_n(x + c * n, n, T(0));
    }
    find_residual(multiply, x, r.get());
    for (std::int64_t c = 0; c < columns; ++c) {
      of[c].left = of[c].b == 0 ? 0 : norm(threads, n, r.get() + c * n) / of[c].b;
      of[c].is_open = makes_all || of[c].left != 0;
    }
    if (const int error = correct(of, r.get(), d.get(), multiply, solve, end); error != status::done) return error;
    return most_directions > 0 ? search(of, r.get(), d.get(), multiply, solve, end) : status::done;
  }

 private:
  struct column_state {
    double b, left;   // sizes: of b, and of the residual against that
    double of_found;  // the residual of a solution that is searched for
    bool is_open;
  };
  static constexpr double epsilon = std::numeric_limits<real_of<T>>::epsilon();

  bool any_is_open(const column_state* of) const {
    return std::any_of(of, of + columns, [](const column_state& column) { return column.is_open; });
  }

  // op(A) x - b
  template <class Multiply>
  void find_residual(const Multiply& multiply, const T* of_x, T* r) const {
    multiply(of_x, r);
    each_element(threads, n * columns, 3 * sizeof(T), [&](std::int64_t i) { r[i] -= b[i]; });
  }

  template <class Multiply, class Solve>
  int correct(column_state* of, T* r, T* next, const Multiply& multiply, const Solve& solve, outcome& end) const {
    for (std::int64_t tried = 1; tried <= allowed && any_is_open(of); ++tried) {
      if (const int error = solve(r, next); error != status::done) return error;
      each_element(threads, n * columns, 3 * sizeof(T), [&](std::int64_t i) { next[i] = x[i] - next[i]; });
      find_residual(multiply, next, r);
      for (std::int64_t c = 0; c < columns; ++c) {
        if (!of[c].is_open) continue;
        const double before = of[c].left, now = norm(threads, n, r + c * n) / of[c].b;
        of[c].is_open = makes_all || now < before;
        if (!of[c].is_open) continue;
        each_element(threads, n, 2 * sizeof(T), [&](std::int64_t i) { x[c * n + i] = next[c * n + i]; });
        end.corrections = tried;
        of[c].left = now;
        of[c].is_open = makes_all || (now != 0 && !is_enough(tried, before, now));
      }
    }
    return status::done;
  }
  // What is small and hardly falls any more has reached the rounding errors.
  bool is_enough(std::int64_t tried, double before, double now) const {
    return (tried >= 2 && now <= goal) || (now <= std::sqrt(epsilon) && now > before / 2);
  }

  // For columns that corrections have left with more than rounding errors. A solution that isn't sound stays as it was.
  template <class Multiply, class Solve>
  int search(column_state* of, T* r, T* found, const Multiply& multiply, const Solve& solve, outcome& end) const {
    const auto may_be_wrong = [&](const column_state& column) { return doubts_all || !(column.left <= std::sqrt(epsilon)); };
    if (std::none_of(of, of + columns, may_be_wrong)) return status::done;
    const double size_of_a = size_of_matrix(multiply, r, found);
    // What rounding leaves of b, and at least of A x: for singular matrices that may be more than b.
    const auto rounding = [&](std::int64_t c, const T* solution) {
      return 10 * epsilon * (size_of_a * norm(threads, n, solution + c * n) / of[c].b + 1);
    };
    // Large numbers may cancel by chance and seem to leave nothing.
    const work_array<T> image = make_work<T>(n * columns);
    if (!image) return status::out_of_memory;
    const auto really_left = [&](std::int64_t c, double measured) {
      return std::max(measured, epsilon * (norm(threads, n, image.get() + c * n) / of[c].b + 1));
    };
    size_of_matrix(multiply, r, image.get(), x);
    const auto is_sound = [&](std::int64_t c, const T* solution, double left) {
      return left <= std::max(std::sqrt(std::sqrt(epsilon)), std::min(rounding(c, solution), 0.01));
    };

    // The same factor would make them again of what is left of b.
    if (!doubts_all) {
      find_residual(multiply, x, r);
      if (const int error = solve(r, found); error != status::done) return error;
    }
    const auto has_digits = [&](std::int64_t c) { return norm(threads, n, found + c * n) < norm(threads, n, x + c * n) / 2; };
    for (std::int64_t c = 0; c < columns; ++c) {
      const bool is_exact = of[c].left <= rounding(c, x);
      if (of[c].b != 0) of[c].left = really_left(c, of[c].left);
      const bool is_right = is_exact && (is_sound(c, x, of[c].left) || (!doubts_all && has_digits(c)));
      of[c].is_open = of[c].b != 0 && std::isfinite(of[c].b) && !is_right;
      of[c].of_found = 1;
      for (std::int64_t i = c * n; i < (c + 1) * n; ++i) r[i] = of[c].is_open ? b[i] : T(0);
    }
    if (!any_is_open(of)) return status::done;
    std::fill_n(found, n * columns, T(0));
    const least_residual<T> by_directions(n, columns, threads);
    for (bool goes_on = true; goes_on;) {
      std::int64_t steps;
      const auto is_done = [&](std::int64_t c, double size) { return size <= rounding(c, found) / 10 * of[c].b; };
      const int error = by_directions.run(found, r, most_directions, multiply, solve, is_done, steps);
      if (error != status::done) return error;
      end.corrections += steps;
      find_residual(multiply, found, r);
      each_element(threads, n * columns, 2 * sizeof(T), [&](std::int64_t i) { r[i] = -r[i]; });
      goes_on = false;
      for (std::int64_t c = 0; c < columns; ++c) {
        if (!of[c].is_open) continue;
        const double before = std::exchange(of[c].of_found, norm(threads, n, r + c * n) / of[c].b);
        goes_on = goes_on || (of[c].of_found > rounding(c, found) && of[c].of_found < before / 10);
      }
    }
    size_of_matrix(multiply, r, image.get(), found);
    for (std::int64_t c = 0; c < columns; ++c) {
      if (!of[c].is_open) continue;
      of[c].of_found = really_left(c, of[c].of_found);
      if (of[c].of_found < of[c].left && is_sound(c, found, of[c].of_found)) {
        std::copy_n(found + c * n, n, x + c * n);
      } else if (!is_sound(c, x, of[c].left)) {
        end.is_useless = true;
      }
    }
    return status::done;
  }

  // Random signs make of A a vector that is about as large as all its entries together.
  template <class Multiply>
  double size_of_matrix(const Multiply& multiply, T* signs, T* image, const T* sizes = nullptr) const {
    std::uint64_t random = 1;
    for (std::int64_t i = 0; i < n * columns; ++i) {
      random = random * 6364136223846793005 + 1442695040888963407;
      signs[i] = random >> 63 != 0 ? T(1) : T(-1);
      if (sizes) signs[i] *= sizes[i];
    }
    multiply(signs, image);
    return norm(threads, n, image);
  }
};

}  // namespace nuq::solver
