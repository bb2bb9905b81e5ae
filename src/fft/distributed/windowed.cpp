// A long line over several processes with one exchange. The frequencies are cut into segments. A window takes a band around a
// segment out of the line, which a few samples more than the segment has outputs then describe; their transform, freed from
// the window's slopes, gives the outputs. Samples of all segments at one place come from the elements near it, so a process
// needs no more than its own and the next one's first ones.

#include <nuq/service.h>
#include <omp.h>

#include <algorithm>
#include <limits>

#include "fft/distributed/bands.hpp"
#include "fft/distributed/records.hpp"
#include "platform/core/processes/wrappers.h"
#include "platform/core/services.h"
#include "small_domains/kernels/transposition.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

using std::uint64_t;
using T = cfft_dsoi_state::complex;

// Also takes a state that is only partly built: arrays and handles that were not made yet are null
// and are skipped. The state itself goes last, since the pointers are read from it.
void release(cfft_dsoi_state* state) {
  for (void* array : std::initializer_list<void*>{state->coefficients, state->work, state->table, state->received, state->sent,
                                                  state->halo, state->send_requests, state->receive_requests}) {
    if (array) nuq_serv_deallocate(array);
  }
  for (nuq_dft_handle* handle : {&state->across, &state->along}) {
    if (*handle) DftFreeDescriptor(handle);
  }
  nuq_serv_deallocate(state);
}

template <class Element>
bool allocate(Element*& array, uint64_t count) {
  // Here release() takes the memory away from its owner object; from now on the state owns it, and
  // the function above has to free it.
  array = make_work<Element>(static_cast<std::int64_t>(count), 4096).release();
  return array != nullptr;
}

bool allocate_arrays(cfft_dsoi_state* s) {
  const uint64_t rows = s->g * s->w, requests = s->w;
  // The chain stops at the first failure and leaves the later pointers null, which the caller's
  // release relies on.
  return allocate(s->coefficients, s->m1 * rows) && allocate(s->work, 2 * s->m1 * rows) && allocate(s->table, s->u) &&
         allocate(s->received, s->v * s->b) && allocate(s->sent, s->v * s->b) && allocate(s->halo, 2 * rows) &&
         allocate(s->send_requests, requests) && allocate(s->receive_requests, requests);
}

bool commit(nuq_dft_handle* handle, uint64_t length, int thread_limit) {
  std::int64_t status = DftCreateDescriptor_d_1d(handle, NUQ_DFT_COMPLEX, static_cast<std::int64_t>(length));
  if (status == 0) {
    // A limit of 0 sets nothing and leaves the descriptor's default.
    if (thread_limit > 0) DftSetValue(*handle, NUQ_DFT_THREAD_LIMIT, thread_limit);
    status = DftCommitDescriptor(*handle);
  }
  // After a failed commit the handle may still exist; it stays in the state for release to free.
  if (DftErrorClass(status, NUQ_DFT_NO_ERROR)) return true;
  nuq_serv_format_print(0, "%s\n", 1, DftErrorMessage(status));
  return false;
}

// Whether rows and samples can be shared evenly, sent in groups of four segments and counted in 32 bits, and each process has
// a whole window.
bool can_take(uint64_t processes, uint64_t n, uint64_t b, uint64_t m1, uint64_t m2, uint64_t g) {
  // Must come before the divisions below, which need b and m2 above zero. With g < m2 the unsigned
  // g - m2 would wrap.
  if (b == 0 || b % 4 != 0 || m1 == 0 || m2 == 0 || g < m2) return false;
  const uint64_t w = processes * b, u = n / w;
  // Half the largest int, because messages are counted in reals, two for each complex number.
  constexpr uint64_t most = std::numeric_limits<int>::max() / 2;
  // For example 2 processes, b = 4, n = 512, m1 = 5, m2 = 4 and g = 8 pass: w = 8, u = 64, and a
  // process has 32 rows, a multiple of m2 and no fewer than g.
  return n % w == 0 && u % 2 == 0 && u % (processes * m2) == 0 && u / processes >= g && w * (g - m2) <= most &&
         u / m2 * m1 / processes <= most;
}

class transform {
 public:
  transform(cfft_dsoi_state* state, void* data) : s_(*state), call_(*state->services), data_(static_cast<T*>(data)) {}

