#include <nuq/service.h>

#include <cstdlib>

#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/lu/pivots.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

// Row interchanges: each thread makes all of them in columns of its own.
namespace nuq {
namespace {

constexpr index_t most_columns_for_one_thread = 128;
constexpr index_t fewest_exchanges = 30000;  // of two elements; one thread makes fewer before a team has woken

template <class T>
void laswp(const index_t* n, T* a, const index_t* lda, const index_t* k1, const index_t* k2, const index_t* ipiv,
           const index_t* incx) {
  const index_t rows = *k2 - *k1 + 1;
  const bool is_small = *n <= most_columns_for_one_thread || rows * *n < fewest_exchanges || *incx == 0;
  const int threads =
      is_small ? 1 : paying_threads(nuq_serv_get_max_threads(), 0, static_cast<double>(4 * rows * *n * index_t{sizeof(T)}));
  // Interchanges end at a wrong pivot, which is to be reported once: a call for one thread.
  if (threads <= 1 || !are_rows(ipiv + *k1 - 1, rows, std::abs(*incx), *lda)) {
    return core::xlaswp(n, a, lda, k1, k2, ipiv, incx);
  }
  run_team(threads, [&](int rank, int size) {
    const range columns = split::balanced(*n, size, rank);
    core::xlaswp(&columns.length, a + columns.start * *lda, lda, k1, k2, ipiv, incx);
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(laswp, laswp)
