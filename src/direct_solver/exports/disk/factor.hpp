/*
 * Declares the factorisation drivers of factor.def, each with as many addresses as
 * argument_count() gives for its form.
 */
#pragma once

#include <nuq/export.h>

#include "direct_solver/exports/disk/arguments.hpp"
#include "threading/dispatch/addresses.hpp"

// arguments.hpp says what the addresses lead to.
extern "C" {
#define K(name, kind, form, T, I) \
  NUQ_VISIBLE nuq::family::addresses<nuq::solver::argument_count(nuq::solver::driver_form::form)> name;
#include "direct_solver/exports/disk/factor.def"
#undef K
}
