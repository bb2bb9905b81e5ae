/*
 * Transforms a line of complex elements that is spread over processes, by treating it as a block
 * with three sides and transforming along each side in turn. `make` reserves the buffers, plans
 * the short transforms and fills the tables of callbacks; `compute` hands these to a driver of the
 * library, which works through the static methods for packing, exchanging and the two stages. They
 * find their object again through `void*` handles and leave failures in `status_`, which `compute`
 * reads at the end. All processes have to call `make` and `compute` together, and `compute` only
 * once `make` has succeeded everywhere.
 */
#pragma once

#include <omp.h>

#include <algorithm>
#include <cstring>

#include "blas/round_up.hpp"
#include "fft/distributed/records.hpp"
#include "platform/core/fft/distributed/line_shape.hpp"
#include "platform/core/fft/distributed/lines.hpp"
#include "platform/core/fft/distributed/method.hpp"
#include "platform/core/fft/distributed/roots.hpp"
#include "platform/core/fft/distributed/shared_areas.hpp"
#include "platform/core/processes/agreement.hpp"
#include "threading/team.hpp"

// A line of n·l·m elements in nine steps. Element (j·l + i)·n + a, with j < m, i < l and a < n, contributes to frequency
// (t·l + s)·m + r with the roots r·j of m, s·i of l and t·a of n, and between the transforms with r·i of l·m and a·(s·m + r)
// of the whole.
namespace nuq::fft {

// What each process has of a number of elements.
class shares {
 public:
  // One array holds both: processes + 1 starts, then the counts as differences of neighbouring
  // starts. So the counts add up to `elements` and differ by one at most: 10 elements for 4
  // processes start at 0, 2, 5 and 7 and end at 10, which gives 2, 3, 2 and 3. elements·processes
  // has to fit in 64 bits.
  bool make(std::uint64_t elements, std::uint64_t processes) {
    processes_ = processes;
    numbers_ = make_work<std::int64_t>(static_cast<std::int64_t>(2 * processes + 1));
    if (!numbers_) return false;
    for (std::uint64_t i = 0; i <= processes; ++i) numbers_[i] = static_cast<std::int64_t>(elements * i / processes);
    for (std::uint64_t i = 0; i < processes; ++i) numbers_[processes + 1 + i] = numbers_[i + 1] - numbers_[i];
    return true;
  }
  const std::int64_t* starts() const { return numbers_.get(); }  // and the end of the last one
  const std::int64_t* counts() const { return numbers_.get() + processes_ + 1; }

 private:
  std::uint64_t processes_ = 0;
  work_array<std::int64_t> numbers_;
};

// An object serves one `compute` at a time, since the exchange buffer, `padded_` and `status_`
// exist only once.
template <class R>
class nine_steps final : public spread_method {
  using T = std::complex<R>;

 public:
  nine_steps(const distributed::group& processes, const line_shape& shape) : processes_(processes), shape_(shape) {}

