#pragma once

#include <memory>
#include <new>
#include <vector>

#include "platform/core/services.h"
#include "platform/kernels/fft/root_table.hpp"
#include "platform/kernels/vectors.hpp"

// How lines of one length are transformed. A plan is made once and only read afterwards.
namespace nuq::fft {

using namespace vectors;

// One pass takes `radix` elements that lie m·s apart, transforms and multiplies them and stores them s apart: after the last
// one the frequencies stand in order.
template <class R>
struct pass_plan {
  int radix;
  index_t m, s;
  const std::complex<R>* factors;  // radix - 1 for each of the m places; the last pass needs none
};

// Tables of long lines in the core layer's memory, which has large pages: to touch small ones for the first time takes longer
// than to compute what stands in them.
template <class T>
struct core_memory {
  using value_type = T;
  core_memory() = default;
  template <class U>
  core_memory(const core_memory<U>&) {}
  T* allocate(std::size_t count) const {
    void* const block = nuq_serv_malloc(count * sizeof(T), 64);
    if (!block) throw std::bad_alloc();
    return static_cast<T*>(block);
  }
  void deallocate(T* block, std::size_t) const { nuq_serv_free(block); }
  bool operator==(const core_memory&) const { return true; }
};
template <class T>
using table = std::vector<T, core_memory<T>>;

// One line as a matrix whose columns and rows fit into registers, `together` of them in a vector of complex elements. The
// factors for `together` columns follow each other row by row: those for the real parts, then those for the imaginary ones.
template <class R>
struct fold_plan {
  int together = 0, rows = 0, columns = 0;  // 0 for lengths that have no such sides
  bool fills_lanes = false;                 // else many lines go better side by side
  table<R> factors;
};

// Roots of unity that would take as much memory as a long line, and as long to read as to make. Each vector of them is its
// first one times 1 + a step.
inline constexpr index_t made_together = 64;  // vectors
template <class R>
struct vector_steps {
  std::unique_ptr<root_table> roots;
  table<cvec<R>> steps;
};

// The factors of a matrix, in the order in which groups of columns meet them: all, or for a long line a step for each row,
// the same ones in each group.
template <class R>
struct matrix_factors {
  table<cvec<R>> all;
  vector_steps<R> made;
};

template <class R>
struct line_plan {
  index_t length = 0;
  bool are_columns = false;  // of an array: the next element of a line may be further than the next line

  // Lines side by side, in passes of small radices. A length with larger prime factors has none.
  std::vector<pass_plan<R>> passes;
  table<std::complex<R>> factors;

  // Some short lines take the sums that define their frequencies: cos and -sin of what every element meets.
  table<R> sums;

  fold_plan<R> fold;
  // A line that has none, if it isn't long: a matrix of 4 or 2 columns, each of `narrow->length` elements, which stand in one
  // vector. The factors follow the vectors: those for the real parts, then those for the imaginary ones.
  std::unique_ptr<line_plan> narrow;
  table<R> narrow_factors;

  // One long line as a matrix of `columns->length` rows and `rows->length` columns, both transformed side by side.
  std::unique_ptr<line_plan> columns, rows;
  matrix_factors<R> between;

  // Large prime factors: as a convolution with a chirp, exp(-pi i j² / length), of a length that has small ones only. A line
  // too long for groups stays in its convolution's matrix, whose upper rows need a spectrum; the others mirror it. Of its
  // chirp, which is as even, it has the elements from -width to length / 2 + width.
  std::unique_ptr<line_plan> convolution;
  table<std::complex<R>> chirp, spectrum;
  table<cvec<R>> upper_spectrum;
  // Such a line of reals needs half of its frequencies only, and a shorter convolution if they stand some rows further.
  index_t half = 0, first_row_of_half = 0;

  // Real lines of twice the length: exp(-pi i k / length).
  table<std::complex<R>> combining;
  vector_steps<R> made_combining;

  bool is_matrix() const { return columns != nullptr; }
  bool has_matrix() const { return convolution ? convolution->is_matrix() : is_matrix(); }
  // Elements of work area, in cvec: for a buffer of a group of lines side by side, of which there are two, and for one line.
  index_t buffer() const { return convolution ? convolution->length : length; }
  index_t line_work() const;
  bool has_group_passes() const { return convolution || !passes.empty() || length == 1; }
  // Whether long lines may stand side by side, if they were planned for that.
  bool have_room_as_columns() const { return are_columns && is_matrix() && !between.all.empty(); }
  // Bytes that serve any number of lines, complex ones or real ones of twice the length.
  index_t work_bytes() const;
};

// For complex lines, and for real ones. Null when memory ran out.
template <class R>
std::unique_ptr<line_plan<R>> make_plan(index_t length, bool are_columns = false);
template <class R>
std::unique_ptr<line_plan<R>> make_real_plan(index_t reals, bool are_columns = false);
// Before anything is planned.
template <class R>
bool becomes_matrix(index_t length);

// Up to this length one line takes fewer steps as a narrow matrix than as a square one.
inline constexpr index_t longest_narrow = 1024;

// Up to this length, lines side by side stay in the second-level cache.
template <class R>
inline constexpr index_t longest_in_group = 2048;

}  // namespace nuq::fft
