/*
 * Picks the cost model that fits the processor class in thread_info and hands it the constants of
 * the element type. One question, whether to split in three dimensions, is answered without
 * changing thread_info; the other stores the chosen strategy there. The many-core model first
 * needs the kernel's block sizes and grid, which are fetched from the engine.
 */
#include "blas/gemm/engine/cost_model.hpp"

#include <nuq/service.h>

#include "blas/gemm/engine/models/many_core.hpp"
#include "blas/gemm/engine/models/ordinary.hpp"
#include "blas/kernels.hpp"
#include "blas/round_up.hpp"
#include "platform/core/services.h"
#include "threading/processor.hpp"

namespace nuq {
namespace {

// The last two fields are placeholders, which only the many-core path fills in.
models::processor this_processor() { return {nuq_serv_get_ncpus(), nuq_serv_get_ncorespercpu(), false, 0}; }

// The order matters: initialize_buffers reads the map that map_thread was given to fill. Of the
// buffers only nb is used, and nothing is allocated for them here.
template <class T>
void ask_many_core_model(const product_shape& s, const blas_matrix& a, const blas_matrix& b, thread_info* ti) {
  models::processor cpu = this_processor();
  cpu.variant = nuq_serv_cpuisqxm() != 0;
  cpu.fast_memory = nuq_serv_check_fast_memory_size();
  if (cpu.variant && sizeof(real_of<T>) == 4) ti->many_core = 1;
  kernel_map map{};
  map.grid_rows = map.grid_columns = -1;
  // A quarter of all cores, rounded up: 68 cores give 17, and 5 give 2.
  map.thread_limit = quotient_up(index_t{cpu.packages} * cpu.cores, 4);
  engine_stubs<T>::map_thread(ti, &map);
  buffer_info buffers{};
  engine_stubs<T>::initialize_buffers(&a, &b, &map, &buffers);
  models::choose_for_many_cores(models::constants_of<T>, s, cpu,
                                {map.mr, map.nr, buffers.nb, map.grid_rows, map.grid_columns, map.thread_limit}, ti);
}

}  // namespace

// A class not listed gets false and so stays with the strategies of a team, whereas ask_cost_model
// falls back to the AVX2 model for it.
template <class T>
bool prefers_split_3d(const product_shape& s, const thread_info& ti) {
  const models::cost_constants& type = models::constants_of<T>;
  switch (ti.cpu_class) {
    case processor::avx2: return models::prefers_split_3d_on_avx2(type, s, ti);
    case processor::many_core: return models::prefers_split_3d_on_many_cores(type, s, nuq_serv_cpuisqxm() != 0, ti);
    case processor::avx512: return models::prefers_split_3d_on_avx512(type, s, ti);
    default: return false;
  }
}

template <class T>
void ask_cost_model(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                    thread_info* ti) {
  const product_shape s = shape_of(params, a, b, c);
  switch (ti->cpu_class) {
    case processor::many_core: return ask_many_core_model<T>(s, a, b, ti);
    case processor::avx512: return models::choose_for_avx512(models::constants_of<T>, s, this_processor(), ti);
    default: return models::choose_for_avx2(models::constants_of<T>, s, ti);
  }
}

// The header only declares these templates, so each element type that callers use has to be
// instantiated here, or linking fails.
#define NUQ_COST_MODEL(T)                                                                                            \
  template bool prefers_split_3d<T>(const product_shape&, const thread_info&);                                       \
  template void ask_cost_model<T>(const gemm_params<T>&, const blas_matrix&, const blas_matrix&, const blas_matrix&, \
                                  thread_info*);
NUQ_COST_MODEL(float)
NUQ_COST_MODEL(double)
NUQ_COST_MODEL(cfloat)
NUQ_COST_MODEL(cdouble)

}  // namespace nuq
