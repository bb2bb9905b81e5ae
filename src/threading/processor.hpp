#pragma once

// The classes of processors that nuq_serv_cpu_detect tells apart, in the order of what they can do. Kernels are named after the
// widest vectors that they use; many_core has slow cores, but dozens of them.
namespace nuq::processor {

enum processor_class : int { oldest = 1, older, mc3, avx, avx2, many_core, avx512, newest = 9 };

}  // namespace nuq::processor
