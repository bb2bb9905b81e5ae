#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <limits>

#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// The rows of a square pattern that belongs to somebody else. What its arrays hold counts from `base`, what it answers from 0.
template <class I>
struct pattern_rows {
  I count;
  const I* start;
  const I* columns;
  I base = 0;

  I entries() const { return start[count] - base; }
  I length(I row) const { return start[row + 1] - start[row]; }
  I column(I entry) const { return columns[entry] - base; }
  template <class Visit>
  void for_each_in(I row, const Visit& visit) const {
    for (I e = start[row] - base; e < start[row + 1] - base; ++e) visit(column(e));
  }
};

// Visits the columns of two increasing rows in order, those that stand in both once.
template <class I, class Visit>
void for_each_in_either(const pattern_rows<I>& a, const pattern_rows<I>& b, I row, const Visit& visit) {
  constexpr I behind_all = std::numeric_limits<I>::max();
  I p = a.start[row] - a.base, q = b.start[row] - b.base;
  const I p_end = a.start[row + 1] - a.base, q_end = b.start[row + 1] - b.base;
  while (p < p_end || q < q_end) {
    const I of_a = p < p_end ? a.column(p) : behind_all, of_b = q < q_end ? b.column(q) : behind_all;
    visit(std::min(of_a, of_b));
    p += of_a <= of_b;
    q += of_b <= of_a;
  }
}

// Threads for a walk through so many entries.
template <class I>
int threads_for(I threads, std::int64_t entries) {
  return paying_threads(static_cast<int>(std::clamp<I>(threads, 1, 1024)), 0, 16.0 * static_cast<double>(entries));
}

// Calls body(row) of the object that make() gives each thread, for all rows, a hundred at a time: some rows are much longer
// than others. Rows only grow for a thread. False: one of the objects had no memory, and rows may have been left out.
template <class I, class Make>
[[nodiscard]] bool for_each_row(I count, int threads, const Make& make) {
  constexpr std::int64_t chunk = 100;
  std::atomic<std::int64_t> next{0};
  std::atomic<bool> complete{true};
  run_team(threads, [&](int, int) {
    auto body = make();
    if (!body) return complete.store(false, std::memory_order_relaxed);
    for (std::int64_t row; (row = next.fetch_add(chunk, std::memory_order_relaxed)) < count;)
      for (const std::int64_t end = std::min<std::int64_t>(row + chunk, count); row < end; ++row) body(static_cast<I>(row));
  });
  return complete;
}

// Writes one list for each row. make() gives each thread an object: body(row, take) passes the list's members to `take`. Each
// list is made twice, once to count its members. reserve(total) answers the place for all lists, or null. False: no memory, or
// more members than I can count.
template <class I, class Make, class Reserve>
[[nodiscard]] bool write_lists(I count, int threads, I* start, const Make& make, const Reserve& reserve) {
  const auto pass = [&](const auto& use) {
    return for_each_row(count, threads, [&] {
      struct row_walk {
        decltype(make()) body;
        decltype(use) use_row;
        explicit operator bool() const { return static_cast<bool>(body); }
        void operator()(I row) { use_row(body, row); }
      };
      return row_walk{make(), use};
    });
  };
  const bool counted = pass([&](auto& body, I row) {
    I length = 0;
    body(row, [&](I) { ++length; });
    start[row + 1] = length;
  });
  if (!counted) return false;
  std::int64_t total = 0;
  start[0] = 0;
  for (I row = 0; row < count; ++row) {
    total += start[row + 1];
    if (total > std::numeric_limits<I>::max()) return false;
    start[row + 1] = static_cast<I>(total);
  }
  I* lists = reserve(static_cast<I>(total));
  return lists != nullptr && pass([&](auto& body, I row) {
           I* next = lists + start[row];
           body(row, [&](I member) { *next++ = member; });
         });
}

// Bodies that need no memory of their own.
template <class Body>
struct always_ready : Body {
  explicit operator bool() const { return true; }
};
template <class Body>
always_ready(Body) -> always_ready<Body>;

// The rows in which each column stands, increasing. Every thread counts a share of the rows by itself, so that it knows where
// its rows go. False: no memory.
template <class I>
[[nodiscard]] bool transpose(const pattern_rows<I>& a, int threads, I* start, I* rows) {
  const std::int64_t n = a.count;
  // The counts of all parts together stay shorter than the pattern.
  const long parts = std::clamp<long>(a.entries() / std::max<std::int64_t>(n, 1), 1, std::max(threads, 1));
  const auto next = make_work<I>(parts * n);
  if (!next) return false;
  const auto for_each_entry_of = [&](long part, const auto& visit) {
    for (I row = static_cast<I>(n * part / parts), end = static_cast<I>(n * (part + 1) / parts); row < end; ++row)
      a.for_each_in(row, [&](I column) { visit(row, next[part * n + column]); });
  };
  run_parts(threads, parts, [&](long part) {
    std::fill_n(next.get() + part * n, n, I{0});
    for_each_entry_of(part, [](I, I& count) { ++count; });
  });
  I place = 0;
  for (std::int64_t column = 0; column < n; ++column) {
    start[column] = place;
    for (long part = 0; part < parts; ++part) {
      const I count = next[part * n + column];
      next[part * n + column] = place;
      place += count;
    }
  }
  start[n] = place;
  run_parts(threads, parts, [&](long part) { for_each_entry_of(part, [&](I row, I& to) { rows[to++] = row; }); });
  return true;
}

}  // namespace nuq::solver
