// Scaled sums of two matrices, either of them as it is or transposed.

#include "small_domains/kernels/transposition.hpp"

#include "blas/times.hpp"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/small_domains/shape.hpp"
#include "platform/kernels/vectors.hpp"

namespace nuq {

// The sum may stand where one of the matrices did.
template <class R>
NUQ_INLINE_IN_CLONES void add_columns(index_t rows, index_t columns, R alpha, const R* a, index_t lda, R beta, const R* b,
                                      index_t ldb, R* c, index_t ldc) {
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
  const R re = alpha.real(), im = alpha.imag(), b_re = beta.real(), b_im = beta.imag();
  for (index_t j = 0; j < columns; ++j) {
    const R *const x = reinterpret_cast<const R*>(a + j * lda), *const y = reinterpret_cast<const R*>(b + j * ldb);
    R* const sum = reinterpret_cast<R*>(c + j * ldc);
#pragma omp simd
    for (index_t i = 0; i < 2 * rows; i += 2) {
      // All four parts are read before the first store. Where c is a or b, sum[i] overwrites a
      // real part that sum[i + 1] still needs. With alpha = i and beta = 0, x = 3 + 4i gives -4 +
      // 3i.
      const R x_re = x[i], x_im = x[i + 1], y_re = y[i], y_im = y[i + 1];
      sum[i] = (re * x_re - im * x_im) + (b_re * y_re - b_im * y_im);
      sum[i + 1] = (re * x_im + im * x_re) + (b_re * y_im + b_im * y_re);
    }
  }
}

// One source with its factor. Callers give positions in the sum, and the operand finds the
// mirrored place itself if it is transposed.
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
  NUQ_INLINE_IN_CLONES void load_square(index_t i, index_t j, vectors::vec<R>* columns) const {
    // The square at (i, j) of the sum comes from (j, i) of a transposed source. A full register is
    // read from each column, so the whole square must lie within the matrix.
    const R* const first = is_transposed ? at + j + i * ld : at + i + j * ld;
    for (index_t k = 0; k < vectors::width<R>; ++k) columns[k] = factor * vectors::load(first + k * ld);
    if (is_transposed) vectors::transpose<R>(columns);
  }
};

template <class R>
NUQ_INLINE_IN_CLONES void add_in_squares(index_t rows, index_t columns, operand<R> a, operand<R> b, R* c, index_t ldc) {
  constexpr index_t width = vectors::width<R>;
  // Rounded down to full squares: with a width of 4, 10 rows give 8, and 3 rows give none.
  const index_t whole_rows = rows / width * width, whole_columns = columns / width * width;
  for (index_t j = 0; j < whole_columns; j += width) {
    for (index_t i = 0; i < whole_rows; i += width) {
      vectors::vec<R> x[width], y[width];
      // Both squares are in registers before anything is stored, so c may be an operand that isn't
      // transposed. A transposed one would lose elements that a later square still reads.
      a.load_square(i, j, x);
      b.load_square(i, j, y);
      for (index_t k = 0; k < width; ++k) vectors::store(c + i + (j + k) * ldc, x[k] + y[k]);
    }
  }
  // What the squares left: the rows below them, then full columns to their right. For 10 by 6 and
  // a width of 4, columns 0 to 3 add rows 8 and 9, columns 4 and 5 all ten.
  for (index_t j = 0; j < columns; ++j) {
    for (index_t i = j < whole_columns ? whole_rows : 0; i < rows; ++i) c[i + j * ldc] = a.element(i, j) + b.element(i, j);
  }
}

#define K(name, T, family)                                                                                           \
  NUQ_PROCESSOR_CLONES void add(index_t rows, index_t columns, T alpha, const T* a, index_t lda, T beta, const T* b, \
                                index_t ldb, T* c, index_t ldc) {                                                    \
    add_columns(rows, columns, alpha, a, lda, beta, b, ldb, c, ldc);                                                 \
  }
NUQ_SDCZ(, , )
#undef K
#define K(name, R, family)                                                                                                    \
  NUQ_PROCESSOR_CLONES void add(index_t rows, index_t columns, const operand<R>& a, const operand<R>& b, R* c, index_t ldc) { \
    add_in_squares(rows, columns, a, b, c, ldc);                                                                              \
  }
NUQ_SD(, , )
#undef K

namespace {

// c := alpha op(a) + beta op(b); rows and columns are those of c, which may be a or b where these aren't transposed.
template <class T>
void omatadd(int order, int transa, int transb, index_t rows, index_t columns, T alpha, const T* a, index_t lda, T beta,
             const T* b, index_t ldb, T* c, index_t ldc, int, int, int) {
  // The sizes are those of c for all three, so only the flags of `first` and `second` count.
  // Stored by rows, a sum of 3 by 5 is handled as 5 rows and 3 columns.
  const shape target(order, 'N', rows, columns), first(order, transa, rows, columns), second(order, transb, rows, columns);
  if (rows <= 0 || columns <= 0) return;
  // Conjugation changes nothing in real numbers, so R counts as N for them.
  const auto is_plain = [](const shape& s) { return !s.is_transposed() && !(is_complex<T> && s.is_conjugated()); };
  if (is_plain(first) && is_plain(second)) return add(target.rows, target.columns, alpha, a, lda, beta, b, ldb, c, ldc);
  if constexpr (!is_complex<T>) {
    add(target.rows, target.columns, operand<T>{alpha, a, lda, first.is_transposed()},
        operand<T>{beta, b, ldb, second.is_transposed()}, c, ldc);
  } else {
    const auto elements = [](const shape& s, T factor, const T* x, index_t ld) {
      // Steps in the source for one row down and one column right in the sum. Transposed with ld =
      // 10, element (2, 3) is read at 2 * 10 + 3 = 23.
      const index_t down = s.is_transposed() ? ld : 1, right = s.is_transposed() ? 1 : ld;
      return [=, is_conjugated = s.is_conjugated()](index_t i, index_t j) {
        const T value = x[i * down + j * right];
        // The element is conjugated before the multiplication; the factor itself never is.
        return times(factor, is_conjugated ? conjugate(value) : value);
      };
    };
    const auto of_a = elements(first, alpha, a, lda), of_b = elements(second, beta, b, ldb);
    for (index_t j = 0; j < target.columns; ++j)
      for (index_t i = 0; i < target.rows; ++i) c[i + j * ldc] = of_a(i, j) + of_b(i, j);
  }
}

// Its constructor does the work while the library is loaded. A name that is already in the table
// keeps its first function.
const kernel_rows kernels = {
    NUQ_KERNEL(nuq_trans_nuq_somatadd, omatadd<float>),
    NUQ_KERNEL(nuq_trans_nuq_domatadd, omatadd<double>),
    NUQ_KERNEL(nuq_trans_nuq_comatadd, omatadd<cfloat>),
    NUQ_KERNEL(nuq_trans_nuq_zomatadd, omatadd<cdouble>),
};

}  // namespace
}  // namespace nuq
