/*
 * Solves with a factor whose panels are spread over the processes of a communicator. The drivers
 * turn the caller's pointers into a view of the factor, the rules and the tree; solve_shared then
 * makes sure that the process knows the distribution, picks the panels it keeps and starts the
 * solve. The driver for a single column goes the same way as the one for several. Since tables
 * travel between processes before the solve, all processes of the communicator have to make the
 * call together, with the same tree.
 */
#include "direct_solver/processes/panel_solve/solve.hpp"

#include <nuq/service.h>

#include "direct_solver/exports/processes/solve.hpp"
#include "direct_solver/exports/solve/arguments.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver::driver {
namespace {

// Process 0 has no tables of the distribution: process 1 sends it its own. A process alone has everything.
template <class I>
class distribution {
 public:
  // Afterwards the tables lie in the caller's arrays or, on process 0, in `room_`, so this object
  // must outlive whatever uses shares(). Processes from 2 on neither send nor receive.
  [[nodiscard]] bool get(const distributed::group& all, const tree_table<I>& tree, const I* first_column, const I* panels,
                         const I* ranks) {
    // The casts only fit the type: the tables are written on process 0 alone, after both pointers
    // have been turned to `room_`.
    shares_ = {static_cast<I>(all.size()), tree.leaves, const_cast<I*>(panels), const_cast<I*>(ranks)};
    // Both ends compute the message lengths themselves, from the number of processes and the
    // leaves, so these must agree on processes 0 and 1.
    const std::int64_t panel_words = shares_.panel_words(shares_.processes, tree.leaves),
                       rank_words = shares_.rank_words(tree.leaves);
    if (all.rank() == 0) {
      // One allocation holds both tables. With 12 panel words and 8 rank words it has 20 numbers,
      // and the ranks start at 12.
      room_ = make_work<I>(panel_words + rank_words);
      shares_.panels = room_.get();
      shares_.ranks = room_.get() + panel_words;
    }
    // Agreed on before any message, so that process 1 doesn't send to a process that has no room
    // and has given up. Processes that allocate nothing count as successful.
    if (!distributed::all_have(all, all.rank() != 0 || room_)) return false;
    // This test has to come before those for the rank: a process alone has rank 0 and would
    // otherwise wait for a process 1 that doesn't exist.
    if (all.size() == 1) {
      shares_.share_out(tree, first_column);
    } else if (all.rank() == 1) {
      all.send(shares_.panels, panel_words, 0, panel_tag);
      all.send(shares_.ranks, rank_words, 0, rank_tag);
    } else if (all.rank() == 0) {
      // Received in the order in which process 1 sends, the panels first; the tags keep the two
      // tables apart.
      all.receive(shares_.panels, panel_words, 1, panel_tag);
      all.receive(shares_.ranks, rank_words, 1, rank_tag);
    }
    return true;
  }
  const process_shares<I>& shares() const { return shares_; }

 private:
  static constexpr int panel_tag = 17, rank_tag = 18;
  process_shares<I> shares_;
  work_array<I> room_;
};

// Failure to get the tables is the same on all processes, so none goes on into the solve alone.
template <class T, class I>
int solve_shared(const distributed::group& all, const factor<T, I>& own, const solve_rules& rules, const tree_table<I>& tree,
                 const I* shares, const I* ranks, const columns_view<T>& x, std::int64_t step) {
  // Declared first and thus destroyed last: `processes` and `kept` are built from its tables.
  distribution<I> found;
  if (!found.get(all, tree, own.first_column, shares, ranks)) return status::out_of_memory;
  const process_tree<I> processes(tree, found.shares(), own);
  const kept_panels<T, I> kept = panels_kept_by(static_cast<I>(all.rank()), own, processes, found.shares());
  return solve_from_root<T, I>(
      all, {kept, processes, level_groups(processes, all), rules, tree_vectors<T>(x), solve_part<I>(step, own.count)},
      static_cast<int>(nuq_serv_get_max_threads()));
}

}  // namespace

// The status is both returned and stored in `*status`. Parameters without a name are ignored; they
// just keep the argument list as callers pass it.
template <class T, class I, class... Places>
I shared_columns_driver<T, I, Places...>::run(const void*, const I* n, const void*, const I* columns, const void*,
                                              const I* panels, const I* first_column, const int64_t* row_start, const I* rows,
                                              const int64_t* column_start, const T* l, const int64_t* u_column_start,
                                              const T* u, const I* pivots, const I* column_pivots, T* x, const I* pivoting,
                                              const I* leaves, const I* tree, const I* shares, const I* ranks,
                                              const I* unsymmetric, const I* factor_kind, const I* conj_sign, const I* step,
                                              const I* trans, const I* block_size, I* status, const std::int32_t* communicator,
                                              Places... places) {
  // The caller passes a Fortran handle of the communicator, which is converted to the C one here.
  const distributed::group all(nuq_serv_get_mpi_wrappers()->comm_f2c(communicator));
  *status = solver::status::out_of_memory;
  // The status set in advance is what the caller sees when no group could be made.
  if (!all) return *status;
  // The length that goes with x is asked from this factor's shape, as before(*n + 1), and not
  // taken from *n, so the shape has to exist first.
  const factor<T, I> own = factor_from(panels, first_column, row_start, rows, column_start, l, u_column_start, u, pivots,
                                       column_pivots, block_size, *unsymmetric != 0, places...);
  *status = static_cast<I>(solve_shared<T, I>(all, own, rules_from(*unsymmetric, *factor_kind, *conj_sign, *pivoting, *trans),
                                              {tree, *leaves}, shares, ranks, {x, own.shape.before(*n + 1), *columns}, *step));
  return *status;
}

// One column goes through the driver for several. Its return value is dropped, as the same status
// is in `*status`.
template <class T, class I, class... Places>
void shared_column_driver<T, I, Places...>::run(const void* sizes, const I* n, const void* unused, const I*,
                                                const void* also_unused, const I* panels, const I* first_column,
                                                const int64_t* row_start, const I* rows, const int64_t* column_start,
                                                const T* l, const int64_t* u_column_start, const T* u, const I* pivots,
                                                const I* column_pivots, T* x, const I* pivoting, I* state, const I* leaves,
                                                const I* tree, const I* shares, const I* ranks, const I* unsymmetric,
                                                const I* factor_kind, const I* conj_sign, const I* step, const I* trans,
                                                const I* block_size, I* status, const std::int32_t* communicator,
                                                Places... places) {
  const I one = 1;
  // The first `*panels` entries of `state` become -1 before the solve, whatever its outcome; the
  // array isn't passed on.
  std::fill_n(state, *panels, I(-1));
  shared_columns_driver<T, I, Places...>::run(sizes, n, unused, &one, also_unused, panels, first_column, row_start, rows,
                                              column_start, l, u_column_start, u, pivots, column_pivots, x, pivoting, leaves,
                                              tree, shares, ranks, unsymmetric, factor_kind, conj_sign, step, trans, block_size,
                                              status, communicator, places...);
}

}  // namespace nuq::solver::driver

// Each entry of solve.def becomes an exported name for the `run` of one driver with its number and
// integer types.
#define K(name, driver_type, T, I) NUQ_EXPORT_AS(name, nuq::solver::driver::shared::driver_type<T, I>::run)
#include "direct_solver/exports/processes/solve.def"
#undef K
