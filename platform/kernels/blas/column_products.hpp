#pragma once

#include <optional>

#include "platform/kernels/blas/strips/triangle_of_c.hpp"

namespace nuq {

// C := alpha * A' * B + beta * C with A' the transpose of A or, if `conjugated`, its adjoint: dot products of columns, which
// lie in memory just as they are needed. Of C, `only` a triangle may be wanted; elements beside it change, too.
template <class T>
struct column_products {
  index_t depth;
  const T* a;
  index_t lda;
  index_t columns_a;
  bool conjugated;
  const T* b;
  index_t ldb;
  index_t columns_b;
  T alpha;
  T beta;
  T* c;
  index_t ldc;
  std::optional<triangle> only = {};
};

// For processors that have strips.
void multiply_columns(const column_products<float>& products);
void multiply_columns(const column_products<double>& products);
void multiply_columns(const column_products<cfloat>& products);
void multiply_columns(const column_products<cdouble>& products);

}  // namespace nuq
