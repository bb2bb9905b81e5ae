/*
 * Tests the solves with a finished factor against solve_all, which serves as the reference. The
 * class factored builds and keeps one factor, lends its arrays to the drivers and hides their long
 * argument lists. Solutions are checked both with step 0, which does the whole solve, and with
 * steps 1, 2 and 3 one after another on the same vector. Tables made by macros pair the exports
 * with the kind, pivoting and transposition they are for. The last test does without that class
 * and builds a small factor by hand.
 */
#include <optional>

#include "direct_solver/distance.hpp"
#include "direct_solver/exports/solve/one_vector.hpp"
#include "direct_solver/exports/solve/solve.hpp"
#include "direct_solver/lent_arrays.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "platform/core/solver/analysis/separator_tree.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// The functions of one build that solve for several columns or on the dissection, each with a
// variant for blocks that differ. The pointer types come from the drivers' own run, so a table
// with an export of another signature doesn't compile.
template <class T, class I>
struct solves {
  decltype(solver::driver::solve_columns<T, I>::run)* columns;
  decltype(solver::driver::solve_columns_in_blocks<T, I>::run)* columns_in_blocks;
  decltype(solver::driver::solve_dissected<T, I>::run)* dissected;
  decltype(solver::driver::solve_dissected_in_blocks<T, I>::run)* dissected_in_blocks;
};
// The order has to be that of the fields in solves.
#define NUQ_SOLVES(build, kind) \
  {build##blkslv_ll_##kind, build##blkslv_ll_vbsr_##kind, build##blkslv_omp_hcx_##kind, build##blkslv_omp_hcx_vbsr_##kind}

// The functions for one kind of factor and equation, in each storage.
template <class T, class I>
struct one_vector_solves {
  // The run for posdef gives the type for the other equations too, since they take the same
  // arguments.
  template <template <class, class, class> class Driver>
  using function = decltype(Driver<solver::driver::equations::posdef, T, I>::run);
  int kind, pivoting;
  // 1 solves with the transposed matrix, 2 with the conjugate transposed one.
  I trans;
  function<solver::driver::one_thread>* ll;
  function<solver::driver::one_thread_bsr>* ll_bsr;
  function<solver::driver::one_thread_vbsr>* ll_vbsr;
  // Null where a table names no functions for the tree. The checks on the tree are then skipped.
  function<solver::driver::on_tree>* tl = nullptr;
  function<solver::driver::on_tree_bsr>* tl_bsr = nullptr;
  function<solver::driver::on_tree_vbsr>* tl_vbsr = nullptr;
};

// A factor, and what a single thread makes of a right-hand side with it.
template <class T, class I>
class factored {
 public:
  // Analyses and factors a matrix in the given storage. The order of steps is fixed: the factor
  // has to be finished before lent_ is made from it.
  factored(const pattern& rows, int kind, storage form, int pivoting, int panel_width) : pivoting_(pivoting) {
    const stored_matrix<T, I> a(rows, kind, form);
    const solver::analysis_settings settings{.leaf_domains = 4, .panel_width = panel_width};
    // Only kinds that aren't definite are analysed together with their values, and only in scalar
    // storage.
    const bool scales = form == storage::scalar && !is_definite(kind);
    EXPECT_EQ(scales ? analyse_scaled(record_, a.pattern_view(), a.values.data(), settings)
                     : solver::analyse(record_, a.pattern_view(), settings),
              0);
    EXPECT_EQ(factor_all(record_, a.values.data(), pivoting), 0);
    // lent_ can't exist before the factor does, which is why it is optional. Declared behind
    // record_, it is also destroyed first.
    lent_.emplace(record_);
    n_ = record_.scalar_order;
    starts_.assign(record_.block_start.begin(), record_.block_start.end());
    // One more block, of 3 entries, stands for a caller whose vectors are longer than the
    // factor's. Starts that end in 11 then end in 14.
    if (!starts_.empty()) starts_.push_back(starts_.back() + 3);
  }

  // Solves for 1 and 5 columns and, with the first column alone, on the dissection. x holds all
  // five columns each time, but only those solved for are compared.
  void expect_agreement(const solves<T, I>& by, I trans, I threads) {
    const auto [b, expected] = five_solutions(trans);
    for (const bool one_by_one : {false, true}) {
      for (const I columns : {1, 5}) {
        std::vector<T> x = b;
        each_step(one_by_one, [&](I step) { solve_columns(by, step, trans, threads, columns, x.data()); });
        EXPECT_LT(distance(x, expected, columns * n_), roundoff) << columns << " columns, step by step: " << one_by_one;
      }
      std::vector<T> x = b;
      each_step(one_by_one, [&](I step) { solve_dissected(by, step, trans, x.data()); });
      EXPECT_LT(distance(x, expected, n_), roundoff) << "dissected, step by step: " << one_by_one;
    }
  }

  void expect_agreement(const one_vector_solves<T, I>& by) {
    const auto [b, expected] = five_solutions(by.trans);
    for (const bool one_by_one : {false, true}) {
      std::vector<T> x = b;
      each_step(one_by_one, [&](I step) { solve_on_one_thread(by, step, x.data()); });
      // Without a vector the driver has to report an error, which solve_on_one_thread checks
      // itself.
      solve_on_one_thread(by, 0, nullptr);
      EXPECT_LT(distance(x, expected, n_), roundoff) << "one thread, step by step: " << one_by_one;
      if (by.tl == nullptr) continue;
      // The solves work in place, so the tree needs b afresh.
      x = b;
      each_step(one_by_one, [&](I step) { solve_on_tree(by, step, x.data()); });
      EXPECT_LT(distance(x, expected, n_), roundoff) << "on the tree, step by step: " << one_by_one;
    }
  }

  // A mode lets one sweep take all panels, also where none are asked for.
  void expect_all_panels(const one_vector_solves<T, I>& by) {
    const std::vector<T> b = five_solutions(0).first;
    // With a mode, solve_on_one_thread passes the empty range of panels 5 to 4. Mode 3 in step 1
    // and mode 2 in step 3 must still give exactly what the range of all panels gives without a
    // mode.
    for (const auto& [step, mode] : {std::pair{I(1), I(3)}, {I(3), I(2)}}) {
      std::vector<T> expected = b, x = b;
      solve_on_one_thread(by, step, expected.data());
      solve_on_one_thread(by, step, x.data(), mode);
      EXPECT_EQ(x, expected) << "step " << step;
    }
  }

  // Where the rows of a leaf's panel leave the leaf.
  void expect_ways_out(const one_vector_solves<T, I>& by) {
    std::vector<T> x = five_solutions(0).first;
    // Step 1 on the tree leaves a mark for each panel of a leaf: the place, counted from 1, of its
    // first row behind the leaf, or 0 if its rows all stay inside.
    const std::vector<I> marks = solve_on_tree(by, 1, x.data());
    const solver::tree_table<I> tree = record_.dissection();
    for (I leaf = 0; leaf < tree.leaves; ++leaf) {
      for (I s = tree.first(leaf); s <= tree.last(leaf); ++s) {
        // Starts, rows and places count from 1, so first_column[tree.last(leaf)] is the first
        // column behind the leaf. If that is 20 and a panel's places 7 to 9 hold the rows 12, 19
        // and 25, the mark is 9.
        std::int64_t k = record_.row_start[s - 1];
        while (k < record_.row_start[s] && record_.rows[k - 1] < record_.first_column[tree.last(leaf)]) ++k;
        EXPECT_EQ(marks[s - 1], k < record_.row_start[s] ? k : 0) << s;
      }
    }
  }

 private:
  // Gives a right-hand side of five columns and solve_all's solution of it. The entries are whole
  // numbers from -2 to 4. The rules read trans as the exports do, with 2 for conjugate transposed.
  std::pair<std::vector<T>, std::vector<T>> five_solutions(I trans) const {
    solver::solve_rules rules(record_.kind, pivoting_);
    rules.solve_with(trans != 0, trans == 2);
    std::vector<T> b(5 * n_);
    for (std::size_t i = 0; i < b.size(); ++i) b[i] = T(static_cast<real_of<T>>(i % 7) - 2);
    std::vector<T> expected = b;
    EXPECT_TRUE(solve_all(record_, rules, expected.data(), 5));
    return {b, expected};
  }

  void solve_on_one_thread(const one_vector_solves<T, I>& by, I step, T* x, I mode = 0) {
    // With a mode the range is 5 to 4 and holds no panel, so whatever gets solved is due to the
    // mode.
    const I n = static_cast<I>(n_), count = record_.supernode_count, first = mode == 0 ? 1 : 5, last = mode == 0 ? count : 4;
    // There are at least two marks, as marks[1] carries the mode even where the factor has one
    // panel. The 7s let the last check see that steps 0 and 1 set the marks of all panels to 0.
    std::vector<I> marks(std::max<I>(count, 2), I(7));
    marks[1] = mode;
    I error = 0;
    const auto call = [&](auto* driver, auto... blocks) {
      driver(n, 1, 1, n, count, first, last, lent_->first_column, lent_->row_start, lent_->rows, lent_->column_start, lent_->l,
             lent_->u_column_start, lent_->u, lent_->pivots, lent_->column_pivots, x, marks.data(), step, 0, &error, blocks...);
    };
    in_any_storage(by.ll, by.ll_bsr, by.ll_vbsr, call);
    // A null x is the one case that has to fail here, and with error 1, as true compares equal to
    // 1.
    EXPECT_EQ(error, x == nullptr);
    if (x != nullptr && step <= 1) EXPECT_EQ(std::count(marks.begin(), marks.begin() + count, 0), count);
  }

  std::vector<I> solve_on_tree(const one_vector_solves<T, I>& by, I step, T* x) {
    const I n = static_cast<I>(n_);
    // These marks start at 0, unlike those for one thread, and are returned because
    // expect_ways_out reads what step 1 leaves in them.
    std::vector<I> marks(record_.supernode_count);
    I error = 0;
    const auto call = [&](auto* driver, auto... blocks) {
      driver(n, 4, 1, n, record_.supernode_count, lent_->first_column, lent_->row_start, lent_->rows, lent_->column_start,
             lent_->l, lent_->u_column_start, lent_->u, lent_->pivots, lent_->column_pivots, x, record_.part_count, lent_->tree,
             marks.data(), step, &error, blocks...);
    };
    in_any_storage(by.tl, by.tl_bsr, by.tl_vbsr, call);
    EXPECT_EQ(error, x == nullptr);
    return marks;
  }

  // Picks the driver for the factor's storage and adds the arguments that only this one takes:
  // three arrays for blocks that differ, the size for equal blocks, nothing for scalars.
  template <class Call>
  void in_any_storage(auto* plain, auto* bsr, auto* vbsr, Call&& call) {
    if (record_.block_start) {
      const std::int64_t *values = lent_->value_start, *offsets = lent_->row_offset, *starts = lent_->block_start;
      call(vbsr, values, offsets, starts);
    } else if (record_.block_size > 1) {
      call(bsr, static_cast<I>(record_.block_size));
    } else {
      call(plain);
    }
  }

  // What the matrices, which have no large diagonal, may make of it.
  static constexpr double roundoff = 1e5;

  // Steps 1, 2 and 3 run in this order on the same vector, and together they have to do what step
  // 0 does alone.
  template <class Run>
  static void each_step(bool one_by_one, Run&& run) {
    if (!one_by_one) return run(I(0));
    for (I step : {1, 2, 3}) run(step);
  }

  // The caller's columns are one block longer than the factor's.
  void solve_columns(const solves<T, I>& by, I step, I trans, I threads, I columns, T* x) {
    // ldx counts blocks, not entries. An order of 5 in blocks of 2 gives ldx = 6 and a length of
    // 12.
    const I first = 1, last = record_.supernode_count, state[2] = {}, none = 0, ldx = record_.order + 1;
    // The starts count from 1, so the last one less 1 is the length, with the extra block
    // included.
    const std::int64_t length = starts_.empty() ? n_ + record_.block_size : starts_.back() - 1;
    // Entries behind each column stay 77, which shows a driver that writes past the factor's rows.
    // One that took n_ as the distance between columns would read 77s as part of the second
    // column.
    std::vector<T> longer(length * columns, T(77));
    for (I j = 0; j < columns; ++j) std::copy_n(x + j * n_, n_, longer.data() + j * length);
    in_storage(by.columns, by.columns_in_blocks, [&](auto* driver, auto... places) {
      driver(&block_size_, &ldx, &threads, &columns, &none, &last, &first, &last, lent_->first_column, lent_->row_start,
             lent_->rows, lent_->column_start, lent_->l, lent_->u_column_start, lent_->u, lent_->pivots, lent_->column_pivots,
             longer.data(), &pivoting_, state, &kind_, &has_u_, &sign_, &step, &trans, &none, &status_, places...);
    });
    for (I j = 0; j < columns; ++j) {
      std::copy_n(longer.data() + j * length, n_, x + j * n_);
      EXPECT_EQ(longer[(j + 1) * length - 1], T(77)) << "behind column " << j;
    }
  }

  // All steps at once take the leaves from the threads' ways, single ones from the tree.
  void solve_dissected(const solves<T, I>& by, I step, I trans, T* x) {
    const I none = 0;
    const I* const ways = step == 0 ? lent_->tree + solver::tree_table<I>::by_thread : nullptr;
    // With ways the state starts as 777, so the solve can't count on zeros in it. Single steps get
    // zeros, and as each has a vector of its own, x alone carries the result from one step to the
    // next.
    std::vector<I> state(record_.supernode_count, ways != nullptr ? 777 : 0);
    in_storage(by.dissected, by.dissected_in_blocks, [&](auto* driver, auto... places) {
      driver(&block_size_, &record_.order, nullptr, ways, &none, &record_.supernode_count, lent_->first_column,
             lent_->row_start, lent_->rows, lent_->column_start, lent_->l, lent_->u_column_start, lent_->u, lent_->pivots,
             lent_->column_pivots, x, &pivoting_, &record_.part_count, lent_->tree, state.data(), &kind_, &has_u_, &sign_,
             &step, &trans, &status_, places...);
    });
  }

  // Sets the members whose addresses the drivers are given, so they have to be filled before the
  // call. Equal blocks go to the same driver as scalars, told apart by block_size_. Only blocks
  // that differ have another driver, with three more arrays.
  template <class Driver, class InBlocks, class Call>
  void in_storage(Driver* driver, InBlocks* in_blocks, Call&& call) {
    block_size_ = static_cast<I>(record_.block_size);
    kind_ = solver::is_positive(record_.kind) ? 1 : solver::other_factor;  // all kinds but the other one mean the same
    has_u_ = solver::is_unsymmetric(record_.kind);
    sign_ = solver::conj_sign(record_.kind);
    // A driver that never writes its status fails the check at the end.
    status_ = 77;
    if (record_.block_start) {
      const std::int64_t *values = lent_->value_start, *offsets = lent_->row_offset, *starts = starts_.data();
      call(in_blocks, values, offsets, starts);
    } else {
      call(driver);
    }
    EXPECT_EQ(status_, 0);
  }

  solver::solver_record<I> record_;
  std::optional<lent_factor<T, I>> lent_;
  std::int64_t n_;
  std::vector<std::int64_t> starts_;  // of blocks that differ, with one more than the factor has
  I pivoting_, block_size_, kind_, has_u_, sign_, status_;
};

template <class T, class I>
void expect_one_threads_solution(std::initializer_list<int> kinds, const solves<T, I>& by) {
  const struct {
    const char* name;
    pattern rows;
    storage form;
    int panel_width;
  } systems[] = {
      {"grid", grid_pattern(9, 8, 7), storage::scalar, 24},
      {"panels that all threads share", dense_pattern(300), storage::scalar, 100},
      {"leaves without panels", diagonal_pattern(5), storage::scalar, 24},
      {"blocks of 2", grid_pattern(14, 11), storage::blocks_of_2, 24},
      {"blocks that differ", grid_pattern(13, 11), storage::blocks_that_differ, 24},
  };
  for (const auto& [name, rows, form, width] : systems) {
    for (int kind : kinds) {
      for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
        // One factor serves all transpositions and numbers of threads, as neither enters into it.
        factored<T, I> system(rows, kind, form, pivoting, width);
        for (I trans : {0, 1, 2}) {
          // The analysis is asked for 4 leaves, so 1 and 3 threads are fewer than that and 8 are
          // more.
          for (I threads : trans == 0 ? std::vector<I>{1, 8} : std::vector<I>{3}) {
            SCOPED_TRACE(testing::Message() << name << ", kind " << kind << ", pivoting " << pivoting << ", trans " << trans
                                            << ", threads " << threads);
            system.expect_agreement(by, trans, threads);
          }
        }
        // Lives to the end of this round, so only the last check runs under it: 8 threads are
        // asked for, with fewer to be had than there are leaves.
        const with_granted fewer(2);
        SCOPED_TRACE(testing::Message() << name << ", kind " << kind << ", fewer threads than leaves");
        system.expect_agreement(by, 0, 8);
      }
    }
  }
}

