// Updates of a matrix by products of vectors. The unthreaded BLAS goes through one column at a time, and twice for two
// products. Here several columns share what is read of the vectors.

#include "platform/kernels/blas/outer_products.hpp"

#include <omp.h>

#include <algorithm>

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/short_vectors.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Vectors that aren't contiguous are copied in parts of so many elements.
constexpr index_t most_copied = 512;

// Rows of an update, with the parts of the vectors beside them as contiguous numbers.
template <class T, int products>
struct some_rows {
  const outer_products<T, products>& update;
  range rows;
  const real_of<T>* vectors[products];
};

// Columns that are updated together.
template <class T, int products, int count>
struct strip {
  using R = real_of<T>;
  R* columns[count];
  const R* vectors[products];
  two<R> factors[products][count];

  // No constructor: functions for several processors can't call one.
  NUQ_INLINE_IN_CLONES void begin(const some_rows<T, products>& part, index_t j) {
    for (index_t c = 0; c < count; ++c) columns[c] = parts(part.update.a.at(part.rows.start, j + c));
    for (int p = 0; p < products; ++p) {
      const outer_product<T>& product = part.update.products[p];
      const two<R> scale = parts_of_number(product.scale);
      vectors[p] = part.vectors[p];
      for (index_t c = 0; c < count; ++c) {
        two<R> y = parts_of_number(product.y[(j + c) * product.incy]);
        if (product.conjugated) y.imaginary = -y.imaginary;
        factors[p][c] = {scale.real * y.real, scale.real * y.imaginary};
        if (is_complex<T> && !part.update.is_square) {
          factors[p][c].real -= scale.imaginary * y.imaginary;
          factors[p][c].imaginary += scale.imaginary * y.real;
        }
      }
    }
  }

  template <int numbers>
  NUQ_INLINE_IN_CLONES void add(place<numbers> at, index_t first = 0, index_t end = count) const {
    using V = typename group<R, numbers>::type;
    V vector[products];
    for (int p = 0; p < products; ++p) vector[p] = at.load(vectors[p]);
    for (index_t c = first; c < end; ++c) {
      V sum = at.load(columns[c]);
      for (int p = 0; p < products; ++p) {
        sum += vector[p] * factors[p][c].real;
        if constexpr (is_complex<T>) sum += times_i<numbers>(vector[p]) * factors[p][c].imaginary;
      }
      at.store(columns[c], sum);
    }
  }
  template <int numbers>
  NUQ_INLINE_IN_CLONES void add_rows(index_t i, index_t end) const {
    for (; i + numbers <= end; i += numbers) add(place<numbers>{i});
    if constexpr (numbers > parts_of<T>) {
      if (i < end) add_rows<numbers / 2>(i, end);
    }
  }
};

// The columns from the j-th on meet the diagonal in a corner, and have all other rows in common.
template <int count, class T, int products>
NUQ_INLINE_IN_CLONES void update_strip(const some_rows<T, products>& part, index_t j) {
  // Where columns aren't aligned, every group of 64 bytes lies across two lines of the cache. That costs more than it saves
  // where there is little to add to a group, and with one product of pairs of floats.
  constexpr bool has_wide_groups = count > 1 && (products > 1 || !std::is_same_v<T, cfloat>);
  constexpr int one = parts_of<T>, most = (has_wide_groups ? 64 : 32) / sizeof(real_of<T>);
  const bool is_upper = part.update.a.is_upper;
  const auto within = [&](index_t i) { return std::clamp<index_t>(i - part.rows.start, 0, part.rows.length); };
  const index_t corner = within(j), behind = within(j + count);
  const index_t first = is_upper ? 0 : behind, end = is_upper ? corner : part.rows.length;
  if (first == end && corner == behind) return;

  strip<T, products, count> columns;
  columns.begin(part, j);
  columns.template add_rows<most>(first * one, end * one);
  for (index_t own = 0; own < count; ++own) {  // the column whose diagonal element stands in this row
    const index_t i = j + own - part.rows.start;
    if (i < corner || i >= behind) continue;
    columns.add(place<one>{i * one}, is_upper ? own : 0, is_upper ? count : own + 1);
    if constexpr (is_complex<T>) columns.columns[own][2 * i + 1] = 0;
  }
}

// Real updates by one vector leave columns out where it is 0: they keep an infinite x out of these.
template <int count, class T, int products>
NUQ_INLINE_IN_CLONES bool leaves_some_out(const outer_products<T, products>& update, index_t j) {
  bool result = false;
  if constexpr (!is_complex<T> && products == 1) {
    const outer_product<T>& square = update.products[0];
    for (index_t c = 0; c < count; ++c) result |= square.y[(j + c) * square.incy] == 0;
  }
  return result && update.is_square;
}

