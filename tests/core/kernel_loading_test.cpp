/*
 * Loads a kernel by name and checks both outcomes: an exit with a message where its library can't
 * be opened, and a pointer after the working folder has changed.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include "platform/core/services.h"

namespace {

void* find_kernel() { return nuq_serv_load_fun("nuq_blas_avx2_xdgemm"); }

void find_kernel_without_files() {
  const rlimit none{0, 0};
  // With no descriptor to be had, opening the library fails.
  setrlimit(RLIMIT_NOFILE, &none);
  find_kernel();
}

TEST(KernelLoading, EndsTheProcessWhereTheLibraryIsMissing) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(find_kernel_without_files(), testing::ExitedWithCode(1), "/libnuq_kernels.so can't be loaded: .*open files");
}

// Runs once more with a relative path to the libraries.
TEST(KernelLoading, FindsTheLibraryAfterAChangeOfFolder) {
  ASSERT_EQ(chdir("/"), 0);
  EXPECT_NE(find_kernel(), nullptr);
}

}  // namespace