  // Works in place: the samples are made from `data`, exchanged, and the finished outputs are
  // written back to `data`. This is possible only because make_samples waits for its send from
  // `data` before it returns.
  std::int64_t run() {
    make_samples();
    exchange_samples();
    const auto finish = reinterpret_cast<std::uintptr_t>(data_) % 32 == 0 ? call_.finish_aligned : call_.finish;
    for (uint64_t j = 0; j < s_.b; ++j) {
      // A segment can be transformed only when the parts from all processes are there. Its
      // requests lie next to each other, so one call waits for them; messages for later segments
      // may still be travelling.
      check(call_.wait_for_all(processes_, s_.receive_requests + j * s_.processes, ignored), all, 343);
      if (DftComputeForward(s_.along, s_.received + j * s_.v) != 0) status_ = 1;
      run_team(std::max(1, nuq_serv_get_max_threads() / 2), [&](int thread, int threads) {
        // Bands count pairs of outputs, hence u / 2; can_take has made sure that u is even.
        const band own = band_of(s_.u / 2, thread, threads);
        finish(&s_, data_, j, own.first, own.count);
      });
      call_.after_segment(&s_, data_, j);
    }
    // The samples in `sent` must stay untouched until these waits are over, and the next call will
    // reuse both the array and the requests.
    for (uint64_t j = 0; j < s_.b; ++j) {
      check(call_.wait_for_all(processes_, s_.send_requests + j * s_.processes, ignored), all, 408);
    }
    return status_;
  }

 private:
  static constexpr const char *first_half = "nuq_cfft_dsoi_fs_par", *all = "nuq_cfft_dsoi_compute_par";
  static inline void* const ignored = reinterpret_cast<void*>(1);

  // Others wait for this process's messages: it goes on.
  void check(int error, const char* routine, unsigned long line) {
    // An error is remembered to the end of the call: later successes do not reset the status.
    if (error == 0) return;
    nuq_serv_printf_s("MPI error %lu in %s (%s, line %lu)\n", static_cast<unsigned long>(error), routine,
                      "../../../../cdft/thread/xsoi_par", line);
    status_ = 1;
  }

  void run_items(cfft_dsoi_services::item_kernel* kernel, uint64_t thread, uint64_t threads, uint64_t start, uint64_t count) {
    // A thread with an empty band still calls the kernel, with a count of 0.
    const band own = band_of(count, thread, threads);
    kernel(&s_, data_, thread, start + own.first, own.count);
  }

  // Samples from this process's rows alone are made while the next process's rows are on their way.
  void make_samples() {
    // An item takes g rows and the next one starts m2 rows further on. With 32 rows, g = 8 and m2
    // = 4, 6 items are made from local rows; the last 8 rows are needed again for the items at the
    // end.
    const uint64_t rows = s_.u / s_.processes, items = (rows - s_.g) / s_.m2, last_rows = rows - items * s_.m2;
    const int count = static_cast<int>(2 * s_.w * s_.halo_rows);
    // The processes form a ring, so the last one gets its rows from the first, and a single
    // process sends to itself.
    const int next = (rank_ + 1) % processes_, previous = (rank_ + processes_ - 1) % processes_;
    const int team = static_cast<int>(std::min<uint64_t>(omp_get_max_threads(), std::max<uint64_t>(s_.m1 * s_.g / 2, 1)));
    // The local rows go to the front of the halo and the received ones directly behind, so that
    // the last items see one unbroken run. The room suffices: last_rows is below g + m2, and with
    // g - m2 more rows the sum stays below 2·g.
    nuq_serv_memcpy_unbounded_s(s_.halo, 2 * s_.g * s_.w * sizeof(T), data_ + items * s_.m2 * s_.w,
                                last_rows * s_.w * sizeof(T));
    // The requests live on this stack frame, so both must be waited for before the method returns.
    std::int64_t received = 0, sent = 0;
    check(call_.receive(s_.halo + last_rows * s_.w, count, nuq_mpi_double, next, 0, s_.communicator, &received), first_half,
          118);
    check(call_.send(data_, count, nuq_mpi_double, previous, 0, s_.communicator, &sent), first_half, 120);
    run_team(team, [&](int thread, int threads) {
      // Counted in groups here, in items on the next line: 6 items are one group from 0 and two
      // single ones from 4.
      run_items(call_.groups_of_four, thread, threads, 0, items / 4);
      run_items(call_.items, thread, threads, items / 4 * 4, items % 4);
    });
    check(call_.wait(&received, ignored), first_half, 183);
    run_team(team, [&](int thread, int threads) {
      // Items in all minus those already made: with v = 80, 2 processes and m1 = 5 there are 8, so
      // 2 remain after 6.
      run_items(call_.items_at_the_end, thread, threads, 0, s_.v / (s_.processes * s_.m1) - items);
    });
    check(call_.wait(&sent, ignored), first_half, 205);
  }