// This test and the next three take all kinds of their number type, each with one width of
// integers. The fifth adds the other width, so together they reach all eight builds.
TEST(Solves, GiveOneThreadsSolutionRealDouble) {
  expect_one_threads_solution<double, std::int64_t>({2, -2, 11}, NUQ_SOLVES(nuq_pds_, real));
}
TEST(Solves, GiveOneThreadsSolutionRealSingle) {
  expect_one_threads_solution<float, std::int32_t>({2, -2, 11}, NUQ_SOLVES(nuq_pds_lp64_sp_, real));
}
TEST(Solves, GiveOneThreadsSolutionComplexDouble) {
  expect_one_threads_solution<cdouble, std::int32_t>({4, -4, 6, 13}, NUQ_SOLVES(nuq_pds_lp64_, cmplx));
}
TEST(Solves, GiveOneThreadsSolutionComplexSingle) {
  expect_one_threads_solution<cfloat, std::int64_t>({4, -4, 6, 13}, NUQ_SOLVES(nuq_pds_sp_, cmplx));
}
// The other integers, one kind each.
TEST(Solves, GiveOneThreadsSolutionInTheOtherBuilds) {
  expect_one_threads_solution<double, std::int32_t>({11}, NUQ_SOLVES(nuq_pds_lp64_, real));
  expect_one_threads_solution<float, std::int64_t>({-2}, NUQ_SOLVES(nuq_pds_sp_, real));
  expect_one_threads_solution<cdouble, std::int64_t>({6}, NUQ_SOLVES(nuq_pds_, cmplx));
  expect_one_threads_solution<cfloat, std::int32_t>({-4}, NUQ_SOLVES(nuq_pds_lp64_sp_, cmplx));
}