template <class T, int products>
NUQ_INLINE_IN_CLONES void update_columns(const some_rows<T, products>& part) {
  constexpr int together = 4;
  const range columns = part.update.a.columns;
  for (index_t j = columns.start; j < columns.end();) {
    if (j + together <= columns.end() && !leaves_some_out<together>(part.update, j)) {
      update_strip<together>(part, j);
      j += together;
    } else {
      if (!leaves_some_out<1>(part.update, j)) update_strip<1>(part, j);
      ++j;
    }
  }
}

#define K(name, T, family)                                                             \
  NUQ_PROCESSOR_CLONES void run(const some_rows<T, 1>& part) { update_columns(part); } \
  NUQ_PROCESSOR_CLONES void run(const some_rows<T, 2>& part) { update_columns(part); }
NUQ_SDCZ(, , )
#undef K

// A matrix that stands in no cache is read fastest column by column, as one stream. The unthreaded BLAS does so. Threads of a
// region share the cache, and mostly the matrix.
template <class T>
bool is_one_stream(index_t elements) {
  return elements * index_t{sizeof(T)} * omp_get_num_threads() > (16 << 20);
}

// Whether there is something to do, and nothing to be refused.
template <class T, class... Steps>
bool is_plain(index_t rows, index_t columns, const T& alpha, Steps... steps) {
  return rows > 0 && columns > 0 && alpha != T{} && ((steps != 0) && ...);
}
bool is_triangle(const char* uplo) { return same_letter(uplo, 'U') || same_letter(uplo, 'L'); }
template <class T>
symmetric_columns<T> all_columns(const char* uplo, index_t n, T* a, index_t lda) {
  return {same_letter(uplo, 'U'), n, {0, n}, a, lda};
}

template <auto* library, class T>
void rank_1(const char* uplo, const index_t* n, const real_of<T>* alpha, const T* x, const index_t* incx, T* a,
            const index_t* lda, int) {
  if (!is_triangle(uplo) || !is_plain(*n, *n, *alpha, *incx) || *lda < *n) return library(uplo, n, alpha, x, incx, a, lda, 1);
  add_rank_1(all_columns(uplo, *n, a, *lda), *alpha, x, *incx);
}
template <auto* library, class T>
void packed_rank_1(const char* uplo, const index_t* n, const real_of<T>* alpha, const T* x, const index_t* incx, T* a, int) {
  if (!is_triangle(uplo) || !is_plain(*n, *n, *alpha, *incx) || is_one_stream<T>(*n * *n / 2))
    return library(uplo, n, alpha, x, incx, a, 1);
  add_rank_1(packed_triangle(same_letter(uplo, 'U'), *n, a), *alpha, x, *incx);
}

template <auto* library, class T>
void rank_2(const char* uplo, const index_t* n, const T* alpha, const T* x, const index_t* incx, const T* y,
            const index_t* incy, T* a, const index_t* lda, int) {
  if (!is_triangle(uplo) || !is_plain(*n, *n, *alpha, *incx, *incy) || *lda < *n)
    return library(uplo, n, alpha, x, incx, y, incy, a, lda, 1);
  add_rank_2(all_columns(uplo, *n, a, *lda), *alpha, x, *incx, y, *incy);
}
template <auto* library, class T>
void packed_rank_2(const char* uplo, const index_t* n, const T* alpha, const T* x, const index_t* incx, const T* y,
                   const index_t* incy, T* a, int) {
  if (!is_triangle(uplo) || !is_plain(*n, *n, *alpha, *incx, *incy)) return library(uplo, n, alpha, x, incx, y, incy, a, 1);
  add_rank_2(packed_triangle(same_letter(uplo, 'U'), *n, a), *alpha, x, *incx, y, *incy);
}

// A rectangle is what lies below the diagonal of a triangle: its rows are counted from n on. Were x copied in parts, each would
// be another way through the columns.
template <auto* library, bool conjugated, class T>
void ger(const index_t* m, const index_t* n, const T* alpha, const T* x, const index_t* incx, const T* y, const index_t* incy,
         T* a, const index_t* lda) {
  const bool suits_the_library = is_one_stream<T>(*m * *n) || (*incx != 1 && *m > most_copied);
  if (!is_plain(*m, *n, *alpha, *incx, *incy) || *lda < *m || suits_the_library)
    return library(m, n, alpha, x, incx, y, incy, a, lda);
  const T *const first_x = part_of(x, *m, {0, 1}, *incx) - *n * *incx, *const first_y = part_of(y, *n, {0, 1}, *incy);
  add(outer_products<T, 1>{
      {false, *m + *n, {0, *n}, a - *n, *lda}, {*n, *m}, {{*alpha, first_x, *incx, first_y, *incy, conjugated}}});
}

