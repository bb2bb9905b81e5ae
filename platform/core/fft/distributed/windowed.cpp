#include "platform/core/fft/distributed/windowed.hpp"

#include <algorithm>
#include <cmath>
#include <memory>

#include "platform/core/fft/distributed/roots.hpp"
#include "platform/kernels/blas/processor_clones.hpp"

namespace nuq::fft {
namespace {

using std::uint64_t;
using complex = cfft_dsoi_state::complex;

int send(const void* buffer, int count, int type, int destination, int tag, void* communicator, void* request) {
  return nuq_core_start_send(buffer, count, type, destination, tag, reinterpret_cast<std::int64_t>(communicator),
                             static_cast<std::int64_t*>(request));
}
int receive(void* buffer, int count, int type, int source, int tag, void* communicator, void* request) {
  return nuq_core_start_receive(buffer, count, type, source, tag, reinterpret_cast<std::int64_t>(communicator),
                                static_cast<std::int64_t*>(request));
}
int wait(void* request, void*) { return nuq_core_finish_message(static_cast<std::int64_t*>(request)); }
int wait_for_all(int count, void* requests, void* status) {
  int error = 0;
  for (int i = 0; i < count; ++i) {
    const int own = wait(static_cast<std::int64_t*>(requests) + i, status);
    if (own != 0) error = own;
  }
  return error;
}

// A band filter of `width` around the middle of a segment, under a bell that makes it end after 2·half elements. Outputs from
// beyond the neighbouring copy of the band add less than 1e-13.
class window {
 public:
  explicit window(const cfft_dsoi_state& s)
      : half_(static_cast<double>(s.w * s.halo_rows) / 2),
        band_(2 * M_PI * width * static_cast<double>(s.u) / static_cast<double>(s.n)),
        bell_(0.99 * 2 * M_PI * half_ * static_cast<double>(s.u) * (s.ratio - 0.5 - width) / static_cast<double>(s.n)) {}
  double operator()(double t) const {
    const double inside = 1 - t / half_ * (t / half_);
    if (inside <= 0) return 0;
    const double z = band_ * t;
    return std::cyl_bessel_i(0, bell_ * std::sqrt(inside)) * (z == 0 ? 1 : std::sin(z) / z);
  }
  double half() const { return half_; }

