/* Parallel MUMPS on the grid of the benchmarks beside this file: what our processes are measured against. Debian builds it on
 * Open MPI, our programs on MPICH, so it is built and run by hand. Open MPI refuses to run as root.
 *
 * mpicc.openmpi -O2 parallel_mumps.c -o parallel_mumps -ldmumps
 * OMP_NUM_THREADS=1 mpirun.openmpi --bind-to none -n 4 ./parallel_mumps [side of the grid] */
#include <dmumps_c.h>
#include <mpi.h>
#include <stdio.h>
#include <stdlib.h>

enum { rounds = 5 };

static DMUMPS_STRUC_C solver;
static int rank;

static void run(int job) {
  solver.job = job;
  dmumps_c(&solver);
  if (solver.infog[0] < 0 && rank == 0) printf("job %d failed with %d\n", job, solver.infog[0]);
}

static int compare(const void* a, const void* b) {
  const double x = *(const double*)a, y = *(const double*)b;
  return (x > y) - (x < y);
}

/* The median. A solution replaces its right-hand side. */
static double milliseconds(int job, double* rhs, size_t count) {
  double taken[rounds];
  for (int i = 0; i < rounds; ++i) {
    for (size_t k = 0; k < count; ++k) rhs[k] = 1;
    MPI_Barrier(MPI_COMM_WORLD);
    const double start = MPI_Wtime();
    run(job);
    MPI_Barrier(MPI_COMM_WORLD);
    taken[i] = 1e3 * (MPI_Wtime() - start);
  }
  qsort(taken, rounds, sizeof *taken, compare);
  return taken[rounds / 2];
}

static void add(int row, int column, double value) {
  solver.irn[solver.nnz] = row + 1;
  solver.jcn[solver.nnz] = column + 1;
  solver.a[solver.nnz++] = value;
}

/* Of the symmetric one only the upper triangle. */
static void make_grid(int side, int is_symmetric) {
  const int steps[3] = {1, side, side * side};
  solver.n = side * side * side;
  for (int i = 0; i < solver.n; ++i) {
    add(i, i, is_symmetric ? 6.5 : 14.5);
    for (int k = 0; k < 3; ++k) {
      const int at = i / steps[k] % side;
      if (at + 1 < side) add(i, i + steps[k], -1);
      if (at > 0 && !is_symmetric) add(i, i - steps[k], -1);
    }
  }
}

static void measure(int side, int is_symmetric) {
  const size_t n = (size_t)side * side * side, columns[2] = {1, 64};
  int processes;
  MPI_Comm_size(MPI_COMM_WORLD, &processes);
  solver = (DMUMPS_STRUC_C){.par = 1, .sym = is_symmetric, .comm_fortran = -987654};
  run(-1);
  for (int output = 0; output < 3; ++output) solver.icntl[output] = -1;
  solver.icntl[3] = 0;
  solver.irn = malloc(7 * n * sizeof *solver.irn);
  solver.jcn = malloc(7 * n * sizeof *solver.jcn);
  solver.a = malloc(7 * n * sizeof *solver.a);
  double* const rhs = malloc(columns[1] * n * sizeof *rhs);
  if (rank == 0) make_grid(side, is_symmetric);
  run(1);
  const double factor = milliseconds(2, NULL, 0);
  double solve[2];
  for (int i = 0; i < 2; ++i) {
    solver.rhs = rhs;
    solver.nrhs = (int)columns[i];
    solver.lrhs = (int)n;
    solve[i] = milliseconds(3, rhs, rank == 0 ? columns[i] * n : 0);
  }
  if (rank == 0) {
    printf("side %d, %s, %d processes: factor %.1f ms, 1 column %.1f ms, 64 columns %.1f ms\n", side,
           is_symmetric ? "positive definite" : "LU", processes, factor, solve[0], solve[1]);
  }
  free(solver.irn), free(solver.jcn), free(solver.a), free(rhs);
  solver.irn = solver.jcn = NULL;
  solver.a = solver.rhs = NULL;
  run(-2);
}

int main(int argc, char** argv) {
  MPI_Init(&argc, &argv);
  MPI_Comm_rank(MPI_COMM_WORLD, &rank);
  const int side = argc > 1 ? atoi(argv[1]) : 40;
  measure(side, 1);
  measure(side, 0);
  MPI_Finalize();
}
