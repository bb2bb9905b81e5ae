#pragma once

#include "platform/kernels/blas/symmetric/triangle.hpp"

namespace nuq {

// scale * x * y^H, or with the transposed y. The vectors' elements i are x[i * incx] and y[i * incy], also where a step is
// negative.
template <class T>
struct outer_product {
  T scale;
  const T* x;
  index_t incx;
  const T* y;
  index_t incy;
  bool conjugated = true;
};

// a += the products, for some columns of a matrix and the rows of these that belong to the stored triangle.
template <class T, int count>
struct outer_products {
  symmetric_columns<T> a;
  range rows;
  outer_product<T> products[count];
  bool is_square = false;  // one vector with itself, times a real scale
};

// For one and for two products.
template <class T, int count>
void add(const outer_products<T, count>& update);

// alpha * x * x^H
template <class T>
void add_rank_1(const symmetric_columns<T>& a, real_of<T> alpha, const T* x, index_t incx) {
  x = part_of(x, a.n, {0, 1}, incx);
  add(outer_products<T, 1>{a, a.reached_rows(), {{alpha, x, incx, x, incx}}, true});
}
// alpha * x * y^H + conj(alpha) * y * x^H
template <class T>
void add_rank_2(const symmetric_columns<T>& a, T alpha, const T* x, index_t incx, const T* y, index_t incy) {
  x = part_of(x, a.n, {0, 1}, incx);
  y = part_of(y, a.n, {0, 1}, incy);
  add(outer_products<T, 2>{a, a.reached_rows(), {{conjugate(alpha), y, incy, x, incx}, {alpha, x, incx, y, incy}}});
}

}  // namespace nuq
