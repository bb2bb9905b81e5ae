#pragma once

#include <cmath>
#include <limits>
#include <utility>

#include "platform/core/solver/analysis/graph.hpp"
#include "sparse_handle/eigen/krylov_schur.hpp"
#include "sparse_handle/eigen/light_factor.hpp"
#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/eigen/subspace.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {

// Of a matrix, which may have several parts without ties between them.
struct matrix_extent {
  // As many rows as a way from one end to the other has, or somewhat fewer: from any row to the farthest one, then from that
  // one. The longest part counts. 0: no memory.
  index_t length = 0;
  // That a factor may have: for each row half as many as stand side by side in its part.
  index_t least_values = 0;
};
// One-based rows of an upper triangle.
template <class I>
matrix_extent extent_of(I n, const I* rows, const I* columns) {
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
  if (!reached || !steps || graph.build(pattern, alone, nullptr, memory) != solver::status::done) return {};
  matrix_extent extent;
  I farthest = 1;
  // Reaches all rows of a part, the nearest ones first.
  const auto walk_from = [&](I first) {
    if (steps[first] >= 0) return;
    reached[0] = first;
    steps[first] = 0;
    index_t count = 1;
    for (index_t next = 0; next < count; ++next) {
      const I row = reached[next];
      if (steps[row] > steps[farthest]) farthest = row;
      for (I e = graph.start[row - 1]; e < graph.start[row]; ++e) {
        const I neighbour = graph.neighbours[e - 1];
        if (steps[neighbour] >= 0) continue;
        steps[neighbour] = steps[row] + 1;
        reached[count++] = neighbour;
      }
    }
    extent.least_values += count * count / (2 * (steps[reached[count - 1]] + 1));
  };
  for (int search = 0; search < 2; ++search) {
    std::fill_n(steps.get(), n + index_t{1}, -1);
    extent.least_values = 0;
    walk_from(farthest);
    for (I first = 1; first <= n; ++first) walk_from(first);
  }
  extent.length = steps[farthest] + 1;
  return extent;
}

// The Cholesky factor L of B, or of A + shift B with a shift that makes this positive definite. Without B there is the
// identity.
template <class T, class I>
class definite_factor {
 public:
  definite_factor(const subspace_request<T, I>& request, bool of_a) : r_(request), is_of_a_(of_a) {}
  definite_factor(const definite_factor&) = delete;
  ~definite_factor() {
    if (matrix_.solver) call(NUQ_PDS_RELEASE);
  }

  bool is_of_a() const { return is_of_a_; }
  T shift() const { return shift_; }
  // The smallest quotient of both diagonals, counted from `below`: no less than the smallest eigenvalue. Tiny masses don't show
  // in it. Points that nothing holds are left out.
  T smallest_quotient(T below = T{}) const {
    T smallest = std::numeric_limits<T>::infinity();
    for (index_t i = 0; i < r_.n; ++i) {
      const T quotient = std::abs(diagonal_[i]) / of_b_[i], above = quotient - below;
      if (above > 1000 * std::numeric_limits<T>::epsilon() * quotient) smallest = std::min(smallest, above);
    }
    return std::isfinite(smallest) ? smallest : std::max(below, T{1});
  }
  // Of the sums in the factored matrix times x.
  T largest_term(const T* x) const {
    T largest{};
    for (index_t i = 0; i < r_.n; ++i) largest = std::max(largest, std::abs(factored_diagonal(i) * x[i]));
    return largest;
  }

