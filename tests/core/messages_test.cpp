#include <gtest/gtest.h>

#include <cstdint>
#include <vector>

#include "platform/core/processes/agreement.hpp"

// A program without a message-passing library.
namespace {

using nuq::distributed::group;

TEST(Alone, EveryOperationStaysInTheProcess) {
  const group alone(-1);
  ASSERT_TRUE(alone);
  EXPECT_EQ(alone.rank(), 0);
  EXPECT_EQ(alone.size(), 1);

  const std::vector<double> own{1, 2, 3};
  std::vector<double> values = own;
  alone.sum(values.data(), 3);
  alone.broadcast(values.data(), 3);
  alone.wait_for(0);
  EXPECT_EQ(values, own);

  const std::int64_t count = 3, start = 1, from = 0;
  std::vector<double> whole(5), back(3);
  alone.gather(own.data(), 3, whole.data(), &count, &start);
  EXPECT_EQ(whole, (std::vector<double>{0, 1, 2, 3, 0}));
  alone.scatter(whole.data(), &count, &start, back.data(), 3);
  EXPECT_EQ(back, own);
  alone.scatter<double>(nullptr, nullptr, nullptr, nullptr, 0);
  alone.exchange(whole.data(), &count, &start, back.data(), &count, &from);
  EXPECT_EQ(back, own);

  const group part = alone.split(5);
  EXPECT_EQ(part.size(), 1);
  EXPECT_EQ(agree(part, 4), 4);
}

TEST(WithoutALibrary, OtherCommunicatorsAreErrors) {
  EXPECT_FALSE(group(0x44000000));
  double value = 1;
  EXPECT_NE(nuq_cpds_cpds_mpi_bcast(&value, 1, nuq_mpi_double, 0, 0x44000000), 0);
}

}  // namespace
