/*
 * Goes through all_stubs and asks nuq_serv_load_fun for four processor versions of each
 * nuq_spblas_ kernel that isn't left out; a null result fails.
 */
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

TEST(ClassicSparseNames, HaveAKernelForEveryProcessor) {
  int names = 0;
  for (const stub& s : all_stubs) {
    if (!s.name().starts_with("nuq_spblas_") || is_left_out(s.name())) continue;
    ++names;
    for (const char* branch : {"mc3", "avx", "avx2", "avx512"})
      EXPECT_NE(nuq_serv_load_fun(s.kernel(branch).c_str()), nullptr) << s.kernel(branch);
  }
  // Guards the filter above: if it skipped too much, the loop would pass without looking up the
  // missing names.
  EXPECT_EQ(names, 3770 + 76);
}

}  // namespace
}  // namespace nuq::test