// The order is that of ll, ll_bsr and ll_vbsr in one_vector_solves. NUQ_ON_TREE has to follow it,
// in the same order, for the tl fields.
#define NUQ_ONE_THREAD(build, equation) \
  build##blkslv_ll_##equation, build##blkslv_ll_bsr_##equation, build##blkslv_ll_vbsr_##equation
#define NUQ_ON_TREE(build, equation) \
  build##blkslv_tl_##equation, build##blkslv_tl_bsr_##equation, build##blkslv_tl_vbsr_##equation
#define NUQ_REAL(build, equation) NUQ_ONE_THREAD(build, equation##_real), NUQ_ON_TREE(build, equation##_real)
// Names no functions for the tree, so the tl fields stay null.
#define NUQ_COMPLEX(build, equation) NUQ_ONE_THREAD(build, equation##_cmplx)

template <class T, class I>
void expect_one_vector_solutions(std::initializer_list<one_vector_solves<T, I>> table) {
  // Each row of a table is tried in all three storages, with a factor made for its own kind and
  // pivoting. A row that named the wrong function would solve other equations than the reference
  // does.
  for (const one_vector_solves<T, I>& by : table) {
    for (storage form : {storage::scalar, storage::blocks_of_2, storage::blocks_that_differ}) {
      SCOPED_TRACE(testing::Message() << "kind " << by.kind << ", pivoting " << by.pivoting << ", trans " << by.trans
                                      << ", storage " << static_cast<int>(form));
      factored<T, I>(grid_pattern(13, 11), by.kind, form, by.pivoting, 24).expect_agreement(by);
    }
  }
}

