// The steps that threads call inside regions of their own, level by level of the process tree: together they factor and solve
// as one process does.

#include <dlfcn.h>
#include <mpi.h>
#include <omp.h>

#include "direct_solver/call/shared_panels.hpp"
#include "direct_solver/exports/processes/factor_steps.hpp"
#include "direct_solver/exports/processes/solve_steps.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"

namespace nuq::test {
namespace {

using std::int64_t;
namespace core_step = solver::core_step;
namespace sweep_step = solver::sweep_step;

// Each field takes its type from the step's declaration, so an exported function with other
// arguments doesn't compile here. NUQ_STEPS fills the fields by position, so both must keep one
// order.
template <class T, class I>
struct steps {
  decltype(core_step::own_panels<T, I>::run)* factor_own;
  decltype(core_step::updates_of_others<T, I>::run)* update;
  decltype(core_step::panels_in_common<T, I>::run)* factor_common;
  decltype(sweep_step::reduction<T, I>::run)* reduce;
  decltype(sweep_step::forward_alone<T, I>::run)* forward_alone;
  decltype(sweep_step::forward<T, I>::run)* forward;
  decltype(sweep_step::backward<T, I>::run)* backward;
  decltype(sweep_step::backward_alone<T, I>::run)* backward_alone;
  decltype(sweep_step::forward_columns<T, I>::run)* forward_columns;
  decltype(sweep_step::backward_columns<T, I>::run)* backward_columns;
};
// The field names match those of `steps`, so the templates below call either table with the same
// text and only append the places that blocks need.
template <class T, class I>
struct steps_in_blocks {
  decltype(core_step::own_panels_in_blocks<T, I>::run)* factor_own;
  decltype(core_step::updates_of_others_in_blocks<T, I>::run)* update;
  decltype(core_step::panels_in_common_in_blocks<T, I>::run)* factor_common;
  decltype(sweep_step::reduction_in_blocks<T, I>::run)* reduce;
  decltype(sweep_step::forward_alone_in_blocks<T, I>::run)* forward_alone;
  decltype(sweep_step::forward_in_blocks<T, I>::run)* forward;
  decltype(sweep_step::backward_in_blocks<T, I>::run)* backward;
  decltype(sweep_step::backward_alone_in_blocks<T, I>::run)* backward_alone;
  decltype(sweep_step::forward_columns_in_blocks<T, I>::run)* forward_columns;
  decltype(sweep_step::backward_columns_in_blocks<T, I>::run)* backward_columns;
};
// An empty `blocks` leaves nothing between name and kind: (nuq_pds_, , real) gives
// nuq_pds_fwd_omp_real, and _vbsr gives nuq_pds_fwd_omp_vbsr_real. The two list steps differ:
// nuq_pds_fwd_omp_list_vbsr_real, but nuq_pds_bwd_omp_vbsr_list_real.
#define NUQ_STEPS(build, blocks, kind)              \
  {build##blklcore_omp_czarelo##blocks##_##kind,    \
   build##blklcore_update_czarelo##blocks##_##kind, \
   build##blklcore_right_czarelo##blocks##_##kind,  \
   build##reduce_rhs##blocks##_##kind,              \
   build##fwd_omp_list##blocks##_##kind,            \
   build##fwd_omp##blocks##_##kind,                 \
   build##bwd_omp##blocks##_##kind,                 \
   build##bwd_omp##blocks##_list_##kind,            \
   build##fwd_omp_nrhs##blocks##_##kind,            \
   build##bwd_omp_nrhs##blocks##_##kind}

// Regions of two threads: of our OpenMP runtime, or of the one that callers built with g++ bring.
struct openmp {
  // Thread number and team size must come from the runtime that opened the region, so find_gcc()
  // replaces all three pointers together. A null gcc_region means a region of our own runtime.
  int (*thread_number)() = omp_get_thread_num;
  int (*team_size)() = omp_get_num_threads;
  void (*gcc_region)(void (*work)(void*), void* argument, unsigned threads, unsigned flags) = nullptr;

  // False: there is none.
  bool find_gcc() {
    void* const library = dlopen("libgomp.so.1", RTLD_NOW);
    if (library == nullptr) return false;
    thread_number = reinterpret_cast<int (*)()>(dlsym(library, "omp_get_thread_num"));
    team_size = reinterpret_cast<int (*)()>(dlsym(library, "omp_get_num_threads"));
    gcc_region = reinterpret_cast<decltype(gcc_region)>(dlsym(library, "GOMP_parallel"));
    return true;
  }
  // work(thread, threads, meet)
  template <class Work>
  void run(Work work) const {
    // One barrier for the team, outside what the threads run. Each thread must call `meet` equally
    // often, or the others wait for good.
    nuq_barrier barrier;
    auto share = [&] {
      const int thread = thread_number(), threads = team_size();
      work(thread, threads, [&] { nuq_barrier_wait(&barrier, thread, threads); });
    };
    // GOMP_parallel takes a plain function and one pointer, so a lambda without captures gets the
    // address of `share` and calls it. It returns after all threads are done, so the locals behind
    // that address live long enough.
    if (gcc_region != nullptr) return gcc_region([](void* own) { (*static_cast<decltype(share)*>(own))(); }, &share, 2, 0);
#pragma omp parallel num_threads(2)
    share();
  }
};

// A process's panels, and where they stand in its arrays, as callers of the steps describe them.
template <class T, class I>
class step_by_step {
 public:
  // Each process analyses the matrix for itself, then all factor it together through shared_, to
  // which only the first passes the record and the values. The rest reads off what the steps need:
  // the tree, the shares and the places in the arrays behind own_. All processes must construct
  // the object at the same point, as they work on it together.
  step_by_step(const pattern& rows, int kind, storage form, int pivoting)
      : matrix_(rows, kind, form), pivoting_(pivoting), rules_(static_cast<solver::matrix_kind>(kind), pivoting) {
    solver::analysis_settings settings = solver::settings_for_processes(all_.size(), 1);
    settings.panel_width = settings.separator_width = 12;
    solver::pivot_counts counts;
    EXPECT_EQ(solver::analyse(r_, matrix_.pattern_view(), settings), 0);
    EXPECT_EQ(shared_.prepare(rank_ == 0 ? &r_ : nullptr), 0);
    EXPECT_EQ(shared_.factorise(rank_ == 0 ? matrix_.values.data() : nullptr, pivoting, 1, false, counts), 0);
    EXPECT_TRUE(targets_.build(r_));
    tree_ = shared_.tree();
    groups_.emplace(tree_, all_);
    own_ = shared_.kept().all;
    varies_ = form == storage::blocks_that_differ;
    // Starts count single numbers where blocks differ in size and whole blocks otherwise. l_area_
    // turns such a count into numbers: 1 in the first case, the block's area in the second, so 10
    // blocks of 2 by 2 are 40 numbers.
    starts_ = varies_ ? own_.places.value_start : own_.column_start;
    area_ = r_.block_size * r_.block_size;
    l_area_ = varies_ ? 1 : area_;
    is_lu_ = rules_.unsymmetric;
    levels_ = tree_.levels();
    upper_l_ = tree_.length(starts_, tree_.share(rank_, 0));
    upper_u_ = is_lu_ ? tree_.length(own_.u_column_start, tree_.share(rank_, 0)) : 0;
    for (I level = 1; level < levels_; ++level) {
      // The leaf's panels stand first in the arrays, and levels above are counted from behind
      // them. If the leaf fills 200 places and a level starts at 260, the entry is 60, and
      // factorise() and find() add the 200 again.
      level_l_.push_back(tree_.level_start(starts_, rank_, level) - upper_l_);
      level_u_.push_back(is_lu_ ? tree_.level_start(own_.u_column_start, rank_, level) - upper_u_ : 0);
    }
    // The first process keeps the defaults of 1: its rows stand as in the whole list, so no shift
    // is needed.
    if (rank_ == 0) return;
    leaf_row_ = shared_.store().size(solver::process_store::first_row);
    const solver::supernode_range<I> top = tree_.separators();
    // Chosen so that a row's place less upper_row_ is its index in own_.rows. With 40 leaf rows
    // and the separators' rows starting at 101, upper_row_ is 61, and place 101 leads to index 40,
    // right behind the leaf's rows.
    if (!top.empty()) upper_row_ = own_.row_start[top.first - 1] - shared_.store().size(solver::process_store::leaf_rows);
  }

  // Fills own_'s arrays three times: with the whole factor's panels, which give the expected
  // numbers; with the assembled matrix, from which the steps start; and with what the steps make
  // of it. assemble() overwrites the factor in r_, so r_ is factored again at the end.
  template <class Steps, class... Places>
  void expect_the_usual_factor(const Steps& call, Places... places) {
    EXPECT_EQ(factor_all(r_, matrix_.values.data(), pivoting_), 0);
    const solver::factor<T, I> whole = r_.template factor<T>(r_.factored);
    const auto take_whole = [&] {
      each_own_panel([&](const solver::panel<T, I>& own, I s) {
        const solver::panel<T, I> p = panel_of(whole, s);
        std::copy_n(p.values, p.height * p.width, own.values);
        if (is_lu_) std::copy_n(p.u_values, p.below() * p.width, own.u_values);
      });
    };
    take_whole();
    const std::vector<T> expected = own_values();
    assemble(whole, r_.map(), r_.permutation.data(), r_.order, rules_, {matrix_.values.data()}, I{1}, r_.order);
    take_whole();
    factorise(call, places...);
    // In units of the rounding error: 1e5 of them are about 2.2e-11 of the largest expected number
    // in double precision.
    EXPECT_LT(distance(own_values(), expected), 1e5);
    EXPECT_EQ(factor_all(r_, matrix_.values.data(), pivoting_), 0);  // for the solutions to come
  }

  // Solves one system twice, by solve_all on the whole factor and by the steps on the shared one,
  // and compares the numbers of this process's panels only.
  template <class Steps, class... Places>
  void expect_the_usual_solution(const Steps& call, I columns, I trans, const openmp& region, Places... places) {
    SCOPED_TRACE(testing::Message() << columns << " columns, trans " << trans);
    std::vector<T> expected(r_.scalar_order * columns), x(expected.size()), found, wanted;
    for (std::size_t i = 0; i < x.size(); ++i) expected[i] = T(static_cast<real_of<T>>(i % 7) - 2);
    // Only the own numbers are set; the rest stay 0. Shared levels sum the processes' arrays, so a
    // number set on two of them would count twice.
    each_own_number(columns, [&](std::size_t i) { x[i] = expected[i]; });
    solver::solve_rules rules(r_.kind, pivoting_);
    rules.solve_with(trans != 0, trans == 2);
    ASSERT_TRUE(solve_all(r_, rules, expected.data(), columns));
    columns == 1 ? solve_column(call, rules, x.data(), trans, places...)
                 : solve_columns(call, rules, x.data(), columns, trans, region, places...);
    each_own_number(columns, [&](std::size_t i) { found.push_back(x[i]), wanted.push_back(expected[i]); });
    EXPECT_LT(distance(found, wanted), 1e5);
  }

  // Threads but the first only exchange what stands in the rows.
  template <class Steps, class... Places>
  void expect_sums_from_other_threads(const Steps& call, Places... places) const {
    std::vector<T> work(r_.scalar_order);
    for (I level = 0; level < levels_; ++level) {
      const at_level at = find(level);
      if (at.range.empty() || !at.is_shared) continue;
      // Ones everywhere make the contributions countable: a process ends with one for itself and
      // one for each lower rank of the node. In a node of ranks 2 and 3, rank 2 keeps 1 and rank 3
      // gets 2, while numbers outside the own share stay 1.
      std::vector<T> x(r_.scalar_order, T(1)), expected = x;
      const solver::supernode_range<I> own = shared_.kept().shares.of(rank_, level);
      if (!own.empty()) {
        std::fill(expected.begin() + own_.shape.before(own_.first_column[own.first - 1]),
                  expected.begin() + own_.shape.before(own_.first_column[own.last]), T(1 + rank_ - at.lowest));
      }
      I status = 77;
      solve_forward(call, at, level, x.data(), nullptr, work.data(), nullptr, 0, 1, status, places...);
      EXPECT_EQ(x, expected) << "level " << level;
      EXPECT_EQ(status, 0);
    }
  }

  template <class Test, class Steps, class StepsInBlocks>
  void with_places(const Steps& plain, const StepsInBlocks& in_blocks, const Test& test) {
    // The storage form is known only at run time, but the steps differ in their argument lists.
    // Handing on three places or none turns the choice into a type, so later code need only ask
    // whether the pack is empty.
    varies_ ? test(in_blocks, own_.places.value_start, own_.places.row_offset, own_.shape.start) : test(plain);
  }

 private:
  template <class Visit>
  void each_own_panel(const Visit& visit) const {
    for (I s = 1; s <= own_.count; ++s) {
      if (shared_.kept().level_of(s) >= 0) visit(shared_.kept().at(s), s);
    }
  }
  template <class Visit>
  void each_own_number(I columns, const Visit& visit) const {
    each_own_panel([&](const solver::panel<T, I>& p, I) {
      // Positions count single numbers from 0, not blocks. In an order of 100, a panel 3 wide at
      // position 10 gives 10 to 12 in the first column and 110 to 112 in the second.
      const solver::position first = own_.shape.before(p.first_column);
      for (I j = 0; j < columns; ++j)
        for (solver::position i = first; i < first + p.width; ++i) visit(j * r_.scalar_order + i);
    });
  }
  std::vector<T> own_values() const {
    std::vector<T> found;
    each_own_panel([&](const solver::panel<T, I>& own, I) {
      // A symmetric panel of height 5 and width 2 gives 5 + 4 numbers, as column j starts at its
      // diagonal; an unsymmetric one gives all 10.
      for (solver::position j = 0; j < own.width; ++j)  // what stands above the diagonal isn't part of a symmetric factor
        found.insert(found.end(), own.values + j * own.height + (is_lu_ ? 0 : j), own.values + (j + 1) * own.height);
      if (is_lu_) found.insert(found.end(), own.u_values, own.u_values + own.below() * own.width);
    });
    return found;
  }
  // The largest difference, over the largest expected number and the rounding unit. The tiny first
  // `size` keeps the division defined if all expected numbers are zero, or if a process has no
  // panels and both vectors are empty, which gives 0.
  static double distance(const std::vector<T>& x, const std::vector<T>& expected) {
    double largest = 0, size = 1e-30;
    for (std::size_t i = 0; i < x.size(); ++i) {
      const double difference = std::abs(x[i] - expected[i]);
      if (!(difference <= largest)) largest = difference;
      size = std::max<double>(size, std::abs(expected[i]));
    }
    return largest / size / std::numeric_limits<real_of<T>>::epsilon();
  }

  int64_t l_start(I panel) const { return starts_[own_.first_column[panel - 1] - 1]; }
  int64_t u_start(I panel) const { return is_lu_ ? own_.u_column_start[own_.first_column[panel - 1] - 1] : 0; }

  // Runs the numeric steps from the leaves up with two threads. A level that the process has to
  // itself takes factor_own. At a shared one, each process works out what its panels below change
  // in every member's share, the sums go to the shares' owners, and factor_common then factors the
  // node's panels. The order of levels is fixed, as each uses the panels below it.
  template <class Steps, class... Places>
  void factorise(const Steps& call, Places... places) {
    const solver::process_shares<I>& shares = shared_.kept().shares;
    const solver::target_lists<I> targets = targets_.lists();
    const I processes = static_cast<I>(all_.size()), bs = static_cast<I>(r_.block_size), n = r_.order;
    const I kind = solver::factor_kind(r_.kind), sign = solver::conj_sign(r_.kind), lu = is_lu_;
    const I work_length = static_cast<I>(r_.work_length);
    const int64_t leaf_l = l_start(shares.of(rank_, 0).first), leaf_u = u_start(shares.of(rank_, 0).first);
    const real_of<T> smallest =
        solver::limits_of_pivots<real_of<T>>(largest_size(matrix_.values.data(), r_.entries * area_)).usual;
    // A buffer takes the share of whichever process is being served, so it needs room for the
    // longest share of all ranks and levels. Starting from 1 keeps it from being empty.
    int64_t l_length = 1, u_length = 1;
    for (I rank = 0; rank < processes; ++rank) {
      for (I level = 0; level < levels_; ++level) {
        l_length = std::max(l_length, tree_.length(starts_, shares.of(rank, level)) * l_area_);
        if (is_lu_) u_length = std::max(u_length, tree_.length(own_.u_column_start, shares.of(rank, level)) * area_);
      }
    }
    std::vector<T> buffer_l(l_length), buffer_u(u_length);
    std::vector<I> done(own_.count);
    std::vector<int64_t> counters(processes);
    nuq_barrier barrier;
    I error = 0;
    int64_t work_done = 0;
    std::int32_t percent = 0;
#pragma omp parallel num_threads(2)
    {
      const I thread = omp_get_thread_num(), threads = omp_get_num_threads();
      std::vector<int64_t> map(n), room(n);
      std::vector<T> work(r_.work_length * area_);
      I counts[3] = {};
      for (I level = 0; level < levels_; ++level) {
        const solver::process_node<I> node = tree_.node_of(rank_, level);
        const solver::supernode_range<I> own = shares.of(rank_, level), range = node.is_shared() ? node.panels : own;
        const distributed::group& group = (*groups_)[level];
#pragma omp barrier
        // Both threads see the same range and so skip together; one that left alone would miss the
        // barriers below.
        if (range.empty()) continue;
        const int64_t l_place = level == 0 ? 0 : upper_l_ + level_l_[level - 1];
        const int64_t u_place = level == 0 ? 0 : upper_u_ + level_u_[level - 1];
        // row_origin is where the range's rows begin in the whole list, row_place where they begin
        // in own_.rows. With upper_row_ 61, rows that start at 121 have their place at 60. For the
        // first process, 1 and 0 fit every level.
        int64_t row_origin = level == 0 ? leaf_row_ : 1, row_place = 0;
        if (level > 0 && rank_ != 0) {
          row_origin = own_.row_start[range.first - 1];
          row_place = row_origin - upper_row_;
        }
        if (!node.is_shared()) {
          with_panels(
              [&](auto... of_blocks) {
                call.factor_own(nullptr, &barrier, nullptr, 0, nullptr, 1, thread, rank_, counters.data(), n, own_.row_start,
                                own_.rows, own_.column_start, own_.values, own_.u_column_start, own_.u_values, map.data(),
                                room.data(), work_length, work.data(), r_.has_updates.data(), r_.update_start.data(),
                                own_.first_column, &error, r_.update_source.data(), r_.update_rows.data(), shares.panels,
                                range.first, range.last, processes, levels_, rank_, level, own_.column_pivots, &counts[0],
                                own_.pivots, pivoting_, &counts[1], &counts[2], threads, done.data(), lu, kind, sign, leaf_l,
                                l_place, leaf_row_, row_place, upper_row_, l_start(range.first), row_origin, upper_l_, leaf_u,
                                u_place, u_start(range.first), upper_u_, bs, 0, r_.total_work, &work_done, &percent,
                                of_blocks..., smallest);
              },
              places...);
          continue;
        }
        // The sums below involve the whole node, so all its processes must serve the same member
        // at the same time: each walks the ranks from low to high and skips those without panels.
        // Level 0 has nothing beneath it to bring updates.
        for (I other = node.low; level > 0 && other <= node.high; ++other) {
          const solver::supernode_range<I> run = shares.of(other, level);
          if (run.empty()) continue;
          // Updates to the own share go straight into the process's arrays, on top of the matrix
          // values there; those for others collect in the buffers.
          T* const to_l = other == rank_ ? own_.values + l_place * l_area_ : buffer_l.data();
          T* const to_u = other == rank_ ? own_.u_values + u_place * area_ : buffer_u.data();
#pragma omp single
          {
            // Clears what the member before left. Starting from zero lets the matrix values, which
            // stand only with the owner, enter the sum once. The end of `single` makes both
            // threads wait, so neither adds to a buffer that is still being cleared.
            std::fill(buffer_l.begin(), buffer_l.end(), T(0));
            std::fill(buffer_u.begin(), buffer_u.end(), T(0));
          }
          with_panels(
              [&](auto... of_blocks) {
                call.update(nullptr, &barrier, nullptr, 0, nullptr, 1, thread, rank_, counters.data(), n, own_.row_start,
                            own_.rows, own_.column_start, own_.values, own_.u_column_start, own_.u_values, to_l, to_u,
                            map.data(), room.data(), work_length, work.data(), r_.has_updates.data(), r_.update_start.data(),
                            own_.first_column, &error, r_.update_source.data(), r_.update_rows.data(), shares.panels, run.first,
                            run.last, processes, levels_, level, nullptr, nullptr, own_.pivots, pivoting_, nullptr, nullptr,
                            threads, lu, kind, sign, leaf_l, 0, leaf_row_, row_place, upper_row_, l_start(run.first),
                            row_origin, upper_l_, level_l_.data(), leaf_u, 0, u_start(run.first), upper_u_, level_u_.data(), bs,
                            of_blocks...);
              },
              places...);
#pragma omp barrier
          // The barriers on both sides let one thread speak for the team: updates are complete
          // before they are summed, and no thread clears the buffers or factors before the sum is
          // done. Ranks in the group count from the node's lowest: process 5 of a node from 4 to 7
          // is root 1.
          if (thread == 0) {
            const int root = static_cast<int>(other - node.low);
            group.sum_at(root, to_l, tree_.length(starts_, run) * l_area_);
            if (is_lu_) group.sum_at(root, to_u, tree_.length(own_.u_column_start, run) * area_);
          }
#pragma omp barrier
        }
        // The sums are done, so the buffers are free for this step's own use. It takes each
        // column's panel in every storage form, so `places` goes in as it is, without
        // with_panels().
        call.factor_common(
            nullptr, &barrier, nullptr, 0, nullptr, 1, thread, rank_, counters.data(), n, own_.row_start, own_.rows,
            own_.column_start, own_.values, own_.u_column_start, own_.u_values, buffer_l.data(), buffer_u.data(), map.data(),
            room.data(), work_length, work.data(), nullptr, nullptr, own_.first_column, &error, nullptr, nullptr, shares.panels,
            r_.column_supernode.data(), targets.start, targets.column, targets.rows, range.first, range.last, processes,
            group.size(), levels_, level, own_.column_pivots, &counts[0], own_.pivots, pivoting_, &counts[1], &counts[2],
            threads, done.data(), lu, kind, sign, leaf_l, l_place, leaf_row_, row_place, upper_row_, l_start(own.first),
            row_origin, upper_l_, level_l_.data(), group.communicator(), leaf_u, u_place, u_start(own.first), upper_u_,
            level_u_.data(), bs, 0, r_.total_work, rank_, &work_done, &percent, places..., smallest);
      }
    }
    EXPECT_EQ(error, 0);
  }

  // Of blocks, the first steps also want to know each column's panel.
  template <class Call, class... Places>
  void with_panels(const Call& call, Places... places) const {
    // Steps for blocks get the three places and then the columns' panels; plain steps get no extra
    // argument, so an empty pack must not add the panels either.
    if constexpr (sizeof...(Places) > 0) {
      call(places..., r_.column_supernode.data());
    } else {
      call();
    }
  }

  // What the steps of a solve take at one level: the arrays lead there by places in the whole factor.
  struct at_level {
    solver::supernode_range<I> range;
    bool is_shared;
    I lowest;
    int64_t communicator;
    const I* rows;
    const T *l, *u;
    int64_t row_shift;
  };
  at_level find(I level) const {
    const solver::process_node<I> node = tree_.node_of(rank_, level);
    const solver::supernode_range<I> own = shared_.kept().shares.of(rank_, level);
    const int64_t row_shift = 1 - (level == 0 ? leaf_row_ : upper_row_);
    const int64_t l_place = level == 0 ? 0 : upper_l_ + level_l_[level - 1];
    const int64_t u_place = level == 0 ? 0 : upper_u_ + level_u_[level - 1];
    return {node.is_shared() ? node.panels : own,
            node.is_shared(),
            node.is_shared() ? node.low : rank_,
            node.is_shared() ? (*groups_)[level].communicator() : -1,
            own_.rows + row_shift,
            own_.values + l_area_ * (1 - l_start(own.first) + l_place),
            is_lu_ ? own_.u_values + area_ * (1 - u_start(own.first) + u_place) : nullptr,
            row_shift};
  }
  template <class Call>
  static void moved(const at_level&, const Call& call) {
    call();
  }
  // Only row_offset goes by the places of rows, so it gets the same shift as at.rows. The other
  // two go by columns of the whole factor and stay as they are.
  template <class Call>
  static void moved(const at_level& at, const Call& call, const int64_t* value_start, const int64_t* row_offset,
                    const int64_t* scalar_start) {
    call(value_start, row_offset + at.row_shift, scalar_start);
  }

  void divide(const solver::solve_rules& rules, T* x, I columns) const {
    const solver::columns_view<T> view{x, static_cast<index_t>(r_.scalar_order), columns};
    for (I s = 1; s <= own_.count; ++s) {
      const I level = shared_.kept().level_of(s);
      if (level < 0) continue;
      const solver::panel_step<T, I> step(shared_.kept().at_level(level), rules, s);
      step.open(view);
      step.divide(view);
      step.close(view);
    }
  }

  // Sums over the node what its processes hold for a level, before that level's forward step. n
  // counts single numbers where blocks differ and blocks otherwise. Of the places only their
  // presence matters: steps for blocks take the start of each column instead.
  template <class Steps, class... Places>
  void reduce(const Steps& call, const at_level& at, I level, T* x, T* work, I columns, Places...) const {
    const I n = static_cast<I>(varies_ ? r_.scalar_order : r_.order), bs = static_cast<I>(r_.block_size);
    I status = 0;
    const auto reduce = [&](auto... scalar_start) {
      call.reduce(x, work, n, n, columns, shared_.kept().shares.panels, own_.first_column, level, levels_, at.lowest, bs,
                  at.communicator, &status, scalar_start...);
    };
    if constexpr (sizeof...(Places) > 0) {
      reduce(own_.shape.start);
    } else {
      reduce();
    }
  }

  template <class Steps, class... Places>
  void solve_forward(const Steps& call, const at_level& at, I level, T* x, T* outside, T* work, int64_t* applied, I trans,
                     I thread, I& status, Places... places) const {
    const I n = r_.order, bs = static_cast<I>(r_.block_size), kind = solver::factor_kind(r_.kind), lu = is_lu_;
    const I sign = solver::conj_sign(r_.kind);
    const solver::process_shares<I>& shares = shared_.kept().shares;
    moved(
        at,
        [&](auto... of_blocks) {
          call.forward(nullptr, nullptr, 1, shares.panels, shares.leaves, levels_, outside, at.range.first, at.range.last,
                       own_.column_start, at.l, own_.u_column_start, at.u, at.rows, own_.row_start, n, own_.first_column,
                       own_.pivots, own_.column_pivots, pivoting_, work, applied, x, 0, 0, n, 1, kind, lu, at.lowest, thread,
                       rank_, level, sign, trans, bs, &status, at.communicator, of_blocks...);
        },
        places...);
  }

  // One thread: what it changes behind its own leaves waits in `outside`.
  template <class Steps, class... Places>
  void solve_column(const Steps& call, const solver::solve_rules& rules, T* x, I trans, Places... places) const {
    const I* const shares = shared_.kept().shares.panels;
    const I n = r_.order, bs = static_cast<I>(r_.block_size), kind = solver::factor_kind(r_.kind), lu = is_lu_;
    const I sign = solver::conj_sign(r_.kind), leaves = shared_.kept().shares.leaves;
    std::vector<T> outside(r_.scalar_order), work(r_.scalar_order);
    std::vector<int64_t> applied(own_.count), counters(all_.size());
    std::vector<I> borders(own_.count, -1);
    nuq_barrier barrier;
    I status = 77;
    for (I level = 0; level < levels_; ++level) {
      const at_level at = find(level);
      if (at.range.empty()) continue;
      // Takes in what the levels below changed in the whole range, not just in the own share. This
      // must come before the sum over the node, or the changes would stay on the process that made
      // them. At level 0 nothing waits yet.
      for (solver::position i = own_.shape.before(own_.first_column[at.range.first - 1]);
           level > 0 && i < own_.shape.before(own_.first_column[at.range.last]); ++i)
        x[i] += outside[i];
      if (level > 0 && at.is_shared) reduce(call, at, level, x, work.data(), 1, places...);
      const auto alone = [&](auto... of_blocks) {
        call.forward_alone(&barrier, counters.data(), 1, leaves, levels_, outside.data(), at.range.first, at.range.last,
                           own_.column_start, at.l, own_.u_column_start, at.u, at.rows, own_.row_start, n, own_.first_column,
                           own_.pivots, own_.column_pivots, pivoting_, work.data(), borders.data(), x, 0, 0, n, 1, kind, lu, 0,
                           rank_, level, sign, trans, bs, &status, -1, of_blocks...);
      };
      // A leaf of the process's own takes the step without communication, hence the -1 for the
      // communicator. If the lowest level is itself shared, it takes the shared step, but without
      // the sum, as nothing lies beneath it.
      if (level == 0 && !at.is_shared) {
        moved(at, alone, places...);
      } else {
        solve_forward(call, at, level, x, outside.data(), work.data(), applied.data(), trans, 0, status, places...);
      }
      EXPECT_EQ(status, 0);
    }
    divide(rules, x, 1);
    // From the top down: a panel needs the solution of the panels above it, which the levels
    // before have found. No sum is taken on this way.
    for (I level = levels_ - 1; level >= 0; --level) {
      const at_level at = find(level);
      if (at.range.empty()) continue;
      const auto alone = [&](auto... of_blocks) {
        call.backward_alone(1, leaves, levels_, outside.data(), at.range.first, at.range.last, own_.column_start, at.l,
                            own_.u_column_start, at.u, at.rows, own_.row_start, n, own_.first_column, own_.pivots,
                            own_.column_pivots, pivoting_, work.data(), x, 0, 0, n, 1, kind, lu, sign, trans, bs, &status,
                            of_blocks...);
      };
      const auto together = [&](auto... of_blocks) {
        call.backward(1, shares, leaves, levels_, level, outside.data(), at.range.first, at.range.last, own_.column_start, at.l,
                      own_.u_column_start, at.u, at.rows, own_.row_start, n, own_.first_column, own_.pivots, own_.column_pivots,
                      pivoting_, work.data(), applied.data(), at.lowest, x, 0, 0, n, 1, kind, lu, sign, trans, bs, &status,
                      at.communicator, of_blocks...);
      };
      level == 0 && !at.is_shared ? moved(at, alone, places...) : moved(at, together, places...);
      EXPECT_EQ(status, 0);
    }
  }

  // Each thread has some columns, all the way.
  template <class Steps, class... Places>
  void solve_columns(const Steps& call, const solver::solve_rules& rules, T* x, I columns, I trans, const openmp& region,
                     Places... places) const {
    const I* const shares = shared_.kept().shares.panels;
    const I n = r_.order, bs = static_cast<I>(r_.block_size), kind = solver::factor_kind(r_.kind), lu = is_lu_;
    const I sign = solver::conj_sign(r_.kind), leaves = shared_.kept().shares.leaves;
    const I extent = static_cast<I>(varies_ ? r_.scalar_order : n);
    std::vector<T> work(r_.scalar_order * columns);
    I status = 77;
    region.run([&](I thread, I threads, const auto& meet) {
      // 3 columns over 2 threads give column 0 to the first and columns 1 and 2 to the second. One
      // part's end is the next one's begin, so none is left out.
      const I begin = columns * thread / threads, count = columns * (thread + 1) / threads - begin;
      std::vector<int64_t> applied(own_.count);
      for (I level = 0; level < levels_; ++level) {
        const at_level at = find(level);
        if (at.range.empty()) continue;
        // The sum covers all columns, so every thread must have finished the level below, and none
        // may start this level before the sum stands in x. Unlike with one column, no `outside` is
        // passed, so nothing has to be added first.
        meet();
        if (thread == 0 && level > 0 && at.is_shared) reduce(call, at, level, x, work.data(), columns, places...);
        meet();
        moved(
            at,
            [&](auto... of_blocks) {
              call.forward_columns(columns, count, begin, shares, leaves, levels_, at.range.first, at.range.last,
                                   own_.column_start, at.l, own_.u_column_start, at.u, at.rows, own_.row_start, n,
                                   own_.first_column, own_.pivots, own_.column_pivots, pivoting_, work.data(), applied.data(),
                                   x, thread, extent, threads, kind, lu, at.lowest, thread, rank_, level, sign, trans, bs,
                                   &status, at.communicator, of_blocks...);
            },
            places...);
      }
      meet();
      // divide() takes all columns in one call, so one thread does it, after the last forward step
      // of every thread and before the first backward one.
      if (thread == 0) divide(rules, x, columns);
      meet();
      for (I level = levels_ - 1; level >= 0; --level) {
        const at_level at = find(level);
        if (at.range.empty()) continue;
        moved(
            at,
            [&](auto... of_blocks) {
              call.backward_columns(columns, count, begin, thread, shares, nullptr, levels_, level, at.range.first,
                                    at.range.last, own_.column_start, at.l, own_.u_column_start, at.u, at.rows, own_.row_start,
                                    n, own_.first_column, own_.pivots, own_.column_pivots, pivoting_, work.data(),
                                    applied.data(), at.lowest, x, thread, extent, threads, kind, lu, sign, trans, bs, &status,
                                    at.communicator, of_blocks...);
            },
            places...);
      }
    });
    EXPECT_EQ(status, 0);
  }

  const distributed::group all_{MPI_COMM_WORLD};
  const I rank_ = static_cast<I>(all_.rank());
  const stored_matrix<T, I> matrix_;
  const int pivoting_;
  const solver::factor_rules rules_;
  solver::solver_record<I> r_;  // every process also makes the whole factor for itself, to compare
  solver::shared_panels<T, I> shared_{all_};
  solver::turned_updates<I> targets_;
  solver::process_tree<I> tree_;
  std::optional<solver::level_groups> groups_;
  // Describes arrays that shared_ keeps, and starts_ is one of its pointers, so neither may be
  // used without shared_.
  solver::factor<T, I> own_;
  bool varies_ = false, is_lu_ = false;
  const solver::position* starts_ = nullptr;
  int64_t area_ = 1, l_area_ = 1;
  I levels_ = 1;
  int64_t leaf_row_ = 1, upper_row_ = 1, upper_l_ = 0, upper_u_ = 0;
  std::vector<int64_t> level_l_, level_u_;  // from the first level above the leaves on
};

// Runs the comparison for each storage form and kind. All processes must walk the same lists in
// the same order, as they factor and solve together.
template <class T, class I>
void expect_what_one_process_finds(std::initializer_list<int> kinds, const steps<T, I>& plain,
                                   const steps_in_blocks<T, I>& in_blocks, const openmp& region = {}) {
  const struct {
    const char* name;
    pattern rows;
    storage form;
  } systems[] = {{"scalars", grid_pattern(9, 8, 7), storage::scalar},
                 {"one panel", dense_pattern(10), storage::scalar},
                 {"blocks of 2", grid_pattern(14, 11), storage::blocks_of_2},
                 {"blocks that differ", grid_pattern(13, 11), storage::blocks_that_differ}};
  for (const auto& [name, rows, form] : systems) {
    for (int kind : kinds) {
      SCOPED_TRACE(testing::Message() << name << ", kind " << kind);
      step_by_step<T, I> system(rows, kind, form, solver::pivoting::diagonal);
      system.with_places(plain, in_blocks, [&](const auto& steps, auto... places) {
        // Has to come first: it leaves the steps' factor in own_'s arrays and the usual one in r_,
        // and the solutions use both.
        system.expect_the_usual_factor(steps, places...);
        for (I trans : {0, 1, 2}) {
          for (I columns : {1, 3}) system.expect_the_usual_solution(steps, columns, trans, region, places...);
        }
        system.expect_sums_from_other_threads(steps, places...);
      });
    }
  }
}

// The index type has to match the build: 64-bit integers go with nuq_pds_, 32-bit ones with
// nuq_pds_lp64_. The empty second argument gives the plain names.
TEST(StepsOfProcesses, FindWhatOneProcessFindsReal) {
  expect_what_one_process_finds<double, int64_t>({2, -2, 11}, NUQ_STEPS(nuq_pds_, , real), NUQ_STEPS(nuq_pds_, _vbsr, real));
}
TEST(StepsOfProcesses, FindWhatOneProcessFindsComplex) {
  expect_what_one_process_finds<cdouble, std::int32_t>({4, -4, 6, 13}, NUQ_STEPS(nuq_pds_lp64_, , cmplx),
                                                       NUQ_STEPS(nuq_pds_lp64_, _vbsr, cmplx));
}

// Last: all regions that follow know of the other runtime.
TEST(StepsOfProcesses, MeetInRegionsOfGcc) {
  openmp gcc;
  if (!gcc.find_gcc()) GTEST_SKIP() << "no libgomp";
  // `gcc` reaches only solve_columns(), so just the solutions of three columns run in the other
  // runtime's regions; the factor is still made in a region of ours.
  expect_what_one_process_finds<double, int64_t>({-2}, NUQ_STEPS(nuq_pds_, , real), NUQ_STEPS(nuq_pds_, _vbsr, real), gcc);
}

}  // namespace
}  // namespace nuq::test
