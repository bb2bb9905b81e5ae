/*
 * Checks the replaceable handlers for errors, progress and small pivots, through the public calls
 * that reach whichever one is installed. Messages of the default error report and calls of a
 * test's own error handler end up in the same string, so one comparison shows what was reported
 * and in which order. The fixture empties that string first and takes the error handler out
 * afterwards. Progress and pivot handlers must be reset by the tests that set them.
 */
#include <gtest/gtest.h>
#include <nuq/service.h>

#include <limits>
#include <string>

#include "support/switches.hpp"

namespace {

std::string events;  // "message id: number name" or "handler: code name"

void record_message(int id, std::int64_t number, const char* text) {
  events += "[" + std::to_string(id) + ": " + std::to_string(number) + " " + text + "]";
}

void record_error(const char* name, const std::int64_t* code, int length) {
  events += "handler: " + std::to_string(*code) + " " + name + " " + std::to_string(length);
}

int answer_seven(const void*, const void*, const char*, int) { return 7; }
int keep_pivot(const void*, double*, const double*) { return 0; }

class Handlers : public testing::Test {
 protected:
  Handlers() { events.clear(); }
  ~Handlers() override { nuq_serv_set_xerbla(nullptr); }
  nuq::test::with<decltype(nuq_test_controls::on_message)> messages{nuq::test::controls().on_message, record_message};
};

TEST_F(Handlers, DefaultReportChoosesTheMessage) {
  struct report {
    std::int64_t code;
    const char* name;
    int length;
    const char* expected;
  };
  // A positive code below 1000 picks message 6, zero and negative ones message 7 without the sign,
  // so -3 shows as 3. The larger codes here pick the message themselves: 1000 gives 8, 1001 gives
  // 9, while 1089 and 1212 are their own numbers. The length bounds the name, which is cut after
  // 20 characters at the latest, and a negative length silences the report.
  for (const report& c : {report{4, "DGETRF", 6, "[0: 0 ][6: 4 DGETRF]"},
                          {0, "DGETRF", 6, "[0: 0 ][7: 0 DGETRF]"},
                          {-3, "DGETRF", 6, "[0: 0 ][7: 3 DGETRF]"},
                          {1000, "A", 1, "[0: 0 ][8: 0 A]"},
                          {1001, "A", 1, "[0: 0 ][9: 0 A]"},
                          {1089, "A", 1, "[0: 0 ][1089: 0 A]"},
                          {1212, "A", 1, "[0: 0 ][1212: 0 A]"},
                          {4, "no terminating zero after the length", 2, "[0: 0 ][6: 4 no]"},
                          {4, "longer than a routine's name may be", 35, "[0: 0 ][6: 4 longer than a routin]"},
                          {4, "A", -1, ""}}) {
    events.clear();
    nuq_serv_xerbla(c.name, &c.code, c.length);
    EXPECT_EQ(events, c.expected);
  }
  events.clear();
  const std::int64_t code = 4;
  nuq_serv_xerbla(nullptr, &code, 1);
  nuq_serv_xerbla("A", nullptr, 1);
  EXPECT_EQ(events, "");
}

TEST_F(Handlers, InstalledHandlerTakesTheReports) {
  EXPECT_EQ(nuq_serv_set_xerbla(record_error), &nuq_serv_default_xerbla);
  nuq_serv_set_xerbla_interface(nuq_serv_default_xerbla);  // doesn't override the user's
  const std::int64_t code = 2;
  // The length -1, at which the default report stays silent, reaches an installed handler
  // unchanged.
  nuq_serv_xerbla("DPOTRF", &code, -1);
  EXPECT_EQ(events, "handler: 2 DPOTRF -1");
  EXPECT_EQ(nuq_serv_set_xerbla(nullptr), &record_error);

  nuq_serv_set_xerbla_interface(record_error);
  // With the user's handler gone, the one set through the interface is in effect and comes back as
  // the previous one.
  EXPECT_EQ(nuq_serv_set_xerbla(nullptr), &record_error);
}

TEST_F(Handlers, MissingBuffersAreReportedOrLeftToTheDriver) {
  EXPECT_EQ(nuq_serv_check_ptr(&events, "GEMM_PACK"), 0);
  EXPECT_EQ(nuq_serv_check_ptr(nullptr, nullptr), 1);
  EXPECT_EQ(nuq_serv_check_ptr_and_warn(nullptr, "DGEMM"), 1);
  EXPECT_EQ(nuq_serv_check_ptr_and_warn(&events, "DGEMM"), 0);
  EXPECT_EQ(events, "");
  EXPECT_EQ(nuq_serv_check_ptr(nullptr, "GEMM_PACK"), 1);
  EXPECT_EQ(events, "[0: 0 ][1089: 0 GEMM_PACK]");

  events.clear();
  nuq_serv_set_xerbla(record_error);
  nuq_serv_check_ptr(nullptr, "GEMM_PACK");
  EXPECT_EQ(events, "handler: 1089 GEMM_PACK 9");
}

TEST_F(Handlers, ProgressAsksTheCallerToStop) {
  EXPECT_EQ(nuq_serv_progress(nullptr, nullptr, "DGETRF", 6), 0);
  EXPECT_EQ(nuq_serv_set_progress(answer_seven), &nuq_serv_default_progress);
  EXPECT_EQ(nuq_serv_progress(nullptr, nullptr, "DGETRF", 6), 7);
  EXPECT_EQ(nuq_serv_set_progress(nullptr), &answer_seven);
}

TEST_F(Handlers, SmallPivotsArePushedOutToTheThreshold) {
  constexpr double eps = 1e-8;
  struct pivot_case {
    double before, after;
    int replaced;
  };
  // Whatever isn't larger in magnitude than 1e-8 is replaced and counted, even 1e-8 itself, which
  // keeps its value. Only positive pivots go to the positive side, so 0 and NaN become -1e-8.
  for (const pivot_case& c : {pivot_case{5e-9, eps, 1},
                              {-5e-9, -eps, 1},
                              {0, -eps, 1},
                              {eps, eps, 1},
                              {-eps, -eps, 1},
                              {2e-8, 2e-8, 0},
                              {-2e-8, -2e-8, 0},
                              {std::numeric_limits<double>::quiet_NaN(), -eps, 1}}) {
    double pivot = c.before;
    EXPECT_EQ(nuq_serv_zarelo_pivot(nullptr, &pivot, &eps), c.replaced) << c.before;
    EXPECT_EQ(pivot, c.after) << c.before;
  }
  double pivot = 0;
  EXPECT_EQ(nuq_serv_set_zarelo_pivot(keep_pivot), &nuq_serv_default_zarelo_pivot);
  EXPECT_EQ(nuq_serv_zarelo_pivot(nullptr, &pivot, &eps), 0);
  EXPECT_EQ(pivot, 0);
  // The fixture resets only the error handler, so this one would stay for later tests.
  nuq_serv_set_zarelo_pivot(nullptr);
}

}  // namespace
