#pragma once

#include <bit>
#include <cmath>
#include <random>

#include "blas/low_precision/call.hpp"
#include "tests/support/numbers.hpp"

// A product whose result three plain loops tell exactly: integers, or fractions so short that no sum of them is rounded.
namespace nuq::test {

struct product_case {
  const char* name;
  char transa, transb;
  index_t m, n, k;
  float alpha = 1, beta = 0;
  int ao = 0, bo = 0;
  char offsetc = 'F';
  int largest = 50;  // value of an element of A and B, where the type allows it
};

template <class E>
double value_of(E x) {
  if constexpr (std::is_same_v<E, std::uint16_t>)
    return std::bit_cast<float>(std::uint32_t{x} << 16);
  else
    return static_cast<double>(x);
}

template <class E>
std::vector<E> random_elements(index_t count, int largest, unsigned seed) {
  std::mt19937 engine(seed);
  const int least = std::is_same_v<E, std::uint8_t> ? 0 : std::max(-largest, std::is_same_v<E, std::int8_t> ? -128 : -32768);
  std::uniform_int_distribution<int> number(least, std::min(largest, std::is_same_v<E, std::int8_t> ? 127 : largest));
  std::vector<E> values(count);
  for (E& value : values) {
    const int x = number(engine);
    // Few bits, so that a bfloat16 holds them.
    if constexpr (std::is_same_v<E, std::uint16_t>)
      value = std::bit_cast<std::uint32_t>(static_cast<float>(x % 8)) >> 16;
    else
      value = static_cast<E>(x);
  }
  return values;
}

template <class T>
class product_problem {
 public:
  using A = typename elements<T>::a;
  using B = typename elements<T>::b;
  using C = typename elements<T>::c;

  explicit product_problem(const product_case& p)
      : p_(p),
        lda_((p.transa == 'N' ? p.m : p.k) + 3),
        ldb_((p.transb == 'N' ? p.k : p.n) + 1),
        ldc_(p.m + 5),
        ao_(A(p.ao)),
        bo_(A(p.bo)),
        alpha_(p.alpha),
        beta_(p.beta),
        a_(random_elements<A>(lda_ * (p.transa == 'N' ? p.k : p.m), p.largest, 1)),
        b_(random_elements<B>(ldb_ * (p.transb == 'N' ? p.n : p.k), p.largest, 2)),
        c_(ldc_ * p.n),
        co_(std::max(p.m, p.n)) {
    for (std::size_t i = 0; i < c_.size(); ++i) c_[i] = static_cast<C>(i % 2001) - 1000;
    if (std::is_integral_v<C>)
      for (std::size_t i = 0; i < co_.size(); ++i) co_[i] = static_cast<C>(3 * i) - 7;
    expected_ = c_;
  }

  // store(c, sum, co) gives the result of an element.
  template <class Store>
  void expect(const Store& store) {
    for (index_t j = 0; j < p_.n; ++j)
      for (index_t i = 0; i < p_.m; ++i) {
        double sum = 0;
        for (index_t l = 0; l < p_.k; ++l) {
          sum += (value_of(p_.transa == 'N' ? a_[i + l * lda_] : a_[l + i * lda_]) + p_.ao) *
                 (value_of(p_.transb == 'N' ? b_[l + j * ldb_] : b_[j + l * ldb_]) + p_.bo);
        }
        C& target = expected_[i + j * ldc_];
        target = store(target, sum, co_[p_.offsetc == 'F' ? 0 : p_.offsetc == 'R' ? j : i]);
      }
    // C isn't read then.
    if (!std::is_integral_v<C> && p_.beta == 0)
      for (index_t j = 0; j < p_.n; ++j) std::fill_n(&c_[j * ldc_], p_.m, std::numeric_limits<C>::quiet_NaN());
  }

  // What product(call) leaves different from the expected C, the rows below it included.
  template <class Product>
  index_t wrong_elements(const Product& product) const {
    std::vector<C> c = c_;
    gemm_call<T> call{&p_.transa, &p_.transb, &p_.m, &p_.n,  &p_.k,    &alpha_, a_.data(),
                      &lda_,      b_.data(),  &ldb_, &beta_, c.data(), &ldc_};
    if constexpr (is_low_precision<T>)
      product(low_precision_call<T>{call, &p_.offsetc, &ao_, &bo_, co_.data()});
    else
      product(call);
    index_t wrong = 0;
    for (std::size_t i = 0; i < c.size(); ++i) wrong += !(c[i] == expected_[i]);
    return wrong;
  }

 private:
  product_case p_;
  index_t lda_, ldb_, ldc_;
  A ao_, bo_;
  scalar_of<T> alpha_, beta_;
  std::vector<A> a_;
  std::vector<B> b_;
  std::vector<C> c_, co_, expected_;
};

// Everything is added before the result is rounded, once, and kept in its type's range.
template <class T>
auto rounded_once(const product_case& p) {
  return [&p](typename elements<T>::c c, double sum, double co) {
    const double result = p.alpha * sum + (p.beta == 0 ? 0 : static_cast<double>(p.beta) * c) + co;
    if constexpr (!is_integer_product<T>)
      return static_cast<typename elements<T>::c>(result);
    else
      return static_cast<std::int32_t>(std::clamp(std::round(result), -2147483648.0, 2147483647.0));
  };
}

}  // namespace nuq::test
