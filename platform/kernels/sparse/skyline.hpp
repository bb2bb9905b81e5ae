#pragma once

#include "platform/kernels/sparse/products.hpp"
#include "platform/kernels/sparse/solves.hpp"

// The kernels of skyline matrices: an upper triangle by columns is the transpose of a lower one by rows. Products add to their
// result and leave a unit diagonal to the caller. The routines know no conjugate, so that a complex C works as T.
namespace nuq::sparse {

constexpr form skyline_form(char kind, bool plain, bool lower, bool non_unit) {
  return {0, plain == lower ? 'n' : 't', kind, false, !non_unit, 'f'};
}

template <class T, class I>
void add_skyline(const form& f, index_t order, index_t n, T alpha, const sky_rows<T, I>& a, const T* b, index_t ldb, T* c,
                 index_t ldc) {
  multiply<runs::any, false>(a, operands<T>{usage_of(f, false), 0, alpha, b, ldb, T{1}, c, ldc}, {0, order}, {0, n});
}

// With one column, the leading dimensions are the lengths of b and c: the shorter one tells where the matrix ends.
template <class T, class I>
void skymmgk(const I* plain, const I*, const I* last, const I* n, const I* lower, const I* non_unit, const T* alpha,
             const T* values, const I* pointers, const T* b, const I* ldb, T* c, const I* ldc) {
  sky_rows<T, I> a{values, pointers};
  if (*n == 1) a.columns = std::min(*ldb, *ldc);
  add_skyline(skyline_form('t', *plain, *lower, *non_unit), *last, *n, *alpha, a, b, *ldb, c, *ldc);
}

template <class T, class I>
void skymmsk(const I*, const I* last, const I* n, const I* non_unit, const T* alpha, const T* values, const I* pointers,
             const T* b, const I* ldb, T* c, const I* ldc) {
  add_skyline<T, I>(skyline_form('s', true, true, *non_unit), *last, *n, *alpha, {values, pointers}, b, *ldb, c, *ldc);
}

template <class T, class I>
void skymmkk(const I* plain, const I*, const I* last, const I* n, const I* lower, const T* alpha, const T* values,
             const I* pointers, const T* b, const I* ldb, T* c, const I* ldc) {
  add_skyline<T, I>(skyline_form('a', *plain, *lower, true), *last, *n, *alpha, {values, pointers}, b, *ldb, c, *ldc);
}

template <class T, class I>
void skysvk(const I* plain, const I*, const I* lower, const I* non_unit, const I* m, const T* values, const I* pointers, T* y) {
  solve<sky_rows<T, I>, false>({values, pointers}, skyline_form('t', *plain, *lower, *non_unit), T{1}, y, 0).run(*m, {0, 1});
}

}  // namespace nuq::sparse
