#pragma once

#include <algorithm>

#include "direct_solver/refinement/number_range.hpp"
#include "direct_solver/refinement/quality.hpp"
#include "direct_solver/refinement/search.hpp"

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
    each_element(team.threads, entries, 2 * sizeof(T), [&](std::int64_t i) { sizes[i] = abs1(values[i]); });
    product(values, x, y);
    product(sizes.get(), sizes_of_x, terms);
    return true;
  }
};

// Corrects solutions x of op(A) x = b, one column behind the other, by what an approximate solve makes of their residuals. What
// counts for a column is the size of its residual against that of its b, or each row's against its own terms. A correction that
// doesn't lower it is taken back, and the column is left as it is.
//
// Where the factor belongs to a matrix that isn't near enough for that, x can be searched for instead: see search.hpp.
template <class T>
struct refinement {
  std::int64_t n = 0, columns = 1;
  const T* b = nullptr;
  T* x = nullptr;
  std::int64_t allowed = 0;          // corrections
  bool makes_all = false;            // of them, whether they help or not
  double goal = 1e-9;                // where two corrections are enough
  bool measures_rows = false;        // by their own terms, also for corrections
  rounding_limits limits = {};       // where they are measured: columns within these are left alone
  std::int64_t most_directions = 0;  // of a search; 0: only corrections
  bool doubts_factor = false;        // corrections and a search also look at columns that seem right
  bool lacks_pivots = false;         // op(A) in any order, as far as its analysis knew
  units_finder<real_of<T>> find_units = {};
  summing_team team = {};

  struct outcome {
    std::int64_t corrections = 0;  // that x has
    bool is_useless = false;       // some column of x, as far as a search was allowed
    bool is_doubtful = false;      // or it leaves so much that another factor may find a better one
    bool is_rough = false;         // a search has left some column more than rounding errors
    bool has_few_digits = false;   // some column that a search has found, once it is rounded to single precision

    void add(const outcome& of_others) {
      corrections = std::max(corrections, of_others.corrections);
      is_useless = is_useless || of_others.is_useless;
      is_doubtful = is_doubtful || of_others.is_doubtful;
      is_rough = is_rough || of_others.is_rough;
      has_few_digits = has_few_digits || of_others.has_few_digits;
    }
  };

