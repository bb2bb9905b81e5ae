// Kernels that the unthreaded BLAS has as they are.

#include "blas/kernels/stubs.hpp"
#include "platform/core/reference/blas.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// clang-format off
#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name, nuq_ref_##name),
const kernel_rows behind_threaded_drivers = {
    K(dsdot, , ) K(sdsdot, , ) NUQ_SDCZ(, axpby, )
    NUQ_SD(, rot, ) NUQ_CS_ZD(, rot, )

    NUQ_SD(, symv, ) NUQ_SDCZ(, trmv, ) NUQ_SDCZ(, trsv, )

    NUQ_CZ(, gemm3m, )
};
#undef K

#define K(name, T, family) NUQ_KERNEL(nuq_blas_##name, nuq_ref_##name),
const kernel_rows exported_as_they_are = {
    NUQ_SD(, rotmg, ) K(scabs1, , ) K(dcabs1, , )
    NUQ_SD(, sbmv, ) NUQ_CZ(, hbmv, ) NUQ_SDCZ(, gbmv, )
    NUQ_SDCZ(, tpmv, ) NUQ_SDCZ(, tpsv, ) NUQ_SDCZ(, tbmv, ) NUQ_SDCZ(, tbsv, )
};
#undef K

// The older interface has rank-k names of its own.
#define K(name, T, family) NUQ_KERNEL(nuq_blas_##name##_pst, nuq_ref_##name),
const kernel_rows older_rank_k = {
    NUQ_SDCZ(, syrk, ) NUQ_CZ(, herk, )
    NUQ_KERNEL(nuq_blas_ssyrk_4k, nuq_ref_ssyrk), NUQ_KERNEL(nuq_blas_dsyrk_4k, nuq_ref_dsyrk),
};
#undef K
// clang-format on

}  // namespace
}  // namespace nuq
