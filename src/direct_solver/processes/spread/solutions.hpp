#pragma once

#include "direct_solver/processes/spread/row_ways.hpp"
#include "direct_solver/processes/spread/solve.hpp"
#include "direct_solver/refinement/refine.hpp"
#include "direct_solver/solve/column_blocks.hpp"

namespace nuq::solver {

// Where a process's caller has rows of right-hand sides and wants rows of solutions, column behind column. A row may stand on
// several processes: its right-hand side is their sum, and all of them get the solution. Where nobody has it, it is 0.
template <class T>
struct callers_vectors {
  range b_rows, x_rows;
  const T* b = nullptr;
  T* x = nullptr;
  T* replaced_b = nullptr;  // if the caller wants the solutions there too
};

// Solves for some columns at a time, and corrects them. Each process has its rows of these columns and what its panels touch.
template <class T, class I>
class spread_solutions {
 public:
  // `ways` belong to the record's own rows.
  spread_solutions(distributed_record<I>& record, row_ways<I>& ways, const callers_vectors<T>& caller)
      : record_(record),
        whole_(record.whole),
        all_(record.processes),
        ways_(ways),
        caller_(caller),
        own_(ways.rows_of(all_.rank())),
        threads_(static_cast<int>(record.threads)),
        part_(chosen_part(whole_, whole_.parameters, record.vectors.step, record.lacks_last_rows)) {}

  // `wanted` says how far corrections go. They begin with the caller's x, if there `is_x`, and otherwise with the factor's
  // solutions. All processes get the same status and the same end.
  int run(const refinement<T>& wanted, bool is_x, typename refinement<T>::outcome& end) {
    end = {};
    if (!whole_.factored.complete) return status::invalid;
    if (const int error = find_callers_rows(); error != status::done) return error;
    const factor_reads from = record_.on_disk ? factor_reads::disk : factor_reads::memory;
    const std::int64_t columns = whole_.rhs_count, at_once = columns_at_once<T>(whole_.scalar_order, from);
    const bool has_memory = allocate(std::min(columns, at_once), wanted.allowed > 0);
    if (const int error = agree_on_memory(record_, has_memory); error != status::done) return error;
    const int error = each_column_block(columns, at_once, [&](std::int64_t first, std::int64_t count) {
      const T* const b = take_b(first, count);
      T* const x = is_x_in_place_ ? caller_.x + first * own_.length : x_.data();
      if (is_x) {
        take_x(first, count, x);
      } else if (const int solved = solve(b, x, count); solved != status::done) {
        return solved;
      }
      typename refinement<T>::outcome of_block;
      if (const int corrected = correct(wanted, b, x, count, of_block); corrected != status::done) return corrected;
      end.add(of_block);
      hand_out(first, count, x);
      return +status::done;
    });
    if (error == status::done && !end.is_useless && caller_.replaced_b != nullptr) replace_b();
    return error;
  }

 private:
  // Rows that stand where the matrix has them need no way, unless only some of the solutions are wanted.
  int find_callers_rows() {
    const auto stand_here = [&](const range& rows) {
      return distributed::all_have(all_, rows.length == own_.length && (own_.length == 0 || rows.start == own_.start));
    };
    is_b_in_place_ = stand_here(caller_.b_rows);
    is_x_in_place_ = stand_here(caller_.x_rows) && part_.first_written == 0;
    if (const int error = agree_on_memory(record_, list_written()); error != status::done) return error;
    const auto find = [&](row_copies<I>& way, std::int64_t count, const auto& row_of, const auto& place_of) {
      return way.find(record_, ways_.first_row(), count, row_of, place_of);
    };
    int error = status::done;
    if (!is_b_in_place_) {
      error = find(
          b_way_, caller_.b_rows.length, [&](std::int64_t i) { return caller_.b_rows.start + i; },
          [](std::int64_t i) { return i; });
    }
    if (error != status::done || is_x_in_place_) return error;
    return find(
        x_way_, written_count(), [&](std::int64_t i) { return caller_.x_rows.start + written(i); },
        [&](std::int64_t i) { return written(i); });
  }

  // Partial solves leave the other rows as they are.
  bool list_written() {
    if (part_.first_written == 0) return true;
    if (!written_.allocate(whole_.scalar_order - part_.first_written, whole_.memory)) return false;
    written_count_ = 0;
    for (std::int64_t place = part_.first_written; place < whole_.scalar_order; ++place) {
      const std::int64_t row = whole_.permutation[place] - 1 - caller_.x_rows.start;
      if (row >= 0 && row < caller_.x_rows.length) written_[written_count_++] = static_cast<I>(row);
    }
    return true;
  }
  std::int64_t written_count() const { return written_ ? written_count_ : caller_.x_rows.length; }
  std::int64_t written(std::int64_t i) const { return written_ ? written_[i] : i; }

  bool allocate(std::int64_t columns, bool corrects) {
    const bool copies_b = !is_b_in_place_ || caller_.b == caller_.x;
    const std::int64_t room = std::max(
        {corrects ? ways_.matrix.room() : 0, ways_.panel_messages(), b_way_.message_length(), x_way_.message_length()});
    const std::int64_t entries = corrects ? ways_.matrix.entries() : 0;
    values_ = as_wide(threads_, entries, static_cast<const T*>(record_.own.values), room_for_values_);
    memory_use& memory = whole_.memory;
    return b_.allocate(copies_b ? own_.length * columns : 0, memory) &&
           x_.allocate(is_x_in_place_ ? 0 : own_.length * columns, memory) &&
           tree_.allocate(ways_.tree.count() * columns, memory) && room_.template allocate<wide<T>>(room * columns, memory) &&
           (values_ != nullptr || entries == 0);
  }

