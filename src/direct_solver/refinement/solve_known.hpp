#pragma once

#include "direct_solver/refinement/known_solution.hpp"
#include "direct_solver/refinement/solutions.hpp"

namespace nuq::solver {

// Makes b of a known solution, which solve(call) should bring back, up to `most` of each unknown. `call` has all but b and x.
// Answers with the solve's status, or that there is no memory.
template <class T, class I, class Solve>
int solve_known(factor_solve_call<T, I> call, const system_units<real_of<T>>& units, real_of<T> most, const Solve& solve,
                bool& comes_back) {
  const kept_system<I>& system = call.system;
  const std::int64_t n = system.record.scalar_order;
  const known_solution<T> known(units, 0, n);
  const work_array<T> b = make_work<T>(n), x = make_work<T>(n);
  if (!known.has_memory() || !b || !x) return status::out_of_memory;
  multiply(product_letters(system.record.kind, solved_by(call.rules)), n, system.start.data(), system.columns.data(),
           call.values, 1, known.numbers(), T(0), b.get());
  call.columns = 1;
  call.b = b.get();
  call.x = x.get();
  const int error = solve(call);
  comes_back = error == status::done && known.is_near(x.get(), most);
  return error;
}

}  // namespace nuq::solver
