#pragma once

#include <functional>
#include <string>
#include <tuple>

#include "sparse_blas/product_case.hpp"

// What the letters of the classic sparse routines mean, as a table of their defaults, and the arrays of each storage as the
// routines take them.
namespace nuq::test {

struct letters {
  char operation;
  std::string descriptor;  // kind, triangle, diagonal, base
  char kind() const { return upper(descriptor[0]); }
  bool has(int place, char letter) const { return upper(descriptor[place]) == letter; }
  bool by_rows() const { return has(3, 'C'); }
};

enum class storage { csr, csc, coo, dia, bsr, sky };

// A matrix as routines take it: `code` for reference.hpp's meant(), then transposed or conjugated as a whole.
struct meaning {
  form code;
  bool transposed = false, conjugated = false;
  bool is_known = true;  // of other kinds, some storages have no product
  bool is_ones = false;  // and skyline takes them for the identity
};

inline meaning in_product(storage s, const letters& l) {
  const bool from_u = s == storage::bsr, unit_from_u = from_u || s == storage::sky;
  meaning means{
      .code = {.upper = from_u ? l.has(1, 'U') : !l.has(1, 'L'), .unit = unit_from_u ? l.has(2, 'U') : !l.has(2, 'N')},
      .transposed = upper(l.operation) != 'N',
      .conjugated = upper(l.operation) != 'N' && upper(l.operation) != 'T'};
  form& f = means.code;
  f.kind = static_cast<char>(l.kind() | 0x20);
  if (s == storage::sky) {
    means.conjugated = false;
    if (f.kind == 'h') f.kind = 's';
    means.is_ones = f.kind == 'g' || f.kind == 'x';
  } else if (s == storage::bsr) {
    if (f.kind == 'x') f = {.kind = 's'};
    // Letters besides N, T and C are T, but for a Hermitian matrix, of which only T is told apart.
    means.conjugated = f.kind == 'h' ? means.transposed && upper(l.operation) != 'T'
                                     : upper(l.operation) == 'C' && (f.kind == 'g' || f.kind == 's');
  }
  means.is_known = f.kind != 'x' || means.is_ones;
  return means;
}

inline meaning in_solve(storage s, const letters& l) {
  const bool with_blocks_or_skyline = s == storage::bsr || s == storage::sky;
  meaning means{.code = {.upper = !l.has(1, 'L'), .unit = !l.has(2, 'N')},
                .transposed = upper(l.operation) != 'N',
                .conjugated = !with_blocks_or_skyline && upper(l.operation) != 'N' && upper(l.operation) != 'T'};
  means.code.kind = with_blocks_or_skyline ? (l.kind() == 'D' ? 'd' : 't') : l.kind() == 'T' ? 't' : 'd';
  return means;
}

template <class T>
matrix<T> dense(const meaning& means, const matrix<T>& stored) {
  matrix<T> a(*stored.rows(), *stored.columns());
  if (means.is_ones)
    for (index_t i = 0; i < std::min(*a.rows(), *a.columns()); ++i) a(i, i) = T{1};
  else
    a = meant(means.code, stored);
  if (!means.transposed) return a;
  matrix<T> other(*a.columns(), *a.rows());
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < *a.columns(); ++j) other(j, i) = means.conjugated ? conjugate(a(i, j)) : a(i, j);
  return other;
}

// The arrays of a matrix; `order` stands among the sizes of block matrices, `described` and `simple` are the rest.
template <storage s, class T, class I>
struct arrays;

template <class T, class I>
struct arrays<storage::csr, T, I> {
  csr<T, I> a;
  arrays(const matrix<T>& stored, bool, int base, bool gaps) : a(stored, base, gaps) {}
  auto order() const { return std::tuple(); }
  auto described() const { return std::tuple(a.values.data(), a.columns.data(), a.starts.data(), a.ends()); }
  auto simple() const { return std::tuple(a.values.data(), a.starts.data(), a.columns.data()); }
};
template <class T>
matrix<T> transpose_of(const matrix<T>& a) {
  return dense({.code = {}, .transposed = true, .conjugated = false}, a);
}
template <class T, class I>
struct arrays<storage::csc, T, I> : arrays<storage::csr, T, I> {
  arrays(const matrix<T>& stored, bool is_upper, int base, bool gaps)
      : arrays<storage::csr, T, I>(transpose_of(stored), is_upper, base, gaps) {}
};
template <class T, class I>
struct arrays<storage::coo, T, I> {
  coo<T, I> a;
  arrays(const matrix<T>& stored, bool, int base, bool) : a(stored, base) {}
  auto order() const { return std::tuple(); }
  auto described() const { return std::tuple(a.values.data(), a.rows.data(), a.columns.data(), &a.count); }
  auto simple() const { return described(); }
};
template <class T, class I>
struct arrays<storage::dia, T, I> {
  dia<T, I> a;
  arrays(const matrix<T>& stored, bool, int, bool) : a(stored) {}
  auto order() const { return std::tuple(); }
  auto described() const { return std::tuple(a.values.data(), &a.ld, a.distances.data(), &a.count); }
  auto simple() const { return described(); }
};
inline constexpr index_t block_order = 2;
template <class T, class I>
struct arrays<storage::bsr, T, I> {
  bsr<T, I> a;
  I lb = block_order;
  arrays(const matrix<T>& stored, bool, int base, bool) : a(stored, block_order, base) {}
  auto order() const { return std::tuple(&lb); }
  auto described() const { return std::tuple(a.values.data(), a.columns.data(), a.starts.data(), a.ends()); }
  auto simple() const { return std::tuple(a.values.data(), a.starts.data(), a.columns.data()); }
};
template <class T, class I>
struct arrays<storage::sky, T, I> {
  sky<T, I> a;
  arrays(const matrix<T>& stored, bool is_upper, int base, bool) : a(stored, is_upper, base) {}
  auto order() const { return std::tuple(); }
  auto described() const { return std::tuple(a.values.data(), a.pointers.data()); }
};

}  // namespace nuq::test
