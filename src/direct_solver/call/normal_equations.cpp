#include "direct_solver/call/normal_equations.hpp"

#include "direct_solver/call/on_disk.hpp"
#include "direct_solver/refinement/solutions.hpp"
#include "platform/core/solver/analysis/analyse.hpp"
#include "platform/core/solver/analysis/matrix_rows.hpp"

namespace nuq::solver {
namespace {

template <class N, class I>
void scale(matrix_rows<N, I>& matrix, const double* of_rows, const double* of_columns) {
  for (I row = 0; row < matrix.count; ++row)
    matrix.each_in(row, [&](I column, N& value) { value *= of_rows[row] * of_columns[column]; });
}

// Rows with more entries keep the largest one.
template <class N, class I>
void shorten(matrix_rows<N, I>& matrix, double most) {
  const auto is_smaller = [](N a, N b) { return abs1(a) < abs1(b); };
  N* const values = matrix.values.get();
  I kept = 0;
  for (I row = 0, next = 0; row < matrix.count; ++row) {
    I e = std::exchange(next, matrix.start[row + 1] - 1), end = next;
    if (end - e > most) {
      e = static_cast<I>(std::max_element(values + e, values + end, is_smaller) - values);
      end = e + 1;
    }
    for (; e < end; ++e, ++kept) matrix.columns[kept] = matrix.columns[e], values[kept] = values[e];
    matrix.start[row + 1] = kept + 1;
  }
}

// One step towards rows with all values near to 1. Where only the largest ones are, small ones that stand for other units seem
// to be next to nothing, and AᴴA loses twice their digits. The factors here are 16th roots: among these a row's largest value
// hides no other, and rounding errors still count for little.
template <class N, class I>
void even_out(const matrix_rows<N, I>& matrix, double* of_rows, const double* of_columns) {
  for (I row = 0; row < matrix.count; ++row) {
    double sum = 0, squares = 0;
    matrix.each_in(row, [&](I column, N value) {
      const double size = std::sqrt(std::sqrt(std::sqrt(std::sqrt(abs1(value))))) * of_rows[row] * of_columns[column];
      sum += size;
      squares += size * size;
    });
    if (sum / squares > 0) of_rows[row] *= sum / squares;
  }
}

// The upper triangle of AᴴA, for matrix_rows::write(). The products of sparse handles do the same, but they build on this
// solver.
template <class N, class I>
struct squared_matrix {
  const matrix_rows<N, I>&rows, &mirrored;  // A, and Aᴴ
  I n = rows.count;
  work_array<N> sums = make_work<N>(n);  // of a row
  work_array<I> columns = make_work<I>(n), latest_row = make_work<I>(n);

  bool has_memory() const { return sums && columns && latest_row; }

  template <class Take>
  void operator()(const Take& take) const {
    std::fill_n(latest_row.get(), n, I(-1));
    for (I row = 0; row < n; ++row) {
      I count = 0;
      mirrored.each_in(row, [&](I other, N factor) {
        rows.each_in(other, [&](I column, N value) {
          if (column < row) return;
          if (latest_row[column] != row) {
            latest_row[column] = row;
            columns[count++] = column;
            sums[column] = 0;
          }
          sums[column] += factor * value;
        });
      });
      for (I i = 0; i < count; ++i) take(row, columns[i], sums[columns[i]]);
    }
  }
};

// M is op(A) with all values near to 1: M = R op(A) C. What the analysis has found for its own pivots may be far from that.
template <class T, class I>
class normal_equations : public factor_elsewhere {
 public:
  int factor(const void* given) override {
    const auto& call = *static_cast<const factor_solve_call<T, I>*>(given);
    const solver_record<I>& record = call.system.record;
    n_ = record.order;
    if (!take_matrix(call)) return status::out_of_memory;
    matrix_rows<number, I> mirrored;
    if (!write_mirrored(mirrored) || !find_units(mirrored)) return status::out_of_memory;
    scale(matrix_, units_.rows, units_.columns);
    scale(mirrored, units_.columns, units_.rows);
    if (const int error = look_for_null_vector(call); error != status::done) return error;
    // Long rows fill MᴴM up, and long columns MMᴴ.
    solves_first_ = products(mirrored) < products(matrix_);
    if (solves_first_) std::swap(matrix_, mirrored);
    const double values_of_factor = static_cast<double>(record.value_count + record.u_value_count);
    const double most = std::min(20 * values_of_factor, static_cast<double>(std::numeric_limits<I>::max()));
    if (products(matrix_) > most) {
      // With long rows as well as long columns. M without a few long ones is near enough for a search.
      shorten(matrix_, std::sqrt(values_of_factor));
      if (products(matrix_) > most) return status::not_positive;
      if (!write_mirrored(mirrored)) return status::out_of_memory;
    }
    const bool on_disk = call.system.factors[call.factor_number - 1].place == factor_place::disk;
    return factor_squares(mirrored, on_disk, call.threads);
  }

