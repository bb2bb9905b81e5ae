#include <dlfcn.h>
#include <gtest/gtest.h>

#include <string_view>

#include "platform/core/services.h"

// Found before the loader's own, as if the kernel library had not been installed.
extern "C" NUQ_VISIBLE void* dlopen(const char* path, int mode) {
  static const auto original = reinterpret_cast<decltype(&dlopen)>(dlsym(RTLD_NEXT, "dlopen"));
  const bool missing = path && std::string_view(path).ends_with("libnuq_kernels.so");
  return original(missing ? "/no such file" : path, mode);
}

namespace {

// A call that did nothing would look like one that succeeded.
TEST(KernelLoading, EndsTheProcessWithoutTheLibrary) {
  EXPECT_EXIT(nuq_serv_load_fun("nuq_blas_avx2_xdgemm"), testing::ExitedWithCode(2), "can't be loaded: /no such file");
}

}  // namespace
