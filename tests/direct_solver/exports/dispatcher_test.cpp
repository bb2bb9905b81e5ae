/*
 * Tests the call that solves with a factor lent to it as plain arrays, and the functions that
 * carry right-hand sides into the factor's order and solutions back. A test system is factored
 * once, gets a permutation, row exchanges and scale factors, and is described to the call through
 * an array of control words. Tests change single words between calls and compare with an answer
 * worked out from the same words by plain loops around the solver's own solve, so words must be
 * set before that answer is made. Smaller tests make allocations fail and call the gather and
 * scatter functions of several builds directly.
 */
#include "direct_solver/exports/solve/dispatcher.hpp"

#include <numeric>
#include <optional>

#include "direct_solver/distance.hpp"
#include "direct_solver/lent_arrays.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

namespace driver = solver::driver;
namespace control = solver::driver::control;

// Depends on real_of<T> alone, so double and cdouble share one function. The number_type word has
// to tell it which of them x and b hold.
template <class T, class I>
using dispatch = decltype(driver::dispatcher<real_of<T>, I>::run);

// A factor under a permutation and scale factors of its own, so that none is the identity.
template <class T, class I>
class dispatched_system {
 public:
  using real = real_of<T>;

  // The order of steps counts: the factor must exist before its arrays can be lent, and
  // permute_blocks takes the sizes of blocks from all_. Kinds above 10 are unsymmetric, which
  // decides whether exchanged_ and the second half of scaling_ take part.
  dispatched_system(const pattern& rows, int kind, storage form, dispatch<T, I>* by)
      : by_(by), stored_(rows, kind, form), unsymmetric_(kind > 10) {
    EXPECT_EQ(solver::analyse(record_, stored_.pattern_view(), {.leaf_domains = 4, .panel_width = 24}), 0);
    EXPECT_EQ(factor_all(record_, stored_.values.data(), solver::pivoting::bunch_kaufman), 0);
    all_ = record_.template factor<T>(record_.factored);
    lent_.emplace(record_);
    n_ = record_.scalar_order;
    permute_blocks();
    std::mt19937 engine(1);
    exchanged_.resize(n_);
    std::iota(exchanged_.begin(), exchanged_.end(), I(1));
    std::shuffle(exchanged_.begin(), exchanged_.end(), engine);
    // Factors are 0.5, 1, 1.5 or 2, never zero. The first n_ belong to the caller's rows as they
    // stand, the next n_ to the exchanged rows of an unsymmetric matrix.
    for (std::int64_t i = 0; i < 2 * n_; ++i) scaling_.push_back(static_cast<real>(1 + engine() % 4) / 2);

    words_[control::order] = record_.order;
    words_[control::number_type] = is_complex<T> ? 2 : 1;
    words_[control::kind] = kind;
    words_[control::threads] = 4;
    words_[control::panels] = record_.supernode_count;
    words_[control::pivoting] = 1;
    words_[control::leaves] = record_.part_count;
    words_[control::block_size] = record_.block_size;
    words_[control::blocks_differ] = form == storage::blocks_that_differ;
    for (std::int64_t i = 0; i < 3 * n_; ++i) b_.push_back(T(static_cast<real>(i % 7) - 2));
  }

  // A change lasts for later calls, as the words belong to the system. run overwrites status and
  // error, expect_agreement overwrites into_rhs and step.
  std::int64_t& word(int number) { return words_[number]; }
  std::int64_t order() const { return record_.order; }
  I first_column_of_middle_panel() const { return record_.first_column[record_.supernode_count / 2]; }

  // Solves in four ways: with the answer in x or in b, and in one call (step 0) or by steps 1, 2
  // and 3. The expected solution has three columns whatever is asked for, and the first columns *
  // n_ numbers are compared.
  void expect_agreement(I columns) {
    const std::vector<T> expected = solution(0, 0);
    for (const bool into_rhs : {false, true}) {
      words_[control::into_rhs] = into_rhs;
      for (const bool one_by_one : {false, true}) {
        std::vector<T> b = b_;
        for (int step : one_by_one ? std::vector<int>{1, 2, 3} : std::vector<int>{0}) {
          words_[control::step] = step;
          std::vector<T> x(b.size());
          run(columns, x, b);
          // A step reads what the step before it left. With into_rhs that is in b already,
          // otherwise it stands in x and has to be handed on.
          if (!into_rhs) b = x;
        }
        EXPECT_LT(distance(b, expected, columns * n_), 1e5)
            << columns << " columns, step by step: " << one_by_one << ", replaces the right-hand side: " << into_rhs;
      }
    }
  }

