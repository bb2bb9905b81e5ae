// Reports on what operations do: handles have none yet. Callers are told so: without these kernels, a call would answer
// success.

#include "platform/kernels/registry.hpp"
#include "sparse_handle/codes.hpp"
#include "sparse_handle/kernels/stubs.hpp"

namespace nuq {
namespace {

int get_error_info(void*, void*) { return NUQ_SPARSE_NOT_SUPPORTED; }
int set_verbose_mode(int) { return NUQ_SPARSE_NOT_SUPPORTED; }

#define NUQ_REPORTS(w, I) \
  NUQ_KERNEL(nuq_sparse_get_error_info_##w, get_error_info), NUQ_KERNEL(nuq_sparse_set_verbose_mode_##w, set_verbose_mode),
const kernel_rows kernels{NUQ_SPARSE_EACH_WIDTH(NUQ_REPORTS)};

}  // namespace
}  // namespace nuq
