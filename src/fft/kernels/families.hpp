#pragma once

#include "blas/scalar.hpp"
#include "threading/dispatch/addresses.hpp"

namespace nuq {

struct dfti_descriptor;     // a transform, or one of its dimensions (a node)
struct dft_1d_via_2d_data;  // the plan of a long one-dimensional transform in four steps

// How the kernels transform along one dimension; status 0 is success.
using dft_compute_fn = int(void* input, void* output, dfti_descriptor* node, void* work);

}  // namespace nuq

// One function type for each family of FFT kernels. Data and work areas have no type, so that one driver serves every
// precision with a table of stubs; counts and strides that are addresses point to 64-bit integers. The `int` that ends many
// lists is 0 from every caller. A work area may be null.
namespace nuq::family::fft {

using ints = const index_t*;

// Commit.
template <class T> using commit_f = int(dfti_descriptor* descriptor);
template <class T> using init_1d_via_2d_f = int(dfti_descriptor* descriptor, dfti_descriptor* same);
template <class T> using create_node_f = int(dfti_descriptor** child, int precision, int domain, int one,
                                             const index_t* dimension, index_t external_memory);

// Whole transforms.
template <class T> using transform_f = int(dfti_descriptor* descriptor, void* data, index_t transforms, void* work);
template <class T> using transform_out_f = int(dfti_descriptor* descriptor, void* input, void* output, index_t transforms,
                                               void* work);

// One pass of a multi-dimensional transform over a thread's share: the first two dimensions at once, or one dimension.
template <class T> using plane_f = int(void* share, ints length, dft_compute_fn* first, dft_compute_fn* second,
                                       dfti_descriptor* descriptor, void* work, int);
template <class T> using plane_out_f = int(void* input, void* output, ints length, dft_compute_fn* first,
                                           dft_compute_fn* second, dfti_descriptor* descriptor, void* work, int);
template <class T> using plane_to_real_f = int(void* input, void* output, ints length, dfti_descriptor* descriptor,
                                               dfti_descriptor* last, void* work, int);
template <class T> using dimension_f = int(void* share, ints length, ints dimension, dfti_descriptor* descriptor,
                                           dft_compute_fn* compute, dfti_descriptor* node, void* work, int);
template <class T> using dimension_to_real_f = int(void* source, void* destination, ints length, ints dimension,
                                                   dft_compute_fn* compute, dfti_descriptor* descriptor, dfti_descriptor* node,
                                                   void* work, int);

// One pass of a two-dimensional transform; failure shows in `status` alone, which the caller clears.
template <class T> using lines_f = void(void* first, ints stride1, ints stride2, ints lines, dft_compute_fn* compute,
                                        dfti_descriptor* descriptor, int* status, void* work, int);
template <class T> using lines_out_f = void(void* input, void* output, ints in_stride1, ints in_stride2, ints out_stride1,
                                            ints out_stride2, ints lines, dft_compute_fn* compute, dfti_descriptor* descriptor,
                                            int* status, void* work, int);
template <class T> using columns_out_f = void(void* input, void* output, ints columns, dft_compute_fn* compute,
                                              dfti_descriptor* descriptor, int* status, void* work, int);

// Copies, and a long one-dimensional transform by its columns and rows.
template <class T> using copy_f = void(ints count, const void* source, ints source_stride, void* destination, ints stride);
template <class T> using scale_f = void(ints count, const void* factor, void* x, ints incx);
template <class T> using scatter_f = void(index_t length, index_t rows, const void* source, index_t pitch, void* destination,
                                          index_t stride, index_t one);
template <class T> using four_step_columns_f = int(dfti_descriptor* descriptor, index_t m, index_t k, void* source,
                                                   void* destination, dft_compute_fn* compute, index_t columns, void* work,
                                                   dft_1d_via_2d_data* plan, index_t first, index_t direction, index_t);
template <class T> using four_step_rows_f = int(void* data, index_t m, index_t k, index_t pitch, dft_compute_fn* compute,
                                                index_t rows, dfti_descriptor* row, void* work, real_of<T> scale);
// The same with the matrix in squares; `is_turned` is their order.
template <class T> using line_columns_f = void(const dft_1d_via_2d_data* plan, void* source, void* matrix, index_t first,
                                               index_t sets, bool backward, bool is_turned, void* work);
template <class T> using line_rows_f = void(const dft_1d_via_2d_data* plan, void* matrix, void* destination, index_t first,
                                            index_t sets, bool backward, bool is_turned, void* work, real_of<T> scale);
// From complex elements whose parts were reals to the frequencies of these, or back, without the first one: `count` of them
// behind `first`, and those that mirror them.
template <class T> using line_frequencies_f = void(const dft_1d_via_2d_data* plan, const void* from, void* to, index_t first,
                                                   index_t count, bool backward);

// Entries that only other layers call.
template <class T> using version_f = addresses<2, int>;
template <class T> using create_1d_f = addresses<3, int>;
template <class T> using create_md_f = int(void* link, int rank, void*, void*);
template <class T> using dft2d_f = addresses<7, int, int>;
template <class T> using dft2d_out_f = addresses<8, int, int>;

}  // namespace nuq::family::fft
