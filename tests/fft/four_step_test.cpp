/*
 * Runs the exported four-step routines on a descriptor filled in by hand and compares them with
 * the same transform through the public interface. The init routine sets up the four steps, after
 * which the test overwrites their squares and mode to force a layout, so the order of init,
 * override, compute and release matters. Each round goes forward, checks the frequencies and goes
 * back to the data.
 */
#include <nuq/fft.h>

#include "fft/exports.hpp"
#include "fft/kernels/stubs.hpp"
#include "support/numbers.hpp"
#include "support/teams.hpp"

// A long line on several threads, whichever way the kernels' plan wants the matrix between the steps.
namespace nuq::test {
namespace {

template <class R>
class FourSteps : public testing::Test {};
TYPED_TEST_SUITE(FourSteps, real_types);

constexpr index_t length = 45 * 49;  // blocks and squares of both sides are incomplete

// Sets no scale, so the expected frequencies are the plain sums.
template <class R>
void transform(void* data) {
  nuq_dft_handle whole = nullptr;
  (sizeof(R) == sizeof(float) ? DftCreateDescriptor_s_1d : DftCreateDescriptor_d_1d)(&whole, NUQ_DFT_COMPLEX, length);
  ASSERT_EQ(DftCommitDescriptor(whole), 0);
  ASSERT_EQ(DftComputeForward(whole, data), 0);
  DftFreeDescriptor(&whole);
}

TYPED_TEST(FourSteps, AreTheTransformInEveryLayout) {
  using T = std::complex<TypeParam>;
  constexpr bool is_single = sizeof(TypeParam) == sizeof(float);
  constexpr double rounding = std::numeric_limits<TypeParam>::epsilon();
  const with_threads threads(3);
  const std::vector<T> data = fractions<T>(length, 7);
  std::vector<T> expected = data;
  transform<TypeParam>(expected.data());

  const struct {
    const char* name;
    bool has_squares;
    int mode;
  } layouts[] = {{"squares", true, 0},
                 {"rows of its own", false, 0},
                 {"columns in the result", false, 1},
                 {"transposed first", false, -1}};
  for (const auto& layout : layouts) {
    for (const bool in_place : {true, false}) {
      SCOPED_TRACE(std::string(layout.name) + (in_place ? ", in place" : ""));
      dfti_descriptor line{};
      line.length = length;
      line.thread_limit = 3;
      line.placement = in_place ? dft::in_place : dft::in_place + 1;
      // Forward doubles and backward multiplies by 0.5 / length, so there and back gives 2 *
      // length * 0.5 / length = 1. The frequencies are halved before they are compared.
      line.forward_scale = line.forward_scale_32 = 2;
      line.backward_scale_32 = static_cast<float>(line.backward_scale = 0.5 / length);
      ASSERT_EQ((is_single ? nuq_dft_xc_init_data_1d_via_2d : nuq_dft_xz_init_data_1d_via_2d)(&line, &line), 0);
      if (!layout.has_squares) line.four_step->squares = {};
      line.four_step->mode = layout.mode;

      // The backward call reads result and writes input; in place both are the same array.
      std::vector<T> input = data, output(length);
      std::vector<T>& result = in_place ? input : output;
      EXPECT_EQ((is_single ? nuq_dft_c1d_via_2d_f : nuq_dft_z1d_via_2d_f)(input.data(), output.data(), &line), 0);
      // Frequencies are sums of 2205 elements, hence a wider absolute limit than for the data that
      // come back below.
      for (index_t i = 0; i < length; ++i) ASSERT_LT(std::abs(result[i] / TypeParam(2) - expected[i]), 2000 * rounding) << i;
      EXPECT_EQ((is_single ? nuq_dft_c1d_via_2d_b : nuq_dft_z1d_via_2d_b)(result.data(), input.data(), &line), 0);
      for (index_t i = 0; i < length; ++i) ASSERT_LT(std::abs(input[i] - data[i]), 50 * rounding) << i;
      line.release_four_step(&line);
    }
  }
}

}  // namespace
}  // namespace nuq::test
