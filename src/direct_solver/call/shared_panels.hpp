#pragma once

#include <bit>

#include "direct_solver/factor/of_record.hpp"
#include "direct_solver/processes/panel_solve/solve.hpp"
#include "direct_solver/processes/panels/factorisation.hpp"
#include "platform/core/solver/analysis/matrix_pattern.hpp"

namespace nuq::solver {

// How process 0 analyses a matrix that several processes will factor. Where they share panels, they all meet at each one, but
// narrow ones let them work at the same time.
inline analysis_settings settings_for_processes(int processes, int threads) {
  const int leaves = processes == 2 && threads >= 4 ? 8 : static_cast<int>(std::bit_ceil(static_cast<unsigned>(processes)));
  return {.leaf_domains = leaves, .panel_width = 128, .separator_width = 64};
}

// A matrix that stands whole on process 0, and its factor, of which each process keeps a share. All processes call every
// function alike; only process 0 has a record and values, the others pass null.
template <class T, class I>
class shared_panels {
 public:
  explicit shared_panels(const distributed::group& all) : all_(all), is_root_(all.rank() == 0) {
    words_[process_store::values] = &values_;
    words_[process_store::u_values] = &u_values_;
  }
  shared_panels(const shared_panels&) = delete;
  ~shared_panels() {
    if (!is_root_) store().release(1);
  }

  // Once for each analysed matrix.
  int prepare(solver_record<I>* record) {
    if (!is_root_) store().release(1);
    record_ = record;
    std::int64_t numbers[] = {0, 0, 0, 0, 0, 0, 0};
    const bool is_ready = !is_root_ || describe(numbers);
    if (!distributed::all_have(all_, is_ready)) return status::out_of_memory;
    all_.broadcast(numbers, std::size(numbers));
    kind_ = static_cast<matrix_kind>(numbers[0]);
    order_ = static_cast<I>(numbers[1]);
    panels_ = static_cast<I>(numbers[2]);
    leaves_ = static_cast<I>(numbers[3]);
    work_length_ = numbers[4];
    block_size_ = numbers[5];
    varies_ = numbers[6] != 0;
    return status::done;
  }

  // A status, or the matrix's row at which it isn't positive definite. `counts` are for process 0, what follows comes from it.
  std::int64_t factorise(const T* values, int pivoting_kind, int threads, bool prints, pivot_counts& counts,
                         std::int64_t pivot_digits = 0, const real_of<T>* scaling = nullptr) {
    factor_call<T, I> call{
        .all = {{panels_}, nullptr, nullptr, nullptr, nullptr, {block_size_}, {}},
        .order = order_,
        .rules = {kind_, pivoting_kind},
        .work_length = work_length_,
    };
    std::optional<record_factorisation<T, I>> own;
    if (is_root_) own.emplace(*record_, set_, threads);
    if (!distributed::all_have(all_, !is_root_ || own->allocate())) return status::out_of_memory;
    if (is_root_) own->pivot_digits = pivot_digits;
    if (is_root_) call = own->call(values, pivoting_kind, prints);
    if (scaling != nullptr) {
      call.from.scaling = scaling;
      call.limits = limits_of_pivots<real_of<T>>(1, pivot_digits);
    }
    shared_call<T, I> shared{
        call,
        store(),
        1,
        varies_,
        is_root_ ? record_->column_supernode.data() : nullptr,
        targets(),
        is_root_ ? record_->update_source.size() : 0,
        {is_root_ ? record_->tree.data() : nullptr, leaves_},
    };
    shared_factorisation<T, I> factorisation(shared, all_);
    const std::int64_t result = factorisation.run(threads, counts);
    pivoting_kind_ = pivoting_kind;
    kept_ = factorisation.kept();
    if (is_root_) kept_.shares = shares_;
    return result;
  }

