/*
 * Builds, at compile time, tables that lead from the slot of a form to the classic driver of that
 * form. The grammar's entries are expanded for one value type, index width and storage at a time,
 * and those that fit put their function where their parsed name points. Callers look up
 * classic_drivers by slot and must check for null, since slots without an entry stay empty.
 */
#pragma once

#include <array>
#include <type_traits>

#include "sparse_blas/drivers.hpp"
#include "sparse_blas/form.hpp"

// The classic drivers of products with dense matrices, by the form that their names say.
namespace nuq {

enum class classic_storage { csr, coo };

template <class T, class I>
using classic_mm = void(const I* m, const I* n, const I* k, const T* alpha, const T* values, const I* second, const I* third,
                        const I* fourth, const T* b, const I* ldb, T* c, const I* ldc, const T* beta);
template <class T, class I>
using classic_mm_table = std::array<classic_mm<T, I>*, form_slots>;

constexpr bool is_family(std::string_view family, classic_storage storage) {
  if (storage == classic_storage::coo) return family == "coo_mm_range";
  return family == "csr_mm_range" || family == "csr_mm";
}

template <class T, class I, classic_storage storage>
constexpr classic_mm_table<T, I> make_classic_table() {
  classic_mm_table<T, I> table{};
// The form comes from the entry's name and not from the function's, which may have a suffix.
// Indices of 4 bytes take the lp64 functions.
#define NUQ_ENTER(name, type, family, function)                           \
  if constexpr (std::is_same_v<type, T> && is_family(#family, storage)) { \
    if constexpr (sizeof(I) == 4)                                         \
      table[slot(parse(#name))] = nuq_spblas_lp64_##function;             \
    else                                                                  \
      table[slot(parse(#name))] = nuq_spblas_##function;                  \
  }
#define K(name, type, family) NUQ_ENTER(name, type, family, name)
// A stem abc is parsed as abc, but the function entered is abc_omp.
#define K_RANGE(stem, type, family) NUQ_ENTER(stem, type, family, stem##_omp)
#define K_DRIVER K_RANGE
#include "sparse_blas/kernels/grammar.def"
#undef K_DRIVER
#undef K_RANGE
#undef K
#undef NUQ_ENTER
  return table;
}

template <class T, class I, classic_storage storage>
inline constexpr classic_mm_table<T, I> classic_drivers = make_classic_table<T, I, storage>();

}  // namespace nuq
