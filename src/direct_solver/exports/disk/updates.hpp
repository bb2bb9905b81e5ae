#pragma once

#include <nuq/export.h>

#include "platform/core/solver/supernode/update.hpp"
#include "threading/dispatch/addresses.hpp"

// Updates of one panel by another, wherever both stand in the caller's buffers; our own solver calls update_panel(). All
// arguments are addresses, whose places updates.cpp names. Places in the buffers and leading dimensions have 64 bits in every
// build. The target's row map is as nuq_pds_ldindx_zarelo leaves it.
extern "C" {
#define K(name, count, kind, T, I) NUQ_VISIBLE nuq::family::addresses<count> name;
#include "direct_solver/exports/disk/updates.def"
#undef K
}