  // Each process answers for itself, but all go through this together.
  std::int64_t make() {
    const std::uint64_t p = processes_.size(), length = shape_.n * shape_.l * shape_.m, n = shape_.n / p;
    // Elements from one row of the exchanged matrix to the next. With n = 8, l = 2, 4 processes
    // and a padding of 3, a process has 2 of the 8 columns, and the pitch is 2·2 + 3 = 7.
    const std::uint64_t pitch = n * shape_.l + shape_.padding;
    const bool is_even = shape_.n % p == 0;
    // This sends messages, so it stands before the first return that one process may take without
    // the others; they would wait for it forever.
    if (is_even) make_buffer(shape_.m * pitch);
    if (!shares_.make(length, p)) return NUQ_DFT_NO_MEMORY;
    functions_ = {.before_3 = {},
                  .exchange = exchange,
                  .fallback = on_one_process,
                  .pack = pack,
                  .first_stage = first_stage,
                  .second_stage = second_stage,
                  .forward = lines::transform<false>,
                  .backward = lines::transform<true>};
    line_.rank = processes_.rank();
    line_.processes = processes_.size();
    line_.precision = sizeof(R) == sizeof(float) ? 35 : 36;
    // `of` casts these back, so they must hold exactly this type.
    line_.communicator = line_.first_stage = line_.second_stage = this;
    plan_.local_transform = &columns_;
    plan_.padding = static_cast<int>(shape_.padding * sizeof(T));
    plan_.n = shape_.n;
    plan_.l = shape_.l;
    plan_.m = shape_.m;
    plan_.functions = &functions_;
    plan_.descriptor = &line_;
    // Process 0 then transforms the whole line, and `columns_` becomes the plan for that. The
    // others need none.
    if (!is_even) return processes_.rank() == 0 ? columns_.make<R>(length, 1, 1, 1, 0) : 0;

    // The steps need m·pitch elements, which is m·padding more than the caller's array has.
    if (shape_.padding > 0) padded_ = make_work<T>(static_cast<std::int64_t>(line_.local_elements));
    const bool has_arrays = line_.exchange_buffer && (shape_.padding == 0 || padded_);
    if (!has_arrays || !messages_.make(2 * line_.local_elements, p) || !roots_.make(length)) return NUQ_DFT_NO_MEMORY;
    const auto stride = static_cast<std::int64_t>(n);
    // As many columns as the pitch, each with one element in each of the m rows.
    if (const std::int64_t error = columns_.make<R>(shape_.m, pitch, static_cast<std::int64_t>(pitch), 1, 0)) return error;
    if (const std::int64_t error = in_rows_.make<R>(shape_.l, n, stride, 1, 1)) return error;
    // The lines stand one behind the other, as `second_stage` gathers them, and each call keeps to
    // one thread.
    return across_.make<R>(shape_.n, shape_.l, 1, static_cast<std::int64_t>(shape_.n), 1);
  }

  std::int64_t compute(void* data, bool backward) override {
    status_ = 0;
    const auto driver =
        sizeof(R) == sizeof(float) ? nuq_cfft_compute_1d_c2c_9step_single : nuq_cfft_compute_1d_c2c_9step_double;
    void* const work = padded_ ? padded_.get() : data;
    const std::int64_t status = driver(&plan_, data, work, backward ? -1 : 1);
    // Only this process's share goes back: the caller's array has no room for the padding.
    if (padded_) std::memcpy(data, work, shares_.counts()[processes_.rank()] * sizeof(T));
    // The stages return nothing, so what failed in them is known only from `status_`.
    return status != 0 ? status : status_.load();
  }

 private:
  void make_buffer(std::uint64_t elements) {
    line_.local_elements = elements;
    // The areas exist for all processes or for none. So all take the same way in `exchange`, and
    // nobody waits at a barrier while another sends messages.
    const bool is_shared = processes_.size() > 1 && areas_.make(processes_, elements * sizeof(T));
    if (!is_shared) buffer_ = make_work<T>(static_cast<std::int64_t>(elements));
    line_.exchange_buffer = is_shared ? areas_.of(processes_.rank()) : buffer_.get();
  }

  // Then the line stands as the steps want it, in the caller's array, until the second stage moves it to the buffer: packing
  // and exchanges have nothing to do.
  bool is_alone() const { return processes_.size() == 1 && shape_.padding == 0; }

  static nine_steps& of(void* handle) { return *static_cast<nine_steps*>(handle); }

  // How many elements travel is known here: the driver's counts have 32 bits.
  static int exchange(const void* send, int, int, void* receive, int, int, void* communicator) {
    nine_steps& own = of(communicator);
    if (own.is_alone()) return 0;
    if (own.areas_) return own.exchange_here(static_cast<const T*>(send), static_cast<T*>(receive));
    // Each pair swaps equally much, so the same counts and starts serve both directions. They
    // count reals, two for each element.
    const std::int64_t *const counts = own.messages_.counts(), *const starts = own.messages_.starts();
    const int type = distributed::message_type<R>;
    const int error =
        nuq_cpds_cpds_mpi_alltoallv(send, counts, starts, type, receive, counts, starts, type, own.processes_.communicator());
    if (error != 0) own.status_ = NUQ_DFT_NO_MESSAGE;
    return error;
  }

