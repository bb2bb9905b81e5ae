// The kernel interface that this library speaks. Tests answer another one to reach the drivers for older libraries.

#include "blas/kernels/stubs.hpp"
#include "platform/core/test_controls.h"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

int interface_version() {
  const int forced = nuq_core_test_controls()->kernel_interface;
  return forced ? forced : 2;
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_get_kernel_api_version, interface_version),
    NUQ_KERNEL(nuq_blas_get_bkernel_api_version, interface_version),
    NUQ_KERNEL(nuq_blas_get_ikernel_api_version, interface_version),
};

}  // namespace
}  // namespace nuq
