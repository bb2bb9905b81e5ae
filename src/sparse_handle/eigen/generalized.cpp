// The largest or smallest eigenvalues of a pencil.

#include "platform/core/eigen/routines.hpp"
#include "sparse_handle/eigen/moderate_multiple.hpp"
#include "sparse_handle/eigen/operator_symmetry.hpp"
#include "sparse_handle/eigen/settings.hpp"
#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/eigen/subspace.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {
namespace {

// Solves A x = w B x for k eigenvalues at one end of the spectrum. Each step swaps the handles or
// their values for friendlier ones: own handles over the caller's arrays, then copies scaled by D
// where B's diagonal calls for it, then a multiple of A. B's triangle is taken from the scaled
// handle, so the factor and the products belong to the same pencil. Either Krylov-Schur or the
// subspace search then runs, and its results are taken back to the caller's scale.
template <class T, class I>
class factored_matrix {
 public:
  // The solver has to release its own memory while its handle and parameters still exist, so the
  // call precedes the frees. The triangle's arrays outlive both, as members are destroyed after
  // this body. Without a factor the solver is null and the call is left out.
  ~factored_matrix() {
    if (record_.solver) call_solver(record_, I{NUQ_PDS_RELEASE}, n_);
    nuq_serv_free(record_.solver);
    nuq_serv_free(record_.permutation);
    nuq_serv_free(record_.parameters);
  }

  // The record only borrows the triangle's arrays, so it is good no longer than this object. This
  // must come before factor(), which works on the record.
  int take(I n, sparse_matrix_handle<I>* b, sparse_matrix_descriptor of_b) {
    n_ = n;
    const int status = triangle_.take(b, of_b);
    record_.rows = triangle_.rows.get();
    record_.columns = triangle_.columns.get();
    record_.values = triangle_.values.get();
    return status;
  }
  int factor() { return eigen_routines<T, I>::factorize_matrix(n_, &record_); }
  const b_factor_record<T, I>& record() const { return record_; }

 private:
  I n_ = 0;
  triangle_rows<T, I> triangle_;
  b_factor_record<T, I> record_ = {};
};

// Where B's entries differ much in size, the small ones would drown in rounding, and where all are large or small, squares of
// products may be no numbers. D A D and D B D have the same eigenvalues, with vectors y for x = D y, and B's diagonal becomes
// about 1.
template <class T, class I>
class scaled_pencil {
 public:
  // Puts copies in the handles' places, if there is a reason. The answer is a status.
  int scale(sparse_matrix_handle<I>*& a, sparse_matrix_handle<I>*& b, sparse_matrix_descriptor of_b) {
    // A unit diagonal needn't be among the stored entries, from which choose() takes its sizes.
    if (of_b.type != NUQ_SPARSE_GENERAL && of_b.diagonal == NUQ_SPARSE_UNIT) return NUQ_SPARSE_SUCCESS;
    handles::own<I> rows_of_b;
    sparse_matrix_handle<I>* by_rows = b;
    if (const int status = handles::use_rows(by_rows, rows_of_b)) return status;
    if (const int status = choose(*typed<T>(by_rows)->storage)) return status;
    if (!exponents_) return NUQ_SPARSE_SUCCESS;
    // Both matrices need the same D, or the eigenvalues would change. The values are changed in
    // copies, since the handles may still share the caller's arrays. This object owns the copies
    // and must outlive their use.
    for (const auto& [handle, copy] : {std::pair(&a, &a_), std::pair(&b, &b_)}) {
      if (const int status = handles::to_rows(*handle, NUQ_SPARSE_AS_IS, *copy)) return status;
      *handle = copy->get();
      for_each_entry(*typed<T>(*handle)->storage,
                     [&](index_t i, index_t j, T& value) { value = std::ldexp(value, exponents_[i] + exponents_[j]); });
    }
    return NUQ_SPARSE_SUCCESS;
  }
  // Turns y into x = D y and gives it length 1 again, which D has changed. Without exponents
  // nothing was scaled, and the vectors stay as they are.
  void return_vectors(index_t n, index_t count, T* vectors) const {
    for (T* x = vectors; exponents_ && x != vectors + count * n; x += n) {
      for (index_t i = 0; i < n; ++i) x[i] = std::ldexp(x[i], exponents_[i]);
      divide(n, x, static_cast<T>(norm_of(n, x)), x);
    }
  }

 private:
  template <class Visit>
  static void for_each_entry(const storage_record<T, I>& a, const Visit& visit) {
    for (index_t i = 0; i < a.lines(); ++i)
      for (index_t e = a.starts[i] - a.base; e < a.ends()[i] - a.base; ++e) visit(i, a.indices[e] - a.base, a.values[e]);
  }

