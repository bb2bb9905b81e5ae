#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/qr/panel.hpp"

// Wide panels of an LQ factorization, whose columns the threads share, and tall ones of a QL factorization, whose rows they
// share. Both come with their reflectors' triangular factor.
namespace nuq {
namespace {

// The first argument that is wrong, as a negative number. These routines call no error handler.
index_t first_wrong(index_t m, index_t n, index_t lda) {
  if (m < 0) return -1;
  if (n < 0) return -2;
  return lda < std::max<index_t>(1, m) ? -4 : 0;
}

// Complex rows may be cut into shares shorter than the panel is high: the first member still gets the whole diagonal.
template <class T>
range columns_of_member(index_t m, index_t n, int rank, int size) {
  if (!is_complex<T> || m * size < n) return split::balanced(n, size, rank);
  const index_t part = rank, parts = size;
  range columns;
  columns.start = nuq_serv_divbythreadsnb(&part, &parts, &n, &m, &columns.length);
  return columns;
}

template <class T>
int threads_for_rows(index_t m, index_t n, index_t lwork) {
  const int threads = static_cast<int>(std::min<index_t>((lwork - n) / m, nuq_serv_get_max_threads()));
  if (threads <= 1) return 1;
  if constexpr (is_complex<T>) {
    const index_t shortest = std::min<index_t>(m, 32);
    return panel_team(threads, n / threads > shortest, std::max<index_t>(n / shortest, 1), {n, m}, {700, 8400});
  }
  const index_t largest = (n - 1) / m, shortest = 17;
  return panel_team(threads, n / threads > m, largest > 0 && n / largest >= shortest ? largest : 1, {n, m}, {700, 8400});
}

template <class T>
void gelqf_pf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* t, const index_t* ldt, T* work,
              const index_t* lwork, index_t* info) {
  *info = first_wrong(*m, *n, *lda);
  if (*info != 0 || *m == 0 || *n == 0) return;
  if (*lwork == -1) return answer_length(work, *m * nuq_serv_get_max_threads() + (is_complex<T> ? *n : 0));

  const int threads = threads_for_rows<T>(*m, *n, *lwork);
  if (threads <= 1) return core::xgelqf_pf(m, n, a, lda, tau, t, ldt, work);
  T* const row = work + threads * *m;
  reflector_panel<T, row_lines<T>> panel({a, *lda, row}, {*n, *m}, tau, {t, *ldt}, {work, 0}, work + *m,
                                         core::smallest_square<real_of<T>>);
  run_region(threads, [&](int rank, int size) { panel.reduce(rank, size, columns_of_member<T>(*m, *n, rank, size)); });
}

template <class T>
void geqlf_pf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* t, const index_t* ldt, T* work,
              const index_t* lwork, index_t* info) {
  *info = first_wrong(*m, *n, *lda);
  if (*info != 0 || *m == 0 || *n == 0) return;
  if (*lwork == -1) return answer_length(work, *n * nuq_serv_get_max_threads());

  const int wanted = static_cast<int>(std::min<index_t>((*lwork + 1) / *n, nuq_serv_get_max_threads()));
  const int threads =
      panel_team(wanted, *m / std::max(wanted, 1) >= *n, std::max<index_t>(*m / *n, 1), {*m, *n}, {1700, 33000});
  if (threads <= 1) return core::xgeqlf_pf(m, n, a, lda, tau, t, ldt, info);
  reflector_panel<T, column_lines<T>> panel({a, *lda}, {*m, *n, panel_order::last_to_first}, tau, {t, *ldt}, {t, *ldt}, work,
                                            core::smallest_square<real_of<T>>);
  // The diagonal stands in the last rows, which are the first member's.
  run_region(threads, [&](int rank, int size) { panel.reduce(rank, size, split::balanced(*m, size, size - 1 - rank)); });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(gelqf_pf, gelqf_pf)
NUQ_LAPACK_EXPORT(geqlf_pf, geqlf_pf)
