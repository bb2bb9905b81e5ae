// Factorizations of many small matrices in the compact layout: each step works on one element of all matrices of a pack.

#include <algorithm>
#include <cmath>
#include <limits>

#include "blas/slices.hpp"
#include "lapack/kernels/stubs.hpp"
#include "platform/kernels/blas/compact/layout.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

using namespace compact;

enum class step { lu, inverse, cholesky, qr };

// The arguments of one call, in the same form for all four steps, so that `run` needs just one
// overload per number type. `count` is the number of matrices, not of packs.
template <class T>
struct batch {
  step kind;
  index_t m, n;
  operand<T> a;
  real_of<T>* extra;  // tau for QR; a column of one pack for the inverse
  int format;
  index_t count;
  scalar<T> one = scalar<T>(1);  // made here, since clones can't call what isn't inlined
};

// Without row exchanges. L's diagonal of ones isn't stored. The rows 2 1 and 4 5 become 2 1 and 2
// 3: the multiplier is 4 / 2, and 5 - 2 * 1 is left. A zero pivot doesn't stop the loop, since the
// other matrices of the pack go on; `failing_column` finds it afterwards.
template <class Lanes>
NUQ_INLINE_IN_CLONES void factor_lu(index_t m, index_t n, const view<Lanes>& a) {
  for (index_t k = 0; k < std::min(m, n); ++k) {
    for (index_t i = k + 1; i < m; ++i) a(i, k) = a(i, k) / a(k, k);
    for (index_t j = k + 1; j < n; ++j) {
      for (index_t i = k + 1; i < m; ++i) a(i, j).subtract_product(a(i, k), a(k, j));
    }
  }
}

// First U becomes its inverse, then column j of the whole loses what L's column j asks for.
template <class T, class Lanes>
NUQ_INLINE_IN_CLONES void invert(index_t n, const view<Lanes>& a, Lanes* column, const scalar<T>& unit) {
  const Lanes one = Lanes::all(unit);
  for (index_t j = 0; j < n; ++j) {
    // The diagonal comes first because the elements above it are multiplied by its reciprocal. For
    // U with rows 2 1 and 0 4, the diagonal becomes 0.5 and 0.25, and the element above is -(0.5 *
    // 1) * 0.25 = -0.125.
    a(j, j) = one / a(j, j);
    // Must ascend: row i reads column j of U from row i down, which has to be unchanged still.
    for (index_t i = 0; i < j; ++i) {
      Lanes sum{};
      for (index_t p = i; p < j; ++p) sum.subtract_product(a(i, p), a(p, j));
      a(i, j) = sum * a(j, j);
    }
  }
  // From right to left, since column j needs the finished columns behind it. The last column is
  // finished already, as L has only its 1 there.
  for (index_t j = n - 2; j >= 0; --j) {
    // L's column moves out because the inverse takes its place, starting from the zeros that U's
    // inverse has there. If L holds a 2 in the example above, the first column becomes 0.5 + 2 *
    // 0.125 = 0.75 and 0 - 2 * 0.25 = -0.5.
    for (index_t i = j + 1; i < n; ++i) column[i] = a(i, j), a(i, j) = Lanes{};
    for (index_t p = j + 1; p < n; ++p) {
      for (index_t i = 0; i < n; ++i) a(i, j).subtract_product(a(i, p), column[p]);
    }
  }
}

// Of the real parts; the others are 0.
template <class T, int width>
NUQ_INLINE_IN_CLONES lanes<T, width> root(const lanes<T, width>& x) {
  lanes<T, width> result{};
  // A negative pivot gives NaN here, which `failing_column` recognizes later.
  for (int l = 0; l < width; ++l) result.re[l] = std::sqrt(x.re[l]);
  return result;
}

// L L^H. An upper triangle read by rows is the L of the conjugate matrix.
template <class T, int width>
NUQ_INLINE_IN_CLONES void factor_cholesky(index_t n, const view<lanes<T, width>>& a) {
  // Each column first loses its products with the columns before it, and i starts at the diagonal
  // because the elements below are divided by the root. Only the lower triangle is touched. The
  // lower elements 4, 2, 5 become 2, 1 and the root of 5 - 1, which is 2.
  for (index_t j = 0; j < n; ++j) {
    for (index_t i = j; i < n; ++i) {
      for (index_t p = 0; p < j; ++p) a(i, j).subtract_product(a(i, p), a(j, p).conjugated(-1));
      if (i == j) {
        a(j, j) = root(a(j, j));
      } else {
        a(i, j) = a(i, j) / a(j, j);
      }
    }
  }
}

