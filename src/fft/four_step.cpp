// One long complex line on several threads, as a matrix of k rows and m columns, element j1 + k·j2 in row j1. The rows are
// transformed over j2 and multiplied by factors, then the results of each frequency k2 over j1: frequency k1 of these goes to
// k2 + m·k1. Our kernels do both steps with groups of neighbours in vectors, and keep the matrix between them in squares;
// others may have a plan for one of the ways in which rows follow each other.

#include <atomic>

#include "fft/exports.hpp"
#include "fft/four_step.hpp"
#include "fft/kernels/stubs.hpp"
#include "fft/pass.hpp"
#include "platform/core/services.h"
#include "small_domains/kernels/transposition.hpp"
#include "threading/barrier.hpp"

namespace nuq {
namespace {

template <class R>
struct stubs {
  static constexpr auto* columns = nuq_dft_xz_4step_1_2;
  static constexpr auto* scatter = nuq_dft_scatter_z_z;
  static constexpr auto* scale = nuq_dft_dft_zdscal;
  static constexpr auto* rows = nuq_dft_xz_4step_3;
  static constexpr auto* transpose = nuq_trans_nuq_zimatcopy;
  static constexpr auto* transpose_out = nuq_trans_nuq_zomatcopy;
  static constexpr auto* columns_to_squares = nuq_dft_xz_line_columns;
  static constexpr auto* squares_to_rows = nuq_dft_xz_line_rows;
};
template <>
struct stubs<float> {
  static constexpr auto* columns = nuq_dft_xc_4step_1_2;
  static constexpr auto* scatter = nuq_dft_scatter_c_c;
  static constexpr auto* scale = nuq_dft_dft_csscal;
  static constexpr auto* rows = nuq_dft_xc_4step_3;
  static constexpr auto* transpose = nuq_trans_nuq_cimatcopy;
  static constexpr auto* transpose_out = nuq_trans_nuq_comatcopy;
  static constexpr auto* columns_to_squares = nuq_dft_xc_line_columns;
  static constexpr auto* squares_to_rows = nuq_dft_xc_line_rows;
};

// The plan's work matrix serves one call at a time; others make their own.
class work_matrix {
 public:
  work_matrix(dft_1d_via_2d_data* plan, index_t bytes)
      : plan_(plan), is_plans_(std::atomic_ref(plan->is_busy).exchange(1, std::memory_order_acquire) == 0) {
    if (!is_plans_) own_ = make_work<char>(bytes);
  }
  ~work_matrix() {
    if (is_plans_) std::atomic_ref(plan_->is_busy).store(0, std::memory_order_release);
  }
  work_matrix(const work_matrix&) = delete;
  work_matrix& operator=(const work_matrix&) = delete;
  void* get() const { return is_plans_ ? plan_->matrix : own_.get(); }
  bool is_plans() const { return is_plans_; }

 private:
  dft_1d_via_2d_data* const plan_;
  const bool is_plans_;
  work_array<char> own_;
};

template <class R>
class four_steps {
  using T = std::complex<R>;
  static constexpr index_t block = 128 / sizeof(T);  // neighbouring rows or columns go to one thread in such groups

 public:
  // In mode 0 `work` is a matrix of its own, otherwise one of the caller's arrays.
  four_steps(dfti_descriptor* descriptor, bool backward, T* input, T* output, T* work)
      : descriptor_(descriptor),
        plan_(descriptor->four_step),
        backward_(backward),
        input_(input),
        output_(output),
        work_(work) {}

  int run() {
    nuq_barrier halves;
    std::atomic<int> status{0};
    run_team(fft_threads(descriptor_), [&](int thread, int size) {
      const auto note = [&](int own) {
        if (own != 0) status.store(own, std::memory_order_relaxed);
      };
      note(columns(run_of_items(plan_->k, block, size, thread)));
      nuq_barrier_wait(&halves, thread, size);  // also after a failure
      if (status.load(std::memory_order_relaxed) == 0) note(rows(run_of_items(plan_->m, block, size, thread)));
    });
    return status.load(std::memory_order_relaxed);
  }

 private:
  int columns(range own) {
    if (own.length <= 0) return 0;
    const work_array<char> area = make_work<char>(plan_->column->work_size);
    if (!area) return no_memory;
    const bool are_together = input_ == work_ && plan_->mode != 0;  // the caller's data, transposed
    T* const source = input_ + (are_together ? plan_->m * own.start : own.start);
    T* const destination = are_together ? nullptr : work_ + (plan_->mode == 0 ? own.start : plan_->m * own.start);
    return stubs<R>::columns(plan_->column, plan_->m, plan_->k, source, destination, compute(plan_->column), own.length,
                             area.get(), plan_, own.start, backward_ ? -1 : 1, 0);
  }

