// Stores a matrix in dense blocks of different sizes: rows are cut where their pattern changes much, columns in the same
// places.

#include "direct_solver/analysis/similar_rows.hpp"
#include "direct_solver/exports/analysis/structure.hpp"

namespace nuq::solver {
namespace {

// A row is similar to the one before it when it has neither many more nor many fewer columns, and few of the earlier ones are
// gone.
template <class I>
struct change_rule {
  const pattern_rows<I>& pattern;  // rows increase
  // The share of columns that may differ, from 0 up: 80 percent similarity gives about 0.2.
  double tolerance;

  // Needs row >= 1. With a tolerance of 0.2 and 10 columns in the row before, a row of 9 passes
  // the length test at 0.1. If it has 9 columns in common, 0.1 are gone and it is similar; with
  // only 7 in common, 0.3 are gone and it isn't.
  bool operator()(I row) const {
    const double length = pattern.length(row), length_before = pattern.length(row - 1);
    // Keeps length_before out of the divisions when it is zero. An empty row is thus never
    // similar, not even to another empty one.
    if (length == 0 || length_before == 0) return false;
    // The lengths alone settle many cases, which saves counting the common columns.
    if (std::abs(length - length_before) / length_before > tolerance) return false;
    const double kept = common_columns(pattern, row - 1, row);
    return (length_before - kept) / length_before <= tolerance;
  }
};

// Arrays that the caller passed in, or new ones that it gets when all has gone well.
template <class T>
class result_array {
 public:
  explicit result_array(T** place) : place_(place) {}
  // An array from the caller is returned whatever the count, so it must be large enough already.
  // Otherwise the first call allocates, later ones return the same array, and null means no
  // memory.
  T* provide(std::int64_t count) {
    if (*place_ != nullptr) return *place_;
    if (!own_) own_ = make_work<T>(count);
    return own_.get();
  }
  // Until this call a new array belongs to own_, which frees it if the conversion stops early, and
  // the caller's pointer stays null.
  void hand_over() {
    if (own_) *place_ = own_.release();
  }

 private:
  T** place_;
  work_array<T> own_;
};

// The steps must run in the order is_valid, cut_rows, find_blocks, copy_values, count_from_one, as
// each reads what the earlier ones have set. Rows, columns and blocks count from 0 until the last
// step; only the input arrays count from 1.
template <class I, class S>
class block_conversion {
 public:
  block_conversion(I n, const S* values, const I* start, const I* columns, I scalars, int threads)
      : input_{n, start, columns, 1}, values_(values), scalars_(scalars), threads_(threads) {}

  // The rules of the input: columns increase in each row and exist.
  bool is_valid() const {
    if (input_.count < 1 || input_.start[0] != 1) return false;
    // Row lengths are checked before any column is read, so that the check below walks only
    // forward ranges.
    for (I row = 0; row < input_.count; ++row)
      if (input_.length(row) < 0) return false;
    // Several threads may clear the flag. They only ever store false, and it is read after the
    // loop, so relaxed order is enough.
    std::atomic<bool> valid{true};
    const auto check = [&] {
      return always_ready{[&](I row) {
        // Columns arrive counted from 0, so -1 lets column 0 pass but stops a stored 0. For n = 4
        // a stored row 1, 3, 3 arrives as 0, 2, 2 and fails at the repeated column; a stored 5
        // arrives as 4 and fails as too large.
        I before = -1;
        input_.for_each_in(row, [&](I column) {
          if (column <= before || column >= input_.count) valid.store(false, std::memory_order_relaxed);
          before = column;
        });
      }};
    };
    return for_each_row(input_.count, threads_, check) && valid;
  }

