#pragma once

#include <limits>

#include "sparse_handle/eigen/handles.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {

// Refuses a matrix that isn't its own transpose, such as one triangle with a general descriptor: the iterations would converge
// to numbers that are nobody's eigenvalues. One random vector tells. What rounding has made of a symmetric matrix passes, even
// if its numbers were found in single precision: that changes eigenvalues by less than the entries' own errors do.
template <class T, class I>
int check_symmetry(const sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, index_t n) {
  if (of_a.type == NUQ_SPARSE_SYMMETRIC || of_a.type == NUQ_SPARSE_HERMITIAN) return NUQ_SPARSE_SUCCESS;
  const auto x = make_work<T>(n), difference = make_work<T>(n);
  if (!x || !difference) return NUQ_SPARSE_NO_MEMORY;
  random_numbers{{0, 0, 0, 1}}.fill(2, n, x.get());
  if (const int status = handles::mv(NUQ_SPARSE_AS_IS, T{1}, a, of_a, x.get(), T{}, difference.get())) return status;
  constexpr double epsilon = std::numeric_limits<T>::epsilon();
  const double tolerance = std::max(std::sqrt(epsilon), 1e-5), rounding_of_all = 10 * epsilon * norm_of(n, difference.get());
  if (const int status = handles::mv(NUQ_SPARSE_TRANSPOSED, T{1}, a, of_a, x.get(), T{-1}, difference.get())) return status;
  // Line by line: beside one very large entry the others would count as rounding errors.
  const storage_record<T, I>& lines = *typed<T>(a)->storage;
  for (index_t line = 0; line < lines.lines(); ++line) {
    const index_t each = lines.block_elements(), first = (lines.starts[line] - lines.base) * each;
    const index_t length = (lines.ends()[line] - lines.starts[line]) * each;
    const double size = length > 0 ? norm_of(length, lines.values.get() + first) : 0;
    const double found = norm_of(lines.block_size, difference.get() + line * lines.block_size);
    if (found > tolerance * size + rounding_of_all) return NUQ_SPARSE_NOT_SUPPORTED;
  }
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
