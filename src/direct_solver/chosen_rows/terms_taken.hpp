#pragma once

#include "direct_solver/call/kept_system.hpp"
#include "direct_solver/factor/growth.hpp"
#include "direct_solver/refinement/sums.hpp"
#include "platform/core/solver/supernode/factor.hpp"

namespace nuq::solver {

// What the elimination of the other rows takes from each chosen one. A pivot that is large beside the others may be small
// beside the chosen rows. Then it takes huge terms from these, which the next ones give back but for their rounding errors: so
// this is compared with what a chosen row had and with what is left of it. Where the others' own part of the factor has grown,
// they have lost digits before.
template <class T, class I>
class terms_taken {
 public:
  terms_taken(const solver_record<I>& record, const factor_set<I>& set)
      : record_(record),
        rules_(record.kind, set.pivoting),
        size_(record.last_rows),
        before_(static_cast<I>(record.scalar_order - size_)),
        of_columns_(record.template scaling_of<real_of<T>>(set)),
        of_rows_(of_columns_ + (rules_.unsymmetric ? record.scalar_order : 0)),
        sums_(make_work<double>(2 * size_ + 1)) {
    if (sums_) std::fill_n(sums_.get(), count(), 0.0);
  }

  bool has_memory() const { return sums_ != nullptr; }
  // All of it is sums, which may come from several processes.
  double* sums() { return sums_.get(); }
  std::int64_t count() const { return 2 * size_ + 1; }

  // The matrix's entries, from 0. Those of other rows don't count.
  void add_entry(std::int64_t row, std::int64_t column, T value) {
    const std::int64_t i = record_.inverse_permutation[row] - 1 - before_,
                       j = record_.inverse_permutation[column] - 1 - before_;
    if (i < 0 || j < 0) return;
    had(i) += size_in_factor(i, j, value);
    if (!rules_.unsymmetric && i != j) had(j) += size_in_factor(j, i, value);
  }

  // The panel's part of L D L' or L U, all terms with their sizes.
  void add_panel(const panel<T, I>& p) {
    const I *const end = p.rows + p.row_count, *const rows = std::upper_bound(p.rows, end, before_);
    const position count = end - rows;
    grown() += has_grown_without(p, count);
    if (count == 0) return;
    const T* const lower = p.values + p.height - count;
    const auto sum = [&](const T* column) {
      return ordered_sum<double>(1, count, [&](std::int64_t i) { return static_cast<double>(abs1(column[i])); });
    };
    const auto add = [&](position k, double factor) {
      for (position i = 0; i < count; ++i) taken(rows[i] - 1 - before_) += abs1(lower[k * p.height + i]) * factor;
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

  // `complement`: by rows, in the matrix's own units.
  bool cost_digits_of(const T* complement) const {
    if (sums_[2 * size_] > 0) return true;
    for (std::int64_t i = 0; i < size_; ++i) {
      const double least = sums_[size_ + i] / most_growth<real_of<T>>();
      const T* const row = complement + i * size_;
      if (sums_[i] < least &&
          ordered_sum<double>(1, size_, [&](std::int64_t j) { return size_in_factor(i, j, row[j]); }) < least)
        return true;
    }
    return false;
  }

 private:
  // Chosen rows count from 0 here. They come last in the factor.
  double& had(std::int64_t i) { return sums_[i]; }
  double& taken(std::int64_t i) { return sums_[size_ + i]; }
  double& grown() { return sums_[2 * size_]; }  // panels in which the other rows have lost digits among themselves

  // `chosen`: how many of the panel's rows come last.
  bool has_grown_without(const panel<T, I>& p, position chosen) const {
    const auto most = most_growth<real_of<T>>();
    for (position k = 0; k < p.width; ++k) {
      if (has_grown(p.values + k * p.height, p.height - chosen, most)) return true;
      if (rules_.unsymmetric && has_grown(p.u_values + k * p.below(), p.below() - chosen, most)) return true;
    }
    return false;
  }
  I row_of(std::int64_t i) const { return record_.permutation[before_ + i] - 1; }
  double size_in_factor(std::int64_t i, std::int64_t j, T value) const {
    return static_cast<double>(abs1(value)) * of_rows_[row_of(i)] * of_columns_[row_of(j)];
  }

  const solver_record<I>& record_;
  factor_rules rules_;
  std::int64_t size_;
  I before_;  // rows that aren't chosen
  const real_of<T>*of_columns_, *of_rows_;
  work_array<double> sums_;
};

}  // namespace nuq::solver
