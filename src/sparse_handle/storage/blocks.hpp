#pragma once

#include <nuq/service.h>

#include <atomic>

#include "blas/round_up.hpp"
#include "sparse_handle/make_handle.hpp"
#include "sparse_handle/storage/rising.hpp"
#include "sparse_handle/storage/sort_line.hpp"
#include "sparse_handle/storage/transpose.hpp"

// Storage in blocks of another size. Single entries are blocks of order 1: rows of entries become rows of blocks by merging,
// and rows of entries again by splitting.
namespace nuq {

// The values of a row of blocks, one slot of `stride` elements each.
template <class T>
struct block_values {
  index_t order, stride;
  bool by_columns;  // the layout of the elements in a block
  T* values;        // null for a pattern

  T& at(index_t block, index_t row, index_t column) const {
    return values[block * stride + (by_columns ? column * order + row : row * order + column)];
  }
};
template <class T, class I>
block_values<const T> block_values_of(const storage_record<T, I>& record) {
  return {record.block_size, record.block_elements(), record.block_layout != 0, record.values.get()};
}

// What becomes of a place that has several entries.
enum class repeated { last_counts, added };

// And of blocks in columns that the matrix doesn't have.
enum class outside { refused, left_out };

// Squares of factor * factor blocks become one block each; where such a square has no block, there are zeros. Both steps need a
// marker for each thread and new column, and answer NUQ_SPARSE_INVALID for an index outside the matrix where that is refused.
template <class T, class I>
class block_merger {
 public:
  // `lines` tells where the blocks stand, `from` has their values. Sizes are rounded up to whole new blocks.
  block_merger(const line_view<T, I>& lines, const block_values<const T>& from, index_t factor,
               outside others = outside::refused)
      : lines_(lines),
        from_(from),
        factor_{factor},
        others_(others),
        rows_(quotient_up(lines.lines, factor)),
        columns_(quotient_up(lines.width, factor)),
        threads_(threads_for_entries<T, I>(nuq_serv_get_max_threads(), 2 * lines.entries(), from.stride)) {}

  index_t rows() const { return rows_; }
  index_t columns() const { return columns_; }
  work_array<I> make_markers() const { return make_work<I>(std::max(threads_, 1) * columns_); }

  // Each new row's number of blocks, at counts[row].
  int count(I* markers, I* counts) const {
    return for_each_row(markers, [&](index_t row, I* seen, auto&) {
      const I mark = static_cast<I>(row + 1);
      I count = 0;
      const bool valid = for_each_block(
          row, [&](index_t, index_t column, index_t) { count += std::exchange(seen[factor_.quotient(column)], mark) != mark; });
      counts[row] = count;
      return valid;
    });
  }

  // New rows with sorted columns, from starts that the counts have made.
  int fill(I* markers, const I* starts, I* columns, const block_values<T>& to, repeated rule) const {
    return for_each_row(markers, [&](index_t row, I* place_behind, line_sorter<T, I>& sorter) {
      // Places grow from row to row: what a marker tells of an earlier row isn't behind this row's first place.
      const index_t first = starts[row] - lines_.base;
      if (fill_in_order(row, first, columns, to)) return true;
      // Columns are sorted before there are values: large blocks take long to move.
      index_t last = first;
      const bool valid = for_each_block(row, [&](index_t, index_t column, index_t) {
        const index_t new_column = factor_.quotient(column);
        if (place_behind[new_column] > first) return;
        columns[last] = static_cast<I>(new_column) + lines_.base;
        place_behind[new_column] = static_cast<I>(++last);
      });
      sorter.sort(columns + first, nullptr, last - first);
      if (!to.values) return valid;
      for (index_t p = first; p < last; ++p) {
        std::fill_n(&to.at(p, 0, 0), to.order * to.order, T{});
        place_behind[columns[p] - lines_.base] = static_cast<I>(p + 1);
      }
      for_each_block(row, [&](index_t line, index_t column, index_t block) {
        const index_t new_column = factor_.quotient(column);
        put(block, to, place_behind[new_column] - 1, line - row * factor_.value, column - new_column * factor_.value, rule);
      });
      return valid;
    });
  }

 private:
  // Division by a number that only a call knows takes longer than all else that happens to an entry.
  struct divisor {
    index_t value;
    std::uint64_t reciprocal = ~std::uint64_t{0} / static_cast<std::uint64_t>(value) + 1;  // 2^64 / value, rounded up

    index_t quotient(index_t number) const {
      if (value == 1) return number;
      return static_cast<index_t>(static_cast<unsigned __int128>(reciprocal) * static_cast<std::uint64_t>(number) >> 64);
    }
  };

  // f(row, the thread's markers, its sorter) for all new rows, in rising order for each thread.
  template <class F>
  int for_each_row(I* markers, const F& f) const {
    std::atomic<bool> valid = true;
    run_team(threads_, [&](int rank, int size) {
      I* const own = markers + rank * columns_;
      std::fill_n(own, columns_, I{});
      line_sorter<T, I> sorter;
      const range part = lines_.part(size, rank);
      const auto row_from = [&](index_t line) { return quotient_up(line, factor_.value); };
      for (index_t row = row_from(part.start); row < row_from(part.end()); ++row)
        if (!f(row, own, sorter)) valid = false;
    });
    return valid ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INVALID;
  }

