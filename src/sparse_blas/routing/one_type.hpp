/*
 * Turns the includer's three macros into C entry points, thin wrappers that pack their pointers
 * into a storage type and call a routing template such as mv or sm on it. Beneath them lie
 * constant tables of kernels, made once for 64-bit and once for 32-bit integers; those indexed by
 * form are filled at compile time from grammar.def. The tables have to stand before the wrappers,
 * because a wrapper instantiates the templates that read them.
 */
#include <nuq/sparse_blas.h>

#include "sparse_blas/routing/bsr.hpp"
#include "sparse_blas/routing/coo.hpp"
#include "sparse_blas/routing/csr.hpp"
#include "sparse_blas/routing/dia.hpp"
#include "sparse_blas/routing/routines.hpp"
#include "sparse_blas/routing/simplified.hpp"
#include "sparse_blas/routing/sky.hpp"
#include "sparse_blas/routing/solves.hpp"

#include "sparse_blas/kernels/one_type.h"  // behind whatever reads the rows of all types

// Defines the exported routines of one element type, which the includer sets (kernels/one_type.h), and the tables of what they
// call.
namespace nuq::sparse_routing {
namespace {

// One pass over grammar.def fills both, so that the two widths can't differ in what they have.
struct both_widths {
  targets<NUQ_ELEMENT, std::int64_t> wide;
  targets<NUQ_ELEMENT, std::int32_t> narrow;
};
constexpr both_widths filled() {
  both_widths all;
// The family chooses the table, the parsed stem the place in it. A stem such as
// dcsr0ng__c__mvout_par puts nuq_spblas_dcsr0ng__c__mvout_par into wide and
// nuq_spblas_lp64_dcsr0ng__c__mvout_par into narrow.
#define NUQ_ENTER(stem, ending, family_name)                                  \
  all.wide.NUQ_TABLE_##family_name[parse(#stem)] = nuq_spblas_##stem##ending; \
  all.narrow.NUQ_TABLE_##family_name[parse(#stem)] = nuq_spblas_lp64_##stem##ending;
#define K(name, type, family_name) NUQ_ENTER(name, , family_name)
// The ending belongs to the symbol but not to the form, so it stays out of the string that is
// parsed.
#define K_RANGE(stem, type, family_name) NUQ_ENTER(stem, _omp, family_name)
// Rows of this sort make no entry; the empty macro lets them vanish.
#define K_DRIVER(stem, type, family_name)
#include "sparse_blas/kernels/grammar.def"
#undef K
#undef K_RANGE
#undef K_DRIVER
  return all;
}

}  // namespace

// Pasting keeps the preprocessor from expanding its operands, so NUQ_LETTER would end up in the
// name itself. The second level expands it first: nuq_spblas_, c and skymmgk give
// nuq_spblas_cskymmgk.
#define NUQ_JOIN_TWICE(a, b, c) a##b##c
#define NUQ_JOIN(a, b, c) NUQ_JOIN_TWICE(a, b, c)
// The order matters in both pairs: callers index them with the base, 0 or 1.
#define NUQ_KERNEL_PAIR(prefix, zero_based, one_based) \
  {NUQ_JOIN(prefix, NUQ_LETTER, zero_based), NUQ_JOIN(prefix, NUQ_LETTER, one_based)}
#define NUQ_PRODUCT_PAIR(prefix, kind) {NUQ_JOIN(prefix##cspblas_, NUQ_LETTER, kind), NUQ_JOIN(prefix, NUQ_LETTER, kind)}
#if NUQ_COMPLEX
#define NUQ_HERMITIAN bsrmmher
#else
// A real Hermitian matrix is symmetric. The entry is still needed, because add_blocks chooses by
// the kind letter without a look at the element type.
#define NUQ_HERMITIAN bsrmmsym
#endif

// width names the member of both_widths that fits I, and prefix must belong to the same width. The
// block kernels are set by name, but the four skyline kernels by position, so their order has to
// follow the members of skyline_kernels.
#define NUQ_TABLES(I, prefix, width)                                                                                       \
  template <>                                                                                                              \
  inline constexpr targets<NUQ_ELEMENT, I> targets_of<NUQ_ELEMENT, I> = filled().width;                                    \
  template <>                                                                                                              \
  inline constexpr block_kernels<NUQ_ELEMENT, I> blocks_of<NUQ_ELEMENT, I> = {                                             \
      .general = NUQ_PRODUCT_PAIR(prefix, bsrmmgen),                                                                       \
      .diagonal = NUQ_PRODUCT_PAIR(prefix, bsrmmdiag),                                                                     \
      .antisymmetric = NUQ_PRODUCT_PAIR(prefix, bsrmmskew),                                                                \
      .symmetric = NUQ_PRODUCT_PAIR(prefix, bsrmmsym),                                                                     \
      .hermitian = NUQ_PRODUCT_PAIR(prefix, NUQ_HERMITIAN),                                                                \
      .triangular = NUQ_PRODUCT_PAIR(prefix, bsrmmtr),                                                                     \
      .solve = NUQ_KERNEL_PAIR(prefix, bsr_cspblas_gauss, bsr_gauss),                                                      \
      .solve_transposed = NUQ_KERNEL_PAIR(prefix, bsc_cspblas_gauss, bsc_gauss),                                           \
      .solve_diagonal = NUQ_KERNEL_PAIR(prefix, bsr_cspblas_invdiag, bsr_invdiag)};                                        \
  template <>                                                                                                              \
  inline constexpr skyline_kernels<NUQ_ELEMENT, I> skyline_of<NUQ_ELEMENT, I> = {                                          \
      NUQ_JOIN(prefix, NUQ_LETTER, skymmgk), NUQ_JOIN(prefix, NUQ_LETTER, skymmsk), NUQ_JOIN(prefix, NUQ_LETTER, skymmkk), \
      NUQ_JOIN(prefix, NUQ_LETTER, skysvk)};
NUQ_TABLES(std::int64_t, nuq_spblas_, wide)
NUQ_TABLES(std::int32_t, nuq_spblas_lp64_, narrow)

}  // namespace nuq::sparse_routing