  // On one machine each process puts its pieces into the others' buffers, or takes them from there, with all its threads.
  int exchange_here(const T* send, T* receive) {
    // Only the exchange buffers are visible to the others. If this one receives, the others'
    // buffers do too, and each process writes into them; otherwise they hold what is sent, and
    // each reads from them.
    const bool puts = receive == line_.exchange_buffer;
    const std::size_t p = processes_.size(), rank = processes_.rank(), piece = line_.local_elements / p;
    constexpr std::size_t block = (1 << 18) / sizeof(T);
    const std::size_t blocks = quotient_up(piece, block);
    const auto barrier = nuq_serv_get_mpi_wrappers()->barrier;
    // Before this, others may still be filling the areas or using what they hold. The barrier at
    // the end keeps everyone from going on while pieces are still being copied.
    int error = barrier(processes_.communicator());
    run_parts(omp_get_max_threads(), static_cast<long>(p * blocks), [&](long part) {
      // The own area comes first, then those of the following ranks, which spreads the processes
      // over different areas. With rank 1 of 4 and 3 blocks to a piece, part 7 is block 1 of the
      // piece for process (1 + 2) % 4 = 3.
      const std::size_t other = (rank + part / blocks) % p, start = part % blocks * block;
      const std::size_t here = other * piece + start, bytes = std::min(block, piece - start) * sizeof(T);
      // In another's buffer, this process's piece has the place of its own rank, whether it is put
      // there or taken.
      T* const there = static_cast<T*>(areas_.of(static_cast<int>(other))) + rank * piece + start;
      puts ? std::memcpy(there, send + here, bytes) : std::memcpy(receive + here, there, bytes);
    });
    error |= barrier(processes_.communicator());
    if (error != 0) status_ = NUQ_DFT_NO_MESSAGE;
    return error;
  }

  // Rows of l pieces for each process.
  static void pack(void* buffer, const void* input, std::uint64_t pieces, std::uint64_t part_bytes, std::uint64_t piece_bytes,
                   int processes, std::uint64_t l, int padding) {
    if (processes == 1 && padding == 0) return;
    const char* from = static_cast<const char*>(input);
    for (std::uint64_t row = 0; row < pieces / l / processes; ++row) {
      char* const to = static_cast<char*>(buffer) + row * (l * piece_bytes + padding);
      for (std::uint64_t i = 0; i < l; ++i) {
        for (int process = 0; process < processes; ++process, from += piece_bytes) {
          // The input has the processes' pieces side by side, for one i after the other. With l =
          // 2 and 2 processes, pieces 0, 1, 2, 3 of a row become 0, 2 for process 0 and 1, 3 for
          // process 1.
          std::memcpy(to + process * part_bytes + i * piece_bytes, from, piece_bytes);
        }
      }
    }
  }

  static void first_stage(void* handle, cfft_local_transform* transform, void* rows, void* scratch, std::uint64_t,
                          std::uint64_t, std::uint64_t first, std::uint64_t count, std::uint64_t n, std::uint64_t pitch,
                          std::uint64_t l, int direction) {
    nine_steps& own = of(handle);
    // All factors would be 1, and the transforms would have one element.
    if (l == 1) return;
    T* const factors = static_cast<T*>(scratch);
    for (std::uint64_t r = 0; r < count; ++r) {
      T* const row = static_cast<T*>(rows) + r * pitch;
      // The table is of the whole length, so a root r·i of l·m is its root r·i·n. With n = 4, l =
      // 2 and m = 8, row 3 has step 12, and 12/64 is 3/16.
      own.roots_.powers((first + r) * own.shape_.n, l, direction != 1, factors);
      for (std::uint64_t i = 0; i < l; ++i) {
        for (std::uint64_t a = 0; a < n; ++a) row[i * n + a] = times(row[i * n + a], factors[i]);
      }
      transform(&own.in_rows_, row);
    }
  }

