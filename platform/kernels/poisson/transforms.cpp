// Sine and cosine transforms of lines, through transforms of reals. Where the buffer has a group of lines, element i of all of
// them is one vector.
//
// Staggered lines are transformed in another order. Of the others, the odd frequencies are those of a staggered line of half
// the length, the even ones those of such a line as before, but of half the length: and so on, until a short line is left,
// which is transformed with its mirror image.

#include <cmath>

#include "blas/round_up.hpp"
#include "platform/kernels/fft/lines.hpp"
#include "platform/kernels/registry.hpp"
#include "poisson/kernels/stubs.hpp"
#include "poisson/trig_plan.hpp"
#include "threading/near_work.hpp"

namespace nuq::poisson {

using vectors::cvec;
using vectors::vec;

// The plan is for length reals. Quarter stays empty unless the line is staggered; then it has
// length / 2 + 1 factors, as many as the half spectrum has frequencies.
template <class R>
struct real_lines {
  index_t length = 0;
  std::unique_ptr<fft::line_plan<R>> plan;
  std::vector<std::complex<R>> quarter;  // for staggered lines of this length: exp(-pi i j / 2n)
};
// A cosine line of 64 intervals has halves of 32 and 16, and a rest of 32: the 16 intervals that
// remain, with their mirror image.
template <class R>
struct trig_plan {
  std::vector<real_lines<R>> halves;  // the staggered lines in others, the longest first
  real_lines<R> rest;                 // a staggered line, a period, or a line with its mirror image
  // The rest can be longer than the first half, because its mirror image counts: 48 intervals give
  // a half of 24 and a rest of 48.
  index_t longest() const { return halves.empty() ? rest.length : std::max(halves[0].length, rest.length); }
  // The transforms of one line run one after another and share this memory, so the largest need is
  // enough.
  index_t work_bytes() const {
    index_t bytes = rest.plan->work_bytes();
    for (const real_lines<R>& each : halves) bytes = std::max(bytes, each.plan->work_bytes());
    return bytes;
  }
};

namespace {

// The staggered ones are
//   forward:  F(k) = 2/n · sum of f(j) cos(pi j (k + ½) / n), with half of f(0)
//   backward: f(j) = sum of F(k) cos(pi j (k + ½) / n).
// V is R for one line.
template <class R, class V>
struct trig_steps {
  using element = cvec<R, V>;

  // Makes the half spectrum whose backward transform has the staggered frequencies in the order
  // that place_odd undoes. Element 0 enters once and the others twice, through their conjugates,
  // which is why the formula has half of f(0).
  NUQ_INLINE_IN_CLONES static void stagger(const V* line, index_t n, const std::complex<R>* quarter, element* frequencies) {
    frequencies[0] = {line[0], V{}};
    for (index_t j = 1; j <= n / 2; ++j) frequencies[j] = element{line[j], -line[n - j]} * std::conj(quarter[j]);
  }
  // One product gives two results, element j from the real part and element n - j from the
  // imaginary one. For j = 0 the second would lie behind the line's end, so it is left out.
  NUQ_INLINE_IN_CLONES static void unstagger(const element* frequencies, index_t n, const std::complex<R>* quarter, V* line) {
    for (index_t j = 0; j <= n / 2; ++j) {
      const element z = frequencies[j] * quarter[j];
      line[j] = z.re;
      if (j > 0) line[n - j] = -z.im;
    }
  }

