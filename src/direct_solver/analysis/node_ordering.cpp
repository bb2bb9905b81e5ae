/*
 * Orders a graph's vertices by nested dissection and tells which positions each leaf and separator
 * takes. order_nodes reads the options, picks the integer width and calls order, which shrinks the
 * graph to its leaders, has them dissected, and then spreads their places over all vertices by
 * weight. Up to there everything counts from 0; the caller's base is added at the end, after
 * success. The processes of a group have to go through the same collective calls in the same
 * order, so memory failures and errors are agreed on before anyone returns.
 */
#include <nuq/direct_solver.h>

#include <limits>
#include <utility>

#include "direct_solver/analysis/dissection.hpp"
#include "direct_solver/analysis/merged_vertices.hpp"
#include "direct_solver/analysis/node_ordering.hpp"
#include "platform/core/processes/agreement.hpp"
#include "threading/team.hpp"

namespace nuq::solver::ordering {
namespace {

// Halves of exactly the same weight need heavier separators: with 0.55 in place of 0.65 of the weight, the fill rose by a
// fifth.
constexpr float imbalance = 1.3f;

template <class I>
struct ordering_options {
  bool report_time = false, merge_twins = true, one_leaf = false;
  I hubs_from = 0;
  int cuts = 1;

  explicit ordering_options(const I* options) {
    // A zero here keeps the defaults, and nothing behind it is read, so a caller may pass the
    // address of a single zero.
    if (options[0] == 0) return;
    report_time = options[4] & 1;
    merge_twins = options[5] & 1;
    one_leaf = options[5] & 2;
    // In tenths of the average number of neighbours: 100 leaves out vertices with more than 10
    // times the average. 0 leaves out none.
    hubs_from = options[6];
    cuts = static_cast<int>(std::clamp<I>(options[7], 1, 100));
  }
};

// Who stands for whom, as the options want it. False: no memory.
template <class I>
[[nodiscard]] bool choose_leaders(const pattern_rows<I>& g, const ordering_options<I>& options, I* leader) {
  // Leaving out hubs takes precedence: twins aren't merged then, whatever their option says.
  if (options.hubs_from > 0) {
    leave_out_hubs(g, 0.1 * options.hubs_from, leader);
    // A low factor can leave out everyone. With 5, where each vertex has 4 neighbours, the limit
    // is 2 and no leader remains, so all are ordered after all.
    if (count_leaders(g, leader) == 0) lead_themselves(g, leader);
    return true;
  }
  if (!options.merge_twins) return lead_themselves(g, leader), true;
  if (!merge_twins(g, leader)) return false;
  // The smaller graph must be worth the less even weights of its vertices.
  if (count_leaders(g, leader) >= 0.85 * g.count) lead_themselves(g, leader);
  return true;
}

// Leaves below a part that wasn't cut are empty, and no range starts behind the last place.
template <class J>
void complete(pds_separator_tree<J>* tree, J leaves, J count) {
  // The last place that the leaves so far have taken. After a leaf {0, 4}, one that was never
  // filled becomes {5, 4}; before any filled leaf it becomes {1, 0}.
  J last = 0;
  for (J leaf = 0; leaf < leaves; ++leaf) {
    if (tree[leaf].first < 0)
      tree[leaf] = {last + 1, last};
    else
      last = std::max({last, tree[leaf].first, tree[leaf].last});
  }
  // Both ends move together, so an empty range stays empty: with 10 places, {10, 9} becomes {9,
  // 8}.
  for (J k = 0; k < 2 * leaves; ++k)
    if (tree[k].first >= count || tree[k].last >= count) --tree[k].first, --tree[k].last;
}

// What only some processes know, everyone gets. Unknown numbers are -1.
template <class J>
void join_results(const distributed::group& processes, J* numbers, std::int64_t count) {
  // The least of the negated numbers is the greatest of the originals, so a known place wins over
  // -1: 7 and -1 turn into -7 and 1, the least is -7, and 7 comes back. Processes that both know a
  // number must agree on it.
  std::transform(numbers, numbers + count, numbers, std::negate<>());
  processes.least(numbers, count);
  std::transform(numbers, numbers + count, numbers, std::negate<>());
}

// perm, iperm and tree count from 0. J: integers that hold the graph's size; narrow ones are read faster.
template <class J, class I>
int order(const pattern_rows<I>& g, const ordering_options<I>& options, I threads, J leaves, I* perm, I* iperm,
          pds_separator_tree<I>* tree, const distributed::group& processes) {
  const I n = g.count;
  // Borrows the caller's array, which has one entry per vertex as well. It must stay intact until
  // iperm is complete.
  I* leader = perm;  // until the places are known
  const bool has_leaders = choose_leaders(g, options, leader);
  // After a failure the count is 0 and the function goes on, since the other processes wait in
  // all_have below.
  const J count = has_leaders ? static_cast<J>(count_leaders(g, leader)) : 0;
  const auto number = make_work<J>(n), place = make_work<J>(count), start = make_work<J>(count + std::int64_t{1});
  const auto weight = make_work<J>(count);
  const auto ranges = make_work<pds_separator_tree<J>>(2 * static_cast<std::int64_t>(leaves));
  graph<J> merged;
  const bool is_ready =
      has_leaders && number && place && start && weight && ranges && merge(g, leader, count, number.get(), merged);
  if (!distributed::all_have(processes, is_ready)) return out_of_memory;
  std::fill_n(ranges.get(), 2 * leaves, pds_separator_tree<J>{-1, -1});

  // The places of each vertex's followers are counted below, when the dissection has used the graph up.
  std::fill_n(start.get(), count + 1, J{0});
  // A copy, because begin takes the merged graph over.
  std::copy_n(merged.weight, count, weight.get());

  // Fewer than half of the vertices lead, as with 400 of 1000. Such a graph gets at least two
  // cuts, even if the options ask for one.
  const bool is_compressed = options.merge_twins && 2 * static_cast<I>(count) < n;
  dissection<J> work(place.get(), ranges.get(), imbalance, std::max<int>(options.cuts, is_compressed ? 2 : 1));
  // With 0 leaves the dissection records nothing, and the single range is written below. Otherwise
  // the top separator's place is leaves + 1, one after the number given here.
  work.begin(std::move(merged), count, options.one_leaf ? tree_place<J>{0, 0, -1} : tree_place<J>{0, leaves, leaves});
  work.keep_share(processes.rank(), processes.size());
  run_team(useful_threads(threads, count), [&](int, int size) { work.work(size); });
  if (const auto error = distributed::agree(processes, work.error()); error != 0) return static_cast<int>(error);
  if (processes.size() > 1) {
    join_results(processes, place.get(), count);
    // The pairs are joined as a flat array: 2 * leaves ranges of two numbers each.
    join_results(processes, &ranges[0].first, 4 * static_cast<std::int64_t>(leaves));
  }
  if (options.one_leaf) ranges[0] = {0, count - 1};
  complete(ranges.get(), leaves, count);

  // Turns places among leaders into positions among all vertices. Leaders with weights 2, 1, 3 at
  // places 2, 0, 1 give the starts 0, 1, 4, 6: the first leader and its follower take 4 and 5.
  for (J v = 0; v < count; ++v) start[place[v] + 1] = weight[v];
  std::partial_sum(start.get(), start.get() + count + 1, start.get());
  // Must come before the vertices are placed, which moves the starts on. With the starts 0, 1, 4,
  // 6 the range {1, 2} becomes {1, 5}.
  for (J k = 0; k < 2 * leaves; ++k) {
    const auto [first, last] = ranges[k];
    tree[k] = first < 0 ? pds_separator_tree<I>{-1, -1} : pds_separator_tree<I>{start[first], start[last + 1] - 1};
  }
  if (options.hubs_from > 0) {  // the top separator takes the hubs
    pds_separator_tree<I>& top = tree[leaves > 1 ? leaves + 1 : 1];
    if (top.last < top.first) top.first = start[count];
    top.last = n - 1;
  }
  I behind = start[count];
  // Each vertex takes the next free position of its leader, so those with the same leader stand
  // side by side, by ascending number. Vertices without a leader follow behind all others.
  for (I v = 0; v < n; ++v) iperm[v] = leader[v] < 0 ? behind++ : start[place[number[leader[v]]]]++;
  // Overwrites the leaders, which nobody needs from here on.
  for (I v = 0; v < n; ++v) perm[iperm[v]] = v;
  return 0;
}

// `parts` goes in as the number of leaves wanted and comes back as the number used.
template <class I>
void order_nodes(const I* count, const I* row_start, const I* neighbours, const I* numbering, const I* options, I* perm,
                 I* iperm, const I* threads, I* tree, I* parts, I* error, const distributed::group& processes) {
  const double begin = nuq_serv_dsecnd();
  const I base = *numbering == 1 ? 1 : 0;
  const ordering_options<I> chosen(options);
  const pattern_rows<I> g{*count, row_start, neighbours, base};
  // Rounded up to a power of two, as each cut doubles the parts: 5 become 8. `tree` needs room for
  // four numbers per leaf, here 32.
  I leaves = 1;
  while (leaves < *parts) leaves *= 2;
  auto* ranges = reinterpret_cast<pds_separator_tree<I>*>(tree);

  // Half of the range, so that twice any of these numbers still fits, such as the 2 * leaves
  // ranges.
  const bool fits = std::max<std::int64_t>({g.count, g.entries(), leaves}) < std::numeric_limits<std::int32_t>::max() / 2;
  *error = fits ? order<std::int32_t>(g, chosen, *threads, static_cast<std::int32_t>(leaves), perm, iperm, ranges, processes)
                : order<I>(g, chosen, *threads, leaves, perm, iperm, ranges, processes);
  // After a failure `parts` keeps its value, and perm may hold leaders in place of an order.
  if (*error != 0) return;
  *parts = leaves;
  // Ranges that were never filled are shifted too: their -1 becomes 0 when the caller counts from
  // 1.
  for (I k = 0; k < 4 * leaves; ++k) tree[k] += base;
  for (I k = 0; k < g.count; ++k) perm[k] += base, iperm[k] += base;
  if (chosen.report_time)
    nuq_serv_printf_s("ordering of %lld vertices: %.3f s\n", static_cast<long long>(g.count), nuq_serv_dsecnd() - begin);
}

}  // namespace

template <class I>
bool order_together(const distributed::group& processes, const pattern_rows<I>& graph, I threads, I* node_at, I* place_of,
                    I* tree, I& leaves) {
  const I defaults = 0;
  I error = 0;
  order_nodes(&graph.count, graph.start, graph.columns, &graph.base, &defaults, node_at, place_of, &threads, tree, &leaves,
              &error, processes);
  return error == 0;
}
// The header only declares the template, so both widths have to be instantiated here.
template decltype(order_together<std::int32_t>) order_together<std::int32_t>;
template decltype(order_together<std::int64_t>) order_together<std::int64_t>;

}  // namespace nuq::solver::ordering

#define NUQ_NODE_ORDERING(name, I)                                                                                             \
  extern "C" void name(const I* count, const I* row_start, const I* neighbours, const I* numbering, const I* options, I* perm, \
                       I* iperm, const I* threads, I* tree, I* parts, I* error) {                                              \
    nuq::solver::ordering::order_nodes(count, row_start, neighbours, numbering, options, perm, iperm, threads, tree, parts,    \
                                       error, nuq::distributed::group(-1));                                                    \
  }
NUQ_NODE_ORDERING(nuq_pds_metis_nodend_zarelo_hcx, std::int64_t)
NUQ_NODE_ORDERING(nuq_pds_lp64_metis_nodend_zarelo_hcx, std::int32_t)
