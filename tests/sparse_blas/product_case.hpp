#pragma once

#include "sparse_blas/reference.hpp"

namespace nuq::test {

template <class T>
T alpha_of() {
  return make_value<T>(2, -1);
}
template <class T>
std::vector<T> betas() {
  return {T{}, T{1}, make_value<T>(-1, 3)};
}
template <class T>
T not_a_number() {
  return T(std::numeric_limits<real_of<T>>::quiet_NaN());
}

// A product and its result before and after. Where beta is 0, the result holds no numbers before.
template <class T>
struct product_case {
  matrix<T> a;
  operand<T> b, c, expected;

  product_case(const form& f, const matrix<T>& stored, index_t n, char layout, T beta)
      : a(meant(f, stored)), b(*a.columns(), n, layout, 5), c(*a.rows(), n, layout, 6), expected(c) {
    if (beta == T{}) c = operand<T>(*a.rows(), n, layout, std::vector<T>(*a.rows() * n, not_a_number<T>()));
    add_product(alpha_of<T>(), a, b, beta, expected);
  }
  // After a part of the work, c may have changed there only.
  void check(index_t rows_done, index_t columns_done, const operand<T>& before) const {
    operand<T> partly = before;
    for (index_t i = 0; i < rows_done; ++i)
      for (index_t j = 0; j < columns_done; ++j) partly(i, j) = expected(i, j);
    EXPECT_EQ(c, partly);
  }
};

}  // namespace nuq::test
