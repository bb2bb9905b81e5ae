/*
 * The searches for the element of largest and of smallest size run on vectors whose answer is
 * known by construction. Answers count from 1, and 0 says that there is no such place. Rows of a
 * table put ties, NaN and infinity close together or far apart, and each row is tried with two
 * steps and in every team.
 */
#include <limits>

#include "blas/drivers.hpp"
#include "support/strided.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
class Index : public testing::Test {};
TYPED_TEST_SUITE(Index, all_types);

// Everything is 2 but for the elements named, at places on both sides of where threads meet.
TYPED_TEST(Index, FirstNaNWinsThenTheFirstOfTheBest) {
  const double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();
  struct element {
    // Counts from 1 as the answers do, hence the e.place - 1 when it is used as an index.
    index_t place;
    double value;
  };
  struct row {
    const char* name;
    index_t n;
    std::vector<element> elements;
    index_t largest, smallest;
  };
  // This is 49152, which can be halved, quartered and cut in three without remainder, so n / 2, n
  // / 4 and n / 3 are exact places: 24576, 12288 and 16384.
  const index_t n = 6 * 8192;
  // Signs don't count: with -5 at place 3 and 5 at place 7 the largest is 3, the earlier of two
  // equals. NaN beats everything in both searches, so the last row wants n - 1 although infinity
  // stands at place 1 and 0 at place 2.
  for (const row& r : std::vector<row>{
           {"nothing", 0, {}, 0, 0},
           {"one element is never read", 1, {{1, nan}}, 1, 1},
           {"short, all equal", 20, {}, 1, 1},
           {"short, equal bests", 20, {{3, -5}, {7, 5}, {4, 1}, {8, -1}}, 3, 4},
           {"short, NaN before infinity", 20, {{5, nan}, {9, infinity}}, 5, 5},
           {"one kernel call", 25, {{25, 5}, {24, 1}}, 25, 24},
           {"all equal", n, {}, 1, 1},
           {"equal bests in two parts", n, {{n / 2, 5}, {n / 2 + 1, -5}, {n / 4, 1}, {n / 4 + 1, 1}}, n / 2, n / 4},
           {"last element", n, {{n, 5}, {n - 1, 1}}, n, n - 1},
           {"first part's NaN before better numbers", n, {{n / 3, nan}, {n / 3 + 1, infinity}, {n, 0}}, n / 3, n / 3},
           {"later NaN before earlier numbers", n, {{1, infinity}, {2, 0}, {n - 1, nan}, {n, nan}}, n - 1, n - 1},
       }) {
    for (index_t inc : {1, 3}) {
      SCOPED_TRACE(testing::Message() << r.name << ", step " << inc);
      strided<TypeParam> x(r.n, inc, std::vector<TypeParam>(r.n, TypeParam(2)));
      // A complex element carries the value in its imaginary part and has 0 as its real part. Its
      // size is then the same as in the real case, so one table serves all types, and a search
      // that looked at real parts alone would fail.
      for (const element& e : r.elements) x[e.place - 1] = make_value<TypeParam>(is_complex<TypeParam> ? 0 : e.value, e.value);
      in_every_team([&] {
        EXPECT_EQ(driver::iamax(x.n(), x.data(), x.inc()), r.largest);
        EXPECT_EQ(driver::iamin(x.n(), x.data(), x.inc()), r.smallest);
      });
    }
  }
}

TYPED_TEST(Index, KnowsNoPlaceWithoutAForwardStep) {
  const index_t n = 20000;
  const std::vector<TypeParam> x(n);
  for (index_t inc : {0, -1}) EXPECT_EQ(driver::iamax(&n, x.data(), &inc), 0);
}

}  // namespace
}  // namespace nuq::test
