#pragma once

#include "lapack/lu/packed_panels.hpp"
#include "lapack/lu/team_gemm.hpp"

// LU factorization on teams of threads. The columns are cut into panels, and the teams take the steps of a panel graph: apply a
// factored panel to one on its right, and factor that when it has received all on its left.
namespace nuq {

template <class T>
struct lu_matrix {
  index_t m, n;
  T* a;
  index_t lda;
  T* at(index_t i, index_t j) const { return a + i + j * lda; }
};

template <class T>
class panel_lu {
 public:
  // The first `eliminated` columns are to be factored. `places` is how many factored panels are kept packed, 0 for none.
  panel_lu(const lu_matrix<T>& a, index_t eliminated, const team_plan& plan, index_t places)
      : a_(a),
        eliminated_(eliminated),
        width_(plan.width),
        columns_((a.n - 1) / width_ + 1),
        factored_((eliminated - 1) / width_ + 1),
        may_pack_(places > 0),
        is_packing_(may_pack_),
        graph_(columns_, factored_, may_pack_ ? places : panel_graph::all_copies),
        teams_(plan.threads, plan.team_size),
        readers_(make_work<index_t>(factored_)),
        packed_(a.m, width_, a.a, a.lda, std::min(places, factored_), teams_.count(plan.threads)) {
    for (index_t k = 0; readers_ && k < factored_; ++k) readers_[k] = columns_ - 1 - k;
  }

  // False when memory ran out.
  explicit operator bool() const { return graph_ && teams_ && readers_; }

  index_t factored() const { return factored_; }
  range columns_of(index_t panel) const { return clipped(panel * width_, width_, a_.n); }
  bool is_stopped() const { return graph_.is_stopped(); }

  // Every thread of a region calls this. The kind of factorization has two functions:
  //   void prepare(range columns, range rows)                 what `columns` need before the factored `rows` are applied
  //   bool factor(team, int number_of_team, range columns)    by all members; the leader's true ends everything
  template <class Kind>
  void work(int rank, int size, int first_team, Kind& kind) {
    if (rank < first_team) {
      factor({rank, first_team, &first_}, rank, 0, kind);
    } else {
      const team_member member{rank - first_team, size - first_team, &others_};
      if (is_packing(member) && !packed_.set_up(member)) is_packing_ = false;
    }
    const team_member everybody{rank, size, &everybody_};
    everybody.meet();
    // Nobody looks for a stop here: a fast team may already have caused one, and a thread that left would be missed by its team.
    if (may_pack_) {
      // Nobody was left to set the packed panels up when the first team is the whole region.
      if (size == first_team && rank == 0) is_packing_ = false;
      pack(everybody, 0, 0);
      everybody.meet();
    }
    teams_.work(graph_, rank, size, [&](const team_member& team, const panel_task& task) {
      const int number = teams_.team_of(rank, size);
      apply(team, number, task, kind);
      if (task.kind != panel_task::update_and_factor) return;
      factor(team, number, task.target, kind);
      pack(team, number, task.target);
    });
  }

 private:
  // The rows in which a panel has its diagonal block.
  range pivots_of(index_t panel) const { return clipped(panel * width_, width_, eliminated_); }

  template <class Kind>
  void factor(const team_member& team, int number, index_t panel, Kind& kind) {
    if (kind.factor(team, number, columns_of(panel)) && team.leads()) graph_.stop();
  }

  template <class Kind>
  void apply(const team_member& team, int number, const panel_task& task, Kind& kind) {
    const range pivots = pivots_of(task.source), target = columns_of(task.target), share = team.share_of(target.length);
    const range own{target.start + share.start, share.length};
    const T one = 1;
    kind.prepare(own, pivots);
    xtrsm("L", "L", "N", "U", &pivots.length, &own.length, &one, a_.at(pivots.start, pivots.start), &a_.lda,
          a_.at(pivots.start, own.start), &a_.lda);
    const index_t first = pivots.end(), rows = a_.m - first;
    if (rows == 0) return;
    T* const below = a_.at(first, pivots.start);
    T* const b = a_.at(pivots.start, target.start);
    T* const c = a_.at(first, target.start);
    if (!is_packing(team)) {
      return team_gemm(team, product_split::columns, rows, target.length, pivots.length, T{-1}, below, a_.lda, b, a_.lda, T{1},
                       c, a_.lda);
    }
    const typename packed_panels<T>::sizes product{rows, target.length, pivots.length};
    packed_.multiply(team, number, task.source, product, below, b, c);
    team.meet();
    if (!team.leads()) return;
    const bool is_last_reader = std::atomic_ref(readers_[task.source]).fetch_sub(1, std::memory_order_acq_rel) == 1;
    if (is_last_reader) packed_.drop(team, number, task.source, product, below, b, c);
  }

  // Other teams may find meanwhile that panels can't be packed: the leader's reading counts for all members.
  bool is_packing(const team_member& team) const { return may_pack_ && team.from_leader(is_packing_.load()); }

  void pack(const team_member& team, int number, index_t panel) {
    const range columns = columns_of(panel);
    const index_t rows = a_.m - columns.end();
    if (rows <= 0 || !is_packing(team)) return;
    T* const below = a_.at(columns.end(), columns.start);
    if (!packed_.pack(team, number, panel, rows, columns.length, below) && team.leads()) is_packing_ = false;
  }

  const lu_matrix<T> a_;
  const index_t eliminated_, width_, columns_, factored_;
  const bool may_pack_;
  std::atomic<bool> is_packing_;
  panel_graph graph_;
  panel_teams teams_;
  const work_array<index_t> readers_;  // of each packed panel
  packed_panels<T> packed_;
  team_room everybody_, first_, others_;
};

}  // namespace nuq
