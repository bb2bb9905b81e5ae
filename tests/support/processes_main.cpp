#include <gtest/gtest.h>
#include <mpi.h>

#include "platform/core/test_controls.h"

// Every process runs every test. Process 0 reports them all, the others only what fails there.
int main(int argc, char** argv) {
  int threads_allowed, rank;
  MPI_Init_thread(&argc, &argv, MPI_THREAD_FUNNELED, &threads_allowed);
  MPI_Comm_rank(MPI_COMM_WORLD, &rank);
  nuq_core_least_share = 0;  // small problems reach the threaded paths
  if (rank != 0) GTEST_FLAG_SET(brief, true);
  testing::InitGoogleTest(&argc, argv);
  const int failed = RUN_ALL_TESTS();
  MPI_Finalize();
  return failed;
}
