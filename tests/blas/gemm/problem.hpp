#pragma once

#include <nuq/blas.h>

#include <limits>

#include "platform/kernels/blas/reference.hpp"
#include "tests/support/numbers.hpp"

// A product whose result is known exactly: whole numbers, computed once more by the unthreaded BLAS.
namespace nuq::test {

template <class T>
class gemm_problem {
 public:
  gemm_problem(char transa, char transb, index_t m, index_t n, index_t k, T alpha, T beta)
      : transa_(transa), transb_(transb), m_(m), n_(n), k_(k), alpha_(alpha), beta_(beta), lda_((transa == 'N' ? m : k) + 3),
        ldb_((transb == 'N' ? k : n) + 1), ldc_(m + 5), a_(whole_numbers<T>(lda_ * (transa == 'N' ? k : m), 1)),
        b_(whole_numbers<T>(ldb_ * (transb == 'N' ? n : k), 2)), c_(whole_numbers<T>(ldc_ * n, 3)), expected_(c_) {
    reference::gemm(&transa_, &transb_, &m_, &n_, &k_, &alpha_, a_.data(), &lda_, b_.data(), &ldb_, &beta_, expected_.data(), &ldc_);
    if (alpha == T{}) std::fill(a_.begin(), a_.end(), T(std::numeric_limits<real_of<T>>::quiet_NaN()));  // not read
    if (beta == T{}) {
      // C is written, not read.
      for (index_t j = 0; j < n; ++j) std::fill_n(&c_[j * ldc_], m, T(std::numeric_limits<real_of<T>>::quiet_NaN()));
    }
  }

  // How many elements of C the product leaves wrong, the rows below it included.
  template <class Product>
  index_t wrong_elements(const Product& product) const {
    std::vector<T> c = c_;
    product(&transa_, &transb_, &m_, &n_, &k_, &alpha_, a_.data(), &lda_, b_.data(), &ldb_, &beta_, c.data(), &ldc_);
    index_t wrong = 0;
    for (std::size_t i = 0; i < c.size(); ++i) wrong += !(c[i] == expected_[i]);
    return wrong;
  }

 private:
  char transa_, transb_;
  index_t m_, n_, k_;
  T alpha_, beta_;
  index_t lda_, ldb_, ldc_;
  std::vector<T> a_, b_, c_, expected_;
};

}  // namespace nuq::test
