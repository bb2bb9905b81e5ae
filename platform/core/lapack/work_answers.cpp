// Asked how much work space they want, some routines of the archive answer less for an empty matrix than they then accept, and
// for a few reflectors as much as for a whole block, which they don't form then.

#include <algorithm>

#include "lapack/common/workspace.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/exported_function.hpp"

namespace nuq {
namespace {

// For reflectors that change `lines` rows or columns.
template <class T>
void fit_answer(T* work, index_t lwork, index_t info, index_t lines, index_t reflectors) {
  constexpr index_t triangle = 65 * 64;  // that joins a block's reflectors
  if (lwork != -1 || info != 0) return;
  const index_t least = std::max<index_t>(lines, 1), answered = static_cast<index_t>(std::real(*work));
  answer_length(work, std::clamp(answered, least, least * std::max<index_t>(reflectors, 1) + triangle));
}

template <class T>
void hetrd(const char* uplo, const index_t* n, T* a, const index_t* lda, real_of<T>* d, real_of<T>* e, T* tau, T* work,
           const index_t* lwork, index_t* info, int) {
  core::ref_hetrd(uplo, n, a, lda, d, e, tau, work, lwork, info);
  if (*lwork == -1 && *info == 0) *work = std::max(std::real(*work), real_of<T>(1));
}

template <class T, const auto& routine>
void apply(const char* side, const char* trans, const index_t* m, const index_t* n, const index_t* k, const T* a,
           const index_t* lda, const T* tau, T* c, const index_t* ldc, T* work, const index_t* lwork, index_t* info, int, int) {
  routine(side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info);
  fit_answer(work, *lwork, *info, same_letter(side, 'L') ? *n : *m, *k);
}

}  // namespace
}  // namespace nuq

#define NUQ_WORK_ANSWERS(letter, T, trd, mul)                                           \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##trd, ::nuq::hetrd<T>)                             \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##mul##qr, ::nuq::apply<T, ::nuq::core::ref_unmqr>) \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##mul##ql, ::nuq::apply<T, ::nuq::core::ref_unmql>) \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##mul##rq, ::nuq::apply<T, ::nuq::core::ref_unmrq>) \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##mul##lq, ::nuq::apply<T, ::nuq::core::ref_unmlq>)
NUQ_WORK_ANSWERS(s, float, sytrd, orm)
NUQ_WORK_ANSWERS(d, double, sytrd, orm)
NUQ_WORK_ANSWERS(c, nuq::cfloat, hetrd, unm)
NUQ_WORK_ANSWERS(z, nuq::cdouble, hetrd, unm)
