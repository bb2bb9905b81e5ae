#pragma once

#include "fft/kernels/families.hpp"

// The record of a transform, which the FFT library makes, the threading layer commits and the kernels read. Every dimension has
// one, a node; the transform's own is the node of the first dimension. After the commit nobody writes to them.
namespace nuq {

struct dfti_dimension {
  index_t length, input_stride, output_stride;  // strides in elements of the input and of the output
  index_t unused[2];
};
struct dfti_batch {
  index_t transforms, input_distance, output_distance;
  index_t unused[2];
};

// Codes that the commit and the drivers tell apart.
namespace dft {
enum : int {
  complex_domain = 32,
  real_domain = 33,
  single_precision = 35,
  double_precision = 36,
  complex_storage = 39,  // complex elements as such
  real_storage = 40,     // frequencies of real data as reals, in a packed format
  in_place = 43,
  out_of_place = 44,
  // Packed formats of the frequencies of real data, along each dimension, with the position of the highest one of an even
  // length:
  packed_with_zeros = 54,  // n + 2 reals: complex frequencies with the zeros between
  packed_dense = 55,       // n reals: first, pairs, highest
  packed_permuted = 56,    // n reals: first, highest, pairs
};
}  // namespace dft

// Makes a whole transform, with threads of its own.
using dft_whole_fn = int(void* input, void* output, dfti_descriptor* descriptor);

using dft_team_worker = index_t(index_t thread, index_t threads, void* argument);
using dft_syncable_worker = index_t(void* sync, index_t thread, index_t threads, void* argument);
using dft_nested_worker = index_t(void* sync, index_t groups, index_t group, index_t threads, index_t thread, void* argument);

// The threading layer's services, which the FFT library calls by slot.
struct dft_thr_table {
  int (*get_dynamic)();
  void (*set_dynamic)(int);
  int (*get_max_threads)();
  int (*get_cores_per_socket)();
  int (*get_sockets)();
  index_t (*get_cache_size)(index_t level);  // the FFT library's: bytes of the last level for 0, of the first for 1
  index_t (*parallel_team)(index_t count, dft_team_worker*, void* argument);
  index_t (*parallel_dynamic_team)(index_t count, dft_team_worker*, void* argument);
  index_t (*parallel_syncable_team)(index_t count, dft_syncable_worker*, void* argument);
  index_t (*parallel_syncable_dynamic_team)(index_t count, dft_syncable_worker*, void* argument);
  index_t (*parallel_syncable_nested_team)(int grouping, index_t count, index_t groups, dft_nested_worker*, void* argument);
  void (*barrier)(index_t handle);
  int (*is_sequential)();
  index_t (*dispatcher)(int kind, index_t count, dft_team_worker*, void* argument);
};

// One function for each precision and direction.
template <class Function>
struct dft_functions {
  Function* functions[4];
  template <class R>
  static constexpr int place(bool backward) {
    return (sizeof(R) == sizeof(double) ? 2 : 0) + (backward ? 0 : 1);
  }
  template <class R>
  Function*& of(bool backward) {
    return functions[place<R>(backward)];
  }
  template <class R>
  Function* of(bool backward) const {
    return functions[place<R>(backward)];
  }
};

struct dfti_descriptor {
  // What the FFT library sets before the commit.
  index_t external_memory;
  int configured_rank;
  dfti_dimension* dimensions;
  dfti_batch* batch;
  void (*before_commit)(dfti_descriptor*);
  dft_thr_table* threads;
  int domain, precision, storage, placement, packed_format;
  double total_forward_scale, total_backward_scale;
  int concurrency;   // user threads that compute with one descriptor; above 1 each call stays on its thread
  int thread_limit;  // of a call

  // What the commit finds out about the whole.
  bool is_worth_threads;                // one transform by itself
  dft_functions<dft_whole_fn> compute;  // for a long line in four steps, or none
  dft_1d_via_2d_data* four_step;
  void (*release_four_step)(dfti_descriptor*);
  index_t work_size;         // bytes for one call of a kernel on one thread
  double operations, bytes;  // of one call

  // The node.
  int rank;
  index_t dimension, length, complex_length, input_stride, output_stride;
  index_t log2_length, elements, complex_elements, longest;
  index_t transforms, input_distance, output_distance;
  double forward_scale, backward_scale;
  float forward_scale_32, backward_scale_32;
  dfti_descriptor *parent, *child;
  dft_functions<dft_compute_fn> complex_functions, real_functions;

  // The kernels' plans for the node's length, and who releases the node with them.
  void *complex_plan, *real_plan;
  void (*release)(dfti_descriptor*);

  template <class R>
  R scale(bool backward) const {
    if constexpr (sizeof(R) == sizeof(float))
      return backward ? backward_scale_32 : forward_scale_32;
    else
      return backward ? backward_scale : forward_scale;
  }
};

inline dfti_descriptor* last_dimension(dfti_descriptor* node) {
  while (node->child) node = node->child;
  return node;
}

// The matrix between the steps of a long line in squares, each a group of as many rows and columns as a vector holds. Threads
// share out groups of rows, and sets of groups of columns.
struct dft_squares {
  index_t rows, columns, column_sets;  // 0 where the kernels know no squares
  index_t matrix_size, work_size;      // bytes of the matrix, and of a thread's work area
  int is_turned;                       // the order in which the last call left it
};

// A long line of m·k elements as a matrix.
struct dft_1d_via_2d_data {
  index_t m, k;
  index_t pitch;  // elements between the rows of the work matrix
  dfti_descriptor *column, *row;
  int mode;  // 0 works in a matrix of its own; 1 and -1 in the caller's arrays, which are transposed before
  int is_busy;
  void* matrix;  // for one call at a time
  void* factors;
  dft_squares squares;
};

}  // namespace nuq
