#pragma once

#include <atomic>

#include "direct_solver/disk/panel_store.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// Most panels are a few hundred bytes long, too little for a transfer. So neighbours go to disk together, and the thread that
// finishes the last one of them writes them all, while the others go on.
template <class I>
class write_runs {
 public:
  // `pairs`: first and last panel of each node; no run leaves its node. False: no memory.
  [[nodiscard]] bool cut(I panels, const I* pairs, I nodes, const panel_starts<I>& start, position run_length) {
    runs_ = make_work<run>(panels);
    if (!runs_) return false;
    for (I node = 0; node < nodes; ++node) {
      for (I first = pairs[2 * node], end; first <= pairs[2 * node + 1]; first = end) {
        end = first + 1;
        while (end <= pairs[2 * node + 1] && start(end + 1) - start(first) <= run_length) ++end;
        for (I s = first; s < end; ++s) runs_[s - 1] = {first, end - 1, end - first};
      }
    }
    return true;
  }

  // The panel's values stand in the buffers, in one row with those of its node. An error of `transfer`.
  template <class T>
  int finish(I s, const T* values, const T* u_values, panel_store<I>& store) {
    const run& own = runs_[s - 1];
    if (std::atomic_ref(runs_[own.first - 1].left).fetch_sub(1, std::memory_order_acq_rel) > 1) return transfer::done;
    if (const int error = write(own, s, values, store[panel_data::values]); error != transfer::done) return error;
    return u_values == nullptr ? transfer::done : write(own, s, u_values, store[panel_data::u_values]);
  }

 private:
  struct run {
    I first, last;
    I left;  // panels that aren't finished; only the first one's counts
  };

  template <class T>
  static int write(const run& own, I s, const T* values, panel_stream<I>& to) {
    const panel_starts<I>& start = to.start();
    return to.write(own.first, start(own.last + 1) - start(own.first), values - (start(s) - start(own.first)));
  }

  work_array<run> runs_;
};

}  // namespace nuq::solver
