/*
 * Factors a scaled op(A) as Q R and solves with it, column by column. factor() finds units for
 * rows and unknowns, writes the scaled matrix M as real rows, thins out long rows, and gives up
 * with not_positive if the estimated fill or work is too large. solve() needs a factor() that
 * returned done: it reuses the units, the size and the handle kept from there. Offsets and column
 * numbers of M count from one, as the handle is told, while the loops here count from zero.
 */
#include "direct_solver/call/orthogonal_factor.hpp"

#include <optional>

#include "direct_solver/refinement/solutions.hpp"
#include "platform/core/solver/analysis/matrix_rows.hpp"

namespace nuq::solver {
namespace {

struct destroy_handle {
  void operator()(nuq_sparse_matrix_i8* handle) const { nuq_sparse_destroy_i8(handle); }
};

// Failures other than lack of memory give not_positive, the same answer as when factor() declines.
int as_solver_status(int of_handle) {
  if (of_handle == NUQ_SPARSE_SUCCESS) return status::done;
  return of_handle == NUQ_SPARSE_NO_MEMORY ? status::out_of_memory : status::not_positive;
}

// Rows with more entries keep the largest one.
void shorten(matrix_rows<double, std::int64_t>& matrix, double most) {
  const auto is_smaller = [](double a, double b) { return std::abs(a) < std::abs(b); };
  double* const values = matrix.values.get();
  std::int64_t kept = 0;
  for (std::int64_t row = 0, next = 0; row < matrix.count; ++row) {
    // start[row] already holds the shortened offset by now, so the old end of each row is carried
    // over in next. With starts 1, 4, 6 and row 0 cut to one entry, start[1] becomes 2, yet row 1
    // still reads from 3 to 5.
    std::int64_t e = std::exchange(next, matrix.start[row + 1] - 1), end = next;
    if (static_cast<double>(end - e) > most) {
      e = std::max_element(values + e, values + end, is_smaller) - values;
      end = e + 1;
    }
    // Entries move within the same arrays. kept never passes e, so nothing is overwritten before
    // it is read.
    for (; e < end; ++e, ++kept) matrix.columns[kept] = matrix.columns[e], values[kept] = values[e];
    matrix.start[row + 1] = kept + 1;
  }
}

// Of columns that meet.
double pairs_in_rows(const matrix_rows<double, std::int64_t>& matrix) {
  double all = 0;
  for (std::int64_t row = 0; row < matrix.count; ++row)
    all += std::pow(static_cast<double>(matrix.start[row + 1] - matrix.start[row]), 2);
  return all;
}

// M is op(A) with its largest values near to 1. Handles only factor real matrices: a complex number counts as two rows and two
// columns.
template <class T, class I>
class orthogonal_factor : public factor_elsewhere {
 public:
  int factor(const void* given) override {
    const auto& call = *static_cast<const factor_solve_call<T, I>*>(given);
    n_ = call.system.record.order;
    find_units_.emplace(call.system, call.values, solved_by(call.rules) != transposition::none);
    if (!(*find_units_)(units_) || !write_rows(call)) return status::out_of_memory;
    // Columns that meet in a row fill R. M without a few long rows is near enough for a search, and many would make R far
    // larger than A's own factor. Complex numbers give M twice the rows, each twice as long.
    constexpr double most_pairs = is_complex<T> ? 400 : 50;
    const double values_of_factor = static_cast<double>(call.system.record.value_count + call.system.record.u_value_count);
    // A longer row alone would count more pairs than the factor has values. With 10,000 values the
    // limit is 100: a row of 150 would add 22,500 pairs, and adds 1 once shortened.
    shorten(rows_, std::sqrt(values_of_factor));
    // Twice the rows with four times the square each make eight times the pairs, hence 400 against
    // 50.
    if (pairs_in_rows(rows_) > most_pairs * values_of_factor) return status::not_positive;
    std::int64_t* const start = rows_.start.get();
    nuq_sparse_matrix_i8* handle = nullptr;
    int error = nuq_sparse_d_create_csr_i8(&handle, 1, rows_.count, rows_.count, start, start + 1, rows_.columns.get(),
                                           rows_.values.get());
    // Owned before the error is looked at, so that each return below leaves the handle to its
    // deleter.
    handle_.reset(handle);
    if (error == NUQ_SPARSE_SUCCESS) error = nuq_sparse_qr_reorder_i8(handle, {NUQ_SPARSE_GENERAL, 0, 0});
    if (error != NUQ_SPARSE_SUCCESS) return as_solver_status(error);
    // A few seconds with one thread. Systems that need more have solutions that are good enough, or none.
    constexpr double most_operations = 5e10;
    // The count depends on the column order, so it has to follow the reordering and come before
    // the costly factorization.
    if (operations_of_qr(*handle) > most_operations) return status::not_positive;
    return as_solver_status(nuq_sparse_d_qr_factorize_i8(handle, nullptr));
  }

