// Right-hand sides on their way into the factor's order, and solutions on their way back. Process 0 moves them, since it is
// where the caller's pieces are put together.

#include <nuq/direct_solver.h>

#include "direct_solver/processes/spread/drivers.hpp"
#include "direct_solver/solve/caller_order.hpp"
#include "direct_solver/solve/solve_part.hpp"
#include "threading/paying_threads.hpp"

namespace nuq::solver {
namespace {

template <class T, class I>
class row_order {
 public:
  // Keeps references into the record, which therefore has to outlive this object. The part of the
  // solve is chosen once, and both directions take their first row from it.
  explicit row_order(const distributed_record<I>& record)
      : record_(record),
        whole_(record.whole),
        n_(whole_.scalar_order),
        columns_(whole_.rhs_count),
        part_(chosen_part(whole_, whole_.parameters, record.vectors.step, record.lacks_last_rows)) {}

  // All processes have to call this, as it ends in a broadcast that leaves the full vectors on
  // each of them.
  int take_b() const {
    T* const inner = static_cast<T*>(vectors().inner);
    if (is_root()) {
      gather(threads(), shares(part_.first_read), rows(),
             static_cast<const T*>(parameter(parameter::spread) > NUQ_PDS_ON_FIRST ? vectors().together : vectors().b), inner);
      // Gathering starts at first_read, so the rows ahead of it would otherwise carry old numbers
      // into the solve.
      for (std::int64_t j = 0; j < columns_; ++j) std::fill_n(inner + j * n_, part_.first_read, T(0));
    }
    record_.processes.broadcast(inner, n_ * columns_);
    return status::done;
  }

  // Spread solutions go to `together` first; otherwise solution_replaces_rhs picks x or b.
  int return_x() const {
    const std::int64_t spread = parameter(parameter::spread);
    T* const to = static_cast<T*>(spread == NUQ_PDS_ROWS_TO_ROWS                     ? vectors().together
                                  : parameter(parameter::solution_replaces_rhs) == 0 ? vectors().x
                                                                                     : vectors().b);
    if (is_root()) {
      scatter(threads(), shares(part_.first_written), rows(), static_cast<const T*>(vectors().inner), to);
    }
    // Here each process receives all n_ * columns_ numbers, so its target needs room for them, not
    // just for its own rows.
    if (spread == NUQ_PDS_ROWS_TO_ALL) record_.processes.broadcast(to, n_ * columns_);
    return status::done;
  }

 private:
  bool is_root() const { return record_.processes.rank() == 0; }
  const solve_vectors& vectors() const { return record_.vectors; }
  std::int64_t parameter(int number) const { return whole_.parameters[number]; }
  vector_shares<true> shares(std::int64_t first) const { return {first, n_, columns_}; }
  caller_rows<T, I> rows() const { return {whole_.permutation.data(), nullptr, nullptr, false}; }
  int threads() const {
    // Counts the bytes read and written: a million rows, one column and 8-byte numbers make 16
    // million.
    return paying_threads(static_cast<int>(record_.threads), 0, static_cast<double>(n_ * columns_) * 2 * sizeof(T));
  }

  // Declared ahead of the members that are computed from it and from `whole_`, since they are
  // initialized in this order.
  const distributed_record<I>& record_;
  const solver_record<I>& whole_;
  std::int64_t n_, columns_;
  solve_part<I> part_;
};

}  // namespace
}  // namespace nuq::solver

// `step` is the method to call, on an object that lives only for this one call.
#define NUQ_ROW_ORDER(name, step, T, I)                                      \
  extern "C" std::int32_t name(nuq::solver::distributed_record<I>* record) { \
    return nuq::solver::row_order<T, I>(*record).step();                     \
  }
NUQ_SPREAD_BUILDS(NUQ_ROW_ORDER, fwd_perm_sol, take_b)
NUQ_SPREAD_BUILDS(NUQ_ROW_ORDER, bwd_perm_sol, return_x)
