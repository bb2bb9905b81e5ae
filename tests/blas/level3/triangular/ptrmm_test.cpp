/*
 * Checks that the packed triangular product gives the same B for every team size as xptrmm does,
 * and that it is split only when that is expected. A counting kernel is installed before the first
 * test of each element type; it passes each call on to the real one, so one run yields both the
 * result and the number of calls.
 */
#include <atomic>

#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "platform/core/services.h"
#include "support/kernels.hpp"
#include "support/matrix.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

std::atomic<int> kernel_calls;

template <class T>
struct counted_kernel {
  inline static family::ptrmm_f<T>* real;

  static void call(const char* side, const char* uplo, const char* transa, const char* diag, const index_t* m, const index_t* n,
                   const T* alpha, const T* ap, T* b, const index_t* ldb, int, int, int, int) {
    ++kernel_calls;
    // The four trailing ones are the lengths of the option strings, which Fortran conventions pass
    // behind the other arguments.
    real(side, uplo, transa, diag, m, n, alpha, ap, b, ldb, 1, 1, 1, 1);
  }
  static void install() {
    const std::string name = std::string("x") + type_letter<T> + "ptrmm";
    // Loaded under its full library name, so that call reaches the real kernel and not itself.
    if (!real) real = reinterpret_cast<family::ptrmm_f<T>*>(nuq_serv_load_fun(("nuq_blas_avx2_" + name).c_str()));
    set_kernel(name.c_str(), call);
  }
};

template <class T>
class PackedTriangularProduct : public testing::Test {
 protected:
  static void SetUpTestSuite() { counted_kernel<T>::install(); }
};
TYPED_TEST_SUITE(PackedTriangularProduct, real_types);

constexpr detail::kernel_family<nuq_blas_sptrmm, nuq_blas_dptrmm> ptrmm;

TYPED_TEST(PackedTriangularProduct, SharesLargeProducts) {
  using T = TypeParam;
  const T alpha = 2;
  // With 3 threads, 86 columns of 20 rows still go to the kernel in one call and 88 in three; an
  // empty B must not reach it at all.
  for (const auto& [side, m, n, calls] : {std::tuple{"L", 20, 86, 1},
                                          {"L", 20, 88, 3},
                                          {"R", 62, 99, 1},
                                          {"R", 65, 99, 3},
                                          {"L", 200, 2, 1},
                                          {"L", 0, 5, 0},
                                          {"R", 5, 0, 0}}) {
    SCOPED_TRACE(testing::Message() << side << ' ' << m << " x " << n);
    const index_t order = *side == 'L' ? m : n;
    // A packed triangle of order 20 has 20 * 21 / 2 = 210 elements.
    const std::vector<T> packed = whole_numbers<T>(order * (order + 1) / 2, 1);
    const matrix<T> before(m, n, 2);
    const auto with = [&](const auto& routine) {
      matrix<T> b = before;
      routine(side, "L", "T", "N", b.rows(), b.columns(), &alpha, packed.data(), b.data(), b.ld());
      return b;
    };
    const matrix<T> expected = with(xptrmm);
    in_every_team([&] { EXPECT_EQ(with(ptrmm), expected); });

    const with_threads three(3);
    // Reset here because the runs in every team have counted too.
    kernel_calls = 0;
    with(ptrmm);
    EXPECT_EQ(kernel_calls, calls);
  }
}

}  // namespace
}  // namespace nuq::test
