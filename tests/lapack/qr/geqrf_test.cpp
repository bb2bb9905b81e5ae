/*
 * Factors matrices with driver::geqrf and has expect_qr multiply the factors out again and test Q.
 * Tuning answers send small matrices down the way of large ones, so that team sizes and panel
 * widths can be varied cheaply. The length that answer() gets from a question is what check() then
 * allocates, which tests the question and the factorization against each other. Further tests let
 * allocations fail, stop the routine from the progress handler and pass wrong arguments.
 */
#include <nuq/service.h>

#include <atomic>

#include "lapack/drivers.hpp"
#include "lapack/qr/factors.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Geqrf : testing::Test {};
TYPED_TEST_SUITE(Geqrf, all_types);

// Small matrices, factored the way large ones are.
std::vector<tuning_answer> on_teams(index_t width, index_t team) {
  std::vector<tuning_answer> answers = {{"GEQRF", query::crossover, 0},
                                        {"GEQRF", query::by_number + query::panel_width, width},
                                        {"GEQRF", query::by_number + query::smallest_panel_width, 4}};
  // Smallest and largest team get the same number, which leaves the routine no choice of its own.
  for (const int size : {query::smallest_factoring_team, query::largest_factoring_team, query::smallest_updating_team,
                         query::largest_updating_team}) {
    answers.push_back({"GEQRF", query::by_number + size, team});
  }
  return answers;
}

template <class T>
index_t answer(index_t m, index_t n) {
  // A length of -1 is a question: the routine only writes the length to work, which is why matrix
  // and tau may be null.
  const index_t question = -1;
  T work{};
  index_t info = 7;
  driver::geqrf(&m, &n, static_cast<T*>(nullptr), &m, static_cast<T*>(nullptr), &work, &question, &info);
  EXPECT_EQ(info, 0);
  return static_cast<index_t>(std::real(work));
}

// The routine asks for `length` elements and takes as many, or fewer.
template <class T>
void check(index_t m, index_t n, index_t length) {
  SCOPED_TRACE(testing::Message() << m << " x " << n);
  const matrix<T> a(m, n, fractions<T>(m * n, 1));
  // The second length is one short of the first but not below n, the least allowed: 240 and 239
  // for 40 x 30, twice 8 for 40 x 8.
  for (const index_t lwork : {length, std::max(n, length - 1)}) {
    matrix<T> factors = a;
    // The element behind the work array holds 7 and must keep it, or the routine wrote beyond
    // lwork.
    std::vector<T> tau(std::min(m, n)), work(lwork + 1, T{7});
    index_t info = 7;
    driver::geqrf(&m, &n, factors.data(), factors.ld(), tau.data(), work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(work[lwork], T{7});
    expect_qr(a, factors, tau);
  }
}

TYPED_TEST(Geqrf, FactorsOnTeamsOfEverySize) {
  for (const index_t team : {1, 2, 4}) {
    for (const index_t width : {8, 16}) {
      SCOPED_TRACE(testing::Message() << "teams of " << team << ", panels of " << width);
      const with_tuning tuning(on_teams(width, team));
      in_every_team([&] {
        // 51 and 130 leave a remainder of 3 and 2 with either width, so the last panel is
        // narrower; 64 leaves none.
        for (const auto [m, n] : {std::pair{51, 51}, {200, 130}, {130, 200}, {64, 64}})
          check<TypeParam>(m, n, answer<TypeParam>(m, n));
      });
    }
  }
}

TYPED_TEST(Geqrf, TellsTheLengthOfItsWorkArrayOnEveryWay) {
  using T = TypeParam;
  // The expected lengths below hold for eight threads, so the count is fixed before the first
  // question.
  const with_threads count(8);
  const with_granted cap(8);
  EXPECT_EQ(answer<T>(0, 5), 1);
  for (const auto [m, n, length] :
       {std::array<index_t, 3>{40, 8, 8}, {40, 30, 240}, {30, 40, 320}, {21, 21, 168}, {300, 100, 800}}) {
    check<T>(m, n, length);
    EXPECT_EQ(answer<T>(m, n), length);
  }
  const with_tuning tuning(on_teams(16, 1));
  const index_t threads = 8, per_thread = 768 / sizeof(T);
  // For double: 130 / 16 is 8, so (17 + 8 + 1) * 256 = 6656, and with 8 * 96 + 1 more that makes
  // 7425.
  EXPECT_EQ(answer<T>(200, 130), (2 * threads + 1 + 130 / 16 + 1) * 16 * 16 + threads * per_thread + 1);
}

TYPED_TEST(Geqrf, FactorsWithoutTuningForTests) {
  in_every_team([] {
    for (const auto [m, n] : {std::pair{20, 20}, {60, 60}, {3000, 51}, {51, 3000}})
      check<TypeParam>(m, n, answer<TypeParam>(m, n));
  });
}

TYPED_TEST(Geqrf, FactorsWithoutMemory) {
  using T = TypeParam;
  const index_t m = 100, n = 60, lwork = n;
  const matrix<T> a(m, n, fractions<T>(m * n, 2));
  const with_tuning tuning(on_teams(8, 2));
  const with_threads count(4);
  with_each_allocation_failing([&] {
    // The routine overwrites its input, so each run of the body needs a fresh copy.
    matrix<T> factors = a;
    std::vector<T> tau(n), work(lwork);
    index_t info = 7;
    driver::geqrf(&m, &n, factors.data(), factors.ld(), tau.data(), work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
    expect_qr(a, factors, tau);
  });
}

TYPED_TEST(Geqrf, StopsWhenTheUserSaysSo) {
  using T = TypeParam;
  // The handler captures nothing and reaches the count only because it is static; it is atomic as
  // several threads may ask.
  static std::atomic<int> asked;
  asked = 0;
  const nuq_progress_handler before =
      nuq_serv_set_progress([](const void*, const void*, const char*, int) { return ++asked == 3 ? 1 : 0; });
  const with_tuning tuning(on_teams(8, 2));
  for (const int threads : {2, 8}) {
    const with_threads count(threads);
    const index_t n = 120, lwork = n;
    matrix<T> a(n, n, fractions<T>(n * n, 3));
    std::vector<T> tau(n), work(n);
    index_t info = 7;
    asked = 0;
    driver::geqrf(&n, &n, a.data(), a.ld(), tau.data(), work.data(), &lwork, &info);
    EXPECT_EQ(info, -1002);
    // Only the third call returns 1. Had the routine asked again after that, the count would be 4.
    EXPECT_EQ(asked, 3);
  }
  nuq_serv_set_progress(before);
}

TYPED_TEST(Geqrf, ReportsWrongArguments) {
  using T = TypeParam;
  const with_reports reports;
  const std::string name = std::string(1, upper(type_letter<T>)) + "GEQRF";
  T element{};
  // In the third case lwork = 100 is below n = 700 as well, yet the report must name argument 4,
  // the earlier one.
  for (const auto [m, n, lda, wrong] :
       {std::array<index_t, 4>{-1, 30, 1, 1}, {30, -1, 30, 2}, {700, 700, 699, 4}, {40, 30, 39, 4}}) {
    const index_t lwork = 100;
    index_t info = 7;
    driver::geqrf(&m, &n, &element, &lda, &element, &element, &lwork, &info);
    EXPECT_EQ(info, -wrong);
    EXPECT_EQ(reports.take(), name + " " + std::to_string(wrong) + ";");
  }
}

}  // namespace
}  // namespace nuq::test