  // A line of 2n intervals: what its odd frequencies are made of, and the line that has the even ones. The buffer of a line for
  // sines has anything at its ends.
  NUQ_INLINE_IN_CLONES static void halve(bool is_sine, const V* line, index_t n, const std::complex<R>* quarter, element* odd,
                                         V* even) {
    // In later rounds line and even are the same array. The middle is read first because its
    // place, even[n], is written at the end.
    const V middle = 2 * line[n];
    // For sines the ends aren't read, as they may hold anything. The middle is doubled since the
    // staggered transform counts its element 0 by half.
    odd[0] = {is_sine ? middle : line[0] - line[2 * n], V{}};
    if (!is_sine) even[0] = line[0] + line[2 * n];
    for (index_t j = 1; 2 * j <= n; ++j) {
      // All four elements are read before two of them are overwritten. Later rounds of the loop
      // touch only places further inside, so halving in place loses nothing.
      const V a = line[j], b = line[n - j], mirrored_a = line[2 * n - j], mirrored_b = line[n + j];
      const V sum_a = a + mirrored_a, sum_b = b + mirrored_b, difference_a = a - mirrored_a, difference_b = b - mirrored_b;
      // Odd cosine frequencies see the differences between a point and its mirror image, odd sine
      // frequencies the sums. For sines the line is also taken backwards from the middle, which
      // turns sines into cosines with alternating signs; place_odd puts the signs right.
      odd[j] = (is_sine ? element{sum_b, -sum_a} : element{difference_a, -difference_b}) * std::conj(quarter[j]);
      even[j] = is_sine ? difference_a : sum_a;
      even[n - j] = is_sine ? difference_b : sum_b;
    }
    even[n] = middle;
  }
  // Every `step`th place of the line from the first of them on.
  NUQ_INLINE_IN_CLONES static void place_odd(bool is_sine, const V* reals, index_t n, R scale, V* line, index_t step) {
    // Every second frequency of a sine line has the opposite sign after the turn into cosines, and
    // those are the ones that come from the end of reals.
    const R mirrored_scale = is_sine ? -scale : scale;
    for (index_t k = 0; 2 * k < n; ++k) line[2 * k * step] = reals[k] * scale;
    for (index_t k = 0; 2 * k + 1 < n; ++k) line[(2 * k + 1) * step] = reals[n - 1 - k] * mirrored_scale;
  }

  // Continues the line to a period of 2n reals, even for cosines and odd for sines. An odd period
  // has to be 0 at both ends, so the buffer's own values there are ignored.
  NUQ_INLINE_IN_CLONES static void mirror(bool is_sine, const V* line, index_t n, V* reals) {
    reals[0] = is_sine ? V{} : line[0];
    reals[n] = is_sine ? V{} : line[n];
    for (index_t j = 1; j < n; ++j) {
      reals[j] = line[j];
      reals[2 * n - j] = is_sine ? -line[j] : line[j];
    }
  }
  // An odd period has a purely imaginary spectrum with the sign reversed, an even one a real
  // spectrum. For sines the places 0 and n of the line aren't written.
  NUQ_INLINE_IN_CLONES static void place_even(bool is_sine, const element* frequencies, index_t n, R scale, V* line,
                                              index_t step) {
    if (is_sine)
      for (index_t k = 1; k < n; ++k) line[k * step] = frequencies[k].im * -scale;
    else
      for (index_t k = 0; k <= n; ++k) line[k * step] = frequencies[k].re * scale;
  }
};

}  // namespace

#define NUQ_TRIG_STEPS(R, V)                                                                                               \
  NUQ_PROCESSOR_CLONES void stagger(const V* line, index_t n, const std::complex<R>* quarter, cvec<R, V>* frequencies) {   \
    trig_steps<R, V>::stagger(line, n, quarter, frequencies);                                                              \
  }                                                                                                                        \
  NUQ_PROCESSOR_CLONES void unstagger(const cvec<R, V>* frequencies, index_t n, const std::complex<R>* quarter, V* line) { \
    trig_steps<R, V>::unstagger(frequencies, n, quarter, line);                                                            \
  }                                                                                                                        \
  NUQ_PROCESSOR_CLONES void halve(bool is_sine, const V* line, index_t n, const std::complex<R>* quarter, cvec<R, V>* odd, \
                                  V* even) {                                                                               \
    trig_steps<R, V>::halve(is_sine, line, n, quarter, odd, even);                                                         \
  }                                                                                                                        \
  NUQ_PROCESSOR_CLONES void place_odd(bool is_sine, const V* reals, index_t n, R scale, V* line, index_t step) {           \
    trig_steps<R, V>::place_odd(is_sine, reals, n, scale, line, step);                                                     \
  }                                                                                                                        \
  NUQ_PROCESSOR_CLONES void mirror(bool is_sine, const V* line, index_t n, V* reals) {                                     \
    trig_steps<R, V>::mirror(is_sine, line, n, reals);                                                                     \
  }                                                                                                                        \
  NUQ_PROCESSOR_CLONES void place_even(bool is_sine, const cvec<R, V>* frequencies, index_t n, R scale, V* line,           \
                                       index_t step) {                                                                     \
    trig_steps<R, V>::place_even(is_sine, frequencies, n, scale, line, step);                                              \
  }
// V = R serves single lines, and vec<R> groups of them.
NUQ_TRIG_STEPS(float, float)
NUQ_TRIG_STEPS(double, double)
NUQ_TRIG_STEPS(float, vec<float>)
NUQ_TRIG_STEPS(double, vec<double>)

namespace {

// The arrays that lines go through, and their transforms of reals.
template <class R, class V>
class trig_lines {
 public:
  // A half spectrum of n reals takes up to n + 2 of them, hence the 2. There is room for three
  // arrays of this size and the plans' own memory: with 32 as the longest length and one line of
  // doubles, 272 bytes are rounded up to 320 for each array.
  explicit trig_lines(const trig_plan<R>& plan)
      : plan_(plan),
        reals_bytes_(round_up((plan.longest() + 2) * static_cast<index_t>(sizeof(V)), 64)),
        work_(3 * reals_bytes_ + plan.work_bytes()) {}
  // To be asked before transform, which uses the memory without a check.
  bool has_memory() const { return work_.get() != nullptr; }

