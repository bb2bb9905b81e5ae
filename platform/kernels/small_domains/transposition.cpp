// Scaled copies, transpositions and sums of matrices.

#include "small_domains/kernels/transposition.hpp"

#include <algorithm>

#include "platform/core/services.h"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/vectors.hpp"
#include "threading/work_array.hpp"

namespace nuq {

// The sum may stand where one of the matrices did.
template <class R>
NUQ_INLINE_IN_CLONES void add_columns(index_t rows, index_t columns, R alpha, const R* a, index_t lda, R beta, const R* b,
                                      index_t ldb, R* c, index_t ldc) {
  // Columns are taken one after the other and may be padded: only the first `rows` elements of
  // each are read or written, whatever lies between them and the next multiple of ld.
  for (index_t j = 0; j < columns; ++j) {
#pragma omp simd
    for (index_t i = 0; i < rows; ++i) c[i + j * ldc] = alpha * a[i + j * lda] + beta * b[i + j * ldb];
  }
}

// The same with complex numbers, whose parts the compiler makes vectors of only where they stand apart.
template <class R>
NUQ_INLINE_IN_CLONES void add_columns(index_t rows, index_t columns, std::complex<R> alpha, const std::complex<R>* a,
                                      index_t lda, std::complex<R> beta, const std::complex<R>* b, index_t ldb,
                                      std::complex<R>* c, index_t ldc) {
  // The factors are split once, outside the loops, so that the inner loop works on real numbers
  // only.
  const R re = alpha.real(), im = alpha.imag(), b_re = beta.real(), b_im = beta.imag();
  for (index_t j = 0; j < columns; ++j) {
    const R *const x = reinterpret_cast<const R*>(a + j * lda), *const y = reinterpret_cast<const R*>(b + j * ldb);
    R* const sum = reinterpret_cast<R*>(c + j * ldc);
#pragma omp simd
    // i counts real numbers, two to an element: element k has its parts at 2k and 2k + 1. The
    // parts are copied out before the stores, because sum may be x or y.
    for (index_t i = 0; i < 2 * rows; i += 2) {
      const R x_re = x[i], x_im = x[i + 1], y_re = y[i], y_im = y[i + 1];
      sum[i] = (re * x_re - im * x_im) + (b_re * y_re - b_im * y_im);
      sum[i + 1] = (re * x_im + im * x_re) + (b_re * y_im + b_im * y_re);
    }
  }
}

// A real matrix to be added, with its factor and direction. Both methods take positions in the
// sum, so add_in_squares needn't know which operand is transposed.
template <class R>
struct operand {
  R factor;
  const R* at;
  index_t ld;
  bool is_transposed;

