/*
 * Drives the product in which the threads of a team share one packed copy of the triangle, without
 * the choice of plan that normally comes before it. Replaced buffer sizes keep the blocks tiny, so
 * that orders of about 100 already meet every position of a block relative to the diagonal. A
 * function with the signature of trmm sets up the team, which lets triangular_pair check the
 * outcome like that of any other routine.
 */
#include "blas/level3/triangular/shared_triangle.hpp"

#include "blas/gemm/engine/region.hpp"
#include "blas/level3/triangular/problem.hpp"
#include "blas/level3/triangular_problem.hpp"
#include "support/kernels.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

// Blocks so small that they lie beside the diagonal, on it and across its edge.
template <class T>
struct small_blocks {
  inline static family::buffers_f<T>* real;

  static void initialize(const blas_matrix* a, const blas_matrix* b, const kernel_map* map, buffer_info* buffer) {
    // The real function fills in the whole record first; only then can the block sizes be
    // overwritten.
    real(a, b, map, buffer);
    buffer->mb = buffer->nb = 8;
    buffer->kb = 15;  // not yet a whole granule
  }
  static void install() {
    // The pointer is kept for the rest of the program, so a second call changes nothing.
    if (real) return;
    const std::string name = std::string(1, type_letter<T>) + "gemm_initialize_buffers";
    real = reinterpret_cast<family::buffers_f<T>*>(nuq_serv_load_fun(("nuq_blas_avx2_" + name).c_str()));
    set_kernel(name.c_str(), initialize);
  }
};

template <class T>
class SharedTriangle : public testing::Test {
 protected:
  static void SetUpTestSuite() { small_blocks<T>::install(); }
};
TYPED_TEST_SUITE(SharedTriangle, all_types);

template <class T>
void multiply_with_shared_copy(const char* side, const char* uplo, const char* transa, const char* diag, const index_t* m,
                               const index_t* n, const T* alpha, const T* a, const index_t* lda, T* b, const index_t* ldb) {
  const auto p = make_triangular_problem<op_trmm, T>(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  const int threads = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS);
  thread_info ti;
  initialize_thread_info(&ti, 7, threads, threads);
  run_engine_team(ti, [&](thread_info& mine, const subset_records& subsets) {
    auto [params, triangle, part] = p.operands();
    // The threads divide the dimension of B on which the triangle does not act, columns on the
    // left and rows on the right, so no part needs results from another.
    mine.partition = p.left() ? partition_n : partition_m;
    mine.rounding = 2;
    mine.subset0_buffers = subsets.buffers;
    mine.subset0_barrier = subsets.barriers;
    kernel_info<T> ki;
    // The order matters: mine is complete before the kernel is prepared, cut_side needs the ki
    // filled in here, and the product then works on the part that is left to this thread.
    prepare_kernel(params, triangle, part, nullptr, mine, &ki);
    cut_side(&part, &mine, ki);
    multiply_with_shared_triangle(&params, triangle, part, mine, ki);
  });
}

template <class T>
index_t wrong_elements(const triangular_pair<T>& p) {
  return p.wrong_products(multiply_with_shared_copy<T>);
}

TYPED_TEST(SharedTriangle, MultipliesThePartsOfAllThreads) {
  std::int64_t calls[slot_count] = {};
  // Counts kernel calls by slot while the test runs. A right result alone would not show whether
  // the shared copy was used, so the count of whole-problem calls must be 0 at the end.
  const with counted(controls().kernel_calls, +calls);
  const with_threads three(3);
  for_all_letters([](char side, char uplo, char trans, char diag) {
    for (const index_t lines : {5, 130}) {
      const triangular_pair<TypeParam> p({"", side, uplo, trans, diag, side == 'L' ? 100 : lines, side == 'L' ? lines : 100});
      EXPECT_EQ(wrong_elements(p), 0) << lines << " lines";
    }
  });
  EXPECT_EQ(calls[slot_whole], 0) << "without the copy";
}

TYPED_TEST(SharedTriangle, DoesWithoutMemoryForTheCopy) {
  // Alpha 0 is possible here because only the product is checked; the solve would divide by it.
  for (const int alpha : {0, 1, 2}) {
    SCOPED_TRACE(testing::Message() << "alpha " << alpha);
    const triangular_pair<TypeParam> p({"", 'L', 'L', 'N', 'U', 100, 50, alpha});
    in_every_team([&] { EXPECT_EQ(wrong_elements(p), 0); });
    const with_threads three(3);
    // Read after the runs in every team, so that only memory kept by the failing runs can change
    // the count.
    const std::int64_t blocks = controls().allocations;
    with_each_allocation_failing([&] { EXPECT_EQ(wrong_elements(p), 0); });
    EXPECT_EQ(controls().allocations, blocks) << "leak";
  }
}

}  // namespace
}  // namespace nuq::test
