#include <dlfcn.h>
#include <gtest/gtest.h>

#include <string_view>

#include "platform/core/services.h"

namespace {

bool installed = false;

}  // namespace

// Found before the loader's own.
extern "C" NUQ_VISIBLE void* dlopen(const char* path, int mode) {
  static const auto original = reinterpret_cast<decltype(&dlopen)>(dlsym(RTLD_NEXT, "dlopen"));
  const bool missing = !installed && path && std::string_view(path).ends_with("libnuq_kernels.so");
  return original(missing ? "/no such file" : path, mode);
}

namespace {

TEST(KernelLoading, TellsOnceThatTheLibraryIsMissingAndTriesAgain) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(nuq_serv_load_fun("nuq_blas_avx2_xdgemm"), nullptr);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("can't be loaded: /no such file"), std::string::npos);
  testing::internal::CaptureStderr();
  EXPECT_EQ(nuq_serv_load_fun("nuq_blas_avx2_xdgemm"), nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  installed = true;
  EXPECT_NE(nuq_serv_load_fun("nuq_blas_avx2_xdgemm"), nullptr);
}

}  // namespace
