#pragma once

#include "blas/scalar.hpp"
#include "platform/kernels/own_registers.hpp"

// Factors of a product in the order in which the processor reads them. A tile of C that fits into the registers takes a strip
// of rows of op(A) and a strip of columns of op(B); step by step along the depth, a strip holds the elements of all its lanes
// side by side.
namespace nuq {

template <class T>
inline constexpr index_t strip_rows = 192 / sizeof(T);  // three of the widest vectors
template <class T>
inline constexpr index_t strip_columns = is_complex<T> ? 4 : 8;

// Processors without fused multiply-add are left to the unthreaded BLAS.
inline bool has_strips() { return has_registers_of_32_bytes(); }
// Registers of 512 bits: the tiles reach the processor's full speed. With shorter ones the unthreaded BLAS is a tenth faster,
// unless copying the factors costs it more.
inline bool has_wide_strips() { return has_registers_of_64_bytes(); }

// A part of a matrix to put into strips. A lane is a row of op(A), or a column of op(B).
template <class T>
struct lanes {
  const T* first;
  index_t step;        // from one lane to the next
  index_t depth_step;  // from one element of a lane to the next
  index_t count;
  index_t depth;
  bool conjugated;
};

// Strips of `width` lanes, `distance` elements apart. Missing lanes of the last one are filled with zeros.
void pack_strips(const lanes<float>& source, float alpha, index_t width, float* target, index_t distance);
void pack_strips(const lanes<double>& source, double alpha, index_t width, double* target, index_t distance);
void pack_strips(const lanes<cfloat>& source, cfloat alpha, index_t width, cfloat* target, index_t distance);
void pack_strips(const lanes<cdouble>& source, cdouble alpha, index_t width, cdouble* target, index_t distance);

template <class T>
struct strips {
  const T* first;
  index_t distance;    // from one strip to the next
  index_t depth_step;  // elements between two steps: more than a strip is wide when the strips lie in a matrix
};

// C := alpha * A * B + beta * C. B's strips are packed ones.
template <class T>
struct strip_product {
  index_t rows;
  index_t columns;
  index_t depth;
  T alpha;
  strips<T> a;
  strips<T> b;
  T beta;
  T* c;
  index_t ldc;
};
void multiply_strips(const strip_product<float>& product);
void multiply_strips(const strip_product<double>& product);
void multiply_strips(const strip_product<cfloat>& product);
void multiply_strips(const strip_product<cdouble>& product);

}  // namespace nuq
