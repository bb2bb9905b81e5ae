// Eigenvalues at one end of the spectrum. A Krylov space grows to its full size; the operator projected on it gives approximate
// eigenvalues and vectors. If they aren't good enough, the space shrinks to the best of them and grows again.

#include "sparse_handle/eigen/krylov_schur.hpp"

#include <limits>
#include <numeric>

#include "platform/core/eigen/routines.hpp"
#include "sparse_handle/eigen/definite.hpp"
#include "sparse_handle/eigen/expand.hpp"
#include "sparse_handle/eigen/overlooked.hpp"
#include "sparse_handle/eigen/projected.hpp"

namespace nuq {
namespace {

template <class T>
class krylov_schur {
 public:
  krylov_schur(linear_operator<T>& m, const krylov_settings& set)
      : m_(m), set_(set), n_(m.size), space_(std::min(set.space, m.size)) {}

  int run(T* values, T* vectors, T* residuals) {
    if (!make_room()) return NUQ_SPARSE_NO_MEMORY;
    for (index_t iteration = 1, waited = 0;; ++iteration) {
      int status = expand();
      if (status == NUQ_SPARSE_SUCCESS) status = reduce(iteration);
      if (status != NUQ_SPARSE_SUCCESS) return status;

      const index_t converged = estimate(residuals);
      const bool is_last = iteration >= set_.limit || (set_.ends_if_close && are_close(residuals));
      bool is_done;
      status = confirm(converged >= set_.k, is_last, residuals, is_done);
      if (status != NUQ_SPARSE_SUCCESS) return status;
      if (is_done || is_last) {
        has_converged_ = is_done;
        status = hand_over(values, vectors, residuals);
        if (status != NUQ_SPARSE_SUCCESS || !is_done || space_ == n_) return status;
        if (!are_as_before(values)) {
          bool are_more = false;
          status = look_for_others(values, set_.limit * space_, are_more);
          if (status != NUQ_SPARSE_SUCCESS || !are_more) return status;
          continue;
        }
        // The space grows towards what was overlooked. That comes among the wanted ones, or proves to be behind them.
        has_converged_ = is_next_one_known();
        if (has_converged_ || is_last || ++waited > set_.patience) return status;
      }
      restart(converged);
    }
  }
  bool has_converged() const { return has_converged_; }

 private:
  bool make_room() {
    basis_ = make_work<T>(n_ * space_);
    other_basis_ = make_work<T>(n_ * space_);
    next_ = make_work<T>(n_);
    defect_ = make_work<T>(n_);
    alpha_ = make_work<T>(space_);
    beta_ = make_work<T>(space_);
    found_before_ = make_work<T>(set_.k);
    h_ = make_work<T>(space_ * space_);
    q_ = make_work<T>(space_ * space_);
    if (!basis_ || !other_basis_ || !next_ || !defect_ || !alpha_ || !beta_ || !found_before_ || !h_ || !q_) return false;
    std::fill_n(found_before_.get(), set_.k, std::numeric_limits<T>::quiet_NaN());
    std::fill_n(h_.get(), space_ * space_, T{});
    std::fill_n(q_.get(), space_ * space_, T{});
    return true;
  }
  T& h(index_t i, index_t j) const { return h_[i + j * space_]; }

  // Whenever the space turns out to contain all products of its vectors, it goes on with a new vector, and no coupling.
  int expand() {
    for (index_t from = kept_; from < space_;) {
      if (!has_next_) start_anew(from);
      // The first step alone tells how large the products are, and which remainder is nothing but rounding.
      index_t reached = digits_ == 0 ? 1 : space_;
      if (const int status = lanczos(from, reached)) return status;
      if (!std::isfinite(coupling_)) return NUQ_SPARSE_INTERNAL;
      if (digits_ == 0) measure(std::hypot(alpha_[0], coupling_));
      has_next_ = std::log10(static_cast<double>(coupling_)) >= static_cast<double>(-digits_);
      if (!has_next_) coupling_ = T{};
      from = reached;
    }
    return NUQ_SPARSE_SUCCESS;
  }

