// A long line over several processes, n·l·m elements: transforms of m points after a first exchange, of l points in place, of n
// points after a second exchange; a third one and a transposition bring the frequencies into their order.

#include <omp.h>

#include <algorithm>
#include <atomic>
#include <limits>

#include "blas/round_up.hpp"
#include "fft/descriptor.hpp"
#include "fft/distributed/bands.hpp"
#include "fft/distributed/records.hpp"
#include "small_domains/kernels/transposition.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// Chosen by the precision of R: the general case is for double, the specialization for float.
template <class R>
inline constexpr auto* transpose = nuq_trans_nuq_zomatcopy2;
template <>
inline constexpr auto* transpose<float> = nuq_trans_nuq_comatcopy2;

template <class R>
class nine_steps {
  using T = std::complex<R>;

 public:
  // pitch_ is computed from n_, so n_ has to stay declared before it. The padding is in bytes and
  // is turned into elements: with n = 8, l = 4, two processes and 64 bytes, a double row takes 4·4
  // + 4 = 20 elements. A direction other than 1 means backward.
  nine_steps(cfft_9step_plan* plan, void* input, void* work, int direction)
      : plan_(*plan),
        line_(*plan->descriptor),
        call_(*plan->functions),
        input_(static_cast<T*>(input)),
        work_(static_cast<T*>(work)),
        buffer_(static_cast<T*>(line_.exchange_buffer)),
        direction_(direction),
        transform_(direction == 1 ? call_.forward : call_.backward),
        processes_(line_.processes),
        n_(plan->n / processes_),
        m_(plan->m / processes_),
        pitch_(n_ * plan->l + plan->padding / sizeof(T)) {}

  // The data alternate between two arrays: packed from the input into the buffer, exchanged into
  // the work array, transformed there, exchanged back, and so on. The input is only read, and the
  // frequencies end in the work array. Each exchange needs the step before it finished by all
  // threads.
  std::int64_t run() {
    pack();
    exchange(buffer_, work_);
    transform_(plan_.local_transform, work_);
    stage(plan_.l, plan_.m, [&](const band& own, T* scratch) {
      call_.first_stage(line_.first_stage, transform_, work_ + own.first * pitch_, scratch, plan_.stage_values[0],
                        plan_.stage_values[1], own.first, own.count, n_, pitch_, plan_.l, direction_);
    });
    exchange(work_, buffer_);
    stage(plan_.n, m_, [&](const band& own, T* scratch) {
      call_.second_stage(line_.second_stage, transform_, work_, buffer_, scratch, own.first, own.count, n_, pitch_, plan_.l, m_,
                         processes_);
    });
    exchange(work_, buffer_);
    put_in_order();
    return status_;
  }

 private:
  void pack() {
    run_team(omp_get_max_threads(), [&](int thread, int threads) {
      // Each of the m_ local rows has n·l elements, cut into pieces of n_ elements, so that a row
      // gives l·processes of them. With n = 8, l = 4 and two processes these are 8 pieces of 4.
      const band own = band_of(m_, thread, threads);
      // Happens with more threads than rows: of 4 threads for 3 rows, thread 0 gets none.
      if (own.count == 0) return;
      call_.pack(buffer_ + own.first * pitch_, input_ + own.first * plan_.n * plan_.l, plan_.l * processes_ * own.count,
                 line_.local_elements * sizeof(T) / processes_, n_ * sizeof(T), static_cast<int>(processes_), plan_.l,
                 plan_.padding);
    });
  }

  void exchange(const T* from, T* to) {
    constexpr int type = sizeof(R) == sizeof(float) ? dft::single_precision : dft::double_precision;
    // Twice the elements, since a complex number is sent as two reals. Every process gets an equal
    // part, padding included, and the count has to fit an int.
    const int count = static_cast<int>(2 * line_.local_elements / processes_);
    call_.exchange(from, count, type, to, count, type, line_.communicator);
  }

  // A process without memory goes on: the others wait for it in the next exchange. What it sends is no number, so that nobody
  // takes a result for good. Nor is what a process may have left for itself in the buffer.
  template <class Run>
  void stage(std::uint64_t scratch_elements, std::uint64_t items, const Run& run) {
    // Several threads may set it at once, hence the atomic. Relaxed order is enough, because it is
    // read only after run_team has returned.
    std::atomic<int> is_missing{0};
    run_team(omp_get_max_threads(), [&](int thread, int threads) {
      // Each thread has its own scratch, long enough for one line of the stage: l elements in the
      // first, n in the second.
      const work_array<T> scratch = make_work<T>(static_cast<std::int64_t>(scratch_elements));
      if (scratch) {
        run(band_of(items, thread, threads), scratch.get());
      } else {
        is_missing.store(1, std::memory_order_relaxed);
      }
    });
    if (!is_missing) return;
    constexpr R none = std::numeric_limits<R>::quiet_NaN();
    // The fill replaces also the bands that other threads finished. This process returns 1; the
    // others learn of the failure from the NaN that the next exchange brings them.
    for (T* const area : {work_, buffer_}) std::fill_n(area, line_.local_elements, T(none, none));
    status_ = 1;
  }

  // In strips: l may be 1.
  void put_in_order() {
    constexpr std::uint64_t strip = 32;
    // The last strip may be narrower: n_ = 70 gives strips of 32, 32 and 6.
    const std::uint64_t strips = quotient_up(n_, strip);
    const auto rows = static_cast<index_t>(plan_.m), row = static_cast<index_t>(plan_.l * plan_.m);
    run_parts(omp_get_max_threads(), static_cast<long>(plan_.l * strips), [&](long part) {
      // A part number holds the block i and the strip in it. With 3 strips, part 7 is block 2 from
      // column 32 on. With m = 8 and l = 4 its target starts at 32·32 + 2·8 = 1040, and no two
      // parts write to the same place.
      const std::uint64_t i = part / strips, first = part % strips * strip, width = std::min(strip, n_ - first);
      transpose<R>('R', 'T', rows, static_cast<index_t>(width), T(1), buffer_ + i * n_ + first, static_cast<index_t>(pitch_), 1,
                   work_ + first * row + i * rows, row, 1, 1, 1);
    });
  }

  const cfft_9step_plan& plan_;
  const cfft_descriptor& line_;
  const cfft_9step_functions& call_;
  T *const input_, *const work_, *const buffer_;
  const int direction_;
  cfft_local_transform* const transform_;
  const std::uint64_t processes_, n_, m_, pitch_;
  std::int64_t status_ = 0;
};

template <class R>
std::int64_t compute(cfft_9step_plan* plan, void* input, void* work, int direction) {
  // The driver gives each process n / processes columns, so a remainder would be lost; such lines
  // go to the library's fallback with the same arguments.
  const bool is_even = plan->n % static_cast<std::uint64_t>(plan->descriptor->processes) == 0;
  return is_even ? nine_steps<R>(plan, input, work, direction).run() : plan->functions->fallback(plan, input, work, direction);
}

}  // namespace
}  // namespace nuq

// The entry point alone fixes the element type: the driver does not look at the precision in the
// line's record.
std::int64_t nuq_cfft_compute_1d_c2c_9step_single(nuq::cfft_9step_plan* plan, void* input, void* work, int direction) {
  return nuq::compute<float>(plan, input, work, direction);
}
std::int64_t nuq_cfft_compute_1d_c2c_9step_double(nuq::cfft_9step_plan* plan, void* input, void* work, int direction) {
  return nuq::compute<double>(plan, input, work, direction);
}