  // Rows are compared in the pattern of the matrix plus its transpose.
  bool cut_rows(double tolerance, result_array<I>& block_start) {
    // In 64 bits, so that n + 1 can't overflow a 32-bit I.
    const std::int64_t n = input_.count;
    const auto transposed_start = make_work<I>(n + 1), transposed_rows = make_work<I>(input_.entries());
    const auto start = make_work<I>(n + 1);
    work_array<I> columns;
    block_of_ = make_work<I>(n);
    if (!transposed_start || !transposed_rows || !start || !block_of_ ||
        !transpose(input_, threads_, transposed_start.get(), transposed_rows.get())) {
      return false;
    }
    const pattern_rows<I> transposed{input_.count, transposed_start.get(), transposed_rows.get()};
    const auto union_row = [&] {
      return always_ready{[&](I row, const auto& take) { for_each_in_either(input_, transposed, row, take); }};
    };
    // The size of the union isn't known beforehand, so its columns are allocated when write_lists
    // gives the total; null reports that there is no memory.
    const auto reserve = [&](I total) { return (columns = make_work<I>(total)).get(); };
    if (!write_lists(input_.count, threads_, start.get(), union_row, reserve)) return false;
    const pattern_rows<I> both{input_.count, start.get(), columns.get()};
    blocks_ = number_blocks(input_.count, threads_, block_of_.get(), change_rule<I>{both, tolerance});
    // One element more than there are blocks, so that the end of the last block can be read like
    // the start of a next one.
    first_row_ = block_start.provide(blocks_ + std::int64_t{1});
    if (first_row_ == nullptr) return false;
    find_first_rows(input_.count, blocks_, block_of_.get(), first_row_);
    return true;
  }

  bool find_blocks(result_array<I>& row_start, result_array<I>& block_columns) {
    start_ = row_start.provide(blocks_ + std::int64_t{1});
    // The matrix itself is walked here, not the union with its transpose, which served only to cut
    // the rows.
    const auto reached = [&] { return reached_blocks<I>(input_, blocks_, block_of_.get(), first_row_, true); };
    const auto reserve = [&](I total) { return columns_ = block_columns.provide(total); };
    return start_ != nullptr && write_lists(blocks_, threads_, start_, reached, reserve);
  }

  // Sizes come first, as running sums over the block rows: a block row of 2 rows with blocks 2 and
  // 3 columns wide takes (2 + 3) * 2 = 10 values. These are values, not numbers, so a complex one
  // counts once.
  bool copy_values(result_array<S>& values) {
    const auto value_start = make_work<std::int64_t>(blocks_ + std::int64_t{1});
    if (!value_start) return false;
    value_start[0] = 0;
    for (I block = 0; block < blocks_; ++block) {
      std::int64_t width = 0;
      for (I k = start_[block]; k < start_[block + 1]; ++k) width += size(columns_[k]);
      value_start[block + 1] = value_start[block] + width * size(block);
    }
    // The caller gets the count as an I, so a total that doesn't fit ends the conversion before
    // any values are allocated.
    if (value_start[blocks_] > std::numeric_limits<I>::max()) return false;
    value_count_ = static_cast<I>(value_start[blocks_]);
    S* to = values.provide(value_count_ * static_cast<std::int64_t>(scalars_));
    return to != nullptr && for_each_row(blocks_, threads_, [&] { return block_row(*this, value_start.get(), to); });
  }

  // Comes last, because the other steps use the arrays as indices from 0. The columns go first,
  // while start_[blocks_] is still their count. First rows 0, 2, 5 become 1, 3, 6, which leaves
  // the differences that size takes unchanged.
  void count_from_one() {
    for (I k = 0; k < start_[blocks_]; ++k) ++columns_[k];
    for (I block = 0; block <= blocks_; ++block) ++start_[block], ++first_row_[block];
  }

  I blocks() const { return blocks_; }
  I value_count() const { return value_count_; }
  I largest() const {
    I most = 1;
    for (I block = 0; block < blocks_; ++block) most = std::max(most, size(block));
    return most;
  }

 private:
  I size(I block) const { return first_row_[block + 1] - first_row_[block]; }

  // Blocks of a block row follow each other; each is stored by columns, and what isn't in the matrix is zero.
  class block_row {
   public:
    block_row(const block_conversion& work, const std::int64_t* value_start, S* to)
        : work_(work), value_start_(value_start), to_(to), place_(make_work<std::int64_t>(work.blocks_)) {}
    // False when the scratch array couldn't be allocated; the worker mustn't be called then.
    explicit operator bool() const { return place_ != nullptr; }

