#pragma once

#include <nuq/service.h>

#include <atomic>

#include "sparse_handle/storage/lines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq {

// Rows of a product in pieces of equal work: a row costs what the lines cost that its entries lead to. One thread asks only if
// it makes rows of unknown length.
class rows_by_cost {
 public:
  // cost(line) of the right factor. `element_bytes`: what one product reads and writes. `row_cost` comes to each row, also to
  // those without entries.
  template <class T, class I, class Cost>
  rows_by_cost(const line_view<T, I>& left, double element_bytes, const Cost& cost, index_t row_cost = 1, bool always = false)
      : rows_(left.lines) {
    const int most = nuq_serv_get_max_threads();
    if (most < 2 && !always) return;
    sums_ = make_work<index_t>(left.lines + 1);
    is_ready_ = sums_ != nullptr;
    if (!is_ready_) return;
    const int counting = paying_threads(most, 0, 8.0 * static_cast<double>(left.entries()));
    run_team(counting, [&](int rank, int size) {
      const range part = left.part(size, rank);
      for (index_t row = part.start; row < part.end(); ++row) {
        index_t sum = row_cost;
        for (index_t p = left.first(row); p < left.last(row); ++p)
          sum += cost(static_cast<index_t>(left.indices[p]) - left.base);
        sums_[row + 1] = sum;
      }
    });
    sums_[0] = 0;
    for (index_t row = 0; row < rows_; ++row) sums_[row + 1] += sums_[row];
    const double bytes = element_bytes * static_cast<double>(sums_[rows_]);
    threads_ = paying_threads(most, 0, bytes);
    // One thread learns the lengths while it makes the rows. In small products two threads, which count first, take longer.
    constexpr double small = 200e3;
    if (always && threads_ == 2 && nuq_core_least_share > 0 && time_for(bytes) < small) threads_ = 1;
  }
  explicit operator bool() const { return is_ready_; }
  int threads() const { return threads_; }
  index_t of(index_t row) const { return of(row, row + 1); }
  index_t of(index_t first, index_t last) const { return sums_ ? sums_[last] - sums_[first] : last - first; }

  // begin(rank) readies a thread's scratch and answers the function that takes its rows, from `first` up to `last`. They
  // ascend, which starts rely on, and kernels that never look again at what lies before a row.
  template <class Begin>
  void run(const Begin& begin) const {
    if (threads_ < 2) {
      if (rows_ > 0) begin(0)(index_t{0}, rows_);
      return;
    }
    const index_t pieces = index_t{16} * threads_;
    std::atomic<index_t> next = 0;
    run_team(threads_, [&](int rank, int) {
      const auto take = begin(rank);
      for (index_t piece; (piece = next.fetch_add(1, std::memory_order_relaxed)) < pieces;) {
        const range rows = split::rows_by_entries(sums_.get(), rows_, pieces, piece);
        if (rows.length > 0) take(rows.start, rows.end());
      }
    });
  }

 private:
  index_t rows_;
  int threads_ = 1;
  bool is_ready_ = true;
  work_array<index_t> sums_;
};

// Elements for each thread, all of one value.
template <class X>
class thread_scratch {
 public:
  thread_scratch(int threads, index_t length, X initial = {})
      : length_(length), initial_(initial), data_(make_work<X>(threads * length)) {}
  explicit operator bool() const { return data_ != nullptr; }
  X* fresh(int rank) const {
    std::fill_n(of(rank), length_, initial_);
    return of(rank);
  }
  X* of(int rank) const { return data_.get() + rank * length_; }

 private:
  index_t length_;
  X initial_;
  work_array<X> data_;
};

// Each product finds its place in the result by its column: a line of memory, besides what it reads of the factors.
template <class T, class I>
double bytes_of_product(I block_size) {
  constexpr std::size_t memory_line = 64;
  return static_cast<double>(memory_line + sizeof(I) + 2 * sizeof(T) * block_size);
}

template <class T, class I>
auto length_in(const line_view<T, I>& matrix) {
  return [&](index_t line) { return matrix.last(line) - matrix.first(line); };
}

}  // namespace nuq
