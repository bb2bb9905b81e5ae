#pragma once

#include "platform/core/solver/analysis/pattern_rows.hpp"

// Runs of consecutive rows that are so alike that they are treated as one. Each user has a rule of its own for two rows that
// follow each other; a row is never compared with others.
namespace nuq::solver {

// Both rows increase.
template <class I>
I common_columns(const pattern_rows<I>& a, I first, I second) {
  I count = 0;
  I p = a.start[first] - a.base, q = a.start[second] - a.base;
  const I p_end = p + a.length(first), q_end = q + a.length(second);
  while (p < p_end && q < q_end) {
    const I of_first = a.columns[p], of_second = a.columns[q];
    count += of_first == of_second;
    p += of_first <= of_second;
    q += of_second <= of_first;
  }
  return count;
}

// block_of[row] for each row; is_similar(row) tells whether a row joins the one before it. The answer is the number of blocks.
template <class I, class Rule>
I number_blocks(I rows, int threads, I* block_of, const Rule& is_similar) {
  if (rows < 1) return 0;
  run_team(threads, [&](int rank, int size) {
    const I end = static_cast<I>(static_cast<std::int64_t>(rows) * (rank + 1) / size);
    for (I row = static_cast<I>(static_cast<std::int64_t>(rows) * rank / size); row < end; ++row)
      block_of[row] = row == 0 || is_similar(row) ? 0 : 1;  // how much the number grows here
  });
  for (I row = 1; row < rows; ++row) block_of[row] += block_of[row - 1];
  return block_of[rows - 1] + 1;
}

// start[block] for each block, and the number of rows behind the last.
template <class I>
void find_first_rows(I rows, I blocks, const I* block_of, I* start) {
  for (I row = 0; row < rows; ++row)
    if (row == 0 || block_of[row] != block_of[row - 1]) start[block_of[row]] = row;
  start[blocks] = rows;
}

// The blocks that a block's rows reach, increasing, for write_lists.
template <class I>
class reached_blocks {
 public:
  reached_blocks(const pattern_rows<I>& a, I blocks, const I* block_of, const I* first_row, bool with_itself)
      : a_(a), block_of_(block_of), first_row_(first_row), with_itself_(with_itself) {
    seen_by_ = make_work<I>(blocks);
    reached_ = make_work<I>(blocks);
    if (*this) std::fill_n(seen_by_.get(), blocks, I{-1});
  }
  explicit operator bool() const { return seen_by_ && reached_; }

  template <class Take>
  void operator()(I block, const Take& take) {
    I count = 0;
    if (!with_itself_) seen_by_[block] = block;
    for (I row = first_row_[block]; row < first_row_[block + 1]; ++row)
      a_.for_each_in(row, [&](I column) {
        const I other = block_of_[column];
        if (seen_by_[other] != block) seen_by_[other] = block, reached_[count++] = other;
      });
    std::sort(reached_.get(), reached_.get() + count);
    std::for_each(reached_.get(), reached_.get() + count, take);
  }

 private:
  const pattern_rows<I>& a_;
  const I *block_of_, *first_row_;
  bool with_itself_;
  work_array<I> seen_by_, reached_;
};

}  // namespace nuq::solver
