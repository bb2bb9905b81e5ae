#pragma once

#include <nuq/service.h>

#include <array>
#include <atomic>

#include "blas/round_up.hpp"
#include "sparse_blas/split.hpp"
#include "threading/paying_threads.hpp"
#include "threading/sized_parts.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

// Products in which each stored line writes its own places of the result, so that threads share the lines and never meet.
namespace nuq {

// Where an inspector stores how lines are shared out: the bounds of all parts from place 0 on, their number at the end.
inline constexpr int partition_size = 1024, partition_count = partition_size - 1;

// Cores differ in speed, and rows without one pointer can't be cut by their entries: whoever is free takes the next part.
inline constexpr int parts_a_thread = 4;

template <class I>
struct line_parts {
  int threads, count;
  const I* stored;  // null: the parts are cut when they are needed
  const I *starts, *ends;
  index_t lines;

  range operator[](int part) const {
    if (stored) return {stored[part], stored[part + 1] - stored[part]};
    return split::one_pointer(starts, ends) ? split::rows_by_entries(starts, lines, count, part)
                                            : split::proportional(lines, count, part);
  }
};

// About how many entries there are. Lines in any order are judged by a few of them.
template <class I>
index_t entries_about(const I* starts, const I* ends, index_t lines) {
  if (lines < 1) return 0;
  if (split::one_pointer(starts, ends)) return index_t{starts[lines]} - starts[0];
  const index_t step = quotient_up(lines, 64);
  index_t sum = 0, count = 0;
  for (index_t line = 0; line < lines; line += step, ++count) sum += std::max<I>(ends[line] - starts[line], 0);
  return sum * lines / count;
}

// What a product of so many entries with `columns` columns reads and writes.
template <class T, class I>
double product_bytes(index_t entries, index_t block_elements = 1, index_t columns = 1) {
  return static_cast<double>(entries) * static_cast<double>(block_elements) *
         static_cast<double>(sizeof(T) * (1 + columns) + sizeof(I));
}
// The threads that it pays for.
template <class T, class I>
int paying_for(int threads, index_t entries, index_t block_elements = 1, index_t columns = 1) {
  const double work = 2 * static_cast<double>(entries) * static_cast<double>(block_elements) * static_cast<double>(columns);
  return paying_threads(threads, work, product_bytes<T, I>(entries, block_elements, columns));
}

// The same for work whose threads wait for each other after each of so many stages. That takes as long as to call a team: one
// whose stages are short had better not be called.
template <class T, class I>
int paying_for_stages(index_t stages, index_t entries, index_t block_elements = 1) {
  const int threads = nuq_serv_get_max_threads();
  const double time = time_for(product_bytes<T, I>(entries, block_elements));
  if (threads_by_size(threads, time / static_cast<double>(std::max<index_t>(stages, 1)), nuq_core_least_share) < 2) return 1;
  return threads_that_pay_for(time, threads);
}

// Cut as `paying` threads need it, for the team that is called.
template <class I>
line_parts<I> cut_for(int paying, int threads, const I* partition, const I* starts, const I* ends, index_t lines) {
  const int count = paying < 2 ? 1 : partition ? static_cast<int>(partition[partition_count]) : paying * parts_a_thread;
  return {threads, count, paying < 2 ? nullptr : partition, starts, ends, lines};
}

template <class T, class I>
line_parts<I> parts_of(const I* partition, const I* starts, const I* ends, index_t lines, index_t block_elements = 1,
                       index_t columns = 1) {
  const int threads = paying_for<T, I>(nuq_serv_get_max_threads(), entries_about(starts, ends, lines), block_elements, columns);
  return cut_for(threads, threads, partition, starts, ends, lines);
}
// For sums over all lines, which show the cut.
template <class T, class I>
line_parts<I> parts_of_sum(const I* partition, const I* starts, const I* ends, index_t lines) {
  const sized_parts work(nuq_serv_get_max_threads(), product_bytes<T, I>(entries_about(starts, ends, lines)));
  return cut_for(static_cast<int>(work.parts), work.threads, partition, starts, ends, lines);
}

// run(part) for all parts, on any team. In every call a thread begins with the same ones, which its caches may still hold from
// the last; then it helps the others.
template <class Run>
void take_parts(int threads, int count, const Run& run) {
  if (threads < 2 || count < 2) {
    for (int part = 0; part < count; ++part) run(part);
    return;
  }
  constexpr int most_shares = 64;
  struct alignas(64) share {
    std::atomic<int> next;
    int end;
  };
  std::array<share, most_shares> shares;
  const int sharing = std::min({threads, count, most_shares});
  for (int i = 0; i < sharing; ++i) {
    const range own = split::proportional(count, sharing, i);
    shares[i].next.store(static_cast<int>(own.start), std::memory_order_relaxed);
    shares[i].end = static_cast<int>(own.end());
  }
  run_team(std::min(threads, count), [&](int rank, int) {
    for (int i = 0; i < sharing; ++i) {
      share& from = shares[(rank + i) % sharing];
      while (from.next.load(std::memory_order_relaxed) < from.end)
        if (const int part = from.next.fetch_add(1, std::memory_order_relaxed); part < from.end) run(part);
    }
  });
}

template <class I, class Run>
void for_own_lines(const line_parts<I>& parts, const Run& run) {
  take_parts(parts.threads, parts.count, [&](int part) { run(parts[part]); });
}

// run(lines, columns) for dense matrices by columns. Kernels pass the lines once for every four columns. Threads finish these
// before they go on: where indices lead anywhere, more columns don't fit their caches.
template <class I, class Run>
void for_own_lines_by_columns(const line_parts<I>& parts, index_t columns, const Run& run) {
  constexpr index_t a_pass = 4, most_groups = 1024;
  const index_t width = a_pass * (columns / (a_pass * most_groups) + 1);
  const int groups = static_cast<int>(quotient_up(columns, width));
  take_parts(parts.threads, groups * parts.count, [&](int part) {
    const index_t column = part / parts.count * width;
    run(parts[part % parts.count], range{column, std::min(width, columns - column)});
  });
}

// The sum of what share(part) answers, added in the order of the parts. Without memory for the shares one thread forms them
// all.
template <class T, class Share>
T sum_of_parts(int threads, int count, const Share& share) {
  T sum{};
  const work_array<T> shares = threads > 1 && count > 1 ? make_work<T>(count) : nullptr;
  if (shares) take_parts(threads, count, [&](int part) { shares[part] = share(part); });
  for (int part = 0; part < count; ++part) sum += shares ? shares[part] : share(part);
  return sum;
}

}  // namespace nuq
