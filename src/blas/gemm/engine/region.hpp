#pragma once

#include <alloca.h>

#include <new>

#include "blas/gemm/engine/records.hpp"
#include "blas/gemm/engine/shared_blocks.hpp"
#include "blas/kernels.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"

// Objects that end with the calling function. (Only a macro can make them there.)
#define NUQ_ON_STACK(type, count) \
  new (__builtin_alloca_with_align((count) * sizeof(type), 8 * alignof(type))) type[count]

// A parallel region whose threads call the engine's kernels: what each of them needs, and what they may share.
namespace nuq {

// Packed panels, the work of packing them and barriers for each subset of the team, and a last barrier for everybody; a block
// for each thread.
struct subset_records {
  buffer_info* buffers;
  shared_pieces* packing;
  nuq_barrier* barriers;
  shared_block* blocks;
};

// Operations that work in place have no C: they pass null.
template <class T>
void prepare_kernel(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix* c,
                    const thread_info& ti, kernel_info<T>* ki) {
  engine_stubs<T>::map_thread(&ti, &ki->map);
  engine_stubs<T>::initialize_kernel_info(&params, &a, &b, c, &ki->map, ki);
}

// How many rows of B, or columns of A, the kernels like to multiply at once.
template <class T>
index_t preferred_depth(const blas_matrix& a, const blas_matrix& b, const thread_info& ti) {
  kernel_map map{};
  buffer_info sizes;
  engine_stubs<T>::map_thread(&ti, &map);
  engine_stubs<T>::initialize_buffers(&a, &b, &map, &sizes);
  return sizes.kb;
}

// Runs share(ti, subsets) on a team, with the thread's place in its copy of `ti`.
template <class Share>
void run_engine_team(const thread_info& ti, Share&& share) {
  // On the stack: a call allocates nothing of its own.
  const int records = ti.team / 2 + 3;
  subset_records subsets;
  subsets.buffers = static_cast<buffer_info*>(alloca(records * sizeof(buffer_info)));
  subsets.packing = NUQ_ON_STACK(shared_pieces, records);
  subsets.barriers = NUQ_ON_STACK(nuq_barrier, records);
  subsets.blocks = NUQ_ON_STACK(shared_block, ti.team);
  run_team(ti.team, [&](int rank, int size) {
    thread_info mine = ti;
    mine.index = rank;
    mine.team = size;
    share(mine, subsets);
  });
}

}  // namespace nuq
