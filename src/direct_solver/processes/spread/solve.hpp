/*
 * Runs a solve with a spread factor on vectors that hold just what a process's panels touch, and
 * leaves the solving itself to a callable. The record supplies the rules, the part, the threads
 * and the disk state, and processes agree at the end on whether reading worked.
 */
#pragma once

#include "direct_solver/processes/panel_solve/solve.hpp"
#include "direct_solver/processes/spread/disk_room.hpp"

namespace nuq::solver {

// solve(all, the call that the record's vectors and parameters ask for, threads), with the record's factor.
template <class T, class I, class Solve>
int solve_with_factor(distributed_record<I>& record, const tree_vectors<T>& x, const Solve& solve) {
  const solver_record<I>& whole = record.whole;
  if (!whole.factored.complete) return status::invalid;
  solve_rules rules(whole.kind, whole.factored.pivoting);
  const I transposed = whole.parameters[parameter::transposed];
  rules.solve_with(transposed != 0, transposed == 1);
  // spread_solutions chooses its part from the same arguments and prepares x by it, so the two
  // choices must stay alike.
  const solve_part<I> part = chosen_part(whole, whole.parameters, record.vectors.step, record.lacks_last_rows);
  int threads = static_cast<int>(record.threads);
  if (record.on_disk) {
    record.on_disk->forget_error();
    threads = disk_room<T, I>(record).threads_to_solve(threads);
  }
  const kept_panels<T, I> kept = record.template kept<T>();
  const process_tree<I> tree = record.tree();
  // This calls the parameter, which gets the thread count as the disk's room left it.
  const int error = solve(record.processes, spread_solve<T, I>{kept, tree, *record.groups, rules, x, part}, threads);
  if (error != status::done || !record.on_disk) return error;
  return distributed::all_have(record.processes, record.on_disk->error() == transfer::done) ? status::done
                                                                                            : status::disk_failed;
}

}  // namespace nuq::solver
