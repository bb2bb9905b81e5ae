#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// A rectangle beside the diagonal of a symmetric or, with complex elements, a Hermitian matrix. It stands for its mirror image
// too: `rows` names the parts of the vectors beside its rows, `columns` those below or above its columns.
template <class T>
struct symmetric_rectangle {
  index_t rows, columns;
  T alpha;
  const T* a;
  index_t lda;
  const T *x_rows, *x_columns;
  T *y_rows, *y_columns;
  index_t growth = 0;  // of the distance between columns, in a packed triangle

  const T* column(index_t j) const { return a + j * lda + j * (j - 1) / 2 * growth; }
};

// y += alpha * A * x for both, in one pass over the rectangle.
void add_both_products(const symmetric_rectangle<float>& rectangle);
void add_both_products(const symmetric_rectangle<double>& rectangle);
void add_both_products(const symmetric_rectangle<cfloat>& rectangle);
void add_both_products(const symmetric_rectangle<cdouble>& rectangle);

}  // namespace nuq
