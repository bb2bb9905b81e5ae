/*
 * Multiplies B by a packed triangle, cutting B into parts that don't depend on each other: columns
 * with the triangle on the left, rows with it on the right. Each thread runs the kernel on its
 * part with the whole triangle.
 */
#include <nuq/service.h>

#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/split.hpp"
#include "blas/threads.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

// Triangle times a thread's part of B, counted in multiplications.
bool is_worth_threads(bool left, index_t order, index_t share) {
  const double size = static_cast<double>(order);
  // On the left, order 100 gives 10100 a line: a share of 2 lines passes, 1 doesn't.
  return size * (size + 1) * static_cast<double>(share) >= (left ? 12000 : 200000);
}

template <class T>
void ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, const index_t* m, const index_t* n,
           const T* alpha, const T* ap, T* b, const index_t* ldb) {
  if (*m < 1 || *n < 1) return;
  const bool left = same_letter(side, 'L');
  const index_t order = left ? *m : *n, lines = left ? *n : *m;
  const int threads = blas_threads(product_work<T>(order, order, lines) / 2);
  // With fewer lines than threads the share is 0, and one thread does all.
  run_team(is_worth_threads(left, order, lines / threads) ? threads : 1, [&](int rank, int size) {
    const range part = split::last_takes_rest(lines, size, rank);
    if (part.length < 1) return;
    xptrmm(side, uplo, transa, diag, left ? m : &part.length, left ? &part.length : n, alpha, ap,
           b + part.start * (left ? *ldb : 1), ldb);
  });
}

}  // namespace

}  // namespace nuq

NUQ_EXPORT_SD(, ptrmm, ptrmm)