  // f(line, column, block) for the blocks that a new row takes in. False if one must be refused.
  template <class F>
  bool for_each_block(index_t row, const F& f) const {
    bool valid = true;
    const range some = clipped(row * factor_.value, factor_.value, lines_.lines);
    lines_.for_each_entry(some, [&](index_t line, index_t column, index_t block) {
      if (column >= 0 && column < lines_.width)
        f(line, column, block);
      else if (others_ == outside::refused)
        valid = false;
    });
    return valid;
  }

  // A new row from a few old ones with rising columns: its blocks are found in order. False for other rows.
  bool fill_in_order(index_t row, index_t place, I* columns, const block_values<T>& to) const {
    constexpr index_t most = 8;
    const range some = clipped(row * factor_.value, factor_.value, lines_.lines);
    if (factor_.value > most || !are_rising(lines_, some)) return false;
    const auto column_of = [&](index_t p) { return static_cast<index_t>(lines_.indices[p]) - lines_.base; };
    index_t next[most], last[most], lowest = lines_.width;
    for (index_t i = 0; i < some.length; ++i) {
      next[i] = lines_.first(some.start + i);
      last[i] = lines_.last(some.start + i);
      if (next[i] == last[i]) continue;
      if (column_of(next[i]) < 0 || column_of(last[i] - 1) >= lines_.width) return false;
      lowest = std::min(lowest, column_of(next[i]));
    }
    for (; lowest < lines_.width; ++place) {
      const index_t new_column = factor_.quotient(lowest), start = new_column * factor_.value, end = start + factor_.value;
      columns[place] = static_cast<I>(new_column) + lines_.base;
      if (to.values) std::fill_n(&to.at(place, 0, 0), to.order * to.order, T{});
      lowest = lines_.width;
      for (index_t i = 0; i < some.length; ++i) {
        index_t p = next[i], column = lines_.width;
        for (; p < last[i] && (column = column_of(p)) < end; ++p)
          if (to.values) put(p, to, place, i, column - start, repeated::last_counts);
        if (p < last[i]) lowest = std::min(lowest, column);
        next[i] = p;
      }
    }
    return true;
  }

  // `row` and `column` count old blocks in the new one.
  void put(index_t block, const block_values<T>& to, index_t target, index_t row, index_t column, repeated rule) const {
    const auto put_one = [&](T& element, const T& value) { element = rule == repeated::added ? element + value : value; };
    if (from_.order == 1) return put_one(to.at(target, row, column), from_.values[block]);
    for (index_t i = 0; i < from_.order; ++i)
      for (index_t j = 0; j < from_.order; ++j)
        put_one(to.at(target, row * from_.order + i, column * from_.order + j), from_.at(block, i, j));
  }

  line_view<T, I> lines_;
  block_values<const T> from_;
  divisor factor_;
  outside others_;
  index_t rows_, columns_;
  int threads_;
};

// Each block becomes factor * factor blocks, in the order of the old ones.
template <class T, class I>
class block_splitter {
 public:
  // `drop_zeros`: for single entries only, those that are zero are left out.
  block_splitter(const line_view<T, I>& lines, const block_values<const T>& from, index_t factor, bool drop_zeros = false)
      : lines_(lines),
        from_(from),
        factor_(factor),
        drop_zeros_(drop_zeros),
        threads_(threads_for_entries<T, I>(nuq_serv_get_max_threads(), 2 * lines.entries(), from.stride)) {}

  index_t rows() const { return lines_.lines * factor_; }

  // New rows' starts, of which there is one more than rows. The answer is the number of new blocks.
  index_t arrange(I* starts) const {
    for_each_row([&](index_t row, index_t line, index_t line_in_block) {
      index_t count = (lines_.last(line) - lines_.first(line)) * factor_;
      if (drop_zeros_) {
        count = 0;
        for_each_part(line, line_in_block, [&](index_t, index_t, index_t) { ++count; });
      }
      starts[row + 1] = static_cast<I>(count);
    });
    starts[0] = lines_.base;
    for (index_t row = 0; row < rows(); ++row) starts[row + 1] += starts[row];
    return starts[rows()] - lines_.base;
  }

  void fill(const I* starts, I* columns, const block_values<T>& to) const {
    if (to.order == 1 && !drop_zeros_) switch (factor_) {
        case 2: return fill_entries(std::integral_constant<index_t, 2>(), starts, columns, to.values);
        case 3: return fill_entries(std::integral_constant<index_t, 3>(), starts, columns, to.values);
        case 4: return fill_entries(std::integral_constant<index_t, 4>(), starts, columns, to.values);
        default: return fill_entries(factor_, starts, columns, to.values);
      }
    for_each_row([&](index_t row, index_t line, index_t line_in_block) {
      index_t place = starts[row] - lines_.base;
      for_each_part(line, line_in_block, [&](index_t block, index_t column, index_t column_in_block) {
        columns[place] = static_cast<I>(column * factor_ + column_in_block) + lines_.base;
        if (to.values)
          for (index_t i = 0; i < to.order; ++i)
            for (index_t j = 0; j < to.order; ++j)
              to.at(place, i, j) = from_.at(block, line_in_block * to.order + i, column_in_block * to.order + j);
        ++place;
      });
    });
  }

