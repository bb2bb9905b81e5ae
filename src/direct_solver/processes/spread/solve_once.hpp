#pragma once

#include "direct_solver/processes/spread/drivers.hpp"

namespace nuq::solver {

// One solve without corrections, by what the record's vectors and parameters say.
template <class T, class I>
int solve_once(distributed_record<I>& record) {
  int error = spread::take_b<T, I>(&record);
  if (error == status::done) error = (record.whole.rhs_count == 1 ? spread::solve_one<T, I> : spread::solve_all<T, I>)(&record);
  return error != status::done ? error : spread::return_x<T, I>(&record);
}

}  // namespace nuq::solver
