// The halves of a long line's transform that a thread makes where the matrix between them stands in squares.

#include <algorithm>

#include "blas/round_up.hpp"
#include "fft/kernels/stubs.hpp"
#include "platform/kernels/fft/long_factors.hpp"
#include "platform/kernels/fft/transforms.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::fft {
namespace {

// The matrix between the two halves, in either of two orders. `columns` and `rows` must get the
// same `is_turned`, or the second half reads other elements than the first one wrote.
template <class R>
struct matrix_of_squares {
  const dft_squares& plan;
  cvec<R>* matrix;
  bool are_turned;

  cvec<R>* at(index_t column, index_t row) const {
    // Turned, the columns of a set follow each other: of 8 columns in 4 sets, 1 and 5 go to 2 and
    // 3. The number of columns has to be a multiple of the sets, or two columns would share a
    // place.
    const index_t sets = plan.column_sets, turned = column % sets * (plan.columns / sets) + column / sets;
    return matrix + (are_turned ? turned * plan.rows + row : row * plan.columns + column) * width<R>;
  }
};

template <class R>
const line_plan<R>& line_of(const dft_1d_via_2d_data* plan) {
  // The pointer has no type, so R must be the one the plan was made with.
  return *static_cast<const line_plan<R>*>(plan->factors);
}
template <class R>
place<R> whole_line(void* data, bool backward) {
  // The transforms below aren't told a direction; backward differs only in this place being
  // exchanged, for source and destination alike.
  const place<R> all = complex_place<R>(data, 1, 0);
  return backward ? exchanged(all) : all;
}

// A set's columns are as far from each other as a row's frequencies in the result, if the sides allow it: in place, threads
// write where they have read.
template <class R>
void columns(const dft_1d_via_2d_data* plan, void* source, void* matrix, index_t first, index_t sets, bool backward,
             bool is_turned, void* work) {
  const matrix_of_squares<R> between{plan->squares, static_cast<cvec<R>*>(matrix), is_turned};
  for (index_t set = first; set < first + sets; ++set) {
    for (index_t column = set; column < plan->squares.columns; column += plan->squares.column_sets) {
      // The difference is the distance between rows of the matrix: width<R> if turned, else a
      // whole row.
      transform_columns(line_of<R>(plan), whole_line<R>(source, backward), column * width<R>, between.at(column, 0),
                        between.at(0, 1) - between.at(0, 0), static_cast<cvec<R>*>(work));
    }
  }
}

template <class R>
void rows(const dft_1d_via_2d_data* plan, void* matrix, void* destination, index_t first, index_t sets, bool backward,
          bool is_turned, void* work, R scale) {
  constexpr index_t w = width<R>;
  const matrix_of_squares<R> between{plan->squares, static_cast<cvec<R>*>(matrix), is_turned};
  // `work` begins with the gathered row; what follows it is left to transform_rows.
  cvec<R>*const x = static_cast<cvec<R>*>(work), *const y = x + plan->squares.columns * w;
  for (index_t row = first; row < first + sets; ++row) {
    // Gathered first, because in a turned matrix a row's elements lie plan.rows apart.
    for (index_t column = 0; column < plan->squares.columns; ++column) std::copy_n(between.at(column, row), w, x + column * w);
    // The scale is applied in this half alone; `columns` takes none.
    transform_rows(line_of<R>(plan), x, whole_line<R>(destination, backward), row * w, scale, y);
  }
}

template <class R>
void frequencies(const dft_1d_via_2d_data* plan, const void* from, void* to, index_t first, index_t count, bool backward) {
  const line_plan<R>& line = line_of<R>(plan);
  auto* const elements = static_cast<std::complex<R>*>(to);
  // Counting starts after frequency 0: first = 0 begins at k = 1.
  for_combining_factors(line, first + 1, first + count + 1, [&](index_t k, index_t some, const std::complex<R>* factors) {
    // Forward, the elements are split where they stand and `from` isn't used.
    backward ? join_frequencies(static_cast<const std::complex<R>*>(from), elements, line.length, k, factors, some)
             : split_frequencies(elements, line.length, k, factors, some);
  });
}

const kernel_rows kernels = {
    NUQ_KERNEL(nuq_dft_xc_line_columns, columns<float>),
    NUQ_KERNEL(nuq_dft_xz_line_columns, columns<double>),
    NUQ_KERNEL(nuq_dft_xc_line_rows, rows<float>),
    NUQ_KERNEL(nuq_dft_xz_line_rows, rows<double>),
    NUQ_KERNEL(nuq_dft_xc_line_frequencies, frequencies<float>),
    NUQ_KERNEL(nuq_dft_xz_line_frequencies, frequencies<double>),
};

}  // namespace
}  // namespace nuq::fft
