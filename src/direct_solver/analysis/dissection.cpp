/*
 * Orders a graph's vertices by nested dissection. begin() sets the whole graph waiting,
 * keep_share() may then cut it down to one process's part, and the team's threads call work().
 * They take subgraphs from a list and cut them in two: the separator gets the highest free
 * positions, the right half may go back to the list, and the thread goes on with the left. Idle
 * threads help with the steps of others' searches. While they work, lock_ guards both lists and
 * events_ ends the waits.
 */
#include "direct_solver/analysis/dissection.hpp"

#include <new>
#include <utility>

#include "platform/core/solver/ordering/minimum_degree.hpp"
#include "platform/core/solver/ordering/separate.hpp"
#include "platform/core/solver/ordering/split.hpp"
#include "threading/barrier.hpp"

namespace nuq::solver::ordering {
namespace {

constexpr int smallest_cut = 200;  // vertices: smaller halves are ordered by minimum degree

}  // namespace

template <class I>
dissection<I>::~dissection() {
  while (subgraph<I>* part = take()) release(part);  // left after a failure
}

template <class I>
void dissection<I>::release(subgraph<I>* part) {
  // top_ is a member; the others were built in hand_over() by placement new and must be destroyed
  // and freed by hand.
  if (part == &top_) return;
  part->~subgraph();
  nuq_serv_deallocate(part);
}

template <class I>
void dissection<I>::begin(graph<I>&& vertices, I end, const tree_place<I>& place) {
  top_ = {std::move(vertices), end, place};
  std::fill_n(position_, top_.vertices.count, I{-1});
  unfinished_ = 1;
  waiting_ = &top_;
}

template <class I>
void dissection<I>::keep_share(int rank, int processes) {
  if (processes == 1) return;
  waiting_ = nullptr;
  unfinished_ = 0;
  subgraph<I> own;
  subgraph<I>* part = &top_;
  int low = 0, high = processes - 1;
  while (low < high && (part == &top_ || part->vertices.count > smallest_cut)) {
    record_leaf(*part);
    subgraph<I> left, right;
    if (!cut(*part, left, right)) return fail(out_of_memory);
    // With 4 processes, rank 1 first takes the right half, for ranks 0 and 1, then the left half
    // of that for itself.
    const int middle = low + (high - low) / 2;
    if (rank <= middle) {
      high = middle;
      own = std::move(right);
    } else {
      low = middle + 1;
      own = std::move(left);
    }
    part = &own;
  }
  // If the part became too small to cut, several ranks still share it: the lowest orders it, the
  // others get no work.
  if (rank == low && !hand_over(own)) fail(out_of_memory);
}

template <class I>
void dissection<I>::work(int team) {
  const auto is_over = [&] { return unfinished_.load(std::memory_order_acquire) == 0 || error() != 0; };
  while (!is_over()) {
    // Read before looking for work, so that an event between the look and the wait ends the wait
    // at once.
    const std::uint32_t seen = events_.load(std::memory_order_acquire);
    subgraph<I>* part = take();
    if (part == nullptr) {
      if (help()) continue;
      // The first separators take many milliseconds: threads that spun meanwhile would slow down the one at work.
      if (!is_over()) events_.wait(seen, std::memory_order_acquire);
      continue;
    }
    order(*part, part == &top_, team);
    release(part);
    // Parts handed over by order() were counted before this one is taken off, so zero means that
    // nothing is left.
    if (unfinished_.fetch_sub(1, std::memory_order_acq_rel) == 1 || error() != 0) announce();
  }
}

template <class I>
void dissection<I>::order(subgraph<I>& part, bool is_top, int team) {
  if (error() != 0) return;
  const I n = part.vertices.count, leaves = part.place.leaves, separator = part.place.separator;
  record_leaf(part);
  if (n <= smallest_cut && !is_top) {
    if (!order_by_minimum_degree(top_.vertices, part.vertices, part.end, position_)) return fail(out_of_memory);
    // The tree has room for more cuts here, but none will follow: all positions of the part go to
    // its topmost separator.
    if (leaves > 1 && n > 0) record(separator + 1, part.end - n, part.end - 1);
    return;
  }
  subgraph<I> left, right;
  if (!cut(part, left, right)) return fail(out_of_memory);
  if (team == 1 || right.vertices.count < smallest_share)
    order(right, false, team);
  else if (!hand_over(right))
    return fail(out_of_memory);
  order(left, false, team);
}

template <class I>
bool dissection<I>::cut(subgraph<I>& part, subgraph<I>& left, subgraph<I>& right) {
  graph<I>& g = part.vertices;
  const auto where = make_work<side>(g.count);
  const auto number = make_work<I>(g.count);
  // The seed depends on the part alone, not on rank or thread, so processes that repeat a cut in
  // keep_share() start from the same one.
  const std::uint64_t seed = static_cast<std::uint64_t>(part.end) << 32 ^ g.count;
  separator_search<I> search(heavier_share_, cuts_, part.through_edges, seed);
  if (!where || !number || !search.run(g, where.get(), [&](auto... work) { share(work...); })) return false;

  // `end` is exclusive. With end 1000, 20 separator vertices get 999 down to 980; a right half of
  // 500 then ends at 980, and the left at 480.
  I end = part.end;
  for (I v = 0; v < g.count; ++v)
    if (where[v] == side::separator) position_[g.label[v]] = --end;
  if (!split(g, where.get(), number.get(), left.vertices, right.vertices)) return false;
  // The whole graph must stay: order() passes it to minimum degree for each small part.
  if (&part != &top_) g = {};

  left.through_edges = right.through_edges = search.through_edges();
  const auto [leaf, leaves, separator] = part.place;
  const I half = leaves / 2;
  if (separator > 0 && half > 0) record(separator + 1, end, part.end - 1);
  right.end = end;
  // Separators are numbered parent first, then left, then right: below separator 1 with 8 leaves,
  // the left half has 2 to 4, so the right begins at 5.
  right.place = {leaf + half, half, half > 1 ? separator + half : -1};
  left.end = end - right.vertices.count;
  left.place = {leaf, half, half > 1 ? separator + 1 : -1};
  return true;
}

template <class I>
template <class Step>
void dissection<I>::share(int count, int members, const Step& step) {
  if (members == 1) {
    for (int k = 0; k < count; ++k) step(0, k);
    return;
  }
  const auto call = [](const void* given, int member, int k) { (*static_cast<const Step*>(given))(member, k); };
  shared_steps work{call, &step, count, members};
  nuq_serv_lock(&lock_);
  work.next = std::exchange(shared_, &work);
  nuq_serv_unlock(&lock_);
  announce();
  take_steps(work, 0);
  // `work` lies on this thread's stack. Once it is unlinked no helper can join, and the loop below
  // waits for those that did. Other threads may have put theirs in front, hence the search.
  nuq_serv_lock(&lock_);
  shared_steps** place = &shared_;
  while (*place != &work) place = &(*place)->next;
  *place = work.next;
  nuq_serv_unlock(&lock_);
  for (;;) {
    const std::uint32_t seen = events_.load(std::memory_order_acquire);
    nuq_serv_lock(&lock_);
    const bool is_done = work.helpers == 0;
    nuq_serv_unlock(&lock_);
    if (is_done) return;
    events_.wait(seen, std::memory_order_acquire);
  }
}

template <class I>
void dissection<I>::take_steps(shared_steps& work, int member) {
  for (;;) {
    nuq_serv_lock(&lock_);
    const int k = work.taken < work.count ? work.taken++ : -1;
    nuq_serv_unlock(&lock_);
    if (k < 0) return;
    work.call(work.step, member, k);
  }
}

template <class I>
bool dissection<I>::help() {
  nuq_serv_lock(&lock_);
  shared_steps* work = shared_;
  while (work != nullptr && (work->taken == work->count || work->members == work->most_members)) work = work->next;
  const int member = work != nullptr ? work->members++ : 0;
  if (work != nullptr) ++work->helpers;
  nuq_serv_unlock(&lock_);
  if (work == nullptr) return false;
  take_steps(*work, member);
  nuq_serv_lock(&lock_);
  --work->helpers;  // its owner may go on from here
  nuq_serv_unlock(&lock_);
  announce();
  return true;
}

template <class I>
bool dissection<I>::hand_over(subgraph<I>& part) {
  void* block = nuq_serv_allocate(sizeof(subgraph<I>), alignof(subgraph<I>));
  if (block == nullptr) return false;
  auto* waiting = new (block) subgraph<I>(std::move(part));
  // Counted before others can see it: a thread could otherwise finish it and bring the count to
  // zero while its parent is still being ordered.
  unfinished_.fetch_add(1, std::memory_order_relaxed);
  nuq_serv_lock(&lock_);
  // Kept with the largest first, so that take() gets the longest work: 500 goes between 900 and
  // 300.
  subgraph<I>*before = nullptr, *after = waiting_;
  while (after != nullptr && after->vertices.count > waiting->vertices.count) before = after, after = after->next;
  waiting->next = after;
  if (before != nullptr)
    before->next = waiting;
  else
    waiting_ = waiting;
  nuq_serv_unlock(&lock_);
  announce();
  return true;
}

template <class I>
subgraph<I>* dissection<I>::take() {
  nuq_serv_lock(&lock_);
  subgraph<I>* part = waiting_;
  if (part != nullptr) waiting_ = part->next;
  nuq_serv_unlock(&lock_);
  return part;
}

template class dissection<std::int32_t>;
template class dissection<std::int64_t>;

}  // namespace nuq::solver::ordering