  int rows(range own) {
    if (own.length <= 0) return 0;
    const work_array<char> area = make_work<char>(plan_->row->work_size);
    if (!area) return no_memory;
    const R scale = descriptor_->scale<R>(backward_);
    if (plan_->mode != 0) {
      return stubs<R>::rows(output_ + own.start, plan_->m, plan_->k, plan_->pitch, compute(plan_->row), own.length, plan_->row,
                            area.get(), scale);
    }
    int status = 0;
    for (index_t first = own.start; first < own.end(); first += block) {
      const index_t count = std::min(block, own.end() - first);
      T* const group = work_ + first * plan_->pitch;
      for (index_t i = 0; i < count; ++i) {
        T* const row = group + i * plan_->pitch;
        status |= compute(plan_->row)(row, row, plan_->row, area.get());
        const index_t one = 1;
        if (scale != 1) stubs<R>::scale(&plan_->k, &scale, row, &one);
      }
      stubs<R>::scatter(plan_->k, count, group, plan_->pitch, output_ + first, plan_->m, 1);
    }
    return status;
  }

  dft_compute_fn* compute(dfti_descriptor* side) const { return side->complex_functions.of<R>(backward_); }

  dfti_descriptor* const descriptor_;
  dft_1d_via_2d_data* const plan_;
  const bool backward_;
  T *const input_, *const output_, *const work_;
};

}  // namespace

template <class R>
int transform_in_squares(dfti_descriptor* descriptor, bool backward, R scale, void* input, void* output) {
  dft_1d_via_2d_data* const plan = descriptor->four_step;
  dft_squares& squares = plan->squares;
  const work_matrix matrix(plan, squares.matrix_size);
  if (!matrix.get()) return no_memory;
  // To write what other cores have read takes each of 8 threads 15 µs for a line of 65,536 points, to write what it has read
  // itself 4. So columns go where the thread read its rows the last time: the matrix turns with every call.
  const bool is_turned = matrix.is_plans() && (squares.is_turned ^= 1);
  nuq_barrier halves;
  std::atomic<int> status{0};
  run_team(fft_threads(descriptor), [&](int thread, int size) {
    const work_array<char> area = make_work<char>(squares.work_size);
    if (area) {
      const range own = run_of_items(squares.column_sets, 1, size, thread);
      stubs<R>::columns_to_squares(plan, input, matrix.get(), own.start, own.length, backward, is_turned, area.get());
    } else {
      status.store(no_memory, std::memory_order_relaxed);
    }
    nuq_barrier_wait(&halves, thread, size);  // also after a failure
    if (status.load(std::memory_order_relaxed) != 0) return;
    const range own = run_of_items(squares.rows, 1, size, thread);
    stubs<R>::squares_to_rows(plan, matrix.get(), output, own.start, own.length, backward, is_turned, area.get(), scale);
  });
  return status.load(std::memory_order_relaxed);
}
template int transform_in_squares(dfti_descriptor*, bool, float, void*, void*);
template int transform_in_squares(dfti_descriptor*, bool, double, void*, void*);

namespace {

template <class R, bool backward>
int transform(void* input, void* output, dfti_descriptor* descriptor) {
  using T = std::complex<R>;
  dft_1d_via_2d_data* const plan = descriptor->four_step;
  const index_t m = plan->m, k = plan->k;
  T *const in = static_cast<T*>(input), *const out = descriptor->placement == dft::in_place ? in : static_cast<T*>(output);
  if (plan->squares.rows > 0) return transform_in_squares<R>(descriptor, backward, descriptor->scale<R>(backward), in, out);
  if (plan->mode == 0) {
    const work_matrix matrix(plan, m * plan->pitch * sizeof(T));
    if (!matrix.get()) return no_memory;
    return four_steps<R>(descriptor, backward, in, out, static_cast<T*>(matrix.get())).run();
  }
  if (in == out) {
    stubs<R>::transpose('C', 'T', k, m, T(1), in, k, m, 1, 1);
  } else if (plan->mode == 1) {
    return four_steps<R>(descriptor, backward, in, out, out).run();
  } else {
    stubs<R>::transpose_out('C', 'T', k, m, T(1), in, k, out, m, 1, 1);
  }
  return four_steps<R>(descriptor, backward, out, out, out).run();
}

}  // namespace
}  // namespace nuq

extern "C" {
int nuq_dft_c1d_via_2d_f(void* in, void* out, nuq::dfti_descriptor* d) { return nuq::transform<float, false>(in, out, d); }
int nuq_dft_c1d_via_2d_b(void* in, void* out, nuq::dfti_descriptor* d) { return nuq::transform<float, true>(in, out, d); }
int nuq_dft_z1d_via_2d_f(void* in, void* out, nuq::dfti_descriptor* d) { return nuq::transform<double, false>(in, out, d); }
int nuq_dft_z1d_via_2d_b(void* in, void* out, nuq::dfti_descriptor* d) { return nuq::transform<double, true>(in, out, d); }
}
