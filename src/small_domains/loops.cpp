// Loops of the statistics and the data-fitting layers. Both have the same five operations, and share the vector math's threads.

#include <nuq/service.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "blas/split.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

using loop_body = void(index_t index, index_t thread, index_t threads, void* context);
using four_words = void(index_t, index_t, index_t, index_t);

index_t thread_limit() { return nuq_serv_domain_get_max_threads(NUQ_DOMAIN_VML); }

// Zero or a negative number asks for the whole limit, and a larger wish is cut to it: with a limit
// of 8, both 0 and 16 give 8.
int team_size(index_t wanted) {
  const index_t limit = thread_limit();
  return static_cast<int>(wanted > 0 ? std::min(wanted, limit) : limit);
}

// The body gets the index, its thread's rank, the size of the team and the context. The size comes
// from the team itself, not from the number wanted.
void run_loop(index_t n, index_t wanted, void* context, loop_body* body) {
  run_team(team_size(wanted), [=](int rank, int size) {
    // A negative n counts as an empty loop, so the body isn't called.
    const range own = split::balanced(std::max<index_t>(n, 0), size, rank);
    for (index_t i = own.start; i < own.end(); ++i) body(i, rank, size, context);
  });
}

// The body runs once on each thread, with the rank standing in for the index as well.
void run_each(index_t wanted, void* context, loop_body* body) {
  run_team(team_size(wanted), [=](int rank, int size) { body(rank, rank, size, context); });
}

// The index whose turn it is, and the one that the thread works on.
struct ordered_place {
  // Null while the thread is not in an ordered loop; run_in_order goes by that.
  std::atomic<index_t>* turn = nullptr;
  index_t index = 0;
  void wait() const {
    // The acquire pairs with the release store in run_ordered_loop: whatever the previous index
    // wrote before passing the turn on is visible once the wait ends.
    spin_until([&] { return turn->load(std::memory_order_acquire) == index; });
  }
};
// run_in_order is given neither the loop nor the index, so it finds them here, separately for each
// thread.
thread_local ordered_place own_place;

// Indices are dealt out one by one: each waits for a single neighbour, not for a block of them.
void run_ordered_loop(index_t n, index_t wanted, void* context, loop_body* body) {
  std::atomic<index_t> turn{0};
  run_team(team_size(wanted), [&](int rank, int size) {
    // The former place is kept and put back at the end, so an ordered loop started from the body
    // of another one on the same thread leaves the outer loop's place intact.
    const ordered_place before = std::exchange(own_place, {&turn, 0});
    // With n = 5 and two threads, one takes 0, 2 and 4, the other 1 and 3.
    for (index_t i = rank; i < n; i += size) {
      own_place.index = i;
      body(i, rank, size, context);
      // Needed for a body that never called run_in_order: without the wait its store could
      // overtake earlier indices and break the order. If the body did call it, the turn is still
      // at this index and the wait ends at once.
      own_place.wait();
      // The turn moves on only after the whole body has returned, so work done behind the ordered
      // part holds up the next index too.
      turn.store(i + 1, std::memory_order_release);
    }
    own_place = before;
  });
}

// Called by the body of an ordered loop, at most once for an index. Elsewhere there is nothing to wait for.
void run_in_order(index_t a, index_t b, index_t c, index_t d, four_words* function) {
  if (own_place.turn) own_place.wait();
  function(a, b, c, d);
}

}  // namespace
}  // namespace nuq

// Defines the five entry points of one layer. They differ between layers in name only, as
// nuq_vsl_serv_threader_for and nuq_df_serv_threader_for do, and lead to the same functions above.
#define NUQ_LOOPS(layer)                                                                                                      \
  extern "C" {                                                                                                                \
  NUQ_VISIBLE void nuq_##layer##_serv_threader_for(int64_t n, int64_t threads, void* context, nuq::loop_body* body) {         \
    nuq::run_loop(n, threads, context, body);                                                                                 \
  }                                                                                                                           \
  NUQ_VISIBLE void nuq_##layer##_serv_threader_for_ordered(int64_t n, int64_t threads, void* context, nuq::loop_body* body) { \
    nuq::run_ordered_loop(n, threads, context, body);                                                                         \
  }                                                                                                                           \
  NUQ_VISIBLE void nuq_##layer##_serv_threader_sections(int64_t threads, void* context, nuq::loop_body* body) {               \
    nuq::run_each(threads, context, body);                                                                                    \
  }                                                                                                                           \
  NUQ_VISIBLE void nuq_##layer##_serv_threader_ordered(int64_t a, int64_t b, int64_t c, int64_t d,                            \
                                                       nuq::four_words* function) {                                           \
    nuq::run_in_order(a, b, c, d, function);                                                                                  \
  }                                                                                                                           \
  NUQ_VISIBLE int64_t nuq_##layer##_serv_threader_get_num_threads_limit() { return nuq::thread_limit(); }                     \
  }
NUQ_LOOPS(vsl)
NUQ_LOOPS(df)