 private:
  // Single entries. The usual blocks have an order that the compiler knows, or else its loops take longer than the copies.
  template <class Order>
  void fill_entries(Order order, const I* starts, I* columns, T* values) const {
    const index_t step = from_.by_columns ? index_t{order} : 1;
    for_each_row([&](index_t row, index_t line, index_t line_in_block) {
      const T* const from = from_.values + line_in_block * (from_.by_columns ? 1 : index_t{order});
      index_t place = starts[row] - lines_.base;
      for (index_t p = lines_.first(line), end = lines_.last(line); p < end; ++p, place += order) {
        const I first = static_cast<I>((lines_.indices[p] - lines_.base) * order) + lines_.base;
        for (index_t j = 0; j < order; ++j) columns[place + j] = first + static_cast<I>(j);
        if (values)
          for (index_t j = 0; j < order; ++j) values[place + j] = from[p * from_.stride + j * step];
      }
    });
  }

  template <class F>
  void for_each_row(const F& f) const {
    run_team(threads_, [&](int rank, int size) {
      const range part = lines_.part(size, rank);
      for (index_t line = part.start; line < part.end(); ++line)
        for (index_t i = 0; i < factor_; ++i) f(line * factor_ + i, line, i);
    });
  }

  // f(old block, its column, new column in it) for the new blocks of a row.
  template <class F>
  void for_each_part(index_t line, index_t line_in_block, const F& f) const {
    lines_.for_each_entry({line, 1}, [&](index_t, index_t column, index_t block) {
      for (index_t j = 0; j < factor_; ++j)
        if (!drop_zeros_ || from_.at(block, line_in_block, j) != T{}) f(block, column, j);
    });
  }

  line_view<T, I> lines_;
  block_values<const T> from_;
  index_t factor_;
  bool drop_zeros_;
  int threads_;
};

// Both as records of their own: in CSR when the blocks are single entries. Without success there is none.
template <class T, class I>
int merge_blocks(const storage_record<T, I>& source, index_t factor, bool by_columns, repeated rule,
                 record_ptr<storage_record<T, I>>& result, outside others = outside::refused) {
  const block_merger<T, I> merger(view_of(source), block_values_of(source), factor, others);
  const auto markers = merger.make_markers();
  auto starts = make_work<I>(merger.rows() + 1);
  if (!markers || !starts) return NUQ_SPARSE_NO_MEMORY;
  const int status = merger.count(markers.get(), starts.get() + 1);
  if (status != NUQ_SPARSE_SUCCESS) return status;
  starts[0] = source.base;
  for (index_t row = 0; row < merger.rows(); ++row) starts[row + 1] += starts[row];

  const index_t blocks = starts[merger.rows()] - source.base, order = source.block_size * factor;
  auto columns = make_work<I>(blocks);
  work_array<T> values;
  if (source.values) values = make_work<T>(blocks * order * order);
  if (!columns || (source.values && !values)) return NUQ_SPARSE_NO_MEMORY;
  merger.fill(markers.get(), starts.get(), columns.get(), {order, order * order, by_columns, values.get()}, rule);
  const storage_shape<I> shape{storage_format::bsr, static_cast<I>(merger.rows()), static_cast<I>(merger.columns()),
                               source.base,         static_cast<I>(order),         by_columns};
  result = make_storage<T, I>(shape, {std::move(starts), {}, std::move(columns), std::move(values)});
  return result ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

template <class T, class I>
int split_blocks(const storage_record<T, I>& source, index_t factor, bool by_columns,
                 record_ptr<storage_record<T, I>>& result) {
  const index_t order = source.block_size / factor, blocks = source.entries() * factor * factor;
  const index_t rows = source.rows * factor, columns_wide = source.columns * factor;
  if (std::max({blocks, rows, columns_wide}) > std::numeric_limits<I>::max() - source.base) return NUQ_SPARSE_INTERNAL;
  const block_splitter<T, I> splitter(view_of(source), block_values_of(source), factor);
  auto starts = make_work<I>(rows + 1);
  auto columns = make_work<I>(blocks);
  work_array<T> values;
  if (source.values) values = make_work<T>(blocks * order * order);
  if (!starts || !columns || (source.values && !values)) return NUQ_SPARSE_NO_MEMORY;
  splitter.arrange(starts.get());
  splitter.fill(starts.get(), columns.get(), {order, order * order, by_columns, values.get()});
  const storage_shape<I> shape{order == 1 ? storage_format::csr : storage_format::bsr,
                               static_cast<I>(rows),
                               static_cast<I>(columns_wide),
                               source.base,
                               static_cast<I>(order),
                               by_columns && order > 1};
  result = make_storage<T, I>(shape, {std::move(starts), {}, std::move(columns), std::move(values)});
  return result ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

}  // namespace nuq