  // Not supported is a matrix that isn't positive definite and has to be.
  int make() {
    solver_ = make_work<void*>(solver_words);
    parameters_ = make_work<I>(solver_words);
    work_ = make_work<T>(r_.n);
    if (!solver_ || !parameters_ || !work_) return NUQ_SPARSE_NO_MEMORY;
    std::fill_n(solver_.get(), solver_words, nullptr);
    set_parameters<T>(parameters_.get());
    if (r_.b) {
      use(r_.factor.rows, r_.factor.columns, r_.factor.values);
      if (!call(NUQ_PDS_ANALYSE) || !call(NUQ_PDS_FACTOR)) return NUQ_SPARSE_NOT_SUPPORTED;
    }
    if (is_of_a()) {
      if (const int status = a_.take(r_.a, r_.of_a)) return status;
      extent_ = extent_of(r_.n, a_.rows.get(), a_.columns.get());
      if (extent_.length == 0 || !take_diagonals()) return NUQ_SPARSE_NO_MEMORY;
      if (!std::isfinite(norm_of(r_.n, diagonal_.get()))) return NUQ_SPARSE_INTERNAL;
      const T least = *std::min_element(diagonal_.get(), diagonal_.get() + r_.n);
      if (!r_.b && !(least >= 0 && may_be_light() && !is_soon_found())) return NUQ_SPARSE_NOT_SUPPORTED;
      if (!factor_a()) return NUQ_SPARSE_NOT_SUPPORTED;
    }
    light_.take(system());
    return NUQ_SPARSE_SUCCESS;
  }

  // Adds so much of B to what is factored. False, and all stays as it was, where the sum isn't positive definite.
  bool shift_by(T added) {
    const T before = shift_;
    if (!factor(before + added)) {
      factor(before);
      return false;
    }
    light_.take(system());
    return true;
  }

  // x := L⁻¹ x
  bool solve_forward(T* x) const { return light_.solve_forward(x) || call(NUQ_PDS_SOLVE_FORWARD, x); }
  // x := L⁻ᵀ x
  bool solve_backward(T* x) const { return light_.solve_backward(x) || call(NUQ_PDS_SOLVE_BACKWARD, x); }

 private:
  void use(I* rows, I* columns, T* values) { matrix_ = {rows, columns, values, solver_.get(), nullptr, parameters_.get()}; }

  // visit(row, diagonal element) for those that are stored.
  template <class Visit>
  void each_on_diagonal(const I* rows, const I* columns, T* values, const Visit& visit) const {
    for (index_t i = 0; i < r_.n; ++i)
      for (index_t e = rows[i] - 1; e < rows[i + 1] - 1; ++e)
        if (columns[e] == i + 1) visit(i, values[e]);
  }
  // visit(row, column, element) for A's upper triangle.
  template <class Visit>
  void each_entry(const Visit& visit) const {
    for (index_t i = 0; i < r_.n; ++i)
      for (index_t e = a_.rows[i] - 1; e < a_.rows[i + 1] - 1; ++e) visit(i, a_.columns[e] - index_t{1}, a_.values[e]);
  }
  bool take_diagonals() {
    diagonal_ = make_work<T>(r_.n);
    of_b_ = make_work<T>(r_.n);
    if (!diagonal_ || !of_b_) return false;
    std::fill_n(diagonal_.get(), r_.n, T{});
    std::fill_n(of_b_.get(), r_.n, T{1});
    each_on_diagonal(a_.rows.get(), a_.columns.get(), a_.values.get(), [&](index_t i, T element) { diagonal_[i] = element; });
    if (r_.b)
      each_on_diagonal(r_.factor.rows, r_.factor.columns, r_.factor.values, [&](index_t i, T element) { of_b_[i] = element; });
    return true;
  }

  T factored_diagonal(index_t i) const { return diagonal_[i] + shift_ * of_b_[i]; }

  bool factor_a() {
    // What is left of a singular matrix grows with the shift. A small rest that doesn't is that of a row that is tied to others
    // far more firmly than these are held.
    auto is_fit = [&, before = T{}](T shift) mutable {
      if (!factor(shift)) return false;
      const T rest = smallest_rest(), rounding = 10 * std::numeric_limits<T>::epsilon();
      const bool grows = rest >= 2 * std::exchange(before, rest);
      return rest > nearly_singular() || (rest > rounding && !grows);
    };
    // A positive bound would hide how far the smallest ones are apart.
    if (!(bound_ > 0) && is_fit(T{})) return true;
    // Graphs and bodies that nothing holds have 0 among their eigenvalues. The shift is about as large as the next ones, which
    // are the smaller the longer the way through the matrix is. Negative ones need more, but a bound may lie far below them.
    if (!is_possible_) return false;
    T above = smallest_quotient(std::max(bound_, T{})) / static_cast<T>(extent_.length * extent_.length);
    if (is_fit(above - std::max(bound_, T{}))) return true;
    constexpr int most_steps = 20;
    for (int step = 0; step < most_steps && is_possible_; ++step)
      if (is_fit((above *= 8) - bound_)) return true;
    return false;
  }

