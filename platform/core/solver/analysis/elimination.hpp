#pragma once

#include <numeric>

#include "platform/core/solver/analysis/column_counts.hpp"
#include "platform/core/solver/analysis/pattern_rows.hpp"
#include "platform/core/solver/threads.hpp"

namespace nuq::solver {

// The order in which nodes are eliminated, and what depends on it alone. Places are where a node stands in that order. Domains
// are runs of places: first all leaves of the dissection, then its separators, then rows that come last. A later phase takes
// all separators as one range.
template <class I>
struct elimination {
  I count = 0;
  array<I> node_at, place_of;  // from 1
  array<I> domain;             // of each place, rising
  array<I> parent;             // in the elimination tree, 0 for a root
  array<I> nonzeros;           // of each column of the factor, its diagonal included
  array<I> tree;               // as tree_table, but ranges of places; empty: no leaves are known
  I leaves = 1;

  I last_domain() const { return 2 * leaves; }
  I first_behind_leaves() const { return tree ? tree[2 * leaves - 1] + 1 : 1; }
  // body(first, last) for the places of each leaf. No row of one leaf meets one of another, so threads can take them side by
  // side; what stands behind them comes later.
  template <class Body>
  void for_each_leaf(const symmetric_graph<I>& graph, const Body& body) const {
    if (!tree) return;
    run_parts(threads_for(solver_threads(), graph.neighbours.size()), leaves,
              [&](long leaf) { body(tree[2 * leaf], tree[2 * leaf + 1]); });
  }

  [[nodiscard]] bool allocate(I nodes, memory_use& memory) {
    count = nodes;
    return node_at.allocate(nodes, memory) && place_of.allocate(nodes, memory) && domain.allocate(nodes, memory) &&
           parent.allocate(nodes, memory) && nonzeros.allocate(nodes, memory);
  }

  // False: no memory.
  [[nodiscard]] bool analyse(const symmetric_graph<I>& graph, memory_use& memory) {
    return find_tree(graph, memory) && count_nonzeros(graph, memory);
  }

  // In place of analyse(), where no order could be better than the nodes' numbers: eliminated as they are, bands, arrows and
  // blocks on the diagonal get no new nonzero. That holds if each node's later neighbours are neighbours of the first of them
  // too, which is its parent. The first node that breaks it ends the search. False: there is one, or no memory.
  [[nodiscard]] bool keep_numbers(const symmetric_graph<I>& graph, memory_use& memory) {
    array<I> work;
    if (!work.allocate(4 * std::int64_t{count}, memory)) return false;
    I *const first_child = work.data(), *const sibling = first_child + count, *const seen_by = sibling + count,
             *const lengths = seen_by + count;
    std::fill_n(first_child, count, I{0});
    std::fill_n(seen_by, count, I{0});
    for (I j = 1; j <= count; ++j) {
      I above = 0, length = 1;
      graph.each_neighbour(j, [&](I i) {
        if (i < j) return;
        seen_by[i - 1] = j;
        above = above == 0 ? i : std::min(above, i);
        ++length;
      });
      I missing = 0;
      for (I child = first_child[j - 1]; child != 0; child = sibling[child - 1])
        graph.each_neighbour(child, [&](I i) { missing += i > j && seen_by[i - 1] != j; });
      if (missing != 0) return false;
      parent[j - 1] = above;
      lengths[j - 1] = length;
      if (above != 0) sibling[j - 1] = std::exchange(first_child[above - 1], j);
    }
    leaves = 1, tree[0] = 1, tree[1] = count;
    std::fill(domain.begin(), domain.end(), I{0});
    std::iota(place_of.begin(), place_of.end(), I{1});
    order_children_first(first_child, sibling);
    for (I node = 0; node < count; ++node) nonzeros[place_of[node] - 1] = lengths[node];
    return true;
  }

