/*
 * Runs the strategies of the older gemm and compares their results with exact ones. The list pairs
 * each strategy with its pack code, and team_run does what has to surround it: it scales C,
 * prepares a kernel description and shared buffers, and lets every thread call the strategy with a
 * prototype of its own. Because team_run is callable like a BLAS product, gemm_problem can run it
 * and count wrong elements.
 */
#include <gtest/gtest.h>

#include "blas/legacy/gemm/prototype.hpp"
#include "tests/blas/gemm/problem.hpp"
#include "tests/support/switches.hpp"
#include "threading/team.hpp"

// The driver reaches many strategies only on processors that we don't have. Here each runs directly, with blocks so small
// that every loop takes several steps, and one thread more than the grid needs.
namespace nuq::test {
namespace {

template <class T>
struct strategy_case {
  const char* name;
  gemm_strategy<T>* strategy;
  // Goes into the prototype and also decides whether the strategy is tried with interface 0.
  std::uint32_t pack_code;
};

template <class T>
std::vector<strategy_case<T>> all_strategies() {
  using gemm = legacy_gemm<T>;
  std::vector<strategy_case<T>> all = {
      {"rows", gemm::by_rows, 0},
      {"columns", gemm::by_columns, 0},
      {"grid", gemm::on_grid, 4},
      {"balanced grid", gemm::on_balanced_grid, 128},
      {"grid in blocks", gemm::on_grid_in_blocks, 0},
      {"B of columns", gemm::with_b_of_columns, 32},
      {"shared B", gemm::with_shared_b, 32},
      {"own copies", gemm::with_own_copies, 64},
  };
  // This function exists for double only, so for other types the line must not even be compiled.
  if constexpr (std::is_same_v<T, double>) all.push_back({"A of rows", nuq_blas_dgemm_2D_acopy_n, 8});
  return all;
}

template <class T>
struct team_run {
  const strategy_case<T>& with;
  int api;
  int threads;

  void operator()(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha,
                  const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c,
                  const index_t* ldc) const {
    using gemm = legacy_gemm<T>;
    // With 67 x 83 x 45 these give five steps over m, the last of 11 rows, ten over n, the last of
    // 2 columns, and three over k, the last of 5.
    constexpr index_t mb = 14, nb = 9, kb = 20, buffers = 8;
    const T one = 1;
    // Done once, before the team starts. The strategies then get a beta of 1; if each thread
    // scaled C itself, beta would be applied several times.
    gemm::mscale(m, n, beta, c, ldc);
    gemm_kernel_desc<T> shared_desc{};
    gemm::get_optimal_kernel(&shared_desc);
    // Replaces the block sizes from get_optimal_kernel, so it must follow that call and precede
    // the one that derives buffer sizes.
    gemm::set_blks_size(mb, nb, kb, &shared_desc);
    gemm::get_bufs_size(101, 107, nullptr, nullptr, nullptr, &shared_desc);
    std::vector<T> panels_a(buffers * mb * kb), panels_b(buffers * nb * kb);
    const auto copy = [](char trans, auto as_stored, auto transposed, auto conjugated) {
      return trans == 'N' ? as_stored : trans == 'T' ? transposed : conjugated;
    };
    run_team(threads, [&](int, int size) {
      // The strategy gets writable pointers to the description and the prototype, so each thread
      // has its own copies. The panels are shared by the team.
      gemm_kernel_desc<T> desc = shared_desc;
      gemm_prototype<T> proto{};
      // Rounded down to an even number for a grid of two rows. A team of 5 gives 4 threads on 2 x
      // 2 and leaves one over; a team of 2 gives 2 x 1, and a lone thread 1 x 1.
      proto.nthreads = size < 2 ? 1 : size / 2 * 2;
      proto.grid_rows = size < 2 ? 1 : 2;
      proto.grid_cols = proto.nthreads / proto.grid_rows;
      proto.mb = mb;
      proto.nb = nb;
      proto.kb = kb;
      proto.api = api;
      proto.kernel = gemm::kernel;
      proto.kernel_par = gemm::kernel_par;
      proto.copy_a = copy(*transa, desc.copy_a_n, desc.copy_a_t, desc.copy_a_c);
      proto.copy_b = copy(*transb, desc.copy_b_n, desc.copy_b_t, desc.copy_b_c);
      proto.buf_a = panels_a.data();
      proto.buf_b = panels_b.data();
      proto.pack_code = with.pack_code;
      with.strategy(transa, transb, m, n, k, alpha, a, lda, b, ldb, &one, c, ldc, &desc, &proto);
    });
  }
};

template <class T>
class LegacyStrategy : public testing::Test {};
using types = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(LegacyStrategy, types);

TYPED_TEST(LegacyStrategy, FormsTheProduct) {
  using T = TypeParam;
  // The depths meet the block of 20 in different ways: 20 is exactly one block, 45 leaves 5, and
  // 401 leaves a single step. Three rows or three columns are less than one block.
  const struct {
    char transa, transb;
    index_t m, n, k;
  } shapes[] = {
      {'N', 'N', 67, 83, 45}, {'T', 'N', 67, 83, 20}, {'C', 'T', 45, 20, 401}, {'N', 'C', 3, 83, 45}, {'N', 'N', 67, 3, 45}};
  for (const auto& s : shapes) {
    const gemm_problem<T> problem(s.transa, s.transb, s.m, s.n, s.k, make_value<T>(2, 1), make_value<T>(0.5, 0));
    const auto expect_right = [&](const strategy_case<T>& strategy, int api, int threads) {
      with_each_allocation_failing([&] {
        EXPECT_EQ(problem.wrong_elements(team_run<T>{strategy, api, threads}), 0)
            << strategy.name << " with " << threads << " threads, interface " << api << ", " << s.m << 'x' << s.n << 'x' << s.k;
      });
    };
    for (const bool dynamic : {false, true}) {
      const with_dynamic mode(dynamic);
      for (const strategy_case<T>& strategy : all_strategies<T>()) {
        // Strategies that pack an operand are run with interface 1 only.
        const bool packs = a_is_packed(strategy.pack_code) || b_is_packed(strategy.pack_code);
        for (const int threads : {2, 5}) {
          expect_right(strategy, 1, threads);
          if (!packs) expect_right(strategy, 0, threads);
        }
      }
    }
    // Not in the list above, since it is run by a single thread and with interface 0.
    expect_right({"row blocks", legacy_gemm<T>::in_row_blocks, 0}, 0, 1);
  }
}

}  // namespace
}  // namespace nuq::test
