#pragma once

#include <memory>

#include "blas/split.hpp"
#include "lapack/sched/panel_graph.hpp"
#include "platform/core/lapack/services.hpp"

// Threads of a region in teams, each of which works on one panel task at a time.
namespace nuq {

// Where the members of a team meet.
struct team_room {
  nuq_barrier barrier;
  alignas(64) std::uintptr_t said;
};

struct team_member {
  int rank, size;
  team_room* room;

  bool leads() const { return rank == 0; }
  void meet() const { nuq_barrier_wait(&room->barrier, rank, size); }
  range share_of(index_t total) const { return split::balanced(total, size, rank); }

  // The leader's value for all members. Shared words that others may change are read this way: members who saw different values
  // would wait for each other at different places.
  template <class Value>
  Value from_leader(Value value) const {
    if (size == 1) return value;
    if (leads()) room->said = (std::uintptr_t)value;
    meet();
    const auto heard = (Value)room->said;
    meet();
    return heard;
  }
};

// How many threads factor an m x n matrix, and in what teams. Tuning knows two team sizes each for factoring and for updating:
// a smallest and a largest. They limit how many threads narrow matrices get, and a team's size divides them all.
struct team_plan {
  index_t width;  // of a panel
  index_t smallest_width;
  int threads, team_size;
};

template <class T>
team_plan plan_teams(index_t routine, index_t m, index_t n, int threads) {
  const auto tuning = [=](index_t query) { return nuq_lapack_ilaenv_dt(type_index<T>, routine, query, m, n); };
  const auto team_size = [=](index_t query, index_t limit) { return std::min({tuning(query), limit, index_t{threads}}); };
  const index_t width = std::max<index_t>(tuning(query::panel_width), 1);
  const index_t smallest_width = std::clamp<index_t>(tuning(query::smallest_panel_width), 1, width);
  const index_t factoring = tuning(query::largest_factoring_team), updating = tuning(query::largest_updating_team);
  const index_t sizes[] = {
      team_size(query::smallest_factoring_team, factoring), team_size(query::largest_factoring_team, factoring),
      team_size(query::smallest_updating_team, updating), team_size(query::largest_updating_team, updating)};
  const index_t useful = (n / smallest_width - 1) * sizes[3] + sizes[1];
  const int granted = static_cast<int>(std::min<index_t>(threads, useful));
  constexpr int candidates[] = {32, 24, 18, 16, 12, 8, 6, 4, 2, 1};
  const int* const fitting = std::find_if(std::begin(candidates), std::end(candidates) - 1, [&](int candidate) {
    const auto is_multiple = [=](index_t size) { return size % candidate == 0; };
    return is_multiple(granted) && std::all_of(std::begin(sizes), std::end(sizes), is_multiple);
  });
  return {width, smallest_width, granted, *fitting};
}

class panel_teams {
 public:
  panel_teams(int threads, int team_size)
      : team_size_(team_size), teams_(make_work<team>(std::max(threads / team_size, 1), alignof(team))) {
    if (teams_) std::uninitialized_default_construct_n(teams_.get(), std::max(threads / team_size, 1));
  }

  // False when memory ran out.
  explicit operator bool() const { return teams_ != nullptr; }

  int count(int threads) const { return std::max(threads / team_size_, 1); }

  // Which team a thread of the region belongs to. Threads left over join the last.
  int team_of(int thread, int threads) const { return std::min(thread / team_size_, count(threads) - 1); }

  // Every thread of a region calls this: run(member, task) for each task that its team gets. All members leave together, when
  // nothing is left to do or the graph was stopped.
  template <class Run>
  void work(panel_graph& graph, int thread, int threads, const Run& run) {
    const int index = team_of(thread, threads), first = index * team_size_;
    team& own = teams_[index];
    const bool is_last = index == count(threads) - 1;
    const team_member member{thread - first, is_last ? threads - first : team_size_, &own.room};
    for (;;) {
      if (member.leads()) own.task = graph.next(own.task.target);
      member.meet();
      const panel_task task = own.task;
      if (task.kind == panel_task::finished) return;
      run(member, task);
      member.meet();
      if (member.leads()) graph.commit(task);
    }
  }

 private:
  struct team {
    team_room room;
    alignas(64) panel_task task;
  };

  const int team_size_;
  const work_array<team> teams_;
};

}  // namespace nuq
