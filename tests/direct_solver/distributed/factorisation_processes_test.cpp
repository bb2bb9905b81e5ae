// All processes together hold the factor that one process makes of the same matrix.

#include <gtest/gtest.h>
#include <mpi.h>

#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "platform/core/solver/phases/shared_panels.hpp"

namespace nuq::test {
namespace {

using distributed::group;

// Each process constructs one and makes the same calls in the same order, since the work is shared
// among all of them. Only process 0 hands in the analysis and the matrix values; the others pass
// null.
template <class T, class I>
struct shared_system {
  // Has to be declared before shared, which is initialised with it.
  group all{MPI_COMM_WORLD};
  stored_matrix<T, I> matrix;
  solver::solver_record<I> record;  // every process makes the whole factor for itself, to compare
  solver::shared_panels<T, I> shared{all};
  solver::pivot_counts counts;

  shared_system(const pattern& rows, int kind, storage form) : matrix(rows, kind, form) {
    solver::analysis_settings settings = solver::settings_for_processes(all.size(), 2);
    settings.panel_width = 24;
    settings.separator_width = 12;
    EXPECT_EQ(solver::analyse(record, matrix.pattern_view(), settings), 0);
    EXPECT_EQ(shared.prepare(all.rank() == 0 ? &record : nullptr), 0);
  }

  std::int64_t factorise(int pivoting, int threads) {
    // Starts from zero, so that a second factorisation isn't compared with the sum of two.
    counts = {};
    return shared.factorise(all.rank() == 0 ? matrix.values.data() : nullptr, pivoting, threads, false, counts);
  }

  // Between the panels of this process and the same ones in the whole factor, in units of rounding error.
  double difference() {
    const solver::factor<T, I> whole = record.template factor<T>(record.factored);
    const bool has_u = solver::is_unsymmetric(record.kind);
    double largest = 0;
    const auto compare = [&](const T* a, const T* b) {
      // Relative for large values and absolute for small ones: against 1000 the difference is
      // divided by 1001, against 0 by 1.
      const double difference = std::abs(*a - *b) / (1 + std::abs(*b));
      if (!(difference <= largest)) largest = difference;
    };
    for (I s = 1; s <= record.supernode_count; ++s) {
      // A negative level means that this process doesn't keep the panel.
      if (shared.kept().level_of(s) < 0) continue;
      const auto own = shared.kept().at(s), expected = panel_of(whole, s);
      EXPECT_EQ(own.height, expected.height);
      EXPECT_EQ(std::vector(own.rows, own.rows + own.row_count), std::vector(expected.rows, expected.rows + own.row_count));
      for (index_t j = 0; j < own.width; ++j) {
        // Without U, only the entries from the diagonal down are compared, so column j = 2 starts
        // at i = 2.
        for (index_t i = has_u ? 0 : j; i < own.height; ++i)
          compare(own.values + j * own.height + i, expected.values + j * own.height + i);
        // Pivots are compared only for kinds that aren't positive.
        if (!solver::is_positive(record.kind)) EXPECT_EQ(own.pivots[j], expected.pivots[j]);
      }
      // The condition includes has_u, so for symmetric kinds the loop ends before it touches
      // u_values.
      for (index_t i = 0; has_u && i < own.width * own.below(); ++i) compare(own.u_values + i, expected.u_values + i);
    }
    return largest / std::numeric_limits<real_of<T>>::epsilon();
  }
};

template <class T, class I>
void expect_the_same_factor(std::initializer_list<int> kinds) {
  // The patterns cover a factor of many panels, one dense matrix, and blocked storage with equal
  // and with differing block sizes.
  const struct {
    const char* name;
    pattern rows;
    storage form;
  } systems[] = {
      {"scalars", grid_pattern(9, 8, 7), storage::scalar},
      {"one panel", dense_pattern(10), storage::scalar},
      {"blocks of 2", grid_pattern(14, 11), storage::blocks_of_2},
      {"blocks that differ", grid_pattern(13, 11), storage::blocks_that_differ},
  };
  for (const auto& [name, rows, form] : systems) {
    for (int kind : kinds) {
      for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
        SCOPED_TRACE(testing::Message() << name << ", kind " << kind << ", pivoting " << pivoting);
        shared_system<T, I> system(rows, kind, form);
        ASSERT_EQ(factor_all(system.record, system.matrix.values.data(), pivoting), 0);
        // Both thread counts use the same prepared system, so the second factorisation has to
        // replace the first one's values completely.
        for (int threads : {1, 2}) {
          ASSERT_EQ(system.factorise(pivoting, threads), 0);
          EXPECT_LT(system.difference(), 1e5);  // small pivots of indefinite matrices enlarge it
          // The counts are checked on process 0 alone. The others go on to the next factorisation,
          // which needs them too.
          if (system.all.rank() != 0) continue;
          EXPECT_EQ(system.counts.replaced, system.record.factored.replaced_pivots);
          EXPECT_EQ(system.counts.positive, system.record.factored.positive);
          EXPECT_EQ(system.counts.negative, system.record.factored.negative);
        }
      }
    }
  }
}

TEST(SharedFactorisation, MakesTheFactorOfOneProcessRealDouble) { expect_the_same_factor<double, std::int64_t>({2, -2, 11}); }
TEST(SharedFactorisation, MakesTheFactorOfOneProcessComplexDouble) {
  expect_the_same_factor<cdouble, std::int32_t>({4, -4, 6, 13});
}

}  // namespace
}  // namespace nuq::test
