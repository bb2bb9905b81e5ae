#pragma once

#include <nuq/service.h>

#include "blas/integers.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "threading/team.hpp"

// How a batch of independent problems is shared out. The problems come in groups of equal shape and all stand in one row,
// group after group. Each is divided into units, as many as suit the plan: the problem itself, its rows, its right-hand sides
// or the pieces it is cut into. A thread takes stretches of the units' common numbering, whichever problems they belong to.
namespace nuq::batch {

// The units of all problems. A batch has `count` groups; batch[g] holds what the problems of a group have in common, their
// number `problems` among it, and units(batch[g]) is the number of units in each.
template <class Batch, class Units>
class numbering {
 public:
  numbering(const Batch& batch, const Units& units) : batch_(batch), units_(units) {
    for (index_t g = 0; g < batch.count; ++g) {
      const auto group = batch[g];
      total_ += group.problems * units(group);
      longest_ = std::max(longest_, units(group));
    }
  }

  // Long against a kernel's blocks, and holding the longest problem whole, so that none is cut twice.
  index_t long_chunk() const { return 144 * std::max<index_t>(quotient_up(longest_, 144), 1); }
  index_t chunks(index_t length) const { return quotient_up(total_, length); }

  // Calls body(group, problem, part) for every problem or part of one; `part` counts units from the problem's first. The
  // threads take chunks of one length in turn.
  template <class Body>
  void share_chunks(int threads, index_t length, const Body& body) const {
    const index_t count = chunks(length);
    run_team(static_cast<int>(std::min<index_t>(threads, count)), [&](int rank, int size) {
      walk way(*this);
      for (index_t i = rank; i < count; i += size) way.visit(clipped(i * length, length, total_), body);
    });
  }

 private:
  // One thread's way along the units. It only goes forward, so that the next problem is found without a search, and keeps what
  // it knows of a group: small problems take less time than finding out again.
  class walk {
   public:
    explicit walk(const numbering& all) : all_(all) {}

    template <class Body>
    void visit(range stretch, const Body& body) {
      for (index_t unit = stretch.start; unit < stretch.end();) {
        while (unit >= group_end_) enter_next_group();
        const index_t end = std::min(stretch.end(), group_end_);
        index_t problem = (unit - group_start_) / units_, first = (unit - group_start_) % units_;
        for (; unit < end; ++problem, first = 0) {
          const range part{first, std::min(units_ - first, end - unit)};
          body(group_, first_problem_ + problem, part);
          unit += part.length;
        }
      }
    }

   private:
    void enter_next_group() {
      first_problem_ += group_.problems;
      group_start_ = group_end_;
      group_ = all_.batch_[next_group_++];
      units_ = all_.units_(group_);
      group_end_ += group_.problems * units_;
    }

    const numbering& all_;
    std::decay_t<decltype(std::declval<Batch>()[0])> group_{};
    index_t next_group_ = 0, units_ = 0;
    index_t first_problem_ = 0, group_start_ = 0, group_end_ = 0;
  };

  const Batch& batch_;
  const Units units_;
  index_t total_ = 0, longest_ = 0;
};

// Calls body(group, problem) for whole problems: equal blocks of a single group, otherwise one at a time, since the groups'
// costs differ.
template <class Batch, class Body>
void share_problems(const Batch& batch, int threads, const Body& body) {
  const index_t together = batch.count == 1 ? quotient_up(batch[0].problems, threads) : 1;
  const numbering problems(batch, [](const auto&) { return index_t{1}; });
  problems.share_chunks(threads, std::max<index_t>(together, 1),
                        [&](const auto& group, index_t problem, range) { body(group, problem); });
}

template <class Batch>
bool is_single_problem(const Batch& batch) {
  return batch.count == 1 && batch[0].problems == 1;
}

}  // namespace nuq::batch
