// Coordinates to rows and back, in arrays of the caller.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/from_coo.hpp"
#include "sparse_handle/storage/services.hpp"

namespace nuq {
namespace {

// The integers that tell the array routines what to do.
enum control { direction, row_base, coo_base, unused, capacity, selection };

template <class T, class I>
void rows_of_arrays(const I* control, const I* rows, T* values, I* columns, I* starts, I* entries, const T* coo_values,
                    const I* coo_rows, const I* coo_columns, I* result) {
  const coo_view<T, I> source{*rows, *entries, control[coo_base], coo_rows, coo_columns, coo_values};
  const bool summed = control[direction] == 2;
  if (rows_from_coo(source, control[row_base], summed, starts, columns, values) != NUQ_SPARSE_SUCCESS) *result = -1;
}

template <class T, class I>
void coordinates_of_arrays(const I* control, index_t rows, const T* values, const I* columns, const I* starts, I* entries,
                           T* coo_values, I* coo_rows, I* coo_columns, I* result) {
  const I count = starts[rows] - starts[0], wanted = control[selection];
  if (count > control[capacity]) return void(*result = 1);
  if (wanted < 1 || wanted > 3) return void(*result = 2);
  if (wanted == 3) std::copy_n(values, count, coo_values);
  if (wanted >= 2)
    for (I i = 0; i < count; ++i) coo_columns[i] = columns[i] + (control[coo_base] - control[row_base]);
  // Nothing says that the starts rise: where rows overlap, the first one counts, and none goes beyond the arrays.
  for (index_t row = rows - 1; row >= 0; --row) {
    const index_t first = std::max<index_t>(index_t{starts[row]} - control[row_base], 0);
    const index_t last = std::min<index_t>(index_t{starts[row + 1]} - control[row_base], control[capacity]);
    std::fill_n(coo_rows + first, last - first, static_cast<I>(row) + control[coo_base]);
  }
  *entries = count;
}

template <class T, class I>
void convert_arrays(const I* control, const I* rows, T* values, I* columns, I* starts, I* entries, T* coo_values, I* coo_rows,
                    I* coo_columns, I* result) {
  *result = 0;
  if (control[direction] == 0)
    coordinates_of_arrays(control, *rows, values, columns, starts, entries, coo_values, coo_rows, coo_columns, result);
  else
    rows_of_arrays(control, rows, values, columns, starts, entries, coo_values, coo_rows, coo_columns, result);
}

// New arrays for the rows of a handle in coordinate format. They have room for all its entries, also when some become one.
template <class T, class I>
int rows_of_handle(const sparse_matrix_handle<I>* handle, I** starts, I** columns, T** values) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !matrix->coo) return NUQ_SPARSE_INTERNAL;
  storage_arrays<T, I> arrays;
  const int status = rows_from_coo(*matrix->coo, arrays);
  hand_over(std::move(arrays), starts, columns, values);
  return status;
}

}  // namespace
}  // namespace nuq

NUQ_SPARSE_EXPORT(coo_csr_new_omp, rows_of_arrays)
NUQ_SPARSE_EXPORT(csrcoo, convert_arrays)
NUQ_SPARSE_EXPORT(convert_coo_to_csr, rows_of_handle)
