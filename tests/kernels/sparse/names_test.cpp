#include <gtest/gtest.h>

#include "platform/core/services.h"
#include "threading/dispatch/all_stubs.hpp"

namespace nuq::test {
namespace {

// Nothing calls them: converters between storages, and one product.
bool is_left_out(std::string_view name) {
  for (const char* part : {"csrcoo", "csrbsr", "csrdia", "csrsky", "dnscsr", "csrsymmvs"})
    if (name.find(part) != name.npos) return true;
  return false;
}
// Sums and products of sparse matrices, which are still to be written.
bool is_awaited(std::string_view name) {
  for (const char* part : {"mcsr", "multcsr", "csrmultd", "sortrow", "csrcsc", "spmalloc", "spfree"})
    if (name.find(part) != name.npos) return true;
  return false;
}

TEST(ClassicSparseNames, HaveAKernelForEveryProcessor) {
  int found = 0;
  for (const stub& s : all_stubs) {
    if (!s.name().starts_with("nuq_spblas_") || is_left_out(s.name())) continue;
    for (const char* branch : {"mc3", "avx", "avx2", "avx512"}) {
      const bool has_kernel = nuq_serv_load_fun(s.kernel(branch).c_str()) != nullptr;
      found += has_kernel;
      EXPECT_TRUE(has_kernel || is_awaited(s.name())) << s.kernel(branch);
    }
  }
  EXPECT_GE(found, 4 * 3770);
}

}  // namespace
}  // namespace nuq::test
