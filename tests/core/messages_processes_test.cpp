#include <gtest/gtest.h>
#include <mpi.h>
#include <sys/resource.h>
#include <unistd.h>

#include <complex>
#include <cstdint>
#include <numeric>
#include <vector>

#include "platform/core/processes/agreement.hpp"
#include "platform/core/processes/wrappers.h"

namespace {

using nuq::distributed::group;

// Element i of what process `rank` has to say.
template <class T>
T word(int rank, std::int64_t i) {
  if constexpr (requires(T value) { value.imag(); }) {
    return T(rank * 100 + i, rank - i);
  } else {
    return static_cast<T>(rank * 100 + i);
  }
}

template <class T>
class Messages : public testing::Test {
 protected:
  group all{MPI_COMM_WORLD};
  int rank = all.rank(), size = all.size();

  std::vector<T> words(int of, std::int64_t count) const {
    std::vector<T> result(count);
    for (std::int64_t i = 0; i < count; ++i) result[i] = word<T>(of, i);
    return result;
  }
};
using element_types = testing::Types<float, double, std::complex<float>, std::complex<double>, std::int32_t, std::int64_t>;
TYPED_TEST_SUITE(Messages, element_types);

TYPED_TEST(Messages, SumsAndBroadcastsReachEveryone) {
  constexpr std::int64_t count = 5000;  // long operands go other ways
  auto values = this->words(this->rank, count);
  this->all.sum(values.data(), count);
  std::vector<TypeParam> expected(count);
  for (int r = 0; r < this->size; ++r) {
    for (std::int64_t i = 0; i < count; ++i) expected[i] += word<TypeParam>(r, i);
  }
  EXPECT_EQ(values, expected);

  const int last = this->size - 1;
  values = this->words(this->rank, count);
  this->all.sum_at(last, values.data(), count);
  EXPECT_EQ(values, this->rank == last ? expected : this->words(this->rank, count));

  values = this->words(this->rank, count);
  this->all.broadcast(values.data(), count, last);
  EXPECT_EQ(values, this->words(last, count));
}

// Process r has r elements, so that one has none; they lie in falling order of ranks, with gaps.
TYPED_TEST(Messages, PiecesAreGatheredAndScatteredBack) {
  std::vector<std::int64_t> counts(this->size), starts(this->size);
  std::iota(counts.begin(), counts.end(), 0);
  for (int r = 0; r < this->size; ++r) starts[r] = (this->size - 1 - r) * this->size;
  const std::int64_t room = this->size * this->size;
  const int last = this->size - 1;
  const auto own = this->words(this->rank, this->rank);
  std::vector<TypeParam> whole(room);
  const bool root = this->rank == last;
  this->all.gather(own.data(), this->rank, whole.data(), root ? counts.data() : nullptr, root ? starts.data() : nullptr, last);
  for (int r = 0; root && r < this->size; ++r) {
    for (int i = 0; i < this->size; ++i) {
      EXPECT_EQ(whole[starts[r] + i], i < r ? word<TypeParam>(r, i) : TypeParam{}) << r << ' ' << i;
    }
  }
  std::vector<TypeParam> back(this->rank);
  this->all.scatter(whole.data(), root ? counts.data() : nullptr, root ? starts.data() : nullptr, back.data(), this->rank,
                    last);
  EXPECT_EQ(back, own);
}

// r sends to q the elements from q on, q + r of them.
TYPED_TEST(Messages, ExchangeBringsEachPieceToItsProcess) {
  const int size = this->size, rank = this->rank;
  std::vector<std::int64_t> out_counts(size), out_starts(size), in_counts(size), in_starts(size);
  for (int q = 0; q < size; ++q) {
    out_counts[q] = in_counts[q] = q + rank;
    out_starts[q] = q;
    in_starts[q] = 2 * size * q;
  }
  const auto out = this->words(rank, 3 * size);
  std::vector<TypeParam> in(2 * size * size);
  this->all.exchange(out.data(), out_counts.data(), out_starts.data(), in.data(), in_counts.data(), in_starts.data());
  for (int r = 0; r < size; ++r) {
    for (int i = 0; i < 2 * size; ++i) {
      EXPECT_EQ(in[in_starts[r] + i], i < r + rank ? word<TypeParam>(r, rank + i) : TypeParam{}) << r << ' ' << i;
    }
  }
}

TEST(Groups, SplitKeepsTheOrderOfRanks) {
  const group all(MPI_COMM_WORLD);
  const group half = all.split(all.rank() % 2);
  EXPECT_EQ(half.rank(), all.rank() / 2);
  EXPECT_EQ(half.size(), (all.size() + 1 - all.rank() % 2) / 2);
  std::int64_t first = all.rank();
  half.broadcast(&first, 1);
  EXPECT_EQ(first, all.rank() % 2);
}

TEST(Groups, MessagesBetweenTwoArriveInOrder) {
  const group all(MPI_COMM_WORLD);
  if (all.rank() > 0) {
    for (std::int64_t i = 0; i < 3; ++i) all.send(&i, 1, 0);
    return;
  }
  for (int from = 1; from < all.size(); ++from) {
    for (std::int64_t i = 0; i < 3; ++i) {
      std::int64_t got = -1;
      all.receive(&got, 1, from);
      EXPECT_EQ(got, i);
    }
  }
}

TEST(Groups, AgreeOnTheFirstFailure) {
  const group all(MPI_COMM_WORLD);
  const int last = all.size() - 1;
  const auto at = [&](int rank, std::int64_t status) { return all.rank() == rank ? status : 0; };
  EXPECT_EQ(agree(all, 0), 0);
  EXPECT_EQ(agree(all, at(last, -2)), -2);
  EXPECT_EQ(agree(all, at(0, 7)), 7);
  EXPECT_EQ(agree(all, last - all.rank() + 3), 3) << "the smallest column";
  if (last > 0) EXPECT_EQ(agree(all, at(0, -2) + at(last, 9)), 9) << "a column before an error code";
  EXPECT_TRUE(all_have(all, true));
  EXPECT_FALSE(all_have(all, all.rank() != last));
}

// Other functions would take as much processor time as they wait.
TEST(Groups, WaitingForAProcessLeavesTheCoreToOthers) {
  const group all(MPI_COMM_WORLD);
  const auto processor_seconds = [] {
    rusage use;
    getrusage(RUSAGE_SELF, &use);
    return use.ru_utime.tv_sec + use.ru_stime.tv_sec + 1e-6 * (use.ru_utime.tv_usec + use.ru_stime.tv_usec);
  };
  all.sum_at(0, std::vector<double>(1).data(), 1);
  const double before = processor_seconds();
  if (all.rank() == 0) usleep(400'000);
  all.wait_for(0);
  EXPECT_LT(processor_seconds() - before, 0.2);
}

// Callers know the operations by their place, and hand over communicators as 64 bits of which the upper ones may be clear.
TEST(WrapperTable, ServesBothWaysToKeepACommunicator) {
  const auto slots = reinterpret_cast<void (*const*)()>(nuq_serv_get_mpi_wrappers());
  const auto size_of = reinterpret_cast<std::int32_t (*)(std::int64_t, std::int32_t*)>(slots[20]);
  const auto split = reinterpret_cast<std::int32_t (*)(std::int64_t, std::int32_t, std::int32_t, void*)>(slots[21]);
  const auto from_integer = reinterpret_cast<std::int64_t (*)(const void*)>(slots[62]);
  const auto release = reinterpret_cast<std::int32_t (*)(void*)>(slots[16]);
  const std::int32_t world = MPI_COMM_WORLD;
  int expected;
  MPI_Comm_size(MPI_COMM_WORLD, &expected);

  std::int64_t cleared = 0;
  std::int32_t narrow[2] = {0, 77};
  split(from_integer(&world), 0, 0, &cleared);
  split(from_integer(&world), 0, 0, narrow);
  EXPECT_EQ(narrow[1], 77);
  for (const std::int64_t communicator : {cleared, std::int64_t{narrow[0]}}) {
    std::int32_t size = 0;
    EXPECT_EQ(size_of(communicator, &size), 0);
    EXPECT_EQ(size, expected);
  }
  release(&cleared);
  release(narrow);
  EXPECT_EQ(narrow[1], 77);
}

}  // namespace
