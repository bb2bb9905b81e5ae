#pragma once

#include <limits>

#include "sparse_handle/eigen/handles.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {

// The length of A as a vector: no singular value is larger.
template <class T, class I>
double length_of_matrix(const sparse_matrix_handle<I>* matrix) {
  const storage_record<T, I>& a = *typed<T>(matrix)->storage;
  const index_t each = a.block_elements();
  double length = 0;
  for (index_t line = 0; line < a.lines();) {
    const index_t first = a.starts[line] - a.base;
    index_t end;  // of all lines that follow without a gap
    do end = a.ends()[line++] - a.base;
    while (line < a.lines() && a.starts[line] - a.base == end);
    length = std::hypot(length, norm_of((end - first) * each, a.values.get() + first * each));
  }
  return length;
}

// Squares of products with a matrix must be numbers too. In place of a very large or very small one stands a multiple.
template <class T, class I>
class moderate_multiple {
 public:
  // Puts a copy in the handle's place, if there is a reason. The answer is a status.
  int use(sparse_matrix_handle<I>*& a) {
    int exponent = 0;
    std::frexp(length_of_matrix<T>(a), &exponent);
    if (std::abs(exponent) < std::numeric_limits<T>::max_exponent / 4) return NUQ_SPARSE_SUCCESS;
    if (const int status = handles::to_rows(a, NUQ_SPARSE_AS_IS, copy_)) return status;
    a = copy_.get();
    exponent_ = exponent;
    const storage_record<T, I>& rows = *typed<T>(a)->storage;
    for (index_t i = 0; i < rows.lines(); ++i)
      for (index_t e = rows.starts[i] - rows.base; e < rows.ends()[i] - rows.base; ++e)
        rows.values[e] = std::ldexp(rows.values[e], -exponent);
    return NUQ_SPARSE_SUCCESS;
  }
  // From numbers that belong to the multiple, to some power, to those of the matrix.
  void restore(index_t count, T* numbers, int power = 1) const {
    for (index_t i = 0; i < count && exponent_ != 0; ++i) numbers[i] = std::ldexp(numbers[i], power * exponent_);
  }

 private:
  handles::own<I> copy_;
  int exponent_ = 0;
};

}  // namespace nuq
