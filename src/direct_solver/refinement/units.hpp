#pragma once

#include "direct_solver/factor/equilibrate.hpp"

namespace nuq::solver {

// The units of a system's rows and unknowns, as the factors that bring the values of its rows and columns near to 1. Null: all
// are alike. They may only seem to be units: probabilities in a chain of events look the same, and so does a tie that is
// nothing but a rounding error.
template <class R>
struct system_units {
  const R *rows = nullptr, *columns = nullptr;

  double of_row(std::int64_t i) const { return rows == nullptr ? 1 : rows[i]; }
  double of_unknown(std::int64_t i) const { return columns == nullptr ? 1 : columns[i]; }
};

// Most solutions are right without: so they are only found where they are asked for. False: no memory.
template <class R>
using units_finder = std::function<bool(system_units<R>&)>;

// What a factorisation has found for op(A), from row `first` on.
template <class R, class I>
system_units<R> units_of_factor(const solver_record<I>& record, const factor_set<I>& set, bool is_transposed,
                                std::int64_t first = 0) {
  const R* const scaling = record.template scaling_of<R>(set);
  if (scaling == nullptr) return {};
  const R* const of_columns = scaling + first;
  if (!is_unsymmetric(record.kind)) return {of_columns, of_columns};
  const R* const of_rows = of_columns + record.scalar_order;
  return is_transposed ? system_units<R>{of_columns, of_rows} : system_units<R>{of_rows, of_columns};
}

// The same for a matrix that stands in one place, from its values alone. What an analysis has found for its pairs may run away
// along a chain, row by row. This is a `units_finder`, and keeps what it has found.
template <class T, class I>
class units_by_size {
 public:
  units_by_size(const kept_system<I>& system, const T* values, bool is_transposed)
      : rows_{system.record.scalar_order, system.start.data(), system.columns.data()},
        values_(values),
        is_transposed_(is_transposed) {
    record_.kind = system.record.kind;
    record_.scalar_order = rows_.n;
  }

  bool operator()(system_units<real_of<T>>& found) {
    if (!set_.scaling && equilibration<T, I>(record_, set_, false).run(values_, rows_, one_process{}) == status::out_of_memory)
      return false;
    found = units_of_factor<real_of<T>>(record_, set_, is_transposed_);
    return true;
  }

 private:
  whole_rows<I> rows_;
  const T* values_;
  bool is_transposed_;
  solver_record<I> record_;  // as far as scaling needs one
  factor_set<I> set_;
};

// The same for any matrix. Positive definite ones aren't scaled: their diagonal tells, of which `room` gets `count` factors.
// `rows` and `values` are the matrix's, as for an equilibration.
template <class T, class I, class Rows>
system_units<real_of<T>> units_of(const solver_record<I>& record, const factor_set<I>& set, bool is_transposed,
                                  const Rows& rows, const T* values, std::int64_t first, std::int64_t count,
                                  work_array<real_of<T>>& room) {
  using R = real_of<T>;
  if (!is_positive(record.kind)) return units_of_factor<R>(record, set, is_transposed, first);
  room = make_work<R>(count);
  if (!room) return {};
  std::fill_n(room.get(), count, R(1));
  rows.each([&](std::int64_t row, std::int64_t entry, std::int64_t end) {
    while (entry < end && rows.column(entry) != row) ++entry;
    const R size = entry < end ? std::abs(values[entry]) : R(0);
    if (size > 0 && is_finite(size)) room[row - first] = 1 / std::sqrt(size);
  });
  return {room.get(), room.get()};
}

}  // namespace nuq::solver
