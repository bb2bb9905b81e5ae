// Storage of padded slices: made for repeated products, and its drivers.

#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/optimize/slices.hpp"

namespace nuq {
namespace {

template <class T, class I>
void fill_slice(const line_view<T, I>& a, index_t slice, esb_data<T, I>& data) {
  const range rows = rows_of_slice(slice, a.lines);
  // starts counts stored places here, so dividing by the height gives back the length of the
  // slice's longest row.
  const index_t start = data.starts[slice], width = (data.starts[slice + 1] - start) / slice_height;
  for (index_t lane = 0; lane < slice_height; ++lane) {
    const index_t row = rows.start + lane;
    // Lanes past the last row get length 0 and are never looked up in the matrix; they are filled
    // wholly with padding.
    const index_t first = row < rows.end() ? a.first(row) : 0, length = row < rows.end() ? a.last(row) - first : 0;
    for (index_t k = 0; k < width; ++k) {
      // Numbers lie lane by lane within each step of k, so neighbours in memory belong to
      // neighbouring rows. With a height of 8 and a start of 64, entry 3 of lane 2 goes to 64 + 24
      // + 2 = 90.
      const index_t place = start + k * slice_height + lane;
      // Columns are stored zero-based whatever the matrix's base, and padding names column 0, so
      // that it too points into x.
      data.columns[place] = k < length ? a.indices[first + k] - a.base : I{0};
      data.values[place] = k < length ? as_entry(a.values[first + k]) : filler<T>();
    }
  }
}

template <class T, class I>
int build(const line_view<T, I>& a, esb_data<T, I>& data) {
  const index_t slices = slices_of(a.lines);
  if (slices < 1) return NUQ_SPARSE_INTERNAL;
  data.slices = static_cast<I>(slices);
  data.starts = make_work<I>(slices + 1);
  if (!data.starts) return NUQ_SPARSE_NO_MEMORY;
  for (index_t slice = 0; slice < slices; ++slice) data.starts[slice + 1] = static_cast<I>(longest_row(a, slice));
  if (!add_up(data.starts.get(), slices, slice_height)) return NUQ_SPARSE_INTERNAL;
  // The sums so far count widths; scaling makes them places. Widths 3 and 5 give 0, 3, 8 and, at
  // height 8, 0, 24, 64. The partition and both arrays below rely on the scaled values, so this
  // must come first.
  for (index_t slice = 1; slice <= slices; ++slice) data.starts[slice] *= slice_height;

  data.partition = make_partition(data.starts.get(), slices, esb_partition_size);
  data.columns = make_work<I>(data.starts[slices]);
  data.values = make_work<T>(data.starts[slices]);
  if (!data.partition || !data.columns || !data.values) return NUQ_SPARSE_NO_MEMORY;
  const I* const bounds = data.partition.get();
  const int parts = static_cast<int>(bounds[esb_partition_size - 1]);
  take_parts(paying_for<T, I>(nuq_serv_get_max_threads(), 2 * a.entries()), parts, [&](int part) {
    // The bounds give each slice to one part, and a slice fills only its own stretch, so the parts
    // need no locking.
    for (index_t slice = bounds[part]; slice < bounds[part + 1]; ++slice) fill_slice(a, slice, data);
  });
  return NUQ_SPARSE_SUCCESS;
}

// A part of the slices; `rest` are the rows of the last slice, if the part has that.
template <class I>
struct slice_part {
  I first, last, rest;
};
template <class I>
slice_part<I> part_of_slices(const I* partition, int part, I rows, I height, I slices) {
  const I first = partition[part], last = partition[part + 1];
  // Unlike the tail in the diagonal storage, a full last slice gives the whole height, not 0: at
  // height 8, 21 rows in 3 slices leave 5, and 24 rows leave 8. A part that stops earlier gets 0.
  return {first, last, last >= slices ? rows - (slices - 1) * height : I{0}};
}
template <class I>
int parts_in(const I* partition) {
  return static_cast<int>(partition[esb_partition_size - 1]);
}

// The kernels for 4 and 8 have their height built in and must share one signature; the general one
// takes the height as an extra first argument.
template <class Kernel, class AnyKernel, class I, class... Arguments>
void call_by_height(Kernel* for_4, Kernel* for_8, AnyKernel* for_any, I height, Arguments... arguments) {
  if (height == 4)
    for_4(arguments...);
  else if (height == 8)
    for_8(arguments...);
  else
    for_any(height, arguments...);
}

}  // namespace

template <class T, class I>
int provide_esb(storage_record<T, I>& record) {
  return provide_sliced<T, I>(record, &optimized_data<T, I>::esb, build<T, I>);
}
template <class T, class I>
int convert_esb(sparse_matrix_handle<I>* handle, int operation) {
  return provide_for<T, I>(handle, operation, provide_esb);
}

template <class T, class I>
int xesb0ng_mv(I rows, I, I height, I slices, const I* starts, const I* indices, T alpha, T beta, const T* values, const T* x,
               T* y, const I* partition) {
  // Threads are judged by the stored places, padding included, because the kernels work through
  // that as well.
  take_parts(paying_for<T, I>(nuq_serv_get_max_threads(), starts[slices]), parts_in(partition), [&](int part) {
    const auto [first, last, rest] = part_of_slices(partition, part, rows, height, slices);
    // Values and indices are shifted to the part's first place, while starts keep their absolute
    // numbers; the two pointers into starts give the begin and end of each slice.
    const index_t from = starts[first];
    call_by_height(sparse_kernel::xESB_SpMV_4<T, I>, sparse_kernel::xESB_SpMV_8<T, I>, sparse_kernel::xESB_SpMV<T, I>, height,
                   first, last, rest, slices, values + from, indices + from, starts + first, starts + first + 1, x,
                   y + index_t{first} * height, I{0}, alpha, beta);
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int xesb0ng_dotmv(I rows, I, I height, I slices, const I* starts, const I* indices, T alpha, T beta, const T* values,
                  const T* x, T* y, T* d, const I* partition) {
  // Works like the product above, but each part also collects its dot product in a local share,
  // and sum_of_parts adds the shares into d, so no two parts write the same sum.
  const int threads = paying_for<T, I>(nuq_serv_get_max_threads(), starts[slices]);
  *d = sum_of_parts<T>(threads, parts_in(partition), [&](int part) {
    const auto [first, last, rest] = part_of_slices(partition, part, rows, height, slices);
    const index_t from = starts[first];
    T share{};
    call_by_height(sparse_kernel::ESB_SpDOTMV_4<T, I>, sparse_kernel::ESB_SpDOTMV_8<T, I>, sparse_kernel::ESB_SpDOTMV<T, I>,
                   height, first, last, rest, slices, values + from, indices + from, starts + first, starts + first + 1, x,
                   y + index_t{first} * height, &share, I{0}, alpha, beta);
    return share;
  });
  return NUQ_SPARSE_SUCCESS;
}

// The templates are defined in this file, so other files can link only to the type pairs
// instantiated here.
#define NUQ_INSTANTIATE(p, T, w, I)                           \
  template decltype(xesb0ng_mv<T, I>) xesb0ng_mv<T, I>;       \
  template decltype(xesb0ng_dotmv<T, I>) xesb0ng_dotmv<T, I>; \
  template int provide_esb<T, I>(storage_record<T, I>&);
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

}  // namespace nuq

NUQ_SPARSE_EXPORT(convert_esb, convert_esb)
NUQ_SPARSE_EXPORT(xesb0ng___mv, xesb0ng_mv)
NUQ_SPARSE_EXPORT(xesb0ng___dotmv, xesb0ng_dotmv)
