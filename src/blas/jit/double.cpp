/*
 * Compiles the kernel generator and all its emitters for double.
 */
#include "blas/jit/emitters.ipp"

NUQ_INSTANTIATE_GENERATOR(double)
