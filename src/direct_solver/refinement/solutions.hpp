#pragma once

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/refinement/refine.hpp"
#include "direct_solver/refinement/residual.hpp"
#include "direct_solver/solve/column_blocks.hpp"

namespace nuq::solver {

// The system that a factor solves by these rules.
inline transposition solved_by(const solve_rules& rules) {
  if (rules.unsymmetric && !rules.transposed) return transposition::none;
  if (rules.unsymmetric) return rules.conjugated ? transposition::conjugate_transposed : transposition::transposed;
  if (!rules.conjugated) return transposition::none;
  return rules.hermitian ? transposition::transposed : transposition::conjugate_transposed;
}

// op(A) times some vectors, for refinement.
template <class T, class I>
class kept_matrix {
 public:
  kept_matrix(const kept_system<I>& system, transposition op, const T* values)
      : system_(system), letters_(system.record.kind, op), op_(op), values_(values) {}

  std::int64_t vectors = 1;  // at once

  void operator()(const T* x, T* y) const {
    multiply(letters_, n(), system_.start.data(), system_.columns.data(), values_, vectors, x, T(0), y);
  }

  // The largest element of |op(A)| |x|, for one vector. No number without memory, and where one thread would take long.
  double largest_terms(const T* x) const {
    constexpr std::int64_t most_entries = 500'000;
    if (!sums_ && system_.columns.size() <= most_entries) sums_ = make_work<double>(n());
    if (!sums_) return std::numeric_limits<double>::quiet_NaN();
    std::fill_n(sums_.get(), n(), 0.0);
    const bool is_whole = is_unsymmetric(system_.record.kind), is_turned = is_whole && op_ != transposition::none;
    for (std::int64_t row = 0; row < n(); ++row) {
      double sum = 0;
      const double own = size(x[row]);
      for (I e = system_.start[row] - 1; e < system_.start[row + 1] - 1; ++e) {
        const std::int64_t column = system_.columns[e] - 1;
        const double value = size(values_[e]);
        if (!is_turned) sum += value * size(x[column]);
        if (is_turned || (!is_whole && column != row)) sums_[column] += value * own;
      }
      sums_[row] += sum;
    }
    return largest(n(), sums_.get());
  }

 private:
  std::int64_t n() const { return system_.record.scalar_order; }
  // std::abs takes ten times as long for complex numbers.
  static double size(T value) { return is_complex<T> ? std::sqrt(std::norm(value)) : std::abs(std::real(value)); }

  const kept_system<I>& system_;
  product_letters letters_;
  transposition op_;
  const T* values_;
  mutable work_array<double> sums_;
};

// Corrects what a call has made of its right-hand sides, with the call's own factor and values. `wanted` has the rest: how many
// corrections, and the goal.
template <class T, class I>
int refine_solutions(const factor_solve_call<T, I>& call, refinement<T> wanted, typename refinement<T>::outcome& end) {
  const kept_system<I>& system = call.system;
  end = {};
  if (!system.has_factor(call.factor_number)) return status::invalid;
  factor_solve_call<T, I> correction = call;
  correction.factors = false;
  correction.solves = true;
  correction.step = step::all;
  wanted.n = system.record.scalar_order;
  wanted.team = call.threads;
  if (wanted.allowed <= 0) return status::done;
  work_array<wide<T>> room;
  const wide<T>* const values = as_wide(call.threads, system.columns.size(), call.values, room);
  if (values == nullptr) return status::out_of_memory;
  kept_matrix<wide<T>, I> matrix(system, solved_by(call.rules), values);
  const auto correct = [&](std::int64_t first, std::int64_t columns) {
    wanted.columns = correction.columns = matrix.vectors = columns;
    wanted.b = call.b + first * wanted.n;
    wanted.x = call.x + first * wanted.n;
    typename refinement<T>::outcome of_block;
    const int result = wanted.run(
        matrix,
        [&](const T* r, T* d) {
          std::int64_t replaced;
          correction.b = r;
          correction.x = d;
          return factor_and_solve(correction, replaced);
        },
        of_block);
    end.corrections = std::max(end.corrections, of_block.corrections);
    end.is_useless = end.is_useless || of_block.is_useless;
    return result;
  };
  const factor_place place = system.factors[call.factor_number - 1].place;
  const factor_reads from = place == factor_place::disk ? factor_reads::disk : factor_reads::memory;
  std::int64_t at_once = columns_at_once<T>(wanted.n, from);
  if (wanted.spares_exact && from == factor_reads::memory) at_once = std::min(at_once, near_columns<T>(wanted.n, call.threads));
  return each_column_block(call.columns, at_once, correct);
}

}  // namespace nuq::solver
