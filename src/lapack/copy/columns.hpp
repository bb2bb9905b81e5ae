#pragma once

#include <cstdint>
#include <cstring>

#include "blas/split.hpp"

// Copies and fills in some columns of an m x n matrix, or of the triangle that uplo names: any other letter stands for the
// whole matrix.
namespace nuq {

// Columns from here on have no element in the part.
constexpr index_t columns_of_part(const char* uplo, index_t m, index_t n) {
  return same_letter(uplo, 'L') ? std::min(m, n) : n;
}

// visit(column, rows). The triangle begins `distance` elements from the diagonal.
template <class Visit>
void on_columns(const char* uplo, index_t m, range columns, index_t distance, const Visit& visit) {
  const auto each = [&](const auto& rows) {
    for (index_t j = columns.start; j < columns.end(); ++j) visit(j, rows(j));
  };
  if (same_letter(uplo, 'U')) return each([=](index_t j) { return range{0, std::min(j + 1 - distance, m)}; });
  if (same_letter(uplo, 'L')) return each([=](index_t j) { return clipped(j + distance, m, m); });
  each([=](index_t) { return range{0, m}; });
}

template <class T>
void copy_columns(const char* uplo, index_t m, range columns, const T* a, index_t lda, T* b, index_t ldb) {
  on_columns(uplo, m, columns, 0, [=](index_t column, range rows) {
    std::copy_n(a + column * lda + rows.start, rows.length, b + column * ldb + rows.start);
  });
}

// Whole elements: the parts of complex ones would be written one by one.
template <class T>
void fill(T* to, index_t count, T value) {
  typedef std::uint8_t whole __attribute__((vector_size(sizeof(T))));
  whole bytes;
  std::memcpy(&bytes, &value, sizeof bytes);
  for (index_t i = 0; i < count; ++i) std::memcpy(to + i, &bytes, sizeof bytes);
}

// Beside the diagonal; that of a whole matrix is filled too.
template <class T>
void fill_columns(const char* uplo, index_t m, range columns, T value, T* a, index_t lda) {
  on_columns(uplo, m, columns, 1, [=](index_t column, range rows) { fill(a + column * lda + rows.start, rows.length, value); });
}

template <class T>
void fill_diagonal(index_t m, index_t n, T value, T* a, index_t lda) {
  for (index_t i = 0; i < std::min(m, n); ++i) a[i * (lda + 1)] = value;
}

}  // namespace nuq
