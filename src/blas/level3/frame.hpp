#pragma once

#include "blas/gemm/engine/records.hpp"

// How the routines on symmetric and triangular matrices describe themselves to the engine.
namespace nuq {

struct level3_letters {
  const char* side = nullptr;
  const char* uplo = nullptr;
  const char* diag = nullptr;
  const char* transa = nullptr;
  const char* transb = nullptr;
};

// 0 or 1 for the two letters that an option has, -1 for any other, 2 where the routine has no such option.
constexpr std::int32_t option_code(const char* letter, char first, char second) {
  if (!letter) return 2;
  return same_letter(letter, first) ? 0 : same_letter(letter, second) ? 1 : -1;
}

constexpr std::uint32_t triangle_flag(const char* uplo) {
  return same_letter(uplo, 'U') ? flag_upper : same_letter(uplo, 'L') ? flag_lower : matrix_flag{};
}
constexpr std::uint32_t diagonal_flag(const char* diag) {
  return same_letter(diag, 'U') ? flag_unit : same_letter(diag, 'N') ? flag_nonunit : matrix_flag{};
}

template <class T>
gemm_params<T> make_level3_params(operation_code operation, const level3_letters& letters, T alpha, T beta) {
  gemm_params<T> params = make_gemm_params(letters.transa, letters.transb, alpha, beta, operation);
  params.side = letters.side;
  params.uplo = letters.uplo;
  params.diag = letters.diag;
  params.side_code = option_code(letters.side, 'L', 'R');
  params.uplo_code = option_code(letters.uplo, 'U', 'L');
  params.diag_code = option_code(letters.diag, 'U', 'N');
  return params;
}

}  // namespace nuq
