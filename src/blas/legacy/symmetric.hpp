#pragma once

#include "blas/legacy/drivers.hpp"

// Products with a symmetric matrix on kernel libraries of the older interface, which offer whole operations only.
NUQ_LEGACY_SDCZ(symm)
NUQ_LEGACY_CZ(hemm)
