// Storage of each slice's diagonals: made for repeated products, and its driver.

#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/optimize/slices.hpp"

namespace nuq {
namespace {

// Values of one place are added up. `marks` tells a diagonal's place, as a negative number.
template <class T, class I>
void fill_slice(const line_view<T, I>& a, index_t slice, I* marks, loc_diag_data<T, I>& data) {
  // The slice's own stretch of offsets has exactly as many slots as count_diagonals found, and
  // nothing checks the bound here, so both passes must agree on what a diagonal is.
  I* const first = &data.offsets[data.starts[slice]];
  I* last = first;
  for_each_diagonal(a, slice, marks, [&](index_t diagonal) { *last++ = static_cast<I>(diagonal); });
  std::sort(first, last);
  // Sorted places are stored as -1, -2, -3 and so on; the third diagonal gets -3, which the loop
  // below turns back into place 2.
  for (I* diagonal = first; diagonal < last; ++diagonal) marks[*diagonal] = static_cast<I>(first - diagonal - 1);

  T* const values = &data.values[index_t{data.starts[slice]} * slice_height];
  // Entries are added to what is already there, so the filler must be written first; places
  // without an entry keep it.
  std::fill_n(values, (last - first) * slice_height, filler<T>());
  const range rows = rows_of_slice(slice, a.lines);
  for (index_t lane = 0; lane < rows.length; ++lane)
    for (index_t p = a.first(rows.start + lane); p < a.last(rows.start + lane); ++p) {
      // A diagonal is the zero-based column less the lane, so column 7 in lane 2 lies on diagonal
      // 5. It can be negative in the first columns, and marks must allow such an index.
      const index_t place = -(index_t{marks[a.indices[p] - a.base - lane]} + 1);
      T& value = values[place * slice_height + lane];
      value = as_entry(value + a.values[p]);
    }
}

template <class T, class I>
int build(const line_view<T, I>& a, loc_diag_data<T, I>& data) {
  if (a.lines < slice_height || a.width < slice_height) return NUQ_SPARSE_INTERNAL;
  const index_t slices = slices_of(a.lines);
  data.slices = static_cast<I>(slices);
  data.starts = make_work<I>(slices + 1);
  if (!data.starts) return NUQ_SPARSE_NO_MEMORY;
  const bool counted = visit_slices(a, [&](range some, I* marks) {
    // Counts go one slot ahead, so that summing turns starts[s] into the number of diagonals
    // before slice s: counts 3, 5, 2 become 0, 3, 8, 10. Each slice writes only its own slot.
    for (index_t slice = some.start; slice < some.end(); ++slice)
      data.starts[slice + 1] = static_cast<I>(count_diagonals(a, slice, marks));
  });
  if (!counted) return NUQ_SPARSE_NO_MEMORY;
  if (!add_up(data.starts.get(), slices, slice_height)) return NUQ_SPARSE_INTERNAL;

  // Valid only after the summing, when the last slot holds the total that sizes both arrays.
  const index_t diagonals = data.starts[slices];
  data.partition = make_partition(data.starts.get(), slices, dia_partition_size);
  data.offsets = make_work<I>(diagonals);
  data.values = make_work<T>(diagonals * slice_height);
  if (!data.partition || !data.offsets || !data.values) return NUQ_SPARSE_NO_MEMORY;
  const bool filled = visit_slices(a, [&](range some, I* marks) {
    for (index_t slice = some.start; slice < some.end(); ++slice) fill_slice(a, slice, marks, data);
  });
  return filled ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

}  // namespace

template <class T, class I>
int provide_dia(storage_record<T, I>& record) {
  return provide_sliced<T, I>(record, &optimized_data<T, I>::dia, build<T, I>);
}
template <class T, class I>
int convert_dia(sparse_matrix_handle<I>* handle, int operation) {
  return provide_for<T, I>(handle, operation, provide_dia);
}

template <class T, class I>
int multiply_diagonals(const loc_diag_data<T, I>& a, I rows, I columns, const T* values, const T* x, T* y, T alpha, T beta) {
  const I* const partition = a.partition.get();
  const I tail = rows % slice_height;
  const int threads = paying_for<T, I>(nuq_serv_get_max_threads(), index_t{a.starts[a.slices]} * slice_height);
  // The last slot of the partition holds the number of parts, not a slice bound.
  take_parts(threads, static_cast<int>(partition[dia_partition_size - 1]), [&](int part) {
    const I first = partition[part], last = partition[part + 1];
    if (first >= last) return;
    // Only the part that ends at the last slice sees the tail, and that slice is then left out of
    // the full ones. With slices of 8, 18 rows give two full slices and a rest of 2; with 16 rows
    // the rest is 0 and both count as full.
    const I rest = last == a.slices ? tail : I{0};
    // Counted in diagonals: offsets advance by one for each, values by slice_height.
    const index_t from = a.starts[first];
    sparse_kernel::dia_mv_ker<T, I>(last - first - (rest ? 1 : 0), rest, columns, &a.starts[first], &a.offsets[from],
                                    values + from * slice_height, x, y + index_t{first} * slice_height, alpha, beta);
  });
  return NUQ_SPARSE_SUCCESS;
}

#define NUQ_INSTANTIATE(p, T, w, I)                      \
  template int provide_dia<T, I>(storage_record<T, I>&); \
  template int multiply_diagonals(const loc_diag_data<T, I>&, I, I, const T*, const T*, T*, T, T);
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

}  // namespace nuq

NUQ_SPARSE_EXPORT(convert_dia, convert_dia)
