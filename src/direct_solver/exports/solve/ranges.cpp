/*
 * Runs single pieces of a solve on the calling thread, for callers that split the panels among
 * several threads. The sweep drivers wrap the raw arrays as a factor, rules and column views and
 * hand these to range_sweep. A forward sweep over one vector can leave its changes to later rows
 * in the thread's own vector, which add_own_driver then adds to x under the lock of the thread's
 * group.
 */
#include "direct_solver/exports/solve/ranges.hpp"

#include <pthread.h>

#include "direct_solver/exports/solve/arguments.hpp"
#include "direct_solver/exports/solve/range.hpp"
#include "threading/exported_function.hpp"
#include "threading/service_locks.hpp"

namespace nuq::solver::driver {
namespace {

blocks shape_of(int64_t size) { return {size, nullptr}; }
blocks shape_of(const int64_t* starts) { return {1, starts}; }

// A lock for each group of threads; those with higher numbers share the last one.
constexpr std::uint64_t separate_groups = 32;
// Static storage starts at 0, which means free. The extra entry, index 32, is the shared one.
std::int32_t group_locks[separate_groups + 1];

// The threads that held them don't exist in a forked child.
void free_locks_in_forked_child() { std::fill(std::begin(group_locks), std::end(group_locks), 0); }
// The variable exists only so that its initialiser registers the handler at load time. Without the
// reset, a child forked while a lock was held would wait for it for ever.
[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, free_locks_in_forked_child);

}  // namespace

template <class T, class I, class... Places>
void forward_one_driver<T, I, Places...>::run(I block_size, const void*, I, I, T* own, I first, I last,
                                              const int64_t* column_start, const T* l, const int64_t* u_column_start,
                                              const T* u, const I* rows, const int64_t* row_start, I n, const I* first_column,
                                              const I* pivots, const I* column_pivots, I pivoting, T* buffer, I, T* x, I, I, I,
                                              I factor_kind, I unsymmetric, I, I, I, I levels, I conj_sign, I trans, I* status,
                                              Places... of_blocks) {
  // No panel count is passed, so `last` serves as one: panels count from 1, and the sweep needs
  // nothing after `last` but the column where the next panel starts.
  const factor<T, I> all = factor_from(&last, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                       column_pivots, &block_size, unsymmetric != 0, of_blocks...);
  const solve_rules rules = rules_from(unsymmetric, factor_kind, conj_sign, pivoting, trans);
  const index_t length = all.shape.before(n + 1);
  // `own` is indexed by the same rows as x, so it needs the full length too. If first_column[last]
  // is 21, a change to row 20 goes to x and one to row 21 to `own`.
  range_sweep<T, I>(all, rules, {first, last}, {x, length, 1}, buffer).forward({levels > 1 ? own : x, length, 1});
  *status = status::done;
}

template <class T, class I, class... Places>
void backward_one_driver<T, I, Places...>::run(I block_size, I, const void*, I first, I last, const int64_t* column_start,
                                               const T* l, const int64_t* u_column_start, const T* u, const I* rows,
                                               const int64_t* row_start, I n, const I* first_column, const I* pivots,
                                               const I* column_pivots, I pivoting, T* buffer, T* x, I, I, I, I, I factor_kind,
                                               I unsymmetric, I conj_sign, I trans, I* status, Places... of_blocks) {
  sweep_driver<false, T, I, Places...>::run(block_size, 1, first, last, column_start, l, u_column_start, u, rows, row_start, n,
                                            first_column, pivots, column_pivots, pivoting, buffer, x, 0, 0, 0, 0, factor_kind,
                                            unsymmetric, conj_sign, trans, status, of_blocks...);
}

template <bool is_forward, class T, class I, class... Places>
void sweep_driver<is_forward, T, I, Places...>::run(I block_size, I columns, I first, I last, const int64_t* column_start,
                                                    const T* l, const int64_t* u_column_start, const T* u, const I* rows,
                                                    const int64_t* row_start, I n, const I* first_column, const I* pivots,
                                                    const I* column_pivots, I pivoting, T* buffer, T* x, I, I, I, I,
                                                    I factor_kind, I unsymmetric, I conj_sign, I trans, I* status,
                                                    Places... of_blocks) {
  const factor<T, I> all = factor_from(&last, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                       column_pivots, &block_size, unsymmetric != 0, of_blocks...);
  const solve_rules rules = rules_from(unsymmetric, factor_kind, conj_sign, pivoting, trans);
  // The columns lie without gaps: with blocks of 3 and n = 4, before(5) is 12, so the second
  // column starts at x + 12.
  const columns_view<T> vectors{x, all.shape.before(n + 1), columns};
  const range_sweep<T, I> sweep(all, rules, {first, last}, vectors, buffer);
  *status = status::done;
  // The status is set already, so a call without columns counts as done.
  if (columns < 1) return;
  if constexpr (is_forward) {
    // Rows behind `last` are changed in x directly and without a lock, so calls that reach the
    // same rows must not overlap in time.
    sweep.forward(vectors);
  } else {
    // Rows behind `last` must hold their final values by now, since the panels are solved from the
    // last to the first.
    sweep.backward();
  }
}

template <class T, class I, class Blocks>
void exchange_driver<T, I, Blocks>::run(I pivoting, I backwards, I forwards, I count, const I* first_column, const I* pivots,
                                        T* x, Blocks blocks) {
  if ((backwards != 0) == (forwards != 0)) return;
  exchange_all(pivoting == 0, backwards != 0, count, first_column, shape_of(blocks), pivots, 1, x, 0);
}

template <class T, class I, class Blocks>
void add_own_driver<T, I, Blocks>::run(I group, const I* first_column, I first, I last, T* x, const T* own, Blocks blocks) {
  const auto shape = shape_of(blocks);
  // first_column is in blocks, x in scalars. With blocks of 2, first_column 1, 4, 6, 9 and panels
  // 2 to 3, this gives 6 and 16, so x[6] to x[15] change.
  const int64_t begin = shape.before(first_column[first - 1]), end = shape.before(first_column[last]);
  // The unsigned minimum also sends a negative group to the last lock: 5 takes entry 5, while 40
  // and -1 both take entry 32.
  const lock_scope locked(group_locks[std::min<std::uint64_t>(group, separate_groups)]);
  // `own` keeps its values, so it has to be cleared before it collects changes for another solve.
  for (int64_t i = begin; i < end; ++i) x[i] += own[i];
}

}  // namespace nuq::solver::driver

#define K(name, driver_type, T, I) NUQ_EXPORT_AS(name, nuq::solver::driver::driver_type<T, I>::run)
#include "direct_solver/exports/solve/ranges.def"
#undef K
