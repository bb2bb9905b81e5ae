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

// Only numbers lose nothing when they are subtracted from themselves.
template <class T>
NUQ_INLINE_IN_CLONES bool is_number(T sum) {
  return sum - sum == T{};
}

// Storages are read from end to end, which processors don't foresee far enough by themselves.
template <class T>
NUQ_INLINE_IN_CLONES void fetch_ahead(const T* eight) {
  constexpr std::size_t distance = 4096, line = 64;
  for (std::size_t byte = 0; byte < 8 * sizeof(T); byte += line)
    __builtin_prefetch(reinterpret_cast<const char*>(eight) + distance + byte);
}

// Eight numbers side by side: a vector of the compiler's, which stays in registers. Complex numbers can't be part of one.
template <class T>
struct eight {
  typedef T type __attribute__((vector_size(8 * sizeof(T)), aligned(sizeof(T)), may_alias));
};
template <class T>
  requires is_complex<T>
struct eight<T> {
  using type = T[8];
};

// The sums of a slice's rows. An aggregate: clones call no constructors.
template <class T>
struct row_sums {
  using numbers = typename eight<T>::type;
  numbers sums;

  NUQ_INLINE_IN_CLONES void add(const T* values, const T* x) {
    fetch_ahead(values);
    if constexpr (is_complex<T>)
      for (index_t row = 0; row < 8; ++row) sums[row] += times(values[row], x[row]);
    else
      sums += *reinterpret_cast<const numbers*>(values) * *reinterpret_cast<const numbers*>(x);
  }
  template <class I>
  NUQ_INLINE_IN_CLONES void add(const T* values, const T* x, const I* columns) {
    fetch_ahead(columns);
    T met[8];
    for (index_t row = 0; row < 8; ++row) {
      index_t column = columns[row];
      asm("" : "+r"(column));  // one load each: the instruction that gathers eight takes longer
      met[row] = x[column];
    }
    add(values, met);
  }
  NUQ_INLINE_IN_CLONES void add(const row_sums& others) {
    if constexpr (is_complex<T>)
      for (index_t row = 0; row < 8; ++row) sums[row] += others.sums[row];
    else
      sums += others.sums;
  }
  NUQ_INLINE_IN_CLONES bool are_numbers() const {
    bool all = true;
    for (index_t row = 0; row < 8; ++row) all &= is_number(T(sums[row]));
    return all;
  }
  NUQ_INLINE_IN_CLONES void write(index_t rows, T* y, T alpha, T beta) const {
    if constexpr (!is_complex<T>)
      if (rows == 8) {
        numbers& all = *reinterpret_cast<numbers*>(y);
        all = beta == T{} ? alpha * sums : beta * all + alpha * sums;
        return;
      }
    for (index_t row = 0; row < rows; ++row) update(y[row], beta, times(alpha, T(sums[row])));
  }
};

// A slice of padded rows.
template <class T, class I>
struct padded_slice {
  const T* values;
  const I* columns;
  index_t length, height;

  NUQ_INLINE_IN_CLONES void add_to(row_sums<T>& sums, const T* x) const {
    row_sums<T> others{};  // so that additions needn't wait for each other
    index_t place = 0;
    for (; place + 16 <= length; place += 16) {
      sums.add(values + place, x, columns + place);
      others.add(values + place + 8, x, columns + place + 8);
    }
    if (place < length) sums.add(values + place, x, columns + place);
    sums.add(others);
  }
  // A row's sum without the places that no entry fills.
  NUQ_INLINE_IN_CLONES T exact(index_t row, const T* x) const {
    T sum{};
    for (index_t place = row; place < length; place += height)
      if (!is_filler(values[place])) sum += times(values[place], x[columns[place]]);
    return sum;
  }
};

// A slice's diagonals, in their order. They meet neighbouring elements of x, except where they leave the matrix.
template <class T, class I>
struct diagonal_slice {
  const T* values;
  const I* offsets;
  index_t count, columns;