  int solve(const void* given) override {
    const auto& call = *static_cast<const factor_solve_call<T, I>*>(given);
    const work_array<number> b = make_work<number>(n_), x = make_work<number>(n_);
    if (!b || !x) return status::out_of_memory;
    // Each column of b is copied before its x is written, so b and x may be the same array.
    for (std::int64_t first = 0; first < n_ * call.columns; first += n_) {
      // M y = b scaled by the row units; the unknowns are then y times their own units.
      for (std::int64_t i = 0; i < n_; ++i) b[i] = number(call.b[first + i]) * units_.of_row(i);
      std::fill_n(x.get(), n_, number(0));
      const int error = nuq_sparse_d_qr_solve_i8(NUQ_SPARSE_AS_IS, handle_.get(), nullptr, NUQ_SPARSE_COLUMN_MAJOR, 1,
                                                 reals(x.get()), rows_.count, reals(b.get()), rows_.count);
      if (error != NUQ_SPARSE_SUCCESS) return as_solver_status(error);
      for (std::int64_t i = 0; i < n_; ++i) call.x[first + i] = static_cast<T>(x[i] * units_.of_unknown(i));
    }
    return status::done;
  }

 private:
  using number = wide<T>;
  // A complex number lies in memory as its real part, then its imaginary part, which matches rows
  // 2 * row and 2 * row + 1 of M.
  static double* reals(number* x) { return reinterpret_cast<double*>(x); }

  // Symmetric kinds come as one triangle. False: no memory.
  bool write_rows(const factor_solve_call<T, I>& call) {
    const kept_system<I>& system = call.system;
    const bool is_triangle = !is_unsymmetric(system.record.kind), is_hermitian = conj_sign(system.record.kind) < 0;
    const transposition op = solved_by(call.rules);
    return rows_.write(n_ * std::int64_t{sizeof(number) / sizeof(double)}, [&](const auto& take) {
      const auto take_op = [&](std::int64_t row, std::int64_t column, number value) {
        if (op == transposition::conjugate_transposed) value = conjugate(value);
        if (op != transposition::none) std::swap(row, column);
        // Only after the swap do row and column belong to op(A), which the units were found for.
        value *= units_.of_row(row) * units_.of_unknown(column);
        if constexpr (is_complex<T>) {
          // A complex number becomes a block of two by two: 3 + 4i gives 3, -4 in the first row
          // and 4, 3 in the second.
          for (const int part : {0, 1}) {
            take(2 * row + part, 2 * column + part, value.real());
            take(2 * row + part, 2 * column + 1 - part, part == 0 ? -value.imag() : value.imag());
          }
        } else {
          take(row, column, value);
        }
      };
      for (I row = 0; row < n_; ++row) {
        for (I e = system.start[row] - 1; e < system.start[row + 1] - 1; ++e) {
          const I column = system.columns[e] - 1;
          const number value(call.values[e]);
          take_op(row, column, value);
          // The diagonal is left out here, or it would be entered twice.
          if (is_triangle && column != row) take_op(column, row, is_hermitian ? conjugate(value) : value);
        }
      }
    });
  }

  std::int64_t n_ = 0;
  std::optional<units_by_size<T, I>> find_units_;
  system_units<real_of<T>> units_;
  matrix_rows<double, std::int64_t> rows_;  // of M
  // Declared after rows_, whose arrays it was created on, and so destroyed before them.
  std::unique_ptr<nuq_sparse_matrix_i8, destroy_handle> handle_;
};

}  // namespace

template <class T, class I>
std::unique_ptr<factor_elsewhere> new_orthogonal_factor() {
  // Null if there is no memory, as nothing is thrown; callers have to check.
  return std::unique_ptr<factor_elsewhere>(new (std::nothrow) orthogonal_factor<T, I>);
}

#define NUQ_ORTHOGONAL_FACTOR(T, I) template std::unique_ptr<factor_elsewhere> new_orthogonal_factor<T, I>();
NUQ_EACH_FACTOR(NUQ_ORTHOGONAL_FACTOR)
#undef NUQ_ORTHOGONAL_FACTOR

}  // namespace nuq::solver
