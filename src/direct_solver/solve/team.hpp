#pragma once

#include "direct_solver/solve/worker.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

// Solves with a factor on threads: the one way for all kinds of factors, storages, steps and numbers of right-hand sides. The
// work is cut by its size and the threads that the caller allows. How many come decides only who does which part: the result is
// the same.
namespace nuq::solver {

template <class T, class I>
class team_solve {
 public:
  explicit team_solve(const solve_call<T, I>& call) : call_(call) {
    std::int64_t stored = 0;
    for (I s = std::min({call.forward.first, call.diagonal.first, call.backward.first});
         s <= std::max({call.forward.last, call.diagonal.last, call.backward.last}); ++s) {
      const panel_size size = size_of_panel(call.all, s);
      most_below_ = std::max(most_below_, size.below());
      stored += size.width * size.height;
    }
    stored_ = static_cast<double>(stored);
  }

  // A status. After missing memory the vectors are as they were.
  int run(int threads) const {
    const index_t columns = call_.x.count;
    if (columns < 1 || call_.all.count < 1) return status::done;
    const int parts = parts_for(threads);
    threads = paying_threads_that_meet(parts, 4 * stored_ * static_cast<double>(columns), 2 * stored_ * sizeof(T));
    // Without leaves, columns are what threads can have to themselves.
    if (parts > 1 && columns > 1 && call_.tree.leaves <= 1)
      return run_columns(threads, static_cast<int>(std::min<index_t>(parts, columns)));
    return run_together(threads, parts);
  }

 private:
  // All or one, as teams are: a part must be long against the time to wake its thread. Four columns take little longer than
  // one.
  int parts_for(int threads) const {
    constexpr double least_bytes = 1 << 17;
    const double bytes = stored_ * sizeof(T) * std::max(1.0, static_cast<double>(call_.x.count) / 4);
    return nuq_core_least_share <= 0 || bytes >= least_bytes * threads ? threads : 1;
  }

  int run_columns(int threads, int parts) const {
    const work_array<T> buffers = make_work<T>(call_.x.count * most_below_);
    if (!buffers) return status::out_of_memory;
    run_parts(threads, parts, [&](index_t part) {
      const index_t begin = call_.x.count * part / parts, end = call_.x.count * (part + 1) / parts;
      solve_call<T, I> own = call_;
      own.x.values += begin * own.x.ld;
      own.x.count = end - begin;
      shared_solve<T, I> alone{own, 1};
      solve_worker<T, I>(alone, buffers.get() + begin * most_below_, 0, 1).run();
    });
    return status::done;
  }

  int run_together(int threads, int parts) const {
    const position length = call_.x.count * most_below_;
    const work_array<T> buffers = make_work<T>(threads * length);
    if (!buffers) return status::out_of_memory;
    shared_solve<T, I> shared{call_, parts};
    const work_array<T> changes = parts > 1 ? separate_leaves(shared) : nullptr;
    run_team(threads, [&](int rank, int size) { solve_worker<T, I>(shared, buffers.get() + rank * length, rank, size).run(); });
    return status::done;
  }

  // Without memory for their changes, or with separators between them, the leaves are worked on like the rest.
  work_array<T> separate_leaves(shared_solve<T, I>& shared) const {
    const tree_table<I>& tree = call_.tree;
    if (tree.leaves <= 1) return nullptr;
    I first_shared = 1, in_leaves = 0;
    for (I leaf = 0; leaf < tree.leaves; ++leaf) {
      const supernode_range<I> own = call_.leaf(leaf);
      if (own.empty()) continue;
      first_shared = std::max(first_shared, own.last + 1);
      in_leaves += own.last - own.first + 1;
    }
    if (in_leaves != first_shared - 1) return nullptr;
    const position rows = call_.scalar_order() - call_.rows_before(first_shared);
    work_array<T> changes = make_work<T>(tree.leaves * rows * call_.x.count);
    if (!changes) return nullptr;
    shared.leaves = tree.leaves;
    shared.first_shared = first_shared;
    shared.changes = changes.get();
    shared.changed_rows = rows;
    return changes;
  }

  const solve_call<T, I>& call_;
  position most_below_ = 0;
  double stored_ = 0;
};

template <class T, class I>
int solve_on_team(const solve_call<T, I>& call, int threads) {
  return team_solve<T, I>(call).run(threads);
}
#define NUQ_SOLVE_ON_TEAM(T, I) extern template int solve_on_team(const solve_call<T, I>&, int);
NUQ_EACH_FACTOR(NUQ_SOLVE_ON_TEAM)
#undef NUQ_SOLVE_ON_TEAM

}  // namespace nuq::solver
