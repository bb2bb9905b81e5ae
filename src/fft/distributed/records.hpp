#pragma once

#include <nuq/export.h>
#include <nuq/fft.h>

#include <complex>
#include <cstddef>
#include <cstdint>

// What the FFT library and this layer know of a line that is spread over several processes. The library owns the records and
// the functions in them, sends all messages and does the arithmetic; the drivers here run it on threads.
namespace nuq {

struct cfft_9step_plan;
struct cfft_dsoi_state;

// Transforms lines that the handle describes, in place.
using cfft_local_transform = std::int64_t(void* handle, void* data);

// In nine steps. Messages are counted in real numbers; their type is the precision's code.
struct cfft_9step_functions {
  const void* before_3[3];
  int (*exchange)(const void* send, int count, int type, void* receive, int receive_count, int receive_type,
                  void* communicator);
  std::int64_t (*fallback)(cfft_9step_plan* plan, void* input, void* work, int direction);
  void (*pack)(void* buffer, const void* input, std::uint64_t pieces, std::uint64_t part_bytes, std::uint64_t piece_bytes,
               int processes, std::uint64_t l, int padding);
  void (*first_stage)(void* handle, cfft_local_transform* transform, void* rows, void* scratch, std::uint64_t value_1,
                      std::uint64_t value_2, std::uint64_t first, std::uint64_t count, std::uint64_t n_local,
                      std::uint64_t pitch, std::uint64_t l, int direction);
  void (*second_stage)(void* handle, cfft_local_transform* transform, void* work, void* buffer, void* scratch,
                       std::uint64_t first, std::uint64_t count, std::uint64_t n_local, std::uint64_t pitch, std::uint64_t l,
                       std::uint64_t m_local, std::uint64_t processes);
  cfft_local_transform *forward, *backward;
};

// With windows. The kernels of the stages are told their thread and a run of items, or a run of pairs of outputs.
struct cfft_dsoi_services {
  using item_kernel = void(cfft_dsoi_state*, void* data, std::uint64_t thread, std::uint64_t first, std::uint64_t count);
  using segment_kernel = void(cfft_dsoi_state*, void* data, std::uint64_t segment, std::uint64_t first, std::uint64_t count);

  int (*send)(const void* buffer, int count, int type, int destination, int tag, void* communicator, void* request);
  int (*receive)(void* buffer, int count, int type, int source, int tag, void* communicator, void* request);
  int (*wait_for_all)(int count, void* requests, void* status);
  void* before_10[7];  // the library's own
  int (*wait)(void* request, void* status);
  void (*coefficients)(cfft_dsoi_state*, std::uint64_t i, std::uint64_t first, std::uint64_t count);
  item_kernel *groups_of_four, *items, *items_at_the_end;
  segment_kernel *finish_aligned, *finish;
  void (*after_segment)(cfft_dsoi_state*, void* data, std::uint64_t segment);
};

struct cfft_descriptor {
  int rank, processes;
  void* communicator;
  int precision;  // as in the record of a transform
  void* exchange_buffer;
  void *second_stage, *first_stage;
  std::uint64_t local_elements;  // with the padding
  int state;
  cfft_dsoi_services services;
  cfft_dsoi_state* dsoi;
};

// A line of n·l·m elements. n and m are multiples of the number of processes.
struct cfft_9step_plan {
  void* local_transform;
  int padding;  // bytes behind each row of the exchanged matrix
  std::uint64_t stage_values[2];
  std::uint64_t n, l, m;
  cfft_9step_functions* functions;
  cfft_descriptor* descriptor;
};

// A line of n elements in w = processes·b segments of u outputs. A segment has v = u·m1/m2 samples, each a sum of g·w elements
// of the line under a window.
struct cfft_dsoi_state {
  using complex = std::complex<double>;

  void* communicator;
  std::int64_t processes, rank;
  std::uint64_t b, n, w, u;
  complex* table;            // u factors that undo the window
  complex* coefficients;     // m1 rows of g·w
  complex* work;             // twice as large
  complex *received, *sent;  // v·b each
  complex* halo;             // 2·g·w: the last rows of this process and the first of the next one
  std::uint64_t m1, m2, v;
  double ratio;  // m1 / m2
  std::uint64_t g;
  nuq_dft_handle across, along;  // transforms of w and of v elements
  complex (*factor)(cfft_dsoi_state*, std::uint64_t k, std::uint64_t n);
  void* kernel_function;
  std::int64_t *send_requests, *receive_requests;
  std::uint64_t halo_rows;  // g - m2
  cfft_dsoi_services* services;

  // What `factor` remembers: how the window changes the outputs of a segment, at some of them.
  struct {
    int lock, is_known;
    double at[64];
  } response;
};
static_assert(offsetof(cfft_dsoi_state, services) == 25 * 8);

}  // namespace nuq

extern "C" {
NUQ_VISIBLE void nuq_cfft_get_thread_band_info(std::uint64_t items, std::uint64_t* first, std::uint64_t* count);
NUQ_VISIBLE void nuq_cfft_do_parallel(void (*function)(int thread, int threads, void* argument), void* argument);

// Direction 1 is forward.
NUQ_VISIBLE std::int64_t nuq_cfft_compute_1d_c2c_9step_single(nuq::cfft_9step_plan* plan, void* input, void* work,
                                                              int direction);
NUQ_VISIBLE std::int64_t nuq_cfft_compute_1d_c2c_9step_double(nuq::cfft_9step_plan* plan, void* input, void* work,
                                                              int direction);

NUQ_VISIBLE std::int64_t nuq_cfft_dsoi_create_par(nuq::cfft_descriptor* descriptor, std::uint64_t n, std::uint64_t b,
                                                  std::uint64_t m1, std::uint64_t m2, void* kernel_function, void* factor,
                                                  std::uint64_t g);
NUQ_VISIBLE std::int64_t nuq_cfft_dsoi_compute_par(nuq::cfft_dsoi_state* state, void* data);
NUQ_VISIBLE void nuq_cfft_dsoi_free_par(nuq::cfft_descriptor* descriptor);
}
