#pragma once

#include <ostream>

#include "support/numbers.hpp"

namespace nuq::test {

// A column-major matrix with guard elements below each column. Two are equal when the guards are too.
template <class T>
class matrix {
 public:
  matrix(index_t rows, index_t columns, unsigned seed) : rows_(rows), ld_(rows + 3) {
    storage_.assign(ld_ * columns, T(77));
    const std::vector<T> values = whole_numbers<T>(rows * columns, seed);
    for (index_t j = 0; j < columns; ++j) std::copy_n(values.begin() + j * rows, rows, storage_.begin() + j * ld_);
  }

  T* data() { return storage_.data(); }
  const index_t* ld() const { return &ld_; }
  T& operator()(index_t i, index_t j) { return storage_[i + j * ld_]; }

  friend bool operator==(const matrix&, const matrix&) = default;
  friend std::ostream& operator<<(std::ostream& out, const matrix& a) { return out << a.rows_ << " rows"; }

 private:
  index_t rows_, ld_;
  std::vector<T> storage_;
};

}  // namespace nuq::test
