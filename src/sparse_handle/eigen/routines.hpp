#pragma once

#include <complex>

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/exports.hpp"

// The exported routines behind the eigensolvers, for real elements: their arguments, their prototypes, and all of them by type:
// eigen_routines<double, std::int32_t>::evcount is nuq_sparse_d_evcount_i4.
namespace nuq {

// The second matrix of a pencil with its factor. One-based rows of the upper triangle, then what the direct solver keeps.
template <class T, class I>
struct b_factor_record {
  I *rows, *columns;
  T* values;
  void** solver;
  I *permutation, *parameters;
};

template <class T, class I>
struct eigen_routines;

}  // namespace nuq

#define NUQ_SPARSE_ARGS_given(x, I) ::nuq::sparse_matrix_handle<I>*x, ::nuq::sparse_matrix_descriptor of_##x
#define NUQ_SPARSE_PASS_given(x) x, of_##x

#define NUQ_SPARSE_ARGS_check_input_data(T, I) NUQ_SPARSE_ARGS_given(a, I), NUQ_SPARSE_ARGS_given(b, I), int may_be_rectangular
#define NUQ_SPARSE_ARGS_optimize_krylov(T, I) NUQ_SPARSE_ARGS_given(a, I), int two_sided
#define NUQ_SPARSE_ARGS_optimize_subiter NUQ_SPARSE_ARGS_optimize_krylov

#define NUQ_SPARSE_ARGS_convert_to_upper_tr(T, I) NUQ_SPARSE_ARGS_given(a, I), I **rows, I **columns, T **values
#define NUQ_SPARSE_ARGS_convert_to_long(T, I) I count, const I *source, std::int64_t *destination
#define NUQ_SPARSE_ARGS_factorize_matrix(T, I) I n, ::nuq::b_factor_record<T, I>*b
#define NUQ_SPARSE_ARGS_dcreate_identity_matrix(T, I) I n, I base, I block_size, I **rows, I **columns, T **values

// Krylov spaces. `next` is the vector that continues the basis.
#define NUQ_SPARSE_ARGS_m_step_lanczos(T, I)                                                                             \
  char against, const char *side, I first, I rows, I columns, I of_gram_matrix, NUQ_SPARSE_ARGS_given(a, I), I *reached, \
      T *basis, T *next, T *alpha, T *beta, I accuracy, T *projected
#define NUQ_SPARSE_ARGS_m_step_arnoldi(T, I)                                                                            \
  I first, I n, NUQ_SPARSE_ARGS_given(a, I), I *reached, ::nuq::b_factor_record<T, I> b, T *basis, T *next, I accuracy, \
      T *projected, T *coupling
#define NUQ_SPARSE_ARGS_krylovshur(T, I)                                                                                      \
  const char *which, const char *side, I rows, I columns, ::nuq::sparse_matrix_handle<I>*a, ::nuq::sparse_matrix_handle<I>*b, \
      ::nuq::sparse_matrix_descriptor of_a, ::nuq::sparse_matrix_descriptor of_b, ::nuq::b_factor_record<T, I> factor, I k,   \
      I *found, T *values, T *vectors, T *residuals, const I *parameters, I of_pencil, I of_gram_matrix

// How many eigenvalues there are, and where. `lower` and `upper` bound them.
#define NUQ_SPARSE_ARGS_estimate_eig_interval(T, I) \
  NUQ_SPARSE_ARGS_given(a, I), I rows, I columns, I of_gram_matrix, T *lower, T *upper
#define NUQ_SPARSE_ARGS_estimate_eig_interval_gv(T, I) \
  NUQ_SPARSE_ARGS_given(a, I), I n, T *lower, T *upper, ::nuq::b_factor_record<T, I> b
#define NUQ_SPARSE_ARGS_cheb_pol_ev(T, I)                                                                     \
  I vectors, I n, I other_size, I degree, I *known, NUQ_SPARSE_ARGS_given(a, I), T *moments, T *even, T *odd, \
      I of_gram_matrix, T center, T half_width
