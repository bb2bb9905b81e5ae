// A x = w B x with A = L D Lᵀ is M y = y / w, where M = D^-½ L⁻¹ B L⁻ᵀ D^-½ and x = L⁻ᵀ D^-½ y. There the smallest eigenvalues
// w are the largest and stand apart, which B⁻¹ A has close together at the end that a Krylov space finds last.

#include "sparse_handle/eigen/inverted.hpp"

#include "platform/core/eigen/routines.hpp"
#include "platform/core/solver/analysis/graph.hpp"
#include "sparse_handle/eigen/krylov_schur.hpp"
#include "sparse_handle/eigen/light_factor.hpp"

namespace nuq {
namespace {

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

// A's factor. If B has the same pattern, it takes the place of B's, which saves the analysis.
template <class T, class I>
class first_factor {
 public:
  explicit first_factor(const subspace_request<T, I>& request) : r_(request) {}
  first_factor(const first_factor&) = delete;
  ~first_factor() {
    if (solver_) call(NUQ_PDS_RELEASE);
  }

  // False if A isn't positive definite, or nearly singular.
  bool make() {
    if (upper_.take(r_.a, r_.of_a) != NUQ_SPARSE_SUCCESS || !has_positive_diagonal()) return false;
    inverse_roots_ = make_work<T>(r_.n);
    work_ = make_work<T>(r_.n);
    if (!inverse_roots_ || !work_ || !find_place()) return false;
    factor_.parameters[NUQ_PDS_PIVOTING] = 0;  // all are on the diagonal of a positive definite matrix
    if (!call(NUQ_PDS_FACTOR) || factor_.parameters[NUQ_PDS_REPLACED_PIVOTS] > 0 ||
        factor_.parameters[NUQ_PDS_POSITIVE_EIGENVALUES] != r_.n)
      return false;
    if (light_.take(system())) return true;
    T* const roots = inverse_roots_.get();
    std::fill_n(roots, r_.n, T{1});
    if (!call(NUQ_PDS_SOLVE_DIAGONAL, roots)) return false;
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
  T largest_element() const { return largest_; }

 private:
  bool has_positive_diagonal() {
    index_t positive = 0;
    for (index_t i = 0; i < r_.n; ++i)
      for (index_t e = upper_.rows[i] - 1; e < upper_.rows[i + 1] - 1; ++e) {
        if (upper_.columns[e] != i + 1) continue;
        positive += upper_.values[e] > 0;
        largest_ = std::max(largest_, upper_.values[e]);
      }
    return positive == r_.n;
  }
  bool find_place() {
    const I *const rows = upper_.rows.get(), *const columns = upper_.columns.get();
    if (r_.b && std::equal(rows, rows + r_.n + 1, r_.factor.rows) &&
        std::equal(columns, columns + rows[r_.n] - 1, r_.factor.columns)) {
      factor_ = r_.factor;
      factor_.values = upper_.values.get();
      return true;
    }
    if (!r_.b && !is_long()) return false;
    solver_ = make_work<void*>(solver_words);
    parameters_ = make_work<I>(solver_words);
    if (!solver_ || !parameters_) return false;
    std::fill_n(solver_.get(), solver_words, nullptr);
    set_parameters<T>(parameters_.get());
    factor_ = {upper_.rows.get(), upper_.columns.get(), upper_.values.get(), solver_.get(), nullptr, parameters_.get()};
    if (!call(NUQ_PDS_ANALYSE)) return false;
    return is_light();
  }
  // A Krylov space of one matrix itself takes the more products the longer a grid is, and one of the inverse some dozens of
  // solves, each of which reads the factor twice. That pays for rods and flat grids, not for those in space, which don't even
  // get an analysis. B⁻¹ A is so much slower that nothing but memory speaks against the inverse.
  bool is_long() const {
    const index_t length = length_of(r_.n, upper_.rows.get(), upper_.columns.get());
    return length * length >= r_.n;
  }
  bool is_light() const {
    const double n = static_cast<double>(r_.n), of_each_row = static_cast<double>(system().record.value_count) / n;
    return of_each_row <= (r_.b ? 300 : std::max(30.0, std::sqrt(n) / 2));
  }
  const solver::kept_system<I>& system() const {
    return *static_cast<const solver::kept_system<I>*>(factor_.solver[solver::system_word]);
  }
  bool call(int phase, T* x = nullptr) const {
    return call_solver(factor_, static_cast<I>(phase), r_.n, I{1}, x, work_.get()) == NUQ_PDS_DONE;
  }
  void scale(T* x) const {
    const T* const by = inverse_roots_.get();
    each_element<T>(r_.n, 3, [=](index_t i) { x[i] *= by[i]; });
  }

  const subspace_request<T, I>& r_;
  triangle_rows<T, I> upper_;
  T largest_{};
  b_factor_record<T, I> factor_ = {};
  work_array<void*> solver_;  // of A alone
  work_array<I> parameters_;
  work_array<T> inverse_roots_, work_;
  light_factor<T, I> light_;
};

template <class T, class I>
class inverted_pencil final : public linear_operator<T> {
 public:
  inverted_pencil(const first_factor<T, I>& a, const subspace_request<T, I>& request)
      : linear_operator<T>(request.n), a_(a), r_(request) {}

