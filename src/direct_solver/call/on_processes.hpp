#pragma once

#include <cstdint>

namespace nuq::solver {

// A call of the solver by several processes.
template <class I>
std::int64_t solve_together(void* handle, const I* factors, const I* factor, const I* kind, const I* phase, const I* n,
                            const void* values, const I* rows, const I* columns, I* permutation, const I* nrhs, I* parameters,
                            const I* message_level, void* b, void* x, I* error, const std::int32_t* communicator);

}  // namespace nuq::solver