template <class Lanes>
NUQ_INLINE_IN_CLONES void add_products(const view<Lanes>& a, index_t start, index_t end, index_t left, index_t right,
                                       Lanes& sum) {
  for (index_t i = start; i < end; ++i) sum.add_product(a(i, left).conjugated(-1), a(i, right));
}
// Adds conjugate(a(i, left)) * a(i, right) for all rows, in slices.
template <class Lanes>
NUQ_INLINE_IN_CLONES Lanes plus_dot(Lanes sum, const view<Lanes>& a, range rows, index_t left, index_t right) {
  // The first slice goes straight onto `sum`, the later ones start from zero and are added whole,
  // which limits how rounding errors pile up in long columns. Without rows `sum` comes back
  // unchanged.
  const index_t first_end = std::min(rows.start + terms_a_slice, rows.end());
  add_products(a, rows.start, first_end, left, right, sum);
  for (index_t start = first_end; start < rows.end(); start += terms_a_slice) {
    Lanes slice{};
    add_products(a, start, std::min(start + terms_a_slice, rows.end()), left, right, slice);
    sum += slice;
  }
  return sum;
}

// For columns whose squares are too large or too small for numbers, a power of 2 that brings them back. 1 for all others.
template <class T, int width>
NUQ_INLINE_IN_CLONES lanes<T, width> rescaling(const lanes<T, width>& squares) {
  using R = real_of<T>;
  constexpr bool is_double = sizeof(R) == sizeof(double);
  constexpr R smallest = static_cast<R>(is_double ? 0x1p-960 : 0x1p-100), largest = std::numeric_limits<R>::max();
  constexpr R enlarging = static_cast<R>(is_double ? 0x1p700 : 0x1p90), reducing = 1 / enlarging;
  lanes<T, width> factors{};
  for (int l = 0; l < width; ++l) {
    // Infinity and NaN both fail the second comparison and get the reducing factor. A double
    // column of size 2^-500 has squares near 2^-1000; multiplied by 2^700 it has size 2^200, whose
    // squares are ordinary numbers. Columns of zeros are enlarged too, and stay zero.
    factors.re[l] = squares.re[l] < smallest ? enlarging : squares.re[l] <= largest ? 1 : reducing;
  }
  return factors;
}

template <class T, int width>
NUQ_INLINE_IN_CLONES bool are_ones(const lanes<T, width>& factors) {
  bool result = true;
  for (int l = 0; l < width; ++l) result = result && factors.re[l] == 1;
  return result;
}

// Reflectors I - tau v v^H whose v begins with 1. They are the same for a column and its multiples.
template <class T, int width>
NUQ_INLINE_IN_CLONES void factor_qr(index_t m, index_t n, const view<lanes<T, width>>& a, lanes<T, width>* tau,
                                    const scalar<T>& unit) {
  using element = lanes<T, width>;
  using vector = typename element::vector;
  const element one = element::all(unit);
  for (index_t k = 0; k < std::min(m, n); ++k) {
    const range rest{k + 1, m - k - 1};
    element alpha = a(k, k), below = plus_dot(element{}, a, rest, k, k), beta{}, size = below;
    size.add_product(alpha, alpha.conjugated(-1));
    const element scale = rescaling(size);
    // One matrix in need makes the whole pack take this path; the others are multiplied by 1. The
    // sums have to be formed again because the old ones have overflowed or lost their digits.
    if (!are_ones(scale)) {
      for (index_t i = k; i < m; ++i) a(i, k) = a(i, k) * scale;
      alpha = a(k, k), below = plus_dot(element{}, a, rest, k, k), size = below;
      size.add_product(alpha, alpha.conjugated(-1));
    }
    element outside_line = below;  // what keeps a column from being real and done
    if constexpr (is_complex<T>) outside_line.re += alpha.im * alpha.im;
    const element norm = root(size);
    // The sign opposite to alpha's keeps the difference below from cancelling. For the column 3, 4
    // the norm is 5, beta is -5 and the difference 8, so v is 1, 0.5 and tau is 8 / 5 = 1.6.
    beta.re = alpha.re < 0 ? norm.re : -norm.re;
    // A choice for each matrix, since the pack can't branch for one of them. Done columns divide
    // by 1 instead of by a norm that may be 0.
    const auto is_done = outside_line.re == 0;
    beta.re = is_done ? one.re : beta.re;
    element difference = alpha;
    difference.re -= beta.re;
    // Columns that are done get a factor of 1 and no reflection.
    difference.re = is_done ? one.re : difference.re;
    // tau = (beta - alpha) / beta, formed as 0 - difference. It is set to 0 for done columns,
    // which makes their reflection the identity.
    element own{};
    own.subtract_product(difference, one);
    own = own / beta;
    own.re = is_done ? vector{} : own.re;
    if constexpr (is_complex<T>) own.im = is_done ? vector{} : own.im;
    tau[k] = own;
    // Only the diagonal is scaled back: v consists of ratios, and tau is one too, so the scale has
    // dropped out of both.
    beta.re = (is_done ? alpha.re : beta.re) / scale.re;
    a(k, k) = beta;
    // The leading 1 of v isn't stored, as R's diagonal element has its place.
    for (index_t i = k + 1; i < m; ++i) a(i, k) = a(i, k) / difference;
    for (index_t j = k + 1; j < n; ++j) {
      // The sum starts from a(k, j) because v begins with 1. With v and tau as above, a next
      // column 1, 2 gives (1 + 0.5 * 2) * 1.6 = 3.2 and becomes 1 - 3.2 = -2.2 and 2 - 0.5 * 3.2 =
      // 0.4.
      const element product = plus_dot(a(k, j), a, rest, k, j) * own.conjugated(-1);
      a(k, j).subtract_product(product, one);
      for (index_t i = k + 1; i < m; ++i) a(i, j).subtract_product(a(i, k), product);
    }
  }
}