  // The steps have added all projections on earlier vectors. Among the new ones the recurrence knows better.
  int lanczos(index_t from, index_t& reached) {
    const int status =
        lanczos_steps(m_, true, from, reached, basis_.get(), next_.get(), alpha_.get(), beta_.get(), digits_, h_.get(), space_);
    if (status != NUQ_SPARSE_SUCCESS) return status;
    for (index_t j = from; j < reached; ++j) {
      h(j, j) = alpha_[j - from];
      if (j + 1 < reached) h(j + 1, j) = h(j, j + 1) = beta_[j - from];
    }
    coupling_ = beta_[reached - 1 - from];
    return status;
  }

  void measure(T largest) {
    rounding_ = 10 * static_cast<double>(std::numeric_limits<T>::epsilon()) * static_cast<double>(largest);
    digits_ = static_cast<index_t>(std::floor(-std::log10(std::max(rounding_, 1e-300))));
    if (digits_ == 0) digits_ = -1;  // 0 stands for unknown
  }

  void start_anew(index_t columns) {
    random_.fill(2, n_, next_.get());
    orthonormalise_next(columns);
  }
  void orthonormalise_next(index_t columns) {
    for (int pass = 0; pass < 2 && columns > 0; ++pass) project(n_, columns, basis_.get(), next_.get(), alpha_.get());
    divide(n_, next_.get(), static_cast<T>(norm_of(n_, next_.get())), next_.get());
  }

  int reduce(index_t iteration) {
    const int status = reduce_to_diag_form(set_.which, space_, h_.get(), space_, q_.get(), iteration);
    T largest{};
    for (index_t i = 0; i < space_; ++i) largest = std::max(largest, std::abs(h(i, i)));
    measure(largest);
    return status;
  }

  // What the coupling to the rest of the space makes of each vector.
  double estimated(index_t i) const {
    return std::abs(static_cast<double>(q_[space_ - 1 + i * space_])) * static_cast<double>(coupling_);
  }
  T relative(double residual, index_t i) const {
    const double value = std::abs(static_cast<double>(h(i, i)));
    return static_cast<T>(set_.absolute == 0 && value > std::numeric_limits<T>::min() ? residual / value : residual);
  }
  // Or as good as it gets: against a value near 0 no residual is small.
  bool has_converged(T residual, index_t i) const {
    return std::log10(static_cast<double>(residual)) < static_cast<double>(1 - set_.accuracy) || estimated(i) <= rounding_;
  }

  index_t estimate(T* residuals) const {
    index_t converged = 0;
    for (index_t i = 0; i < set_.k; ++i) {
      residuals[i] = relative(estimated(i), i);
      converged += has_converged(residuals[i], i);
    }
    return converged;
  }

  // Behind the wanted ones.
  bool is_next_one_known() const {
    index_t next = set_.k;
    for (index_t i = next + 1; i < space_; ++i)
      if (*set_.which == 'L' ? h(i, i) > h(next, next) : h(i, i) < h(next, next)) next = i;
    return has_converged(relative(estimated(next), next), next);
  }

  // Whether the wanted values lie so close together, compared with their distance from 0, that the space has less than a third
  // of the wanted digits of what they lie apart. Any mixture of their vectors has small residuals then.
  bool are_close(const T* residuals) const {
    const T first = h(0, 0), last = h(set_.k - 1, set_.k - 1), next = h(set_.k, set_.k);
    const T error = *std::max_element(residuals, residuals + set_.k) * last;
    const double digits = -std::log10(static_cast<double>(error / (first - next)));
    return 3 * last > 2 * first && 3 * digits < static_cast<double>(set_.accuracy - 1);
  }

  // Also where estimates decide, the caller gets true residuals.
  int confirm(bool is_enough, bool is_last, T* residuals, bool& is_done) {
    is_done = is_enough && set_.vectors == 0 && set_.check == 0;
    if (is_done || is_last || set_.check == 1 || (is_enough && set_.vectors == 1)) {
      bool is_confirmed;
      if (const int status = check(residuals, is_confirmed)) return status;
      is_done |= is_confirmed;
    }
    return NUQ_SPARSE_SUCCESS;
  }

