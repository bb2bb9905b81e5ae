/*
 * Declares the threaded sparse drivers by expanding the kernel list in kernels.def with macros of
 * its own. Each range or driver entry there names a function type from the namespace below and
 * becomes two prototypes, one with 64-bit and one with 32-bit integers. The types take everything
 * by pointer, sizes and scalars included, and the order of their arguments differs from format to
 * format, so a call can't be carried over from one to another unchanged.
 */
#pragma once

#include <nuq/export.h>

#include "sparse_blas/kernels/stubs.hpp"

// The threaded classic sparse drivers: nuq_spblas_dcsr0ng__c__mvout_omp and its like, under nuq_spblas_lp64_ with 32-bit
// integers. Their arguments are those of the kernel of the same name (kernels/families.hpp) without the range; where the kernel
// doesn't need the number of right-hand sides, n stands behind m.
namespace nuq::family::spblas::driver {

// Each row has its own start and end, in two arrays. beta comes last, behind the y it belongs to.
template <class T, class I>
using csr_mv_range = void(const I* m, const I* k, const T* alpha, const T* values, const I* columns, const I* starts,
                          const I* ends, const T* x, T* y, const T* beta);
template <class T, class I>
using csr_mm_range = void(const I* m, const I* n, const I* k, const T* alpha, const T* values, const I* columns,
                          const I* starts, const I* ends, const T* b, const I* ldb, T* c, const I* ldc, const T* beta);
// There is no separate b: c is the only argument that can be written, so it serves as input and
// output.
template <class T, class I>
using csr_sm_range = void(const I* m, const I* n, const T* alpha, const T* values, const I* columns, const I* starts,
                          const I* ends, T* c, const I* ldc, const I* other_base);
// Each entry has its own row and column index, so a count of nonzeros takes the place of the
// starts and ends. There is no beta.
template <class T, class I>
using coo_gemv = void(const I* m, const I* k, const T* alpha, const T* values, const I* rows, const I* columns,
                      const I* nonzeros, const T* x, T* y);
template <class T, class I>
using coo_mm_range = void(const I* m, const I* n, const I* k, const T* alpha, const T* values, const I* rows, const I* columns,
                          const I* nonzeros, const T* b, const I* ldb, T* c, const I* ldc, const T* beta);
template <class T, class I>
using coo_sm_range = void(const I* m, const I* n, const I* same, const T* alpha, const T* values, const I* rows,
                          const I* columns, const I* nonzeros, T* c, const I* ldc);
// Here beta stands before c, while the CSR and COO products have it at the end. Both are pointers
// to T, so a mix-up may well compile.
template <class T, class I>
using dia_mm_range = void(const I* m, const I* n, const I* k, const T* alpha, const T* values, const I* ld, const I* distances,
                          const I* diagonals, const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
// Unlike the CSR and COO forms for sm, this one takes no alpha.
template <class T, class I>
using dia_sm_range = void(const I* m, const I* n, const T* values, const I* ld, const I* distances, const I* diagonals, T* c,
                          const I* ldc, const I* found1, const I* found2, const I* found3, const I* found4);
// beta stands before y here, the reverse of csr_mv_range.
template <class T, class I>
using bsr_mv_range = void(const I* m, const I* lb, const T* alpha, const T* values, const I* columns, const I* starts,
                          const I* ends, const T* x, const T* beta, T* y);
template <class T, class I>
using bsr_symv_range = void(const I* m, const I* lb, const T* alpha, const T* values, const I* columns, const I* starts,
                            const I* ends, const T* x, T* y);

}  // namespace nuq::family::spblas::driver

extern "C" {
// Empty, so that plain kernel entries in the list declare nothing here.
#define K(name, type, family)
// The family name of an entry is looked up in the driver namespace, so a new one in the list needs
// a type of the same name above.
#define K_RANGE(stem, type, family_name)                                                            \
  NUQ_VISIBLE nuq::family::spblas::driver::family_name<type, std::int64_t> nuq_spblas_##stem##_omp; \
  NUQ_VISIBLE nuq::family::spblas::driver::family_name<type, std::int32_t> nuq_spblas_lp64_##stem##_omp;
#define K_DRIVER K_RANGE
#include "sparse_blas/kernels/kernels.def"
#undef K
}
