// Products with rows in slices, which vector registers take side by side: padded rows (ESB), or diagonals (DIA).

#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/optimize/filler.hpp"

namespace nuq {
namespace {

using sparse::times;
using sparse::update;

inline constexpr index_t most_lanes = 64;  // slices of any height are taken in groups of so many rows

// Only numbers lose nothing when they are subtracted from themselves.
template <class T>
NUQ_INLINE_IN_CLONES bool is_number(T sum) {
  return sum - sum == T{};
}

// A slice of padded rows.
template <class T, class I>
struct padded_slice {
  const T* values;
  const I* columns;
  index_t width;

  template <int fixed>
  NUQ_INLINE_IN_CLONES void add(index_t height, index_t group, index_t lanes, const T* x, T* sums) const {
    const index_t step = fixed ? fixed : height, count = fixed ? fixed : lanes;
    const auto add_column = [&](index_t k, T* to) __attribute__((always_inline)) {
      for (index_t lane = 0; lane < count; ++lane) {
        const index_t place = k * step + group + lane;
        to[lane] += times(values[place], x[columns[place]]);
      }
    };
    index_t k = 0;
    if constexpr (fixed != 0) {
      T others[fixed] = {};  // so that additions needn't wait for each other
      for (; k + 2 <= width; k += 2) add_column(k, sums), add_column(k + 1, others);
      for (index_t lane = 0; lane < fixed; ++lane) sums[lane] += others[lane];
    }
    for (; k < width; ++k) add_column(k, sums);
  }
  // A row's sum without the places that no entry fills.
  NUQ_INLINE_IN_CLONES T exact(index_t height, index_t row, const T* x) const {
    T sum{};
    for (index_t place = row; place < width * height; place += height)
      if (!is_filler(values[place])) sum += times(values[place], x[columns[place]]);
    return sum;
  }
};

template <int fixed, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_slices(index_t height, I first, I last, I rest, const T* values, const I* columns,
                                          const I* starts, const T* x, T* y, T alpha, T beta) {
  constexpr index_t widest = fixed ? fixed : most_lanes;
  for (index_t slice = 0; slice < last - first; ++slice, y += height) {
    const index_t from = starts[slice] - starts[0];
    const padded_slice<T, I> own{values + from, columns + from, (starts[slice + 1] - starts[slice]) / height};
    const index_t rows = rest && slice + 1 == last - first ? index_t{rest} : height;
    for (index_t group = 0; group < rows; group += widest) {
      const index_t lanes = std::min(widest, rows - group);
      T sums[widest] = {};
      own.template add<fixed>(height, group, lanes, x, sums);
      bool all_numbers = true;
      for (index_t lane = 0; lane < widest; ++lane) all_numbers &= is_number(sums[lane]);
      if (!all_numbers) [[unlikely]]
        for (index_t lane = 0; lane < lanes; ++lane)
          if (!is_number(sums[lane])) sums[lane] = own.exact(height, group + lane, x);
      for (index_t lane = 0; lane < lanes; ++lane) update(y[group + lane], beta, times(alpha, sums[lane]));
    }
  }
}

// A slice's diagonals meet neighbouring elements of x, except where they leave the matrix.
template <class T, class I>
NUQ_INLINE_IN_CLONES void multiply_diagonals(index_t rows, index_t columns, index_t count, const I* offsets, const T* values,
                                             const T* x, T* y, T alpha, T beta) {
  // Diagonals inside the matrix stand together. Two sums a row, so that additions needn't wait for each other.
  T sums[8] = {}, others[8] = {};
  index_t d = 0, inside = count;
  while (d < count && offsets[d] < 0) ++d;
  while (inside > d && offsets[inside - 1] + 8 > columns) --inside;
  const auto add_clipped = [&](index_t diagonal) __attribute__((always_inline)) {
    const index_t column = offsets[diagonal];
    for (index_t lane = std::max<index_t>(-column, 0); lane < std::min<index_t>(columns - column, 8); ++lane)
      sums[lane] += times(values[8 * diagonal + lane], x[column + lane]);
  };
  for (index_t outside = 0; outside < d; ++outside) add_clipped(outside);
  for (; d + 2 <= inside; d += 2) {
    for (index_t lane = 0; lane < 8; ++lane) sums[lane] += times(values[8 * d + lane], x[offsets[d] + lane]);
    for (index_t lane = 0; lane < 8; ++lane) others[lane] += times(values[8 * d + 8 + lane], x[offsets[d + 1] + lane]);
  }
  for (; d < count; ++d) add_clipped(d);
  for (index_t lane = 0; lane < 8; ++lane) sums[lane] += others[lane];
  bool all_numbers = true;
  for (index_t lane = 0; lane < 8; ++lane) all_numbers &= is_number(sums[lane]);
  if (!all_numbers) [[unlikely]] {
    for (index_t lane = 0; lane < rows; ++lane) {
      if (is_number(sums[lane])) continue;
      sums[lane] = T{};
      for (d = 0; d < count; ++d)
        if (!is_filler(values[8 * d + lane])) sums[lane] += times(values[8 * d + lane], x[offsets[d] + lane]);
    }
  }
  for (index_t lane = 0; lane < rows; ++lane) update(y[lane], beta, times(alpha, sums[lane]));
}

template <class T, class I>
NUQ_INLINE_IN_CLONES void all_diagonals(I slabs, I rest, I columns, const I* starts, const I* offsets, const T* values,
                                        const T* x, T* y, T alpha, T beta) {
  for (index_t slab = 0; slab < slabs + (rest ? 1 : 0); ++slab) {
    const index_t from = starts[slab] - starts[0];
    multiply_diagonals(slab < slabs ? 8 : index_t{rest}, columns, starts[slab + 1] - starts[slab], offsets + from,
                       values + 8 * from, x, y + 8 * slab, alpha, beta);
  }
}

// The fast ways, compiled for each kind of processor. Complex numbers have constructors and stay as they are.
#define NUQ_CLONES(T, I)                                                                                                       \
  NUQ_PROCESSOR_CLONES void slices_of_8(I first, I last, I rest, const T* values, const I* columns, const I* starts,           \
                                        const T* x, T* y, T alpha, T beta) {                                                   \
    multiply_slices<8>(8, first, last, rest, values, columns, starts, x, y, alpha, beta);                                      \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void dia_mv(I slabs, I rest, I columns, const I* starts, const I* offsets, const T* values, const T* x, \
                                   T* y, T alpha, T beta) {                                                                    \
    all_diagonals(slabs, rest, columns, starts, offsets, values, x, y, alpha, beta);                                           \
  }
NUQ_CLONES(float, std::int32_t)
NUQ_CLONES(float, std::int64_t)
NUQ_CLONES(double, std::int32_t)
NUQ_CLONES(double, std::int64_t)
template <class T, class I>
void slices_of_8(I first, I last, I rest, const T* values, const I* columns, const I* starts, const T* x, T* y, T alpha,
                 T beta) {
  multiply_slices<8>(8, first, last, rest, values, columns, starts, x, y, alpha, beta);
}
template <class T, class I>
void dia_mv(I slabs, I rest, I columns, const I* starts, const I* offsets, const T* values, const T* x, T* y, T alpha, T beta) {
  all_diagonals(slabs, rest, columns, starts, offsets, values, x, y, alpha, beta);
}

template <class T, class I>
void esb_mv_any(I height, I first, I last, I rest, I, const T* values, const I* columns, const I* starts, const I*, const T* x,
                T* y, I, T alpha, T beta) {
  if (height == 8)
    slices_of_8(first, last, rest, values, columns, starts, x, y, alpha, beta);
  else
    multiply_slices<0>(height, first, last, rest, values, columns, starts, x, y, alpha, beta);
}
template <class T, class I, int height>
void esb_mv(I first, I last, I rest, I slices, const T* values, const I* columns, const I* starts, const I* ends, const T* x,
            T* y, I zero, T alpha, T beta) {
  esb_mv_any<T, I>(height, first, last, rest, slices, values, columns, starts, ends, x, y, zero, alpha, beta);
}

template <class T, class I>
void esb_dotmv_any(I height, I first, I last, I rest, I slices, const T* values, const I* columns, const I* starts,
                   const I* ends, const T* x, T* y, T* dot, I zero, T alpha, T beta) {
  // A slice at a time, so that y is still at hand.
  for (I slice = first; slice < last; ++slice) {
    const I own_rest = slice + 1 == last ? rest : I{0};
    const index_t done = slice - first, from = starts[done] - starts[0], row = index_t{slice} * height;
    T* const own = y + done * height;
    esb_mv_any<T, I>(height, slice, slice + 1, own_rest, slices, values + from, columns + from, starts + done, ends + done, x,
                     own, zero, alpha, beta);
    for (index_t i = 0; i < (own_rest ? own_rest : height); ++i) *dot += times(conjugate(x[row + i]), own[i]);
  }
}
template <class T, class I, int height>
void esb_dotmv(I first, I last, I rest, I slices, const T* values, const I* columns, const I* starts, const I* ends, const T* x,
               T* y, T* dot, I zero, T alpha, T beta) {
  esb_dotmv_any<T, I>(height, first, last, rest, slices, values, columns, starts, ends, x, y, dot, zero, alpha, beta);
}

#define NUQ_SLICED_PRODUCTS(p, T, w, I)                                   \
  NUQ_KERNEL(nuq_sparse_##p##_xESB_SpMV_4_##w, esb_mv<T, I, 4>),          \
      NUQ_KERNEL(nuq_sparse_##p##_xESB_SpMV_8_##w, esb_mv<T, I, 8>),      \
      NUQ_KERNEL(nuq_sparse_##p##_xESB_SpMV_##w, esb_mv_any<T, I>),       \
      NUQ_KERNEL(nuq_sparse_##p##_ESB_SpDOTMV_4_##w, esb_dotmv<T, I, 4>), \
      NUQ_KERNEL(nuq_sparse_##p##_ESB_SpDOTMV_8_##w, esb_dotmv<T, I, 8>), \
      NUQ_KERNEL(nuq_sparse_##p##_ESB_SpDOTMV_##w, esb_dotmv_any<T, I>),  \
      NUQ_KERNEL(nuq_sparse_##p##_dia_mv_ker_##w, static_cast<family::handle::dia_mv<T, I>*>(dia_mv)),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_SLICED_PRODUCTS)};

}  // namespace
}  // namespace nuq
