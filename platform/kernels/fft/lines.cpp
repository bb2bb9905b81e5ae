/*
 * Transforms lines of complex elements wherever they stand, a vector's width of them at once or
 * one by one. transform_lines exchanges the parts for a backward transform, so that the steps
 * below see only a change of places, and then picks a way: passes over vectors, a matrix of
 * columns and rows, or for a single line a short, matrix or chirp transform. Intermediate results
 * stay in the caller's work memory, and the scale is applied as the results are stored. In the
 * matrix way all columns must be done before the first row, since a row has an element of each
 * column.
 */
#include "platform/kernels/fft/lines.hpp"

#include <algorithm>

#include "blas/round_up.hpp"
#include "platform/kernels/fft/chirps.hpp"
#include "platform/kernels/fft/long_factors.hpp"
#include "platform/kernels/fft/short_lines.hpp"
#include "platform/kernels/fft/steps.hpp"

namespace nuq::fft {
namespace {

// Most lines begin and end with radix 8 or 4, whose passes take columns by themselves.
template <class R>
bool takes_columns(const line_plan<R>& plan, bool last) {
  // begin_lines and end_lines each take a whole pass of their own. With a single pass both would
  // claim the same one.
  if (plan.passes.size() < 2) return false;
  const int radix = last ? plan.passes.back().radix : plan.passes.front().radix;
  return radix == 8 || radix == 4;
}

// The rest of the transform of what stands in x, after `done` passes; y is the other buffer.
template <class R>
void end_lines(const line_plan<R>& plan, int done, cvec<R>* x, cvec<R>* y, const place<R>& to, int lines, R scale) {
  const int count = static_cast<int>(plan.passes.size());
  // The last pass writes straight to `to`, so the passes before it stop at count - 1. With two
  // passes and one of them done, run_passes gets an empty range.
  if (are_columns(to, lines) && takes_columns(plan, true)) {
    return last_pass(plan.passes.back(), run_passes(plan.passes.data(), count, done, count - 1, x, y), to, scale);
  }
  store_lines(transform_vectors(plan, done, x, y), to, plan.length, lines, scale);
}

// The same with rows of a matrix, which has no room for a convolution.
template <class R>
void end_rows(const line_plan<R>& rows, cvec<R>* x, const place<R>& to, int lines, R scale, cvec<R>* y) {
  // A convolution needs more elements than a row has, and would run into the next rows. So the row
  // moves to the start of y and the second buffer begins behind it: the work memory must hold two
  // buffers here, otherwise one. copy_n returns the end of the copy, hence the subtraction.
  if (rows.convolution) x = std::copy_n(x, rows.length, y) - rows.length, y += rows.buffer();
  end_lines(rows, 0, x, y, to, lines, scale);
}

// Loads lines; returns how many passes are done.
template <class R>
int begin_lines(const line_plan<R>& plan, const place<R>& from, int lines, cvec<R>* x) {
  // Here loading and the first pass are one step, and the caller must pass the returned 1 on, or
  // that pass would run twice.
  if (are_columns(from, lines) && takes_columns(plan, false)) {
    first_pass(plan.passes.front(), from, x);
    return 1;
  }
  load_lines(from, plan.length, lines, x);
  return 0;
}

template <class R>
void transform_group(const line_plan<R>& plan, const place<R>& from, const place<R>& to, int lines, R scale, cvec<R>* x) {
  // The work memory holds two buffers, between which the passes can alternate.
  cvec<R>* const y = x + plan.buffer();
  end_lines(plan, begin_lines(plan, from, lines, x), x, y, to, lines, scale);
}

template <class R>
void transform_matrix(const line_plan<R>& plan, const place<R>& from, const place<R>& to, R scale, cvec<R>* matrix) {
  constexpr index_t w = width<R>;
  // Rows are kept in groups of w, each with k vectors: vector i has element i of all rows of the
  // group. With m = 20 and w = 8 there are 3 groups, the last with 4 unused lanes, and the work
  // memory begins after 3k vectors.
  const index_t m = plan.columns->length, k = plan.rows->length, groups = quotient_up(m, w);
  cvec<R>* const work = matrix + groups * k;
  for (index_t column = 0; column < k; column += w) transform_columns(plan, from, column, matrix + column, k, work);
  for (index_t group = 0; group < groups; ++group) transform_rows(plan, matrix + group * k, to, group * w, scale, work);
}

// Long lines side by side: a column of all of them at once, then a row. Each side stays in the first-level cache.
template <class R>
void transform_matrices(const line_plan<R>& plan, const place<R>& from, const place<R>& to, int lines, R scale,
                        cvec<R>* matrix) {
  constexpr index_t w = width<R>;
  const line_plan<R>&columns = *plan.columns, &rows = *plan.rows;
  const index_t m = columns.length, k = rows.length, pitch = k + 1;  // rows begin in different sets of the cache
  cvec<R>* const x = matrix + m * pitch;
  // Here a lane of a vector belongs to a line, not to a column, so one pass of this loop
  // transforms the same column of all the lines.
  for (index_t column = 0; column < k; ++column) {
    const place<R> elements{from.at + column * from.step, from.step * k, from.im, from.line};
    const int done = begin_lines(columns, elements, lines, x);
    const cvec<R>* const z = transform_vectors(columns, done, x, x + columns.buffer());
    // The table has m vectors for each w columns, and a column takes one lane of them: with w = 8,
    // column 11 uses the second m vectors and lane 3. The table is read directly, so
    // plan.between.all must be filled; for_factors isn't there to make factors.
    turn_column(z, plan.between.all.data() + column / w * m, static_cast<int>(column % w), m, matrix + column, pitch);
  }
  for (index_t row = 0; row < m; ++row) {
    // Row `row` yields the frequencies row, row + m, row + 2m and so on, so its results go m
    // elements apart.
    end_rows(rows, matrix + row * pitch, {to.at + row * to.step, to.step * m, to.im, to.line}, lines, scale, x);
  }
}

template <class R>
void copy_line(const place<R>& from, const place<R>& to, index_t length) {
  for (index_t i = 0; i < length; ++i) {
    const R* const in = from.at + i * from.step;
    R* const out = to.at + i * to.step;
    out[0] = in[0];
    // The two distances may differ, even in sign, so this also exchanges the parts or joins
    // separate arrays.
    out[to.im] = in[from.im];
  }
}

// Elements that lie apart are copied for that, if they are few; else they take the passes that groups of lines take.
template <class R>
bool goes_folded(const line_plan<R>& plan, const place<R>& from, const place<R>& to) {
  // This is 1024 elements for float and 512 for double. A line of 600 with gaps between its
  // elements can thus be folded in float but not in double.
  constexpr index_t longest_copy = 8192 / (2 * sizeof(R));
  return plan.fold.rows > 0 && (plan.length <= longest_copy || (from.step == 2 && to.step == 2));
}

template <class R>
void transform_short(const line_plan<R>& plan, const place<R>& from, const place<R>& to, R scale, cvec<R>* work) {
  const bool has_fold = goes_folded(plan, from, to), are_together = from.step == 2 && to.step == 2;
  // Parts exchanged at both ends make the transform a backward one. Reals with a stride of -1 have them at one end only.
  const bool are_alike = are_pairs(from) && from.im == to.im;
  // The copy has its parts in order and its elements together, so the call below doesn't come here
  // again. An exchange of parts happens while copying, and the inner transform is a forward one.
  // The rest of the work memory begins after the copy, rounded up to whole vectors.
  if (!are_alike || (has_fold && !are_together)) {
    const place<R> own = complex_place<R>(work, 1, 0);
    copy_line(from, own, plan.length);
    transform_short(plan, own, own, scale, work + quotient_up<index_t>(plan.length, width<R>));
    return copy_line(own, to, plan.length);
  }
  if (has_fold) {
    // A negative distance to the imaginary part is how the backward direction arrives here; it
    // becomes a flag, as the pairs are passed in their normal order.
    return transform_folded_lines(plan.fold, {start_of_pairs(from), 2, 1, 0}, {start_of_pairs(to), 2, 1, 0}, 1, from.im < 0,
                                  scale);
  }
  const bool is_narrow = plan.narrow && are_together;
  const line_plan<R>& columns = is_narrow ? *plan.narrow : plan;
  // The quotient is 1 with the plan's own passes. For a line of 1024 with a narrow plan of length
  // 256 it is 4, and the narrow factors join these parts.
  const single_plan<R> single{static_cast<int>(plan.length / columns.length), columns.length, columns.passes.data(),
                              static_cast<int>(columns.passes.size()), plan.narrow_factors.data()};
  transform_single_line(single, start_of_pairs(from), from.step, start_of_pairs(to), to.step, from.im < 0, scale,
                        reinterpret_cast<R*>(work));
}

template <class R>
void transform_alone(const line_plan<R>& plan, const place<R>& from, const place<R>& to, R scale, cvec<R>* work) {
  constexpr index_t longest_without_columns = 256;
  const bool is_short =
      goes_folded(plan, from, to) || plan.length <= (plan.length % 2 == 0 ? longest_narrow : longest_without_columns);
  // Even lengths stay short up to longest_narrow, odd ones up to 256: unless it is folded, 225
  // goes the short way, while 315 takes its matrix if it has one.
  const auto transform = plan.is_matrix() && !is_short ? transform_matrix<R> : transform_short<R>;
  transform(plan, from, to, scale, work);
}

// A line with a large prime factor, which stands in a complex array meanwhile.
template <class R>
void transform_chirp(const line_plan<R>& plan, const place<R>& from, const place<R>& to, R scale, cvec<R>* work) {
  if (plan.length > longest_in_group<R>) return transform_long_chirp(plan, from, to, scale, work);
  const line_plan<R>& convolution = *plan.convolution;
  const index_t padded = convolution.length;
  auto* const x = reinterpret_cast<std::complex<R>*>(work);
  cvec<R>* const rest = work + quotient_up<index_t>(padded, width<R>);
  // The whole line is read before anything is stored, so `from` and `to` may be the same.
  for (index_t i = 0; i < plan.length; ++i) {
    const R* const element = from.at + i * from.step;
    x[i] = {element[0], element[from.im]};
  }
  multiply(x, plan.chirp.data(), plan.length);
  // The zeros keep the end of the cyclic convolution from wrapping round into the elements that
  // are used.
  std::fill(x + plan.length, x + padded, std::complex<R>{});
  const place<R> all = complex_place<R>(x, 1, 0);
  transform_alone(convolution, all, all, R(1), rest);
  multiply(x, plan.spectrum.data(), padded);
  // With the parts exchanged on both sides this is the backward transform. Neither transform
  // divides by the padded length, and the caller's scale enters only in the last loop.
  transform_alone(convolution, exchanged(all), exchanged(all), R(1), rest);
  multiply(x, plan.chirp.data(), plan.length);
  for (index_t i = 0; i < plan.length; ++i) {
    R* const element = to.at + i * to.step;
    element[0] = x[i].real() * scale;
    element[to.im] = x[i].imag() * scale;
  }
}

template <class R>
place<R> line_at(place<R> p, index_t line) {
  p.at += line * p.line;
  return p;
}

}  // namespace

template <class R>
cvec<R>* transform_vectors(const line_plan<R>& plan, int done, cvec<R>* x, cvec<R>* y) {
  // A convolution starts from the loaded elements and ignores `done`, which must be 0 then.
  if (plan.convolution) return convolve(plan, x, y);
  const int count = static_cast<int>(plan.passes.size());
  return run_passes(plan.passes.data(), count, done, count, x, y);
}

template <class R>
void transform_columns(const line_plan<R>& plan, const place<R>& from, index_t first, cvec<R>* to, index_t distance,
                       cvec<R>* x) {
  constexpr index_t w = width<R>;
  const line_plan<R>& columns = *plan.columns;
  const index_t k = plan.rows->length;
  const int lines = static_cast<int>(std::min(w, k - first));
  // The lines of this group are neighbouring elements, and each goes on k elements further: with k
  // = 16 and first = 8 the first one has elements 8, 24, 40 and so on.
  const place<R> column{from.at + first * from.step, from.step * k, from.im, from.step};
  const int done = begin_lines(columns, column, lines, x);
  const cvec<R>* const z = transform_vectors(columns, done, x, x + columns.buffer());
  // The factors are found by group, so `first` must be a multiple of w. A last group with fewer
  // columns passes its true number of lines.
  columns_to_rows(plan, first / w, z, columns.length, lines, to, distance);
}

template <class R>
void transform_rows(const line_plan<R>& plan, cvec<R>* x, const place<R>& to, index_t first, R scale, cvec<R>* y) {
  const index_t m = plan.columns->length;
  const int lines = static_cast<int>(std::min<index_t>(width<R>, m - first));
  // The rows are overwritten if no convolution copies them first. In the last group only m - first
  // lanes are stored.
  end_rows(*plan.rows, x, {to.at + first * to.step, to.step * m, to.im, to.step}, lines, scale, y);
}
#define NUQ_MATRIX_HALVES(R)                                                                                   \
  template void transform_columns(const line_plan<R>&, const place<R>&, index_t, cvec<R>*, index_t, cvec<R>*); \
  template void transform_rows(const line_plan<R>&, cvec<R>*, const place<R>&, index_t, R, cvec<R>*);          \
  template cvec<R>* transform_vectors(const line_plan<R>&, int, cvec<R>*, cvec<R>*);
NUQ_MATRIX_HALVES(float)
NUQ_MATRIX_HALVES(double)

template <class R>
void transform_lines(const line_plan<R>& plan, place<R> from, place<R> to, index_t lines, bool backward, R scale, void* work) {
  constexpr int w = width<R>;
  // This comes before the exchange because it gets the direction as an argument; exchanged places
  // would turn it round twice.
  if (transform_if_short(plan, from, to, lines, backward, scale)) return;
  if (backward) from = exchanged(from), to = exchanged(to);
  auto* const vectors = static_cast<cvec<R>*>(work);
  index_t line = 0;
  // The question is put again for what remains. With w = 16 and a plan without a matrix, 35 lines
  // make two groups of 16, and the last 3 go alone.
  while (line < lines && !go_alone(plan, from, lines - line)) {
    const int together = static_cast<int>(std::min<index_t>(w, lines - line));
    const auto transform = plan.has_group_passes() ? transform_group<R> : transform_matrices<R>;
    transform(plan, line_at(from, line), line_at(to, line), together, scale, vectors);
    line += together;
  }
  const auto transform = plan.convolution ? transform_chirp<R> : transform_alone<R>;
  for (; line < lines; ++line) transform(plan, line_at(from, line), line_at(to, line), scale, vectors);
}
template void transform_lines(const line_plan<float>&, place<float>, place<float>, index_t, bool, float, void*);
template void transform_lines(const line_plan<double>&, place<double>, place<double>, index_t, bool, double, void*);

}  // namespace nuq::fft
