/*
 * Lends tests a matrix in the shape that column-major routines take: sizes go out as pointers into
 * the object, valid while it lives, and the values lie in one vector that holds 77 wherever no
 * element belongs.
 */
#pragma once

#include <ostream>

#include "support/numbers.hpp"

namespace nuq::test {

// A column-major matrix with guard elements below each column. Two are equal when the guards are too.
template <class T>
class matrix {
 public:
  // `values` holds rows * columns elements packed by column. With 2 rows the leading dimension is
  // 5: column 1 starts at index 5 of the storage, and indices 2 to 4 keep their 77.
  matrix(index_t rows, index_t columns, const std::vector<T>& values) : rows_(rows), columns_(columns), ld_(rows + 3) {
    storage_.assign(ld_ * columns, T(77));
    for (index_t j = 0; j < columns; ++j) std::copy_n(values.begin() + j * rows, rows, storage_.begin() + j * ld_);
  }
  matrix(index_t rows, index_t columns, unsigned seed) : matrix(rows, columns, whole_numbers<T>(rows * columns, seed)) {}
  matrix(index_t rows, index_t columns) : matrix(rows, columns, std::vector<T>(rows * columns)) {}

  const index_t* rows() const { return &rows_; }
  const index_t* columns() const { return &columns_; }
  const index_t* ld() const { return &ld_; }
  T* data() { return storage_.data(); }
  const T* data() const { return storage_.data(); }
  T& operator()(index_t i, index_t j) { return storage_[i + j * ld_]; }
  const T& operator()(index_t i, index_t j) const { return storage_[i + j * ld_]; }

  friend bool operator==(const matrix&, const matrix&) = default;
  friend std::ostream& operator<<(std::ostream& out, const matrix& a) { return out << a.rows_ << " rows"; }

 private:
  index_t rows_, columns_, ld_;
  std::vector<T> storage_;
};

}  // namespace nuq::test
