// The inverse X of a triangular matrix A on the calling thread, in place, by halves: products and solves do most of the work.
// Small triangles are solved here from X A = 1, some rows of X at a time: in a column they lie side by side, as in a register.

#include <bit>

#include "blas/round_up.hpp"
#include "blas/shared_kernels.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/triangular/side_rows.hpp"

namespace nuq {
namespace {

constexpr index_t largest_small = 64;

// An upper triangle. A lower one is read from its last element back: then both steps are negative.
template <class T>
struct small_triangle_in_place {
  index_t order;
  T* a;
  index_t down, right;
  bool unit;
  T reciprocals[largest_small];  // of the diagonal

  T* at(index_t i, index_t j) const { return a + i * down + j * right; }
};

template <class T>
NUQ_INLINE_IN_CLONES const real_of<T>* numbers_of(const T* element) {
  return reinterpret_cast<const real_of<T>*>(element);
}

// Some columns stay in registers while those before them, from `first` on, are subtracted.
template <int columns, class T>
NUQ_INLINE_IN_CLONES void solve_columns(const small_triangle_in_place<T>& s, row<T>* x, index_t first, index_t column) {
  row<T> sum[columns];
  for (int c = 0; c < columns; ++c) sum[c] = x[column + c];
  const T* a = s.a + first * s.down + column * s.right;
  for (index_t k = first; k < column; ++k, a += s.down)
    for (int c = 0; c < columns; ++c) subtract(sum[c], numbers_of(a + c * s.right), x[k]);
  for (int k = 0; k < columns; ++k, a += s.down) {
    multiply(sum[k], numbers_of(s.reciprocals + column + k));
    for (int c = k + 1; c < columns; ++c) subtract(sum[c], numbers_of(a + c * s.right), sum[k]);
  }
  for (int c = 0; c < columns; ++c) x[column + c] = sum[c];
}

// One column of these rows, without what lies beside the triangle.
template <class T>
NUQ_INLINE_IN_CLONES void store_column(const small_triangle_in_place<T>& s, const row<T>& x, index_t first, index_t count,
                                       index_t column) {
  constexpr index_t width = sides<real_of<T>>::count;
  const auto* numbers = reinterpret_cast<const real_of<T>*>(&x);
  const auto store = [=](T* to, index_t from, index_t end) __attribute__((always_inline)) {
    auto* parts = reinterpret_cast<real_of<T>*>(to);
    for (index_t l = from; l < end; ++l) {
      if constexpr (is_complex<T>)
        parts[2 * l] = numbers[l], parts[2 * l + 1] = numbers[width + l];
      else
        parts[l] = numbers[l];
    }
  };
  T* const lowest = s.at(s.down > 0 ? first : first + count - 1, column);
  const index_t stored = std::min(column - first + !s.unit, count);
  if (stored == width) return store(lowest, 0, width);
  s.down > 0 ? store(lowest, 0, stored) : store(lowest, count - stored, count);
}

template <class T>
NUQ_INLINE_IN_CLONES void invert_rows(const small_triangle_in_place<T>& s) {
  constexpr index_t width = sides<real_of<T>>::count;
  constexpr int columns = is_complex<T> ? 3 : 6;
  row<T> x[largest_small];
  // Later rows don't need these of A, so that X can take their place.
  for (index_t first = 0; first < s.order; first += width) {
    const index_t count = std::min(width, s.order - first);
    for (index_t j = first; j < s.order; ++j) x[j] = row<T>{};
    for (index_t i = 0; i < count; ++i) x[first + i].re[s.down > 0 ? i : count - 1 - i] = 1;
    index_t column = first;
    for (; column + columns <= s.order; column += columns) solve_columns<columns>(s, x, first, column);
    for (; column < s.order; ++column) solve_columns<1>(s, x, first, column);
    for (index_t j = first; j < s.order; ++j) store_column(s, x[j], first, count, j);
  }
}

// x - x is 0, all bits of it, for finite numbers only.
template <class R>
NUQ_INLINE_IN_CLONES bool has_only_finite(index_t columns, const R* x, index_t parts, index_t ld, bool upper) {
  using bits = std::conditional_t<sizeof(R) == 4, std::int32_t, std::int64_t>;
  bits found = 0;
  for (index_t j = 0; j < columns; ++j)
    for (index_t i = upper ? 0 : (j + 1) * parts; i < (upper ? j : columns) * parts; ++i)
      found |= std::bit_cast<bits>(x[i + j * ld] - x[i + j * ld]);
  return found == 0;
}

#define K(name, T, family)                                                                            \
  NUQ_PROCESSOR_CLONES void invert(const small_triangle_in_place<T>& s) { invert_rows(s); }           \
  NUQ_PROCESSOR_CLONES bool all_finite(index_t order, const T* a, index_t lda, bool upper) {          \
    constexpr index_t parts = is_complex<T> ? 2 : 1;                                                  \
    return has_only_finite(order, reinterpret_cast<const real_of<T>*>(a), parts, lda * parts, upper); \
  }
NUQ_SDCZ(, , )
#undef K

// A complex division enlarges or lessens its numbers first, which takes longer than the quotient and is seldom needed.
template <class T>
T reciprocal(T x) {
  if constexpr (is_complex<T>) {
    using R = real_of<T>;
    constexpr R largest = sizeof(R) == 4 ? R(0x1p80) : R(0x1p900);
    const R square = x.real() * x.real() + x.imag() * x.imag();
    if (square > 1 / largest && square < largest) return {x.real() / square, (0 - x.imag()) / square};
  }
  return T{1} / x;
}

template <class T>
struct inversion {
  const char* uplo;
  const char* diag;
  index_t lda;

