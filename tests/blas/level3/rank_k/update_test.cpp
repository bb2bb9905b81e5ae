#include <atomic>
#include <functional>

#include "blas/level3/rank_k/front.hpp"
#include "blas/level3/triangle_problem.hpp"
#include "support/kernels.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

// Kernels that refuse every second block when asked to.
std::atomic<int> refusals;
bool refusing = false;

template <class T>
struct picky_kernels {
  inline static family::kernel_info_f<T>* initialize;
  inline static kernel_info<T> real;

  static int rank_k(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c,
                    index_t offset, const buffer_info* buffer, const kernel_info<T>* info) {
    if (refusing && refusals++ % 2 == 0) return 1;
    return real.rank_k(params, a, b, c, offset, buffer, info);
  }
  static void fill(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c,
                   const kernel_map* map, kernel_info<T>* info) {
    initialize(params, a, b, c, map, info);
    info->rank_k = rank_k;
  }
  static void install() {
    if (initialize) return;
    const std::string name = std::string(1, type_letter<T>) + "gemm_initialize_kernel_info";
    initialize = reinterpret_cast<family::kernel_info_f<T>*>(nuq_serv_load_fun(("nuq_blas_avx2_" + name).c_str()));
    kernel_map map{};
    const gemm_params<T> params = make_gemm_params<T>("N", "N", 1, 1, op_syrk);
    const blas_matrix any = make_matrix<T>("N", 1, 1, nullptr, 1);
    initialize(&params, &any, &any, &any, &map, &real);
    set_kernel(name.c_str(), fill);
  }
};

template <class T>
class TriangleUpdate : public testing::Test {
 protected:
  static void SetUpTestSuite() { picky_kernels<T>::install(); }
};
TYPED_TEST_SUITE(TriangleUpdate, all_types);

TYPED_TEST(TriangleUpdate, AgreesWithPlainProducts) {
  using T = TypeParam;
  for (const update_shape& s : {
           update_shape{"one kernel call", 'U', 'N', 9, 5},
           {"columns", 'U', 'N', 300, 64},
           {"columns, lower", 'L', 'T', 301, 64},
           {"fewer columns than threads", 'L', 'N', 7, 20000},
           {"old values ignored", 'U', 'T', 300, 64, 2, 0},
           {"old values kept", 'L', 'N', 300, 64, 2, 1},
           {"only scaled", 'L', 'N', 300, 64, 0, 3},
           {"no depth", 'U', 'N', 300, 0, 2, 3},
           {"long k", 'U', 'N', 95, 1500},
           {"long k, lower", 'L', 'T', 95, 1501, 2, 0},
           {"long k, only scaled", 'L', 'T', 95, 1501, 0, 3},
           {"one square for both products", 'L', 'T', 50, 800},
           {"one square, old values ignored", 'U', 'N', 50, 800, 2, 0},
       }) {
    SCOPED_TRACE(s.name);
    for_each_update<T>([&]<operation_code operation>() {
      SCOPED_TRACE(testing::Message() << "operation " << operation);
      const triangle_problem<T, operation> problem(s);
      const auto check = [&] { EXPECT_EQ(problem.wrong_elements(), 0); };
      const with_cpu_class chosen(5);
      in_every_team(check);
      const with_threads count(3);
      with_each_allocation_failing(check);
      {
        const with refuse(refusing, true);
        check();
      }
      const with_kernel_interface older(1);
      in_every_team(check);
      with_each_allocation_failing(check);
      const with reproducible(controls().cbwr_mode, 4);
      check();
    });
  }
}

