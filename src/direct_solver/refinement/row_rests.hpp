#pragma once

#include <limits>

#include "direct_solver/refinement/accuracy.hpp"
#include "direct_solver/refinement/units.hpp"
#include "direct_solver/refinement/wide.hpp"

namespace nuq::solver {

// What columns x leave of op(A) x = b, r = op(A) x - b. Rows have units: so each row's rest counts against its own terms, which
// are what the row adds up, b included, and a huge row excuses no other. Until terms are found, all rows count against b.
template <class T>
class row_rests {
 public:
  using number = wide<T>;

  row_rests(std::int64_t n, std::int64_t columns, const summing_team& team, const units_finder<real_of<T>>& find_units)
      : n_(n), columns_(columns), team_(team), find_units_(find_units) {}

  [[nodiscard]] bool allocate() { return (sizes_of_b_ = make_work<double>(columns_)) != nullptr; }

  // False: no memory.
  [[nodiscard]] bool find_units() { return has_units_ = !find_units_ || find_units_(units_); }

  // `terms` has room for a number for each of b's.
  void take(const T* b, number* terms) {
    b_ = b;
    terms_ = terms;
    for (std::int64_t c = 0; c < columns_; ++c) sizes_of_b_[c] = norm(team_, n_, b + c * n_);
  }

  double size_of_b(std::int64_t c) const { return sizes_of_b_[c]; }