  bool is_upper() const { return same_letter(uplo, 'U'); }

  void invert_small(index_t n, T* a) const {
    // The register's zeros beside the triangle would make NaN of an infinite number that their rows don't depend on.
    if (!all_finite(n, a, lda, is_upper())) {
      index_t info;
      return core::trti2(uplo, diag, &n, a, &lda, &info);
    }
    small_triangle_in_place<T> s;
    s.order = n;
    s.a = is_upper() ? a : a + (n - 1) * (lda + 1);
    s.down = is_upper() ? 1 : -1;
    s.right = s.down * lda;
    s.unit = same_letter(diag, 'U');
    for (index_t i = 0; i < n; ++i) s.reciprocals[i] = s.unit ? T{1} : reciprocal(*s.at(i, i));
    invert(s);
  }

  // X A = 1 says of the block beside both halves: first half of X * block + block of X * last half = 0.
  void run(index_t n, T* a) const {
    if (n <= largest_small) return invert_small(n, a);
    const index_t half = round_up(n / 2, 16), rest = n - half;
    T* const behind = a + half * (lda + 1);
    const bool upper = is_upper();
    T *const first = upper ? a : behind, *const last = upper ? behind : a, *const block = upper ? a + half * lda : a + half;
    const index_t rows = upper ? half : rest, columns = n - rows;
    const T one = 1, minus_one = -1;
    run(rows, first);
    xtrmm("L", uplo, "N", diag, &rows, &columns, &minus_one, first, &lda, block, &lda);
    xtrsm("R", uplo, "N", diag, &rows, &columns, &one, last, &lda, block, &lda);
    run(columns, last);
  }
};

template <class T>
void trtri(const char* uplo, const char* diag, const index_t* n, T* a, const index_t* lda, index_t* info) {
  if (routine<T>("TRTRI").refuses(
          info,
          {{1, !is_one_of(uplo, "UL")}, {2, !is_one_of(diag, "NU")}, {3, *n < 0}, {5, *lda < std::max<index_t>(*n, 1)}})) {
    return;
  }
  if (same_letter(diag, 'N')) {
    for (index_t i = 0; i < *n; ++i) {
      if (a[i * (*lda + 1)] == T{}) return void(*info = i + 1);
    }
  }
  if (*n > 0) inversion<T>{uplo, diag, *lda}.run(*n, a);
}

}  // namespace
}  // namespace nuq

#define K(name, T, family_type)                                                                                            \
  extern "C" void nuq_lapack_x##name##trtri(nuq::family::letter uplo, nuq::family::letter diag, nuq::family::ints n, T* a, \
                                            nuq::family::ints lda, nuq::index_t* info, int, int) {                         \
    nuq::trtri(uplo, diag, n, a, lda, info);                                                                               \
  }
NUQ_SDCZ(, , )
#undef K
