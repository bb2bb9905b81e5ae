#pragma once

#include "direct_solver/chosen_rows/paged_factor.hpp"
#include "direct_solver/factor/sparse_schur.hpp"

namespace nuq::solver {

// What a factorisation leaves beside the factor in memory.
template <class I>
struct factor_extras {
  bool lacks_last_rows = false;      // their panels were left as they are once all others are eliminated
  std::int64_t replaced_chosen = 0;  // pivots of chosen rows: they don't change the complement
  bool has_lost_digits = false;      // see lost_digits.hpp
  sparse_schur<I> schur;
  array<position> inverted_start;  // for each panel, from 0
  value_array inverted_blocks;     // by columns: what a forward sweep does to the panel's own rows
  paged_factor<I> paged;           // when in use, the factor's values stand on disk

  // The factor's values are all in memory, and factored.
  bool has_plain_factor() const { return !lacks_last_rows && !paged.in_use; }
};

}  // namespace nuq::solver
