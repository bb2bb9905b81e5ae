/*
 * Single steps of the factorisation by several processes, each called by every thread that takes
 * part. One step factors panels that a process has to itself, one gathers updates from lower
 * levels in a separate target, and one factors panels together with other processes. Each
 * describes the whole factor first, then uses shifts to find the parts that this process keeps in
 * shorter arrays. The threads of a group share a barrier and a counter, and the factoring steps
 * leave their outcome in done, from which report makes the error word.
 */
#include "direct_solver/exports/processes/factor_steps.hpp"

#include "direct_solver/exports/factor/factor_from.hpp"
#include "direct_solver/processes/panels/pending_updates.hpp"
#include "direct_solver/processes/panels/shared_range.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver::core_step {
namespace {

using driver::factor_from;

// Place `origin` of the whole factor stands `place` behind an array's start.
struct whereabouts {
  // Origins count from 1, places from 0. Each pair belongs to one array: rows, L and U.
  position row_origin, row_place, l_origin, l_place, u_origin, u_place;
};

// How much further a value stands in the whole factor than in the kept array. Origin 101 at place
// 20 gives 101 - 20 - 1 = 80. For L in blocks of size 2 that is 80 * 4 = 320 numbers.
template <class T, class I>
place_shift shift_of(const factor<T, I>& all, const whereabouts& at) {
  // Value starts of blocks that differ in size count numbers already. Other column starts count
  // blocks, so they need the factor of the block's area.
  const position area = all.shape.size * all.shape.size, l_size = all.places.value_start != nullptr ? 1 : area;
  return {at.row_origin - at.row_place - 1, (at.l_origin - at.l_place - 1) * l_size,
          all.u_column_start != nullptr ? (at.u_origin - at.u_place - 1) * area : 0};
}

// What all three cores have in common. The first panel of a level tells where the level's storage begins.
template <class T, class I>
struct core_call : process_call<T, I> {
  // The factor goes in twice, for the factorisation and for the record of kept parts. All shifts
  // begin empty, so a step has to place each level that it reads or writes. No entry maps are set,
  // as the factor holds the matrix already.
  core_call(const factor<T, I>& all, I n, const factor_rules& rules, const update_lists<I>& updates, I* done, position* map,
            position* places, T* work, const process_shares<I>& shares, I rank)
      : process_call<T, I>{{.all = all,
                            .order = n,
                            .rules = rules,
                            .updates = updates,
                            .done = done,
                            .maps = map,
                            .places = places,
                            .work = work},
                           {all, shares, rank, {}}} {}

