/*
 * Factors matrices in teams while a kernel of the test's own handles the shared products and
 * counts how often panels are packed, dropped and released. factor_both puts the caller's
 * packing_kernel into a global pointer, registers run, and then factors one matrix with pivots and
 * one without. run reaches its state through that pointer, so the pointer must be set before any
 * factoring starts. The tests let the kernel work, fail or be missing, and the factors must come
 * out right each time.
 */
#include <array>

#include "lapack/drivers.hpp"
#include "lapack/lu/factors.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/kernels.hpp"
#include "support/tuning.hpp"

// Teams share products through a kernel that may keep panels in packed form. This one does, and forgets what it is told to.
namespace nuq::test {
namespace {

enum operation { set_up, pack, multiply, drop, release, never };

struct packing_kernel {
  operation fails = never;
  bool is_missing = false;
  std::atomic<int> packed{0}, dropped{0}, released{0};
  std::array<std::vector<double>, 16> places{};
};
packing_kernel* kernel;

index_t run(const char*, const char*, const index_t* m, const index_t* n, const index_t* k, const double*, const double* a,
            const index_t* lda, const double* b, const index_t* ldb, const double*, double* c, const index_t* ldc,
            const index_t* operation, index_t* handle, const index_t* place, const index_t* places, const index_t*,
            const index_t*, const index_t* rank, const index_t*, nuq_barrier*, int, int) {
  if (kernel->is_missing) return 0;
  if (*operation == kernel->fails) return 1;
  // Every rank that gets here stores the same 1, and the atomic store keeps that free of a race
  // where they share the handle.
  if (*operation == set_up) __atomic_store_n(handle, 1, __ATOMIC_RELAXED);
  // Only rank 0 packs, multiplies and counts, so the totals don't depend on the size of a team.
  if (*rank != 0 || *operation == set_up) return 0;
  EXPECT_EQ(*handle, 1);
  EXPECT_LT(*place, *places);
  std::vector<double>& panel = kernel->places[*place];
  if (*operation == pack) {
    ++kernel->packed;
    panel.resize(*m * *k);
    // The copy has no gaps between columns, so its leading dimension is m, which the product below
    // passes to xgemm.
    for (index_t j = 0; j < *k; ++j) std::copy_n(a + j * *lda, *m, panel.begin() + j * *m);
  } else if (*operation == multiply) {
    const double minus_one = -1, one = 1;
    xgemm("N", "N", m, n, k, &minus_one, panel.data(), m, b, ldb, &one, c, ldc);
  } else if (*operation == drop) {
    ++kernel->dropped;
    panel.clear();
  } else {
    ++kernel->released;
    *handle = 0;
  }
  return 0;
}

// Factors a matrix with and without pivots, in teams of two.
void factor_both(packing_kernel& chosen) {
  kernel = &chosen;
  set_kernel("xdgemm_internal_team", run);
  const with_threads count(6);
  std::vector<tuning_answer> answers = {{"GETRF", query::crossover, 0},    {"GETRF", query::packing, 0},
                                        {"GETRF", query::block, 8},        {"GETRF", query::by_number + query::panel_width, 8},
                                        {"GETRFNPI", query::crossover, 1}, {"GETRFNPI", query::team, 2}};
  for (const int size : {query::smallest_factoring_team, query::largest_factoring_team, query::smallest_updating_team,
                         query::largest_updating_team}) {
    answers.push_back({"GETRF", query::by_number + size, 2});
  }
  const with_tuning tuning(answers);
  const index_t n = 100;
  matrix<double> a(n, n, fractions<double>(n * n, 1)), lu = a;
  std::vector<index_t> pivots(n);
  index_t info;
  driver::getrf(&n, &n, lu.data(), lu.ld(), pivots.data(), &info);
  EXPECT_LT(error(product_of_factors(lu, n), exchanged(a, pivots)), sound);

  // A diagonal of 200 lets the same matrix be factored without exchanges.
  for (index_t i = 0; i < n; ++i) a(i, i) = 2. * n;
  lu = a;
  driver::getrfnpi(&n, &n, &n, lu.data(), lu.ld(), &info);
  EXPECT_LT(error(product_of_factors(lu, n), a), sound);
}

TEST(PackedPanels, StayUntilTheLastTeamHasReadThem) {
  for (int run = 0; run < 20; ++run) {
    packing_kernel kernel;
    factor_both(kernel);
    // 100 columns in blocks of 8 make 13 panels, twelve of 8 columns and one of 4.
    EXPECT_EQ(kernel.packed, 24);  // twelve in either matrix: nothing lies below the last panel
    EXPECT_EQ(kernel.dropped, 24);
    EXPECT_EQ(kernel.released, 2);
  }
}

TEST(PackedPanels, AreNotNeeded) {
  for (const operation fails : {set_up, pack}) {
    SCOPED_TRACE(fails);
    packing_kernel kernel{.fails = fails};
    factor_both(kernel);
    // A failed set_up leaves no handle to release, but after a failed pack the handle exists and
    // must be released once for each of the two matrices.
    EXPECT_EQ(kernel.released, fails == set_up ? 0 : 2);
  }
  packing_kernel kernel{.is_missing = true};
  factor_both(kernel);
}

}  // namespace
}  // namespace nuq::test
