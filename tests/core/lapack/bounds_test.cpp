// A caller's matrix may end where unmapped memory begins. These routines take its rows as vectors, the last of which ends
// there.

#include "lapack/check.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/guarded.hpp"

namespace nuq::test {
namespace {

template <class T>
struct LapackBounds : testing::Test {};
TYPED_TEST_SUITE(LapackBounds, all_types);

// The test is that the calls return: an access past the matrix's last element would fault.
TYPED_TEST(LapackBounds, MatricesMayEndWhereMemoryDoes) {
  using T = TypeParam;
  const index_t lwork = 64 * 70;
  std::vector<T> tau(70), other_tau(70), work(lwork), more_work(lwork);
  std::vector<real_of<T>> d(70), e(70);
  std::vector<index_t> ipiv(70);
  for (const index_t n : {1, 2, 7, 33, 70}) {
    SCOPED_TRACE(n);
    index_t info = -1;
    // Rounding up keeps rows at 1 for n = 1, and a panel must not be wider than n.
    const index_t rows = (n + 1) / 2, columns = std::min<index_t>(n, 8);
    const auto on_a_matrix = [&](const auto& call) {
      const guarded<T> a(n * n);
      // Steps of n + 1 walk the diagonal: for n = 7 the indices 0, 8 and so on to 48, the matrix's
      // final element.
      for (index_t i = 0; i < n; ++i) a.data()[i * (n + 1)] = T(2 * n);
      call(a.data());
    };
    on_a_matrix([&](T* a) { core::xgetrf(&n, &n, a, &n, ipiv.data(), &info); });
    on_a_matrix([&](T* a) { core::xgelqf(&n, &n, a, &n, tau.data(), work.data(), &lwork, &info); });
    // The smaller matrix is pushed to the end of the block: n = 7 gives 4 rows and an offset of 49
    // - 28 = 21, so its last row still ends at the boundary.
    on_a_matrix(
        [&](T* a) { core::xungrq(&rows, &n, &rows, a + n * n - rows * n, &rows, tau.data(), work.data(), &lwork, &info); });
    on_a_matrix([&](T* a) {
      core::xlabrd(&n, &n, &columns, a, &n, d.data(), e.data(), tau.data(), other_tau.data(), work.data(), &n, more_work.data(),
                   &n);
    });
    for (const char* uplo : {"U", "L"}) {
      on_a_matrix([&](T* a) { core::xpotrf(uplo, &n, a, &n, &info); });
      on_a_matrix([&](T* a) { core::xtrtri(uplo, "N", &n, a, &n, &info); });
      on_a_matrix([&](T* a) { core::xhetrd(uplo, &n, a, &n, d.data(), e.data(), tau.data(), work.data(), &lwork, &info); });
      on_a_matrix([&](T* a) {
        index_t done;
        core::xlasyf(uplo, &n, &columns, &done, a, &n, ipiv.data(), work.data(), &n, &info);
      });
    }
    EXPECT_EQ(info, 0);
  }
}

}  // namespace
}  // namespace nuq::test
