/*
 * Runs the export that orders a graph by nested dissection, and the dissection routine beneath it,
 * and checks the orders they give. An ordering object makes the call in its constructor and keeps
 * the results; expect_order and expect_tree then test the permutation and the ranges of its parts.
 * The orders must not change with the number of threads, the width of the integers or the base of
 * numbering. Failing allocations are set through shared controls, which must be put back to zero
 * before other work. The last tests call the dissection directly, for a team of its own or from
 * threads that already run.
 */
#include <nuq/direct_solver.h>

#include "direct_solver/exports/analysis/dissection.hpp"
#include "direct_solver/graphs.hpp"
#include "support/teams.hpp"
#include "threading/team.hpp"

namespace nuq::test {
namespace {

void nodend(auto... arguments) {
  // The arguments are dependent, so a call that doesn't fit makes the condition false instead of
  // stopping the build. The pointer types thus choose between the two entry points.
  if constexpr (requires { nuq_pds_metis_nodend_zarelo_hcx(arguments...); })
    nuq_pds_metis_nodend_zarelo_hcx(arguments...);
  else
    nuq_pds_lp64_metis_nodend_zarelo_hcx(arguments...);
}

template <class I>
struct ordering {
  // The call may raise parts, from 3 to 4 for instance, so the tree gets spare room: 4 * 3 + 8 =
  // 20 numbers, where 4 * 4 = 16 are needed.
  std::vector<I> vertex_at, place_of, tree;
  // 77 is no result the tests accept, so a call that forgets to write its error is noticed.
  I parts, error = 77;

