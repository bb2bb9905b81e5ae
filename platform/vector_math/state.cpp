#include <nuq/export.h>

#include <cstdint>
#include <utility>

// What the vector math keeps for each thread: how exact its functions are, who hears of errors, the last error, and the vector
// that the caller handed in.
namespace {

thread_local void* error_callback;
thread_local std::uint32_t mode;
thread_local const void* input_pointer;
thread_local int error_status;

}  // namespace

extern "C" {
NUQ_VISIBLE void* nuq_vml_kernel_GetErrorCallBack() { return error_callback; }
NUQ_VISIBLE void* nuq_vml_kernel_SetErrorCallBack(void* callback) { return std::exchange(error_callback, callback); }
NUQ_VISIBLE std::uint32_t nuq_vml_kernel_GetMode() { return mode; }
NUQ_VISIBLE std::uint32_t nuq_vml_kernel_SetMode(std::uint32_t value) { return std::exchange(mode, value); }
NUQ_VISIBLE const void* nuq_vml_kernel_SetInterfInputVectorPointer(const void* input) {
  return std::exchange(input_pointer, input);
}
NUQ_VISIBLE int nuq_vml_kernel_GetErrStatus() { return error_status; }
NUQ_VISIBLE int nuq_vml_kernel_SetErrStatus(int status) { return std::exchange(error_status, status); }
}
