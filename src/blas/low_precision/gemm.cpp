/*
 * Multiplies narrow matrices on as many threads as choose_team grants. Products that
 * multiply_vector takes are done first; kernels of another interface than 2 go to
 * gemm_low_precision_v1, and the rest runs on the calling thread or through multiply_on_team.
 */
#include <nuq/service.h>

#include "blas/gemm/engine/driver.hpp"
#include "blas/gemm/thread_count.hpp"
#include "blas/low_precision/cost_model.hpp"
#include "blas/low_precision/gemm.hpp"
#include "blas/low_precision/operands.hpp"
#include "blas/low_precision/vector_shapes.hpp"

namespace nuq {

template <class T>
void gemm_low_precision(const low_precision_call<T>& g) {
  // A k of 0 is no reason to leave: C must still be scaled by beta and get its offsets.
  if (*g.m < 1 || *g.n < 1) return;
  if (multiply_vector(g)) return;
  if (kernel_interface<T>() != 2) return gemm_low_precision_v1(g);
  const int cpu_class = nuq_serv_cpu_detect(), available = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS);
  const int team = choose_team<T>(cpu_class, available, *g.m, *g.n, *g.k).team;
  if (team == 1) return g.run_kernel();
  thread_info ti;
  initialize_thread_info(&ti, cpu_class, available, team);
  multiply_on_team(params_of(g), operand_a(g), operand_b(g), operand_c(g), ti);
}

template void gemm_low_precision(const low_precision_call<s8u8s32>&);
template void gemm_low_precision(const low_precision_call<s16s16s32>&);
template void gemm_low_precision(const low_precision_call<bf16bf16f32>&);

}  // namespace nuq

NUQ_EXPORT_LOW_PRECISION(, gemm_low_precision)