  // Replaced pivots make it the factor of another matrix, whose solutions need corrections, wanted or not, and may be far away.
  void allow(std::int64_t corrections, bool has_replaced_pivots) {
    constexpr std::int64_t until_it_stands_still = 20;
    allowed = has_replaced_pivots ? std::max(corrections, until_it_stands_still) : corrections;
    goal = std::numeric_limits<real_of<T>>::epsilon();
    most_directions = is_wide<T> ? 13 : 17;  // a factor in single precision is farther from A
    doubts_factor = has_replaced_pivots;
    // A solution in single precision always has digits to gain: its residuals are wide.
    measures_rows = is_wide<T> || doubts_factor;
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
        end_(end),
        team_(wanted.team),
        n_(wanted.n),
        columns_(wanted.columns),
        b_(wanted.b),
        near_one_(n_, columns_, team_),
        solve_{n_, columns_, team_, solve, wanted.x},
        rests_(n_, columns_, team_, wanted.find_units),
        quality_(wanted, rests_) {}

  int run() {
    if (!team_.all_have(allocate()) || !take_columns() || !begin()) return status::out_of_memory;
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
    double rest;           // of all rows
    bool is_open;          // it needs a further step
    double before;         // what x has left before a search
    bool is_useful;        // that x, or what a search has found instead
    bool has_null_vector;  // op(A) takes what a correction would add to 0
    bool has_moved;        // so much that its terms aren't those that were found
    bool has_digits;       // x, which another correction would hardly change
  };
  static constexpr bool has_terms = requires { &Multiply::with_terms; };
  static constexpr double epsilon = std::numeric_limits<real_of<T>>::epsilon();  // what x is rounded to in the end

  bool allocate() {
    const std::int64_t length = n_ * columns_;
    room_ = make_work<number>((is_wide<T> ? 5 : 6) * length);
    of_ = make_work<column_state>(columns_);
    if (!room_ || !of_ || !rests_.allocate()) return false;
    r_ = room_.get();
    quality_.take(r_);
    next_ = r_ + length;
    left_ = next_ + length;
    step_ = left_ + length;
    terms_ = step_ + length;
    if constexpr (is_wide<T>) {
      x_ = wanted_.x;
    } else {
      x_ = terms_ + length;
    }
    return true;
  }

  // False: no memory.
  bool take_columns() {
    if constexpr (!is_wide<T>) convert(team_.threads, n_ * columns_, wanted_.x, x_);
    rests_.take(b_, terms_);
    for (std::int64_t c = 0; c < columns_; ++c) {
      const double b = rests_.size_of_b(c);
      if (b == 0) std::fill_n(x_ + c * n_, n_, number(0));
      if constexpr (is_wide<T>) {
        if (!near_one_.move(c, b_, b, x_)) return false;
      }
    }
    if (b_ != wanted_.b) rests_.take(b_, terms_);  // some columns have moved
    return true;
  }

  // An infinite x is of no use. It may be finite here where the caller's numbers can't hold it.
  void hand_over_x() {
    T* const x = wanted_.x;
    if constexpr (is_wide<T>) {
      near_one_.move_back(x);
    } else {
      convert(team_.threads, n_ * columns_, x_, x);
    }
    if (wanted_.most_directions == 0 || team_.all_have(std::all_of(x, x + n_ * columns_, is_finite<T>))) return;
    for (std::int64_t c = 0; c < columns_; ++c) {
      const bool is_whole = team_.all_have(std::all_of(x + c * n_, x + (c + 1) * n_, is_finite<T>));
      end_.is_useless = end_.is_useless || (!is_whole && std::isfinite(rests_.size_of_b(c)));
    }
    end_.is_doubtful = end_.is_doubtful || end_.is_useless;
  }

  // Opens the columns that corrections are for. False: no memory.
  bool begin() {
    if (!wanted_.measures_rows) {
      rests_.find(multiply_, x_, r_);
    } else if constexpr (has_terms) {
      if (!find_terms()) return false;
    }
    for (std::int64_t c = 0; c < columns_; ++c) {
      column_state& column = of_[c];
      column.rest = rests_.size_of_b(c) == 0 ? 0 : rests_.of_all_rows(c, r_);
      column.has_null_vector = column.has_moved = false;
      column.is_open = wanted_.makes_all || (column.rest != 0 && std::isfinite(rests_.size_of_b(c)) && !quality_.is_right(c));
    }
    return true;
  }
  bool find_terms() { return rests_.find_with_terms(multiply_, x_, r_, left_); }
  bool any_is_open() const {
    return std::any_of(of_.get(), of_.get() + columns_, [](const column_state& column) { return column.is_open; });
  }

  int correct() {
    number *const next = next_, *const left = left_;
    for (; rounds_ < wanted_.allowed && any_is_open(); ++rounds_) {
      if (const int error = solve_(r_, step_); error != status::done) return error;
      each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) { next[i] = x_[i] - step_[i]; });
      rests_.find(multiply_, next, left);
      for (std::int64_t c = 0; c < columns_; ++c) {
        column_state& column = of_[c];
        if (!column.is_open) continue;
        const double before = column.rest, now = rests_.of_all_rows(c, left);
        column.is_open = wanted_.makes_all || now < before;
        if (!column.is_open) continue;
        convert(team_.threads, n_, next + c * n_, x_ + c * n_);
        convert(team_.threads, n_, left + c * n_, r_ + c * n_);
        column.has_moved = (wanted_.measures_rows && column.has_moved) || has_changed_much(c);
        end_.corrections = rounds_ + 1;
        column.rest = now;
        column.is_open =
            wanted_.makes_all || (now != 0 && !quality_.is_right(c) &&
                                  !quality_.is_enough({rounds_ + 1, before, now, is_wide<T> ? 0 : size_of_step(c)}));
      }
    }
    return status::done;
  }
  // For columns that corrections have left with more than rounding errors.
  int search() {
    if (!open_doubtful_columns()) return status::out_of_memory;
    if (!any_is_open()) return status::done;
    if (!rests_.find_units() || !find_terms()) return status::out_of_memory;  // some x may be 0 now, or have had no terms yet
    for (std::int64_t c = 0; c < columns_; ++c)
      of_[c].is_open = of_[c].is_open && !(quality_.has_right_rows(c) && quality_.is_sound(c));
    if ((is_wide<T> || !wanted_.doubts_factor) && any_is_open()) {
      const int error = wanted_.doubts_factor ? take_out_null_vector() : close_exact_columns();
      if (error != status::done) return error;
    }
    if (!any_is_open()) return status::done;
    const std::int64_t directions = directions_that_may_help();
    work_array<number> before;
    if (!keep_x(before)) return status::out_of_memory;
    begin_search();
    solution_search<T> search{.n = n_,
                              .columns = columns_,
                              .most_directions = directions,
                              .team = team_,
                              .rests = rests_,
                              .x = x_,
                              .r = r_,
                              .before = next_,
                              .room = left_};
    const int error = search.run(multiply_, solve_, [&](std::int64_t c) { return of_[c].is_open; }, end_.corrections);
    if (error != status::done) return error;
    if (!find_terms()) return status::out_of_memory;
    if constexpr (is_wide<T>) {
      if (take_back_what_only_grows(before.get()) && !find_terms()) return status::out_of_memory;
    } else {
      take_back_what_rounding_spoils(before.get());
    }
    for (std::int64_t c = 0; c < columns_; ++c) {
      if (!of_[c].is_open) continue;
      end_.add({.is_useless = !of_[c].is_useful && !quality_.is_useful(c, of_[c].has_null_vector),
                .is_doubtful = !quality_.is_sound(c),
                .is_rough = !quality_.has_right_rows(c)});
    }
    return status::done;
  }

  // Where small pivots of a singular A were replaced, a correction is mostly a null vector of A, such as the motion of a
  // structure that nothing holds. x has much of that already, and is better off without. What no x can solve then needs no
  // search if it is little, as where b was measured.
  int take_out_null_vector() {
    if (const int error = solve_(r_, step_); error != status::done) return error;
    number *const image = next_, *const sizes = left_;
    for (std::int64_t c = 0; c < columns_; ++c) {
      const double size = norm(team_, n_, step_ + c * n_);
      for (std::int64_t i = c * n_; i < (c + 1) * n_; ++i) step_[i] /= size, sizes[i] = abs1(step_[i]);
    }
    if (!multiply_.with_terms(team_, step_, sizes, image, terms_)) return status::out_of_memory;
    for (std::int64_t c = 0; c < columns_; ++c) {
      const double rounding = wanted_.limits.of_largest * norm(team_, n_, terms_ + c * n_);
      of_[c].has_null_vector = of_[c].is_open && norm(team_, n_, image + c * n_) <= rounding;
      if (!of_[c].has_null_vector) continue;
      number *const x = x_ + c * n_, *const step = step_ + c * n_;
      const number share = scalar_product(team_, n_, x, step);
      for (std::int64_t i = 0; i < n_; ++i) x[i] -= times(share, step[i]);
    }
    if (!find_terms()) return status::out_of_memory;
    for (std::int64_t c = 0; c < columns_; ++c)
      if (of_[c].has_null_vector && quality_.is_little(quality_.loss(c))) of_[c].is_open = false;
    return status::done;
  }

  // Where the row of a replaced pivot only bears what rounding has done to all of b, two tell a nearly singular system from a
  // singular one, which more wouldn't help. In single precision they can't.
  std::int64_t directions_that_may_help() {
    if (!wanted_.doubts_factor || !is_wide<T>) return wanted_.most_directions;
    quality_.allow_rounding_of_b(team_.add(static_cast<double>(n_)));
    for (std::int64_t c = 0; c < columns_; ++c)
      if (of_[c].is_open && !quality_.has_right_rows(c)) return wanted_.most_directions;
    return 2;
  }

  // False: no memory.
  bool keep_x(work_array<number>& kept) {
    kept = make_work<number>(n_ * columns_);
    if (!team_.all_have(kept != nullptr)) return false;
    std::copy_n(x_, n_ * columns_, kept.get());
    for (std::int64_t c = 0; c < columns_; ++c) {
      of_[c].before = is_wide<T> ? quality_.loss(c) : rests_.part_of_b(c, r_);
      of_[c].is_useful = is_wide<T> && quality_.is_useful(c, of_[c].has_null_vector);
    }
    return true;
  }
  // A sound x may have a large part that solves nothing. Single precision can't hold both: rounded, it would leave more of b
  // than the x before the search. If that were most of its digits, the x before may leave up to `most_rest`.
  void take_back_what_rounding_spoils(const number* before) {
    convert(team_.threads, n_ * columns_, x_, wanted_.x);
    convert(team_.threads, n_ * columns_, wanted_.x, next_);
    rests_.find(multiply_, next_, left_);
    for (std::int64_t c = 0; c < columns_; ++c) {
      const double rest = rests_.part_of_b(c, left_);
      if (of_[c].is_open && quality_.is_spoilt(c, of_[c].before, rest)) {
        std::copy_n(before + c * n_, n_, x_ + c * n_);
        of_[c].is_open = false;
      }
      end_.has_few_digits = end_.has_few_digits || (of_[c].is_open && quality_.has_few_digits(rest));
    }
  }

  // A search may add a huge part that solves nothing but rounding errors of A, and hides the digits of all others. The only
  // solution of a nearly singular system has such a part too, but leaves far less with it. Where the huge x would be useful,
  // the one before is as well. True: some x is as it was.
  bool take_back_what_only_grows(const number* before) {
    bool any = false;
    for (std::int64_t c = 0; c < columns_; ++c) {
      const bool was_bearable = of_[c].is_useful || quality_.is_bearable(of_[c].before);
      if (!of_[c].is_open || !was_bearable || quality_.loss(c) <= of_[c].before / 10) continue;
      of_[c].is_useful = of_[c].is_useful || quality_.is_useful(c, of_[c].has_null_vector);
      std::copy_n(before + c * n_, n_, x_ + c * n_);
      any = true;
    }
    return any;
  }

  // Those that may be wrong, as far as their residuals tell. False: no memory.
  bool open_doubtful_columns() {
    // What corrections have left of a huge x has other terms.
    const bool any_has_moved = std::any_of(of_.get(), of_.get() + columns_, [](const column_state& c) { return c.has_moved; });
    if (any_has_moved && !find_terms()) return false;
    for (std::int64_t c = 0; c < columns_; ++c) {
      of_[c].is_open = rests_.size_of_b(c) != 0 && std::isfinite(rests_.size_of_b(c)) &&
                       quality_.may_be_wrong(c, wanted_.measures_rows || of_[c].has_moved);
      if (of_[c].is_open && !std::isfinite(norm(team_, n_, x_ + c * n_))) std::fill_n(x_ + c * n_, n_, number(0));
    }
    return true;
  }
  // Beside x. The next correction is about as large as the square.
  double size_of_step(std::int64_t c) const { return norm(team_, n_, step_ + c * n_) / norm(team_, n_, x_ + c * n_); }

  // The last correction has changed the first digits of some unknown. Far from a local b the smallest numbers there are have
  // none.
  bool has_changed_much(std::int64_t c) const {
    constexpr double first_digits = 1e-2, nothing = std::numeric_limits<real_of<T>>::min() / epsilon;
    const number *const x = x_ + c * n_, *const step = step_ + c * n_;
    bool has_kept = true;
    for (std::int64_t i = 0; i < n_ && has_kept; ++i)
      has_kept = abs1(step[i]) <= std::max<real_of<number>>(first_digits * abs1(x[i]), nothing);
    return !team_.all_have(has_kept);
  }

  // It goes on from x. Where that leaves more than 0 does, its terms tell nothing either: the search begins at 0 then.
  void begin_search() {
    for (std::int64_t c = 0; c < columns_; ++c) {
      number *const x = x_ + c * n_, *const r = r_ + c * n_;
      if (!of_[c].is_open || rests_.part_of_b_with_rounding(c, r_) <= 1 || norm(team_, n_, x) == 0) continue;
      std::fill_n(x, n_, number(0));
      for (std::int64_t i = 0; i < n_; ++i) r[i] = -number(b_[c * n_ + i]);
      rests_.set_terms_to_size_of_b(c);
    }
  }

  // A factor with all its own pivots is that of A but for rounding. A large x may then leave much of b and still be the best
  // there is: unless A is singular but for rounding, and x mostly its null vector. Then each correction makes about the same x
  // again from what is left. It may be small by chance: so fractions of x, which have other rounding errors, have to pass too.
  int close_exact_columns() {
    const double least = is_wide<T> ? 1 / (20 * (1 + static_cast<double>(end_.corrections))) : 1e-5;
    number *const r = left_, *const next = next_;
    for (std::int64_t c = 0; c < columns_; ++c) {
      of_[c].has_digits = of_[c].is_open && quality_.has_right_rows(c);
      of_[c].has_null_vector = of_[c].is_open;
    }
    for (const real_of<number> part : {1.0, 1.0 / 3, 1.0 / 7}) {
      each_element(team_.threads, n_ * columns_, 2 * sizeof(number), [&](std::int64_t i) { next[i] = part * x_[i]; });
      multiply_(next, r);
      each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) { r[i] -= part * number(b_[i]); });
      if (const int error = solve_(r, next); error != status::done) return error;
      for (std::int64_t c = 0; c < columns_; ++c) {
        const double size = norm(team_, n_, next + c * n_) / part, of_x = norm(team_, n_, x_ + c * n_);
        of_[c].has_digits = of_[c].has_digits && size <= least * of_x;
        of_[c].has_null_vector = of_[c].has_null_vector && size >= of_x / 2;
      }
      if (!is_wide<T>) break;  // x has more digits than the factor: chance hides nothing
    }
    for (std::int64_t c = 0; c < columns_; ++c) of_[c].is_open = of_[c].is_open && !of_[c].has_digits;
    return status::done;
  }

  const refinement<T>& wanted_;
  const Multiply& multiply_;
  typename refinement<T>::outcome& end_;
  const summing_team& team_;
  std::int64_t n_, columns_;
  const T* b_;
  columns_near_one<T> near_one_;
  wide_solve<T, Solve> solve_;
  row_rests<T> rests_;
  solution_quality<T> quality_;

  work_array<number> room_;
  number *x_ = nullptr, *r_ = nullptr;        // and what x leaves
  number *next_ = nullptr, *left_ = nullptr;  // what may become x, and what that leaves
  number* step_ = nullptr;                    // the last correction
  number* terms_ = nullptr;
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
