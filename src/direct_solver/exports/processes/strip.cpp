// One row that comes in parts from several processes, summed up in the caller's strips. The first part keeps its order and
// its repeated columns; the entries of the others join the last one of their column, or go behind the last smaller column.

#include "direct_solver/exports/processes/structure.hpp"
#include "direct_solver/processes/input_output/pieces.hpp"

namespace nuq::distributed {
namespace {

template <class T, class I>
struct strip {
  I* columns;
  T* values;
  std::int64_t block;  // numbers in a value
  I length = 0;

  T* value(I place) const { return values + place * block; }
  // Callers may want more of the strip than the row fills.
  void clear(I places) const { std::fill_n(values, std::max<I>(places, 0) * block, T{}); }

  void append(I column, const T* from) {
    columns[length] = column;
    std::copy_n(from, block, value(length++));
  }
  void add(I column, const T* from) {
    I same = -1, behind = 0;
    for (I place = 0; place < length; ++place) {
      if (columns[place] == column) same = place;
      if (columns[place] < column) behind = place + 1;
    }
    if (same >= 0) {
      std::transform(from, from + block, value(same), value(same), std::plus<>{});
      return;
    }
    std::copy_backward(columns + behind, columns + length, columns + length + 1);
    std::copy_backward(value(behind), value(length), value(length + 1));
    columns[behind] = column;
    std::copy_n(from, block, value(behind));
    ++length;
  }
};

template <class T, class I>
I sum_up(strip<T, I> sum, I row, I parts, const I* part_starts, const I* row_starts, I stride, const I* columns,
         const T* values) {
  for (I part = 0; part < parts; ++part) {
    const I* const starts = row_starts + part * stride + row;
    const I first = part == 0 ? 0 : part_starts[part];
    for (I e = first + starts[0]; e < first + starts[1]; ++e) {
      const T* const value = values + e * sum.block;
      part == 0 ? sum.append(columns[e], value) : sum.add(columns[e], value);
    }
  }
  return sum.length;
}

}  // namespace
}  // namespace nuq::distributed

#define NUQ_STRIP(prefix, R, I)                                                                                             \
  I prefix##consrt_string(const I* row, const void*, I* strip_columns, void* strip_values, I* length, const I* part_starts, \
                          const I* row_starts, const I* columns, const void* values, const I* parts, const I* table_stride, \
                          const I* matrix_type, I block_size) {                                                             \
    return *length = nuq::distributed::with_element<R>(*matrix_type, [&](auto zero) {                                       \
      using T = decltype(zero);                                                                                             \
      const nuq::distributed::strip<T, I> sum{strip_columns, static_cast<T*>(strip_values),                                 \
                                              std::int64_t{block_size} * block_size};                                       \
      sum.clear(*length);                                                                                                   \
      return sum_up(sum, *row, *parts, part_starts, row_starts, *table_stride, columns, static_cast<const T*>(values));     \
    });                                                                                                                     \
  }
NUQ_FOR_EACH_SPREAD_BUILD(NUQ_STRIP)