  // The leaves' arrays start right at their origins, so all places are 0.
  void place_leaves(position row_origin, position l_origin, position u_origin) {
    this->kept.shift[0] = shift_of(this->all, {row_origin, 0, l_origin, 0, u_origin, 0});
  }
  // Finds the origin of a level's values from the first column of this process's first panel
  // there, so the caller only has to tell where the storage begins. Rows have one origin for all
  // upper levels.
  void place_level(I level, position row_origin, position l_place, position u_place) {
    const factor<T, I>& all = this->all;
    const supernode_range<I> own = this->kept.shares.of(this->kept.rank, level);
    // Without a panel on this level there is no first column to look up, and the shift stays
    // empty.
    if (own.empty()) return;
    const I column = all.first_column[own.first - 1];
    // The same choice as in shift_of, which takes these starts as numbers or as blocks. The two
    // must agree.
    const position* const starts = all.places.value_start != nullptr ? all.places.value_start : all.column_start;
    const position u_origin = all.u_column_start != nullptr ? all.u_column_start[column - 1] : 0;
    this->kept.shift[level] = shift_of(all, {row_origin, 0, starts[column - 1], l_place, u_origin, u_place});
  }
};

// Lists may end with a word that nobody reads.
template <class T, class I, class... Rest>
factor<T, I> in_blocks(factor<T, I> all, const position* value_start, const position* row_offset, const position* scalar_start,
                       Rest...) {
  driver::set_blocks(all, value_start, row_offset, scalar_start);
  return all;
}
// For cores without block arrays, where the pack is empty.
template <class T, class I>
factor<T, I> in_blocks(factor<T, I> all) {
  return all;
}

// The second value is 2 to the power of levels - 1: 3 levels give 4, the leaves of a binary tree
// of that height. There must be at least one level.
template <class I>
process_shares<I> shares_of(const I* shares, std::int32_t processes, I levels) {
  return {static_cast<I>(processes), I{1} << (levels - 1), const_cast<I*>(shares)};
}

// Threads are numbered through all groups, so the remainder is the place within one: thread 6 in
// groups of 4 has place 2.
template <class I>
panel_thread thread_of(nuq_barrier* barrier, I thread, I group_size, std::int64_t* next) {
  return {barrier, static_cast<int>(thread % group_size), static_cast<int>(group_size), next};
}

// The process's status, whatever the word held: what its panels say, also those of earlier steps. All threads write it, in any
// order, so each one clears it before it looks. Callers know a stop as -1. They clear `done` only for the panels of a step, so
// levels above `last_level` don't count, nor does a number that names no row of its panel.
template <class T, class I>
void report(const factor<T, I>& all, const process_shares<I>& shares, I rank, I last_level, const I* done, I* error) {
  // Rows count scalars if blocks differ in size, otherwise they count like columns.
  const auto first_row = [&](I column) { return all.shape.start != nullptr ? all.shape.before(column) + 1 : column; };
  std::atomic_ref(*error).store(0);
  for (I level = 0; level <= last_level; ++level) {
    const supernode_range<I> own = shares.of(rank, level);
    for (I s = own.first; s <= own.last; ++s) {
      // Other threads may still write states, so the load is atomic. The cast is there because
      // atomic_ref wants an element that isn't const; nothing is changed.
      const I state = std::atomic_ref(const_cast<I&>(done[s - 1])).load();
      if (state <= panel_state::factored) continue;
      // A failed panel keeps its row as a distance below left_out: left_out - 7 gives row 7, and
      // left_out itself gives 0, a panel without a row of its own.
      const I row = panel_state::left_out<I> - state;
      if (row == 0) keep_failure(*error, -1);
      // If this panel starts at row 5 and the next one at 8, only 5 to 7 count. Row 0 never
      // passes, so a stop isn't entered a second time here.
      if (row >= first_row(all.first_column[s - 1]) && row < first_row(all.first_column[s])) keep_failure(*error, row);
    }
  }
}

constexpr std::string_view stage = "Zarelo for Clusters: factorization phase";

}  // namespace

// Factors a range that belongs to this process alone. All threads of the group begin together,
// then the first member of each team sets up the shifts and takes panels through factor_own_range.
// Pivot counts are added to the caller's, and the error word is made anew from the panel states.
template <class T, class I, class... Places>
void own_panels_core<T, I, Places...>::run(
    const void*, nuq_barrier* group_barrier, const void*, I member, int64_t*, I, I thread, I group, int64_t* counters, I n,
    const int64_t* row_start, const I* rows, const int64_t* column_start, T* l, const int64_t* u_column_start, T* u,
    int64_t* map, int64_t* places, I, T* work, const I* has_updates, const int64_t* update_start, const I* first_column,
    I* error, const I* update_source, const I* update_rows, const I* shares, I first, I last, std::int32_t processes, I levels,
    I rank, I, I* column_pivots, I* replaced, I* pivots, I pivoting, I* positive, I* negative, I group_size, I* done,
    I unsymmetric, I factor_kind, I conj_sign, int64_t leaf_l_origin, int64_t target_l_place, int64_t leaf_row_origin,
    int64_t target_row_place, int64_t upper_row_origin, int64_t target_l_origin, int64_t target_row_origin,
    int64_t upper_l_place, int64_t leaf_u_origin, int64_t target_u_place, int64_t target_u_origin, int64_t upper_u_place,
    I block_size, I prints, int64_t total_work, int64_t* work_done, std::int32_t* percent, Places... of_blocks,
    real_of<T> smallest_pivot) {
  // Each group has its own counter in the array, as several groups may work on different ranges.
  const panel_thread own = thread_of(group_barrier, thread, group_size, counters + group);
  own.begin(first);
  // Only after begin, which the whole group has to take part in.
  if (member != 0) return;
  const bool is_lu = unsymmetric == 1, reports = rank == 0;
  const factor<T, I> all = in_blocks(factor_from(&last, first_column, row_start, rows, column_start, l, u_column_start, u,
                                                 pivots, column_pivots, &block_size, is_lu),
                                     of_blocks...);
  // An empty range has no level of its own, so the report looks through all of them for failures
  // of earlier steps.
  if (last < first) return report(all, shares_of(shares, processes, levels), rank, levels - 1, done, error);
  core_call<T, I> call(all, n, {is_lu, static_cast<int>(factor_kind), conj_sign, pivoting},
                       {update_start, update_source, update_rows, has_updates}, done, map, places, work,
                       shares_of(shares, processes, levels), rank);
  call.limits = smallest_pivot;
  call.place_leaves(leaf_row_origin, leaf_l_origin, leaf_u_origin);
  // Every upper level is given the same storage start here. The level that is worked on gets its
  // true place afterwards.
  for (I level = 1; level < levels; ++level) call.place_level(level, upper_row_origin, upper_l_place, upper_u_place);
  // A panel that is found on no level counts as a leaf.
  const I level = std::max<I>(call.kept.level_of(first), 0);
  // Must follow the placing above, as it replaces the shift that this level got there.
  call.kept.shift[level] =
      shift_of(all, {target_row_origin, target_row_place, target_l_origin, target_l_place, target_u_origin, target_u_place});

  panel_states<I> states(done, first);
  // Only process 0 counts into the caller's word. The others need a place to count as well, and
  // theirs is dropped at the end.
  std::int64_t uncounted = 0;
  factor_progress progress(total_work, prints != 0, reports ? *work_done : uncounted, *percent, stage);
  own_panel_worker<T, I> worker(call, states, progress, reports && thread == 0, 0);
  factor_own_range(worker, own, last);
  worker.counts().add_to(replaced, negative, positive);
  // Levels above this one aren't looked at, since their states may be left from before.
  report(all, call.kept.shares, rank, level, done, error);
}

