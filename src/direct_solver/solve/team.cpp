#include "direct_solver/solve/team.hpp"

// Compiled once for the library and its tests.
namespace nuq::solver {

#define NUQ_SOLVE_ON_TEAM(T, I) template int solve_on_team(const solve_call<T, I>&, int);
NUQ_EACH_FACTOR(NUQ_SOLVE_ON_TEAM)

}  // namespace nuq::solver
