/*
 * Checks distributed transforms on however many MPI processes the program was started with.
 * whole_line computes the entire transform locally, hands out the process's own stretch as input
 * and measures the error of that stretch afterwards. The tests run the two drivers directly, then
 * through the exported handle functions, and then with allocations failing on one process. The
 * processes have to go through the same loops in the same order, because they create, compute and
 * compare jointly, and one that left early would keep the others waiting.
 */
#include <mpi.h>
#include <sys/statvfs.h>

#include <cmath>

#include "direct_solver/processes/one_process_fails.hpp"
#include "platform/core/fft/distributed/nine_steps.hpp"
#include "platform/core/fft/distributed/windowed.hpp"
#include "support/numbers.hpp"

// Lines that are spread over processes, against the transform of the whole line in each of them.
namespace nuq::test {
namespace {

template <class R>
class whole_line {
  using T = std::complex<R>;

 public:
  // Boundaries are rounded down, so shares differ by at most one element: 10 elements on 4
  // processes are cut at 0, 2, 5, 7 and 10. With fewer elements than processes some shares are
  // empty.
  whole_line(const distributed::group& processes, std::uint64_t length, bool backward)
      : first_(length * processes.rank() / processes.size()),
        end_(length * (processes.rank() + 1) / processes.size()),
        data_(fractions<T>(static_cast<std::int64_t>(length), 7)),
        result_(data_) {
    std::atomic<std::int64_t> status{0};
    fft::lines line(status);
    EXPECT_EQ(line.make<R>(length, 1, 1, 1, 0), 0);
    backward ? line.transform<true>(&line, result_.data()) : line.transform<false>(&line, result_.data());
    EXPECT_EQ(status, 0);
  }

  std::vector<T> own_data() const { return {data_.begin() + first_, data_.begin() + end_}; }

  // The root of the mean square, in units of the results' rounding error.
  double error(const std::vector<T>& found) const {
    // The sum over the whole line is scaled by the fraction that this process holds: 250 of 1000
    // elements are held against a quarter of it. The 1 in the maximum keeps an empty share from
    // dividing by zero; its error is 0.
    double error = 0, all = 0;
    for (const T& value : result_) all += std::norm(value);
    for (std::size_t i = first_; i < end_; ++i) error += std::norm(found[i - first_] - result_[i]);
    const double share = static_cast<double>(std::max<std::size_t>(end_ - first_, 1)) / static_cast<double>(result_.size());
    return std::sqrt(error / (all * share)) / std::numeric_limits<R>::epsilon();
  }

