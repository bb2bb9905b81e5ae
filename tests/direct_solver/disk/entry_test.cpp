/*
 * Drives the solver through its public phases with the factor kept on disk, and judges it by
 * statuses and by the backward error of x. A test builds a `user`, sets where the factor goes
 * before the analysis, and then runs analysis, factorisation and solution in that order, since
 * later phases work with what the earlier ones left in the handle. Some tests steer memory and
 * folder through environment variables, others replace a handler or fork a child.
 */
#include <nuq/service.h>

#include <set>
#include <thread>

#include "direct_solver/user.hpp"
#include "support/new_process.hpp"
#include "support/switches.hpp"

// The solver with its factor on disk, as callers use it.
namespace nuq::test {
namespace {

class FactorOnDisk : public testing::Test {
 protected:
  ~FactorOnDisk() override {
    // An ASSERT that fails leaves a test early, and the environment is the whole process's, so the
    // variables are cleared here.
    unsetenv("NUQ_SOLVER_MEMORY");
    unsetenv("NUQ_SOLVER_FOLDER");
  }
};

template <class T, class I>
void expect_solutions(std::initializer_list<int> kinds) {
  for (const pattern& rows : {grid_pattern(12, 13, 14), grid_pattern(6, 5), diagonal_pattern(1)}) {
    for (int kind : kinds) {
      for (I pivoting : {0, 1}) {
        if (is_definite(kind) && pivoting == 1) continue;
        user<T, I> u(rows, kind);
        u.parameters[NUQ_PDS_OUT_OF_CORE] = 1;
        u.parameters[NUQ_PDS_PIVOTING] = pivoting;
        ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
        for (I trans : {0, 1, 2}) {
          SCOPED_TRACE(testing::Message() << rows.size() << " rows, kind " << kind << ", transposed " << trans);
          u.parameters[NUQ_PDS_TRANSPOSED] = trans;
          ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
          EXPECT_LT(u.backward_error_of_x(), 10);
        }
      }
    }
  }
}

TEST_F(FactorOnDisk, SolvesRealDouble) { expect_solutions<double, std::int64_t>({2, -2, 11}); }
TEST_F(FactorOnDisk, SolvesComplexSingle) { expect_solutions<cfloat, std::int32_t>({4, -4, 6, 13}); }

TEST_F(FactorOnDisk, StepsInTurnSolveLikeOneWithLittleMemory) {
  setenv("NUQ_SOLVER_MEMORY", "1", 1);
  for (int kind : {-2, 2, 11}) {
    for (int trans : {0, 2}) {
      user<double, std::int64_t> u(grid_pattern(16, 15, 14), kind);
      u.parameters[NUQ_PDS_OUT_OF_CORE] = 1;
      u.parameters[NUQ_PDS_TRANSPOSED] = trans;
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", transposed " << trans);
      u.expect_same_x_from_steps();
    }
  }
}

TEST_F(FactorOnDisk, AFailedDiskIsAnErrorAndTheNextFactorisationWorks) {
  user<double, std::int64_t> u(grid_pattern(9, 9, 8), 11);
  u.parameters[NUQ_PDS_OUT_OF_CORE] = 1;
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
  setenv("NUQ_SOLVER_FOLDER", "/no/such/folder", 1);
  EXPECT_EQ(u.run(NUQ_PDS_FACTOR), NUQ_PDS_DISK_FAILED);
  EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_INVALID);
  unsetenv("NUQ_SOLVER_FOLDER");
  std::set<std::int64_t> seen;
  with_each_transfer_failing(
      [&] {
        const std::int64_t status = u.run(NUQ_PDS_FACTOR_AND_SOLVE);
        seen.insert(status);
        // Turns the failing off while recovery is checked, then puts the count back, so that
        // with_each_transfer_failing finds it as the run left it.
        const std::int64_t left = std::exchange(controls().fail_transfer, 0);
        EXPECT_EQ(u.run(NUQ_PDS_FACTOR), 0);
        EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
        EXPECT_LT(u.backward_error_of_x(), 10);
        controls().fail_transfer = left;
      },
      11);
  // Both have to turn up: runs that met the failing transfer and at least one that got by without
  // it.
  EXPECT_EQ(seen, (std::set<std::int64_t>{0, NUQ_PDS_DISK_FAILED}));
}

