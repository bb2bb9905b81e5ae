// The steps that threads call inside a region of their own, on one process: together they solve as usual.

#include "direct_solver/exports/processes/solve_steps.hpp"

#include <omp.h>

#include "direct_solver/lent_arrays.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/processes/panel_solve/panel_step.hpp"
#include "direct_solver/systems.hpp"

namespace nuq::test {
namespace {

using std::int64_t;
namespace sweep_step = solver::sweep_step;

// The steps' run functions appear only in decltype, so each tuple element is a plain function
// pointer with exactly the signature the step template gives it. An exported function whose
// parameters differ won't convert, and the mismatch stops the build.
template <class T, class I, template <class, class> class... Steps>
using functions = std::tuple<decltype(Steps<T, I>::run)*...>;
// The order is part of the contract, because expect_solutions picks the steps by index: forward
// ones at 0 to 2, backward ones at 3 to 5, and within each half one column, several columns,
// alone. steps_in_blocks has to keep the same order.
template <class T, class I>
using plain_steps = functions<T, I, sweep_step::forward, sweep_step::forward_columns, sweep_step::forward_alone,
                              sweep_step::backward, sweep_step::backward_columns, sweep_step::backward_alone>;
template <class T, class I>
using steps_in_blocks =
    functions<T, I, sweep_step::forward_in_blocks, sweep_step::forward_columns_in_blocks, sweep_step::forward_alone_in_blocks,
              sweep_step::backward_in_blocks, sweep_step::backward_columns_in_blocks, sweep_step::backward_alone_in_blocks>;
// Expands to two braced lists with a comma between them, so one use fills both the steps and the
// in_blocks parameter of expect_solutions. Position alone ties a name to its step. The last name
// puts vbsr before list, unlike its forward counterpart, so it can't be derived from that one.
#define NUQ_STEPS(build, kind)                                                                                                \
  {build##fwd_omp_##kind, build##fwd_omp_nrhs_##kind, build##fwd_omp_list_##kind,                                             \
   build##bwd_omp_##kind, build##bwd_omp_nrhs_##kind, build##bwd_omp_list_##kind},                                            \
  {                                                                                                                           \
    build##fwd_omp_vbsr_##kind, build##fwd_omp_nrhs_vbsr_##kind, build##fwd_omp_list_vbsr_##kind, build##bwd_omp_vbsr_##kind, \
        build##bwd_omp_nrhs_vbsr_##kind, build##bwd_omp_vbsr_list_##kind                                                      \
  }

// Holds one factored matrix with the buffers the steps need, and compares what the steps make of a
// right-hand side with what solve_all makes of it. The buffers are sized once and reused by every
// solve.
template <class T, class I>
class factored {
 public:
  // An odd number, so that two threads get unequal shares of the columns.
  static constexpr I columns = 3;

  factored(const pattern& rows, int kind, storage form, int pivoting) : pivoting_(pivoting) {
    const stored_matrix<T, I> a(rows, kind, form);
    EXPECT_EQ(solver::analyse(r_, a.pattern_view(), {.panel_width = 150}), 0);
    EXPECT_EQ(factor_all(r_, a.values.data(), pivoting), 0);
    // Built only after factoring, since it takes its arrays from r_; that is why lent_ is an
    // optional.
    lent_.emplace(r_);
    // The one process's share is the whole range of panels, from 1 to the last, both included.
    shares_[0] = 1;
    shares_[1] = r_.supernode_count;
    // Enough for the solve of several columns, and also for the two slices of scalar_order numbers
    // that the threads of forward_alone take.
    work_.resize(2 * columns * r_.scalar_order * r_.block_size);
    changes_.resize(r_.scalar_order);
    applied_.resize(r_.supernode_count);
  }

  // The places are the extra trailing arguments of the steps for block storage: three arrays, or
  // nothing for scalar storage. Passing them on at the end of each call lets one body serve both
  // signatures.
  template <class Steps, class... Places>
  void expect_solutions(const Steps& steps, I trans, Places... places) {
    auto* const forward = std::get<0>(steps);
    auto* const backward = std::get<3>(steps);
    auto* const forward_columns = std::get<1>(steps);
    auto* const forward_alone = std::get<2>(steps);
    auto* const backward_columns = std::get<4>(steps);
    auto* const backward_alone = std::get<5>(steps);
    const I n = r_.order, last = r_.supernode_count, bs = static_cast<I>(r_.block_size), piv = pivoting_;
    const I kind = factor_kind(r_.kind), lu = is_unsymmetric(r_.kind), sign = conj_sign(r_.kind);
    const I *const first = lent_->first_column, *const rows = lent_->rows, *const p = lent_->pivots,
                   *const cp = lent_->column_pivots;
    const int64_t *const ls = lent_->column_start, *const us = lent_->u_column_start, *const starts = lent_->row_start;
    const T *const l = lent_->l, *const u = lent_->u;
    // Any value but 0 will do: the check after the last solve then also shows that a step has
    // written the status.
    I status = 77;
    T* const w = work_.data();

    expect_solution("one column", trans, 1, [&](T* x) {
      forward(nullptr, nullptr, 1, shares_, 1, 1, nullptr, 1, last, ls, l, us, u, rows, starts, n, first, p, cp, piv, w,
              applied_.data(), x, 0, 0, 0, 1, kind, lu, 0, 0, 0, 0, sign, trans, bs, &status, -1, places...);
      // The forward and backward steps leave out the diagonal blocks, so the division has to come
      // between them, here and in the two solves below.
      divide(x, 1, trans);
      backward(1, shares_, 1, 1, 0, nullptr, 1, last, ls, l, us, u, rows, starts, n, first, p, cp, piv, w, applied_.data(), 0,
               x, 0, 0, 0, 1, kind, lu, sign, trans, bs, &status, -1, places...);
    });
    expect_solution("columns on threads", trans, columns, [&](T* x) {
#pragma omp parallel num_threads(2)
      {
        const I thread = omp_get_thread_num(), threads = omp_get_num_threads();
        // Neighbouring shares meet without gap or overlap. With 3 columns and 2 threads, thread 0
        // gets begin 0 and count 1, thread 1 gets begin 1 and count 2; a single thread gets all 3.
        const I begin = columns * thread / threads, count = columns * (thread + 1) / threads - begin;
        // Each thread has its own array here, while x and w are shared and told apart by begin.
        std::vector<int64_t> applied(last);
        forward_columns(columns, count, begin, shares_, 1, 1, 1, last, ls, l, us, u, rows, starts, n, first, p, cp, piv, w,
                        applied.data(), x, 0, n, 1, kind, lu, 0, thread, 0, 0, sign, trans, bs, &status, -1, places...);
#pragma omp single
        // Divides the columns of all threads at once. The barrier that ends the single construct
        // holds back the backward step until this is done.
        divide(x, columns, trans);
        backward_columns(columns, count, begin, thread, shares_, nullptr, 1, 0, 1, last, ls, l, us, u, rows, starts, n, first,
                         p, cp, piv, w, applied.data(), 0, x, 0, n, 0, kind, lu, sign, trans, bs, &status, -1, places...);
      }
    });
    expect_solution("panels of one process", trans, 1, [&](T* x) {
      nuq_barrier barrier;
      int64_t counter = 0;
      I threads = 1;
      // -1 can't come from borders(), which gives 0 or a position counted from 1, so an entry that
      // no thread wrote shows up in the comparison.
      std::vector<I> border(last, -1);
#pragma omp parallel num_threads(2)
      {
        // Also selects the thread's own slice of w. The barrier, the counter, changes_, border and
        // x are common to the team.
        const I thread = omp_get_thread_num();
#pragma omp single
        // Both threads read this in the next call, which the barrier at the end of the single
        // construct makes them reach only after it is written.
        threads = omp_get_num_threads();
        // Of the threads' numbers only 0 has a meaning.
        forward_alone(&barrier, &counter, 1, 1, 1, changes_.data(), 1, last, ls, l, us, u, rows, starts, n, first, p, cp, piv,
                      w + thread * r_.scalar_order, border.data(), x, 0, thread, n, threads, kind, lu, 2 * thread, 0, 0, sign,
                      trans, bs, &status, -1, places...);
      }
      // Uses the size of the team that really ran, as the runtime may grant fewer than two threads
      // and the chunks depend on it.
      EXPECT_EQ(border, borders(threads));
      EXPECT_EQ(counter, last + 1) << "the next panel";
      divide(x, 1, trans);
      backward_alone(1, 1, 1, nullptr, 1, last, ls, l, us, u, rows, starts, n, first, p, cp, piv, w, x, 0, 0, n, 1, kind, lu,
                     sign, trans, bs, &status, places...);
    });
    EXPECT_EQ(status, 0);
  }

  template <class Steps, class StepsInBlocks>
  void expect_solutions(const Steps& steps, const StepsInBlocks& in_blocks) {
    for (I trans : {0, 1, 2}) {
      // Only a factor stored in blocks has block starts; without them the steps with the short
      // signature apply.
      if (r_.block_start.data() == nullptr) {
        expect_solutions(steps, trans);
      } else {
        // The casts fix the deduced type of the places, which must match the parameters of the
        // function pointers.
        expect_solutions(in_blocks, trans, static_cast<const int64_t*>(lent_->value_start),
                         static_cast<const int64_t*>(lent_->row_offset), static_cast<const int64_t*>(lent_->block_start));
      }
    }
  }

 private:
  // Maps the steps' number to rules: 0 solves with the matrix, 1 with its transpose, 2 with the
  // conjugate transpose.
  solver::solve_rules rules(I trans) const {
    solver::solve_rules found(r_.kind, pivoting_);
    found.solve_with(trans != 0, trans == 2);
    return found;
  }
  // Applies the diagonal blocks with the solver's own panel step, one panel after another. It
  // takes the same trans as the exported steps around it, so that the three parts make up one
  // solve.
  void divide(T* x, I count, I trans) const {
    const solver::solve_rules by = rules(trans);
    const solver::factor<T, I> all = const_cast<solver::solver_record<I>&>(r_).template factor<T>(r_.factored);
    const solver::columns_view<T> view{x, static_cast<index_t>(r_.scalar_order), count};
    for (I s = 1; s <= r_.supernode_count; ++s) {
      const solver::panel_step<T, I> step(all, by, s);
      step.open(view);
      step.divide(view);
      step.close(view);
    }
  }
  // Where row lists leave chunks of one panel more than there are threads.
  std::vector<I> borders(I threads) const {
    std::vector<I> found(r_.supernode_count);
    for (I s = 0; s < r_.supernode_count; ++s) {
      // A chunk is threads + 1 panels. With 2 threads, panels 0 to 2 end where panel 3 begins; of
      // 5 panels, the chunk of panel 4 would end at 6 and is cut to 5, the entry after the last
      // panel.
      const I end = r_.first_column[std::min<I>((s / (threads + 1) + 1) * (threads + 1), r_.supernode_count)];
      // Walks back from the end of an ascending row list and keeps the last position reached. If
      // positions 5 to 8 hold rows 4, 9, 12 and 15 and end is 10, the result is 7. A panel without
      // rows past its chunk keeps 0.
      for (int64_t k = r_.row_start[s + 1] - 1; k >= r_.row_start[s] && r_.rows[k - 1] >= end; --k)
        found[s] = static_cast<I>(k);
    }
    return found;
  }
  template <class Solve>
  void expect_solution(const char* name, I trans, I count, Solve&& solve) {
    SCOPED_TRACE(testing::Message() << name << ", trans " << trans);
    std::vector<T> x(r_.scalar_order * count);
    for (std::size_t i = 0; i < x.size(); ++i) x[i] = T(static_cast<real_of<T>>(i % 7) - 2);
    std::vector<T> expected = x;
    ASSERT_TRUE(solve_all(r_, rules(trans), expected.data(), count));
    solve(x.data());
    double largest = 0, difference = 0;
    for (std::size_t i = 0; i < x.size(); ++i) {
      largest = std::max<double>(largest, std::abs(expected[i]));
      difference = std::abs(x[i] - expected[i]) <= difference ? difference : std::abs(x[i] - expected[i]);
    }
    // Relative to the largest element: about 2e-11 in double precision and 1e-2 in single.
    EXPECT_LT(difference / largest, 1e5 * std::numeric_limits<real_of<T>>::epsilon());
  }

  int pivoting_;
  solver::solver_record<I> r_;
  std::optional<lent_factor<T, I>> lent_;
  I shares_[2];
  std::vector<T> work_, changes_;
  std::vector<int64_t> applied_;
};

template <class T, class I>
void expect_solutions(std::initializer_list<int> kinds, const plain_steps<T, I>& steps,
                      const steps_in_blocks<T, I>& in_blocks) {
  for (int kind : kinds) {
    for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
      for (storage form : {storage::scalar, storage::blocks_of_2, storage::blocks_that_differ}) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", pivoting " << pivoting << ", storage "
                                        << static_cast<int>(form));
        factored<T, I>(grid_pattern(13, 12, 3), kind, form, pivoting).expect_solutions(steps, in_blocks);
      }
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", large panels");
      // Runs in scalar storage only, once for each kind and pivoting.
      factored<T, I>(dense_pattern(300), kind, storage::scalar, pivoting).expect_solutions(steps, in_blocks);
    }
  }
}

TEST(SweepSteps, SolveAsUsual) {
  // The double precision builds with 64-bit indices run all the kinds listed for their number
  // type, the other builds one kind each.
  expect_solutions<double, int64_t>({2, -2, 11}, NUQ_STEPS(nuq_pds_, real));
  expect_solutions<float, int64_t>({2}, NUQ_STEPS(nuq_pds_sp_, real));
  expect_solutions<double, std::int32_t>({11}, NUQ_STEPS(nuq_pds_lp64_, real));
  expect_solutions<float, std::int32_t>({2}, NUQ_STEPS(nuq_pds_lp64_sp_, real));
  expect_solutions<cdouble, int64_t>({4, -4, 6, 13}, NUQ_STEPS(nuq_pds_, cmplx));
  expect_solutions<cfloat, int64_t>({4}, NUQ_STEPS(nuq_pds_sp_, cmplx));
  expect_solutions<cdouble, std::int32_t>({13}, NUQ_STEPS(nuq_pds_lp64_, cmplx));
  expect_solutions<cfloat, std::int32_t>({4}, NUQ_STEPS(nuq_pds_lp64_sp_, cmplx));
}

}  // namespace
}  // namespace nuq::test
