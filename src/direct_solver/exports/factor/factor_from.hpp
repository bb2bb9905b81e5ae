#pragma once

#include "platform/core/solver/records.hpp"

// The factor behind the argument lists of exported functions. Arrays of blocks that differ in size come last, where there are
// any; some lists have more of them than others, or a word beside them that nobody needs.
namespace nuq::solver::driver {

using std::int64_t;

template <class T, class I>
void set_blocks(factor<T, I>&) {}
template <class T, class I>
void set_blocks(factor<T, I>& all, const int64_t* value_start, const int64_t* row_offset, const int64_t* scalar_start) {
  all.shape = {1, scalar_start};
  all.places.value_start = value_start;
  all.places.row_offset = row_offset;
}
template <class T, class I>
void set_blocks(factor<T, I>& all, const int64_t* value_start, const int64_t* row_offset, const int64_t* entry_offset,
                const int64_t* scalar_start) {
  set_blocks(all, value_start, row_offset, scalar_start);
  all.places.entry_offset = entry_offset;
}
template <class T, class I>
void set_blocks(factor<T, I>& all, const void*, const int64_t* value_start, const int64_t* row_offset,
                const int64_t* entry_offset, const int64_t* scalar_start) {
  set_blocks(all, value_start, row_offset, entry_offset, scalar_start);
}
template <class T, class I>
void set_blocks(factor<T, I>& all, const int64_t* value_start, const int64_t* row_offset, const int64_t* entry_offset,
                const int64_t* scalar_start, const int64_t*) {
  set_blocks(all, value_start, row_offset, entry_offset, scalar_start);
}

// Solves only read a factor, but share its description with the factorisation.
template <class T, class I, class... Places>
factor<T, I> factor_from(const I* panels, const I* first_column, const int64_t* row_start, const I* rows,
                         const int64_t* column_start, const T* l, const int64_t* u_column_start, const T* u, const I* pivots,
                         const I* column_pivots, const I* block_size, bool is_lu, Places... of_blocks) {
  factor<T, I> all{{*panels, first_column, row_start, rows, column_start, is_lu ? u_column_start : nullptr},
                   const_cast<T*>(l),
                   is_lu ? const_cast<T*>(u) : nullptr,
                   const_cast<I*>(pivots),
                   const_cast<I*>(column_pivots),
                   {*block_size, nullptr},
                   {}};
  set_blocks(all, of_blocks...);
  return all;
}

}  // namespace nuq::solver::driver
