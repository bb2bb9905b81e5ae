#pragma once

#include <nuq/export.h>

#include <cstdint>

#include "blas/scalar.hpp"

// Solves with a whole factor, for numbers T and integers I; solve.def has the names. The factor's arrays are those of the
// exported factorisations (../factor/factor.hpp). `x` has a column for each right-hand side, in the factor's order, and holds
// the result on return. Nothing writes to the factor.
//
// step: 0 all, 1 forward, 2 diagonal, 3 backward; 1, 2 and 3 in turn do what 0 does. trans: 1 transposed, 2
// conjugate-transposed. status: 0, or 2 when memory was missing; x is as before then. `Places` are three of the arrays of
// blocks that differ in size.
namespace nuq::solver::driver {

using std::int64_t;

// Over the panels `first` to `last`. The columns of x lie `ldx` blocks apart. state[1] = 3 widens the forward sweep to all
// panels, 2 the backward one. With `diagonal_follows` step 1 includes step 2.
template <class T, class I, class... Places>
struct columns_driver {
  static void run(const I* block_size, const I* ldx, const I* threads, const I* columns, const I* work_length, const I* panels,
                  const I* first, const I* last, const I* first_column, const int64_t* row_start, const I* rows,
                  const int64_t* column_start, const T* l, const int64_t* u_column_start, const T* u, const I* pivots,
                  const I* column_pivots, T* x, const I* pivoting, const I* state, const I* factor_kind, const I* unsymmetric,
                  const I* conj_sign, const I* step, const I* trans, const I* diagonal_follows, I* status, Places... of_blocks);
};
template <class T, class I>
using solve_columns = columns_driver<T, I>;
template <class T, class I>
using solve_columns_in_blocks = columns_driver<T, I, const int64_t*, const int64_t*, const int64_t*>;

// One right-hand side, all panels, along the dissection into `leaves` domains. Where `state` begins with 777, `ways` has the
// threads' leaves, else `tree`; afterwards all of it is -1.
template <class T, class I, class... Places>
struct dissected_driver {
  static void run(const I* block_size, const I* n, const void*, const I* ways, const I* work_length, const I* panels,
                  const I* first_column, const int64_t* row_start, const I* rows, const int64_t* column_start, const T* l,
                  const int64_t* u_column_start, const T* u, const I* pivots, const I* column_pivots, T* x, const I* pivoting,
                  const I* leaves, const I* tree, I* state, const I* factor_kind, const I* unsymmetric, const I* conj_sign,
                  const I* step, const I* trans, I* status, Places... of_blocks);
};
template <class T, class I>
using solve_dissected = dissected_driver<T, I>;
template <class T, class I>
using solve_dissected_in_blocks = dissected_driver<T, I, const int64_t*, const int64_t*, const int64_t*>;

}  // namespace nuq::solver::driver

extern "C" {
#define K(name, driver_type, T, I) NUQ_VISIBLE decltype(nuq::solver::driver::driver_type<T, I>::run) name;
#include "direct_solver/exports/solve/solve.def"
#undef K
}
