// Where one of the matrices of A x = w B x is positive definite, its factor L Lᵀ makes the problem symmetric. With that of B it
// is M y = w y, where M = L⁻¹ A L⁻ᵀ and x = L⁻ᵀ y. Steps of M cost less than those of B⁻¹ A, and fewer do.
// With that of A it is M y = y / w, where B stands between the factors: there the smallest eigenvalues are the largest and
// stand apart, which others have close together at the end that a Krylov space finds last.

#include "sparse_handle/eigen/definite.hpp"

#include "platform/core/eigen/routines.hpp"
#include "sparse_handle/eigen/definite_factor.hpp"
#include "sparse_handle/eigen/krylov_schur.hpp"

namespace nuq {
namespace {

template <class T, class I>
class symmetric_pencil final : public linear_operator<T> {
 public:
  symmetric_pencil(const definite_factor<T, I>& factor, const subspace_request<T, I>& request)
      : linear_operator<T>(request.n), factor_(factor), r_(request) {}

  bool make_room(index_t) override {
    between_ = make_work<T>(this->size);
    return between_ != nullptr;
  }
  int apply(index_t, const T* x, T* y) override {
    T* const between = between_.get();
    std::copy_n(x, this->size, between);
    if (!factor_.solve_backward(between)) return NUQ_SPARSE_INTERNAL;
    if (const int status = factor_.is_of_a() ? multiply_by_b(between, y) : multiply_by_a(between, T{}, y)) return status;
    return factor_.solve_forward(y) ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INTERNAL;
  }

  // Makes a vector x of y, with its residual in the caller's measure. False if that isn't as small as wanted or as it can be.
  bool return_vector(T value, T* x, T* defect, T& residual) const {
    const index_t n = r_.n;
    if (!factor_.solve_backward(x)) return false;
    divide(n, x, static_cast<T>(norm_of(n, x)), x);
    if (multiply_by_b(x, defect)) return false;
    const double size = norm_of(n, defect);
    if (multiply_by_a(x, -value, defect)) return false;
    const auto largest = [n](const T* y) { return std::abs(static_cast<double>(y[driver::iamax(&n, y, &unit) - 1])); };
    const double left = largest(defect), value_size = std::abs(static_cast<double>(value));
    const bool is_relative = r_.parameters[NUQ_SPARSE_EIG_ABSOLUTE] == 0 && value_size > std::numeric_limits<T>::min();
    residual = static_cast<T>(left / size / (is_relative ? value_size : 1));
    // Solves leave some dozens of units in the last place, and no other way does better for values near 0.
    const double rounding =
        100 * static_cast<double>(std::numeric_limits<T>::epsilon() * factor_.largest_element_of_a()) * largest(x);
    return left <= rounding ||
           std::log10(static_cast<double>(residual)) < static_cast<double>(1 - accuracy_of<T>(r_.parameters));
  }

 private:
  // y := A x + beta y
  int multiply_by_a(const T* x, T beta, T* y) const { return handles::mv(NUQ_SPARSE_AS_IS, T{1}, r_.a, r_.of_a, x, beta, y); }
  // y := B x
  int multiply_by_b(const T* x, T* y) const {
    if (r_.b) return handles::mv(NUQ_SPARSE_AS_IS, T{1}, r_.b, r_.of_a, x, T{}, y);
    std::copy_n(x, this->size, y);
    return NUQ_SPARSE_SUCCESS;
  }