  // All at once, so that later segments travel while earlier ones are finished.
  void exchange_samples() {
    const uint64_t samples = s_.v / s_.processes;
    const int count = static_cast<int>(2 * samples);
    for (uint64_t i = 0; i < s_.b; ++i) {
      const uint64_t group = i / 4 * 4;
      // Segment and sender together make the tag unique: segment 1 from rank 1 of 2 processes has
      // tag 3 on both sides.
      const int tag = static_cast<int>(i) * processes_;
      for (int k = 0; k < processes_; ++k) {
        // At step k each process sends k ranks ahead and receives from k ranks behind, so the
        // messages of one step go to different processes. Step 0 is its message to itself.
        const int to = (rank_ + k) % processes_, from = (rank_ + processes_ - k) % processes_;
        // `sent` is ordered by groups of four segments, then by destination, then by segment. With
        // 2 processes and 40 samples, segment 1 for rank 1 starts at (0 + 4 + 1)·40 = 200.
        check(call_.send(s_.sent + (group * s_.processes + 4 * to + i - group) * samples, count, nuq_mpi_double, to,
                         rank_ + tag, s_.communicator, s_.send_requests + i * s_.processes + to),
              all, 296);
        // `received` is ordered by segment, then by sender, so that the v samples of a segment lie
        // together in the order the transform along it needs.
        check(call_.receive(s_.received + (i * s_.processes + from) * samples, count, nuq_mpi_double, from, from + tag,
                            s_.communicator, s_.receive_requests + i * s_.processes + from),
              all, 300);
      }
    }
  }

  cfft_dsoi_state& s_;
  const cfft_dsoi_services& call_;
  T* const data_;
  const int processes_ = static_cast<int>(s_.processes), rank_ = static_cast<int>(s_.rank);
  std::int64_t status_ = 0;
};

}  // namespace
}  // namespace nuq

std::int64_t nuq_cfft_dsoi_create_par(nuq::cfft_descriptor* descriptor, std::uint64_t n, std::uint64_t b, std::uint64_t m1,
                                      std::uint64_t m2, void* kernel_function, void* factor, std::uint64_t g) {
  using namespace nuq;
  const uint64_t processes = descriptor->processes;
  if (!can_take(processes, n, b, m1, m2, g)) return 1;
  cfft_dsoi_state* state = nullptr;
  if (!allocate(state, 1)) return 1;
  *state = {};
  // Points into the descriptor, which therefore has to outlive the state.
  state->services = &descriptor->services;
  nuq_trans_dsoi_init(state);
  // Comes after the initialization, so that functions given by the caller replace what the state
  // holds; null keeps it.
  if (kernel_function) state->kernel_function = kernel_function;
  if (factor) state->factor = reinterpret_cast<decltype(state->factor)>(factor);
  state->communicator = descriptor->communicator;
  state->processes = descriptor->processes;
  state->rank = descriptor->rank;
  state->b = b;
  state->n = n;
  state->w = processes * b;
  state->u = n / state->w;
  state->m1 = m1;
  state->m2 = m2;
  // Exact, since m2 divides u: 64·5/4 = 80.
  state->v = state->u * m1 / m2;
  state->ratio = static_cast<double>(m1) / static_cast<double>(m2);
  state->g = g;
  state->halo_rows = g - m2;
  if (!allocate_arrays(state)) return release(state), 1;

  for (uint64_t i = 0; i < m1; ++i) {
    run_team(omp_get_max_threads(), [&](int thread, int threads) {
      // w is a multiple of 4, because b is, so halving loses nothing.
      const band own = band_of(state->w / 2, thread, threads);
      state->services->coefficients(state, i, own.first, own.count);
    });
  }
  run_team(omp_get_max_threads(), [&](int thread, int threads) {
    const band own = band_of(state->u, thread, threads);
    // `factor` is called by several threads at once and has to bear that.
    for (uint64_t j = own.first; j < own.first + own.count; ++j) state->table[j] = state->factor(state, j, n);
  });
  // The second descriptor is not created if the first one fails; its handle then stays null.
  const bool are_committed = commit(&state->across, state->w, nuq_serv_get_max_threads()) && commit(&state->along, state->v, 0);
  if (!are_committed) return release(state), 1;
  // The descriptor learns of the state only when it is complete, so the failures above leave
  // nothing in it to free.
  descriptor->dsoi = state;
  descriptor->state = 3;
  return 0;
}

std::int64_t nuq_cfft_dsoi_compute_par(nuq::cfft_dsoi_state* state, void* data) { return nuq::transform(state, data).run(); }

void nuq_cfft_dsoi_free_par(nuq::cfft_descriptor* descriptor) {
  if (descriptor->dsoi) nuq::release(descriptor->dsoi);
  // Cleared so that a second call finds nothing to release.
  descriptor->dsoi = nullptr;
}
