#pragma once

#include "blas/split.hpp"

namespace nuq {

// A triangle that is cut into square tiles; the last ones may be smaller. A tile is named by its first row and column in the
// upper triangle, and the lower one has them mirrored.
template <class T>
struct tiled_triangle {
  tiled_triangle(const char* uplo, index_t n, T* a, index_t lda, index_t width)
      : uplo(uplo), is_upper(same_letter(uplo, 'U')), n(n), lda(lda), width(width), a(a) {}

  T* tile(index_t i, index_t j) const { return is_upper ? a + i + j * lda : a + j + i * lda; }
  index_t order(index_t start) const { return std::min(width, n - start); }

  const char* const uplo;
  const bool is_upper;
  const index_t n, lda, width;
  T* const a;
};

}  // namespace nuq
