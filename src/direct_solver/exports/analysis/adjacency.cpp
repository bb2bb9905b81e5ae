// The graph of a symmetric pattern: every node's neighbours, without the node itself.

#include <algorithm>

#include "direct_solver/exports/analysis/structure.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

// Both triangles are there: each row loses its diagonal entry, so that its place is known beforehand.
template <class I>
void drop_diagonals(I n, int threads, const I* start, const I* columns, I* list_start, I* neighbours) {
  run_team(threads, [&](int rank, int size) {
    const I begin = static_cast<I>(static_cast<std::int64_t>(n) * rank / size);
    const I end = static_cast<I>(static_cast<std::int64_t>(n) * (rank + 1) / size);
    for (I i = begin; i < end; ++i) {
      list_start[i] = start[i] - i;
      std::copy_if(columns + start[i] - 1, columns + start[i + 1] - 1, neighbours + list_start[i] - 1,
                   [&](I column) { return column != i + 1; });
    }
  });
  list_start[n] = start[n] - n;
}

template <class I>
struct upper_triangle {
  I n;
  const I *start, *columns;

  // Each entry of rows `begin` to `end`, from 0, stands in the lists of both its nodes.
  void fill(I begin, I end, I* cursor, I* neighbours) const {
    for (I i = begin; i < end; ++i) {
      for (I e = start[i]; e < start[i + 1] - 1; ++e) {
        const I other = columns[e] - 1;
        neighbours[cursor[i]++ - 1] = other + 1;
        neighbours[cursor[other]++ - 1] = i + 1;
      }
    }
  }

  // list_start[i + 1] = room for the lists up to i.
  void find_starts(I* list_start) const {
    std::fill_n(list_start, n + 1, I{-1});
    for (I e = 0; e < start[n] - 1; ++e) ++list_start[columns[e] - 1];
    I next = 1;
    for (I i = 0; i <= n; ++i) {
      const I here = next;
      if (i < n) next += list_start[i] + (start[i + 1] - start[i]) - 1;
      list_start[i] = here;
    }
  }

  // The rows' upper half writes only to lists of its own nodes, behind what the lower half puts there.
  void fill_in_halves(int threads, I* list_start, I* neighbours, I* work) const {
    const I half = std::max<I>(static_cast<I>(0.48F * static_cast<float>(n)), 1) - 1;
    I *lower = work, *upper = work + n + 1;
    std::copy_n(list_start, n + 1, lower);
    std::copy_n(list_start, n + 1, upper);
    for (I i = 0; i < half; ++i) {
      for (I e = start[i]; e < start[i + 1] - 1; ++e) ++upper[columns[e] - 1];
    }
    run_parts(threads, 2, [&](long part) { part == 0 ? fill(0, half, lower, neighbours) : fill(half, n, upper, neighbours); });
  }

  void run(int threads, bool on_one_thread, I* list_start, I* neighbours, I* work) const {
    find_starts(list_start);
    if (!on_one_thread) return fill_in_halves(threads, list_start, neighbours, work);
    fill(0, n, list_start, neighbours);  // each start has moved to the end of its list, where the next one begins
    std::copy_backward(list_start, list_start + n, list_start + n + 1);
    list_start[0] = 1;
  }
};

template <class I>
void find_neighbours(I n, I threads, bool on_one_thread, const I* start, const I* columns, I* list_start, I* neighbours,
                     I* work, bool is_upper) {
  if (n < 1) {
    list_start[0] = 1;
    return;
  }
  const int team = paying_threads(static_cast<int>(std::max<I>(threads, 1)), 0, 16.0 * static_cast<double>(start[n]));
  if (is_upper) {
    upper_triangle<I>{n, start, columns}.run(team, on_one_thread, list_start, neighbours, work);
  } else {
    drop_diagonals(n, team, start, columns, list_start, neighbours);
  }
}

}  // namespace
}  // namespace nuq

#define NUQ_ADJACENCY(prefix, I)                                                                                          \
  extern "C" void prefix##ladj_mod_zarelo(const I* n, const void*, const void*, const I* threads, const I* on_one_thread, \
                                          const I* start, const I* columns, const void*, I* list_start, I* neighbours,    \
                                          I* work, const I* kind) {                                                       \
    nuq::find_neighbours<I>(*n, *threads, *on_one_thread != 0, start, columns, list_start, neighbours, work, *kind == 1); \
  }
NUQ_FOR_EACH_SOLVER_WIDTH(NUQ_ADJACENCY)
