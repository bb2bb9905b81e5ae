#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/exports.hpp"

// Storages for repeated products, in slices of 8 rows which vector registers take side by side. Places that no entry fills have
// the value `filler`; a kernel that meets a sum that isn't finite forms it again without them, because 0 times infinity isn't
// a number.
namespace nuq {

inline constexpr int slice_height = 8;
inline constexpr int esb_partition_size = 256, dia_partition_size = 128;

// Every row is as long as its slice's longest. Entry k of row r stands at 8 * k + r behind the slice's start.
template <class T, class I>
struct esb_data {
  I slices = 0, height = slice_height;
  held_array<I> partition, starts, columns;
  held_array<T> values = {};
};

// The diagonals of each slice, by their column in the slice's first row, which may be negative: 8 values for each.
template <class T, class I>
struct loc_diag_data {
  I slices = 0;
  held_array<I> partition, starts, offsets;
  held_array<T> values = {};
};

// Leave the storage on the record.
template <class T, class I>
int provide_esb(storage_record<T, I>& record);
template <class T, class I>
int provide_dia(storage_record<T, I>& record);

enum class sliced_format { none, esb, dia };
// Which of them makes products faster, by the memory that each would take.
template <class T, class I>
sliced_format fastest_format(const storage_record<T, I>& record);

template <class T, class I>
int xesb0ng_mv(I rows, I columns, I height, I slices, const I* starts, const I* indices, T alpha, T beta, const T* values,
               const T* x, T* y, const I* partition);
template <class T, class I>
int xesb0ng_dotmv(I rows, I columns, I height, I slices, const I* starts, const I* indices, T alpha, T beta, const T* values,
                  const T* x, T* y, T* d, const I* partition);
template <class T, class I>
int multiply_diagonals(const loc_diag_data<T, I>& a, I rows, I columns, const T* values, const T* x, T* y, T alpha, T beta);

}  // namespace nuq
