/* Complex element types, the same in memory for C and C++ callers. */
#ifndef NUQ_TYPES_H
#define NUQ_TYPES_H

#include <stdint.h>

#ifdef __cplusplus
#include <complex>
typedef std::complex<float> nuq_cfloat;
typedef std::complex<double> nuq_cdouble;
#else
#include <complex.h>
typedef float _Complex nuq_cfloat;
typedef double _Complex nuq_cdouble;
#endif

#endif
