/*
 * Both routines choose a team, build a reflector_panel on the caller's arrays and let each member
 * reduce its share of the rows. Shares are taken from the top, so rank 0 holds the diagonal.
 */
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/qr/panel.hpp"

// Tall panels of a QR factorization, whose rows the threads share, with the reflectors' triangular factor and without.
namespace nuq {
namespace {

// Both limits must hold: 5001 x 10 may already be shared.
constexpr index_t most_rows_for_one_thread = 5000, most_columns_for_one_thread = 200;

int threads_for(index_t m, index_t n) {
  const bool is_small = m <= most_rows_for_one_thread && n <= most_columns_for_one_thread;
  const int threads = m <= n || is_small ? 1 : nuq_serv_get_max_threads();
  // For 6000 x 400 on 16 threads, shares of 375 rows are too short; 5999 / 400 = 14 threads would
  // have at least 428.
  return panel_team(threads, m / std::max(threads, 1) > n, (m - 1) / n, {m, n});
}

template <class T>
void geqrf_pf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* t, const index_t* ldt, T* work,
              const real_of<T>* threshold, index_t* info) {
  if (*m == 0 || *n == 0) return;
  *info = 0;
  const int threads = threads_for(*m, *n);
  if (threads <= 1) return core::xgeqrf_pf(m, n, a, lda, tau, t, ldt);
  // The sums go straight into the columns of T, which saves a copy.
  reflector_panel<T, column_lines<T>> panel({a, *lda}, {*m, *n}, tau, {t, *ldt}, {t, *ldt}, work, *threshold);
  run_region(threads, [&](int rank, int size) { panel.reduce(rank, size, split::balanced(*m, size, rank)); });
}

// Every thread needs n elements of `work`; one gets them without being asked.
template <class T>
void geqrf_pfnr(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* work, const index_t* lwork) {
  if (*m <= 0 || *n <= 0) return;
  const int wanted = nuq_serv_get_max_threads();
  const bool is_shared = wanted > 1 && *m / wanted > std::min(*m, *n) && *n * wanted <= *lwork;
  // The shares were checked above, so only the gain is weighed here.
  const int threads = panel_team(is_shared ? wanted : 1, true, 1, {*m, *n});
  // With step 0 every line reuses the same n sums; the other members' parts follow them.
  reflector_panel<T, column_lines<T>> panel({a, *lda}, {*m, *n}, tau, {nullptr, 0}, {work, 0}, work + *n,
                                            core::smallest_square<real_of<T>>);
  run_region(threads, [&](int rank, int size) { panel.reduce(rank, size, split::balanced(*m, size, rank)); });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(geqrf_pf, geqrf_pf)
NUQ_LAPACK_EXPORT(geqrf_pfnr, geqrf_pfnr)
