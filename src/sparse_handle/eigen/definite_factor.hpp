#pragma once

#include <cmath>
#include <limits>

#include "platform/core/solver/analysis/graph.hpp"
#include "sparse_handle/eigen/krylov_schur.hpp"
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

// The Cholesky factor L of B for the largest eigenvalues of a pencil, and of A for the smallest ones.
template <class T, class I>
class definite_factor {
 public:
  explicit definite_factor(const subspace_request<T, I>& request) : r_(request) {}
  definite_factor(const definite_factor&) = delete;
  ~definite_factor() {
    if (matrix_.solver) call(NUQ_PDS_RELEASE);
  }

  bool is_of_a() const { return *r_.which == 'S'; }
  // What was factored is A + shift B.
  T shift() const { return shift_; }
  T largest_element_of_a() const { return largest_; }

  // False if a matrix isn't positive definite that has to be, or memory is missing.
  bool make() {
    if (a_.take(r_.a, r_.of_a) != NUQ_SPARSE_SUCCESS) return false;
    largest_ = largest_of(a_.values.get(), a_.rows[r_.n] - 1);
    solver_ = make_work<void*>(solver_words);
    parameters_ = make_work<I>(solver_words);
    work_ = make_work<T>(r_.n);
    if (!solver_ || !parameters_ || !work_) return false;
    std::fill_n(solver_.get(), solver_words, nullptr);
    set_parameters<T>(parameters_.get());
    use(a_.rows.get(), a_.columns.get(), a_.values.get());
    if (is_of_a() && !(has_positive_diagonal() && (r_.b || (is_long() && !is_soon_found())))) return false;
    if ((r_.b && !factor_b()) || (is_of_a() && !factor_a())) return false;
    light_.take(system());
    return true;
  }

  // Adds so much of B to what is factored. False, and all stays as it was, where A lacks one of B's entries or the sum isn't
  // positive definite.
  bool shift_by(T added) {
    if (!add(added)) return false;
    const bool is_definite = call(NUQ_PDS_FACTOR);
    if (!is_definite && add(-added)) call(NUQ_PDS_FACTOR);
    light_.take(system());
    return is_definite;
  }

  // x := L⁻¹ x
  bool solve_forward(T* x) const { return light_.solve_forward(x) || call(NUQ_PDS_SOLVE_FORWARD, x); }
  // x := L⁻ᵀ x
  bool solve_backward(T* x) const { return light_.solve_backward(x) || call(NUQ_PDS_SOLVE_BACKWARD, x); }

 private:
  static T largest_of(const T* values, index_t count) {
    return count > 0 ? std::abs(values[driver::iamax(&count, values, &unit) - 1]) : T{};
  }

  void use(I* rows, I* columns, T* values) { matrix_ = {rows, columns, values, solver_.get(), nullptr, parameters_.get()}; }

  // visit(row, place of its diagonal element) for those of the matrix in use that are stored.
  template <class Visit>
  void each_on_diagonal(const Visit& visit) const {
    for (index_t i = 0; i < r_.n; ++i)
      for (index_t e = matrix_.rows[i] - 1; e < matrix_.rows[i + 1] - 1; ++e)
        if (matrix_.columns[e] == i + 1) visit(i, e);
  }
  bool has_positive_diagonal() const {
    index_t positive = 0;
    each_on_diagonal([&](index_t, index_t e) { positive += matrix_.values[e] > 0; });
    return positive == r_.n;
  }

  bool factor_b() {
    use(r_.factor.rows, r_.factor.columns, r_.factor.values);
    if (!call(NUQ_PDS_ANALYSE) || !call(NUQ_PDS_FACTOR)) return false;
    const T rest = smallest_rest();
    is_b_singular_ = rest <= 100 * std::numeric_limits<T>::epsilon();
    return is_of_a() || rest > nearly_singular;
  }
  // B's analysis serves A as well where both have the same pattern.
  bool factor_a() {
    use(a_.rows.get(), a_.columns.get(), a_.values.get());
    const bool is_like_b = r_.b && std::equal(matrix_.rows, matrix_.rows + r_.n + 1, r_.factor.rows) &&
                           std::equal(matrix_.columns, matrix_.columns + matrix_.rows[r_.n] - 1, r_.factor.columns);
    if (!is_like_b && !(call(NUQ_PDS_ANALYSE) && is_light())) return false;
    if (bound_ > 0 && add_shift()) return call(NUQ_PDS_FACTOR);  // else it would hide how far the smallest ones are apart
    const bool is_definite = call(NUQ_PDS_FACTOR);
    if (is_definite && smallest_rest() > nearly_singular) return true;
    // The smallest eigenvalues don't mind infinite ones, as long as A isn't singular in the same place.
    if (is_b_singular_) return false;
    if (!add_shift()) return is_definite;
    // By the bound only where nothing less will do: it may lie far below the smallest ones.
    return call(NUQ_PDS_FACTOR) || (bound_ < 0 && add(-bound_) && call(NUQ_PDS_FACTOR));
  }