// A row holds kind, pivoting, trans and the functions. Kind -2 has two rows, as factors with
// pivoting 0 go to the bk functions and those with 1 to the di ones. Kinds 2 and -2 are symmetric
// and equal their transposed matrix, so only kind 11 has a row for trans 1.
#define NUQ_REAL_TABLE(build)                                                                                         \
  {                                                                                                                   \
    {2, 1, 0, NUQ_REAL(build, posdef)}, {-2, 1, 0, NUQ_REAL(build, undef_di)}, {-2, 0, 0, NUQ_REAL(build, undef_bk)}, \
        {11, 1, 0, NUQ_REAL(build, unsym_n)}, {                                                                       \
      11, 1, 1, NUQ_REAL(build, unsym_t)                                                                              \
    }                                                                                                                 \
  }
// A Hermitian matrix equals its conjugate transposed one, so kinds 4 and -4 need only n and t. A
// symmetric one equals its transposed one, so kind 6 needs only n and ct. Kind 13 needs all three.
#define NUQ_COMPLEX_TABLE(build)                                                                \
  {                                                                                             \
    {4, 1, 0, NUQ_COMPLEX(build, posdef_n)}, {4, 1, 1, NUQ_COMPLEX(build, posdef_t)},           \
        {-4, 1, 0, NUQ_COMPLEX(build, undef_di_n)}, {-4, 1, 1, NUQ_COMPLEX(build, undef_di_t)}, \
        {-4, 0, 0, NUQ_COMPLEX(build, undef_bk_n)}, {-4, 0, 1, NUQ_COMPLEX(build, undef_bk_t)}, \
        {6, 1, 0, NUQ_COMPLEX(build, sym_di_n)}, {6, 1, 2, NUQ_COMPLEX(build, sym_di_ct)},      \
        {6, 0, 0, NUQ_COMPLEX(build, sym_bk_n)}, {6, 0, 2, NUQ_COMPLEX(build, sym_bk_ct)},      \
        {13, 1, 0, NUQ_COMPLEX(build, unsym_n)}, {13, 1, 1, NUQ_COMPLEX(build, unsym_t)}, {     \
      13, 1, 2, NUQ_COMPLEX(build, unsym_ct)                                                    \
    }                                                                                           \
  }

