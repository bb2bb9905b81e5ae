#pragma once

#include <cmath>

#include "platform/core/solver/analysis/graph.hpp"
#include "sparse_handle/eigen/light_factor.hpp"
#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/eigen/subspace.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {

// As many rows as a way from one end of the matrix to the other has, or somewhat fewer: from any row to the farthest one, then
// from that one. 0: no memory. One-based rows of an upper triangle.
template <class I>
index_t length_of(I n, const I* rows, const I* columns) {
  solver::matrix_pattern<I> pattern;
  pattern.order = n;
  pattern.start = rows;
  pattern.columns = columns;
  solver::memory_use memory;
  solver::row_groups<I> alone;
  alone.count = n;
  solver::symmetric_graph<I> graph;
  const auto reached = make_work<I>(n);
  const auto steps = make_work<index_t>(n + index_t{1});
  if (!reached || !steps || graph.build(pattern, alone, nullptr, memory) != solver::status::done) return 0;
  I farthest = 1;
  for (int search = 0; search < 2; ++search) {
    std::fill_n(steps.get(), n + index_t{1}, -1);
    reached[0] = farthest;
    steps[farthest] = 0;
    for (index_t next = 0, count = 1; next < count; ++next) {
      farthest = reached[next];
      for (I e = graph.start[farthest - 1]; e < graph.start[farthest]; ++e) {
        const I neighbour = graph.neighbours[e - 1];
        if (steps[neighbour] >= 0) continue;
        steps[neighbour] = steps[farthest] + 1;
        reached[count++] = neighbour;
      }
    }
  }
  return steps[farthest] + 1;
}

// The factor L D Lᵀ of B for the largest eigenvalues of a pencil, and of A for the smallest ones. It takes the place of B's
// factor where both matrices have the same pattern, which saves the analysis.
template <class T, class I>
class definite_factor {
 public:
  explicit definite_factor(const subspace_request<T, I>& request) : r_(request) {}
  definite_factor(const definite_factor&) = delete;
  ~definite_factor() {
    if (solver_) call(NUQ_PDS_RELEASE);
  }

  bool is_of_a() const { return *r_.which == 'S'; }
  // What was factored is A + shift B.
  T shift() const { return shift_; }
  T largest_element_of_a() const { return largest_; }

  // False if the matrix isn't positive definite, or memory is missing.
  bool make() {
    if (a_.take(r_.a, r_.of_a) != NUQ_SPARSE_SUCCESS) return false;
    largest_ = largest_of(a_.values.get(), a_.rows[r_.n] - 1);
    inverse_roots_ = make_work<T>(r_.n);
    work_ = make_work<T>(r_.n);
    if (!inverse_roots_ || !work_ || (is_of_a() && !has_positive_diagonal()) || !find_place()) return false;
    factor_.parameters[NUQ_PDS_PIVOTING] = 0;  // all are on the diagonal of a positive definite matrix
    bool is_definite = factor();
    if (is_singular_ && add_shift()) is_definite = factor();
    if (!is_definite) return false;
    if (light_.take(system())) return true;
    T* const roots = inverse_roots_.get();
    for (index_t i = 0; i < r_.n; ++i) roots[i] = std::sqrt(roots[i]);
    return true;
  }
  // B's factor, as it was. The answer is a status.
  int give_back() {
    if (solver_ || !factor_.solver) return NUQ_SPARSE_SUCCESS;
    factor_.values = r_.factor.values;
    set_parameters<T>(factor_.parameters);
    return call(NUQ_PDS_FACTOR) ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
  }

  // x := D^-½ L⁻¹ x
  bool solve_forward(T* x) const {
    if (light_.solve_forward(x)) return true;
    const bool is_solved = call(NUQ_PDS_SOLVE_FORWARD, x);
    scale(x);
    return is_solved;
  }
  // x := L⁻ᵀ D^-½ x
  bool solve_backward(T* x) const {
    if (light_.solve_backward(x)) return true;
    scale(x);
    return call(NUQ_PDS_SOLVE_BACKWARD, x);
  }

 private:
  static T largest_of(const T* values, index_t count) { return std::abs(values[driver::iamax(&count, values, &unit) - 1]); }

  // visit(row, place of its diagonal element) for those of A that are stored.
  template <class Visit>
  void each_on_diagonal(const Visit& visit) const {
    for (index_t i = 0; i < r_.n; ++i)
      for (index_t e = a_.rows[i] - 1; e < a_.rows[i + 1] - 1; ++e)
        if (a_.columns[e] == i + 1) visit(i, e);
  }
  bool has_positive_diagonal() const {
    index_t positive = 0;
    each_on_diagonal([&](index_t, index_t e) { positive += a_.values[e] > 0; });
    return positive == r_.n;
  }

