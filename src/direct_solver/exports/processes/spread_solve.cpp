// Solves with the factor of a spread matrix, for vectors in its own order.

#include "direct_solver/processes/spread/solve.hpp"

#include "direct_solver/processes/spread/drivers.hpp"

namespace nuq::solver {
namespace {

// Solves in place: `inner` holds the right-hand sides before and the solutions after. Columns lie
// scalar_order numbers apart, so an order of 300 with 2 columns takes 600 numbers.
template <class T, class I>
int solve_inner(distributed_record<I>& record, std::int64_t columns) {
  const columns_view<T> x{static_cast<T*>(record.vectors.inner), record.whole.scalar_order, columns};
  return solve_with_factor<T, I>(record, tree_vectors<T>(x), solve_from_copies<T, I>);
}

}  // namespace
}  // namespace nuq::solver

// The view covers the first column alone, whatever rhs_count says.
#define NUQ_SOLVE_ONE(name, step, T, I)                                      \
  extern "C" std::int32_t name(nuq::solver::distributed_record<I>* record) { \
    return nuq::solver::solve_inner<T, I>(*record, 1);                       \
  }
// Takes the number of columns from the record, which has to agree with what was put into `inner`.
#define NUQ_SOLVE_ALL(name, step, T, I)                                      \
  extern "C" std::int32_t name(nuq::solver::distributed_record<I>* record) { \
    return nuq::solver::solve_inner<T, I>(*record, record->whole.rhs_count); \
  }
NUQ_SPREAD_BUILDS(NUQ_SOLVE_ONE, slv_omp_driver, solve_one)
NUQ_SPREAD_BUILDS(NUQ_SOLVE_ALL, slv_omp_driver_nrhs, solve_all)
