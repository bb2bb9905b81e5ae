/*
 * Checks the helpers that the LAPACK routines share: thread regions and the progress words that
 * order their members, the division of work into parts, argument reports and tuning under a
 * routine's name, and work arrays. The last suite calls real drivers on empty matrices, first for
 * the length of the work array and then with that length. Several tests replace process-wide
 * settings, which have to be restored for those that follow.
 */
#include <nuq/service.h>

#include <algorithm>
#include <set>

#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/split.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/drivers.hpp"
#include "support/numbers.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

TEST(Region, MembersCallThreadedRoutinesOnTheirOwn) {
  in_every_team([] {
    const int before = nuq_serv_get_max_threads();
    // Fewer than 8 members may be granted. Places of absent ranks keep 1 in `inner`, which passes,
    // and 0 in `seen`, which isn't counted.
    std::vector<int> inner(8, 1), seen(8, 0);
    const int granted = run_region(8, [&](int rank, int size) {
      inner[rank] = nuq_serv_get_max_threads();
      seen[rank] = size;
    });
    EXPECT_EQ(inner, std::vector<int>(8, 1));
    EXPECT_EQ(std::count(seen.begin(), seen.end(), granted), granted);
    EXPECT_EQ(nuq_serv_get_max_threads(), before);
  });
}

// Each member goes through the same steps behind its neighbour and adds to what that has left.
TEST(Region, FollowersSeeWhatWasWrittenBeforeAStep) {
  constexpr int steps = 1000;
  in_every_team([] {
    std::vector<std::vector<int>> values(9, std::vector<int>(steps, 0));
    std::vector<progress_word> reached(9);
    // Rank 0 has no neighbour ahead, so all its steps are released at once.
    reached[0].publish(steps);
    const int granted = run_region(8, [&](int rank, int) {
      for (int step = 0; step < steps; ++step) {
        reached[rank].wait_for(step + 1);
        // The numbers are plain integers, ordered between threads only by the wait before and the
        // publication after. Publishing first would let the follower read an old value.
        values[rank + 1][step] = values[rank][step] + 1;
        reached[rank + 1].publish(step + 1);
      }
    });
    // Each member adds one: with 3 granted, rows 1, 2 and 3 end as ones, twos and threes.
    EXPECT_EQ(values[granted], std::vector<int>(steps, granted));
  });
}

TEST(Split, SpreadPartsStillCoverTheTeam) {
  // Even ranks take the first half of the parts and odd ranks the second, so ranks 2 and 3 get
  // parts 1 and 5.
  const std::vector<int> eight = {0, 4, 1, 5, 2, 6, 3, 7};
  for (int rank = 0; rank < 8; ++rank) EXPECT_EQ(split::spread(rank, 8), eight[rank]);
  for (int size : {1, 4, 6, 12, 20}) {
    std::set<int> parts;
    for (int rank = 0; rank < size; ++rank) parts.insert(split::spread(rank, size));
    EXPECT_EQ(parts.size(), size) << "team of " << size;
    EXPECT_EQ(*parts.rbegin(), size - 1);
  }
}

// The columns of an upper triangle: 1, 2, 3, ... elements.
TEST(Split, PairedHalvesHoldAboutAsManyElements) {
  for (const index_t columns : {0, 1, 5, 1000, 1003}) {
    std::vector<int> taken(columns, 0);
    for (int part = 0; part < 7; ++part) {
      index_t elements = 0;
      for (const range half : split::paired_halves(columns, 7, part)) {
        for (index_t j = half.start; j < half.end(); ++j) elements += j + 1, ++taken[j];
      }
      // All columns hold about columns^2 / 2 elements, a seventh of which is columns^2 / 14: some
      // 71400 for 1000, give or take two of the longest columns. Few columns can't be divided
      // evenly, so there only coverage is checked.
      if (columns >= 1000) EXPECT_NEAR(elements, columns * columns / 14, 2 * columns);
    }
    EXPECT_EQ(taken, std::vector<int>(columns, 1));
  }
}