#define NUQ_SPARSE_ARGS_cheb_pol_gv(T, I)                                                                              \
  I vectors, I n, I degree, I *known, ::nuq::sparse_matrix_handle<I>*a, I *rows, ::nuq::sparse_matrix_descriptor of_a, \
      I *columns, T *values, void **solver, I *permutation, I *parameters, T *moments, T *even, T *odd, T center, T half_width
#define NUQ_SPARSE_ARGS_cheb_pol_ev_exact(T, I) \
  [[maybe_unused]] I unused, I n, I degree, const I *rows, const I *columns, const T *values, T *moments, T center, T half_width
#define NUQ_SPARSE_ARGS_cheb_exp_coeff(T, I) \
  I degree, const T *moments, std::complex<T>*coefficients, I damping, const char *which
#define NUQ_SPARSE_ARGS_fft(T, I) const std::complex<T>*coefficients, std::complex<T>*counts, I degree, const char *which
#define NUQ_SPARSE_ARGS_bisection(T, I) \
  I degree, const std::complex<T>*coefficients, I target, T *point, T center, T half_width, T first, T last
#define NUQ_SPARSE_ARGS_sylvestr_check_ev(T, I) I n, NUQ_SPARSE_ARGS_given(a, I), I target, I *count, T lower, T upper
#define NUQ_SPARSE_ARGS_sylvestr_check_gv(T, I)                                                                            \
  I n, ::nuq::sparse_matrix_handle<I>*a, ::nuq::sparse_matrix_handle<I>*b, ::nuq::sparse_matrix_descriptor of_a, I target, \
      I *count, T lower, T upper
#define NUQ_SPARSE_ARGS_evcount(T, I) const char *which, I n, NUQ_SPARSE_ARGS_given(a, I), I k, I *count, T *lower, T *upper
#define NUQ_SPARSE_ARGS_gvcount(T, I)                                                                                         \
  const char *which, I n, NUQ_SPARSE_ARGS_given(a, I), ::nuq::sparse_matrix_handle<I>*b, ::nuq::b_factor_record<T, I> factor, \
      I k, I *count, T *lower, T *upper

// Intervals with many singular values, and the values in one.
#define NUQ_SPARSE_ARGS_subdivide(T, I)                                                                               \
  const char *which, const std::complex<T>*coefficients, I target, I parts, I degree, T *lowers, T *uppers, T center, \
      T half_width
#define NUQ_SPARSE_ARGS_interval_partition(T, I)                                                                             \
  const char *which, NUQ_SPARSE_ARGS_given(a, I), I rows, I columns, I k, I parts, T *lowers, T *uppers, T *lower, T *upper, \
      I of_gram_matrix
#define NUQ_SPARSE_ARGS_feast_polynomial(T, I)                                                                                 \
  const char *side, I rows, I columns, I k, ::nuq::sparse_matrix_handle<I>*a, T *values, ::nuq::sparse_matrix_descriptor of_a, \
      T *vectors, T *residuals, I *found, [[maybe_unused]] I unused, I of_gram_matrix, const I *parameters, T from, T to,      \
      T lower, T upper

// What callers of the library call.
#define NUQ_SPARSE_ARGS_ev(T, I) \
  const char *which, I *parameters, NUQ_SPARSE_ARGS_given(a, I), I k, I *found, T *values, T *vectors, T *residuals
#define NUQ_SPARSE_ARGS_gv(T, I)                                                                                        \
  const char *which, I *parameters, NUQ_SPARSE_ARGS_given(a, I), NUQ_SPARSE_ARGS_given(b, I), I k, I *found, T *values, \
      T *vectors, T *residuals
