/*
 * Turns a matrix's pattern into the structure of its factor. Rows are gathered into groups, and
 * the graph of these gets an elimination order, by minimum degree or by dissection. Supernodes and
 * the rows below them follow from that order, and from them what is written into the record. Each
 * step reads what earlier ones left in the members, so their order is fixed, and the first failure
 * ends the run.
 */
#include "platform/core/solver/analysis/analyse.hpp"

#include "platform/core/solver/analysis/dissection.hpp"
#include "platform/core/solver/analysis/factor_structure.hpp"
#include "platform/core/solver/analysis/leaf_domains.hpp"
#include "platform/core/solver/analysis/update_schedule.hpp"
#include "platform/core/solver/analysis/value_places.hpp"
#include "platform/core/solver/ordering/approximate_degree.hpp"

namespace nuq::solver {
namespace {

template <class I>
class analysis {
 public:
  analysis(solver_record<I>& record, const matrix_pattern<I>& a, const analysis_settings& settings)
      : record_(record), a_(a), settings_(settings) {}

  int run() {
    record_.kind = a_.kind;
    // Rows marked 1 count with their whole block: two of them in blocks of 3 make 6 last rows.
    if (a_.last != nullptr) record_.last_rows = std::count(a_.last, a_.last + a_.order, I{1}) * a_.block_size;
    if (!groups_.read(a_, record_.memory)) return status::out_of_memory;
    if (const int error = build_graph(); error != status::done) return error;
    if (!order()) return status::out_of_memory;
    partition_.joins_roots = true;
    partition_.group_size = groups_.average_size(a_.order);
    if (!partition_.build(order_, record_.memory)) return status::out_of_memory;
    if (const int error = below_.build(graph_, order_, partition_, record_.memory); error != status::done) return error;
    // Nothing below reads the graph, so it goes before the factor's structure takes its own
    // memory; has_own_pivots can't be asked any more.
    graph_ = {};

    factor_structure<I> structure(a_, groups_, order_, partition_, below_, record_);
    // The schedule and the value places work from what the structure has put into the record, so
    // they come after it.
    const bool written = structure.write(settings_) && structure.write_tree() && update_schedule<I>(record_).write() &&
                         value_places<I>(a_, record_).write();
    return written ? status::done : status::out_of_memory;
  }

 private:
  // Of the rows as they are exchanged.
  int build_graph() {
    array<I> place_of_row;
    // Rows in ascending order need no inverse. Otherwise row_at 2, 3, 1 gives place_of_row 3, 1,
    // 2.
    if (a_.row_at != nullptr && !std::is_sorted(a_.row_at, a_.row_at + a_.order)) {
      if (!place_of_row.allocate(a_.order, record_.memory)) return status::out_of_memory;
      for (I place = 1; place <= a_.order; ++place) place_of_row[a_.row_at[place - 1] - 1] = place;
    }
    return graph_.build(a_, groups_, place_of_row.data(), record_.memory);
  }

  // False: no memory.
  [[nodiscard]] bool order() {
    memory_use& memory = record_.memory;
    if (!order_.allocate(graph_.count, memory)) return false;
    dissection<I> nodes(graph_, groups_, a_.last, order_, memory);
    if (!nodes.prepare(settings_.leaf_domains)) return false;
    // Kept for dissection, which starts from the count that prepare left if the attempt at minimum
    // degree comes to nothing.
    const I leaves = order_.leaves;
    if (settings_.tries_minimum_degree) {
      const auto cut_leaves = [&] { return leaf_domains<I>(graph_, order_, leaves, memory).cut(has_own_pivots()); };
      if (a_.last == nullptr && order_.keep_numbers(graph_, memory)) return cut_leaves();
      const auto by_degree = [&](I count, const I* start, const I* neighbours, I* node_at, I* place_of, I* tree, I& parts) {
        parts = 1, tree[0] = 1, tree[1] = count;
        return ordering::order_by_degree(count, start, neighbours, node_at, place_of, settings_.is_factored_once);
      };
      if (nodes.order_with(by_degree)) return nodes.take_order() && order_.analyse(graph_, memory) && cut_leaves();
    }
    order_.leaves = leaves;
    return nodes.run() && order_.analyse(graph_, memory);
  }

  // Not where rows were paired for want of them, or exchanged: then entries don't have their mirror images any more. Nor do
  // those of equations that are solved step by step, and a piece of these may add up all their errors.
  bool has_own_pivots() const {
    if (!is_unsymmetric(a_.kind)) return groups_.count == a_.order;
    // The graph has each edge at both ends and no diagonal. A tridiagonal pattern of 3 rows has 7
    // entries, and 7 - 3 matches the graph's 4; without one mirror image it is 3 against 4.
    return graph_.start[graph_.count] - 1 == a_.start[a_.order] - 1 - a_.order;
  }

  solver_record<I>& record_;
  const matrix_pattern<I>& a_;
  const analysis_settings& settings_;
  row_groups<I> groups_;
  symmetric_graph<I> graph_;
  elimination<I> order_;
  supernode_partition<I> partition_;
  rows_below<I> below_;
};

}  // namespace
}  // namespace nuq::solver

// None of the three pointers may be null.
#define NUQ_ANALYSE(name, I)                                                                               \
  extern "C" int name(nuq::solver::solver_record<I>* record, const nuq::solver::matrix_pattern<I>* matrix, \
                      const nuq::solver::analysis_settings* settings) {                                    \
    return nuq::solver::analysis<I>(*record, *matrix, *settings).run();                                    \
  }
NUQ_ANALYSE(nuq_core_analyse, std::int64_t)
NUQ_ANALYSE(nuq_core_analyse_lp64, std::int32_t)
