#include <nuq/service.h>

#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/kernels.hpp"
#include "lapack/lu/packed_panels.hpp"
#include "lapack/lu/team_gemm.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"

// LU factorization with partial pivoting, A = P L U. The columns are cut into panels, and teams of threads take the steps of a
// panel graph: apply a factored panel to one on its right, and factor that when it has received all others. A panel's row
// interchanges reach the columns on its left at the very end.
namespace nuq {
namespace {

constexpr index_t largest_small_order = 16;
constexpr index_t largest_for_one_thread = 500;  // the order up to which one thread factors the first panel
constexpr index_t largest_first_team = 32;
constexpr index_t stopped = -1002;
constexpr index_t lu_by_number = 3;  // for tuning

// Worth it when teams share products: a single thread packs what it needs as it goes.
template <class T>
bool packs_panels(const team_plan& plan, index_t m) {
  const int branch = nuq_serv_cbwr_get(1);
  return plan.team_size > 1 && (branch == 1 || branch == 2 || branch >= 10) && nuq_blas_get_kernel_api_version() >= 2 &&
         m >= routine<T>("GETRF").tuning(query::packing, " ", m);
}

template <class T>
class factorization {
 public:
  factorization(index_t m, index_t n, T* a, index_t lda, index_t* ipiv, index_t* info, const team_plan& plan)
      : m_(m),
        n_(n),
        pivots_(std::min(m, n)),
        a_(a),
        lda_(lda),
        ipiv_(ipiv),
        info_(info),
        width_(plan.width),
        factored_((pivots_ - 1) / width_ + 1),
        packs_(packs_panels<T>(plan, m)),
        graph_((n - 1) / width_ + 1, factored_, packs_ ? places : panel_graph::all_copies),
        teams_(plan.threads, plan.team_size),
        packed_(m, width_, a, lda, std::min(places, factored_), teams_.count(plan.threads)) {}

  // False when memory ran out.
  explicit operator bool() const { return graph_ && teams_; }

  void work(int rank, int size) {
    factor_first(rank, size);
    const team_member everybody{rank, size, &everybody_};
    everybody.meet();
    if (graph_.is_stopped()) return;
    if (everybody.from_leader(packs_.load())) {
      if (!pack(everybody, 0, 0) && rank == 0) packs_ = false;
      everybody.meet();
    }
    teams_.work(graph_, rank, size, [&](const team_member& team, const panel_task& task) {
      const int number = teams_.team_of(rank, size);
      apply(team, number, task.source, columns_of(task.target));
      if (task.kind != panel_task::update_and_factor) return;
      factor(team, number, task.target);
      if (team.from_leader(packs_.load()) && !pack(team, number, task.target) && team.leads()) packs_ = false;
    });
  }

  bool is_stopped() const { return graph_.is_stopped(); }

  // The interchanges of all later panels, in each panel but the last. Early panels have most of them, so they are taken one by
  // one.
  void interchange_on_the_left() {
    for (index_t k; (k = interchanged_.fetch_add(1, std::memory_order_relaxed)) < factored_ - 1;) {
      const range columns = columns_of(k);
      interchange(columns, {columns.end(), pivots_ - columns.end()});
    }
  }

 private:
  static constexpr index_t places = 2;  // for packed panels

  T* at(index_t i, index_t j) const { return a_ + i + j * lda_; }
  range columns_of(index_t panel) const { return clipped(panel * width_, width_, n_); }
  // The rows in which a panel has its diagonal block.
  range pivots_of(index_t panel) const { return clipped(panel * width_, width_, pivots_); }

  // As many threads as may help, and always one that gets the packed panels ready meanwhile.
  void factor_first(int rank, int size) {
    const int others = size <= 4 ? size - 1 : (size - 1) / 4 * 4;
    const int wanted = pivots_ <= largest_for_one_thread ? 1 : largest_first_team;
    const int factoring = std::max(1, std::min(wanted, others));
    if (rank < factoring) {
      factor({rank, factoring, &first_}, rank, 0);
    } else {
      const team_member member{rank - factoring, size - factoring, &packing_};
      if (member.from_leader(packs_.load()) && !packed_.set_up(member)) packs_ = false;
    }
  }

  void interchange(range columns, range rows) const {
    const index_t first = rows.start + 1, last = rows.end(), step = 1;
    core::xlaswp(&columns.length, at(0, columns.start), &lda_, &first, &last, ipiv_, &step);
  }

  void apply(const team_member& team, index_t number, index_t source, range target) {
    const range pivots = pivots_of(source), share = team.share_of(target.length);
    const range own{target.start + share.start, share.length};
    const T one = 1;
    interchange(own, pivots);
    xtrsm("L", "L", "N", "U", &pivots.length, &own.length, &one, at(pivots.start, pivots.start), &lda_,
          at(pivots.start, own.start), &lda_);
    const bool is_packed = team.from_leader(packs_.load());
    const index_t first = pivots.end(), rows = m_ - first;
    if (rows == 0) return;
    team.meet();
    T* const below = at(first, pivots.start);
    T* const b = at(pivots.start, target.start);
    T* const c = at(first, target.start);
    if (is_packed) {
      packed_.multiply(team, number, source, {rows, target.length, pivots.length}, below, b, c);
      team.meet();
    } else {
      team_gemm(team, product_split::columns, rows, target.length, pivots.length, T{-1}, below, lda_, b, lda_, T{1}, c, lda_);
    }
  }

  // Panels are factored one after the other, so the first zero pivot to be found is the first in the matrix.
  void factor(const team_member& team, int number, index_t panel) {
    team.meet();
    if (team.leads()) {
      const range columns = columns_of(panel), pivots = pivots_of(panel);
      const index_t rows = m_ - columns.start;
      index_t info = 0;
      const bool is_stopped = core::getrf_local(&rows, &columns.length, at(columns.start, columns.start), &lda_,
                                                ipiv_ + columns.start, &info, &number, &columns.start);
      if (is_stopped) graph_.stop();
      if (*info_ == 0 && info > 0) *info_ = columns.start + info;
      for (index_t i = pivots.start; i < pivots.end(); ++i) ipiv_[i] += columns.start;
    }
    team.meet();
  }

  bool pack(const team_member& team, index_t number, index_t panel) {
    const range columns = columns_of(panel);
    const index_t rows = m_ - columns.end();
    return rows <= 0 || packed_.pack(team, number, panel, rows, columns.length, at(columns.end(), columns.start));
  }

  const index_t m_, n_, pivots_;
  T* const a_;
  const index_t lda_;
  index_t *const ipiv_, *const info_;
  const index_t width_, factored_;
  std::atomic<bool> packs_;
  panel_graph graph_;
  panel_teams teams_;
  packed_panels<T> packed_;
  team_room everybody_, first_, packing_;
  alignas(64) std::atomic<index_t> interchanged_{0};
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
  factorization<T> whole(*m, *n, a, *lda, ipiv, info, plan);
  if (!whole) return core::xgetrf(m, n, a, lda, ipiv, info);
  run_region(plan.threads, [&](int rank, int size) { whole.work(rank, size); });
  if (whole.is_stopped()) {
    *info = stopped;
    return;
  }
  run_region(threads, [&](int, int) { whole.interchange_on_the_left(); });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(getrf, getrf)