  NUQ_INLINE_IN_CLONES R element(index_t i, index_t j) const {
    return factor * (is_transposed ? at[j + i * ld] : at[i + j * ld]);
  }
  // Columns of a square that fills registers.
  NUQ_INLINE_IN_CLONES void load_square(index_t i, index_t j, fft::vec<R>* columns) const {
    // For a transposed operand, this is the mirrored square's first element. Its columns are
    // loaded as they stand and turned in registers afterwards; the factor is the same for all
    // elements, so it can be applied before the turn.
    const R* const first = is_transposed ? at + j + i * ld : at + i + j * ld;
    for (index_t k = 0; k < fft::width<R>; ++k) columns[k] = factor * fft::load(first + k * ld);
    if (is_transposed) fft::transpose<R>(columns);
  }
};

// Full squares go through registers, the rest element by element. Sizes below the width are
// allowed: no square is formed then, and the last loops do all the work.
template <class R>
NUQ_INLINE_IN_CLONES void add_in_squares(index_t rows, index_t columns, operand<R> a, operand<R> b, R* c, index_t ldc) {
  constexpr index_t width = fft::width<R>;
  const index_t whole_rows = rows / width * width, whole_columns = columns / width * width;
  for (index_t j = 0; j < whole_columns; j += width) {
    for (index_t i = 0; i < whole_rows; i += width) {
      fft::vec<R> x[width], y[width];
      a.load_square(i, j, x);
      b.load_square(i, j, y);
      for (index_t k = 0; k < width; ++k) fft::store(c + i + (j + k) * ldc, x[k] + y[k]);
    }
  }
  // Columns that the squares covered start at whole_rows, the others at row 0, so each element is
  // computed once. With a width of 8 and 9 by 9 elements, columns 0 to 7 add row 8 and column 8
  // adds rows 0 to 8.
  for (index_t j = 0; j < columns; ++j) {
    for (index_t i = j < whole_columns ? whole_rows : 0; i < rows; ++i) c[i + j * ldc] = a.element(i, j) + b.element(i, j);
  }
}

// Squares that fill registers change places with their mirror images. convert(x) scales a vector of numbers, or one.
template <class T, class Convert>
NUQ_INLINE_IN_CLONES void transpose_in_place(index_t order, T* a, index_t ld, const Convert& convert) {
  using R = real_of<T>;
  // A complex number takes two lanes, so a register of 8 real numbers holds a tile of 4. Tiles are
  // square in elements, not in lanes.
  constexpr index_t parts = sizeof(T) / sizeof(R), tile = fft::width<R> / parts;
  // Loads a square, scales it and turns it in registers. Memory stays as it was until `store`,
  // which lets two squares be exchanged without a buffer.
  const auto turned = [&](const T* square, fft::vec<R>* columns) __attribute__((always_inline)) {
    for (index_t k = 0; k < tile; ++k) columns[k] = convert(fft::load(reinterpret_cast<const R*>(square + k * ld)));
    fft::transpose<R, parts>(columns);
  };
  const auto store = [&](const fft::vec<R>* columns, T* square) __attribute__((always_inline)) {
    for (index_t k = 0; k < tile; ++k) fft::store(reinterpret_cast<R*>(square + k * ld), columns[k]);
  };
  const index_t whole = order / tile * tile;
  for (index_t j = 0; j < whole; j += tile) {
    fft::vec<R> above[tile], below[tile];
    // Each pair of squares is visited once, from the one above the diagonal. Both must be loaded
    // before either is stored, as each goes to the other's place. With tiles of 4, j = 4 and i = 0
    // exchange rows 0 to 3 of columns 4 to 7 with rows 4 to 7 of columns 0 to 3.
    for (index_t i = 0; i < j; i += tile) {
      turned(a + i + j * ld, above);
      turned(a + j + i * ld, below);
      store(above, a + j + i * ld);
      store(below, a + i + j * ld);
    }
    // A square on the diagonal is its own mirror image and is turned where it stands. Within the
    // loop above it would be scaled twice.
    turned(a + j + j * ld, above);
    store(above, a + j + j * ld);
  }
  // The columns beyond the tiles, and with them the rows below. `column` runs down column j while
  // `row` runs along row j, and both reach the diagonal after j steps. That last element has no
  // partner and is only scaled. For order 10 and tiles of 4, this handles j = 8 and 9.
  for (index_t j = whole; j < order; ++j) {
    T *column = a + j * ld, *row = a + j;
#pragma clang loop vectorize(disable) unroll(disable)  // small matrices would take longer to find out that vectors don't fit
    for (index_t i = 0; i < j; ++i, ++column, row += ld) {
      const T above = *column;
      *column = convert(*row);
      *row = convert(above);
    }
    *column = convert(*column);
  }
}
template <class R>
NUQ_INLINE_IN_CLONES void transpose_in_place(index_t order, R alpha, bool, R* a, index_t ld) {
  // Real numbers have no conjugates, so the flag is dropped. The lambda is generic because it gets
  // registers from the tiles and single numbers from the rest.
  transpose_in_place(order, a, ld, [=](auto x) __attribute__((always_inline)) { return alpha * x; });
}

// Complex numbers as they stand in memory, or their conjugates, times a factor. One isn't multiplied by.
template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES fft::vec<R> times_pairs(std::complex<R> factor, bool conjugated, fft::vec<R> x,
                                             std::index_sequence<i...>) {
  // Even lanes hold real parts, odd lanes imaginary ones. `same` multiplies each part by the
  // factor's real part, `crossed` its neighbour by the imaginary part, and `sign` turns x into its
  // conjugate on the way. For factor 2 + i and x = 3 + 4i, conjugated, the lanes become 3 * 2 + 4
  // * 1 = 10 and 4 * -2 + 3 * 1 = -5.
  const R sign = conjugated ? R(-1) : R(1);
  const fft::vec<R> same = {(i % 2 == 0 ? factor.real() : sign * factor.real())...};
  const fft::vec<R> crossed = {(i % 2 == 0 ? -sign * factor.imag() : factor.imag())...};
  // i ^ 1 swaps the two lanes of each number. For a factor of one the crossed products would be
  // zeros, or NaN where a part is infinite; `same` still negates the imaginary parts of
  // conjugates.
  return factor == std::complex<R>(1) ? x * same : x * same + __builtin_shufflevector(x, x, (i ^ 1)...) * crossed;
}
template <class R>
NUQ_INLINE_IN_CLONES void transpose_in_place(index_t order, std::complex<R> alpha, bool conjugated, std::complex<R>* a,
                                             index_t ld) {
  constexpr auto lanes = std::make_index_sequence<fft::width<R>>();
  with_factor(alpha, conjugated, [=](auto convert) __attribute__((always_inline)) {
    transpose_in_place(order, a, ld, [=](auto x) __attribute__((always_inline)) {
      // Single numbers from the rows and columns beyond the tiles use the converter of
      // with_factor; registers need the version that knows about pairs.
      if constexpr (std::is_same_v<decltype(x), std::complex<R>>)
        return convert(x);
      else
        return times_pairs(alpha, conjugated, x, lanes);
    });
  });
}

// Real types alone get the `add` with operands, since load_square has one number to a lane.
// Complex sums with a transposed matrix are formed element by element in omatadd.
#define NUQ_REAL_MATRICES(R)                                                                                                  \
  NUQ_PROCESSOR_CLONES void add(index_t rows, index_t columns, R alpha, const R* a, index_t lda, R beta, const R* b,          \
                                index_t ldb, R* c, index_t ldc) {                                                             \
    add_columns(rows, columns, alpha, a, lda, beta, b, ldb, c, ldc);                                                          \
  }                                                                                                                           \
  NUQ_PROCESSOR_CLONES void add(index_t rows, index_t columns, const operand<R>& a, const operand<R>& b, R* c, index_t ldc) { \
    add_in_squares(rows, columns, a, b, c, ldc);                                                                              \
  }                                                                                                                           \
  NUQ_PROCESSOR_CLONES void transpose_square(index_t order, R alpha, bool, R* a, index_t ld) {                                \
    transpose_in_place(order, alpha, false, a, ld);                                                                           \
  }
NUQ_REAL_MATRICES(float)
NUQ_REAL_MATRICES(double)

#define K(name, T, family)                                                                                           \
  NUQ_PROCESSOR_CLONES void add(index_t rows, index_t columns, T alpha, const T* a, index_t lda, T beta, const T* b, \
                                index_t ldb, T* c, index_t ldc) {                                                    \
    add_columns(rows, columns, alpha, a, lda, beta, b, ldb, c, ldc);                                                 \
  }                                                                                                                  \
  NUQ_PROCESSOR_CLONES void transpose_square(index_t order, T alpha, bool conjugated, T* a, index_t ld) {            \
    transpose_in_place(order, alpha, conjugated, a, ld);                                                             \
  }
NUQ_CZ(, , )
#undef K

namespace {

// `rows` and `columns` are the source's. The letters: N, T, C (transposed and conjugated), R (conjugated).
struct shape {
  // Kept in upper case. A letter other than T, C and R acts as N in the methods below.
  char trans;
  index_t rows, columns;  // of the source, column by column

