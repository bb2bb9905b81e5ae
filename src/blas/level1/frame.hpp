#pragma once

#include <nuq/service.h>

#include <algorithm>

#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

// How every vector routine is split: below a fixed amount of data one kernel call, above it a thread for each half of that
// amount, each with one kernel call on its part.
namespace nuq {

inline constexpr index_t vector_bytes = 32 * 1024;
// Routines that touch one vector only have half as much to do for each element.
inline constexpr index_t single_vector_bytes = 2 * vector_bytes;

template <class T>
int level1_threads(index_t n, bool splittable, index_t bytes = vector_bytes) {
  constexpr index_t size = sizeof(T);
  if (n < bytes / size || !splittable) return 1;
  const index_t share = bytes / size / 2;
  const index_t threads = std::min<index_t>(quotient_up(n, share), nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS));
  const index_t vectors = bytes == vector_bytes ? 2 : 1;
  return paying_threads(static_cast<int>(threads), 0, static_cast<double>(vectors * n * size));
}

// call(length, x) for each thread's part of a vector, or call(length, x, y) for the parts of two.
template <class T, class Call>
void on_parts(int threads, index_t n, T* x, index_t incx, const Call& call) {
  run_team(threads, [&](int rank, int size) {
    const range part = split::balanced(n, size, rank);
    call(&part.length, part_of(x, n, part, incx));
  });
}
template <class X, class Y, class Call>
void on_parts(int threads, index_t n, X* x, index_t incx, Y* y, index_t incy, const Call& call) {
  run_team(threads, [&](int rank, int size) {
    const range part = split::balanced(n, size, rank);
    call(&part.length, part_of(x, n, part, incx), part_of(y, n, part, incy));
  });
}

// Lets each thread find a result for its part, find(part, rank), and joins them in thread order, join(results, count).
template <class Find, class Join>
auto reduce(int threads, index_t n, const Find& find, const Join& join) {
  using result = decltype(find(range{}, 0));
  constexpr int few = 512;
  if (threads <= 1) return find(range{0, n}, 0);
  result on_stack[few];
  work_array<result> on_heap;
  result* results = on_stack;
  if (threads > few) {
    on_heap = make_work<result>(threads);
    if (!on_heap) return find(range{0, n}, 0);
    results = on_heap.get();
  }
  int team = 1;
  run_team(threads, [&](int rank, int size) {
    results[rank] = find(split::balanced(n, size, rank), rank);
    if (rank == 0) team = size;
  });
  return join(results, team);
}

}  // namespace nuq
