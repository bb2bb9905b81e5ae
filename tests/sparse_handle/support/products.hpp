/*
 * Runs the library's matrix-vector and matrix-matrix products and compares them with dense
 * arithmetic. A `product_call` fixes a handle, an operation and a descriptor, and derives from
 * them the dense matrix op(A) once. Each `expect_` method then makes operands of fitting sizes,
 * computes the expected output from that matrix, calls the library and compares status and output.
 * The handle is only borrowed, so the `matrix_under_test` has to outlive the call object.
 */
#pragma once

#include "sparse_handle/support/matrix_under_test.hpp"

// Calls of the products, each checked against the dense matrix that the descriptor means.
namespace nuq::test {

// Every matrix type with every triangle and diagonal that it knows.
inline std::vector<nuq_sparse_descriptor> every_descriptor() {
  // For a general matrix `meant` looks at the type alone, so the other two fields don't change
  // what is expected. The loops add 2 * (2 + 4 * 2) = 20 descriptors to this one.
  std::vector<nuq_sparse_descriptor> all{{NUQ_SPARSE_GENERAL, 7, 0}};
  for (const int diagonal : {NUQ_SPARSE_NON_UNIT, NUQ_SPARSE_UNIT}) {
    for (const int type : {NUQ_SPARSE_DIAGONAL, NUQ_SPARSE_BLOCK_DIAGONAL}) all.push_back({type, 0, diagonal});
    for (const int type : {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_HERMITIAN, NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_BLOCK_TRIANGULAR})
      for (const int fill : {NUQ_SPARSE_LOWER, NUQ_SPARSE_UPPER}) all.push_back({type, fill, diagonal});
  }
  return all;
}
inline constexpr int every_operation[] = {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED, NUQ_SPARSE_CONJUGATED};

template <class T>
struct scale {
  T alpha, beta;
};
template <class T>
std::vector<scale<T>> scales() {
  return {{T{1}, T{}}, {make_value<T>(2, -1), T{1}}, {T{-1}, make_value<T>(3, 1)}, {T{}, T{2}}};
}

template <class T, class I>
class product_call {
 public:
  // `stored`: the entries as one dense matrix.
  product_call(const matrix_under_test<T, I>& a, const matrix<T>& stored, int operation, nuq_sparse_descriptor of)
      : handle_(a.handle()), operation_(operation), of_(of) {
    // A coordinate list has no compressed storage and no blocks, so block types then work on
    // single entries.
    const index_t block_size = a.records().storage ? a.records().storage->block_size : 1;
    dense_ = meant(operation, of, stored, block_size);
  }

  // The plain product as it is, for comparisons.
  operand<T> mv(const operand<T>& x) const {
    auto y = operand<T>(*dense_.rows(), 1, 'f', 6);
    EXPECT_EQ(call::mv(operation_, T{1}, handle_, of_, x.data(), T{}, y.data()), 0);
    return y;
  }

  index_t rows() const { return *dense_.rows(); }
  index_t columns() const { return *dense_.columns(); }

  // A failed call must leave y alone.
  void expect_mv(scale<T> s, int status = 0) const {
    const auto x = operand<T>(*dense_.columns(), 1, 'f', 5);
    auto y = output(s, 1, 'f'), expected = y;
    if (status == 0) add_product(s.alpha, dense_, x, s.beta, expected);
    EXPECT_EQ(call::mv(operation_, s.alpha, handle_, of_, x.data(), s.beta, y.data()), status);
    EXPECT_EQ(y, expected);
  }

  void expect_dotmv(scale<T> s, int status = 0) const {
    const auto x = operand<T>(*dense_.columns(), 1, 'f', 5);
    auto y = output(s, 1, 'f'), expected = y;
    // The 9 must still be there after a failed call.
    T dot{9}, expected_dot{9};
    if (status == 0) {
      add_product(s.alpha, dense_, x, s.beta, expected);
      expected_dot = T{};
      // The dot product takes the new y, after alpha and beta, and conjugates x. It reads x for
      // each row of y, so op(A) should be square.
      for (index_t i = 0; i < y.rows(); ++i) expected_dot += conjugate(x(i, 0)) * expected(i, 0);
    }
    EXPECT_EQ(call::dotmv(operation_, s.alpha, handle_, of_, x.data(), s.beta, y.data(), &dot), status);
    EXPECT_EQ(y, expected);
    EXPECT_EQ(dot, expected_dot);
  }

  void expect_mm(scale<T> s, int layout, index_t columns, int status = 0) const {
    // The operands are laid out as the call is told, and their own leading dimensions go with
    // them.
    const char letter = layout == NUQ_SPARSE_ROW_MAJOR ? 'c' : 'f';
    const auto b = operand<T>(*dense_.columns(), columns, letter, 5);
    auto c = output(s, columns, letter), expected = c;
    if (status == 0) add_product(s.alpha, dense_, b, s.beta, expected);
    EXPECT_EQ(call::mm(operation_, s.alpha, handle_, of_, layout, b.data(), static_cast<I>(columns), static_cast<I>(b.ld()),
                       s.beta, c.data(), static_cast<I>(c.ld())),
              status);
    EXPECT_EQ(c, expected);
  }

 private:
  using call = api<T, I>;

  // With beta 0 the old values aren't numbers, so that reading one shows.
  operand<T> output(scale<T> s, index_t columns, char layout) const {
    auto c = operand<T>(*dense_.rows(), columns, layout, 6);
    if (s.beta != T{}) return c;
    // Zero times NaN is NaN, so a product that multiplies the old values by beta, and doesn't
    // overwrite them, fails the comparison.
    for (index_t i = 0; i < c.rows(); ++i)
      for (index_t j = 0; j < columns; ++j) c(i, j) = std::numeric_limits<real_of<T>>::quiet_NaN();
    return c;
  }

  const sparse_matrix_handle<I>* handle_;
  int operation_;
  nuq_sparse_descriptor of_;
  matrix<T> dense_{0, 0};
};

}  // namespace nuq::test
