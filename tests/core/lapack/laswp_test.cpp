/*
 * Exchanges rows through laswp and compares with a plain loop, for forward and backward runs,
 * strides, empty ranges and pivots outside the matrix. with_reports swaps in an error handler that
 * collects its calls in reported, so a test can also tell which complaints were made and that no
 * others were.
 */
#include <gtest/gtest.h>
#include <nuq/service.h>

#include <string>
#include <utility>
#include <vector>

#include "platform/core/lapack/routines.hpp"
#include "support/numbers.hpp"

namespace nuq::test {
namespace {

template <class T>
struct RowExchanges : testing::Test {};
using element_types = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(RowExchanges, element_types);

std::string reported;

// Clears the record at the start and puts the former handler back at the end of the scope, so one
// instance per case keeps the cases apart.
class with_reports {
 public:
  with_reports() : before_(nuq_serv_set_xerbla(record)) { reported.clear(); }
  ~with_reports() { nuq_serv_set_xerbla(before_); }

 private:
  static void record(const char* name, const std::int64_t* code, int length) {
    // The name is taken by its length, not up to a final zero.
    reported += std::string(name, length) + " " + std::to_string(*code) + ";";
  }
  const nuq_xerbla_handler before_;
};

struct exchange_case {
  const char* name;
  index_t k1, k2, incx;
  std::vector<index_t> ipiv;
  bool is_reported;
};

const exchange_case cases[] = {
    {"forward", 2, 6, 1, {0, 6, 3, 9, 4, 5}, false},
    {"backward", 2, 6, -1, {0, 6, 3, 9, 4, 5}, false},
    {"every second pivot", 2, 5, 2, {0, 6, 0, 9, 0, 1, 0, 5}, false},
    {"every second pivot, backward", 2, 5, -2, {0, 6, 0, 9, 0, 1, 0, 5}, false},
    {"no stride", 1, 3, 0, {2, 3, 1}, false},
    {"no rows", 3, 2, 1, {0, 0, 0}, false},
    {"a pivot of 0 ends the exchanges", 1, 4, 1, {5, 6, 0, 7}, true},
    {"a pivot below the matrix, backward", 2, 5, -2, {0, 6, 0, 11, 0, 1, 0, 5}, true},
};

TYPED_TEST(RowExchanges, AgreeWithAPlainLoopUpToAWrongPivot) {
  const index_t n = 35, lda = 10;
  for (const exchange_case& c : cases) {
    SCOPED_TRACE(c.name);
    const with_reports reports;
    const std::vector<TypeParam> before = whole_numbers<TypeParam>(lda * n, 1, 100);
    std::vector<TypeParam> a = before, expected = before;
    for (index_t step = 0; step <= c.k2 - c.k1 && c.incx != 0; ++step) {
      const index_t row = c.incx > 0 ? c.k1 + step : c.k2 - step;
      // Backward runs read the same places from the other end: with k1 = 2 and a stride of 2 or
      // -2, row 4 finds its pivot at index 1 + 2 * 2 = 5.
      const index_t pivot = c.ipiv[c.k1 - 1 + (row - c.k1) * std::abs(c.incx)];
      if (pivot < 1 || pivot > lda) break;
      for (index_t j = 0; j < n; ++j) std::swap(expected[row - 1 + j * lda], expected[pivot - 1 + j * lda]);
    }
    core::xlaswp(&n, a.data(), &lda, &c.k1, &c.k2, c.ipiv.data(), &c.incx);
    EXPECT_EQ(a, expected);
    // ipiv is the sixth argument of laswp.
    const std::string report = std::string(1, upper(type_letter<TypeParam>)) + "LASWP 6;";
    EXPECT_EQ(reported, c.is_reported ? report : "");
  }
}

TEST(ArchiveErrors, ReachTheErrorHandlerWithTheBareName) {
  const with_reports reports;
  const index_t n = 3, lda = 1;
  index_t info;
  double a[9] = {};
  // An lda of 1 is less than n, which makes the fourth argument wrong; below, "?" names no
  // triangle, and that is the first.
  core::xpotrf("L", &n, a, &lda, &info);
  core::xpptrf("?", &n, a, &info);
  EXPECT_EQ(reported, "DPOTRF 4;DPPTRF 1;");
}

}  // namespace
}  // namespace nuq::test
