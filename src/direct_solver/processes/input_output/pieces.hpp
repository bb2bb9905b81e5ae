#pragma once

#include <algorithm>
#include <numeric>

#include "blas/common_range.hpp"
#include "blas/split.hpp"
#include "platform/core/processes/agreement.hpp"
#include "platform/core/solver/records.hpp"
#include "threading/work_array.hpp"

// Rows and values that the processes hold in pieces. Rows count from 0 here, in blocks where the matrix has blocks.
namespace nuq::distributed {

constexpr bool holds_complex(std::int64_t matrix_type) {
  return matrix_type == 3 ||
         (matrix_type > -5 && matrix_type < 14 && solver::is_complex_kind(solver::matrix_kind(matrix_type)));
}

// Calls run(T{}) with the type of the values.
template <class R, class Run>
auto with_element(std::int64_t matrix_type, const Run& run) {
  return holds_complex(matrix_type) ? run(std::complex<R>{}) : run(R{});
}

// What the caller's parameters say about a process's piece.
struct piece_parameters {
  std::int64_t base, block_size;
  range rows;

  template <class I>
  explicit piece_parameters(const I* words)
      : base(words[solver::parameter::zero_based] == 1 ? 0 : 1),
        block_size(std::max<std::int64_t>(words[solver::parameter::row_similarity], 1)),
        rows{words[first_row] - std::int64_t{1},
             std::max<std::int64_t>(std::int64_t{words[last_row]} - words[first_row] + 1, 0)} {}
  bool fit(std::int64_t n) const { return rows.length == 0 || (rows.start >= 0 && rows.end() <= n); }

  enum : int { first_row = 40, last_row = 41 };
};

// How many elements each process sends or gets, and where they lie.
class portions {
 public:
  explicit portions(int processes) : words_(make_work<std::int64_t>(2 * std::int64_t{processes})), size_(processes) {}
  explicit operator bool() const { return words_ != nullptr; }

  std::int64_t* counts() const { return words_.get(); }
  std::int64_t* starts() const { return words_.get() + size_; }
  void set(int process, std::int64_t start, std::int64_t count) const {
    starts()[process] = start;
    counts()[process] = count;
  }
  void put_one_behind_the_other() const { std::exclusive_scan(counts(), counts() + size_, starts(), std::int64_t{0}); }
  void multiply(std::int64_t factor) const {
    for (std::int64_t i = 0; i < 2 * std::int64_t{size_}; ++i) words_[i] *= factor;
  }
  std::int64_t total() const { return std::accumulate(counts(), counts() + size_, std::int64_t{0}); }

 private:
  work_array<std::int64_t> words_;
  int size_;
};

// Each process gets its `count` elements of an array that process 0 has, in the order of ranks. False: one had no memory.
template <class T>
bool share_out(const group& processes, const T* whole, std::int64_t count, work_array<T>& own) {
  const portions shares(processes.size());
  own = make_work<T>(count);
  if (!all_have(processes, shares && own)) return false;
  processes.gather_everywhere(&count, 1, shares.counts());
  shares.put_one_behind_the_other();
  processes.scatter(whole, shares.counts(), shares.starts(), own.get(), count);
  return true;
}

// Which rows each process holds.
class row_holders {
 public:
  explicit row_holders(int processes)
      : rows_(make_work<std::int64_t>(2 * std::int64_t{processes})), in_order_(make_work<int>(processes)), size_(processes) {}
  explicit operator bool() const { return rows_ != nullptr && in_order_ != nullptr; }

  void ask(const group& processes, range own) {
    const std::int64_t words[2] = {own.start, own.length};
    processes.gather_everywhere(words, 2, rows_.get());
    sort();
  }
  template <class RowsOf>
  void set(const RowsOf& rows_of) {
    for (int p = 0; p < size_; ++p) {
      const range rows = rows_of(p);
      rows_[2 * p] = rows.start;
      rows_[2 * p + 1] = rows.length;
    }
    sort();
  }

  range of(int process) const { return {rows_[2 * process], rows_[2 * process + 1]}; }
  // The processes that have rows, by the first of these; then the other processes.
  const int* begin() const { return in_order_.get(); }
  const int* end() const { return in_order_.get() + size_; }

  bool overlap() const {
    std::int64_t reached = 0;
    for (const int p : *this) {
      const range rows = of(p);
      if (rows.length == 0) break;
      if (rows.start < reached) return true;
      reached = rows.end();
    }
    return false;
  }

 private:
  void sort() {
    std::iota(in_order_.get(), in_order_.get() + size_, 0);
    const auto key = [&](int p) { return std::tuple(of(p).length == 0, of(p).start, p); };
    std::sort(in_order_.get(), in_order_.get() + size_, [&](int p, int q) { return key(p) < key(q); });
  }

  work_array<std::int64_t> rows_;  // first row and number of rows
  work_array<int> in_order_;
  int size_;
};

}  // namespace nuq::distributed
