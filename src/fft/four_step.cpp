// One long complex line on several threads, as a matrix of m rows and k columns, element j1 + k·j2 in column j1. The columns
// are transformed over j2 and multiplied by factors, then the results of each frequency k2, a row, over j1: frequency k1 of
// these goes to k2 + m·k1.

#include <atomic>

#include "fft/exports.hpp"
#include "fft/kernels/stubs.hpp"
#include "fft/pass.hpp"
#include "threading/barrier.hpp"

namespace nuq {
namespace {

template <class R>
struct stubs {
  static constexpr auto* columns = nuq_dft_xz_line_columns;
  static constexpr auto* rows = nuq_dft_xz_line_rows;
};
template <>
struct stubs<float> {
  static constexpr auto* columns = nuq_dft_xc_line_columns;
  static constexpr auto* rows = nuq_dft_xc_line_rows;
};

// The plan's matrix serves one call at a time; others make their own.
class work_matrix {
 public:
  explicit work_matrix(dft_1d_via_2d_data* plan)
      : plan_(plan), is_plans_(std::atomic_ref(plan->is_busy).exchange(1, std::memory_order_acquire) == 0) {
    if (is_plans_)
      plan->is_turned ^= 1;
    else
      own_ = make_work<char>(plan->matrix_size);
  }
  ~work_matrix() {
    if (is_plans_) std::atomic_ref(plan_->is_busy).store(0, std::memory_order_release);
  }
  work_matrix(const work_matrix&) = delete;
  work_matrix& operator=(const work_matrix&) = delete;
  void* get() const { return is_plans_ ? plan_->matrix : own_.get(); }
  // To write what other cores have read takes each of 8 threads 15 µs for a line of 65,536 points, to write what it has read
  // itself 4. So columns go where the thread read its rows the last time: the matrix turns with every call.
  bool is_turned() const { return is_plans_ && plan_->is_turned; }

 private:
  dft_1d_via_2d_data* const plan_;
  const bool is_plans_;
  work_array<char> own_;
};

template <class R, bool backward>
int transform(void* input, void* output, dfti_descriptor* descriptor) {
  dft_1d_via_2d_data* const plan = descriptor->four_step;
  if (descriptor->placement == dft::in_place) output = input;
  const work_matrix matrix(plan);
  if (!matrix.get()) return no_memory;
  nuq_barrier halves;
  std::atomic<int> status{0};
  run_team(fft_threads(descriptor), [&](int thread, int size) {
    const work_array<char> area = make_work<char>(plan->work_size);
    if (area) {
      const range own = run_of_items(plan->column_sets, 1, size, thread);
      stubs<R>::columns(plan, input, matrix.get(), own.start, own.length, backward, matrix.is_turned(), area.get());
    } else {
      status.store(no_memory, std::memory_order_relaxed);
    }
    nuq_barrier_wait(&halves, thread, size);  // also after a failure
    if (status.load(std::memory_order_relaxed) != 0) return;
    const range own = run_of_items(plan->rows, 1, size, thread);
    stubs<R>::rows(plan, matrix.get(), output, own.start, own.length, backward, matrix.is_turned(), area.get(),
                   descriptor->scale<R>(backward));
  });
  return status.load(std::memory_order_relaxed);
}

}  // namespace
}  // namespace nuq

extern "C" {
int nuq_dft_c1d_via_2d_f(void* in, void* out, nuq::dfti_descriptor* d) { return nuq::transform<float, false>(in, out, d); }
int nuq_dft_c1d_via_2d_b(void* in, void* out, nuq::dfti_descriptor* d) { return nuq::transform<float, true>(in, out, d); }
int nuq_dft_z1d_via_2d_f(void* in, void* out, nuq::dfti_descriptor* d) { return nuq::transform<double, false>(in, out, d); }
int nuq_dft_z1d_via_2d_b(void* in, void* out, nuq::dfti_descriptor* d) { return nuq::transform<double, true>(in, out, d); }
}
