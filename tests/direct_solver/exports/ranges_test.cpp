/*
 * Checks the exported functions that solve with a range of panels, by cutting the panels in two
 * ranges and comparing with the solution by plain loops on one thread. A system is analysed and
 * factored once; then each solve goes forward through the lower range and the upper one, divides
 * by the pivots, and goes backward through them in reverse. For one right-hand side, changes to
 * rows of the other range are gathered apart and must be added before that range starts. Row
 * exchanges and simultaneous adding by many threads are checked on small arrays of their own.
 */
#include "direct_solver/exports/solve/ranges.hpp"

#include <optional>

#include "direct_solver/distance.hpp"
#include "direct_solver/lent_arrays.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "threading/team.hpp"

namespace nuq::test {
namespace {

namespace driver = solver::driver;

// Pointers to one build's exported functions, typed by the implementing templates, so that a
// declaration with another signature does not compile. Fields for scalars and for blocks of one
// size share a type, so the compiler cannot notice if they are swapped.
template <class T, class I>
struct range_functions {
  decltype(driver::forward_one<T, I>::run)* forward_one;
  decltype(driver::forward_one_in_blocks<T, I>::run)* forward_one_in_blocks;
  decltype(driver::backward_one<T, I>::run)* backward_one;
  decltype(driver::backward_one_in_blocks<T, I>::run)* backward_one_in_blocks;
  decltype(driver::forward_columns<T, I>::run)*forward_columns, *forward_columns_bsr;
  decltype(driver::forward_columns_in_blocks<T, I>::run)* forward_columns_in_blocks;
  decltype(driver::backward_columns<T, I>::run)*backward_columns, *backward_columns_bsr;
  decltype(driver::backward_columns_in_blocks<T, I>::run)* backward_columns_in_blocks;
  decltype(driver::exchange_pivots<T, I>::run)* exchange;
  decltype(driver::exchange_pivots_in_blocks<T, I>::run)* exchange_in_blocks;
  decltype(driver::add_own_changes<T, I>::run)* add_own;
  decltype(driver::add_own_changes_in_blocks<T, I>::run)* add_own_in_blocks;
};
// The order must follow the fields of range_functions, since the names are used as a plain
// initializer list.
#define NUQ_RANGES(build, kind)       \
  {build##fwd_omp_hcx_##kind,         \
   build##fwd_omp_hcx_vbsr_##kind,    \
   build##bwd_omp_hcx_##kind,         \
   build##bwd_omp_hcx_vbsr_##kind,    \
   build##fwd_nrhs_##kind,            \
   build##fwd_nrhs_bsr_##kind,        \
   build##fwd_nrhs_vbsr_##kind,       \
   build##bwd_nrhs_##kind,            \
   build##bwd_nrhs_bsr_##kind,        \
   build##bwd_nrhs_vbsr_##kind,       \
   build##fdb_perm_hcx_##kind,        \
   build##fdb_perm_hcx_vbsr_##kind,   \
   build##copy_rhs_omp_to_rhs_##kind, \
   build##copy_rhs_omp_to_rhs_vbsr_##kind}

// Solves with the panels cut in two ranges, as two threads have them.
template <class T, class I>
class solved_in_ranges {
 public:
  solved_in_ranges(const pattern& rows, int kind, storage form, I pivoting, const range_functions<T, I>& by)
      : by_(by), pivoting_(pivoting) {
    const stored_matrix<T, I> a(rows, kind, form);
    EXPECT_EQ(solver::analyse(record_, a.pattern_view(), {.leaf_domains = 4, .panel_width = 24}), 0);
    EXPECT_EQ(factor_all(record_, a.values.data(), pivoting), 0);
    // Made only now, because it takes its arrays from the finished record; hence the optional.
    lent_.emplace(record_);
    count_ = record_.supernode_count;
    // The ranges are 1 to cut_ and cut_ + 1 to count_: 7 panels give 1 to 3 and 4 to 7.
    cut_ = count_ / 2;
    // Room for the three columns that the functions for several right-hand sides work on at once.
    buffer_.resize(3 * record_.scalar_order);
  }

  // Here trans is 0 for the matrix itself, 1 for its transpose and 2 for its conjugate transpose.
  void expect_agreement(I trans) {
    solver::solve_rules rules(record_.kind, pivoting_);
    rules.solve_with(trans != 0, trans == 2);
    std::vector<T> b(3 * record_.scalar_order);
    // Small whole numbers from -2 to 4. The period of 7 makes the three columns differ unless the
    // order is a multiple of 7.
    for (std::size_t i = 0; i < b.size(); ++i) b[i] = T(static_cast<real_of<T>>(i % 7) - 2);
    std::vector<T> expected = b, one = b, three = b;
    ASSERT_TRUE(solve_all(record_, rules, expected.data(), 3));

    // Starts at zero, because the forward solve adds its changes to what is there.
    std::vector<T> own(record_.scalar_order);
    forward_one(trans, 1, cut_, one.data(), own.data());
    // The rows of the upper range lack the changes from the lower one until this call. The next
    // forward solve would otherwise start from unfinished values.
    add_own(one.data(), own.data());
    forward_one(trans, cut_ + 1, count_, one.data(), own.data());
    divide(rules, one.data(), 1);
    // Backward, a panel needs the solution of the later ones, so the upper range goes first.
    backward_one(trans, cut_ + 1, count_, one.data());
    backward_one(trans, 1, cut_, one.data());
    EXPECT_LT(distance(one, expected, record_.scalar_order), roundoff);

    // The functions for several columns take no array of own changes and write straight to x, so
    // nothing has to be added between the ranges.
    columns(by_.forward_columns, by_.forward_columns_bsr, by_.forward_columns_in_blocks, trans, 1, cut_, three.data());
    columns(by_.forward_columns, by_.forward_columns_bsr, by_.forward_columns_in_blocks, trans, cut_ + 1, count_, three.data());
    divide(rules, three.data(), 3);
    columns(by_.backward_columns, by_.backward_columns_bsr, by_.backward_columns_in_blocks, trans, cut_ + 1, count_,
            three.data());
    columns(by_.backward_columns, by_.backward_columns_bsr, by_.backward_columns_in_blocks, trans, 1, cut_, three.data());
    EXPECT_LT(distance(three, expected, 3 * record_.scalar_order), roundoff) << "three columns";
  }

 private:
  static constexpr double roundoff = 1e5;  // the matrices have no large diagonal

  // call(the function for this storage, what its argument list ends with)
  template <class Call>
  void in_storage(auto* function, auto* in_blocks, Call&& call) {
    // A function that never writes its status leaves 77 and fails the check below.
    I status = 77;
    if (record_.block_start) {
      const std::int64_t *values = lent_->value_start, *offsets = lent_->row_offset, *starts = lent_->block_start;
      call(in_blocks, &status, values, offsets, starts);
    } else {
      call(function, &status);
    }
    EXPECT_EQ(status, 0);
  }

  void forward_one(I trans, I first, I last, T* x, T* own) {
    // The tail is a pack because it is a status alone for one block size, and a status with three
    // position arrays for differing blocks. The lambda is compiled for both function types.
    in_storage(by_.forward_one, by_.forward_one_in_blocks, [&](auto* function, auto... end) {
      function(block_size(), nullptr, 0, 0, own, first, last, lent_->column_start, lent_->l, lent_->u_column_start, lent_->u,
               lent_->rows, lent_->row_start, record_.order, lent_->first_column, lent_->pivots, lent_->column_pivots,
               pivoting_, buffer_.data(), 0, x, 0, 0, 0, kind(), has_u(), 0, 0, 0, 2, sign(), trans, end...);
    });
  }
  void backward_one(I trans, I first, I last, T* x) {
    in_storage(by_.backward_one, by_.backward_one_in_blocks, [&](auto* function, auto... end) {
      function(block_size(), 0, nullptr, first, last, lent_->column_start, lent_->l, lent_->u_column_start, lent_->u,
               lent_->rows, lent_->row_start, record_.order, lent_->first_column, lent_->pivots, lent_->column_pivots,
               pivoting_, buffer_.data(), x, 0, 0, 0, 0, kind(), has_u(), sign(), trans, end...);
    });
  }
  void columns(auto* scalar, auto* bsr, auto* in_blocks, I trans, I first, I last, T* x) {
    // The choice by block size matters only without positions of blocks; with them in_storage
    // takes in_blocks instead.
    in_storage(block_size() == 1 ? scalar : bsr, in_blocks, [&](auto* function, auto... end) {
      function(block_size(), 3, first, last, lent_->column_start, lent_->l, lent_->u_column_start, lent_->u, lent_->rows,
               lent_->row_start, record_.order, lent_->first_column, lent_->pivots, lent_->column_pivots, pivoting_,
               buffer_.data(), x, 0, record_.order, record_.order, 1, kind(), has_u(), sign(), trans, end...);
    });
  }
  // Adds the gathered changes to the rows of the upper range only; the lower range has already
  // been solved in place.
  void add_own(T* x, const T* own) {
    if (record_.block_start) {
      by_.add_own_in_blocks(0, lent_->first_column, cut_ + 1, count_, x, own, lent_->block_start);
    } else {
      by_.add_own(0, lent_->first_column, cut_ + 1, count_, x, own, block_size());
    }
  }
  // Divides by the diagonal blocks of the panels, the step between the forward and the backward
  // functions, which leave it out.
  void divide(const solver::solve_rules& rules, T* x, index_t columns) {
    const solver::factor<T, I> all = record_.template factor<T>(record_.factored);
    // Dividing by the conjugated pivots is done by conjugating before and after: for the pivot i
    // and x = 1, 1 / i = -i, and its conjugate i equals 1 / conj(i).
    if (rules.conjugated) solver::conjugate_all(x, columns * record_.scalar_order);
    for (I s = 1; s <= count_; ++s) {
      const solver::panel<T, I> p = solver::panel_of(all, s);
      solver::panel_solve<T, I>(p, rules, all.shape).diagonal({x, record_.scalar_order, columns});
    }
    if (rules.conjugated) solver::conjugate_all(x, columns * record_.scalar_order);
  }

  I block_size() const { return static_cast<I>(record_.block_size); }
  I kind() const { return solver::factor_kind(record_.kind); }
  I has_u() const { return solver::is_unsymmetric(record_.kind); }
  I sign() const { return solver::conj_sign(record_.kind); }

  // A reference, so the table must outlive this object. The tables built in the test's calls live
  // until those calls return.
  const range_functions<T, I>& by_;
  solver::solver_record<I> record_;
  std::optional<lent_factor<T, I>> lent_;
  std::vector<T> buffer_;
  I pivoting_, count_, cut_;
};

// Rows of two panels, in blocks of 2 or of differing sizes, in the order of their pivots and back.
template <class T, class I>
void expect_exchanges(const range_functions<T, I>& by) {
  // Panel 1 has block rows 1 and 2, panel 2 has block row 3. Pivots count from 1 within their
  // panel. Exchanges 3, 2, 4, 4 turn 1 2 3 4 into 3 2 1 4 and then 3 2 4 1; 2, 2 turns 5 6 into 6
  // 5. In the signed list the pair -3, -3 stands for one pivot of two rows, whose second row is
  // already in place, so 3 2 1 4 remains.
  const I first_column[] = {1, 3, 4}, exchanges[] = {3, 2, 4, 4, 2, 2}, signed_pivots[] = {3, -3, -3, 4, 2, 2};
  // Differing blocks of 1, 3 and 2 rows. Panel 1 covers scalar rows 1 to 4 and panel 2 rows 5 and
  // 6, just as with blocks of 2, so both storages share the same pivots and results.
  const std::int64_t block_start[] = {1, 2, 5, 7};
  const std::vector<T> x{1, 2, 3, 4, 5, 6};
  for (const auto& [pivoting, pivots, expected] : {std::tuple{I(0), signed_pivots, std::vector<T>{3, 2, 1, 4, 6, 5}},
                                                   {I(1), exchanges, std::vector<T>{3, 2, 4, 1, 6, 5}}}) {
    for (const bool differ : {false, true}) {
      SCOPED_TRACE(testing::Message() << "pivoting " << pivoting << ", blocks that differ " << differ);
      std::vector<T> moved = x;
      const auto call = [&, pivots = pivots, pivoting = pivoting](I backwards, I forwards) {
        differ ? by.exchange_in_blocks(pivoting, backwards, forwards, 2, first_column, pivots, moved.data(), block_start)
               : by.exchange(pivoting, backwards, forwards, 2, first_column, pivots, moved.data(), 2);
      };
      // With neither direction asked, or with both, the rows must end where they began.
      call(0, 0);
      call(1, 1);
      EXPECT_EQ(moved, x);
      call(0, 1);
      EXPECT_EQ(moved, expected);
      // Starts from the moved rows. Going back has to undo the exchanges in reverse order, as 3 2
      // 4 1 shows: first rows 3 and 4, then 1 and 3.
      call(1, 0);
      EXPECT_EQ(moved, x);
    }
  }
}

template <class T, class I>
void expect_one_threads_solution(std::initializer_list<int> kinds, const range_functions<T, I>& by) {
  for (int kind : kinds) {
    for (storage form : {storage::scalar, storage::blocks_of_2, storage::blocks_that_differ}) {
      // Each pivoting needs a system of its own, because the factor is made in the constructor;
      // the three values of trans then share it.
      for (I pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
        solved_in_ranges<T, I> system(grid_pattern(13, 11), kind, form, pivoting, by);
        for (I trans : {0, 1, 2}) {
          SCOPED_TRACE(testing::Message() << "kind " << kind << ", storage " << static_cast<int>(form) << ", pivoting "
                                          << pivoting << ", trans " << trans);
          system.expect_agreement(trans);
        }
      }
    }
  }
  expect_exchanges(by);
}

TEST(Ranges, GiveOneThreadsSolution) {
  expect_one_threads_solution<double, std::int64_t>({2, -2, 11}, NUQ_RANGES(nuq_pds_, real));
  expect_one_threads_solution<float, std::int32_t>({2, -2, 11}, NUQ_RANGES(nuq_pds_lp64_sp_, real));
  expect_one_threads_solution<cdouble, std::int32_t>({4, -4, 6, 13}, NUQ_RANGES(nuq_pds_lp64_, cmplx));
  expect_one_threads_solution<cfloat, std::int64_t>({4, -4, 6, 13}, NUQ_RANGES(nuq_pds_sp_, cmplx));
  // The other integers, one kind each.
  expect_one_threads_solution<double, std::int32_t>({11}, NUQ_RANGES(nuq_pds_lp64_, real));
  expect_one_threads_solution<float, std::int64_t>({-2}, NUQ_RANGES(nuq_pds_sp_, real));
  expect_one_threads_solution<cdouble, std::int64_t>({6}, NUQ_RANGES(nuq_pds_, cmplx));
  expect_one_threads_solution<cfloat, std::int32_t>({-4}, NUQ_RANGES(nuq_pds_lp64_sp_, cmplx));
}

// Eight threads add the same changes to the same rows 2000 times in all. An addition that is not
// protected from the others would lose some and leave less than 2000.
TEST(Ranges, LoseNoChangesOfThreadsThatAddAtOnce) {
  // Panel 2 covers rows 11 to 40, which are x[10] to x[39]. The rows on either side must stay
  // zero.
  const std::int64_t first_column[] = {1, 11, 41, 50};
  // The sum must come out the same whatever group number is passed.
  for (std::int64_t group : {0, 31, 32, 1000}) {
    std::vector<double> x(49), own(49, 1);
    run_parts(8, 2000, [&](long) { nuq_pds_copy_rhs_omp_to_rhs_real(group, first_column, 2, 2, x.data(), own.data(), 1); });
    for (int i = 0; i < 49; ++i) EXPECT_EQ(x[i], i >= 10 && i < 40 ? 2000 : 0) << i;
  }
}

}  // namespace
}  // namespace nuq::test
