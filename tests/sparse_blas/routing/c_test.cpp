/*
 * Runs the shared routing tests for the element type nuq_cfloat.
 */
#include "sparse_blas/routing/check_routines.hpp"

NUQ_TEST_ROUTINES(c, nuq_cfloat)
