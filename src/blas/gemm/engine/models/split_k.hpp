/*
 * Judges whether a team of threads should divide the summation index k, and lays out the grid when
 * it should. The two entry points don't call each other: gains_by_split_k only answers yes or no,
 * after which share_plainly gives the whole team to k, while split_k_on_grid takes the decision as
 * made and writes partition, copy and grid into thread_info. The answer comes from one of eight
 * fitted functions, picked by element type and number of threads.
 */
#pragma once

#include <algorithm>

#include "blas/gemm/engine/models/constants.hpp"
#include "blas/round_up.hpp"

// Splitting the summation index: worth it when k is long and C too small to feed the team. The partial results cost memory and
// an addition at the end.
namespace nuq::models {

// The team is read from ti, so a caller that wants fewer threads lowers it first, as the many-core
// model does with 64. m must not be 0, as it is a divisor here. Rounding stays as the caller set
// it.
inline void split_k_on_grid(const cost_constants& type, const product_shape& s, bool rows_first, thread_info* ti) {
  constexpr index_t memory = 200 << 20;  // for partial results
  const index_t team = ti->team;
  const index_t columns = std::max<index_t>(s.n / (3840 / type.bytes), 1);
  const index_t rows = std::max<index_t>(s.m / 1024, 1);
  // A tall C takes a factor of 2 from k, and a wide one another, as long as at least 8 threads
  // remain to be halved. In double precision, 16 threads with m = 2048 and n = 960 leave 4 slices.
  const index_t halved = rows > 1 && team >= 8 && team % 2 == 0 ? team / 2 : team;
  const index_t slices = columns > 1 && halved >= 8 && halved % 2 == 0 ? halved / 2 : halved;
  // Only a divisor of the team will do: then rows * columns * depth is exactly the team and no
  // thread is left over.
  const index_t depth = divisor_up_to(team, std::min({slices, memory / s.m * type.bytes * s.n, quotient_up(s.k, 384)}));
  const index_t rest = team / depth;
  // The side named first is capped by its size and the other takes what remains. With rest = 4,
  // rows = 1 and columns = 2, rows first gives 1 x 4, otherwise 2 x 2.
  const index_t grid_rows = rows_first ? divisor_up_to(rest, rows) : rest / divisor_up_to(rest, columns);

  ti->partition = partition_k;
  ti->copy = copy_none;
  ti->grid_rows = static_cast<std::int32_t>(grid_rows);
  ti->grid_columns = static_cast<std::int32_t>(rest / grid_rows);
  ti->grid_depth = static_cast<std::int32_t>(depth);
}

// Regression trees, fitted to measured gains: a split of k alone pays from 0.5 on. bench/blas/gemm/ has rows with long k.

inline double double_few(double m, double n, double k) {
  if (n > 32) {
    if (3.7 * m + 3.5 * n - 0.8 * k > -283) return 0.00053 * m - 0.0289 - 0.0006 * n + 0.0003 * k;
    return n > 48 ? 1 : -0.00087 * m + 2.29689 - 0.03915 * n + 0.00009 * k;
  }
  if (m - 1.8 * n > 166) return -0.00167 * m + 1.41229 - 0.02621 * n + 0.00008 * k;
  // For m = 100 and k = 1000 this gives 0.58 at n = 20, a split, but 0.07 at n = 32.
  return -0.00053 * m + 1.27696 - 0.0422 * n + 0.0002 * k;
}

inline double double_many(double m, double n, double k) {
  if (-0.2 * m + 2.2 * n > 199) {
    // With m = n = 200 this refuses k up to 3626.
    if (0.1 * m + 2.9 * n - 0.8 * k > -2301) return 0;
    if (1.1 * m - 0.6 * n > 153.5) return 0.00025 * m - 0.22174 - 0.00101 * n + 0.00008 * k;
    return -0.00074 * m - 0.18162 + 0.00218 * n + 0.0001 * k;
  }
  if (-11.1 * m - 13.4 * n > -747.5) return 0.00881 * m - 0.44729 + 0.01897 * n + 0.00107 * k;
  return -0.00095 * m + 1.04196 - 0.01598 * n + 0.00009 * k;
}

inline double single_few(double m, double n, double k) {
  // The result can jump here: for m = 100 and n = 50 it is 0 at k = 491 and 1 at k = 492.
  if (0.8 * (m - k) + 2.4 * n > -193) {
    if (6.2 * n + m > 321) return 0;
    if (-15.1 * m - 0.06667 * n + 0.5 * k > -173.33333) return 1;
    return 0.04244 * m - 0.11327 - 0.01209 * n - 0.00044 * k;
  }
  return -3.8 * m - 2.1 * n - 1.8 * k > -1354 ? 0.00132 * m + 0.96361 - 0.01133 * n + 0.00029 * k : 1;
}

inline double single_many(double m, double n, double k) {
  if (n > 64) {
    if (-0.1 * m + 1.6 * n > 397) return -0.00036 * m + 0.15784 - 0.00088 * n + 0.00015 * k;
    if (m > 256) return 0.00266 * m - 1.4051 + 0.00384 * n + 0.0001 * k;
    return -0.00144 * m - 0.34264 + 0.00166 * n + 0.00026 * k;
  }
  if (-31.6 * m - 0.8 * n > -538) return -0.0216 * m - 0.00135 + 0.00636 * n + 0.00342 * k;
  return 0.00008 * m + 1.16536 - 0.0158 * n + 0.00004 * k;
}

inline double single_complex_few(double m, double n, double k) {
  if (0.2 * m + n > 58) return 0.01667 * m + 3.36095 * n - 0.8 * k <= -795.4 ? 1 : 0;
  if (-0.2 * m - 4.6 * n > -173) {
    if (-8.5 * m - 6.4 * n - 0.2 * k > -451) return -0.04459 * m + 1.89028 - 0.04045 * n + 0.0003 * k;
    return -0.00116 * m + 1.20578 - 0.03168 * n + 0.00013 * k;
  }
  return -0.00499 * m + 2.00876 - 0.0476 * n + 0.00067 * k;
}

inline double single_complex_many(double m, double n, double k) {
  if (n > 36) return -0.00076 * m - 0.05141 + 0.00009 * n + 0.0001 * k;
  if (3.4 * m + 1.1 * n - 0.8 * k <= -558.33333) return 1;
  if (-1.7 * m - 4.8 * n <= -197) return -0.00851 * m - 0.05779 - 0.00176 * n + 0.00121 * k;
  if (-2.6 * m + 15.6 * n - 0.8 * k > -382) return -0.0279 * m + 1.61746 - 0.00022 * n - 0.00041 * k;
  return -0.02146 * m + 1.36949 - 0.03195 * n + 0.00055 * k;
}

inline double double_complex_few(double m, double n, double k) {
  if (n > 32) {
    if (4.9 * m + 2.9 * n - 0.8 * k > -225) return 0;
    if (0.05 * m + 2.75 * n > 139.91667) return -0.00336 * m + 1.01343 - 0.00109 * n + 0.00015 * k;
    return 0.00064 * m + 2.20608 - 0.03792 * n + 0.00002 * k;
  }
  if (-6.86667 * m - 19.4 * n - 0.6 * k > -748.33333) return -0.04956 * m + 1.76104 - 0.03524 * n + 0.00083 * k;
  return 0.00087 * m + 0.93857 - 0.0248 * n + 0.00005 * k;
}

inline double double_complex_many(double m, double n, double k) {
  if (n > 40) return 0;
  if (-0.8 * n - 1.6 * k > -417) return -0.07247 * m + 2.43131 - 0.02543 * n + 0.00047 * k;
  if (1.2 * m + n <= 51) return -0.0082 * m + 1.14401 - 0.05263 * n + 0.00021 * k;
  return 1.6 * m - 4.4 * n - 0.8 * k > -2148 ? -0.00381 * m - 0.20253 + 0.00322 * n + 0.00063 * k : 1;
}

// Rows are indexed by split_k_model, so their order must match the numbers in rows_of_constants.
inline constexpr struct {
  double (*few_threads)(double m, double n, double k);
  double (*many_threads)(double m, double n, double k);
} split_k_gains[] = {{single_few, single_many},
                     {double_few, double_many},
                     {single_complex_few, single_complex_many},
                     {double_complex_few, double_complex_many}};

inline bool gains_by_split_k(const cost_constants& type, const product_shape& s, int threads) {
  // Outside these bounds the trees aren't asked. k has no upper bound, so the linear leaves may go
  // far beyond 1 or below 0; only the comparison with 0.5 counts.
  if (s.m < 24 || s.m > 378 || s.n < 8 || s.n > 378 || s.k < 336) return false;
  const auto gain =
      threads > 18 ? split_k_gains[type.split_k_model].many_threads : split_k_gains[type.split_k_model].few_threads;
  return gain(static_cast<double>(s.m), static_cast<double>(s.n), static_cast<double>(s.k)) >= 0.5;
}

}  // namespace nuq::models
