#include <cstring>
#include <functional>

#include "blas/drivers.hpp"
#include "platform/core/services.h"
#include "support/numbers.hpp"
#include "support/switches.hpp"
#include "threading/processor.hpp"

namespace nuq::test {
namespace {

// How many threads come depends on the machine's other work. Whoever calls a routine twice gets the same bits all the same.
template <class T>
class EqualBits : public testing::Test {};
TYPED_TEST_SUITE(EqualBits, all_types);

TYPED_TEST(EqualBits, WhateverThreadsCome) {
  using T = TypeParam;
  using vector = std::vector<T>;
  struct routine {
    const char* name;
    std::function<void(vector& x, vector& y)> call;
  };
  const index_t n = 300, one = 1, length = n * n + 1, tall = 20011, narrow = 4, wide = 20;
  const T alpha = make_value<T>(0.3, 0.7), beta = make_value<T>(0.9, -0.1);
  const vector a = fractions<T>(length, 1), b = fractions<T>(length, 2), c = fractions<T>(length, 3);
  const auto gemv = [&](const char* trans, index_t m, index_t k) {
    return [&, trans, m, k](vector& x, vector& y) {
      driver::gemv(trans, &m, &k, &alpha, a.data(), &m, x.data(), &one, &beta, y.data(), &one);
    };
  };
  std::vector<routine> routines = {
      {"axpy", [&](vector& x, vector& y) { driver::axpy(&length, &alpha, x.data(), &one, y.data(), &one); }},
      {"nrm2", [&](vector& x, vector& y) { y[0] = driver::nrm2(&length, x.data(), &one); }},
      {"asum", [&](vector& x, vector& y) { y[0] = driver::asum(&length, x.data(), &one); }},
      {"gemv, rows", gemv("N", n, n)},
      {"gemv, columns", gemv("T", n, n)},
      {"gemv, sums over columns", gemv("N", wide, narrow * n)},
      {"gemv, sums over rows", gemv("T", tall, narrow)},
      {"trmv", [&](vector& x, vector&) { driver::trmv("U", "T", "N", &n, a.data(), &n, x.data(), &one); }},
  };
  if constexpr (!is_complex<T>) {
    routines.push_back({"dot", [&](vector& x, vector& y) { y[0] = driver::dot(&length, x.data(), &one, y.data(), &one); }});
    routines.push_back({"symv", [&](vector& x, vector& y) {
                          driver::symv("L", &n, &alpha, a.data(), &n, x.data(), &one, &beta, y.data(), &one);
                        }});
    routines.push_back({"syr2", [&](vector& x, vector& y) {
                          driver::syr2("U", &n, &alpha, b.data(), &one, c.data(), &one, y.data(), &n), x[0] = 0;
                        }});
  }
  const with_threads count(8);
  vector x, y;  // in one place for all calls: gemv cuts y between cache lines
  for (const routine& each : routines) {
    const auto result = [&](int granted) {
      const with_granted cap(granted);
      x = b, y = c;
      each.call(x, y);
      vector both = x;
      both.insert(both.end(), y.begin(), y.end());
      return both;
    };
    const vector first = result(8);
    for (const int granted : {1, 3, 7}) {
      const vector other = result(granted);
      EXPECT_EQ(std::memcmp(first.data(), other.data(), first.size() * sizeof(T)), 0)
          << each.name << ", " << granted << " threads";
    }
  }
}

TYPED_TEST(EqualBits, OfLargeProducts) {
  using T = TypeParam;
  const index_t m = 400, n = 1000, k = 800;
  const T alpha = make_value<T>(0.3, 0.7), beta = make_value<T>(0.9, -0.1);
  const std::vector<T> a = fractions<T>(m * k, 1), b = fractions<T>(k * n, 2), c = fractions<T>(m * n, 3);
  const with_threads count(8);
  const auto result = [&](int granted) {
    const with_granted cap(granted);
    std::vector<T> product = c;
    driver::gemm("N", "N", &m, &n, &k, &alpha, a.data(), &m, b.data(), &k, &beta, product.data(), &m);
    return product;
  };
  const std::vector<T> first = result(8);
  for (const int granted : {1, 3, 7}) {
    // With shorter registers one thread leaves the product to the unthreaded BLAS, which adds in another order.
    if (granted == 1 && nuq_serv_cpu_detect() != processor::avx512) continue;
    EXPECT_EQ(std::memcmp(first.data(), result(granted).data(), first.size() * sizeof(T)), 0) << granted << " threads";
  }
}

}  // namespace
}  // namespace nuq::test
