/*
 * Gives each routine of the eigensolvers a function type, and from one table of names declares the
 * exported C functions and a class of constants that point to them. Templates thus reach the right
 * function by element type and index width alone. A new routine needs a type in eigen_functions, a
 * row in NUQ_EIGEN_ROUTINES under the same name, and an NUQ_EIGEN_EXPORT next to its code. The
 * macros build on each other, so the types must come before the declarations, and these before the
 * constants.
 */
#pragma once

#include <complex>

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/exports.hpp"

// The exported routines behind the eigensolvers, for real elements: eigen_routines<double, std::int32_t>::evcount is
// nuq_sparse_d_evcount_i4.
namespace nuq {

// The second matrix of a pencil with its factor. One-based rows of the upper triangle, then what the direct solver keeps.
template <class T, class I>
struct b_factor_record {
  // The record only points and frees nothing. It is filled by position, and four of its fields
  // have the same type, so a changed order would still compile and mix them up. The matrix with
  // rows (4, 1) and (1, 3) has rows 1, 3, 4, columns 1, 2, 2 and values 4, 1, 3. A search without
  // a second matrix passes a record of nulls.
  I *rows, *columns;
  T* values;
  // The solver's handle, an array of solver_words pointers. Analysis, factorisation and release
  // must all get the same one, since it leads to the solver's memory.
  void** solver;
  // The permutation has one entry for each row, the parameters solver_words. The parameters also
  // carry answers back: factorize reads from them how many pivots were replaced.
  I *permutation, *parameters;
};

// The routines' function types, under the routines' names.
template <class T, class I>
struct eigen_functions {
  using matrix = sparse_matrix_handle<I>;
  using descriptor = sparse_matrix_descriptor;
  using b_factor = b_factor_record<T, I>;

  using check_input_data = int(matrix* a, descriptor of_a, matrix* b, descriptor of_b, int may_be_rectangular);
  using optimize_krylov = int(matrix* a, descriptor of_a, int two_sided);
  using optimize_subiter = int(matrix* a, descriptor of_a, int two_sided);

  using convert_to_upper_tr = int(matrix* a, descriptor of_a, I** rows, I** columns, T** values);
  using convert_to_long = void(I count, const I* source, std::int64_t* destination);
  using factorize_matrix = int(I n, b_factor* b);
  using dcreate_identity_matrix = I(I n, I base, I block_size, I** rows, I** columns, T** values);

  // Krylov spaces. `next` is the vector that continues the basis.
  using m_step_lanczos = int(char against, const char* side, I first, I rows, I columns, I of_gram_matrix, matrix* a,
                             descriptor of_a, I* reached, T* basis, T* next, T* alpha, T* beta, I accuracy, T* projected);
  using m_step_arnoldi = int(I first, I n, matrix* a, descriptor of_a, I* reached, b_factor b, T* basis, T* next, I accuracy,
                             T* projected, T* coupling);
  using krylovshur = int(const char* which, const char* side, I rows, I columns, matrix* a, matrix* b, descriptor of_a,
                         descriptor of_b, b_factor factor, I k, I* found, T* values, T* vectors, T* residuals,
                         const I* parameters, I of_pencil, I of_gram_matrix);

  // How many eigenvalues there are, and where. `lower` and `upper` bound them.
  using estimate_eig_interval = int(matrix* a, descriptor of_a, I rows, I columns, I of_gram_matrix, T* lower, T* upper);
  using estimate_eig_interval_gv = int(matrix* a, descriptor of_a, I n, T* lower, T* upper, b_factor b);
  using cheb_pol_ev = I(I vectors, I n, I other_size, I degree, I* known, matrix* a, descriptor of_a, T* moments, T* even,
                        T* odd, I of_gram_matrix, T center, T half_width);
  using cheb_pol_gv = I(I vectors, I n, I degree, I* known, matrix* a, I* rows, descriptor of_a, I* columns, T* values,
                        void** solver, I* permutation, I* parameters, T* moments, T* even, T* odd, T center, T half_width);
  using cheb_pol_ev_exact = I(I unused, I n, I degree, const I* rows, const I* columns, const T* values, T* moments, T center,
                              T half_width);
  using cheb_exp_coeff = I(I degree, const T* moments, std::complex<T>* coefficients, I damping, const char* which);
  using fft = I(const std::complex<T>* coefficients, std::complex<T>* counts, I degree, const char* which);
  using bisection = I(I degree, const std::complex<T>* coefficients, I target, T* point, T center, T half_width, T first,
                      T last);
  using sylvestr_check_ev = I(I n, matrix* a, descriptor of_a, I target, I* count, T lower, T upper);
  using sylvestr_check_gv = I(I n, matrix* a, matrix* b, descriptor of_a, I target, I* count, T lower, T upper);
  using evcount = I(const char* which, I n, matrix* a, descriptor of_a, I k, I* count, T* lower, T* upper);
  using gvcount = I(const char* which, I n, matrix* a, descriptor of_a, matrix* b, b_factor factor, I k, I* count, T* lower,
                    T* upper);

  // Intervals with many singular values, and the values in one.
  using subdivide = I(const char* which, const std::complex<T>* coefficients, I target, I parts, I degree, T* lowers, T* uppers,
                      T center, T half_width);
  using interval_partition = I(const char* which, matrix* a, descriptor of_a, I rows, I columns, I k, I parts, T* lowers,
                               T* uppers, T* lower, T* upper, I of_gram_matrix);
  using feast_polynomial = I(const char* side, I rows, I columns, I k, matrix* a, T* values, descriptor of_a, T* vectors,
                             T* residuals, I* found, I unused, I of_gram_matrix, const I* parameters, T from, T to, T lower,
                             T upper);

