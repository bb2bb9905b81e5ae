/*
 * Solves with a whole factor on a team of threads. Both drivers gather the caller's arrays in a
 * solve_call, choose its steps and panels, and leave the work to solve_on_team. One takes several
 * columns and a range of panels, the other a single vector that follows the dissection tree.
 */
#include "direct_solver/exports/solve/solve.hpp"

#include "direct_solver/exports/solve/arguments.hpp"
#include "direct_solver/solve/team.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver::driver {
namespace {

// Whatever else than done the team returns reaches the caller as this number.
constexpr int no_memory = 2;  // as these drivers report it

}  // namespace

template <class T, class I, class... Places>
void columns_driver<T, I, Places...>::run(const I* block_size, const I* ldx, const I* threads, const I* columns, const I*,
                                          const I* panels, const I* first, const I* last, const I* first_column,
                                          const int64_t* row_start, const I* rows, const int64_t* column_start, const T* l,
                                          const int64_t* u_column_start, const T* u, const I* pivots, const I* column_pivots,
                                          T* x, const I* pivoting, const I* state, const I* factor_kind, const I* unsymmetric,
                                          const I* conj_sign, const I* step, const I* trans, const I* diagonal_follows,
                                          I* status, Places... of_blocks) {
  // The factor gets the full panel count, not `last`, because state[1] can widen a sweep beyond
  // the range. The leading dimension stays 0 until the factor's block shape is there to compute
  // it.
  solve_call<T, I> call{factor_from(panels, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                    column_pivots, block_size, *unsymmetric != 0, of_blocks...),
                        rules_from(*unsymmetric, *factor_kind, *conj_sign, *pivoting, *trans),
                        {x, 0, *columns}};
  // Turns blocks into scalars: with blocks of 3 and ldx = 10, before(11) is 30.
  call.x.ld = call.all.shape.before(*ldx + 1);
  call.take_steps(*step, {*first, *last}, *diagonal_follows != 0, state[1]);
  *status = solve_on_team(call, static_cast<int>(*threads)) == status::done ? 0 : no_memory;
}

template <class T, class I, class... Places>
void dissected_driver<T, I, Places...>::run(const I* block_size, const I*, const void*, const I* ways, const I*,
                                            const I* panels, const I* first_column, const int64_t* row_start, const I* rows,
                                            const int64_t* column_start, const T* l, const int64_t* u_column_start, const T* u,
                                            const I* pivots, const I* column_pivots, T* x, const I* pivoting, const I* leaves,
                                            const I* tree, I* state, const I* factor_kind, const I* unsymmetric,
                                            const I* conj_sign, const I* step, const I* trans, I* status, Places... of_blocks) {
  solve_call<T, I> call{factor_from(panels, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                    column_pivots, block_size, *unsymmetric != 0, of_blocks...),
                        rules_from(*unsymmetric, *factor_kind, *conj_sign, *pivoting, *trans),
                        {x, 0, 1}};
  call.x.ld = call.scalar_order();
  call.follow(tree, *leaves);
  call.take_steps(*step, {1, *panels});
  // `state` has one entry for each panel, so without panels there is none to read. The test must
  // come before the fill below, which wipes the mark.
  if (*panels > 0 && state[0] == 777) call.ways = ways;
  // This happens before the solve, so the entries are -1 even if memory runs out, and a caller who
  // wants `ways` used again must set the mark anew.
  std::fill_n(state, *panels, I(-1));
  *status = solve_on_team(call, static_cast<int>(*leaves)) == status::done ? 0 : no_memory;
}

}  // namespace nuq::solver::driver

#define K(name, driver_type, T, I) NUQ_EXPORT_AS(name, nuq::solver::driver::driver_type<T, I>::run)
#include "direct_solver/exports/solve/solve.def"
#undef K
