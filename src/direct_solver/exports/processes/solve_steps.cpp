/*
 * Carries out single steps of a forward or backward solve for the panels of one level, called from
 * outside with plain arrays. Each solve step first wraps these arrays in a `factor` view, then
 * either joins the other processes of its node through a `node_sweep`, or works on a run of panels
 * that it needs no messages for. Vectors, work space and progress arrays belong to the caller, and
 * the steps keep nothing between calls. Forward steps have to come before backward ones on the
 * same x, and a step that several threads call needs all of them, since they wait for each other
 * inside.
 */
#include "direct_solver/exports/processes/solve_steps.hpp"

#include "direct_solver/exports/solve/arguments.hpp"
#include "direct_solver/processes/panel_solve/backward.hpp"
#include "direct_solver/processes/panel_solve/forward.hpp"
#include "direct_solver/processes/panel_solve/own_subtree.hpp"
#include "direct_solver/processes/panel_solve/reduction.hpp"
#include "threading/exported_function.hpp"
#include "threading/openmp_runtime.hpp"

namespace nuq::solver::sweep_step {
namespace {

using driver::factor_from;
using driver::rules_from;

// The second field is 2^(levels - 1), so three levels give 4 and one level gives 1; `levels` must
// be at least 1, or the shift count would be negative. The const is cast away only to fit the type
// of the field.
template <class I>
process_shares<I> shares_of(const I* panels, I levels) {
  return {1, I{1} << (levels - 1), const_cast<I*>(panels), nullptr};
}

// Threads share what is behind a run of panels by the order in which they come: callers number them as they like, but for the
// first. All changes there go to the first one's vector, so that no sum depends on that order.
template <class T>
struct forward_team {
  // On the thread with number 0 this is the vector that the whole team writes to; the vectors of
  // the others are left alone here.
  T* changes;
  // Starts from 1 because 0 belongs to the first thread. In a team of four, the other three draw
  // 1, 2 and 3 as they arrive, each number once.
  std::atomic<int> next{1};
};

// Where the rows below each panel leave its chunk, counted in the list of all rows from 1, or 0: how callers know that a panel
// is solved.
template <class T, class I>
void write_borders(const factor<T, I>& all, I first, I last, I chunk, I* borders) {
  // Panels count from 1, and a chunk runs from s to s + chunk, cut off at `last`. With panels 1 to
  // 10 and a chunk of 3, the chunks are 1 to 4, 5 to 8 and 9 to 10.
  for (I s = first, end = first - 1; s <= last; ++s) {
    if (s > end) end = static_cast<I>(std::min<std::int64_t>(std::int64_t{s} + chunk, last));
    const panel<T, I> p = panel_of(all, s);
    const I* const rows_end = p.rows + p.row_count;
    // The search skips the panel's own columns and relies on ascending row numbers.
    // first_column[end] belongs to panel end + 1, the first one behind the chunk.
    const I* const border = std::lower_bound(p.rows + p.column_count, rows_end, all.first_column[end]);
    // row_start counts from 1, and so does the place: a list that starts at 101 with its border 5
    // entries in gives 106. A list that ends within the chunk gives 0.
    const I place = border == rows_end ? 0 : static_cast<I>(all.row_start[s - 1] + (border - p.rows));
    // Release order lets a thread that reads this place with acquire order also see what was
    // written before it.
    std::atomic_ref(borders[s - 1]).store(place, std::memory_order_release);
  }
}

// One column, or those of one thread among others.
template <class T, class I>
struct node_sweep {
  // Has to stay ahead of `node`, whose initializer uses it: members are built in the order of
  // their declaration.
  distributed::group processes;
  factor<T, I> all;
  solve_rules rules;
  shared_node<T, I> node;
  columns_view<T> own;
  T* buffer;