// The threads share a packed copy of A: large orders take this way by themselves, smaller ones with few rows a panel show its
// seams.
TYPED_TEST(TriangleUpdate, SharedPanelsOfA) {
  using T = TypeParam;
  for (const update_shape& s : {update_shape{"upper", 'U', 'N', 300, 600},
                                {"lower", 'L', 'T', 301, 257},
                                {"more threads than rows in the last panel", 'L', 'N', 65, 300}}) {
    SCOPED_TRACE(s.name);
    const std::vector<T> a = whole_numbers<T>(s.n * s.k, 1), b = whole_numbers<T>(s.n * s.k, 2);
    const std::vector<T> before = whole_numbers<T>(s.n * s.n, 3);
    const T alpha = 2, beta = 3;
    const index_t lda = s.trans == 'N' ? s.n : s.k, ldb = s.trans == 'N' ? s.k : s.n;
    const auto update = [&](std::vector<T>* c) {
      return gemmt_update<T>(&s.uplo, &s.trans, &s.trans, &s.n, &s.k, &alpha, a.data(), &lda, b.data(), &ldb, &beta, c->data(),
                             &s.n);
    };
    std::vector<T> wanted = before;
    update(&wanted).run_kernel();
    const auto check = [&] {
      for (int threads : {8, 2}) {  // on two, some pieces are anybody's
        std::vector<T> c = before;
        const auto u = update(&c);
        const triangle_product<T> product = product_of(u, u.terms[0], beta);
        thread_info ti;
        initialize_thread_info(&ti, 5, 8, threads);
        shared_pieces loose;
        run_engine_team(ti, [&](thread_info& mine, const subset_records& subsets) {
          mine.subset0_buffers = subsets.buffers;
          mine.subset0_barrier = subsets.barriers;
          kernel_info<T> ki;
          prepare_kernel(product.params, product.a, product.b, &product.c, mine, &ki);
          update_with_shared_a<T, 64>(product, mine, ki, &loose);
        });
        EXPECT_EQ(different_elements(c, wanted), 0);
      }
    };
    check();
    with_each_allocation_failing(check);
    const with refuse(refusing, true);
    check();
  }
}

TYPED_TEST(TriangleUpdate, LargeOrdersShareACopyOfA) {
  using T = TypeParam;
  for (char uplo : {'U', 'L'}) {
    for_each_update<T>([&]<operation_code operation>() {
      SCOPED_TRACE(testing::Message() << "operation " << operation << uplo);
      const triangle_problem<T, operation> problem({"", uplo, 'N', 3 * 1536 / sizeof(T) + 1, 128});
      std::int64_t calls[slot_count] = {};
      const with counting(controls().kernel_calls, &calls[0]);
      const with_threads count(3);
      EXPECT_EQ(problem.wrong_elements(), 0);
      EXPECT_GT(calls[slot_pack_a], 0);
    });
  }
}

TYPED_TEST(TriangleUpdate, DirectUpdateIsTheSameOnTheCallersThread) {
  using T = TypeParam;
  constexpr driver::family<nuq_blas_ssyrk_direct, nuq_blas_dsyrk_direct, nuq_blas_csyrk_direct, nuq_blas_zsyrk_direct> direct;
  const index_t n = 200, k = 64;
  const std::vector<T> a = whole_numbers<T>(n * k, 1);
  std::vector<T> c = whole_numbers<T>(n * n, 2), wanted = c;
  const T alpha = 2, beta = 3;
  direct("U", "N", &n, &k, &alpha, a.data(), &n, &beta, c.data(), &n);
  driver::syrk("U", "N", &n, &k, &alpha, a.data(), &n, &beta, wanted.data(), &n);
  EXPECT_EQ(c, wanted);
}

// Letters that the routine doesn't have mean the same on one thread and on several.
TYPED_TEST(TriangleUpdate, OddLettersDontDependOnTheThreads) {
  using T = TypeParam;
  const index_t n = 200, k = 64;
  const std::vector<T> a = whole_numbers<T>(n * n, 1);
  const T alpha = 1, beta = 0;
  const real_of<T> real_alpha = 1, real_beta = 0;
  using update = void(const char* uplo, const char* trans, T* c);
  const auto syrk = [&](const char* uplo, const char* trans, T* c) {
    driver::syrk(uplo, trans, &n, &k, &alpha, a.data(), &n, &beta, c, &n);
  };
  const auto herk = [&](const char* uplo, const char* trans, T* c) {
    if constexpr (is_complex<T>) driver::herk(uplo, trans, &n, &k, &real_alpha, a.data(), &n, &real_beta, c, &n);
  };
  const auto gemmt = [&](const char* uplo, const char* trans, T* c) {
    driver::gemmt(uplo, trans, trans, &n, &k, &alpha, a.data(), &n, a.data(), &n, &beta, c, &n);
  };
  struct row {
    std::function<update> call;
    const char* odd;
    const char* meaning;
  };
  for (const row& r : {row{syrk, "t", "T"}, {syrk, "c", "T"}, {syrk, "X", "T"}, {herk, "T", "C"}, {gemmt, "X", "N"}}) {
    const auto result = [&](const char* uplo, const char* trans, int threads) {
      const with_threads count(threads);
      std::vector<T> c(n * n);
      r.call(uplo, trans, c.data());
      return c;
    };
    for (int threads : {1, 3}) {
      EXPECT_EQ(result("x", r.odd, threads), result("L", r.meaning, 1)) << r.odd << " for " << r.meaning;
    }
  }
}

}  // namespace
}  // namespace nuq::test
