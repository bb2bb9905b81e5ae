#pragma once

#include <nuq/sparse.h>

#include "lapack/drivers.hpp"
#include "sparse_handle/eigen/vectors.hpp"

// All eigenvalues and vectors of a dense symmetric matrix, in two steps. The answers are statuses.
namespace nuq {

inline int status_of(index_t info) { return info == 0 ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INTERNAL; }

// call(work, &lwork, &info) is asked for the size of its work array, then called with one.
template <class T, class Call>
int with_work(const Call& call) {
  T size{};
  index_t length = -1, info = 0;
  call(&size, &length, &info);
  if (info != 0) return NUQ_SPARSE_INTERNAL;
  length = static_cast<index_t>(size);
  const auto work = make_work<T>(length);
  if (!work) return NUQ_SPARSE_NO_MEMORY;
  call(work.get(), &length, &info);
  return status_of(info);
}

// H = Q tridiagonal(d, e) Qᵀ.
template <class T>
int make_tridiagonal(index_t m, T* h, index_t ldh, T* q, T* d, T* e) {
  const auto tau = make_work<T>(m);
  if (!tau) return NUQ_SPARSE_NO_MEMORY;
  int status = with_work<T>([&](T* work, const index_t* lwork, index_t* info) {
    driver::hetrd("U", &m, h, &ldh, d, e, tau.get(), work, lwork, info);
  });
  if (status != NUQ_SPARSE_SUCCESS) return status;
  status = with_work<T>(
      [&](T* work, const index_t* lwork, index_t* info) { core::orgtr("U", &m, h, &ldh, tau.get(), work, lwork, info); });
  for (index_t j = 0; j < m; ++j) std::copy_n(h + j * ldh, m, q + j * m);
  return status;
}

// From Q and the tridiagonal matrix to eigenvectors and eigenvalues, by halves: with hundreds of values that takes a fraction
// of the time of rotations.
template <class T>
int diagonalise(index_t m, T* d, T* e, T* q) {
  index_t integers = 0, query = -1, info = 0;
  T size{};
  core::stedc("V", &m, d, e, q, &m, &size, &query, &integers, &query, &info);
  if (info != 0) return NUQ_SPARSE_INTERNAL;
  const index_t length = static_cast<index_t>(size);
  const auto work = make_work<T>(length);
  const auto more_work = make_work<index_t>(integers);
  if (!work || !more_work) return NUQ_SPARSE_NO_MEMORY;
  core::stedc("V", &m, d, e, q, &m, work.get(), &length, more_work.get(), &integers, &info);
  return status_of(info);
}

}  // namespace nuq
