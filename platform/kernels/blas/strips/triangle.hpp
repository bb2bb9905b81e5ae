#pragma once

#include <algorithm>

#include "platform/kernels/blas/strips/strips.hpp"

namespace nuq {

// C += A * B for a strip of A as deep as it is wide. A is triangular: beside the triangle, which `grows` from row to row or
// shrinks, anything may lie.
template <class T>
struct diagonal_product {
  index_t rows;
  index_t columns;
  bool grows;
  const T* a;
  strips<T> b;
  T* c;
  index_t ldc;
};
void multiply_diagonal(const diagonal_product<float>& product);
void multiply_diagonal(const diagonal_product<double>& product);
void multiply_diagonal(const diagonal_product<cfloat>& product);
void multiply_diagonal(const diagonal_product<cdouble>& product);

// C := A * B, where row i of A reaches from depth 0 to i + offset when the triangle `grows`, else from there to the end.
template <class T>
void multiply_triangle_of_strips(const strip_product<T>& p, index_t offset, bool grows) {
  for (index_t i = 0; i < p.rows; i += strip_rows<T>) {
    const index_t rows = std::min(strip_rows<T>, p.rows - i), diagonal = offset + i, behind = diagonal + rows;
    const T* a = p.a.first + i / strip_rows<T> * p.a.distance;
    const auto b_from = [&](index_t depth) {
      return strips<T>{p.b.first + depth * p.b.depth_step, p.b.distance, p.b.depth_step};
    };
    strip_product<T> beside = p;
    const index_t start = grows ? 0 : behind;
    beside.rows = rows;
    beside.depth = grows ? diagonal : p.depth - behind;
    beside.a.first = a + start * p.a.depth_step;
    beside.b = b_from(start);
    beside.beta = 0;
    beside.c = p.c + i;
    multiply_strips(beside);
    multiply_diagonal(
        diagonal_product<T>{rows, p.columns, grows, a + diagonal * p.a.depth_step, b_from(diagonal), beside.c, p.ldc});
  }
}

}  // namespace nuq
