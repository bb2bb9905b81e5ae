#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/drivers.hpp"
#include "lapack/kernels.hpp"
#include "lapack/sched/panel_teams.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"

// QR factorization, A = Q R. The columns are cut into panels, each of which becomes a block reflector. Teams of threads take
// the steps of a panel graph: apply a factored panel to one on its right, and factor that when it has received all others.
namespace nuq {
namespace {

constexpr index_t largest_small_order = 20, largest_unblocked_order = 50;
constexpr index_t largest_unblocked_width = 32, largest_width_for_one_thread = 10;
constexpr index_t most_threads_below_crossover = 16, fewest_elements_for_threads = 150000;
constexpr index_t qr_by_number = 2;  // for tuning
constexpr index_t stopped = -1002;

template <class T>
class factorization {
 public:
  static index_t work_length(index_t m, index_t n, const team_plan& plan) {
    const index_t square = plan.width * plan.width, panels = std::min(m, n) / plan.width + 1;
    constexpr index_t bytes_per_thread = 768;
    return std::max(n, (2 * plan.threads + 1 + panels) * square + plan.threads * bytes_per_thread / index_t{sizeof(T)} + 1);
  }

  factorization(index_t m, index_t n, T* a, index_t lda, T* tau, T* work, const team_plan& plan)
      : m_(m),
        n_(n),
        a_(a),
        lda_(lda),
        tau_(tau),
        width_(plan.width),
        factored_((std::min(m, n) - 1) / width_ + 1),
        joined_(work),
        panel_work_(work + factored_ * width_ * width_),
        update_work_(panel_work_ + width_ * width_),
        graph_((n - 1) / width_ + 1, factored_),
        teams_(plan.threads, plan.team_size) {}

  // False when memory ran out.
  explicit operator bool() const { return graph_ && teams_; }

  // With all threads of the caller, who then runs `work` on a team.
  void factor_first() { factor(0); }

  void work(int rank, int size) {
    const index_t square = width_ * width_;
    T* const own_work = update_work_ + teams_.team_of(rank, size) * square;
    teams_.work(graph_, rank, size, [&](const team_member& team, const panel_task& task) {
      apply(team, task.source, columns_of(task.target), own_work);
      if (task.kind != panel_task::update_and_factor) return;
      team.meet();
      if (!team.leads()) return;
      factor(task.target);
      if (routine<T>("GEQRF").is_stopped(rank, columns_of(task.target).start + 1)) graph_.stop();
    });
  }

  bool is_stopped() const { return graph_.is_stopped(); }

 private:
  T* at(index_t i, index_t j) const { return a_ + i + j * lda_; }
  range columns_of(index_t panel) const { return clipped(panel * width_, width_, n_); }
  // The triangular factor of a panel's reflectors.
  T* joined(index_t panel) const { return joined_ + panel * width_ * width_; }

  // Each member of the team has some of the target's columns.
  void apply(const team_member& team, index_t source, range target, T* work) const {
    const index_t first = source * width_, rows = m_ - first, reflectors = std::min(width_, rows);
    const range share = team.share_of(target.length);
    if (share.length == 0) return;
    core::larfb("L", "C", "F", "C", &rows, &share.length, &reflectors, at(first, first), &lda_, joined(source), &width_,
                at(first, target.start + share.start), &lda_, work + share.start * width_, &share.length);
  }

  // One panel is factored at a time, so all share their work array.
  void factor(index_t panel) const {
    const range columns = columns_of(panel);
    const index_t rows = m_ - columns.start;
    core::laqrf(&rows, &columns.length, at(columns.start, columns.start), &lda_, tau_ + columns.start, joined(panel), &width_,
                panel_work_);
  }

  const index_t m_, n_;
  T* const a_;
  const index_t lda_;
  T* const tau_;
  const index_t width_, factored_;
  T *const joined_, *const panel_work_, *const update_work_;
  panel_graph graph_;
  panel_teams teams_;
};

// Reflector by reflector: a block wouldn't pay.
template <class T>
void factor_unblocked(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* work, const index_t* lwork,
                      index_t* info) {
  const index_t order = std::min(*m, *n);
  const bool is_question = *lwork == -1, is_narrow = order <= largest_width_for_one_thread;
  if (!is_question && *m <= *n) core::geqr2(m, n, a, lda, tau, work, info);
  if (!is_question && *m > *n) driver::geqrf_pfnr(m, n, a, lda, tau, work, is_narrow ? n : lwork);
  answer_length(work, is_narrow ? *n : *n * nuq_serv_get_max_threads());
}

// Without a graph. Tall matrices get a work array in which the core layer's routine can use blocks, whatever the caller gave.
template <class T>
void factor_below_crossover(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* work, const index_t* lwork,
                            index_t* info) {
  const auto factor = [&](T* used, const index_t* length) {
    if (*m * *n < fewest_elements_for_threads) return core::xgeqrf(m, n, a, lda, tau, used, length, info);
    core::geqrf_by_panels(m, n, a, lda, tau, used, length, info);
  };
  const index_t threads = nuq_serv_get_max_threads(), length = *n * std::min(threads, most_threads_below_crossover);
  if (threads > 1 && *m > *n && *lwork < length) {
    if (*lwork == -1) return answer_length(work, length);
    if (const work_array<T> longer = make_work<T>(length)) {
      factor(longer.get(), &length);
      return answer_length(work, length);
    }
  }
  factor(work, lwork);
}

template <class T>
void geqrf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* work, const index_t* lwork, index_t* info) {
  *info = 0;
  if (*m == 0 || *n == 0) return answer_length(work, 1);
  const index_t order = std::min(*m, *n), longer = std::max(*m, *n);
  const bool is_wrong = order < 0 || *lda < *m;  // the unthreaded routine reports it
  if (is_wrong) return core::xgeqrf(m, n, a, lda, tau, work, lwork, info);
  if (longer <= largest_small_order) return geqrf_small(m, n, a, lda, tau, work, lwork, info);
  if (order <= largest_unblocked_width && longer <= largest_unblocked_order) {
    return factor_unblocked(m, n, a, lda, tau, work, lwork, info);
  }
  const int threads = nuq_serv_get_max_threads();
  if (routine<T>("GEQRF").tuning(query::crossover, " ", *m, *n, threads) > order) {
    return factor_below_crossover(m, n, a, lda, tau, work, lwork, info);
  }

  const team_plan plan = plan_teams<T>(qr_by_number, *m, *n, threads);
  if (plan.width <= 1 || plan.threads <= 1 || order <= plan.width) return core::xgeqrf(m, n, a, lda, tau, work, lwork, info);
  const index_t length = factorization<T>::work_length(*m, *n, plan);
  if (*lwork == -1) return answer_length(work, length);

  const workspace<T> space(work, *lwork, length);
  factorization<T> whole(*m, *n, a, *lda, tau, space.get(), plan);
  if (space && whole) {
    whole.factor_first();
    const double elements = static_cast<double>(*m) * static_cast<double>(*n);
    const double operations = 2 * elements * static_cast<double>(order);
    run_region(paying_threads(plan.threads, operations, 0), [&](int rank, int size) { whole.work(rank, size); });
    if (whole.is_stopped()) *info = stopped;
  } else {
    core::xgeqrf(m, n, a, lda, tau, work, lwork, info);
  }
  answer_length(work, length);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(geqrf, geqrf)
