/*
 * Runs the exported solve drivers on several matrices and compares their solutions with the one
 * solve_all gives. For each system, kind and pivoting a factored object is built once and then
 * solved with repeatedly, under changing transpositions and thread counts. Each comparison goes
 * from expect_agreement through each_step, which chooses between one call and three, to
 * in_storage, which picks the driver for the factor's storage. in_storage also fills the member
 * variables whose addresses the drivers receive, so a driver may only be called from inside it.
 */
#include "direct_solver/one_thread.hpp"
#include "direct_solver/sweeps/drivers.hpp"
#include "direct_solver/systems.hpp"
#include "platform/core/solver/analysis/analyse_scaled.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// The four drivers of one build, each typed by the run function of its template. NUQ_SOLVES fills
// them by position, so the order of the members and of the names in the macro must stay the same.
template <class T, class I>
struct solves {
  decltype(solver::driver::solve_columns<T, I>::run)* columns;
  decltype(solver::driver::solve_columns_in_blocks<T, I>::run)* columns_in_blocks;
  decltype(solver::driver::solve_dissected<T, I>::run)* dissected;
  decltype(solver::driver::solve_dissected_in_blocks<T, I>::run)* dissected_in_blocks;
};
#define NUQ_SOLVES(build, kind) \
  {build##blkslv_ll_##kind, build##blkslv_ll_vbsr_##kind, build##blkslv_omp_hcx_##kind, build##blkslv_omp_hcx_vbsr_##kind}

// A factor, and what a single thread makes of a right-hand side with it.
template <class T, class I>
class factored {
 public:
  factored(const pattern& rows, int kind, storage form, int pivoting, int panel_width) : pivoting_(pivoting) {
    const stored_matrix<T, I> a(rows, kind, form);
    const solver::analysis_settings settings{.leaf_domains = 4, .panel_width = panel_width};
    // Analysis with the values is kept for scalar storage and kinds that aren't definite; block
    // storage and definite kinds take the plain analysis.
    const bool scales = form == storage::scalar && !is_definite(kind);
    EXPECT_EQ(scales ? solver::analyse_scaled(record_, a.pattern_view(), a.values.data(), settings)
                     : solver::analyse(record_, a.pattern_view(), settings),
              0);
    EXPECT_EQ(factor_all(record_, a.values.data(), pivoting), 0);
    // Counts numbers, not blocks, and so is the distance between columns in x and b.
    n_ = record_.scalar_order;
  }

  // Solves for 5 columns once as the reference, then lets each driver work on fresh copies of the
  // same b, as a solve overwrites its right-hand side.
  void expect_agreement(const solves<T, I>& by, I trans, I threads) {
    solver::solve_rules rules(record_.kind, pivoting_);
    rules.solve_with(trans != 0, trans == 2);
    std::vector<T> b(5 * n_);
    for (std::size_t i = 0; i < b.size(); ++i) b[i] = T(static_cast<real_of<T>>(i % 7) - 2);
    std::vector<T> expected = b;
    ASSERT_TRUE(solve_all(record_, rules, expected.data(), 5));

    for (const bool one_by_one : {false, true}) {
      // With 1 column the driver still gets the array of 5, but distance looks only at the first,
      // which is the same in both references.
      for (const I columns : {1, 5}) {
        std::vector<T> x = b;
        each_step(one_by_one, [&](I step) { solve_columns(by, step, trans, threads, columns, x.data()); });
        EXPECT_LT(distance(x, expected, columns), roundoff) << columns << " columns, step by step: " << one_by_one;
      }
      std::vector<T> x = b;
      // This driver takes neither a number of columns nor one of threads, so only the first column
      // is solved and compared.
      each_step(one_by_one, [&](I step) { solve_dissected(by, step, trans, x.data()); });
      EXPECT_LT(distance(x, expected, 1), roundoff) << "dissected, step by step: " << one_by_one;
    }
  }

 private:
  // What the matrices, which have no large diagonal, may make of it.
  static constexpr double roundoff = 1e5;

  template <class Run>
  static void each_step(bool one_by_one, Run&& run) {
    // Step 0 is the whole solve in one call. Otherwise steps 1, 2 and 3 run in this order on the
    // same x, which carries the intermediate result from one to the next.
    if (!one_by_one) return run(I(0));
    for (I step : {1, 2, 3}) run(step);
  }

  // In units of rounding error against the largest element.
  double distance(const std::vector<T>& x, const std::vector<T>& expected, I columns) const {
    double largest = 0, difference = 0;
    for (std::int64_t i = 0; i < n_ * columns; ++i) {
      largest = std::max<double>(largest, std::abs(expected[i]));
      difference = std::abs(x[i] - expected[i]) <= difference ? difference : std::abs(x[i] - expected[i]);
    }
    // With this scale one bound serves both precisions: 1e5 units are about 2e-11 in double and
    // 1e-2 in single.
    return difference / largest / std::numeric_limits<real_of<T>>::epsilon();
  }

  void solve_columns(const solves<T, I>& by, I step, I trans, I threads, I columns, T* x) {
    // The drivers take their scalars by address, hence the named constants. The range of panels, 1
    // to the last, is passed twice, and none stands in wherever a zero is wanted.
    const I first = 1, last = record_.supernode_count, state[2] = {}, none = 0;
    in_storage(by.columns, by.columns_in_blocks, [&](auto* driver, auto... places) {
      driver(&block_size_, &record_.order, &threads, &columns, &none, &last, &first, &last, record_.first_column.data(),
             record_.row_start.data(), record_.rows.data(), record_.column_start.data(), l(), record_.u_column_start.data(),
             u(), record_.factored.pivots.data(), record_.factored.column_pivots.data(), x, &pivoting_, state, &kind_, &has_u_,
             &sign_, &step, &trans, &none, &status_, places...);
    });
  }

  void solve_dissected(const solves<T, I>& by, I step, I trans, T* x) {
    const I none = 0;
    // One zero for each panel, made anew in every call, so steps that run one by one can't hand
    // anything on through it.
    std::vector<I> state(record_.supernode_count);
    in_storage(by.dissected, by.dissected_in_blocks, [&](auto* driver, auto... places) {
      driver(&block_size_, &record_.order, nullptr, nullptr, &none, &record_.supernode_count, record_.first_column.data(),
             record_.row_start.data(), record_.rows.data(), record_.column_start.data(), l(), record_.u_column_start.data(),
             u(), record_.factored.pivots.data(), record_.factored.column_pivots.data(), x, &pivoting_, &record_.part_count,
             record_.tree.data(), state.data(), &kind_, &has_u_, &sign_, &step, &trans, &status_, places...);
    });
  }

  // Sets the arguments common to both drivers, then calls back with the driver for the factor's
  // storage: with three extra arrays for blocks, with none otherwise. The callback takes its
  // arguments as auto because it is instantiated for both signatures.
  template <class Driver, class InBlocks, class Call>
  void in_storage(Driver* driver, InBlocks* in_blocks, Call&& call) {
    block_size_ = static_cast<I>(record_.block_size);
    kind_ = solver::factor_kind(record_.kind);
    has_u_ = solver::is_unsymmetric(record_.kind);
    sign_ = solver::conj_sign(record_.kind);
    // Reset before every call, so that a 0 afterwards must come from this driver and not from an
    // earlier one.
    status_ = 77;
    if (record_.block_start) {
      const std::int64_t *values = record_.block_value_start.data(), *offsets = record_.block_row_offset.data(),
                         *starts = record_.block_start.data();
      call(in_blocks, values, offsets, starts);
    } else {
      call(driver);
    }
    EXPECT_EQ(status_, 0);
  }

  const T* l() const { return record_.factored.values.template values<T>(); }
  const T* u() const { return record_.factored.u_values.template values<T>(); }

  solver::solver_record<I> record_;
  std::int64_t n_;
  // Members rather than locals because the callbacks pass their addresses. Except for pivoting_,
  // in_storage sets them again before each call.
  I pivoting_, block_size_, kind_, has_u_, sign_, status_;
};

template <class T, class I>
void expect_one_threads_solution(std::initializer_list<int> kinds, const solves<T, I>& by) {
  // Each row pairs a pattern with a storage form and a panel width, so that the drivers meet
  // different shapes of factor: a grid, one dense matrix, one with nothing off the diagonal, and
  // both kinds of blocks.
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
        // Factored once for each pivoting and shared by all transpositions and thread counts
        // below, because that choice goes into the factor while the others only concern the solve.
        factored<T, I> system(rows, kind, form, pivoting, width);
        for (I trans : {0, 1, 2}) {
          for (I threads : {1, 3, 8}) {
            SCOPED_TRACE(testing::Message() << name << ", kind " << kind << ", pivoting " << pivoting << ", trans " << trans
                                            << ", threads " << threads);
            system.expect_agreement(by, trans, threads);
          }
        }
        // Stays in force until the end of this turn of the loop. The solve below asks for 8
        // threads, while the analysis was set up with 4 leaf domains.
        const with_granted fewer(2);
        SCOPED_TRACE(testing::Message() << name << ", kind " << kind << ", fewer threads than leaves");
        system.expect_agreement(by, 0, 8);
      }
    }
  }
}

// The index type has to fit the prefix: the lp64 builds take 32-bit indices, the others 64-bit
// ones. Over the four tests each width is used with one real and one complex type.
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

}  // namespace
}  // namespace nuq::test
