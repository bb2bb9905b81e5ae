// Products of a vector with rows of square blocks: all of them, or those of a triangle.

#include "blas/split.hpp"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/in_registers/side_by_side.hpp"
#include "sparse_blas/slices.hpp"
#include "sparse_handle/kernels/stubs.hpp"

namespace nuq {
namespace {

using sparse::band;
using sparse::update;

// Rows of square blocks as the products see them. `starts` and `columns` carry the base, which is
// taken off at each use; block p lies at values + p * order * order. Blocks held by `counted`
// enter the sums whole, and what the diagonal blocks of a triangle add besides comes from
// diagonal_share.
template <class T, class I>
struct block_matrix {
  index_t order, base;
  const T* values;
  const I *starts, *columns;
  band counted;  // the blocks that count whole
  bool unit = false;

  index_t first(index_t row) const { return starts[row] - base; }
  // A row ends where the next one begins, so `starts` needs one element more than there are rows.
  // With base 1 and starts 1, 3, 6, row 1 has the blocks 2 to 4.
  index_t end(index_t row) const { return starts[row + 1] - base; }
};

// What a diagonal block of a triangle adds to elements of y: its own triangle with the diagonal, or ones.
template <bool by_columns, class T, class I>
T diagonal_share(const block_matrix<T, I>& a, const sparse_matrix_descriptor& of, index_t row, index_t inner, const T* x) {
  const T* const own = x + row * a.order;
  T sum = a.unit ? own[inner] : T{};
  // The diagonal blocks of a block triangle are in the sums already if `counted` holds them;
  // adding them here would count them twice. With a unit diagonal, the element of x stands for
  // them.
  if (of.type == NUQ_SPARSE_BLOCK_TRIANGULAR) return sum;
  const band elements = sparse::triangle(of.fill != NUQ_SPARSE_LOWER, !a.unit);
  for (index_t p = a.first(row); p < a.end(row); ++p) {
    // The row is passed to its end, so its columns needn't be sorted, and several blocks at the
    // diagonal add up.
    if (a.columns[p] - a.base != row) continue;
    const T* const block = a.values + p * a.order * a.order;
    // With order 2, an upper triangle and a stored diagonal, inner 0 takes j = 0 and 1, inner 1
    // takes j = 1 alone.
    for (index_t j = 0; j < a.order; ++j)
      if (elements.holds(inner, j)) sum += times(block[by_columns ? j * a.order + inner : inner * a.order + j], own[j]);
  }
  return sum;
}

// The sum of complex products. Those with the real and with the imaginary parts of x have registers of their own, and meet at
// the end.
template <class T>
struct parted_sum {
  // For the value 1+2i and x = 3+4i, by_real gets (3, 6) and by_imaginary (4, 8); the conversion
  // makes 3 - 8 = -5 and 6 + 4 = 10 of them, which is the product -5+10i.
  typename sparse::side_by_side<T, 1>::numbers by_real, by_imaginary;
  operator T() const { return {by_real[0] - by_imaginary[1], by_real[1] + by_imaginary[0]}; }
};
template <class T>
[[gnu::always_inline]] inline void add_product(parted_sum<T>& sum, const T& value, const T& x) {
  const auto& parts = sparse::side_by_side<T, 1>::at(&value);
  sum.by_real += parts * x.real();
  sum.by_imaginary += parts * x.imag();
}
// Real sums are plain numbers and land here; a parted_sum can't, as T would have to be two types
// at once.
template <class T>
[[gnu::always_inline]] inline void add_product(T& sum, T value, T x) {
  sum += value * x;
}

// Rows of elements from `first` on, whose sums stay in registers while the block row is passed.
template <int width, bool by_columns, class T, class I>
[[gnu::always_inline]] inline void multiply_together(const block_matrix<T, I>& a, const sparse_matrix_descriptor* triangle,
                                                     index_t order, index_t row, index_t first, const T* x, T* y, T alpha,
                                                     T beta) {
  std::conditional_t<is_complex<T>, parted_sum<T>, T> sums[width] = {};
  for (index_t p = a.first(row), end = a.end(row); p < end; ++p) {
    const index_t column = a.columns[p] - a.base;
    // For a triangle this passes over the blocks on the other side, and over the diagonal blocks
    // unless they count whole.
    if (!a.counted.holds(row, column)) continue;
    const T *const block = a.values + p * order * order, *const from = x + column * order;
    // In blocks of order 3, the element in row 2 and column 1 is number 1 * 3 + 2 = 5 by columns,
    // but 2 * 3 + 1 = 7 by rows. The loops are nested so that the inner one walks through
    // neighbours in memory either way.
    if constexpr (by_columns) {
      for (index_t j = 0; j < order; ++j)
        for (index_t i = 0; i < width; ++i) add_product(sums[i], block[j * order + first + i], from[j]);
    } else {
      for (index_t i = 0; i < width; ++i)
        for (index_t j = 0; j < order; ++j) add_product(sums[i], block[(first + i) * order + j], from[j]);
    }
  }
  for (index_t i = 0; i < width; ++i) {
    T sum = sums[i];
    // The diagonal's share joins before alpha is applied, so that it is scaled like the rest.
    if (triangle) sum += diagonal_share<by_columns>(a, *triangle, row, first + i, x);
    update(y[row * order + first + i], beta, times(alpha, sum));
  }
}

// `fixed` is the blocks' order if it is known to the compiler. Eight complex sums have no room in the registers.
template <int fixed, bool by_columns, class T, class I>
void multiply_rows(const block_matrix<T, I>& a, const sparse_matrix_descriptor* triangle, range rows, const T* x, T* y, T alpha,
                   T beta) {
  // Orders 1 to 7 are taken in one go. Order 8 is too for real numbers, while complex ones take
  // two passes of 4. An order known only at run time (fixed = 0) starts with 8 or 4.
  constexpr int widest = fixed % 8 ? fixed : is_complex<T> ? 4 : 8;
  const index_t order = fixed ? fixed : a.order;
  for (index_t row = rows.start; row < rows.end(); ++row) {
    index_t i = 0;
    const auto take = [&]<int width>() {
      for (; i + width <= order; i += width)
        multiply_together<width, by_columns>(a, triangle, order, row, i, x, y, alpha, beta);
    };
    take.template operator()<widest>();
    // The narrower widths take what is left, so that each element of y is updated once: order 15
    // is split into 8, 4, 2 and 1 for real numbers, and into 4, 4, 4, 2 and 1 for complex ones.
    if constexpr (fixed == 0) {
      if constexpr (widest > 4) take.template operator()<4>();
      take.template operator()<2>();
      take.template operator()<1>();
    }
  }
}

template <bool by_columns, class T, class I>
[[gnu::noinline]] void multiply_uncut(const block_matrix<T, I>& a, const sparse_matrix_descriptor* triangle, range rows,
                                      const T* x, T* y, T alpha, T beta) {
  const auto with_order = [&]<int fixed>() { multiply_rows<fixed, by_columns>(a, triangle, rows, x, y, alpha, beta); };
  // Each case compiles the loops anew with a constant order; larger blocks share the one that
  // reads the order at run time.
  switch (a.order) {
    case 1: return with_order.template operator()<1>();
    case 2: return with_order.template operator()<2>();
    case 3: return with_order.template operator()<3>();
    case 4: return with_order.template operator()<4>();
    case 5: return with_order.template operator()<5>();
    case 6: return with_order.template operator()<6>();
    case 7: return with_order.template operator()<7>();
    case 8: return with_order.template operator()<8>();
    default: return with_order.template operator()<0>();
  }
}

template <bool by_columns, class T, class I>
void multiply(const block_matrix<T, I>& a, const sparse_matrix_descriptor* triangle, range rows, const T* x, T* y, T alpha,
              T beta) {
  cut_long_lines(some_lines<I>{a.starts, a.starts + 1, rows}, [&](const some_lines<I>& some) {
    const block_matrix<T, I> part{a.order, a.base, a.values, some.starts, a.columns, a.counted, a.unit && some.begins};
    // A long row may come in several pieces that add to the same elements of y. Just the piece
    // that begins it applies beta; the others pass 1, or what was summed before them would be
    // scaled again.
    multiply_uncut<by_columns>(part, triangle, some.lines, x, y, alpha, some.begins ? beta : T{1});
  });
}

template <class T, class I, bool by_columns>
void bsr_mv(I first, I last, I block_size, I base, T* y, const T* x, const T* values, const I* starts, const I* columns, T beta,
            T alpha) {
  const block_matrix<T, I> a{block_size, base, values, starts, columns, sparse::everything};
  multiply<by_columns>(a, nullptr, {first, last - first}, x, y, alpha, beta);
}

// Rows that follow each other, from the first of `starts` on.
template <class T, class I>
int bsr_whole_mv(I rows, I, I block_size, const I* starts, const I* columns, const T* values, const T* x, T* y, I base,
                 I block_layout, T alpha, T beta) {
  (block_layout ? bsr_mv<T, I, true> : bsr_mv<T, I, false>)(0, rows, block_size, base, y, x, values, starts, columns, beta,
                                                            alpha);
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I, bool by_columns>
void bsr_triangle_mv(I first, I last, I block_size, I base, T* y, const T* x, const T* values, const I* starts,
                     const I* columns, sparse_matrix_descriptor of, T beta, T alpha) {
  const bool unit = of.diagonal == NUQ_SPARSE_UNIT, whole_diagonal = of.type == NUQ_SPARSE_BLOCK_TRIANGULAR && !unit;
  // Diagonal blocks are counted whole for a block triangle with a stored diagonal. In all other
  // cases the band is strict, and diagonal_share adds the ones or the triangle inside the block.
  const band counted = sparse::triangle(of.fill != NUQ_SPARSE_LOWER, whole_diagonal);
  const block_matrix<T, I> a{block_size, base, values, starts, columns, counted, unit};
  multiply<by_columns>(a, &of, {first, last - first}, x, y, alpha, beta);
}

// The digit after bsr goes with the layout: 0 for blocks by rows, 1 by columns. The nt and nblt
// names share their functions, since the descriptor's type decides at run time how diagonal blocks
// count.
#define NUQ_BLOCK_PRODUCTS(p, T, w, I)                                                  \
  NUQ_KERNEL(nuq_sparse_##p##_bsr0ng_n_mv_ker_##w, bsr_mv<T, I, false>),                \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ng_avx521_sp_mv_##w, bsr_whole_mv<T, I>),         \
      NUQ_KERNEL(nuq_sparse_##p##_bsr1ng_n_mv_ker_##w, bsr_mv<T, I, true>),             \
      NUQ_KERNEL(nuq_sparse_##p##_bsr0nt_n_mv_ker_##w, bsr_triangle_mv<T, I, false>),   \
      NUQ_KERNEL(nuq_sparse_##p##_bsr1nt_n_mv_ker_##w, bsr_triangle_mv<T, I, true>),    \
      NUQ_KERNEL(nuq_sparse_##p##_bsr0nblt_n_mv_ker_##w, bsr_triangle_mv<T, I, false>), \
      NUQ_KERNEL(nuq_sparse_##p##_bsr1nblt_n_mv_ker_##w, bsr_triangle_mv<T, I, true>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_BLOCK_PRODUCTS)};

}  // namespace
}  // namespace nuq