TEST(Solves, OfOneVectorHaveTheirNamesReal) {
  expect_one_vector_solutions<double, std::int64_t>(NUQ_REAL_TABLE(nuq_pds_));
  expect_one_vector_solutions<double, std::int32_t>(NUQ_REAL_TABLE(nuq_pds_lp64_));
  expect_one_vector_solutions<float, std::int64_t>(NUQ_REAL_TABLE(nuq_pds_sp_));
  expect_one_vector_solutions<float, std::int32_t>(NUQ_REAL_TABLE(nuq_pds_lp64_sp_));
}
TEST(Solves, OfOneVectorHaveTheirNamesComplex) {
  expect_one_vector_solutions<cdouble, std::int64_t>(NUQ_COMPLEX_TABLE(nuq_pds_));
  expect_one_vector_solutions<cdouble, std::int32_t>(NUQ_COMPLEX_TABLE(nuq_pds_lp64_));
  expect_one_vector_solutions<cfloat, std::int64_t>(NUQ_COMPLEX_TABLE(nuq_pds_sp_));
  expect_one_vector_solutions<cfloat, std::int32_t>(NUQ_COMPLEX_TABLE(nuq_pds_lp64_sp_));
}

TEST(Solves, OfOneVectorTakeAllPanelsWhereAskedAndLeaveMarks) {
  const one_vector_solves<double, std::int64_t> by{2, 1, 0, NUQ_REAL(nuq_pds_, posdef)};
  factored<double, std::int64_t> system(grid_pattern(13, 11), 2, storage::scalar, 1, 24);
  system.expect_all_panels(by);
  system.expect_ways_out(by);
}

