/*
 * Runs triangular products and solves in place on B, cut into columns when A is on the left and
 * into rows when it is on the right. share_lines asks a plan for the number of threads and the way
 * to cut, then each thread calls the kernel on its own lines with all of A, so no thread waits for
 * another's result.
 */
#include "blas/legacy/triangular.hpp"

#include <nuq/service.h>

#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/legacy/triangular_choice.hpp"
#include "blas/split.hpp"
#include "blas/threads.hpp"
#include "platform/core/services.h"
#include "threading/team.hpp"

namespace nuq {
namespace {

range lines_of_thread(const legacy_tri_plan& plan, index_t lines, index_t rank, index_t size) {
  if (!plan.balanced) return split::last_takes_rest(lines, size, rank, plan.granule);
  range part;
  // The service returns the start and writes the length through its last argument.
  part.start = nuq_serv_divbythreadsnb(&rank, &size, &lines, &plan.granule, &part.length);
  return part;
}

template <class T, class Choice, class Kernel>
void share_lines(const Choice& plan_for, const Kernel& kernel, const char* side, const char* uplo, const char* transa,
                 const char* diag, const index_t* m, const index_t* n, const T* alpha, const T* a, const index_t* lda, T* b,
                 const index_t* ldb) {
  if (*m < 1 || *n < 1) return;
  const bool left = same_letter(side, 'L');
  const legacy_tri_shape shape{left, left ? *m : *n, left ? *n : *m};
  const int threads = blas_threads(product_work<T>(shape.order, shape.order, shape.lines) / 2);
  const legacy_tri_plan plan = plan_for(shape, nuq_serv_cpu_detect(), threads);
  run_team(plan.threads, [&](int rank, int size) {
    const range part = lines_of_thread(plan, shape.lines, rank, size);
    if (part.length < 1) return;
    kernel(side, uplo, transa, diag, left ? m : &part.length, left ? &part.length : n, alpha, a, lda,
           b + part.start * (left ? *ldb : 1), ldb);
  });
}

template <class T>
void legacy_trmm(auto... arguments) {
  share_lines<T>(plan_legacy_trmm<T>, xtrmm, arguments...);
}
template <class T>
void legacy_trsm(auto... arguments) {
  share_lines<T>(plan_legacy_trsm<T>, xtrsm, arguments...);
}

}  // namespace

}  // namespace nuq

NUQ_EXPORT_SDCZ(, trmm_omp_driver_v1, legacy_trmm)
NUQ_EXPORT_SDCZ(, trsm_omp_driver_v1, legacy_trsm)
