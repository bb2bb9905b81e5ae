#pragma once

#include <nuq/export.h>

#include <cstdint>

#include "blas/scalar.hpp"
#include "platform/core/solver/records.hpp"

// Solves with one right-hand side, a function for each kind of factor and of equation: one_vector.def has the names. Everything
// is as in solve.hpp. error gets 1 when memory was missing, or the right-hand side, and is left alone otherwise.
namespace nuq::solver::driver {

using std::int64_t;

// What a function's name says.
template <matrix_kind Kind, int Pivoting, int Trans>
struct equation {
  static constexpr matrix_kind kind = Kind;
  static constexpr int pivoting = Pivoting, trans = Trans;  // trans: 1 transposed, 2 conjugate-transposed
};
template <matrix_kind Kind>
using plain = equation<Kind, pivoting::diagonal, 0>;

// On the calling thread, over the panels `first` to `last`; marks[1] = 3 or 2 widens one sweep, as in solve.hpp. Afterwards
// the panels of the forward sweep have the mark 0.
template <class Equation, class T, class I, class... Blocks>
struct one_thread_driver {
  static void run(I n, I threads, I columns, I work_length, I panels, I first, I last, const I* first_column,
                  const int64_t* row_start, const I* rows, const int64_t* column_start, const T* l,
                  const int64_t* u_column_start, const T* u, const I* pivots, const I* column_pivots, T* x, I* marks, I step,
                  I diagonal_follows, I* error, Blocks... blocks);
};

// Along the dissection, over all panels. Their marks are 0 afterwards. Without a backward sweep, that of a panel is the place
// in the row lists where its rows leave the part of the dissection to which it belongs, or 0.
template <class Equation, class T, class I, class... Blocks>
struct on_tree_driver {
  static void run(I n, I threads, I columns, I work_length, I panels, const I* first_column, const int64_t* row_start,
                  const I* rows, const int64_t* column_start, const T* l, const int64_t* u_column_start, const T* u,
                  const I* pivots, const I* column_pivots, T* x, I leaves, const I* tree, I* marks, I step, I* error,
                  Blocks... blocks);
};

template <class Equation, class T, class I>
using one_thread = one_thread_driver<Equation, T, I>;
template <class Equation, class T, class I>
using one_thread_bsr = one_thread_driver<Equation, T, I, I>;
template <class Equation, class T, class I>
using one_thread_vbsr = one_thread_driver<Equation, T, I, const int64_t*, const int64_t*, const int64_t*>;
template <class Equation, class T, class I>
using on_tree = on_tree_driver<Equation, T, I>;
template <class Equation, class T, class I>
using on_tree_bsr = on_tree_driver<Equation, T, I, I>;
template <class Equation, class T, class I>
using on_tree_vbsr = on_tree_driver<Equation, T, I, const int64_t*, const int64_t*, const int64_t*>;

namespace equations {
using posdef = plain<matrix_kind::real_positive>;
using undef_di = plain<matrix_kind::real_indefinite>;
using undef_bk = equation<matrix_kind::real_indefinite, pivoting::bunch_kaufman, 0>;
using unsym_n = plain<matrix_kind::real_unsymmetric>;
using unsym_t = equation<matrix_kind::real_unsymmetric, pivoting::diagonal, 1>;

using c_posdef_n = plain<matrix_kind::hermitian_positive>;
using c_posdef_t = equation<matrix_kind::hermitian_positive, pivoting::diagonal, 1>;
using c_undef_di_n = plain<matrix_kind::hermitian_indefinite>;
using c_undef_di_t = equation<matrix_kind::hermitian_indefinite, pivoting::diagonal, 1>;
using c_undef_bk_n = equation<matrix_kind::hermitian_indefinite, pivoting::bunch_kaufman, 0>;
using c_undef_bk_t = equation<matrix_kind::hermitian_indefinite, pivoting::bunch_kaufman, 1>;
using c_sym_di_n = plain<matrix_kind::complex_symmetric>;
using c_sym_di_ct = equation<matrix_kind::complex_symmetric, pivoting::diagonal, 2>;
using c_sym_bk_n = equation<matrix_kind::complex_symmetric, pivoting::bunch_kaufman, 0>;
using c_sym_bk_ct = equation<matrix_kind::complex_symmetric, pivoting::bunch_kaufman, 2>;
using c_unsym_n = plain<matrix_kind::complex_unsymmetric>;
using c_unsym_t = equation<matrix_kind::complex_unsymmetric, pivoting::diagonal, 1>;
using c_unsym_ct = equation<matrix_kind::complex_unsymmetric, pivoting::diagonal, 2>;
}  // namespace equations

}  // namespace nuq::solver::driver

extern "C" {
#define K(name, driver_type, equation, T, I) \
  NUQ_VISIBLE decltype(nuq::solver::driver::driver_type<nuq::solver::driver::equations::equation, T, I>::run) name;
#include "direct_solver/exports/solve/one_vector.def"
#undef K
}