// The names in these macros are the parameters that NUQ_SPBLAS_ARGS declares, so a new name there
// needs one here. Fields are filled by position: rows and columns of COO have the same type, and
// an exchange of them would compile and compute with the transpose.
#define NUQ_MADE_csr(T, I, ends) compressed<T, I, false>(values, indices, ends)
#define NUQ_MADE_csc(T, I, ends) compressed<T, I, true>(values, indices, ends)
#define NUQ_MADE_bsr(T, I, ends) blocks<T, I>(values, indices, ends, lb)
#define NUQ_MADE_coo(T, I, ends) entries<T, I>(values, rows, columns, nonzeros)
#define NUQ_MADE_dia(T, I, ends) diagonals<T, I>(values, ld, distances, diagonals)
#define NUQ_MADE_sky(T, I, ends) skyline<T, I>(values, pointers)

// What follows the storage in a call, in the order of the routing template's parameters. The
// solves have no k, as their matrix is square.
#define NUQ_PASSED_mv operation, m, k, alpha, descriptor, x, beta, y
#define NUQ_PASSED_mm operation, m, n, k, alpha, descriptor, b, ldb, beta, c, ldc
#define NUQ_PASSED_sv operation, m, alpha, descriptor, x, y
#define NUQ_PASSED_sm operation, m, n, alpha, descriptor, b, ldb, c, ldc
#define NUQ_PASSED_gemv operation, m, x, y
#define NUQ_PASSED_symv triangle, m, x, y
#define NUQ_PASSED_trsv triangle, operation, diagonal, m, x, y

// The routine's name is unqualified on purpose: the storage type lies in nuq::sparse_routing, and
// lookup by argument finds the template there.
#define NUQ_ROUTINE(name, routine, T, I, storage)                                                      \
  extern "C" void name(NUQ_SPBLAS_ARGS_##routine(T, I, storage)) {                                     \
    routine(nuq::sparse_routing::NUQ_MADE_##storage(T, I, NUQ_STARTS_AND_ENDS), NUQ_PASSED_##routine); \
  }
// These routines have no descriptor to read a base from, so the list gives it, and it goes in
// right behind the storage.
#define NUQ_SIMPLE_ROUTINE(name, routine, T, I, storage, base)                                           \
  extern "C" void name(NUQ_SPBLAS_ARGS_##routine(T, I, storage)) {                                       \
    routine(nuq::sparse_routing::NUQ_MADE_##storage(T, I, NUQ_ONE_POINTER), base, NUQ_PASSED_##routine); \
  }
// This counts as one macro argument until it is expanded, and then becomes two for the
// constructor.
#define NUQ_STARTS_AND_ENDS starts, ends
// A row ends where the next begins: pointers of 0, 2, 5 give starts 0, 2 and ends 2, 5. So the
// array needs one element more than there are rows.
#define NUQ_ONE_POINTER pointers, pointers + 1
#define NUQ_ALL_ROUTINES(...) NUQ_SPBLAS_ROUTINES(__VA_ARGS__)  // expands the letter first
NUQ_ALL_ROUTINES(NUQ_ROUTINE, NUQ_SIMPLE_ROUTINE, NUQ_LETTER, NUQ_ELEMENT)
