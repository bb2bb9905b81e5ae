/*
 * Forces strategies and grids on the engine and checks the product each one gives. For every case
 * and beta, a team is started as the engine would start it, each thread overwrites the plan in its
 * own thread_info through choose, and run_strategy then carries that plan out. The result is
 * compared by gemm_problem, under with_each_allocation_failing. All threads of a team have to make
 * the same choice, which holds because choose sets constants or values taken from the team.
 */
#include <gtest/gtest.h>
#include <omp.h>

#include "blas/gemm/engine/driver.hpp"
#include "tests/blas/gemm/problem.hpp"
#include "tests/support/switches.hpp"

// Strategies and grids that no cost model of an ordinary processor chooses.
namespace nuq::test {
namespace {

struct strategy_case {
  const char* name;
  int threads;
  index_t m, n, k;
  void (*choose)(thread_info* ti);
};

// Sets the plan of a two-dimensional grid. Rows times columns has to match the case's thread
// count, as in 2 x 3 for six threads.
void choose_grid(thread_info* ti, copy_strategy copy, partition_kind kind, int rows, int columns, int rounding) {
  ti->copy = copy;
  ti->partition = kind;
  ti->grid_rows = rows;
  ti->grid_columns = columns;
  ti->rounding = rounding;
}
// The whole team shares A, so a_sharers is read from ti and the thread's team must already be
// filled in.
void choose_lookahead(thread_info* ti, int group, int layout) {
  ti->copy = copy_lookahead;
  ti->partition = partition_lookahead;
  ti->lookahead_group = group;
  ti->group_layout = layout;
  ti->a_sharers = ti->team;
  ti->lookahead_height = 1;
}

// Sizes and thread counts are matched to the forced plan: 9 x 5 elements are too few for six
// threads to get a full granule each, and 1700 columns make the panels wide.
const strategy_case cases[] = {
    {"shared A and B, grid rows with two steps and one", 6, 1153, 70, 500,
     [](thread_info* ti) { choose_grid(ti, copy_shared_ab, partition_grid_3, 2, 3, 2); }},
    {"shared A and B, more threads than granules", 6, 9, 5, 40,
     [](thread_info* ti) { choose_grid(ti, copy_shared_ab, partition_grid, 3, 2, 2); }},
    {"shared A and B, wide panels", 4, 40, 1700, 40,
     [](thread_info* ti) { choose_grid(ti, copy_shared_ab, partition_grid, 2, 2, 0); }},
    {"shared A in each grid row", 6, 500, 70, 300,
     [](thread_info* ti) { choose_grid(ti, copy_shared_a, partition_grid, 3, 2, 0); }},
    {"k split for both operands", 3, 20, 30, 100, [](thread_info* ti) { ti->partition = partition_k_both; }},
    {"more layers than depth", 6, 20, 3, 2,
     [](thread_info* ti) {
       // Six layers share a k of 2, so at least four of them have nothing to multiply and must
       // still take part correctly.
       ti->partition = partition_k;
       ti->grid_rows = ti->grid_columns = 1;
       ti->grid_depth = 6;
     }},
    {"interleaved look-ahead groups of 2", 6, 500, 500, 600, [](thread_info* ti) { choose_lookahead(ti, 2, 1); }},
    {"look-ahead, one column of tiles", 4, 300, 5, 1100, [](thread_info* ti) { choose_lookahead(ti, 1, 0); }},
    // C's leading dimension is a multiple of 128: the many-core processor computes apart from it.
    {"k in layers, apart from C", 4, 123, 40, 300,
     [](thread_info* ti) {
       // A grid of 1 x 1 x 4 gives each of the four threads its own layer of 300 / 4 = 75 steps of
       // k.
       ti->partition = partition_k;
       ti->grid_rows = ti->grid_columns = 1;
       ti->grid_depth = 4;
       ti->many_core = 1;
     }},
    {"shared A and B, apart from C", 4, 123, 800, 600,
     [](thread_info* ti) {
       choose_grid(ti, copy_shared_ab, partition_grid, 2, 2, 2);
       ti->many_core = 1;
     }},
};

template <class T>
class Strategies : public testing::Test {};
using types = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Strategies, types);

TYPED_TEST(Strategies, GiveTheProduct) {
  using T = TypeParam;
  // The largest teams in the table have six threads, and a smaller team would not fit their grids.
  if (omp_get_thread_limit() < 6) GTEST_SKIP() << "needs six threads";
  for (const strategy_case& s : cases) {
    for (const double beta : {0.0, 1.0, 0.5}) {
      const gemm_problem<T> problem('T', 'N', s.m, s.n, s.k, make_value<T>(2, 1), make_value<T>(beta, 0));
      with_each_allocation_failing([&] {
        // Takes its arguments by pointer like the BLAS routine, so that gemm_problem can call it
        // in place of the driver.
        const auto multiply = [&](const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k,
                                  const T* alpha, const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta,
                                  T* c, const index_t* ldc) {
          // Built anew on every run, so a failed allocation in one run leaves no altered plan for
          // the next.
          thread_info front;
          initialize_thread_info(&front, 7, s.threads, s.threads);
          run_engine_team(front, [&](thread_info& ti, const subset_records& subsets) {
            // Has to follow the initialization and precede run_strategy, which reads the plan from
            // ti.
            s.choose(&ti);
            run_strategy(make_gemm_params(transa, transb, *alpha, *beta, op_general), make_matrix(transa, *m, *k, a, *lda),
                         make_matrix(transb, *k, *n, b, *ldb), make_matrix<T>(nullptr, *m, *n, c, *ldc), ti, subsets);
          });
        };
        EXPECT_EQ(problem.wrong_elements(multiply), 0) << s.name << ", beta " << beta;
      });
    }
  }
}

}  // namespace
}  // namespace nuq::test
