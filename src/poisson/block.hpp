#pragma once

#include <nuq/export.h>

#include "blas/scalar.hpp"

// What the Poisson library hands to every step of a solve: the grid, eigenvalues and parameters, and room for each thread's
// work. Words in pairs are for double and for single precision. It is copied whole; the threads write only to the arrays.
namespace nuq {

struct pdepl_parallel_block {
  // Grid values, x fastest; on entry right-hand sides or values to transform, which the result replaces.
  double* values;
  float* values_32;
  double* reals;  // parameters of the transforms
  float* reals_32;
  double* modes;  // of two dimensions and of spheres, by x mode
  float* modes_32;
  double* x_modes;
  float* x_modes_32;
  double* y_modes;
  float* y_modes_32;
  index_t* integers;  // parameters of the transforms
  double* weights;    // of spheres, by row
  float* weights_32;
  double coefficient;  // of spheres
  float coefficient_32;
  index_t nx, ny, nz;   // intervals: there is one more point
  index_t is_singular;  // 1: the solution has a free constant, and a last pivot of 0 belongs to it
  index_t status;       // negative: nothing more is to be done
  index_t end_ext;      // points by which Dirichlet ends move outward
  void *transform_2d, *transform_x, *transform_y;
  index_t count;  // independent lines of the step
  struct {
    void* at;
    index_t bytes;  // 0: not used
  } scratch[7];

  template <class R>
  R* twin(double* wide, float* narrow) const {
    if constexpr (sizeof(R) == sizeof(double))
      return wide;
    else
      return narrow;
  }
  // How many lines a thread's buffer has room for. One without a size is a worker's caller's own, for one line.
  index_t lines_in(int buffer, index_t bytes_each) const {
    return scratch[buffer].bytes == 0 && scratch[buffer].at ? 1 : scratch[buffer].bytes / bytes_each;
  }
  template <class R>
  R* grid() const {
    return twin<R>(values, values_32);
  }
};
static_assert(sizeof(pdepl_parallel_block) == 312);

// Makes the lines first to last; 0 or -1. Buffers keep what an earlier call left in them.
using pdepl_worker_fn = index_t(index_t first, index_t last, pdepl_parallel_block block);

}  // namespace nuq

extern "C" {
// 0, or -1 when a line has failed or no thread had memory.
NUQ_VISIBLE std::int64_t nuq_pdepl_pl_parallel_for(nuq::pdepl_worker_fn* worker, nuq::pdepl_parallel_block block);
NUQ_VISIBLE void nuq_pdepl_pl_get_max_thread(std::int64_t* threads, std::int64_t* status);
}