  // x = C M⁻¹ R b, with M⁻¹ = (MᴴM)⁻¹ Mᴴ = Mᴴ (MMᴴ)⁻¹.
  int solve(const void* given) override {
    const auto& call = *static_cast<const factor_solve_call<T, I>*>(given);
    const std::int64_t numbers = n_ * call.columns;
    const work_array<number> x = make_work<number>(numbers), product = make_work<number>(numbers);
    if (!x || !product) return status::out_of_memory;
    for (std::int64_t i = 0; i < numbers; ++i) x[i] = number(call.b[i]) * units_.of_row(i % n_);
    if (!solves_first_) multiply(transposition::conjugate_transposed, call.columns, x.get(), product.get());
    factor_solve_call<number, I> squares = call_for_squares(call.threads);
    squares.solves = true;
    squares.columns = call.columns;
    squares.b = solves_first_ ? x.get() : product.get();
    squares.x = solves_first_ ? product.get() : x.get();
    if (const int error = factor_and_solve(squares); error != status::done) return error;
    if (solves_first_) multiply(transposition::none, call.columns, product.get(), x.get());
    for (std::int64_t i = 0; i < numbers; ++i) call.x[i] = static_cast<T>(x[i] * units_.of_unknown(i % n_));
    return status::done;
  }

 private:
  using number = wide<T>;
  static constexpr matrix_kind kind = is_complex<T> ? matrix_kind::complex_unsymmetric : matrix_kind::real_unsymmetric;
  static constexpr matrix_kind square_kind = is_complex<T> ? matrix_kind::hermitian_positive : matrix_kind::real_positive;

  // Symmetric kinds come as one triangle. False: no memory.
  bool take_matrix(const factor_solve_call<T, I>& call) {
    const kept_system<I>& system = call.system;
    const bool is_triangle = !is_unsymmetric(system.record.kind), is_hermitian = conj_sign(system.record.kind) < 0;
    const transposition op = solved_by(call.rules);
    return matrix_.write(n_, [&](const auto& take) {
      const auto take_op = [&](I row, I column, number value) {
        if (op == transposition::conjugate_transposed) value = conjugate(value);
        if (op != transposition::none) std::swap(row, column);
        take(row, column, value);
      };
      for (I row = 0; row < n_; ++row) {
        for (I e = system.start[row] - 1; e < system.start[row + 1] - 1; ++e) {
          const I column = system.columns[e] - 1;
          const number value(call.values[e]);
          take_op(row, column, value);
          if (is_triangle && column != row) take_op(column, row, is_hermitian ? conjugate(value) : value);
        }
      }
    });
  }
  // False: no memory.
  bool write_mirrored(matrix_rows<number, I>& mirrored) const {
    return mirrored.write(n_, [&](const auto& take) {
      for (I row = 0; row < n_; ++row)
        matrix_.each_in(row, [&](I column, number value) { take(column, row, conjugate(value)); });
    });
  }
  // False: no memory.
  bool find_units(const matrix_rows<number, I>& mirrored) {
    constexpr int rounds = 10;
    factors_ = make_work<double>(2 * std::int64_t{n_});
    if (!factors_) return false;
    double *const of_rows = factors_.get(), *const of_columns = of_rows + n_;
    std::fill_n(of_rows, 2 * std::int64_t{n_}, 1.0);
    for (int round = 0; round < rounds; ++round) {
      even_out(matrix_, of_rows, of_columns);
      even_out(mirrored, of_columns, of_rows);
    }
    for (std::int64_t i = 0; i < 2 * std::int64_t{n_}; ++i) factors_[i] = power_of_two<double>(16 * std::log2(factors_[i]));
    units_ = {of_rows, of_columns};
    return true;
  }
  double products(const matrix_rows<number, I>& matrix) const {
    double all = 0;
    for (I row = 0; row < n_; ++row) all += std::pow(static_cast<double>(matrix.start[row + 1] - matrix.start[row]), 2);
    return all;
  }

