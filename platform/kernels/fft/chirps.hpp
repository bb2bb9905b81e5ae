#pragma once

#include "platform/kernels/fft/lines.hpp"

// Lines whose length n has a large prime factor, as a convolution: j k = (j² + k² - (k - j)²) / 2, so that the sum of x(j)
// exp(-2 pi i j k / n) is x(j) c(j) convolved with 1/c, times c(k), where c(j) = exp(-pi i j² / n).
namespace nuq::fft {

// From a table of the roots of 2n.
template <class R>
std::complex<R> chirp_at(const root_table& roots, index_t j) {
  const auto square = static_cast<unsigned __int128>(j) * j;
  const auto length = static_cast<std::uint64_t>(roots.length()), low = static_cast<std::uint64_t>(square);
  return roots.at<R>(static_cast<index_t>(square == low ? low % length : square % length));  // the former is much faster
}

// The spectrum of 1/c, `terms` on either side, times 1/c(shift), in the matrix of the convolution: groups of rows as kernels
// for R take them. It is even: of m rows, row m - i is row i from the end on, so that the upper half will do. A transform will
// ask for `work_bytes`: if what is needed here has the same size, it gets the same memory.
template <class R>
table<cvec<R>> find_upper_spectrum(const line_plan<double>& convolution, const root_table& roots, index_t terms, index_t shift,
                                   index_t work_bytes);

// A group of lines in vectors, which leave room for the convolution's length. Returns the buffer with the result.
template <class R>
cvec<R>* convolve(const line_plan<R>& plan, cvec<R>* x, cvec<R>* y);

// One line too long for groups. The convolution's matrix has its spectrum row by row and never leaves them.
// With a plan for reals one end has places without imaginary parts, the reals. The other has the first half of the frequencies:
// on the way back they come with exchanged parts, and the scale is doubled.
template <class R>
void transform_long_chirp(const line_plan<R>& plan, const place<R>& from, const place<R>& to, R scale, cvec<R>* matrix);

}  // namespace nuq::fft
