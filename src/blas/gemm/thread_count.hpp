#pragma once

#include <algorithm>

#include "blas/gemm/engine/records.hpp"
#include "blas/threads.hpp"
#include "threading/processor.hpp"

// How many threads a product is worth, before anything else is decided about it. See bench/blas/gemm/gemm_bench.cpp.
namespace nuq {

struct front_costs {
  double multiply_add;  // work of one, in units of the single-precision kernel
  // Up to four times `rows` by `more_columns` the many-core processor stays with one thread when k is as low as `depth`; up to
  // `rows` by `columns` k may be 32.
  index_t rows;
  index_t columns;
  index_t more_columns;
  index_t depth;
  bool keeps_rows;  // each thread gets at least 24 rows of a tall C
};

template <class T>
inline constexpr front_costs costs_of{4, 64, 60, 112, 32, true};  // low precision
template <>
inline constexpr front_costs costs_of<float>{1, 64, 60, 112, 32, true};
template <>
inline constexpr front_costs costs_of<double>{2, 32, 60, 112, 16, false};
template <>
inline constexpr front_costs costs_of<cfloat>{4, 32, 60, 112, 16, false};
template <>
inline constexpr front_costs costs_of<cdouble>{8, 16, 30, 60, 16, false};

// Largest team whose members save more than its start costs. Big teams shrink in bigger steps.
template <class Overhead>
int worthwhile_team(int available, double work, bool one_by_one, Overhead&& overhead) {
  int team = available;
  while (team > 1 && (team - 1) * work <= overhead(team) * team) team -= one_by_one ? 1 : team < 10 ? 2 : team < 30 ? 4 : 8;
  return std::max(team, 1);
}

struct team_choice {
  int budget;  // threads that the call may use
  int team;
};

template <class T>
team_choice choose_by_costs(int cpu_class, int available, index_t m, index_t n, index_t k) {
  constexpr front_costs costs = costs_of<T>;
  const double multiply_adds = static_cast<double>(m) * static_cast<double>(n) * static_cast<double>(k) * costs.multiply_add;
  if (cpu_class == processor::many_core) {
    const bool few = m <= costs.rows && n <= costs.columns;
    if (available <= 1 || (m <= 4 * costs.rows && n <= costs.more_columns && k <= (few ? 32 : costs.depth)))
      return {available, 1};
    const double work = multiply_adds / 3.2;
    const int team = work < 8000 ? 1 : worthwhile_team(available, work, false, [](int t) { return 2500.0 * t + 3000; });
    return {available, team > 1 ? team : k / std::max(m, n) >= 4 ? available : 1};
  }
  const bool avx512 = cpu_class == processor::avx512;
  if (costs.keeps_rows && !avx512 && m > 10 * n && n < available && m / available < 24) {
    available = static_cast<int>(std::max<index_t>(m / 24, 1));
  }
  const double work = multiply_adds / (avx512 ? 32 : 16);
  const bool small_team = available <= 4;
  if (available <= 1 || work < (small_team ? 3000 : 5000)) return {available, 1};
  return {available,
          worthwhile_team(available, work, small_team, [=](int t) { return small_team ? 3000.0 : 500.0 * t + 4000; })};
}

template <class T>
team_choice choose_team(int cpu_class, int available, index_t m, index_t n, index_t k) {
  const team_choice choice = choose_by_costs<T>(cpu_class, available, m, n, k);
  const int paying = paying_threads(choice.team, product_work<T>(m, n, k), 0);
  return {paying < choice.team ? paying : choice.budget, paying};
}

}  // namespace nuq
