/*
 * Instantiates panel assembly, factorisation and updates explicitly for each pair of number and
 * index type in use.
 */
#include "platform/core/solver/supernode/assemble.hpp"
#include "platform/core/solver/supernode/update.hpp"

// What many files do with panels, compiled once.
namespace nuq::solver {

// These signatures must match the templates' declarations exactly: a parameter changed there has
// to change here too, or this no longer compiles.
#define NUQ_FACTOR_WORK(T, I)                                                                                                 \
  template void assemble(const factor<T, I>&, const value_map<I>&, const I*, I, const factor_rules&, const matrix_values<T>&, \
                         I, I);                                                                                               \
  template std::int64_t factor_panel(const panel<T, I>&, const factor_rules&, pivot_limits, pivot_counts&, T*);               \
  template void update_panel(const panel<T, I>&, const panel<T, I>&, I, const factor_rules&, const blocks&, const position*,  \
                             position*, T*);
// Four number types times two index widths, three templates each: 24 instantiations.
NUQ_EACH_FACTOR(NUQ_FACTOR_WORK)

}  // namespace nuq::solver
