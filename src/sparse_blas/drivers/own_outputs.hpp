#pragma once

#include <array>

#include "blas/level2/partial_sums.hpp"
#include "sparse_blas/drivers/frame.hpp"
#include "threading/work_array.hpp"

// Products whose entries add to rows anywhere. One thread adds to y, the others have outputs of their own, which a second
// region adds to y in the order of the threads. Without memory for them, one thread does it all.
namespace nuq::sparse_driver {

// Whole copies of y. cut(parts, part) gives a thread's share of the work, call(share, output, is_y) does it.
template <class T, class I, class Cut, class Call>
void with_copies(index_t threads, index_t length, T* y, const Cut& cut, const Call& call) {
  const work_array<T> copies = threads > 1 ? make_work<T>((threads - 1) * length) : nullptr;
  if (!copies) return call(cut(1, 0), y, true);
  int parts = 1;
  run_team(static_cast<int>(threads), [&](int rank, int size) {
    if (rank == 0) parts = size;
    const bool is_last = rank == size - 1;
    call(cut(size, rank), is_last ? y : &copies[rank * length], is_last);
  });
  if (parts == 1) return;
  add_partial_sums<T>(threads, parts, length, [&](range share) {
    const I team = parts, stride = static_cast<I>(length);
    call_part<I>(buffer_kernels<T, I>::split_par, share, &team, &stride, copies.get(), y);
  });
}

// Rows of a triangle reach only the beginning of y (lower) or its end (upper), which shortens the outputs: thread t of T has
// those up to the end of its own rows, or from their start on. The last thread of a lower triangle and the first of an upper
// one reach all of y and add to it.
struct slices {
  static constexpr index_t most_threads = 1024;  // those that the table of outputs has room for

  index_t elements, chunk, parts;  // of y, of one thread's rows
  bool upper;

  bool owns_y(index_t t) const { return t == (upper ? 0 : parts - 1); }
  index_t start(index_t t) const { return upper ? t * chunk : 0; }
  index_t length(index_t t) const { return owns_y(t) ? elements : upper ? elements - t * chunk : (t + 1) * chunk; }
  // Where an output begins in the one block that holds all.
  index_t place(index_t t) const { return upper ? (t - 1) * elements - chunk * (t - 1) * t / 2 : chunk * t * (t + 1) / 2; }
  // A team of any size up to `threads` finds room.
  static index_t room(index_t threads, index_t elements, index_t lb) {
    return (threads - 1) * (elements + threads * lb) / 2 + 1;
  }
};

// call(rows, output, start, length, is_y) for each thread; y has m * lb elements, of which the output holds `length` from
// `start` on.
template <class T, class I, class Call>
void with_slices(index_t threads, index_t m, index_t lb, bool upper, T* y, const Call& call) {
  const index_t elements = m * lb;
  threads = std::min(threads, slices::most_threads);
  const work_array<T> block = threads > 1 ? make_work<T>(slices::room(threads, elements, lb)) : nullptr;
  if (!block) return call(range{0, m}, y, 0, elements, true);
  std::array<const T*, slices::most_threads> outputs;
  index_t parts = 1;
  run_team(static_cast<int>(threads), [&](int rank, int size) {
    if (rank == 0) parts = size;
    const slices own{elements, m / size * lb, size, upper};
    T* output = own.owns_y(rank) ? y : &block[own.place(rank)];
    outputs[rank] = output;
    call(split::last_takes_rest(m, size, rank), output, own.start(rank), own.length(rank), output == y);
  });
  // Slice s of y lacks what other threads have for it.
  const I chunk = static_cast<I>(m / parts * lb), team = static_cast<I>(parts), all = static_cast<I>(elements);
  run_parts(m > 1000 ? static_cast<int>(threads) : 1, parts - 1, [&](long part) {
    const I slice = static_cast<I>(part + 1);
    const I length = slice == team - 1 ? all - slice * chunk : chunk;
    if (upper)
      buffer_kernels<T, I>::split_symu_par(&length, &chunk, &slice, &all, outputs.data(), y + index_t{slice} * chunk);
    else
      buffer_kernels<T, I>::split_syml_par(&team, &chunk, &slice, &all, outputs.data(), y + part * chunk);
  });
}

}  // namespace nuq::sparse_driver