  bool find_place() {
    factor_ = r_.factor;
    if (!is_of_a()) return true;
    const I *const rows = a_.rows.get(), *const columns = a_.columns.get();
    factor_.values = a_.values.get();
    if (r_.b && std::equal(rows, rows + r_.n + 1, r_.factor.rows) &&
        std::equal(columns, columns + rows[r_.n] - 1, r_.factor.columns))
      return true;
    factor_ = {};
    if (!r_.b && !is_long()) return false;
    solver_ = make_work<void*>(solver_words);
    parameters_ = make_work<I>(solver_words);
    if (!solver_ || !parameters_) return false;
    std::fill_n(solver_.get(), solver_words, nullptr);
    set_parameters<T>(parameters_.get());
    factor_ = {a_.rows.get(), a_.columns.get(), a_.values.get(), solver_.get(), nullptr, parameters_.get()};
    return call(NUQ_PDS_ANALYSE) && is_light();
  }
  // A Krylov space of one matrix itself takes the more products the longer a grid is, and one of the inverse some dozens of
  // solves, each of which reads the factor twice. That pays for rods and flat grids, not for those in space, which don't even
  // get an analysis. B⁻¹ A is so much slower that nothing but memory speaks against the inverse.
  bool is_long() const {
    const index_t length = length_of(r_.n, a_.rows.get(), a_.columns.get());
    return length * length >= r_.n;
  }
  bool is_light() const {
    const double n = static_cast<double>(r_.n), of_each_row = static_cast<double>(system().record.value_count) / n;
    return of_each_row <= (r_.b ? 300 : std::max(40.0, std::sqrt(n) / 2));
  }
  const solver::kept_system<I>& system() const {
    return *static_cast<const solver::kept_system<I>*>(factor_.solver[solver::system_word]);
  }

  // Leaves D⁻¹ in place of its root.
  bool factor() {
    constexpr T most = static_cast<T>(sizeof(T) == 8 ? 1e10 : 1e5);  // what rounding leaves of a row that others make up
    T* const inverses = inverse_roots_.get();
    std::fill_n(inverses, r_.n, T{1});
    if (!call(NUQ_PDS_FACTOR) || !call(NUQ_PDS_SOLVE_DIAGONAL, inverses)) return false;
    is_singular_ = factor_.parameters[NUQ_PDS_REPLACED_PIVOTS] > 0;
    if (is_of_a()) each_on_diagonal([&](index_t i, index_t e) { is_singular_ |= std::abs(a_.values[e] * inverses[i]) > most; });
    return factor_.parameters[NUQ_PDS_REPLACED_PIVOTS] == 0 && factor_.parameters[NUQ_PDS_POSITIVE_EIGENVALUES] == r_.n;
  }
  // Graphs and bodies that nothing holds have 0 among their eigenvalues. The shift is about as large as the next ones, which
  // are the smaller the longer the way through the matrix is: so it keeps them apart. False where it would be too large.
  bool add_shift() {
    if (!is_of_a() || (r_.b && solver_)) return false;  // B has another pattern
    const index_t length = length_of(r_.n, a_.rows.get(), a_.columns.get()), entries = a_.rows[r_.n] - 1;
    if (length == 0) return false;
    const T* const b = r_.b ? r_.factor.values : nullptr;
    const T added = largest_ / static_cast<T>(length * length) / (b ? largest_of(b, entries) : T{1});
    bool is_small = true;
    each_on_diagonal([&](index_t, index_t e) { is_small &= a_.values[e] > added * (b ? b[e] : T{1}); });
    if (!is_small) return false;
    shift_ = added;
    if (b) {
      for (index_t e = 0; e < entries; ++e) a_.values[e] += added * b[e];
    } else {
      each_on_diagonal([&](index_t, index_t e) { a_.values[e] += added; });
    }
    return true;
  }

  bool call(int phase, T* x = nullptr) const {
    return call_solver(factor_, static_cast<I>(phase), r_.n, I{1}, x, work_.get()) == NUQ_PDS_DONE;
  }
  void scale(T* x) const {
    const T* const by = inverse_roots_.get();
    each_element<T>(r_.n, 3, [=](index_t i) { x[i] *= by[i]; });
  }

  const subspace_request<T, I>& r_;
  triangle_rows<T, I> a_;
  T largest_{}, shift_{};
  bool is_singular_ = false;
  b_factor_record<T, I> factor_ = {};
  work_array<void*> solver_;  // of A alone
  work_array<I> parameters_;
  work_array<T> inverse_roots_, work_;
  light_factor<T, I> light_;
};

}  // namespace nuq
