#pragma once

#include <nuq/service.h>

#include <algorithm>

#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "threading/free_cores.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// How every vector routine is split: below a fixed amount of data one kernel call, above it a thread for each half of that
// amount, if `paying_parts` finds that they save more than their start costs, as a rule from far larger vectors on. The pieces
// depend on the vector's length and on the threads asked for alone. How many threads come only decides who does which: equal
// calls give equal bits, whatever else the machine does.
namespace nuq {

inline constexpr index_t vector_bytes = 32 * 1024;
// Routines that touch one vector only have half as much to do for each element.
inline constexpr index_t single_vector_bytes = 2 * vector_bytes;

// Below this a driver hands its own arguments to the kernel. They lie where it looks for them, so that the call is a jump,
// provided that the driver keeps no registers: what longer vectors need is done by a function of its own.
template <class T>
bool is_short(index_t n) {
  return n < vector_bytes / index_t{sizeof(T)};
}
template <class Work>
[[gnu::noinline]] auto out_of_line(const Work& work) {
  return work();
}

template <class T>
int level1_threads(index_t n, bool splittable, index_t bytes = vector_bytes) {
  constexpr index_t size = sizeof(T);
  if (n < bytes / size || !splittable) return 1;
  const index_t share = bytes / size / 2;
  const index_t threads = std::min<index_t>(quotient_up(n, share), nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS));
  const index_t vectors = bytes == vector_bytes ? 2 : 1;
  return paying_parts(static_cast<int>(threads), static_cast<double>(vectors * n * size));
}

// In how many pieces to cut `total` elements: several a thread, so that a team without some of its members still has equal
// shares, unless that leaves a piece fewer than `least`.
constexpr index_t pieces_of(index_t threads, index_t total, index_t least) {
  constexpr index_t most_each = 4;
  return threads <= 1 ? 1 : threads * std::clamp<index_t>(total / threads / least, 1, most_each);
}
// A piece this long takes far longer than the call of its kernel.
template <class T>
constexpr index_t pieces_of_vector(index_t threads, index_t n) {
  return pieces_of(threads, n, 48 * 1024 / sizeof(T));
}
// All begin on a line of the cache if the vector does: kernels take up to a third longer otherwise.
template <class T>
constexpr range piece_of_vector(index_t n, index_t pieces, index_t piece) {
  return split::last_takes_rest(n, pieces, piece, 64 / sizeof(T));
}

// body(piece) for the numbers of all pieces, neighbours on one thread. Together they read and write about `bytes`.
template <class Body>
void for_each_piece(index_t threads, index_t pieces, index_t bytes, const Body& body) {
  run_on_free_cores(static_cast<int>(threads), static_cast<double>(bytes), [&](int rank, int size) {
    const range mine = split::balanced(pieces, size, rank);
    for (index_t piece = mine.start; piece < mine.end(); ++piece) body(piece);
  });
}

// call(length, x) for each piece of a vector, or call(length, x, y) for the pieces of two.
template <class T, class Call>
void on_parts(int threads, const index_t* n, T* x, const index_t* incx, const Call& call) {
  if (threads <= 1) return call(n, x);
  const index_t pieces = pieces_of_vector<T>(threads, *n);
  for_each_piece(threads, pieces, *n * index_t{sizeof(T)}, [&](index_t piece) {
    const range part = piece_of_vector<T>(*n, pieces, piece);
    call(&part.length, part_of(x, *n, part, *incx));
  });
}
template <class X, class Y, class Call>
void on_parts(int threads, const index_t* n, X* x, const index_t* incx, Y* y, const index_t* incy, const Call& call) {
  if (threads <= 1) return call(n, x, y);
  const index_t pieces = pieces_of_vector<Y>(threads, *n);
  for_each_piece(threads, pieces, 2 * *n * index_t{sizeof(Y)}, [&](index_t piece) {
    const range part = piece_of_vector<Y>(*n, pieces, piece);
    call(&part.length, part_of(x, *n, part, *incx), part_of(y, *n, part, *incy));
  });
}

// Finds a result for each piece of one or two vectors of n elements, find(part, piece), and joins them in order,
// join(results, count).
template <class T, class Find, class Join>
auto reduce(int threads, int vectors, index_t n, const Find& find, const Join& join) {
  if (threads <= 1) return find(range{0, n}, 0);
  using result = decltype(find(range{}, 0));
  constexpr int few = 512;
  const index_t pieces = pieces_of_vector<T>(threads, n);
  result on_stack[few];
  work_array<result> on_heap;
  result* results = on_stack;
  if (pieces > few) {
    on_heap = make_work<result>(pieces);
    if (!on_heap) return find(range{0, n}, 0);
    results = on_heap.get();
  }
  run_on_free_cores(threads, static_cast<double>(vectors * n * index_t{sizeof(T)}), [&](int rank, int size) {
    // Neighbours share a line of memory: each thread writes there a few times only.
    constexpr index_t at_once = 8;
    const range mine = split::balanced(pieces, size, rank);
    for_each_block(mine, at_once, false, [&](range block) {
      result own[at_once];
      for (index_t i = 0; i < block.length; ++i) own[i] = find(piece_of_vector<T>(n, pieces, block.start + i), block.start + i);
      std::copy_n(own, block.length, results + block.start);
    });
  });
  return join(results, pieces);
}

}  // namespace nuq
