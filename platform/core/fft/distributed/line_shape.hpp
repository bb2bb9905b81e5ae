#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace nuq::fft {

// A line as n·l·m elements.
struct line_shape {
  std::uint64_t n, l, m;
  std::uint64_t padding = 0;  // elements behind each row of the exchanged matrix
};

// Factors so small that all short lines stay in the nearer caches. n and m are multiples of the number of processes; where
// there are none, n isn't such a multiple.
inline line_shape choose_shape(std::uint64_t length, std::uint64_t processes) {
  const std::uint64_t shared = length / processes / processes;
  line_shape best{1, 1, length};
  if (shared * processes * processes != length) return best;
  // Two factors spare a way through the memory.
  constexpr std::uint64_t longest_column = 2048, longest_row = 32768;
  auto side = std::min(longest_column / processes, static_cast<std::uint64_t>(std::sqrt(shared)));
  while (side > 1 && shared % side != 0) --side;
  if (side > 0 && shared / side * processes <= longest_row) return {shared / side * processes, 1, side * processes};

  std::uint64_t least = ~std::uint64_t{0};
  const auto try_factors = [&](std::uint64_t n, std::uint64_t m, std::uint64_t l) {
    const std::uint64_t longest = std::max({n * processes, m * processes, l});
    if (longest >= least) return;
    least = longest;
    best = {n * processes, l, m * processes};
  };
  for (std::uint64_t n = 1; n * n <= shared; ++n) {
    if (shared % n != 0) continue;
    const std::uint64_t rest = shared / n;
    for (std::uint64_t m = 1; m * m <= rest; ++m) {
      if (rest % m != 0) continue;
      try_factors(n, m, rest / m);
      try_factors(n, rest / m, m);
      try_factors(m, rest / m, n);
    }
  }
  return best;
}

}  // namespace nuq::fft
