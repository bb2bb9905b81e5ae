#pragma once

#include "direct_solver/call/kept_system.hpp"
#include "direct_solver/refinement/residual.hpp"
#include "direct_solver/refinement/sums.hpp"
#include "direct_solver/refinement/units.hpp"
#include "platform/core/solver/supernode/factor.hpp"

namespace nuq::solver {

// Whether a factor has lost digits though it has all its own pivots. Refinement mends that in whole solutions, but parts of
// them and Schur complements get none. The answers are statuses, or errors of `transfer`.
template <class T, class I>
class lost_digits {
 public:
  lost_digits(const kept_system<I>& system, kept_factor<I>& set)
      : system_(system),
        record_(system.record),
        set_(set),
        rules_(record_.kind, set.pivoting),
        size_(record_.last_rows),
        of_columns_(record_.template scaling_of<real_of<T>>(set)),
        of_rows_(of_columns_ + (rules_.unsymmetric ? record_.scalar_order : 0)) {}

  // A solve should bring back a known solution, at least the first half of its digits. `call` has all but b and x.
  int find_in_solution(factor_solve_call<T, I> call, bool& has_lost_some) const {
    const std::int64_t n = record_.scalar_order;
    const work_array<T> known = make_work<T>(n), b = make_work<T>(n), x = make_work<T>(n);
    if (!known || !b || !x) return status::out_of_memory;
    const transposition op = solved_by(call.rules);
    const system_units units = units_of_factor<real_of<T>>(record_, set_, op != transposition::none);
    for (std::int64_t i = 0; i < n; ++i) {
      const double digits = 1 + std::fmod(0.618033988749895 * static_cast<double>(i), 1);  // rounding errors of few may cancel
      known[i] = static_cast<real_of<T>>(units.of_unknown(i) * digits);
    }
    multiply(product_letters(record_.kind, op), n, system_.start.data(), system_.columns.data(), call.values, 1, known.get(),
             T(0), b.get());
    call.b = b.get();
    call.x = x.get();
    if (const int error = factor_and_solve(call); error != status::done) return error;
    const real_of<T> most = std::sqrt(std::numeric_limits<real_of<T>>::epsilon());
    has_lost_some = false;
    for (std::int64_t i = 0; i < n && !has_lost_some; ++i) has_lost_some = !(abs1(x[i] - known[i]) <= most * abs1(known[i]));
    return status::done;
  }

  // A pivot that is large beside the other rows may be small beside the chosen ones. Then it takes huge terms from these, which
  // the next ones give back but for their rounding errors. So what has been taken from each chosen row is compared with what it
  // had and with what is left. `complement`: by rows, of the matrix with these values.
  int find_in_complement(const T* values, const T* complement, bool& has_lost_some) {
    has_lost_some = false;
    of_ = make_work<row_terms>(size_);
    if (!of_) return status::out_of_memory;
    std::fill_n(of_.get(), size_, row_terms{0, 0});
    add_entries(values);
    const int error = each_panel(record_.first_last_panel() - 1, [&](const panel<T, I>& p) { add_taken_by(p); });
    for (std::int64_t i = 0; i < size_ && !has_lost_some; ++i) {
      const double least = of_[i].taken / most_growth<real_of<T>>();
      has_lost_some = of_[i].had < least && left_in(complement, i) < least;
    }
    return error;
  }

 private:
  struct row_terms {
    double had, taken;
  };

  template <class Visit>
  int each_panel(I last, const Visit& visit) const {
    const factor<T, I> all = record_.template factor<T>(set_);
    paged_factor<I>& paged = set_.extras.paged;
    if (!paged.in_use) {
      for (I s = 1; s <= last; ++s) visit(panel_of(all, s));
      return status::done;
    }
    panel_window<T, I> window(all, paged);
    if (!window.allocate()) return status::out_of_memory;
    for (I s = 1; s <= last;) {
      const I end = s + window.count_that_fit(s, last);
      if (const int error = window.read(s, end - 1); error != transfer::done) return error;
      for (; s < end; ++s) visit(panel_of(window.panels(), s));
    }
    return status::done;
  }

  // Chosen rows count from 0 here. They come last in the factor.
  I row_of(std::int64_t chosen) const { return record_.permutation[record_.scalar_order - size_ + chosen] - 1; }
  double size_in_factor(std::int64_t i, std::int64_t j, T value) const {
    return static_cast<double>(abs1(value)) * of_rows_[row_of(i)] * of_columns_[row_of(j)];
  }

  double left_in(const T* complement, std::int64_t i) const {
    const T* const row = complement + i * size_;
    return ordered_sum<double>(1, size_, [&](std::int64_t j) { return size_in_factor(i, j, row[j]); });
  }
  void add_entries(const T* values) const {
    for (std::int64_t i = 0; i < size_; ++i) {
      for (I e = system_.start[row_of(i)] - 1; e < system_.start[row_of(i) + 1] - 1; ++e) {
        const std::int64_t j = record_.inverse_permutation[system_.columns[e] - 1] - 1 - (record_.scalar_order - size_);
        if (j < 0) continue;
        of_[i].had += size_in_factor(i, j, values[e]);
        if (!rules_.unsymmetric && i != j) of_[j].had += size_in_factor(j, i, values[e]);
      }
    }
  }

  // The panel's part of L D L' or L U, all terms with their sizes.
  void add_taken_by(const panel<T, I>& p) const {
    const I before = record_.order - static_cast<I>(size_);
    const I *const end = p.rows + p.row_count, *const rows = std::upper_bound(p.rows, end, before);
    const position count = end - rows;
    if (count == 0) return;
    const T* const lower = p.values + p.height - count;
    const auto sum = [&](const T* column) {
      return ordered_sum<double>(1, count, [&](std::int64_t i) { return static_cast<double>(abs1(column[i])); });
    };
    const auto add = [&](position k, double factor) {
      for (position i = 0; i < count; ++i) of_[rows[i] - 1 - before].taken += abs1(lower[k * p.height + i]) * factor;
    };
    const auto pivot = [&](position i, position k) { return static_cast<double>(abs1(p.values[k * p.height + i])); };
    for (position k = 0; k < p.width; ++k) {
      if (rules_.unsymmetric) {
        add(k, sum(p.u_values + (k + 1) * p.below() - count));
      } else if (!rules_.bunch_kaufman() || p.pivots[k] > 0) {
        add(k, pivot(k, k) * sum(lower + k * p.height));
      } else {  // one of two rows
        const double first = sum(lower + k * p.height), second = sum(lower + (k + 1) * p.height);
        add(k, pivot(k, k) * first + pivot(k + 1, k) * second);
        add(k + 1, pivot(k + 1, k) * first + pivot(k + 1, k + 1) * second);
        ++k;
      }
    }
  }

  const kept_system<I>& system_;
  const solver_record<I>& record_;
  kept_factor<I>& set_;
  factor_rules rules_;
  std::int64_t size_;
  const real_of<T>*of_columns_, *of_rows_;
  work_array<row_terms> of_;  // for each chosen row
};

}  // namespace nuq::solver
