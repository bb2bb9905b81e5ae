// QR and LQ factorizations panel by panel, and panels of QR, QL and LQ factorizations together with the triangular factor T of
// their reflectors.
//
// A QR panel is halved until few columns are left: most of the work is then in products of matrices. The archive's routines
// reduce 32 columns one by one, which takes two to three times as long.

#include <nuq/transposition.h>

#include "blas/drivers.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/qr/panel.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/reference/blas.hpp"
#include "threading/exported_function.hpp"
#include "threading/local_threads.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

using driver::gemm;
constexpr detail::kernel_family<nuq_ref_strmm, nuq_ref_dtrmm, nuq_ref_ctrmm, nuq_ref_ztrmm> trmm;
constexpr detail::kernel_family<nuq_trans_nuq_somatcopy, nuq_trans_nuq_domatcopy, nuq_trans_nuq_comatcopy,
                                nuq_trans_nuq_zomatcopy>
    copy;

constexpr index_t narrow = 8;  // columns that are reduced one by one

template <class T>
struct qr_panel {
  index_t lda, ldt;
  T* work;

  void reduce(index_t m, index_t n, T* a, T* tau, T* t) const {
    if (n <= narrow) return reduce_narrow(m, n, a, tau, t);
    const index_t left = (n / 2 + narrow - 1) / narrow * narrow, right = n - left, first = std::min(m, left);
    T* const beside = a + left * lda;
    reduce(m, left, a, tau, t);
    core::larfb("L", "C", "F", "C", &m, &right, &first, a, &lda, t, &ldt, beside, &lda, work, &right);
    if (m <= left) return;
    reduce(m - left, right, beside + left, tau + left, t + left + left * ldt);
    join(m - left, left, std::min(m - left, right), a + left, beside + left, t);
  }

 private:
  void reduce_narrow(index_t m, index_t n, T* a, T* tau, T* t) const {
    constexpr int largest_team = 64;
    const int most = std::min(nuq_serv_get_max_threads(), largest_team);
    const int threads = panel_team(most, m / most > n, (m - 1) / n, {m, n});
    T parts[largest_team * narrow];
    reflector_panel<T, column_lines<T>> panel({a, lda}, {m, n}, tau, {t, ldt}, {t, ldt}, parts,
                                              core::smallest_square<real_of<T>>);
    run_region(threads, [&](int rank, int size) { panel.reduce(rank, size, split::balanced(m, size, rank)); });
  }

  // The part of T that belongs to two groups of reflectors, - T1 V1^H V2 T2. Both groups are given from the first row on in
  // which the second one has elements.
  void join(index_t rows, index_t first, index_t second, const T* v1, const T* v2, T* t1) const {
    const T one = 1, minus_one = -1;
    T *const t12 = t1 + first * ldt, *const t2 = t12 + first;
    for (index_t j = 0; j < second; ++j) {
      for (index_t i = 0; i < first; ++i) t12[i + j * ldt] = conjugate(v1[j + i * lda]);
    }
    trmm("R", "L", "N", "U", &first, &second, &one, v2, &lda, t12, &ldt);
    const index_t below = rows - second;
    if (below > 0) gemm("C", "N", &first, &second, &below, &one, v1 + second, &lda, v2 + second, &lda, &one, t12, &ldt);
    trmm("L", "U", "N", "N", &first, &second, &minus_one, t1, &ldt, t12, &ldt);
    trmm("R", "U", "N", "N", &first, &second, &one, t2, &ldt, t12, &ldt);
  }
};

template <class T>
void laqrf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* t, const index_t* ldt, T* work) {
  qr_panel<T>{*lda, *ldt, work}.reduce(*m, *n, a, tau, t);
}

constexpr index_t widest_panel = 64, largest_without_panels = 50, asked_for_a_line = 32;

// For panels of that width: T, work for it, and for the update.
constexpr index_t work_of_panels(index_t width, index_t n) { return 2 * width * width + width * n; }