  NUQ_INLINE_IN_CLONES void add_clipped_to(row_sums<T>& sums, index_t d, const T* x) const {
    T met[8] = {};
    for (index_t row = 0; row < 8; ++row)
      if (const index_t column = offsets[d] + row; column >= 0 && column < columns) met[row] = x[column];
    sums.add(values + 8 * d, met);
  }
  NUQ_INLINE_IN_CLONES void add_to(row_sums<T>& sums, const T* x) const {
    index_t d = 0, inside = count;
    while (d < inside && offsets[d] < 0) add_clipped_to(sums, d++, x);
    while (inside > d && offsets[inside - 1] + 8 > columns) add_clipped_to(sums, --inside, x);
    row_sums<T> others{};  // so that additions needn't wait for each other
    for (; d + 2 <= inside; d += 2) {
      sums.add(values + 8 * d, x + offsets[d]);
      others.add(values + 8 * d + 8, x + offsets[d + 1]);
    }
    if (d < inside) sums.add(values + 8 * d, x + offsets[d]);
    sums.add(others);
  }
  NUQ_INLINE_IN_CLONES T exact(index_t row, const T* x) const {
    T sum{};
    for (index_t d = 0; d < count; ++d)
      if (!is_filler(values[8 * d + row])) sum += times(values[8 * d + row], x[offsets[d] + row]);
    return sum;
  }
};

template <class Slice, class T>
NUQ_INLINE_IN_CLONES void multiply_slice(const Slice& slice, index_t rows, const T* x, T* y, T alpha, T beta) {
  row_sums<T> result{};
  slice.add_to(result, x);
  if (!result.are_numbers()) [[unlikely]]
    for (index_t row = 0; row < rows; ++row)
      if (!is_number(T(result.sums[row]))) result.sums[row] = slice.exact(row, x);
  result.write(rows, y, alpha, beta);
}

// Slices of any height but 8 have a slower way.
template <class T, class I>
NUQ_INLINE_IN_CLONES void multiply_padded(index_t height, I first, I last, I rest, const T* values, const I* columns,
                                          const I* starts, const T* x, T* y, T alpha, T beta) {
  for (index_t slice = 0; slice < last - first; ++slice, y += height) {
    const index_t from = starts[slice] - starts[0], length = starts[slice + 1] - starts[slice];
    const padded_slice<T, I> own{values + from, columns + from, length, height};
    const index_t rows = rest && slice + 1 == last - first ? index_t{rest} : height;
    if (height == 8)
      multiply_slice(own, rows, x, y, alpha, beta);
    else
      for (index_t row = 0; row < rows; ++row) update(y[row], beta, times(alpha, own.exact(row, x)));
  }
}

template <class T, class I>
NUQ_INLINE_IN_CLONES void multiply_diagonals(I slabs, I rest, I columns, const I* starts, const I* offsets, const T* values,
                                             const T* x, T* y, T alpha, T beta) {
  for (index_t slab = 0; slab < slabs + (rest ? 1 : 0); ++slab) {
    const index_t from = starts[slab] - starts[0];
    const diagonal_slice<T, I> own{values + 8 * from, offsets + from, starts[slab + 1] - starts[slab], columns};
    multiply_slice(own, slab < slabs ? 8 : index_t{rest}, x, y + 8 * slab, alpha, beta);
  }
}

// Compiled for each kind of processor. Complex numbers have constructors and stay as they are.
#define NUQ_CLONES(T, I)                                                                                                       \
  NUQ_PROCESSOR_CLONES void esb_mv_any(I height, I first, I last, I rest, I, const T* values, const I* columns,                \
                                       const I* starts, const I*, const T* x, T* y, I, T alpha, T beta) {                      \
    multiply_padded(height, first, last, rest, values, columns, starts, x, y, alpha, beta);                                    \
  }                                                                                                                            \
  NUQ_PROCESSOR_CLONES void dia_mv(I slabs, I rest, I columns, const I* starts, const I* offsets, const T* values, const T* x, \
                                   T* y, T alpha, T beta) {                                                                    \
    multiply_diagonals(slabs, rest, columns, starts, offsets, values, x, y, alpha, beta);                                      \
  }
