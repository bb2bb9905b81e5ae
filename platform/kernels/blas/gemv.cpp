// Products of a matrix and a vector. Small ones are done here, since the unthreaded BLAS prepares itself for large ones.

#include <limits>

#include "blas/kernels/stubs.hpp"
#include "blas/slices.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/short_vectors.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

template <class T>
struct small_gemv {
  using R = real_of<T>;
  index_t rows, columns;
  two<R> alpha;
  const T* a;
  index_t lda;
  const T* x;
  index_t incx;
  two<R> beta;
  T* y;
  index_t incy;

  template <int count, class V>
  NUQ_INLINE_IN_CLONES static V times(const V& v, const two<R>& factor) {
    if constexpr (is_complex<T>)
      return v * factor.real + times_i<count>(v) * factor.imaginary;
    else
      return v * factor.real;
  }

  // y(first...) has `count` numbers, whose sums stay in registers.
  template <int count>
  NUQ_INLINE_IN_CLONES void multiply_rows(index_t first) const {
    using V = typename group<R, count>::type;
    V sums{}, imaginary{};  // by the imaginary parts of x
    const place<count> at{first};
    const T *from = a, *next = x;
#pragma clang loop unroll(disable)
    for (index_t j = 0; j < columns; ++j, from += lda, next += incx) {
      const V column = at.load(parts(from));
      const two<R> factor = parts_of_number(*next);
      sums += column * factor.real;
      if constexpr (is_complex<T>) imaginary += column * factor.imaginary;
    }
    if constexpr (is_complex<T>) sums += times_i<count>(imaginary);
    sums = times<count>(sums, alpha);
    // One isn't multiplied by: that would make NaN of the part beside an infinite one.
    if (beta.is(1))
      sums += at.load(parts(y));
    else if (!beta.is(0))
      sums += times<count>(at.load(parts(y)), beta);
    at.store(parts(y), sums);
  }
  // Half as many at a time when fewer are left.
  template <int count>
  NUQ_INLINE_IN_CLONES void multiply_rows_from(index_t first) const {
    const index_t all = rows * parts_of<T>;
    for (; first + count <= all; first += count) multiply_rows<count>(first);
    if constexpr (count > 1 && count > parts_of<T>) {
      if (first < all) multiply_rows_from<count / 2>(first);
    }
  }

  NUQ_INLINE_IN_CLONES static two<R> product(const two<R>& a, const two<R>& b) {
    if constexpr (is_complex<T>)
      return {a.real * b.real - a.imaginary * b.imaginary, a.real * b.imaginary + a.imaginary * b.real};
    else
      return {a.real * b.real, 0};
  }
  template <bool conjugated>
  NUQ_INLINE_IN_CLONES two<R> sum_of_column(index_t j) const {
    if constexpr (is_complex<T>)
      return short_dot<conjugated>(rows, a + j * lda, x);
    else
      return {short_dot(rows, a + j * lda, x), 0};
  }
  template <bool conjugated>
  NUQ_INLINE_IN_CLONES void multiply_columns() const {
    for (index_t j = 0; j < columns; ++j) {
      two<R> sum = product(alpha, sum_of_column<conjugated>(j));
      if (!beta.is(0)) {
        const two<R> old = parts_of_number(y[j * incy]), kept = beta.is(1) ? old : product(beta, old);
        sum.real += kept.real, sum.imaginary += kept.imaginary;
      }
      write(sum, y + j * incy);
    }
  }

  NUQ_INLINE_IN_CLONES void multiply(char trans) const {
    constexpr int most = 128 / sizeof(R);  // eight of the shortest registers, of which there are sixteen
    if (trans == 'N') return multiply_rows_from<most>(0);
    if (is_complex<T> && trans == 'C') return multiply_columns<true>();
    multiply_columns<false>();
  }
};

// Up to this order the unthreaded BLAS is slower.
template <class T>
constexpr index_t small_order(char trans) {
  if (is_complex<T>) return 64;
  return trans != 'N' ? 20 : sizeof(T) == sizeof(float) ? 24 : 64;
}

template <class T>
NUQ_INLINE_IN_CLONES bool multiply_small(const char* trans, const small_gemv<T>& p) {
  const char operation = upper(*trans);
  const index_t most = small_order<T>(operation);
  const bool is_small = p.rows > 0 && p.rows <= most && p.columns > 0 && p.columns <= most && p.lda >= p.rows;
  if (!is_small || p.alpha.is(0) || p.incx < 1 || p.incy < 1) return false;
  if (operation == 'N' ? p.incy != 1 : p.incx != 1 || (operation != 'T' && operation != 'C')) return false;
  p.multiply(operation);
  return true;
}

// The library adds the columns to y one after the other, a few together. Those of each slice get sums of their own. Wider types
// have digits enough.
template <class T>
constexpr index_t most_columns = sizeof(real_of<T>) == sizeof(float) ? 2 * terms_a_slice : std::numeric_limits<index_t>::max();

template <class T>
[[gnu::noinline]] void add_wide_product(const index_t* m, const index_t* n, const T* alpha, const T* a, const index_t* lda,
                                        const T* x, const index_t* incx, const T* beta, T* y, const index_t* incy) {
  constexpr index_t most_rows = 16 * 1024 / sizeof(T), unit = 1;
  static constexpr T zero = 0;
  for_each_block({0, *n}, most_columns<T>, false, [&](range slice) {
    const T *const columns = a + slice.start * *lda, *const factors = part_of(x, *n, slice, *incx);
    if (slice.start == 0) return reference::gemv("N", m, &slice.length, alpha, a, lda, factors, incx, beta, y, incy);
    for_each_block({0, *m}, most_rows, false, [&](range rows) {
      real_of<T> room[most_rows * parts_of<T>];  // not of T, whose constructor would be called
      T* const sums = reinterpret_cast<T*>(room);
      reference::gemv("N", &rows.length, &slice.length, alpha, columns + rows.start, lda, factors, incx, &zero, sums, &unit);
      T* const first = part_of(y, *m, {rows.start, 1}, *incy);
      for (index_t i = 0; i < rows.length; ++i) first[i * *incy] += sums[i];
    });
  });
}

// The scalars are copies: a caller's may stand in y, which complex products write in two steps.
#define K(name, T, family)                                                                                                \
  NUQ_PROCESSOR_CLONES void name##gemv(const char* trans, const index_t* m, const index_t* n, const T* alpha, const T* a, \
                                       const index_t* lda, const T* x, const index_t* incx, const T* beta, T* y,          \
                                       const index_t* incy, int) {                                                        \
    const small_gemv<T> p{*m, *n, parts_of_number(*alpha), a, *lda, x, *incx, parts_of_number(*beta), y, *incy};          \
    if (multiply_small(trans, p)) return;                                                                                 \
    const T factor = *alpha, scale = *beta;                                                                               \
    if (*n > most_columns<T> && *m > 0 && upper(*trans) == 'N' && !p.alpha.is(0))                                         \
      return add_wide_product(m, n, &factor, a, lda, x, incx, &scale, y, incy);                                           \
    reference::gemv(trans, m, n, &factor, a, lda, x, incx, &scale, y, incy);                                              \
  }
NUQ_SDCZ(, , )
#undef K

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name, name),
const kernel_rows rows = {NUQ_SDCZ(, gemv, )};
#undef K

}  // namespace
}  // namespace nuq