// The first column, from 1 on, whose pivot doesn't serve, in the first matrix that has one.
template <class T, int width>
NUQ_INLINE_IN_CLONES index_t failing_column(const batch<T>& b, const view<lanes<T, width>>& a, index_t matrices) {
  if (b.kind == step::qr) return 0;
  // The matrices are the outer loop: an earlier matrix decides even if a later one fails in a
  // lower column. `matrices` leaves out the unused places of the last pack.
  for (index_t l = 0; l < matrices; ++l) {
    for (index_t k = 0; k < std::min(b.m, b.n); ++k) {
      const real_of<T> re = a(k, k).re[l];
      // Written as a negation so that NaN fails as well. For LU and the inverse only an exact zero
      // fails, and a complex pivot must have both parts zero.
      bool fails = b.kind == step::cholesky ? !(re > 0) : re == 0;
      if constexpr (is_complex<T>) fails = fails && (b.kind == step::cholesky || a(k, k).im[l] == 0);
      if (fails) return k + 1;
    }
  }
  return 0;
}

template <class T>
NUQ_INLINE_IN_CLONES index_t run_all(const batch<T>& b) {
  index_t info = 0;
  with_pack_width<T>(b.format, [&](auto width) __attribute__((always_inline)) {
    constexpr int count = width.value;
    using element = lanes<T, count>;
    // QR keeps min(m, n) elements of tau for each pack, one for each matrix in it. The inverse
    // reuses the same column for every pack.
    element* const extra = reinterpret_cast<element*>(b.extra);
    // Ten matrices in packs of 4 make three packs, the last with two matrices. The steps still
    // work on that whole pack, so its memory must be there in full.
    for (index_t pack = 0; pack * count < b.count; ++pack) {
      const view<element> a = view_of<element>(b.a, pack);
      const index_t matrices = std::min<index_t>(b.count - pack * count, count);
      // The inverse overwrites the pivots, so they are checked before it; the factorizations only
      // produce them, so they are checked after. The first failure is kept, and the remaining
      // packs are still worked on.
      if (b.kind == step::inverse && info == 0) info = failing_column<T, count>(b, a, matrices);
      if (b.kind == step::lu) factor_lu(b.m, b.n, a);
      if (b.kind == step::inverse) invert(b.n, a, extra, b.one);
      if (b.kind == step::cholesky) factor_cholesky<T, count>(b.n, a);
      if (b.kind == step::qr) factor_qr<T, count>(b.m, b.n, a, extra + pack * std::min(b.m, b.n), b.one);
      if (b.kind != step::inverse && info == 0) info = failing_column<T, count>(b, a, matrices);
    }
  });
  return info;
}

// One clone set for each number type. The steps are inlined into it, so that they are compiled for
// the same processor.
#define K(name, T, family) \
  NUQ_PROCESSOR_CLONES index_t run(const batch<T>& b) { return run_all(b); }
NUQ_SDCZ(, , )
#undef K

