#pragma once

#include <memory>

#include "direct_solver/call/known_values.hpp"
#include "direct_solver/chosen_rows/factor_extras.hpp"

namespace nuq::solver {

enum class factor_place { memory, disk, processes };

// What solves in place of the panels in a record's memory: a factor on disk, one that processes share, or Q and R. Its
// functions get a factor_solve_call of its type, and answer with a status.
class factor_elsewhere {
 public:
  virtual ~factor_elsewhere() = default;
  virtual int factor(const void* call) = 0;
  virtual int solve(const void* call) = 0;
};

// As an analysis gets them: 1 marks those rows. Null: no memory.
template <class I>
work_array<I> marks_of_last_rows(const solver_record<I>& record) {
  work_array<I> marks = make_work<I>(record.scalar_order);
  for (std::int64_t place = 0; marks && place < record.scalar_order; ++place)
    marks[record.permutation[place] - 1] = place >= record.scalar_order - record.last_rows;
  return marks;
}

template <class I>
struct kept_system;

// A factor with the matrix that it was made of and what each of its panels counted: what a later factorisation needs to redo
// only what has changed.
template <class I>
struct kept_factor : factor_set<I> {
  value_array matrix;           // empty: unknown
  bool came_in_pieces = false;  // from several processes: nobody else has the matrix whole
  array<pivot_counts> counts;
  pivot_limits limits;

  factor_place place = factor_place::memory;
  std::unique_ptr<factor_elsewhere> elsewhere;
  factor_extras<I> extras;

  // Where chosen rows come last and leave others without good pivots: the same matrix in an order of its own, for whole
  // solutions, and those other rows, for Schur complements. See own_order.hpp.
  std::unique_ptr<kept_system<I>> whole, others;

  // Without those of chosen rows, which come last whatever the order.
  std::int64_t replaced_others() const { return this->replaced_pivots - extras.replaced_chosen; }
  bool has_poor_complement() const { return replaced_others() > 0 || this->has_overflown || extras.has_lost_digits; }
  // Where nothing refines what is made with it.
  bool needs_corrections() const { return this->replaced_pivots > 0 || has_poor_complement(); }
  // Chosen rows that are factored too may leave others small pivots. Refined solutions have all digits then, and so has the
  // complement, which is large, but not what the steps of a solve hand on.
  bool has_poor_steps() const { return needs_corrections() || (this->small_pivots > 0 && !extras.lacks_last_rows); }

  // Where the next factorisation will leave the factor; this one is lost if it has to move. make() answers with null where it
  // has no memory, and then this is false.
  [[nodiscard]] bool move_to(factor_place wanted, std::unique_ptr<factor_elsewhere> (*make)() = nullptr) {
    if (place == wanted) return true;
    static_cast<factor_set<I>&>(*this) = {};
    matrix.release();
    counts.release();
    extras = {};
    place = factor_place::memory;
    elsewhere = make != nullptr ? make() : nullptr;
    if (wanted == factor_place::memory) return true;
    if (elsewhere != nullptr) place = wanted;
    return elsewhere != nullptr;
  }
};

// Words of a caller's handle that are ours.
enum handle_word : int { system_word = 1, pattern_word = 3, processes_word = 5, spread_word = 7 };

// What stands behind a caller's handle: one pattern, analysed, and the factors of several matrices that have it.
template <class I>
struct kept_system {
  solver_record<I> record;
  array<I> start, columns;  // the pattern, from 1
  bool is_single = false;
  I factor_count = 0;
  std::unique_ptr<kept_factor<I>[]> factors;
  const I* pattern[2] = {};  // the handle leads to it
  known_values<I> known{*this};

  bool has_factor(std::int64_t number) const { return number >= 1 && number <= factor_count; }

  // With room for some factors, and a pattern of its own: the caller's arrays may be gone after the analysis.
  int begin(I factors_to_keep, I order, const I* from_start, const I* from_columns, I base) {
    factors.reset(new (std::nothrow) kept_factor<I>[factors_to_keep]);
    if (factors == nullptr) return status::out_of_memory;
    factor_count = factors_to_keep;
    const I shift = 1 - base, entries = from_start[order] - base;
    if (entries < 0) return status::invalid;
    if (!start.allocate(order + std::int64_t{1}, record.memory) || !columns.allocate(entries, record.memory)) {
      return status::out_of_memory;
    }
    for (I i = 0; i <= order; ++i) start[i] = from_start[i] + shift;
    for (I i = 0; i < entries; ++i) columns[i] = from_columns[i] + shift;
    pattern[0] = start.data();
    pattern[1] = columns.data();
    return status::done;
  }

  bool has_pattern(I order, const I* from_start, const I* from_columns) const {
    return record.order == order && std::equal(start.begin(), start.end(), from_start) &&
           std::equal(columns.begin(), columns.end(), from_columns);
  }

  // A value that isn't a number.
  template <class T>
  bool has_nan(const T* values) const {
    return std::any_of(values, values + columns.size(), [](const T& value) { return value != value; });
  }
};

}  // namespace nuq::solver
