/*
 * Both sides of a factor that several processes share. On process 0 factor_of_crew sends a
 * crew_task before each piece of joint work and then does its own part. The other processes wait
 * in crew::help, which hands each task to the member that keeps their part of that factor. Both
 * sides have to make the same joint calls in the same order, or one would wait for the other. A
 * begin task comes before the first factor task, and a solve needs a complete factor.
 */
#include "direct_solver/call/crew.hpp"

#include "direct_solver/analysis/routines.hpp"
#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/call/shared_panels.hpp"
#include "direct_solver/factor/equilibrate.hpp"
#include "direct_solver/solve/permuted_solve.hpp"

namespace nuq::solver {
namespace {

// How each task ends is the same on all processes: process 0 learns it from its own part.
template <class T, class I>
class member : public crew_member {
 public:
  explicit member(const distributed::group& all) : panels_(all) {}

  // Mirrors the calls of factor_of_crew on this process's panels. Null stands where process 0
  // passes its record, values or vectors, since the matrix is whole only there. The pivot counts
  // are dropped, as process 0 keeps its own.
  void work(const crew_task& task) override {
    pivot_counts counts;
    switch (task.what) {
      case crew_task::begin: panels_.prepare(nullptr); break;
      case crew_task::factor:
        panels_.factorise(nullptr, static_cast<int>(task.pivoting), crew_threads(), task.prints != 0, counts);
        break;
      case crew_task::solve:
        panels_.solve(nullptr, task.columns, task.step, task.transposed != 0, task.conjugated != 0, crew_threads());
        break;
      default: break;
    }
  }

 private:
  shared_panels<T, I> panels_;
};

// Chooses the number type from what process 0 sent, so both sides hold panels of the same type.
// The result is null if there is no memory.
template <class I>
std::unique_ptr<crew_member> new_member(const crew_task& task, const distributed::group& all) {
  // The argument only carries a type: make(cfloat()) creates a member for cfloat.
  const auto make = [&]<class T>(T) { return std::unique_ptr<crew_member>(new (std::nothrow) member<T, I>(all)); };
  if (is_complex_kind(static_cast<matrix_kind>(task.kind))) return task.is_single != 0 ? make(cfloat()) : make(cdouble());
  return task.is_single != 0 ? make(float()) : make(double());
}

// The interface hides the number type, so the pointer must be to a factor_solve_call with exactly
// this T and I. Without helpers a call is invalid, because the other processes hold parts of the
// factor.
template <class T, class I>
class factor_of_crew : public factor_elsewhere {
 public:
  int factor(const void* given) override {
    const call_type& call = *static_cast<const call_type*>(given);
    return call.helpers != nullptr ? factor_together(call) : status::invalid;
  }
  int solve(const void* given) override {
    const call_type& call = *static_cast<const call_type*>(given);
    return call.helpers != nullptr ? solve_together(call) : status::invalid;
  }

 private:
  using call_type = factor_solve_call<T, I>;
  static kept_factor<I>& set_of(const call_type& call) { return call.system.factors[call.factor_number - 1]; }
  static crew_task task(const call_type& call, std::int64_t what) {
    return {.what = what, .factor_number = call.factor_number, .factor_count = call.system.factor_count};
  }

  // What can fail on process 0 alone comes before the first task, while the others are still
  // waiting and can be left so. The complete mark is cleared first, so that solve_together refuses
  // the factor after an early failure.
  int factor_together(const call_type& call) {
    kept_factor<I>& set = set_of(call);
    set.complete = false;
    if (call.refuses_nan && call.system.has_nan(call.values)) return status::stopped;
    const std::int64_t entries = call.system.columns.size();
    // The room for the values is taken once and used again by later factorisations.
    if (!set.matrix && !set.matrix.template allocate<T>(entries, call.system.record.memory)) return status::out_of_memory;
    if (const int error = equilibrate(call.system, set, call.values); error != status::done) return error;
    if (const int error = begin(call); error != status::done) return error;

    crew_task factorisation = task(call, crew_task::factor);
    factorisation.pivoting = call.rules.pivoting;
    factorisation.prints = call.prints_progress;
    // From here the others are in their factorise, so process 0 has to enter its own with nothing
    // in between that could return.
    call.helpers->ask(factorisation);
    pivot_counts counts;
    const std::int64_t result =
        panels_->factorise(call.values, call.rules.pivoting, crew_threads(), call.prints_progress, counts, call.pivot_digits,
                           call.system.record.template scaling_of<real_of<T>>(set));
    set.pivoting = call.rules.pivoting;
    std::copy_n(call.values, entries, set.matrix.template values<T>());
    allow_overflow(set, call.system.record, call.values, counts);
    return finish_factor(set, result, counts);
  }

