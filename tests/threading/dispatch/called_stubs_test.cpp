#include <gtest/gtest.h>

#include <cstdio>
#include <iostream>
#include <set>
#include <string>
#include <string_view>

#include "platform/core/services.h"
#include "threading/dispatch/all_stubs.hpp"

namespace nuq::test {
namespace {

// What the object files of the library leave undefined: every stub that its code calls is among it.
std::set<std::string> called_names() {
  std::set<std::string> names;
  FILE* symbols = popen(NUQ_UNDEFINED_SYMBOLS, "r");
  char line[512];
  while (std::fgets(line, sizeof line, symbols)) {
    const std::string text(line, std::string_view(line).find_last_not_of("\n") + 1);
    names.insert(text.substr(text.rfind(' ') + 1));
  }
  EXPECT_EQ(pclose(symbols), 0);
  return names;
}

bool has_kernel(const stub& s) {
  if (s.kind == design::solver) return nuq_serv_load_lapack_fun(s.kernel("").c_str());
  for (const char* branch : {"mc3", "avx", "avx2", "avx512"}) {
    if (!nuq_serv_load_fun(s.kernel(branch).c_str())) return false;
  }
  return true;
}

// Domains whose kernels are still being written: what they lack is only printed.
const std::set<std::string_view> unfinished = {};

// A stub without a kernel does nothing and answers 0, which callers read as success.
TEST(CalledStubs, HaveKernelsForEveryProcessor) {
  const std::set<std::string> called = called_names();
  ASSERT_TRUE(called.contains("nuq_blas_xdgemm"));
  for (const stub& s : all_stubs) {
    if (!called.contains(s.name()) || has_kernel(s)) continue;
    if (unfinished.contains(s.prefix)) {
      std::cout << "no kernel yet: " << s.name() << "\n";
    } else {
      ADD_FAILURE() << s.name();
    }
  }
}

}  // namespace
}  // namespace nuq::test
