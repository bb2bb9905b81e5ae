#include "platform/core/solver/ordering/approximate_degree.hpp"

#include <amd.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "threading/work_array.hpp"

namespace nuq::solver::ordering {
namespace {

// Multiplications for each column of the factor. Grids in space pass it from some 20 points along each side on, flat ones at a
// million points: then a dissection's factor takes half the work, and is made more than once.
constexpr double most_work = 10'000;
constexpr double most_work_once = 100'000;  // half of it takes less time than a dissection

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

// Multiplications: all that a factor will take, infinitely many where memory is missing, and those of its largest full part.
struct factor_work {
  double all, of_full_part;
};

template <class I>
factor_work find_order(I n, const I* start, const I* neighbours, I* node_at, I* place_of) {
  // A fifth more than the graph saves most searches for free room.
  const std::int64_t entries = start[n] - 1, room = entries + entries / 5 + n + 1;
  constexpr factor_work infinite{std::numeric_limits<double>::infinity(), 0};
  if (room > std::numeric_limits<I>::max()) return infinite;
  const auto memory = make_work<I>(room + 7 * std::int64_t{n});
  if (!memory) return infinite;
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
  return {info[AMD_NMULTSUBS_LDL] + info[AMD_NDIV], std::pow(info[AMD_DMAX], 3) / 6};
}

// A smaller graph, in which nodes with the same number are one, and those without a number don't stand.
template <class I>
class small_picture {
 public:
  small_picture(I n, const I* start, const I* neighbours)
      : start_(start), neighbours_(neighbours), number_(make_work<I>(n)), numbered_(make_work<I>(n)) {
    if (*this) std::fill_n(number_.get(), n, I{0});
  }
  explicit operator bool() const { return number_ && numbered_; }

  bool has(I node) const { return number_[node] != 0; }
  // Numbers a node and those that are nearest to it, `most` in all: alike, or one by one.
  void add_near(I node, I most, bool alike) {
    const I begin = end_;
    const auto add = [&](I other) {
      if (has(other) || end_ == begin + most) return;
      number_[other] = count_ += !alike || end_ == begin;
      numbered_[end_++] = other;
    };
    add(node);
    for (I k = begin; k < end_ && end_ < begin + most; ++k) each_neighbour(numbered_[k], add);
  }
  I count() const { return count_; }

  // The multiplications that its factor takes, or infinity where memory is missing.
  double find_work() const {
    std::int64_t entries = 0;
    for (I k = 0; k < end_; ++k) entries += start_[numbered_[k] + 1] - start_[numbered_[k]];
    const auto neighbours = make_work<I>(entries), numbers = make_work<I>(4 * std::int64_t{count_} + 1);
    if (!neighbours || !numbers) return std::numeric_limits<double>::infinity();
    I *const start = numbers.get(), *const seen_by = start + count_ + 1, *const node_at = seen_by + count_,
             *const place_of = node_at + count_;
    std::fill_n(seen_by, count_, I{0});
    I next = 0;
    for (I k = 0, last = 0; k < end_; ++k) {
      const I own = number_[numbered_[k]];
      if (own != last) start[own - 1] = next + 1, seen_by[own - 1] = last = own;
      each_neighbour(numbered_[k], [&](I node) {
        const I other = number_[node];
        if (other != 0 && std::exchange(seen_by[other - 1], own) != own) neighbours[next++] = other;
      });
    }
    start[count_] = next + 1;
    return find_order(count_, start, neighbours.get(), node_at, place_of).all;
  }

 private:
  template <class Visit>
  void each_neighbour(I node, const Visit& visit) const {
    for (I e = start_[node] - 1; e < start_[node + 1] - 1; ++e) visit(neighbours_[e] - 1);
  }

