#pragma once

#include <array>
#include <string_view>

#include "sparse_blas/form.hpp"
#include "sparse_blas/routing/letters.hpp"

// Which kernel or driver computes op(A). There are fewer of them than there are operations: a symmetric matrix is its own
// transpose, an antisymmetric one its negative, and the columns of a matrix are the rows of its transpose.
namespace nuq::sparse_routing {

struct route {
  char operation;          // of the target, as in form
  bool negated = false;    // alpha changes its sign
  bool exchanged = false;  // rows become columns: the index arrays and the triangles change places
};

inline constexpr route n{'n'}, t{'t'}, c{'c'}, s{'s'};
inline constexpr route minus_n{'n', true}, minus_c{'c', true}, minus_s{'s', true};
inline constexpr route exchanged_n{'n', false, true}, exchanged_s{'s', false, true};

// By kind and by operation: plain, transposed, conjugated.
inline constexpr std::string_view kinds = "gtshad";
using routes = std::array<std::array<route, 3>, kinds.size()>;

inline constexpr routes by_rows{{{n, t, c}, {n, t, c}, {n, n, c}, {n, t, n}, {n, minus_n, minus_c}, {n, n, c}}};
inline constexpr routes by_columns{{{t, n, s}, {t, n, s}, {n, n, c}, {t, n, t}, {minus_n, n, c}, {n, n, c}}};
inline constexpr routes by_entries{{{n, exchanged_n, exchanged_s},
                                    {n, exchanged_n, exchanged_s},
                                    {n, n, s},
                                    {n, exchanged_n, n},
                                    {n, minus_n, minus_s},
                                    {n, n, s}}};

struct target {
  form code;
  bool negated, exchanged;
};

// `flipped`: the target reads the stored triangle as the other one.
template <class T>
target target_of(const routes& table, const description& d, operation op, bool flipped = false) {
  const char kind = !is_complex<T> && d.kind == 'h' ? 's' : d.kind;
  const route r = table[kinds.find(kind)][op];
  const bool has_triangle = kind != 'g' && kind != 'd', unit = d.unit && kind != 'g' && kind != 'a';
  const char code = kind == 'd' && unit ? 'n' : r.operation;
  const bool is_upper = has_triangle && d.upper != (flipped || r.exchanged);
  return {{d.base, code, kind, is_upper, unit, d.base == 0 ? 'c' : 'f'}, r.negated, r.exchanged};
}

}  // namespace nuq::sparse_routing