  // Forms the eigenvectors, in the other basis, and their true residuals. Or, where estimates are enough, what the operator
  // makes of them: the space knows that without a product.
  int check(T* residuals, bool& all_converged) {
    multiply("N", n_, set_.k, space_, basis_.get(), n_, q_.get(), space_, other_basis_.get(), n_);
    all_converged = true;
    for (index_t i = 0; i < set_.k; ++i) {
      T* const vector = other_basis_.get() + i * n_;
      if (set_.applies_operator) {
        add(n_, q_[space_ - 1 + i * space_] * coupling_ / h(i, i), next_.get(), vector);
      } else {
        const int status = m_.defect(h(i, i), vector, defect_.get());
        if (status != NUQ_SPARSE_SUCCESS) return status;
        const index_t place = driver::iamax(&n_, defect_.get(), &unit);
        residuals[i] = relative(std::abs(static_cast<double>(defect_[place - 1])), i);
      }
      all_converged &= has_converged(residuals[i], i);
    }
    return NUQ_SPARSE_SUCCESS;
  }

  void restart(index_t converged) {
    // A space that is hardly larger than k has to keep all wanted ones, or would look for the others in vain.
    const bool is_tight = space_ < set_.k + set_.k / 2;
    const index_t kept = std::max({converged, space_ / 2, is_tight ? set_.k - 1 : 0}) + std::max<index_t>(1, converged / 2);
    const index_t most = std::min(std::max(space_ - 2, set_.k), space_ - 1);
    shrink(std::min(kept, most));
  }
  void shrink(index_t kept) {
    kept_ = kept;
    std::fill(h_.get() + kept_ * space_, h_.get() + space_ * space_, T{});
    if (kept_ > 0) multiply("N", n_, kept_, space_, basis_.get(), n_, q_.get(), space_, other_basis_.get(), n_);
    std::swap(basis_, other_basis_);
  }

  // Whether something was overlooked before the last value, which would push that one out. If so, the next vector leads there.
  int look_for_others(const T* values, index_t most_products, bool& are_more) {
    const bool largest = *set_.which == 'L';
    const index_t k = set_.k;
    const auto from_last = [&](index_t i) { return static_cast<double>(values[largest ? i : k - 1 - i]); };
    const double last = from_last(0);
    index_t i = 1;
    while (i < k && std::abs(from_last(i) - last) <= rounding_of(last)) ++i;
    if (i == k) return NUQ_SPARSE_SUCCESS;
    const double before_last = from_last(i), bound = before_last + (last - before_last) / 4;
    std::copy_n(values, k, found_before_.get());

    // The more of the spectrum's end is known, the sooner the rest shows that there is nothing more. Further vectors serve as
    // well, if their coupling to the rest is too small to lift a value from behind the bound to the one before the last.
    index_t known = k;
    for (double coupled = 0; known < space_ - 1; ++known) {
      coupled = std::hypot(coupled, estimated(known));
      const double distance = std::abs(before_last - static_cast<double>(h(k, k)));
      if (coupled > std::sqrt(distance) * std::sqrt(std::abs(before_last - bound))) break;
    }
    coupling_ = T{};
    shrink(known);
    const int status =
        look_for_overlooked(m_, kept_, basis_.get(), bound, largest, most_products, random_, next_.get(), are_more);
    kept_ = k;
    std::fill(h_.get() + kept_ * space_, h_.get() + space_ * space_, T{});
    orthonormalise_next(kept_);
    has_next_ = true;
    return status;
  }
  bool are_as_before(const T* values) const {
    for (index_t i = 0; i < set_.k; ++i) {
      const double value = static_cast<double>(values[i]), before = static_cast<double>(found_before_[i]);
      if (!(std::abs(value - before) <= rounding_of(value))) return false;
    }
    return true;
  }

  double rounding_of(double value) const {
    const double digits = std::pow(10.0, static_cast<double>(1 - set_.accuracy));
    return std::max(digits * (set_.absolute == 0 ? std::abs(value) : 1), 10 * rounding_);
  }

