#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/bsr.hpp"
#include "platform/kernels/sparse/coo.hpp"
#include "platform/kernels/sparse/csr.hpp"
#include "platform/kernels/sparse/dia.hpp"
#include "platform/kernels/sparse/partial_sums.hpp"
#include "platform/kernels/sparse/skyline.hpp"
#include "sparse_blas/kernels/families.hpp"
#include "sparse_blas/kernels/one_type.h"

// Enters the kernels of one element type, which the includer sets (sparse_blas/kernels/one_type.h). The templates behind all
// its names share their loops, which are compiled here too.
namespace nuq::sparse {
namespace {

// The function has the type of its stub.
template <class Function>
kernel_row row(const char* stub, Function* function) {
  return {stub, reinterpret_cast<void*>(function)};
}

// What a name with a form calls: the family's function, which gets the form first.
template <form f, auto* function, class Function>
struct with_form;
template <form f, auto* function, class... Arguments>
struct with_form<f, function, void(Arguments...)> {
  static void call(Arguments... arguments) { function(f, arguments...); }
};

#define K(name, type, family_name)                                                       \
  NUQ_ROW_WITH_FORM("nuq_spblas_" #name, parse(#name), type, std::int64_t, family_name), \
      NUQ_ROW_WITH_FORM("nuq_spblas_lp64_" #name, parse(#name), type, std::int32_t, family_name),
#define NUQ_ROW_WITH_FORM(stub, f, type, width, family_name) \
  { stub, reinterpret_cast<void*>(with_form<f, family_name<type, width>, family::spblas::family_name<type, width>>::call) }
#define K_RANGE(stem, type, family_name) K(stem##_par, type, family_name)
#define K_DRIVER(stem, type, family_name)
const kernel_rows names_with_a_form{
#include "sparse_blas/kernels/grammar.def"
};

// `a` and `b`: what stands before and behind the type's letter. The base comes behind type and width, where there is one.
#define NUQ_STRING(letter) NUQ_STRING_OF(letter)
#define NUQ_STRING_OF(letter) #letter
#define NUQ_ROW(a, b, family_name, function, ...)                                                                      \
  row<family::spblas::family_name<NUQ_ELEMENT, std::int64_t>>(                                                         \
      "nuq_spblas_" a NUQ_STRING(NUQ_LETTER) b, function<NUQ_ELEMENT, std::int64_t __VA_OPT__(, ) __VA_ARGS__>),       \
      row<family::spblas::family_name<NUQ_ELEMENT, std::int32_t>>(                                                     \
          "nuq_spblas_lp64_" a NUQ_STRING(NUQ_LETTER) b, function<NUQ_ELEMENT, std::int32_t __VA_OPT__(, ) __VA_ARGS__>)
#define NUQ_BLOCK_ROWS(name, family_name) \
  NUQ_ROW("", #name, family_name, name, 1), NUQ_ROW("cspblas_", #name, family_name, name, 0)
const kernel_rows other_names{
    NUQ_BLOCK_ROWS(bsrmmgen, bsr_mm),
    NUQ_BLOCK_ROWS(bsrmmdiag, bsr_mm),
    NUQ_BLOCK_ROWS(bsrmmskew, bsr_mm),
    NUQ_BLOCK_ROWS(bsrmmsym, bsr_triangle_mm),
    NUQ_BLOCK_ROWS(bsrmmtr, bsr_triangle_mm),
#if NUQ_COMPLEX
    NUQ_BLOCK_ROWS(bsrmmher, bsr_triangle_mm),
#endif
    NUQ_ROW("", "bsr_gauss", bsr_sm, bsr_gauss, 1),
    NUQ_ROW("", "bsr_cspblas_gauss", bsr_sm, bsr_gauss, 0),
    NUQ_ROW("", "bsc_gauss", bsr_sm, bsc_gauss, 1),
    NUQ_ROW("", "bsc_cspblas_gauss", bsr_sm, bsc_gauss, 0),
    NUQ_ROW("", "bsr_invdiag", bsr_diagonal_sm, bsr_invdiag, 1),
    NUQ_ROW("", "bsr_cspblas_invdiag", bsr_diagonal_sm, bsr_invdiag, 0),
    NUQ_ROW("", "skymmgk", sky_mm, skymmgk),
    NUQ_ROW("", "skymmsk", sky_symmetric_mm, skymmsk),
    NUQ_ROW("", "skymmkk", sky_antisymmetric_mm, skymmkk),
    NUQ_ROW("", "skysvk", sky_sv, skysvk),
    NUQ_ROW("", "ones", set_scalar, ones),
    NUQ_ROW("", "neones", set_scalar, neones),
    NUQ_ROW("", "zeros", set_zero, zeros),
    NUQ_ROW("", "zerocheck", is_zero, zerocheck),
    NUQ_ROW("", "matcopy", copy_buffered, matcopy),
    NUQ_ROW("", "split_par", add_copies, split_par),
    NUQ_ROW("", "split_syml_par", add_slices, split_syml_par),
    NUQ_ROW("", "split_symu_par", add_slices, split_symu_par),
};

}  // namespace
}  // namespace nuq::sparse
