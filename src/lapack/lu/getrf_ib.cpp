/*
 * getrf_ib checks the arguments and passes the matrix on to a routine for one thread or to
 * factorization::factor. That method factors the leading block by calling itself, takes each later
 * block through step, then updates the columns beyond a square and makes the interchanges on the
 * left. A diagonal_part carries matrix, pivots and offset through the recursion, while blocking<T>
 * chooses widths and the first thread's share. A true result is the user's wish to stop, which
 * step and factor hand upwards.
 */
#include <nuq/service.h>
#include <omp.h>

#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"

// LU factorization with partial pivoting that tells how far it is and ends when the user wants. Its blocks are factored by the
// same algorithm with narrower ones. In each step all threads apply the last block to the columns on its right; the first
// thread goes on with the next block meanwhile, if its share of the columns holds that.
namespace nuq {
namespace {

template <class T>
constexpr routine<T> self("GETRF");

// The columns that the first thread updates.
struct first_share {
  // Counted from the first column of the next block, so this share holds that block only if it is
  // at least as wide.
  index_t columns;
  bool has_block;
};

template <class T>
struct blocking {
  // Kept by factorization for the whole recursion, as the most threads that paying may hand out.
  static int threads() { return omp_get_max_threads(); }
  static bool is_for_one_thread(index_t, index_t) { return false; }
  static constexpr auto on_one_thread = driver::getrf;

  // 0 for none.
  static index_t width(index_t, index_t n) {
    // The widest entry below n wins: 5000 columns get blocks of 4096, those get 2048, and so on.
    // Being strictly smaller than n makes the recursion end; 8 columns or fewer find only the
    // closing 0 and go to getf2.
    constexpr index_t widths[] = {8192, 4096, 2048, 1024, 128, 32, 8, 0};
    return *std::find_if(std::begin(widths), std::end(widths) - 1, [=](index_t width) { return width < n; });
  }

  static first_share share(index_t, index_t columns, index_t width, index_t next, int threads) {
    // The first thread gives up a quarter of a block's width to have time for factoring. With 8000
    // columns, 4 threads and blocks of 1024, it takes 2000 - 256 = 1744; with 4000 columns its
    // even share of 1000 can't hold the block.
    const index_t even = columns / threads, head_start = width / 4;
    if (even < next) return {even, false};
    return {std::max(even - head_start, next), true};
  }
};

template <>
struct blocking<double> {
  static index_t tuning(int query, index_t m, index_t n) { return self<double>.tuning(query, "P", m, n); }

  static int threads() { return nuq_serv_get_max_threads(); }
  static bool is_for_one_thread(index_t m, index_t n) { return tuning(query::crossover, m, n) != 0; }
  static constexpr auto on_one_thread = core::xgetrf;

  static index_t width(index_t m, index_t n) {
    const index_t tuned = tuning(query::block, m, n);
    // A width as large as the order would make the first block the whole matrix again, and the
    // recursion would not end.
    return tuned > 1 && tuned < std::min(m, n) ? tuned : 0;
  }

  static first_share share(index_t m, index_t columns, index_t width, index_t next, int threads) {
    const auto whole_fours = [](index_t count) { return count / 4 * 4; };
    const index_t even = whole_fours(columns / threads);
    // Nothing lies on the right of the next block, so all threads share its update and it is
    // factored after the region.
    if (columns <= next) return {even, false};
    const index_t head_start = width * tuning(query::head_start, m, columns) / 32;
    const index_t reduced = whole_fours(std::max<index_t>(even - head_start, 0));
    // For 1000 columns, 4 threads and a next block of 128, the even share is 248. A head start of
    // 64 leaves 184, which holds the block; one of 128 leaves 120, so the share becomes exactly
    // 128.
    if (reduced >= next) return {reduced, true};
    constexpr index_t cheap_block = 8;
    if (even < next && next > cheap_block) return {even, false};
    return {next, true};
  }
};

// A block of the caller's matrix, which begins on the diagonal: `offset` columns lie on its left. Its pivots count from its own
// first row.
template <class T>
struct diagonal_part {
  index_t m, n;
  T* a;
  index_t lda;
  index_t* ipiv;
  // Lets progress be told in columns of the whole matrix, however deep the recursion is.
  index_t offset;

  T* at(index_t i, index_t j) const { return a + i + j * lda; }
  diagonal_part from(index_t start, index_t columns) const {
    return {m - start, columns, at(start, start), lda, ipiv + start, offset + start};
  }
};

template <class T>
class factorization {
 public:
  explicit factorization(const int* thread) : thread_(*thread), threads_(blocking<T>::threads()) {}

  // True when the user wants to stop.
  bool factor(const diagonal_part<T>& p, index_t* info) {
    if (p.m == 0 || p.n == 0) return false;
    if (blocking<T>::is_for_one_thread(p.m, p.n)) return factor_here(p, info, thread_);
    const index_t order = std::min(p.m, p.n), width = blocking<T>::width(p.m, p.n);
    if (width == 0) {
      core::getf2(&p.m, &p.n, p.a, &p.lda, p.ipiv, info);
      return self<T>.is_stopped(thread_, p.offset + p.n);
    }
    range block{0, std::min(width, order)};
    // This block starts at row 0 of p, so its pivots and info need no shift, unlike those in step.
    if (factor({p.m, block.length, p.a, p.lda, p.ipiv, p.offset}, info)) return true;
    while (block.end() < order) {
      const range next = clipped(block.end(), width, order);
      if (step(p, block, next, info)) return true;
      block = next;
    }
    if (p.n > p.m) {
      // The last block ends at row m here, so apply has only interchanges and a solve to do.
      run_region(paying(p.m, p.n - p.m, width), [&](int rank, int size) {
        const range share = split::balanced(p.n - p.m, size, rank);
        apply(p, block, {p.m + share.start, share.length});
      });
    }
    // Has to wait until every block's pivots are known. A stop returns earlier and leaves these
    // interchanges undone.
    interchange_on_the_left(p, order, width);
    return false;
  }