  // MᴴM is of no use where M makes next to nothing of some vector. The call's own factor finds that if there is one: its x is
  // near to it, and the solution of op(A) y = x is nearer.
  int look_for_null_vector(factor_solve_call<T, I> call) const {
    constexpr double nothing = 1e-8;
    const std::int64_t numbers = n_ * call.columns;
    const work_array<T> found = make_work<T>(numbers);
    const work_array<number> y = make_work<number>(numbers), product = make_work<number>(numbers);
    if (!found || !y || !product) return status::out_of_memory;
    call.factors = false;
    call.b = call.x;
    call.x = found.get();
    if (const int error = factor_and_solve(call); error != status::done) return error;
    for (std::int64_t i = 0; i < numbers; ++i) y[i] = number(found[i]) / units_.of_unknown(i % n_);
    multiply(transposition::none, call.columns, y.get(), product.get());
    for (std::int64_t c = 0; c < numbers; c += n_)
      if (norm(call.threads, n_, product.get() + c) < nothing * norm(call.threads, n_, y.get() + c))
        return status::not_positive;
    return status::done;
  }

  int factor_squares(const matrix_rows<number, I>& mirrored, bool on_disk, int threads) {
    matrix_rows<number, I> squares;
    const squared_matrix<number, I> all{matrix_, mirrored};
    if (!all.has_memory() || !squares.write(n_, all)) return status::out_of_memory;
    int error = squares_.begin(1, n_, squares.start.get(), squares.columns.get(), 1);
    if (error != status::done) return error;
    matrix_pattern<I> pattern;
    pattern.kind = square_kind;
    pattern.order = n_;
    pattern.start = squares_.start.data();
    pattern.columns = squares_.columns.data();
    error = analyse(squares_.record, pattern, on_disk ? settings_for_disk : analysis_settings{.tries_minimum_degree = true});
    if (error != status::done) return error;
    if (on_disk && !squares_.factors[0].move_to(factor_place::disk, new_factor_on_disk<number, I>))
      return status::out_of_memory;
    factor_solve_call<number, I> call = call_for_squares(threads);
    call.factors = true;
    call.values = squares.values.get();
    return factor_and_solve(call);
  }
  factor_solve_call<number, I> call_for_squares(int threads) {
    return {.system = squares_, .rules = solve_rules(square_kind, pivoting::diagonal), .threads = threads};
  }

  void multiply(transposition op, std::int64_t columns, const number* x, number* y) const {
    solver::multiply(product_letters(kind, op), n_, matrix_.start.get(), matrix_.columns.get(), matrix_.values.get(), columns,
                     x, number(0), y);
  }

  I n_ = 0;
  work_array<double> factors_;
  system_units<double> units_;
  bool solves_first_ = false;
  matrix_rows<number, I> matrix_;  // M, or Mᴴ where the squares are solved first
  kept_system<I> squares_;         // what it makes with its mirror image
};

}  // namespace

template <class T, class I>
std::unique_ptr<factor_elsewhere> new_normal_equations() {
  return std::unique_ptr<factor_elsewhere>(new (std::nothrow) normal_equations<T, I>);
}

#define NUQ_NORMAL_EQUATIONS(T, I) template std::unique_ptr<factor_elsewhere> new_normal_equations<T, I>();
NUQ_EACH_FACTOR(NUQ_NORMAL_EQUATIONS)
#undef NUQ_NORMAL_EQUATIONS

}  // namespace nuq::solver
