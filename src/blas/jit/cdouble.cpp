/*
 * Instantiates the generator of emitters.ipp for cdouble elements.
 */
#include "blas/jit/emitters.ipp"

NUQ_INSTANTIATE_GENERATOR(nuq::cdouble)
