#pragma once

#include "platform/kernels/sparse/in_registers/side_by_side.hpp"

// How products with dense matrices by rows pass rows and columns. For functions that are compiled for several kinds of
// processor.
namespace nuq::sparse {

// multiply.operator()<width>(i, j) for each row i and columns from j on: `width` at a time, then half as many.
template <int width, class Multiply>
NUQ_INLINE_IN_CLONES void pass_columns(range rows, index_t first, index_t columns, const Multiply& multiply) {
  for (; columns >= width; columns -= width, first += width)
    for (index_t i = rows.start; i < rows.start + rows.length; ++i) multiply.template operator()<width>(i, first);
  if constexpr (width > 1)
    if (columns > 0) pass_columns<width / 2>(rows, first, columns, multiply);
}

// Few columns have loops of their own over the rows; of many, those of one row go on where the last ones ended.
template <int widest, class Multiply>
NUQ_INLINE_IN_CLONES void pass_rows(range rows, index_t columns, const Multiply& multiply) {
  const index_t at_once = columns <= widest ? 64 : 1, end = rows.start + rows.length;
  for (index_t i = rows.start; i < end; i += at_once)
    pass_columns<widest>(range{i, i + at_once < end ? at_once : end - i}, 0, columns, multiply);
}

}  // namespace nuq::sparse
