#include <gtest/gtest.h>
#include <nuq/blas.h>

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <vector>

#include "platform/core/reference/blas.hpp"
#include "platform/core/services.h"

namespace {

void say(void* word) { std::fputs(static_cast<const char*>(word), stderr); }

void register_one_more(void* word) {
  say(word);
  nuq_serv_core_register_cleanup(say, const_cast<char*>("late "));
}

void leave_with_cleanups() {
  nuq_serv_core_register_cleanup(say, const_cast<char*>("first"));
  nuq_serv_core_register_cleanup(register_one_more, const_cast<char*>("second "));
  nuq_serv_core_register_cleanup(say, const_cast<char*>("third "));
  nuq_serv_exit(3);
}

TEST(Process, CleanupsRunAtItsEndLastRegisteredFirst) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(leave_with_cleanups(), testing::ExitedWithCode(3), "^third second late first$");
}

void leave_from_every_thread() {
#pragma omp parallel num_threads(8)
  nuq_serv_exit(2);
}

TEST(Process, EndsOnceWhenManyThreadsEndIt) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (int i = 0; i < 10; ++i) EXPECT_EXIT(leave_from_every_thread(), testing::ExitedWithCode(2), "");
}

void calculate() {
  constexpr std::int64_t order = 100;
  constexpr double one = 1;
  const std::vector<double> a(order * order);
  std::vector<double> c(order * order);
  nuq_ref_dgemm("N", "N", &order, &order, &order, &one, a.data(), &order, a.data(), &order, &one, c.data(), &order, 1, 1);
}

void look_for_kernel() {
  if (!nuq_serv_load_fun("nuq_blas_avx2_xdgemm")) std::_Exit(1);
}

// By generated code.
void multiply() {
  constexpr std::int64_t order = 8;
  constexpr double one = 1;
  constexpr double a[order * order] = {};
  double c[order * order] = {};
  nuq_blas_nuq_dgemm_direct_jit("N", "N", &order, &order, &order, &one, a, &order, a, &order, &one, c, &order, 1, 1);
}

void leave_while_threads(void (*work)()) {
  work();
  for (int i = 0; i < 4; ++i) {
    std::thread([work] {
      for (;;) work();
    }).detach();
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(2));
  std::exit(0);
}

TEST(Process, EndsWhileThreadsWork) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (int i = 0; i < 10; ++i) {
    EXPECT_EXIT(leave_while_threads(calculate), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(leave_while_threads(look_for_kernel), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(leave_while_threads(multiply), testing::ExitedWithCode(0), "");
  }
}

}  // namespace
