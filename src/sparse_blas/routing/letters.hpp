#pragma once

#include "blas/scalar.hpp"

// What callers' letters mean. Case doesn't count, and every letter means something: the unlisted ones take the defaults below,
// which differ between the storages as they always have.
namespace nuq::sparse_routing {

enum operation { plain, transposed, conjugated };  // conjugated: and transposed

template <class T>
operation operation_of(const char* letter) {
  if (same_letter(letter, 'N')) return plain;
  return is_complex<T> && !same_letter(letter, 'T') ? conjugated : transposed;
}

struct description {
  char kind;  // as in form: g s h a t d, or none for a kind that isn't listed
  bool upper, unit;
  int base;
};
inline constexpr char none = 0;

constexpr char listed_kind(char letter, char otherwise) {
  for (const char kind : {'g', 's', 'h', 'a', 't', 'd'})
    if (same_letter(&letter, upper(kind))) return kind;
  return otherwise;
}
constexpr int base_of(const char* descriptor) { return same_letter(descriptor + 3, 'C') ? 0 : 1; }

constexpr description described_product(const char* descriptor, int base) {
  return {listed_kind(*descriptor, none), !same_letter(descriptor + 1, 'L'), !same_letter(descriptor + 2, 'N'), base};
}
constexpr description described_block_product(const char* descriptor) {
  const char kind = listed_kind(*descriptor, none);
  const int base = base_of(descriptor);
  if (kind == none) return {'s', false, false, base};
  return {kind, same_letter(descriptor + 1, 'U'), same_letter(descriptor + 2, 'U'), base};
}
constexpr description described_skyline_product(const char* descriptor) {
  return {listed_kind(*descriptor, none), !same_letter(descriptor + 1, 'L'), same_letter(descriptor + 2, 'U'), 1};
}

// Solves know two kinds: `named` is the one that must be named, all other letters mean the other.
constexpr description described_solve(const char* descriptor, char named, int base) {
  const char other = named == 't' ? 'd' : 't';
  return {same_letter(descriptor, upper(named)) ? named : other, !same_letter(descriptor + 1, 'L'),
          !same_letter(descriptor + 2, 'N'), base};
}

}  // namespace nuq::sparse_routing
