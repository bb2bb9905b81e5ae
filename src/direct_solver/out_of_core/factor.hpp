#pragma once

#include <nuq/export.h>

#include "direct_solver/out_of_core/arguments.hpp"
#include "threading/dispatch/addresses.hpp"

// What the core layer calls by name; arguments.hpp says what the addresses lead to.
extern "C" {
#define K(name, kind, form, T, I) \
  NUQ_VISIBLE nuq::family::addresses<nuq::solver::argument_count(nuq::solver::driver_form::form)> name;
#include "direct_solver/out_of_core/factor.def"
#undef K
}
