// Block sizes and crossovers of the threaded LAPACK, measured by bench/lapack/: one table, whose answers tests can replace.

#include <algorithm>
#include <array>
#include <iterator>
#include <limits>
#include <string>

#include "blas/round_up.hpp"
#include "platform/core/lapack/services.hpp"
#include "platform/core/services.h"
#include "platform/core/test_controls.h"

namespace nuq {
namespace {

using namespace query;

constexpr index_t no_limit = std::numeric_limits<std::int32_t>::max();

struct row {
  const char* routine;  // ? stands for any letter
  int query;
  index_t answer;
};

// The first row that fits counts. Where a factorization asks for its panel width, that is its block size: ?GETRF, block is for
// getrf_ib and getrfnpi alone.
constexpr row table[] = {
    {"?GETRF", block, 128},
    {"?GETRF", head_start, 0},
    {"?GETRF", packing, 2750},
    {"?GETRFNPI", crossover, 1000},  // columns to eliminate
    {"?GETRF", crossover, 400},      // asked as a question: 1 below it
    {"?GEQRF", crossover, 300},
    {"?POTRF", crossover, 450},
    {"?PPTRF", crossover, 300},
    {"?PPTRS", crossover, 300},
    {"?GBTRF", block, 32},
    {"?PPTRF", block, 96},
    {"?PPTRS", block, 96},
    {"?TRTRI", block, 160},
    {"?GETSQR", block, 10},  // as by number
    {"?SYTRD", crossover, 600},
    {"?HETRD", crossover, 600},
    {"?SYTRD", block, 32},
    {"?HETRD", block, 32},
    {"?SPTRD", block, 32},
    {"?HPTRD", block, 32},
    {"?ORG??", crossover, 0},
    {"?UNG??", crossover, 0},
    {"?SYTD2", crossover, 200},
    {"?HETD2", crossover, 200},
    {"?LATRD", crossover, no_limit},  // the largest order for threads
    {"?LABRD", crossover, 300},
    {"?GGHRD", crossover, 450},
    {"?HGEQZ", crossover, 450},
    {"?GGHRD", block, 32},
    {"?HGEQZ", block, 32},
    {"?LASET", scheme, 1},  // 1: threads allowed
    {"?LASET", crossover, 64},
    {"?LAED0", leaf, 25},
    {"??BTRS", crossover, 4},  // right-hand sides from which threads pay; so the next four
    {"?GTTRS", crossover, 4},
    {"?PTTRS", crossover, 4},
    {"?DTTRSB", crossover, 4},
    {"?GBBRDM", smallest_block, 8},  // sweeps whose reflectors are applied together

    {"?GETRF", by_number + panel_width, 128},
    {"?GEQRF", by_number + panel_width, 128},
    {"?GETRF", by_number + smallest_panel_width, 32},
    {"?GEQRF", by_number + smallest_panel_width, 32},
    {"?GE?RF", by_number + 7, 100},        // width of the last panels, in percent of the first
    {"?GE?RF", by_number + 10, 100},       // likewise of the panels that are taken together
    {"?GETSQR", by_number + 2, 10},        // least height of a panel, in widths of the matrix
    {"?GETSQR", by_number + 6, no_limit},  // blocks of rows: one for each thread
    {"?COMPACT", by_number + 9, -2},       // cap on threads: none
    {"?POTRF", by_number + 3, 160},        // tile
    {"?TPTRS", by_number + 8, 8},          // right-hand sides from which threads take columns

    {"*", block, 64},
    {"*", smallest_block, 2},
    {"*", crossover, 300},
    {"*", thread_cap, no_limit},
    {"*", leaf, 25},
    {"*", scheme, 0},
    {"*", by_number + smallest_factoring_team, 1},
    {"*", by_number + largest_factoring_team, 1},
    {"*", by_number + smallest_updating_team, 1},
    {"*", by_number + largest_updating_team, 1},
};

bool fits(const char* pattern, const char* name) {
  if (*pattern == '*') return true;
  for (; *pattern && *name; ++pattern, ++name) {
    if (*pattern != '?' && *pattern != *name) return false;
  }
  return *pattern == *name;
}

index_t from_table(const char* name, int query) {
  const auto found =
      std::find_if(std::begin(table), std::end(table), [=](const row& r) { return r.query == query && fits(r.routine, name); });
  return found == std::end(table) ? 0 : found->answer;
}

// `usual` makes the answer out of the table's one.
template <class Usual>
index_t answer(const char* name, int query, Usual usual) {
  index_t chosen;
  const auto chosen_by_test = nuq_core_test_controls()->tuning;
  if (chosen_by_test && chosen_by_test(name, query, &chosen)) return chosen;
  return usual(from_table(name, query));
}

index_t answer(const char* name, index_t query) {
  return answer(name, static_cast<int>(query), [](index_t listed) { return listed; });
}

// Smaller matrices have enough panels or tiles for all threads only when these are narrow.
index_t width_for(index_t order, index_t parts, index_t narrowest, index_t widest) {
  constexpr index_t step = 16;
  return std::clamp(order / parts / step * step, narrowest, widest);
}

// Rows of one of GETSQR's panels, which follow each other. The more there are, the more their rounding errors add up, and the
// longer the small triangles between them take; but a panel should stay in the second cache.
index_t panel_height(index_t m, index_t n, index_t least_widths) {
  constexpr index_t usual_widths = 32, high = 3200, elements = 60'000;
  const index_t usual = std::max(std::min(usual_widths * n, high), elements / std::max<index_t>(n, 1));
  return std::min(std::max(usual, least_widths * n), m);
}

std::string name_of(index_t precision, index_t routine) {
  constexpr std::array names = {"COMPACT", "GETSQR", "GEQRF", "GETRF", "POTRF", "TPTRS"};
  return "SDCZ"[precision] + std::string(names[routine]);
}

}  // namespace
}  // namespace nuq

