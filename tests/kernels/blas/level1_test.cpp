#include <gtest/gtest.h>

#include <limits>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

template <class T>
class Level1Kernels : public testing::Test {};
TYPED_TEST_SUITE(Level1Kernels, test::all_types);

TYPED_TEST(Level1Kernels, ExtremeMagnitudes) {
  const double nan = std::numeric_limits<double>::quiet_NaN(), inf = std::numeric_limits<double>::infinity();
  struct search_case {
    const char* name;
    index_t at;
    double value;
    index_t largest, smallest;
  };
  for (const search_case& c : {search_case{"ties keep the first", 7, 3, 1, 1},
                               {"sign doesn't matter", 1500, -9, 1500, 1},
                               {"a zero late in the vector", 2999, 0, 1, 2999},
                               {"infinity", 1024, -inf, 1024, 1},
                               {"NaN beats all", 1025, nan, 1025, 1025}}) {
    for (const index_t step : {1, 3}) {
      SCOPED_TRACE(c.name + std::string(", step ") + std::to_string(step));
      const index_t n = 3000;
      std::vector<TypeParam> x(n * step);
      for (index_t i = 0; i < n; ++i) x[i * step] = test::make_value<TypeParam>(i % 2 ? 3 : -3, 0);
      x[(c.at - 1) * step] = test::make_value<TypeParam>(c.value, 0);
      EXPECT_EQ(xiamax(&n, x.data(), &step), c.largest);
      EXPECT_EQ(xiamin(&n, x.data(), &step), c.smallest);
    }
  }
}

TYPED_TEST(Level1Kernels, SumsOfMagnitudes) {
  for (const index_t n : {1, 8, 9, 40, 333}) {
    for (const index_t step : {1, 2}) {
      const auto x = test::whole_numbers<TypeParam>(n * step, 1);
      double sum = 0;
      for (index_t i = 0; i < n; ++i) sum += std::abs(std::real(x[i * step])) + std::abs(std::imag(x[i * step]));
      EXPECT_EQ(xasum(&n, x.data(), &step), sum) << n << " elements, step " << step;
    }
  }
}

}  // namespace
}  // namespace nuq