  int choose(const storage_record<T, I>& b) {
    constexpr int usual_size = 10;  // as exponent of 2
    const index_t n = b.rows;
    const auto diagonal = make_work<T>(n);
    auto exponents = make_work<int>(n);
    if (!diagonal || !exponents) return NUQ_SPARSE_NO_MEMORY;
    std::fill_n(diagonal.get(), n, T{});
    // Entries that occur twice count as their sum: 2 and 3 at the same place make 5.
    for_each_entry(b, [&](index_t i, index_t j, const T& value) { diagonal[i] += i == j ? value : T{}; });
    const auto [least, greatest] = std::minmax_element(diagonal.get(), diagonal.get() + n);
    if (!(*least > 0) || !std::isfinite(*greatest)) return NUQ_SPARSE_SUCCESS;  // not positive definite
    // Sizes from 2^-10 to just below 2^11 are left alone, which saves the copies.
    if (std::ilogb(*least) >= -usual_size && std::ilogb(*greatest) <= usual_size) return NUQ_SPARSE_SUCCESS;
    // Half the exponent, as D acts from both sides. 2^20 gets -10 and becomes 2^(20-10-10) = 1;
    // 2^21 also gets -10, as the division drops the half, and becomes 2. Powers of 2 leave the
    // digits of the entries alone.
    for (index_t i = 0; i < n; ++i) exponents[i] = -std::ilogb(diagonal[i]) / 2;
    exponents_ = std::move(exponents);
    return NUQ_SPARSE_SUCCESS;
  }

  work_array<int> exponents_;  // of D's elements
  handles::own<I> a_, b_;
};

template <class T, class I>
int find_eigenvalues_of_pencil(const char* which, I* parameters, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a,
                               sparse_matrix_handle<I>* b, sparse_matrix_descriptor of_b, I k, I* found, T* values, T* vectors,
                               T* residuals) {
  using routines = eigen_routines<T, I>;
  if (!which || !parameters || !found) return NUQ_SPARSE_MISSING;
  if (*which != 'L' && *which != 'S') return NUQ_SPARSE_INVALID;
  if (const int status = routines::check_input_data(a, of_a, b, of_b, 0)) return status;
  // Counted in single rows: 50 rows of blocks of size 2 make n = 100.
  const I n = a->rows * typed<T>(a)->storage->block_size;
  if (k < 1 || k > n) return NUQ_SPARSE_INVALID;
  const given_array<T> all_values(values, k), all_residuals(residuals, k);
  if (!all_values.get() || !all_residuals.get()) return NUQ_SPARSE_NO_MEMORY;
  handles::own<I> own_a, own_b;
  if (const int status = handles::use_own<T>(a, own_a)) return status;
  if (const int status = handles::use_own<T>(b, own_b)) return status;
  scaled_pencil<T, I> scaled;
  // Has to precede everything that reads the matrices, or products and factor would belong to
  // different pencils.
  if (const int status = scaled.scale(a, b, of_b)) return status;
  moderate_multiple<T, I> multiple;
  if (const int status = multiple.use(a)) return status;
  if (const int status = check_symmetry<T>(a, of_a, n)) return status;
  if (const int status = check_symmetry<T>(b, of_b, n)) return status;
  factored_matrix<T, I> second;
  if (const int status = second.take(n, b, of_b)) return status;
  int status;
  if (takes_krylov_schur(parameters, k, n)) {
    if (parameters[NUQ_SPARSE_EIG_LIMIT] == 0) parameters[NUQ_SPARSE_EIG_LIMIT] = krylov_limit;
    // A null pointer also keeps return_vectors() below from touching an array that nobody filled.
    if (parameters[NUQ_SPARSE_EIG_VECTORS] == 0) vectors = nullptr;
    status = routines::krylovshur(which, which, n, n, a, b, of_a, of_b, second.record(), k, found, all_values.get(), vectors,
                                  all_residuals.get(), parameters, 1, 0);
  } else {
    // An interval is counted with the factor. Small pencils need none.
    if (const int error = n > core::dense_order ? second.factor() : NUQ_SPARSE_SUCCESS) return error;
    status = find_by_subspace<T, I>(
        {which, parameters, a, of_a, b, second.record(), n, k, found, all_values.get(), vectors, all_residuals.get()});
  }
  if (status != NUQ_SPARSE_SUCCESS) return status;
  if (vectors) scaled.return_vectors(n, *found, vectors);
  multiple.restore(*found, all_values.get());
  // A relative residual has been divided by its eigenvalue, so the multiple of A cancels; an
  // absolute one still carries it.
  if (parameters[NUQ_SPARSE_EIG_ABSOLUTE] != 0) multiple.restore(*found, all_residuals.get());
  return status;
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(gv, find_eigenvalues_of_pencil)
