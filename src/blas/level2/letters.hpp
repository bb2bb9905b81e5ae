#pragma once

#include "blas/scalar.hpp"

// What an option letter means. The drivers hand this on in place of the caller's letter: kernels refuse letters that the
// standard doesn't know, or know more of them, and would then write to other places than their part of a split product.
namespace nuq {

constexpr const char* known_uplo(const char* uplo) { return same_letter(uplo, 'U') ? "U" : "L"; }
constexpr const char* known_diag(const char* diag) { return same_letter(diag, 'U') ? "U" : "N"; }
constexpr const char* known_trans(const char* trans) {
  return same_letter(trans, 'N') ? "N" : same_letter(trans, 'C') ? "C" : "T";
}

}  // namespace nuq