    void operator()(I block) {
      const std::int64_t height = work_.size(block), scalars = work_.scalars_;
      std::int64_t next = value_start_[block];
      // Only the block columns of this block row get a place. Others may hold one from an earlier
      // row, but they aren't read, since start_ and columns_ were built from the same entries that
      // are copied below.
      for (I k = work_.start_[block]; k < work_.start_[block + 1]; ++k) {
        place_[work_.columns_[k]] = next;
        next += height * work_.size(work_.columns_[k]);
      }
      // Must precede the copying, as the blocks also cover positions that have no entry in the
      // matrix.
      std::fill(to_ + value_start_[block] * scalars, to_ + next * scalars, S{0});
      const I* first_row = work_.first_row_;
      for (I row = first_row[block]; row < first_row[block + 1]; ++row) {
        for (I e = work_.input_.start[row] - 1; e < work_.input_.start[row + 1] - 1; ++e) {
          const I column = work_.input_.column(e), other = work_.block_of_[column];
          // For a block of height 2 whose first row is 2, first column 4 and place 10, the entry
          // in row 3 and column 5 goes to 10 + (5 - 4) * 2 + 3 - 2 = 13.
          const std::int64_t entry = place_[other] + (column - first_row[other]) * height + row - first_row[block];
          std::copy_n(work_.values_ + e * scalars, scalars, to_ + entry * scalars);
        }
      }
    }

   private:
    const block_conversion& work_;
    const std::int64_t* value_start_;
    S* to_;
    work_array<std::int64_t> place_;  // where the values of each block column begin in this block row
  };

  pattern_rows<I> input_;
  const S* values_;
  I scalars_;
  int threads_;
  I blocks_ = 0, value_count_ = 0;
  work_array<I> block_of_;
  // Not owned: they point into the caller's arrays or those of the result_array objects, which
  // must outlive the use of this class.
  I *first_row_ = nullptr, *start_ = nullptr, *columns_ = nullptr;
};

template <class I, class S>
void convert_to_blocks(I n, const S* a, const I* start, const I* columns, I* blocks, S** values, I** row_start,
                       I** block_columns, I** block_start, I* largest, I percent, I* value_count, I scalars, I threads) {
  *blocks = 0;
  // start[n] exists only for a matrix with rows, so it isn't read for n below 1; is_valid refuses
  // such a matrix afterwards.
  block_conversion<I, S> work(n, a, start, columns, scalars, threads_for(threads, n < 1 ? 0 : start[n]));
  result_array<S> new_values(values);
  result_array<I> new_row_start(row_start), new_columns(block_columns), new_start(block_start);
  // 100 percent leaves a tolerance of 0: a row then joins only if it has exactly the columns of
  // the row before.
  const S similarity = static_cast<S>(percent) / 100;
  // The chain stops at the first step that fails, with blocks still 0 and none of the new arrays
  // handed over.
  if (scalars < 1 || !work.is_valid() || !work.cut_rows(S{1} - similarity, new_start) ||
      !work.find_blocks(new_row_start, new_columns) || !work.copy_values(new_values)) {
    return;
  }
  work.count_from_one();
  *blocks = work.blocks();
  *largest = work.largest();
  *value_count = work.value_count();
  // Nothing can fail from here on, so the caller gets either all the new arrays or none.
  new_values.hand_over();
  new_row_start.hand_over();
  new_columns.hand_over();
  new_start.hand_over();
}

}  // namespace
}  // namespace nuq::solver

// The header undefines its macro of this name, so it can be defined anew. build is empty for
// double and sp_ for float, while prefix also picks the thread query of the matching integer
// width.
#define NUQ_VARIABLE_BLOCKS(prefix, build, I, S)                                                                            \
  extern "C" void prefix##build##convert_to_vbsr(const I* n, const S* a, const I* start, const I* columns, I* blocks,       \
                                                 S** values, I** row_start, I** block_columns, I** block_start, I* largest, \
                                                 I percent, I* value_count, I scalars) {                                    \
    I threads;                                                                                                              \
    prefix##pds_get_num_threads(&threads);                                                                                  \
    nuq::solver::convert_to_blocks(*n, a, start, columns, blocks, values, row_start, block_columns, block_start, largest,   \
                                   percent, value_count, scalars, threads);                                                 \
  }
NUQ_VARIABLE_BLOCKS(nuq_pds_, , std::int64_t, double)
NUQ_VARIABLE_BLOCKS(nuq_pds_, sp_, std::int64_t, float)
NUQ_VARIABLE_BLOCKS(nuq_pds_lp64_, , std::int32_t, double)
NUQ_VARIABLE_BLOCKS(nuq_pds_lp64_, sp_, std::int32_t, float)
