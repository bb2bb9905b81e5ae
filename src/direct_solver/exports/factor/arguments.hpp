/*
 * Turns the long argument list of an exported factorisation into one factor_call. Scalars that
 * come as pointers are read here at once, arrays stay the caller's. A driver starts with call_from
 * and then sets what isn't in the common list, such as whether the matrix's blocks stand by row.
 * knows_blocks tells whether the description can be worked on at all.
 */
#pragma once

#include "direct_solver/exports/factor/factor_from.hpp"
#include "direct_solver/factor/call.hpp"

// The factorisation behind the argument lists of exported functions. What they all have stands in the same order everywhere.
namespace nuq::solver::driver {

template <class T, class I, class... Places>
factor_call<T, I> call_from(const I* entry_column, const T* a, const I* n, const I* panels, const int64_t* row_start,
                            const I* rows, const int64_t* column_start, T* l, int64_t* maps, int64_t* places,
                            const I* work_length, T* work, const I* has_updates, const int64_t* update_start,
                            const I* first_column, I* pivots, const I* map_start, const int64_t* map_target,
                            const I* map_source, const I* permutation, const I* prints, const int64_t* u_column_start, T* u,
                            const I* u_map_start, const int64_t* u_map_target, I* column_pivots,
                            const real_of<T>* smallest_pivot, const real_of<T>* scaling, const I* pivoting, const I* scales,
                            const I* map_scale_index, I* done, const I* update_source, const I* update_rows,
                            const I* unsymmetric, const I* factor_kind, const I* conj_sign, const I* block_size,
                            Places... of_blocks) {
  // Scale factors and their index map go in together or not at all: both are null below unless
  // this holds.
  const bool is_scaled = *scales > 0 && *factor_kind == other_factor;
  // blocks_by_row starts as false, the driver sets it from the first element of done. The work
  // length counts blocks and is widened before it is multiplied: 300000000 blocks of size 3 make
  // 2700000000 numbers, more than a signed 32-bit integer holds.
  return {
      .all = factor_from(panels, first_column, row_start, rows, column_start, l, u_column_start, u, pivots, column_pivots,
                         block_size, *unsymmetric == 1, of_blocks...),
      .order = *n,
      .rules = {*unsymmetric == 1, static_cast<int>(*factor_kind), *conj_sign, *pivoting},
      .limits = *smallest_pivot,
      .entries = {map_start, map_target, map_source, is_scaled ? map_scale_index : nullptr, u_map_start, u_map_target,
                  entry_column},
      .from = {a, is_scaled ? scaling : nullptr, false},
      .permutation = permutation,
      .updates = {update_start, update_source, update_rows, has_updates},
      .done = done,
      .prints = *prints != 0,
      .maps = maps,
      .places = places,
      .work = work,
      .work_length = position{*work_length} * *block_size * *block_size,
  };
}

// Blocks that differ in size are handed over with a size of 1. Others would mean blocks of blocks.
template <class T, class I>
bool knows_blocks(const factor_call<T, I>& call, I block_size) {
  // Only blocks that differ in size have a start array, so equal ones pass with any size.
  return call.all.shape.start == nullptr || block_size <= 1;
}

}  // namespace nuq::solver::driver
