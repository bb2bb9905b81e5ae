#pragma once

#include <algorithm>
#include <cmath>

#include "blas/shared_kernels.hpp"
#include "lapack/common/dot.hpp"
#include "lapack/common/region.hpp"
#include "threading/paying_threads.hpp"

// Cholesky factorization and solution on the packed triangle itself, where no memory can be had for unpacked blocks. The
// elements of a column stand side by side, so everything is made of dot products with columns and of sums of columns.
namespace nuq::cholesky {

template <class T>
struct packed_triangle {
  bool is_upper;
  index_t n;
  T* elements;

  // column(c)[i] is the element in row i.
  T* column(index_t c) const { return elements + (is_upper ? c * (c + 1) / 2 : c * (2 * n - c - 1) / 2); }
  range beside_diagonal(index_t c) const { return is_upper ? range{0, c} : range{c + 1, n - c - 1}; }
};

template <class T>
class in_place_factorization {
 public:
  in_place_factorization(const char* uplo, index_t n, T* ap) : a_{same_letter(uplo, 'U'), n, ap} {}

  // Threads bring the columns of a block up to date with all earlier ones, then one finishes the block. `is_stopped(columns)`
  // is asked in between. Returns the first column that isn't positive, counted from 1, or `stopped`.
  template <class Question>
  index_t run(index_t width, int threads, index_t stopped, const Question& is_stopped) const {
    constexpr index_t too_short_for_threads = 128;  // columns at the end of a lower triangle
    const index_t shared = a_.is_upper ? a_.n : std::max<index_t>(a_.n - too_short_for_threads, 0);
    for (index_t start = 0; start < shared; start += width) {
      const range block = clipped(start, width, shared);
      run_region(paying(threads, block), [&](int rank, int size) {
        const range own = split::balanced(block.length, size, rank);
        for (index_t i = 0; i < start; ++i) {
          for (index_t c = start + own.start; c < start + own.end(); ++c) bring_up_to_date(c, i);
        }
      });
      if (is_stopped(block.end())) return stopped;
      if (const index_t failed = finish(block, start)) return failed;
    }
    return finish({shared, a_.n - shared}, 0);
  }

 private:
  // Column c with the finished column i, i < c: in an upper triangle, that gives row i.
  void bring_up_to_date(index_t c, index_t i) const {
    T *const own = a_.column(c), *const earlier = a_.column(i);
    if (a_.is_upper) {
      own[i] = (own[i] - dot({0, i}, earlier, own)) / conjugate(earlier[i]);
      return;
    }
    const T factor = -conjugate(earlier[c]);
    const index_t count = a_.n - c, one = 1;
    xaxpy(&count, &factor, earlier + c, &one, own + c, &one);
  }

  // The columns before `first` have been taken into account.
  index_t finish(range columns, index_t first) const {
    for (index_t c = columns.start; c < columns.end(); ++c) {
      for (index_t i = first; i < c; ++i) bring_up_to_date(c, i);
      T* const own = a_.column(c);
      const real_of<T> square = std::real(own[c]) - (a_.is_upper ? std::real(dot({0, c}, own, own)) : 0);
      own[c] = square <= 0 ? square : std::sqrt(square);
      if (square <= 0) return c + 1;
      if (a_.is_upper) continue;
      const real_of<T> reciprocal = 1 / std::real(own[c]);
      const index_t below = a_.n - c - 1, one = 1;
      xscal(&below, &reciprocal, own + c + 1, &one);
    }
    return 0;
  }

  int paying(int threads, range block) const {
    const double earlier = static_cast<double>(block.start), length = a_.is_upper ? earlier / 2 : a_.n - earlier;
    const double elements = earlier * static_cast<double>(block.length) * length;
    return paying_threads(threads, 0, 2 * elements * sizeof(T));
  }

  const packed_triangle<T> a_;
};

// Each column of the factor is read once for all columns of B.
template <class T>
class in_place_solution {
 public:
  in_place_solution(const char* uplo, index_t n, const T* ap) : factor_{same_letter(uplo, 'U'), n, ap} {}

  void solve(index_t columns, T* b, index_t ldb) const {
    const auto take_row = [=, this](index_t k, bool gathers) {
      for (index_t j = 0; j < columns; ++j) gathers ? gather(k, b + j * ldb) : scatter(k, b + j * ldb);
    };
    for (index_t k = 0; k < factor_.n; ++k) take_row(k, factor_.is_upper);
    for (index_t k = factor_.n - 1; k >= 0; --k) take_row(k, !factor_.is_upper);
  }

 private:
  // A row of the adjoint factor: takes what the rows already solved contribute.
  void gather(index_t k, T* x) const {
    const T* const column = factor_.column(k);
    x[k] = (x[k] - dot(factor_.beside_diagonal(k), column, x)) / conjugate(column[k]);
  }

  // A column of the factor: takes its contribution from the rows that are still to be solved.
  void scatter(index_t k, T* x) const {
    if (x[k] == T{}) return;
    const T* const column = factor_.column(k);
    x[k] /= column[k];
    const range later = factor_.beside_diagonal(k);
    const T contribution = -x[k];
    const index_t one = 1;
    xaxpy(&later.length, &contribution, column + later.start, &one, x + later.start, &one);
  }

  const packed_triangle<const T> factor_;
};

}  // namespace nuq::cholesky
