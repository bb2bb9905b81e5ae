#include <nuq/service.h>

#include <cmath>
#include <limits>

#include "blas/magnitude.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/kernels.hpp"
#include "lapack/sched/tile_tasks.hpp"
#include "lapack/sched/tiles.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/processor.hpp"

// The inverse of a triangular matrix, in place. Tile column j of an upper triangle takes the inverse of its diagonal tile D;
// what the tiles above it then lack, all later columns bring along: they get the products of these tiles with row j, -D A(j,
// i).
namespace nuq {
namespace {

template <class T>
class tiled_inversion {
 public:
  tiled_inversion(const tiled_triangle<T>& a, const char* diag) : a_(a), diag_(diag) {}

  void add_tasks() const {
    for (index_t j = 0; j < a_.n; j += a_.width) {
      add_task({}, a_.tile(j, j), [=, this] { invert(j); });
      for (index_t i = j + a_.width; i < a_.n; i += a_.width) {
        add_task({a_.tile(j, j)}, a_.tile(j, i), [=, this] { multiply(true, j, j, i, -1); });
      }
      for (index_t k = 0; k < j; k += a_.width) {
        for (index_t i = j + a_.width; i < a_.n; i += a_.width) {
          add_task({a_.tile(j, i), a_.tile(k, j)}, a_.tile(k, i), [=, this] { add_product(k, j, i); });
        }
        add_task({a_.tile(j, j)}, a_.tile(k, j), [=, this] { multiply(false, j, k, j, 1); });
      }
    }
  }

 private:
  void invert(index_t j) const {
    const index_t n = a_.order(j);
    index_t info;  // the diagonal has been tested
    core::xtrtri(a_.uplo, diag_, &n, a_.tile(j, j), &a_.lda, &info);
  }

  // Tile (k, i) times diagonal tile d, which stands on the left of it in an upper triangle if `from_left`.
  void multiply(bool from_left, index_t d, index_t k, index_t i, T factor) const {
    const index_t rows = a_.order(a_.is_upper ? k : i), columns = a_.order(a_.is_upper ? i : k);
    xtrmm(from_left == a_.is_upper ? "L" : "R", a_.uplo, "N", diag_, &rows, &columns, &factor, a_.tile(d, d), &a_.lda,
          a_.tile(k, i), &a_.lda);
  }

  void add_product(index_t k, index_t j, index_t i) const {
    const index_t first = a_.order(k), depth = a_.order(j), last = a_.order(i);
    const T one = 1;
    if (a_.is_upper) {
      xgemm("N", "N", &first, &last, &depth, &one, a_.tile(k, j), &a_.lda, a_.tile(j, i), &a_.lda, &one, a_.tile(k, i),
            &a_.lda);
    } else {
      xgemm("N", "N", &last, &first, &depth, &one, a_.tile(j, i), &a_.lda, a_.tile(k, j), &a_.lda, &one, a_.tile(k, i),
            &a_.lda);
    }
  }

  const tiled_triangle<T> a_;
  const char* const diag_;
};

template <class R>
struct diagonal_sizes {
  index_t first_zero;  // from 1 on; 0 for none
  R smallest, largest;
};

template <class T>
diagonal_sizes<real_of<T>> sizes_of_diagonal(index_t n, const T* a, index_t lda) {
  diagonal_sizes<real_of<T>> found{0, abs1(*a), abs1(*a)};
  for (index_t i = 0; i < n; ++i) {
    const real_of<T> size = abs1(a[i + i * lda]);
    if (size == 0) return {i + 1, 0, 0};
    found.smallest = std::min(found.smallest, size);
    found.largest = std::max(found.largest, size);
  }
  return found;
}

template <class T>
void trtri(const char* uplo, const char* diag, const index_t* n, T* a, const index_t* lda, index_t* info) {
  using R = real_of<T>;
  constexpr routine<T> self("TRTRI");
  const auto on_one_thread = [=] { core::xtrtri(uplo, diag, n, a, lda, info); };
  constexpr index_t smallest_for_threads = 64;
  if (*n < smallest_for_threads || nuq_serv_cpu_detect() == processor::many_core || !nuq_serv_orvex_cpu())
    return on_one_thread();
  if (self.refuses(
          info,
          {{1, !is_one_of(uplo, "UL")}, {2, !is_one_of(diag, "NU")}, {3, *n < 0}, {5, *lda < std::max<index_t>(*n, 1)}}) ||
      *n == 0) {
    return;
  }
  if (same_letter(diag, 'N')) {
    const diagonal_sizes<R> sizes = sizes_of_diagonal(*n, a, *lda);
    *info = sizes.first_zero;
    if (*info != 0) return;
    // Inverses of tiles lose more digits than solves when the diagonal varies so much.
    const R epsilon = std::numeric_limits<R>::epsilon() / 2;
    if (std::sqrt(epsilon * static_cast<R>(*n)) > sizes.smallest / sizes.largest) return on_one_thread();
  }
  const double order = static_cast<double>(*n);
  const int threads = paying_threads(nuq_serv_get_max_threads(), order * order * order / 3, order * order * sizeof(T) / 2);
  const char options[] = {*uplo, *diag, 0};
  const index_t width = self.tuning(query::block, options, *n);
  if (threads <= 1 || width <= 1 || width >= *n) return on_one_thread();
  const tiled_inversion<T> tiles({uplo, *n, a, *lda, width}, diag);
  run_tasks(threads, [&] { tiles.add_tasks(); }, on_one_thread);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(trtri, trtri)
