#pragma once

#include <memory>
#include <vector>

#include "platform/kernels/fft/vectors.hpp"

// How lines of one length are transformed. A plan is made once and only read afterwards.
namespace nuq::fft {

// One pass takes `radix` elements that lie m·s apart, transforms and multiplies them and stores them s apart: after the last
// one the frequencies stand in order.
template <class R>
struct pass_plan {
  int radix;
  index_t m, s;
  const std::complex<R>* factors;  // radix - 1 for each of the m places; the last pass needs none
};

template <class T>
struct aligned_block {
  void operator()(T* block) const { ::operator delete[](block, std::align_val_t{64}); }
};
template <class T>
using table = std::unique_ptr<T[], aligned_block<T>>;

template <class R>
struct line_plan {
  index_t length = 0;

  // Lines side by side, in passes of small radices. A length with larger prime factors has none.
  std::vector<pass_plan<R>> passes;
  std::vector<std::complex<R>> factors;

  // One long line as a matrix of `columns->length` rows and `rows->length` columns, both transformed side by side.
  std::unique_ptr<line_plan> columns, rows;
  table<cvec<R>> between;  // factors for the matrix, in the order in which the columns meet them

  // Large prime factors: as a convolution with a chirp, exp(-pi i j² / length), of a length that has small ones only.
  std::unique_ptr<line_plan> convolution;
  std::vector<std::complex<R>> chirp, spectrum;

  // Real lines of twice the length: exp(-pi i k / length).
  std::vector<std::complex<R>> combining;

  bool is_matrix() const { return columns != nullptr; }
  // Elements of work area, in cvec: for a group of lines side by side, and for one line.
  index_t group_work() const;
  index_t line_work() const;
  // Bytes that serve any number of lines, complex ones or real ones of twice the length.
  index_t work_bytes() const;
};

// With `has_reals` it also serves real lines of twice the length. Null when memory ran out.
template <class R>
std::unique_ptr<line_plan<R>> make_plan(index_t length, bool has_reals);

// Up to this length, lines side by side stay in the second-level cache.
template <class R>
inline constexpr index_t longest_in_group = 2048;

}  // namespace nuq::fft