  // `node` sees x and `work` from their start, while `own` and `buffer` begin at column `first`.
  // Here `work_rows` counts scalars: with first = 2, ld = 1000 and work_rows = 150, they begin
  // 2000 and 300 numbers in. Steps for one column pass 0, 1, 0, so that both begin where x and
  // `work` do.
  node_sweep(std::int64_t communicator, const factor<T, I>& all, const solve_rules& rules, const I* shares, I levels, I level,
             I lowest_rank, const columns_view<T>& x, T* work, I first, I count, std::int64_t work_rows)
      : processes(communicator),
        all(all),
        rules(rules),
        node{processes, shares_of(shares, levels), level, lowest_rank, all.first_column, all.shape, x, work},
        own{x.values + first * x.ld, x.ld, count},
        buffer(work + first * work_rows) {}

  // As callers count: the rows below each panel that have been worked on.
  void count_applied(std::int64_t* applied) const {
    // Only entries of this process's own run are written, and an empty run writes none. A panel of
    // 12 rows and 4 columns counts as 8.
    const supernode_range<I> run = node.run_of(processes.rank());
    for (I s = run.first; s <= run.last; ++s) {
      const panel<T, I> p = panel_of(all, s);
      applied[s - 1] = p.row_count - p.column_count;
    }
  }
};

}  // namespace

template <class T, class I, class... Places>
I forward_step<T, I, Places...>::run(const void*, const void*, I, const I* shares, I, I levels, const void*, I, I,
                                     const int64_t* column_start, const T* l, const int64_t* u_column_start, const T* u,
                                     const I* rows, const int64_t* row_start, I n, const I* first_column, const I* pivots,
                                     const I* column_pivots, I pivoting, T* work, int64_t* applied, T* x, I, I, I, I,
                                     I factor_kind, I unsymmetric, I lowest_rank, I thread, I, I level, I conj_sign, I trans,
                                     I block_size, I* status, int64_t communicator, Places... places) {
  const factor<T, I> all = factor_from(&n, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                       column_pivots, &block_size, unsymmetric != 0, places...);
  const node_sweep<T, I> sweep(communicator, all, rules_from(unsymmetric, factor_kind, conj_sign, pivoting, trans), shares,
                               levels, level, lowest_rank, {x, all.shape.before(n + 1), 1}, work, 0, 1, 0);
  const bool solves = thread == 0;  // others only exchange the messages
  // x serves as both views, whereas forward_alone_step passes a separate vector of changes as the
  // second. Threads other than 0 go in with an empty range, so they get no panels to solve.
  forward_in_node(sweep.node, all, sweep.rules, sweep.own, sweep.own, work, true, meet_nobody,
                  solves ? all_panels<I> : supernode_range<I>{});
  // One array serves all threads of this step, so only the thread that solves fills it.
  if (solves) sweep.count_applied(applied);
  return *status = 0;
}

template <class T, class I, class... Places>
void forward_columns_step<T, I, Places...>::run(I columns, I count, I first, const I* shares, I, I levels, I, I,
                                                const int64_t* column_start, const T* l, const int64_t* u_column_start,
                                                const T* u, const I* rows, const int64_t* row_start, I n, const I* first_column,
                                                const I* pivots, const I* column_pivots, I pivoting, T* work, int64_t* applied,
                                                T* x, I, I work_rows, I, I factor_kind, I unsymmetric, I lowest_rank, I thread,
                                                I, I level, I conj_sign, I trans, I block_size, I* status, int64_t communicator,
                                                Places... places) {
  const factor<T, I> all = factor_from(&n, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                       column_pivots, &block_size, unsymmetric != 0, places...);
  // `work_rows` comes in blocks and is turned into scalars here, in 64 bits: 50 blocks of size 3
  // put the threads' columns 150 numbers apart.
  const node_sweep<T, I> sweep(communicator, all, rules_from(unsymmetric, factor_kind, conj_sign, pivoting, trans), shares,
                               levels, level, lowest_rank, {x, all.shape.before(n + 1), columns}, work, first, count,
                               std::int64_t{work_rows} * block_size);
  const openmp_runtimes runtimes;
  // The threads wait for each other through this, so each thread of the region has to make the
  // call, even one with few columns.
  const auto meet = [&] { runtimes.meet(); };
  forward_in_node(sweep.node, all, sweep.rules, sweep.own, sweep.own, sweep.buffer, thread == 0, meet, all_panels<I>);
  // Each thread has its own `applied`, so all of them fill it, unlike in forward_step.
  sweep.count_applied(applied);
  if (thread == 0) *status = 0;
}

template <class T, class I, class... Places>
void forward_alone_step<T, I, Places...>::run(nuq_barrier* group_barrier, int64_t* counters, I, I, I, T* own_changes, I first,
                                              I last, const int64_t* column_start, const T* l, const int64_t* u_column_start,
                                              const T* u, const I* rows, const int64_t* row_start, I n, const I* first_column,
                                              const I* pivots, const I* column_pivots, I pivoting, T* work, I* borders, T* x, I,
                                              I, I, I group_size, I factor_kind, I unsymmetric, I thread_in_group, I group,
                                              I level, I conj_sign, I trans, I block_size, I* status, int64_t,
                                              Places... places) {
  const factor<T, I> all = factor_from(&last, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                       column_pivots, &block_size, unsymmetric != 0, places...);
  const bool is_first = thread_in_group == 0;
  const int size = static_cast<int>(group_size);
  // The caller's numbers serve only to tell the first thread from the rest, so all the others pass
  // 1 to the barrier.
  const auto meet = [&] { nuq_barrier_wait(group_barrier, is_first ? 0 : 1, size); };
  forward_team<T> own{own_changes};
  // The word of the group carries the address of an object on the first thread's stack, which
  // holds good only until the second meeting below.
  if (is_first) counters[group] = reinterpret_cast<int64_t>(&own);
  // Without this meeting, the others could read the word before the address is in it.
  meet();
  forward_team<T>& team = *reinterpret_cast<forward_team<T>*>(counters[group]);
  // The scalars ahead of block n + 1 are the length of a column: 300 for 100 blocks of size 3.
  const position ld = all.shape.before(n + 1);
  forward_in_run<T, I>(all, rules_from(unsymmetric, factor_kind, conj_sign, pivoting, trans), {first, last}, {x, ld, 1},
                       {team.changes, ld, 1}, work,
                       sweep_team<decltype(meet)>{is_first ? 0 : team.next.fetch_add(1), size, meet});
  if (is_first) {
    // Threads per chunk shrink with the level, but not below 1: 8 threads at level 1 give 4, and 2
    // threads at level 3 give 0, raised to 1.
    write_borders(all, first, last, std::max<I>(group_size / (level + 1), 1), borders);
    *status = 0;
  }
  // The others must be done with `team` before the first thread returns and before the word gets
  // another meaning.
  meet();
  if (is_first) counters[group] = last + 1;  // the next panel, as callers count; `own` ends here
}

template <class T, class I, class... Places>
I backward_step<T, I, Places...>::run(I, const I* shares, I, I levels, I level, const void*, I, I last,
                                      const int64_t* column_start, const T* l, const int64_t* u_column_start, const T* u,
                                      const I* rows, const int64_t* row_start, I n, const I* first_column, const I* pivots,
                                      const I* column_pivots, I pivoting, T* work, int64_t* applied, I lowest_rank, T* x, I, I,
                                      I, I, I factor_kind, I unsymmetric, I conj_sign, I trans, I block_size, I* status,
                                      int64_t communicator, Places... places) {
  const factor<T, I> all = factor_from(&last, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                       column_pivots, &block_size, unsymmetric != 0, places...);
  // Columns of x are still laid out by all n blocks, although the factor view is given `last`.
  const node_sweep<T, I> sweep(communicator, all, rules_from(unsymmetric, factor_kind, conj_sign, pivoting, trans), shares,
                               levels, level, lowest_rank, {x, all.shape.before(n + 1), 1}, work, 0, 1, 0);
  // The `true` stands where backward_columns_step passes thread == 0: a single caller plays the
  // first thread and has nobody to wait for.
  backward_in_node(sweep.node, all, sweep.rules, sweep.own, sweep.own, work, last, true, meet_nobody, all_panels<I>);
  sweep.count_applied(applied);
  return *status = 0;
}

template <class T, class I, class... Places>
I backward_columns_step<T, I, Places...>::run(I columns, I count, I first, I thread, const I* shares, const void*, I levels,
                                              I level, I, I last, const int64_t* column_start, const T* l,
                                              const int64_t* u_column_start, const T* u, const I* rows,
                                              const int64_t* row_start, I n, const I* first_column, const I* pivots,
                                              const I* column_pivots, I pivoting, T* work, int64_t* applied, I lowest_rank,
                                              T* x, I, I work_rows, I, I factor_kind, I unsymmetric, I conj_sign, I trans,
                                              I block_size, I* status, int64_t communicator, Places... places) {
  const factor<T, I> all = factor_from(&last, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                       column_pivots, &block_size, unsymmetric != 0, places...);
  const node_sweep<T, I> sweep(communicator, all, rules_from(unsymmetric, factor_kind, conj_sign, pivoting, trans), shares,
                               levels, level, lowest_rank, {x, all.shape.before(n + 1), columns}, work, first, count,
                               std::int64_t{work_rows} * block_size);
  const openmp_runtimes runtimes;
  const auto meet = [&] { runtimes.meet(); };
  backward_in_node(sweep.node, all, sweep.rules, sweep.own, sweep.own, sweep.buffer, last, thread == 0, meet, all_panels<I>);
  sweep.count_applied(applied);
  // The status is shared by the threads, so one alone writes it.
  if (thread == 0) *status = 0;
  // No thread returns before the status is set and all columns of the region are finished.
  meet();
  return 0;
}

template <class T, class I, class... Places>
void backward_alone_step<T, I, Places...>::run(I, I, I, const void*, I first, I last, const int64_t* column_start, const T* l,
                                               const int64_t* u_column_start, const T* u, const I* rows,
                                               const int64_t* row_start, I n, const I* first_column, const I* pivots,
                                               const I* column_pivots, I pivoting, T* work, T* x, I, I, I, I, I factor_kind,
                                               I unsymmetric, I conj_sign, I trans, I block_size, I* status, Places... places) {
  const factor<T, I> all = factor_from(&last, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                       column_pivots, &block_size, unsymmetric != 0, places...);
  // A backward solve reads the solution in the rows behind a panel and changes only the panel's
  // own columns. So x can be both views and no vector of changes is needed, but the rows behind
  // `last` must be solved already.
  backward_in_run<T, I>(all, rules_from(unsymmetric, factor_kind, conj_sign, pivoting, trans), {first, last},
                        {x, all.shape.before(n + 1), 1}, {x, all.shape.before(n + 1), 1}, work);
  *status = 0;
}

template <class T, class I, class... Places>
void reduction_step<T, I, Places...>::run(T* x, T* work, I ld, I, I columns, const I* shares, const I* first_column, I level,
                                          I levels, I lowest_rank, I block_size, int64_t communicator, I*,
                                          Places... scalar_start) {
  // With blocks of differing size, the size is set to 1 and `scalar_start` tells where each
  // begins, so `ld` is taken as scalars. Otherwise the pack is empty and `ld` is multiplied: 100
  // blocks of size 3 make 300.
  constexpr bool varies = sizeof...(Places) > 0;
  const distributed::group processes(communicator);
  const blocks shape{varies ? 1 : std::int64_t{block_size}, scalar_start...};
  sum_from_higher_ranks<T, I>(
      {processes, shares_of(shares, levels), level, lowest_rank, first_column, shape, {x, ld * shape.size, columns}, work});
}

}  // namespace nuq::solver::sweep_step

// The header declares its functions from the same list, so a new entry there gets both its
// declaration and its definition.
#define K(name, step, T, I) NUQ_EXPORT_AS(name, nuq::solver::sweep_step::step<T, I>::run)
#include "direct_solver/exports/processes/solve_steps.def"
#undef K
