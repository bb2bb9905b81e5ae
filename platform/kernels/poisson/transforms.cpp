// Sine and cosine transforms of lines, through transforms of reals: a line and its mirror image, or for the staggered ones the
// line itself in another order. Where the buffer has a group of lines, element i of all of them is one vector.

#include <cmath>

#include "blas/round_up.hpp"
#include "platform/kernels/fft/lines.hpp"
#include "platform/kernels/registry.hpp"
#include "poisson/kernels/stubs.hpp"
#include "poisson/trig_plan.hpp"
#include "threading/work_array.hpp"

namespace nuq::poisson {

using fft::cvec;
using fft::vec;

template <class R>
struct trig_plan {
  index_t reals;  // length of the transform of reals
  std::unique_ptr<fft::line_plan<R>> plan;
  std::vector<std::complex<R>> quarter;  // staggered: exp(-pi i j / 2n)
};

// V is R for one line.
template <class R, class V>
struct trig_arrays {
  V *line, *reals;
  cvec<R, V>* frequencies;
};

namespace {

// The staggered ones are
//   forward:  F(k) = 2/n · sum of f(j) cos(pi j (k + ½) / n), with half of f(0)
//   backward: f(j) = sum of F(k) cos(pi j (k + ½) / n).
template <class R, class V>
NUQ_INLINE_IN_CLONES void before_transform(const trig_section& section, bool backward, const std::complex<R>* quarter,
                                           const trig_arrays<R, V>& a) {
  const index_t n = section.length;
  const V* const line = a.line;
  V* const x = a.reals;
  if (section.kind == trig_kind::sine) {
    x[0] = x[n] = V{};
    for (index_t j = 1; j < n; ++j) x[j] = line[j], x[2 * n - j] = -line[j];
  } else if (section.kind == trig_kind::cosine) {
    x[0] = line[0];
    x[n] = line[n];
    for (index_t j = 1; j < n; ++j) x[j] = x[2 * n - j] = line[j];
  } else if (backward) {
    for (index_t k = 0; 2 * k < n; ++k) x[k] = line[2 * k];
    for (index_t k = 0; 2 * k + 1 < n; ++k) x[n - 1 - k] = line[2 * k + 1];
  } else {
    a.frequencies[0] = {line[0], V{}};
    for (index_t j = 1; j <= n / 2; ++j) {
      const std::complex<R> factor(quarter[j].real(), -quarter[j].imag());
      a.frequencies[j] = cvec<R, V>{line[j], -line[n - j]} * factor;
    }
  }
}

template <class R, class V>
NUQ_INLINE_IN_CLONES void after_transform(const trig_section& section, bool backward, const std::complex<R>* quarter,
                                          const trig_arrays<R, V>& a) {
  const index_t n = section.length;
  const R half_scale = backward ? R(0.5) : 1 / static_cast<R>(n);
  V* const line = a.line;
  if (section.kind == trig_kind::sine) {
    for (index_t k = 1; k < n; ++k) line[k] = a.frequencies[k].im * -half_scale;
  } else if (section.kind == trig_kind::cosine) {
    for (index_t k = 0; k <= n; ++k) line[k] = a.frequencies[k].re * half_scale;
  } else if (backward) {
    for (index_t j = 0; j <= n / 2; ++j) {
      const cvec<R, V> z = a.frequencies[j] * quarter[j];
      line[j] = z.re;
      if (j > 0) line[n - j] = -z.im;
    }
  } else {
    for (index_t k = 0; 2 * k < n; ++k) line[2 * k] = a.reals[k] * half_scale;
    for (index_t k = 0; 2 * k + 1 < n; ++k) line[2 * k + 1] = a.reals[n - 1 - k] * half_scale;
  }
}

}  // namespace

#define NUQ_TRIG_STEPS(R, V)                                                                                    \
  NUQ_PROCESSOR_CLONES void prepare(const trig_section& section, bool backward, const std::complex<R>* quarter, \
                                    const trig_arrays<R, V>& arrays) {                                          \
    before_transform(section, backward, quarter, arrays);                                                       \
  }                                                                                                             \
  NUQ_PROCESSOR_CLONES void finish(const trig_section& section, bool backward, const std::complex<R>* quarter,  \
                                   const trig_arrays<R, V>& arrays) {                                           \
    after_transform(section, backward, quarter, arrays);                                                        \
  }
NUQ_TRIG_STEPS(float, float)
NUQ_TRIG_STEPS(double, double)
NUQ_TRIG_STEPS(float, vec<float>)
NUQ_TRIG_STEPS(double, vec<double>)

namespace {

// An allocation takes as long as a short transform.
class work_area {
 public:
  explicit work_area(index_t bytes) {
    if (bytes > static_cast<index_t>(sizeof near_)) far_ = make_work<char>(bytes, 64);
    at_ = bytes > static_cast<index_t>(sizeof near_) ? far_.get() : near_;
  }
  char* get() const { return at_; }