// Adds up what this process's panels below a level contribute to the panels of that level. Sources
// are read from the kept factor, sums go to the separate arrays target_l and target_u. Nothing is
// factored, so no panel states are passed and the error word just becomes 0.
template <class T, class I, class... Places>
void updates_core<T, I, Places...>::run(
    const void*, nuq_barrier* group_barrier, const void*, I member, int64_t*, I, I thread, I rank, int64_t* counters, I n,
    const int64_t* row_start, const I* rows, const int64_t* column_start, T* l, const int64_t* u_column_start, T* u,
    T* target_l, T* target_u, int64_t* map, int64_t* places, I, T* work, const I* has_updates, const int64_t* update_start,
    const I* first_column, I* error, const I* update_source, const I* update_rows, const I* shares, I first, I last,
    std::int32_t processes, I levels, I level, const I*, const I*, I* pivots, I pivoting, const I*, const I*, I group_size,
    I unsymmetric, I factor_kind, I conj_sign, int64_t leaf_l_origin, int64_t target_l_place, int64_t leaf_row_origin,
    int64_t target_row_place, int64_t upper_row_origin, int64_t target_l_origin, int64_t target_row_origin,
    int64_t upper_l_place, const int64_t* level_l_places, int64_t leaf_u_origin, int64_t target_u_place,
    int64_t target_u_origin, int64_t upper_u_place, const int64_t* level_u_places, I block_size, Places... of_blocks) {
  const panel_thread own = thread_of(group_barrier, thread, group_size, counters);
  // The other team members still have to begin with the group, or its barrier would wait for them.
  if (member != 0) return own.begin(first);
  const bool is_lu = unsymmetric == 1;
  // The pointer to column pivots needs its type spelled out, because the integer type can't be
  // deduced from a bare nullptr.
  const factor<T, I> all = in_blocks(factor_from(&last, first_column, row_start, rows, column_start, l, u_column_start, u,
                                                 pivots, static_cast<const I*>(nullptr), &block_size, is_lu),
                                     of_blocks...);
  core_call<T, I> call(all, n, {is_lu, static_cast<int>(factor_kind), conj_sign, pivoting},
                       {update_start, update_source, update_rows, has_updates}, nullptr, map, places, work,
                       shares_of(shares, processes, levels), rank);
  call.place_leaves(leaf_row_origin, leaf_l_origin, leaf_u_origin);
  // Only levels below the target are sources. Their storage places count from level 1, so level 2
  // reads element 1. The places for U are read for LU only.
  for (I l = 1; l < level; ++l) {
    call.place_level(l, upper_row_origin, upper_l_place + level_l_places[l - 1],
                     is_lu ? upper_u_place + level_u_places[l - 1] : 0);
  }
  // The targets share the structure of the factor but have values of their own. These are put in
  // before the shift, which is meant for the target arrays and not for the kept factor.
  factor<T, I> targets = all;
  targets.values = target_l;
  targets.u_values = is_lu ? target_u : nullptr;
  targets = moved(targets, shift_of(all, {target_row_origin, target_row_place, target_l_origin, target_l_place, target_u_origin,
                                          target_u_place}));
  add_pending_updates(call, [&](I s) { return panel_of(targets, s); }, level, {first, last}, own, 0, panel_states<I>(nullptr));
  std::atomic_ref(*error).store(0);
}

