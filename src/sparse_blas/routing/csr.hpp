/*
 * Computes products and solves with compressed rows or columns through one set of targets, which
 * read rows. is_csc changes the table of routes, the triangle and the two sides, while the arrays
 * go through as they are. Products pass beta on to the target, and mv hands square kinds whose
 * sides differ to mm, as a product with one column. A kind that isn't listed leaves the output as
 * it was.
 */
#pragma once

#include "sparse_blas/operands.hpp"
#include "sparse_blas/routing/routes.hpp"
#include "sparse_blas/routing/targets.hpp"

// CSR and CSC: a matrix stored by columns is the transpose of one stored by rows, so that both have the same targets.
namespace nuq::sparse_routing {

using namespace sparse_operands;

template <class T, class I, bool is_csc>
struct compressed {
  const T* values;
  const I *indices, *starts, *ends;

  static constexpr const routes& table = is_csc ? by_columns : by_rows;
  // An upper triangle stored by columns is a lower one when read by rows. So a plain CSC product
  // with it takes code t and, through flipped, the lower triangle.
  static constexpr bool flipped = is_csc, diagonal_solves_scale = true, always_from_one = false;

  void solve(const target& to, const I* m, const T* alpha, T* y) const {
    targets_of<T, I>.csr_sv[to.code](m, alpha, values, indices, starts, ends, y);
  }
  void solve(const target& to, const I* m, const I* n, const T* alpha, T* c, const I* ldc) const {
    const I same_base = 0;
    targets_of<T, I>.csr_sm[to.code](m, n, alpha, values, indices, starts, ends, c, ldc, &same_base);
  }
};

// General and triangular matrices may have sides that differ; for the other kinds both products
// make them equal before they call a target.
constexpr bool is_square(char kind) { return kind != 'g' && kind != 't'; }

template <class T, class I, bool is_csc>
void mm(const compressed<T, I, is_csc>& a, const char* operation, const I* m, const I* n, const I* k, const T* alpha,
        const char* descriptor, const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {
  const description d = described_product(descriptor, base_of(descriptor));
  if (d.kind == none) return;
  const auto op = operation_of<T>(operation);
  if (is_square(d.kind) && *m != *k) {
    // With a transpose, m = 2 and k = 5, c has 5 rows: the order is 2, rows 2 to 4 are only
    // scaled, and the second call has equal sides.
    const I order = diagonal_length(op == plain ? *m : *k, op == plain ? *k : *m, *n, d.base == 0, *beta, c, *ldc);
    return mm(a, operation, &order, n, &order, alpha, descriptor, b, ldb, beta, c, ldc);
  }
  const target to = target_of<T>(a.table, d, op, is_csc);
  // By columns even a plain antisymmetric product changes the sign, because the target reads the
  // transpose, which is -A.
  const T factor = to.negated ? -*alpha : *alpha;
  // These are the sides as stored, not those of op(A), since the target's code says whether it
  // transposes. A 4 by 7 CSC matrix goes in with 7 rows and 4 columns.
  const I *rows = is_csc ? k : m, *columns = is_csc ? m : k;
  targets_of<T, I>.csr_mm[to.code](rows, n, columns, &factor, a.values, a.indices, a.starts, a.ends, b, ldb, c, ldc, beta);
}

template <class T, class I, bool is_csc>
void mv(const compressed<T, I, is_csc>& a, const char* operation, const I* m, const I* k, const T* alpha,
        const char* descriptor, const T* x, const T* beta, T* y) {
  const description d = described_product(descriptor, base_of(descriptor));
  if (d.kind == none) return;
  const auto op = operation_of<T>(operation);
  const I one = 1;
  // Square kinds have the order of y, whatever k says. But ones on a diagonal beyond k would read behind x.
  if (!is_csc && op == plain && is_square(d.kind) && (d.kind != 'd' || !d.unit)) k = m;
  // One column with leading dimensions of 1 is a vector in either order, so mm can cut the matrix
  // for mv too. A transposed symmetric product with m = 4 and k = 6 goes this way; a plain CSR one
  // doesn't, as k is 4 by now.
  if (is_square(d.kind) && *m != *k) return mm(a, operation, m, &one, k, alpha, descriptor, x, &one, beta, y, &one);
  const target to = target_of<T>(a.table, d, op, is_csc);
  const T factor = to.negated ? -*alpha : *alpha;
  const I *rows = is_csc ? k : m, *columns = is_csc ? m : k;
  targets_of<T, I>.csr_mv[to.code](rows, columns, &factor, a.values, a.indices, a.starts, a.ends, x, y, beta);
}

}  // namespace nuq::sparse_routing