  const I *const start_, *const neighbours_;
  const work_array<I> number_, numbered_;
  I count_ = 0, end_ = 0;  // numbers, and nodes that have one
};

// Large grids in space show what they are in any small part.
template <class I>
bool has_heavy_part(I n, const I* start, const I* neighbours) {
  constexpr I part = 4000;
  // Multiplications for each column: parts of grids in space have twice as many, those of flat ones a seventh.
  constexpr double heavy = 1500;
  small_picture<I> picture(n, start, neighbours);
  if (!picture) return false;
  picture.add_near(n / 2, part, false);
  return picture.count() == part && picture.find_work() > heavy * part;
}

// Far entries, as in networks, tie up a graph whose parts are light. That is seen where near nodes are merged.
template <class I>
bool is_tied_up(I n, const I* start, const I* neighbours) {
  constexpr I near = 16;
  small_picture<I> picture(n, start, neighbours);
  if (!picture) return false;
  for (I node = 0; node < n; ++node) {
    if (picture.has(node)) continue;
    picture.add_near(node, near, true);
    if (picture.count() > n / 7) return false;  // trees and stars
  }
  // Separators grow like those of flat grids, at least. This foresees up to three times the work.
  const double scale = std::pow(static_cast<double>(n) / static_cast<double>(picture.count()), 1.5);
  return picture.find_work() * scale > 2.5 * most_work * static_cast<double>(n);
}

// Minimum degree looks through a long row again whenever one of its neighbours is eliminated before it: those that have much
// shorter rows. A dissection takes as long as some looks at all entries, and finds as light a factor.
template <class I>
bool has_long_rows(I n, const I* start, const I* neighbours) {
  constexpr I most_looks = 75;
  const double put_aside = 10 * std::sqrt(static_cast<double>(n));  // longer ones aren't looked at
  const auto length = [&](I node) { return start[node + 1] - start[node]; };
  // Nodes with the same neighbours, as the unknowns of one point have, are soon one to it.
  const auto is_like_last = [&](I node) {
    if (node == 0 || length(node) != length(node - 1)) return false;
    const I *const own = neighbours + start[node] - 1, *const last = neighbours + start[node - 1] - 1;
    return std::equal(own, own + length(node), last, [&](I a, I b) { return a == b || (a == node && b == node + 1); });
  };
  double looks = 0;
  for (I node = 0; node < n; ++node) {
    const I own = length(node);
    if (own <= most_looks || static_cast<double>(own) > put_aside || is_like_last(node)) continue;
    const I* const first = neighbours + start[node] - 1;
    const auto times = std::count_if(first, first + own, [&](I other) { return length(other - 1) <= own / 2; });
    looks += static_cast<double>(own) * static_cast<double>(times);
  }
  return looks > most_looks * (static_cast<double>(start[n]) + static_cast<double>(n));
}

template <class I>
bool order(I n, const I* start, const I* neighbours, I* node_at, I* place_of, bool is_factored_once) {
  if (has_long_rows(n, start, neighbours)) return false;
  // That saves an order which only one thread can find, and which is given up in the end.
  constexpr I least_foreseen = 20'000;
  if (n >= least_foreseen && (has_heavy_part(n, start, neighbours) || is_tied_up(n, start, neighbours))) return false;
  const factor_work work = find_order(n, start, neighbours, node_at, place_of);
  const double count = static_cast<double>(n);
  const bool is_nearly_full =
      std::isfinite(work.all) && work.all > count * count * count / 12;  // half of a full matrix: no order helps
  // Networks with hubs end in a full part, which a dissection makes larger. That of a grid takes a third of the work.
  const bool ends_full = work.all <= 1.2 * work.of_full_part;
  return work.all <= (is_factored_once ? most_work_once : most_work) * count || is_nearly_full || ends_full;
}

}  // namespace
}  // namespace nuq::solver::ordering

bool nuq_core_order_by_degree(std::int64_t count, const std::int64_t* start, const std::int64_t* neighbours,
                              std::int64_t* node_at, std::int64_t* place_of, bool is_factored_once) {
  return nuq::solver::ordering::order(count, start, neighbours, node_at, place_of, is_factored_once);
}
bool nuq_core_order_by_degree_lp64(std::int32_t count, const std::int32_t* start, const std::int32_t* neighbours,
                                   std::int32_t* node_at, std::int32_t* place_of, bool is_factored_once) {
  return nuq::solver::ordering::order(count, start, neighbours, node_at, place_of, is_factored_once);
}