  bool make_room(index_t) override {
    between_ = make_work<T>(this->size);
    return between_ != nullptr;
  }
  int apply(index_t, const T* x, T* y) override {
    T* const between = between_.get();
    std::copy_n(x, this->size, between);
    if (!a_.solve_backward(between)) return NUQ_SPARSE_INTERNAL;
    if (const int status = multiply_by_second(between, y)) return status;
    return a_.solve_forward(y) ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INTERNAL;
  }
  // y := B x
  int multiply_by_second(const T* x, T* y) const {
    if (r_.b) return handles::mv(NUQ_SPARSE_AS_IS, T{1}, r_.b, r_.of_a, x, T{}, y);
    std::copy_n(x, this->size, y);
    return NUQ_SPARSE_SUCCESS;
  }

 private:
  const first_factor<T, I>& a_;
  const subspace_request<T, I>& r_;
  work_array<T> between_;
};

// Makes a vector x of y, with its residual in the caller's measure. False if that isn't as small as wanted or as it can be.
template <class T, class I>
bool return_vector(const subspace_request<T, I>& r, const first_factor<T, I>& a, const inverted_pencil<T, I>& m, T value, T* x,
                   T* defect, T& residual) {
  const index_t n = r.n;
  if (!a.solve_backward(x)) return false;
  divide(n, x, static_cast<T>(norm_of(n, x)), x);
  if (m.multiply_by_second(x, defect)) return false;
  const double size = norm_of(n, defect);
  if (handles::mv(NUQ_SPARSE_AS_IS, T{1}, r.a, r.of_a, x, -value, defect)) return false;
  const auto largest = [n](const T* y) { return std::abs(static_cast<double>(y[driver::iamax(&n, y, &unit) - 1])); };
  const double left = largest(defect), measure = r.parameters[NUQ_SPARSE_EIG_ABSOLUTE] == 0 ? static_cast<double>(value) : 1;
  residual = static_cast<T>(left / size / measure);
  const double rounding = 10 * static_cast<double>(std::numeric_limits<T>::epsilon() * a.largest_element()) * largest(x);
  return left <= rounding || std::log10(static_cast<double>(residual)) < static_cast<double>(1 - accuracy_of<T>(r.parameters));
}

template <class T, class I>
bool find(const subspace_request<T, I>& r, first_factor<T, I>& factor, const krylov_settings& set) {
  if (!factor.make()) return false;
  const index_t n = r.n, k = r.k;
  inverted_pencil<T, I> m(factor, r);
  const auto inverses = make_work<T>(k), residuals = make_work<T>(k), vectors = make_work<T>(k * n), defect = make_work<T>(n);
  bool has_converged = false;
  if (!inverses || !residuals || !vectors || !defect ||
      find_by_krylov_schur<T>(m, true, set, inverses.get(), vectors.get(), residuals.get(), has_converged) || !has_converged)
    return false;
  for (index_t i = 0; i < k; ++i) {
    inverses[i] = 1 / inverses[i];
    if (!return_vector(r, factor, m, inverses[i], vectors.get() + i * n, defect.get(), residuals[i])) return false;
  }
  for (index_t i = 0; i < k; ++i) {
    const index_t from = k - 1 - i;
    r.values[i] = inverses[from];
    r.residuals[i] = residuals[from];
    if (r.vectors && r.parameters[NUQ_SPARSE_EIG_VECTORS] != 0) std::copy_n(vectors.get() + from * n, n, r.vectors + i * n);
  }
  *r.found = r.k;
  return true;
}

}  // namespace

template <class T, class I>
int find_by_inverse(const subspace_request<T, I>& r, bool& is_found) {
  is_found = false;
  krylov_settings set = krylov_settings::of("L", r.k, r.parameters, T{});
  // A space that has room for all vectors finds both ends at once.
  if (*r.which != 'S' || set.space <= set.k || set.space >= r.n) return NUQ_SPARSE_SUCCESS;
  if (r.b && r.factor.parameters[NUQ_PDS_POSITIVE_EIGENVALUES] != r.n) return NUQ_SPARSE_SUCCESS;
  set.vectors = 1;
  set.absolute = set.check = 0;
  set.applies_operator = true;
  if (r.n <= core::dense_order) set.limit = std::min(set.limit, krylov_settings::patience);
  first_factor<T, I> factor(r);
  is_found = find(r, factor, set);
  return is_found ? NUQ_SPARSE_SUCCESS : factor.give_back();
}

#define NUQ_INSTANTIATE(p, T, w, I) template int find_by_inverse(const subspace_request<T, I>&, bool&);
NUQ_EIGEN_EACH_TYPE(NUQ_INSTANTIATE)
#undef NUQ_INSTANTIATE

}  // namespace nuq