TEST(Routine, ReportsTheFirstWrongArgumentUnderItsName) {
  const with_reports reports;
  index_t info = 7;
  EXPECT_FALSE(routine<float>("GETRF").refuses(&info, {{1, false}, {2, false}}));
  EXPECT_EQ(info, 0);
  // The type's letter is put in front even of a name that begins with one, hence DDTTRSB in the
  // reports.
  EXPECT_TRUE(routine<double>("DTTRSB").refuses(&info, {{1, false}, {3, true}, {4, true}}));
  EXPECT_EQ(info, -3);
  // With two names, real types use the first and complex types the second.
  const auto twice_named = [](auto element) { routine<decltype(element)>("ORGQR", "UNGQR").report(5); };
  twice_named(1.f);
  twice_named(cdouble(1));
  EXPECT_EQ(reports.take(), "DDTTRSB 3;SORGQR 5;ZUNGQR 5;");
}

TEST(Routine, AsksAndTellsUnderItsName) {
  const with_tuning answers({{"POTRF", query::block, 24}});
  EXPECT_EQ(routine<cfloat>("POTRF").tuning(query::block, "U", 100), 24);

  // Static, because a lambda passed as a plain function pointer can't capture.
  static std::string told;
  const auto before = nuq_serv_set_progress([](const void* thread, const void* step, const char* stage, int length) {
    const int columns = *static_cast<const int*>(step);
    // The stage name comes with its length, so it isn't taken to end in a zero.
    told += std::string(stage, length) + std::to_string(*static_cast<const int*>(thread)) + std::to_string(columns);
    // Anything but 0 asks the routine to stop.
    return int{columns >= 20};
  });
  EXPECT_FALSE(routine<double>("GETRF").is_stopped(3, 10));
  EXPECT_TRUE(routine<double>("GETRF").is_stopped(0, 20));
  nuq_serv_set_progress(before);
  // The digits are thread and columns: 3 and 10, then 0 and 20.
  EXPECT_EQ(told, "DGETRF310DGETRF020");
}

TEST(Workspace, IsTheCallersWhereItIsLongEnough) {
  std::vector<double> work(10);
  EXPECT_EQ(workspace<double>(work.data(), 10, 10).get(), work.data());
  const std::int64_t before = controls().allocations;
  {
    const workspace<double> longer(work.data(), 10, 11);
    ASSERT_TRUE(longer);
    EXPECT_NE(longer.get(), work.data());
    std::fill_n(longer.get(), 11, 1.);
  }
  // The longer array was the workspace's own and must be released at the end of the block.
  EXPECT_EQ(controls().allocations, before);
  const with<std::int64_t> no_memory(controls().fail_allocation, 1);
  EXPECT_FALSE(workspace<double>(work.data(), 10, 11));
}

TEST(Workspace, LengthsAreNeverRoundedDown) {
  // The nearest float is 2^24, one element too short. The answer has to be the next float above,
  // 2^24 + 2.
  constexpr index_t length = (1 << 24) + 1;  // no float
  cfloat work;
  answer_length(&work, length);
  EXPECT_EQ(work, cfloat(length + 1));
}

template <class T>
class EmptyMatrices : public testing::Test {};
TYPED_TEST_SUITE(EmptyMatrices, all_types);

TYPED_TEST(EmptyMatrices, NeedTheWorkSpaceThatTheyAskFor) {
  using T = TypeParam;
  const index_t none = 0, columns = 32, ld = 1;
  T* const nothing = nullptr;
  real_of<T>* const no_diagonal = nullptr;
  // `call` gets the work array, its length and `info` as its last three arguments, twice: for the
  // answer, then for the run.
  const auto check = [](const char* name, const auto& call) {
    SCOPED_TRACE(name);
    T answer{};
    index_t lwork = -1, info = 7;
    call(&answer, &lwork, &info);
    EXPECT_EQ(info, 0);
    lwork = static_cast<index_t>(std::real(answer));
    // One element more, so that the pointer isn't null even if the answer is 0.
    std::vector<T> work(lwork + 1);
    call(work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
  };
  const with_threads one(1);
  check("LQ", [&](auto... work) { driver::gelqf(&none, &columns, nothing, &ld, nothing, work...); });
  check("tridiagonal",
        [&](auto... work) { driver::hetrd("U", &none, nothing, &ld, no_diagonal, no_diagonal, nothing, work...); });
  const auto check_application = [&](const char* name, const auto& apply) {
    // The matrix has no rows but 32 columns, and there are no reflectors, so null pointers are
    // enough for everything except the work array.
    check(name, [&](auto... work) { apply("L", "N", &none, &columns, &none, nothing, &ld, nothing, nothing, &ld, work...); });
  };
  check_application("Q of QL", driver::unmql);
  check_application("Q of RQ", driver::unmrq);
  check_application("Q of LQ", driver::unmlq);
}

}  // namespace
}  // namespace nuq::test
