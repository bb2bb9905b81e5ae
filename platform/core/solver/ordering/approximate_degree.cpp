#include "platform/core/solver/ordering/approximate_degree.hpp"

#include <amd.h>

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

template <class I>
bool order(I n, const I* start, const I* neighbours, I* node_at, I* place_of) {
  // A fifth more than the graph saves most searches for free room.
  const std::int64_t entries = start[n] - 1, room = entries + entries / 5 + n + 1;
  if (room > std::numeric_limits<I>::max()) return false;
  const auto memory = make_work<I>(room + 7 * std::int64_t{n});
  if (!memory) return false;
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
  const double work = info[AMD_NMULTSUBS_LDL] + info[AMD_NDIV], count = static_cast<double>(n);
  const bool is_nearly_full = work > count * count * count / 12;  // half of what a full matrix takes: no order helps
  if (work > most_work * count && !is_nearly_full) return false;
  for (I place = 0; place < n; ++place) place_of[node_at[place]++] = place + 1;
  return true;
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
