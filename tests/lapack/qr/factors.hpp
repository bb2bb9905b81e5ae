#pragma once

#include "lapack/check.hpp"
#include "platform/core/lapack/routines.hpp"

// What orthogonal factorizations left, judged reflector by reflector.
namespace nuq::test {

enum class factored_as { qr, ql, lq };

// The matrix again, from its triangle and its reflectors.
template <class T>
matrix<T> product_of_factors(factored_as form, const matrix<T>& a, const std::vector<T>& tau) {
  const index_t m = *a.rows(), n = *a.columns(), k = std::min(m, n);
  matrix<T> product = form == factored_as::qr ? upper_part(a) : lower_part(a, form == factored_as::ql ? m - n : 0);
  std::vector<T> work(std::max(m, n));
  index_t info;
  const auto apply = [&](const auto& multiply, const char* side) {
    const index_t first = form == factored_as::ql ? n - k : 0;  // the column in which the vectors begin
    multiply(side, "N", &m, &n, &k, a.data() + first * *a.ld(), a.ld(), tau.data(), product.data(), a.ld(), work.data(), &info);
  };
  switch (form) {
    case factored_as::qr: apply(core::unm2r, "L"); break;
    case factored_as::ql: apply(core::unm2l, "L"); break;
    case factored_as::lq: apply(core::unml2, "R"); break;
  }
  return product;
}

// Of a QR factorization: its factors make up a, and Q is orthogonal.
template <class T>
void expect_qr(const matrix<T>& a, const matrix<T>& factors, const std::vector<T>& tau) {
  EXPECT_LT(error(product_of_factors(factored_as::qr, factors, tau), a), sound);
  const index_t m = *a.rows(), k = std::min(m, *a.columns());
  matrix<T> q = filled<T>(m, k, [&](index_t i, index_t j) { return factors(i, j); });
  std::vector<T> work(k);
  index_t info;
  core::ung2r(&m, &k, &k, q.data(), q.ld(), tau.data(), work.data(), &info);
  EXPECT_LT(orthogonality_error(q), sound);
}

}  // namespace nuq::test
