// The halves of a long line's transform that a thread makes, and copies between its steps.

#include <algorithm>

#include "blas/round_up.hpp"
#include "fft/kernels/stubs.hpp"
#include "platform/kernels/fft/steps.hpp"
#include "platform/kernels/fft/transforms.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::fft {
namespace {

using ints = const index_t*;

// The matrix between the steps stands in squares, each a group of rows and of columns.
template <class R>
struct squares {
  const dft_1d_via_2d_data& plan;
  cvec<R>* matrix;
  bool are_turned;

  cvec<R>* at(index_t column, index_t row) const {
    const index_t sets = plan.column_sets, turned = column % sets * (plan.columns / sets) + column / sets;
    return matrix + (are_turned ? turned * plan.rows + row : row * plan.columns + column) * width<R>;
  }
};

template <class R>
const line_plan<R>& line_of(const dft_1d_via_2d_data* plan) {
  return *static_cast<const line_plan<R>*>(plan->factors);
}
template <class R>
place<R> whole_line(void* data, bool backward) {
  const place<R> all = complex_place<R>(data, 1, 0);
  return backward ? exchanged(all) : all;
}

// A set's columns are as far from each other as a row's frequencies in the result, if the sides allow it: in place, threads
// write where they have read.
template <class R>
void columns(const dft_1d_via_2d_data* plan, void* source, void* matrix, index_t first, index_t sets, bool backward,
             bool is_turned, void* work) {
  const squares<R> between{*plan, static_cast<cvec<R>*>(matrix), is_turned};
  for (index_t set = first; set < first + sets; ++set) {
    for (index_t column = set; column < plan->columns; column += plan->column_sets) {
      transform_columns(line_of<R>(plan), whole_line<R>(source, backward), column * width<R>, between.at(column, 0),
                        between.at(0, 1) - between.at(0, 0), static_cast<cvec<R>*>(work));
    }
  }
}

template <class R>
void rows(const dft_1d_via_2d_data* plan, void* matrix, void* destination, index_t first, index_t sets, bool backward,
          bool is_turned, void* work, R scale) {
  constexpr index_t w = width<R>;
  const squares<R> between{*plan, static_cast<cvec<R>*>(matrix), is_turned};
  cvec<R>*const x = static_cast<cvec<R>*>(work), *const y = x + plan->columns * w;
  for (index_t row = first; row < first + sets; ++row) {
    for (index_t column = 0; column < plan->columns; ++column) std::copy_n(between.at(column, row), w, x + column * w);
    transform_rows(line_of<R>(plan), x, whole_line<R>(destination, backward), row * w, scale, y);
  }
}

template <class T>
void copy(ints count, const void* source, ints source_stride, void* destination, ints stride) {
  const T* const from = static_cast<const T*>(source);
  T* const to = static_cast<T*>(destination);
  for (index_t i = 0; i < *count; ++i) to[i * *stride] = from[i * *source_stride];
}

const kernel_rows kernels = {
    NUQ_KERNEL(nuq_dft_xc_line_columns, columns<float>), NUQ_KERNEL(nuq_dft_xz_line_columns, columns<double>),
    NUQ_KERNEL(nuq_dft_xc_line_rows, rows<float>),       NUQ_KERNEL(nuq_dft_xz_line_rows, rows<double>),
    NUQ_KERNEL(nuq_dft_dft_scopy, copy<float>),          NUQ_KERNEL(nuq_dft_dft_dcopy, copy<double>),
    NUQ_KERNEL(nuq_dft_dft_ccopy, copy<cfloat>),         NUQ_KERNEL(nuq_dft_dft_zcopy, copy<cdouble>),
};

}  // namespace
}  // namespace nuq::fft