  void transform(trig_kind kind, V* line, index_t n, bool backward) const {
    const real_lines<R>& rest = plan_.rest;
    // Both the mirrored line and the staggered backward transform count points twice, so 1/n makes
    // the factor 2/n of the forward formula, and 0.5 makes 1. For sines and cosines this is the
    // only difference between the directions.
    const R scale = backward ? R(0.5) : 1 / static_cast<R>(n);
    if (kind == trig_kind::staggered && backward) {
      place_reals(line, n);
      to_frequencies(rest);
      unstagger(frequencies(), n, rest.quarter.data(), line);
    } else if (kind == trig_kind::staggered) {
      stagger(line, n, rest.quarter.data(), frequencies());
      to_reals(rest);
      place_odd(false, reals(), n, scale, line, 1);
    } else {
      transform_halves(kind == trig_kind::sine, line, n, scale);
    }
  }

 private:
  // With 64 intervals, the first round writes frequencies 1, 3, 5 and so on, the second 2, 6, 10,
  // and the mirrored rest 0, 4, 8 up to 64; sines leave out 0 and 64. The scale is that of the
  // whole line in all rounds, as halving only adds or subtracts points. Without halves, the line
  // itself is mirrored.
  void transform_halves(bool is_sine, V* line, index_t n, R scale) const {
    const V* all = line;
    index_t step = 1;
    for (const real_lines<R>& half : plan_.halves) {
      n /= 2;
      halve(is_sine, all, n, half.quarter.data(), frequencies(), even());
      to_reals(half);
      place_odd(is_sine, reals(), n, scale, line + step, 2 * step);
      // The line now holds results, so the next round must read the points from even.
      all = even();
      step *= 2;
    }
    mirror(is_sine, all, n, reals());
    to_frequencies(plan_.rest);
    place_even(is_sine, frequencies(), n, scale, line, step);
  }
  // Even places go in from the front and odd ones from the back: 8 elements come in the order 0,
  // 2, 4, 6, 7, 5, 3, 1.
  void place_reals(const V* line, index_t n) const {
    for (index_t k = 0; 2 * k < n; ++k) reals()[k] = line[2 * k];
    for (index_t k = 0; 2 * k + 1 < n; ++k) reals()[n - 1 - k] = line[2 * k + 1];
  }

  void to_frequencies(const real_lines<R>& own) const {
    fft::real_forward(*own.plan, own.length, reals_place(), spectrum(own.length), lines, R(1), own_work());
  }
  void to_reals(const real_lines<R>& own) const {
    fft::real_backward(*own.plan, own.length, spectrum(own.length), reals_place(), lines, R(1), own_work());
  }
  // Element i of line l is at place i * lines + l, so neighbours in a line are lines places apart
  // and the lines themselves 1.
  fft::real_place<R> reals_place() const { return {reinterpret_cast<R*>(reals()), lines, apart}; }
  // Each frequency is a vector of real parts followed by one of imaginary parts. The first two
  // addresses are the real parts of frequencies 0 and length / 2; the rest begins with frequency
  // 1.
  fft::half_spectrum<R> spectrum(index_t length) const {
    R* const first = reinterpret_cast<R*>(frequencies());
    return {first, first + length / 2 * 2 * lines, lines, {first + 2 * lines, 2 * lines, lines, apart}};
  }

  V* reals() const { return reinterpret_cast<V*>(work_.get()); }
  V* even() const { return reinterpret_cast<V*>(work_.get() + reals_bytes_); }
  cvec<R, V>* frequencies() const { return reinterpret_cast<cvec<R, V>*>(work_.get() + 2 * reals_bytes_); }
  void* own_work() const { return work_.get() + 3 * reals_bytes_; }

