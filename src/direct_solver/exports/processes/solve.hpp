#pragma once

#include <nuq/export.h>

#include "blas/scalar.hpp"

// Solves with a factor that all processes of a communicator share, for numbers T and integers I; solve.def has the names.
// Each process passes the structure and what it has of row lists, L and U. x: the right-hand sides, then the solutions, in the
// factor's order, on process 0; room for as much on the others. Only these need the distribution: `shares` are the panels of
// each process and level, `ranks` the processes of each node. `places` are the arrays of blocks that differ in size, where the
// driver takes them.
//
// status, the same on all processes: 0, or -2 for lack of memory. Drivers for several columns also return it.
namespace nuq::solver::driver {

using std::int64_t;

template <class T, class I, class... Places>
struct shared_columns_driver {
  static I run(const void* sizes, const I* n, const void*, const I* columns, const void*, const I* panels,
               const I* first_column, const int64_t* row_start, const I* rows, const int64_t* column_start, const T* l,
               const int64_t* u_column_start, const T* u, const I* pivots, const I* column_pivots, T* x, const I* pivoting,
               const I* leaves, const I* tree, const I* shares, const I* ranks, const I* unsymmetric, const I* factor_kind,
               const I* conj_sign, const I* step, const I* trans, const I* block_size, I* status,
               const std::int32_t* communicator, Places... places);
};
// The same for the first column alone, however many there are, with one array more, which it fills with -1, and without a
// result.
template <class T, class I, class... Places>
struct shared_column_driver {
  static void run(const void* sizes, const I* n, const void*, const I* columns, const void*, const I* panels,
                  const I* first_column, const int64_t* row_start, const I* rows, const int64_t* column_start, const T* l,
                  const int64_t* u_column_start, const T* u, const I* pivots, const I* column_pivots, T* x, const I* pivoting,
                  I* state, const I* leaves, const I* tree, const I* shares, const I* ranks, const I* unsymmetric,
                  const I* factor_kind, const I* conj_sign, const I* step, const I* trans, const I* block_size, I* status,
                  const std::int32_t* communicator, Places... places);
};

namespace shared {
template <class T, class I>
using one_column = shared_column_driver<T, I>;
template <class T, class I>
using one_column_in_blocks = shared_column_driver<T, I, const int64_t*, const int64_t*, const int64_t*>;
template <class T, class I>
using columns = shared_columns_driver<T, I>;
template <class T, class I>
using columns_in_blocks = shared_columns_driver<T, I, const int64_t*, const int64_t*, const int64_t*>;
}  // namespace shared

}  // namespace nuq::solver::driver

extern "C" {
#define K(name, driver_type, T, I) NUQ_VISIBLE decltype(nuq::solver::driver::shared::driver_type<T, I>::run) name;
#include "direct_solver/exports/processes/solve.def"
#undef K
}
