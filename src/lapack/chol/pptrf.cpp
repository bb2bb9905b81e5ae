/*
 * Factors a packed positive definite matrix looking left: a step reads the finished rows back from
 * the packed array, subtracts what they contribute to its own rows, and packs the result. Small
 * orders and single threads go to the core routine. The others use a work array, or an in-place
 * factorization when there is no memory for one. Within a step the threads only read the diagonal
 * block's columns, and each writes to its own work piece and its own packed blocks.
 */
#include <nuq/service.h>

#include "blas/round_up.hpp"
#include "lapack/chol/in_place.hpp"
#include "lapack/chol/steps.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// Cholesky factorization of a packed triangle. Level 3 routines can't read that, so columns of U are unpacked in blocks. Each
// step finishes one block of rows: its diagonal block first, then threads take the blocks on the right of it.
namespace nuq {
namespace {

template <class T>
constexpr routine<T> self("PPTRF");
constexpr index_t stopped = -1002;

// Told for the upper triangle; the lower one has everything transposed.
template <class T>
class packed_factorization {
 public:
  packed_factorization(const char* uplo, index_t n, T* ap, index_t width, T* work)
      : uplo_(uplo), is_upper_(same_letter(uplo, 'U')), n_(n), ap_(ap), width_(width), work_(work) {}

  // A piece holds up to n rows of one block of columns: n = 1000, width = 64 and 8 threads take 9
  // * 64,000 = 576,000 elements.
  static index_t work_length(index_t n, index_t width, int threads) { return (threads + 1) * n * width; }

  index_t run(int threads) {
    for (index_t start = 0; start < n_; start += width_) {
      const range rows{start, std::min(width_, n_ - start)};
      // The rows above the block are unpacked with it, because the updates of this step need them.
      const cholesky::block<T> columns = unpack(rows, rows.end(), work_), diagonal = from_row(columns, start);
      const index_t info = factor(rows, columns, diagonal);
      // Nothing of this step has been packed yet, so the packed rows from `start` on still hold
      // what they held before it.
      if (info != 0) return info;
      // n = 1000 and width = 64 leave 936 columns after the first step: 15 blocks, the last one 40
      // wide.
      const index_t later = n_ - rows.end(), blocks = quotient_up(later, width_);
      run_region(static_cast<int>(std::min<index_t>(paying(threads, rows), blocks)), [&](int rank, int size) {
        // Blocks are dealt out in turn: of three members, rank 1 takes blocks 1, 4, 7 and so on.
        for (index_t block = rank; block < blocks; block += size) {
          finish(rows, columns, clipped(rows.end() + block * width_, width_, n_), work_ + (rank + 1) * n_ * width_);
        }
      });
      pack(rows, rows, diagonal);
    }
    return 0;
  }

 private:
  // The first `count` rows of some columns.
  cholesky::block<T> unpack(range columns, index_t count, T* place) const {
    // Positions count from 1 here. A row of U is a column of L, so the lower triangle swaps
    // positions and lengths, and its leading dimension is the block's length.
    const index_t first = 1, column = columns.start + 1, ld = is_upper_ ? n_ : columns.length;
    if (is_upper_) {
      core::ppunpack(uplo_, ap_, &n_, &first, &column, &count, &columns.length, place, &ld);
    } else {
      core::ppunpack(uplo_, ap_, &n_, &column, &first, &columns.length, &count, place, &ld);
    }
    return {place, ld};
  }
  cholesky::block<T> from_row(cholesky::block<T> columns, index_t row) const {
    return {columns.start + (is_upper_ ? row : row * columns.ld), columns.ld};
  }
  void pack(range rows, range columns, cholesky::block<T> from) const {
    const range down = is_upper_ ? rows : columns, across = is_upper_ ? columns : rows;
    const index_t row = down.start + 1, column = across.start + 1;
    core::pppack(uplo_, ap_, &n_, &row, &column, &down.length, &across.length, from.start, &from.ld);
  }

  index_t factor(range rows, cholesky::block<T> columns, cholesky::block<T> diagonal) const {
    index_t info = 0;
    // In the first step the depth is 0 and the block stays as it was.
    cholesky::subtract_square(uplo_, rows.length, rows.start, columns, diagonal);
    // A pivot that isn't a number passes, as it does where one thread factors the packed triangle.
    core::ref_potrf(uplo_, &rows.length, diagonal.start, &diagonal.ld, &info);
    // From a place in the block to one in the matrix: start = 128 and info = 5 give column 133.
    if (info > 0) return rows.start + info;
    return self<T>.is_stopped(0, rows.end()) ? stopped : 0;
  }

  void finish(range rows, cholesky::block<T> u, range later, T* own_work) const {
    const cholesky::block<T> v = unpack(later, rows.end(), own_work), result = from_row(v, rows.start);
    // `result` is the part of v below the rows that the update reads, so both can share one array.
    // The solve needs the updated values and must come second.
    cholesky::subtract_product(is_upper_, rows.length, later.length, rows.start, u, v, result);
    cholesky::solve(is_upper_, rows.length, later.length, from_row(u, rows.start), result);
    pack(rows, later, result);
  }

  int paying(int threads, range rows) const {
    // For n = 1000 and rows 192 to 255 this is 744 * 256 = 190,464. It peaks when half of the rows
    // are done, so the number of threads is worked out anew in each step.
    const double elements = static_cast<double>(n_ - rows.end()) * rows.end();
    return paying_threads(threads, 2 * elements * rows.length, 2 * elements * sizeof(T));
  }

  const char* const uplo_;
  const bool is_upper_;
  const index_t n_;
  T* const ap_;
  const index_t width_;
  T* const work_;  // one piece for the diagonal block's columns, then one for each thread
};

template <class T>
void pptrf(const char* uplo, const index_t* n, T* ap, index_t* info) {
  // For sound arguments `refuses` has set *info to 0, which is also the answer for order 0.
  if (self<T>.refuses(info, {{1, !is_one_of(uplo, "UL")}, {2, *n < 0}}) || *n == 0) return;
  const int threads = nuq_serv_get_max_threads();
  if (threads <= 1 || *n <= self<T>.tuning(query::crossover, " ", -1)) return core::xpptrf(uplo, n, ap, info);
  const index_t width = std::min(self<T>.tuning(query::block, "Memory", *n, threads), *n);
  if (const work_array<T> work = make_work<T>(packed_factorization<T>::work_length(*n, width, threads))) {
    *info = packed_factorization<T>(uplo, *n, ap, width, work.get()).run(threads);
    return;
  }
  // The width is asked for again, as the tuning tells apart the ways with and without memory.
  const index_t width_in_place = self<T>.tuning(query::block, "No Memory", *n, threads);
  *info = cholesky::in_place_factorization<T>(uplo, *n, ap).run(width_in_place, threads, stopped, [](index_t columns) {
    return self<T>.is_stopped(0, columns);
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(pptrf, pptrf)
