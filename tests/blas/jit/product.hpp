#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <ostream>

#include "blas/jit/entry.h"
#include "support/guarded.hpp"
#include "support/numbers.hpp"

// Products for generated kernels, with plain loops to compare with. Small whole numbers and scalars make every result exact.
namespace nuq::test {

// A column-major matrix whose last element ends at an unreadable page.
template <class T>
struct guarded_matrix {
  guarded_matrix(index_t rows, index_t columns, index_t extra_ld)
      : rows(rows),
        ld(std::max<index_t>(rows, 1) + extra_ld),
        size(rows > 0 && columns > 0 ? (columns - 1) * ld + rows : 0),
        memory(size) {}

  T* data() const { return memory.data(); }
  T& operator()(index_t i, index_t j) const { return data()[i + j * ld]; }

  const index_t rows, ld, size;
  const guarded<T> memory;
};

struct product {
  const char* reason;
  char transa, transb;
  index_t m, n, k;
  cdouble alpha, beta;
  index_t extra_ldc = 0;
  char layout = 'C';
  index_t extra_ld = 3;

  template <class T>
  static T scalar(cdouble value) {
    return make_value<T>(value.real(), value.imag());
  }

  friend std::ostream& operator<<(std::ostream& out, const product& p) {
    return out << p.reason << ": " << p.transa << p.transb << ' ' << p.m << 'x' << p.n << 'x' << p.k << " alpha " << p.alpha
               << " beta " << p.beta << " ldc + " << p.extra_ldc << " layout " << p.layout << " ld + " << p.extra_ld;
  }
};

// The operands of a product. One with layout 'R' has them exchanged already; its user passes their addresses the other way
// round.
template <class T>
class product_data {
 public:
  explicit product_data(const product& p)
      : p_(p),
        alpha(product::scalar<T>(p.alpha)),
        beta(product::scalar<T>(p.beta)),
        a(jit::is_trans(p.transa) ? p.k : p.m, jit::is_trans(p.transa) ? p.m : p.k, p.extra_ld),
        b(jit::is_trans(p.transb) ? p.n : p.k, jit::is_trans(p.transb) ? p.k : p.n, p.extra_ld),
        c(p.m, p.n, p.extra_ldc) {
    for (index_t i = 0; i < a.size; ++i) a.data()[i] = value(i);
    for (index_t i = 0; i < b.size; ++i) b.data()[i] = value(i + 2);
  }

  ::testing::AssertionResult is_exact(std::uint64_t kernel, void* handle) {
    for (index_t i = 0; i < c.size; ++i) c.data()[i] = before(i);
    const bool in_order = p_.layout == 'C';
    jit::run_kernel(kernel, handle, in_order ? a.data() : b.data(), in_order ? b.data() : a.data(), c.data());
    for (index_t i = 0; i < c.size; ++i) {
      const T wanted = i % c.ld < c.rows ? expected(i % c.ld, i / c.ld) : before(i);
      if (c.data()[i] != wanted) {
        return ::testing::AssertionFailure()
               << "C(" << i % c.ld << ", " << i / c.ld << ") is " << c.data()[i] << " instead of " << wanted;
      }
    }
    return ::testing::AssertionSuccess();
  }

 private:
  const product p_;

 public:
  const T alpha, beta;
  guarded_matrix<T> a, b, c;

 private:
  static T value(index_t i) { return make_value<T>(i * 7 % 11 - 5, i * 5 % 7 - 3); }
  // C isn't read when beta is 0. Elements between its columns are not touched.
  T before(index_t i) const { return i % c.ld < c.rows && beta == T(0) ? T(NAN) : value(i + 1); }

  T expected(index_t i, index_t j) {
    T sum = 0;
    for (index_t l = 0; l < p_.k; ++l) sum += element(a, p_.transa, i, l) * element(b, p_.transb, l, j);
    return beta == T(0) ? alpha * sum : alpha * sum + beta * before(i + j * c.ld);
  }
  static T element(const guarded_matrix<T>& x, char operation, index_t i, index_t j) {
    const T value = jit::is_trans(operation) ? x(j, i) : x(i, j);
    return jit::is_conj(operation) ? conjugate(value) : value;
  }
};

}  // namespace nuq::test
