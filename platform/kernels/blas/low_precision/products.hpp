#pragma once

#include <bit>

#include "blas/gemm/engine/records.hpp"
#include "blas/low_precision/rounding.hpp"
#include "platform/kernels/blas/low_precision/widen.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/blas/square_blocks.hpp"

// Products of narrow elements on the calling thread. Ordinary products of a wider type do the work.
namespace nuq {

// op(X) from that element on.
template <class S>
factor<S> part_from(const factor<S>& x, index_t row, index_t column) {
  return {x.base + (upper(x.trans) == 'N' ? row + column * x.ld : column + row * x.ld), x.ld, x.trans};
}

// A factor as the caller stores it or as a packed panel, which is wide already. The offset belongs to every element.
template <class S>
struct narrow_factor {
  factor<S> stored;
  int offset;

  // A block of op(X) for the wide product, copied into `room` unless it can stay where it is.
  template <class E>
  factor<E> block(index_t row, index_t column, index_t rows, index_t columns, E* room, index_t room_ld) const {
    const bool as_stored = upper(stored.trans) == 'N';
    const factor<S> part = part_from(stored, row, column);
    if constexpr (std::is_same_v<S, E>) {
      if (offset == 0) return part;
    }
    widen(false, as_stored ? rows : columns, as_stored ? columns : rows, part.base, stored.ld, offset, room, room_ld);
    return {room, room_ld, stored.trans};
  }
};

// C := alpha * (A + ao) * (B + bo) + beta * C + co. The offsets co belong to all of C, to its columns or to its rows.
template <class C>
struct narrow_result {
  index_t rows;
  index_t columns;
  index_t depth;
  float alpha;
  float beta;
  C* c;
  index_t ldc;
  const std::int32_t* co;
  std::int32_t co_kind;
  bool partial;  // more will be added: sums that leave the range wrap, and come back