  // The last rows of the factor's order alone, as right-hand sides, solutions or both.
  void expect_last_rows(std::int64_t mode) {
    // first counts blocks from 1, while before is the number of scalar rows ahead of that block.
    // With order 10 and first 7, the count passed below is 10 - 7 + 1 = 4 blocks.
    const std::int64_t first = first_column_of_middle_panel(), before = all_.shape.before(first);
    words_[control::into_rhs] = 1;
    words_[control::step] = 0;
    // Mode 1 cuts both sides short, mode 2 the right-hand sides alone, mode 3 the solutions alone.
    // The answer replaces b, so rows that the call must leave alone keep their right-hand side, as
    // they do in solution.
    std::vector<T> x(b_.size()), b = b_, expected = solution(mode == 3 ? 0 : before, mode == 2 ? 0 : before);
    parameters_[driver::last_rows_mode] = mode;
    parameters_[driver::last_rows_count] = order() - first + 1;
    run(3, x, b);
    // Later calls share parameters_ and have to solve for whole vectors again.
    parameters_[driver::last_rows_mode] = parameters_[driver::last_rows_count] = 0;
    EXPECT_LT(distance(b, expected, 3 * n_), 1e5);
  }

  void run(I columns, std::vector<T>& x, std::vector<T>& b, int error = 0) {
    const bool on_threads = !is_complex<T> && record_.order >= 2000;
    // Real systems of order 2000 or more get a work column for each right-hand side up to four,
    // others get one column. The grid of 50 by 45 has 2250 rows, so three real columns get 3 * n_
    // numbers but three complex ones n_.
    const guarded<T> work(n_ * (on_threads ? std::min<I>(columns, 4) : 1));
    const guarded<I> state(std::max<I>(record_.supernode_count, 2));
    // The whole tree is passed for a single column with no more leaves than threads. Other calls
    // get a copy of its first four numbers, with nothing of the tree behind them.
    const bool follows_tree = on_threads && columns == 1 && words_[control::leaves] <= words_[control::threads];
    const guarded<I> start_of_tree(4);
    std::copy_n(lent_->tree, 4, start_of_tree.data());
    // Marks to recognise later: a good call must set error to 0 and leave the 5 alone, a failed
    // one must set status to -1.
    words_[control::status] = 5;
    words_[control::error] = 77;
    by_(&columns, x.data(), b.data(), permutation_.data(), nullptr, lent_->first_column, lent_->row_start, lent_->rows,
        lent_->column_start, lent_->l, lent_->u_column_start, lent_->u, lent_->column_supernode, lent_->pivots,
        lent_->column_pivots, words_, parameters_, work.data(), exchanged_.data(), scaling_.data(),
        follows_tree ? lent_->tree : start_of_tree.data(), state.data(), lent_->value_start, lent_->row_offset,
        lent_->block_start, first_row_.data());
    EXPECT_EQ(words_[control::error], error);
    EXPECT_EQ(words_[control::status], error != 0 ? -1 : 5);
  }

 private:
  // The factor's blocks stand in the caller's order backwards.
  void permute_blocks() {
    // Blocks of 1, 2 and 3 rows in the factor's order give permutation_ 3, 2, 1, first_row_ 1, 4,
    // 6, 7 and caller_row_ 5, 3, 4, 0, 1, 2. The first two count from 1, caller_row_ from 0.
    const I order = record_.order;
    for (I i = 0; i < order; ++i) permutation_.push_back(order - i);
    first_row_ = {1};
    for (I block = 1; block <= order; ++block) {
      first_row_.push_back(first_row_.back() + static_cast<I>(all_.shape.in(order + 1 - block)));
    }
    for (I i = 0; i < order; ++i) {
      for (std::int64_t r = 0; r < all_.shape.in(i + 1); ++r) caller_row_.push_back(first_row_[order - i - 1] - 1 + r);
    }
  }

