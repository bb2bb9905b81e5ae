#include "platform/core/poisson/sweep.hpp"

#include <bit>
#include <cmath>

namespace nuq::poisson {
namespace {

// For loops over the lines of a group. Left to itself, the compiler makes single numbers of a full group's sixteen before it
// looks for vectors.
#define NUQ_IN_VECTORS _Pragma("clang loop vectorize(assume_safety) vectorize_width(8) interleave_count(2) unroll(disable)")

// The factors of open lines' rows: a = 1 / (1 + g) where the pivots are 1 + g, and the next g is the excess and 1 - a = g a.
// The larger the excess, the sooner they stay the same: returns the row from which on no other ones are left, but for a
// slope's.
template <ends pair, class Lines>
NUQ_INLINE_IN_CLONES index_t find_factors(const double* all_excess, index_t top, double* a, Lines n) {
  double excess[most_lines], rest[most_lines], change[most_lines];  // rest: 1 - a of the row before
  for (index_t l = 0; l < n; ++l) {
    excess[l] = all_excess[l];
    rest[l] = starts_with_neumann(pair) ? -excess[l] / 2 : 1;  // a slope's half row has half the excess
  }
  const auto have_settled = [&] { return std::all_of(change, change + n, [](double each) { return each == 0; }); };
  index_t k = starts_with_neumann(pair) ? 0 : 1;
  do {
    NUQ_IN_VECTORS
    for (index_t l = 0; l < n; ++l) {
      const double beyond_1 = excess[l] + rest[l], factor = 1 / (1 + beyond_1), next = beyond_1 * factor;
      change[l] = next - rest[l];
      rest[l] = next;
      a[k * n + l] = factor;
    }
  } while (++k < top && !have_settled());
  for (index_t l = 0; l < n && ends_with_neumann(pair); ++l) {
    const double pivot = excess[l] / 2 + rest[l];
    a[top * n + l] = pivot == 0 ? 0 : 1 / pivot;  // 0: the solution has a free constant
  }
  return k;
}

template <ends pair, class R, class Lines>
NUQ_INLINE_IN_CLONES void sweep_open(const swept_lines<R>& g, double* room, Lines n) {
  const index_t top = g.rows;
  index_t settled = top;
  const double* a = g.factors;
  double* sums = room;
  if (!a) {
    settled = find_factors<pair>(g.excess, top, room, n);
    a = room;
    sums += (top + 1) * n;
  }
  double last[most_lines], b[most_lines] = {}, u[most_lines] = {};
  std::copy_n(a + (settled - 1) * n, n, last);
  index_t k = starts_with_neumann(pair) ? 0 : 1;
  const auto go_on = [&](const double* factors) __attribute__((always_inline)) {
    const R* const f = g.values + k * g.stride;
    double* const row = sums + k * n;
    NUQ_IN_VECTORS
    for (index_t l = 0; l < n; ++l) row[l] = b[l] = (b[l] + f[l]) * factors[l];
  };
  const auto go_back = [&](const double* factors) __attribute__((always_inline)) {
    R* const f = g.values + k * g.stride;
    const double* const row = sums + k * n;
    NUQ_IN_VECTORS
    for (index_t l = 0; l < n; ++l) {
      u[l] = factors[l] * u[l] + row[l];
      f[l] = static_cast<R>(u[l]);
    }
  };
  const index_t first = k;
  for (; k < settled; ++k) go_on(a + k * n);
  for (; k < top; ++k) go_on(last);
  if (ends_with_neumann(pair)) {
    go_on(a + top * n);
    go_back(a + top * n);
  }
  for (k = top - 1; k >= settled; --k) go_back(last);
  for (; k >= first; --k) go_back(a + k * n);
}

// Periodic lines: the equations are (1 - r back)(1 - r on) u = r f, where "back" and "on" lead to a point's neighbours, and
// r + 1/r = 2 + excess. So each factor is a sum along the line, which begins with what it has gathered in all rounds before.
// The row that repeats the first is left to the caller.
template <class R, class Lines>
NUQ_INLINE_IN_CLONES void sweep_periodic(const swept_lines<R>& g, double* apart, Lines n) {
  const index_t top = g.rows;
  double r[most_lines], loss[most_lines], round_loss[most_lines] = {};  // 1 - r, and 1 - r^top
  NUQ_IN_VECTORS
  for (index_t l = 0; l < n; ++l) {
    const double half = g.excess[l] / 2, beyond_1 = half + __builtin_elementwise_sqrt(g.excess[l] + half * half);  // of 1 / r
    r[l] = 1 / (1 + beyond_1);
    loss[l] = beyond_1 * r[l];
  }
  for (index_t bit = std::bit_floor(static_cast<std::uint64_t>(top)); bit > 0; bit /= 2) {
    const double one_more = top & bit ? 1 : 0;
    NUQ_IN_VECTORS
    for (index_t l = 0; l < n; ++l) {
      const double twice = round_loss[l] * (2 - round_loss[l]);
      round_loss[l] = twice + one_more * loss[l] * (1 - twice);
    }
  }
  double sum[most_lines] = {}, total[most_lines] = {};
  for (index_t k = 0; k < top; ++k) {
    const R* const f = g.values + k * g.stride;
    double* const kept = apart + k * n;
    NUQ_IN_VECTORS
    for (index_t l = 0; l < n; ++l) {
      sum[l] += r[l] * f[l] - loss[l] * sum[l];
      total[l] += sum[l];
      kept[l] = sum[l];
    }
  }
  // Without a loss the solution has a free constant, and exists if its steps add up to 0.
  double before[most_lines], power[most_lines], u[most_lines] = {};
  for (index_t l = 0; l < n; ++l) {
    before[l] = round_loss[l] == 0 ? -total[l] / static_cast<double>(top) : sum[l] / round_loss[l];
    power[l] = 1;
  }
  constexpr double least = 1e-280;  // products with it vanish, and aren't slow as those with smaller numbers are
  for (index_t k = 0; k < top; ++k) {
    double* const kept = apart + k * n;
    NUQ_IN_VECTORS
    for (index_t l = 0; l < n; ++l) {
      const double next = std::max(power[l] * r[l], least);
      kept[l] += next * before[l];
      u[l] += power[l] * kept[l];
      power[l] = next;
    }
  }
  for (index_t l = 0; l < n; ++l) u[l] = round_loss[l] == 0 ? 0 : u[l] / round_loss[l];
  for (index_t k = top - 1; k >= 0; --k) {
    R* const row = g.values + k * g.stride;
    const double* const kept = apart + k * n;
    NUQ_IN_VECTORS
    for (index_t l = 0; l < n; ++l) {
      u[l] += kept[l] - loss[l] * u[l];
      row[l] = static_cast<R>(u[l]);
    }
  }
}

template <class Use>
NUQ_INLINE_IN_CLONES void with_open(ends pair, const Use& use) {
  switch (pair) {
    case ends::dd: return use(std::integral_constant<ends, ends::dd>());
    case ends::dn: return use(std::integral_constant<ends, ends::dn>());
    case ends::nd: return use(std::integral_constant<ends, ends::nd>());
    case ends::nn: return use(std::integral_constant<ends, ends::nn>());
    case ends::pp: return;
  }
}

template <class R>
NUQ_INLINE_IN_CLONES void sweep_lines(const swept_lines<R>& g, double* room) {
  const auto with = [&](auto solve) __attribute__((always_inline)) {
    g.lines == most_lines ? solve(std::integral_constant<index_t, most_lines>()) : solve(g.lines);
  };
  if (g.pair == ends::pp) return with([&](auto lines) __attribute__((always_inline)) { sweep_periodic(g, room, lines); });
  with_open(g.pair, [&](auto pair) __attribute__((always_inline)) {
    with([&](auto lines) __attribute__((always_inline)) { sweep_open<pair>(g, room, lines); });
  });
}

}  // namespace

NUQ_PROCESSOR_CLONES void find_all_factors(ends pair, index_t rows, index_t lines, const double* excess, double* factors) {
  with_open(pair, [&](auto open) __attribute__((always_inline)) {
    for (index_t k = find_factors<open>(excess, rows, factors, lines); k < rows; ++k)
      std::copy_n(factors + (k - 1) * lines, lines, factors + k * lines);
  });
}

NUQ_PROCESSOR_CLONES void sweep(const swept_lines<float>& lines, double* room) { sweep_lines(lines, room); }
NUQ_PROCESSOR_CLONES void sweep(const swept_lines<double>& lines, double* room) { sweep_lines(lines, room); }

}  // namespace nuq::poisson
