/*
 * Computes products and solves with a matrix given as a list of entries. The letters of a call
 * become a description and an operation, target_of picks the target from by_entries, and seen_by
 * hands over the index arrays in the order this target expects. Only pointers change places; no
 * entry is moved. mv scales y itself, while mm passes beta on to its target.
 */
#pragma once

#include "sparse_blas/drivers/vectors.hpp"
#include "sparse_blas/operands.hpp"
#include "sparse_blas/routing/routes.hpp"
#include "sparse_blas/routing/targets.hpp"

// COO: exchanged index arrays are the transpose, so that no target transposes.
namespace nuq::sparse_routing {

using namespace sparse_operands;

template <class T, class I>
struct entries {
  const T* values;
  const I *rows, *columns, *nonzeros;

  static constexpr const routes& table = by_entries;
  static constexpr bool flipped = false, diagonal_solves_scale = false, always_from_one = false;

  // A transposed general product reads entry (2, 5) as (5, 2). target_of has already turned the
  // triangle to match, so code and arrays must come from the same target.
  entries seen_by(const target& to) const { return to.exchanged ? entries{values, columns, rows, nonzeros} : *this; }

  void solve(const target& to, const I* m, const T* alpha, T* y) const {
    const entries a = seen_by(to);
    // y goes in as right-hand side and comes out as solution; m stands for both sides of the
    // square matrix.
    targets_of<T, I>.coo_sv[to.code](m, m, alpha, a.values, a.rows, a.columns, nonzeros, y, y);
  }
  void solve(const target& to, const I* m, const I* n, const T* alpha, T* c, const I* ldc) const {
    const entries a = seen_by(to);
    targets_of<T, I>.coo_sm[to.code](m, n, m, alpha, a.values, a.rows, a.columns, nonzeros, c, ldc);
  }
};

template <class T, class I>
void mv(const entries<T, I>& stored, const char* operation, const I* m, const I* k, const T* alpha, const char* descriptor,
        const T* x, const T* beta, T* y) {
  const auto op = operation_of<T>(operation);
  // The targets below take no beta, so y is scaled before they add to it, even for a kind that
  // isn't listed. mm returns for such a kind before it touches c.
  scale({1, op == plain ? *m : *k}, *beta, y, 0);
  const description d = described_product(descriptor, base_of(descriptor));
  if (d.kind == none) return;
  const target to = target_of<T>(by_entries, d, op);
  const entries<T, I> a = stored.seen_by(to);
  const T factor = to.negated ? -*alpha : *alpha;
  // A 2 by 3 matrix, transposed, goes to the target as 3 by 2, and y has 3 elements.
  const I *rows = op == plain ? m : k, *columns = op == plain ? k : m;  // of op(A)
  if (d.kind == 'd')
    targets_of<T, I>.coo_diagonal_mv[to.code](rows, columns, &factor, a.values, a.rows, a.columns, a.nonzeros, x, y);
  else
    sparse_driver::share_entries<T, I>(to.code, targets_of<T, I>.coo_mv[to.code], rows, columns, &factor, a.values, a.rows,
                                       a.columns, a.nonzeros, x, y);
}

template <class T, class I>
void mm(const entries<T, I>& stored, const char* operation, const I* m, const I* n, const I* k, const T* alpha,
        const char* descriptor, const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {
  const description d = described_product(descriptor, base_of(descriptor));
  if (d.kind == none) return;
  const auto op = operation_of<T>(operation);
  // A diagonal that isn't square is cut to its shorter side. A plain 5 by 3 one gives order 3:
  // rows 3 and 4 of c are only multiplied by beta, and the second call, with both sides 3,
  // computes rows 0 to 2 and can't come here again.
  if (d.kind == 'd' && *m != *k) {
    const I order = diagonal_length(op == plain ? *m : *k, op == plain ? *k : *m, *n, d.base == 0, *beta, c, *ldc);
    return mm(stored, operation, &order, n, &order, alpha, descriptor, b, ldb, beta, c, ldc);
  }
  const target to = target_of<T>(by_entries, d, op);
  const entries<T, I> a = stored.seen_by(to);
  const T factor = to.negated ? -*alpha : *alpha;
  const I *rows = op == plain ? m : k, *columns = op == plain ? k : m;  // of op(A)
  targets_of<T, I>.coo_mm[to.code](rows, n, columns, &factor, a.values, a.rows, a.columns, a.nonzeros, b, ldb, c, ldc, beta);
}

}  // namespace nuq::sparse_routing