// Panel after panel, each applied to all that is on its right. False when memory ran out.
template <class T>
bool factor_by_panels(index_t m, index_t n, T* a, index_t lda, T* tau, T* work, index_t lwork) {
  const index_t order = std::min(m, n), width = std::min(order, widest_panel), square = width * width;
  const workspace<T> space(work, lwork, work_of_panels(width, n));
  if (!space) return false;
  T *const t = space.get(), *const update_work = t + 2 * square;
  const qr_panel<T> panel{lda, width, t + square};
  for_each_block({0, order}, width, false, [&](range block) {
    T* const corner = a + block.start * (lda + 1);
    const index_t rows = m - block.start, right = n - block.end();
    panel.reduce(rows, block.length, corner, tau + block.start, t);
    core::larfb("L", "C", "F", "C", &rows, &right, &block.length, corner, &lda, t, &width, corner + block.length * lda, &lda,
                update_work, &right);
  });
  return true;
}

// The same by rows: a panel of them is reduced as the columns of its adjoint.
template <class T>
bool factor_by_row_panels(index_t m, index_t n, T* a, index_t lda, T* tau, T* work, index_t lwork) {
  const index_t order = std::min(m, n), width = std::min(order, widest_panel), square = width * width;
  const workspace<T> space(work, lwork, work_of_panels(width, m + n));
  if (!space) return false;
  T *const t = space.get(), *const columns = t + 2 * square, *const update_work = columns + width * n;
  for_each_block({0, order}, width, false, [&](range block) {
    T* const corner = a + block.start * (lda + 1);
    const index_t length = n - block.start, below = m - block.end();
    copy('C', 'C', block.length, length, T{1}, corner, lda, columns, length);
    qr_panel<T>{length, width, t + square}.reduce(length, block.length, columns, tau + block.start, t);
    core::larfb("R", "N", "F", "C", &below, &length, &block.length, columns, &length, t, &width, corner + block.length, &lda,
                update_work, &below);
    copy('C', 'C', length, block.length, T{1}, columns, length, corner, lda);
  });
  return true;
}

template <class T>
bool refuses_geqrf(const index_t* m, const index_t* n, const index_t* lda, const index_t* lwork, index_t* info) {
  const index_t shortest = *lwork == -1 ? -1 : std::max<index_t>(1, *n);
  return routine<T>("GEQRF").refuses(info,
                                     {{1, *m < 0}, {2, *n < 0}, {4, *lda < std::max<index_t>(1, *m)}, {7, *lwork < shortest}});
}

template <class T>
void factor_or_answer(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* work, const index_t* lwork,
                      index_t* info) {
  const index_t order = std::min(*m, *n);
  if (*lwork != -1 && order > 0) {
    // One row needs no more than a look at it, and two are reduced sooner column by column up to some length.
    const index_t largest = *m > 2 ? largest_without_panels : is_complex<T> ? 100 : 200;
    const bool pays = *m > 1 && std::max(*m, *n) > largest;
    const bool is_done = pays && factor_by_panels(*m, *n, a, *lda, tau, work, *lwork);
    if (!is_done) core::geqr2(m, n, a, lda, tau, work, info);
  }
  answer_length(work, order == 0 ? 1 : std::min(*n * asked_for_a_line, work_of_panels(order, *n)));
}

// With the threads that the caller may use, in products and in tall panels.
template <class T>
void geqrf_by_panels(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* work, const index_t* lwork,
                     index_t* info) {
  if (!refuses_geqrf<T>(m, n, lda, lwork, info)) factor_or_answer(m, n, a, lda, tau, work, lwork, info);
}

// Few short rows are reduced as fast one by one, where they lie.
bool pays_by_row_panels(index_t m, index_t n) {
  constexpr index_t many_elements = 2500;
  if (std::max(m, n) <= largest_without_panels) return false;
  return n > m ? m > 1 : n > 2 && m * n >= many_elements;
}

template <class T>
void xgelqf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* work, const index_t* lwork,
            index_t* info) {
  const index_t order = std::min(*m, *n), least = std::max<index_t>(1, *m);
  const bool is_question = *lwork == -1;
  if (routine<T>("GELQF").refuses(
          info, {{1, *m < 0}, {2, *n < 0}, {4, *lda < std::max<index_t>(1, *m)}, {7, *lwork < least && !is_question}})) {
    return;
  }
  if (!is_question && order > 0) {
    const bool is_done = pays_by_row_panels(*m, *n) && factor_by_row_panels(*m, *n, a, *lda, tau, work, *lwork);
    if (!is_done) core::gelq2(m, n, a, lda, tau, work, info);
  }
  answer_length(work, std::clamp(work_of_panels(order, *m), least, least * asked_for_a_line));
}

