#pragma once

#include "platform/core/solver/analysis/separator_tree.hpp"
#include "platform/core/solver/records.hpp"

namespace nuq::solver {

// Which steps of a solve run, and over which panels. Whoever solves with a part of the factor narrows them down.
template <class I>
struct solve_part {
  supernode_range<I> forward, diagonal, backward;  // an empty one: this step doesn't run
  std::int64_t first_read = 0;                     // places in the factor's order, from 0: the right-hand side is 0 before this
  std::int64_t first_written = 0;                  // and the solution keeps what it has

  solve_part(std::int64_t step, I panels) {
    const supernode_range<I> all{1, panels};
    if (step == step::all || step == step::forward) forward = all;
    if (step == step::all || step == step::diagonal) diagonal = all;
    if (step == step::all || step == step::backward) backward = all;
  }

  // The caller's parameter for partial solves: 1 reads and writes the rows from `first` on alone, 2 reads, 3 writes them.
  void keep_to_rows_from(std::int64_t first, std::int64_t partial) {
    if (partial == 1 || partial == 2) first_read = first;
    if (partial == 1 || partial == 3) first_written = first;
  }
};

// 0: no Schur complement is wanted, or there are no rows for it. 1: the rows that come last stay as they are, 2: they are
// factored too.
template <class I>
int schur_mode(const solver_record<I>& record, const I* parameters) {
  const I mode = parameters[parameter::schur_complement];
  return record.last_rows > 0 && (mode == 1 || mode == 2) ? static_cast<int>(mode) : 0;
}

// What the caller's parameters leave of a step. The rows that come last have panels of their own.
template <class I>
solve_part<I> chosen_part(const solver_record<I>& record, const I* parameters, std::int64_t step, bool lacks_last_rows) {
  const I panels = record.supernode_count, first = record.first_last_panel();
  const supernode_range<I> before{1, first - 1}, last{first, panels};
  const int schur = schur_mode(record, parameters);
  solve_part<I> part(step, panels);
  if (lacks_last_rows || schur == 1) {
    part.forward = common(part.forward, before);
    part.diagonal = common(part.diagonal, before);
    part.backward = common(part.backward, before);
  } else if (schur == 2 && step == step::forward) {
    part.diagonal = before;
  } else if (schur == 2 && step == step::diagonal) {
    part.diagonal = last;
  }
  const I partial = parameters[parameter::partial_solve];
  if (partial < 1 || partial > 3) return part;
  part.keep_to_rows_from(record.scalar_order - record.last_rows, partial);
  part.diagonal = common(part.diagonal, last);
  if (partial != 3) part.forward = common(part.forward, last);    // the others' right-hand sides are 0
  if (partial != 2) part.backward = common(part.backward, last);  // nobody wants the others' solutions
  return part;
}

}  // namespace nuq::solver
