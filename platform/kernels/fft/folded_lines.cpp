/*
 * Transforms lines of complex numbers whose length is the product of two short sides, one line
 * after another. For each line transform_columns scales the elements, transforms the columns,
 * applies the factors and leaves vectors in a small buffer; transform_rows transposes squares of
 * these, transforms the rows and stores the frequencies. The buffer holds the whole line before
 * anything is stored, so a line may be replaced by its own result.
 */
#include "blas/round_up.hpp"
#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/short_lines.hpp"

// One line as a matrix: element j1 + columns·j2 stands in column j1 of row j2, frequency k2 + rows·k1 is element k1 of the row
// k2 of transformed columns. Neighbouring columns are transformed side by side in registers, then neighbouring rows. The last
// ones meet some of their neighbours again if they don't fill a vector.
namespace nuq::fft {
namespace {

// Elements of the next line, `ahead` of this one's: they lie too far apart for the processor to see what comes next.
template <int count, class R>
NUQ_INLINE_IN_CLONES void prefetch(const R* from, index_t step, index_t ahead) {
  // A distance of 0 means that there is no next line to fetch.
  if (ahead == 0) return;
  for (int i = 0; i < count; ++i) __builtin_prefetch(from + ahead + i * step, 0, 2);
}

template <int together, int rows, class R>
NUQ_INLINE_IN_CLONES void transform_columns(const fold_plan<R>& plan, const R* from, index_t ahead,
                                            typename pairs<R, together>::vector* to, bool backward, R scale) {
  using element = pairs<R, together>;
  using vector = typename element::vector;
  constexpr int width = 2 * together;
  const auto turn = turn_of<R, together>(backward);
  const index_t columns = plan.columns;
  const R* factors = plan.factors.data();
  for (index_t group = 0; group < columns; group += together) {
    // With 6 columns, 4 together, the groups start at 0 and 2, and columns 2 and 3 are done twice.
    // The factors are read on group by group, so their table has to repeat those of such columns.
    const R* const column = from + 2 * std::min(group, columns - together);
    prefetch<rows>(column, 2 * columns, ahead);
    element x[rows];
#pragma clang loop unroll(full)
    for (int j = 0; j < rows; ++j) x[j] = {load_vector<vector>(column + 2 * columns * j) * scale, turn};
    transform<rows>(x);
#pragma clang loop unroll(full)
    for (int k = 0; k < rows; ++k) {
      const R* const cos = factors + 2 * width * k;
      // Row 0 would be multiplied by 1 and is left alone, but has its place in the table. Each row
      // has a vector of cosines, then one of sines, and both directions use the same ones.
      if (k > 0)
        x[k].parts = x[k].parts * load_vector<vector>(cos) + times_minus_i(x[k]).parts * load_vector<vector>(cos + width);
      to[k] = x[k].parts;
    }
    factors += 2 * width * rows;
    to += rows;
  }
}

template <int together, int columns, class R>
NUQ_INLINE_IN_CLONES void transform_rows(const fold_plan<R>& plan, const typename pairs<R, together>::vector* from, R* to,
                                         index_t ahead, bool backward) {
  using element = pairs<R, together>;
  const auto turn = turn_of<R, together>(backward);
  const index_t rows = plan.rows;
  for (index_t group = 0; group < rows; group += together) {
    const index_t k2 = std::min(group, rows - together);
    prefetch<columns>(to + 2 * k2, 2 * rows, ahead);
    element y[columns];
#pragma clang loop unroll(full)
    for (int j = 0; j < columns; j += together) {
      typename element::vector square[together];
#pragma clang loop unroll(full)
      // Each vector loaded has neighbouring columns of one row. Turned, each has neighbouring rows
      // of one column, as the transform across the columns needs them.
      for (int i = 0; i < together; ++i) square[i] = from[j / together * rows + k2 + i];
      turn_square<together>(square);
      // The last group of columns was moved back in transform_columns, so its vectors belong there
      // too. Where they overwrite elements of y, the values are the same.
      const int first = std::min(j, columns - together);
#pragma clang loop unroll(full)
      for (int i = 0; i < together; ++i) y[first + i] = {square[i], turn};
    }
    transform<columns>(y);
#pragma clang loop unroll(full)
    for (int k1 = 0; k1 < columns; ++k1) store_vector(to + 2 * (k2 + rows * k1), y[k1].parts);
  }
}

template <int together, class R>
NUQ_INLINE_IN_CLONES void transform_lines_of(const fold_plan<R>& plan, const place<R>& from, const place<R>& to, index_t lines,
                                             bool backward, R scale) {
  constexpr int longest = longest_side(folded_sides());
  // Room for the longest sides, with the columns rounded up to whole groups.
  typename pairs<R, together>::vector between[longest * quotient_up(longest, together)];
  constexpr index_t cached_bytes = 1 << 20;
  // An element in doubles takes 16 bytes, so 655 lines of 100 elements stay below the limit and
  // 656 exceed it.
  const bool are_far = lines * plan.rows * plan.columns * 2 * static_cast<index_t>(sizeof(R)) > cached_bytes;
  for (index_t l = 0; l < lines; ++l) {
    const bool has_far_next = are_far && l + 1 < lines;
    // In place the next line's input is also where its results go, so it is fetched just once.
    const index_t from_ahead = has_far_next ? from.line : 0, to_ahead = has_far_next && from.at != to.at ? to.line : 0;
    with_constant(plan.rows, folded_sides(), [&](auto rows) __attribute__((always_inline)) {
      // With a side shorter than a vector the last group would start before 0, so no code is made
      // for it. The plan's sides must therefore be at least `together` long.
      if constexpr (rows >= together)
        transform_columns<together, rows>(plan, from.at + l * from.line, from_ahead, between, backward, scale);
    });
    with_constant(plan.columns, folded_sides(), [&](auto columns) __attribute__((always_inline)) {
      if constexpr (columns >= together)
        transform_rows<together, columns>(plan, between, to.at + l * to.line, to_ahead, backward);
    });
  }
}

}  // namespace

NUQ_PROCESSOR_CLONES void transform_folded_lines(const fold_plan<double>& plan, const place<double>& from,
                                                 const place<double>& to, index_t lines, bool backward, double scale) {
  transform_lines_of<4>(plan, from, to, lines, backward, scale);
}
NUQ_PROCESSOR_CLONES void transform_folded_lines(const fold_plan<float>& plan, const place<float>& from, const place<float>& to,
                                                 index_t lines, bool backward, float scale) {
  if (plan.together == 8) return transform_lines_of<8>(plan, from, to, lines, backward, scale);
  transform_lines_of<4>(plan, from, to, lines, backward, scale);
}

}  // namespace nuq::fft
