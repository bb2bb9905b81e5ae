#pragma once

#include <algorithm>
#include <cmath>

#include "blas/gemm/engine/records.hpp"
#include "threading/processor.hpp"

// How a team shares the update of a triangle. The numbers were fitted to measurements: bench/blas/level3/rank_k/ shows what
// they give. All threads must get the same answer, so it depends on the arguments alone.
namespace nuq {

enum class triangle_way {
  columns,   // each thread its own columns
  shared_a,  // columns too, from a copy of A that all threads pack together
  split_k,   // each thread the whole triangle for its share of k
};

struct triangle_plan {
  triangle_way way;
  int team;
  friend bool operator==(const triangle_plan&, const triangle_plan&) = default;
};

template <class T>
constexpr bool update_fits_one_thread(int cpu_class, index_t n, index_t k) {
  if (cpu_class == processor::many_core) return n <= 16 && k <= 16;
  struct limit {
    index_t more_depth, elements;
  };
  constexpr limit wide[] = {{35, 7000}, {22, 3700}, {26, 2500}, {36, 2700}};
  constexpr limit others[] = {{30, 3600}, {20, 2025}, {16, 1444}, {14, 900}};
  const auto [more_depth, elements] = (cpu_class == processor::avx512 ? wide : others)[type_index<T>];
  return n * (k + more_depth) < elements;
}

// Above a half, splitting k is faster than splitting the triangle. One estimate for each routine, made for small orders n and
// k from 288 on.
namespace split_k_gain {

constexpr double ssyrk(double n, double k) { return 0.5 * n + 0.5 * k >= 3707 ? 1 : -0.00073 * n + 0.00014 * k + 0.4479; }
constexpr double dsyrk(double n, double k) {
  if (2 * n - k / 2 <= -386) return n <= 346 ? 1 : 0;
  if (k <= 1096) return n <= 34 ? 0.02795 * n - 0.80329 + 0.00091 * k : 0;
  return 1.11849 - 0.00323 * n + 0.00007 * k;
}
constexpr double csyrk(double n, double k) {
  if (2 * n - k / 2 <= -386) return n <= 346 ? 1 : 0;
  return 2.5 * n - k / 2 <= -205 ? 0.14172 + 0.00305 * n - 0.00005 * k : 0;
}
constexpr double zsyrk(double n, double k) {
  if (1.5 * n - 0.5 * k > -241) return 0;
  if (n <= 244) return 1.5 * n + 2 * k >= 1724 ? 1 : 0.01962 * n + 0.34116;
  return k <= 6961 ? 0 : -0.00007 * n + 0.00035 * k - 2.72947;
}
constexpr double cherk(double n, double k) {
  if (2 * n - k / 2 > -388) return 2.5 * n - k / 2 <= -205 ? 0.00011 * n - 0.23719 + 0.00066 * k : 0;
  if (2.5 * n - 2 * k <= -2292) return 1.2601 - 0.00223 * n;
  return n <= 45 ? 0.6168 + 0.02958 * n - 0.00065 * k : 0.10896 * n - 11.28921 + 0.00368 * k;
}
constexpr double zherk(double n, double k) {
  if (2 * n - 0.5 * k > -191) return 0;
  if (n <= 244) return 1;
  return k <= 8475 ? 0 : 0.00008 * n + 0.00097 * k - 8.48098;
}
constexpr double ssyr2k(double n, double k) {
  if (0.98189 * n - 0.18944 * k > -75.74316) return 0;
  if (2 * n + 1.5 * k >= 1856 || n <= 45) return 1;
  return n <= 103 ? 0.01233 * n - 0.00346 * k + 2.80089 : 0.22301 * n - 0.02159 * k + 0.00021;
}
constexpr double dsyr2k(double n, double k) {
  if (2 * n - k / 2 <= -529) return n <= 319 ? 1 : 3.19208 - 0.00777 * n;
  if (n + k >= 1572) return 0.99217 - 0.00317 * n + 0.00013 * k;
  return n <= 45 ? 0.01567 * n - 0.66186 + 0.00083 * k : 0;
}
constexpr double csyr2k(double n, double k) {
  if (2 * n - k / 2 <= -504) return k <= 1332 ? 2.60787 - 0.01334 * n - 0.00103 * k : 1.2642 - 0.00221 * n;
  return n <= 45 ? 0.00955 * n - 0.53425 + 0.00097 * k : 0;
}
constexpr double zsyr2k(double n, double k) {
  if (1.5 * n + k >= 2001) return n <= 244 || k > 9209 ? 1 : 0;
  return 2.5 * n + 0.5 * k < 491 ? -0.00031 * n + 0.0009 * k - 0.15678 : -0.00138 * n + 0.00038 * k + 0.2295;
}

using estimate = double(double n, double k);
template <class T>
constexpr estimate* of(operation_code operation) {
  constexpr estimate* symmetric[] = {ssyrk, dsyrk, csyrk, zsyrk};
  constexpr estimate* hermitian[] = {nullptr, nullptr, cherk, zherk};
  constexpr estimate* rank_2k[] = {ssyr2k, dsyr2k, csyr2k, zsyr2k};
  const bool two_products = operation == op_syr2k || operation == op_her2k;
  return (two_products ? rank_2k : operation == op_herk ? hermitian : symmetric)[type_index<T>];
}

}  // namespace split_k_gain

namespace detail {

// The many-core processor decides by what fits into its caches.
template <class T>
bool many_core_splits_k(int threads, index_t n, index_t k) {
  struct limits {
    index_t low, high, depth;
  };
  constexpr limits by_type[] = {{800, 3000, 6000}, {550, 1500, 6000}, {550, 1500, 6000}, {400, 1500, 3000}};
  constexpr index_t elements = (index_t{1} << 30) / sizeof(T);
  const auto [low, high, depth] = by_type[type_index<T>];
  return std::sqrt(static_cast<double>(elements / threads)) > static_cast<double>(n) &&
         (n < low ? k >= 2000 : n <= high && k >= depth);
}
template <class T>
constexpr bool many_core_shares_a(index_t n, index_t k) {
  constexpr index_t size = sizeof(T);
  return 2688 / size / n * 336 <= k && 1008 / k * (896 / size) <= n;
}

}  // namespace detail

// For a team of at least two. k is 0 where no product is added: then only the columns' way scales C, and reads neither factor.
template <class T>
triangle_plan plan_update(operation_code operation, int cpu_class, int threads, index_t n, index_t k) {
  const int team = static_cast<int>(std::clamp<index_t>(n / 2, 1, threads));
  if (k < 1) return {triangle_way::columns, team};
  if (cpu_class == processor::many_core) {
    if (detail::many_core_splits_k<T>(threads, n, k)) return {triangle_way::split_k, threads};
    return {detail::many_core_shares_a<T>(n, k) ? triangle_way::shared_a : triangle_way::columns, team};
  }
  if (n >= 16 && n <= 450 && k >= 288 &&
      split_k_gain::of<T>(operation)(static_cast<double>(n), static_cast<double>(k)) >= 0.5) {
    return {triangle_way::split_k, threads};
  }
  constexpr index_t rows_each = 1536 / sizeof(T);
  const bool shares_a = team == threads && n >= rows_each * team && k >= 100;
  return {shares_a ? triangle_way::shared_a : triangle_way::columns, team};
}

}  // namespace nuq