  ordering(const graph<I>& g, I wanted_parts, I threads, std::vector<I> options = {0}, I numbering = 0)
      : vertex_at(g.count()), place_of(g.count()), tree(4 * wanted_parts + 8), parts(wanted_parts) {
    const I count = g.count();
    nodend(&count, g.row_start.data(), g.neighbours.data(), &numbering, options.data(), vertex_at.data(), place_of.data(),
           &threads, tree.data(), &parts, &error);
    // parts now holds the number that was really used. Two numbers for each of 2 * parts ranges
    // are kept, which lets whole orderings be compared.
    tree.resize(4 * parts);
  }
  I first(I range) const { return tree[2 * range]; }
  // The last place belongs to the range, so a range is empty if its last place lies before its
  // first.
  I last(I range) const { return tree[2 * range + 1]; }
  friend bool operator==(const ordering&, const ordering&) = default;
};

template <class I>
void expect_order(const graph<I>& g, const ordering<I>& o) {
  ASSERT_EQ(o.error, 0);
  std::vector<I> all(g.count());
  std::iota(all.begin(), all.end(), I{0});
  // Sorted, the vertices must be 0 to n - 1: none is missing and none comes twice. The loop below
  // then shows that place_of is the inverse.
  std::vector<I> sorted = o.vertex_at;
  std::sort(sorted.begin(), sorted.end());
  EXPECT_EQ(sorted, all);
  for (I v = 0; v < g.count(); ++v) ASSERT_EQ(o.vertex_at[o.place_of[v]], v);
}

// Each place belongs to one range, and an edge leaves a range only towards a separator above it.
template <class I>
void expect_tree(const graph<I>& g, const ordering<I>& o) {
  const I n = g.count();
  std::vector<I> range_of(n, -1);
  for (I range = 0; range < 2 * o.parts; ++range) {
    // Ranges below parts are the leaves and those above it the separators. The one at parts
    // belongs to neither.
    if (range == o.parts) continue;
    for (I place = o.first(range); place >= 0 && place <= o.last(range); ++place) {
      ASSERT_LT(place, n);
      ASSERT_EQ(range_of[place], -1) << "place " << place << " is in two ranges";
      range_of[place] = range;
    }
  }
  // The separators above each range, in a tree whose nodes stand before those of their left half.
  std::vector<std::vector<I>> above(2 * o.parts);
  // Leaves must be a power of two. With 8 parts the root is range 9; its left half takes
  // separators 10 to 12, and its right half starts at 9 + 8 / 2 = 13. The path is passed by value,
  // so each half extends a copy of its own.
  const auto descend = [&](const auto& self, I leaf, I leaves, I separator, std::vector<I> path) -> void {
    if (leaves == 1) {
      above[leaf] = path;
      return;
    }
    above[separator] = path;
    path.push_back(separator);
    self(self, leaf, leaves / 2, separator + 1, path);
    self(self, leaf + leaves / 2, leaves / 2, separator + leaves / 2, path);
  };
  descend(descend, 0, o.parts, o.parts + 1, {});
  for (I v = 0; v < n; ++v) {
    const I low = range_of[o.place_of[v]];
    ASSERT_GE(low, 0) << "place " << o.place_of[v] << " is in no range";
    for (I p = g.row_start[v]; p < g.row_start[v + 1]; ++p) {
      const I high = range_of[o.place_of[g.neighbours[p]]];
      // Each edge is judged from the end that is ordered first, and edges within a range are
      // always allowed.
      if (low == high || o.place_of[v] > o.place_of[g.neighbours[p]]) continue;
      // Two leaves, or separators in different branches, must not touch: otherwise they could not
      // be eliminated independently of each other.
      ASSERT_NE(std::find(above[low].begin(), above[low].end(), high), above[low].end())
          << "an edge joins ranges " << low << " and " << high;
    }
  }
}

// A grid one point wide.
pattern path(std::int64_t n) { return grid_pattern(n, 1); }

TEST(Ordering, OrdersEveryGraphAndTellsItsParts) {
  using options = std::vector<std::int64_t>;
  // The bounds can be worked out for simple graphs. A complete graph of 300 fills its triangle,
  // 300 * 301 / 2 entries or 150.5 for each vertex. A path or a star can do without fill, which
  // takes 2n - 1 entries, just under 2 for each vertex.
  const struct {
    const char* name;
    pattern rows;
    double most_fill;  // entries of the factor for each vertex; for meshes what METIS leaves and a tenth
  } graphs[] = {
      {"no vertex", {}, 0},
      {"one vertex", diagonal_pattern(1), 1},
      {"just a leaf", path(199), 2},
      {"a leaf", path(200), 2},
      {"one more than a leaf", path(201), 2},
      {"two more", path(202), 2},
      {"a long path", path(3000), 3},
      {"no edge", diagonal_pattern(1000), 1},
      {"star", arrow_pattern(2000), 2},
      {"complete graph", dense_pattern(300), 150.5},
      {"two components", two_graphs_pattern(30, 20), 12.5},
      {"grid", grid_pattern(40, 50), 16.5},
      {"three unknowns a point", in_blocks(grid_pattern(20, 20), [](auto) { return 3; }), 33},
  };
  const struct {
    const char* name;
    options values;
    bool has_ranges = true;
  } choices[] = {{"defaults", {0}},
                 {"every vertex by itself", {1, 3, 1, 2, 0, 0, -1, 1}},
                 {"hubs last", {1, 3, 1, 2, 0, 0, 30, 2}},
                 {"one leaf", {1, 3, 1, 2, 0, 2, -1, 1}, false}};
  for (const auto& [name, rows, most_fill] : graphs)
    for (const auto& choice : choices)
      for (std::int64_t parts : {0, 1, 3, 8}) {
        SCOPED_TRACE(testing::Message() << name << ", " << choice.name << ", " << parts << " parts");
        const graph<std::int64_t> g(rows);
        const ordering<std::int64_t> o(g, parts, 1, choice.values);
        ASSERT_NO_FATAL_FAILURE(expect_order(g, o));
        // The number of parts becomes a power of two: 0 and 1 give 1, 3 gives 4, and 8 stays.
        EXPECT_EQ(o.parts, parts < 2 ? 1 : parts == 3 ? 4 : 8);
        // One part has no separators to check, and a choice without ranges is judged by its order
        // and fill alone.
        if (choice.has_ranges && o.parts > 1) ASSERT_NO_FATAL_FAILURE(expect_tree(g, o));
        EXPECT_LE(factor_entries(g, o.vertex_at, o.place_of), most_fill * g.count());
      }
}

// Large enough that its parts are handed from thread to thread, and that these try cuts of the whole together.
pattern large_mesh() { return grid_pattern(18, 19, 20); }

TEST(Ordering, IsTheSameForAllThreadsAndWidths) {
  const pattern rows = large_mesh();
  const graph<std::int64_t> wide(rows);
  const graph<std::int32_t> narrow(rows);
  // One thread sets the standard. Its result is checked first, so that agreeing with it means
  // something.
  const ordering<std::int64_t> expected(wide, 8, 1);
  ASSERT_NO_FATAL_FAILURE(expect_order(wide, expected));
  ASSERT_NO_FATAL_FAILURE(expect_tree(wide, expected));
  in_every_team([&] {
    const int threads = nuq_serv_get_max_threads();
    EXPECT_EQ(ordering(wide, std::int64_t{8}, std::int64_t{threads}), expected);
    const ordering<std::int32_t> o(narrow, 8, threads);
    // The narrow results have another element type, so they are compared number by number instead
    // of with the operator.
    EXPECT_TRUE(std::equal(o.place_of.begin(), o.place_of.end(), expected.place_of.begin()));
    EXPECT_TRUE(std::equal(o.tree.begin(), o.tree.end(), expected.tree.begin()));
  });
}

TEST(Ordering, CountsFromOneAsTheCallerDoes) {
  const pattern rows = grid_pattern(30, 30);
  const graph<std::int64_t> from_zero(rows), from_one(rows, 1);
  const graph<std::int64_t> before = from_one;
  // The same graph counted from zero. Adding one to each number must give what the call with
  // numbering 1 returns, in the tree as well as in both permutations.
  ordering<std::int64_t> expected(from_zero, 4, 1);
  const ordering<std::int64_t> o(from_one, 4, 1, {0}, 1);
  for (auto* numbers : {&expected.vertex_at, &expected.place_of, &expected.tree})
    for (std::int64_t& number : *numbers) ++number;
  EXPECT_EQ(o, expected);
  // The caller's arrays must hold their one-based numbers again after the call, whatever happens
  // to them meanwhile.
  EXPECT_EQ(from_one, before);
}

TEST(Ordering, ReportsMissingMemoryAndLeavesTheGraphAlone) {
  const graph<std::int64_t> g(large_mesh(), 1), before = g;
  // The count of blocks before any call. Coming back to it each time shows that a failed call has
  // released what it had taken.
  const std::int64_t blocks = controls().allocations;
  for (std::int64_t threads : {1, 8})
    for (int n = 1; n < 2000; n = n < 12 ? n + 1 : n * 3 / 2) {
      controls().fail_allocation = n;
      const ordering<std::int64_t> o(g, 8, threads, {0}, 1);
      ASSERT_EQ(o.error != 0, controls().fail_allocation <= 0) << "allocation " << n;
      controls().fail_allocation = 0;
      ASSERT_EQ(controls().allocations, blocks);
    }
  EXPECT_EQ(g, before);
}

// A part of a larger graph, whose vertices have every third number there.
solver::ordering::graph<std::int64_t> make_part(const graph<std::int64_t>& g) {
  solver::ordering::graph<std::int64_t> part;
  if (!part.allocate(g.count(), std::ssize(g.neighbours))) return part;
  std::copy(g.row_start.begin(), g.row_start.end(), part.start);
  std::copy(g.neighbours.begin(), g.neighbours.end(), part.neighbour);
  for (std::int64_t v = 0; v < g.count(); ++v) part.weight[v] = 1, part.label[v] = 3 * v + 1;
  return part;
}

TEST(Dissection, OrdersAPartOnTeamsAndInGroups) {
  using range = solver::ordering::pds_separator_tree<std::int64_t>;
  const graph<std::int64_t> g(large_mesh());
  const std::int64_t n = g.count(), end = 5 * n;
  solver::ordering::pds_metis_control control;
  std::vector<std::int64_t> expected;
  const auto check = [&](const std::vector<std::int64_t>& order, const std::vector<range>& tree, std::int64_t error) {
    ASSERT_EQ(error, 0);
    if (expected.empty()) expected = order;
    ASSERT_EQ(order, expected);
    std::vector<bool> taken(n);
    for (std::int64_t v = 0; v < n; ++v) {
      ASSERT_EQ(order[3 * v], -7);
      ASSERT_EQ(order[3 * v + 2], -7);
      taken.at(order[3 * v + 1] - (end - n)) = true;
    }
    EXPECT_EQ(std::count(taken.begin(), taken.end(), true), n);
    EXPECT_EQ(tree[0].first, end - n);  // two leaves and a separator behind them
    EXPECT_EQ(tree[1].first, tree[0].last + 1);
    EXPECT_EQ(tree[3].first, tree[1].last + 1);
    EXPECT_EQ(tree[3].last, end - 1);
  };
  for (std::int64_t threads : {1, 3, 8}) {
    std::vector<std::int64_t> order(3 * n, -7);
    std::vector<range> tree(4);
    std::int64_t error = 7;
    auto part = make_part(g);
    nuq_pds_metis_mlevelnesteddissection_zarelo(&control, &part, order.data(), end, tree.data(), 0, 1.3f, 2, 1, threads, 2,
                                                &error);
    check(order, tree, error);

    nuq_barrier barrier;
    auto same_part = make_part(g);
    solver::ordering::pds_nd_team_task<std::int64_t> task{&control, &same_part, 1.3f, end, 0, 2, 2, 0};
    std::vector<std::int64_t> errors(threads, 0);
    order.assign(3 * n, -7);
    run_team(static_cast<int>(threads), [&](int rank, int size) {
      if (rank == 0) task.group_size = size;
#pragma omp barrier
      nuq_pds_metis_mlevelnesteddissection_zarelo_hcx("M", &barrier, rank / std::max(size / 2, 1), rank, &task, order.data(),
                                                      tree.data(), &errors[rank]);
    });
    check(order, tree, *std::max_element(errors.begin(), errors.end()));
  }
}

TEST(Dissection, TellsEveryThreadOfAGroupWhatFailed) {
  const graph<std::int64_t> g(large_mesh());
  solver::ordering::pds_metis_control control;
  for (int n : {1, 2, 3, 9, 200}) {
    auto part = make_part(g);
    nuq_barrier barrier;
    solver::ordering::pds_nd_team_task<std::int64_t> task{&control, &part, 1.3f, g.count(), 0, 2, 2, 0};
    std::vector<std::int64_t> order(3 * g.count()), errors(4, 0);
    std::vector<solver::ordering::pds_separator_tree<std::int64_t>> tree(4);
    controls().fail_allocation = n;
    run_team(4, [&](int rank, int size) {
      if (rank == 0) task.group_size = size;
#pragma omp barrier
      nuq_pds_metis_mlevelnesteddissection_zarelo_hcx("M", &barrier, 0, rank, &task, order.data(), tree.data(), &errors[rank]);
    });
    controls().fail_allocation = 0;
    EXPECT_EQ(std::count(errors.begin(), errors.end(), -1), task.group_size) << "allocation " << n;
  }
}

}  // namespace
}  // namespace nuq::test