  // Also moves columns inside their domains.
  [[nodiscard]] bool find_tree(const symmetric_graph<I>& graph, memory_use& memory) {
    array<I> work;
    if (!work.allocate(2 * std::int64_t{count}, memory)) return false;
    find_parents(graph, work.data());
    order_children_first(work.data(), work.data() + count);
    return true;
  }

 private:
  // Each root of the forest so far that column j meets becomes its child. `ancestor` shortens the ways up.
  void find_parents(const symmetric_graph<I>& graph, I* ancestor) {
    for_each_leaf(graph, [&](I first, I last) { find_parents(graph, ancestor, first, last); });
    find_parents(graph, ancestor, first_behind_leaves(), count);
  }
  void find_parents(const symmetric_graph<I>& graph, I* ancestor, I first, I last) {
    for (I j = first; j <= last; ++j) {
      ancestor[j - 1] = parent[j - 1] = 0;
      graph.each_neighbour(node_at[j - 1], [&](I node) {
        for (I i = place_of[node - 1], next; i != 0 && i < j; i = next) {
          next = ancestor[i - 1];
          ancestor[i - 1] = j;
          if (next == 0) parent[i - 1] = j;
        }
      });
    }
  }

  // Inside each domain a subtree becomes one run of places. That changes no nonzero, and brings together columns that are
  // alike. Rows that come last keep their order: callers get what is left of them as a matrix.
  void order_children_first(I* first_child, I* sibling) {
    I* new_place = nonzeros.data();  // not needed yet
    number_subtrees(first_child, sibling, new_place, [&](I j) {
      return parent[j - 1] != 0 && domain[parent[j - 1] - 1] == domain[j - 1] && domain[j - 1] != last_domain();
    });
    for (I node = 0; node < count; ++node) place_of[node] = new_place[place_of[node] - 1];
    for (I node = 0; node < count; ++node) node_at[place_of[node] - 1] = node + 1;
    std::copy_n(parent.data(), count, first_child);
    for (I j = 0; j < count; ++j) parent[new_place[j] - 1] = first_child[j] != 0 ? new_place[first_child[j] - 1] : 0;
  }

  // One subtree after the other, children before their parents. A subtree ends at a place that isn't inner.
  template <class IsInner>
  void number_subtrees(I* first_child, I* sibling, I* number, const IsInner& is_inner) const {
    I chain = 1;
    while (chain <= count && (parent[chain - 1] == chain + 1 || !is_inner(chain))) ++chain;
    if (chain > count) return std::iota(number, number + count, I{1});  // as they stand
    std::fill_n(first_child, count, I{0});
    for (I j = count; j > 0; --j) {
      if (!is_inner(j)) continue;
      sibling[j - 1] = first_child[parent[j - 1] - 1];
      first_child[parent[j - 1] - 1] = j;
    }
    I next = 0;
    for (I root = 1; root <= count; ++root) {
      if (is_inner(root)) continue;
      for (I j = root;;) {
        while (first_child[j - 1] != 0) {
          const I child = first_child[j - 1];
          first_child[j - 1] = 0;
          j = child;
        }
        number[j - 1] = ++next;
        if (j == root) break;
        j = sibling[j - 1] != 0 ? sibling[j - 1] : parent[j - 1];
      }
    }
  }

  bool count_nonzeros(const symmetric_graph<I>& graph, memory_use& memory) {
    array<I> work;
    if (!work.allocate(3 * std::int64_t{count}, memory)) return false;
    I *const number = work.data(), *const postorder = number + count;
    if (count > 0 && domain[0] == domain[count - 1] && domain[0] != last_domain()) {
      std::iota(postorder, postorder + count, I{1});  // find_tree has seen to it
    } else {
      number_subtrees(postorder, postorder + count, number, [&](I j) { return parent[j - 1] != 0; });
      for (I j = 1; j <= count; ++j) postorder[number[j - 1] - 1] = j;
    }
    return column_counts<I>(count, parent.data(), postorder)
        .run(graph, node_at.data(), place_of.data(), nonzeros.data(), memory);
  }
};

}  // namespace nuq::solver