  // A + shift B. Its pattern may have been analysed before, if only for B.
  bool factor(T shift) {
    triangle_rows<T, I> sum;
    if (shift == shift_)
      std::swap(sum, a_);
    else if (!add(shift, sum))
      return false;
    const bool is_known = matrix_.rows && std::equal(matrix_.rows, matrix_.rows + r_.n + 1, sum.rows.get()) &&
                          std::equal(matrix_.columns, matrix_.columns + matrix_.rows[r_.n] - 1, sum.columns.get());
    std::swap(sum, a_);
    use(a_.rows.get(), a_.columns.get(), a_.values.get());
    shift_ = shift;
    if (!is_known) is_possible_ = call(NUQ_PDS_ANALYSE) && pays();
    return is_possible_ && call(NUQ_PDS_FACTOR);
  }
  bool add(T shift, triangle_rows<T, I>& sum) const {
    if (!r_.b) {
      if (sum.take(r_.a, r_.of_a)) return false;
      each_on_diagonal(sum.rows.get(), sum.columns.get(), sum.values.get(), [&](index_t, T& element) { element += shift; });
      return true;
    }
    sparse_matrix_handle<I>*a = r_.a, *b = r_.b, *made = nullptr;
    handles::own<I> rows_of_a, rows_of_b;  // one may be a copy without blocks already
    if (handles::use_rows(a, rows_of_a) || handles::use_rows(b, rows_of_b)) return false;
    const int status = handles::add(NUQ_SPARSE_AS_IS, b, shift, a, &made);
    const handles::own<I> whole(made);
    return status == NUQ_SPARSE_SUCCESS && sum.take(made, r_.of_a, 1 + shift) == NUQ_SPARSE_SUCCESS;
  }

