// What the phases call to factor and to solve.
#include "direct_solver/fused/instances.hpp"
