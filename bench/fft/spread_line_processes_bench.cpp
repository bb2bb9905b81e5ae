// One long line spread over processes, beside its transform by process 0 alone with as many threads as all have together.
// Run by hand: OMP_NUM_THREADS=2 mpiexec.mpich -n 4 build/release/bin/fft.spread_line_processes_bench [length ...]

#include <mpi.h>
#include <nuq/fft.h>
#include <omp.h>

#include <cmath>
#include <complex>
#include <cstdio>
#include <cstdlib>

#include "platform/core/fft/distributed/nine_steps.hpp"
#include "platform/core/processes/group.hpp"
#include "support/on_processes.hpp"
#include "threading/local_threads.hpp"

namespace {

using complex = std::complex<double>;
using nuq::bench::median_ms;
using nuq::bench::median_ms_of_all;

// Elements that need no memory of what came before them: each process makes its own.
complex element(std::int64_t place) {
  // Unsigned, so the product wraps around modulo 2^64 without undefined behaviour. The 1 added
  // keeps place 0 from giving 0.
  const auto mixed = static_cast<std::uint64_t>(place + 1) * 0x9E3779B97F4A7C15u;
  // The upper 24 bits make the real part and the 24 below them the imaginary one. Times 2^-24 each
  // lies in [0, 1), less 0.5 in [-0.5, 0.5).
  return {static_cast<double>(mixed >> 40) * 0x1p-24 - 0.5, static_cast<double>(mixed >> 16 & 0xFFFFFF) * 0x1p-24 - 0.5};
}

// On the other processes the vector stays empty and the time 0; largest_error() relies on the
// empty one.
struct whole_line {
  std::vector<complex> frequencies;  // on process 0
  double ms;
};

whole_line on_one_process(const nuq::distributed::group& processes, std::int64_t length) {
  whole_line result{};
  if (processes.rank() == 0) {
    // As many threads as all processes have together: 2 each on 4 processes make 8. The limit ends
    // with this block.
    const nuq::local_threads all(omp_get_max_threads() * processes.size());
    nuq_dft_handle handle;
    DftCreateDescriptor_d_1d(&handle, NUQ_DFT_COMPLEX, length);
    DftCommitDescriptor(handle);
    for (std::int64_t i = 0; i < length; ++i) result.frequencies.push_back(element(i));
    DftComputeForward(handle, result.frequencies.data());
    // The transform is in place, so the timing runs on a copy and the frequencies stay as the
    // reference for the errors.
    std::vector<complex> line = result.frequencies;
    result.ms = median_ms([&] { DftComputeForward(handle, line.data()); });
    DftFreeDescriptor(&handle);
  }
  // Keeps the others from starting on the spread line, and from taking cores, while process 0 is
  // still measuring.
  processes.wait_for(0);
  return result;
}

// Of the largest frequency, on process 0.
double largest_error(const nuq::distributed::group& processes, const std::vector<complex>& own, const whole_line& whole) {
  // 0 on all but process 0, so there the counts, the starts and the result are empty as well. They
  // still have to call gather to send their part.
  const auto length = static_cast<std::int64_t>(whole.frequencies.size());
  std::vector<std::int64_t> starts, counts;
  for (int p = 0; p < processes.size(); ++p) {
    starts.push_back(length * p / processes.size());
    // Has to split the line just as measure() does. Length 10 on 4 processes gives starts 0, 2, 5,
    // 7 and counts 2, 3, 2, 3.
    counts.push_back(length * (p + 1) / processes.size() - starts[p]);
  }
  std::vector<complex> found(length);
  processes.gather(own.data(), static_cast<std::int64_t>(own.size()), found.data(), counts.data(), starts.data());
  double error = 0, largest = 0;
  for (std::int64_t i = 0; i < length; ++i) {
    error = std::max(error, std::abs(found[i] - whole.frequencies[i]));
    largest = std::max(largest, std::abs(whole.frequencies[i]));
  }
  return length > 0 ? error / largest : 0;
}

// One process doesn't go in nine steps by itself: what they cost without messages.
void measure_steps_alone(const nuq::distributed::group& processes, std::int64_t length, const whole_line& whole) {
  nuq::fft::nine_steps<double> steps(processes, nuq::fft::choose_shape(length, 1));
  // A length for which the steps can't be made gets no line in the output.
  if (steps.make() != 0) return;
  std::vector<complex> line(length);
  for (std::int64_t i = 0; i < length; ++i) line[i] = element(i);
  steps.compute(line.data(), false);
  // The error is taken first, and declarations in one statement run from left to right. The timing
  // transforms `line` again and again, after which it no longer holds the frequencies.
  const double error = largest_error(processes, line, whole), ms = median_ms([&] { steps.compute(line.data(), false); });
  std::printf("%9ld  alone in nine steps  %8.2f ms  whole %8.2f ms  %5.2f times as fast  error %.1e\n", length, ms, whole.ms,
              whole.ms / ms, error);
}

// Runs on all processes at once and prints on process 0. The order in the loop is fixed: restore,
// transform, compare, restore, time, since each transform overwrites the elements in `own`.
void measure(const nuq::distributed::group& processes, std::int64_t length) {
  const whole_line whole = on_one_process(processes, length);
  if (processes.size() == 1) measure_steps_alone(processes, length, whole);
  const std::int64_t first = length * processes.rank() / processes.size();
  // The share of this process, from `first` to where the next one begins; for length 10 on 4
  // processes rank 1 has the 3 elements from 2 on.
  std::vector<complex> own(length * (processes.rank() + 1) / processes.size() - first);
  const auto restore = [&] {
    for (std::size_t i = 0; i < own.size(); ++i) own[i] = element(first + static_cast<std::int64_t>(i));
  };
  for (const auto& [name, method] : {std::pair("nine steps", NUQ_DFT_NINE_STEPS), std::pair("windows", NUQ_DFT_WINDOWS)}) {
    nuq_dft_spread_handle line;
    std::int64_t status = DftCreateSpreadLine_d(&line, length, method, MPI_COMM_WORLD);
    restore();
    // A line that couldn't be made isn't transformed here; its status is kept and printed with the
    // results.
    if (status == 0) status = DftComputeSpreadForward(line, own.data());
    const double error = largest_error(processes, own, whole);
    restore();
    const double ms = median_ms_of_all([&] { DftComputeSpreadForward(line, own.data()); });
    DftFreeSpreadLine(&line);
    // Only now may the others leave out the rest: the transforms, the gathering and the timing
    // above need all processes.
    if (processes.rank() != 0) continue;
    std::printf("%9ld  %-10s  %d x %d  %8.2f ms  whole %8.2f ms  %5.2f times as fast  error %.1e  status %ld\n", length, name,
                processes.size(), omp_get_max_threads(), ms, whole.ms, whole.ms / ms, error, status);
  }
}

}  // namespace

int main(int argc, char** argv) {
  MPI_Init(&argc, &argv);
  const nuq::distributed::group processes(MPI_COMM_WORLD);
  for (int i = 1; i < argc; ++i) measure(processes, std::atol(argv[i]));
  // Without arguments one line of 4194304 elements.
  if (argc == 1) measure(processes, 1 << 22);
  MPI_Finalize();
}
