#pragma once

#include "sparse_blas/operands.hpp"
#include "sparse_blas/routing/letters.hpp"
#include "sparse_blas/routing/targets.hpp"

// BSR: square blocks of order lb. Its kernels take flags in place of letters, and only some of them can conjugate: with the
// others, C is T. Those with base 1 compute one column at a time, but for general matrices. With one column in all, they read
// the leading dimensions only if their last argument isn't 0.
namespace nuq::sparse_routing {

using namespace sparse_operands;

template <class T, class I>
struct blocks {
  const T* values;
  const I *indices, *starts, *ends, *lb;
};

// c := c + alpha * op(A) * b
template <class T, class I>
void add_blocks(const blocks<T, I>& a, const description& d, const char* operation, const I* m, const I* n, const I* k, T alpha,
                const T* b, const I* ldb, T* c, const I* ldc) {
  const auto& kernels = blocks_of<T, I>;
  const bool is_plain = same_letter(operation, 'N');
  const I has_steps = *n == 1, lower = !d.upper, non_unit = !d.unit, direct = is_plain;
  const I general = same_letter(operation, 'C') ? 2 : is_plain ? 1 : 0;
  const I conjugates =
      same_letter(operation, d.kind == 'h' ? 'T' : 'C');  // the transpose of a Hermitian matrix is its conjugate
  const bool at_once = d.base == 0 || d.kind == 'g';
  const I width = at_once ? *n : 1, rows = d.kind == 'd' ? std::min(*m, *k) : *m;
  if (d.kind == 'a' && !is_plain) alpha = -alpha;
  for (index_t j = 0; j < *n; j += width) {
    const T* from = b + j * *ldb;
    T* to = c + j * *ldc;
    const auto call = [&](auto* kernel, const auto*... flags) {
      kernel(flags..., &rows, &width, a.lb, &alpha, a.values, a.indices, a.starts, a.ends, from, ldb, to, ldc, &has_steps);
    };
    switch (d.kind) {
      case 'g': call(kernels.general[d.base], &general); break;
      case 't': call(kernels.triangular[d.base], &direct, &lower, &non_unit); break;
      case 'a': call(kernels.antisymmetric[d.base], &lower); break;
      case 'd': call(kernels.diagonal[d.base], &non_unit); break;
      case 'h': call(kernels.hermitian[d.base], &conjugates, &lower, &non_unit); break;
      default: call(kernels.symmetric[d.base], &conjugates, &lower, &non_unit);
    }
  }
  if (d.unit && (d.kind == 's' || d.kind == 'h'))  // these two kernels leave the ones out
    add(lines_of(std::min<index_t>(*m, *k) * *a.lb, *n, d.base == 0), alpha, b, *ldb, c, *ldc);
}

// A diagonal ends with the shorter side of its matrix, but the kernels take as many ones as there are rows. So the rows behind
// it go on their own: a lower triangle has all of their entries, an upper one none.
template <class T, class I>
void add_tall_unit_triangle(const blocks<T, I>& a, const description& d, const char* operation, const I* m, const I* n,
                            const I* k, T alpha, const T* b, const I* ldb, T* c, const I* ldc) {
  add_blocks(a, d, operation, k, n, k, alpha, b, ldb, c, ldc);
  if (d.upper) return;
  const bool is_plain = same_letter(operation, 'N');
  const I rows = *m - *k;
  const index_t lb = *a.lb, skipped = index_t{a.starts[*k]} - a.starts[0], line = *k * lb;
  const blocks<T, I> rest{a.values + skipped * lb * lb, a.indices + skipped, a.starts + *k, a.ends + *k, a.lb};
  if (is_plain)
    c += line * (d.base == 0 ? *ldc : 1);
  else
    b += line * (d.base == 0 ? *ldb : 1);
  add_blocks(rest, {'g', false, false, d.base}, is_plain ? "N" : "T", &rows, n, k, alpha, b, ldb, c, ldc);
}

template <class T, class I>
void mm(const blocks<T, I>& a, const char* operation, const I* m, const I* n, const I* k, const T* alpha,
        const char* descriptor, const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {
  if (*m == 0 || *k == 0 || *n == 0 || *a.lb == 0) return;
  const description d = described_block_product(descriptor);
  const index_t rows = index_t{same_letter(operation, 'N') ? *m : *k} * *a.lb;
  scale(lines_of(rows, *n, d.base == 0), *beta, c, *ldc);
  if (d.kind == 't' && d.unit && *m > *k) return add_tall_unit_triangle(a, d, operation, m, n, k, *alpha, b, ldb, c, ldc);
  add_blocks(a, d, operation, m, n, k, *alpha, b, ldb, c, ldc);
}

template <class T, class I>
void mv(const blocks<T, I>& a, const char* operation, const I* m, const I* k, const T* alpha, const char* descriptor,
        const T* x, const T* beta, T* y) {
  const I one = 1;
  const description d = described_block_product(descriptor);
  if (d.kind != 'g' || !same_letter(operation, 'N'))
    return mm(a, operation, m, &one, k, alpha, descriptor, x, &one, beta, y, &one);
  if (*m == 0 || *k == 0) return;
  const form f{d.base, 'n', 'g', false, false, d.base == 0 ? 'c' : 'f'};
  targets_of<T, I>.bsr_gemv[f](m, a.lb, alpha, a.values, a.indices, a.starts, a.ends, x, beta, y);
}

// Without a conjugate: C is T.
template <class T, class I>
void gemv(const blocks<T, I>& a, int base, const char* operation, const I* m, const T* x, T* y) {
  const T one{1}, zero{};
  mv(a, same_letter(operation, 'N') ? "N" : "T", m, m, &one, base == 0 ? "GLNC" : "GLNF", x, &zero, y);
}

// The only product with a symmetric matrix that has a threaded driver here.
template <class T, class I>
void symv(const blocks<T, I>& a, int base, const char* triangle, const I* m, const T* x, T* y) {
  if (*m == 0) return;
  const T one{1};
  scale({1, index_t{*m} * *a.lb}, T{}, y, 0);
  const form f{base, 'n', 's', same_letter(triangle, 'U'), false, base == 0 ? 'c' : 'f'};
  targets_of<T, I>.bsr_symv[f](m, a.lb, &one, a.values, a.indices, a.starts, a.ends, x, y);
}

template <class T, class I>
void sm(const blocks<T, I>& a, const char* operation, const I* m, const I* n, const T* alpha, const char* descriptor,
        const T* b, const I* ldb, T* c, const I* ldc) {
  if (*m == 0 || *n == 0 || *a.lb == 0) return;
  const auto& kernels = blocks_of<T, I>;
  const description d = described_solve(descriptor, 'd', base_of(descriptor));
  copy(lines_of(index_t{*m} * *a.lb, *n, d.base == 0), *alpha, b, *ldb, c, *ldc);
  const bool is_plain = same_letter(operation, 'N');
  const I has_steps = *n == 1, one = 1, non_unit = !d.unit, lower = d.upper != is_plain;  // of op(A)
  if (d.kind == 't') {
    const auto solve = (is_plain ? kernels.solve : kernels.solve_transposed)[d.base];
    solve(&lower, &non_unit, m, n, a.lb, a.values, a.indices, a.starts, a.ends, c, ldc, &has_steps);
  } else if (!d.unit) {
    const I width = d.base == 0 ? *n : one;
    for (index_t j = 0; j < *n; j += width)
      kernels.solve_diagonal[d.base](m, &width, a.lb, a.values, a.indices, a.starts, a.ends, c + j * *ldc, ldc, &has_steps);
  }
}

template <class T, class I>
void sv(const blocks<T, I>& a, const char* operation, const I* m, const T* alpha, const char* descriptor, const T* x, T* y) {
  if (*alpha == T{}) return scale({1, index_t{*m} * *a.lb}, T{}, y, 0);
  const I one = 1;
  sm(a, operation, m, &one, alpha, descriptor, x, &one, y, &one);
}

}  // namespace nuq::sparse_routing
