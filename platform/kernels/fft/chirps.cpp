/*
 * Transforms lines with a large prime factor by convolution with a chirp whose spectrum comes
 * ready in the plan. Groups of lines and single long ones take the same course: input times chirp,
 * zeros up to the convolution's length, a forward transform, a product with the spectrum, a
 * transform back and a product with the chirp again. The transform back is a forward one between
 * two exchanges of real and imaginary parts. Groups alternate between two buffers; a long line
 * passes through a matrix, and only the upper half of its even spectrum is stored.
 */
#include "platform/kernels/fft/chirps.hpp"

#include <algorithm>

#include "platform/kernels/fft/long_factors.hpp"
#include "platform/kernels/fft/steps.hpp"
#include "threading/work_array.hpp"

namespace nuq::fft {
namespace {

// Elements of a line's chirp from `position` on, from half a table: c(-j) = c(j), c(n - j) = c(j) or, if n is odd, -c(j).
template <class R>
NUQ_INLINE_IN_CLONES cvec<R> load_chirp(const R* zero, index_t length, index_t position) {
  // Up to the middle the table is read directly. A vector may start right at the middle, so the
  // table must go on for w - 1 elements behind it.
  if (position >= 0 && 2 * position <= length) return load_pairs(zero + 2 * position);
  // The mirrored vector ends at `last`. With w = 4 and position -2, last is 2: elements -1 to 2
  // are loaded and reversed to 2, 1, 0, -1, which by symmetry are c(-2), c(-1), c(0), c(1).
  const index_t last = position < 0 ? -position : length - position;
  const cvec<R> mirrored = reversed(load_pairs(zero + 2 * (last - width<R> + 1)), std::make_index_sequence<width<R>>());
  // Mirroring at 0 keeps the sign, mirroring at n multiplies by c(n) = exp(-pi i n), which is -1
  // for odd n.
  return mirrored * (position > 0 && length % 2 != 0 ? R(-1) : R(1));
}

// Each row of a group of columns times its part of the chirp.
template <class R>
NUQ_INLINE_IN_CLONES void multiply_rows(cvec<R>* x, const line_plan<R>& plan, index_t position, index_t distance, index_t rows,
                                        bool exchange_before) {
  // Element 0 stands w complex vectors into the table, because mirrored loads near 0 reach below
  // it.
  const R* const zero = reinterpret_cast<const R*>(plan.chirp.data() + width<R>);
  for (index_t i = 0; i < rows; ++i, position += distance) {
    x[i] = (exchange_before ? exchanged_parts(x[i]) : x[i]) * load_chirp(zero, plan.length, position);
  }
}

// Exchanging the parts of z gives i conj(z), so a forward transform between two exchanges is a
// backward one. This is the first exchange; multiply_rows does the second with `exchange_before`.
template <class R>
NUQ_INLINE_IN_CLONES void multiply_exchanged(cvec<R>* x, const cvec<R>* factors, index_t length) {
  for (index_t i = 0; i < length; ++i) x[i] = exchanged_parts(x[i] * factors[i]);
}

// Lanes 1 to w - 1 of a group of rows mirror the group `below`, lane 0 the one behind that.
template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES vec<R> mirrored(vec<R> below, vec<R> behind, std::index_sequence<i...>) {
  return __builtin_shufflevector(below, behind, (sizeof...(i) - i)...);
}
// Element i of row r is frequency r + m i, and its mirror image is element length - 1 - i of row m
// - r. So the elements run from the end and the lanes are reversed. With m = 16 and w = 4, rows 12
// to 15 take rows 4, 3, 2 and 1, the first of which is in `behind`.
template <class R>
NUQ_INLINE_IN_CLONES void multiply_exchanged_mirrored(cvec<R>* x, const cvec<R>* below, index_t length) {
  constexpr auto lanes = std::make_index_sequence<width<R>>();
  const cvec<R>* const behind = below + length;
  for (index_t i = 0; i < length; ++i) {
    const cvec<R> a = below[length - 1 - i], b = behind[length - 1 - i];
    x[i] = exchanged_parts(x[i] * cvec<R>{mirrored<R>(a.re, b.re, lanes), mirrored<R>(a.im, b.im, lanes)});
  }
}

// Groups of rows, `distance` apart, become a group of columns times factors.
template <class R>
NUQ_INLINE_IN_CLONES void turn(const cvec<R>* from, index_t distance, const cvec<R>* factors, index_t rows, cvec<R>* to) {
  // In blocks of w by w, a vector holds one column of w rows before the transposition and one row
  // of w columns after it, which is when that row's factors fit. Only whole blocks are turned, so
  // `rows` has to be a multiple of w.
  constexpr int w = width<R>;
  for (index_t first = 0; first < rows; first += w, from += distance) {
    vec<R> re[w], im[w];
#pragma clang loop unroll(full)
    for (int i = 0; i < w; ++i) re[i] = from[i].re, im[i] = from[i].im;
    transpose<R>(re);
    transpose<R>(im);
#pragma clang loop unroll(full)
    for (int i = 0; i < w; ++i) to[first + i] = cvec<R>{re[i], im[i]} * factors[first + i];
  }
}

#define NUQ_CHIRP_STEPS(R)                                                                                            \
  NUQ_PROCESSOR_CLONES void multiply_chirp(cvec<R>* x, const line_plan<R>& plan, index_t position, index_t distance,  \
                                           index_t rows, bool exchange_before) {                                      \
    multiply_rows(x, plan, position, distance, rows, exchange_before);                                                \
  }                                                                                                                   \
  NUQ_PROCESSOR_CLONES void multiply_spectrum(cvec<R>* x, const cvec<R>* factors, index_t length, bool is_mirrored) { \
    is_mirrored ? multiply_exchanged_mirrored(x, factors, length) : multiply_exchanged(x, factors, length);           \
  }                                                                                                                   \
  NUQ_PROCESSOR_CLONES void turn_rows(const cvec<R>* from, index_t distance, const cvec<R>* factors, index_t rows,    \
                                      cvec<R>* to) {                                                                  \
    turn(from, distance, factors, rows, to);                                                                          \
  }
NUQ_FOR_EACH_REAL(NUQ_CHIRP_STEPS)

// Groups of rows that hold the upper half, and the row in the middle.
template <class R>
index_t upper_groups(index_t rows) {
  // Row 8 of 16 is in group 2 if w is 4, so three groups are needed, rows 0 to 11.
  return rows / 2 / width<R> + 1;
}

// The part of a line in a group of its matrix' columns: full rows, then perhaps some elements of one more.
struct column_part {
  index_t rows, rest;
  column_part(index_t length, index_t first, index_t distance, index_t together) {
    // A group of columns may start behind the end of a short line and then has nothing.
    const index_t left = std::max<index_t>(length - first, 0);
    // A row is full once this group's elements are all there, even if the line ends before the row
    // does. Take 21 elements in rows of 8 and groups of 4: from 0 on, 2 rows and 5 elements count
    // as 3 rows, and the rest of -3 becomes 0. From 4 on, 17 elements are 2 rows and a rest of 1.
    rows = left / distance + (left % distance >= together);
    rest = std::clamp<index_t>(left - rows * distance, 0, together);
  }
};
template <class R>
place<R> in_columns(const place<R>& line, index_t first, index_t distance) {
  // Neighbouring columns act as neighbouring lines, and a step leads from row to row.
  return {line.at + first * line.step, line.step * distance, line.im, line.step};
}

}  // namespace

template <class R>
cvec<R>* convolve(const line_plan<R>& plan, cvec<R>* x, cvec<R>* y) {
  const line_plan<R>& convolution = *plan.convolution;
  multiply(x, plan.chirp.data(), plan.length, false, false);
  // The convolution is cyclic, so anything left here from earlier use would be wrapped into the
  // results.
  std::fill(x + plan.length, x + convolution.length, cvec<R>{});
  cvec<R>* const spectrum = transform_vectors(convolution, 0, x, y);
  multiply(spectrum, plan.spectrum.data(), convolution.length, false, true);
  // The spectrum may have ended in either buffer; the other one is the spare.
  cvec<R>* const result = transform_vectors(convolution, 0, spectrum, spectrum == y ? x : y);
  multiply(result, plan.chirp.data(), plan.length, true, false);
  return result;
}

// What stands in the convolution's matrix of one end of a transform: a whole line, or the half of the frequencies that a line
// of reals has. The latter goes with places of complex elements, the reals with those that have no imaginary parts.
template <class R>
struct chirp_end {
  const line_plan<R>& plan;
  const place<R>& line;

