#pragma once

#include <nuq/export.h>

#include "blas/scalar.hpp"

// Factorisations of one matrix by all processes of a communicator, for numbers T and integers I; factor.def has the names.
// Process 0 passes what its analysis has written, with room for its own share of the factor. The others pass the same scalars
// and a store of 56 words, empty at first, where they keep their parts: words 21 and 33 lead to tables with one pointer for
// each matrix of this structure. `Places` are the arrays and the value count of blocks that differ in size, where the driver
// takes them.
//
// status, the same on all processes: 0, the matrix's row at which a positive definite one failed, or -2 for every other end.
// `done` holds on entry, in its first element, whether the matrix's blocks stand by row. The targets of each panel are the
// update lists turned round; their starts count from 1.
namespace nuq::solver::driver {

using std::int64_t;

template <class T, class I, class... Places>
struct processes_driver {
  static void run(void** store, const void*, const I* entry_column, const T* a, const void*, const I* n, const I* panels,
                  const int64_t* value_count, const void*, const int64_t* row_start, const I* rows, const int64_t* column_start,
                  T* l, int64_t* maps, int64_t* places, const I* work_length, T* work, const I* has_updates,
                  const int64_t* update_start, const I* column_panel, const I* first_column, I* pivots, const I* map_start,
                  const int64_t* map_target, const I* map_source, const I* permutation, const void*, const I* tree,
                  const I* leaves, const I* prints, I* status, const int64_t* u_value_count, const int64_t* u_column_start,
                  T* u, const I* u_map_start, const int64_t* u_map_target, I* column_pivots, I* replaced,
                  const real_of<T>* smallest_pivot, const real_of<T>* scaling, const I* pivoting, const I* scales, I* positive,
                  I* negative, const I* map_scale_index, const int64_t* update_count, I* done, const int64_t* target_start,
                  const I* target_column, const I* target_rows, const I* update_source, const I* update_rows,
                  const I* unsymmetric, const I* factor_kind, const I* conj_sign, const I* matrix, const I* block_size,
                  const std::int32_t* communicator, Places... of_blocks);
};
template <class T, class I>
using by_processes = processes_driver<T, I>;
template <class T, class I>
using by_processes_in_blocks =
    processes_driver<T, I, const int64_t*, const int64_t*, const int64_t*, const int64_t*, const int64_t*>;

}  // namespace nuq::solver::driver

extern "C" {
#define K(name, driver_type, T, I) NUQ_VISIBLE decltype(nuq::solver::driver::driver_type<T, I>::run) name;
#include "direct_solver/exports/processes/factor.def"
#undef K
}
