#pragma once

#include "platform/core/solver/analysis/pattern_rows.hpp"

namespace nuq::solver {

// Counts the nonzeros of the factor without forming it. Row j of L has a node t for each walk up the elimination tree that
// starts at an entry of the matrix's row j and passes t before it reaches j.
template <class I>
struct factor_counts {
  pattern_rows<I> pattern;               // both triangles, in the old numbering
  const I *node_at, *place_of, *parent;  // count from the pattern's base
  I* row_counts = nullptr;               // without the diagonal; null: not wanted
  int part = 0, parts = 1;               // several processes count a hundred rows in turn each; the first adds the diagonal

  // Each thread counts columns in a slice of its own; together they stay small.
  int slices(std::int64_t threads) const {
    while (threads > 1 && static_cast<double>(pattern.count) * static_cast<double>(threads) > 64e6) threads /= 2;
    const double bytes = 200.0 * static_cast<double>(pattern.count);
    return paying_threads(static_cast<int>(std::clamp<std::int64_t>(threads, 1, 16)), 0, bytes);
  }

  // `slice_counts` has room for all slices. Adds the counts to column_counts, the diagonal included. False: no memory for one
  // of the threads, and the counts aren't complete.
  bool run(int threads, I* slice_counts, I* column_counts, std::int64_t* total) const {
    const std::int64_t n = pattern.count;
    std::atomic<std::int64_t> sum{part == 0 ? n : 0};
    std::atomic<int> taken{0};
    std::fill_n(slice_counts, n * threads, I{0});
    const bool complete = for_each_row(pattern.count, threads, [&] {
      return row_walk{*this, slice_counts + taken.fetch_add(1, std::memory_order_relaxed) * n, sum};
    });
    for (int slice = 0; slice < threads; ++slice)
      for (std::int64_t t = 0; t < n; ++t) column_counts[t] += slice_counts[slice * n + t];
    for (std::int64_t t = 0; part == 0 && t < n; ++t) ++column_counts[t];
    *total = sum;
    return complete;
  }

 private:
  class row_walk {
   public:
    row_walk(const factor_counts& work, I* in_columns, std::atomic<std::int64_t>& sum)
        : work_(work), in_columns_(in_columns), sum_(sum), reached_in_(make_work<I>(work.pattern.count, 64)) {
      if (reached_in_) std::fill_n(reached_in_.get(), work.pattern.count, I{-1});
    }
    ~row_walk() { sum_.fetch_add(own_, std::memory_order_relaxed); }
    row_walk(const row_walk&) = delete;
    row_walk& operator=(const row_walk&) = delete;
    explicit operator bool() const { return reached_in_ != nullptr; }

    void operator()(I j) {
      const I base = work_.pattern.base;
      I found = 0;
      if (j / 100 % work_.parts != work_.part) return;
      work_.pattern.for_each_in(work_.node_at[j] - base, [&](I column) {
        for (I t = work_.place_of[column] - base; t < j && reached_in_[t] != j; t = work_.parent[t] - base) {
          reached_in_[t] = j;
          ++in_columns_[t];
          ++found;
        }
      });
      if (work_.row_counts != nullptr) work_.row_counts[j] = found;
      own_ += found;
    }

   private:
    const factor_counts& work_;
    I* in_columns_;
    std::atomic<std::int64_t>& sum_;
    std::int64_t own_ = 0;
    work_array<I> reached_in_;  // the last row whose walk passed each node
  };
};

}  // namespace nuq::solver