  // One step of a solve, or all, for right-hand sides on process 0, in the factor's order. The solutions replace them; the
  // others' `x` isn't looked at.
  int solve(T* x, index_t columns, std::int64_t step, bool transpose, bool conjugate, int threads) {
    const process_tree<I> tree = this->tree();
    const tree_rows rows(tree, static_cast<I>(all_.rank()), kept_.all.first_column, kept_.all.shape);
    const work_array<T> room = is_root_ ? nullptr : make_work<T>(rows.count() * columns);
    if (!distributed::all_have(all_, is_root_ || room)) return status::out_of_memory;
    solve_rules rules(kind_, pivoting_kind_);
    rules.solve_with(transpose, conjugate);
    const columns_view<T> whole{x, kept_.all.shape.before(order_ + 1), columns};
    return solve_from_root<T, I>(
        all_,
        {kept_, tree, level_groups(tree, all_), rules, is_root_ ? tree_vectors<T>(whole) : rows.vectors(room.get(), columns),
         solve_part<I>(step, panels_)},
        threads);
  }

  process_tree<I> tree() const {
    const void* const pairs = is_root_ ? record_->tree.data() : words_[process_store::tree];
    return {{static_cast<const I*>(pairs), leaves_}, kept_.shares, kept_.all};
  }

  // The panels of this process, after a factorisation. Processes other than 0 have them in their stores, too.
  const kept_panels<T, I>& kept() const { return kept_; }
  process_store store() { return process_store(words_); }
  // On process 0.
  const process_shares<I>& shares() const { return shares_; }
  target_lists<I> targets() const { return targets_.lists(); }

 private:
  bool describe(std::int64_t* numbers) {
    solver_record<I>& r = *record_;
    const bool varies = r.block_start.data() != nullptr;
    const std::int64_t found[] = {static_cast<std::int64_t>(r.kind),
                                  r.order,
                                  r.supernode_count,
                                  r.part_count,
                                  r.work_length * r.block_size * r.block_size,
                                  r.block_size,
                                  varies};
    std::copy(std::begin(found), std::end(found), numbers);
    return targets_.build(r) && make_room(varies);
  }

  // As much as the distribution gives to process 0.
  bool make_room(bool varies) {
    solver_record<I>& r = *record_;
    shares_.processes = static_cast<I>(all_.size());
    shares_.leaves = r.part_count;
    if (!panels_by_process_.allocate(shares_.panel_words(shares_.processes, shares_.leaves), r.memory) ||
        !ranks_by_node_.allocate(shares_.rank_words(shares_.leaves), r.memory)) {
      return false;
    }
    shares_.panels = panels_by_process_.data();
    shares_.ranks = ranks_by_node_.data();
    shares_.share_out(r.dissection(), r.first_column.data());
    const process_tree<I> tree(r.dissection(), shares_, r.structure());
    const std::int64_t area = r.block_size * r.block_size;
    const position l = varies ? tree.length(r.block_value_start.data(), I{0}) : tree.length(r.column_start.data(), I{0}) * area;
    const position u = is_unsymmetric(r.kind) ? tree.length(r.u_column_start.data(), I{0}) * area : 0;
    return set_.values.template allocate<T>(l, r.memory) && set_.u_values.template allocate<T>(u, r.memory) &&
           set_.pivots.allocate(r.scalar_order, r.memory) && set_.column_pivots.allocate(r.scalar_order, r.memory);
  }

  const distributed::group& all_;
  bool is_root_;
  matrix_kind kind_ = matrix_kind::real_positive;
  I order_ = 0, panels_ = 0, leaves_ = 1;
  std::int64_t work_length_ = 0, block_size_ = 1;
  bool varies_ = false;
  int pivoting_kind_ = pivoting::diagonal;

  solver_record<I>* record_ = nullptr;
  turned_updates<I> targets_;
  array<I> panels_by_process_, ranks_by_node_;
  process_shares<I> shares_;
  factor_set<I> set_;
  kept_panels<T, I> kept_;

  void* words_[process_store::count] = {};
  void *values_ = nullptr, *u_values_ = nullptr;
};

}  // namespace nuq::solver
