/*
 * Keeps panels of values in a file and works on them in memory between hold and let_go, first from
 * four threads at once, then through a failed read. Panels are placed before the file is opened,
 * and the flag given to let_go tells whether the panel was changed.
 */
#include "direct_solver/disk/panels_on_disk.hpp"

#include <gtest/gtest.h>

#include "support/switches.hpp"
#include "threading/team.hpp"

namespace nuq::test {
namespace {

using solver::panels_on_disk;

TEST(PanelsOnDisk, KeepWhatThreadsWriteInAFewSlots) {
  constexpr std::int64_t count = 200, threads = 4;
  // Lengths go from 1 to 1000, the most there is room for: panel 27 gets 27 * 37 % 1000 + 1 =
  // 1000.
  const auto length = [](std::int64_t panel) { return panel * 37 % 1000 + 1; };
  // Declared outside the block, as it's read once the panels are gone and have given back their
  // memory.
  solver::memory_use use;
  {
    panels_on_disk panels;
    ASSERT_TRUE(panels.begin(count, panels_on_disk::room_for(1000 * 8), use));
    for (std::int64_t p = 1; p <= count; ++p) panels.place(p, length(p) * 8);
    ASSERT_TRUE(panels.open("/tmp", threads, use));
    // Each round adds to all panels, which have to hold what the rounds before left.
    std::atomic<std::int64_t> wrong = 0;
    for (std::int64_t round = 0; round < 3; ++round) {
      std::atomic<std::int64_t> next = 0;
      run_team(threads, [&](int, int) {
        for (std::int64_t taken; (taken = next.fetch_add(1)) < count;) {
          // 7 and 200 share no factor, so a round takes each panel once, in a scattered order.
          const std::int64_t panel = taken * 7 % count + 1;
          std::int64_t* const values = static_cast<std::int64_t*>(panels.hold(panel));
          for (std::int64_t i = 0; i < length(panel); ++i) {
            // New panels have to be zero, and the first two rounds each add panel + i: for panel 5
            // and i = 3 the rounds find 0, 8 and 16.
            wrong += values[i] != round * (panel + i);
            if (round < 2) values[i] += panel + i;
          }
          panels.let_go(panel, round < 2);
        }
      });
      EXPECT_EQ(wrong, 0) << "round " << round;
    }
    EXPECT_EQ(panels.error(), solver::transfer::done);
  }
  EXPECT_EQ(use.now, 0);
}

TEST(PanelsOnDisk, AreReadAgainAfterAFailure) {
  solver::memory_use use;
  panels_on_disk panels;
  ASSERT_TRUE(panels.begin(3, 64, use));
  for (std::int64_t p = 1; p <= 3; ++p) panels.place(p, 64);
  ASSERT_TRUE(panels.open("/tmp", 1, use));
  for (std::int64_t p = 1; p <= 3; ++p) {
    *static_cast<std::int64_t*>(panels.hold(p)) = p;
    panels.let_go(p, true);
  }
  ASSERT_EQ(panels.write_changes(), solver::transfer::done);
  controls().fail_transfer = 1;
  panels.hold(1);
  panels.let_go(1, false);
  EXPECT_EQ(panels.error(), solver::transfer::not_read);
  controls().fail_transfer = 0;
  panels.forget_error();
  // Panel 1 has to come from the file again, not from what the failed read left in memory.
  for (std::int64_t p = 1; p <= 3; ++p) {
    EXPECT_EQ(*static_cast<std::int64_t*>(panels.hold(p)), p);
    panels.let_go(p, false);
  }
  EXPECT_EQ(panels.error(), solver::transfer::done);
}

}  // namespace
}  // namespace nuq::test