  // A Krylov space of one matrix itself takes the more products the longer a grid is, and one of the inverse some dozens of
  // solves, each of which reads the factor twice. That pays for rods and flat grids, not for those in space, which don't even
  // get an analysis. B⁻¹ A is so much slower that nothing but memory speaks against the inverse.
  bool is_long() const {
    const index_t length = length_of(r_.n, a_.rows.get(), a_.columns.get());
    return length * length >= r_.n;
  }
  // Whether a Krylov space of A has the smallest eigenvalues before A is factored: those of a few rows that lie far below all
  // others, and those that differ by little more than they may be wrong. The rows tell below what there are none.
  bool is_soon_found() {
    T* const least = work_.get();  // that each row allows
    std::fill_n(least, r_.n, T{});
    for (index_t i = 0; i < r_.n; ++i)
      for (index_t e = a_.rows[i] - 1; e < a_.rows[i + 1] - 1; ++e) {
        const index_t j = a_.columns[e] - 1;
        const T size = std::abs(a_.values[e]);
        least[i] += i == j ? size : -size;
        if (i != j) least[j] -= size;
      }
    const auto set = krylov_settings::of(r_.which, r_.k, r_.parameters, T{});
    std::nth_element(least, least + set.space, least + r_.n);
    bound_ = *std::min_element(least, least + set.space + 1);
    const double allowed = std::pow(10.0, 1 - set.accuracy) * (set.absolute == 0 ? static_cast<double>(bound_) : 1);
    // Of what the eigenvalues lie apart altogether, a space still mixes up about the square of this part.
    const double part = static_cast<double>(set.k) / static_cast<double>(2 * set.space);
    if (static_cast<double>(largest_ - bound_) * part * part < allowed) return true;
    const T others = least[set.space], limit = others - (largest_ - others) / 4;
    index_t below = 0;
    each_on_diagonal([&](index_t, index_t e) { below += a_.values[e] < limit; });
    return below >= r_.k;
  }
  bool is_light() const {
    const double n = static_cast<double>(r_.n), of_each_row = static_cast<double>(system().record.value_count) / n;
    return of_each_row <= (r_.b ? 300 : std::max(40.0, std::sqrt(n) / 2));
  }
  const solver::kept_system<I>& system() const {
    return *static_cast<const solver::kept_system<I>*>(solver_[solver::system_word]);
  }

  // What the other rows have left of a diagonal element: of a singular matrix there is one of which only rounding is left.
  // Below this limit the inverse has an eigenvalue so large that the next ones drown in its rounding.
  static constexpr T nearly_singular = static_cast<T>(sizeof(T) == 8 ? 1e-7 : 1e-4);
  T smallest_rest() const {
    const solver::solver_record<I>& record = system().record;
    const solver::factor<T, I> all = record.template factor<T>(system().factors[0]);
    T* const pivots = work_.get();
    for (I s = 1; s <= all.count; ++s) {
      const solver::panel<T, I> p = solver::panel_of(all, s);
      for (index_t j = 0; j < p.width; ++j) {
        const T root = p.values[j * (p.height + 1)];
        pivots[record.permutation[p.first_column - 1 + j] - 1] = root * root;
      }
    }
    T smallest = 1;
    each_on_diagonal([&](index_t i, index_t e) { smallest = std::min(smallest, pivots[i] / matrix_.values[e]); });
    return smallest;
  }
  // Graphs and bodies that nothing holds have 0 among their eigenvalues. The shift is about as large as the next ones, which
  // are the smaller the longer the way through the matrix is: so it keeps them apart. False where it would be too large.
  bool add_shift() {
    const index_t length = length_of(r_.n, a_.rows.get(), a_.columns.get()), entries = a_.rows[r_.n] - 1;
    const work_array<T> b = b_in_places_of_a();
    if (length == 0 || !b) return false;
    const T below = std::max(bound_, T{});
    const T added = (largest_ - below) / static_cast<T>(length * length) / largest_of(b.get(), entries);
    bool is_small = true;
    each_on_diagonal([&](index_t, index_t e) { is_small &= a_.values[e] > added * b[e]; });
    return is_small && add(added - below);
  }
  bool add(T added) {
    const work_array<T> b = b_in_places_of_a();
    if (!b) return false;
    shift_ += added;
    for (index_t e = 0; e < a_.rows[r_.n] - 1; ++e) a_.values[e] += added * b[e];
    return true;
  }
  // Null where A lacks one of B's entries or has them in another order, or memory is missing.
  work_array<T> b_in_places_of_a() const {
    const index_t entries = a_.rows[r_.n] - 1;
    work_array<T> b = make_work<T>(entries);
    if (!b) return nullptr;
    std::fill_n(b.get(), entries, T{});
    if (!r_.b) each_on_diagonal([&](index_t, index_t e) { b[e] = 1; });
    for (index_t i = 0; r_.b && i < r_.n; ++i) {
      index_t place = a_.rows[i] - 1;
      for (index_t e = r_.factor.rows[i] - 1; e < r_.factor.rows[i + 1] - 1; ++e) {
        while (place < a_.rows[i + 1] - 1 && a_.columns[place] != r_.factor.columns[e]) ++place;
        if (place == a_.rows[i + 1] - 1) return nullptr;
        b[place++] = r_.factor.values[e];
      }
    }
    return b;
  }

  bool call(int phase, T* x = nullptr) const {
    return call_solver(matrix_, static_cast<I>(phase), r_.n, I{1}, x, work_.get(), I{NUQ_PDS_REAL_POSITIVE}) == NUQ_PDS_DONE;
  }

  const subspace_request<T, I>& r_;
  triangle_rows<T, I> a_;
  b_factor_record<T, I> matrix_ = {};  // the one in use
  T largest_{}, shift_{}, bound_{};    // no eigenvalue of A lies below a positive bound
  bool is_b_singular_ = false;
  work_array<void*> solver_;
  work_array<I> parameters_;
  work_array<T> work_;
  light_factor<T, I> light_;
};

}  // namespace nuq