  shape(int order, int trans, index_t rows, index_t columns)
      : trans(upper(static_cast<char>(trans))), rows(rows), columns(columns) {
    // A matrix stored by rows is its transpose stored by columns, so swapping the sizes is enough,
    // and the letter stays valid. `this->` is needed: the bare names are the parameters.
    if (upper(static_cast<char>(order)) == 'R') std::swap(this->rows, this->columns);
  }
  bool is_transposed() const { return trans == 'T' || trans == 'C'; }
  bool is_conjugated() const { return trans == 'C' || trans == 'R'; }
  index_t target_rows() const { return is_transposed() ? columns : rows; }
  index_t target_columns() const { return is_transposed() ? rows : columns; }
};

template <class T>
void omatcopy(int order, int trans, index_t rows, index_t columns, T alpha, const T* a, index_t lda, T* b, index_t ldb, int,
              int) {
  const shape s(order, trans, rows, columns);
  if (rows <= 0 || columns <= 0) return;
  // The order is already settled in the shape; copy_matrix gets the size of the target. A source
  // of 2 by 3 stored by rows, with T, becomes 3 by 2 here and is written as 2 rows and 3 columns.
  copy_matrix(s.trans, s.target_rows(), s.target_columns(), alpha, a, lda, b, ldb);
}

// Element i of a dense source of `rows` by `columns` goes to the place of its mirror image: in cycles, without memory.
template <class T>
void transpose_in_cycles(index_t rows, index_t columns, T* a) {
  // Element r + c * rows belongs at c + r * columns, which is i * columns modulo `last`, as rows *
  // columns leaves 1. The last element would come out as 0, hence its own case. The product is
  // formed in 128 bits because it can exceed index_t.
  const index_t last = rows * columns - 1;
  const auto target = [=](index_t i) {
    return i == last ? last : static_cast<index_t>(static_cast<__int128>(i) * columns % last);
  };
  // The first and last elements stay where they are. A single element makes `last` zero, and the
  // loop then never divides by it.
  for (index_t start = 1; start < last; ++start) {
    // No marks are kept of what has moved, so each cycle is followed until it returns to `start`
    // or drops below it. Only its smallest index moves it. For 2 by 3, the cycle 1, 3, 4, 2 is
    // moved from 1, while 2, 3 and 4 are passed over.
    index_t i = target(start);
    while (i > start) i = target(i);
    if (i < start) continue;  // its cycle had a smaller start
    // `moving` carries the element that was just displaced to its own place. The last swap fills
    // a[start]. With 2 by 3, the elements 0 1 2 3 4 5 become 0 2 4 1 3 5.
    T moving = a[start];
    i = start;
    do {
      i = target(i);
      std::swap(moving, a[i]);
    } while (i != start);
  }
}

// Apart from the calls that need none of its memory: those take a few nanoseconds.
template <class T>
[[gnu::noinline]] void change_shape_in_place(const shape& s, T alpha, T* ab, index_t lda, index_t ldb) {
  const index_t m = s.rows, n = s.columns;
  // May come back empty. The matrix is then packed, turned and spread within its own memory, which
  // is slower but needs no other.
  const work_array<T> copy = make_work<T>(m * n);
  T* const dense = copy ? copy.get() : ab;
  // Packing in place relies on lda >= m and on ascending columns: with m = 2 and lda = 5, column 1
  // moves from 5 to 2, where column 0 no longer needs anything.
  for (index_t j = 0; j < n; ++j) std::copy_n(ab + j * lda, m, dense + j * m);  // towards the front, if anywhere
  if (copy) return copy_matrix(s.trans, s.target_rows(), s.target_columns(), alpha, dense, m, ab, ldb);

  // Needs the columns packed without gaps, so it comes after the packing and before the spreading.
  if (s.is_transposed()) transpose_in_cycles(m, n, ab);
  const index_t height = s.target_rows();
  with_factor(alpha, s.is_conjugated(), [=](auto convert) {
    // Backwards, because with ldb >= height no element moves towards the front. With height 2 and
    // ldb 5, column 1 goes from 2 to 5; forwards, wide matrices would overwrite columns not yet
    // read. Scaling happens in this pass, once for each element.
    for (index_t j = s.target_columns() - 1; j >= 0; --j)
      for (index_t i = height - 1; i >= 0; --i) ab[i + j * ldb] = convert(ab[i + j * height]);
  });
}

template <class T>
void imatcopy(int order, int trans, index_t rows, index_t columns, T alpha, T* ab, index_t lda, index_t ldb, int, int) {
  const shape s(order, trans, rows, columns);
  if (rows <= 0 || columns <= 0) return;
  // With equal leading dimensions and no transposition, elements keep their places and are only
  // scaled or conjugated.
  if (lda == ldb && !s.is_transposed()) return copy_matrix(s.trans, s.rows, s.columns, alpha, ab, lda, ab, ldb);
  // A square stays square in either order, so the sizes can be taken as they were given. Whatever
  // else changes its layout goes through change_shape_in_place.
  if (lda == ldb && rows == columns) return transpose_square(rows, alpha, s.is_conjugated(), ab, lda);
  change_shape_in_place(s, alpha, ab, lda, ldb);
}

// Elements within a line have strides too.
template <class T>
void omatcopy2_seq(int order, int trans, index_t rows, index_t columns, T alpha, const T* a, index_t lda, index_t inca, T* b,
                   index_t ldb, index_t incb) {
  const shape s(order, trans, rows, columns);
  if (inca == 1 && incb == 1) return copy_matrix(s.trans, s.target_rows(), s.target_columns(), alpha, a, lda, b, ldb);
  // Steps in B for one row and one column of A. Transposed, a row of A becomes a line of B: with
  // ldb = 10 and incb = 2, element (3, 1) goes to 3 * 10 + 1 * 2 = 32.
  const index_t down = s.is_transposed() ? ldb : incb, right = s.is_transposed() ? incb : ldb;
  with_factor(alpha, s.is_conjugated(), [=](auto convert) {
    for (index_t j = 0; j < s.columns; ++j)
      for (index_t i = 0; i < s.rows; ++i) b[i * down + j * right] = convert(a[i * inca + j * lda]);
  });
}
template <class T>
void omatcopy2(int order, int trans, index_t rows, index_t columns, T alpha, const T* a, index_t lda, index_t inca, T* b,
               index_t ldb, index_t incb, int, int) {
  omatcopy2_seq(order, trans, rows, columns, alpha, a, lda, inca, b, ldb, incb);
}

// c := alpha op(a) + beta op(b); rows and columns are those of c, which may be a or b where these aren't transposed.
template <class T>
void omatadd(int order, int transa, int transb, index_t rows, index_t columns, T alpha, const T* a, index_t lda, T beta,
             const T* b, index_t ldb, T* c, index_t ldc, int, int, int) {
  const shape target(order, 'N', rows, columns), first(order, transa, rows, columns), second(order, transb, rows, columns);
  // For real numbers R is the same as N, and such sums take the quick way too.
  const auto is_plain = [](const shape& s) { return !s.is_transposed() && !(is_complex<T> && s.is_conjugated()); };
  if (is_plain(first) && is_plain(second)) return add(target.rows, target.columns, alpha, a, lda, beta, b, ldb, c, ldc);
  if constexpr (!is_complex<T>) {
    // Below one register in either direction no square would fit, and the loops at the end serve
    // instead.
    if (std::min(rows, columns) >= fft::width<T>) {
      return add(target.rows, target.columns, operand<T>{alpha, a, lda, first.is_transposed()},
                 operand<T>{beta, b, ldb, second.is_transposed()}, c, ldc);
    }
  }
  const auto elements = [](const shape& s, T factor, const T* x, index_t ld) {
    const index_t down = s.is_transposed() ? ld : 1, right = s.is_transposed() ? 1 : ld;
    // The result holds copies of the pointer, the steps and the flag, so it doesn't refer to the
    // shape.
    return [=, is_conjugated = s.is_conjugated()](index_t i, index_t j) {
      const T value = x[i * down + j * right];
      return times(factor, is_conjugated ? conjugate(value) : value);
    };
  };
  const auto of_a = elements(first, alpha, a, lda), of_b = elements(second, beta, b, ldb);
  // One element at a time, for complex matrices of which at least one is transposed or conjugated
  // and for small real ones with a transposition.
  for (index_t j = 0; j < target.columns; ++j)
    for (index_t i = 0; i < target.rows; ++i) c[i + j * ldc] = of_a(i, j) + of_b(i, j);
}

// The letter is pasted into the stub's name and T picks the kernel. The signatures, unnamed
// integers included, must match the stubs or the rows don't compile.
#define NUQ_TRANSPOSITION(letter, T)                                                                                    \
  NUQ_KERNEL(nuq_trans_nuq_##letter##imatcopy, imatcopy<T>), NUQ_KERNEL(nuq_trans_nuq_##letter##omatcopy, omatcopy<T>), \
      NUQ_KERNEL(nuq_trans_nuq_##letter##omatcopy2, omatcopy2<T>),                                                      \
      NUQ_KERNEL(nuq_trans_nuq_##letter##omatcopy2_seq, omatcopy2_seq<T>),                                              \
      NUQ_KERNEL(nuq_trans_nuq_##letter##omatadd, omatadd<T>)

const kernel_rows kernels = {
    NUQ_TRANSPOSITION(s, float),
    NUQ_TRANSPOSITION(d, double),
    NUQ_TRANSPOSITION(c, cfloat),
    NUQ_TRANSPOSITION(z, cdouble),
};

}  // namespace
}  // namespace nuq