 private:
  static bool factor_here(const diagonal_part<T>& p, index_t* info, int thread) {
    return core::getrf_local(&p.m, &p.n, p.a, &p.lda, p.ipiv, info, &thread, &p.offset) != 0;
  }

  int paying(index_t m, index_t n, index_t k) const {
    const double elements = static_cast<double>(m) * n;
    return paying_threads(threads_, 2 * elements * k, 2 * elements * sizeof(T));
  }

  static void interchange(const diagonal_part<T>& p, range columns, range rows) {
    const index_t first = rows.start + 1, last = rows.end(), step = 1;
    // Pivots must already count from the first row of p, which is why step shifts them before the
    // block is applied.
    core::xlaswp(&columns.length, p.at(0, columns.start), &p.lda, &first, &last, p.ipiv, &step);
  }

  static void apply(const diagonal_part<T>& p, range block, range columns) {
    const T one = 1, minus_one = -1;
    const index_t below = block.end(), rows = p.m - below;
    T* const b = p.at(block.start, columns.start);
    // The order matters: rows have to be in their final places before the solve, and the product
    // needs the solved rows of b.
    interchange(p, columns, block);
    xtrsm("L", "L", "N", "U", &block.length, &columns.length, &one, p.at(block.start, block.start), &p.lda, b, &p.lda);
    if (rows == 0) return;
    xgemm("N", "N", &rows, &columns.length, &block.length, &minus_one, p.at(below, block.start), &p.lda, b, &p.lda, &one,
          p.at(below, columns.start), &p.lda);
  }

  // Applies a block to all columns on its right and factors the next one.
  bool step(const diagonal_part<T>& p, range block, range next, index_t* info) {
    const index_t columns = p.n - next.start;
    const diagonal_part<T> next_part = p.from(next.start, next.length);
    index_t next_info = 0;
    bool is_factored = false, is_stopped = false;
    run_region(paying(p.m - next.start, columns, block.length), [&](int rank, int size) {
      const first_share first =
          size == 1 ? first_share{columns, true} : blocking<T>::share(next_part.m, columns, block.length, next.length, size);
      range share{0, first.columns};
      if (rank > 0) {
        // The other threads divide what the first one leaves; with two threads, the second takes
        // all of it.
        share = split::last_takes_rest(columns - first.columns, size - 1, rank - 1, 4);
        share.start += first.columns;
      }
      apply(p, block, {next.start + share.start, share.length});
      if (rank > 0 || !first.has_block) return;
      is_factored = true;
      // Safe beside the other threads' updates because it swaps rows in the next block's columns
      // only. They read the previous block and its pivots, and write further right.
      is_stopped = factor_here(next_part, &next_info, rank);
    });
    if (!is_factored) is_stopped = factor(next_part, &next_info);
    // Blocks are finished from left to right, so the first zero pivot found is kept. One at 3 in a
    // block that starts at 256 is reported as 259.
    if (*info == 0 && next_info > 0) *info = next.start + next_info;
    for (index_t i = next.start; i < next.end(); ++i) p.ipiv[i] += next.start;
    return is_stopped;
  }

  // The interchanges of all later blocks.
  void interchange_on_the_left(const diagonal_part<T>& p, index_t order, index_t width) const {
    run_region(paying(order, order, 1), [&](int rank, int size) {
      const range share = split::balanced(width, size, rank);
      // With order 300 and width 128, columns 0 to 127 get interchanges 129 to 300, then columns
      // 128 to 255 get 257 to 300. Threads own separate columns of each block, so they needn't
      // wait for each other.
      for (index_t start = width; start < order; start += width) {
        interchange(p, {start - width + share.start, share.length}, {start, order - start});
      }
    });
  }

  const int thread_, threads_;
};

template <class T>
bool getrf_ib_omp(int, const index_t* m, const index_t* n, T* a, const index_t* lda, index_t* ipiv, index_t* info,
                  const int* thread, const index_t* offset) {
  return factorization<T>(thread).factor({*m, *n, a, *lda, ipiv, *offset}, info);
}

template <class T>
bool getrf_ib(const index_t* m, const index_t* n, T* a, const index_t* lda, index_t* ipiv, index_t* info, const int* thread,
              const index_t* offset) {
  // Refused and empty matrices return false as well: the result tells only about stopping, and
  // errors are left to info.
  if (self<T>.refuses(info, {{1, *m < 0}, {2, *n < 0}, {4, *lda < std::max<index_t>(*m, 1)}}) || *m == 0 || *n == 0)
    return false;
  const int threads = nuq_serv_get_max_threads();
  // Whoever asks to stop at the end of these has everything already.
  if (blocking<T>::is_for_one_thread(*m, *n)) {
    core::getrf_local(m, n, a, lda, ipiv, info, thread, offset);
  } else if (threads <= 1) {
    blocking<T>::on_one_thread(m, n, a, lda, ipiv, info);
  } else {
    return getrf_ib_omp(threads, m, n, a, lda, ipiv, info, thread, offset);
  }
  return false;
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(getrf_ib, getrf_ib)
NUQ_LAPACK_EXPORT_ONE(sgetrf_ib_omp, float, getrf_ib_omp)
NUQ_LAPACK_EXPORT_COMPLEX(getrf_ib_omp)