  // For a group, as many lines as a vector has elements.
  static constexpr index_t lines = sizeof(V) / sizeof(R), apart = lines == 1 ? 0 : 1;
  const trig_plan<R>& plan_;
  // Has to be declared before work_, whose size is computed from it.
  const index_t reals_bytes_;
  const near_work<char> work_;
};

// Without memory it returns -1 before the line is touched.
template <class V, class R>
index_t transform_lines(V* line, const trig_plan<R>& plan, const trig_section& section, bool backward) {
  const trig_lines<R, V> lines(plan);
  if (!lines.has_memory()) return -1;
  lines.transform(section.kind, line, section.length, backward);
  return 0;
}

// The frequencies take the places of the points.
template <class R>
index_t transform_periods(R* grid, const trig_plan<R>& p, const period_section& s, bool backward) {
  const near_work<char> work(p.work_bytes());
  if (!work.get()) return -1;
  const fft::real_place<R> points{grid, s.step, s.distance};
  // The real part of the middle frequency takes the second place, where frequency 0 would have its
  // imaginary part, which is 0. So 8 points become 8 reals: frequency 0, frequency 4, then pairs
  // for 1, 2 and 3.
  const fft::half_spectrum<R> spectrum{grid, grid + s.step, 0, {grid + 2 * s.step, 2 * s.step, s.step, s.distance}};
  // Only the forward transform divides by the length, so that one after the other gives the points
  // back.
  if (backward)
    fft::real_backward(*p.rest.plan, s.length, spectrum, points, s.lines, R(1), work.get());
  else
    fft::real_forward(*p.rest.plan, s.length, points, spectrum, s.lines, 1 / static_cast<R>(s.length), work.get());
  return 0;
}

// The kind is read through trig_section even for periods, so both kinds of section need it in the
// same place. Status is written only on failure.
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

// The angles are computed in double and rounded once to R. For 8 elements there are 5 factors, the
// last with the angle -pi/4. A missing plan is thrown as bad_alloc, for commit to catch.
template <class R>
real_lines<R> plan_lines(index_t length, bool are_staggered) {
  real_lines<R> lines{length, fft::make_real_plan<R>(length), {}};
  if (!lines.plan) throw std::bad_alloc();
  for (index_t j = 0; are_staggered && j <= length / 2; ++j) {
    const double angle = -M_PI * static_cast<double>(j) / static_cast<double>(2 * length);
    lines.quarter.emplace_back(static_cast<R>(std::cos(angle)), static_cast<R>(std::sin(angle)));
  }
  return lines;
}

// The handle is set only when the plan is complete. If memory runs out before that, the unique_ptr
// frees what has been made, and the handle keeps its old value.
template <class R>
index_t commit(R*, void* const* handle, const index_t* integers, const R*, index_t* status) try {
  const auto& section = *reinterpret_cast<const trig_section*>(integers);
  auto plan = std::make_unique<trig_plan<R>>();
  index_t length = section.length;
  if (section.kind == trig_kind::sine || section.kind == trig_kind::cosine) {
    constexpr index_t shortest = 32;  // to halve
    // Halving ends at an odd length or below 32: 96 leaves halves of 48 and 24, and 24 intervals
    // for the rest.
    for (; length >= shortest && length % 2 == 0; length /= 2) plan->halves.push_back(plan_lines<R>(length / 2, true));
    // Room for the mirror image, which makes a period of twice the remaining intervals.
    length *= 2;
  }
  plan->rest = plan_lines<R>(length, section.kind == trig_kind::staggered);
  *const_cast<void**>(handle) = plan.release();
  return 0;
} catch (const std::bad_alloc&) {
  return *status = -1;
}

// Takes the handle's address and sets the handle to null. A second release then deletes null,
// which does nothing.
template <class R>
index_t release(void* handle, void*, void*) {
  void** const plan = static_cast<void**>(handle);
  delete static_cast<trig_plan<R>*>(*plan);
  *plan = nullptr;
  return 0;
}

// The direction is a template argument because the two kernels differ in nothing else.
#define NUQ_TRIG(p, R)                                                         \
  NUQ_KERNEL(nuq_pdett_##p##_forward_trig_transform, transform<R, false>),     \
      NUQ_KERNEL(nuq_pdett_##p##_backward_trig_transform, transform<R, true>), \
      NUQ_KERNEL(nuq_pdett_##p##_commit_trig_transform, commit<R>)

// A handle doesn't say which precision its plan has, so each release must get only plans from the
// commit of its own type.
const kernel_rows rows = {
    NUQ_TRIG(s, float),
    NUQ_TRIG(d, double),
    NUQ_KERNEL(nuq_pdett__free_trig_transform, release<float>),
    NUQ_KERNEL(nuq_pdett_free_trig_transform, release<double>),
};

}  // namespace
}  // namespace nuq::poisson
