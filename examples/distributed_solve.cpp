// A sparse system of several processes: each has a slab of springs, and some points belong to two slabs. Start it with
// `OMP_NUM_THREADS=4 mpiexec.mpich -n 2 build/release/bin/example_distributed_solve`.

#include <mpi.h>
#include <nuq/direct_solver.h>

#include <cmath>
#include <cstdio>
#include <vector>

int main(int argc, char** argv) {
  MPI_Init(&argc, &argv);
  const MPI_Comm world = MPI_COMM_WORLD;
  int rank, processes;
  MPI_Comm_rank(world, &rank);
  MPI_Comm_size(world, &processes);

  // Springs join each point of a cube with its neighbours, a weak one holds it in its place. The layers from `first` on are
  // this process's, and springs lead from its last layer to the next process's first one.
  const int side = 32, layer = side * side, n = layer * side;
  const int first = side * rank / processes, end = side * (rank + 1) / processes, last = end < side ? end : side - 1;
  const int start = first * layer, points = first < end ? (last + 1) * layer - start : 0;
  std::vector<double> diagonal(points), b(points), x(points), values;
  std::vector<int> row_starts{1}, columns;
  const int steps[] = {1, side, layer};
  const auto has_spring = [&](int i, int step) {
    const int place[] = {i % side, i / side % side, i / layer};
    return i / layer < end && place[step == 1 ? 0 : step == side ? 1 : 2] + 1 < side;
  };
  for (int i = start; i < start + points; ++i) {
    if (i / layer < end) diagonal[i - start] += b[i - start] = 0.5;
    for (int step : steps) {
      if (has_spring(i, step)) diagonal[i - start] += 1, diagonal[i + step - start] += 1;
    }
  }
  for (int i = start; i < start + points; ++i) {  // the upper triangle
    columns.push_back(i + 1), values.push_back(diagonal[i - start]);
    for (int step : steps) {
      if (has_spring(i, step)) columns.push_back(i + step + 1), values.push_back(-1);
    }
    row_starts.push_back(static_cast<int>(columns.size()) + 1);
  }

  // Entries and right-hand sides of shared points are added up. Each process gets the solution at its own points.
  void* handle[64];
  const int one = 1, kind = NUQ_PDS_REAL_POSITIVE, silent = 0;
  int parameters[64];
  nuq_pds_lp64_zareloinit(handle, &kind, parameters);  // the defaults
  parameters[NUQ_PDS_SPREAD] = NUQ_PDS_ROWS_TO_ROWS;
  parameters[NUQ_PDS_FIRST_ROW] = start + 1;
  parameters[NUQ_PDS_LAST_ROW] = start + points;
  const auto run = [&](const char* name, int phase) {
    int error;
    const double begin = MPI_Wtime();
    nuq_cpds_lp64_zarelo(handle, &one, &one, &kind, &phase, &n, values.data(), row_starts.data(), columns.data(), nullptr, &one,
                         parameters, &silent, b.data(), x.data(), &error, &world);
    if (rank == 0) std::printf("%-14s %8.2f ms, error %d\n", name, 1e3 * (MPI_Wtime() - begin), error);
    return error == NUQ_PDS_DONE;
  };
  const bool solved =
      run("analysis", NUQ_PDS_ANALYSE) && run("factorisation", NUQ_PDS_FACTOR) && run("solution", NUQ_PDS_SOLVE);
  run("release", NUQ_PDS_RELEASE);

  double largest = 0;  // the solution is 1 everywhere
  for (double value : x) largest = std::fmax(largest, std::fabs(value - 1));
  std::printf("process %d: %d rows, largest error %.1e\n", rank, points, largest);
  MPI_Finalize();
  return solved && largest < 1e-12 ? 0 : 1;
}
