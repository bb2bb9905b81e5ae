#include <gtest/gtest.h>
#include <nuq/service.h>

#include "platform/core/lapack/services.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

index_t ask(index_t query, const char* name, index_t n = -1) {
  const index_t unused = -1;
  return nuq_lapack_ilaenv(&query, name, " ", &n, &n, &unused, &unused);
}

TEST(Tuning, TestsReplaceAnswersForAllTypes) {
  const index_t usual = ask(1, "DGETRF"), other = ask(1, "DGBTRF"), width = nuq_lapack_ilaenv_dt(1, 3, 4, 1000, 1000);
  EXPECT_EQ(ask(3, "DGETRF", 100), 1) << "small matrices take the local kernel";
  EXPECT_EQ(ask(3, "DGETRF", 10000), 0);
  {
    const with_tuning small({{"GETRF", 1, 4}, {"GETRF", 3, 0}, {"GETRF", 104, 16}});
    EXPECT_EQ(ask(1, "DGETRF"), 4);
    EXPECT_EQ(ask(1, "ZGETRF"), 4);
    EXPECT_EQ(ask(3, "DGETRF", 100), 0);
    EXPECT_EQ(nuq_lapack_ilaenv_dt(1, 3, 4, 1000, 1000), 16);
    EXPECT_EQ(ask(1, "DGBTRF"), other);
  }
  EXPECT_EQ(ask(1, "DGETRF"), usual);
  EXPECT_EQ(nuq_lapack_ilaenv_dt(1, 3, 4, 1000, 1000), width);
}

TEST(Tuning, NoBlockIsEmpty) {
  for (const char* name : {"SGETRF", "DGEQRF", "CHETRD", "ZUNGQR", "DTRTRI", "DPPTRS", "DSOMETHING"})
    EXPECT_GE(ask(1, name), 1) << name;
}

TEST(RegionBracket, KeepsThreadedCallsOnTheirThread) {
  const with_threads five(5);
  nuq_lapack_omp_parallel_enter();
  EXPECT_EQ(nuq_serv_get_max_threads(), 1);
  nuq_lapack_omp_parallel_enter();
  nuq_lapack_omp_parallel_exit();
  EXPECT_EQ(nuq_serv_get_max_threads(), 1) << "an inner region ended the outer bracket";
  nuq_lapack_omp_parallel_exit();
  EXPECT_EQ(nuq_serv_get_max_threads(), 5);
}

}  // namespace
}  // namespace nuq::test
