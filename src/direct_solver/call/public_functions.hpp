#pragma once

#include <cstdint>

#include "threading/dispatch/addresses.hpp"

// Typed prototypes of the solver's public functions. Where there is no code for a function its entry returns -1 and leaves
// every argument alone: set `error` before the call.
namespace nuq::family::solver {

template <class I> using solve = std::int64_t(void* handle, const I* factors, const I* factor, const I* matrix_type,
                                              const I* phase, const I* n, const void* values, const I* rows, const I* columns,
                                              I* permutation, const I* nrhs, I* parameters, const I* message_level, void* b,
                                              void* x, I* error);

}  // namespace nuq::family::solver

extern "C" {
#define K(name, arguments)                                        \
  nuq::family::addresses<arguments, std::int64_t> nuq_pds_##name; \
  nuq::family::addresses<arguments, std::int64_t> nuq_pds_lp64_##name;
#define K_SOLVE(name)                                      \
  nuq::family::solver::solve<std::int64_t> nuq_pds_##name; \
  nuq::family::solver::solve<std::int32_t> nuq_pds_lp64_##name;
#include "direct_solver/call/public_functions.def"
#undef K_SOLVE
#undef K
}
