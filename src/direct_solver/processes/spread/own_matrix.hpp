#pragma once

#include "direct_solver/processes/input_output/pieces.hpp"
#include "direct_solver/processes/spread/row_copies.hpp"
#include "direct_solver/refinement/residual.hpp"

namespace nuq::solver {

// A process's rows of a matrix as a smaller square matrix: of columns that other processes' rows have, it knows those in which
// it has entries. These keep their order, so a triangle stays one. A product needs copies of the others' rows of the vector,
// and may change them.
template <class I>
class own_matrix {
 public:
  // `first_row`: as in row_copies. All processes together.
  int take(distributed_record<I>& record, const own_rows<I>& rows, const std::int64_t* first_row) {
    memory_use& memory = record.whole.memory;
    first_ = rows.count > 0 ? rows.first - 1 : 0;
    count_ = rows.count;
    array<I> place;
    const bool has_memory = place.allocate(record.order, memory, 0) && columns_.allocate(rows.entries(), memory);
    if (has_memory) {
      for (std::int64_t e = 0; e < rows.entries(); ++e) place[rows.columns[e] - rows.base] = 1;
      std::fill_n(place.begin() + first_, count_, I(1));
    }
    const std::int64_t known = has_memory ? std::accumulate(place.begin(), place.end(), std::int64_t{0}) : 0;
    if (const int error = agree_on_memory(
            record, has_memory && known_.allocate(known, memory) && start_.allocate(known + std::int64_t{1}, memory, 1));
        error != status::done)
      return error;

    I next = 0;
    for (I column = 0; column < record.order; ++column) {
      if (place[column] == 0) continue;
      if (column == first_) before_ = next;
      known_[next++] = column;
      place[column] = next;
    }
    for (std::int64_t e = 0; e < rows.entries(); ++e) columns_[e] = place[rows.columns[e] - rows.base];
    for (I row = 0; row < count_; ++row) start_[before_ + row + 1] = rows.start[row + 1] - rows.start[0] + 1;
    std::fill(start_.begin() + before_ + count_, start_.end(), static_cast<I>(rows.entries() + 1));
    return others_.find(
        record, first_row, known - count_, [&](std::int64_t i) { return known_[place_of_other(i)]; },
        [&](std::int64_t i) { return place_of_other(i); });
  }

  // Whether these are the rows that were taken.
  bool has_pattern_of(const own_rows<I>& rows) const {
    if (rows.count != count_ || (rows.count > 0 && rows.first - 1 != first_)) return false;
    for (I row = 0; row < rows.count; ++row)
      if (rows.start[row + 1] - rows.start[0] + 1 != start_[before_ + row + 1]) return false;
    for (std::int64_t e = 0; e < rows.entries(); ++e)
      if (rows.columns[e] - rows.base != known_[columns_[e] - 1]) return false;
    return true;
  }
  // The same for all processes together: process 0 has all rows, counted from 1. Answers with a status.
  int compare(const distributed::group& all, const I* whole_start, const I* whole_columns) const {
    std::int64_t sums[] = {count_, entries()};
    all.sum(sums, 2);
    if (!all_have(all, all.rank() != 0 || whole_start[sums[0]] - 1 == sums[1])) return status::invalid;
    work_array<I> first, ends, columns;
    const work_array<I> start = make_work<I>(count_ + std::int64_t{1});
    if (!all_have(all, start != nullptr) || !distributed::share_out(all, whole_start, count_, first) ||
        !distributed::share_out(all, whole_start + 1, count_, ends) ||
        !distributed::share_out(all, whole_columns, entries(), columns)) {
      return status::out_of_memory;
    }
    start[0] = count_ > 0 ? first[0] : 1;
    std::copy_n(ends.get(), count_, start.get() + 1);
    return all_have(all, has_pattern_of({first_ + 1, count_, start.get(), columns.get()})) ? status::done : status::invalid;
  }
  std::int64_t entries() const { return columns_.size(); }
  // The rows as they were taken, but counted from 1.
  own_rows<I> rows(I* room_for_columns, const void* values) const {
    for (std::int64_t e = 0; e < entries(); ++e) room_for_columns[e] = static_cast<I>(column(e) + 1);
    return {first_ + 1, count_, start_.data() + before_, room_for_columns, 1, values};
  }
  // visit(row, its first entry, one past its last), and where an entry stands, all from 0.
  template <class Visit>
  void each(const Visit& visit) const {
    for (I row = 0; row < count_; ++row) visit(first_ + row, start_[before_ + row] - 1, start_[before_ + row + 1] - 1);
  }
  std::int64_t column(std::int64_t entry) const { return known_[columns_[entry] - 1]; }

  // Numbers that a product needs for each column.
  std::int64_t room() const { return 2 * known_.size() + others_.message_length(); }

  // y = op(A) x, of which each process has its rows of both vectors.
  template <class T>
  void multiply(const distributed::group& all, const product_letters& letters, const T* values, std::int64_t columns,
                const T* x, T* y, T* room, int threads) {
    const std::int64_t known = known_.size();
    T *const whole_x = room, *const whole_y = room + known * columns, *const messages = whole_y + known * columns;
    others_.fetch(all, columns_view<const T>{x, count_, columns}, {whole_x, known, columns}, messages, threads);
    run_parts(threads, columns, [&](std::int64_t j) { std::copy_n(x + j * count_, count_, whole_x + j * known + before_); });
    solver::multiply(letters, known, start_.data(), columns_.data(), values, columns, whole_x, T(0), whole_y);
    run_parts(threads, columns, [&](std::int64_t j) { std::copy_n(whole_y + j * known + before_, count_, y + j * count_); });
    if (*letters.operation == 'N' && *letters.descriptor == 'G') return;
    others_.give_back(all, columns_view<const T>{whole_y, known, columns}, messages, threads,
                      [&](index_t j, I row, const T& value) { y[j * count_ + row] += value; });
  }

 private:
  I place_of_other(std::int64_t i) const { return static_cast<I>(i < before_ ? i : i + count_); }

  I first_ = 0, count_ = 0;
  I before_ = 0;              // known columns before the process's own rows
  array<I> known_;            // columns, from 0
  array<I> start_, columns_;  // of the smaller matrix, from 1
  row_copies<I> others_;
};

}  // namespace nuq::solver
