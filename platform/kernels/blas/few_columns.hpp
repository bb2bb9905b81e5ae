#pragma once

#include "blas/scalar.hpp"

namespace nuq {

inline constexpr index_t few_columns = 16;

// Dot products of the columns of A and B, where one has few columns. Each goes into an element of C: alpha times the product
// plus beta * C. The steps between elements of C are those from one column of A, or of B, to the next.
template <class T>
struct column_products {
  index_t depth;
  const T* a;
  index_t lda;
  index_t columns_a;
  const T* b;
  index_t ldb;
  index_t columns_b;
  T alpha;
  T beta;
  T* c;
  index_t step_a;
  index_t step_b;
};

void multiply_columns(const column_products<float>& products);
void multiply_columns(const column_products<double>& products);

}  // namespace nuq
