/*
 * Pins down which way of working and how large a team plan_triangular chooses for an operation,
 * element type, CPU class, thread count and shape. A table row holds one problem and the plan
 * expected for it, and check compares the two without running a product or a solve. Neighbouring
 * rows often lie on the two sides of a limit, so moving a limit makes a row fail.
 */
#include "blas/level3/triangular/choice.hpp"

#include <gtest/gtest.h>

namespace nuq::test {
namespace {

using enum triangular_way;

struct choice_case {
  int cpu_class;
  char side;
  index_t m;
  index_t n;
  triangular_plan expected;
  // Last, so that rows can leave it out. Only the second solve sets it: with 1 thread even order
  // 4000 stays with one kernel call.
  int threads = 8;
};

template <class T>
void check(operation_code operation, std::initializer_list<choice_case> cases) {
  for (const choice_case& c : cases) {
    const triangular_plan got = plan_triangular<T>(operation, c.cpu_class, c.threads, {c.side == 'L', c.m, c.n});
    EXPECT_EQ(got, c.expected) << type_letter<T> << (operation == op_trsm ? "trsm" : "trmm") << " on class " << c.cpu_class
                               << ", " << c.side << ' ' << c.m << 'x' << c.n << ": way " << static_cast<int>(got.way)
                               << ", team " << got.team;
  }
}

constexpr triangular_plan alone{one_kernel, 1};

TEST(TriangularChoice, Solves) {
  // A team can be smaller than the number of threads offered: 5 right sides of order 600 get 2 of
  // the 8.
  check<double>(op_trsm, {{7, 'L', 16, 16, alone},
                          {7, 'L', 4000, 4000, alone, 1},
                          {7, 'L', 600, 3, alone},
                          {7, 'L', 600, 5, {recursive, 2}},
                          {7, 'L', 32, 48, alone},
                          {7, 'L', 32, 49, {recursive, 8}},
                          {6, 'R', 4096, 64, {along_diagonal, 8}},
                          {5, 'R', 100, 10, alone}});
  check<float>(
      op_trsm,
      {{7, 'L', 32, 48, alone}, {7, 'L', 32, 49, {recursive, 8}}, {5, 'R', 40, 15, alone}, {5, 'R', 40, 16, {recursive, 8}}});
  check<cfloat>(op_trsm, {{5, 'R', 100, 10, {recursive, 8}}});
  check<cdouble>(op_trsm, {{5, 'R', 8, 5000, alone}, {5, 'R', 9, 17, {recursive, 4}}, {5, 'R', 40, 7, alone}});
}

TEST(TriangularChoice, Products) {
  // More rows do not always mean more threads: with 11 columns on class 5, 40 rows get a team of
  // 8, 41 and 48 one kernel call, and 49 a team again.
  check<double>(op_trmm, {{5, 'R', 40, 11, {recursive, 8}},
                          {5, 'R', 41, 11, alone},
                          {5, 'R', 48, 11, alone},
                          {5, 'R', 49, 11, {recursive, 8}},
                          {5, 'L', 300, 300, {one_region, 8}},
                          {6, 'L', 300, 300, {along_diagonal, 8}},
                          {7, 'R', 300, 300, {one_region, 8}}});
  check<float>(op_trmm, {{5, 'L', 32, 100000, alone}, {5, 'R', 40, 11, alone}, {5, 'R', 49, 11, {recursive, 8}}});
  check<cfloat>(
      op_trmm,
      {{5, 'R', 50, 50, {recursive, 8}}, {5, 'R', 50, 51, alone}, {7, 'R', 48, 32, alone}, {7, 'R', 49, 32, {one_region, 8}}});
  check<cdouble>(op_trmm, {{5, 'R', 39, 20, alone},
                           {5, 'R', 40, 20, {recursive, 8}},
                           {5, 'R', 48, 20, alone},
                           {5, 'R', 49, 20, {recursive, 8}},
                           {7, 'R', 48, 16, alone},
                           {7, 'R', 49, 16, {one_region, 8}}});
}

}  // namespace
}  // namespace nuq::test
