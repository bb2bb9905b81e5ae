#pragma once

#include <nuq/export.h>

#include <cstdint>

#include "blas/scalar.hpp"

// Solves for vectors in the caller's order, for numbers T and integers I; dispatcher.def has the names. `permutation` has the
// caller's row at each place of the factor. Of an unsymmetric matrix that is scaled, `exchanged` is applied after it: to the
// right-hand sides, or to the solutions of a transposed system.
namespace nuq::solver::driver {

using std::int64_t;

// Brings right-hand sides into the factor's order, from place `first` on. Threads share the columns, or the rows of each.
template <bool by_rows, class T, class I>
struct gather_driver {
  static void run(const I* threads, const I* n, const I* kind, const I* columns, T* inner, const T* b, const I* permutation,
                  const I* exchanged, const real_of<T>* scaling, const I* scales, const I* divides, const I* first,
                  const I* trans);
};

// Brings solutions back, to `x` where `into_x` is 1. Where it is 0, they replace those in the factor's order, and each thread
// needs n numbers of `work`, or all together where they share rows. Threads that share columns leave their number in `threads`.
template <bool by_rows, class T, class I>
struct scatter_driver {
  static void run(const I* into_x, I* threads, const I* n, const I* kind, const I* columns, T* inner, T* x, T* work,
                  const I* permutation, const real_of<T>* scaling, const I* exchanged, const I* most_threads, const I* scales,
                  const I* divides, const I* first, const I* trans);
};

// Words of the core's record of a matrix.
namespace control {
enum : int {
  order = 0,        // in blocks
  number_type = 4,  // 1: real
  into_rhs = 7,     // 1: the solutions replace the right-hand sides, 0: they go to x
  kind = 11,
  threads = 14,
  panels = 30,
  status = 47,  // written: -1 after a failure
  error = 49,   // written: 1 after a failure, or 0
  pivoting = 50,
  step = 54,
  one_thread = 55,
  leaves = 59,
  scaling = 66,
  trans = 67,
  few_threads = 90,  // for one right-hand side: one
  schur_apart = 91,  // forward and backward sweeps stop before the last columns
  schur_columns = 95,
  block_size = 104,
  blocks_differ = 106,
  count = 107,
};
}
// Words of the caller's parameters: the mode of a solve with the last columns alone, and their number. 1 takes only the last
// rows of the right-hand sides and returns those of the solutions, 2 takes them and returns all, 3 takes all and returns them.
enum : int { last_rows_mode = 59, last_rows_count = 60 };

// Solves as the record says. `state` gets two words: whether one thread works alone, and the mode. Solutions that replace those
// in x need a column of `work`; several real ones need as many as threads work on them.
template <class R, class I>
struct dispatcher {
  static void run(const I* columns, void* x, void* b, const I* permutation, const void*, const I* first_column,
                  const int64_t* row_start, const I* rows, const int64_t* column_start, const void* l,
                  const int64_t* u_column_start, const void* u, const I* column_supernode, const I* pivots,
                  const I* column_pivots, int64_t* record, const int64_t* parameters, void* work, const I* exchanged,
                  const R* scaling, const I* tree, I* state, const int64_t* value_start, const int64_t* row_offset,
                  const int64_t* scalar_start, const I* first_row_of_block);
};

template <class T, class I>
using gather_columns = gather_driver<false, T, I>;
template <class T, class I>
using gather_rows = gather_driver<true, T, I>;
template <class T, class I>
using scatter_columns = scatter_driver<false, T, I>;
template <class T, class I>
using scatter_rows = scatter_driver<true, T, I>;

}  // namespace nuq::solver::driver

extern "C" {
#define K(name, driver_type, T, I) NUQ_VISIBLE decltype(nuq::solver::driver::driver_type<T, I>::run) name;
#include "direct_solver/exports/solve/dispatcher.def"
#undef K
}
