// The largest or smallest singular values: roots of the eigenvalues of A Aᵀ or Aᵀ A, whichever is smaller. The larger one would
// add zeros that are no singular values. Its vectors are products of A with those of the smaller one.

#include "sparse_handle/eigen/count.hpp"
#include "sparse_handle/eigen/handles.hpp"
#include "sparse_handle/eigen/moderate_multiple.hpp"
#include "sparse_handle/eigen/settings.hpp"
#include "sparse_handle/eigen/subspace.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {
namespace {

template <class T, class I>
class singular_values {
  using routines = eigen_routines<T, I>;

 public:
  singular_values(const char* which, I* parameters, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, I rows,
                  I columns, I k)
      : which_(which), parameters_(parameters), a_(a), of_a_(of_a), rows_(rows), columns_(columns), k_(k) {}

  // `vectors` may be null. `found` and the arrays are only good after success.
  int find(char side, I* found, T* values, T* vectors, T* residuals) {
    const char smaller = rows_ == columns_ ? side : rows_ < columns_ ? 'L' : 'R';
    const bool is_krylov = takes_krylov_schur(parameters_, k_, rows_);
    if (is_krylov && parameters_[NUQ_SPARSE_EIG_VECTORS] == 0) vectors = nullptr;
    work_array<T> others;
    if (vectors && side != smaller && !(others = make_work<T>(static_cast<index_t>(length_of(smaller)) * k_))) {
      return NUQ_SPARSE_NO_MEMORY;
    }
    T* const first = others ? others.get() : vectors;
    const int status = is_krylov ? by_krylov_schur(smaller, found, values, first, residuals)
                                 : by_subspace(smaller, found, values, first, residuals);
    if (status != NUQ_SPARSE_SUCCESS) return status;
    if (!take_roots(*found, values)) return NUQ_SPARSE_INTERNAL;
    return others ? cross_over(side, *found, values, others.get(), vectors) : NUQ_SPARSE_SUCCESS;
  }

 private:
  I length_of(char side) const { return side == 'L' ? rows_ : columns_; }

  int by_krylov_schur(char side, I* found, T* values, T* vectors, T* residuals) {
    if (parameters_[NUQ_SPARSE_EIG_LIMIT] == 0) parameters_[NUQ_SPARSE_EIG_LIMIT] = krylov_limit;
    if (const int status = routines::optimize_krylov(a_, of_a_, 1)) return status;
    return krylov_schur(which_, side, parameters_, k_, found, values, vectors, residuals);
  }
  int krylov_schur(const char* which, char side, const I* parameters, I k, I* found, T* values, T* vectors, T* residuals) {
    return routines::krylovshur(which, &side, rows_, columns_, a_, a_, of_a_, of_a_, {}, k, found, values, vectors, residuals,
                                parameters, 0, 1);
  }

  int with_vectors(const char* which, char side, I k, I* found, T* values, T* vectors, T* residuals) {
    I parameters[NUQ_SPARSE_EIG_PARAMETERS];
    std::copy_n(parameters_, NUQ_SPARSE_EIG_PARAMETERS, parameters);
    parameters[NUQ_SPARSE_EIG_VECTORS] = 1;
    parameters[NUQ_SPARSE_EIG_LIMIT] = krylov_limit;
    return krylov_schur(which, side, parameters, k, found, values, vectors, residuals);
  }

  int by_subspace(char side, I* found, T* values, T* vectors, T* residuals) {
    if (parameters_[NUQ_SPARSE_EIG_LIMIT] == 0) parameters_[NUQ_SPARSE_EIG_LIMIT] = subspace_limit;
    // Products with several vectors need rows of entries.
    handles::own<I> as_rows;
    sparse_matrix_handle<I>* a = a_;
    if (const int status = handles::use_rows(a, as_rows)) return status;
    if (const int status = routines::optimize_subiter(a, of_a_, 0)) return status;
    // The interval may hold a few less than it should, or can't be told for so few.
    eigenpair_arrays<T> all;
    const index_t n = length_of(side);
    I count = 0;
    for (I wanted = k_; count < k_; wanted += wanted / 4 + 1) {
      wanted = std::min(wanted, static_cast<I>(n));
      T from, to, lower, upper;
      const I failure =
          routines::interval_partition(which_, a, of_a_, rows_, columns_, wanted, 1, &from, &to, &lower, &upper, 1);
      if (failure == no_interval && wanted < n) continue;
      // Of a zero matrix there is none to choose, and small values near an end may be too many to tell apart. The other way
      // needs no interval.
      if (failure != 0) return with_vectors(which_, side, k_, found, values, vectors, residuals);
      if (to == upper) to += (upper - lower) / 4;  // the upper bound is an estimate, and the filter knows no other limit
      for (index_t room = wanted;; room = std::min(2 * room, n)) {
        const index_t m0 = room + room / 2;
        if (!all.make_room(m0, n)) return NUQ_SPARSE_NO_MEMORY;
        const I error = routines::feast_polynomial(&side, rows_, columns_, static_cast<I>(room), a, all.values.get(), of_a_,
                                                   all.vectors.get(), all.residuals.get(), &count, 0, 1, parameters_, from, to,
                                                   lower, upper);
        if (error == 0) break;
        if (error != 3 || m0 >= n) return with_vectors(which_, side, k_, found, values, vectors, residuals);
      }
      if (wanted == n) break;
    }
    *found = static_cast<I>(all.take_end(which_, count, k_, n, values, vectors, residuals));
    return NUQ_SPARSE_SUCCESS;
  }