  // By plain loops. Places before the first ones given aren't read or written.
  std::vector<T> solution(std::int64_t first_read, std::int64_t first_written) const {
    const bool scales = words_[control::scaling] > 0;
    const I trans = static_cast<I>(words_[control::trans]);
    const auto row_and_scale = [&](std::int64_t place, bool of_rows) {
      const std::int64_t row = caller_row_[place];
      if (!scales) return std::pair{row, real(1)};
      // Symmetric matrices have the same factors on both sides. The rows of an unsymmetric one
      // also go through exchanged_ and use the second half of scaling_: where exchanged_[row] is
      // 5, the row is 4 and its factor scaling_[n_ + 4].
      if (!unsymmetric_ || !of_rows) return std::pair{row, scaling_[row]};
      return std::pair<std::int64_t, real>{exchanged_[row] - 1, scaling_[n_ + exchanged_[row] - 1]};
    };
    // inner starts as zeros and x as a copy of b_, so a place that isn't read counts as zero and a
    // row that isn't written keeps its right-hand side.
    std::vector<T> inner(3 * n_), x = b_;
    for (std::int64_t i = first_read; i < n_; ++i) {
      // Right-hand sides belong to the matrix's rows and solutions to its columns. Transposing
      // swaps the two, hence the opposite conditions here and in the loop that fills x.
      const auto [row, scale] = row_and_scale(i, trans == 0);
      for (int j = 0; j < 3; ++j) inner[j * n_ + i] = b_[j * n_ + row] * scale;
    }
    solver::solve_rules rules(record_.kind, solver::pivoting::bunch_kaufman);
    const bool is_other = trans < 0 || trans > 2;  // 2 for an unsymmetric matrix, else 0
    rules.solve_with(is_other ? unsymmetric_ : trans != 0, is_other ? unsymmetric_ : trans == 2);
    EXPECT_TRUE(solve_all(record_, rules, inner.data(), 3));
    for (std::int64_t i = first_written; i < n_; ++i) {
      const auto [row, scale] = row_and_scale(i, trans != 0);
      for (int j = 0; j < 3; ++j) x[j * n_ + row] = inner[j * n_ + i] * scale;
    }
    return x;
  }

  dispatch<T, I>* by_;
  stored_matrix<T, I> stored_;
  bool unsymmetric_;
  solver::solver_record<I> record_;
  solver::factor<T, I> all_;
  std::optional<lent_factor<T, I>> lent_;
  std::int64_t n_;
  std::vector<I> permutation_, first_row_, exchanged_;
  std::vector<std::int64_t> caller_row_;
  std::vector<real> scaling_;
  std::int64_t words_[control::count] = {}, parameters_[64] = {};
  std::vector<T> b_;
};

template <class T, class I>
void expect_solutions(std::initializer_list<int> kinds, dispatch<T, I>* by) {
  for (int kind : kinds) {
    for (storage form : {storage::scalar, storage::blocks_of_2, storage::blocks_that_differ}) {
      dispatched_system<T, I> system(grid_pattern(13, 11), kind, form, by);
      // Scaling and trans concern the solve alone, so one factor serves for their combinations.
      // Trans 7 stands for numbers outside 0 to 2.
      for (int scaling : {0, 1}) {
        for (int trans : {0, 1, 2, 7}) {
          SCOPED_TRACE(testing::Message() << "kind " << kind << ", storage " << static_cast<int>(form) << ", scaled " << scaling
                                          << ", trans " << trans);
          system.word(control::scaling) = scaling;
          system.word(control::trans) = trans;
          system.expect_agreement(1);
          system.expect_agreement(3);
          for (int mode : {1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << "last rows alone, mode " << mode);
            system.expect_last_rows(mode);
          }
        }
      }
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", storage " << static_cast<int>(form)
                                      << ", the last panels apart");
      // The loops above leave scaling at 1 and trans at 7, and this check runs with both. The
      // columns reach from the middle panel's first to the last, both counted, hence the 1 added
      // below.
      system.word(control::schur_apart) = 1;
      system.word(control::schur_columns) = system.order() - system.first_column_of_middle_panel() + 1;
      system.expect_agreement(3);
    }
  }
}

TEST(Dispatcher, KeepsTheCallersOrder) {
  expect_solutions<double, std::int64_t>({2, -2, 11}, nuq_pds_sssslv_thr_zarelo);
  expect_solutions<float, std::int32_t>({2, -2, 11}, nuq_pds_lp64_sp_sssslv_thr_zarelo);
  expect_solutions<cdouble, std::int32_t>({4, -4, 6, 13}, nuq_pds_lp64_sssslv_thr_zarelo);
  expect_solutions<cfloat, std::int64_t>({4, -4, 6, 13}, nuq_pds_sp_sssslv_thr_zarelo);
  // The other integers, one kind each.
  expect_solutions<double, std::int32_t>({11}, nuq_pds_lp64_sssslv_thr_zarelo);
  expect_solutions<float, std::int64_t>({-2}, nuq_pds_sp_sssslv_thr_zarelo);
  expect_solutions<cdouble, std::int64_t>({6}, nuq_pds_sssslv_thr_zarelo);
  expect_solutions<cfloat, std::int32_t>({-4}, nuq_pds_lp64_sp_sssslv_thr_zarelo);
}

template <class T>
void expect_solutions_on_threads(std::initializer_list<int> kinds) {
  for (int kind : kinds) {
    dispatched_system<T, std::int64_t> system(grid_pattern(50, 45), kind, storage::scalar, nuq_pds_sssslv_thr_zarelo);
    for (int scaling : {0, 1}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", scaled " << scaling);
      system.word(control::scaling) = scaling;
      system.expect_agreement(1);
      system.expect_agreement(3);
    }
    // For one column run then passes the tree's first four numbers instead of the whole tree.
    system.word(control::threads) = 3;  // fewer than the dissection has leaves
    system.expect_agreement(1);
  }
}

