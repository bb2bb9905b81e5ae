/*
 * Multiplies by a symmetric or Hermitian matrix with a team in which each thread computes lines of
 * C that no other thread writes. legacy_product deals first with calls that need no product, then
 * picks a thread count, and cuts_order decides along which side of C the team cuts.
 */
#include "blas/legacy/symmetric.hpp"

#include <nuq/service.h>

#include "blas/exports.hpp"
#include "blas/level3/symmetric/product.hpp"
#include "blas/threads.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

// Whether the threads get lines of C that meet a part of A's order each, instead of all of A each.
template <class T, operation_code operation>
bool cuts_order(const symmetric_product<T, operation>& p, int threads) {
  // For hemm with A on the left and n = 2000, 4 threads cut the order at m = 800, as 200 rows each
  // reach 193, but not at m = 400.
  const index_t rows_each = p.m / threads, columns_each = p.n / threads;
  if (operation == op_symm) return p.others() / threads < 320 && p.others() < p.order();
  return p.left() ? rows_each >= 193 || p.m > p.n : rows_each < 512 && (columns_each > 83 || p.m <= p.n);
}

template <operation_code operation, class T>
void legacy_product(const symmetric_product<T, operation>& p) {
  if (done_without_product(p)) return;
  const int threads = p.m <= 16 && p.n <= 16 ? 1 : blas_threads(product_work<T>(p.m, p.n, p.order()));
  run_team(threads, [&](int rank, int size) {
    if (size == 1) return p.run_kernel();
    // Decided from the size of the team, which is the same for all members, so that they agree on
    // one cut and their parts fit together.
    if (cuts_order(p, size)) {
      return p.finish_lines(split::last_takes_rest(p.order(), size, rank), [](const auto& block) { block.run_kernel(); });
    }
    const range part = split::last_takes_rest(p.others(), size, rank);
    if (part.length > 0) p.across(part).run_kernel();
  });
}

template <class T>
void legacy_symm(auto... arguments) {
  legacy_product(make_symmetric_product<op_symm, T>(arguments...));
}
template <class T>
void legacy_hemm(auto... arguments) {
  legacy_product(make_symmetric_product<op_hemm, T>(arguments...));
}

}  // namespace

}  // namespace nuq

NUQ_EXPORT_SDCZ(, symm_omp_driver_v1, legacy_symm)
NUQ_EXPORT_CZ(, hemm_omp_driver_v1, legacy_hemm)
