#include <gtest/gtest.h>

#include "blas/legacy/rank_2k_choice.hpp"
#include "blas/level3/rank_k/choice.hpp"

namespace nuq {
namespace {

using enum triangle_way;

TEST(TriangleUpdateChoice, StaysOnOneThreadBelowTheLimit) {
  struct row {
    bool (*fits)(int cpu_class, index_t n, index_t k);
    int cpu_class;
    index_t n, k;
    bool wanted;
  };
  const auto s = update_fits_one_thread<float>, d = update_fits_one_thread<double>, z = update_fits_one_thread<cdouble>;
  for (const row& r : {row{d, 5, 100, 0, true}, row{d, 5, 102, 0, false}, row{s, 5, 40, 50, true}, row{s, 5, 40, 80, false},
                       row{z, 5, 10, 50, true}, row{z, 5, 20, 50, false}, row{d, 7, 102, 0, true}, row{d, 6, 16, 16, true},
                       row{d, 6, 17, 1, false}}) {
    EXPECT_EQ(r.fits(r.cpu_class, r.n, r.k), r.wanted) << "class " << r.cpu_class << ", " << r.n << " by " << r.k;
  }
}

TEST(TriangleUpdateChoice, SharesTheWork) {
  struct row {
    const char* name;
    triangle_plan (*plan)(operation_code, int cpu_class, int threads, index_t n, index_t k);
    operation_code operation;
    int cpu_class, threads;
    index_t n, k;
    triangle_plan wanted;
  };
  const auto s = plan_update<float>, d = plan_update<double>, c = plan_update<cfloat>, z = plan_update<cdouble>;
  for (const row& r : {
           row{"dsyrk, k too short", d, op_syrk, 5, 8, 100, 1000, {columns, 8}},
           {"dsyrk, long k", d, op_syrk, 5, 8, 100, 1200, {split_k, 8}},
           {"dsyrk, middle", d, op_syrk, 5, 8, 200, 1450, {split_k, 8}},
           {"dgemmt, order too large", d, op_gemmt, 5, 8, 300, 1400, {columns, 8}},
           {"no split above order 450", d, op_syrk, 5, 8, 451, 100000, {columns, 8}},
           {"no split of a short k", d, op_syrk, 5, 8, 16, 287, {columns, 8}},
           {"csyrk", c, op_syrk, 5, 8, 200, 1450, {split_k, 8}},
           {"cherk", c, op_herk, 5, 8, 200, 1450, {split_k, 8}},
           {"zsyrk", z, op_syrk, 5, 8, 100, 1000, {split_k, 8}},
           {"zherk, order above 244", z, op_herk, 5, 8, 245, 8475, {columns, 8}},
           {"ssyrk", s, op_syrk, 5, 8, 100, 1200, {split_k, 8}},
           {"dsyr2k, long k", d, op_syr2k, 5, 8, 100, 2000, {split_k, 8}},
           {"dsyr2k, k too short", d, op_syr2k, 5, 8, 100, 1200, {columns, 8}},
           {"csyr2k, k too short", c, op_syr2k, 5, 8, 40, 600, {columns, 8}},
           {"dsyr2k, small order", d, op_syr2k, 5, 8, 34, 1096, {split_k, 8}},
           {"cher2k, small order", c, op_her2k, 5, 8, 34, 1096, {split_k, 8}},
           {"ssyr2k, order up to 45", s, op_syr2k, 5, 8, 45, 700, {split_k, 8}},
           {"zher2k, order above 244", z, op_her2k, 5, 8, 245, 9209, {columns, 8}},
           {"large enough to share A", d, op_syrk, 5, 4, 768, 100, {shared_a, 4}},
           {"order too small to share A", d, op_syrk, 5, 4, 767, 100, {columns, 4}},
           {"k too short to share A", d, op_syrk, 5, 4, 768, 99, {columns, 4}},
           {"zsyrk shares A earlier", z, op_syrk, 5, 8, 2000, 500, {shared_a, 8}},
           {"ssyrk shares A later", s, op_syrk, 5, 8, 2000, 500, {columns, 8}},
           {"two columns each", d, op_syrk, 5, 4, 6, 1000, {columns, 3}},
           {"one column", d, op_syrk, 5, 4, 1, 100000, {columns, 1}},
           {"nothing to add", d, op_syrk, 5, 4, 4000, 0, {columns, 4}},
           {"many cores, nothing to add", d, op_syrk, 6, 4, 4000, 0, {columns, 4}},
           {"many cores, long k", d, op_syrk, 6, 4, 549, 2000, {split_k, 4}},
           {"many cores, middle order", d, op_syrk, 6, 4, 550, 2000, {shared_a, 4}},
       }) {
    EXPECT_EQ(r.plan(r.operation, r.cpu_class, r.threads, r.n, r.k), r.wanted) << r.name;
  }
}

TEST(TriangleUpdateChoice, OlderKernelsTakeStripsWhereTheyPay) {
  struct row {
    bool (*in_strips)(const rank_2k_shape&, int cpu_class, int threads);
    rank_2k_shape shape;
    int cpu_class, threads;
    bool wanted;
  };
  const auto s = rank_2k_in_strips<float>, d = rank_2k_in_strips<double>;
  const bool upper = true, lower = false, as_stored = true, transposed = false;
  int number = 0;
  for (const row& r : {
           row{d, {lower, as_stored, 1376, 32}, 5, 4, true},
           {d, {lower, as_stored, 1377, 32}, 5, 4, false},
           {d, {upper, as_stored, 6368, 99}, 4, 16, true},
           {d, {upper, as_stored, 50, 100}, 4, 16, false},
           {d, {lower, as_stored, 1249, 10}, 4, 8, false},
           {d, {upper, as_stored, 1249, 10}, 4, 8, true},
           {d, {upper, transposed, 1000, 10}, 4, 8, false},
           {d, {upper, transposed, 9000, 100}, 5, 8, true},
           {d, {upper, as_stored, 1000, 1000}, 7, 8, false},
           {s, {upper, transposed, 2300, 150}, 4, 8, true},
           {s, {upper, transposed, 2301, 150}, 4, 8, false},
           {s, {lower, transposed, 2501, 150}, 4, 8, false},
           {s, {upper, transposed, 3601, 150}, 5, 8, false},
           {s, {lower, transposed, 3601, 150}, 5, 8, true},
           {s, {upper, as_stored, 10000, 80}, 5, 4, true},
           {s, {upper, as_stored, 10000, 80}, 5, 8, false},
           {s, {lower, as_stored, 1000, 80}, 4, 13, false},
           {s, {upper, as_stored, 4600, 80}, 4, 13, true},
       }) {
    EXPECT_EQ(r.in_strips(r.shape, r.cpu_class, r.threads), r.wanted) << "row " << number;
    ++number;
  }
}

}  // namespace
}  // namespace nuq
