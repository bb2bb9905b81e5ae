/*
 * Checks the older triangular drivers in two ways. The typed test multiplies by a triangle and
 * solves with it again, for several classes and team sizes, and compares with a product from
 * xtrmm. The other two compare the plans made for given shapes, classes and thread counts with
 * tables, without computing anything.
 */
#include "blas/legacy/triangular.hpp"
#include "blas/kernels.hpp"

#include "blas/legacy/triangular_choice.hpp"
#include "support/matrix.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
class LegacyTriangular : public testing::Test {};
TYPED_TEST_SUITE(LegacyTriangular, all_types);

// Whole numbers on a unit diagonal: the product is exact, and so is the way back.
TYPED_TEST(LegacyTriangular, AgreesWithOneKernelCall) {
  using T = TypeParam;
  // The factors cancel: the product is 2 * op(A) * x, and solving with 0.5 times it gives x back.
  // Both are powers of two, so scaling doesn't round.
  const T two = 2, half = real_of<T>(0.5);
  for (const legacy_tri_shape& s :
       {legacy_tri_shape{true, 16, 9}, {true, 100, 3}, {true, 70, 205}, {true, 520, 83}, {false, 70, 205}, {false, 90, 27}}) {
    const char* const side = s.left ? "L" : "R";
    // The triangle is on the side that has its order: order 70 with 205 lines makes x 70 x 205 on
    // the left, but 205 x 70 on the right.
    const matrix<T> a(s.order, s.order, 1), x(s.left ? s.order : s.lines, s.left ? s.lines : s.order, 2);
    // The matrix is taken by value because the routines overwrite it. So x and the product stay
    // intact for the next class and team.
    const auto with = [&](const auto& routine, const T& alpha, matrix<T> b) {
      routine(side, "U", "T", "U", b.rows(), b.columns(), &alpha, a.data(), a.ld(), b.data(), b.ld());
      return b;
    };
    const matrix<T> product = with(xtrmm, two, x);
    for (const int cpu_class : {1, 3, 4, 5, 7}) {
      SCOPED_TRACE(testing::Message() << side << ", order " << s.order << ", " << s.lines << " lines, class " << cpu_class);
      const with_cpu_class cpu(cpu_class);
      in_every_team([&] {
        EXPECT_EQ(with(driver::legacy_trmm, two, x), product);
        // Starts from the reference product and not from the result of legacy_trmm, so an error in
        // one driver can't hide or cause one in the other.
        EXPECT_EQ(with(driver::legacy_trsm, half, product), x);
      });
    }
  }
}

TEST(LegacyTriangularChoice, Multiply) {
  // The default plan, expected wherever the work isn't shared out. Members left out of the braces
  // in the tables keep their default values.
  constexpr legacy_tri_plan alone;
  // The limits on rows count what each thread would get. For float, 63 rows among four threads
  // leave some with 15 and the plan is alone, while 64 give 16 each and are shared. For cdouble,
  // 12 rows give three each and are shared, 11 are not.
  const struct {
    const char* name;
    legacy_tri_plan got, wanted;
  } cases[] = {
      {"older class, tiny", plan_legacy_trmm<cfloat>({true, 16, 16}, 1, 4), alone},
      {"older class", plan_legacy_trmm<cfloat>({true, 17, 16}, 1, 4), {4}},
      {"a triangle below one unit", plan_legacy_trmm<cfloat>({true, 15, 4}, 7, 4), alone},
      {"a triangle of one unit", plan_legacy_trmm<cfloat>({true, 16, 4}, 7, 4), {4}},
      {"whole fours of rows", plan_legacy_trmm<cfloat>({false, 100, 40}, 7, 4), {4, 4}},
      {"four rows each", plan_legacy_trmm<cfloat>({false, 100, 19}, 7, 4), alone},
      {"three rows each", plan_legacy_trmm<cdouble>({false, 100, 12}, 7, 4), {4}},
      {"two rows each", plan_legacy_trmm<cdouble>({false, 100, 11}, 7, 4), alone},
      {"15 rows each", plan_legacy_trmm<float>({false, 200, 63}, 7, 4), alone},
      {"whole eights of rows", plan_legacy_trmm<float>({false, 200, 64}, 7, 4), {4, 8}},
      {"any number of columns", plan_legacy_trmm<double>({true, 512, 40}, 7, 4), {4, 1}},
      {"whole fours of columns", plan_legacy_trmm<double>({true, 513, 40}, 7, 4), {4, 4}},
      {"less than six units", plan_legacy_trmm<double>({true, 31, 32}, 7, 4), alone},
      {"less than ten units", plan_legacy_trmm<double>({false, 31, 100}, 7, 4), alone},
      {"more than ten units", plan_legacy_trmm<double>({false, 31, 112}, 7, 4), {4, 4}},
  };
  for (const auto& c : cases) EXPECT_EQ(c.got, c.wanted) << c.name;
}

TEST(LegacyTriangularChoice, Solve) {
  constexpr legacy_tri_plan alone;
  // A team can be smaller than the threads available: 40 rows at eight each make 5 of 8, 10 rows
  // at four each make 2, and 7 rows aren't enough for two. On class 4, 30 columns of cfloat leave
  // a remainder among four threads and get blocks of 8, while 32 columns of float divide evenly
  // and get 1.
  const struct {
    const char* name;
    legacy_tri_plan got, wanted;
  } cases[] = {
      {"no more threads than columns", plan_legacy_trsm<cfloat>({true, 100, 3}, 5, 8), {3}},
      {"eight rows each", plan_legacy_trsm<cfloat>({false, 50, 40}, 3, 8), {5, 1, true}},
      {"four rows each", plan_legacy_trsm<cdouble>({false, 40, 10}, 3, 8), {2, 1, true}},
      {"too few rows for two", plan_legacy_trsm<cdouble>({false, 40, 7}, 3, 8), alone},
      {"small on class 4", plan_legacy_trsm<cfloat>({true, 20, 30}, 4, 4), alone},
      {"blocks where the threads don't divide", plan_legacy_trsm<cfloat>({true, 40, 30}, 4, 4), {4, 8, true}},
      {"none where they do", plan_legacy_trsm<float>({true, 40, 32}, 4, 4), {4, 1, true}},
      {"blocks always", plan_legacy_trsm<double>({true, 64, 32}, 4, 4), {4, 4, true}},
      {"20 columns", plan_legacy_trsm<double>({true, 16, 20}, 3, 4), alone},
      {"21 columns", plan_legacy_trsm<double>({true, 16, 21}, 3, 4), {4, 4, true}},
      {"a single block", plan_legacy_trsm<double>({true, 100, 4}, 3, 4), alone},
      {"rows on class 4 as on the later ones", plan_legacy_trsm<float>({false, 200, 64}, 4, 4), {4, 8}},
  };
  for (const auto& c : cases) EXPECT_EQ(c.got, c.wanted) << c.name;
}

}  // namespace
}  // namespace nuq::test
