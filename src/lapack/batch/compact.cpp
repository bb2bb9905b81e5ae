/*
 * Runs LU without pivoting, inversion from it, Cholesky and QR on many small matrices, by handing
 * runs of whole packs to the compact kernels. Each routine describes its matrices in a `batch` and
 * wraps its kernel in a lambda that finds the data of a run from its first matrix. The batch then
 * decides on the number of threads, splits the packs and merges the status values into one info.
 * Routines with work arrays go through share_with_work, which also answers length queries and uses
 * fewer threads if the caller's array is short.
 */
#include <nuq/service.h>

#include <limits>
#include <mutex>

#include "blas/batch/compact_format.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/kernels.hpp"
#include "threading/paying_threads.hpp"

// Factorizations of many small matrices in the compact layout. Threads take whole packs; the kernels check the arguments.
namespace nuq {
namespace {

using compact::column_major, compact::pack_width;

// The arrays are passed as real numbers, so a complex element counts as two in steps and offsets.
template <class T>
constexpr index_t reals = is_complex<T> ? 2 : 1;

template <class T>
struct batch {
  int format;
  index_t count, order;
  // Matrices of a pack are interleaved, so first * step is a valid start only if `first` is a
  // multiple of the pack width. With width 4 and step 9, matrix 8 opens the third pack at 72.
  index_t step;  // real numbers from one matrix to the next

  // How many threads have packs of their own.
  int threads() const {
    // An unknown format has no pack width to divide by. It counts as one pack, so that a single
    // kernel call gets the arguments and can report it.
    const index_t packs = compact::is_format(format) ? quotient_up(count, pack_width<T>(format)) : 1;
    const double elements = static_cast<double>(count) * static_cast<double>(step) / reals<T>;
    const int paying =
        paying_threads(nuq_serv_get_max_threads(), elements * static_cast<double>(order), 2 * elements * sizeof(T));
    if (packs <= 1 || paying <= 1) return 1;
    constexpr index_t compact_by_number = 0, cap_query = 9, no_cap = -2;
    const index_t cap = nuq_lapack_ilaenv_dt(type_index<T>, compact_by_number, cap_query, order, count);
    const index_t most = std::min<index_t>(paying, packs);
    // With 8 threads possible, a cap of 3 gives 3, a cap of 0 gives 1 and -2 leaves 8.
    return static_cast<int>(cap == no_cap ? most : std::max<index_t>(std::min(most, cap), 1));
  }

  // call(first, count, rank, info) for a run of packs. The caller's info tells of the first matrix that failed.
  template <class Call>
  void share(int threads, index_t* info, const Call& call) const {
    const index_t width = pack_width<T>(format), packs = quotient_up(count, width);
    index_t earliest = std::numeric_limits<index_t>::max(), found = 0;
    std::mutex reporting;
    run_region(threads, [&](int rank, int size) {
      const range part = split::balanced(packs, size, rank);
      // The last pack may be partly filled: for 10 matrices in packs of 4, the run with only pack
      // 2 starts at 8 and has min(12, 10) - 8 = 2. A member without packs can start at 12 and get
      // -2, hence the test for <= 0.
      const index_t first = part.start * width, matrices = std::min(part.end() * width, count) - first;
      if (matrices <= 0) return;
      index_t status = 0;
      call(first, matrices, rank, &status);
      if (status == 0) return;
      const std::lock_guard guard(reporting);
      // Members finish in any order, so the status of the run that starts earliest wins, not the
      // one reported first.
      if (first < earliest) earliest = first, found = status;
    });
    *info = found;
  }

  // The same for kernels that need work arrays: call(first, count, own work, its length, info).
  template <class Call>
  void share_with_work(real_of<T>* work, index_t lwork, index_t* info, const Call& call) const {
    const int most = threads();
    if (most == 1) return call(0, count, work, lwork, info);
    // Asks the kernel for its work length, which also brings out wrong arguments before any thread
    // starts.
    real_of<T> answer = 0;
    call(0, count, &answer, -1, info);
    if (*info != 0) return;
    const index_t each = static_cast<index_t>(answer);
    if (lwork == -1) return answer_length(work, each * most);
    // If one thread needs 100 and 4 would pay, an lwork of 250 gives 2 threads. With 150 the
    // kernel runs once with the whole array and judges for itself whether it is long enough.
    const int fitting = static_cast<int>(std::min<index_t>(most, lwork / each));
    if (fitting <= 1) return call(0, count, work, lwork, info);
    share(fitting, info, [&](index_t first, index_t matrices, int rank, index_t* status) {
      call(first, matrices, work + rank * each, each, status);
    });
    // Rank 0 worked at the start of `work`, so the length is written after the threads are done.
    answer_length(work, each * most);
  }
};

template <class T>
void getrfnp_compact(int layout, index_t m, index_t n, real_of<T>* a, index_t lda, index_t* info, int format, index_t count) {
  // The stride lda runs over columns or rows depending on the layout, so the step takes the other
  // dimension.
  const batch<T> b{format, count, m, reals<T> * lda * (layout == column_major ? n : m)};
  const auto factor = [&](index_t first, index_t matrices, int, index_t* status) {
    compact_stubs<T>::getrfnp(&layout, &m, &n, a + first * b.step, &lda, status, &format, &matrices);
  };
  const int threads = b.threads();
  threads == 1 ? factor(0, count, 0, info) : b.share(threads, info, factor);
}

template <class T>
void potrf_compact(int layout, int uplo, index_t n, real_of<T>* a, index_t lda, index_t* info, int format, index_t count) {
  const batch<T> b{format, count, n, reals<T> * lda * n};
  const auto factor = [&](index_t first, index_t matrices, int, index_t* status) {
    compact_stubs<T>::potrf(&layout, &uplo, &n, a + first * b.step, &lda, status, &format, &matrices);
  };
  const int threads = b.threads();
  threads == 1 ? factor(0, count, 0, info) : b.share(threads, info, factor);
}

template <class T>
void getrinp_compact(int layout, index_t n, real_of<T>* a, index_t lda, real_of<T>* work, index_t lwork, index_t* info,
                     int format, index_t count) {
  const batch<T> b{format, count, n, reals<T> * lda * n};
  b.share_with_work(work, lwork, info, [&](index_t first, index_t matrices, auto* own, index_t length, index_t* status) {
    compact_stubs<T>::getrinp(&layout, &n, a + first * b.step, &lda, own, &length, status, &format, &matrices);
  });
}

template <class T>
void geqrf_compact(int layout, index_t m, index_t n, real_of<T>* a, index_t lda, real_of<T>* tau, real_of<T>* work,
                   index_t lwork, index_t* info, int format, index_t count) {
  const batch<T> b{format, count, m, reals<T> * lda * (layout == column_major ? n : m)};
  // tau is packed like the matrices: for complex 4 by 3 matrices the step is 6, and the run from
  // matrix 8 starts at tau + 48.
  const index_t tau_step = reals<T> * std::min(m, n);
  b.share_with_work(work, lwork, info, [&](index_t first, index_t matrices, auto* own, index_t length, index_t* status) {
    compact_stubs<T>::geqrf(&layout, &m, &n, a + first * b.step, &lda, tau + first * tau_step, own, &length, status, &format,
                            &matrices);
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(getrfnp_compact, getrfnp_compact)
NUQ_LAPACK_EXPORT(getrinp_compact, getrinp_compact)
NUQ_LAPACK_EXPORT(potrf_compact, potrf_compact)
NUQ_LAPACK_EXPORT(geqrf_compact, geqrf_compact)
