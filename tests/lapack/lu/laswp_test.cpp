/*
 * Compares row exchanges by the library with a plain loop over the same pivots, for several
 * strides, directions and widths. The loop works on a copy made before the driver runs, and both
 * must stop at the first pivot out of range and keep the exchanges made so far.
 */
#include <cstdlib>
#include <utility>

#include "lapack/drivers.hpp"
#include "support/matrix.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Laswp : testing::Test {};
TYPED_TEST_SUITE(Laswp, all_types);

struct exchange_case {
  const char* name;
  index_t k1, k2, incx;
  std::vector<index_t> ipiv;
  bool is_reported;
};

const exchange_case cases[] = {
    {"forward", 2, 6, 1, {0, 6, 3, 10, 4, 5}, false},
    {"backward", 2, 6, -1, {0, 6, 3, 10, 4, 5}, false},
    {"every second pivot", 2, 5, 2, {0, 6, 0, 9, 0, 1, 0, 5}, false},
    {"every second pivot, backward", 2, 5, -2, {0, 6, 0, 9, 0, 1, 0, 5}, false},
    {"one exchange, for which columns are tall", 3, 3, 1, {0, 0, 7}, false},
    {"no stride", 1, 3, 0, {2, 3, 1}, false},
    {"no rows", 3, 2, 1, {0, 0, 0}, false},
    {"a pivot of 0 ends the exchanges", 1, 4, 1, {5, 6, 0, 7}, true},
    {"a pivot below the matrix, backward", 2, 5, -2, {0, 6, 0, 11, 0, 1, 0, 5}, true},
};

TYPED_TEST(Laswp, AgreesWithAPlainLoopUpToAWrongPivot) {
  const with_reports reports;
  const std::string report = std::string(1, upper(type_letter<TypeParam>)) + "LASWP 6;";
  in_every_team([&] {
    for (const exchange_case& c : cases) {
      for (const index_t n : {35, 129, 8000}) {
        SCOPED_TRACE(testing::Message() << c.name << ", " << n << " columns");
        matrix<TypeParam> a(7, n, 1), expected = a;  // with its guards there are 10 rows
        for (index_t step = 0; step <= c.k2 - c.k1 && c.incx != 0; ++step) {
          const index_t row = c.incx > 0 ? c.k1 + step : c.k2 - step;
          // ipiv is read from k1 on in steps of |incx|, whatever the direction: with k1 = 2 and
          // incx = 2, rows 2, 3, 4 and 5 use elements 1, 3, 5 and 7, which hold 6, 9, 1 and 5.
          const index_t pivot = c.ipiv[c.k1 - 1 + (row - c.k1) * std::abs(c.incx)];
          // The bound is the leading dimension, not the 7 rows, so pivot 10 still exchanges with a
          // guard row and 11 ends the loop.
          if (pivot < 1 || pivot > *a.ld()) break;
          for (index_t j = 0; j < n; ++j) std::swap(expected(row - 1, j), expected(pivot - 1, j));
        }
        driver::laswp(&n, a.data(), a.ld(), &c.k1, &c.k2, c.ipiv.data(), &c.incx);
        EXPECT_EQ(a, expected);
        EXPECT_EQ(reports.take(), c.is_reported ? report : "");
      }
    }
  });
}

}  // namespace
}  // namespace nuq::test
