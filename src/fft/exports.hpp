#pragma once

#include <nuq/export.h>

#include "fft/descriptor.hpp"

// What the FFT library calls here. Drivers get the address of the caller's handle.
extern "C" {
typedef void* dfti_malloc_t(std::size_t bytes, std::size_t alignment, void* arena);
typedef void* dfti_calloc_t(std::size_t count, std::size_t size, std::size_t alignment, void* arena);
typedef void dfti_free_t(void*);

extern NUQ_VISIBLE dfti_malloc_t *dfti_malloc, *dfti_allocate;
extern NUQ_VISIBLE dfti_calloc_t* dfti_calloc;
extern NUQ_VISIBLE dfti_free_t *dfti_free, *dfti_deallocate;
NUQ_VISIBLE void nuq_dft_dfti_mem_methods_init(std::int64_t uses_arena);
NUQ_VISIBLE nuq::dft_thr_table* nuq_dft_bless_node_thr(nuq::dfti_descriptor* descriptor);

#define NUQ_COMMIT_NODES(X) X(d_c2c_1d) X(d_c2c_md) X(d_r2c_1d) X(d_r2c_md) X(s_c2c_1d) X(s_c2c_md) X(s_r2c_1d) X(s_r2c_md)
#define NUQ_DECLARE_COMMIT(name) NUQ_VISIBLE int nuq_dft_commit_node_##name##_omp(nuq::dfti_descriptor*);
NUQ_COMMIT_NODES(NUQ_DECLARE_COMMIT)

#define NUQ_DECLARE_FOUR_STEP(name) NUQ_VISIBLE int nuq_dft_##name(void* input, void* output, nuq::dfti_descriptor*);
NUQ_DECLARE_FOUR_STEP(c1d_via_2d_f)
NUQ_DECLARE_FOUR_STEP(c1d_via_2d_b)
NUQ_DECLARE_FOUR_STEP(z1d_via_2d_f)
NUQ_DECLARE_FOUR_STEP(z1d_via_2d_b)

#define NUQ_DFT_IN_PLACE(name) \
  NUQ_VISIBLE int nuq_dft_compute_##name##_par(nuq::dfti_descriptor** handle, void* data, void* work);
#define NUQ_DFT_BETWEEN(name) \
  NUQ_VISIBLE int nuq_dft_compute_##name##_par(nuq::dfti_descriptor** handle, void* input, void* output, void* work);
#define NUQ_DFT_ONE_ARRAY(type)    \
  NUQ_DFT_IN_PLACE(forward_##type) \
  NUQ_DFT_IN_PLACE(backward_##type) NUQ_DFT_BETWEEN(forward_##type##_out) NUQ_DFT_BETWEEN(backward_##type##_out)
NUQ_DFT_ONE_ARRAY(c)
NUQ_DFT_ONE_ARRAY(z) NUQ_DFT_ONE_ARRAY(s) NUQ_DFT_ONE_ARRAY(d) NUQ_DFT_BETWEEN(forward_sc) NUQ_DFT_BETWEEN(forward_sc_out)
    NUQ_DFT_BETWEEN(forward_dz) NUQ_DFT_BETWEEN(forward_dz_out) NUQ_DFT_BETWEEN(backward_cs) NUQ_DFT_BETWEEN(backward_cs_out)
        NUQ_DFT_BETWEEN(backward_zd) NUQ_DFT_BETWEEN(backward_zd_out)
}
