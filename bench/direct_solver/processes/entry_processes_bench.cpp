// A system solved by processes through the public entry: with rows spread over them, the factor in memory and on disk, and with
// the whole matrix on process 0.
// Run by hand: OMP_NUM_THREADS=2 mpiexec.mpich -n 4 build/release/bin/direct_solver.processes.entry_processes_bench [side]

#include <nuq/direct_solver.h>

#include <cstdio>

#include "direct_solver/processes/on_processes.hpp"

namespace {

using namespace nuq;
using namespace nuq::bench;

enum class way { spread, on_disk, on_first };

// One system as a caller of the public entry has it: the handle, zero at first, ties the phases
// together. They have to run in the order analysis, factorisation, solve, and on all processes, as
// each call gets the communicator of all. The matrix is only referred to and must outlive the
// object.
struct user {
  const distributed::group& all;
  const test::sparse_matrix<double, I>& a;  // from 1
  I first = 0, end = 0;
  void* handle[64] = {};
  I parameters[64] = {};
  std::vector<I> start;
  std::vector<double> b, x;

  user(const distributed::group& all, const test::sparse_matrix<double, I>& a, way how)
      : all(all), a(a), first(0), end(all.rank() == 0 ? a.n : 0) {
    const bool is_spread = how != way::on_first;
    // Neighbours compute the same bound, so no row is lost or given twice: of 10 rows on 4
    // processes, process 1 has those from 2 up to 5, process 2 those from 5 up to 7. Without
    // spreading, process 0 keeps all rows and the others none.
    if (is_spread) first = a.n * all.rank() / all.size(), end = a.n * (all.rank() + 1) / all.size();
    parameters[NUQ_PDS_ARE_SET] = 1;
    parameters[NUQ_PDS_SPREAD] = is_spread ? NUQ_PDS_ROWS_TO_FIRST : NUQ_PDS_ON_FIRST;
    parameters[NUQ_PDS_OUT_OF_CORE] = how == way::on_disk;
    // The range from 0 without its end becomes one from 1 with its end: 2 up to 5 is told as rows
    // 3 to 5.
    parameters[NUQ_PDS_FIRST_ROW] = first + 1;
    parameters[NUQ_PDS_LAST_ROW] = end;
    start.assign(a.row_start.begin() + first, a.row_start.begin() + end + 1);
    // The starts of the own rows have to begin at 1 again: if the first is 13, each loses 12.
    // run() moves the values and columns on by the same 12 entries, while the column numbers stay
    // those of the whole matrix.
    for (I& s : start) s -= a.row_start[first] - 1;
    b.assign(end - first, 1);
    x.resize(a.n);
  }
  ~user() { run(NUQ_PDS_RELEASE); }

  void run(I phase) {
    const I one = 1, silent = 0, kind = a.kind, skipped = a.row_start[first] - 1;
    const std::int32_t communicator = MPI_COMM_WORLD;
    I error;
    nuq_cpds_zarelo(handle, &one, &one, &kind, &phase, &a.n, a.values.data() + skipped, start.data(),
                    a.columns.data() + skipped, nullptr, &one, parameters, &silent, b.data(), x.data(), &error, &communicator);
    // Ends all processes, since the others could wait for this one in a joint call.
    if (error != 0) MPI_Abort(MPI_COMM_WORLD, 1);
  }
};

}  // namespace

int main(int argc, char** argv) {
  return run_on_processes(argc, argv, [&](const distributed::group& all) {
    const I side = argc > 1 ? std::atoi(argv[1]) : 40;
    for (const int kind : {2, 11}) {
      const auto a =
          test::with_strong_diagonal(test::make_matrix<double, I>(test::grid_pattern(side, side, side), kind)).one_based();
      for (const auto& [how, name] :
           {std::pair(way::spread, "spread:"), {way::on_disk, "on disk:"}, {way::on_first, "on process 0:"}}) {
        // Goes out of scope with each round, also through the continue below, so every process
        // releases its handle before the next system.
        user u(all, a, how);
        const double analysis = median_ms(all, [&] { u.run(NUQ_PDS_ANALYSE); });
        const double factorisation = median_ms(all, [&] { u.run(NUQ_PDS_FACTOR); });
        const double solve = median_ms(all, [&] { u.run(NUQ_PDS_SOLVE); });
        if (all.rank() != 0) continue;
        std::printf("%d processes, side %ld, kind %2d, %-12s analysis %6.1f ms, factorisation %6.1f ms, solve %5.1f ms\n",
                    all.size(), static_cast<long>(side), kind, name, analysis, factorisation, solve);
      }
    }
  });
}
