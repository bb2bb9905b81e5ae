#include <gtest/gtest.h>
#include <nuq/service.h>
#include <unistd.h>

#include <fstream>
#include <regex>
#include <sstream>
#include <string>

#include "platform/core/services.h"
#include "support/switches.hpp"

namespace {

std::string printed(double seconds, int interface_code = 0) {
  testing::internal::CaptureStdout();
  nuq_serv_print_verbose_info(interface_code, "CALL", seconds);
  return testing::internal::GetCapturedStdout();
}

std::string contents(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

class Verbose : public testing::Test {
 protected:
  // Lines are the same on every machine.
  void SetUp() override {
    nuq_serv_set_dynamic(0);
    nuq_serv_set_num_threads(6);
  }
  void TearDown() override { nuq_core_set_verbose_output_file(""); }
};

// The first test of the program: the banner is written once.
TEST_F(Verbose, BannerStandsBeforeTheFirstLineOnly) {
  const std::regex banner(
      R"(NUQ_VERBOSE Orvex\(R\) NUQ \d+\.\d+( Update \d+)? .* build .* for .*, OSX \d+\.\d\dGHz ilp64 orvex_thread\n)"
      R"(NUQ_VERBOSE CALL 2\.50s .*\n)");
  const std::string first = printed(2.5, 2);
  EXPECT_TRUE(std::regex_match(first, banner)) << first;
  EXPECT_EQ(printed(2.5).find("NUQ_VERBOSE CALL 2.50s "), 0u);
}

TEST_F(Verbose, TimeHasAReadableUnit) {
  struct time_case {
    double seconds;
    const char* text;
  };
  for (const time_case& c : {time_case{2.5, "2.50s"},
                             {1.0, "1000.00ms"},
                             {0.0005, "500.00us"},
                             {1e-6, "1000ns"},
                             {2.5e-7, "250ns"},
                             {0, "0.00s"},
                             {-1, "0.00s"}}) {
    EXPECT_EQ(printed(c.seconds).find(std::string("NUQ_VERBOSE CALL ") + c.text + " CNR"), 0u) << c.seconds;
  }
}

TEST_F(Verbose, LineTellsTheThreadingState) {
  const std::string fast = nuq_serv_get_fast_mm_status() == 0 ? "1" : "0";
  const std::string state = " Dyn:0 FastMM:" + fast + " TID:0  NThr:6";
  const auto line = [](int mode) {
    const nuq::test::with<int> forced(nuq::test::controls().cbwr_mode, mode);
    return printed(0);
  };
  EXPECT_EQ(line(1), "NUQ_VERBOSE CALL 0.00s CNR:OFF" + state + "\n");
  EXPECT_EQ(line(0x10000 + 10), "NUQ_VERBOSE CALL 0.00s CNR:AVX2,STRICT" + state + "\n");
  EXPECT_EQ(line(5), "NUQ_VERBOSE CALL 0.00s CNR:?5" + state + "\n");
  EXPECT_EQ(line(14), "NUQ_VERBOSE CALL 0.00s CNR:?e" + state + "\n");

  nuq_serv_domain_set_num_threads(2, NUQ_DOMAIN_FFT);
  EXPECT_EQ(line(1), "NUQ_VERBOSE CALL 0.00s CNR:OFF" + state + ",FFT:2\n");
  nuq_serv_domain_set_num_threads(0, NUQ_DOMAIN_FFT);
}

TEST_F(Verbose, GoesToAFileAndNeverGetsLost) {
  const std::string path = testing::TempDir() + "nuq_verbose_" + std::to_string(getpid());
  nuq_core_set_verbose_output_file(path.c_str());
  EXPECT_EQ(printed(2.5), "");
  EXPECT_EQ(printed(1.5), "");
  EXPECT_EQ(std::regex_replace(contents(path), std::regex(" CNR.*"), ""), "NUQ_VERBOSE CALL 2.50s\nNUQ_VERBOSE CALL 1.50s\n");
  std::remove(path.c_str());

  nuq_core_set_verbose_output_file("/no such folder/report");
  testing::internal::CaptureStderr();
  EXPECT_EQ(printed(2.5).find("NUQ_VERBOSE CALL 2.50s "), 0u);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "NUQ_VERBOSE WARNING: unable to open output file. Print to STDOUT\n");
}

}  // namespace
