// Products with rows in slices, which vector registers take side by side: padded rows (ESB), or diagonals (DIA).

#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/in_registers/eight_sums.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "sparse_blas/slices.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/optimize/filler.hpp"

namespace nuq {
namespace {

using sparse::update;

// Padded rows. Each slice can add itself to the sums of its rows, if it has 8, and tell the sum of one row without the places
// that no entry fills.
template <class T, class I>
struct padded_slices {
  // `starts` counts places, so a slice of 8 rows padded to 3 entries takes 24. Places r, r +
  // height, r + 2 * height and so on belong to row r.
  const T* values;
  const I *columns, *starts;
  index_t height;

  struct slice {
    const T* values;
    const I* columns;
    index_t length, height;

    // Needs a height of 8 and a length that is a multiple of 8. Two sets of sums take turns, and
    // the caller has to join them. With a length of 24, the loop takes places 0 to 15 and the line
    // after it 16 to 23. Fillers are multiplied too, so an infinite x there can spoil a sum that
    // `exact` gets right.
    NUQ_INLINE_IN_CLONES void add_to(eight_sums<T>& sums, const T* x) const {
      index_t place = 0;
      for (; place + 16 <= length; place += 16) {
        sums.template add<0>(values + place, x, columns + place);
        sums.template add<1>(values + place + 8, x, columns + place + 8);
      }
      if (place < length) sums.template add<0>(values + place, x, columns + place);
    }
    T exact(index_t row, const T* x) const {
      T sum{};
      // The value is tested before x is read, so the column that stands at a filler has no effect
      // here.
      for (index_t place = row; place < length; place += height)
        if (!is_filler(values[place])) sum += times(values[place], x[columns[place]]);
      return sum;
    }
  };
  NUQ_INLINE_IN_CLONES slice operator[](index_t i) const {
    // Measured from starts[0], so `values` and `columns` have to point to the first slice of
    // `starts`, and the base of the starts cancels out.
    const index_t from = starts[i] - starts[0];
    return {values + from, columns + from, starts[i + 1] - starts[i], height};
  }
};

// Diagonals, sorted in each slice. They meet neighbouring elements of x, except where they leave the matrix.
template <class T, class I>
struct diagonal_slices {
  const T* values;
  // An offset is the column that the slice's first row meets, so row r meets offsets[d] + r. It is
  // negative for a diagonal that enters the matrix further down in the slice.
  const I *offsets, *starts;
  index_t columns;

  struct slice {
    const T* values;
    const I* offsets;
    index_t count, columns;

