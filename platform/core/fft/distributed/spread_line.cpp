// Lines that are spread over processes, for callers. Whatever happens in one process, all go through the same messages.

#include <omp.h>

#include <cmath>
#include <memory>
#include <new>

#include "platform/core/fft/distributed/nine_steps.hpp"
#include "platform/core/fft/distributed/windowed.hpp"
#include "platform/core/memory_size.hpp"
#include "threading/paying_threads.hpp"

using nuq::distributed::agree;

struct nuq_dft_spread_line {
  nuq::distributed::group processes;
  std::int64_t length;
  bool is_forward_only;
  // Stands behind `processes` so that it is destroyed first: `nine_steps` keeps a reference to the
  // group.
  std::unique_ptr<nuq::fft::spread_method> method;
};

namespace nuq::fft {
namespace {

// The threads of the drivers' teams, which have the runtime's default size.
class default_team {
 public:
  // Lasts only as long as the object, so the caller's own parallel regions keep their number of
  // threads.
  explicit default_team(int threads) : before_(omp_get_max_threads()) { omp_set_num_threads(threads); }
  ~default_team() { omp_set_num_threads(before_); }
  default_team(const default_team&) = delete;
  default_team& operator=(const default_team&) = delete;

 private:
  int before_;
};

// 5·n·log2(n) is the usual count of operations for a complex transform, about 51,000 for 1024
// elements. The + 1 keeps the logarithm above zero even for shares of one element or less.
int threads_for(double elements) {
  return paying_threads(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_FFT), 5 * elements * std::log2(elements + 1), 64 * elements);
}

// One process has nothing to send, and copies would take longer than the transform.
template <class R>
class alone final : public spread_method {
 public:
  explicit alone(std::int64_t length) : length_(length) {}
  std::int64_t make() { return line_.make<R>(length_, 1, 1, 1, 0); }
  std::int64_t compute(void* data, bool backward) override {
    return backward ? line_.transform<true>(&line_, data) : line_.transform<false>(&line_, data);
  }

 private:
  const std::int64_t length_;
  // `line_` needs a place for failures, but nobody reads it: `compute` returns the transform's
  // status directly.
  std::atomic<std::int64_t> status_{0};
  lines line_{status_};
};

// All make their parts together, and go on only if all could.
template <class Method, class... Arguments>
std::int64_t make(nuq_dft_spread_line& line, const Arguments&... arguments) {
  std::unique_ptr<Method> method(new (std::nothrow) Method(arguments...));
  // Two agreements are needed. `make` sends messages itself, so nobody may enter it until all have
  // an object; the second one then tells all whether any part failed.
  std::int64_t status = agree(line.processes, method ? 0 : NUQ_DFT_NO_MEMORY);
  if (status == 0) status = agree(line.processes, method->make());
  line.method = std::move(method);
  return status;
}

template <class R>
std::int64_t make_method(nuq_dft_spread_line& line) {
  if (line.processes.size() == 1) return make<alone<R>>(line, line.length);
  if (line.is_forward_only) {  // of doubles
    const window_shape shape = choose_windows(line.length, line.processes.size());
    // The choice rests on length and number of processes alone, so all choose alike. Above 32
    // processes even b = 4 exceeds the limit of 128 segments, and nine steps do the work; the line
    // stays forward only all the same.
    if (shape.b > 0) return make<windowed>(line, line.processes, shape);
  }
  return make<nine_steps<R>>(line, line.processes, choose_shape(line.length, line.processes.size()));
}

template <class R>
std::int64_t create(nuq_dft_spread_handle* handle, std::int64_t length, int method, std::int32_t communicator) {
  // After any failure the caller finds a null handle.
  if (handle) *handle = nullptr;
  distributed::group processes(communicator);
  if (!processes) return NUQ_DFT_NO_MESSAGE;
  const bool is_known = method == NUQ_DFT_NINE_STEPS || (method == NUQ_DFT_WINDOWS && sizeof(R) == sizeof(double));
  std::int64_t first[] = {length, method, sizeof(R)};
  // Everyone compares its arguments with those of process 0. One that differs fails here, and the
  // agreement below carries that to the others.
  processes.broadcast(first, 3);
  const bool is_same = first[0] == length && first[1] == method && first[2] == sizeof(R);
  std::int64_t status = handle && length > 0 && is_known && is_same ? 0 : NUQ_DFT_WRONG_SETTING;
  // Reckoned in double, where no length overflows. 2^30 elements of double precision over 4
  // processes make 2^28·16 bytes, or 4 GiB each.
  const double own_bytes = static_cast<double>(length) / processes.size() * static_cast<double>(2 * sizeof(R));
  if (status == 0 && own_bytes > memory_size()) status = NUQ_DFT_NO_MEMORY;
  std::unique_ptr<nuq_dft_spread_line> line;
  if (status == 0) {
    line.reset(new (std::nothrow) nuq_dft_spread_line{std::move(processes), length, method == NUQ_DFT_WINDOWS, nullptr});
    if (!line) status = NUQ_DFT_NO_MEMORY;
  }
  // If `new` found no memory, its initializer didn't run, so `processes` still has the group.
  // Otherwise the group has moved into the line.
  status = agree(line ? line->processes : processes, status);
  if (status == 0) status = make_method<R>(*line);
  // In any other case `line` frees everything at the end of this function.
  if (status == 0) *handle = line.release();
  return status;
}

std::int64_t compute(nuq_dft_spread_line* line, void* data, bool backward) {
  // These two checks send no messages, so all processes must ask for the same direction with a
  // valid handle. A missing array may concern just one of them and is agreed on.
  if (!line) return NUQ_DFT_NOT_COMMITTED;
  if (backward && line->is_forward_only) return NUQ_DFT_WRONG_SETTING;
  if (const std::int64_t status = agree(line->processes, data ? 0 : NUQ_DFT_NO_ARRAY)) return status;
  const default_team team(threads_for(static_cast<double>(line->length) / line->processes.size()));
  // The method reports only what went wrong in this process; the agreement gives all of them a
  // common answer.
  return agree(line->processes, line->method->compute(data, backward));
}

}  // namespace

}  // namespace nuq::fft

extern "C" {
std::int64_t DftCreateSpreadLine_s(nuq_dft_spread_handle* handle, std::int64_t length, int method, std::int32_t communicator) {
  return nuq::fft::create<float>(handle, length, method, communicator);
}
std::int64_t DftCreateSpreadLine_d(nuq_dft_spread_handle* handle, std::int64_t length, int method, std::int32_t communicator) {
  return nuq::fft::create<double>(handle, length, method, communicator);
}
std::int64_t DftComputeSpreadForward(nuq_dft_spread_handle handle, void* data) {
  return nuq::fft::compute(handle, data, false);
}
std::int64_t DftComputeSpreadBackward(nuq_dft_spread_handle handle, void* data) {
  return nuq::fft::compute(handle, data, true);
}
std::int64_t DftFreeSpreadLine(nuq_dft_spread_handle* handle) {
  if (!handle) return NUQ_DFT_WRONG_SETTING;
  // A handle that is already null is fine: nothing is deleted, and the result is 0.
  delete *handle;
  *handle = nullptr;
  return 0;
}
}