const kernel_rows triangles = {
    NUQ_KERNEL(nuq_blas_xssyr, (rank_1<nuq_ref_ssyr, float>)),
    NUQ_KERNEL(nuq_blas_xdsyr, (rank_1<nuq_ref_dsyr, double>)),
    NUQ_KERNEL(nuq_blas_cher, (rank_1<nuq_ref_cher, cfloat>)),
    NUQ_KERNEL(nuq_blas_zher, (rank_1<nuq_ref_zher, cdouble>)),
    NUQ_KERNEL(nuq_blas_sspr, (packed_rank_1<nuq_ref_sspr, float>)),
    NUQ_KERNEL(nuq_blas_dspr, (packed_rank_1<nuq_ref_dspr, double>)),
    NUQ_KERNEL(nuq_blas_chpr, (packed_rank_1<nuq_ref_chpr, cfloat>)),
    NUQ_KERNEL(nuq_blas_zhpr, (packed_rank_1<nuq_ref_zhpr, cdouble>)),
    NUQ_KERNEL(nuq_blas_xssyr2, (rank_2<nuq_ref_ssyr2, float>)),
    NUQ_KERNEL(nuq_blas_xdsyr2, (rank_2<nuq_ref_dsyr2, double>)),
    NUQ_KERNEL(nuq_blas_cher2, (rank_2<nuq_ref_cher2, cfloat>)),
    NUQ_KERNEL(nuq_blas_zher2, (rank_2<nuq_ref_zher2, cdouble>)),
    NUQ_KERNEL(nuq_blas_sspr2, (packed_rank_2<nuq_ref_sspr2, float>)),
    NUQ_KERNEL(nuq_blas_dspr2, (packed_rank_2<nuq_ref_dspr2, double>)),
    NUQ_KERNEL(nuq_blas_chpr2, (packed_rank_2<nuq_ref_chpr2, cfloat>)),
    NUQ_KERNEL(nuq_blas_zhpr2, (packed_rank_2<nuq_ref_zhpr2, cdouble>)),
};
const kernel_rows rectangles = {
    NUQ_KERNEL(nuq_blas_xsger, (ger<nuq_ref_sger, false, float>)),
    NUQ_KERNEL(nuq_blas_xdger, (ger<nuq_ref_dger, false, double>)),
    NUQ_KERNEL(nuq_blas_xcgeru, (ger<nuq_ref_cgeru, false, cfloat>)),
    NUQ_KERNEL(nuq_blas_xzgeru, (ger<nuq_ref_zgeru, false, cdouble>)),
    NUQ_KERNEL(nuq_blas_xcgerc, (ger<nuq_ref_cgerc, true, cfloat>)),
    NUQ_KERNEL(nuq_blas_xzgerc, (ger<nuq_ref_zgerc, true, cdouble>)),
};

}  // namespace

template <class T, int count>
void add(const outer_products<T, count>& update) {
  constexpr index_t unit = 1;
  const auto& products = update.products;
  const bool is_contiguous = std::all_of(products, products + count, [](const auto& product) { return product.incx == 1; });
  for_each_block(update.rows, is_contiguous ? update.rows.length : most_copied, false, [&](range rows) {
    some_rows<T, count> part{update, rows, {}};
    real_of<T> copies[count][most_copied * parts_of<T>];  // not of T, whose constructor would be called
    for (int p = 0; p < count; ++p) {
      const auto& [scale, x, incx, y, incy, conjugated] = products[p];
      const T* near = x + rows.start * incx;
      if (!is_contiguous) {
        // The library's name for a vector is its lowest address.
        reference::copy(&rows.length, incx < 0 ? near + (rows.length - 1) * incx : near, &incx, reinterpret_cast<T*>(copies[p]),
                        &unit);
      }
      part.vectors[p] = is_contiguous ? parts(near) : copies[p];
    }
    run(part);
  });
}
#define K(name, T, family)                        \
  template void add(const outer_products<T, 1>&); \
  template void add(const outer_products<T, 2>&);
NUQ_SDCZ(, , )
#undef K

}  // namespace nuq