// In a postorder, separators stand between the leaves.
TEST(Solves, TakeSeparatorsWhereverTheyStand) {
  const std::int64_t n = 7, threads = 4, leaves = 4, none = 0, one = 1;
  // Panels are single columns: 1 and 2 hang on 3, 4 and 5 on 6, and 3 and 6 on 7, the root, whose
  // parent is 0.
  const std::int64_t parent[] = {3, 3, 7, 6, 6, 7, 0};
  std::vector<std::int64_t> first_column{1}, start{1}, rows, tree(solver::tree_table<std::int64_t>::by_thread + 2 * 4 * 3);
  std::vector<double> l;
  for (std::int64_t s = 1; s <= n; ++s) {
    // Each column holds 2 on the diagonal and, unless it is the root's, -1 in its parent's row.
    rows.push_back(s), l.push_back(2);
    if (parent[s - 1] != 0) rows.push_back(parent[s - 1]), l.push_back(-1);
    // A panel of one column has as many values as rows, so start serves both as row starts and as
    // column starts below. It becomes 1, 3, 5, 7, 9, 11, 13, 14.
    first_column.push_back(s + 1), start.push_back(std::ssize(l) + 1);
  }
  // The first four pairs are the first and last panels of the leaves: 1, 2, 4 and 5. Separator 3
  // thus stands before the last two leaves, and a solve that took panels 1 to 4 for the leaves
  // would go wrong.
  const std::int64_t parts[] = {1, 1, 2, 2, 4, 4, 5, 5, 3, 7, 7, 7, 3, 3, 6, 6};
  std::copy(std::begin(parts), std::end(parts), tree.begin());
  solver::write_ways<std::int64_t>({tree.data(), leaves}, tree.data() + solver::tree_table<std::int64_t>::by_thread);

  const std::vector<double> solution{1, 2, 3, 4, 5, 6, 7};
  std::vector<double> b(n), between(n);
  // Applies the transposed factor to the solution, which gives -1, 1, -1, 2, 4, 5, 14. The next
  // loop applies the factor itself and gets b = -2, 2, -2, 4, 8, 4, 24. On the way back the
  // divisions by 2 are exact, so the solutions can be compared for equality.
  for (std::int64_t s = 0; s < n; ++s) between[s] = 2 * solution[s] - (parent[s] != 0 ? solution[parent[s] - 1] : 0);
  for (std::int64_t s = 0; s < n; ++s) {
    b[s] += 2 * between[s];
    if (parent[s] != 0) b[parent[s] - 1] -= between[s];
  }
  std::vector<double> x = b;
  std::vector<std::int64_t> marks(n);
  std::int64_t error = 0;
  nuq_pds_blkslv_tl_posdef_real(n, threads, 1, n, n, first_column.data(), start.data(), rows.data(), start.data(), l.data(),
                                nullptr, nullptr, nullptr, nullptr, x.data(), leaves, tree.data(), marks.data(), 0, &error);
  EXPECT_EQ(x, solution);
  // The first solve has overwritten x, so the second one needs b again.
  x = b;
  // No ways are passed here, so this solve has to find the leaves in the tree.
  nuq_pds_blkslv_omp_hcx_real(&one, &n, nullptr, nullptr, &n, &n, first_column.data(), start.data(), rows.data(), start.data(),
                              l.data(), nullptr, nullptr, nullptr, nullptr, x.data(), &one, &leaves, tree.data(), marks.data(),
                              &none, &none, &one, &none, &none, &error);
  EXPECT_EQ(x, solution);
}

}  // namespace
}  // namespace nuq::test
