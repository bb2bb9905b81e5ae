#include <nuq/service.h>

#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/kernels.hpp"
#include "lapack/lu/panel_lu.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/reproducibility.hpp"

// LU factorization with partial pivoting, A = P L U, by panels. A panel's row interchanges reach the columns on its left at the
// very end.
namespace nuq {
namespace {

constexpr index_t largest_small_order = 16;
constexpr index_t stopped = -1002;
constexpr index_t lu_by_number = 3;  // for tuning

// How many threads factor the first panel. One at least is left to prepare the packed panels meanwhile.
int first_team(index_t order, int size) {
  constexpr index_t largest_for_one_thread = 500;
  constexpr int largest = 32;
  const int others = size <= 4 ? size - 1 : (size - 1) / 4 * 4;
  return order <= largest_for_one_thread ? 1 : std::clamp(others, 1, largest);
}

// Packed panels are worth it when teams share products: a single thread packs what it needs as it goes.
template <class T>
bool packs_panels(const team_plan& plan, index_t m) {
  using namespace reproducibility;
  const bool allowed = branch() == off || branch() == automatic || branch() >= avx2;
  return plan.team_size > 1 && allowed && nuq_blas_get_kernel_api_version() >= 2 &&
         m >= routine<T>("GETRF").tuning(query::packing, " ", m);
}

// What a panel and those on its right need besides products and solves.
template <class T>
class with_pivots {
 public:
  with_pivots(const lu_matrix<T>& a, index_t* ipiv, index_t* info) : a_(a), ipiv_(ipiv), info_(info) {}

  void prepare(range columns, range rows) const {
    const index_t first = rows.start + 1, last = rows.end(), step = 1;
    core::xlaswp(&columns.length, a_.at(0, columns.start), &a_.lda, &first, &last, ipiv_, &step);
  }

  // Panels are factored one after the other, so the first zero pivot to be found is the first in the matrix.
  bool factor(const team_member& team, int number, range columns) {
    if (!team.leads()) return false;
    const index_t rows = a_.m - columns.start, first = columns.start;
    index_t info = 0;
    const int is_stopped =
        core::getrf_local(&rows, &columns.length, a_.at(first, first), &a_.lda, ipiv_ + first, &info, &number, &first);
    if (*info_ == 0 && info > 0) *info_ = first + info;
    for (index_t i = first; i < std::min(columns.end(), a_.m); ++i) ipiv_[i] += first;
    return is_stopped != 0;
  }

 private:
  const lu_matrix<T> a_;
  index_t *const ipiv_, *const info_;
};

template <class T>
void getrf(const index_t* m, const index_t* n, T* a, const index_t* lda, index_t* ipiv, index_t* info) {
  constexpr routine<T> self("GETRF");
  *info = 0;
  if (*m == 0 || *n == 0) return;
  if (std::max(*m, *n) <= largest_small_order) return getrf_small(m, n, a, lda, ipiv, info);
  if (self.tuning(query::crossover, " ", *m, *n) != 0) {
    const int thread = 0;
    const index_t offset = 0;
    if (core::getrf_local(m, n, a, lda, ipiv, info, &thread, &offset)) *info = stopped;
    return;
  }
  const index_t order = std::min(*m, *n);
  const double elements = static_cast<double>(*m) * *n;
  const int threads = paying_threads(nuq_serv_get_max_threads(), elements * order, elements * sizeof(T));
  const team_plan plan = plan_teams<T>(lu_by_number, *m, *n, threads);
  if (plan.threads <= 1 || plan.smallest_width >= order || *lda < *m) return core::xgetrf(m, n, a, lda, ipiv, info);
  const lu_matrix<T> whole{*m, *n, a, *lda};
  with_pivots<T> pivoting(whole, ipiv, info);
  panel_lu<T> panels(whole, order, plan, packs_panels<T>(plan, *m) ? 2 : 0);
  if (!panels) return core::xgetrf(m, n, a, lda, ipiv, info);
  run_region(plan.threads, [&](int rank, int size) { panels.work(rank, size, first_team(order, size), pivoting); });
  if (panels.is_stopped()) {
    *info = stopped;
    return;
  }
  // The interchanges of all later panels. Early panels have most of them, so threads take one after the other.
  std::atomic<index_t> next{0};
  run_region(threads, [&](int, int) {
    for (index_t k; (k = next.fetch_add(1, std::memory_order_relaxed)) < panels.factored() - 1;) {
      const range columns = panels.columns_of(k);
      pivoting.prepare(columns, {columns.end(), order - columns.end()});
    }
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(getrf, getrf)
