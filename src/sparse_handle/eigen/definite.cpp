// The factor L Lᵀ of a positive definite matrix makes A x = w B x symmetric. With that of B it is M y = w y, where M = L⁻¹ A
// L⁻ᵀ and x = L⁻ᵀ y: the largest eigenvalues keep their digits. With that of A + s B it is M y = y / (w + s), where B stands
// between the factors: there the smallest ones are the largest and stand apart, however large the others are, as with tiny
// masses.

#include "sparse_handle/eigen/definite.hpp"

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

  // Makes a vector x of y, with its residual in the caller's measure. False in `is_right` if that is neither as small as wanted
  // nor as it can be.
  int return_vector(T value, T* x, T* defect, T& residual, bool& is_right) const {
    const index_t n = r_.n;
    if (!factor_.solve_backward(x)) return NUQ_SPARSE_INTERNAL;
    divide(n, x, static_cast<T>(norm_of(n, x)), x);
    if (const int status = multiply_by_b(x, defect)) return status;
    const double size = norm_of(n, defect);
    if (const int status = multiply_by_a(x, -value, defect)) return status;
    const auto largest = [n](const T* y) { return std::abs(static_cast<double>(y[driver::iamax(&n, y, &unit) - 1])); };
    const double left = largest(defect), value_size = std::abs(static_cast<double>(value));
    const bool is_relative = r_.parameters[NUQ_SPARSE_EIG_ABSOLUTE] == 0 && value_size > std::numeric_limits<T>::min();
    residual = static_cast<T>(left / size / (is_relative ? value_size : 1));
    if (!factor_.is_of_a()) return NUQ_SPARSE_SUCCESS;
    // Solves leave some dozens of units in the last place, and no other way does better for values near 0.
    const double rounding = 100 * static_cast<double>(std::numeric_limits<T>::epsilon() * factor_.largest_term(x));
    const double limit = static_cast<double>(1 - accuracy_of<T>(r_.parameters));
    if (left > rounding && !(std::log10(static_cast<double>(residual)) < limit)) is_right = false;
    return NUQ_SPARSE_SUCCESS;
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

// Where the smallest eigenvalues lie far from 0 compared with their distances, they hardly stand apart in the inverse. The
// first spaces tell about where they are: then the factored matrix is shifted until its own ones begin close to 0.
template <class T, class I>
int iterate(symmetric_pencil<T, I>& m, definite_factor<T, I>& factor, krylov_settings set, const eigenpair_arrays<T>& found,
            bool& has_converged) {
  const T rounding = factor.is_of_a() ? 1000 * std::numeric_limits<T>::epsilon() * factor.smallest_quotient() : T{};
  for (set.ends_if_close = factor.is_of_a();;) {
    const int status =
        find_by_krylov_schur<T>(m, set, found.values.get(), found.vectors.get(), found.residuals.get(), has_converged);
    if (status != NUQ_SPARSE_SUCCESS || has_converged || !set.ends_if_close) return status;
    const T first = 1 / found.values[set.k - 1], last = 1 / found.values[0], error = first * found.residuals[set.k - 1];
    const T left = std::max({(last - first) / 8, 2 * error, rounding});
    set.ends_if_close = left < first / 2 && factor.shift_by(left - first);
  }
}

// Values of the pencil with its vectors, from the largest of the inverse on.
template <class T, class I>
int solve(symmetric_pencil<T, I>& m, definite_factor<T, I>& factor, const krylov_settings& set,
          const eigenpair_arrays<T>& found, bool& is_right) {
  const auto defect = make_work<T>(m.size);
  if (!defect) return NUQ_SPARSE_NO_MEMORY;
  if (const int status = iterate(m, factor, set, found, is_right)) return status;
  for (index_t i = 0; i < set.k; ++i) {
    T& value = found.values[i];
    if (factor.is_of_a()) value = 1 / value - factor.shift();
    T* const vector = found.vectors.get() + i * m.size;
    if (const int status = m.return_vector(value, vector, defect.get(), found.residuals[i], is_right)) return status;
  }
  return NUQ_SPARSE_SUCCESS;
}

// In the inverse the last values drown in rounding errors of the first, where this is much closer to 0. A shift brings them
// nearer to each other, but takes digits from the first ones, which stay as they are.
template <class T, class I>
int find_last_again(symmetric_pencil<T, I>& m, definite_factor<T, I>& factor, const krylov_settings& set,
                    const eigenpair_arrays<T>& found, bool& is_right) {
  const index_t n = m.size;
  eigenpair_arrays<T> again;
  if (!again.make_room(set.k, n)) return NUQ_SPARSE_NO_MEMORY;
  while (!is_right) {
    const T before = factor.shift(), first = found.values[set.k - 1] + before, last = found.values[0] + before;
    const T farthest = first / std::numeric_limits<T>::epsilon();  // that can be told from an infinite one
    const T distance = (last > 0 ? std::min(last, farthest) : farthest) / 100;
    if (!(distance > 10 * first && factor.shift_by(distance - first))) break;
    if (const int status = solve(m, factor, set, again, is_right)) return status;
    const T as_good = std::sqrt(first) * std::sqrt(distance);  // either way
    for (index_t i = 0; i < set.k && again.values[i] + before > as_good; ++i) {
      found.values[i] = again.values[i];
      found.residuals[i] = again.residuals[i];
      std::copy_n(again.vectors.get() + i * n, n, found.vectors.get() + i * n);
    }
  }
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int find(const subspace_request<T, I>& r, bool by_a) {
  krylov_settings set = krylov_settings::of(by_a ? "L" : r.which, r.k, r.parameters, T{});
  set.vectors = 1;
  set.absolute = 0;
  set.applies_operator = by_a;
  // A few of the inverse's largest eigenvalues stand so far apart that a small space has them.
  if (by_a && r.parameters[NUQ_SPARSE_EIG_SPACE] == 0) set.space = std::min<index_t>(set.space, 3 * r.k + 10);

  definite_factor<T, I> factor(r, by_a);
  if (const int status = factor.make()) return status;
  // Each step takes a product with one of both matrices.
  if (const int status = r.b ? eigen_routines<T, I>::optimize_krylov(by_a ? r.b : r.a, r.of_a, 0) : 0) return status;
  const index_t n = r.n, k = r.k;
  symmetric_pencil<T, I> m(factor, r);
  eigenpair_arrays<T> found;
  if (!found.make_room(k, n)) return NUQ_SPARSE_NO_MEMORY;
  bool is_right;
  if (const int status = solve(m, factor, set, found, is_right)) return status;
  if (const int status = by_a && !is_right ? find_last_again(m, factor, set, found, is_right) : 0) return status;
  if (!r.b && !is_right) return NUQ_SPARSE_INTERNAL;  // one matrix itself may do better

  for (index_t i = 0; i < k; ++i) {
    const index_t from = by_a ? k - 1 - i : i;
    r.values[i] = found.values[from];
    r.residuals[i] = found.residuals[from];
    if (r.vectors && r.parameters[NUQ_SPARSE_EIG_VECTORS] != 0)
      std::copy_n(found.vectors.get() + from * n, n, r.vectors + i * n);
  }
  *r.found = r.k;
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace

template <class T, class I>
int find_by_definite_factor(const subspace_request<T, I>& r) {
  const bool are_at_one_end = *r.which == 'S' && r.k < r.n;  // all of them are the largest ones too
  return are_at_one_end && find(r, true) == NUQ_SPARSE_SUCCESS ? NUQ_SPARSE_SUCCESS : find(r, false);
}

template <class T, class I>
bool find_by_inverse(const subspace_request<T, I>& r) {
  // A matrix of few rows takes less time than its factor, and of half of its eigenvalues the inverse has most close to 0.
  constexpr index_t few_rows = 30;
  const index_t space = krylov_settings::of(r.which, r.k, r.parameters, T{}).space;
  const bool may_pay = *r.which == 'S' && r.n > few_rows && r.n >= 2 * r.k && space > r.k && space < r.n;
  return may_pay && find(r, true) == NUQ_SPARSE_SUCCESS;
}

#define NUQ_INSTANTIATE(p, T, w, I)                                    \
  template int find_by_definite_factor(const subspace_request<T, I>&); \
  template bool find_by_inverse(const subspace_request<T, I>&);
NUQ_EIGEN_EACH_TYPE(NUQ_INSTANTIATE)
#undef NUQ_INSTANTIATE

}  // namespace nuq
