/*
 * Computes products and solves with a matrix stored as diagonals, each with its distance from the
 * main one. The letters lead through by_rows to a target, as for CSR, but the products always take
 * base 1. mv shares the rows of y among threads, mm makes one call for all columns, and a
 * triangular solve first has a finder look through the distances. A diagonal of ones never reaches
 * a product's target: alpha times the input is added instead.
 */
#pragma once

#include "sparse_blas/operands.hpp"
#include "sparse_blas/routing/routes.hpp"
#include "sparse_blas/routing/targets.hpp"

// DIA: distances don't depend on a base, dense matrices stand by columns. Targets add to an output that is scaled here.
namespace nuq::sparse_routing {

using namespace sparse_operands;

template <class I>
using diagonal_finder = family::spblas::find_diag<void, I>*;
// Indexed by upper, then by unit. These names take 64-bit integers, so 32-bit ones need the
// specialization below.
template <class I>
inline constexpr diagonal_finder<I> diagonal_finders[2][2] = {{nuq_spblas_find_diag_par_ln, nuq_spblas_find_diag_par_lu},
                                                              {nuq_spblas_find_diag_par_un, nuq_spblas_find_diag_par_uu}};
template <>
inline constexpr diagonal_finder<std::int32_t> diagonal_finders<std::int32_t>[2][2] = {
    {nuq_spblas_lp64_find_diag_par_ln, nuq_spblas_lp64_find_diag_par_lu},
    {nuq_spblas_lp64_find_diag_par_un, nuq_spblas_lp64_find_diag_par_uu}};

template <class T, class I>
struct diagonals {
  const T* values;
  const I *ld, *distances, *count;

  static constexpr const routes& table = by_rows;
  static constexpr bool flipped = false, diagonal_solves_scale = false, always_from_one = true;

  void solve(const target& to, const I* m, const T*, T* y) const {
    // A diagonal has no triangle to look for. No target of the two solves takes an alpha, so the
    // right-hand side must already be multiplied by it.
    if (to.code.kind == 'd') return targets_of<T, I>.dia_diagonal_sv[to.code](m, values, ld, distances, count, y);
    // The target gets pointers into this array, which therefore has to live until the call
    // returns.
    const auto w = found_diagonals(to.code);
    targets_of<T, I>.dia_sv[to.code](m, values, ld, distances, y, &w[0], &w[1], &w[2], &w[3]);
  }
  void solve(const target& to, const I* m, const I* n, const T*, T* c, const I* ldc) const {
    if (to.code.kind == 'd') return targets_of<T, I>.dia_diagonal_sm[to.code](m, n, values, ld, distances, count, c, ldc);
    const auto w = found_diagonals(to.code);
    targets_of<T, I>.dia_sm[to.code](m, n, values, ld, distances, count, c, ldc, &w[0], &w[1], &w[2], &w[3]);
  }

 private:
  // What a kernel notes about the distances for the solve with the same triangle.
  std::array<I, 5> found_diagonals(const form& f) const {
    // The finder is handed all five places, the solves take the first four.
    std::array<I, 5> w;
    diagonal_finders<I>[f.upper][f.unit](distances, count, &w[0], &w[1], &w[2], &w[3], &w[4]);
    return w;
  }
};

// The kernel takes any range of the rows of y, so that a team shares them out.
template <class T, class I>
void mv(const diagonals<T, I>& a, const char* operation, const I* m, const I* k, const T* alpha, const char* descriptor,
        const T* x, const T* beta, T* y) {
  const auto op = operation_of<T>(operation);
  const I *length = op == plain ? m : k, *length_of_x = op == plain ? k : m;
  const description d = described_product(descriptor, 1);
  // Ones make op(A) an identity cut to the shorter side, so the stored values aren't read. With m
  // = 3 and k = 5, a plain product adds the first 3 elements of x to y; a transposed one has 5
  // elements in y, of which the last 2 are only scaled.
  const bool is_identity = d.kind == 'd' && d.unit;
  if (d.kind == none || is_identity) {
    scale({1, *length}, *beta, y, 0);
    if (is_identity) add({1, std::min(*m, *k)}, *alpha, x, 0, y, 0);
    return;
  }
  const target to = target_of<T>(by_rows, d, op);
  const T factor = to.negated ? -*alpha : *alpha;
  const auto kernel = targets_of<T, I>.dia_mv[to.code];
  // The work is at most length entries for each diagonal. It is multiplied as index_t because 32
  // bits can't hold, say, 1,000,000 rows times 5,000 diagonals.
  const int threads = sparse_driver::paying<T, I>(nuq_serv_get_max_threads(), index_t{*length} * *a.count);
  run_team(threads, [&](int rank, int size) {
    // Parts don't overlap, so threads write to y without locks. A negative length counts as 0.
    const range part = split::balanced(std::max<index_t>(*length, 0), size, rank);
    // Each thread scales its own rows right before the kernel adds to them, so the team needn't
    // wait between the two steps.
    scale(*beta, y + part.start, part.length);
    sparse_driver::call_part<I>(kernel, part, length, length_of_x, &factor, a.values, a.ld, a.distances, a.count, x, y);
  });
}

template <class T, class I>
void mm(const diagonals<T, I>& a, const char* operation, const I* m, const I* n, const I* k, const T* alpha,
        const char* descriptor, const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {
  const auto op = operation_of<T>(operation);
  const I *length = op == plain ? m : k, *length_of_b = op == plain ? k : m;
  const description d = described_product(descriptor, 1);
  // Columns are the lines here, whatever the base letter says. This comes before the check of the
  // kind, so an unlisted one still gives beta * c.
  scale({*n, *length}, *beta, c, *ldc);
  if (d.kind == none) return;
  if (d.kind == 'd' && d.unit) return add({*n, std::min(*m, *k)}, *alpha, b, *ldb, c, *ldc);
  const target to = target_of<T>(by_rows, d, op);
  const T factor = to.negated ? -*alpha : *alpha;
  targets_of<T, I>.dia_mm[to.code](length, n, length_of_b, &factor, a.values, a.ld, a.distances, a.count, b, ldb, beta, c, ldc);
}

}  // namespace nuq::sparse_routing