  // What callers of the library call.
  using ev = int(const char* which, I* parameters, matrix* a, descriptor of_a, I k, I* found, T* values, T* vectors,
                 T* residuals);
  using gv = int(const char* which, I* parameters, matrix* a, descriptor of_a, matrix* b, descriptor of_b, I k, I* found,
                 T* values, T* vectors, T* residuals);
  using svd = int(const char* which, const char* side, I* parameters, matrix* a, descriptor of_a, I k, I* found, T* values,
                  T* left, T* right, T* residuals);
};

// Declared but not defined, so that a pair of types without exported routines, such as complex
// elements, fails when it is compiled and not when it is linked. The specialisations come from
// NUQ_DECLARE_ROUTINES.
template <class T, class I>
struct eigen_routines;

}  // namespace nuq

// ROW(p, T, w, I, name) for each routine, with one pair of an element type and an index width.
#define NUQ_EIGEN_ROUTINES(ROW, p, T, w, I) \
  ROW(p, T, w, I, check_input_data)         \
  ROW(p, T, w, I, optimize_krylov)          \
  ROW(p, T, w, I, optimize_subiter)         \
  ROW(p, T, w, I, convert_to_upper_tr)      \
  ROW(p, T, w, I, convert_to_long)          \
  ROW(p, T, w, I, factorize_matrix)         \
  ROW(p, T, w, I, dcreate_identity_matrix)  \
  ROW(p, T, w, I, m_step_lanczos)           \
  ROW(p, T, w, I, m_step_arnoldi)           \
  ROW(p, T, w, I, krylovshur)               \
  ROW(p, T, w, I, estimate_eig_interval)    \
  ROW(p, T, w, I, estimate_eig_interval_gv) \
  ROW(p, T, w, I, cheb_pol_ev)              \
  ROW(p, T, w, I, cheb_pol_gv)              \
  ROW(p, T, w, I, cheb_pol_ev_exact)        \
  ROW(p, T, w, I, cheb_exp_coeff)           \
  ROW(p, T, w, I, fft)                      \
  ROW(p, T, w, I, bisection)                \
  ROW(p, T, w, I, sylvestr_check_ev)        \
  ROW(p, T, w, I, sylvestr_check_gv)        \
  ROW(p, T, w, I, evcount)                  \
  ROW(p, T, w, I, gvcount)                  \
  ROW(p, T, w, I, subdivide)                \
  ROW(p, T, w, I, interval_partition)       \
  ROW(p, T, w, I, feast_polynomial)         \
  ROW(p, T, w, I, ev)                       \
  ROW(p, T, w, I, gv)                       \
  ROW(p, T, w, I, svd)
// Calls DECLARE for both index widths of each element type, with s as the prefix for float and d
// for double.
#define NUQ_EIGEN_EACH_TYPE(DECLARE) NUQ_SPARSE_BOTH_WIDTHS(DECLARE, s, float) NUQ_SPARSE_BOTH_WIDTHS(DECLARE, d, double)

// The type is a function type, so this declares a function and no variable. For d, double, i4,
// std::int32_t and evcount it reads nuq::eigen_functions<double, std::int32_t>::evcount
// nuq_sparse_d_evcount_i4.
#define NUQ_DECLARE_ROUTINE(p, T, w, I, name) NUQ_VISIBLE nuq::eigen_functions<T, I>::name nuq_sparse_##p##_##name##_##w;
// `auto*` takes the type from the function declared before, so a signature is written only once,
// in eigen_functions. Being constant, the pointer needs no setting up at run time.
#define NUQ_NAME_ROUTINE(p, T, w, I, name) static constexpr auto* name = nuq_sparse_##p##_##name##_##w;
// Walks the table twice, first for the functions, then for the constants that name them. C linkage
// knows no overloads, which is why each name carries its element type and width. It has to stand
// outside the namespace, as it names nuq itself.
#define NUQ_DECLARE_ROUTINES(p, T, w, I)              \
  extern "C" {                                        \
  NUQ_EIGEN_ROUTINES(NUQ_DECLARE_ROUTINE, p, T, w, I) \
  }                                                   \
  template <>                                         \
  struct nuq::eigen_routines<T, I> {                  \
    NUQ_EIGEN_ROUTINES(NUQ_NAME_ROUTINE, p, T, w, I)  \
  };
// Four pairs of types with 28 routines each make 112 declarations. The helper macros have done
// their work after this and are removed, while the table stays defined.
NUQ_EIGEN_EACH_TYPE(NUQ_DECLARE_ROUTINES)
#undef NUQ_DECLARE_ROUTINE
#undef NUQ_NAME_ROUTINE
#undef NUQ_DECLARE_ROUTINES

// NUQ_EIGEN_EXPORT(evcount, count_of_matrix) defines the four exported routines, which call nuq::count_of_matrix<T, I>.
#define NUQ_EIGEN_EXPORT(name, routine)             \
  NUQ_SPARSE_EXPORT_WIDTHS(s, float, name, routine) \
  NUQ_SPARSE_EXPORT_WIDTHS(d, double, name, routine)