  // Once for each analysis: the factor goes with its system.
  int begin(const call_type& call) {
    // The mark is set only after prepare has succeeded, so a failed begin is tried again at the
    // next factorisation.
    if (is_ready_) return status::done;
    crew<I>& helpers = *call.helpers;
    if (!panels_) panels_.emplace(helpers.processes());
    crew_task first = task(call, crew_task::begin);
    first.kind = static_cast<std::int64_t>(call.system.record.kind);
    first.is_single = call.system.is_single;
    helpers.ask(first);
    // Pairs with the all_have in crew::begin. If one process has no memory, all learn it and none
    // goes on to prepare.
    if (!distributed::all_have(helpers.processes(), true)) return status::out_of_memory;
    const int error = panels_->prepare(&call.system.record);
    is_ready_ = error == status::done;
    return error;
  }

  // permuted_solve calls the function below with the columns to be solved, and each such call
  // sends a task of its own, so the others work on the same number of columns.
  int solve_together(const call_type& call) {
    const kept_factor<I>& set = set_of(call);
    if (!set.complete) return status::invalid;
    const solver_record<I>& record = call.system.record;
    return permuted_solve<T, I>(record, set, call.rules, call.threads)
        .run(solve_part<I>(call.step, record.supernode_count), call.columns, call.b, call.x, [&](const columns_view<T>& x) {
          crew_task solution = task(call, crew_task::solve);
          solution.columns = x.count;
          solution.step = call.step;
          solution.transposed = call.rules.transposed;
          solution.conjugated = call.rules.conjugated;
          call.helpers->ask(solution);
          return panels_->solve(x.values, x.count, call.step, call.rules.transposed, call.rules.conjugated, crew_threads());
        });
  }

  std::optional<shared_panels<T, I>> panels_;
  bool is_ready_ = false;
};

}  // namespace

// The count starts at 1 and is never below it, whatever is reported.
int crew_threads() {
  std::int64_t threads = 1;
  nuq_cpds_cpds_get_num_threads(&threads);
  return static_cast<int>(std::max<std::int64_t>(threads, 1));
}

template <class I>
analysis_settings crew<I>::settings(int threads) const {
  return settings_for_processes(all_.size(), threads);
}

// The empty task is only room for what process 0 broadcasts. After a begin that failed somewhere
// the loop just waits for the next task, as process 0 has learned of it as well.
template <class I>
void crew<I>::help() {
  for (crew_task task; (task = pass_on({})).what != crew_task::go_home;) {
    if (task.what == crew_task::begin && !begin(task)) continue;
    members_[task.factor_number - 1]->work(task);
  }
  is_met_ = false;
}

// The array has a place for each factor and is made at the first begin since meet dropped it. Even
// without memory the process must reach all_have, where the others wait for its answer.
template <class I>
bool crew<I>::begin(const crew_task& task) {
  if (members_ == nullptr) members_.reset(new (std::nothrow) std::unique_ptr<crew_member>[task.factor_count]);
  std::unique_ptr<crew_member>* const own = members_ != nullptr ? &members_[task.factor_number - 1] : nullptr;
  if (own != nullptr) *own = new_member<I>(task, all_);
  return distributed::all_have(all_, own != nullptr && *own != nullptr);
}

template class crew<std::int64_t>;
template class crew<std::int32_t>;

template <class T, class I>
std::unique_ptr<factor_elsewhere> new_factor_of_crew() {
  return std::unique_ptr<factor_elsewhere>(new (std::nothrow) factor_of_crew<T, I>);
}
#define NUQ_OF_CREW(T, I) template std::unique_ptr<factor_elsewhere> new_factor_of_crew<T, I>();
NUQ_EACH_FACTOR(NUQ_OF_CREW)
#undef NUQ_OF_CREW

}  // namespace nuq::solver
