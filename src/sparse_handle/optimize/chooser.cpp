// Chooses the storage for repeated products of a general matrix with a vector. A product takes as long as its memory takes to
// read, so the sizes decide; where padded slices are little larger than rows, they win by their vectors.

#include "sparse_handle/optimize/slices.hpp"

namespace nuq {
namespace {

constexpr index_t rounded_up(index_t length, index_t step) { return (length + step - 1) / step * step; }

// What a row of so many entries costs in registers of 4 or 8 numbers.
constexpr index_t padded(index_t length) { return length <= 4 ? rounded_up(length, 4) + 4 : rounded_up(length, 8) + 8; }

template <class T, class I>
sliced_format choose(const line_view<T, I>& a) {
  const index_t rows = a.lines, slices = slices_of(rows), entries = a.entries();
  std::atomic<index_t> diagonals = 0, in_slices = 0, in_rows = 0;
  const bool counted = visit_slices(a, [&](range some, I* marks) {
    index_t own_diagonals = 0, longest = 0, own_rows = 0;
    for (index_t slice = some.start; slice < some.end(); ++slice) {
      own_diagonals += count_diagonals(a, slice, marks);
      longest += longest_row(a, slice);
      const range lines = rows_of_slice(slice, rows);
      for (index_t row = lines.start; row < lines.end(); ++row) own_rows += padded(a.last(row) - a.first(row));
    }
    diagonals += own_diagonals, in_slices += slice_height * longest, in_rows += own_rows;
  });
  if (!counted) return sliced_format::none;

  constexpr double index_size = sizeof(I), value_size = sizeof(T), entry_size = index_size + value_size;
  const double as_rows = entries * entry_size + (rows + 1) * index_size;
  const double as_slices = in_slices * entry_size + (slices + 1) * index_size;
  const double as_diagonals = (slices + diagonals + 1) * index_size + slice_height * diagonals * value_size;

  const bool fits = in_slices <= std::numeric_limits<I>::max();
  if (as_diagonals / as_rows < 1.05) return sliced_format::dia;
  if (as_slices < as_rows && fits) return sliced_format::esb;
  if (static_cast<double>(in_rows) / in_slices < 1.15) return sliced_format::none;
  if (static_cast<double>(entries) / rows < 8 || !fits) return sliced_format::none;
  return sliced_format::esb;
}

}  // namespace

template <class T, class I>
sliced_format fastest_format(const storage_record<T, I>& record) {
  return record.is_packed() ? choose(view_of(record)) : sliced_format::none;
}
template <class T, class I>
int inspector_gen_mv(sparse_matrix_handle<I>* handle, int operation) {
  typed_handle<T, I>* const matrix = typed<T>(handle);
  const storage_record<T, I>* const record = matrix ? record_serving(*matrix, operation) : nullptr;
  return record ? static_cast<int>(fastest_format(*record)) : 0;
}

#define NUQ_INSTANTIATE(p, T, w, I) template sliced_format fastest_format(const storage_record<T, I>&);
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

}  // namespace nuq

NUQ_SPARSE_EXPORT(inspector_gen_mv, inspector_gen_mv)
