#pragma once

#include "blas/legacy/drivers.hpp"

// Triangular products and solves on kernel libraries of the older interface, which offer whole operations only.
NUQ_LEGACY_SDCZ(trmm)
NUQ_LEGACY_SDCZ(trsm)
