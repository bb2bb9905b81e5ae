/*
 * Factors a matrix panel by panel on a single thread and solves with the factor, as a reference
 * for tests. factor_all allocates the factor inside the record, brings each panel up to date with
 * the earlier panels that touch it, and factors it before moving on. solve_all then reads that
 * same record in three passes: forward, diagonal and backward. It needs a factor_all that ended
 * with status::done, and x already permuted into the factor's order.
 */
#pragma once

#include "platform/core/solver/supernode/assemble.hpp"
#include "platform/core/solver/supernode/sweep.hpp"
#include "platform/core/solver/supernode/update.hpp"

// The plainest factorisation and solve: two loops over the core, in the order of the panels. Everything else has to give the
// same. Benchmarks may include this file.
namespace nuq::test {

// Returns 0 for an empty array. For complex values the size is the modulus.
template <class T>
real_of<T> largest_size(const T* values, std::int64_t count) {
  real_of<T> largest = 0;
  for (std::int64_t i = 0; i < count; ++i) largest = std::max(largest, std::abs(values[i]));
  return largest;
}

// A status, or the column at which a positive definite factorisation failed.
template <class T, class I>
std::int64_t factor_all(solver::solver_record<I>& record, const T* values, int pivoting_kind) {
  using namespace solver;
  factor_set<I>& set = record.factored;
  // Counts in the record are of blocks, so they are multiplied by this area to get scalars.
  const std::int64_t area = record.block_size * record.block_size;
  // These counters are filled in again only after the last panel, so a failed run leaves them at
  // 0.
  set.replaced_pivots = set.negative = set.positive = 0;
  array<position> map, places;
  array<T> work;
  if (!set.values.template allocate<T>(record.value_count, record.memory) ||
      !set.u_values.template allocate<T>(record.u_value_count, record.memory) ||
      !set.pivots.allocate(record.scalar_order, record.memory) ||
      !set.column_pivots.allocate(record.scalar_order, record.memory) || !map.allocate(record.order, record.memory) ||
      !places.allocate(record.order, record.memory) || !work.allocate(record.work_length * area, record.memory)) {
    return status::out_of_memory;
  }
  const factor<T, I> all = record.template factor<T>(set);
  const factor_rules rules(record.kind, pivoting_kind);
  const matrix_values<T> from{values, record.scaling.template values<real_of<T>>(), false};
  // With scaling, 1 stands for the largest entry; otherwise all scalars of the matrix are scanned
  // for it.
  const real_of<T> smallest =
      limits_of_pivots<real_of<T>>(from.scaling ? 1 : largest_size(values, record.entries * area)).usual;
  const value_map<I> entries = record.map();
  const update_lists<I> updates = record.updates();
  pivot_counts counts;
  for (I s = 1; s <= record.supernode_count; ++s) {
    const panel<T, I> target = panel_of(all, s);
    assemble(all, entries, record.permutation.data(), record.order, rules, from, target.first_column, target.last_column());
    // The map belongs to the target panel and is filled anew for each one. update_panel reads it,
    // so this has to come before the updates.
    map_rows(target.row_count, target.rows, map.data());
    for (position u = updates.start[s - 1]; u < updates.start[s]; ++u) {
      update_panel(target, panel_of(all, updates.source[u]), updates.rows[u], rules, all.shape, map.data(), places.data(),
                   work.data());
    }
    const std::int64_t failed = factor_panel(target, rules, smallest, counts, work.data());
    // failed counts from 1 within the panel. With 10 scalars before the panel and failed at 3, the
    // result is permutation[12].
    if (failed != 0) return record.permutation[all.shape.before(target.first_column) + failed - 1];
  }
  set.replaced_pivots = counts.replaced;
  set.negative = counts.negative;
  set.positive = counts.positive;
  return status::done;
}

// x stands in the factor's order, column behind column.
template <class T, class I>
bool solve_all(const solver::solver_record<I>& record, const solver::solve_rules& rules, T* x, index_t columns) {
  using namespace solver;
  const factor<T, I> all = record.template factor<T>(record.factored);
  const columns_view<T> view{x, static_cast<index_t>(record.scalar_order), columns};
  const work_array<T> work = make_work<T>(record.scalar_order * columns);
  if (!work) return false;
  // A conjugated system is solved with the factor as it is: conj(A) x = b is the same as A conj(x)
  // = conj(b). So b is conjugated here and the result at the end. The allocation comes first,
  // which leaves x untouched when memory runs out.
  if (rules.conjugated) conjugate_all(x, record.scalar_order * columns);
  for (I s = 1; s <= record.supernode_count; ++s) {
    const panel<T, I> p = panel_of(all, s);
    const panel_solve<T, I> solve(p, rules, all.shape);
    // work is shared by all panels, so spread has to hand on what forward left there before the
    // next panel uses it.
    solve.forward(view, work.get());
    solve.spread(work.get(), p.column_count, p.row_count, view);
  }
  for (I s = 1; s <= record.supernode_count; ++s) {
    const panel<T, I> p = panel_of(all, s);
    panel_solve<T, I>(p, rules, all.shape).diagonal(view);
  }
  // The unknowns of a panel depend on those of later panels, hence the falling order.
  for (I s = record.supernode_count; s > 0; --s) {
    const panel<T, I> p = panel_of(all, s);
    panel_solve<T, I>(p, rules, all.shape).backward(view, work.get());
  }
  if (rules.conjugated) conjugate_all(x, record.scalar_order * columns);
  return true;
}

}  // namespace nuq::test
