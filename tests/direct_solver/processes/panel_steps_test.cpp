// The steps that threads call inside a region of their own, on one process: together they make the usual factor.

#include <omp.h>

#include "direct_solver/call/shared_panels.hpp"
#include "direct_solver/exports/processes/factor_steps.hpp"
#include "direct_solver/lent_arrays.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/padded_updates.hpp"
#include "direct_solver/systems.hpp"

namespace nuq::test {
namespace {

using std::int64_t;
namespace core_step = solver::core_step;

template <class T, class I>
struct steps {
  decltype(core_step::own_panels<T, I>::run)* own;
  decltype(core_step::updates_of_others<T, I>::run)* updates;
  decltype(core_step::panels_in_common<T, I>::run)* common;
  decltype(core_step::own_panels_in_blocks<T, I>::run)* own_in_blocks;
  decltype(core_step::updates_of_others_in_blocks<T, I>::run)* updates_in_blocks;
  decltype(core_step::panels_in_common_in_blocks<T, I>::run)* common_in_blocks;
};
#define NUQ_STEPS(build, kind)                                                          \
  {build##blklcore_omp_czarelo_##kind,         build##blklcore_update_czarelo_##kind,   \
   build##blklcore_right_czarelo_##kind,       build##blklcore_omp_czarelo_vbsr_##kind, \
   build##blklcore_update_czarelo_vbsr_##kind, build##blklcore_right_czarelo_vbsr_##kind}

// `fails`: a column of the factor whose pivot isn't positive, or 0.
template <class T, class I>
void expect_the_usual_factor(int kind, storage form, const steps<T, I>& functions, I fails = 0) {
  const stored_matrix<T, I> matrix(grid_pattern(9, 8, 3), kind, form);
  solver::solver_record<I> r;
  ASSERT_EQ(solver::analyse(r, matrix.pattern_view(), {.leaf_domains = 2, .panel_width = 12}), 0);
  const int pivoting = solver::pivoting::diagonal;
  ASSERT_EQ(factor_all(r, matrix.values.data(), pivoting), 0);
  T* const l = r.factored.values.template values<T>();
  T* const u = r.factored.u_values.template values<T>();
  const std::vector<T> expected(l, l + r.value_count), expected_u(u, u + r.u_value_count);

  // The matrix again, in the panels.
  const solver::factor<T, I> all = r.template factor<T>(r.factored);
  const solver::factor_rules rules(r.kind, pivoting);
  assemble(all, r.map(), r.permutation.data(), r.order, rules, {matrix.values.data()}, I{1}, r.order);

  if (fails != 0) {
    const solver::panel<T, I> p = panel_of(all, r.column_supernode[fails - 1]);
    p.values[(fails - p.first_column) * (p.height + 1)] = -1000;
  }

  const distributed::group alone(-1);
  solver::shared_panels<T, I> shared(alone);
  ASSERT_EQ(shared.prepare(&r), 0);
  const solver::process_shares<I>& shares = shared.shares();
  const solver::target_lists<I> targets = shared.targets();
  const I separator = shares.of(0, 1).first, count = r.supernode_count, bs = static_cast<I>(r.block_size), levels = 2;
  const int64_t work_length = r.work_length * bs * bs, first_l = 1;
  const bool varies = form == storage::blocks_that_differ;
  const int64_t* const starts = varies ? r.block_value_start.data() : r.column_start.data();
  const int64_t leaf_l = starts[r.first_column[separator - 1] - 1] - 1;
  const bool is_lu = rules.unsymmetric;
  const int64_t leaf_u = is_lu ? r.u_column_start[r.first_column[separator - 1] - 1] - 1 : 0, no_distance = 0;
  const real_of<T> smallest =
      solver::limits_of_pivots<real_of<T>>(largest_size(matrix.values.data(), r.entries * bs * bs)).usual;
  const I kind_of_factor = solver::factor_kind(r.kind), sign = solver::conj_sign(r.kind);

  std::vector<I> done(count, 5);  // callers clear only the panels of the range to come
  std::fill_n(done.begin(), separator - 1, I(0));
  std::vector<int64_t> counters(2);
  nuq_barrier barrier;
  I error = 77;
  int64_t work_done = 0;
  std::int32_t percent = 0;
  const lent_factor<T, I> lent(r);
  lent_arrays lists;
  const std::vector<I> zeros(count);
  const I *const has_updates = lists.copy(r.has_updates), *const no_updates = lists.copy(zeros.data(), count);
  const padded_updates<I> padded(r);
  const I* const update_source = lists.copy(padded.source.data(), std::ssize(padded.source));
  const I* const update_rows = lists.copy(padded.rows.data(), std::ssize(padded.rows));
  const int64_t* const update_start = lists.copy(padded.start.data(), std::ssize(padded.start));
#pragma omp parallel num_threads(2)
  {
    const I thread = omp_get_thread_num(), threads = omp_get_num_threads();
    std::vector<int64_t> map(r.order), places(r.order);
    std::vector<T> work(work_length), buffer(1);
    I counts[3] = {};
    const auto own = [&](auto* function, auto... blocks) {
      function(nullptr, &barrier, nullptr, 0, nullptr, 1, thread, 0, counters.data(), r.order, lent.row_start, lent.rows,
               lent.column_start, l, lent.u_column_start, u, map.data(), places.data(), static_cast<I>(r.work_length),
               work.data(), has_updates, update_start, lent.first_column, &error, update_source, update_rows, shares.panels, 1,
               separator - 1, 1, levels, 0, 0, r.factored.column_pivots.data(), &counts[0], r.factored.pivots.data(), pivoting,
               &counts[1], &counts[2], threads, done.data(), is_lu, kind_of_factor, sign, first_l, 0, 1, 0, 1, first_l, 1,
               leaf_l, 1, 0, 1, leaf_u, bs, 0, r.total_work, &work_done, &percent, blocks..., smallest);
    };
    const int64_t *const value_start = lent.value_start, *const row_offset = lent.row_offset,
                         *const scalar_start = lent.block_start;
    varies ? own(functions.own_in_blocks, value_start, row_offset, scalar_start, lent.column_supernode) : own(functions.own);
#pragma omp barrier
#pragma omp single
    {
      EXPECT_TRUE(error == 0 || error == fails) << error;
      std::fill(done.begin() + separator - 1, done.end(), I(0));
    }
    const auto updates = [&](const I* has_updates, auto* function, auto... blocks) {
      function(nullptr, &barrier, nullptr, 0, nullptr, 1, thread, 0, counters.data(), r.order, lent.row_start, lent.rows,
               lent.column_start, l, lent.u_column_start, u, l + leaf_l * (varies ? 1 : bs * bs), u + leaf_u * bs * bs,
               map.data(), places.data(), static_cast<I>(r.work_length), work.data(), has_updates, update_start,
               lent.first_column, &error, update_source, update_rows, shares.panels, separator, count, 1, levels, 1, nullptr,
               nullptr, r.factored.pivots.data(), pivoting, nullptr, nullptr, threads, is_lu, kind_of_factor, sign, first_l, 0,
               1, 0, 1, leaf_l + 1, 1, leaf_l, &no_distance, 1, 0, leaf_u + 1, leaf_u, &no_distance, bs, blocks...);
    };
    const auto common = [&](I last, auto* function, auto... blocks) {
      function(nullptr, &barrier, nullptr, 0, nullptr, 1, thread, 0, counters.data(), r.order, lent.row_start, lent.rows,
               lent.column_start, l, lent.u_column_start, u, buffer.data(), buffer.data(), map.data(), places.data(),
               static_cast<I>(r.work_length), work.data(), nullptr, nullptr, lent.first_column, &error, nullptr, nullptr,
               shares.panels, lent.column_supernode, targets.start, targets.column, targets.rows, separator, last, 1, 1, levels,
               1, r.factored.column_pivots.data(), &counts[0], r.factored.pivots.data(), pivoting, &counts[1], &counts[2],
               threads, done.data(), is_lu, kind_of_factor, sign, first_l, leaf_l, 1, 0, 1, leaf_l + 1, 1, leaf_l, &no_distance,
               -1, 1, leaf_u, leaf_u + 1, leaf_u, &no_distance, bs, 0, r.total_work, 0, &work_done, &percent, blocks...,
               smallest);
    };
    // Without updates, and with an empty range, nothing changes.
    for (const bool is_empty : {true, false}) {
      const I* const has_some = is_empty ? no_updates : has_updates;
      const I last = is_empty ? separator - 1 : count;
      varies ? updates(has_some, functions.updates_in_blocks, value_start, row_offset, scalar_start, lent.column_supernode)
             : updates(has_some, functions.updates);
#pragma omp barrier
      varies ? common(last, functions.common_in_blocks, value_start, row_offset, scalar_start) : common(last, functions.common);
#pragma omp barrier
    }
  }
  EXPECT_EQ(error, fails);
  if (fails != 0) return;
  EXPECT_EQ(std::vector(l, l + r.value_count), expected);
  EXPECT_EQ(std::vector(u, u + r.u_value_count), expected_u);
}

template <class T, class I>
void expect_the_usual_factor(std::initializer_list<int> kinds, const steps<T, I>& functions) {
  for (int kind : kinds) {
    for (storage form : {storage::scalar, storage::blocks_of_2, storage::blocks_that_differ}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", storage " << static_cast<int>(form));
      expect_the_usual_factor(kind, form, functions);
    }
  }
}

TEST(PanelSteps, MakeTheUsualFactor) {
  expect_the_usual_factor<double, std::int64_t>({2, -2, 11}, NUQ_STEPS(nuq_pds_, real));
  expect_the_usual_factor<float, std::int64_t>({11}, NUQ_STEPS(nuq_pds_sp_, real));
  expect_the_usual_factor<double, std::int32_t>({-2}, NUQ_STEPS(nuq_pds_lp64_, real));
  expect_the_usual_factor<float, std::int32_t>({2}, NUQ_STEPS(nuq_pds_lp64_sp_, real));
  expect_the_usual_factor<cdouble, std::int64_t>({-4}, NUQ_STEPS(nuq_pds_, cmplx));
  expect_the_usual_factor<cfloat, std::int64_t>({6}, NUQ_STEPS(nuq_pds_sp_, cmplx));
  expect_the_usual_factor<cdouble, std::int32_t>({13}, NUQ_STEPS(nuq_pds_lp64_, cmplx));
  expect_the_usual_factor<cfloat, std::int32_t>({4}, NUQ_STEPS(nuq_pds_lp64_sp_, cmplx));
}

TEST(PanelSteps, RememberWhatFailedBefore) {
  for (std::int64_t column : {1, 30, 100, 216}) {
    SCOPED_TRACE(column);
    expect_the_usual_factor<double, std::int64_t>(2, storage::scalar, NUQ_STEPS(nuq_pds_, real), column);
  }
}

}  // namespace
}  // namespace nuq::test
