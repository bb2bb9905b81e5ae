#include <nuq/service.h>

#include "blas/exports.hpp"
#include "blas/gemm/engine/driver.hpp"
#include "blas/gemm/thread_count.hpp"
#include "blas/gemm/vector_shapes.hpp"
#include "blas/legacy/gemm/prototype.hpp"
#include "blas/round_up.hpp"
#include "threading/processor.hpp"
#include "threading/reproducibility.hpp"

namespace nuq {

// Each thread multiplies one tile of a grid with `stripes` rows, and with several columns when the team is larger.
template <class T>
void gemm_in_stripes(const gemm_call<T>& g, int threads, int stripes) {
  constexpr index_t line = 64 / sizeof(T);
  run_team(threads, [&](int rank, int size) {
    const int grid_rows = std::min(stripes, size), grid_columns = std::max(size / stripes, 1);
    const range rows = split::rounded_up(*g.m, grid_rows, rank % grid_rows, line);
    const range columns = split::rounded_up(*g.n, grid_columns, rank / grid_rows, line);
    if (rows.length < 1 || columns.length < 1) return;
    g.block(rows, columns).run_kernel();
  });
}

// Few columns of A' * B, where the engine's blocks would be too thin. Fewer columns still suffice when the columns of a matrix
// don't fall on the same cache sets.
template <class T>
bool done_with_few_columns(const gemm_call<T>& g, int cpu_class) {
  if (is_complex<T> || g.a_as_stored() || !g.b_as_stored() ||
      (cpu_class != processor::many_core && cpu_class != processor::avx512))
    return false;
  const bool aligned = *g.lda % 256 == 0 || *g.ldb % 256 == 0 || *g.ldc % 256 == 0;
  const index_t most_columns = !aligned ? 0 : cpu_class == processor::avx512 ? 15 : sizeof(T) == 4 ? 7 : 0;
  if (*g.n > most_columns && *g.n != 2 && *g.n != 3) return false;
  const int threads = std::max(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS), 1);
  const index_t rows = quotient_up(*g.m, threads);
  gemm_in_stripes(g, threads, static_cast<int>(quotient_up(*g.m, rows)));
  return true;
}

template <class T>
void gemm_on_engine(const gemm_call<T>& g, bool reproducible) {
  const int cpu_class = nuq_serv_cpu_detect();
  const team_choice choice = choose_team<T>(cpu_class, nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS), *g.m, *g.n, *g.k);
  if (choice.team == 1) return g.run_kernel();
  if (!reproducible && done_with_few_columns(g, cpu_class)) return;
  thread_info ti;
  initialize_thread_info(&ti, cpu_class, choice.budget, choice.team);
  ti.reproducible = reproducible;
  multiply_on_team(params_of(g), operand_a(g), operand_b(g), operand_c(g), ti);
}

// Below this, to ask for threads would take longer than to use them could save. Products with a vector have their own kernels.
template <class T>
bool is_tiny(const gemm_call<T>& g) {
  constexpr index_t most = 50;
  return nuq_core_least_share > 0 && *g.m > 1 && *g.n > 1 && *g.k > 1 && *g.m <= most && *g.n <= most && *g.k <= most;
}

template <class T>
void gemm(auto... arguments) {
  const gemm_call<T> g{arguments...};
  if (*g.m < 1 || *g.n < 1) return;
  if (is_tiny(g)) return g.run_kernel();
  // In strict reproducibility only the sizes and the thread settings decide: there is no other way.
  const bool engine_kernels = nuq_blas_get_kernel_api_version() == 2;
  if (reproducibility::is_strict() && engine_kernels) return gemm_on_engine(g, true);
  if (*g.k != 0 && gemm_on_vectors(g)) return;
  const int stripes = nuq_serv_get_num_stripes();
  if (stripes >= 1) return gemm_in_stripes(g, blas_threads(product_work<T>(*g.m, *g.n, *g.k)), stripes);
  if (!engine_kernels) return legacy_gemm<T>::driver(arguments...);
  gemm_on_engine(g, false);
}

}  // namespace nuq

NUQ_EXPORT_SDCZ(, gemm, gemm)
