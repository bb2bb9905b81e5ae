// y = op(A) x with the solver's matrix, as rows of numbers or of square blocks.

#include <limits>

#include "direct_solver/exports/refinement/exports.hpp"
#include "direct_solver/refinement/residual.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {
namespace {

// Operations as their callers number them; others than 0 to 2 count as the one that the kind of matrix leaves to tell apart.
transposition operation_for(matrix_kind kind, std::int64_t code) {
  if (code == 0) return transposition::none;
  if (code == 2 || (code != 1 && kind == matrix_kind::complex_symmetric)) return transposition::conjugate_transposed;
  return transposition::transposed;
}

// The classic products take blocks by rows only with indices from 0. The caller's arrays stay as they are: others may read
// them.
template <class T, class I>
void multiply_blocks_by_row(const product_letters& letters, I n, I vectors, I b, const I* start, const I* columns,
                            const T* values, const T* x, T* y) {
  const T one(1), zero(0);
  const std::int64_t count = start[n] - start[0], length = std::int64_t{n} * b;
  const work_array<I> from_zero = make_work<I>(n + 1 + count);
  if (!from_zero) {  // nobody takes a status: this is seen
    std::fill_n(y, length * vectors, T(std::numeric_limits<real_of<T>>::quiet_NaN()));
    return;
  }
  I *const starts = from_zero.get(), *const indices = starts + n + 1;
  std::transform(start, start + n + 1, starts, [&](I s) { return s - start[0]; });
  std::transform(columns, columns + count, indices, [](I column) { return column - 1; });
  // Several vectors would have to stand by rows, too.
  for (I v = 0; v < vectors; ++v) {
    bsrmv<T, I>(letters.operation, &n, &n, &b, &one, letters.descriptor, values, indices, starts, starts + 1, x + v * length,
                &zero, y + v * length);
  }
}

template <class T, class I>
void multiply_matrix(const I* operation, const I* n, const I* vectors, const I* matrix_type, const I* by_row, const I* start,
                     const I* columns, const T* values, const T* x, T* y, const I* block_size) {
  const matrix_kind kind = static_cast<matrix_kind>(*matrix_type);
  const bool rows_in_blocks = *by_row == 1 && *block_size > 1;
  const product_letters letters(kind, operation_for(kind, *operation), rows_in_blocks);
  if (*vectors < 1) return;
  if (*block_size <= 1) return multiply(letters, *n, start, columns, values, *vectors, x, T(0), y);
  if (rows_in_blocks) return multiply_blocks_by_row(letters, *n, *vectors, *block_size, start, columns, values, x, y);
  const T one(1), zero(0);
  if (*vectors == 1) {
    return bsrmv<T, I>(letters.operation, n, n, block_size, &one, letters.descriptor, values, columns, start, start + 1, x,
                       &zero, y);
  }
  const I length = *n * *block_size;
  bsrmm<T, I>(letters.operation, n, vectors, n, block_size, &one, letters.descriptor, values, columns, start, start + 1, x,
              &length, &zero, y, &length);
}

}  // namespace
}  // namespace nuq::solver

#define NUQ_PRODUCT(name, T, I)                                                                                                \
  void name(const I* operation, const I* n, const I* vectors, const I* matrix_type, const I* by_row, const I*, const I* start, \
            const I* columns, const T* values, const T* x, T* y, const void*, const I* block_size) {                           \
    nuq::solver::multiply_matrix(operation, n, vectors, matrix_type, by_row, start, columns, values, x, y, block_size);        \
  }
#define NUQ_PRODUCTS(prefix, R, I)        \
  NUQ_PRODUCT(prefix##amuxy_zarelo, R, I) \
  NUQ_PRODUCT(prefix##c_amuxy_zarelo, std::complex<R>, I)
NUQ_FOR_EACH_REFINEMENT_BUILD(NUQ_PRODUCTS)
