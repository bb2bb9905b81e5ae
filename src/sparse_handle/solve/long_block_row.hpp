#pragma once

#include "blas/times.hpp"
#include "sparse_blas/slices.hpp"

namespace nuq {

// y -= the sum of all products of a block and its part of x, for one row of so many blocks that sums are formed in slices.
// Elements of a block lie `down` and `right` apart, those of a vector `step`. from(p) is the part of x that belongs to block p,
// or null if the block doesn't count.
template <class T, class From>
[[gnu::noinline]] void subtract_long_block_row(index_t order, index_t down, index_t right, bool conjugated, range blocks,
                                               const T* values, const From& from, T* y, index_t step) {
  constexpr index_t most_rows = 8;
  for_each_block(blocks, slice_length, false, [&](range slice) {
    for_each_block({0, order}, most_rows, false, [&](range rows) {
      T sums[most_rows] = {};
      for (index_t p = slice.start; p < slice.end(); ++p) {
        const T *const block = values + p * order * order + rows.start * down, *const x = from(p);
        for (index_t j = 0; x && j < order; ++j)
          for (index_t i = 0; i < rows.length; ++i) {
            const T value = block[i * down + j * right];
            sums[i] += times(conjugated ? conjugate(value) : value, x[j * step]);
          }
      }
      for (index_t i = 0; i < rows.length; ++i) y[(rows.start + i) * step] -= sums[i];
    });
  });
}

}  // namespace nuq
