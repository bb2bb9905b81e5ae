#include "platform/core/solver/ordering/approximate_degree.hpp"

#include <amd.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "threading/work_array.hpp"

namespace nuq::solver::ordering {
namespace {

// Multiplications for each column of the factor. Grids in space pass it from some 20 points along each side on, flat ones at a
// million points: then a dissection's factor takes half the work, and is made more than once.
constexpr double most_work = 10'000;

// The archive's functions below the one that users call: they take the graph as we have it, and all memory from us.
void eliminate(int n, int* start, int* lists, int* length, int room, int used, int* nv, int* next, int* last, int* head,
               int* elen, int* degree, int* w, double* info) {
  amd_2(n, start, lists, length, room, used, nv, next, last, head, elen, degree, w, nullptr, info);
}
void eliminate(std::int64_t n, std::int64_t* start, std::int64_t* lists, std::int64_t* length, std::int64_t room,
               std::int64_t used, std::int64_t* nv, std::int64_t* next, std::int64_t* last, std::int64_t* head,
               std::int64_t* elen, std::int64_t* degree, std::int64_t* w, double* info) {
  amd_l2(n, start, lists, length, room, used, nv, next, last, head, elen, degree, w, nullptr, info);
}

// The multiplications that the factor will take, or infinity where memory is missing.
template <class I>
double find_order(I n, const I* start, const I* neighbours, I* node_at, I* place_of) {
  // A fifth more than the graph saves most searches for free room.
  const std::int64_t entries = start[n] - 1, room = entries + entries / 5 + n + 1;
  constexpr double infinity = std::numeric_limits<double>::infinity();
  if (room > std::numeric_limits<I>::max()) return infinity;
  const auto memory = make_work<I>(room + 7 * std::int64_t{n});
  if (!memory) return infinity;
  I *const lists = memory.get(), *const begin = lists + room, *const length = begin + n, *const nv = length + n,
           *const head = nv + n, *const elen = head + n, *const degree = elen + n, *const marks = degree + n;
  for (I node = 0; node < n; ++node) {
    begin[node] = start[node] - 1;
    length[node] = start[node + 1] - start[node];
  }
  for (I e = 0; e < entries; ++e) lists[e] = neighbours[e] - 1;
  double info[AMD_INFO];
  eliminate(n, begin, lists, length, static_cast<I>(room), static_cast<I>(entries), nv, place_of, node_at, head, elen, degree,
            marks, info);
  for (I place = 0; place < n; ++place) place_of[node_at[place]++] = place + 1;
  return info[AMD_NMULTSUBS_LDL] + info[AMD_NDIV];
}

// Large grids in space show what they are in any small part. That saves an order which only one thread can find, and which is
// given up in the end.
template <class I>
bool has_heavy_part(I n, const I* start, const I* neighbours) {
  constexpr I part = 4000, least_order = 20'000;
  // Multiplications for each column: parts of grids in space have twice as many, those of flat ones a seventh.
  constexpr double heavy = 1500;
  if (n < least_order) return false;
  const auto number = make_work<I>(n), reached = make_work<I>(4 * part + 1);
  if (!number || !reached) return false;
  std::fill_n(number.get(), n, I{0});
  I count = 1;
  std::int64_t entries = 0;
  reached[0] = n / 2;
  number[n / 2] = 1;
  const auto each_neighbour = [&](I k, const auto& visit) {
    for (I e = start[reached[k]] - 1; e < start[reached[k] + 1] - 1; ++e) visit(neighbours[e] - 1);
  };
  for (I k = 0; k < count; ++k) {
    entries += start[reached[k] + 1] - start[reached[k]];
    each_neighbour(k, [&](I node) {
      if (number[node] != 0 || count == part) return;
      reached[count++] = node;
      number[node] = count;
    });
  }
  const auto inner = make_work<I>(entries);
  if (count < part || !inner) return false;
  I *const inner_start = reached.get() + part, *const node_at = inner_start + part + 1, *const place_of = node_at + part;
  I next = 0;
  for (I k = 0; k < part; ++k) {
    inner_start[k] = next + 1;
    each_neighbour(k, [&](I node) {
      if (number[node] != 0) inner[next++] = number[node];
    });
  }
  inner_start[part] = next + 1;
  return find_order(part, inner_start, inner.get(), node_at, place_of) > heavy * part;
}

template <class I>
bool order(I n, const I* start, const I* neighbours, I* node_at, I* place_of) {
  if (has_heavy_part(n, start, neighbours)) return false;
  const double work = find_order(n, start, neighbours, node_at, place_of), count = static_cast<double>(n);
  const bool is_nearly_full =
      std::isfinite(work) && work > count * count * count / 12;  // half of a full matrix: no order helps
  return work <= most_work * count || is_nearly_full;
}

}  // namespace
}  // namespace nuq::solver::ordering

bool nuq_core_order_by_degree(std::int64_t count, const std::int64_t* start, const std::int64_t* neighbours,
                              std::int64_t* node_at, std::int64_t* place_of) {
  return nuq::solver::ordering::order(count, start, neighbours, node_at, place_of);
}
bool nuq_core_order_by_degree_lp64(std::int32_t count, const std::int32_t* start, const std::int32_t* neighbours,
                                   std::int32_t* node_at, std::int32_t* place_of) {
  return nuq::solver::ordering::order(count, start, neighbours, node_at, place_of);
}
