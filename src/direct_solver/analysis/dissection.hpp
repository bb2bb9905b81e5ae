#pragma once

#include <atomic>
#include <optional>

#include "platform/core/solver/ordering/graph.hpp"
#include "threading/paying_threads.hpp"

// Nested dissection: a separator takes the last positions of a graph, and each of the two halves is ordered the same way.
namespace nuq::solver::ordering {

inline constexpr int out_of_memory = -1;
inline constexpr int smallest_share = 2000;  // vertices that are worth handing to another thread

// Each vertex takes microseconds.
template <class I>
int useful_threads(I threads, std::int64_t vertices) {
  const auto most = std::clamp<std::int64_t>(vertices / smallest_share, 1, 1024);
  return threads_that_pay_for(1e3 * static_cast<double>(vertices), static_cast<int>(std::min<std::int64_t>(threads, most)));
}

// Positions in the new order, both ends included. Never filled: -1 in both. An empty range ends below its start.
template <class I>
struct pds_separator_tree {
  I first, last;
};

// Where a subgraph's ranges are recorded, among 2N of them for N leaf domains: the leaves first, from low positions to high;
// from N + 1 on the separators, each before those of its left half, and these before those of its right half. A subgraph that
// isn't cut down to its leaves has its whole range where its separator's would be.
template <class I>
struct tree_place {
  I leaf;       // its first leaf
  I leaves;     // 0: it lies below the leaves, and records nothing
  I separator;  // one before its separator's place; 0 or less for none
};

template <class I>
struct subgraph {
  graph<I> vertices;
  I end;  // one past its last position
  tree_place<I> place;
  std::optional<bool> through_edges = std::nullopt;  // the better kind of cut, if a larger part has told it
  subgraph* next = nullptr;                          // among those that wait for a thread
};

// Steps of one thread's work that others may take. The dissection's lock guards them.
struct shared_steps {
  void (*call)(const void* step, int member, int k);
  const void* step;
  int count, most_members;
  int taken = 0, members = 1, helpers = 0;  // the latter those at work
  shared_steps* next = nullptr;
};

// One graph's dissection, on which any number of threads work together. What they find doesn't depend on their number: each
// subgraph has random numbers of its own, and writes to places of its own.
template <class I>
class dissection {
 public:
  // position[v] gets the place of vertex v. The heavier side of a cut has up to imbalance / 2 of the weight.
  dissection(I* position, pds_separator_tree<I>* tree, float imbalance, int cuts)
      : position_(position), tree_(tree), heavier_share_(imbalance / 2), cuts_(cuts) {}
  ~dissection();
  dissection(const dissection&) = delete;
  dissection& operator=(const dissection&) = delete;

  // Before the threads start. The vertices' labels are their own numbers.
  void begin(graph<I>&& vertices, I end, const tree_place<I>& place);
  // One of several processes that all have the graph: they cut it alike, and each goes on with the half that it belongs to,
  // lower ranks with the later one. What other processes place stays -1.
  void keep_share(int rank, int processes);
  // Called by each thread of a team, whose size is `team`; comes back when the whole graph is ordered, or after a failure.
  void work(int team);
  // 0, or the first failure. The positions and the tree are of no use then.
  int error() const { return error_.load(std::memory_order_relaxed); }

 private:
  void order(subgraph<I>& part, bool is_top, int team);
  bool cut(subgraph<I>& part, subgraph<I>& left, subgraph<I>& right);  // false: no memory
  template <class Step>
  void share(int count, int members, const Step& step);  // among threads that have no subgraph
  void take_steps(shared_steps& work, int member);
  bool help();                        // false: nobody needs it
  bool hand_over(subgraph<I>& part);  // the same
  subgraph<I>* take();                // null when none waits
  void release(subgraph<I>* part);
  void record_leaf(const subgraph<I>& part) {
    const I n = part.vertices.count;
    if (part.place.leaves == 1 && n > 0) record(part.place.leaf, part.end - n, part.end - 1);
  }
  void record(I place, I first, I last) { tree_[place] = {first, last}; }
  void announce() {
    events_.fetch_add(1, std::memory_order_release);
    events_.notify_all();
  }
  void fail(int code) {
    int none = 0;
    error_.compare_exchange_strong(none, code, std::memory_order_relaxed);
  }

  I* position_;
  pds_separator_tree<I>* tree_;
  double heavier_share_;
  int cuts_;
  subgraph<I> top_;
  std::int32_t lock_ = 0;
  shared_steps* shared_ = nullptr;              // of all threads that share theirs
  std::atomic<subgraph<I>*> waiting_{nullptr};  // largest first
  std::atomic<std::int64_t> unfinished_{0};     // subgraphs that wait or are being ordered
  std::atomic<int> error_{0};
  std::atomic<std::uint32_t> events_{0};  // grows when another subgraph waits, and when all is over
};

extern template class dissection<std::int32_t>;
extern template class dissection<std::int64_t>;

}  // namespace nuq::solver::ordering
