#pragma once

#include <nuq/export.h>

#include <cstdint>

#include "blas/scalar.hpp"

// Parts of a solve, for numbers T and integers I, each on the calling thread; ranges.def has the names. Threads that solve
// together call them for panels of their own. The arguments mean what they do in solve.hpp; those without a name are not
// read. Nothing writes to the factor, so several threads can use the same panels.
namespace nuq::solver::driver {

using std::int64_t;

// One vector, over the panels `first` to `last`. With `levels` above 1, changes of rows behind these panels are taken from
// `own`, which belongs to the thread alone. `buffer` holds as many numbers as any of the panels has rows below its own.
template <class T, class I, class... Places>
struct forward_one_driver {
  static void run(I block_size, const void*, I, I, T* own, I first, I last, const int64_t* column_start, const T* l,
                  const int64_t* u_column_start, const T* u, const I* rows, const int64_t* row_start, I n,
                  const I* first_column, const I* pivots, const I* column_pivots, I pivoting, T* buffer, I, T* x, I, I, I,
                  I factor_kind, I unsymmetric, I, I, I, I levels, I conj_sign, I trans, I* status, Places... of_blocks);
};
template <class T, class I, class... Places>
struct backward_one_driver {
  static void run(I block_size, I, const void*, I first, I last, const int64_t* column_start, const T* l,
                  const int64_t* u_column_start, const T* u, const I* rows, const int64_t* row_start, I n,
                  const I* first_column, const I* pivots, const I* column_pivots, I pivoting, T* buffer, T* x, I, I, I, I,
                  I factor_kind, I unsymmetric, I conj_sign, I trans, I* status, Places... of_blocks);
};

// One sweep for several columns, whose length n says in blocks; all changes are taken from x. Sweeps lay out `buffer` as they
// need it, whatever its leading dimension, which comes before or after the thread's number.
template <bool is_forward, class T, class I, class... Places>
struct sweep_driver {
  static void run(I block_size, I columns, I first, I last, const int64_t* column_start, const T* l,
                  const int64_t* u_column_start, const T* u, const I* rows, const int64_t* row_start, I n,
                  const I* first_column, const I* pivots, const I* column_pivots, I pivoting, T* buffer, T* x, I, I, I, I,
                  I factor_kind, I unsymmetric, I conj_sign, I trans, I* status, Places... of_blocks);
};

// `blocks` is the size of all blocks, or the first row of each.
//
// Between its steps a solve with an indefinite factor has its rows in the order of the pivots. This brings the rows of the
// first `count` panels into that order, or with `backwards` out of it; with both or neither it does nothing.
template <class T, class I, class Blocks>
struct exchange_driver {
  static void run(I pivoting, I backwards, I forwards, I count, const I* first_column, const I* pivots, T* x, Blocks blocks);
};
// Adds what one thread of a group has in `own` to x, in the rows of the panels `first` to `last`. The threads of a group wait
// for each other, other groups don't.
template <class T, class I, class Blocks>
struct add_own_driver {
  static void run(I group, const I* first_column, I first, I last, T* x, const T* own, Blocks blocks);
};

template <class T, class I>
using forward_one = forward_one_driver<T, I>;
template <class T, class I>
using forward_one_in_blocks = forward_one_driver<T, I, const int64_t*, const int64_t*, const int64_t*>;
template <class T, class I>
using backward_one = backward_one_driver<T, I>;
template <class T, class I>
using backward_one_in_blocks = backward_one_driver<T, I, const int64_t*, const int64_t*, const int64_t*>;
template <class T, class I>
using forward_columns = sweep_driver<true, T, I>;
template <class T, class I>
using forward_columns_in_blocks = sweep_driver<true, T, I, const int64_t*, const int64_t*, const int64_t*>;
template <class T, class I>
using backward_columns = sweep_driver<false, T, I>;
template <class T, class I>
using backward_columns_in_blocks = sweep_driver<false, T, I, const int64_t*, const int64_t*, const int64_t*>;
template <class T, class I>
using exchange_pivots = exchange_driver<T, I, I>;
template <class T, class I>
using exchange_pivots_in_blocks = exchange_driver<T, I, const int64_t*>;
template <class T, class I>
using add_own_changes = add_own_driver<T, I, I>;
template <class T, class I>
using add_own_changes_in_blocks = add_own_driver<T, I, const int64_t*>;

}  // namespace nuq::solver::driver

extern "C" {
#define K(name, driver_type, T, I) NUQ_VISIBLE decltype(nuq::solver::driver::driver_type<T, I>::run) name;
#include "direct_solver/exports/solve/ranges.def"
#undef K
}
