/*
 * Moves blocks of vector rows between process 0 and the others with one scatter and one gather.
 * Every process works out the same counts and starts from the process tree, so no sizes are sent.
 * Packing and unpacking both walk a rank's runs level by level from the leaves, and this shared
 * order is what gives each number in a message its row. allocate() must have succeeded before
 * share_out() or gather(); keep_own() needs no message memory.
 */
#pragma once

#include "direct_solver/processes/panel_solve/tree_vectors.hpp"
#include "platform/core/processes/group.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// The way of right-hand sides from process 0 to the processes whose panels have the rows, and of the solutions back. In
// messages each process's rows stand column behind column.
template <class T, class I>
class row_exchange {
 public:
  row_exchange(const distributed::group& all, const process_tree<I>& tree, const I* first_column, const blocks& shape,
               const tree_vectors<T>& x)
      : all_(all), tree_(tree), first_column_(first_column), shape_(shape), x_(x), is_root_(all.rank() == 0) {}

  // For this process alone.
  [[nodiscard]] bool allocate() {
    const int size = all_.size();
    // The first half holds the counts, the second the starts. With 3 processes, 2 columns and 5, 4
    // and 3 rows, the counts are 0, 8 and 6, the starts 0, 0 and 8, and process 0 needs room for
    // 14 numbers.
    counts_ = make_work<std::int64_t>(2 * size);
    if (!counts_) return false;
    std::int64_t* const starts = counts_.get() + size;
    std::int64_t sum = 0;
    for (int rank = 0; rank < size; ++rank) {
      starts[rank] = sum;
      // Rows of process 0 never travel: they are already in place in its vectors.
      counts_[rank] = rank == 0 ? 0 : x_.count() * row_count(rank);
      sum += counts_[rank];
    }
    message_ = make_work<T>(std::max<std::int64_t>(is_root_ ? sum : counts_[all_.rank()], 1));
    return message_ != nullptr;
  }

  // Afterwards each process has its own rows, and zeros in all others that its panels touch.
  void share_out(int threads) const {
    if (all_.size() == 1) return;
    if (is_root_) {
      // This must come before clear_others(), which overwrites on process 0 the very rows that are
      // packed here.
      each_column(threads, [&](index_t j) {
        for (int rank = 1; rank < all_.size(); ++rank) {
          T* to = message_of(rank) + j * row_count(rank);
          each_run(rank, j, [&](T* values, position count) { to = std::copy_n(values, count, to); });
        }
      });
    }
    all_.scatter(message_.get(), counts_.get(), starts(), is_root_ ? nullptr : message_.get(), counts_[all_.rank()]);
    each_column(threads, [&](index_t j) {
      clear_others(j);
      if (is_root_) return;
      const T* from = message_.get() + j * row_count(all_.rank());
      each_run(all_.rank(), j, [&](T* values, position count) {
        std::copy_n(from, count, values);
        from += count;
      });
    });
  }

  // The same where every process has the whole vectors.
  void keep_own(int threads) const {
    if (all_.size() > 1) each_column(threads, [&](index_t j) { clear_others(j); });
  }

  // Process 0 gets everybody's rows.
  void gather(int threads) const {
    if (all_.size() == 1) return;
    if (!is_root_) {
      each_column(threads, [&](index_t j) {
        T* to = message_.get() + j * row_count(all_.rank());
        each_run(all_.rank(), j, [&](T* values, position count) { to = std::copy_n(values, count, to); });
      });
    }
    all_.gather(is_root_ ? nullptr : message_.get(), counts_[all_.rank()], message_.get(), counts_.get(), starts());
    if (!is_root_) return;
    each_column(threads, [&](index_t j) {
      for (int rank = 1; rank < all_.size(); ++rank) {
        const T* from = message_of(rank) + j * row_count(rank);
        each_run(rank, j, [&](T* values, position count) {
          std::copy_n(from, count, values);
          from += count;
        });
      }
    });
  }

 private:
  const std::int64_t* starts() const { return counts_.get() + all_.size(); }
  T* message_of(int rank) const { return message_.get() + starts()[rank]; }
  // Panels count from 1. The end of a run is asked for as the start of the panel after it, so
  // first_column_ needs one entry past the last panel.
  position first_row(I panel) const { return shape_.before(first_column_[panel - 1]); }
  position row_count(int rank) const {
    position sum = 0;
    for (I level = 0; level < tree_.levels(); ++level) {
      const supernode_range<I> run = tree_.share(static_cast<I>(rank), level);
      if (!run.empty()) sum += first_row(run.last + 1) - first_row(run.first);
    }
    return sum;
  }
  void clear_others(index_t column) const {
    for (int rank = 0; rank < all_.size(); ++rank) {
      if (rank == all_.rank()) continue;
      // Level 0 is left out for ranks whose leaves this process has no part in; their rows in the
      // separators are cleared all the same.
      each_run(
          rank, column, [&](T* values, position count) { std::fill_n(values, count, T(0)); }, touches_leaves_of(rank) ? 0 : 1);
    }
  }
  bool touches_leaves_of(int rank) const {
    const supernode_range<I> theirs = tree_.share(static_cast<I>(rank), 0);
    // Only the first panel is tested, which stands for the whole run.
    return !theirs.empty() && tree_.leaves_of(static_cast<I>(all_.rank())).has(theirs.first);
  }
  template <class Visit>
  void each_run(int rank, index_t column, Visit&& visit, I first_level = 0) const {
    for (I level = first_level; level < tree_.levels(); ++level) {
      const supernode_range<I> run = tree_.share(static_cast<I>(rank), level);
      if (run.empty()) continue;
      const columns_view<T>& x = x_.at_level(level);
      visit(x.values + column * x.ld + first_row(run.first), first_row(run.last + 1) - first_row(run.first));
    }
  }
  template <class Visit>
  void each_column(int threads, Visit&& visit) const {
    // Columns are dealt out in turn: of 5 columns, the first of 2 threads takes 0, 2 and 4. Each
    // visit writes only to its own column or that column's stretch of the message, so threads need
    // no locks.
    run_team(static_cast<int>(std::min<index_t>(threads, x_.count())), [&](int rank, int size) {
      for (index_t j = rank; j < x_.count(); j += size) visit(j);
    });
  }

  // The group, tree, first columns and shape are not copied and must outlive this object.
  const distributed::group& all_;
  const process_tree<I>& tree_;
  const I* first_column_;
  const blocks& shape_;
  tree_vectors<T> x_;
  bool is_root_;
  work_array<std::int64_t> counts_;
  work_array<T> message_;
};

}  // namespace nuq::solver
