// How long spread systems take to process 0, and products by all. Run by hand, with one thread for each process:
// OMP_NUM_THREADS=1 mpiexec.mpich -n 4 build/release/bin/direct_solver.processes.input_output_processes_bench

#include <mpi.h>

#include <cstdio>
#include <vector>

#include "direct_solver/exports/processes/structure.hpp"
#include "platform/core/services.h"
#include "support/on_processes.hpp"
#include "support/sparse_matrices.hpp"

namespace {

using I = std::int64_t;

// A matrix of which this process gives the rows from `first` to `end`.
double assembly_ms(const nuq::bench::sparse_rows<I>& a, I first, I end) {
  std::vector<I> starts(a.starts.begin() + first, a.starts.begin() + end + 1);
  // Makes the starts of the own piece begin at 0. The shift is read from the whole matrix, which
  // the loop does not change; columns and values are passed from that same entry on.
  for (I& start : starts) start -= a.starts[first];
  const I n = a.rows, kind = 11, phase = 22;
  I parameters[64] = {};
  parameters[34] = 1;
  // Rows from 1 with the last one included: first = 250 and end = 500 become 251 and 500.
  parameters[40] = first + 1;
  parameters[41] = end;
  const std::int32_t world = MPI_COMM_WORLD;
  return nuq::bench::median_ms_of_all([&] {
    // Null before every call, which gives the arrays back through these pointers. They are freed
    // within the timed call, so the time includes the memory, as it does in gather_ms().
    I *all_starts = nullptr, *columns = nullptr, error;
    void* values = nullptr;
    nuq_pds_assemble_csr_full(nullptr, &n, &kind, parameters, starts.data(), a.indices.data() + a.starts[first],
                              a.values.data() + a.starts[first], &all_starts, &columns, &values, nullptr, nullptr, nullptr,
                              &phase, &world, &error);
    for (void* array : {static_cast<void*>(all_starts), static_cast<void*>(columns), values}) nuq_serv_free(array);
  });
}

// What any assembly does at least: the library's own calls, for as many entries.
double gather_ms(const nuq::bench::sparse_rows<I>& a, int rank, int processes) {
  std::vector<int> counts, starts;
  const I entries = a.entries();
  for (int p = 0; p < processes; ++p) {
    // Cuts the entries evenly without regard to rows. For 10 entries and 4 processes the starts
    // are 0, 2, 5 and 7 and the counts 2, 3, 2 and 3. The start has to be stored first, because
    // the count is the next bound less this start. MPI takes both as int, so the number of entries
    // must fit one.
    starts.push_back(static_cast<int>(entries * p / processes));
    counts.push_back(static_cast<int>(entries * (p + 1) / processes) - starts[p]);
  }
  return nuq::bench::median_ms_of_all([&] {
    // MPI_Gatherv looks at the receiving array on the root alone, so the others ask for no bytes.
    auto* const columns = static_cast<I*>(nuq_serv_malloc(rank == 0 ? entries * sizeof(I) : 0, 128));
    auto* const values = static_cast<double*>(nuq_serv_malloc(rank == 0 ? entries * sizeof(double) : 0, 128));
    MPI_Gatherv(a.indices.data() + starts[rank], counts[rank], MPI_INT64_T, columns, counts.data(), starts.data(), MPI_INT64_T,
                0, MPI_COMM_WORLD);
    MPI_Gatherv(a.values.data() + starts[rank], counts[rank], MPI_DOUBLE, values, counts.data(), starts.data(), MPI_DOUBLE, 0,
                MPI_COMM_WORLD);
    nuq_serv_free(columns);
    nuq_serv_free(values);
  });
}

// Taken by value, because the indices are changed to count from 1; the caller's matrix goes on
// counting from 0 for the next call.
double product_ms(nuq::bench::sparse_rows<I> a, I vectors, I processes) {
  for (I& start : a.starts) ++start;
  for (I& column : a.indices) ++column;
  // The columns lie in one array, so 8 vectors need 8 times the rows.
  std::vector<double> x(a.rows * vectors, 1), y(x.size());
  const I kind = 11;
  const std::int32_t world = MPI_COMM_WORLD;
  return nuq::bench::median_ms_of_all([&] {
    I status;
    nuq_pds_amuxy_czarelo(&status, &a.rows, &vectors, &kind, &processes, nullptr, a.starts.data(), a.indices.data(),
                          a.values.data(), x.data(), y.data(), nullptr, &world);
  });
}

}  // namespace

int main(int argc, char** argv) {
  MPI_Init(&argc, &argv);
  int rank, processes;
  MPI_Comm_rank(MPI_COMM_WORLD, &rank);
  MPI_Comm_size(MPI_COMM_WORLD, &processes);
  const auto a = nuq::bench::grid<I>();
  // The times are arguments, so every process takes part in measuring before process 0 alone
  // prints. The last number is the time against the bare gather: 30 ms beside 20 ms gives 1.50.
  const auto report = [&](const char* name, double ms, double reference) {
    if (rank == 0) std::printf("%-28s %8.1f ms   bare gather %8.1f ms   %5.2f\n", name, ms, reference, ms / reference);
  };
  if (rank == 0) std::printf("%d processes, %.1f million entries\n", processes, 1e-6 * static_cast<double>(a.entries()));
  const double gather = gather_ms(a, rank, processes);
  report("pieces to process 0", assembly_ms(a, a.rows * rank / processes, a.rows * (rank + 1) / processes), gather);
  // Every process gives all rows here, so the ranges overlap completely, but the reference is
  // still the gather of a single copy.
  report("whole copies, added up", assembly_ms(a, 0, a.rows), gather);
  for (const I vectors : {1, 8}) {
    const double ms = product_ms(a, vectors, processes);
    if (rank == 0) std::printf("product with %d vector%-8s %8.1f ms\n", static_cast<int>(vectors), vectors > 1 ? "s" : "", ms);
  }
  MPI_Finalize();
}
