#include "direct_solver/fused/instances.hpp"
