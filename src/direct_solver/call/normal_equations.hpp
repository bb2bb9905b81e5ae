#pragma once

#include <memory>

#include "direct_solver/call/kept_system.hpp"

namespace nuq::solver {

// Solves A x = b as AᴴA x = Aᴴb, for systems that A's own factor doesn't solve. Pieces of A may be nearly singular though A
// isn't, as those of a ring in which a part of the solution grows and another one fades: good pivots stand far away from them.
// AᴴA is positive definite with all its pieces. It loses twice as many digits, and corrections bring them back.
//
// factor() reads a call's system, factor number, values and threads. Solves can run side by side.
template <class T, class I>
std::unique_ptr<factor_elsewhere> new_normal_equations();

}  // namespace nuq::solver
