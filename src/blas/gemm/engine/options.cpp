/*
 * Picks the threading strategy for one GEMM call by handing the shape of the product to the cost
 * model that matches `cpu_class`. `set_thread_opts` has the model write its choice into the
 * caller's `thread_info`, while `prefers_split_3d` only answers a yes-or-no question from a record
 * it leaves alone. Class 6 takes a longer way, since its model also wants the kernel's block sizes
 * and grid wishes.
 */
#include "blas/gemm/engine/options.hpp"

#include <nuq/service.h>

#include "blas/gemm/engine/models/many_core.hpp"
#include "blas/gemm/engine/models/ordinary.hpp"
#include "blas/kernels.hpp"
#include "blas/round_up.hpp"
#include "platform/core/services.h"

namespace nuq {
namespace {

models::processor this_processor() { return {nuq_serv_get_ncpus(), nuq_serv_get_ncorespercpu(), false, 0}; }

template <class T>
void set_many_core_opts(const product_shape& s, const blas_matrix& a, const blas_matrix& b, thread_info* ti) {
  models::processor cpu = this_processor();
  cpu.variant = nuq_serv_cpuisqxm() != 0;
  cpu.fast_memory = nuq_serv_check_fast_memory_size();
  // Set before `map_thread`, which receives `ti` too. Only float and cfloat pass the size test;
  // otherwise the field keeps its earlier value.
  if (cpu.variant && sizeof(real_of<T>) == 4) ti->many_core = 1;
  kernel_map map{};
  // -1 means no suggestion, so it survives unless `map_thread` enters a grid.
  map.grid_rows = map.grid_columns = -1;
  // A quarter of the cores, rounded up: 2 packages of 9 cores give 18 / 4, hence 5.
  map.thread_limit = quotient_up(index_t{cpu.packages} * cpu.cores, 4);
  engine_stubs<T>::map_thread(ti, &map);
  buffer_info buffers{};
  // Needs the map as `map_thread` left it. Only `nb` is read afterwards; no panel memory is
  // allocated here, so there is nothing to release.
  engine_stubs<T>::initialize_buffers(&a, &b, &map, &buffers);
  models::set_thread_opts_avx512_hcx(models::constants_of<T>, s, cpu,
                                     {map.mr, map.nr, buffers.nb, map.grid_rows, map.grid_columns, map.thread_limit}, ti);
}

}  // namespace

template <class T>
bool prefers_split_3d(const product_shape& s, const thread_info& ti) {
  const models::cost_constants& type = models::constants_of<T>;
  switch (ti.cpu_class) {
    case 5: return models::nocopy_checker_avx2(type, s, ti);
    case 6: return models::nocopy_checker_avx512_hcx(type, s, nuq_serv_cpuisqxm() != 0, ti);
    case 7: return models::nocopy_checker_avx512(type, s, ti);
    // Other classes never split this way, although `set_thread_opts` still sends them to the AVX2
    // model.
    default: return false;
  }
}

template <class T>
void set_thread_opts(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                     thread_info* ti) {
  const product_shape s = shape_of(params, a, b, c);
  switch (ti->cpu_class) {
    case 6: return set_many_core_opts<T>(s, a, b, ti);
    case 7: return models::set_thread_opts_avx512(models::constants_of<T>, s, this_processor(), ti);
    default: return models::set_thread_opts_avx2(models::constants_of<T>, s, ti);
  }
}

// The template bodies live in this source file, so a further element type needs its own line below
// to link.
#define NUQ_THREAD_OPTS(T)                                                                                            \
  template bool prefers_split_3d<T>(const product_shape&, const thread_info&);                                        \
  template void set_thread_opts<T>(const gemm_params<T>&, const blas_matrix&, const blas_matrix&, const blas_matrix&, \
                                   thread_info*);
NUQ_THREAD_OPTS(float)
NUQ_THREAD_OPTS(double)
NUQ_THREAD_OPTS(cfloat)
NUQ_THREAD_OPTS(cdouble)

}  // namespace nuq
