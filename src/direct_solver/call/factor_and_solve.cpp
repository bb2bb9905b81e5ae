/*
 * Carries out one call on a kept system: factors new values where needed, then solves, and prints
 * times if asked. factor_and_solve checks the call and leaves the work to make_factor and
 * solve_with_factor, which choose between this process's own factor and one kept elsewhere. It
 * solves only if the factorisation has ended well or there was nothing to factor.
 */
#include "direct_solver/call/factor_and_solve.hpp"

#include "direct_solver/chosen_rows/paged_solve.hpp"
#include "direct_solver/factor/refactor.hpp"
#include "direct_solver/solve/permuted_solve.hpp"

namespace nuq::solver {

// `operations` stays 0 where nothing had to be factored.
template <class T, class I>
int make_factor(const factor_solve_call<T, I>& call, kept_factor<I>& set, std::int64_t& replaced_pivots, double& operations) {
  set.whole = nullptr;
  set.others = nullptr;
  if (set.elsewhere != nullptr) {
    // A factor elsewhere does not report its operations, so they are taken from the record. The
    // count of replaced pivots comes back through the set and is zeroed first, so an early failure
    // reports none.
    operations = work_of(call.system.record).operations;
    set.replaced_pivots = 0;
    const int result = set.elsewhere->factor(&call);
    replaced_pivots = set.replaced_pivots;
    return result;
  }
  refactorisation<T, I> work(call, set);
  const int result = work.run();
  replaced_pivots = work.counts().replaced;
  operations = work.operations();
  return result;
}

template <class T, class I>
int solve_with_factor(const factor_solve_call<T, I>& call, kept_factor<I>& set) {
  // Another factor goes before both of the system's own ways, and the state of the own factor is
  // then not checked.
  if (call.other_factor != nullptr) return call.other_factor->solve(&call);
  if (set.elsewhere != nullptr) return set.elsewhere->solve(&call);
  if (!set.complete || set.extras.lacks_last_rows) return status::invalid;
  const permuted_solve<T, I> solve(call.system.record, set, call.rules, call.threads);
  paged_factor<I>& paged = set.extras.paged;
  if (!paged.in_use) return solve.run(call.step, call.columns, call.b, call.x);
  const solve_part<I> whole(call.step, call.system.record.supernode_count);
  // For a factor kept in pages, this sweep takes the place of the usual one inside the permuted
  // solve.
  const auto sweep = [&](const columns_view<T>& x) {
    return paged_solve<T, I>(solve.sweeps(whole, x), paged, call.threads).run();
  };
  return as_status(solve.run(whole, call.columns, call.b, call.x, sweep, factor_reads::disk));
}

template <class T, class I>
int factor_and_solve(const factor_solve_call<T, I>& call, std::int64_t& replaced_pivots) {
  replaced_pivots = 0;
  if (!call.system.has_factor(call.factor_number)) return status::invalid;
  kept_factor<I>& set = call.system.factors[call.factor_number - 1];
  // A factor that stays valid for this call is not made again; the call goes on to solve with it.
  const bool factors = call.factors && !stays(set, call.changed_rows);
  // A factor made here also needs the rows of the record; one kept elsewhere does not.
  if (factors && (call.values == nullptr || (set.elsewhere == nullptr && !call.system.record.rows))) {
    return status::invalid;
  }
  if (call.solves && (call.columns < 1 || call.b == nullptr || call.x == nullptr)) return status::invalid;

  // Without printing the clock is not read, and all times are 0.
  const auto now = [&] { return call.prints_times ? nuq_serv_dsecnd() : 0; };
  const double begin = now();
  double operations = 0;
  int result = factors ? make_factor(call, set, replaced_pivots, operations) : status::done;
  // Leaves before solving, so x is untouched when the caller analyses again and repeats the call.
  if (factors && call.can_be_analysed && call.system.known.need_analysis(call.values, set, result)) return wants_analysis;
  const double factored = now();
  if (call.solves && result == status::done) result = solve_with_factor(call, set);
  // Neither solved nor factored anything: such a call prints only if idle times are wanted too.
  const bool was_idle = !call.solves && operations == 0;
  if (!call.prints_times || result == status::out_of_memory || (was_idle && !call.prints_idle_times)) return result;

  const double end = now();
  if (call.factors) nuq_serv_printf_s("Numerical factorization time           : %1.7f sec \n", factored - begin);
  if (call.solves && call.step == step::all) {
    nuq_serv_printf_s("Forward and Backward substitution time : %1.7f sec \n", end - factored);
  }
  nuq_serv_printf_s("Total time                             : %1.7f sec \n", end - begin);
  if (call.factors) nuq_serv_printf_s("Zarelo FLOPS                      : %lld\n", static_cast<long long>(operations));
  return result;
}

#define NUQ_FACTOR_AND_SOLVE(T, I) template int factor_and_solve(const factor_solve_call<T, I>&, std::int64_t& replaced);
NUQ_EACH_FACTOR(NUQ_FACTOR_AND_SOLVE)

}  // namespace nuq::solver
