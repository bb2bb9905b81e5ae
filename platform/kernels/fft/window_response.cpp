// What undoes the window of a line that is spread over processes: outputs near the ends of a segment come out weaker.

#include <cmath>

#include "fft/distributed/records.hpp"
#include "platform/core/services.h"
#include "platform/kernels/registry.hpp"
#include "small_domains/kernels/transposition.hpp"

namespace nuq {
namespace {

using std::uint64_t;
using complex = std::complex<double>;

constexpr int points = sizeof(cfft_dsoi_state::response.at) / sizeof(double);

// The response is even and smooth around the middle of the segment: a polynomial of the squared distance from there, 0 to 1,
// which a few values give at all outputs.
double squared_distance(int point) { return 0.5 + 0.5 * std::cos(M_PI * (2 * point + 1) / (2 * points)); }

void find_response(cfft_dsoi_state* state) {
  const double u = static_cast<double>(state->u), n = static_cast<double>(state->n);
  const uint64_t count = state->w * state->halo_rows;  // the window has no more elements
  for (int point = 0; point < points; ++point) {
    const double output = u / 2 * (1 + std::sqrt(squared_distance(point)));
    double sum = 0;
    for (uint64_t j = 0; j < count; ++j) {
      const double from_middle = static_cast<double>(j) - static_cast<double>(count) / 2;
      sum += (state->coefficients[j] * std::polar(1.0, 2 * M_PI * output * from_middle / n)).real();
    }
    state->response.at[point] = sum;
  }
}

double response(const cfft_dsoi_state* state, uint64_t k) {
  const double distance = 2 * static_cast<double>(k) / static_cast<double>(state->u) - 1;
  double above = 0, below = 0;
  for (int point = 0; point < points; ++point) {
    const double off = distance * distance - squared_distance(point);
    if (off == 0) return state->response.at[point];
    const double weight = (point % 2 == 0 ? 1 : -1) * std::sin(M_PI * (2 * point + 1) / (2 * points)) / off;
    above += weight * state->response.at[point];
    below += weight;
  }
  return above / below;
}

complex factor(cfft_dsoi_state* state, uint64_t k, uint64_t n) {
  nuq_serv_lock(&state->response.lock);
  if (!state->response.is_known) find_response(state);
  state->response.is_known = 1;
  nuq_serv_unlock(&state->response.lock);
  const double length = static_cast<double>(n), half = static_cast<double>(state->w * state->halo_rows) / 2;
  return std::polar(length / (static_cast<double>(state->v) * response(state, k)),
                    -2 * M_PI * static_cast<double>(k) * half / length);
}

void dsoi_init(void* record) {
  auto* const state = static_cast<cfft_dsoi_state*>(record);
  state->factor = factor;
  state->kernel_function = nullptr;
  state->response.lock = state->response.is_known = 0;
}

const kernel_rows kernels = {NUQ_KERNEL(nuq_trans_dsoi_init, dsoi_init)};

}  // namespace
}  // namespace nuq