  // A line has a piece in the part that came from each process. Results go to the same places in `work`, from where they are
  // sent.
  static void second_stage(void* handle, cfft_local_transform* transform, void* work, void* buffer, void* scratch,
                           std::uint64_t first, std::uint64_t count, std::uint64_t n, std::uint64_t pitch, std::uint64_t l,
                           std::uint64_t m, std::uint64_t processes) {
    nine_steps& own = of(handle);
    // No direction is passed here, but the transform tells it.
    const bool backward = transform == own.functions_.backward;
    const std::uint64_t length = n * processes;
    const work_array<T> gathered = make_work<T>(static_cast<std::int64_t>(l * length));
    if (!gathered) {
      // Only this stage is left out. The failure waits in `status_`, so this process still takes
      // part in the messages that follow.
      own.status_ = NUQ_DFT_NO_MEMORY;
      return;
    }
    // Without exchanges the line is still in the caller's array, so that is read and the buffer
    // written.
    if (own.is_alone()) std::swap(work, buffer);
    T* const factors = static_cast<T*>(scratch);
    for (std::uint64_t row = first; row < first + count; ++row) {
      const auto for_each_piece = [&](const auto& body) {
        for (std::uint64_t i = 0; i < l; ++i) {
          for (std::uint64_t p = 0; p < processes; ++p) {
            // With n = 2, m = 4, l = 2, 3 processes and a pitch of 4, row 1 has its piece for i =
            // 1 from process 2 at (2·4 + 1)·4 + 2 = 38, and it goes to 1·6 + 2·2 = 10.
            body(gathered.get() + i * length + p * n, (p * m + row) * pitch + i * n, i, p * n);
          }
        }
      };
      const std::uint64_t r = own.processes_.rank() * m + row;
      for_each_piece([&](T* piece, std::uint64_t place, std::uint64_t i, std::uint64_t start) {
        // The first piece of a line makes the factors for all its pieces, so the processes must
        // stay the inner loop, in rising order.
        if (start == 0) own.roots_.powers(i * m * processes + r, length, backward, factors);
        const T* const from = static_cast<const T*>(buffer) + place;
        for (std::uint64_t a = 0; a < n; ++a) piece[a] = times(from[a], factors[start + a]);
      });
      transform(&own.across_, gathered.get());
      for_each_piece([&](const T* piece, std::uint64_t place, std::uint64_t, std::uint64_t) {
        std::memcpy(static_cast<T*>(work) + place, piece, n * sizeof(T));
      });
    }
  }

  // For lengths that the processes can't share evenly in every step.
  static std::int64_t on_one_process(cfft_9step_plan* plan, void* input, void* work, int direction) {
    nine_steps& own = of(plan->descriptor->communicator);
    const distributed::group& processes = own.processes_;
    const int rank = processes.rank();
    const work_array<T> line = rank == 0 ? make_work<T>(own.shares_.starts()[processes.size()]) : nullptr;
    // If process 0 has no memory, all must leave before the gathering, or the others would send to
    // nobody.
    if (!distributed::all_have(processes, rank != 0 || line)) return NUQ_DFT_NO_MEMORY;
    const std::int64_t *const counts = own.shares_.counts(), *const starts = own.shares_.starts();
    processes.gather(static_cast<const T*>(input), counts[rank], line.get(), counts, starts);
    const auto transform = direction == 1 ? plan->functions->forward : plan->functions->backward;
    // A failure doesn't stop the scattering, which the others are already waiting for. They return
    // 0 here; only process 0 knows.
    const std::int64_t status = rank == 0 ? transform(plan->local_transform, line.get()) : 0;
    processes.scatter(line.get(), counts, starts, static_cast<T*>(work), counts[rank]);
    return status;
  }

  // Not owned: the group has to outlive this object.
  const distributed::group& processes_;
  const line_shape shape_;
  std::atomic<std::int64_t> status_{0};
  lines columns_{status_}, in_rows_{status_}, across_{status_};
  roots<R> roots_;
  shared_areas areas_;  // with the exchange buffers, or
  work_array<T> buffer_, padded_;
  shares shares_, messages_;  // of the line in elements, of what a process sends in real numbers
  // `plan_` points to the other two and to `columns_`, and `line_` to the object itself, so it
  // must stay at its address.
  cfft_9step_functions functions_{};
  cfft_descriptor line_{};
  cfft_9step_plan plan_{};
};

}  // namespace nuq::fft
