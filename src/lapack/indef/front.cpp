#include <nuq/service.h>

#include <cmath>
#include <limits>

#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "lapack/common/divisor.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/sched/tile_tasks.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// A = L D L^T for the first columns of a packed symmetric front, without pivots; the rest of the front gets their update. The
// work is done on tiles of a full copy: its lower triangle has L D, and its upper one L^T, so that all updates are products.
namespace nuq {
namespace {

constexpr index_t largest_small_order = 100;
constexpr index_t fewest_columns_for_tiles = 8;  // fewer don't pay for the copy

enum class form { reciprocal, unit_factor };  // 1/D and L D, or D and L

// What is divided by a pivot of 0 or NaN becomes 0, so that its column changes no other.
template <class T>
divisor<T> divisor_of(T pivot) {
  return divisor<T>(std::abs(pivot) > 0 ? pivot : T(std::numeric_limits<real_of<T>>::infinity()));
}

// One thread wants tiles that fit into its caches, several want few of them: each costs some microseconds to hand out.
index_t tile_width(index_t n, int threads) { return threads == 1 ? 48 : std::clamp<index_t>(n / 16 / 16 * 16, 64, 128); }

template <class T>
void factor_in_place(T* ap, index_t n, index_t factored, form kind) {
  T* column = ap;
  for (index_t c = 0; c < factored; ++c) {
    const auto pivot = divisor_of(*column);
    T* target = column + (n - c);
    for (index_t j = c + 1; j < n; target += n - j, ++j) {
      const T factor = -pivot.divide(column[j - c]);
      const index_t count = n - j, one = 1;
      xaxpy(&count, &factor, column + (j - c), &one, target, &one);
    }
    if (kind == form::reciprocal) *column = pivot.divide(1);
    for (index_t i = 1; kind == form::unit_factor && i < n - c; ++i) column[i] = pivot.divide(column[i]);
    column += n - c;
  }
}

template <class T>
class tiled_front {
 public:
  tiled_front(index_t n, index_t factored, index_t width, T* full) : n_(n), factored_(factored), width_(width), full_(full) {}

  // `run` is as_tasks or at_once.
  template <class Run>
  void factor(const Run& run) const {
    for (index_t k = 0; k < factored_; k = tile(k).end()) {
      run({}, at(k, k), [=, this] { factor_diagonal(tile(k)); });
      for (index_t i = tile(k).end(); i < n_; i = tile(i).end()) {
        run({at(k, k)}, at(i, k), [=, this] { solve(tile(k), tile(i)); });
      }
      for (index_t j = tile(k).end(); j < n_; j = tile(j).end()) {
        for (index_t i = j; i < n_; i = tile(i).end()) {
          run({at(i, k), at(j, k)}, at(i, j), [=, this] { update(tile(k), tile(i), tile(j)); });
        }
      }
    }
  }

  void unpack(const T* ap, int threads) const {
    run_parts(threads, n_, [&](index_t c) { std::copy_n(ap + before(c), n_ - c, at(c, c)); });
  }
  void pack(T* ap, int threads, form kind) const {
    run_parts(threads, n_, [&](index_t c) {
      T* const column = ap + before(c);
      std::copy_n(at(c, c), n_ - c, column);
      if (c >= factored_) return;
      if (kind == form::reciprocal) *column = divisor_of(*column).divide(1);
      for (index_t i = c + 1; kind == form::unit_factor && i < n_; ++i) column[i - c] = *at(c, i);
    });
  }

 private:
  T* at(index_t i, index_t j) const { return full_ + i + j * n_; }
  index_t before(index_t c) const { return c * (2 * n_ - c + 1) / 2; }
  // The last factored tile ends where the rest begins.
  range tile(index_t start) const { return clipped(start, width_, start < factored_ ? factored_ : n_); }

  void mirror(index_t c, range rows) const {
    const auto pivot = divisor_of(*at(c, c));
    for (index_t i = rows.start; i < rows.end(); ++i) *at(c, i) = pivot.divide(*at(i, c));
  }

  void factor_diagonal(range k) const {
    for (index_t c = k.start; c < k.end(); ++c) {
      mirror(c, {c + 1, k.end() - c - 1});
      for (index_t j = c + 1; j < k.end(); ++j) {
        for (index_t i = j; i < k.end(); ++i) *at(i, j) -= *at(i, c) * *at(c, j);
      }
    }
  }
  void solve(range k, range rows) const {
    const T one = 1;
    xtrsm("R", "U", "N", "U", &rows.length, &k.length, &one, at(k.start, k.start), &n_, at(rows.start, k.start), &n_);
    for (index_t c = k.start; c < k.end(); ++c) mirror(c, rows);
  }
  void update(range k, range rows, range columns) const {
    const T one = 1, minus_one = -1;
    xgemm("N", "N", &rows.length, &columns.length, &k.length, &minus_one, at(rows.start, k.start), &n_,
          at(k.start, columns.start), &n_, &one, at(rows.start, columns.start), &n_);
  }

  const index_t n_, factored_, width_;
  T* const full_;
};

template <class T>
index_t factor_front(T* ap, index_t n, index_t factored, form kind) {
  if (n == 0 || factored == 0) return 0;
  const double elements = static_cast<double>(n) * static_cast<double>(n);
  constexpr double cost_of_tasks = 16;  // they must be worth so many times what plain work must be
  const int threads = paying_threads(nuq_serv_get_max_threads(), elements * static_cast<double>(factored) / cost_of_tasks, 0);
  const bool has_tiles = n > largest_small_order && factored >= fewest_columns_for_tiles;
  const work_array<T> full = has_tiles ? make_work<T>(n * n) : nullptr;
  if (!full) {
    factor_in_place(ap, n, factored, kind);
    return 0;
  }
  const tiled_front<T> front(n, factored, tile_width(n, threads), full.get());
  front.unpack(ap, threads);
  run_tasks(threads, [&] { front.factor(as_tasks()); }, [&] { front.factor(at_once()); });
  front.pack(ap, threads, kind);
  return 0;
}

template <class T>
index_t spffrt2(T* ap, const index_t* n, const index_t* nfact, T*, T*) {
  return factor_front(ap, *n, *nfact, form::reciprocal);
}
template <class T>
index_t spffrtx(T* ap, const index_t* n, const index_t* nfact, T*, T*) {
  return factor_front(ap, *n, *nfact, form::unit_factor);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(spffrt2, spffrt2)
NUQ_LAPACK_EXPORT(spffrtx, spffrtx)
