#pragma once

#include <atomic>
#include <limits>

#include "direct_solver/refinement/accuracy.hpp"
#include "direct_solver/refinement/least_residual.hpp"
#include "direct_solver/refinement/wide.hpp"
#include "platform/core/solver/supernode/pivots.hpp"

namespace nuq::solver {

// op(A), by a product(values, x, y) that makes y = op(A) x of any values in its pattern.
template <class T, class Product>
struct matrix_with_values {
  const T* values;
  std::int64_t entries;
  Product product;

  void operator()(const T* x, T* y) const { product(values, x, y); }

  // y = op(A) x, and what each row adds up where the elements of x have these sizes. False: no memory.
  bool with_terms(const summing_team& team, const T* x, const T* sizes_of_x, T* y, T* terms) const {
    const work_array<T> sizes = make_work<T>(entries);
    if (!team.all_have(sizes != nullptr)) return false;
    each_element(team.threads, entries, 2 * sizeof(T), [&](std::int64_t i) { sizes[i] = rough_size(values[i]); });
    product(values, x, y);
    product(sizes.get(), sizes_of_x, terms);
    return true;
  }
};

// Corrects solutions x of op(A) x = b, one column behind the other, by what an approximate solve makes of their residuals. What
// counts for a column is the size of its residual against that of its b, or each row's against its own terms. A correction that
// doesn't lower it is taken back, and the column is left as it is.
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
  bool measures_rows = false;        // by their own terms
  rounding_limits limits = {};       // where they are measured: columns within these are left alone
  std::int64_t most_directions = 0;  // of a search; 0: only corrections
  bool doubts_all = false;           // corrections and a search also look at columns that seem right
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
    // A solution in single precision always has digits to gain: its residuals are wide.
    measures_rows = is_wide<T>;
  }

  // multiply(x, y): y = op(A) x, both wide; what `allow` allows needs one that also finds terms, as matrix_with_values does.
  // solve(r, d): a status, and d near to the solution of op(A) d = r; they may be the same vectors. Answers with a status;
  // after an error x has the corrections before it.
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
    if constexpr (is_wide<T>) {
      if (!move_from_ends()) return status::out_of_memory;
    }
    if (!start()) return status::out_of_memory;
    int error = correct();
    if constexpr (has_terms) {
      if (error == status::done && wanted_.most_directions > 0) error = search();
    }
    hand_over_x();
    return error;
  }

 private:
  using number = wide<T>;
  struct column_state {
    double b, left;                   // sizes: of b, and of the residual against that
    double of_rows;                   // or of all rows' residuals, each against its own terms, where these are measured
    int moved;                        // b and x are 2 to this power as large as the caller's,
    int moved_rest;                   // and what a solve in single precision gets as large as the residual
    double terms;                     // against that of b, the size of what is added up to it
    double terms_by_x;                // and for each 1 of the size of x
    double again;                     // the size of what the rest makes of x once more
    double of_found, terms_of_found;  // the same of a solution that is searched for
    bool is_right;                    // where rows are measured: it needs no further step
    bool is_open;
  };
  static constexpr bool has_terms = requires { &Multiply::with_terms; };
  static constexpr double epsilon = std::numeric_limits<real_of<T>>::epsilon();            // what x is rounded to in the end,
  static constexpr double fine_epsilon = std::numeric_limits<real_of<number>>::epsilon();  // and before

  bool allocate() {
    const std::int64_t length = n_ * columns_;
    room_ = make_work<number>(4 * length);
    r_ = room_.get();
    next_ = r_ + length;
    left_ = next_ + length;
    step_ = left_ + length;
    of_ = make_work<column_state>(columns_);
    if constexpr (!is_wide<T>) {
      wide_x_ = make_work<number>(length);
      if (!wide_x_) return false;
    }
    return room_ && of_;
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
      of_[c].moved = 0;
      if (of_[c].b == 0) std::fill_n(x_ + c * n_, n_, number(0));
    }
  }

  // Near the ends of the range numbers lose digits or overflow, and residuals show that. So columns with such a b are corrected
  // where b is as far above 1 as x is below it, or the other way round, and go back in the end. False: no memory.
  bool move_from_ends() {
    const auto is_far = [](const column_state& column) {
      return column.b != 0 && std::isfinite(column.b) && std::abs(std::ilogb(column.b)) > 300;
    };
    if (std::none_of(of_.get(), of_.get() + columns_, is_far)) return true;
    moved_b_ = make_work<T>(n_ * columns_);
    if (!team_.all_have(moved_b_ != nullptr)) return false;
    std::copy_n(b_, n_ * columns_, moved_b_.get());
    b_ = moved_b_.get();
    for (std::int64_t c = 0; c < columns_; ++c) {
      if (!is_far(of_[c])) continue;
      double x = norm(team_, n_, x_ + c * n_);
      if (!std::isfinite(x)) {  // a solve from 0 may overflow no more
        std::fill_n(x_ + c * n_, n_, T(0));
        x = of_[c].b;
      }
      const double sizes = std::ilogb(of_[c].b) + std::ilogb(std::max(x, std::numeric_limits<double>::denorm_min()));
      of_[c].moved = static_cast<int>(std::clamp(-sizes / 2, -1000.0, 1000.0));
      multiply_column(x_ + c * n_, of_[c].moved);
      multiply_column(moved_b_.get() + c * n_, of_[c].moved);
      of_[c].b = norm(team_, n_, b_ + c * n_);
    }
    return true;
  }
  void multiply_column(T* column, int power) const {
    const double factor = std::ldexp(1.0, power);
    each_element(team_.threads, n_, 2 * sizeof(T), [&](std::int64_t i) { column[i] *= factor; });
  }

  // An infinite x is of no use. Its residual isn't finite either, but x may be finite here where the caller's numbers can't
  // hold it.
  void hand_over_x() {
    T* const x = wanted_.x;
    std::atomic<bool> may_overflow = std::any_of(of_.get(), of_.get() + columns_, [](const column_state& column) {
      return !std::isfinite(column.left) || column.moved != 0;
    });
    if constexpr (is_wide<T>) {
      for (std::int64_t c = 0; c < columns_; ++c)
        if (of_[c].moved != 0) multiply_column(x + c * n_, -of_[c].moved);
    }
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
      // Single precision has no digits near 0: unknowns with a penalty come to that first. Where a long vector overflows, a
      // shorter one may not.
      int error = status::done;
      for (const int length : {60, 0, -60}) {
        error = solve_at(length, r, d);
        if (error != status::done || team_.all_have(std::all_of(d, d + n_ * columns_, is_finite<number>))) break;
      }
      return error;
    }
  }
  // In single precision, with the columns of r at this power of 2.
  int solve_at(int length, const number* r, number* d) const {
    T* const narrow = wanted_.x;  // free until the end
    const auto move = [&](std::int64_t c, int power, const auto* from, auto* to) {
      const double factor = std::ldexp(1.0, power);
      each_element(team_.threads, n_, sizeof(number) + sizeof(T), [&](std::int64_t i) {
        to[c * n_ + i] = static_cast<std::remove_cvref_t<decltype(*to)>>(number(from[c * n_ + i]) * factor);
      });
    };
    for (std::int64_t c = 0; c < columns_; ++c) {
      const double size = norm(team_, n_, r + c * n_);
      of_[c].moved_rest = size != 0 && std::isfinite(size) ? std::clamp(length - std::ilogb(size), -1000, 1000) : 0;
      move(c, of_[c].moved_rest, r, narrow);
      // Nothing corrects a column whose b isn't finite, and here it would look like an overflow.
      if (!std::isfinite(of_[c].b)) std::fill_n(narrow + c * n_, n_, T(0));
    }
    const int error = solve_(narrow, narrow);
    if (error != status::done) return error;
    for (std::int64_t c = 0; c < columns_; ++c) move(c, -of_[c].moved_rest, narrow, d);
    return error;
  }

  bool any_is_open() const {
    return std::any_of(of_.get(), of_.get() + columns_, [](const column_state& column) { return column.is_open; });
  }

  // Opens the columns that corrections are for. False: no memory.
  bool start() {
    bool is_measured = false;
    if constexpr (has_terms) {
      if (wanted_.measures_rows && !(is_measured = measure(x_))) return false;
    }
    if (!is_measured) find_residual(x_, r_);
    for (std::int64_t c = 0; c < columns_; ++c) {
      column_state& column = of_[c];
      take_measures(c);
      column.is_right = has_right_rows(c);
      column.is_open = wanted_.makes_all || (column.left != 0 && std::isfinite(column.b) && !column.is_right);
    }
    return true;
  }

  // r = op(A) x - b
  void find_residual(const number* x, number* r) const {
    multiply_(x, r);
    subtract_b(r);
  }
  void subtract_b(number* r) const {
    each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) { r[i] -= number(b_[i]); });
  }

  // Finds the residual, and what each row adds up, b included, against which its rest counts from here on: small corrections
  // hardly change that. Unknowns that are 0 but for the rounding errors of others don't count, nor do rows that have no others.
  // False: no memory.
  bool measure(const number* x) {
    if (!terms_) terms_ = make_work<number>(n_ * columns_);
    if (!team_.all_have(terms_ != nullptr)) return false;
    number* const sizes = left_;
    for (std::int64_t c = 0; c < columns_; ++c) {
      const double lost = epsilon * norm(team_, n_, x + c * n_);
      each_element(team_.threads, n_, 2 * sizeof(number), [&](std::int64_t i) {
        const double size = rough_size(x[c * n_ + i]);
        sizes[c * n_ + i] = size <= lost ? 0 : size;
      });
    }
    if (!multiply_.with_terms(team_, x, sizes, r_, terms_.get())) return false;
    subtract_b(r_);
    each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) { terms_[i] += rough_size(b_[i]); });
    return true;
  }
  void take_measures(std::int64_t c) {
    column_state& column = of_[c];
    const auto against_b = [&](const number* vector) {
      return column.b == 0 ? 0 : norm(team_, n_, vector + c * n_) / column.b;
    };
    column.left = against_b(r_);
    column.terms = terms_ ? against_b(terms_.get()) : 0;
    column.of_rows = terms_ ? rest_of_rows(c, r_) : column.left;
  }
  // Of the x whose residual has just been found: each row has nothing but rounding errors, and these are little of b.
  bool has_right_rows(std::int64_t c) const {
    return terms_ && really_left(of_[c].left, of_[c].terms) <= usual_rest && has_rounding_errors_only(c);
  }
  bool has_rounding_errors_only(std::int64_t c) const {
    const rounding_limits& limits = wanted_.limits;
    double largest_terms = 0;
    for (std::int64_t i = c * n_; i < (c + 1) * n_; ++i) largest_terms = std::max<double>(largest_terms, std::real(terms_[i]));
    const double most = limits.of_largest * team_.add(largest_terms);
    std::atomic<bool> result = true;
    each_element(team_.threads, n_, 2 * sizeof(number), [&](std::int64_t i) {
      if (!(rest_of_row(r_, c * n_ + i) <= limits.of_own && rough_size(r_[c * n_ + i]) <= most)) {
        result.store(false, std::memory_order_relaxed);
      }
    });
    return team_.all_have(result);
  }
  double rest_of_row(const number* r, std::int64_t i) const {
    const double terms = std::real(terms_[i]);
    return terms == 0 ? 0 : rough_size(r[i]) / terms;
  }
  double rest_of_rows(std::int64_t c, const number* r) const {
    if (!terms_) return norm(team_, n_, r + c * n_) / of_[c].b;
    return std::sqrt(team_.add(ordered_sum<double>(team_.threads, n_, [&](std::int64_t i) {
      const double rest = rest_of_row(r, c * n_ + i);
      return rest * rest;
    })));
  }

  int correct() {
    number *const next = next_, *const left = left_;
    for (; rounds_ < wanted_.allowed && any_is_open(); ++rounds_) {
      if (const int error = solve(r_, step_); error != status::done) return error;
      each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) { next[i] = x_[i] - step_[i]; });
      find_residual(next, left);
      for (std::int64_t c = 0; c < columns_; ++c) {
        column_state& column = of_[c];
        const double before = column.of_rows, now = column.is_open ? rest_of_rows(c, left) : before;
        column.is_open = column.is_open && (wanted_.makes_all || now < before);
        if (!column.is_open) continue;
        convert(team_.threads, n_, next + c * n_, x_ + c * n_);
        convert(team_.threads, n_, left + c * n_, r_ + c * n_);
        end_.corrections = rounds_ + 1;
        column.of_rows = now;
        column.left = terms_ ? norm(team_, n_, r_ + c * n_) / column.b : now;
        column.is_right = has_right_rows(c);
        column.is_open = wanted_.makes_all || (now != 0 && !column.is_right && !is_enough(before, now));
      }
    }
    return status::done;
  }
  // What is small and hardly falls any more has reached the rounding errors. A wide solution of a system in single precision
  // shows at once that it's beyond them. With the factor of another matrix a search needs fewer steps than corrections that
  // leave more than a tenth.
  bool is_enough(double before, double now) const {
    if (wanted_.doubts_all && now > before / 10) return true;
    return ((rounds_ >= 1 || !is_wide<T>) && now <= wanted_.goal) || (now <= std::sqrt(epsilon) && now > before / 2);
  }

  // For columns that corrections have left with more than rounding errors. A solution that isn't sound stays as it was.
  int search() {
    const auto may_be_wrong = [&](const column_state& column) {
      if (column.b == 0 || !std::isfinite(column.b)) return false;
      return wanted_.doubts_all ? !column.is_right : !(column.left <= usual_rest);
    };
    if (std::none_of(of_.get(), of_.get() + columns_, may_be_wrong)) return status::done;
    if (const int error = open_wrong_columns(); error != status::done || !any_is_open()) return error;
    if (const int error = find_solutions(); error != status::done) return error;
    for (std::int64_t c = 0; c < columns_; ++c) {
      const column_state& column = of_[c];
      if (!column.is_open) continue;
      const double of_found = really_left(column.of_found, column.terms_of_found);
      if (of_found < column.left && is_sound(of_found, column.terms_of_found)) {
        std::copy_n(next_ + c * n_, n_, x_ + c * n_);
      } else if (!is_sound(column.left, column.terms)) {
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
    // One correction that hardly helped has left the terms as they were.
    if (!wanted_.doubts_all || !terms_ || rounds_ > 1) {
      if (!measure(x_)) return status::out_of_memory;
      for (std::int64_t c = 0; c < columns_; ++c) take_measures(c);
    }
    for (std::int64_t c = 0; c < columns_; ++c) {
      column_state& column = of_[c];
      column.is_open = false;
      if (column.b == 0 || !std::isfinite(column.b)) continue;
      const double measured = std::exchange(column.left, really_left(column.left, column.terms));
      if (wanted_.doubts_all) {
        column.is_open = !(measured <= rounding(column.terms) && is_sound(column.left, column.terms));
      } else {
        const bool is_exact = measured <= 10 * epsilon * (column.terms + 1);
        const double times = 1 + static_cast<double>(end_.corrections);
        const auto has_digits = [&] { return column.again <= norm(team_, n_, x_ + c * n_) / (2 * times); };
        column.is_open = !(is_exact && (is_sound(column.left, column.terms) || has_digits()));
      }
    }
    return status::done;
  }

  // A rest may be small by chance. Those of fractions of x have other rounding errors: the largest counts.
  int solve_rest_again() {
    number *const r = r_, *const next = next_;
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
  // Where that begins is known already: with the last correction, or from 0 with x itself, which leads nowhere where it is 0.
  int find_solutions() {
    number *const r = r_, *const found = next_;
    for (std::int64_t c = 0; c < columns_; ++c) {
      column_state& column = of_[c];
      const double size_of_x = norm(team_, n_, x_ + c * n_);
      const bool starts_from_x = column.is_open && (column.left < 1 || size_of_x == 0);
      column.of_found = starts_from_x ? column.left : 1;
      column.terms_by_x = size_of_x == 0 ? 0 : column.terms / size_of_x;  // b alone tells nothing of A
      for (std::int64_t i = c * n_; i < (c + 1) * n_; ++i) {
        found[i] = starts_from_x ? x_[i] : number(0);
        if (starts_from_x) continue;
        step_[i] = x_[i];
        r[i] = column.is_open ? -number(b_[i]) : number(0);
      }
    }
    const least_residual<number> by_directions(n_, columns_, team_);
    // As far as x tells without a further pass over the matrix. Rounding may leave a few times what is usual: a smaller limit
    // would then cost all further directions, which don't help.
    const auto is_done = [&](std::int64_t c, double size) {
      const double most = rounding(of_[c].terms_by_x * norm(team_, n_, found + c * n_));
      return size / of_[c].b <= std::min(most / (is_wide<T> ? 2 : 10), most_rest / 10);
    };
    const number* first = rounds_ > 0 ? step_ : nullptr;
    for (bool goes_on = true; goes_on;) {
      std::int64_t steps;
      const int error = by_directions.run(
          found, r, std::exchange(first, nullptr), wanted_.most_directions + 1, multiply_,
          [&](const number* from, number* d) { return solve(from, d); }, is_done, steps);
      if (error != status::done) return error;
      end_.corrections += steps;
      if (!measure(found)) return status::out_of_memory;
      goes_on = false;
      for (std::int64_t c = 0; c < columns_; ++c) {
        column_state& column = of_[c];
        if (!column.is_open) continue;
        const double before = column.of_found;
        column.of_found = norm(team_, n_, r + c * n_) / column.b;
        column.terms_of_found = norm(team_, n_, terms_.get() + c * n_) / column.b;
        goes_on = goes_on || (column.of_found > rounding(column.terms_of_found) && column.of_found < before / 10);
      }
    }
    return status::done;
  }

  // Residuals against b. A solution in single precision has all digits of a wide one until the end: much less of b is left.
  static constexpr double usual_rest = is_wide<T> ? 1.5e-8 : 2e-6, sound_rest = is_wide<T> ? 1.2e-4 : 2e-6, most_rest = 0.01;

  // Rounding errors have either sign: of what a row adds up about a third of their sum is left.
  static double usual_rounding(double terms) { return fine_epsilon * terms / 3 + epsilon; }
  // What rounding may leave of b, where these terms are added up to it. Of singular matrices they may be much larger.
  static double rounding(double terms) {
    return is_wide<T> ? 10 * usual_rounding(terms) : sound_rest;  // the latter has double precision to reach it
  }
  static bool is_sound(double left, double terms) { return left <= std::max(sound_rest, std::min(rounding(terms), most_rest)); }
  // Large numbers may cancel by chance and seem to leave nothing.
  static double really_left(double measured, double terms) { return std::max(measured, usual_rounding(terms)); }

  const refinement<T>& wanted_;
  const Multiply& multiply_;
  const Solve& solve_;
  typename refinement<T>::outcome& end_;
  const summing_team& team_;
  std::int64_t n_, columns_;
  const T* b_;

  number* x_ = nullptr;
  number *r_ = nullptr, *next_ = nullptr, *left_ = nullptr;  // x's residual, what may become x, and the residual of that
  number* step_ = nullptr;                                   // the last correction
  work_array<number> wide_x_, room_;
  work_array<number> terms_;  // of each row; none: they aren't measured
  work_array<T> moved_b_;
  work_array<column_state> of_;
  std::int64_t rounds_ = 0;  // of corrections
};

template <class T>
template <class Multiply, class Solve>
int refinement<T>::run(const Multiply& multiply, const Solve& solve, outcome& end) const {
  end = {};
  return allowed > 0 ? refinement_run<T, Multiply, Solve>(*this, multiply, solve, end).run() : status::done;
}

}  // namespace nuq::solver
