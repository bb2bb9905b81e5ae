#pragma once

#include <nuq/blas.h>

#include "blas/scalar.hpp"
#include "threading/exported_function.hpp"

// Exported names of one template: NUQ_EXPORT_SDCZ(i, amax, iamax) makes nuq_blas_isamax to nuq_blas_izamax, which are
// nuq::iamax<T>.
#define NUQ_EXPORT(name, T, routine) NUQ_EXPORT_AS(nuq_blas_##name, ::nuq::routine<T>)
#define NUQ_EXPORT_SD(a, b, routine) NUQ_EXPORT(a##s##b, float, routine) NUQ_EXPORT(a##d##b, double, routine)
#define NUQ_EXPORT_CZ(a, b, routine) NUQ_EXPORT(a##c##b, ::nuq::cfloat, routine) NUQ_EXPORT(a##z##b, ::nuq::cdouble, routine)
#define NUQ_EXPORT_SDCZ(a, b, routine) NUQ_EXPORT_SD(a, b, routine) NUQ_EXPORT_CZ(a, b, routine)

// Two names a routine: nuq_blas_dger is nuq::ger<double>, and nuq_blas_dger_omp, which takes a thread count in front of the
// arguments, is nuq::ger_omp<double>.
#define NUQ_EXPORT_OMP_SD(a, b, routine) NUQ_EXPORT_SD(a, b, routine) NUQ_EXPORT_SD(a, b##_omp, routine##_omp)
#define NUQ_EXPORT_OMP_CZ(a, b, routine) NUQ_EXPORT_CZ(a, b, routine) NUQ_EXPORT_CZ(a, b##_omp, routine##_omp)
#define NUQ_EXPORT_OMP_SDCZ(a, b, routine) NUQ_EXPORT_OMP_SD(a, b, routine) NUQ_EXPORT_OMP_CZ(a, b, routine)
