#pragma once

#include "direct_solver/refinement/row_rests.hpp"

namespace nuq::solver {

template <class T>
struct refinement;

// Whether column c of x is good enough, as far as r = op(A) x - b tells: by what it leaves of each row's own terms, and of b as
// a whole. In the order in which a solve asks:
//   is_right      nothing but rounding errors is left
//   is_enough     another correction would hardly find more
//   may_be_wrong  a search has to look at it
//   is_sound      no other factor needs to be tried
//   is_useful     the caller gets it; otherwise the system counts as unsolvable
template <class T>
class solution_quality {
 public:
  solution_quality(const refinement<T>& wanted, const row_rests<T>& rests) : wanted_(wanted), rests_(rests) {}
  void take(const wide<T>* r) { r_ = r; }

  bool is_right(std::int64_t c) const {
    return wanted_.measures_rows && has_right_rows(c) && rests_.part_of_b_with_rounding(c, r_) <= usual_rest;
  }
  // Of a singular system, an x that is huge beside b may be mostly a null vector of op(A), whose rounding errors hide b.
  bool has_right_rows(std::int64_t c) const {
    constexpr double most_terms = 1e4;  // of b
    if (wanted_.lacks_pivots && rests_.terms_beside_b(c) > most_terms) return false;
    if (!is_wide<T>) return rests_.all_rows_are_within(4 * epsilon, c, r_);
    rounding_limits limits = wanted_.limits;
    limits.of_largest = std::max(limits.of_largest, rounding_of_b_);
    return rests_.are_rounding_errors(c, r_, limits);
  }

  struct correction {
    std::int64_t number;   // from 1
    double before, after;  // what x has left, of all rows
    double size;           // beside x: the next one is about as large as the square
  };
  bool is_enough(const correction& last) const {
    // With the factor of another matrix a search needs fewer steps than corrections that leave more than a tenth.
    if (wanted_.doubts_factor && last.after > last.before / 10) return true;
    // What is small and hardly falls any more has reached the rounding errors.
    if (last.after <= std::sqrt(epsilon) && last.after > last.before / 2) return true;
    // A wide solution of a system in single precision shows at once that it's beyond them, unless the next correction would
    // still change it.
    return last.after <= wanted_.goal && (is_wide<T> ? last.number >= 2 : last.size <= 3e-3);
  }

  // A factor with all its own pivots is that of A but for rounding: it leaves little of b unless A is nearly singular. But it
  // may have grown, and then lost digits that the allowed corrections can't bring back: rows show it, once their terms are
  // known.
  bool may_be_wrong(std::int64_t c, bool knows_terms) const {
    constexpr double lost_digits = is_wide<T> ? 2 * rounding_limits::of_own : sound_row;
    if (wanted_.doubts_factor) return !is_right(c);
    return !(rests_.part_of_b(c, r_) <= usual_rest) || (knows_terms && !rests_.all_rows_are_within(lost_digits, c, r_));
  }

  bool is_sound(std::int64_t c, double most_of_b = sound_rest) const {
    return rests_.all_rows_are_within(std::max(sound_row, rounding_of_b_), c, r_) &&
           rests_.part_of_b_with_rounding(c, r_) <= most_of_b;
  }
  // Beside the terms of a huge x anything seems little, and so does what of b stands in rows with large terms. A nearly
  // singular system may have no other solution: its rows are right, though rounding x leaves somewhat more of b. But where
  // op(A) has a null vector, such an x is made of rounding errors.
  bool is_useful(std::int64_t c, bool has_null_vector) const {
    if (!is_wide<T>) return is_sound(c, most_rest);
    const bool solves_b = rests_.part_of_b_in_any_units(c, r_) <= 0.01;
    if (is_sound(c)) return solves_b || !has_null_vector;
    if (has_right_rows(c) && !has_null_vector) return solves_b;
    return is_bearable(loss(c)) && loss(c) * rests_.terms_beside_b(c) <= 1;  // the larger its terms, the less it may leave
  }
  // Of some row's terms, or of all of b. In this order it's no number where x has one that isn't.
  double loss(std::int64_t c) const {
    return std::max(rests_.part_of_b_with_rounding(c, r_), rests_.largest_part_of_a_row(c, r_));
  }
  bool is_little(double loss) const { return loss <= usual_rest; }
  bool is_bearable(double loss) const { return loss <= most_rest; }

  // An x of single precision before and after a search, by what they leave of b: `after` is that of the rounded one.
  bool has_few_digits(double after) const { return !(after <= 1e-3); }  // nor has what isn't a number any more
  bool is_spoilt(std::int64_t c, double before, double after) const {
    if (has_few_digits(after)) return before <= most_rest;
    return after > usual_rest && before <= usual_rest && is_sound(c);
  }

  // Where a row's pivot was replaced, all that rounding does to b comes together.
  void allow_rounding_of_b(double rows) { rounding_of_b_ = 2 * epsilon * std::sqrt(rows); }

 private:
  static constexpr double epsilon = std::numeric_limits<real_of<T>>::epsilon();  // what x is rounded to in the end
  // Of b. A solution in single precision has all digits of a wide one until the end: much less is left.
  static constexpr double usual_rest = is_wide<T> ? 1.5e-8 : 2e-6, sound_rest = is_wide<T> ? 1.2e-4 : 2e-6;
  // Of b, where no other factor has found a better solution, or none was tried.
  static constexpr double most_rest = is_wide<T> ? 5e-4 : 1e-5;
  // Of a row's terms. A replaced pivot leaves ten times as much in a singular system without a solution, or a hundred times in
  // double precision.
  static constexpr double sound_row = is_wide<T> ? 1e-9 : 1e-5;

  const refinement<T>& wanted_;
  const row_rests<T>& rests_;
  const wide<T>* r_ = nullptr;
  double rounding_of_b_ = 0;
};

}  // namespace nuq::solver
