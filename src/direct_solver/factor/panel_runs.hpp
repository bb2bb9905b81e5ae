#pragma once

#include "direct_solver/factor/call.hpp"

namespace nuq::solver {

// In which order threads take panels. Neighbouring panels need each other, so threads that took one each would wait all the
// time: first come runs of panels that one thread takes together, whole subtrees that need nothing else. Those above are taken
// one by one, and by then have their sources ready.
template <class I>
class panel_runs {
 public:
  struct run {
    I first, last;
  };

  // False: no memory, or nobody knows the tree.
  template <class T>
  [[nodiscard]] bool find(const factor_call<T, I>& call, int threads) {
    if (call.parents == nullptr) return false;
    panels_ = call.all.count;
    runs_ = make_work<run>(panels_);
    below_ = make_work<subtree>(panels_);
    if (!runs_ || !below_) return false;
    const double all = add_work(call);
    shared_ = all / (2 * threads);
    alone_ = all / threads * 1.2;
    alone_count_ = panels_;
    for (I s = panels_; s > 0;) {
      const run next{is_taken_whole(s) ? below_[s - 1].first : s, s};
      runs_[next.first < s ? subtrees_++ : --alone_count_] = next;
      s = next.first - 1;
    }
    return true;
  }

  std::int64_t count() const { return subtrees_ + panels_ - alone_count_; }
  run operator[](std::int64_t k) const { return runs_[k < subtrees_ ? k : alone_count_ + k - subtrees_]; }

 private:
  struct subtree {
    double work;
    double longest_way;  // the most that panels take of it which need each other
    I first;             // panel
    I count;
  };

  // Children come before their parents.
  template <class T>
  double add_work(const factor_call<T, I>& call) {
    double all = 0;
    for (I s = 1; s <= panels_; ++s) below_[s - 1] = {0, 0, s, 1};
    for (I s = 1; s <= panels_; ++s) {
      subtree& own = below_[s - 1];
      if (call.stays == nullptr || call.stays[s - 1] == 0) {
        const double rows = static_cast<double>(call.all.rows_of(s));
        const double work = 100 + rows * rows * static_cast<double>(call.all.first_column[s] - call.all.first_column[s - 1]);
        own.work += work;
        own.longest_way += work;
        all += work;
      }
      if (call.parents[s - 1] == 0) continue;
      subtree& above = below_[call.parents[s - 1] - 1];
      above.work += own.work;
      above.longest_way = std::max(above.longest_way, own.longest_way);
      above.first = std::min(above.first, own.first);
      above.count += own.count;
    }
    return all;
  }

  // A chain is one thread's work however long it is, unless the others would wait for that.
  bool is_taken_whole(I s) const {
    const subtree& all = below_[s - 1];
    if (all.first + all.count - 1 != s) return false;
    return all.work <= shared_ || (all.work <= alone_ && all.longest_way > 0.9 * all.work);
  }

  I panels_ = 0;
  std::int64_t subtrees_ = 0, alone_count_ = 0;  // runs at the beginning, and where those of one panel begin at the end
  double shared_ = 0, alone_ = 0;
  work_array<run> runs_;
  work_array<subtree> below_;
};

}  // namespace nuq::solver
