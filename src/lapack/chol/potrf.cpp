#include <nuq/service.h>

#include <atomic>

#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/kernels.hpp"
#include "lapack/sched/tile_tasks.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"

// Cholesky factorization, A = U^H U or A = L L^H. The triangle is cut into square tiles: each tile on the diagonal is factored,
// the tiles beside it are solved with it, and their products are taken from all later ones.
namespace nuq {
namespace {

template <class T>
constexpr routine<T> self("POTRF");
constexpr index_t stopped = -1002;

template <class T>
class tiled_factorization {
 public:
  tiled_factorization(const char* uplo, index_t n, T* a, index_t lda, index_t width)
      : uplo_(uplo), is_upper_(same_letter(uplo, 'U')), n_(n), a_(a), lda_(lda), width_(width) {}

  void add_tasks() {
    for (index_t k = 0; k < n_; k += width_) {
      add({}, k, k, [=, this] { factor(k); });
      for (index_t j = k + width_; j < n_; j += width_) add({tile(k, k)}, k, j, [=, this] { solve(k, j); });
      for (index_t i = k + width_; i < n_; i += width_) {
        add({tile(k, i)}, i, i, [=, this] { update_diagonal(k, i); });
        for (index_t j = i + width_; j < n_; j += width_) {
          add({tile(k, i), tile(k, j)}, i, j, [=, this] { update(k, i, j); });
        }
      }
    }
  }

  index_t info() const { return info_; }

 private:
  // Tiles are named by their first row and column in the upper triangle; the lower one has them mirrored.
  T* tile(index_t i, index_t j) const { return is_upper_ ? a_ + i + j * lda_ : a_ + j + i * lda_; }
  index_t order(index_t start) const { return std::min(width_, n_ - start); }

  // Diagonal tiles wait for each other, so that the first failure is the smallest column.
  template <class Work>
  void add(std::initializer_list<const T*> read, index_t i, index_t j, const Work& work) {
    add_task(read, tile(i, j), [this, work] {
      if (info_ == 0) work();
    });
  }

  void factor(index_t k) {
    const index_t n = order(k);
    const int thread = omp_get_thread_num();
    index_t info = 0;
    const bool is_stopped = core::potrf_local(uplo_, &n, tile(k, k), &lda_, &info, &thread, &k) != 0;
    if (info > 0) info_ = k + info;
    if (is_stopped) info_ = stopped;
  }

  void solve(index_t k, index_t j) const {
    const index_t rows = order(k), columns = order(j);
    const T one = 1;
    if (is_upper_) {
      xtrsm("L", "U", "C", "N", &rows, &columns, &one, tile(k, k), &lda_, tile(k, j), &lda_);
    } else {
      xtrsm("R", "L", "C", "N", &columns, &rows, &one, tile(k, k), &lda_, tile(k, j), &lda_);
    }
  }

  void update_diagonal(index_t k, index_t i) const {
    const index_t n = order(i), depth = order(k);
    const real_of<T> one = 1, minus_one = -1;
    const char* const trans = is_upper_ ? "C" : "N";
    if constexpr (is_complex<T>) {
      xherk(uplo_, trans, &n, &depth, &minus_one, tile(k, i), &lda_, &one, tile(i, i), &lda_);
    } else {
      xsyrk(uplo_, trans, &n, &depth, &minus_one, tile(k, i), &lda_, &one, tile(i, i), &lda_);
    }
  }

  void update(index_t k, index_t i, index_t j) const {
    const index_t rows = order(i), columns = order(j), depth = order(k);
    const T one = 1, minus_one = -1;
    if (is_upper_) {
      xgemm("C", "N", &rows, &columns, &depth, &minus_one, tile(k, i), &lda_, tile(k, j), &lda_, &one, tile(i, j), &lda_);
    } else {
      xgemm("N", "C", &columns, &rows, &depth, &minus_one, tile(k, j), &lda_, tile(k, i), &lda_, &one, tile(i, j), &lda_);
    }
  }

  const char* const uplo_;
  const bool is_upper_;
  const index_t n_;
  T* const a_;
  const index_t lda_, width_;
  std::atomic<index_t> info_{0};  // what the tasks read before they start
};

template <class T>
void factor_small(const char* uplo, const index_t* n, T* a, const index_t* lda, index_t* info) {
  if (same_letter(uplo, 'U')) {
    potrf_u_small(uplo, n, a, lda, info);
  } else {
    potrf_l_small(uplo, n, a, lda, info);
  }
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
  const double order = static_cast<double>(*n);
  const int threads = paying_threads(nuq_serv_get_max_threads(), order * order * order / 3, order * order * sizeof(T) / 2);
  const index_t width = tile_width<T>(uplo, n);
  if (threads <= 1 || width <= 1 || width >= *n) return on_one_thread();
  tiled_factorization<T> tiles(uplo, *n, a, *lda, width);
  run_tasks(threads, [&] { tiles.add_tasks(); }, on_one_thread);
  if (*info == 0) *info = tiles.info();
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(potrf, potrf)
