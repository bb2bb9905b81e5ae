#pragma once

#include "direct_solver/chosen_rows/own_order.hpp"

namespace nuq::solver {

// The rows that weren't chosen, as a system of their own: B, where op(A) = (B C; D E). Replaced pivots and lost digits
// change the Schur complement E - D B⁻¹ C and the steps of solves around it, and no later step could mend that. Solutions with
// B can be corrected like any others, and all of it follows from them.
template <class T, class I>
class other_rows {
 public:
  // `values` are those of the whole matrix, and `transposed` is the caller's parameter or 0.
  other_rows(const call_with_extras<T, I>& call, const T* values, I transposed)
      : call_(call),
        record_(call.system.record),
        n_(record_.scalar_order),
        letters_(record_.kind, solved_by({record_.kind, call.set.pivoting, transposed})),
        whole_(values) {
    std::copy_n(call.parameters, parameter::count, parameters_);
    parameters_[parameter::transposed] = transposed;
    parameters_[parameter::solution_replaces_rhs] = 0;
    parameters_[parameter::refinement_allowed] = 20;  // as far as they help: the caller has none to allow here
  }

  // Comes first. A status, as of all.
  int read() {
    const work_array<I> marks = marks_of_last_rows(record_);
    matrix_pattern<I> whole;
    whole.order = record_.order;
    whole.start = call_.system.start.data();
    whole.columns = call_.system.columns.data();
    whole.last = marks.get();
    return marks && leave_out_last_rows(whole, whole_, others_) ? status::done : status::out_of_memory;
  }
  int factor() {
    return factor_in_own_order(call_, call_.set.others, others_.start.get(), others_.columns.get(), others_.values.get());
  }

  // What the others leave of b for the chosen rows: b₂ - D B⁻¹ b₁. The others keep theirs. b and x may be the same.
  int reduce(std::int64_t columns, const T* b, T* x) {
    const work_array<T> rest = make_work<T>(n_ * columns), solutions = make_work<T>(n_ * columns);
    if (!rest || !solutions) return status::out_of_memory;
    for_all(columns, [&](std::int64_t i, bool is_chosen) { rest[i] = is_chosen ? T(0) : b[i]; });
    if (const int error = solve(columns, rest.get(), solutions.get()); error != status::done) return error;
    multiply(columns, solutions.get(), rest.get());
    for_all(columns, [&](std::int64_t i, bool is_chosen) { x[i] = is_chosen ? b[i] - rest[i] : b[i]; });
    return status::done;
  }

  // And once the chosen rows have their solution in b, that of the others: B⁻¹ (b₁ - C b₂).
  int complete(std::int64_t columns, const T* b, T* x) {
    const work_array<T> rest = make_work<T>(n_ * columns), solutions = make_work<T>(n_ * columns);
    if (!rest || !solutions) return status::out_of_memory;
    for_all(columns, [&](std::int64_t i, bool is_chosen) { solutions[i] = is_chosen ? b[i] : T(0); });
    multiply(columns, solutions.get(), rest.get());
    for_all(columns, [&](std::int64_t i, bool is_chosen) { rest[i] = is_chosen ? T(0) : b[i] - rest[i]; });
    if (const int error = solve(columns, rest.get(), solutions.get()); error != status::done) return error;
    for_all(columns, [&](std::int64_t i, bool is_chosen) { x[i] = is_chosen ? b[i] : solutions[i]; });
    return status::done;
  }

  // The complement by rows: what is left of A's own columns.
  int write_complement(T* to) {
    const std::int64_t size = record_.last_rows, first = n_ - size;
    return each_column_block(size, 32, [&](std::int64_t begin, std::int64_t columns) -> int {
      const work_array<T> unit = make_work<T>(n_ * columns), column = make_work<T>(n_ * columns);
      if (!unit || !column) return status::out_of_memory;
      std::fill_n(unit.get(), n_ * columns, T(0));
      for (std::int64_t j = 0; j < columns; ++j) unit[j * n_ + record_.permutation[first + begin + j] - 1] = 1;
      multiply(columns, unit.get(), column.get());
      if (const int error = reduce(columns, column.get(), column.get()); error != status::done) return error;
      for (std::int64_t j = 0; j < columns; ++j)
        for (std::int64_t i = 0; i < size; ++i) to[i * size + begin + j] = column[j * n_ + record_.permutation[first + i] - 1];
      return status::done;
    });
  }

 private:
  bool is_chosen(std::int64_t row) const { return record_.inverse_permutation[row] > n_ - record_.last_rows; }
  template <class Visit>
  void for_all(std::int64_t columns, const Visit& visit) const {
    for (std::int64_t i = 0; i < n_ * columns; ++i) visit(i, is_chosen(i % n_));
  }
  // By the whole matrix.
  void multiply(std::int64_t columns, const T* x, T* y) const {
    const kept_system<I>& system = call_.system;
    solver::multiply(letters_, n_, system.start.data(), system.columns.data(), whole_, columns, x, T(0), y);
  }

  // x = B⁻¹ b, and 0 in the chosen rows, as in b. A singular B has no complement, but the whole system may have solutions: so
  // that is no error where its factor is wanted as well.
  int solve(std::int64_t columns, T* b, T* x) {
    const call_parameters<I> parameters(parameters_);
    const int error = classic_phases<T, I>(*call_.set.others, parameters, others_.values.get(), call_.threads, nullptr)
                          .factor_and_refine(wanted_phases(phase::solve), 1, nullptr, 0, columns, b, x);
    return error == status::not_positive && !call_.set.extras.lacks_last_rows ? +status::done : error;
  }

  const call_with_extras<T, I>& call_;
  const solver_record<I>& record_;
  std::int64_t n_;
  product_letters letters_;
  const T* whole_;            // the values of A
  matrix_rows<T, I> others_;  // B, and a 1 on the diagonal of each chosen row
  I parameters_[parameter::count];
};

}  // namespace nuq::solver
