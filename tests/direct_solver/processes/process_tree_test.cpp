// Every panel has one owner, who finds it in its storage, and its sources too.

#include "direct_solver/processes/panels/process_tree.hpp"

#include "direct_solver/systems.hpp"
#include "platform/core/solver/analysis/analyse.hpp"
#include "platform/core/solver/exports/kernels.hpp"

namespace nuq::test {
namespace {

using wide = std::int64_t;
using solver::position;

// Analyses a sparsity pattern, shares its panels out over a given number of processes and tests
// the resulting tree. shared_tree runs the analysis first, since nuq_pds_new_pdist_calc reads the
// record's columns, supernodes and tree, and then wraps the tables it filled in a process_tree.
// check asks that tree for owners, places and shares in the role of one rank after another, so no
// message passing is needed. The tests run it over many counts of processes and leaves, then
// compare one small case with fixed numbers.
struct shared_tree {
  solver::solver_record<wide> record;
  std::vector<wide> panels, ranks;
  solver::process_tree<wide> tree;

  shared_tree(const pattern& rows, wide processes, wide leaves) {
    const stored_matrix<double, wide> a(rows, 2, storage::scalar);
    EXPECT_EQ(solver::analyse(record, a.pattern_view(), {.leaf_domains = static_cast<int>(leaves), .panel_width = 8}), 0);
    using shares = solver::process_shares<wide>;
    panels.resize(shares::panel_words(processes, leaves));
    ranks.resize(shares::rank_words(leaves));
    const wide levels = solver::tree_levels(leaves), leaves_but_one = leaves - 1, one = 1;
    wide status = 0;
    nuq_pds_new_pdist_calc(&one, &leaves_but_one, &one, &processes, panels.data(), nullptr, &levels, &levels, &status,
                           record.column_start.data(), record.first_column.data(), record.tree.data(), &one, ranks.data(), &one,
                           &one, nullptr, nullptr, record.column_supernode.data(), &one, &one);
    EXPECT_EQ(status, 0);
    // The tree gets pointers into panels and ranks, so neither may be resized from here on.
    tree = {record.dissection(), {processes, leaves, panels.data(), ranks.data()}, record.structure()};
  }
};

void check(const shared_tree& t, wide processes) {
  // The names bind by the order of the members, and panels and ranks have the same type, so
  // swapping those two in the struct would still compile.
  const auto& [record, panels, ranks, tree] = t;
  const position* starts = record.column_start.data();
  std::vector<std::vector<int>> used(processes);
  for (wide rank = 0; rank < processes; ++rank) used[rank].resize(tree.length(starts, rank));

  for (wide panel = 1; panel <= record.supernode_count; ++panel) {
    const wide owner = tree.owner(panel);
    ASSERT_GE(owner, 0) << "panel " << panel;
    for (wide rank = 0; rank < processes; ++rank) {
      const position place = tree.place(starts, rank, panel);
      ASSERT_EQ(place >= 0, rank == owner);
      if (place < 0) continue;
      const position end = place + tree.length(starts, {panel, panel});
      // at() throws when a panel reaches beyond the storage of its rank.
      for (position i = place; i < end; ++i) ++used[rank].at(i);
    }
    // Whoever has a source works on the node of its target, at a level that isn't below.
    for (position u = record.update_start[panel - 1]; u < record.update_start[panel]; ++u) {
      const wide source = record.update_source[u], holder = tree.owner(source);
      wide from = 0, to = 0;
      const solver::process_shares<wide> shares{processes, record.part_count, const_cast<wide*>(panels.data()),
                                                const_cast<wide*>(ranks.data())};
      // owner() also reports through its second argument the level at which it found the panel,
      // and that level is what the test compares.
      shares.owner(source, from, tree.levels() - 1);
      shares.owner(panel, to, tree.levels() - 1);
      ASSERT_LE(from, to);
      ASSERT_TRUE(tree.node_of(holder, to).panels.has(panel)) << source << " changes " << panel;
    }
  }
  // A count of 0 is an entry that belongs to no panel, and 2 means that two panels overlap there.
  for (const auto& storage : used) EXPECT_EQ(std::ranges::count(storage, 1), std::ssize(storage)) << "a gap or an overlap";

  for (wide rank = 0; rank < processes; ++rank) {
    for (wide level = 0; level < tree.levels(); ++level) {
      const auto node = tree.node_of(rank, level);
      ASSERT_TRUE(node.low <= rank && rank <= node.high);
      // The lowest rank of a shared node must start with the node's first panel; empty separators
      // have none to compare.
      if (node.is_shared() && !node.panels.empty()) EXPECT_EQ(tree.share(node.low, level).first, node.panels.first);
    }
    // The groups of threads cover the leaves.
    const wide groups = tree.thread_groups(rank, 8);
    wide covered = 0;
    for (wide group = 0; group < groups; ++group) {
      const auto range = tree.group_share(rank, group, groups);
      if (!range.empty()) covered += range.last - range.first + 1;
    }
    const auto own = tree.share(rank, 0);
    EXPECT_EQ(covered, own.empty() ? 0 : own.last - own.first + 1);
  }
}

TEST(ProcessTree, EveryPanelHasOneOwnerAndEverySourceItsPlace) {
  // The diagonal pattern connects no rows, so its separators have nothing to hold.
  for (const auto& [name, rows] :
       {std::pair{"grid", grid_pattern(17, 15)}, std::pair{"empty separators", diagonal_pattern(9)}}) {
    for (wide processes = 1; processes <= 9; ++processes) {
      for (wide leaves = 1; leaves <= 16; leaves *= 2) {
        SCOPED_TRACE(testing::Message() << name << ", " << processes << " processes, " << leaves << " leaves");
        check({rows, processes, leaves}, processes);
        // An ASSERT in check leaves only check, so the loops have to stop here themselves.
        if (HasFatalFailure()) return;
      }
    }
  }
}

TEST(ProcessTree, ProcessZeroHasTheLastLeavesAndTheFirstPanelOfSharedSeparators) {
  const shared_tree t(grid_pattern(40, 40), 3, 4);
  // Read as pairs of lowest and highest rank, the top has 0 to 2, its halves 2 to 2 and 0 to 1,
  // and the four leaves 2, 2, 1 and 0. The eighth pair keeps its initial zeros.
  EXPECT_EQ(t.ranks, (std::vector<wide>{0, 2, 2, 2, 0, 1, 2, 2, 2, 2, 1, 1, 0, 0, 0, 0}));
  const auto top = solver::range_of_group(t.record.dissection(), wide{0}, wide{2});
  EXPECT_EQ(t.tree.share(0, 2).first, top.first);
  EXPECT_EQ(t.tree.share(0, 0).last, t.record.tree[7]);
  EXPECT_EQ(nuq_pds_power(2, 5), 32);
}

}  // namespace
}  // namespace nuq::test
