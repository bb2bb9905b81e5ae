#pragma once

#include "sparse_blas/operands.hpp"
#include "sparse_blas/routing/letters.hpp"
#include "sparse_blas/routing/targets.hpp"

// Skyline: one triangle, each row or column of it from its first entry to the diagonal. The pointers' first element tells their
// base. Nothing conjugates here: C is T and H is S.
namespace nuq::sparse_routing {

using namespace sparse_operands;

template <class T, class I>
struct skyline {
  const T* values;
  const I* pointers;

  T diagonal(index_t i) const { return values[pointers[i + 1] - pointers[0] - 1]; }
};

// The lines of a triangle may reach behind its matrix. Its kernel leaves that out where it knows the lengths of b and c, which
// it takes in place of the leading dimensions when there is one column.
template <class T, class I>
void add_triangle(const skyline<T, I>& a, bool upper, bool unit, const I* plain, const I* m, const I* n, const I* k,
                  const T* alpha, const T* b, const I* ldb, T* c, const I* ldc) {
  const I one = 1, lower = !upper, non_unit = !unit, *order = upper ? k : m;
  const auto call = [&](const I* width, const T* from, const I* ld_from, T* to, const I* ld_to) {
    skyline_of<T, I>.triangular(plain, &one, order, width, &lower, &non_unit, alpha, a.values, a.pointers, from, ld_from, to,
                                ld_to);
  };
  if (*n > 1 && *order <= std::min(*m, *k)) return call(n, b, ldb, c, ldc);
  for (index_t j = 0; j < *n; ++j) call(&one, b + j * *ldb, *plain ? k : m, c + j * *ldc, *plain ? m : k);
}

template <class T, class I>
void mm(const skyline<T, I>& a, const char* operation, const I* m, const I* n, const I* k, const T* alpha,
        const char* descriptor, const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {
  if (*m == 0 || *k == 0 || *n == 0) return;
  const auto& kernels = skyline_of<T, I>;
  const I is_plain = same_letter(operation, 'N');
  scale({*n, is_plain ? *m : *k}, *beta, c, *ldc);
  if (*alpha == T{}) return;
  const description d = described_skyline_product(descriptor);
  const I one = 1, lower = !d.upper, non_unit = !d.unit, length = std::min(*m, *k);
  if (d.kind == 'a')
    return kernels.antisymmetric(&is_plain, &one, &length, n, &lower, alpha, a.values, a.pointers, b, ldb, c, ldc);
  if (d.kind == 'd' && !d.unit) {
    for (index_t i = 0; i < length; ++i) {
      const T factor = times(a.diagonal(i), *alpha);
      for (index_t j = 0; j < *n; ++j) c[i + j * *ldc] += times(factor, b[i + j * *ldb]);
    }
    return;
  }
  if (d.kind == 't') add_triangle(a, d.upper, d.unit, &is_plain, m, n, k, alpha, b, ldb, c, ldc);
  if (d.kind == 's' || d.kind == 'h')
    kernels.symmetric(&one, &length, n, &non_unit, alpha, a.values, a.pointers, b, ldb, c, ldc);
  // The kernels leave the ones out; kinds that aren't listed, G among them, are nothing but ones.
  if (d.unit || d.kind == 'g' || d.kind == none) add({*n, length}, *alpha, b, *ldb, c, *ldc);
}

template <class T, class I>
void mv(const skyline<T, I>& a, const char* operation, const I* m, const I* k, const T* alpha, const char* descriptor,
        const T* x, const T* beta, T* y) {
  const I one = 1;
  mm(a, operation, m, &one, k, alpha, descriptor, x, &one, beta, y, &one);
}

// The two solves differ in how they divide by the diagonal: one vector is divided, several are multiplied by its reciprocals.
template <class T, class I, class Diagonal>
void solve_skyline(const skyline<T, I>& a, const char* operation, const I* m, const I* n, T alpha, const char* descriptor,
                   const T* b, index_t ldb, T* c, index_t ldc, const Diagonal& solve_diagonal) {
  if (*m == 0 || *n == 0) return;
  copy({*n, *m}, alpha, b, ldb, c, ldc);
  if (alpha == T{}) return;
  const description d = described_solve(descriptor, 'd', 1);
  const I is_plain = same_letter(operation, 'N'), one = 1, lower = !d.upper, non_unit = !d.unit;
  if (d.kind == 'd') {
    if (!d.unit) solve_diagonal();
    return;
  }
  for (index_t j = 0; j < *n; ++j)
    skyline_of<T, I>.solve(&is_plain, &one, &lower, &non_unit, m, a.values, a.pointers, c + j * ldc);
}

// One over a complex diagonal entry in wider arithmetic, so that its square neither overflows nor vanishes.
template <class T>
T reciprocal(T d) {
  if constexpr (is_complex<T>) {
    using wide = std::conditional_t<sizeof(real_of<T>) == 4, double, long double>;
    const wide re = d.real(), im = d.imag(), square = re * re + im * im;
    return {static_cast<real_of<T>>(re / square), static_cast<real_of<T>>(-im / square)};
  } else {
    return T{1} / d;
  }
}

template <class T, class I>
void sm(const skyline<T, I>& a, const char* operation, const I* m, const I* n, const T* alpha, const char* descriptor,
        const T* b, const I* ldb, T* c, const I* ldc) {
  solve_skyline(a, operation, m, n, *alpha, descriptor, b, *ldb, c, *ldc, [&] {
    for (index_t i = 0; i < *m; ++i) {
      const T factor = reciprocal(a.diagonal(i));
      for (index_t j = 0; j < *n; ++j) c[i + j * *ldc] = times(factor, c[i + j * *ldc]);
    }
  });
}

template <class T, class I>
void sv(const skyline<T, I>& a, const char* operation, const I* m, const T* alpha, const char* descriptor, const T* x, T* y) {
  const I one = 1;
  solve_skyline(a, operation, m, &one, *alpha, descriptor, x, 0, y, 0, [&] {
    for (index_t i = 0; i < *m; ++i) {
      if constexpr (is_complex<T>)
        y[i] = times(reciprocal(a.diagonal(i)), y[i]);
      else
        y[i] /= a.diagonal(i);
    }
  });
}

}  // namespace nuq::sparse_routing