NUQ_CLONES(float, std::int32_t)
NUQ_CLONES(float, std::int64_t)
NUQ_CLONES(double, std::int32_t)
NUQ_CLONES(double, std::int64_t)
template <class T, class I>
void esb_mv_any(I height, I first, I last, I rest, I, const T* values, const I* columns, const I* starts, const I*, const T* x,
                T* y, I, T alpha, T beta) {
  multiply_padded(height, first, last, rest, values, columns, starts, x, y, alpha, beta);
}
template <class T, class I>
void dia_mv(I slabs, I rest, I columns, const I* starts, const I* offsets, const T* values, const T* x, T* y, T alpha, T beta) {
  multiply_diagonals(slabs, rest, columns, starts, offsets, values, x, y, alpha, beta);
}

template <class T, class I, int height>
void esb_mv(I first, I last, I rest, I slices, const T* values, const I* columns, const I* starts, const I* ends, const T* x,
            T* y, I zero, T alpha, T beta) {
  esb_mv_any(I{height}, first, last, rest, slices, values, columns, starts, ends, x, y, zero, alpha, beta);
}

template <class T, class I>
void esb_dotmv_any(I height, I first, I last, I rest, I slices, const T* values, const I* columns, const I* starts,
                   const I* ends, const T* x, T* y, T* dot, I zero, T alpha, T beta) {
  constexpr I at_a_time = 32;  // so that y is still at hand
  T sum{};
  for (I slice = first; slice < last; slice += at_a_time) {
    const I end = std::min<I>(slice + at_a_time, last), own_rest = end == last ? rest : I{0};
    const index_t done = slice - first, from = starts[done] - starts[0], row = index_t{slice} * height;
    T* const own = y + done * height;
    esb_mv_any(height, slice, end, own_rest, slices, values + from, columns + from, starts + done, ends + done, x, own, zero,
               alpha, beta);
    const index_t rows = index_t{end - slice} * height - (own_rest ? height - own_rest : 0);
    for (index_t i = 0; i < rows; ++i) sum += times(conjugate(x[row + i]), own[i]);
  }
  *dot += sum;
}
template <class T, class I, int height>
void esb_dotmv(I first, I last, I rest, I slices, const T* values, const I* columns, const I* starts, const I* ends, const T* x,
               T* y, T* dot, I zero, T alpha, T beta) {
  esb_dotmv_any<T, I>(height, first, last, rest, slices, values, columns, starts, ends, x, y, dot, zero, alpha, beta);
}

#define NUQ_SLICED_PRODUCTS(p, T, w, I)                                                                       \
  NUQ_KERNEL(nuq_sparse_##p##_xESB_SpMV_4_##w, esb_mv<T, I, 4>),                                              \
      NUQ_KERNEL(nuq_sparse_##p##_xESB_SpMV_8_##w, esb_mv<T, I, 8>),                                          \
      NUQ_KERNEL(nuq_sparse_##p##_xESB_SpMV_##w, static_cast<family::handle::esb_mv_any<T, I>*>(esb_mv_any)), \
      NUQ_KERNEL(nuq_sparse_##p##_ESB_SpDOTMV_4_##w, esb_dotmv<T, I, 4>),                                     \
      NUQ_KERNEL(nuq_sparse_##p##_ESB_SpDOTMV_8_##w, esb_dotmv<T, I, 8>),                                     \
      NUQ_KERNEL(nuq_sparse_##p##_ESB_SpDOTMV_##w, esb_dotmv_any<T, I>),                                      \
      NUQ_KERNEL(nuq_sparse_##p##_dia_mv_ker_##w, static_cast<family::handle::dia_mv<T, I>*>(dia_mv)),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_SLICED_PRODUCTS)};

}  // namespace
}  // namespace nuq
