/*
 * Solves with a stored factor for one right-hand side, in place in `x`, behind exported functions.
 * Raw arrays are first gathered into a `solve_call`, with the kind of equation fixed at compile
 * time. A driver then chooses the steps and their panels and hands the call to `solve_on_team`.
 * One entry point works on a range of panels with one thread, the other on all panels with a
 * separator tree and several threads.
 */
#include "direct_solver/sweeps/one_vector.hpp"

#include "direct_solver/sweeps/arguments.hpp"
#include "direct_solver/sweeps/team.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver::driver {
namespace {

// The blocks' size stands first where it is one for all.
template <class T, class I>
factor<T, I> with_blocks(factor<T, I> all, I block_size) {
  all.shape.size = block_size;
  return all;
}
// Overload resolution prefers the function above for a single number of type `I`; other arguments,
// and none at all, come here.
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
  // Makes `first_row` give `rows_before` + 1 instead of the entry in `first_column`.
  call.all.lists_scalar_rows = true;
  call.rules.solve_with(Equation::trans);
  // Has to wait until the blocks are set: `scalar_order` counts rows through `all.shape`. Until
  // then `ld` is 0.
  call.x.ld = call.scalar_order();
  return call;
}

// Not a part of the templates above: once for each type, whatever the equation.
template <class T, class I>
void solve_and_report(const solve_call<T, I>& call, int threads, I* error) {
  // `error` is left alone on success, so the caller has to clear it beforehand.
  if (solve_on_team(call, threads) != status::done) *error = 1;
}

}  // namespace

template <class Equation, class T, class I, class... Blocks>
void one_thread_driver<Equation, T, I, Blocks...>::run(I, I, I, I, I panels, I first, I last, const I* first_column,
                                                       const int64_t* row_start, const I* rows, const int64_t* column_start,
                                                       const T* l, const int64_t* u_column_start, const T* u, const I* pivots,
                                                       const I* column_pivots, T* x, const I* state, I step, I diagonal_follows,
                                                       I* error, Blocks... blocks) {
  solve_call<T, I> call = call_for<Equation>(x, panels, first_column, row_start, rows, column_start, l, u_column_start, u,
                                             pivots, column_pivots, blocks...);
  call.take_steps(step, {first, last}, diagonal_follows != 0);
  // Must follow `take_steps`, since only a sweep that isn't empty is widened. With panels 4 to 6
  // of 10 and mode 3, forward becomes 1 to 10 while backward stays 4 to 6.
  call.widen(state[1]);
  solve_and_report(call, 1, error);
}

template <class Equation, class T, class I, class... Blocks>
void on_tree_driver<Equation, T, I, Blocks...>::run(I, I threads, I, I, I panels, const I* first_column,
                                                    const int64_t* row_start, const I* rows, const int64_t* column_start,
                                                    const T* l, const int64_t* u_column_start, const T* u, const I* pivots,
                                                    const I* column_pivots, T* x, I leaves, const I* tree, const I*, I step,
                                                    I* error, Blocks... blocks) {
  solve_call<T, I> call = call_for<Equation>(x, panels, first_column, row_start, rows, column_start, l, u_column_start, u,
                                             pivots, column_pivots, blocks...);
  // With a single column the team never splits by columns, so threads divide the work through
  // these leaves and the large panels behind them.
  call.tree = {tree, leaves};
  call.take_steps(step, {1, panels});
  solve_and_report(call, static_cast<int>(threads), error);
}

}  // namespace nuq::solver::driver

#define K(name, driver_type, equation, T, I) \
  NUQ_EXPORT_AS(name, nuq::solver::driver::driver_type<nuq::solver::driver::equations::equation, T, I>::run)
#include "direct_solver/sweeps/one_vector.def"
#undef K