TEST_F(FactorOnDisk, SolvesForSeveralThreadsAtTheSameTime) {
  setenv("NUQ_SOLVER_MEMORY", "1", 1);
  const with_threads team(2);
  for (int keeps_inverted_blocks : {0, 1}) {  // which are kept by another way through the solver
    for (int kind : {-2, 11}) {
      const auto make = [&] {
        auto u = std::make_unique<user<double, std::int64_t>>(grid_pattern(12, 11, 10), kind);
        u->parameters[NUQ_PDS_OUT_OF_CORE] = 1;
        u->parameters[NUQ_PDS_INVERTED_BLOCKS] = keeps_inverted_blocks;
        return u;
      };
      const auto owner = make(), guest = make();
      ASSERT_EQ(owner->run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
      // The guest shares the owner's factor through the handle and doesn't factor itself. Its
      // right side differs, so that a mix-up between the two solutions would show in x.
      std::copy_n(owner->handle, 64, guest->handle);
      for (double& value : guest->b) value = 3 - value;
      for (auto* u : {owner.get(), guest.get()}) ASSERT_EQ(u->run(NUQ_PDS_SOLVE), 0);
      const auto solve_again = [](user<double, std::int64_t>& u) {
        const with_threads team(2);
        const std::vector<double> alone = u.x;
        for (int i = 0; i < 8; ++i) {
          // Cleared so that an x left from the time before can't pass.
          std::fill(u.x.begin(), u.x.end(), 0);
          EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
          for (std::size_t k = 0; k < alone.size(); ++k) ASSERT_NEAR(u.x[k], alone[k], 1e-8 * (1 + std::abs(alone[k])));
        }
      };
      std::thread other([&] { solve_again(*guest); });
      solve_again(*owner);
      other.join();
      // Leaves the factor to the owner alone before both are destroyed, and after the other thread
      // has stopped using the handle.
      std::fill_n(guest->handle, 64, nullptr);
    }
  }
}

TEST_F(FactorOnDisk, IsntWhatOthersPrintInAProcessWithoutChannels) {
  const double error = in_new_process([] {
    // A new file gets the lowest free descriptor, so with these closed the factor's file could
    // become channel 0, 1 or 2, and the 1000 digits printed to each below would land in it.
    for (int channel : {0, 1, 2}) close(channel);
    user<double, std::int64_t> u(grid_pattern(9, 9, 8), 11);
    u.parameters[NUQ_PDS_OUT_OF_CORE] = 1;
    if (u.run(NUQ_PDS_ANALYSE_AND_FACTOR) != 0) return 1e9;
    for (int channel : {0, 1, 2}) dprintf(channel, "%01000d", 0);
    return u.run(NUQ_PDS_SOLVE) != 0 ? 1e9 : u.backward_error_of_x();
  });
  EXPECT_LT(error, 10);
}

// A forked child solves with its parent's factor as long as that is there, and makes others without touching it.
TEST_F(FactorOnDisk, BelongsToTheProcessThatMadeIt) {
  user<double, std::int64_t> u(grid_pattern(9, 9, 8), -2);
  u.parameters[NUQ_PDS_OUT_OF_CORE] = 1;
  // Stops at the first phase that fails and gives 1e9, far above the bound of 10.
  const auto error_after = [&](auto... phases) { return ((u.run(phases) != 0) || ...) ? 1e9 : u.backward_error_of_x(); };
  ASSERT_LT(error_after(NUQ_PDS_ANALYSE_AND_FACTOR, NUQ_PDS_SOLVE), 10);
  EXPECT_LT(in_new_process([&] { return error_after(NUQ_PDS_SOLVE); }), 10);
  EXPECT_LT(in_new_process([&] {
              for (double& value : u.values()) value = -3 * value;
              return error_after(NUQ_PDS_FACTOR, NUQ_PDS_SOLVE);
            }),
            10);
  EXPECT_LT(error_after(NUQ_PDS_SOLVE), 10) << "after a child's factorisation";

  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const pid_t child = fork();
  if (child == 0) {
    // The child holds the pipe's writing end too, so its read wouldn't end if the parent went
    // away. The alarm ends the child instead, and waitpid then gives a status other than 0.
    alarm(60);
    char told;
    // The wait comes first: by then the parent has factored again, and the child's solve with the
    // old factor has to fail before the child makes one of its own.
    const bool was_told = read(ends[0], &told, 1) == 1, hears_of_it = u.run(NUQ_PDS_SOLVE) == NUQ_PDS_DISK_FAILED;
    _exit(was_told && hears_of_it && error_after(NUQ_PDS_FACTOR, NUQ_PDS_SOLVE) < 10 ? 0 : 1);
  }
  for (double& value : u.values()) value *= 5;
  EXPECT_LT(error_after(NUQ_PDS_FACTOR, NUQ_PDS_SOLVE), 10);
  EXPECT_EQ(write(ends[1], "", 1), 1);
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0) << "where the parent has another factor by now";
  for (int end : ends) close(end);
}

int keep_pivot(const void*, double*, const double*) { return 0; }

TEST_F(FactorOnDisk, LikeOneInMemoryHasNoPivotThatStaysZero) {
  for (int on_disk : {0, 1}) {
    for (int kind : {-2, 11}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << (on_disk ? " on disk" : " in memory"));
      user<double, std::int64_t> u(diagonal_pattern(9), kind);
      u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
      u.parameters[NUQ_PDS_SCALING] = 0;
      // The fifth pivot is zero. The usual handler replaces it, which gives status 0 and a count
      // of 1; keep_pivot leaves it, so the factorisation fails and there is nothing to solve with.
      u.values()[4] = 0;
      ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
      EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 1);
      const auto usual = nuq_serv_set_zarelo_pivot(keep_pivot);
      EXPECT_EQ(u.run(NUQ_PDS_FACTOR), NUQ_PDS_NOT_POSITIVE);
      // A handler holds for the process, so the usual one is put back before the next kind.
      nuq_serv_set_zarelo_pivot(usual);
      EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_INVALID);
    }
  }
}

TEST_F(FactorOnDisk, NewValuesAndSeveralFactors) {
  user<double, std::int32_t> u(grid_pattern(9, 9, 8), 2);
  u.parameters[NUQ_PDS_OUT_OF_CORE] = 1;
  u.factors = 2;
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  const std::vector<double> first = u.values();
  for (double& value : u.values()) value *= 3;
  ASSERT_EQ(u.run(NUQ_PDS_FACTOR, 2), 0);
  ASSERT_EQ(u.run(NUQ_PDS_SOLVE, 2), 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
  // The backward error is taken against the current values, so the first factor needs its own
  // matrix back, not the tripled one of the second.
  u.values() = first;
  ASSERT_EQ(u.run(NUQ_PDS_SOLVE, 1), 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
}

}  // namespace
}  // namespace nuq::test