// Factors the panels of a level that several processes share, through shared_range with the two
// buffers. Updates follow the target lists, so the call's own update lists stay empty. All threads
// work, but messages are left to thread 0.
template <class T, class I, class... Places>
void common_panels_core<T, I, Places...>::run(
    const void*, nuq_barrier* group_barrier, const void*, I member, int64_t*, I, I thread, I rank, int64_t* counters, I n,
    const int64_t* row_start, const I* rows, const int64_t* column_start, T* l, const int64_t* u_column_start, T* u,
    T* buffer_l, T* buffer_u, int64_t* map, int64_t* places, I, T* work, const void*, const void*, const I* first_column,
    I* error, const void*, const void*, const I* shares, const I* column_panel, const int64_t* target_start,
    const I* target_column, const I* target_rows, I first, I last, std::int32_t processes, std::int32_t, I levels, I level,
    I* column_pivots, I* replaced, I* pivots, I pivoting, I* positive, I* negative, I group_size, I* done, I unsymmetric,
    I factor_kind, I conj_sign, int64_t, int64_t target_l_place, int64_t, int64_t target_row_place, int64_t,
    int64_t target_l_origin, int64_t target_row_origin, int64_t, const int64_t*, int64_t communicator, int64_t,
    int64_t target_u_place, int64_t target_u_origin, int64_t, const int64_t*, I block_size, I prints, int64_t total_work,
    std::int32_t reporting_rank, int64_t* work_done, std::int32_t* percent, Places... of_blocks, real_of<T> smallest_pivot) {
  const panel_thread own = thread_of(group_barrier, thread, group_size, counters);
  const target_lists<I> targets{target_start, target_column, target_rows};
  const bool is_lu = unsymmetric == 1, reports = reporting_rank == 0;
  const factor<T, I> all = in_blocks(factor_from(&last, first_column, row_start, rows, column_start, l, u_column_start, u,
                                                 pivots, column_pivots, &block_size, is_lu),
                                     of_blocks...);
  // Comes before anyone meets, so with an empty range no thread waits for another. Each still
  // reports the failures of this level and those below.
  if (last < first) return report(all, shares_of(shares, processes, levels), rank, level, done, error);
  // Members that don't work have to keep up with the meetings of those that do.
  if (member != 0) return shared_range<T, I>::only_meet(first, own);
  core_call<T, I> call(all, n, {is_lu, static_cast<int>(factor_kind), conj_sign, pivoting}, {}, done, map, places, work,
                       shares_of(shares, processes, levels), rank);
  call.limits = smallest_pivot;
  // The panels worked on are all from this level, so no other shift is set.
  call.kept.shift[level] =
      shift_of(all, {target_row_origin, target_row_place, target_l_origin, target_l_place, target_u_origin, target_u_place});

  panel_states<I> states(done, first);
  std::int64_t uncounted = 0;
  factor_progress progress(total_work, prints != 0, reports ? *work_done : uncounted, *percent, stage);
  pivot_counts counts;
  const distributed::group group(thread == 0 ? communicator : -1);  // only thread 0 may send messages
  // The difference turns ranks within the group into ranks of all processes: rank 5 that has place
  // 1 in its group gives 4 as the group's first.
  shared_range<T, I>(call, targets, column_panel, level, group, rank - static_cast<I>(group.rank()), {buffer_l}, {buffer_u})
      .run(first, own, 0, states, progress, reports && thread == 0, counts);
  counts.add_to(replaced, negative, positive);
  report(all, call.kept.shares, rank, level, done, error);
}

}  // namespace nuq::solver::core_step

// The names are tied to cores with just a number and an integer type. The last parameter of run,
// the pivot limit, stands behind the block arrays, so the pack must be fixed by the type and can't
// be deduced.
#define K(name, core, T, I) NUQ_EXPORT_AS(name, nuq::solver::core_step::core<T, I>::run)
#include "direct_solver/exports/processes/factor_steps.def"
#undef K
