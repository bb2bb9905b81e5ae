#pragma once

#include "blas/shared_kernels.hpp"

// The steps of a Cholesky factorization by blocks, on the calling thread. They are told for the upper triangle, A = U^H U; the
// lower one has all blocks transposed.
namespace nuq::cholesky {

template <class T>
struct block {
  T* start;
  index_t ld;
};

// c -= u^H u for a diagonal block of order n. u has `depth` rows.
template <class T>
void subtract_square(const char* uplo, index_t n, index_t depth, block<T> u, block<T> c) {
  const real_of<T> one = 1, minus_one = -1;
  const char* const trans = same_letter(uplo, 'U') ? "C" : "N";
  if constexpr (is_complex<T>) {
    xherk(uplo, trans, &n, &depth, &minus_one, u.start, &u.ld, &one, c.start, &c.ld);
  } else {
    xsyrk(uplo, trans, &n, &depth, &minus_one, u.start, &u.ld, &one, c.start, &c.ld);
  }
}

// c -= u^H v for a block with so many rows and columns.
template <class T>
void subtract_product(bool is_upper, index_t rows, index_t columns, index_t depth, block<T> u, block<T> v, block<T> c) {
  const T one = 1, minus_one = -1;
  if (is_upper) {
    xgemm("C", "N", &rows, &columns, &depth, &minus_one, u.start, &u.ld, v.start, &v.ld, &one, c.start, &c.ld);
  } else {
    xgemm("N", "C", &columns, &rows, &depth, &minus_one, v.start, &v.ld, u.start, &u.ld, &one, c.start, &c.ld);
  }
}

// c = u^-H c, where u is a factored diagonal block.
template <class T>
void solve(bool is_upper, index_t rows, index_t columns, block<T> u, block<T> c) {
  const T one = 1;
  if (is_upper) {
    xtrsm("L", "U", "C", "N", &rows, &columns, &one, u.start, &u.ld, c.start, &c.ld);
  } else {
    xtrsm("R", "L", "C", "N", &columns, &rows, &one, u.start, &u.ld, c.start, &c.ld);
  }
}

}  // namespace nuq::cholesky
