#include "support/reports.hpp"
#include "blas/drivers.hpp"
#include "support/numbers.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Level3 : testing::Test {};
TYPED_TEST_SUITE(Level3, all_types);

// However few elements there are: tiny products have ways of their own.
TYPED_TEST(Level3, ReportsColumnsThatOverlap) {
  using T = TypeParam;
  const with_reports reports;
  const index_t m = 4, n = 3, k = 2, enough = 4, few = 1;
  const T one = 1;
  const std::vector<T> a(16, one), b(16, one);
  std::vector<T> c(16, one);
  const std::string letter(1, upper(type_letter<T>));
  driver::symm("L", "U", &m, &n, &one, a.data(), &few, b.data(), &enough, &one, c.data(), &enough);
  EXPECT_EQ(reports.take(), letter + "SYMM 7;");
  driver::symm("L", "U", &m, &n, &one, a.data(), &enough, b.data(), &enough, &one, c.data(), &few);
  EXPECT_EQ(reports.take(), letter + "SYMM 12;");
  driver::trmm("L", "U", "N", "N", &m, &n, &one, a.data(), &few, c.data(), &enough);
  EXPECT_EQ(reports.take(), letter + "TRMM 9;");
  driver::trmm("L", "U", "N", "N", &m, &n, &one, a.data(), &enough, c.data(), &few);
  EXPECT_EQ(reports.take(), letter + "TRMM 11;");
  driver::syr2k("U", "N", &n, &k, &one, a.data(), &enough, b.data(), &few, &one, c.data(), &enough);
  EXPECT_EQ(reports.take(), letter + "SYR2K 9;");
  EXPECT_EQ(c, a);
}

}  // namespace
}  // namespace nuq::test
