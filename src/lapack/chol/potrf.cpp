/*
 * Picks one of several ways to factor a positive definite matrix, by its order and the threads
 * that pay: a kernel for tiny orders, small routines below a tuned crossover, the core routine on
 * one thread, or tasks over tiles. Each task names the tiles it reads and the one it writes, so
 * that independent ones can overlap. The tasks share one status word, and once it is set by a
 * failure or a stop, those that start later do nothing.
 */
#include <nuq/service.h>

#include <atomic>

#include "lapack/chol/steps.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/kernels.hpp"
#include "lapack/sched/tile_tasks.hpp"
#include "lapack/sched/tiles.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"

// Cholesky factorization, A = U^H U or A = L L^H. The triangle is cut into square tiles: each tile on the diagonal is factored,
// the tiles beside it are solved with it, and their products are taken from all later ones.
namespace nuq {
namespace {

template <class T>
constexpr routine<T> self("POTRF");
// Goes into info when the user wants the routine to stop. It is negative, so it can't be taken for
// a failed column.
constexpr index_t stopped = -1002;

template <class T>
class tiled_factorization {
 public:
  explicit tiled_factorization(const tiled_triangle<T>& a) : a_(a) {}

  void add_tasks() {
    // With n = 10 and width = 4 the tiles start at 0, 4 and 8. Step 0 factors (0,0), solves (0,4)
    // and (0,8), and then updates (4,4), (4,8) and (8,8).
    for (index_t k = 0; k < a_.n; k += a_.width) {
      // Offsets are captured by value, since the loops may have moved on when a task runs. This
      // object has to outlive the tasks.
      add({}, k, k, [=, this] { factor(k); });
      for (index_t j = k + a_.width; j < a_.n; j += a_.width) {
        add({a_.tile(k, k)}, k, j,
            [=, this] { cholesky::solve(a_.is_upper, a_.order(k), a_.order(j), tile(k, k), tile(k, j)); });
      }
      for (index_t i = k + a_.width; i < a_.n; i += a_.width) add_updates(k, i);
    }
  }

  index_t info() const { return info_; }

 private:
  cholesky::block<T> tile(index_t i, index_t j) const { return {a_.tile(i, j), a_.lda}; }

  // Diagonal tiles wait for each other, so that the first failure is the smallest column.
  template <class Work>
  void add(std::initializer_list<const T*> read, index_t i, index_t j, const Work& work) {
    add_task(read, a_.tile(i, j), [this, work] {
      if (info_ == 0) work();
    });
  }

  void add_updates(index_t k, index_t i) {
    const index_t rows = a_.order(i), depth = a_.order(k);
    add({a_.tile(k, i)}, i, i, [=, this] { cholesky::subtract_square(a_.uplo, rows, depth, tile(k, i), tile(i, i)); });
    for (index_t j = i + a_.width; j < a_.n; j += a_.width) {
      add({a_.tile(k, i), a_.tile(k, j)}, i, j,
          [=, this] { cholesky::subtract_product(a_.is_upper, rows, a_.order(j), depth, tile(k, i), tile(k, j), tile(i, j)); });
    }
  }

  void factor(index_t k) {
    const index_t n = a_.order(k);
    const int thread = omp_get_thread_num();
    index_t info = 0;
    const bool is_stopped = core::potrf_local(a_.uplo, &n, a_.tile(k, k), &a_.lda, &info, &thread, &k) != 0;
    // info counts from 1 within the tile: k = 256 and info = 3 give column 259. A stop is stored
    // last, so it wins over a failure in the same tile.
    if (info > 0) info_ = k + info;
    if (is_stopped) info_ = stopped;
  }

  const tiled_triangle<T> a_;
  std::atomic<index_t> info_{0};  // what the tasks read before they start
};

template <class T>
void factor_small(const char* uplo, const index_t* n, T* a, const index_t* lda, index_t* info) {
  if (same_letter(uplo, 'U')) {
    potrf_u_small(uplo, n, a, lda, info);
  } else {
    potrf_l_small(uplo, n, a, lda, info);
  }
  // A negative info stays as it is, but a stop replaces a failed column.
  if (*info >= 0 && self<T>.is_stopped(0, *n)) *info = stopped;
}

template <class T>
index_t tile_width(const char* uplo, const index_t* n) {
  const index_t precision = type_index<T>, cholesky = 4, width = 3, is_upper = same_letter(uplo, 'U');
  return nuq_lapack_ilaenv_dt_f(&precision, &cholesky, &width, &is_upper, n);
}

template <class T>
void potrf(const char* uplo, const index_t* n, T* a, const index_t* lda, index_t* info) {
  constexpr index_t largest_tiny_order = 16;
  *info = 0;
  if (*n == 0) return;
  if (*n <= largest_tiny_order) return potrf_small(uplo, n, a, lda, info);
  const auto on_one_thread = [=] { core::xpotrf(uplo, n, a, lda, info); };
  const bool has_sound_arguments = *lda >= *n && (same_letter(uplo, 'U') || same_letter(uplo, 'L'));
  if (!has_sound_arguments) return on_one_thread();  // which reports them
  if (*n < self<T>.tuning(query::crossover, uplo, *n)) return factor_small(uplo, n, a, lda, info);
  // Order 3000 in double means 9e9 operations on a triangle of 36 MB.
  const double order = static_cast<double>(*n);
  const int threads =
      paying_threads_that_meet(nuq_serv_get_max_threads(), order * order * order / 3, order * order * sizeof(T) / 2);
  const index_t width = tile_width<T>(uplo, n);
  if (threads <= 1 || width <= 1 || width >= *n) return on_one_thread();
  tiled_factorization<T> tiles({uplo, *n, a, *lda, width});
  run_tasks(threads, [&] { tiles.add_tasks(); }, on_one_thread);
  // The way on one thread writes *info itself, the tasks only their status word. What the former
  // reported must not be overwritten.
  if (*info == 0) *info = tiles.info();
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(potrf, potrf)
