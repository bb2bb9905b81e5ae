#pragma once

#include "blas/scalar.hpp"

// The routines without a descriptor and factors are those with them, for a square matrix. The storages have functions of their
// own where that isn't so.
namespace nuq::sparse_routing {

constexpr char base_letter(int base) { return base == 0 ? 'C' : 'F'; }

template <class Storage, class T, class I>
void gemv(const Storage& a, int base, const char* operation, const I* m, const T* x, T* y) {
  const T one{1}, zero{};
  const char descriptor[] = {'G', 'L', 'N', base_letter(base)};
  mv(a, operation, m, m, &one, descriptor, x, &zero, y);
}

template <class Storage, class T, class I>
void symv(const Storage& a, int base, const char* triangle, const I* m, const T* x, T* y) {
  const T one{1}, zero{};
  const char descriptor[] = {'S', *triangle, 'N', base_letter(base)};
  mv(a, "N", m, m, &one, descriptor, x, &zero, y);
}

template <class Storage, class T, class I>
void trsv(const Storage& a, int base, const char* triangle, const char* operation, const char* diagonal, const I* m, const T* x,
          T* y) {
  const T one{1};
  const char descriptor[] = {'T', *triangle, *diagonal, base_letter(base)};
  sv(a, operation, m, &one, descriptor, x, y);
}

}  // namespace nuq::sparse_routing
