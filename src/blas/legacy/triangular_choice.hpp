#pragma once

#include "blas/round_up.hpp"
#include "blas/scalar.hpp"
#include "threading/processor.hpp"

// How triangular products and solves on the older kernels share B. Its columns, or with A on the right its rows, are problems
// of their own: every thread gets all of A and some of these lines. Limits measured for each type; no benchmark runs them now.
namespace nuq {

struct legacy_tri_shape {
  bool left;
  index_t order;  // of A
  index_t lines;  // of B
};

struct legacy_tri_plan {
  int threads = 1;        // 1: one kernel call
  index_t granule = 1;    // a thread's lines come in multiples of it
  bool balanced = false;  // lengths differ by a granule at most; otherwise the last thread takes the rest
  friend bool operator==(const legacy_tri_plan&, const legacy_tri_plan&) = default;
};

namespace detail {

constexpr bool is_tiny(const legacy_tri_shape& s) { return s.order <= 16 && s.lines <= 16; }

// Whether a region costs more than it gains when each thread gets `share` lines, of which it works on whole granules.
template <class T>
constexpr bool too_small_to_share(const legacy_tri_shape& s, index_t share, index_t granule) {
  const double unit = type_letter<T> == 'z' ? 128 : type_letter<T> == 's' && !s.left ? 512 : 256;
  const double order = static_cast<double>(s.order);
  const double triangle = order * (order + 1) / unit;
  const auto work = [&](index_t lines) { return order * static_cast<double>(lines) / (unit / 2); };
  const double part = work(share / granule * granule), sum = triangle + part;
  switch (type_letter<T>) {
    case 's': return s.left ? (triangle < 1 && part < 6) || sum <= 6 : share < 16 || sum < 8;
    case 'd': return s.left ? (triangle < 1 && part < 6) || sum <= 6 : (triangle <= 1 && part < 4) || sum <= 10;
    case 'c': return s.left ? triangle < 1 && part < 2 : share < 5 || work(share) < 3;
    default: return s.left ? triangle < 1 && part < 2 : share < 3 || part < 3;
  }
}

template <class T>
constexpr legacy_tri_plan plan_with_rest_at_the_end(const legacy_tri_shape& s, int cpu_class, int threads) {
  if (cpu_class < processor::older) return is_tiny(s) ? legacy_tri_plan{} : legacy_tri_plan{threads};
  constexpr index_t row_granule[] = {8, 4, 4, 1};
  const index_t column_granule = !is_complex<T> && s.order > 512 ? 4 : 1;
  const index_t granule = s.left ? column_granule : row_granule[type_index<T>];
  if (too_small_to_share<T>(s, s.lines / threads, granule)) return {};
  return {threads, granule};
}

template <class T>
constexpr legacy_tri_plan plan_balanced_columns(const legacy_tri_shape& s, int cpu_class, int threads) {
  struct rule {
    index_t small_order;
    index_t small_lines;
    index_t granule;
  };
  constexpr rule rules[][4] = {{{16, 16, 1}, {16, 20, 4}, {16, 16, 1}, {16, 16, 1}},
                               {{32, 128, 8}, {63, 127, 4}, {32, 32, 8}, {32, 32, 4}}};
  const rule& r = rules[cpu_class - processor::mc3][type_index<T>];
  if (s.order <= r.small_order && s.lines <= r.small_lines) return {};
  const bool single_precision = sizeof(real_of<T>) == 4;
  return {threads, single_precision && s.lines % threads == 0 ? 1 : r.granule, true};
}

template <class T>
constexpr legacy_tri_plan plan_balanced_rows(const legacy_tri_shape& s, int threads) {
  const index_t share = quotient_up(s.lines, threads);
  if (is_tiny(s)) return {};
  if constexpr (is_complex<T>) {
    constexpr index_t least = type_letter<T> == 'c' ? 8 : 4;
    return {share < least ? static_cast<int>(s.lines / least) : threads, 1, true};
  } else {
    if (too_small_to_share<T>(s, share, 1)) return {};
    return {threads, type_letter<T> == 's' ? 8 : 4, true};
  }
}

}  // namespace detail

template <class T>
constexpr legacy_tri_plan plan_legacy_trmm(const legacy_tri_shape& s, int cpu_class, int threads) {
  if (threads < 2) return {};
  return detail::plan_with_rest_at_the_end<T>(s, cpu_class, threads);
}

template <class T>
constexpr legacy_tri_plan plan_legacy_trsm(const legacy_tri_shape& s, int cpu_class, int threads) {
  threads = static_cast<int>(threads < s.lines ? threads : s.lines);
  if (threads < 2) return {};
  if (cpu_class != processor::mc3 && (cpu_class != processor::avx || !s.left))
    return detail::plan_with_rest_at_the_end<T>(s, cpu_class, threads);
  const legacy_tri_plan plan =
      s.left ? detail::plan_balanced_columns<T>(s, cpu_class, threads) : detail::plan_balanced_rows<T>(s, threads);
  return plan.threads < 2 || s.lines <= plan.granule ? legacy_tri_plan{} : plan;
}

}  // namespace nuq