  const T* take_b(std::int64_t first, std::int64_t count) {
    if (is_b_in_place_) {
      const T* const b = caller_.b + first * own_.length;
      if (caller_.b != caller_.x) return b;
      std::copy_n(b, own_.length * count, b_.data());
      return b_.data();
    }
    std::fill_n(b_.data(), own_.length * count, T(0));
    const range& rows = caller_.b_rows;
    b_way_.give_back(all_, columns_view<const T>{caller_.b + first * rows.length, rows.length, count},
                     room_.template values<T>(), threads_,
                     [&](index_t j, I row, const T& value) { b_[j * own_.length + row] += value; });
    return b_.data();
  }
  void take_x(std::int64_t first, std::int64_t count, T* x) {
    if (is_x_in_place_) return;
    const range& rows = caller_.x_rows;
    x_way_.give_back(all_, columns_view<const T>{caller_.x + first * rows.length, rows.length, count},
                     room_.template values<T>(), threads_,
                     [&](index_t j, I row, const T& value) { x[j * own_.length + row] = value; });
  }
  void hand_out(std::int64_t first, std::int64_t count, const T* x) {
    if (is_x_in_place_) return;
    const range& rows = caller_.x_rows;
    x_way_.fetch(all_, columns_view<const T>{x, own_.length, count},
                 columns_view<T>{caller_.x + first * rows.length, rows.length, count}, room_.template values<T>(), threads_);
  }

  void replace_b() const {
    for (std::int64_t j = 0; j < whole_.rhs_count; ++j) {
      const std::int64_t column = j * caller_.x_rows.length;
      for (std::int64_t i = 0; i < written_count(); ++i)
        caller_.replaced_b[column + written(i)] = caller_.x[column + written(i)];
    }
  }

  // Both have the process's rows of some columns.
  int solve(const T* b, T* x, std::int64_t columns) {
    const position length = ways_.tree.count();
    const columns_view<T> values{tree_.data(), length, columns};
    std::fill_n(tree_.data(), length * columns, T(0));
    const bool is_transposed = whole_.parameters[parameter::transposed] != 0;
    const side of_b = part_.forward.empty() ? side_of(false, false) : side_of(!is_transposed, true);
    const side of_x = part_.backward.empty() ? side_of(false, false) : side_of(is_transposed, true);
    of_b.in_panels.fetch(all_, columns_view<const T>{b, own_.length, columns}, values, room_.template values<T>(), threads_,
                         of_b.scaling);
    ways_.tree.clear_before(part_.first_read, tree_.data(), columns);
    const int error = solve_with_factor<T, I>(record_, ways_.tree.vectors(tree_.data(), columns), solve_own_rows<T, I>);
    if (error != status::done) return error;
    of_x.in_panels.give_back(all_, columns_view<const T>{tree_.data(), length, columns}, room_.template values<T>(), threads_,
                             [&](index_t j, I row, const T& value) {
                               x[j * own_.length + row] = value * (of_x.scaling != nullptr ? of_x.scaling[row] : 1);
                             });
    return status::done;
  }

  // What the matrix's rows or columns went through on their way to the factor, for those that this process has. A right-hand
  // side belongs to the rows of op(A) and a solution to its columns. Between two steps of a solve both are as the factor's.
  struct side {
    row_copies<I>& in_panels;
    const real_of<T>* scaling;  // null: as they were
  };
  side side_of(bool rows, bool scales) const {
    const real_of<T>* const scaling = scales ? whole_.template scaling_of<real_of<T>>(whole_.factored) : nullptr;
    const bool has_own_factors = rows && is_unsymmetric(whole_.kind);
    return {ways_.in_panels(rows),
            scaling != nullptr ? scaling + own_.start + (has_own_factors ? whole_.scalar_order : 0) : nullptr};
  }

  int correct(refinement<T> wanted, const T* b, T* x, std::int64_t columns, typename refinement<T>::outcome& end) {
    wanted.n = own_.length;
    wanted.columns = columns;
    wanted.b = b;
    wanted.x = x;
    wanted.team = {threads_, &all_};
    const I trans = whole_.parameters[parameter::transposed];
    const transposition op = trans == 0   ? transposition::none
                             : trans == 1 ? transposition::conjugate_transposed
                                          : transposition::transposed;
    const product_letters letters(whole_.kind, op);
    work_array<real_of<T>> room_for_units;
    wanted.find_units = [&](system_units<real_of<T>>& found) {
      found = units_of(whole_, whole_.factored, trans != 0, ways_.matrix, static_cast<const T*>(record_.own.values), own_.start,
                       own_.length, room_for_units);
      return true;
    };
    return wanted.run(
        matrix_with_values{values_, ways_.matrix.entries(),
                           [&](const wide<T>* values, const wide<T>* v, wide<T>* y) {
                             ways_.matrix.multiply(all_, letters, values, columns, v, y, room_.template values<wide<T>>(),
                                                   threads_);
                           }},
        [&](const T* r, T* d) { return solve(r, d, columns); }, end);
  }

  distributed_record<I>& record_;
  solver_record<I>& whole_;
  const distributed::group& all_;
  row_ways<I>& ways_;
  callers_vectors<T> caller_;
  range own_;
  int threads_;
  solve_part<I> part_;

  row_copies<I> b_way_, x_way_;
  bool is_b_in_place_ = false, is_x_in_place_ = false;
  array<I> written_;  // if only some of the caller's rows get solutions: which
  std::int64_t written_count_ = 0;
  array<T> b_, x_;    // the process's rows, unless the caller has them like that
  array<T> tree_;     // what its panels touch
  value_array room_;  // for messages and products
  work_array<wide<T>> room_for_values_;
  const wide<T>* values_ = nullptr;  // of the process's rows, for corrections
};

}  // namespace nuq::solver
