#pragma once

#include "fft/kernels/families.hpp"
#include "threading/dispatch/precisions.h"

// Typed prototypes of the FFT dispatch stubs: nuq_dft_xzforward and its like.
extern "C" {
#define K(name, type, family_type) nuq::family::fft::family_type<type> nuq_dft_##name;
#include "fft/kernels/kernels.def"
#undef K
}
