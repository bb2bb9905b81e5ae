#pragma once

#include <nuq/sparse.h>

#include <memory>

#include "direct_solver/call/kept_system.hpp"

namespace nuq::solver {

// Solves op(A) x = b by op(A) = Q R, for systems that A's own factor doesn't solve. Pieces of A may be nearly singular though A
// isn't, where a part of the solution grows and another one fades: good pivots stand far away from them then. Reflections need
// none.
//
// factor() reads a call's system, rules and values, and declines where Q and R would be far larger than A's own factor, or take
// too long.
template <class T, class I>
std::unique_ptr<factor_elsewhere> new_orthogonal_factor();

// Beside A's own factor they take several times as much memory, which may be on disk for lack of it. On grids in space they
// also take a hundred times as long, and there a large factor has to do; where its solutions are doubtful, more time is
// well spent. Those of chains are narrow, however long.
template <class I, class Outcome>
bool pays_for_orthogonal_factor(const solver_record<I>& record, const kept_factor<I>& own, const Outcome& so_far) {
  constexpr double few_values = 1e6, narrow = 25;
  const double little_work = so_far.is_useless ? 1e10 : so_far.is_doubtful ? 1e9 : 1e8;
  const double values = static_cast<double>(record.value_count + record.u_value_count);
  if (own.place == factor_place::disk && values > few_values) return false;
  const double width = values / static_cast<double>(record.scalar_order);
  return width <= narrow || values * width <= little_work;
}

// That Q and R will take, as soon as the columns of their handle have an order. Defined beside the handles.
double operations_of_qr(const nuq_sparse_matrix_i8& handle);

}  // namespace nuq::solver
