#pragma once

#include "direct_solver/call/kept_system.hpp"
#include "direct_solver/chosen_rows/terms_taken.hpp"
#include "direct_solver/refinement/solve_known.hpp"

namespace nuq::solver {

// Whether a factor has lost digits though it has all its own pivots. Refinement mends that in whole solutions, but parts of
// them and Schur complements get none. The answers are statuses, or errors of `transfer`.
template <class T, class I>
class lost_digits {
 public:
  lost_digits(const kept_system<I>& system, kept_factor<I>& set) : system_(system), record_(system.record), set_(set) {}

  // `call` has all but b and x.
  int find_in_solution(const factor_solve_call<T, I>& call, bool& has_lost_some) const {
    const real_of<T> half_of_digits = std::sqrt(std::numeric_limits<real_of<T>>::epsilon());
    const auto units = units_of_factor<real_of<T>>(record_, set_, solved_by(call.rules) != transposition::none);
    const auto solve = [](const factor_solve_call<T, I>& known) { return factor_and_solve(known); };
    bool comes_back;
    const int error = solve_known(call, units, half_of_digits, solve, comes_back);
    if (error == status::done) has_lost_some = !comes_back;
    return error;
  }

  // `complement`: by rows, of the matrix with these values.
  int find_in_complement(const T* values, const T* complement, bool& has_lost_some) const {
    terms_taken<T, I> terms(record_, set_);
    if (!terms.has_memory()) return status::out_of_memory;
    for (std::int64_t place = record_.scalar_order - record_.last_rows; place < record_.scalar_order; ++place) {
      const I row = record_.permutation[place] - 1;
      for (I e = system_.start[row] - 1; e < system_.start[row + 1] - 1; ++e)
        terms.add_entry(row, system_.columns[e] - 1, values[e]);
    }
    const int error = each_panel(record_.first_last_panel() - 1, [&](const panel<T, I>& p) { terms.add_panel(p); });
    has_lost_some = terms.cost_digits_of(complement);
    return error;
  }

 private:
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

  const kept_system<I>& system_;
  const solver_record<I>& record_;
  kept_factor<I>& set_;
};

}  // namespace nuq::solver
