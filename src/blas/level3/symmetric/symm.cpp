/*
 * Products with a symmetric or Hermitian A on either side. Each call becomes one record, and
 * trivial ones end before a kernel is chosen. Kernel API version 2 leads to the engine, which
 * settles on a single kernel call, one threaded region or blocks along the diagonal; other
 * versions go to the legacy drivers.
 */
#include "blas/exports.hpp"
#include "blas/gemm/thread_count.hpp"
#include "blas/legacy/symmetric.hpp"
#include "blas/level3/symmetric/engine.hpp"
#include "threading/processor.hpp"
#include "threading/reproducibility.hpp"

namespace nuq {

template <operation_code operation, class T>
void multiply_on_engine(const symmetric_product<T, operation>& p) {
  // Asked once: threads that saw different answers would cut C differently.
  const bool strict = reproducibility::is_strict();
  if (!strict && p.m <= 16 && p.n <= 16) return p.run_kernel();  // not worth asking for threads
  const int cpu_class = nuq_serv_cpu_detect(), available = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS);
  const int threads = choose_team<T>(cpu_class, available, p.m, p.n, p.order()).team;
  // Strict runs go on even with one thread, because the region cuts C by its size alone: 640
  // columns with A on the left make 10 parts for whatever team.
  if (!strict && threads <= 1) return p.run_kernel();
  thread_info ti;
  initialize_thread_info(&ti, cpu_class, threads, threads);
  if (!strict && cpu_class == processor::many_core && p.m >= 1000 && p.n > 1000) return multiply_along_diagonal(p, ti);
  multiply_in_one_region(p, ti, strict);
}

template <class T>
void symm(auto... arguments) {
  const auto product = make_symmetric_product<op_symm, T>(arguments...);
  if (done_without_product(product)) return;
  nuq_blas_get_kernel_api_version() == 2 ? multiply_on_engine(product) : product.pass_to(driver::legacy_symm);
}

template <class T>
void hemm(auto... arguments) {
  const auto product = make_symmetric_product<op_hemm, T>(arguments...);
  if (done_without_product(product)) return;
  nuq_blas_get_kernel_api_version() == 2 ? multiply_on_engine(product) : product.pass_to(driver::legacy_hemm);
}

}  // namespace nuq

NUQ_EXPORT_SDCZ(, symm, symm)
NUQ_EXPORT_CZ(, hemm, hemm)