// The number of the first wrong argument, negative. The arguments behind `lda` have their own places in each routine.
index_t wrong_shape(int layout, index_t m, index_t n, index_t lda, int first_size, int lda_place) {
  // With `first_size` 2 and `lda_place` 5, a negative m gives -2, a negative n -3 and a short lda
  // -5. Square routines pass n twice, and the first test answers for it.
  if (layout != row_major && layout != column_major) return -1;
  if (m < 0) return -first_size;
  if (n < 0) return -(lda_place - 2);
  return lda < std::max<index_t>(layout == column_major ? m : n, 1) ? -lda_place : 0;
}
// The count follows the format directly: place 7 gives -7 or -8.
index_t wrong_batch(int format, index_t count, int format_place) {
  if (!is_format(format)) return -format_place;
  return count < 0 ? -format_place - 1 : 0;
}

using family::codes;
using family::ints;

template <class T>
void getrfnp(codes layout, ints m, ints n, real_of<T>* a, ints lda, index_t* info, codes format, ints count) {
  *info = wrong_shape(*layout, *m, *n, *lda, 2, 5);
  if (*info == 0) *info = wrong_batch(*format, *count, 7);
  if (*info == 0) *info = run(batch<T>{step::lu, *m, *n, {*layout, a, *lda, *m, *n}, nullptr, *format, *count});
}

template <class T>
void potrf(codes layout, codes uplo, ints n, real_of<T>* a, ints lda, index_t* info, codes format, ints count) {
  *info = wrong_shape(*layout, *n, *n, *lda, 3, 5);
  // `uplo` is the second argument, so its error replaces those of later ones, but not that of the
  // layout.
  if (*info != -1 && *uplo != compact::upper && *uplo != lower) *info = -2;
  if (*info == 0) *info = wrong_batch(*format, *count, 7);
  if (*info != 0) return;
  operand<T> triangle(*layout, a, *lda, *n, *n);
  // After this the Cholesky step finds a lower triangle in either case.
  if (*uplo == compact::upper) triangle.transpose();
  *info = run(batch<T>{step::cholesky, *n, *n, triangle, nullptr, *format, *count});
}

// Expects in `a` what `getrfnp` leaves: both factors in one matrix, without row exchanges.
template <class T>
void getrinp(codes layout, ints n, real_of<T>* a, ints lda, real_of<T>* work, ints lwork, index_t* info, codes format,
             ints count) {
  *info = wrong_shape(*layout, *n, *n, *lda, 2, 4);
  if (*info == 0) *info = wrong_batch(*format, *count, 8);
  if (*info != 0) return;
  // Counted in real numbers: n = 4 in packs of 4 complex matrices needs 4 * 4 * 2 = 32. An lwork
  // of -1 only asks for this number and leaves `a` alone.
  const index_t needed = std::max<index_t>(*n * pack_width<T>(*format) * (is_complex<T> ? 2 : 1), 1);
  if (*lwork == -1) {
    *work = static_cast<real_of<T>>(needed);
  } else if (*lwork < needed) {
    *info = -6;
  } else {
    *info = run(batch<T>{step::inverse, *n, *n, {*layout, a, *lda, *n, *n}, work, *format, *count});
  }
}

// The reflections are applied in place, so `work` is written only to answer an lwork of -1. `tau`
// needs room for whole packs, even if the last one is partly filled.
template <class T>
void geqrf(codes layout, ints m, ints n, real_of<T>* a, ints lda, real_of<T>* tau, real_of<T>* work, ints lwork, index_t* info,
           codes format, ints count) {
  *info = wrong_shape(*layout, *m, *n, *lda, 2, 5);
  if (*info == 0) *info = wrong_batch(*format, *count, 10);
  if (*info != 0) return;
  if (*lwork == -1) {
    *work = 1;
  } else {
    *info = run(batch<T>{step::qr, *m, *n, {*layout, a, *lda, *m, *n}, tau, *format, *count});
  }
}

#define K(name, T, family)                                              \
  NUQ_KERNEL(nuq_lapack_ps_##name##getrfnp_compact_ps, getrfnp<T>),     \
      NUQ_KERNEL(nuq_lapack_ps_##name##potrf_compact_ps, potrf<T>),     \
      NUQ_KERNEL(nuq_lapack_ps_##name##getrinp_compact_ps, getrinp<T>), \
      NUQ_KERNEL(nuq_lapack_ps_##name##geqrf_compact_ps, geqrf<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
