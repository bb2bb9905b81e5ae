/*
 * Orders a graph by nested dissection with several threads and writes each vertex's place under
 * the label it has in the caller's larger graph. part_dissection replaces the labels by local
 * numbers, lets all threads work on one dissection, and translates back at the end. One entry runs
 * a team of its own. The other is called by every thread of an existing group, where thread 0
 * builds the shared object and a barrier tells the rest when they may use it and when it may go.
 * The order is written only if the error is 0.
 */
#include "direct_solver/exports/analysis/dissection.hpp"

#include <utility>

#include "threading/team.hpp"

namespace nuq::solver::ordering {
namespace {

// The graph may be a part of a larger one, whose numbers are its labels.
template <class I>
class part_dissection {
 public:
  // The vertices are moved from, so the caller's graph is used up once both arrays have been
  // allocated.
  part_dissection(graph<I>& vertices, I end, const tree_place<I>& place, const pds_metis_control& control, float imbalance,
                  pds_separator_tree<I>* tree)
      : count_(vertices.count),
        place_of_(make_work<I>(vertices.count)),
        label_(make_work<I>(vertices.count)),
        work_(place_of_.get(), tree, imbalance, control.cuts) {
    // Without memory the dissection never begins. work and error test the same two arrays, so
    // threads then do nothing and get out_of_memory.
    if (!place_of_ || !label_) return;
    // The labels must be saved before the next line overwrites them: 7, 12, 30 are kept in label_
    // while the vertices become 0, 1, 2.
    std::copy_n(vertices.label, count_, label_.get());
    std::iota(vertices.label, vertices.label + count_, I{0});
    work_.begin(std::move(vertices), end, place);
  }

  void work(int team) {
    if (place_of_ && label_) work_.work(team);
  }
  I error() const { return place_of_ && label_ ? work_.error() : out_of_memory; }
  // With labels 7, 12, 30 and places 5, 3, 4, this sets order[7] = 5, order[12] = 3 and order[30]
  // = 4. Other elements of order aren't touched.
  void write(I* order) const {
    for (I v = 0; v < count_; ++v) order[label_[v]] = place_of_[v];
  }

 private:
  I count_;
  // Declared before work_, because members are built in this order and work_ is given the pointer
  // of place_of_.
  work_array<I> place_of_, label_;
  dissection<I> work_;
};

template <class I>
void dissect(const pds_metis_control& control, graph<I>& vertices, I* order, I end, pds_separator_tree<I>* tree,
             const tree_place<I>& place, float imbalance, I threads, I* error) {
  const int team = useful_threads(threads, vertices.count);
  part_dissection<I> all(vertices, end, place, control, imbalance, tree);
  run_team(team, [&](int, int size) { all.work(size); });
  *error = all.error();
  if (*error == 0) all.write(order);
}

template <class I>
void dissect_in_group(nuq_barrier* barrier, I index, pds_nd_team_task<I>& task, I* order, pds_separator_tree<I>* tree,
                      I* error) {
  // Every thread meets exactly twice, and group_size must be the number of threads that call, or
  // the wait doesn't come out even.
  const auto meet = [&] { nuq_barrier_wait(barrier, static_cast<int>(index), task.group_size); };
  const auto help = [&] {
    auto& all = *static_cast<part_dissection<I>*>(task.shared);
    all.work(static_cast<int>(task.group_size));
    *error = all.error();
  };
  if (index != 0) {
    // task.shared may be read only after this meeting, since thread 0 sets it just before.
    meet();
    help();
    // The shared object lives on thread 0's stack. This second meeting keeps it there until every
    // thread has finished its work and read the error.
    return meet();
  }
  const tree_place<I> place{task.leaf_base, task.leaf_count, task.separator_base};
  part_dissection<I> all(*task.vertices, task.end, place, *task.control, task.imbalance, tree);
  task.shared = &all;
  meet();
  help();
  // Written before the last meeting, so the order is complete when any thread of the group
  // returns.
  if (*error == 0) all.write(order);
  meet();
}

}  // namespace
}  // namespace nuq::solver::ordering

// A branch_count of 0 counts as 1, which avoids a division by zero. A budget of 16 over 3 branches
// gives 5 threads, and 2 over 4 gives 0, which dissect passes through useful_threads.
#define NUQ_DISSECTIONS(prefix, I)                                                                                    \
  extern "C" void prefix##metis_mlevelnesteddissection_zarelo(                                                        \
      nuq::solver::ordering::pds_metis_control* control, nuq::solver::ordering::graph<I>* vertices, I* order, I end,  \
      nuq::solver::ordering::pds_separator_tree<I>* tree, I leaf_base, float imbalance, I leaf_count, I branch_count, \
      I thread_budget, I separator_base, I* error) {                                                                  \
    const I threads = thread_budget / std::max<I>(branch_count, 1);                                                   \
    nuq::solver::ordering::dissect<I>(*control, *vertices, order, end, tree, {leaf_base, leaf_count, separator_base}, \
                                      imbalance, threads, error);                                                     \
  }                                                                                                                   \
  extern "C" void prefix##metis_mlevelnesteddissection_zarelo_hcx(                                                    \
      const char*, nuq_barrier* slot, I, I index, nuq::solver::ordering::pds_nd_team_task<I>* task, I* order,         \
      nuq::solver::ordering::pds_separator_tree<I>* tree, I* error) {                                                 \
    nuq::solver::ordering::dissect_in_group(slot, index, *task, order, tree, error);                                  \
  }
NUQ_DISSECTIONS(nuq_pds_, std::int64_t)
NUQ_DISSECTIONS(nuq_pds_lp64_, std::int32_t)
