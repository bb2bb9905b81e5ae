// Sine and cosine transforms of a line, through transforms of reals: the line and its mirror image, or for the staggered ones
// the line itself in another order.

#include <cmath>

#include "platform/kernels/fft/lines.hpp"
#include "platform/kernels/registry.hpp"
#include "poisson/kernels/stubs.hpp"
#include "poisson/trig_plan.hpp"
#include "threading/work_array.hpp"

namespace nuq::poisson {
namespace {

template <class R>
struct trig_plan {
  index_t reals;  // length of the transform of reals
  std::unique_ptr<fft::line_plan<R>> plan;
  std::vector<std::complex<R>> quarter;  // staggered: exp(-pi i j / 2n)
};

// Room for the reals, their frequencies and the transform itself.
template <class R>
class trig_work {
 public:
  explicit trig_work(const trig_plan<R>& p) : p_(p), size_((p.reals + 2 + 15) / 16 * 16) {
    work_ = make_work<R>(2 * size_ + p.plan->work_bytes() / static_cast<index_t>(sizeof(R)), 64);
  }
  explicit operator bool() const { return work_ != nullptr; }
  R* reals() const { return work_.get(); }
  std::complex<R>* frequencies() const { return reinterpret_cast<std::complex<R>*>(work_.get() + size_); }

  void forward() const { fft::real_forward(*p_.plan, p_.reals, {reals(), 1, 0}, spectrum(), 1, R(1), rest()); }
  void backward() const { fft::real_backward(*p_.plan, p_.reals, spectrum(), {reals(), 1, 0}, 1, R(1), rest()); }

 private:
  fft::half_spectrum<R> spectrum() const {
    R* const at = work_.get() + size_;
    return {at, at + p_.reals / 2 * 2, 1, fft::complex_place<R>(at + 2, 1, 0)};
  }
  void* rest() const { return work_.get() + 2 * size_; }

  const trig_plan<R>& p_;
  const index_t size_;
  work_array<R> work_;
};

template <class R>
void sine(const trig_work<R>& w, index_t n, R* line, R scale) {
  R* const x = w.reals();
  x[0] = x[n] = 0;
  for (index_t j = 1; j < n; ++j) x[j] = line[j], x[2 * n - j] = -line[j];
  w.forward();
  for (index_t k = 1; k < n; ++k) line[k] = R(-0.5) * scale * w.frequencies()[k].imag();
}

template <class R>
void cosine(const trig_work<R>& w, index_t n, R* line, R scale) {
  R* const x = w.reals();
  x[0] = line[0];
  x[n] = line[n];
  for (index_t j = 1; j < n; ++j) x[j] = x[2 * n - j] = line[j];
  w.forward();
  for (index_t k = 0; k <= n; ++k) line[k] = R(0.5) * scale * w.frequencies()[k].real();
}

// F(k) = 2/n · sum of f(j) cos(pi j (k + ½) / n), with half of f(0).
template <class R>
void staggered_forward(const trig_plan<R>& p, const trig_work<R>& w, index_t n, R* line) {
  std::complex<R>* const f = w.frequencies();
  f[0] = line[0];
  for (index_t j = 1; j <= n / 2; ++j) f[j] = std::conj(p.quarter[j]) * std::complex<R>(line[j], -line[n - j]);
  w.backward();
  const R* const x = w.reals();
  for (index_t k = 0; 2 * k < n; ++k) line[2 * k] = x[k] / static_cast<R>(n);
  for (index_t k = 0; 2 * k + 1 < n; ++k) line[2 * k + 1] = x[n - 1 - k] / static_cast<R>(n);
}

// f(j) = sum of F(k) cos(pi j (k + ½) / n)
template <class R>
void staggered_backward(const trig_plan<R>& p, const trig_work<R>& w, index_t n, R* line) {
  R* const x = w.reals();
  for (index_t k = 0; 2 * k < n; ++k) x[k] = line[2 * k];
  for (index_t k = 0; 2 * k + 1 < n; ++k) x[n - 1 - k] = line[2 * k + 1];
  w.forward();
  for (index_t j = 0; j <= n / 2; ++j) {
    const std::complex<R> z = p.quarter[j] * w.frequencies()[j];
    line[j] = z.real();
    if (j > 0) line[n - j] = -z.imag();
  }
}

template <class R, bool backward>
index_t transform(R* line, void* const* handle, const index_t* integers, const R*, index_t* status) {
  const auto& plan = *static_cast<const trig_plan<R>*>(*handle);
  const auto& section = *reinterpret_cast<const trig_section*>(integers);
  const trig_work<R> work(plan);
  if (!work) return *status = -1;
  const index_t n = section.length;
  const R scale = backward ? R(1) : 2 / static_cast<R>(n);
  switch (section.kind) {
    case trig_kind::sine: sine(work, n, line, scale); break;
    case trig_kind::cosine: cosine(work, n, line, scale); break;
    case trig_kind::staggered:
      backward ? staggered_backward(plan, work, n, line) : staggered_forward(plan, work, n, line);
      break;
  }
  return 0;
}

template <class R>
index_t commit(R*, void* const* handle, const index_t* integers, const R*, index_t* status) try {
  const auto& section = *reinterpret_cast<const trig_section*>(integers);
  const bool is_staggered = section.kind == trig_kind::staggered;
  auto plan = std::make_unique<trig_plan<R>>();
  plan->reals = is_staggered ? section.length : 2 * section.length;
  plan->plan = fft::make_plan<R>(plan->reals % 2 == 0 ? plan->reals / 2 : plan->reals, true);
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
