#pragma once

#include "direct_solver/chosen_rows/paged_factor.hpp"
#include "direct_solver/factor/team.hpp"

namespace nuq::solver {

// Factors a matrix whose factor stands on disk: chunk by chunk, each as many panels as there is room for. A chunk takes its
// updates from earlier panels, which pass through a window, and then from its own. Every panel gets them in the order of its
// list, as in memory, so the factor is the same.
template <class T, class I>
class paged_factorisation {
 public:
  paged_factorisation(const factor_call<T, I>& call, paged_factor<I>& to)
      : call_(call), schur_(call.schur), entries_(call.entries), chunk_(call.all, to), sources_(call.all, to) {
    call_.schur = {};
    call_.entries = {};  // the chunk's panels hold the matrix already when they are factored
  }

  // As dynamic_loop, or an error of `transfer`. visit(panel, its number) sees each one that is factored, on any thread.
  template <class Visit>
  std::int64_t run(int threads, pivot_counts& counts, Visit&& visit) {
    const I count = call_.all.count;
    threads_ = paying_threads_for(call_, threads);
    next_ = make_work<position>(count);
    if (!next_ || !chunk_.allocate()) return status::out_of_memory;
    const bool is_one_chunk = schur_.first_panel > count && chunk_.count_that_fit(1, count) == count;
    if (!is_one_chunk && !sources_.allocate()) return status::out_of_memory;
    std::copy_n(call_.updates.start, count, next_.get());
    call_.next_update = next_.get();

    panel_states<I> states(call_.done);
    std::int64_t work_done = 0;
    std::int32_t percent = 0;
    factor_progress progress(call_.total_work, call_.prints, work_done, percent);
    progress.open();
    for (I first = 1; first <= count; first = last_ + 1) {
      first_ = first;
      last_ = first - 1 +
              chunk_.count_that_fit(first, first < schur_.first_panel ? std::min(count, schur_.first_panel - 1) : count);
      call_.all = chunk_.place(first_, last_);
      each_panel([&](I s, int) {
        const panel<T, I> p = panel_of(call_.all, s);
        assemble(call_.all, entries_, call_.permutation, call_.order, call_.rules, call_.from, p.first_column, p.last_column());
      });
      if (const int error = update(std::min(first, schur_.first_panel)); error != transfer::done) return error;
      if (first >= schur_.first_panel) {
        each_panel([&](I s, int) { schur_.store(panel_of(call_.all, s), call_.rules, call_.all.row_start[s - 1]); });
      }
      if (first < schur_.first_panel || schur_.is_factored) {
        if (const int error = update(first); error != transfer::done) return error;
        factor_chunk(states, progress, counts);
        if (states.status() != status::done) return states.status();
        each_panel([&](I s, int) { visit(panel_of(call_.all, s), s); });
      }
      if (const int error = chunk_.write(); error != transfer::done) return error;
    }
    return progress.complete() ? status::done : status::stopped;
  }

 private:
  // visit(panel, rank), for those of the chunk, the first ones first.
  template <class Visit>
  void each_panel(Visit&& visit) const {
    std::atomic<I> next{first_};
    run_team(std::min<I>(threads_, last_ - first_ + 1), [&](int rank, int) {
      for (I s; (s = next.fetch_add(1, std::memory_order_relaxed)) <= last_;) visit(s, rank);
    });
  }

  // By panels before the chunk and before `end`.
  int update(I end) {
    for (I first; (first = next_source(end)) < end;) {
      const I last = first - 1 + sources_.count_that_fit(first, end - 1);
      if (const int error = sources_.read(first, last); error != transfer::done) return error;
      each_panel([&](I s, int rank) { update_from_window(s, last, rank); });
    }
    return transfer::done;
  }

  I next_source(I end) const {
    I first = end;
    for (I s = first_; s <= last_; ++s) {
      if (next_[s - 1] < call_.updates.start[s]) first = std::min(first, call_.updates.source[next_[s - 1]]);
    }
    return first;
  }

  void update_from_window(I s, I last, int rank) {
    position& next = next_[s - 1];
    const auto has_more = [&] { return next < call_.updates.start[s] && call_.updates.source[next] <= last; };
    if (!has_more()) return;
    const panel<T, I> target = panel_of(call_.all, s);
    position* const map = call_.maps + rank * position{call_.order};
    map_rows(target.row_count, target.rows, map);
    for (; has_more(); ++next) {
      update_panel(target, panel_of(sources_.panels(), call_.updates.source[next]), call_.updates.rows[next], call_.rules,
                   call_.all.shape, map, call_.places + rank * position{call_.order}, call_.work + rank * call_.work_length);
    }
  }

  void factor_chunk(panel_states<I>& states, factor_progress& progress, pivot_counts& counts) const {
    std::atomic<I> next{first_};
    run_team(threads_, [&](int rank, int) {
      panel_worker<T, I> worker(call_, states, progress, rank == 0, rank);
      for (I s; (s = next.fetch_add(1, std::memory_order_relaxed)) <= last_;) worker.run(s);
      counts.add_of_thread(worker.counts());
    });
  }

  factor_call<T, I> call_;  // its factor is the chunk
  schur_part<T, I> schur_;
  value_map<I> entries_;
  panel_window<T, I> chunk_, sources_;
  work_array<position> next_;  // for each panel, the first update that it hasn't had
  int threads_ = 1;
  I first_ = 1, last_ = 0;
};

}  // namespace nuq::solver
