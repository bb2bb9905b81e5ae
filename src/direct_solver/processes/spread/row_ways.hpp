#pragma once

#include "direct_solver/processes/panel_solve/tree_vectors.hpp"
#include "direct_solver/processes/spread/own_matrix.hpp"

namespace nuq::solver {

// The vectors of a spread matrix stand as its rows do. From there they go to the processes whose panels have the rows, and
// back; and each product passes on some rows. Nobody ever has a whole vector.
template <class I>
class row_ways {
 public:
  // For an analysed record, with the rows that were analysed. All processes together.
  int find(distributed_record<I>& record, const own_rows<I>& rows) {
    const distributed::group& all = record.processes;
    const int size = all.size();
    if (const int error = agree_on_memory(record, first_row_.allocate(size + std::int64_t{1}, record.whole.memory));
        error != status::done)
      return error;
    const std::int64_t count = rows.count;
    all.gather_everywhere(&count, 1, first_row_.data() + 1);
    first_row_[0] = 0;
    std::partial_sum(first_row_.begin(), first_row_.end(), first_row_.begin());
    if (const int error = matrix.take(record, rows, first_row_.data()); error != status::done) return error;
    return find_panels(record);
  }

  const std::int64_t* first_row() const { return first_row_.data(); }
  range rows_of(int rank) const { return {first_row_[rank], first_row_[rank + 1] - first_row_[rank]}; }

  own_matrix<I> matrix;
  tree_rows tree;  // what the process's panels touch

  // The rows of the process's own panels, at their places in those that it touches. They are the matrix's columns; its rows
  // may have been exchanged before.
  row_copies<I>& in_panels(bool of_rows) { return of_rows && is_exchanged_ ? rows_in_panels_ : columns_in_panels_; }
  std::int64_t panel_messages() const {
    return std::max(columns_in_panels_.message_length(), rows_in_panels_.message_length());
  }

 private:
  int find_panels(distributed_record<I>& record) {
    const solver_record<I>& whole = record.whole;
    const process_tree<I> panels = record.tree();
    const I* const first_column = whole.first_column.data();
    tree = tree_rows(panels, record.rank(), first_column, whole.shape());
    const auto own_rows_at = [&](I level) {
      return tree_rows::rows_of(panels.share(record.rank(), level), first_column, whole.shape());
    };
    std::int64_t count = 0;
    for (I level = 0; level < panels.levels(); ++level) count += own_rows_at(level).length;
    array<I> places;
    if (const int error = agree_on_memory(record, places.allocate(count, record.whole.memory)); error != status::done)
      return error;
    I* next = places.data();
    for (I level = 0; level < panels.levels(); ++level) {
      const range own = own_rows_at(level);
      std::iota(next, next + own.length, static_cast<I>(own.start - tree.shift(level)));
      next += own.length;
    }
    const auto column_of = [&](std::int64_t i) { return whole.permutation[tree.row_at(places[i])] - std::int64_t{1}; };
    const auto place_of = [&](std::int64_t i) { return places[i]; };
    is_exchanged_ = static_cast<bool>(whole.second_permutation);
    if (const int error = columns_in_panels_.find(record, first_row(), count, column_of, place_of);
        error != status::done || !is_exchanged_)
      return error;
    const auto row_of = [&](std::int64_t i) { return whole.second_permutation[column_of(i)] - std::int64_t{1}; };
    return rows_in_panels_.find(record, first_row(), count, row_of, place_of);
  }

  row_copies<I> columns_in_panels_, rows_in_panels_;
  bool is_exchanged_ = false;
  array<std::int64_t> first_row_;  // of each process, from 0, and the end of all
};

}  // namespace nuq::solver