  // Whether the inverse pays, whose solves read the factor.
  bool pays() const {
    const index_t n = r_.n, entries = system().record.value_count;
    if (is_light(entries)) return true;
    // The other way of pencils takes thousands of products where masses are uneven, and loses the smallest values beside those
    // of tiny masses. So only minutes speak against a factor: solids with 50,000 unknowns have half as many entries.
    return r_.b && !is_even_network() && entries <= 1500 * n;
  }
  // For each of these solves a Krylov space of A itself takes about length / 4 products, and eight or more unless A is an even
  // network; four times as many where ties differ. Beside the projections on the space a factor as large as that costs little.
  bool is_light(index_t entries) const {
    const index_t space = krylov_settings::of(r_.which, r_.k, r_.parameters, T{}).space;
    const index_t least = is_even_network() ? 0 : 32, part = are_ties_alike() ? 4 : 1;
    return entries <= space * r_.n + std::max(extent_.length, least) * a_.rows[r_.n] / part;
  }
  bool are_ties_alike() const {
    T least = std::numeric_limits<T>::infinity(), most{};
    each_entry([&](index_t i, index_t j, T tie) {
      if (i != j && tie != 0) least = std::min(least, std::abs(tie)), most = std::max(most, std::abs(tie));
    });
    return most <= most_times * least;
  }
  // What can be told before an analysis, which takes as long as many products. Trees and flat nets, with up to two ties a row,
  // have lighter factors.
  bool may_be_light() const { return is_light(extent_.least_values) || a_.rows[r_.n] <= index_t{3} * r_.n; }
  // Networks fill their factor. As long as they are even, a Krylov space finds their smallest values in less time.
  // Bodies are longer: at least as long as a cube in which each row is tied to all those within some distance.
  bool is_even_network() const {
    const double n = static_cast<double>(r_.n), steps = static_cast<double>(extent_.length - 1);
    return steps < std::cbrt(4 * n * n / static_cast<double>(a_.rows[r_.n])) && is_even();
  }
  // Whether no tie is 30 times weaker than the mean one of its rows, and no row 30 times heavier for its ties than another.
  // Else many eigenvalues may lie close to 0, as those of groups with weak ties between them, and a Krylov space takes
  // thousands of products to tell them apart.
  bool is_even() const {
    T* const mean = work_.get();  // of each row's ties
    std::fill_n(mean, r_.n, T{});
    each_entry([&](index_t i, index_t j, T) {
      if (i != j) ++mean[i], ++mean[j];
    });
    for (index_t i = 0; i < r_.n; ++i) mean[i] = std::abs(diagonal_[i]) / mean[i];
    const T limit = most_times * smallest_quotient();
    bool holds = true;
    each_entry([&](index_t i, index_t j, T tie) {
      holds &=
          i == j ? std::abs(diagonal_[i]) < limit * of_b_[i] : most_times * tie / mean[i] * (most_times * tie / mean[j]) > 1;
    });
    return holds;
  }
  // Whether a Krylov space of A has the smallest eigenvalues before A is factored: those of a few rows that lie far below all
  // others, and those that differ by little more than they may be wrong. The rows tell below what there are none.
  bool is_soon_found() {
    T* const least = work_.get();  // that each row allows
    std::fill_n(least, r_.n, T{});
    each_entry([&](index_t i, index_t j, T element) {
      const T size = std::abs(element);
      least[i] += i == j ? size : -size;
      if (i != j) least[j] -= size;
    });
    const auto set = krylov_settings::of(r_.which, r_.k, r_.parameters, T{});
    std::nth_element(least, least + set.space, least + r_.n);
    bound_ = *std::min_element(least, least + set.space + 1);
    const double allowed = std::pow(10.0, 1 - set.accuracy) * (set.absolute == 0 ? static_cast<double>(bound_) : 1);
    // Of what the eigenvalues lie apart altogether, a space still mixes up about the square of this part.
    const double part = static_cast<double>(set.k) / static_cast<double>(2 * set.space);
    const T largest = *std::max_element(diagonal_.get(), diagonal_.get() + r_.n);
    if (static_cast<double>(largest - bound_) * part * part < allowed) return true;
    const T others = least[set.space], limit = others - (largest - others) / 4;
    return std::count_if(diagonal_.get(), diagonal_.get() + r_.n, [limit](T element) { return element < limit; }) >= r_.k;
  }
  const solver::kept_system<I>& system() const {
    return *static_cast<const solver::kept_system<I>*>(solver_[solver::system_word]);
  }

  // What the other rows have left of a diagonal element: of a singular matrix there is one of which only rounding is left.
  // Below this limit the inverse has an eigenvalue so large that the next ones drown in its rounding, which adds up over the
  // rows.
  T nearly_singular() const {
    const T least = static_cast<T>(sizeof(T) == 8 ? 1e-7 : 1e-4);
    return std::max(least, 4 * static_cast<T>(r_.n) * std::numeric_limits<T>::epsilon());
  }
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
    for (index_t i = 0; i < r_.n; ++i) smallest = std::min(smallest, pivots[i] / factored_diagonal(i));
    return smallest;
  }

  bool call(int phase, T* x = nullptr) const {
    return call_solver(matrix_, static_cast<I>(phase), r_.n, I{1}, x, work_.get(), I{NUQ_PDS_REAL_POSITIVE}) == NUQ_PDS_DONE;
  }

  static constexpr T most_times = 30;  // that ties or rows are as strong as others, and still count as alike

  const subspace_request<T, I>& r_;
  const bool is_of_a_;
  triangle_rows<T, I> a_;
  b_factor_record<T, I> matrix_ = {};  // the one in use
  T shift_{}, bound_{};                // no eigenvalue of A lies below a positive bound
  bool is_possible_ = true;            // there is memory for the factor, and it pays
  matrix_extent extent_;
  work_array<void*> solver_;
  work_array<I> parameters_;
  work_array<T> work_, diagonal_, of_b_;
  light_factor<T, I> light_;
};

}  // namespace nuq