  bool is_half() const { return plan.half > 0 && line.im != 0; }
  index_t first_row() const { return is_half() ? plan.first_row_of_half : 0; }
  column_part part(index_t first) const {
    return {is_half() ? plan.half : plan.length, first, plan.convolution->rows->length, width<R>};
  }
  // In the chirp, for the group of columns from `first` on.
  index_t position(index_t first) const {
    // With s = shift, real j gets c(j - s), while frequency f stands at f + s and gets c(f + s).
    // The convolution brings 1/c(f + s - j). As (j - s)² + (f + s)² - (f + s - j)² = 2 j f + s², a
    // factor c(s) is left over, which 1/c(s) in the spectrum cancels. Without a half both ends
    // count as whole lines, and the shift has to be 0.
    const index_t shift = plan.first_row_of_half * plan.convolution->rows->length;
    return is_half() ? first + shift : first - shift;
  }
};

// A group of columns. Reals get zeros as their imaginary parts. Of frequencies the first one counts half, and the others, which
// have a mirror image each, whole: they come with exchanged parts.
template <class R>
void load_columns(const chirp_end<R>& end, index_t first, index_t distance, cvec<R>* x) {
  const column_part own = end.part(first);
  const place<R> source = in_columns(end.line, first, distance);
  load_lines(source, own.rows, width<R>, x);
  // The partial row is loaded as one element each of `rest` lines, so that nothing behind the
  // line's end is asked for.
  if (own.rest > 0) load_lines({source.at + own.rows * source.step, 0, source.im, source.line}, 1, own.rest, x + own.rows);
  const index_t filled = own.rows + (own.rest > 0);
  if (end.line.im == 0) {
    for (index_t i = 0; i < filled; ++i) x[i].im = {};
  } else if (end.is_half() && first == 0) {
    // The parts are exchanged, so `im` holds the real part of frequency 0. Its imaginary part has
    // no meaning for reals and is dropped; halving makes up for the doubled scale.
    x[0].re[0] = 0;
    x[0].im[0] /= 2;
  }
  multiply_chirp(x, end.plan, end.position(first), distance, filled, false);
}

template <class R>
void transform_long_chirp(const line_plan<R>& plan, const place<R>& from, const place<R>& to, R scale, cvec<R>* matrix) {
  constexpr int w = width<R>;
  const line_plan<R>& convolution = *plan.convolution;
  const line_plan<R>&columns = *convolution.columns, &rows = *convolution.rows;
  const index_t m = columns.length, k = rows.length;
  const chirp_end<R> input{plan, from}, output{plan, to};
  // The caller's memory holds m / w groups of k vectors, then two buffers that must each fit a
  // column as well as a row.
  cvec<R>*const x = matrix + m / w * k, *const y = x + std::max(m, k);
  // This loop reads all of the input before the last one stores a result, which is what lets
  // `from` and `to` coincide.
  for (index_t first = 0; first < k; first += w) {
    const column_part own = input.part(first);
    cvec<R>* const start = x + input.first_row();
    load_columns(input, first, k, start);
    // A half starts some rows down, so zeros are due on both sides of it: x still holds the
    // previous group.
    std::fill(x, start, cvec<R>{});
    std::fill(start + own.rows + (own.rest > 0), x + m, cvec<R>{});
    columns_to_rows(convolution, first / w, transform_vectors(columns, 0, x, y), m, w, matrix + first, k);
  }
  const index_t upper = upper_groups<R>(m);
  for (index_t group = 0; group < m / w; ++group) {
    cvec<R>* const row = matrix + group * k;
    cvec<R>* const spectrum = transform_vectors(rows, 0, row, y);
    // Group 0 is always among the upper ones. It has to be, since row 0 mirrors itself and not a
    // row m.
    const bool is_mirrored = group >= upper;
    multiply_spectrum(spectrum, plan.upper_spectrum.data() + (is_mirrored ? m / w - group - 1 : group) * k, k, is_mirrored);
    transform_vectors(rows, 0, spectrum, spectrum == y ? row : y);  // as many passes lead back to the row
  }
  for (index_t first = 0; first < k; first += w) {
    // Now rows come before columns, with the factors in between, which puts the results back in
    // natural order. `row` selects a group of rows and so has to be a multiple of w.
    for_factors(convolution, first / w, m, [&](index_t row, index_t count, const cvec<R>* factors) {
      turn_rows(matrix + row / w * k + first, k, factors, count, x + row);
    });
    // Rows outside the output's own part are by-products of the padding and are dropped.
    cvec<R>* const result = transform_vectors(columns, 0, x, y) + output.first_row();
    const column_part own = output.part(first);
    const place<R> target = in_columns(to, first, k);
    multiply_chirp(result, plan, output.position(first), k, own.rows + (own.rest > 0), true);
    store_lines(result, target, own.rows, w, scale);
    if (own.rest > 0)
      store_lines(result + own.rows, {target.at + own.rows * target.step, 0, target.im, target.line}, 1, own.rest, scale);
  }
}

template <class R>
table<cvec<R>> find_upper_spectrum(const line_plan<double>& convolution, const root_table& roots, index_t terms, index_t shift,
                                   index_t work_bytes) {
  constexpr int w = width<double>;
  const index_t padded = convolution.length, m = convolution.columns->length, k = convolution.rows->length;
  // As |c| = 1, the conjugate is 1/c(shift). The division undoes the factor that a transform and
  // its unscaled way back leave.
  const auto common = std::conj(chirp_at<double>(roots, shift)) / static_cast<double>(padded);
  const index_t groups = upper_groups<R>(m), upper = groups * width<R>;
  const index_t needed = (upper / w * k + 2 * std::max(m, k)) * static_cast<index_t>(sizeof(cvec<double>));
  const work_array<char> work = make_work<char>(std::max(needed, work_bytes), vector_bytes);
  if (!work) throw std::bad_alloc();
  auto* const matrix = reinterpret_cast<cvec<double>*>(work.get());
  cvec<double>*const x = matrix + upper / w * k, *const y = x + std::max(m, k);
  for (index_t first = 0; first < k; first += w) {
    for (index_t row = 0; row < m; ++row) {
      for (int lane = 0; lane < w; ++lane) {
        // 1/c(-j) stands at padded - j and equals 1/c(j). With padded = 16 and terms = 6,
        // positions 0 to 5 and 11 to 15 are filled, the others are zero.
        const index_t position = first + lane + row * k, j = std::min(position, padded - position);
        const auto chirp = j < terms ? common * std::conj(chirp_at<double>(roots, j)) : std::complex<double>();
        x[row].re[lane] = chirp.real();
        x[row].im[lane] = chirp.imag();
      }
    }
    columns_to_rows(convolution, first / w, transform_vectors(*convolution.columns, 0, x, y), upper, w, matrix + first, k);
  }
  table<cvec<R>> spectrum(groups * k);
  for (index_t row = 0; row < upper; row += w) {
    const cvec<double>* const result = transform_vectors(*convolution.rows, 0, matrix + row / w * k, y);
    for (index_t i = 0; i < k; ++i) {
      // The work is done in doubles, whose vectors may have fewer lanes than those of R. With 4
      // doubles and 8 floats to a vector, rows 4 to 7 go to lanes 4 to 7 of group 0.
      cvec<R>& to = spectrum[row / width<R> * k + i];
      for (int lane = 0; lane < w; ++lane) {
        to.re[row % width<R> + lane] = static_cast<R>(result[i].re[lane]);
        to.im[row % width<R> + lane] = static_cast<R>(result[i].im[lane]);
      }
    }
  }
  return spectrum;
}

// The header only declares these templates, so they are instantiated here for each real type.
#define NUQ_CHIRPS(R)                                                                                     \
  template cvec<R>* convolve(const line_plan<R>&, cvec<R>*, cvec<R>*);                                    \
  template void transform_long_chirp(const line_plan<R>&, const place<R>&, const place<R>&, R, cvec<R>*); \
  template table<cvec<R>> find_upper_spectrum<R>(const line_plan<double>&, const root_table&, index_t, index_t, index_t);
NUQ_FOR_EACH_REAL(NUQ_CHIRPS)

}  // namespace nuq::fft
