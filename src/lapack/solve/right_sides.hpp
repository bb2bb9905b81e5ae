#pragma once

#include <nuq/service.h>

#include "blas/split.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "threading/paying_threads.hpp"

// Solutions from a factorization: no column of B needs another one, so threads take columns and share the factor.
namespace nuq {

inline bool is_one_of(const char* letter, const char* capitals) {
  while (*capitals && !same_letter(letter, *capitals)) ++capitals;
  return *capitals != 0;
}

// One thread below the crossover, a number of columns that only work long enough for two threads asks for. Each column reads
// the factor's elements once.
template <class T, class Crossover>
int solving_threads(index_t nrhs, double factor_elements, const Crossover& crossover) {
  const double bytes = factor_elements * sizeof(T) * nrhs;
  if (nrhs < 2 || threads_by_size(2, time_for(bytes), nuq_core_least_share) < 2 || nrhs < crossover()) return 1;
  return paying_threads(nuq_serv_get_max_threads(), 0, bytes);
}
template <class T>
int solving_threads(index_t nrhs, double factor_elements) {
  return solving_threads<T>(nrhs, factor_elements, [] { return 2; });
}

// solve(count, b, info) is the unthreaded routine for some of the columns.
template <class T, class Solve>
void solve_columns(int threads, const index_t* nrhs, T* b, const index_t* ldb, index_t* info, const Solve& solve) {
  if (threads <= 1) return solve(nrhs, b, info);
  run_region(threads, [&](int rank, int size) {
    const range part = split::balanced(*nrhs, size, rank);
    index_t nothing_new;  // arguments and factor have been tested
    solve(&part.length, b + part.start * *ldb, &nothing_new);
  });
}

}  // namespace nuq