TEST(Dispatcher, SolvesLargeSystemsOnThreads) {
  expect_solutions_on_threads<double>({-2, 11});
  expect_solutions_on_threads<cdouble>({-4, 13});
}

// The permutation of the rows is the first allocation, the solve's buffers are the second.
TEST(Dispatcher, ReportsMissingMemory) {
  dispatched_system<double, std::int64_t> system(grid_pattern(13, 11), 11, storage::blocks_of_2, nuq_pds_sssslv_thr_zarelo);
  std::vector<double> x(3 * 2 * system.order()), b(x.size(), 1);
  system.word(control::into_rhs) = 1;
  for (int failing : {1, 2}) {
    const with<std::int64_t> no_memory(controls().fail_allocation, failing);
    system.run(3, x, b, 1);
    // The answer would go to b, and nothing may have been written there when the first allocation
    // fails. After the second failure the test leaves b's contents open.
    if (failing == 1) EXPECT_EQ(b, std::vector<double>(x.size(), 1));
  }
}

template <class T, class I>
struct ways_to_the_factors_order {
  decltype(solver::driver::gather_columns<T, I>::run)* gather[2];  // by columns, by rows
  decltype(solver::driver::scatter_columns<T, I>::run)* scatter[2];
};
// Plain names land at index 0 and the _hcx names at index 1, as the loop over `rows` expects.
#define NUQ_WAYS(build)                                                                                                      \
  {                                                                                                                          \
    {build##psol_fwgath_zarelo, build##psol_fwgath_zarelo_hcx}, { build##psol_bwscat_zarelo, build##psol_bwscat_zarelo_hcx } \
  }

// The last two rows of a transposed system come back through both permutations, and no other row may change.
template <class T, class I>
void expect_both_ways(const ways_to_the_factors_order<T, I>& by) {
  const I n = 4, kind = is_complex<T> ? 13 : 11, columns = 1, in_place = 0, yes = 1, no = 0, first = 1, third = 3;
  const I permutation[] = {2, 1, 4, 3}, exchanged[] = {3, 4, 2, 1};
  const real_of<T> scaling[] = {1, 2, 3, 4, 5, 6, 7, 8};
  const std::vector<T> b{1, 2, 3, 4};
  for (int rows : {0, 1}) {
    I threads = 3;
    // NaN in the work array would spread to the result if it were read before being written.
    std::vector<T> inner(4), work(4, T(NAN));
    by.gather[rows](&threads, &n, &kind, &columns, inner.data(), b.data(), permutation, exchanged, scaling, &no, &no, &first,
                    &yes);
    EXPECT_EQ(inner, (std::vector<T>{2, 1, 4, 3}));
    // Place 3 belongs to row permutation[2] = 4, and exchanged[3] = 1 sends it to the first row
    // with factor scaling[4] = 5, so 30 becomes 150. Place 4 goes through row 3 and exchanged[2] =
    // 2 to the second row, giving 40 * 6 = 240.
    inner = {10, 20, 30, 40};
    by.scatter[rows](&in_place, &threads, &n, &kind, &columns, inner.data(), nullptr, work.data(), permutation, scaling,
                     exchanged, &columns, &yes, &no, &third, &yes);
    EXPECT_EQ(inner, (std::vector<T>{30 * 5, 40 * 6, 30, 40}));
    // A single column can't be shared out by columns, so that way brings the caller's count down
    // to 1. By rows the 3 stands.
    EXPECT_EQ(threads, rows == 0 ? 1 : 3);
  }
}

TEST(Dispatcher, GathersAndScattersInEachBuild) {
  expect_both_ways<double, std::int64_t>(NUQ_WAYS(nuq_pds_));
  expect_both_ways<cdouble, std::int64_t>(NUQ_WAYS(nuq_pds_c_));
  expect_both_ways<float, std::int64_t>(NUQ_WAYS(nuq_pds_sp_));
  expect_both_ways<cfloat, std::int64_t>(NUQ_WAYS(nuq_pds_sp_c_));
  expect_both_ways<double, std::int32_t>(NUQ_WAYS(nuq_pds_lp64_));
  expect_both_ways<cdouble, std::int32_t>(NUQ_WAYS(nuq_pds_lp64_c_));
  expect_both_ways<float, std::int32_t>(NUQ_WAYS(nuq_pds_lp64_sp_));
  expect_both_ways<cfloat, std::int32_t>(NUQ_WAYS(nuq_pds_lp64_sp_c_));
}

}  // namespace
}  // namespace nuq::test