extern "C" {

nuq::index_t nuq_lapack_ilaenv(nuq::family::ints query, const char* name, const char* options, nuq::family::ints n1,
                               nuq::family::ints n2, nuq::family::ints n3, nuq::family::ints n4) {
  if (nuq::fits("CPU", name)) return nuq_serv_cpu_detect();
  const bool is_lu = nuq::fits("?GETRF", name);
  return nuq::answer(name, static_cast<int>(*query), [=](nuq::index_t listed) -> nuq::index_t {
    // A tall matrix has few panels, each of which keeps all threads busy: nothing is gained by taking them side by side. For LU
    // that is so up to four panels.
    const bool is_tall = *n1 > 3 * *n2;
    constexpr nuq::index_t four_panels = 256;
    if (is_lu && *query == nuq::query::crossover) return (is_tall && *n2 <= four_panels) || std::max(*n1, *n2) < listed;
    if (*query == nuq::query::block && nuq::fits("?TRTRI", name)) {
      // One thread inverts a small triangle before a team has shared it out: a single tile.
      constexpr nuq::index_t small = 300;
      return *n1 < small ? small : nuq::width_for(*n1, 7, 64, listed);
    }
    // Asked with 1 for the height of the panels, with 2 for the number of blocks.
    if (*query == nuq::query::block && nuq::fits("?GETSQR", name))
      return *n4 == 1 ? nuq::panel_height(*n1, *n2, listed) : nuq::no_limit;
    // Fewer reflectors make no block: work space for a whole one would often be larger than the matrix.
    if (*query == nuq::query::block && (nuq::fits("?ORG??", name) || nuq::fits("?UNG??", name)))
      return std::clamp<nuq::index_t>(*n3, 1, listed);
    // With the option P for blocks within blocks.
    if (is_lu && *query == nuq::query::block && *options == 'P' && *n2 <= listed) return *n2 > 32 ? 32 : 8;
    if (is_tall && *query == nuq::query::crossover && nuq::fits("?GEQRF", name)) return nuq::no_limit;
    return listed;
  });
}

nuq::index_t nuq_lapack_ilaenv_dttrsb(nuq::family::ints query, const char* name, const char*, nuq::family::ints,
                                      nuq::family::ints, nuq::family::ints, nuq::family::ints) {
  return nuq::answer(name, *query);
}

nuq::index_t nuq_lapack_ilaenv_gbbrdm(nuq::family::ints query, const char* name, const char*, nuq::family::ints,
                                      nuq::family::ints, nuq::family::ints, nuq::family::ints) {
  return nuq::answer(name, *query);
}

nuq::index_t nuq_lapack_ilaenv_dt(nuq::index_t precision, nuq::index_t routine, nuq::index_t query, nuq::index_t m,
                                  nuq::index_t n) {
  const std::string name = nuq::name_of(precision, routine);
  const int number = nuq::query::by_number + static_cast<int>(query);
  return nuq::answer(name.c_str(), number, [&](nuq::index_t listed) {
    constexpr nuq::index_t large = 3000;
    const nuq::index_t order = std::min(m, n);
    if (nuq::fits("?GETSQR", name.c_str()) && number == nuq::query::by_number + 2)
      return nuq::quotient_up(nuq::panel_height(m, n, listed), std::max<nuq::index_t>(n, 1));
    if (number != nuq::query::by_number + nuq::query::panel_width) return listed;
    if (nuq::fits("?GEQRF", name.c_str())) return nuq::width_for(order, 20, 32, listed);
    return nuq::fits("?GETRF", name.c_str()) && order < large ? listed / 2 : listed;
  });
}

nuq::index_t nuq_lapack_ilaenv_dt_f(nuq::family::ints precision, nuq::family::ints routine, nuq::family::ints query,
                                    nuq::family::ints, nuq::family::ints n) {
  const std::string name = nuq::name_of(*precision, *routine);
  constexpr int tile = 3;
  return nuq::answer(name.c_str(), nuq::query::by_number + static_cast<int>(*query), [&](nuq::index_t listed) {
    return *query == tile && nuq::fits("?POTRF", name.c_str()) ? nuq::width_for(*n, 10, 96, listed) : listed;
  });
}

}  // extern "C"