  narrow_result block(index_t row, index_t column, index_t block_rows, index_t block_columns) const {
    narrow_result part = *this;
    part.rows = block_rows;
    part.columns = block_columns;
    part.c += row + column * ldc;
    if (co && co_kind != offset_fixed) part.co += co_kind == offset_by_row ? column : co_kind == offset_by_column ? row : 0;
    return part;
  }
};

// Adding the number moves the whole part of a double into the low bits of its representation.
inline std::uint32_t wrapped(double whole) {
  return static_cast<std::uint32_t>(std::bit_cast<std::uint64_t>(whole + 0x1.8p52));
}

// sum_of(i, j) is an exact whole number.
template <class SumOf>
NUQ_INLINE_IN_CLONES void store_sums(const narrow_result<std::int32_t>& to, index_t row, index_t column, index_t rows,
                                     index_t columns, const SumOf& sum_of) {
  static constexpr std::int32_t none[square_blocks<double>::largest_edge] = {};
  const std::int32_t kind = to.co ? to.co_kind : offset_none;
  const std::int32_t* of_rows = kind == offset_by_column ? to.co + row : none;
  const bool wraps = to.partial && to.alpha == 1 && (to.beta == 0 || to.beta == 1);
  const double alpha = to.alpha, beta = to.beta;
  for (index_t j = 0; j < columns; ++j) {
    const std::int32_t of_column = kind == offset_fixed ? *to.co : kind == offset_by_row ? to.co[column + j] : 0;
    std::int32_t* c = to.c + row + (column + j) * to.ldc;
    if (wraps) {
      for (index_t i = 0; i < rows; ++i) {
        const std::uint32_t before = beta == 0 ? 0 : c[i];
        c[i] = static_cast<std::int32_t>(before + wrapped(sum_of(i, j)) + of_column + of_rows[i]);
      }
    } else {
      for (index_t i = 0; i < rows; ++i) {
        const double before = beta == 0 ? 0 : beta * c[i];
        c[i] = rounded(alpha * sum_of(i, j) + before + of_column + of_rows[i]);
      }
    }
  }
}

// Whole sums for whoever rounds them: no factor and no offset takes part.
template <class SumOf>
NUQ_INLINE_IN_CLONES void store_sums(const narrow_result<double>& to, index_t row, index_t column, index_t rows,
                                     index_t columns, const SumOf& sum_of) {
  for (index_t j = 0; j < columns; ++j) {
    double* c = to.c + row + (column + j) * to.ldc;
    for (index_t i = 0; i < rows; ++i) c[i] = sum_of(i, j) + (to.beta == 0 ? 0 : c[i]);
  }
}

// The sums of an integer product are exact: the wide type holds every sum of so few elements, whatever the order, and double
// the sum of these. With offsets, 128 products of 8-bit numbers stay below 2^24.
template <class E, class A, class B, class C>
void multiply_narrow(const narrow_factor<A>& a, const narrow_factor<B>& b, const narrow_result<C>& to) {
  square_blocks<double> blocks(3);
  const index_t edge = blocks.edge();
  double* sums = blocks[0];
  // In single precision a block has room for two.
  E* room_a = reinterpret_cast<E*>(blocks[1]);
  E* room_b = reinterpret_cast<E*>(blocks[2]);
  E* piece = room_b + edge * edge;
  for (index_t j = 0; j < to.columns; j += edge)
    for (index_t i = 0; i < to.rows; i += edge) {
      const index_t rows = std::min(edge, to.rows - i), columns = std::min(edge, to.columns - j);
      index_t p = 0;
      do {
        const index_t depth = std::min(edge, to.depth - p);
        const factor<E> from_a = a.block(i, p, rows, depth, room_a, edge), from_b = b.block(p, j, depth, columns, room_b, edge);
        const auto add = [&](E* target, E beta) {
          gemm(from_a.trans, from_b.trans, rows, columns, depth, E{1}, from_a.base, from_a.ld, from_b.base, from_b.ld, beta,
               target, edge);
        };
        if constexpr (std::is_same_v<E, double>) {
          add(sums, p == 0 ? 0 : 1);
        } else {
          add(piece, 0);
          for (index_t column = 0; column < columns; ++column)
            for (index_t row = 0; row < rows; ++row) {
              const index_t at = row + column * edge;
              sums[at] = piece[at] + (p == 0 ? 0 : sums[at]);
            }
        }
        p += depth;
      } while (p < to.depth);
      store_sums(to, i, j, rows, columns, [=](index_t row, index_t column) { return sums[row + column * edge]; });
    }
}

template <class E, class A, class B>
void multiply_narrow(const narrow_factor<A>& a, const narrow_factor<B>& b, const narrow_result<float>& to) {
  const auto add = [&](index_t i, index_t j, index_t p, index_t rows, index_t columns, index_t depth, E* room_a, E* room_b,
                       index_t edge) {
    const factor<E> from_a = a.block(i, p, rows, depth, room_a, edge), from_b = b.block(p, j, depth, columns, room_b, edge);
    gemm(from_a.trans, from_b.trans, rows, columns, depth, to.alpha, from_a.base, from_a.ld, from_b.base, from_b.ld,
         p == 0 ? to.beta : 1, to.c + i + j * to.ldc, to.ldc);
  };
  if constexpr (std::is_same_v<A, E> && std::is_same_v<B, E>)
    return add(0, 0, 0, to.rows, to.columns, to.depth, nullptr, nullptr, 0);
  square_blocks<E> blocks(2);
  const index_t edge = blocks.edge();
  for (index_t j = 0; j < to.columns; j += edge)
    for (index_t i = 0; i < to.rows; i += edge) {
      index_t p = 0;
      do {
        const index_t depth = std::min(edge, to.depth - p);
        add(i, j, p, std::min(edge, to.rows - i), std::min(edge, to.columns - j), depth, blocks[0], blocks[1], edge);
        p += depth;
      } while (p < to.depth);
    }
}

}  // namespace nuq