  template <class Multiply>
  void find(const Multiply& multiply, const number* x, number* r) const {
    multiply(x, r);
    each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) { r[i] -= number(b_[i]); });
  }
  // The terms as well. They stay until the next time: small corrections hardly change them. An unknown that is nothing beside
  // the largest one has no digits to lose, so each counts as no less than a small part of that, once there are units. `sizes`
  // is room for as many numbers as x has. False: no memory.
  template <class Multiply>
  bool find_with_terms(const Multiply& multiply, const number* x, number* r, number* sizes) {
    for (std::int64_t c = 0; c < columns_; ++c) {
      const number* const own = x + c * n_;
      const auto in_unit = [&](std::int64_t i) { return own[i] / units_.of_unknown(i); };
      const double least = has_units_ ? without_digits * norm(team_, n_, own) : 0;
      const double least_in_unit = has_units_ ? without_digits * norm(team_, n_, found_vector{in_unit}) : 0;
      each_element(team_.threads, n_, 2 * sizeof(number), [&](std::int64_t i) {
        sizes[c * n_ + i] = abs1(own[i]) + std::min(least, least_in_unit * units_.of_unknown(i));
      });
    }
    if (!multiply.with_terms(team_, x, sizes, r, terms_)) return false;
    for (std::int64_t c = 0; c < columns_; ++c) {
      each_element(team_.threads, n_, 5 * sizeof(number), [&](std::int64_t i) {
        r[c * n_ + i] -= number(b_[c * n_ + i]);
        terms_[c * n_ + i] += abs1(number(b_[c * n_ + i]));
      });
    }
    has_terms_ = true;
    return true;
  }

  // What is left in all rows of a column together, each against its own terms.
  template <class Vector>
  double of_all_rows(std::int64_t c, const Vector* r) const {
    if (!has_terms_) return part_of_b(c, r);
    return std::sqrt(team_.add(ordered_sum<double>(team_.threads, n_, [&](std::int64_t i) {
      const double rest = part_of_row(c * n_ + i, r);
      return rest * rest;
    })));
  }
  // Rows can't tell that a singular system has no solution: its x is huge, and beside such terms any b is little. Numbers that
  // cancel by chance seem to leave nothing: rounding errors have either sign, and of what a row adds up about a third of their
  // sum is left.
  double part_of_b_with_rounding(std::int64_t c, const number* r) const {
    return std::max(part_of_b(c, r), std::numeric_limits<double>::epsilon() / 3 * terms_beside_b(c));
  }
  // In the units of the rows or in the caller's: the larger part counts.
  double part_of_b_in_any_units(std::int64_t c, const number* r) const {
    const double rounding = std::numeric_limits<double>::epsilon() / 3 * norm(team_, n_, terms_ + c * n_);
    return std::max(part_of_b_with_rounding(c, r), std::max(norm(team_, n_, r + c * n_), rounding) / sizes_of_b_[c]);
  }
  double terms_beside_b(std::int64_t c) const {
    return beside_b(c, [&](std::int64_t i) { return terms_[c * n_ + i]; });
  }
  double part_of_b(std::int64_t c, const number* r) const {
    return beside_b(c, [&](std::int64_t i) { return r[c * n_ + i]; });
  }
  double part_of_b_from_weighed(std::int64_t c, const number* weighed) const {
    return beside_b(c, [&](std::int64_t i) { return weighed[c * n_ + i] * std::real(terms_[c * n_ + i]); });
  }

  bool are_rounding_errors(std::int64_t c, const number* r, const rounding_limits& limits) const {
    double largest = 0;
    for (std::int64_t i = c * n_; i < (c + 1) * n_; ++i) largest = std::max<double>(largest, std::real(terms_[i]));
    const double most = limits.of_largest * team_.add(largest);
    return all_rows(c, [&](std::int64_t i) { return part_of_row(i, r) <= limits.of_own && abs1(r[i]) <= most; });
  }
  double largest_part_of_a_row(std::int64_t c, const number* r) const {
    double largest = 0;
    for (std::int64_t i = c * n_; i < (c + 1) * n_; ++i) largest = std::max(largest, part_of_row(i, r));
    return team_.add(largest);  // of several processes: no less than the largest
  }
  bool all_rows_are_within(double limit, std::int64_t c, const number* r) const {
    return all_rows(c, [&](std::int64_t i) { return part_of_row(i, r) <= limit; });
  }

  // For x = 0, where rows without a load would have no terms.
  void set_terms_to_size_of_b(std::int64_t c) const {
    for (std::int64_t i = 0; i < n_; ++i) terms_[c * n_ + i] = sizes_of_b_[c];
  }

  // Vectors in units of the terms. A row without any has nothing that counts.
  void weigh(number* r) const {
    each_element(team_.threads, n_ * columns_, 3 * sizeof(number), [&](std::int64_t i) {
      const double terms = std::real(terms_[i]);
      r[i] = terms == 0 ? 0 : r[i] / terms;
    });
  }
  void unweigh(const number* weighed, number* r) const {
    each_element(team_.threads, n_ * columns_, 3 * sizeof(number),
                 [&](std::int64_t i) { r[i] = weighed[i] * std::real(terms_[i]); });
  }

 private:
  static constexpr double without_digits = 1e-7;

  // In the units of the rows, once there are some.
  template <class Element>
  double beside_b(std::int64_t c, const Element& element) const {
    if (!has_units_) return norm(team_, n_, found_vector<Element>{element}) / sizes_of_b_[c];
    const auto in_unit = [&](std::int64_t i) { return element(i) * units_.of_row(i); };
    const auto of_b = [&](std::int64_t i) { return number(b_[c * n_ + i]) * units_.of_row(i); };
    return norm(team_, n_, found_vector{in_unit}) / norm(team_, n_, found_vector{of_b});
  }
  template <class Vector>
  double part_of_row(std::int64_t i, const Vector* r) const {
    const double terms = std::real(terms_[i]);
    return terms == 0 ? 0 : abs1(r[i]) / terms;
  }
  template <class Holds>
  bool all_rows(std::int64_t c, const Holds& holds) const {
    const auto fails = [&](std::int64_t i) -> std::int64_t { return !holds(c * n_ + i); };
    return team_.all_have(ordered_sum<std::int64_t>(team_.threads, n_, fails) == 0);
  }

  std::int64_t n_, columns_;
  const summing_team& team_;
  const units_finder<real_of<T>>& find_units_;
  system_units<real_of<T>> units_;
  const T* b_ = nullptr;
  work_array<double> sizes_of_b_;
  number* terms_ = nullptr;
  bool has_terms_ = false, has_units_ = false;
};

}  // namespace nuq::solver
