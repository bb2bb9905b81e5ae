/*
 * Declares the C entry points of this layer's memory set-up, node commits, four-step transforms
 * and threaded drivers. Macros spell out families of names that differ in type, direction or
 * placement. NUQ_DEFINE_ONE_TYPE supplies a driver file with bodies that follow the handle to its
 * descriptor and pass it to nuq::compute, which that file must define first. The memory variables
 * must be filled by nuq_dft_dfti_mem_methods_init before anything calls through them.
 */
#pragma once

#include <nuq/export.h>

#include "fft/descriptor.hpp"

// What the FFT library calls here. Drivers get the address of the caller's handle.
extern "C" {
// Functions for an arena ignore the alignment and round sizes up to 64 bytes; those on the core
// allocator ignore `arena`.
typedef void* dfti_malloc_t(std::size_t bytes, std::size_t alignment, void* arena);
typedef void* dfti_calloc_t(std::size_t count, std::size_t size, std::size_t alignment, void* arena);
typedef void dfti_free_t(void*);

// With an arena these two aren't interchangeable: dfti_malloc returns null until the arena is
// live, dfti_allocate returns an address even then.
extern NUQ_VISIBLE dfti_malloc_t *dfti_malloc, *dfti_allocate;
extern NUQ_VISIBLE dfti_calloc_t* dfti_calloc;
extern NUQ_VISIBLE dfti_free_t *dfti_free, *dfti_deallocate;
// The first call's choice holds for the whole process; later calls return without changing it.
NUQ_VISIBLE void nuq_dft_dfti_mem_methods_init(std::int64_t uses_arena);
NUQ_VISIBLE nuq::dft_thr_table* nuq_dft_bless_node_thr(nuq::dfti_descriptor* descriptor);

// X gets the name as one token, so d_c2c_1d becomes nuq_dft_commit_node_d_c2c_1d_omp.
#define NUQ_COMMIT_NODES(X) X(d_c2c_1d) X(d_c2c_md) X(d_r2c_1d) X(d_r2c_md) X(s_c2c_1d) X(s_c2c_md) X(s_r2c_1d) X(s_r2c_md)
// Ends with its own semicolon, since the list puts nothing between its entries.
#define NUQ_DECLARE_COMMIT(name) NUQ_VISIBLE int nuq_dft_commit_node_##name##_omp(nuq::dfti_descriptor*);
NUQ_COMMIT_NODES(NUQ_DECLARE_COMMIT)

#define NUQ_DECLARE_FOUR_STEP(name) NUQ_VISIBLE int nuq_dft_##name(void* input, void* output, nuq::dfti_descriptor*);
NUQ_DECLARE_FOUR_STEP(c1d_via_2d_f)
NUQ_DECLARE_FOUR_STEP(c1d_via_2d_b)
NUQ_DECLARE_FOUR_STEP(z1d_via_2d_f)
NUQ_DECLARE_FOUR_STEP(z1d_via_2d_b)

// Transforms of one element type have one array or two, those between two types always two.
#define NUQ_DECLARE_IN_PLACE(name) \
  NUQ_VISIBLE int nuq_dft_compute_##name##_par(nuq::dfti_descriptor** handle, void* data, void* work)
#define NUQ_DECLARE_BETWEEN(name) \
  NUQ_VISIBLE int nuq_dft_compute_##name##_par(nuq::dfti_descriptor** handle, void* input, void* output, void* work)
#define NUQ_DECLARE_ONE_TYPE(type)           \
  NUQ_DECLARE_IN_PLACE(forward_##type);      \
  NUQ_DECLARE_IN_PLACE(backward_##type);     \
  NUQ_DECLARE_BETWEEN(forward_##type##_out); \
  NUQ_DECLARE_BETWEEN(backward_##type##_out)
#define NUQ_DECLARE_TWO_TYPES(name) \
  NUQ_DECLARE_BETWEEN(name);        \
  NUQ_DECLARE_BETWEEN(name##_out)
NUQ_DECLARE_ONE_TYPE(s);
NUQ_DECLARE_ONE_TYPE(d);
NUQ_DECLARE_ONE_TYPE(c);
NUQ_DECLARE_ONE_TYPE(z);
// Both names, with and without _out, get the same parameters here.
NUQ_DECLARE_TWO_TYPES(forward_sc);
NUQ_DECLARE_TWO_TYPES(forward_dz);
NUQ_DECLARE_TWO_TYPES(backward_cs);
NUQ_DECLARE_TWO_TYPES(backward_zd);
}

// The drivers of one type and direction: nuq::compute<R, backward, in_place>, with the transform of whole arrays on the calling
// thread.
#define NUQ_DEFINE_ONE_TYPE(type, R, direction, backward)                                                               \
  extern "C" int nuq_dft_compute_##direction##_##type##_par(nuq::dfti_descriptor** handle, void* data, void* work) {    \
    return nuq::compute<R, backward, true>(                                                                             \
        *handle, data, data, work,                                                                                      \
        [](auto* d, void* x, void*, nuq::index_t n, void* area) { return nuq_dft_x##type##direction(d, x, n, area); }); \
  }                                                                                                                     \
  extern "C" int nuq_dft_compute_##direction##_##type##_out_par(nuq::dfti_descriptor** handle, void* in, void* out,     \
                                                                void* work) {                                           \
    return nuq::compute<R, backward, false>(*handle, in, out, work, nuq_dft_x##type##direction##_out);                  \
  }
