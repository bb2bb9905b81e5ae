#include <sched.h>

#pragma GCC visibility push(default)  // or the library wouldn't find these functions
#include <mpi.h>
#pragma GCC visibility pop

// MPICH's collective functions keep a core busy while they wait, and never give it away. With fewer cores than processes those
// that they wait for come late for just that reason: tests took three times as long. So here processes give way to each other.
// Our library finds these functions in the program, before MPICH's.
namespace {

template <class Start>
int wait_patiently(Start&& start) {
  MPI_Request request;
  int is_done = 0, error = start(&request);
  while (error == MPI_SUCCESS && !is_done) {
    error = PMPI_Test(&request, &is_done, MPI_STATUS_IGNORE);
    if (!is_done) sched_yield();
  }
  return error;
}

}  // namespace

int MPI_Allreduce_c(const void* from, void* to, MPI_Count count, MPI_Datatype type, MPI_Op operation, MPI_Comm processes) {
  return wait_patiently([&](MPI_Request* r) { return PMPI_Iallreduce_c(from, to, count, type, operation, processes, r); });
}
int MPI_Bcast_c(void* values, MPI_Count count, MPI_Datatype type, int root, MPI_Comm processes) {
  return wait_patiently([&](MPI_Request* r) { return PMPI_Ibcast_c(values, count, type, root, processes, r); });
}
int MPI_Allgather_c(const void* from, MPI_Count count, MPI_Datatype type, void* to, MPI_Count to_count, MPI_Datatype to_type,
                    MPI_Comm processes) {
  return wait_patiently(
      [&](MPI_Request* r) { return PMPI_Iallgather_c(from, count, type, to, to_count, to_type, processes, r); });
}
int MPI_Comm_split(MPI_Comm processes, int colour, int key, MPI_Comm* part) {
  const int error = wait_patiently([&](MPI_Request* r) { return PMPI_Ibarrier(processes, r); });
  return error != MPI_SUCCESS ? error : PMPI_Comm_split(processes, colour, key, part);
}
