#pragma once

#include "direct_solver/processes/record.hpp"

namespace nuq::solver {

// How a process with its factor on disk uses the memory that it may take: for its own panels, and at nodes that it shares also
// for those of others. A factorisation has to have room for the panel in work, for one that changes it, and for one on its way
// to the next process, besides what two panels of others take.
template <class T, class I>
class disk_room {
 public:
  explicit disk_room(distributed_record<I>& record)
      : record_(record), tree_(record.tree()), is_shared_(record.processes.size() > 1) {
    const I rank = record.rank();
    for (I level = 0; level < tree_.levels(); ++level) {
      for (I other = 0; other < tree_.processes(); ++other) {
        const supernode_range<I> run = tree_.share(other, level);
        const bool is_shared = tree_.node_of(other, level).is_shared();
        if (is_shared) longest_run_ = std::max(longest_run_, tree_.length(record.value_start(), run));
        for (I s = run.first; s <= run.last; ++s) {
          if (is_shared) longest_shared_ = std::max(longest_shared_, tree_.length(record.value_start(), {s, s}));
          if (other == rank) largest_ = std::max(largest_, panels_on_disk::room_for(bytes_of(s)));
        }
      }
    }
  }

  std::int64_t least() const { return (2 + is_shared_) * largest_ + for_others(longest_shared_); }

  // Panels of zeros. Null: no memory, or the record allows too little.
  std::unique_ptr<panels_on_disk> open() const {
    std::unique_ptr<panels_on_disk> panels(new (std::nothrow) panels_on_disk);
    memory_use& memory = record_.whole.memory;
    if (allowed() < least() || !panels || !panels->begin(record_.whole.supernode_count, largest_, memory)) return nullptr;
    for (I level = 0; level < tree_.levels(); ++level) {
      const supernode_range<I> own = tree_.share(record_.rank(), level);
      for (I s = own.first; s <= own.last; ++s) panels->place(s, bytes_of(s));
    }
    const std::int64_t slots = (allowed() - for_others(run())) / std::max<std::int64_t>(largest_, 1);
    return panels->open(record_.folder, slots, memory) ? std::move(panels) : nullptr;
  }
  // How much of another process's run is in memory at a time, in numbers of L.
  position run() const {
    return longest_shared_ + std::min((allowed() - least()) / 4 / for_others(1), longest_run_ - longest_shared_);
  }

  // Of `wanted` threads, how many have room for their panels.
  int threads_to_factor(int wanted) const { return at_most(wanted, (most_held() - is_shared_) / 2); }
  int threads_to_solve(int wanted) const { return at_most(wanted, most_held()); }
  int panels_to_send(int threads) const { return at_most(std::numeric_limits<int>::max(), most_held() - 2 * threads); }

 private:
  static constexpr std::int64_t bytes = sizeof(T);

  std::int64_t bytes_of(I s) const {
    const position* const u_start = record_.whole.u_column_start.data();
    return bytes * (tree_.length(record_.value_start(), {s, s}) + (u_start != nullptr ? tree_.length(u_start, {s, s}) : 0));
  }
  std::int64_t allowed() const {
    const position numbers = record_.value_count(record_.rank()) + record_.u_value_count(record_.rank());
    return record_.memory > 0 ? record_.memory : std::max(least(), numbers * bytes / 4);
  }
  // Two runs, in L and in U, which is never longer.
  std::int64_t for_others(position run) const { return 2 * run * bytes * (is_unsymmetric(record_.whole.kind) ? 2 : 1); }
  static int at_most(int wanted, std::int64_t count) { return static_cast<int>(std::clamp<std::int64_t>(count, 1, wanted)); }
  std::int64_t most_held() const { return record_.on_disk->most_held(); }

  distributed_record<I>& record_;
  process_tree<I> tree_;
  bool is_shared_;
  std::int64_t largest_ = 0;  // of the process's own panels, in bytes
  position longest_shared_ = 0, longest_run_ = 0;
};

}  // namespace nuq::solver
