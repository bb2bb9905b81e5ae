#pragma once

#include <cmath>
#include <functional>
#include <numeric>

#include "direct_solver/call/kept_system.hpp"
#include "direct_solver/refinement/sums.hpp"
#include "platform/core/solver/analysis/power_of_two.hpp"

// Unknowns and equations have units, and whether a pivot is small can only be said against its own row and column. So each
// factorisation brings its matrix's values near to 1, beginning with what the analysis has found for the values that it knew.
// All factors are powers of two: scaling rounds nothing.
namespace nuq::solver {

// Of a matrix that stands in one place. The arrays count from 1.
template <class I>
struct whole_rows {
  std::int64_t n;
  const I *start, *columns;

  template <class Visit>
  void each(const Visit& visit) const {
    for (std::int64_t row = 0; row < n; ++row) visit(row, start[row] - 1, start[row + 1] - 1);
  }
  std::int64_t column(std::int64_t entry) const { return columns[entry] - 1; }
};

struct one_process {
  bool all_have(bool mine) const { return mine; }
  void share_largest(double*, std::int64_t) const {}
};

// Finds the scaling of a factor's next values: the largest one of each row and column then lies between 1/4 and 4.
template <class T, class I>
class equilibration {
 public:
  // With `keeps_last_rows` those that come last aren't factored, and come out as they are.
  equilibration(solver_record<I>& record, factor_set<I>& set, bool keeps_last_rows)
      : record_(record), set_(set), n_(record.scalar_order), first_kept_(keeps_last_rows ? n_ - record.last_rows : n_) {}

  // `rows` are those of this process: each(visit) calls visit(row, first entry, one past the last), column(entry) says where
  // one stands, all from 0. `processes` find the same factors. A status: a matrix of zeros has no pivot, and no unit either in
  // which one could take its place.
  template <class Rows, class Processes>
  int run(const T* values, const Rows& rows, const Processes& processes) {
    if (!processes.all_have(sizes_.allocate(count(), record_.memory))) return status::out_of_memory;
    const auto suit = [&](const R* factors) {
      find_sizes(values, rows, factors);
      processes.share_largest(sizes_.data(), count());
      return are_near();
    };
    const R* const found = record_.scaling.template values<R>();
    const bool is_near = found != nullptr && suit(found);
    if (is_near && first_kept_ == n_) {
      set_.scaling.release();  // those of the record count
    } else {
      const bool has_memory = set_.scaling || set_.scaling.template allocate<R>(count(), record_.memory);
      if (!processes.all_have(has_memory)) return status::out_of_memory;
      R* const factors = set_.scaling.template values<R>();
      // Where the analysis knew next to nothing, its factors may leave the range of numbers now.
      const bool begins_there = found != nullptr && std::all_of(sizes_.begin(), sizes_.end(), is_finite<double>);
      begins_there ? std::copy_n(found, count(), factors) : std::fill_n(factors, count(), R(1));
      set_kept(factors, 0);  // so that their values don't count for others
      constexpr int most_rounds = 10;
      for (int round = 0; round < most_rounds && !suit(factors); ++round)
        for (std::int64_t i = 0; i < count(); ++i) adjust(factors[i], sizes_[i]);
      set_kept(factors, 1);
    }
    const bool has_any = std::any_of(sizes_.begin(), sizes_.end(), [](double size) { return size != 0; });
    return has_any || first_kept_ < n_ ? status::done : status::not_positive;
  }

  // Whether these values are near to 1 by the scaling of the last ones. Without memory nobody knows.
  template <class Rows>
  bool still_suits(const T* values, const Rows& rows) {
    const R* const factors = record_.template scaling_of<R>(set_);
    if (factors == nullptr || !sizes_.allocate(count(), record_.memory)) return false;
    find_sizes(values, rows, factors);
    return are_near();
  }

 private:
  using R = real_of<T>;

  std::int64_t count() const { return is_unsymmetric(record_.kind) ? 2 * n_ : n_; }
  std::int64_t rows_from() const { return is_unsymmetric(record_.kind) ? n_ : 0; }

  void set_kept(R* factors, R factor) const {
    for (std::int64_t place = first_kept_; place < n_; ++place) {
      const I row = record_.permutation[place] - 1;
      factors[row] = factors[rows_from() + row] = factor;
    }
  }

  // The largest scaled ones of each column and row.
  template <class Rows>
  void find_sizes(const T* values, const Rows& rows, const R* factors) {
    const R* const of_rows = factors + rows_from();
    double *const in_columns = sizes_.data(), *const in_rows = in_columns + rows_from();
    std::fill_n(in_columns, count(), 0.0);
    rows.each([&](std::int64_t row, std::int64_t first, std::int64_t end) {
      const double own = of_rows[row];
      double largest = 0;
      for (std::int64_t e = first; e < end; ++e) {
        const std::int64_t column = rows.column(e);
        const double size = static_cast<double>(abs1(values[e])) * factors[column] * own;
        largest = std::max(largest, size);
        in_columns[column] = std::max(in_columns[column], size);
      }
      in_rows[row] = std::max(in_rows[row], largest);
    });
  }

  bool are_near() const { return std::transform_reduce(sizes_.begin(), sizes_.end(), 0, std::plus<>(), is_far) == 0; }
  // Zeros have no size, and what isn't finite has none that could be mended.
  static int is_far(double size) {
    constexpr double most = std::numeric_limits<double>::max();
    return ((size > 0) & (size < 0.25)) | ((size > 4) & (size <= most));
  }
  // A row and its columns share what they need: each takes half.
  static void adjust(R& factor, double size) {
    if (is_far(size) == 0) return;
    constexpr double least = 4.0 * std::numeric_limits<R>::min();
    factor = static_cast<R>(std::clamp(factor * power_of_two<double>(-std::ilogb(size) / 2.0), least, 1 / least));
  }

  solver_record<I>& record_;
  factor_set<I>& set_;
  std::int64_t n_, first_kept_;
  array<double> sizes_;
};

template <class I>
whole_rows<I> rows_of(const kept_system<I>& system) {
  return {system.record.scalar_order, system.start.data(), system.columns.data()};
}

// Of a matrix that stands in one place. A status.
template <class T, class I>
int equilibrate(kept_system<I>& system, factor_set<I>& set, const T* values, bool keeps_last_rows = false) {
  if (is_positive(system.record.kind)) return status::done;
  equilibration<T, I> factors(system.record, set, keeps_last_rows);
  return factors.run(values, rows_of(system), one_process{});
}

// Unless the caller has a limit of his own for pivots: it is meant for the values as the analysis has left them.
template <class T, class I>
int equilibrate_unless_limited(kept_system<I>& system, factor_set<I>& set, const T* values, const real_of<T>* limit) {
  if (limit == nullptr) return equilibrate(system, set, values);
  set.scaling.release();
  return status::done;
}

}  // namespace nuq::solver
