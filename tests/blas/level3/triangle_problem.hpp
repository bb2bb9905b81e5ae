#pragma once

#include <limits>

#include "blas/drivers.hpp"
#include "blas/gemm/engine/records.hpp"
#include "blas/kernels.hpp"
#include "support/numbers.hpp"

// An update of a triangle of C whose result is known exactly: whole numbers, from plain products on one thread. Whatever may
// not be touched is NaN, which would also spoil the result if it were read.
namespace nuq::test {

template <class T>
inline const T not_a_number = T(std::numeric_limits<real_of<T>>::quiet_NaN());

struct update_shape {
  const char* name;
  char uplo;
  char trans;  // any letter but N stands for the one that the routine has
  index_t n;
  index_t k;
  int alpha = 2;
  int beta = 3;
};

template <class T>
index_t different_elements(const std::vector<T>& got, const std::vector<T>& wanted) {
  const auto is_nan = [](const T& x) { return !(x == x); };
  index_t count = 0;
  for (std::size_t i = 0; i < got.size(); ++i) count += !(got[i] == wanted[i] || (is_nan(got[i]) && is_nan(wanted[i])));
  return count;
}

template <class T, operation_code operation>
class triangle_problem {
 public:
  static constexpr bool hermitian = operation == op_herk || operation == op_her2k;
  static constexpr bool two_products = operation == op_syr2k || operation == op_her2k;

  explicit triangle_problem(const update_shape& s)
      : uplo_(s.uplo),
        transa_(s.trans == 'N' ? 'N' : turned),
        transb_(s.trans == 'N' ? turned : 'N'),
        n_(s.n),
        k_(s.k),
        ld_((s.trans == 'N' ? s.n : s.k) + 3),
        ldc_(s.n + 5),
        alpha_(make_value<T>(s.alpha, operation == op_herk ? 0 : s.alpha)),
        beta_(make_value<T>(s.beta, hermitian ? 0 : s.beta / 2)),
        a_(whole_numbers<T>(ld_ * (s.trans == 'N' ? s.k : s.n), 1)),
        b_(whole_numbers<T>(a_.size(), 2)),
        c_(whole_numbers<T>(ldc_ * s.n, 3)) {
    for_each(
        [&](index_t i, index_t j, T& x) {
          if (!wanted(i, j)) x = not_a_number<T>;
        },
        &c_);
    expected_ = c_;
    add_products();
    if (alpha_ == T{}) std::fill(a_.begin(), a_.end(), not_a_number<T>);
    if (beta_ == T{}) std::fill(c_.begin(), c_.end(), not_a_number<T>);
  }

  index_t wrong_elements() const {
    std::vector<T> c = c_;
    call(c.data());
    return different_elements(c, expected_);
  }

  void call(T* c) const {
    const real_of<T> real_alpha = std::real(alpha_), real_beta = std::real(beta_);
    const T *a = a_.data(), *b = b_.data();
    if constexpr (operation == op_syrk) driver::syrk(&uplo_, &transa_, &n_, &k_, &alpha_, a, &ld_, &beta_, c, &ldc_);
    if constexpr (operation == op_herk) driver::herk(&uplo_, &transa_, &n_, &k_, &real_alpha, a, &ld_, &real_beta, c, &ldc_);
    if constexpr (operation == op_syr2k) driver::syr2k(&uplo_, &transa_, &n_, &k_, &alpha_, a, &ld_, b, &ld_, &beta_, c, &ldc_);
    if constexpr (operation == op_her2k)
      driver::her2k(&uplo_, &transa_, &n_, &k_, &alpha_, a, &ld_, b, &ld_, &real_beta, c, &ldc_);
    if constexpr (operation == op_gemmt)
      driver::gemmt(&uplo_, &transa_, &transb_, &n_, &k_, &alpha_, a, &ld_, b, &ld_, &beta_, c, &ldc_);
  }

 private:
  static constexpr char turned = hermitian ? 'C' : 'T';

  bool wanted(index_t i, index_t j) const { return i < n_ && (uplo_ == 'U' ? i <= j : i >= j); }

  template <class Visit>
  void for_each(const Visit& visit, std::vector<T>* c) const {
    for (index_t j = 0; j < n_; ++j)
      for (index_t i = 0; i < ldc_; ++i) visit(i, j, (*c)[i + j * ldc_]);
  }

  void add_products() {
    std::vector<T> full(n_ * n_);
    const auto add = [&](T alpha, const std::vector<T>& x, const std::vector<T>& y) {
      const T one = 1;
      xgemm(&transa_, &transb_, &n_, &n_, &k_, &alpha, x.data(), &ld_, y.data(), &ld_, &one, full.data(), &n_);
    };
    add(alpha_, a_, operation == op_syrk || operation == op_herk ? a_ : b_);
    if (two_products) add(hermitian ? conjugate(alpha_) : alpha_, b_, a_);
    for_each(
        [&](index_t i, index_t j, T& x) {
          if (!wanted(i, j)) return;
          x = x * beta_ + full[i + j * n_];
          if constexpr (hermitian) {
            if (i == j) x.imag(0);
          }
        },
        &expected_);
  }

  char uplo_, transa_, transb_;
  index_t n_, k_, ld_, ldc_;
  T alpha_, beta_;
  std::vector<T> a_, b_, c_, expected_;
};

// Calls check.template operator()<operation>() for each routine that the type has.
template <class T, class Check>
void for_each_update(const Check& check) {
  check.template operator()<op_syrk>();
  check.template operator()<op_syr2k>();
  check.template operator()<op_gemmt>();
  if constexpr (is_complex<T>) {
    check.template operator()<op_herk>();
    check.template operator()<op_her2k>();
  }
}

}  // namespace nuq::test
