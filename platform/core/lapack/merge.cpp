// One merge of the divide-and-conquer method for tridiagonal eigenproblems. LAPACK's own version would call its own two steps;
// this one goes through the threaded ones, so that the last merges, most of the work, run on all threads.

#include <algorithm>

#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq {
namespace {

template <class T>
void laed1(const index_t* n, T* d, T* q, const index_t* ldq, index_t* indxq, T* rho, const index_t* cutpnt, T* work,
           index_t* iwork, index_t* info) {
  const index_t order = *n, first = *cutpnt;
  *info = 0;
  if (order <= 0) return;
  T *const z = work, *const poles = z + order, *const weights = poles + order, *const packed = weights + order;
  index_t *const indx = iwork, *const indxc = indx + order, *const types = indxc + order, *const indxp = types + order;

  // The last row of the first half's vectors, and the first row of the second half's.
  for (index_t j = 0; j < order; ++j) z[j] = q[(j < first ? first - 1 : first) + j * *ldq];
  index_t solved;
  driver::laed2(&solved, n, cutpnt, d, q, ldq, indxq, rho, z, poles, weights, packed, indx, indxc, indxp, types, info);
  if (*info != 0) return;
  if (solved == 0) {
    for (index_t i = 0; i < order; ++i) indxq[i] = i + 1;
    return;
  }
  T* const solution = packed + (types[0] + types[1]) * first + (types[1] + types[2]) * (order - first);
  driver::laed3(&solved, n, cutpnt, d, q, ldq, rho, poles, packed, indxc, types, weights, solution, info);
  if (*info != 0) return;
  const index_t settled = order - solved, ascending = 1, descending = -1;
  core::lamrg(&solved, &settled, d, &ascending, &descending, indxq);
}

}  // namespace
}  // namespace nuq

#define NUQ_LAED1(letter, T)                                                                                              \
  extern "C" void nuq_lapack_##letter##laed1(nuq::family::ints n, T* d, T* q, nuq::family::ints ldq, nuq::index_t* indxq, \
                                             T* rho, nuq::family::ints cutpnt, T* work, nuq::index_t* iwork,              \
                                             nuq::index_t* info) {                                                        \
    nuq::laed1(n, d, q, ldq, indxq, rho, cutpnt, work, iwork, info);                                                      \
  }
NUQ_LAED1(s, float)
NUQ_LAED1(d, double)
