/*
 * Writes a small factor of seven panels to a temporary file and reads it back through panel_store
 * and through the exported services. A stream is described first, then opened and written, and it
 * gets a buffer from use_buffer before the tests ask it for windows. Places count from 1, and 0
 * means that a panel isn't in the buffer. The last tests make transfers fail or limit the size of
 * files, to see which status comes back.
 */
#include "direct_solver/disk/panel_store.hpp"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <numeric>
#include <thread>
#include <vector>

#include "direct_solver/exports/disk/panels.hpp"
#include "support/switches.hpp"

namespace nuq::solver {
namespace {

using test::controls;
using test::with_each_transfer_failing;

// Seven panels; values count from 1 over all of them, so each one tells its place in the file.
template <class I>
struct panels_on_disk {
  // Widths 2, 1, 2, 1, 2, 1, 2 times the heights below give sizes 10, 4, 12, 1, 6, 2, 4, so the
  // panels start at 1, 11, 15, 27, 28, 34, 36 and the end is 40.
  const std::vector<I> first_column = {1, 3, 4, 6, 7, 9, 10, 12};
  std::vector<position> column_start = {1};
  std::vector<double> values;
  panel_store<I> store;
  int status;

  panels_on_disk() {
    const int heights[] = {5, 4, 6, 1, 3, 2, 2};
    for (int s = 0; s < 7; ++s) {
      for (I c = first_column[s]; c < first_column[s + 1]; ++c) column_start.push_back(column_start.back() + heights[s]);
    }
    values.resize(column_start.back() - 1);
    std::iota(values.begin(), values.end(), 1);
    // The stream has to know the sizes before the store is opened, which takes room for them.
    stream().describe(7, panel_starts<I>(column_start.data(), first_column.data()), sizeof(double));
    status = store.open("/tmp");
    for (I s = 1; s <= 7 && status == transfer::done; ++s) {
      status = stream().write(s, start(s + 1) - start(s), values.data() + start(s) - 1);
    }
  }
  panel_stream<I>& stream() { return store[panel_data::values]; }
  position start(I panel) const { return column_start[first_column[panel - 1] - 1]; }
};

template <class I>
struct PanelStore : testing::Test {};
using widths = testing::Types<std::int64_t, std::int32_t>;
TYPED_TEST_SUITE(PanelStore, widths);

TYPED_TEST(PanelStore, ReadsTheLastRowsOfEachColumn) {
  panels_on_disk<TypeParam> disk;
  ASSERT_EQ(disk.status, transfer::done);
  std::vector<double> rows(4, -1);
  ASSERT_EQ(disk.stream().read_rows(3, 2, 6, 2, rows.data()), transfer::done);
  // Panel 3 has two columns of 6 rows and starts at 15, so the last two rows are 19, 20 and 25,
  // 26.
  const double first = disk.start(3);
  EXPECT_EQ(rows, (std::vector<double>{first + 4, first + 5, first + 10, first + 11}));
}

TYPED_TEST(PanelStore, WindowsTakeAsManyPanelsAsFitInBothDirections) {
  panels_on_disk<TypeParam> disk;
  for (const position room : {12, 17, 40}) {  // the largest panel alone, a few, all
    SCOPED_TRACE(room);
    std::vector<double> buffer(room);
    auto& data = disk.stream();
    data.use_buffer(room);
    for (const bool backward : {false, true}) {
      for (TypeParam done = 0; done < 7;) {
        const TypeParam from = backward ? 7 - done : 1 + done, count = data.count_that_fit(from, backward ? 1 : 7);
        ASSERT_GT(count, 0);
        const TypeParam first = backward ? from - count + 1 : from, last = first + count - 1;
        const TypeParam next = backward ? first - 1 : last + 1;
        if (next >= 1 && next <= 7) {
          // The window and its next neighbour together mustn't fit. With room for 17, panels 1 and
          // 2 take 14, and panel 3 would make it 26.
          EXPECT_GT(disk.start(std::max(last, next) + 1) - disk.start(std::min(first, next)), room);
        }
        ASSERT_EQ(data.read_window(first, last, buffer.data() + data.window_place() - 1), transfer::done);
        for (TypeParam s = 1; s <= 7; ++s) {
          const position place = data.place(s);
          ASSERT_EQ(place != 0, first <= s && s <= last);
          if (place != 0) EXPECT_EQ(buffer[place - 1], disk.start(s));
        }
        done += count;
      }
    }
  }
}

TYPED_TEST(PanelStore, NodesStayWhileWindowsPassBehindThem) {
  using I = TypeParam;
  panels_on_disk<I> disk;
  // Pairs name the first and last panel of each node: 1 to 2, 3 to 4, 5 to 7. Nodes 2 and 3 take
  // 13 and 12 values from places 1 and 14, so a window from 27 on is behind both.
  const std::vector<I> pairs = {1, 2, 3, 4, 5, 7}, nodes = {2, 3};
  const position node[] = {1, 1, 14}, window[] = {15, 27, 27};
  auto& data = disk.stream();
  data.use_buffer(45, {node, window});
  ASSERT_TRUE(data.hold_nodes(2, nodes.data(), pairs.data()));
  EXPECT_EQ(data.place(3), 1);
  EXPECT_EQ(data.place(4), 13);
  EXPECT_EQ(data.place(5), 14);
  EXPECT_EQ(data.place(1), 0);
  std::vector<double> buffer(45);
  ASSERT_EQ(data.count_that_fit(1, 2), 2);
  ASSERT_EQ(data.read_window(1, 2, buffer.data() + 26), transfer::done);
  EXPECT_EQ(buffer[data.place(2) - 1], disk.start(2));
  EXPECT_EQ(data.place(3), 1);
  // Panels 1 to 5 have 33 values, more than the 19 places from 27 to 45, and some of them are in
  // held nodes. A refused window also leaves panel 1 without a place.
  EXPECT_EQ(data.read_window(1, 5, buffer.data() + 26), transfer::no_window);
  EXPECT_EQ(data.place(1), 0);
}

// As drivers of the library's users would call it.
TEST(PanelServices, WalkBackwardsThroughTheFactor) {
  using I = std::int32_t;
  panels_on_disk<I> disk;
  disk.stream().use_buffer(17);
  std::vector<double> buffer(17);
  panel_store<I>* store = &disk.store;
  const I kind = 2, panels = 7, none = 0;
  I error = 0, reads = 0;
  nuq_pds_lp64_ooc_ini_struc(&store, &kind, &panels, &none, &error);
  // Going down with 17 places, the windows hold panels 7 to 4, 3 to 2, and 1, so three reads do. A
  // result of 0 asks for a read; `read_place` is where the window begins, `place` where panel s
  // does.
  for (I s = panels; s >= 1; --s) {
    position read_place = 0, place = 0;
    I count = 0;
    if (nuq_pds_lp64_ooc_look_set_fb(&store, &kind, &s, disk.first_column.data(), disk.column_start.data(), &panels, "B",
                                     &read_place, &place, &count, nullptr, &error, 1) == 0) {
      const I first = s - count + 1;
      nuq_pds_lp64_zarelo_read_npanels_ooc(&store, &kind, &panels, &first, &s, disk.column_start.data(),
                                           disk.first_column.data(), buffer.data() + read_place - 1, nullptr, &none, &error);
      ++reads;
    }
    ASSERT_EQ(error, 0);
    EXPECT_EQ(buffer[place - 1], disk.start(s));
  }
  EXPECT_LT(reads, panels);
}

TEST(PanelServices, KeepTheFirstError) {
  using I = std::int64_t;
  panels_on_disk<I> disk;
  panel_store<I>* store = &disk.store;
  const I kind = 2, panel = 1, none = 0;
  const position count = 5, columns = 1;
  std::vector<double> values(10);
  I error = 7;
  nuq_pds_zarelo_read_kpanel_ooc(&store, &kind, &panel, &count, &count, &columns, values.data(), &none, &error);
  // An error from before stays, so a caller can look at it once after several calls.
  EXPECT_EQ(error, 7);
}

TEST(NamelessFile, EachTransferThatComesShortIsAnErrorThatStays) {
  int failures = 0;
  with_each_transfer_failing([&] {
    panels_on_disk<std::int64_t> disk;
    const bool failed = controls().fail_transfer <= 0;
    EXPECT_EQ(disk.status != transfer::done, failed);
    EXPECT_EQ(disk.stream().error(), disk.status);
    double value;
    if (failed) EXPECT_EQ(disk.stream().read_rows(1, 1, 1, 1, &value), disk.status);
    failures += failed;
  });
  EXPECT_EQ(failures, 8);  // the room and seven panels
}

TEST(NamelessFile, SaysWhyItCannotKeepData) {
  nameless_file file;
  EXPECT_EQ(file.reserve("/no/such/folder", 100), transfer::no_file);
  ASSERT_EQ(file.reserve("/tmp", 100), transfer::done);
  char bytes[8] = {};
  // 8 bytes from 96 on would end at 104, past the 100 reserved.
  EXPECT_EQ(file.read(bytes, 8, 96), transfer::not_read);

  // A limit on the size of files is a small disk.
  const auto before = std::signal(SIGXFSZ, SIG_IGN);
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // The hard limit stays, or the usual one couldn't be set again without privileges. Going past
  // the soft limit raises SIGXFSZ, which would end the process, so it's ignored until the limit is
  // back.
  const rlimit small = {8192, usual.rlim_max};  // of which the first half isn't for data
  setrlimit(RLIMIT_FSIZE, &small);
  // 4096 + 8192 is over the limit of 8192, while 4096 + 4096 just reaches it.
  EXPECT_EQ(file.reserve("/tmp", 8192), transfer::no_room);
  EXPECT_EQ(file.reserve("/tmp", 4096), transfer::done);
  const std::vector<char> block(200);
  EXPECT_EQ(file.write(block.data(), 200, 4000), transfer::not_written);  // 96 bytes are taken, the rest isn't
  setrlimit(RLIMIT_FSIZE, &usual);
  std::signal(SIGXFSZ, before);
}

}  // namespace
}  // namespace nuq::solver
