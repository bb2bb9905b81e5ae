#pragma once

#include <memory>

#include "direct_solver/call/kept_system.hpp"

namespace nuq::solver {

// Solves op(A) x = b by op(A) = Q R, for systems that A's own factor doesn't solve. Pieces of A may be nearly singular though A
// isn't, where a part of the solution grows and another one fades: good pivots stand far away from them then. Reflections need
// none.
//
// factor() reads a call's system, rules and values, and declines where Q and R would be far larger than A's own factor.
template <class T, class I>
std::unique_ptr<factor_elsewhere> new_orthogonal_factor();

}  // namespace nuq::solver