 private:
  std::size_t first_, end_;
  std::vector<T> data_, result_;
};

template <class R>
class SpreadLine : public testing::Test {};
TYPED_TEST_SUITE(SpreadLine, real_types);

// The numbers of elements in one process's share of n and m are given.
TYPED_TEST(SpreadLine, InNineStepsEqualsTheWholeTransform) {
  const distributed::group processes(MPI_COMM_WORLD);
  const std::uint64_t p = processes.size();
  // On 2 processes the three factors are 10, 6 and 14, which makes 840 elements, 420 on each.
  for (const auto& [name, shape] : std::initializer_list<std::pair<const char*, fft::line_shape>>{
           {"one element for each step", {p, 1, p}},
           {"three factors", {5 * p, 6, 7 * p}},
           {"no middle factor", {12 * p, 1, 9 * p}},
           {"fewer rows than threads", {8 * p, 11, p}},
           {"padded rows", {6 * p, 5, 4 * p, 3}},
       }) {
    for (const bool backward : {false, true}) {
      SCOPED_TRACE(name);
      const whole_line<TypeParam> expected(processes, shape.n * shape.l * shape.m, backward);
      for (const bool by_messages : {false, true}) {
        fft::nine_steps<TypeParam> steps(processes, shape);
        // Set right before make, so that it hits an allocation there; make still has to succeed.
        if (by_messages && processes.size() > 1) controls().fail_allocation = 1;  // no common memory
        ASSERT_EQ(steps.make(), 0);
        auto data = expected.own_data();
        EXPECT_EQ(steps.compute(data.data(), backward), 0);
        EXPECT_LT(expected.error(data), 10);
      }
    }
  }
}

// With one and several groups of segments, whole groups of samples and single ones, other ratios of samples to outputs.
TEST(SpreadLineInWindows, EqualsTheWholeTransform) {
  const distributed::group processes(MPI_COMM_WORLD);
  const std::uint64_t p = processes.size();
  for (const fft::window_shape& shape : std::initializer_list<fft::window_shape>{
           {4 * p * 40 * p, 4}, {8 * p * 52 * p, 8}, {4 * p * 84 * p, 4, 5, 4, 32}, {12 * p * 400 * p, 12}}) {
    SCOPED_TRACE(shape.length);
    const whole_line<double> expected(processes, shape.length, false);
    fft::windowed windowed(processes, shape);
    ASSERT_EQ(windowed.make(), 0);
    auto data = expected.own_data();
    EXPECT_EQ(windowed.compute(data.data(), false), 0);
    // The limit is 30 times that of the nine steps; the test of failures below uses the same pair.
    EXPECT_LT(expected.error(data), 300);
  }
}

// Frees the line also when an ASSERT leaves the test early.
struct spread_handle {
  nuq_dft_spread_handle line = nullptr;
  ~spread_handle() { DftFreeSpreadLine(&line); }
};

TYPED_TEST(SpreadLine, OfAnyLengthEqualsTheWholeTransform) {
  const distributed::group processes(MPI_COMM_WORLD);
  const auto create = sizeof(TypeParam) == sizeof(float) ? DftCreateSpreadLine_s : DftCreateSpreadLine_d;
  // 1 and 3 leave processes without elements once there are more processes than that, and 1009 is
  // prime.
  for (const std::int64_t length : {1, 3, 1000, 1009, 100000}) {
    for (const bool backward : {false, true}) {
      SCOPED_TRACE(length);
      const whole_line<TypeParam> expected(processes, length, backward);
      spread_handle handle;
      ASSERT_EQ(create(&handle.line, length, NUQ_DFT_NINE_STEPS, MPI_COMM_WORLD), 0);
      auto data = expected.own_data();
      data.resize(data.size() + 1);  // an address also where this process has nothing
      EXPECT_EQ((backward ? DftComputeSpreadBackward : DftComputeSpreadForward)(handle.line, data.data()), 0);
      EXPECT_LT(expected.error(data), 10);
    }
  }
}

// OpenMP programs die at their start where common memory is full.
TEST(CommonMemory, IsNeverFilled) {
  const distributed::group processes(MPI_COMM_WORLD);
  struct statvfs before;
  ASSERT_EQ(statvfs("/dev/shm", &before), 0);
  std::int64_t free = before.f_bavail * before.f_frsize;
  // Free space may change between the processes' own calls, so they go on with one number;
  // otherwise their expectations and sizes could differ.
  processes.broadcast(&free, 1);
  fft::shared_areas small, large;
  EXPECT_EQ(small.make(processes, 1), free > 0);
  // Together the processes ask for three quarters of what is free: with 8 GiB and 4 processes, 1.5
  // GiB each.
  EXPECT_FALSE(large.make(processes, free / processes.size() / 4 * 3));
}

// Nobody waits for ever, and all know.
TEST(SpreadLineFailure, OfOneProcessIsToldByAll) {
  const distributed::group processes(MPI_COMM_WORLD);
  const std::int64_t for_windows = 144 * processes.size() * processes.size();
  for (const auto& [length, method] : std::initializer_list<std::pair<std::int64_t, int>>{
           {3600, NUQ_DFT_NINE_STEPS}, {1009, NUQ_DFT_NINE_STEPS}, {for_windows, NUQ_DFT_WINDOWS}}) {
    const whole_line<double> expected(processes, length, false);
    const auto create_and_compute = [&] {
      spread_handle handle;
      const std::int64_t created = DftCreateSpreadLine_d(&handle.line, length, method, MPI_COMM_WORLD);
      auto data = expected.own_data();
      const std::int64_t computed = created == 0 ? DftComputeSpreadForward(handle.line, data.data()) : 0;
      // A process passes if its own status is the least one, so they pass together only if the
      // statuses are the same everywhere.
      EXPECT_EQ(processes.least(created), created);
      EXPECT_EQ(processes.least(computed), computed);
      if (created == 0 && computed == 0) EXPECT_LT(expected.error(data), method == NUQ_DFT_WINDOWS ? 300 : 10);
    };
    with_each_allocation_failing_on_one(processes, create_and_compute, /*step=*/5);
  }
  // Complex doubles take 16 bytes: 2^40 of them are 16 TiB, and the byte count of 2^62 no longer
  // fits in 64 bits.
  for (const std::int64_t absurd : {std::int64_t{1} << 40, std::int64_t{1} << 62}) {
    spread_handle handle;
    EXPECT_EQ(DftCreateSpreadLine_d(&handle.line, absurd, NUQ_DFT_WINDOWS, MPI_COMM_WORLD), NUQ_DFT_NO_MEMORY);
    EXPECT_EQ(handle.line, nullptr);
  }
  const spread_handle nothing;
  EXPECT_NE(DftComputeSpreadForward(nothing.line, nullptr), 0);
}

// Who calls the driver without asking the others afterwards sees it in the results.
TEST(SpreadLineFailure, LeavesNoNumbers) {
  const distributed::group processes(MPI_COMM_WORLD);
  const std::uint64_t p = processes.size();
  const whole_line<double> expected(processes, 24 * p * p, false);
  fft::nine_steps<double> steps(processes, {2 * p, 3, 4 * p});
  ASSERT_EQ(steps.make(), 0);
  // The steps were made once outside, so the allocations that fail here are those around compute.
  const auto compute = [&] {
    auto data = expected.own_data();
    steps.compute(data.data(), false);
    // Negated, because a comparison with NaN is false: results that aren't numbers count as
    // failed.
    const std::int64_t failed = !(expected.error(data) < 10);
    EXPECT_EQ(processes.least(failed), failed);
  };
  with_each_allocation_failing_on_one(processes, compute, /*step=*/5);
}

}  // namespace
}  // namespace nuq::test
