#pragma once

#include "direct_solver/call/chosen_rows.hpp"
#include "direct_solver/call/classic.hpp"

namespace nuq::solver {

// Chosen rows come last in a factor, and this may leave others without good pivots: that of a tie, say, when both of its ends
// are chosen. Such a system gets a factor in an order that only looks at its pivots. `own` keeps it, with its analysis for the
// next values, and is null where no order helps. The arrays count from 1. A status.
template <class T, class I>
int factor_in_own_order(const call_with_extras<T, I>& call, std::unique_ptr<kept_system<I>>& own, const I* start,
                        const I* columns, const T* values) {
  const I order = call.system.record.order;
  I unreported[parameter::count];  // the caller hears of the first factor
  std::copy_n(call.parameters, parameter::count, unreported);
  const call_parameters<I> parameters(unreported);
  const auto phases = [&](kept_system<I>& system) {
    return classic_phases<T, I>(system, parameters, values, call.threads, nullptr);
  };
  const auto factor = [&](kept_system<I>& system) {
    return phases(system).factor_and_refine(wanted_phases(phase::factor), 1, nullptr, 0, 0, nullptr, nullptr);
  };
  if (own != nullptr && own->has_pattern(order, start, columns) && factor(*own) == status::done) return status::done;
  own = nullptr;
  std::unique_ptr<kept_system<I>> fresh(new (std::nothrow) kept_system<I>);
  if (fresh == nullptr) return status::out_of_memory;
  int error = fresh->begin(1, order, start, columns, 1);
  if (error == status::done) error = phases(*fresh).analyse(call.system.record.kind, order, nullptr, true);
  if (error == status::done) error = factor(*fresh);
  if (error == status::done) own = std::move(fresh);
  return error == status::invalid || error == status::not_positive ? +status::done : error;
}

}  // namespace nuq::solver