  const definite_factor<T, I>& factor_;
  const subspace_request<T, I>& r_;
  work_array<T> between_;
};

// What the inverse doesn't show soon, A itself shows later still: for a matrix of moderate order all take less time.
template <class T, class I>
bool find_among_all(subspace_request<T, I> r) {
  if (r.parameters[NUQ_SPARSE_EIG_VECTORS] == 0) r.vectors = nullptr;
  return find_in_whole_spectrum(r) == NUQ_SPARSE_SUCCESS;
}

// Each step takes a product with one of both matrices. Others may be reading B: what is prepared is a copy of it.
template <class T, class I>
bool prepare_products(subspace_request<T, I>& r, bool with_b, handles::own<I>& copy) {
  if (!r.b) return true;
  if (with_b) {
    if (handles::to_rows(r.b, NUQ_SPARSE_AS_IS, copy)) return false;
    r.b = copy.get();
  }
  eigen_routines<T, I>::optimize_krylov(with_b ? r.b : r.a, r.of_a, 0);
  return true;
}

// Where the smallest eigenvalues lie far from 0 compared with their distances, they hardly stand apart in the inverse. The
// first space tells about where they are: then the factored matrix is shifted until its own ones begin close to 0. False after
// an error.
template <class T, class I>
bool iterate(symmetric_pencil<T, I>& m, definite_factor<T, I>& factor, krylov_settings set, const eigenpair_arrays<T>& found,
             bool& has_converged) {
  const T rounding = 1000 * std::numeric_limits<T>::epsilon() * factor.largest_element_of_a();
  for (set.ends_if_close = factor.is_of_a();;) {
    if (find_by_krylov_schur<T>(m, true, set, found.values.get(), found.vectors.get(), found.residuals.get(), has_converged))
      return false;
    if (has_converged || !set.ends_if_close) return true;
    const T first = 1 / found.values[set.k - 1], last = 1 / found.values[0], error = first * found.residuals[set.k - 1];
    const T left = std::max({(last - first) / 8, 2 * error, rounding});
    set.ends_if_close = left < first / 2 && factor.shift_by(left - first);
  }
}

template <class T, class I>
bool find(subspace_request<T, I> r, definite_factor<T, I>& factor, const krylov_settings& set) {
  handles::own<I> copy;
  if (!factor.make() || !prepare_products(r, factor.is_of_a(), copy)) return false;
  const index_t n = r.n, k = r.k;
  symmetric_pencil<T, I> m(factor, r);
  eigenpair_arrays<T> found;
  const auto defect = make_work<T>(n);
  bool has_converged = false;
  if (!found.make_room(k, n) || !defect || !iterate(m, factor, set, found, has_converged)) return false;
  if (!has_converged) return factor.is_of_a() && r.parameters[NUQ_SPARSE_EIG_LIMIT] > set.limit && find_among_all(r);
  const auto& [values, vectors, residuals] = found;
  for (index_t i = 0; i < k; ++i) {
    if (factor.is_of_a()) values[i] = 1 / values[i] - factor.shift();
    if (!m.return_vector(values[i], vectors.get() + i * n, defect.get(), residuals[i])) return false;
  }
  for (index_t i = 0; i < k; ++i) {
    const index_t from = factor.is_of_a() ? k - 1 - i : i;
    r.values[i] = values[from];
    r.residuals[i] = residuals[from];
    if (r.vectors && r.parameters[NUQ_SPARSE_EIG_VECTORS] != 0) std::copy_n(vectors.get() + from * n, n, r.vectors + i * n);
  }
  *r.found = r.k;
  return true;
}

}  // namespace

template <class T, class I>
bool find_by_definite_factor(const subspace_request<T, I>& r) {
  krylov_settings set = krylov_settings::of("L", r.k, r.parameters, T{});
  // A space that has room for all vectors finds both ends at once.
  if (set.space <= set.k || set.space >= r.n) return false;
  // One matrix of few rows takes less time than its factor, and of half of its eigenvalues the inverse has most close to 0.
  constexpr index_t few_rows = 30;
  if (!r.b && (*r.which != 'S' || r.n <= few_rows || r.n < 2 * set.k)) return false;
  definite_factor<T, I> factor(r);
  set.vectors = 1;
  set.absolute = 0;
  set.applies_operator = factor.is_of_a();
  // A few of the inverse's largest eigenvalues stand so far apart that a small space has them.
  if (factor.is_of_a() && r.parameters[NUQ_SPARSE_EIG_SPACE] == 0) set.space = std::min<index_t>(set.space, 3 * r.k + 10);
  if (r.n <= core::dense_order) set.limit = std::min(set.limit, krylov_settings::patience);
  return find(r, factor, set);
}

#define NUQ_INSTANTIATE(p, T, w, I) template bool find_by_definite_factor(const subspace_request<T, I>&);
NUQ_EIGEN_EACH_TYPE(NUQ_INSTANTIATE)
#undef NUQ_INSTANTIATE

}  // namespace nuq
