#pragma once

#include <array>
#include <type_traits>

#include "sparse_blas/drivers.hpp"
#include "sparse_blas/form.hpp"

// The classic drivers of triangular solves in place, by the form that their names say. They have dense matrices by rows for
// base 0 and by columns for base 1.
namespace nuq {

template <class T, class I>
using classic_csr_solve = family::spblas::driver::csr_sm_range<T, I>;
template <class T, class I>
using classic_coo_solve = family::spblas::driver::coo_sm_range<T, I>;

template <class Driver, class T, class I>
constexpr std::array<Driver*, form_slots> make_solve_table() {
  std::array<Driver*, form_slots> table{};
#define K(name, type, family)
#define K_RANGE(stem, type, family)                                                                   \
  if constexpr (std::is_same_v<type, T> && std::string_view(#family).ends_with("_sm_range")) {        \
    if constexpr (sizeof(I) == 4 && std::is_same_v<Driver*, decltype(&nuq_spblas_lp64_##stem##_omp)>) \
      table[slot(parse(#stem))] = nuq_spblas_lp64_##stem##_omp;                                       \
    else if constexpr (sizeof(I) == 8 && std::is_same_v<Driver*, decltype(&nuq_spblas_##stem##_omp)>) \
      table[slot(parse(#stem))] = nuq_spblas_##stem##_omp;                                            \
  }
#define K_DRIVER K_RANGE
#include "sparse_blas/kernels/grammar.def"
#undef K_DRIVER
#undef K_RANGE
#undef K
  return table;
}

template <class T, class I>
inline constexpr auto classic_csr_solves = make_solve_table<classic_csr_solve<T, I>, T, I>();
template <class T, class I>
inline constexpr auto classic_coo_solves = make_solve_table<classic_coo_solve<T, I>, T, I>();

}  // namespace nuq
