/*
 * Solves in place for a single vector, without reordering or scaling it, for an equation whose
 * kind, pivoting and transposition are fixed at compile time. Both drivers build their call with
 * call_for, choose steps and panels, solve through solve_and_report and then write marks for the
 * panels. One takes a range of panels on one thread, the other follows the dissection with a team.
 * `marks` is input as well as output: one of its first two words is read before the marks are
 * overwritten.
 */
#include "direct_solver/exports/solve/one_vector.hpp"

#include "direct_solver/exports/solve/arguments.hpp"
#include "direct_solver/solve/team.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver::driver {
namespace {

// The blocks' size stands first where it is one for all.
template <class T, class I>
factor<T, I> with_blocks(factor<T, I> all, I block_size) {
  all.shape.size = block_size;
  return all;
}
template <class T, class I, class... Places>
factor<T, I> with_blocks(factor<T, I> all, Places... places) {
  set_blocks(all, places...);
  return all;
}

template <class Equation, class T, class I, class... Blocks>
solve_call<T, I> call_for(T* x, I panels, const I* first_column, const int64_t* row_start, const I* rows,
                          const int64_t* column_start, const T* l, const int64_t* u_column_start, const T* u, const I* pivots,
                          const I* column_pivots, Blocks... blocks) {
  const I one = 1;
  solve_call<T, I> call{with_blocks(factor_from(&panels, first_column, row_start, rows, column_start, l, u_column_start, u,
                                                pivots, column_pivots, &one, is_unsymmetric(Equation::kind)),
                                    blocks...),
                        solve_rules(Equation::kind, Equation::pivoting),
                        {x, 0, 1}};
  call.rules.solve_with(Equation::trans);
  call.x.ld = call.scalar_order();
  return call;
}

// Not a part of the templates above: once for each type, whatever the equation.
template <class T, class I>
bool solve_and_report(const solve_call<T, I>& call, int threads, I* error) {
  // A null x is a failure and nothing is swept. `error` is only ever set to 1 here, so a caller
  // that tests it has to clear it first.
  const bool is_done = call.x.values != nullptr && solve_on_team(call, threads) == status::done;
  if (!is_done) *error = 1;
  return is_done;
}

// A forward sweep along the dissection leaves for each panel the place in the row lists where its rows leave the part of the
// dissection that it belongs to, or 0.
template <class T, class I>
void mark_ways_out(const solve_call<T, I>& call, I* marks) {
  const I* part = call.ways;
  const I parts = call.tree.leaves * tree_levels(call.tree.leaves);
  for (I i = 0; i < parts; ++i, part += 2) {
    for (I s = part[0]; s <= part[1]; ++s) {
      const panel<T, I> p = panel_of(call.all, s);
      const I* const end = p.rows + p.row_count;
      // part[1] counts from 1, so this entry of first_column is where the panel after the part
      // begins. If that is column 21 and the rows below the panel's own are 14, 19 and 23, the
      // search finds 23. It needs these rows in ascending order.
      const I* const out = std::lower_bound(p.rows + p.column_count, end, call.all.first_column[part[1]]);
      // Places count from 1, which leaves 0 free for a panel whose rows all stay inside: offset 40
      // in the row lists gives 41.
      marks[s - 1] = out == end ? 0 : static_cast<I>(out - call.all.rows + 1);
    }
  }
}

}  // namespace

template <class Equation, class T, class I, class... Blocks>
void one_thread_driver<Equation, T, I, Blocks...>::run(I, I, I, I, I panels, I first, I last, const I* first_column,
                                                       const int64_t* row_start, const I* rows, const int64_t* column_start,
                                                       const T* l, const int64_t* u_column_start, const T* u, const I* pivots,
                                                       const I* column_pivots, T* x, I* marks, I step, I diagonal_follows,
                                                       I* error, Blocks... blocks) {
  solve_call<T, I> call = call_for<Equation>(x, panels, first_column, row_start, rows, column_start, l, u_column_start, u,
                                             pivots, column_pivots, blocks...);
  // marks[1] has to be read here, before the marks of the swept panels are cleared below. A
  // forward range of 3 to 5 clears marks[2] to marks[4].
  call.take_steps(step, {first, last}, diagonal_follows != 0, marks[1]);
  if (solve_and_report(call, 1, error) && !call.forward.empty()) {
    std::fill(marks + call.forward.first - 1, marks + call.forward.last, I(0));
  }
}

template <class Equation, class T, class I, class... Blocks>
void on_tree_driver<Equation, T, I, Blocks...>::run(I, I threads, I columns, I, I panels, const I* first_column,
                                                    const int64_t* row_start, const I* rows, const int64_t* column_start,
                                                    const T* l, const int64_t* u_column_start, const T* u, const I* pivots,
                                                    const I* column_pivots, T* x, I leaves, const I* tree, I* marks, I step,
                                                    I* error, Blocks... blocks) {
  solve_call<T, I> call = call_for<Equation>(x, panels, first_column, row_start, rows, column_start, l, u_column_start, u,
                                             pivots, column_pivots, blocks...);
  // marks[0] is tested before the fill destroys it. Where the marks are filled, the -1 stays if
  // the solve fails.
  if (threads > 1 && (columns != 1 || marks[0] != 1)) std::fill_n(marks, panels, I(-1));
  if (leaves < 1) {
    *error = 1;
    return;
  }
  call.follow(tree, leaves);
  call.take_steps(step, {1, panels});
  if (!solve_and_report(call, static_cast<int>(threads), error)) return;
  // Only a forward sweep on its own over several leaves records the ways out. Other successful
  // sweeps set the marks to 0, and a call with neither sweep leaves them as they are.
  if (call.backward.empty() && !call.forward.empty() && leaves > 1) return mark_ways_out(call, marks);
  if (!call.forward.empty() || !call.backward.empty()) std::fill_n(marks, panels, I(0));
}

}  // namespace nuq::solver::driver

#define K(name, driver_type, equation, T, I) \
  NUQ_EXPORT_AS(name, nuq::solver::driver::driver_type<nuq::solver::driver::equations::equation, T, I>::run)
#include "direct_solver/exports/solve/one_vector.def"
#undef K
