// Matrices that are scaled and transposed in place.

#include "small_domains/kernels/transposition.hpp"

#include <algorithm>

#include "platform/core/services.h"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/small_domains/shape.hpp"
#include "platform/kernels/vectors.hpp"
#include "threading/work_array.hpp"

namespace nuq {

// Squares that fill registers change places with their mirror images. convert(x) scales a vector of numbers, or one.
template <class T, class Convert>
NUQ_INLINE_IN_CLONES void transpose_in_place(index_t order, T* a, index_t ld, const Convert& convert) {
  using R = real_of<T>;
  constexpr index_t parts = sizeof(T) / sizeof(R), tile = vectors::width<R> / parts;
  const auto turned = [&](const T* square, vectors::vec<R>* columns) __attribute__((always_inline)) {
    for (index_t k = 0; k < tile; ++k) columns[k] = convert(vectors::load(reinterpret_cast<const R*>(square + k * ld)));
    vectors::transpose<R, parts>(columns);
  };
  const auto store = [&](const vectors::vec<R>* columns, T* square) __attribute__((always_inline)) {
    for (index_t k = 0; k < tile; ++k) vectors::store(reinterpret_cast<R*>(square + k * ld), columns[k]);
  };
  const index_t whole = order / tile * tile;
  for (index_t j = 0; j < whole; j += tile) {
    vectors::vec<R> above[tile], below[tile];
    for (index_t i = 0; i < j; i += tile) {
      turned(a + i + j * ld, above);
      turned(a + j + i * ld, below);
      store(above, a + j + i * ld);
      store(below, a + i + j * ld);
    }
    turned(a + j + j * ld, above);
    store(above, a + j + j * ld);
  }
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
  transpose_in_place(order, a, ld, [=](auto x) __attribute__((always_inline)) { return alpha * x; });
}

// Complex numbers as they stand in memory, or their conjugates, times a factor. One isn't multiplied by.
template <class R, std::size_t... i>
NUQ_INLINE_IN_CLONES vectors::vec<R> times_pairs(std::complex<R> factor, bool conjugated, vectors::vec<R> x,
                                                 std::index_sequence<i...>) {
  const R sign = conjugated ? R(-1) : R(1);
  const vectors::vec<R> same = {(i % 2 == 0 ? factor.real() : sign * factor.real())...};
  const vectors::vec<R> crossed = {(i % 2 == 0 ? -sign * factor.imag() : factor.imag())...};
  return factor == std::complex<R>(1) ? x * same : x * same + __builtin_shufflevector(x, x, (i ^ 1)...) * crossed;
}
template <class R>
NUQ_INLINE_IN_CLONES void transpose_in_place(index_t order, std::complex<R> alpha, bool conjugated, std::complex<R>* a,
                                             index_t ld) {
  constexpr auto lanes = std::make_index_sequence<vectors::width<R>>();
  with_factor(alpha, conjugated, [=](auto convert) __attribute__((always_inline)) {
    transpose_in_place(order, a, ld, [=](auto x) __attribute__((always_inline)) {
      if constexpr (std::is_same_v<decltype(x), std::complex<R>>)
        return convert(x);
      else
        return times_pairs(alpha, conjugated, x, lanes);
    });
  });
}

#define K(name, T, family)                                                                                \
  NUQ_PROCESSOR_CLONES void transpose_square(index_t order, T alpha, bool conjugated, T* a, index_t ld) { \
    transpose_in_place(order, alpha, conjugated, a, ld);                                                  \
  }
NUQ_SDCZ(, , )
#undef K

namespace {

// Element i of a dense source of `rows` by `columns` goes to the place of its mirror image: in cycles, without memory.
template <class T>
void transpose_in_cycles(index_t rows, index_t columns, T* a) {
  const index_t last = rows * columns - 1;
  const auto target = [=](index_t i) {
    return i == last ? last : static_cast<index_t>(static_cast<__int128>(i) * columns % last);
  };
  for (index_t start = 1; start < last; ++start) {
    index_t i = target(start);
    while (i > start) i = target(i);
    if (i < start) continue;  // its cycle had a smaller start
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
  const work_array<T> copy = make_work<T>(m * n);
  T* const dense = copy ? copy.get() : ab;
  for (index_t j = 0; j < n; ++j) std::copy_n(ab + j * lda, m, dense + j * m);  // towards the front, if anywhere
  if (copy) return copy_matrix(s.trans, s.target_rows(), s.target_columns(), alpha, dense, m, ab, ldb);

  if (s.is_transposed()) transpose_in_cycles(m, n, ab);
  const index_t height = s.target_rows();
  with_factor(alpha, s.is_conjugated(), [=](auto convert) {
    for (index_t j = s.target_columns() - 1; j >= 0; --j)
      for (index_t i = height - 1; i >= 0; --i) ab[i + j * ldb] = convert(ab[i + j * height]);
  });
}

// Processors let a load wait for earlier stores to the same place in other pages. Where neighbours in a row stand so, squares
// in registers take up to ten times as long as blocks that go through a buffer.
template <class T>
bool rows_collide(index_t order, index_t ld) {
  constexpr index_t apart = sizeof(T) > 8 ? 2048 : 4096;  // bytes
  return order >= 16 && ld * static_cast<index_t>(sizeof(T)) % apart < 16;
}
template <class T>
void transpose_through_buffer(char trans, index_t order, T alpha, T* a, index_t ld) {
  constexpr index_t block = sizeof(T) > 8 ? 32 : 64;
  real_of<T> buffer[block * block * sizeof(T) / sizeof(real_of<T>)];  // complex numbers would be filled with zeros
  T* const kept = reinterpret_cast<T*>(buffer);
  for (index_t j = 0; j < order; j += block) {
    for (index_t i = 0; i <= j; i += block) {
      const index_t rows = std::min(block, order - i), columns = std::min(block, order - j);
      T *const above = a + i + j * ld, *const below = a + j + i * ld;
      copy_matrix('N', rows, columns, T{1}, above, ld, kept, block);
      if (i < j) copy_matrix(trans, rows, columns, alpha, below, ld, above, ld);
      copy_matrix(trans, columns, rows, alpha, kept, block, below, ld);
    }
  }
}

template <class T>
void imatcopy(int order, int trans, index_t rows, index_t columns, T alpha, T* ab, index_t lda, index_t ldb, int, int) {
  const shape s(order, trans, rows, columns);
  if (rows <= 0 || columns <= 0) return;
  if (lda == ldb && !s.is_transposed()) {
    const bool stays = alpha == T{1} && !(is_complex<T> && s.is_conjugated());
    if (!stays) copy_matrix(s.trans, s.rows, s.columns, alpha, ab, lda, ab, ldb);
    return;
  }
  if (lda == ldb && rows == columns) {
    if (rows_collide<T>(rows, lda)) return transpose_through_buffer(s.trans, rows, alpha, ab, lda);
    return transpose_square(rows, alpha, s.is_conjugated(), ab, lda);
  }
  change_shape_in_place(s, alpha, ab, lda, ldb);
}

const kernel_rows kernels = {
    NUQ_KERNEL(nuq_trans_nuq_simatcopy, imatcopy<float>),
    NUQ_KERNEL(nuq_trans_nuq_dimatcopy, imatcopy<double>),
    NUQ_KERNEL(nuq_trans_nuq_cimatcopy, imatcopy<cfloat>),
    NUQ_KERNEL(nuq_trans_nuq_zimatcopy, imatcopy<cdouble>),
};

}  // namespace
}  // namespace nuq
