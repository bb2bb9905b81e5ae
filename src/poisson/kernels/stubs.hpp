#pragma once

#include <complex>
#include <cstdint>

#include "threading/dispatch/addresses.hpp"
#include "threading/dispatch/precisions.h"

// Typed prototypes of the dispatch stubs of the Poisson solvers and the trigonometric transforms.
namespace nuq::family {

// Transforms one line in place. A failure shows in `status`, which the caller clears, not in the result.
template <class T> using trig_transform_f = std::int64_t(T* line, void* const* handle, const std::int64_t* integers,
                                                         const T* reals, std::int64_t* status);
template <class T> using trig_free_f = addresses<3, std::int64_t>;

}  // namespace nuq::family

extern "C" {
#define K(name, type, arguments) nuq::family::addresses<arguments, std::int64_t> nuq_pdepl_##name;
#define K_PRINT(name) nuq::family::addresses<4, std::int64_t, int> nuq_pdepl_##name;
#include "poisson/kernels/solvers.def"
#undef K_PRINT
#undef K
#define K(name, type, family_type) nuq::family::family_type<type> nuq_pdett_##name;
#include "poisson/kernels/transforms.def"
#undef K
}