  // Rounding may push a zero below it, by what it makes of squares of the matrix's size.
  bool take_roots(I count, T* values) const {
    const T length = static_cast<T>(length_of_matrix<T>(a_)), limit = 100 * std::numeric_limits<T>::epsilon() * length * length;
    for (I i = 0; i < count; ++i) {
      if (!(values[i] >= -std::max(limit, static_cast<T>(0.001)))) return false;
      values[i] = std::sqrt(std::max(values[i], T{}));
    }
    return true;
  }

  // Vectors of the other side. Those of zeros can't be products: any vector serves that A makes zero, on the other side. Roots
  // of rounding may look like small values, but products tell.
  int cross_over(char side, I count, const T* values, const T* others, T* vectors) {
    const index_t n = length_of(side), other_n = length_of(side == 'L' ? 'R' : 'L');
    const int operation = side == 'L' ? NUQ_SPARSE_AS_IS : NUQ_SPARSE_TRANSPOSED;
    const T smallest = std::sqrt(std::numeric_limits<T>::epsilon()) * static_cast<T>(length_of_matrix<T>(a_));
    I zeros = 0;
    for (I i = 0; i < count; ++i) {
      T* const x = vectors + i * n;
      if (const int status = handles::mv(operation, T{1}, a_, of_a_, others + i * other_n, T{}, x)) return status;
      const T length = static_cast<T>(norm_of(n, x));
      if (values[i] <= smallest || length < values[i] / 2) zeros = i + 1;
      divide(n, x, length, x);
    }
    if (zeros == 0) return NUQ_SPARSE_SUCCESS;
    const auto unused = make_work<T>(2 * static_cast<index_t>(zeros));
    if (!unused) return NUQ_SPARSE_NO_MEMORY;
    I found;
    return with_vectors("S", side, zeros, &found, unused.get(), vectors, unused.get() + zeros);
  }

  const char* which_;
  I* parameters_;
  sparse_matrix_handle<I>* a_;
  sparse_matrix_descriptor of_a_;
  I rows_, columns_, k_;
};

template <class T, class I>
int find_singular_values(const char* which, const char* side, I* parameters, sparse_matrix_handle<I>* a,
                         sparse_matrix_descriptor of_a, I k, I* found, T* values, T* left, T* right, T* residuals) {
  if (!which || !side || !parameters || !found) return NUQ_SPARSE_MISSING;
  if (*side != 'L' && *side != 'R') return NUQ_SPARSE_INVALID;
  if (const int status = eigen_routines<T, I>::check_input_data(a, of_a, a, of_a, 1)) {
    return status;
  }
  const I block_size = typed<T>(a)->storage->block_size, rows = a->rows * block_size, columns = a->columns * block_size;
  if (k < 1 || k > std::min(rows, columns)) return NUQ_SPARSE_INVALID;
  const given_array<T> all_values(values, k), all_residuals(residuals, k);
  if (!all_values.get() || !all_residuals.get()) return NUQ_SPARSE_NO_MEMORY;

  handles::own<I> own;
  if (const int status = handles::use_own<T>(a, own)) return status;
  moderate_multiple<T, I> multiple;
  if (const int status = multiple.use(a)) return status;

  I count = 0;
  const int status = singular_values<T, I>(which, parameters, a, of_a, rows, columns, k)
                         .find(*side, &count, all_values.get(), *side == 'L' ? left : right, all_residuals.get());
  if (status != NUQ_SPARSE_SUCCESS) return status;
  *found = count;
  multiple.restore(count, all_values.get());
  if (parameters[NUQ_SPARSE_EIG_ABSOLUTE] != 0) multiple.restore(count, all_residuals.get(), 2);
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(svd, find_singular_values)