 private:
  static constexpr double width = 0.375;
  double half_, band_, bell_;
};

// Of a sample's elements, g rows of w, those in some pairs of columns.
void coefficients(cfft_dsoi_state* s, uint64_t i, uint64_t first, uint64_t count) {
  const window weight(*s);
  const double shift = weight.half() + static_cast<double>(i * s->w) / s->ratio;
  const double turn = -M_PI * static_cast<double>(s->u) / static_cast<double>(s->n);
  for (uint64_t row = 0; row < s->g; ++row) {
    for (uint64_t j = row * s->w + 2 * first; j < row * s->w + 2 * (first + count); ++j) {
      const double t = static_cast<double>(j) - shift;
      s->coefficients[i * s->g * s->w + j] = weight(t) * std::polar(1.0, turn * t);
    }
  }
}

// Sums over rows of elements times coefficients, for four samples whose elements begin `step` apart. Real and imaginary parts
// of the coefficients have sums of their own, which meet at the end.
NUQ_PROCESSOR_CLONES void add_rows(const double* coefficients, const double* elements, uint64_t rows, uint64_t columns,
                                   uint64_t step, double* result) {
  constexpr int block = 8;  // reals
  typedef double vector __attribute__((vector_size(block * sizeof(double)), aligned(sizeof(double)), may_alias));
  for (uint64_t column = 0; column < 2 * columns; column += block) {
    vector by_real[4] = {}, by_imaginary[4] = {};
    for (uint64_t place = column; place < 2 * rows * columns; place += 2 * columns) {
      const vector factor = *reinterpret_cast<const vector*>(coefficients + place);
      const vector real = __builtin_shufflevector(factor, factor, 0, 0, 2, 2, 4, 4, 6, 6);
      const vector imaginary = __builtin_shufflevector(factor, factor, 1, 1, 3, 3, 5, 5, 7, 7);
      for (int item = 0; item < 4; ++item) {
        const vector element = *reinterpret_cast<const vector*>(elements + 2 * item * step + place);
        by_real[item] += real * element;
        by_imaginary[item] += imaginary * element;
      }
    }
    for (int item = 0; item < 4; ++item) {
      const vector turned = __builtin_shufflevector(by_imaginary[item], by_imaginary[item], 1, 0, 3, 2, 5, 4, 7, 6);
      const vector signs = {-1, 1, -1, 1, -1, 1, -1, 1};
      *reinterpret_cast<vector*>(result + 2 * item * columns + column) = by_real[item] + signs * turned;
    }
  }
}

// Samples of `count` items, of which the first has its elements at `rows` and is this process's item `number`. An item has m1
// samples of each segment.
void make_samples(cfft_dsoi_state* s, const complex* rows, uint64_t thread, uint64_t number, uint64_t count) {
  complex* const sums = s->work + thread * 4 * s->w;
  const uint64_t share = s->v / s->processes, step = s->m2 * s->w;
  for (uint64_t start = 0, items; start < count; start += items) {
    items = count - start >= 4 ? 4 : 1;  // one is made four times: there may be no more elements
    for (uint64_t i = 0; i < s->m1; ++i) {
      const auto* const factors = reinterpret_cast<const double*>(s->coefficients + i * s->g * s->w);
      add_rows(factors, reinterpret_cast<const double*>(rows + start * step), s->g, s->w, items == 4 ? step : 0,
               reinterpret_cast<double*>(sums));
      for (uint64_t item = 0; item < items; ++item) {
        complex* const sample = sums + item * s->w;
        if (DftComputeForward(s->across, sample) != 0) {
          static_cast<std::atomic<std::int64_t>*>(s->services->before_10[0])->store(NUQ_DFT_NO_MEMORY);
        }
        complex* to = s->sent + (number + start + item) * s->m1 + i;
        for (std::int64_t process = 0; process < s->processes; ++process) {
          for (uint64_t segment = 0; segment < s->b; ++segment) {
            const uint64_t group = segment / 4 * 4;
            to[(group * s->processes + 4 * process + segment - group) * share] = sample[process * s->b + segment];
          }
        }
      }
    }
  }
}

void groups_of_four(cfft_dsoi_state* s, void* data, uint64_t thread, uint64_t first, uint64_t count) {
  make_samples(s, static_cast<const complex*>(data) + 4 * first * s->m2 * s->w, thread, 4 * first, 4 * count);
}
void items(cfft_dsoi_state* s, void* data, uint64_t thread, uint64_t first, uint64_t count) {
  make_samples(s, static_cast<const complex*>(data) + first * s->m2 * s->w, thread, first, count);
}
// The samples that need the next process's rows.
void items_at_the_end(cfft_dsoi_state* s, void*, uint64_t thread, uint64_t first, uint64_t count) {
  const uint64_t before = (s->u / s->processes - s->g) / s->m2;
  make_samples(s, s->halo + first * s->m2 * s->w, thread, before + first, count);
}

template <std::size_t alignment>
void finish(cfft_dsoi_state* s, void* data, uint64_t segment, uint64_t first, uint64_t count) {
  complex* const outputs = std::assume_aligned<alignment>(static_cast<complex*>(data) + segment * s->u + 2 * first);
  const complex *const samples = s->received + segment * s->v + 2 * first, *const factors = s->table + 2 * first;
  for (uint64_t k = 0; k < 2 * count; ++k) outputs[k] = times(samples[k], factors[k]);
}

void after_segment(cfft_dsoi_state*, void*, uint64_t) {}  // its outputs stand in their order

}  // namespace

// Short transforms across the segments take longest, and the coefficients must stay in the second-level cache.
window_shape choose_windows(std::uint64_t length, std::uint64_t processes) {
  window_shape shape{length, 0};
  for (std::uint64_t b = 4; b * processes <= 128; b += 4) {
    const std::uint64_t w = b * processes, u = length / w;
    if (length % w == 0 && u % (processes * shape.m2) == 0 && u / processes >= shape.g) shape.b = b;
  }
  return shape;
}

}  // namespace nuq::fft

void nuq_core_set_dsoi_services(nuq::cfft_dsoi_services* services, std::atomic<std::int64_t>* status) {
  using namespace nuq::fft;
  *services = {.send = send,
               .receive = receive,
               .wait_for_all = wait_for_all,
               .before_10 = {status},
               .wait = wait,
               .coefficients = coefficients,
               .groups_of_four = groups_of_four,
               .items = items,
               .items_at_the_end = items_at_the_end,
               .finish_aligned = finish<32>,
               .finish = finish<alignof(complex)>,
               .after_segment = after_segment};
}