// The caller's handler may never come back from a refusal: the thread's count changes after it.
template <class T>
void xgeqrf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* work, const index_t* lwork,
            index_t* info) {
  if (refuses_geqrf<T>(m, n, lda, lwork, info)) return;
  const local_threads alone(1);
  factor_or_answer(m, n, a, lda, tau, work, lwork, info);
}

// Without memory the reflectors are made one after the other, and T from them. T has room for the work of that.
template <class T>
void xgeqrf_pf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* t, const index_t* ldt) {
  const local_threads alone(1);
  if (const work_array<T> work = make_work<T>(*n * *n)) return laqrf(m, n, a, lda, tau, t, ldt, work.get());
  const index_t reflectors = std::min(*m, *n);
  index_t info;
  core::geqr2(m, n, a, lda, tau, t, &info);
  core::larft("F", "C", m, &reflectors, a, lda, tau, t, ldt);
}

template <class T>
constexpr const char* adjoint = is_complex<T> ? "C" : "T";

// The reflectors of an LQ or a QL panel come from as many lines. The panel may have further lines, and the work on each takes
// an element of T, whose columns may have something else of the caller's between them. Lines without room follow in groups.
index_t lines_at_once(index_t lines, index_t reflectors, index_t ldt) {
  return std::min(lines, ldt == reflectors ? reflectors * reflectors : reflectors);
}

template <class T>
void xgelqf_pf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* t, const index_t* ldt, T*) {
  const index_t reflectors = std::min(*m, *n), at_once = lines_at_once(*m, reflectors, *ldt);
  if (reflectors < 1) return;
  index_t info;
  core::gelq2(&at_once, n, a, lda, tau, t, &info);
  for (index_t first = at_once; first < *m; first += at_once) {
    const index_t rows = std::min(at_once, *m - first);
    core::unml2("R", adjoint<T>, &rows, n, &reflectors, a, lda, tau, a + first, lda, t, &info);
  }
  core::larft("F", "R", n, &reflectors, a, lda, tau, t, ldt);
}

template <class T>
void xgeqlf_pf(const index_t* m, const index_t* n, T* a, const index_t* lda, T* tau, T* t, const index_t* ldt, index_t* info) {
  const index_t reflectors = std::min(*m, *n), at_once = lines_at_once(*n, reflectors, *ldt);
  *info = 0;
  if (reflectors < 1) return;
  T* const vectors = a + (*n - reflectors) * *lda;
  core::geql2(m, &at_once, a + (*n - at_once) * *lda, lda, tau, t, info);
  for (index_t left = *n - at_once; left > 0; left -= at_once) {
    const index_t columns = std::min(at_once, left);
    core::unm2l("L", adjoint<T>, m, &columns, &reflectors, vectors, lda, tau, a + (left - columns) * *lda, lda, t, info);
  }
  core::larft("B", "C", m, &reflectors, vectors, lda, tau, t, ldt);
}

}  // namespace
}  // namespace nuq

#define NUQ_PANELS(letter, T)                                                    \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##geqrf, ::nuq::xgeqrf<T>)                   \
  NUQ_EXPORT_AS(nuq_lapack_##letter##geqrf_by_panels, ::nuq::geqrf_by_panels<T>) \
  NUQ_EXPORT_AS(nuq_lapack_##letter##laqrf, ::nuq::laqrf<T>)                     \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##gelqf, ::nuq::xgelqf<T>)                   \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##geqrf_pf, ::nuq::xgeqrf_pf<T>)             \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##gelqf_pf, ::nuq::xgelqf_pf<T>)             \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##geqlf_pf, ::nuq::xgeqlf_pf<T>)
NUQ_PANELS(s, float)
NUQ_PANELS(d, double)
NUQ_PANELS(c, nuq::cfloat)
NUQ_PANELS(z, nuq::cdouble)
