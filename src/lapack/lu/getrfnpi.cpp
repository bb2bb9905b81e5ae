/*
 * getrfnpi splits the columns to eliminate into whole panels, which panel_lu spreads over teams of
 * threads, and a rest for eliminate_rest. The type without_pivots tells panel_lu how to factor a
 * panel and that no rows move. Both parts write to one info, which is cleared first and keeps the
 * first zero pivot. Where blocks or threads don't pay, a single call of core::xgetrfnpi does
 * everything.
 */
#include <nuq/service.h>

#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/drivers.hpp"
#include "lapack/lu/panel_lu.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/processor.hpp"
#include "threading/reproducibility.hpp"

// LU factorization without row interchanges, which eliminates only the first columns: the block on the right of them and below
// is left as their elimination makes it.
namespace nuq {
namespace {

// Larger matrices let more threads share a panel, up to where there are enough panels for all.
int team_size(index_t order, int threads) {
  // With 16 threads, order 10000 gets teams of 4 and order 20000 teams of 2; with 8 threads both
  // get 2.
  if (order < 2500) return 1;
  return order > 4500 && order < 16500 && threads > 8 ? 4 : 2;
}

template <class T>
class without_pivots {
 public:
  without_pivots(const lu_matrix<T>& a, index_t* info) : a_(a), info_(info) {}

  // Without interchanges, columns need nothing before their solve.
  void prepare(range, range) const {}

  bool factor(const team_member& team, int, range columns) {
    if (!team.leads()) return false;
    const index_t rows = a_.m - columns.start, width = columns.length;
    index_t info = 0;
    // Eliminates all columns of the panel, over all rows from its diagonal down, so the part below
    // the diagonal block is ready for products.
    core::xgetrfnpi(&rows, &width, &width, a_.at(columns.start, columns.start), &a_.lda, &info);
    if (*info_ == 0 && info > 0) *info_ = columns.start + info;
    return false;
  }

 private:
  const lu_matrix<T> a_;
  index_t* const info_;
};

// The last columns to eliminate, and what they change on their right.
template <class T>
void eliminate_rest(const lu_matrix<T>& a, index_t done, index_t count, index_t* info) {
  // Expects the first `done` columns to be eliminated and their products already subtracted from
  // everything right of them and below.
  const index_t m = a.m - done, right = a.n - done - count, below = m - count;
  T* const diagonal = a.at(done, done);
  T* const b = a.at(done, done + count);
  const T one = 1, minus_one = -1;
  index_t local = 0;
  core::xgetrfnpi(&m, &count, &count, diagonal, &a.lda, &local);
  if (*info == 0 && local > 0) *info = done + local;
  if (right == 0) return;
  driver::trsm("L", "L", "N", "U", &count, &right, &one, diagonal, &a.lda, b, &a.lda);
  // No rows are left when the elimination reaches the last one; otherwise the product leaves the
  // remaining block updated but not factored.
  if (below == 0) return;
  driver::gemm("N", "N", &below, &right, &count, &minus_one, diagonal + count, &a.lda, b, &a.lda, &one, b + count, &a.lda);
}

template <class T>
void getrfnpi(const index_t* m, const index_t* n, const index_t* nelim, T* a, const index_t* lda, index_t* info) {
  constexpr routine<T> self("GETRFNPI"), with_pivots("GETRF");
  *info = 0;
  if (*m == 0 || *n == 0 || *nelim == 0) return;
  const index_t order = std::min(*m, *n), most_threads = nuq_serv_get_max_threads();
  const index_t width = with_pivots.tuning(query::block, " ", *m, *n, most_threads);
  const double elements = static_cast<double>(*m) * *n;
  const int threads = paying_threads(most_threads, elements * *nelim, elements * sizeof(T));
  const auto on_one_thread = [&] { core::xgetrfnpi(m, n, nelim, a, lda, info); };
  // The last tests also send an nelim above the order or an lda below m to the plain routine, so
  // the code after them can count on both being in range.
  if (width <= 1 || width >= order || *nelim < self.tuning(query::crossover, " ", *m, *n) ||
      nuq_serv_cpu_detect() < processor::avx2 || order <= 2 * width || *nelim > order || *lda < *m || threads <= 1) {
    return on_one_thread();
  }
  const lu_matrix<T> whole{*m, *n, a, *lda};
  // One column at least stays for eliminate_rest: with width 64, nelim 256 gives 3 panels and a
  // rest of 64, while 257 gives 4 panels and a rest of 1.
  const index_t panels = (*nelim - 1) / width, done = panels * width;
  if (panels > 0) {
    const index_t tuned_size = self.tuning(query::team, " ", *m, *n);
    const int size = tuned_size > 0 ? static_cast<int>(tuned_size) : team_size(order, threads);
    // No places means no packed panels, as in getrf. With one place for each panel, none has to
    // make room for another.
    const index_t places = size == 1 ? 0 : reproducibility::is_off() ? panels : 2;
    panel_lu<T> factors(whole, done, {width, width, threads, size}, places);
    if (!factors) return on_one_thread();
    without_pivots<T> kind(whole, info);
    run_region(threads, [&](int rank, int region_size) { factors.work(rank, region_size, 1, kind); });
  }
  eliminate_rest(whole, done, *nelim - done, info);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(getrfnpi, getrfnpi)
