// Corrections of solutions that another program has found with the factor of a spread matrix.

#include <nuq/direct_solver.h>

#include "direct_solver/processes/spread/drivers.hpp"
#include "direct_solver/processes/spread/solutions.hpp"

namespace nuq::solver {
namespace {

// As many as the caller's parameters say.
template <class T, class I>
int make_corrections(distributed_record<I>& record) {
  I* const parameters = record.whole.parameters;
  refinement<T> wanted;
  wanted.allowed = parameters[parameter::refinement_allowed];
  wanted.makes_all = true;
  // Cleared first, so that an early return doesn't leave the count of a previous call.
  parameters[parameter::refinement_done] = 0;
  if (wanted.allowed <= 0) return status::done;
  row_ways<I> ways;
  if (const int error = ways.find(record, record.own); error != status::done) return error;

  const I spread = parameters[parameter::spread];
  const bool is_root = record.processes.rank() == 0;
  const range own = ways.rows_of(record.processes.rank()), whole{0, record.order}, none{0, 0};
  // Rows that a process holds: its own if they are spread, all if it is process 0 or each process
  // has a full copy, otherwise none. Of 100 rows gathered on process 0, the others thus hold the
  // empty range 0 to 0.
  const auto rows = [&](bool are_own, bool are_everywhere) { return are_own ? own : are_everywhere || is_root ? whole : none; };
  // The record goes without the caller's vectors during the run, which gets b and x from this copy
  // instead. They are put back before the error is returned, so the caller finds its pointers
  // unchanged either way.
  const solve_vectors given = std::exchange(record.vectors, {});
  typename refinement<T>::outcome end;
  const int error = spread_solutions<T, I>(record, ways,
                                           {rows(spread > NUQ_PDS_ON_FIRST, false),
                                            rows(spread == NUQ_PDS_ROWS_TO_ROWS, spread == NUQ_PDS_ROWS_TO_ALL),
                                            static_cast<const T*>(given.b), static_cast<T*>(given.x)})
                        .run(wanted, true, end);
  record.vectors = given;
  parameters[parameter::refinement_done] = static_cast<I>(end.corrections);
  return error;
}

}  // namespace
}  // namespace nuq::solver

#define NUQ_SPREAD_REFINEMENT(name, step, T, I) \
  extern "C" I name(nuq::solver::distributed_record<I>* record) { return nuq::solver::make_corrections<T, I>(*record); }
NUQ_SPREAD_BUILDS(NUQ_SPREAD_REFINEMENT, refinement, refine)