 private:
  alignas(64) char near_[32768];
  work_array<char> far_;
  char* at_;
};

template <class R, class V>
index_t transform_lines(V* line, const trig_plan<R>& p, const trig_section& section, bool backward) {
  constexpr index_t lines = sizeof(V) / sizeof(R), apart = lines == 1 ? 0 : 1;
  const index_t reals = round_up((p.reals + 1) * static_cast<index_t>(sizeof(V)), 64);
  const index_t frequencies = round_up((p.reals / 2 + 1) * static_cast<index_t>(sizeof(cvec<R, V>)), 64);
  const work_area work(reals + frequencies + p.plan->work_bytes());
  if (!work.get()) return -1;
  const trig_arrays<R, V> a{line, reinterpret_cast<V*>(work.get()), reinterpret_cast<cvec<R, V>*>(work.get() + reals)};
  void* const rest = work.get() + reals + frequencies;

  R* const first = reinterpret_cast<R*>(a.frequencies);
  const fft::half_spectrum<R> spectrum{
      first, first + p.reals / 2 * 2 * lines, lines, {first + 2 * lines, 2 * lines, lines, apart}};
  const fft::real_place<R> data{reinterpret_cast<R*>(a.reals), lines, apart};
  prepare(section, backward, p.quarter.data(), a);
  if (section.kind == trig_kind::staggered && !backward)
    fft::real_backward(*p.plan, p.reals, spectrum, data, lines, R(1), rest);
  else
    fft::real_forward(*p.plan, p.reals, data, spectrum, lines, R(1), rest);
  finish(section, backward, p.quarter.data(), a);
  return 0;
}

// The frequencies take the places of the points.
template <class R>
index_t transform_periods(R* grid, const trig_plan<R>& p, const period_section& s, bool backward) {
  const work_area work(p.plan->work_bytes());
  if (!work.get()) return -1;
  const fft::real_place<R> points{grid, s.step, s.distance};
  const fft::half_spectrum<R> spectrum{grid, grid + s.step, 0, {grid + 2 * s.step, 2 * s.step, s.step, s.distance}};
  if (backward)
    fft::real_backward(*p.plan, s.length, spectrum, points, s.lines, R(1), work.get());
  else
    fft::real_forward(*p.plan, s.length, points, spectrum, s.lines, 1 / static_cast<R>(s.length), work.get());
  return 0;
}

template <class R, bool backward>
index_t transform(R* line, void* const* handle, const index_t* integers, const R*, index_t* status) {
  const auto& plan = *static_cast<const trig_plan<R>*>(*handle);
  const auto& section = *reinterpret_cast<const trig_section*>(integers);
  const index_t failure = section.kind == trig_kind::periods
                              ? transform_periods(line, plan, *reinterpret_cast<const period_section*>(integers), backward)
                          : section.is_group ? transform_lines(reinterpret_cast<vec<R>*>(line), plan, section, backward)
                                             : transform_lines(line, plan, section, backward);
  if (failure != 0) *status = failure;
  return failure;
}

template <class R>
index_t commit(R*, void* const* handle, const index_t* integers, const R*, index_t* status) try {
  const auto& section = *reinterpret_cast<const trig_section*>(integers);
  const bool is_staggered = section.kind == trig_kind::staggered,
             is_mirrored = !is_staggered && section.kind != trig_kind::periods;
  auto plan = std::make_unique<trig_plan<R>>();
  plan->reals = is_mirrored ? 2 * section.length : section.length;
  plan->plan = fft::make_real_plan<R>(plan->reals);
  if (!plan->plan) return *status = -1;
  for (index_t j = 0; is_staggered && j <= section.length / 2; ++j) {
    const double angle = -M_PI * static_cast<double>(j) / static_cast<double>(2 * section.length);
    plan->quarter.emplace_back(static_cast<R>(std::cos(angle)), static_cast<R>(std::sin(angle)));
  }
  *const_cast<void**>(handle) = plan.release();
  return 0;
} catch (const std::bad_alloc&) {
  return *status = -1;
}

template <class R>
index_t release(void* handle, void*, void*) {
  void** const plan = static_cast<void**>(handle);
  delete static_cast<trig_plan<R>*>(*plan);
  *plan = nullptr;
  return 0;
}

#define NUQ_TRIG(p, R)                                                         \
  NUQ_KERNEL(nuq_pdett_##p##_forward_trig_transform, transform<R, false>),     \
      NUQ_KERNEL(nuq_pdett_##p##_backward_trig_transform, transform<R, true>), \
      NUQ_KERNEL(nuq_pdett_##p##_commit_trig_transform, commit<R>)

const kernel_rows rows = {
    NUQ_TRIG(s, float),
    NUQ_TRIG(d, double),
    NUQ_KERNEL(nuq_pdett__free_trig_transform, release<float>),
    NUQ_KERNEL(nuq_pdett_free_trig_transform, release<double>),
};

}  // namespace
}  // namespace nuq::poisson
