#pragma once

#include <algorithm>

#include "blas/round_up.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "sparse_blas/slices.hpp"
#include "sparse_handle/optimize/sliced.hpp"
#include "sparse_handle/solve/dense_columns.hpp"

// Solves with several right-hand sides: their unknowns stand side by side, so that each entry of the matrix meets a whole
// vector of them.
namespace nuq {

// One triangle, row by row: the diagonals of its slices (solve/slices.hpp) and the entries that stand by rows. Either may be
// missing.
template <class T, class I>
struct triangle_rows {
  bool forward, unit;
  const I *slice_starts, *diagonals;
  const T* diagonal_values;
  const I *row_starts, *columns;
  const T *values, *reciprocal;
};

namespace several_sides_details {

template <int width, class T, class Add>
NUQ_INLINE_IN_CLONES void add_entries(index_t first, index_t last, T* sums, const Add& add) {
  while (first < last) {
    T slice[width] = {};
    for (const index_t stop = std::min(last, first + slice_length); first < stop; ++first) add(slice, first);
    for (int w = 0; w < width; ++w) sums[w] += slice[w];
  }
}

// `first_slice` is that of the first row; an upper triangle counts its slices from the last rows on.
template <int width, class T, class I>
NUQ_INLINE_IN_CLONES void solve_rows(const triangle_rows<T, I>& a, range rows, index_t first_slice, const T* rest, T* unknowns,
                                     index_t ld) {
  for (index_t i = 0; i < rows.length; ++i) {
    const index_t at = a.forward ? i : rows.length - 1 - i, row = rows.start + at;
    const auto add = [&](T* sums, T value, index_t column) {
      const T* const x = unknowns + column * ld;
      for (int w = 0; w < width; ++w) sums[w] += times(value, x[w]);
    };
    T sums[width] = {};
    if (a.slice_starts) {
      const index_t lane = at % slice_height, slice = first_slice + (a.forward ? at : -at) / slice_height;
      add_entries<width>(a.slice_starts[slice], a.slice_starts[slice + 1], sums, [&](T* to, index_t d) {
        if (const T value = a.diagonal_values[d * slice_height + lane]; value != T{}) add(to, value, a.diagonals[d] + lane);
      });
    }
    if (a.row_starts)
      add_entries<width>(a.row_starts[row], a.row_starts[row + 1], sums,
                         [&](T* to, index_t p) { add(to, a.values[p], a.columns[p]); });
    for (int w = 0; w < width; ++w) {
      const T left = rest[at * width + w] - sums[w];
      unknowns[row * ld + w] = a.unit ? left : times(left, a.reciprocal[row]);
    }
  }
}

// Compiled for each kind of processor. Complex numbers have constructors and stay as they are.
#define NUQ_SIDES(T, I, clones)                                                                                             \
  clones inline void solve_eight(const triangle_rows<T, I>& a, range rows, index_t first_slice, const T* rest, T* unknowns, \
                                 index_t ld) {                                                                              \
    solve_rows<8>(a, rows, first_slice, rest, unknowns, ld);                                                                \
  }                                                                                                                         \
  clones inline void solve_four(const triangle_rows<T, I>& a, range rows, index_t first_slice, const T* rest, T* unknowns,  \
                                index_t ld) {                                                                               \
    solve_rows<4>(a, rows, first_slice, rest, unknowns, ld);                                                                \
  }
NUQ_SIDES(float, std::int32_t, NUQ_PROCESSOR_CLONES)
NUQ_SIDES(float, std::int64_t, NUQ_PROCESSOR_CLONES)
NUQ_SIDES(double, std::int32_t, NUQ_PROCESSOR_CLONES)
NUQ_SIDES(double, std::int64_t, NUQ_PROCESSOR_CLONES)
NUQ_SIDES(cfloat, std::int32_t, )
NUQ_SIDES(cfloat, std::int64_t, )
NUQ_SIDES(cdouble, std::int32_t, )
NUQ_SIDES(cdouble, std::int64_t, )
#undef NUQ_SIDES

}  // namespace several_sides_details

template <class T>
class several_sides {
 public:
  several_sides(index_t columns, T alpha, dense_columns<const T> x, dense_columns<T> y)
      : columns_(columns), alpha_(alpha), x_(x), y_(y) {}

  // Solutions by rows may be their own place for the unknowns; others need memory for them, which may be missing.
  bool provide_unknowns(index_t rows, bool in_place) {
    ld_ = round_up(columns_, least_width);
    if (in_place && y_.column_step == 1 && ld_ == columns_) {
      unknowns_ = y_.data, ld_ = y_.row_step;
      return true;
    }
    own_ = make_work<T>(rows * ld_);
    unknowns_ = own_.get();
    return !!own_;
  }

  // Some rows of the triangle, of which row i is row_of(i) of the right-hand sides.
  template <class I, class RowOf>
  void solve(const triangle_rows<T, I>& a, range rows, index_t first_slice, const RowOf& row_of) const {
    T rest[most_rows * most_width];
    for (index_t j = 0; j < columns_;) {
      const index_t width = columns_ - j > least_width ? most_width : least_width, some = std::min(width, columns_ - j);
      std::fill_n(rest, rows.length * width, T{});
      for (index_t i = 0; i < rows.length; ++i)
        for (index_t w = 0; w < some; ++w) rest[i * width + w] = times(alpha_, x_(row_of(rows.start + i), j + w));
      using namespace several_sides_details;
      width == most_width ? solve_eight(a, rows, first_slice, rest, unknowns_ + j, ld_)
                          : solve_four(a, rows, first_slice, rest, unknowns_ + j, ld_);
      j += width;
    }
  }
  // Row i is row_of(i) of the triangle.
  template <class RowOf>
  void store(range rows, const RowOf& row_of) const {
    if (unknowns_ == y_.data) return;
    const auto copy = [&](index_t i, index_t j) { y_(i, j) = unknowns_[row_of(i) * ld_ + j]; };
    if (y_.row_step == 1)
      for (index_t j = 0; j < columns_; ++j)
        for (index_t i = rows.start; i < rows.end(); ++i) copy(i, j);
    else
      for (index_t i = rows.start; i < rows.end(); ++i)
        for (index_t j = 0; j < columns_; ++j) copy(i, j);
  }

  static constexpr index_t most_rows = 64;  // of one call

 private:
  static constexpr index_t least_width = 4, most_width = 8;

  index_t columns_;
  T alpha_;
  dense_columns<const T> x_;
  dense_columns<T> y_;
  T* unknowns_ = nullptr;
  index_t ld_ = 0;
  work_array<T> own_;
};

}  // namespace nuq
