#pragma once

#include <nuq/service.h>

#include "blas/legacy/triangular.hpp"
#include "blas/level3/triangular/along_diagonal.hpp"
#include "blas/level3/triangular/choice.hpp"
#include "blas/level3/triangular/halves.hpp"
#include "blas/threads.hpp"
#include "threading/reproducibility.hpp"

// Triangular products and solves, from the caller's arguments to the way that suits them.
namespace nuq {

// A single column of B is a vector, and so is a single row against the transposed triangle. That needs no record, but its sums
// come in another order, which reproducible results don't allow.
template <class T, operation_code operation>
bool done_as_vector(const triangular_problem<T, operation>& p) {
  if (p.others() != 1 || p.alpha != T{1} || reproducibility::is_strict()) return false;
  if (!p.left() && p.transa == 'C') return false;  // would need a conjugated triangle that isn't transposed
  const char letter = p.left() ? p.transa : p.transa == 'N' ? 'T' : 'N';
  const index_t order = p.order(), increment = p.left() ? 1 : p.ldb;
  const auto run = [&](const auto& routine) { routine(&p.uplo, &letter, &p.diag, &order, p.a, &p.lda, p.b, &increment); };
  if constexpr (operation == op_trsm)
    run(driver::trsv);
  else
    run(driver::trmv);
  return true;
}

template <class T, operation_code operation>
void run_on_engine(const triangular_problem<T, operation>& p) {
  if (p.m <= 16 && p.n <= 16) return p.run_kernel();  // not worth asking for threads
  const int cpu_class = nuq_serv_cpu_detect();
  const int threads = blas_threads(product_work<T>(p.order(), p.order(), p.others()) / 2);
  const triangular_plan plan = plan_triangular<T>(operation, cpu_class, threads, {p.left(), p.m, p.n});
  thread_info ti;
  initialize_thread_info(&ti, cpu_class, plan.team, plan.team);
  switch (plan.way) {
    case triangular_way::one_kernel: return p.run_kernel();
    case triangular_way::one_region: return run_in_one_region(p, ti);
    case triangular_way::recursive: return run_recursively(p, ti);
    case triangular_way::along_diagonal: return run_along_diagonal(p, ti);
  }
}

template <class T, operation_code operation>
void run_triangular(const triangular_problem<T, operation>& p) {
  if (p.m < 1 || p.n < 1 || done_as_vector(p)) return;
  if (p.alpha == T{}) {
    for (index_t j = 0; j < p.n; ++j) std::fill_n(p.b + j * p.ldb, p.m, T{});
    return;
  }
  if (nuq_blas_get_kernel_api_version() == 2) return run_on_engine(p);
  if constexpr (operation == op_trsm)
    p.pass_to(driver::legacy_trsm);
  else
    p.pass_to(driver::legacy_trmm);
}

}  // namespace nuq
