#pragma once

#include <nuq/export.h>

#include "blas/scalar.hpp"
#include "threading/barrier.hpp"

// The steps of a solve by several processes, for numbers T and integers I, with the panels of one level; solve_steps.def has
// the names. Arrays of the factor lead to these panels by their places in the whole factor. `shares` are the panels of each
// process and level, `communicator` joins the processes of the level's node, whose lowest rank among all is `lowest_rank`.
// Steps for several columns are called by all threads of a region, each with its own columns, from `first` on, and its own
// `applied`; they share `work`, whose columns have `work_rows` blocks: as many as any process's panels of the level have
// columns, and any panel has rows below. `Places` are the arrays of blocks that differ in size, where the step takes them.
namespace nuq::solver::sweep_step {

using std::int64_t;

template <class T, class I, class... Places>
struct forward_step {
  static I run(const void*, const void*, I, const I* shares, I, I levels, const void*, I, I, const int64_t* column_start,
               const T* l, const int64_t* u_column_start, const T* u, const I* rows, const int64_t* row_start, I n,
               const I* first_column, const I* pivots, const I* column_pivots, I pivoting, T* work, int64_t* applied, T* x, I,
               I, I, I, I factor_kind, I unsymmetric, I lowest_rank, I thread, I, I level, I conj_sign, I trans, I block_size,
               I* status, int64_t communicator, Places... places);
};
template <class T, class I, class... Places>
struct forward_columns_step {
  static void run(I columns, I count, I first, const I* shares, I, I levels, I, I, const int64_t* column_start, const T* l,
                  const int64_t* u_column_start, const T* u, const I* rows, const int64_t* row_start, I n,
                  const I* first_column, const I* pivots, const I* column_pivots, I pivoting, T* work, int64_t* applied, T* x,
                  I, I work_rows, I, I factor_kind, I unsymmetric, I lowest_rank, I thread, I, I level, I conj_sign, I trans,
                  I block_size, I* status, int64_t communicator, Places... places);
};
// With panels that no other process has. All threads of a group call it, with vectors of their own for what changes in the rows
// behind the last panel, which the caller adds up. The first one has the number 0. `counters` has a word for each group.
// `borders` gets, for each panel, where its row list leaves the panels that are solved together, from 1, or 0 if it doesn't.
template <class T, class I, class... Places>
struct forward_alone_step {
  static void run(nuq_barrier* group_barrier, int64_t* counters, I, I, I, T* own_changes, I first, I last,
                  const int64_t* column_start, const T* l, const int64_t* u_column_start, const T* u, const I* rows,
                  const int64_t* row_start, I n, const I* first_column, const I* pivots, const I* column_pivots, I pivoting,
                  T* work, I* borders, T* x, I, I, I, I group_size, I factor_kind, I unsymmetric, I thread_in_group, I group,
                  I level, I conj_sign, I trans, I block_size, I* status, int64_t, Places... places);
};

template <class T, class I, class... Places>
struct backward_step {
  static I run(I, const I* shares, I, I levels, I level, const void*, I, I last, const int64_t* column_start, const T* l,
               const int64_t* u_column_start, const T* u, const I* rows, const int64_t* row_start, I n, const I* first_column,
               const I* pivots, const I* column_pivots, I pivoting, T* work, int64_t* applied, I lowest_rank, T* x, I, I, I, I,
               I factor_kind, I unsymmetric, I conj_sign, I trans, I block_size, I* status, int64_t communicator,
               Places... places);
};
template <class T, class I, class... Places>
struct backward_columns_step {
  static I run(I columns, I count, I first, I thread, const I* shares, const void*, I levels, I level, I, I last,
               const int64_t* column_start, const T* l, const int64_t* u_column_start, const T* u, const I* rows,
               const int64_t* row_start, I n, const I* first_column, const I* pivots, const I* column_pivots, I pivoting,
               T* work, int64_t* applied, I lowest_rank, T* x, I, I work_rows, I, I factor_kind, I unsymmetric, I conj_sign,
               I trans, I block_size, I* status, int64_t communicator, Places... places);
};
template <class T, class I, class... Places>
struct backward_alone_step {
  static void run(I, I, I, const void*, I first, I last, const int64_t* column_start, const T* l, const int64_t* u_column_start,
                  const T* u, const I* rows, const int64_t* row_start, I n, const I* first_column, const I* pivots,
                  const I* column_pivots, I pivoting, T* work, T* x, I, I, I, I, I factor_kind, I unsymmetric, I conj_sign,
                  I trans, I block_size, I* status, Places... places);
};

// Gives each process what those of higher rank have in its rows. Columns of x are `ld` blocks apart, or scalars where blocks
// differ in size. The status isn't touched: it may tell of an earlier failure.
template <class T, class I, class... Places>
struct reduction_step {
  static void run(T* x, T* work, I ld, I work_rows, I columns, const I* shares, const I* first_column, I level, I levels,
                  I lowest_rank, I block_size, int64_t communicator, I* status, Places... scalar_start);
};

#define NUQ_SWEEP_STEP(name, ...) \
  template <class T, class I>     \
  using name = name##_step<T, I>; \
  template <class T, class I>     \
  using name##_in_blocks = name##_step<T, I, __VA_ARGS__>;
#define NUQ_PLACES const int64_t*, const int64_t*, const int64_t*
NUQ_SWEEP_STEP(forward, NUQ_PLACES)
NUQ_SWEEP_STEP(forward_columns, NUQ_PLACES)
NUQ_SWEEP_STEP(forward_alone, NUQ_PLACES)
NUQ_SWEEP_STEP(backward, NUQ_PLACES)
NUQ_SWEEP_STEP(backward_columns, NUQ_PLACES)
NUQ_SWEEP_STEP(backward_alone, NUQ_PLACES)
NUQ_SWEEP_STEP(reduction, const int64_t*)
#undef NUQ_PLACES
#undef NUQ_SWEEP_STEP

}  // namespace nuq::solver::sweep_step

extern "C" {
#define K(name, step, T, I) NUQ_VISIBLE decltype(nuq::solver::sweep_step::step<T, I>::run) name;
#include "direct_solver/exports/processes/solve_steps.def"
#undef K
}