  int hand_over(T* values, T* vectors, T* residuals) const {
    const index_t k = set_.k;
    const auto order = make_work<index_t>(k);
    const auto unsorted = make_work<T>(k);
    if (!order || !unsorted) return NUQ_SPARSE_NO_MEMORY;
    std::iota(order.get(), order.get() + k, index_t{0});
    std::sort(order.get(), order.get() + k,
              [&](index_t i, index_t j) { return std::pair(h(i, i), i) < std::pair(h(j, j), j); });
    std::copy_n(residuals, k, unsorted.get());
    for (index_t i = 0; i < k; ++i) {
      const index_t from = order[i];
      values[i] = h(from, from);
      residuals[i] = unsorted[from];
      if (set_.vectors != 0 && vectors) std::copy_n(other_basis_.get() + from * n_, n_, vectors + i * n_);
    }
    return NUQ_SPARSE_SUCCESS;
  }

  linear_operator<T>& m_;
  krylov_settings set_;
  index_t n_, space_, kept_ = 0;
  index_t digits_ = 0;   // remainders below 10 to the power -digits are rounding; 0 while unknown
  double rounding_ = 0;  // of products
  bool has_next_ = false, has_converged_ = false;
  T coupling_{};  // of the space with the next vector
  random_numbers random_{{1254, 234, 154, 2001}};
  work_array<T> basis_, other_basis_, next_, defect_, alpha_, beta_, found_before_, h_, q_;
};

}  // namespace

template <class T>
int find_by_krylov_schur(linear_operator<T>& m, const krylov_settings& set, T* values, T* vectors, T* residuals,
                         bool& has_converged) {
  const auto run = [&](index_t space, index_t limit) {
    krylov_settings own = set;
    own.space = space;
    own.limit = limit;
    krylov_schur<T> iteration(m, own);
    const int status = iteration.run(values, vectors, residuals);
    has_converged = iteration.has_converged();
    return status;
  };
  const bool may_have_all = m.size <= core::dense_order && set.limit > krylov_settings::patience;
  const int status = run(set.space, may_have_all ? krylov_settings::patience : set.limit);
  return status != NUQ_SPARSE_SUCCESS || has_converged || set.ends_if_close || !may_have_all ? status : run(m.size, 1);
}

#define NUQ_INSTANTIATE(T) template int find_by_krylov_schur(linear_operator<T>&, const krylov_settings&, T*, T*, T*, bool&);
NUQ_INSTANTIATE(float)
NUQ_INSTANTIATE(double)
#undef NUQ_INSTANTIATE

namespace {

template <class T, class I>
int krylovshur(const char* which, const char* side, I rows, I columns, sparse_matrix_handle<I>* a, sparse_matrix_handle<I>* b,
               sparse_matrix_descriptor of_a, sparse_matrix_descriptor, b_factor_record<T, I> factor, I k, I* found, T* values,
               T* vectors, T* residuals, const I* parameters, I of_pencil, I of_gram_matrix) {
  if (*which != 'L' && *which != 'S') return NUQ_SPARSE_INVALID;
  if (of_gram_matrix == 1 && *side != 'L' && *side != 'R') return NUQ_SPARSE_INVALID;
  const gram form = of_gram_matrix != 1 ? gram::none : *side == 'L' ? gram::of_rows : gram::of_columns;
  const auto set = krylov_settings::of(which, k, parameters, T{});
  const index_t n = form == gram::of_columns ? columns : rows;
  if (k < 1 || k > n || set.space <= k) return NUQ_SPARSE_INVALID;
  if (of_pencil == 1) {
    I own_parameters[NUQ_SPARSE_EIG_PARAMETERS];
    std::copy_n(parameters, NUQ_SPARSE_EIG_PARAMETERS, own_parameters);
    return find_by_definite_factor<T, I>(
        {which, own_parameters, a, of_a, b, factor, rows, k, found, values, vectors, residuals});
  }
  matrix_operator<T, I> m(a, of_a, form, rows, columns);
  bool has_converged;
  const int status = find_by_krylov_schur<T>(m, set, values, vectors, residuals, has_converged);
  if (status == NUQ_SPARSE_SUCCESS) *found = k;
  return status;
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(krylovshur, krylovshur)
