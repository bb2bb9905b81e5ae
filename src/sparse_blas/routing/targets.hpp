/*
 * Keeps the function pointers through which the routines reach their kernels, one set for each
 * pair of element and integer type. Kernels with many variants stand in tables indexed by a form;
 * those of blocks and skylines are plain members. The macros map a row's family to the member that
 * it fills, and the variable templates at the end are what callers read.
 */
#pragma once

#include <array>

#include "sparse_blas/drivers.hpp"
#include "sparse_blas/form.hpp"

// Tables of the kernels and drivers that the routines call, by form. one_type.hpp fills them from the rows that make the names.
namespace nuq::sparse_routing {

template <class Function>
struct table {
  // The braces make the slots null, and a form that no row fills stays so.
  std::array<Function*, form_slots> functions{};
  constexpr Function* operator[](const form& f) const { return functions[slot(f)]; }
  // Returns a reference, so that a table can be filled within a constant expression.
  constexpr Function*& operator[](const form& f) { return functions[slot(f)]; }
};

template <class T, class I>
struct targets {
  table<family::spblas::driver::csr_mv_range<T, I>> csr_mv;
  table<family::spblas::driver::csr_mm_range<T, I>> csr_mm;
  table<family::spblas::csr_sv<T, I>> csr_sv;
  table<family::spblas::driver::csr_sm_range<T, I>> csr_sm;

  table<family::spblas::coo_mv_range<T, I>> coo_mv;
  table<family::spblas::coo_mv<T, I>> coo_diagonal_mv;
  table<family::spblas::driver::coo_mm_range<T, I>> coo_mm;
  table<family::spblas::coo_sv<T, I>> coo_sv;
  table<family::spblas::driver::coo_sm_range<T, I>> coo_sm;

  table<family::spblas::dia_mv_range<T, I>> dia_mv;
  table<family::spblas::driver::dia_mm_range<T, I>> dia_mm;
  table<family::spblas::dia_sv<T, I>> dia_sv;
  table<family::spblas::dia_diagonal_sv<T, I>> dia_diagonal_sv;
  table<family::spblas::driver::dia_sm_range<T, I>> dia_sm;
  table<family::spblas::dia_diagonal_sm<T, I>> dia_diagonal_sm;

  table<family::spblas::driver::bsr_mv_range<T, I>> bsr_gemv;
  table<family::spblas::driver::bsr_symv_range<T, I>> bsr_symv;

  // Gives the rows of coo_mm_buffered a place of their own, apart from coo_mm.
  table<family::spblas::coo_mm_buffered<T, I>> only_for_drivers;
};

// The rows' families and the tables that they fill.
#define NUQ_TABLE_csr_mv_range csr_mv
// Shares its table with csr_mv_range, so equal forms from the two families would meet in one slot.
#define NUQ_TABLE_csr_mv csr_mv
#define NUQ_TABLE_csr_mm_range csr_mm
#define NUQ_TABLE_csr_mm csr_mm
#define NUQ_TABLE_csr_sv csr_sv
#define NUQ_TABLE_csr_sm_range csr_sm
#define NUQ_TABLE_coo_mv_range coo_mv
// Not the table of the same name: coo_mv holds the kernels that work on a range, which have
// another type.
#define NUQ_TABLE_coo_mv coo_diagonal_mv
#define NUQ_TABLE_coo_mm_range coo_mm
#define NUQ_TABLE_coo_sv coo_sv
#define NUQ_TABLE_coo_sm_range coo_sm
#define NUQ_TABLE_dia_mv_range dia_mv
#define NUQ_TABLE_dia_mm_range dia_mm
#define NUQ_TABLE_dia_sv dia_sv
#define NUQ_TABLE_dia_diagonal_sv dia_diagonal_sv
#define NUQ_TABLE_dia_sm_range dia_sm
#define NUQ_TABLE_dia_diagonal_sm dia_diagonal_sm
#define NUQ_TABLE_bsr_mv_range bsr_gemv
#define NUQ_TABLE_bsr_symv_range bsr_symv
#define NUQ_TABLE_coo_mm_buffered only_for_drivers

// The kernels of blocks, of base 0 and 1, and of skyline matrices.
template <class T, class I>
struct block_kernels {
  // The index is the base itself, 0 or 1.
  template <class Function>
  using both = std::array<Function*, 2>;
  both<family::spblas::bsr_mm<T, I>> general, diagonal, antisymmetric;
  both<family::spblas::bsr_triangle_mm<T, I>> symmetric, hermitian, triangular;
  both<family::spblas::bsr_sm<T, I>> solve, solve_transposed;
  both<family::spblas::bsr_diagonal_sm<T, I>> solve_diagonal;
};
template <class T, class I>
struct skyline_kernels {
  family::spblas::sky_mm<T, I>* triangular;
  family::spblas::sky_symmetric_mm<T, I>* symmetric;
  family::spblas::sky_antisymmetric_mm<T, I>* antisymmetric;
  family::spblas::sky_sv<T, I>* solve;
};

// one_type.hpp specializes these for its type.
template <class T, class I>
inline constexpr targets<T, I> targets_of{};
// A pair of types without a specialization still compiles and has null pointers. The
// specialization must be declared before the first use that would instantiate the general one.
template <class T, class I>
inline constexpr block_kernels<T, I> blocks_of{};
template <class T, class I>
inline constexpr skyline_kernels<T, I> skyline_of{};

}  // namespace nuq::sparse_routing
