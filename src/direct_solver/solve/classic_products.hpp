/*
 * Picks a classic sparse product at compile time from the types of the numbers and integers, so
 * templates can call one name for every supported pair.
 */
#pragma once

#include <nuq/sparse_blas.h>

#include "blas/scalar.hpp"

// The classic sparse products by type of the numbers and of the integers.
namespace nuq {

// Other pairs of types keep this null, so calling it with them doesn't compile. `auto` lets each
// specialization have its own function type.
template <class T, class I>
inline constexpr auto csrmv = nullptr;
template <class T, class I>
inline constexpr auto csrmm = nullptr;
template <class T, class I>
inline constexpr auto bsrmv = nullptr;
template <class T, class I>
inline constexpr auto bsrmm = nullptr;
// The integer type picks the interface: csrmv with double and 32-bit integers is
// nuq_spblas_lp64_nuq_dcsrmv, with 64-bit ones nuq_spblas_nuq_dcsrmv.
#define NUQ_CLASSIC_PRODUCT(product, t, T)                                      \
  template <>                                                                   \
  inline constexpr auto product<T, std::int64_t> = nuq_spblas_nuq_##t##product; \
  template <>                                                                   \
  inline constexpr auto product<T, std::int32_t> = nuq_spblas_lp64_nuq_##t##product;
#define NUQ_CLASSIC_PRODUCTS(t, T) \
  NUQ_CLASSIC_PRODUCT(csrmv, t, T) \
  NUQ_CLASSIC_PRODUCT(csrmm, t, T) \
  NUQ_CLASSIC_PRODUCT(bsrmv, t, T) \
  NUQ_CLASSIC_PRODUCT(bsrmm, t, T)
NUQ_CLASSIC_PRODUCTS(s, float)
NUQ_CLASSIC_PRODUCTS(d, double)
NUQ_CLASSIC_PRODUCTS(c, cfloat)
NUQ_CLASSIC_PRODUCTS(z, cdouble)
#undef NUQ_CLASSIC_PRODUCT
#undef NUQ_CLASSIC_PRODUCTS

}  // namespace nuq
