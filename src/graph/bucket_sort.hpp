#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <utility>

#include "blas/split.hpp"
#include "sparse_blas/span_of_indices.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

// Very many new lines, which the entries meet in no order: each of them would wait for memory. So entries first go to buckets
// of neighbouring lines, and then each bucket is sorted in a core's own caches. Entries of a line keep their order.
namespace nuq::graph {

// Whether neighbouring entries of a matrix with m positions lie far apart, judged by a few of them.
template <class I>
bool are_scattered(std::int64_t m, const I* index, std::int64_t entries) {
  constexpr std::int64_t many = 1 << 19, samples = 16, length = 1024;
  if (m < many || entries < samples * length) return false;
  int scattered = 0;
  for (std::int64_t s = 0; s < samples; ++s) {
    const auto span = widened(index_span<I>{std::numeric_limits<I>::max(), 0}, index + entries / samples * s, length);
    scattered += span.highest - span.lowest > m / 4;
  }
  return scattered > samples / 2;
}

// False if memory is missing, or most entries have neighbouring positions: one thread would sort them.
template <class P, class I, class V>
bool sort_in_buckets(int threads, std::int64_t n, std::int64_t m, const P* pointer, const I* index, const V* values,
                     P* new_pointer, I* lines, V* moved) {
  using std::int64_t;
  constexpr bool with_values = !std::is_empty_v<V>;
  const int64_t entries = pointer[n] - pointer[0];
  const int shift = std::min<int>(std::bit_width(static_cast<std::uint64_t>(m) >> 10), 16);
  const int64_t width = int64_t{1} << shift, buckets = (m + width - 1) / width;
  const auto places = make_work<int64_t>(threads * buckets), ends = make_work<int64_t>(buckets + 1);
  const std::int64_t base = pointer[0];
  index += base;
  if constexpr (with_values) values += base;
  const auto within = make_work<std::uint16_t>(entries);  // the position in its bucket
  if (!places || !ends || !within) return false;

  const auto share = [&](int64_t part) { return split::balanced(entries, threads, part); };
  run_parts(threads, threads, [&](long part) {
    int64_t* const count = places.get() + part * buckets;
    std::fill_n(count, buckets, int64_t{0});
    const range mine = share(part);
    for (int64_t j = mine.start; j < mine.end(); ++j) ++count[index[j] >> shift];
  });
  int64_t next = ends[0] = 0, largest = 0;
  for (int64_t bucket = 0; bucket < buckets; ++bucket) {
    for (int part = 0; part < threads; ++part) next += std::exchange(places[part * buckets + bucket], next);
    ends[bucket + 1] = next;
    largest = std::max(largest, next - ends[bucket]);
  }
  const auto counts = make_work<P>(threads * width);
  const auto from_lines = make_work<I>(threads * largest);
  const auto from_values = make_work<V>(with_values ? threads * largest : 0);
  if (largest > entries / 2 || !counts || !from_lines || !from_values) return false;

  run_parts(threads, threads, [&](long part) {
    int64_t* const place = places.get() + part * buckets;
    const int64_t end = share(part).end();
    int64_t j = share(part).start;
    for (int64_t line = std::upper_bound(pointer, pointer + n, j + base) - pointer - 1; j < end; ++line)
      for (const int64_t line_end = std::min<int64_t>(pointer[line + 1] - base, end); j < line_end; ++j) {
        const int64_t to = place[index[j] >> shift]++;
        within[to] = static_cast<std::uint16_t>(index[j] & (width - 1));
        lines[to] = static_cast<I>(line);
        if constexpr (with_values) moved[to] = values[j];
      }
  });
  std::atomic<int64_t> taken = 0;
  run_team(threads, [&](int rank, int) {
    P* const place = counts.get() + rank * width;
    I* const old_lines = from_lines.get() + rank * largest;
    V* const old_values = from_values.get() + rank * largest;
    for (int64_t bucket; (bucket = taken.fetch_add(1, std::memory_order_relaxed)) < buckets;) {
      const int64_t start = ends[bucket], count = ends[bucket + 1] - start, first = bucket * width;
      std::fill_n(place, width, P{0});
      for (int64_t j = 0; j < count; ++j) ++place[within[start + j]];
      P sum = static_cast<P>(start);
      for (int64_t i = 0; i < std::min(width, m - first); ++i) {
        new_pointer[first + i] = sum;
        sum += std::exchange(place[i], sum);
      }
      std::copy_n(lines + start, count, old_lines);
      if constexpr (with_values) std::copy_n(moved + start, count, old_values);
      for (int64_t j = 0; j < count; ++j) {
        const P to = place[within[start + j]]++;
        lines[to] = old_lines[j];
        if constexpr (with_values) moved[to] = old_values[j];
      }
    }
  });
  new_pointer[m] = static_cast<P>(entries);
  return true;
}

}  // namespace nuq::graph
