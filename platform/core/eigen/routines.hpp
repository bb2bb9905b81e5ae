#pragma once

#include <nuq/export.h>

#include "blas/drivers.hpp"

// The core layer's eigensolvers for intervals, by element type: core::scsrev calls nuq_feast_dfeast_scsrev for doubles. All
// integers have 64 bits. `parameters` are 128 words, zeros as a rule; [2] is the accuracy in digits, [3] the most iterations.
// There are at most m0 eigenvalues; the answer in `info` is 0, 3 when there are more, or another number after a failure.
#define NUQ_FEAST_RESULTS(T)                                                                                               \
  nuq::index_t *parameters, T *accuracy, nuq::index_t *loops, const T *lower, const T *upper, nuq::index_t *m0, T *values, \
      T *vectors, nuq::index_t *m, T *residuals, nuq::index_t *info
#define NUQ_FEAST_ROWS(a, T) const T *a, const nuq::index_t *a##_rows, const nuq::index_t *a##_columns

// All eigenvalues above `lower` and not above `upper` of A x = w x and of A x = w B x, in increasing order, with vectors of
// length n and relative residuals. The matrices are one-based rows of upper triangles; B is positive definite.
#define NUQ_FEAST_ARGS_scsrev(T) \
  [[maybe_unused]] const char *uplo, const nuq::index_t *n, NUQ_FEAST_ROWS(a, T), NUQ_FEAST_RESULTS(T)
#define NUQ_FEAST_ARGS_scsrgv(T) \
  [[maybe_unused]] const char *uplo, const nuq::index_t *n, NUQ_FEAST_ROWS(a, T), NUQ_FEAST_ROWS(b, T), NUQ_FEAST_RESULTS(T)

// The same for an operator M that only the caller knows. He calls with request -1, does what is requested and calls again,
// until it is 0. M has no eigenvalue larger than `size`. Vectors stand row by row in blocks of m0:
//   -100: vectors := p(M) work, where the polynomial p is about 1 between `lower` and `upper` and about 0 elsewhere
//     30: work := M vectors, for parameters[24] vectors from number parameters[23] on
//      0: the vectors are in `work`, those of the m eigenvalues first
#define NUQ_FEAST_ARGS_srci_pfilter(T)                                                                                   \
  nuq::index_t *request, const nuq::index_t *n, const T *size, T *work, T *second_work, T *projected,                    \
      [[maybe_unused]] T *second_projected, nuq::index_t *parameters, [[maybe_unused]] T *accuracy, nuq::index_t *loops, \
      const T *lower, const T *upper, nuq::index_t *m0, T *values, T *vectors, nuq::index_t *m, T *residuals,            \
      nuq::index_t *info, [[maybe_unused]] T *filter_values

extern "C" {
NUQ_VISIBLE void nuq_feast_feastinit(nuq::index_t* parameters);
#define NUQ_DECLARE_FEAST(p, T)                                           \
  NUQ_VISIBLE void nuq_feast_##p##feast_scsrev(NUQ_FEAST_ARGS_scsrev(T)); \
  NUQ_VISIBLE void nuq_feast_##p##feast_scsrgv(NUQ_FEAST_ARGS_scsrgv(T)); \
  NUQ_VISIBLE void nuq_feast_##p##feast_srci_pfilter(NUQ_FEAST_ARGS_srci_pfilter(T));
NUQ_DECLARE_FEAST(s, float)
NUQ_DECLARE_FEAST(d, double)
#undef NUQ_DECLARE_FEAST
}

namespace nuq::core {

inline constexpr driver::family<nuq_feast_sfeast_scsrev, nuq_feast_dfeast_scsrev> scsrev;
inline constexpr driver::family<nuq_feast_sfeast_scsrgv, nuq_feast_dfeast_scsrgv> scsrgv;
inline constexpr driver::family<nuq_feast_sfeast_srci_pfilter, nuq_feast_dfeast_srci_pfilter> srci_pfilter;

inline constexpr index_t not_enough_room = 3;
inline constexpr index_t dense_order = 1000;  // up to this order scsrev and scsrgv find all eigenvalues, wherever they lie
inline constexpr int feast_words = 128;

}  // namespace nuq::core
