// The halves of a long line's transform that a thread makes, and copies between its steps.

#include <cstring>

#include "fft/kernels/stubs.hpp"
#include "platform/kernels/fft/long_factors.hpp"
#include "platform/kernels/fft/transforms.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::fft {
namespace {

using ints = const index_t*;

// Columns of the k by m matrix, from `first` on: element j2 of column j1 stands at j1 + k·j2, or the columns follow each other.
template <class R>
int columns(dfti_descriptor*, index_t m, index_t k, void* source, void* destination, dft_compute_fn*, index_t count, void* work,
            dft_1d_via_2d_data* plan, index_t first, index_t direction, index_t) {
  constexpr int w = width<R>;
  const auto& line = *static_cast<const line_plan<R>*>(plan->factors);
  // Without a destination the columns follow each other in `source`, m apart, and are transformed
  // in place. With one, a column's elements stand k apart. Both pointers already stand at column
  // `first`, so only the factors need its number.
  place<R> from = destination ? complex_place<R>(source, k, 1) : complex_place<R>(source, 1, m);
  // Mode 0 puts element j2 of a column into row j2 of a matrix whose rows begin plan->pitch apart;
  // other modes store whole columns one after the other.
  place<R> to = !destination      ? from
                : plan->mode == 0 ? complex_place<R>(destination, plan->pitch, 1)
                                  : complex_place<R>(destination, 1, m);
  if (direction < 0) from = exchanged(from), to = exchanged(to);
  cvec<R>*const x = static_cast<cvec<R>*>(work), *const y = x + line.columns->buffer();
  for (index_t done = 0; done < count;) {
    // Groups as the factors have them.
    const index_t column = first + done;
    // A group ends where a group of factors ends, even if `first` lies within one. With w = 8,
    // first = 5 and count = 10 the groups are columns 5 to 7 and then 8 to 14.
    const int lines = static_cast<int>(std::min<index_t>(w - column % w, count - done));
    place<R> a = from, b = to;
    a.at += done * a.line;
    b.at += done * b.line;
    load_lines(a, m, lines, x);
    // The result may stand in either buffer, so the steps below use z alone.
    cvec<R>* const z = transform_vectors(*line.columns, 0, x, y);
    for_factors(line, column / w, m, [=](index_t row, index_t rows, const cvec<R>* factors) {
      multiply(z + row, factors, rows, static_cast<int>(column % w));
    });
    // The scale is left to the rows, so that it is applied once.
    store_lines(z, b, m, lines, R(1));
    done += lines;
  }
  return 0;
}

template <class R>
int rows(void* data, index_t m, index_t, index_t, dft_compute_fn* compute, index_t count, dfti_descriptor* row, void* work,
         R scale) {
  // The rows stand side by side, their elements m apart, and are transformed where they are. The
  // direction is read from the function that the caller passes.
  const place<R> at = complex_place<R>(data, m, 1);
  transform_lines(complex_plan<R>(row), at, at, count, is_backward<R>(compute), scale, work);
  return 0;
}

template <class T>
void copy(ints count, const void* source, ints source_stride, void* destination, ints stride) {
  const T* const from = static_cast<const T*>(source);
  T* const to = static_cast<T*>(destination);
  // Strides count elements, and a negative one steps back from the given pointer. A count of 0 or
  // less copies nothing.
  for (index_t i = 0; i < *count; ++i) to[i * *stride] = from[i * *source_stride];
}

template <class R>
void scale(ints count, const void* factor, void* x, ints incx) {
  auto* const to = static_cast<std::complex<R>*>(x);
  for (index_t i = 0; i < *count; ++i) to[i * *incx] *= *static_cast<const R*>(factor);
}

// Some rows become columns, a square of a cache line's width after the other.
template <class T>
void scatter(index_t length, index_t count, const void* source, index_t pitch, void* destination, index_t stride, index_t) {
  const T* const from = static_cast<const T*>(source);
  T* const to = static_cast<T*>(destination);
  constexpr index_t side = 8;
  for (index_t l0 = 0; l0 < length; l0 += side) {
    const index_t end = std::min(length, l0 + side);
    for (index_t r0 = 0; r0 < count; r0 += side) {
      const index_t last = std::min(count, r0 + side);
      for (index_t l = l0; l < end; ++l) {
        // Element l of row r becomes element r of column l: with pitch 10 and stride 5, l = 3 and
        // r = 2 take from[23] to to[17].
        for (index_t r = r0; r < last; ++r) to[r + l * stride] = from[l + r * pitch];
      }
    }
  }
}

const kernel_rows kernels = {
    NUQ_KERNEL(nuq_dft_xc_4step_1_2, columns<float>), NUQ_KERNEL(nuq_dft_xz_4step_1_2, columns<double>),
    NUQ_KERNEL(nuq_dft_xc_4step_3, rows<float>),      NUQ_KERNEL(nuq_dft_xz_4step_3, rows<double>),
    NUQ_KERNEL(nuq_dft_dft_scopy, copy<float>),       NUQ_KERNEL(nuq_dft_dft_dcopy, copy<double>),
    NUQ_KERNEL(nuq_dft_dft_ccopy, copy<cfloat>),      NUQ_KERNEL(nuq_dft_dft_zcopy, copy<cdouble>),
    NUQ_KERNEL(nuq_dft_dft_csscal, scale<float>),     NUQ_KERNEL(nuq_dft_dft_zdscal, scale<double>),
    NUQ_KERNEL(nuq_dft_scatter_c_c, scatter<cfloat>), NUQ_KERNEL(nuq_dft_scatter_z_z, scatter<cdouble>),
};

}  // namespace
}  // namespace nuq::fft