#define NUQ_SPARSE_ARGS_svd(T, I)                                                                                     \
  const char *which, const char *side, I *parameters, NUQ_SPARSE_ARGS_given(a, I), I k, I *found, T *values, T *left, \
      T *right, T *residuals

// ROW(p, T, w, I, result, name) for each routine, with one pair of an element type and an index width.
#define NUQ_EIGEN_ROUTINES(ROW, p, T, w, I)      \
  ROW(p, T, w, I, int, check_input_data)         \
  ROW(p, T, w, I, int, optimize_krylov)          \
  ROW(p, T, w, I, int, optimize_subiter)         \
  ROW(p, T, w, I, int, convert_to_upper_tr)      \
  ROW(p, T, w, I, int, factorize_matrix)         \
  ROW(p, T, w, I, int, m_step_lanczos)           \
  ROW(p, T, w, I, int, m_step_arnoldi)           \
  ROW(p, T, w, I, int, krylovshur)               \
  ROW(p, T, w, I, int, estimate_eig_interval)    \
  ROW(p, T, w, I, int, estimate_eig_interval_gv) \
  ROW(p, T, w, I, int, ev)                       \
  ROW(p, T, w, I, int, gv)                       \
  ROW(p, T, w, I, int, svd)                      \
  ROW(p, T, w, I, void, convert_to_long)         \
  ROW(p, T, w, I, I, dcreate_identity_matrix)    \
  ROW(p, T, w, I, I, cheb_pol_ev)                \
  ROW(p, T, w, I, I, cheb_pol_gv)                \
  ROW(p, T, w, I, I, cheb_pol_ev_exact)          \
  ROW(p, T, w, I, I, cheb_exp_coeff)             \
  ROW(p, T, w, I, I, fft)                        \
  ROW(p, T, w, I, I, bisection)                  \
  ROW(p, T, w, I, I, sylvestr_check_ev)          \
  ROW(p, T, w, I, I, sylvestr_check_gv)          \
  ROW(p, T, w, I, I, evcount)                    \
  ROW(p, T, w, I, I, gvcount)                    \
  ROW(p, T, w, I, I, subdivide)                  \
  ROW(p, T, w, I, I, interval_partition)         \
  ROW(p, T, w, I, I, feast_polynomial)
#define NUQ_EIGEN_EACH_TYPE(DECLARE) NUQ_SPARSE_BOTH_WIDTHS(DECLARE, s, float) NUQ_SPARSE_BOTH_WIDTHS(DECLARE, d, double)

#define NUQ_DECLARE_ROUTINE(p, T, w, I, result, name) \
  NUQ_VISIBLE result nuq_sparse_##p##_##name##_##w(NUQ_SPARSE_ARGS_##name(T, I));
#define NUQ_NAME_ROUTINE(p, T, w, I, result, name) static constexpr auto* name = nuq_sparse_##p##_##name##_##w;
#define NUQ_DECLARE_ROUTINES(p, T, w, I)              \
  extern "C" {                                        \
  NUQ_EIGEN_ROUTINES(NUQ_DECLARE_ROUTINE, p, T, w, I) \
  }                                                   \
  template <>                                         \
  struct nuq::eigen_routines<T, I> {                  \
    NUQ_EIGEN_ROUTINES(NUQ_NAME_ROUTINE, p, T, w, I)  \
  };
NUQ_EIGEN_EACH_TYPE(NUQ_DECLARE_ROUTINES)
#undef NUQ_DECLARE_ROUTINE
#undef NUQ_NAME_ROUTINE
#undef NUQ_DECLARE_ROUTINES

// NUQ_EIGEN_EXPORT(evcount, count_eigenvalues) defines the four exported routines, which call nuq::count_eigenvalues<T, I>.
#define NUQ_EIGEN_EXPORT(name, routine)             \
  NUQ_SPARSE_EXPORT_WIDTHS(s, float, name, routine) \
  NUQ_SPARSE_EXPORT_WIDTHS(d, double, name, routine)