    // Copies what exists of x into a buffer of zeros, since a load of 8 elements would read
    // outside x. With an offset of -3, rows 0 to 2 keep their zeros and rows 3 to 7 get x[0] to
    // x[4].
    NUQ_INLINE_IN_CLONES void add_clipped_to(eight_sums<T>& sums, index_t d, const T* x) const {
      constexpr int parts = eight_sums<T>::parts;
      real_of<T> met[8 * parts] = {};
      for (index_t row = 0; row < 8; ++row)
        if (const index_t column = offsets[d] + row; column >= 0 && column < columns)
          __builtin_memcpy(met + row * parts, x + column, sizeof(T));
      sums.template add<0>(values + 8 * d, reinterpret_cast<const T*>(met));
    }
    NUQ_INLINE_IN_CLONES void add_to(eight_sums<T>& sums, const T* x) const {
      // As offsets ascend, diagonals that stick out stand at the two ends, and `d` and `inside`
      // close in on those that can be read directly. With 20 columns, an offset of 12 still meets
      // x[12] to x[19], while 13 is clipped. With fewer than 8 columns all are clipped, and d <
      // inside keeps one from being added twice.
      index_t d = 0, inside = count;
      while (d < inside && offsets[d] < 0) add_clipped_to(sums, d++, x);
      while (inside > d && offsets[inside - 1] > columns - 8) add_clipped_to(sums, --inside, x);
      for (; d + 2 <= inside; d += 2) {
        sums.template add<0>(values + 8 * d, x + offsets[d]);
        sums.template add<1>(values + 8 * d + 8, x + offsets[d + 1]);
      }
      if (d < inside) sums.template add<0>(values + 8 * d, x + offsets[d]);
    }
    T exact(index_t row, const T* x) const {
      T sum{};
      // Outside the matrix, offsets[d] + row is no element of x, so the filler test has to come
      // first.
      for (index_t d = 0; d < count; ++d)
        if (!is_filler(values[8 * d + row])) sum += times(values[8 * d + row], x[offsets[d] + row]);
      return sum;
    }
  };
  NUQ_INLINE_IN_CLONES slice operator[](index_t i) const {
    const index_t from = starts[i] - starts[0];
    return {values + 8 * from, offsets + from, starts[i + 1] - starts[i], columns};
  }
};

// Slices of 8 rows from `first` on, up to one with a sum that isn't finite. Returns that, or `last`.
template <class Slices, class T>
NUQ_INLINE_IN_CLONES index_t multiply_finite(const Slices& a, index_t first, index_t last, const T* x, T* y,
                                             sparse::factors<T> by) {
  for (index_t i = first; i < last; ++i) {
    eight_sums<T> sums{};
    a[i].add_to(sums, x);
    sums.join();
    // Tested after the join and before the write: the returned slice still has its old y, which
    // the way row by row needs for beta.
    if (!sums.are_numbers()) [[unlikely]]
      return i;
    sums.write(y + 8 * i, by);
  }
  return last;
}
#define NUQ_CLONES(p, T, w, I)                                                                                                \
  NUQ_PROCESSOR_CLONES index_t multiply_slices(const padded_slices<T, I>& a, index_t first, index_t last, const T* x, T* y,   \
                                               const sparse::factors<T>& by) {                                                \
    return multiply_finite(a, first, last, x, y, by);                                                                         \
  }                                                                                                                           \
  NUQ_PROCESSOR_CLONES index_t multiply_slices(const diagonal_slices<T, I>& a, index_t first, index_t last, const T* x, T* y, \
                                               const sparse::factors<T>& by) {                                                \
    return multiply_finite(a, first, last, x, y, by);                                                                         \
  }
NUQ_SPARSE_EACH_TYPE(NUQ_CLONES)

template <class Slices, class T>
void multiply_rows(const Slices& a, index_t slice, index_t height, index_t rows, const T* x, T* y, T alpha, T beta) {
  for (index_t row = 0; row < rows; ++row) update(y[slice * height + row], beta, times(alpha, a[slice].exact(row, x)));
}

// Row by row where slices have another height or fewer rows, or a sum isn't finite. `rest`: the rows of the last slice if it
// may have fewer, otherwise 0.
template <class Slices, class T>
void multiply(const Slices& a, index_t height, index_t slices, index_t rest, const T* x, T* y, T alpha, T beta) {
  const index_t whole = slices - (rest ? 1 : 0);
  // The quick way stops at a slice, the slow way takes that one, and the loop goes on behind it.
  // With 5 slices, a rest of 3 and a sum in slice 2 that isn't finite, slices 0 and 1 are written,
  // 2 goes row by row, 3 is written, and 4 is left with its 3 rows.
  for (index_t i = 0; i < slices; ++i) {
    if (height == 8) i = multiply_slices(a, i, whole, x, y, sparse::factors<T>{alpha, beta});
    if (i < slices) multiply_rows(a, i, height, i < whole ? height : rest, x, y, alpha, beta);
  }
}

// `slabs` counts full slices, so a rest is one slice more: 20 rows are 2 slabs and a rest of 4.
template <class T, class I>
void dia_mv(I slabs, I rest, I columns, const I* starts, const I* offsets, const T* values, const T* x, T* y, T alpha, T beta) {
  multiply(diagonal_slices<T, I>{values, offsets, starts, columns}, 8, slabs + (rest ? 1 : 0), rest, x, y, alpha, beta);
}

template <class T, class I>
void esb_mv_any(I height, I first, I last, I rest, I, const T* values, const I* columns, const I* starts, const I*, const T* x,
                T* y, I, T alpha, T beta) {
  // The arrays and y begin with slice `first`, whereas x is whole, so here the two bounds just
  // give a count.
  const index_t slices = last - first;
  const auto multiply_some = [&](const some_lines<I>& some) {
    // padded_slices measures from the first start of the piece, so values and columns have to move
    // by the same distance. Without slices, no start is read.
    const index_t from = some.lines.start, position = slices > 0 ? some.starts[from] - starts[0] : 0;
    // beta belongs to the piece that begins a line; later ones add to what is in y by then, hence
    // the 1.
    multiply(padded_slices<T, I>{values + position, columns + position, some.starts + from, height}, height, some.lines.length,
             some.lines.end() == slices ? rest : 0, x, y + from * height, alpha, some.begins ? beta : T{1});
  };
  cut_long_lines(some_lines<I>{starts, starts + 1, {0, slices}}, multiply_some, height);
}
template <class T, class I, int height>
void esb_mv(I first, I last, I rest, I slices, const T* values, const I* columns, const I* starts, const I* ends, const T* x,
            T* y, I zero, T alpha, T beta) {
  esb_mv_any<T, I>(height, first, last, rest, slices, values, columns, starts, ends, x, y, zero, alpha, beta);
}

template <class T, class I>
void esb_dotmv_any(I height, I first, I last, I rest, I slices, const T* values, const I* columns, const I* starts,
                   const I* ends, const T* x, T* y, T* dot, I zero, T alpha, T beta) {
  constexpr I at_a_time = 32;  // so that y is still at hand
  for (I slice = first; slice < last; slice += at_a_time) {
    const I end = std::min<I>(slice + at_a_time, last), own_rest = end == last ? rest : I{0};
    // x takes the row's number in the whole matrix, y the one within this call. With `first` at 10
    // and a height of 8, the first round pairs x[80] with y[0].
    const index_t done = slice - first, from = starts[done] - starts[0], row = index_t{slice} * height;
    T* const own = y + done * height;
    esb_mv_any<T, I>(height, slice, end, own_rest, slices, values + from, columns + from, starts + done, ends + done, x, own,
                     zero, alpha, beta);
    // Rows that the last slice lacks are left out: 3 slices of 8 with a rest of 5 give 24 - 3 =
    // 21. The sum uses the new y and is added to *dot, so the caller has to set that beforehand.
    const index_t rows = index_t{end - slice} * height - (own_rest ? height - own_rest : 0);
    T sum{};
    for (index_t i = 0; i < rows; ++i) sum += times(conjugate(x[row + i]), own[i]);
    *dot += sum;
  }
}
template <class T, class I, int height>
void esb_dotmv(I first, I last, I rest, I slices, const T* values, const I* columns, const I* starts, const I* ends, const T* x,
               T* y, T* dot, I zero, T alpha, T beta) {
  esb_dotmv_any<T, I>(height, first, last, rest, slices, values, columns, starts, ends, x, y, dot, zero, alpha, beta);
}

// Kernels with 4 or 8 in their name have the height built in; the other ESB ones take it as their
// first argument, so the signatures differ.
#define NUQ_SLICED_PRODUCTS(p, T, w, I)                                   \
  NUQ_KERNEL(nuq_sparse_##p##_xESB_SpMV_4_##w, esb_mv<T, I, 4>),          \
      NUQ_KERNEL(nuq_sparse_##p##_xESB_SpMV_8_##w, esb_mv<T, I, 8>),      \
      NUQ_KERNEL(nuq_sparse_##p##_xESB_SpMV_##w, esb_mv_any<T, I>),       \
      NUQ_KERNEL(nuq_sparse_##p##_ESB_SpDOTMV_4_##w, esb_dotmv<T, I, 4>), \
      NUQ_KERNEL(nuq_sparse_##p##_ESB_SpDOTMV_8_##w, esb_dotmv<T, I, 8>), \
      NUQ_KERNEL(nuq_sparse_##p##_ESB_SpDOTMV_##w, esb_dotmv_any<T, I>),  \
      NUQ_KERNEL(nuq_sparse_##p##_dia_mv_ker_##w, dia_mv<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_SLICED_PRODUCTS)};

}  // namespace
}  // namespace nuq
