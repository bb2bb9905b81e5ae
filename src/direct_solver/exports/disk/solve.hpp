/*
 * Declares the solves of solve.def, each with a list of addresses as long as its form needs.
 */
#pragma once

#include <nuq/export.h>

#include "direct_solver/exports/disk/arguments.hpp"
#include "threading/dispatch/addresses.hpp"

namespace nuq::solver {

// Relies on the order of driver_form: 19 for cholesky, then 20, 21, and 22 for complete_lu.
constexpr int solve_argument_count(driver_form form) { return 19 + static_cast<int>(form); }

}  // namespace nuq::solver

// solve.cpp says what the addresses lead to.
extern "C" {
#define K(name, kind, form, T, I) \
  NUQ_VISIBLE nuq::family::addresses<nuq::solver::solve_argument_count(nuq::solver::driver_form::form)> name;
#include "direct_solver/exports/disk/solve.def"
#undef K
}
