/*
 * Checks threaded helpers against plain sequential code: loops, transposition and sums of
 * matrices, and numerical derivatives. For matrices the expected result is built with simple loops
 * before the call, and whole arrays are compared, gaps included, so that a stray write shows as
 * well as a wrong value. Loop bodies get their state through an untyped context pointer and count
 * in atomics, because several threads may run them at once. Most calls are repeated inside
 * in_every_team, with fresh results for each run.
 */
#include <nuq/jacobian.h>
#include <nuq/service.h>
#include <nuq/transposition.h>

#include <array>
#include <atomic>
#include <cmath>
#include <mutex>

#include "support/matrix.hpp"
#include "support/numbers.hpp"
#include "support/teams.hpp"

using nuq::index_t;
using loop_body = void(index_t, index_t, index_t, void*);
using square_kernel = void(std::uint64_t, void*, index_t, int, index_t);

extern "C" {
// The layers export the same loop functions under different prefixes, so one list declares them
// for both.
#define LOOPS(layer)                                                                                                          \
  void nuq_##layer##_serv_threader_for(index_t, index_t, void*, loop_body*);                                                  \
  void nuq_##layer##_serv_threader_for_ordered(index_t, index_t, void*, loop_body*);                                          \
  void nuq_##layer##_serv_threader_sections(index_t, void*, loop_body*);                                                      \
  void nuq_##layer##_serv_threader_ordered(index_t, index_t, index_t, index_t, void (*)(index_t, index_t, index_t, index_t)); \
  index_t nuq_##layer##_serv_threader_get_num_threads_limit();
LOOPS(vsl)
LOOPS(df)
int nuq_trans_nuq_simatcopy_square_t_par(std::uint64_t, void*, index_t, square_kernel*);
void nuq_conv_do_parallel(void (*)(int, int, void*), void*);
}

namespace nuq::test {
namespace {

// The context that loop bodies share. Several threads may hit count at once, so it is atomic.
// order is a plain vector, filled only from ordered steps, which must come one at a time. threads
// is written by thread 0 alone.
struct calls {
  std::array<std::atomic<int>, 100> count{};
  std::vector<index_t> order;
  index_t threads = 0;
};

TEST(Loops, CallEachIndexOnceAndOrderedStepsInTurn) {
  in_every_team([] {
    for (const index_t n : {0, 1, 7, 100}) {
      calls seen;
      const auto body = [](index_t i, index_t, index_t, void* context) { ++static_cast<calls*>(context)->count[i]; };
      nuq_vsl_serv_threader_for(n, 0, &seen, body);
      // Both layers add to the same counters, so an index below n must end at 2 and the others at
      // 0.
      nuq_df_serv_threader_for(n, 3, &seen, body);
      for (index_t i = 0; i < 100; ++i) EXPECT_EQ(seen.count[i], i < n ? 2 : 0);

      const auto ordered = [](index_t i, index_t thread, index_t threads, void* context) {
        // Indices such as 3 and 8 never reach their ordered step, so the loop must not wait for
        // it: for n = 7 the order is 0, 1, 2, 4, 5, 6.
        if (i % 5 == 3) return;  // not every body has an ordered step
        // An ordered step takes four integers and no pointer, so the context travels as an index_t
        // and is cast back inside.
        nuq_vsl_serv_threader_ordered(
            i, thread, threads, reinterpret_cast<index_t>(context),
            [](index_t i, index_t, index_t, index_t c) { reinterpret_cast<calls*>(c)->order.push_back(i); });
      };
      nuq_vsl_serv_threader_for_ordered(n, 0, &seen, ordered);
      std::vector<index_t> expected;
      for (index_t i = 0; i < n; ++i) {
        if (i % 5 != 3) expected.push_back(i);
      }
      EXPECT_EQ(seen.order, expected);
    }
    calls seen;
    nuq_df_serv_threader_sections(0, &seen, [](index_t i, index_t thread, index_t threads, void* context) {
      // Section i belongs on thread i, which puts a single hit on count[2 * i]. If two threads
      // swapped sections, both hits would land on count[1] and count[0] would stay 0. The 100
      // counters are enough for 50 threads.
      ++static_cast<calls*>(context)->count[i + thread];
      if (thread == 0) static_cast<calls*>(context)->threads = threads;
    });
    for (index_t i = 0; i < seen.threads; ++i) EXPECT_EQ(seen.count[2 * i], 1);
    EXPECT_LE(seen.threads, nuq_df_serv_threader_get_num_threads_limit());
  });
}

TEST(Convolution, RunsOnEveryThreadOnce) {
  in_every_team([] {
    std::atomic<int> calls{0}, threads{0};
    // One untyped argument has to carry two counters, hence the array of pointers. The threads
    // store the same team size, so it doesn't matter which writes last.
    std::atomic<int>* both[] = {&calls, &threads};
    nuq_conv_do_parallel(
        [](int, int size, void* argument) {
          auto** const counts = static_cast<std::atomic<int>**>(argument);
          ++*counts[0];
          *counts[1] = size;
        },
        both);
    EXPECT_EQ(calls, threads);
  });
}

template <class T>
auto copy_of() {
  // The four functions needn't share a type, and a discarded branch of if constexpr takes no part
  // in deducing the return type. A plain if would.
  if constexpr (std::is_same_v<T, float>)
    return nuq_trans_nuq_somatcopy2_par;
  else if constexpr (std::is_same_v<T, double>)
    return nuq_trans_nuq_domatcopy2_par;
  else if constexpr (std::is_same_v<T, cfloat>)
    return nuq_trans_nuq_comatcopy2_par;
  else
    return nuq_trans_nuq_zomatcopy2_par;
}

template <class T>
void expect_copies() {
  const T alpha = make_value<T>(2, 1);
  for (const auto& [rows, columns] : {std::pair<index_t, index_t>{4, 8}, {6, 9}, {1, 1}, {3, 100}, {0, 4}, {64, 64}}) {
    for (const char order : {'R', 'c'}) {
      for (const char trans : {'n', 'T', 'C', 'r'}) {
        SCOPED_TRACE(testing::Message() << order << trans << ' ' << rows << " by " << columns);
        const bool by_rows = order == 'R', transposed = trans == 'T' || trans == 'C', conjugated = trans == 'C' || trans == 'r';
        const index_t lines = by_rows ? rows : columns, length = by_rows ? columns : rows, inca = 2, incb = 3;
        const index_t lda = inca * length + 1, ldb = incb * (transposed ? lines : length) + 2;
        const auto a = whole_numbers<T>(lda * (lines + 1), 3);
        // 77 marks places that no element may reach, and b starts with the same filler. The extra
        // place keeps the vector from being empty when there are 0 rows.
        std::vector<T> expected(ldb * (transposed ? length : lines) + 1, T(77));
        for (index_t l = 0; l < lines; ++l) {
          for (index_t e = 0; e < length; ++e) {
            const T value = a[l * lda + e * inca];
            expected[transposed ? e * ldb + l * incb : l * ldb + e * incb] = alpha * (conjugated ? conjugate(value) : value);
          }
        }
        in_every_team([&] {
          std::vector<T> b(expected.size(), T(77));
          copy_of<T>()(order, trans, rows, columns, alpha, a.data(), lda, inca, b.data(), ldb, incb);
          EXPECT_EQ(b, expected);
        });
      }
    }
  }
}
TEST(Transposition, OutOfPlaceEqualsPlainLoops) {
  expect_copies<float>();
  expect_copies<double>();
  expect_copies<cfloat>();
  expect_copies<cdouble>();
}

template <class T>
T operated(char trans, const std::vector<T>& a, index_t ld, index_t i, index_t j) {
  // Transposed, element (i, j) is read from row j of column i. 'R' conjugates without transposing.
  const T value = trans == 'T' || trans == 'C' ? a[j + i * ld] : a[i + j * ld];
  return trans == 'C' || trans == 'R' ? conjugate(value) : value;
}

// Squares that fill registers and what is left of them, gaps between columns, which may be whole pages apart, results that
// replace an argument.
template <class T, class Add, class InPlace>
void expect_sums_and_exchanges(const Add& add, const InPlace& in_place) {
  const T alpha = make_value<T>(2, 1), beta = make_value<T>(-3, 2);
  for (const auto& [rows, columns, ld] :
       {std::array<index_t, 3>{1, 1, 43}, {4, 4, 43}, {16, 16, 43}, {37, 37, 43}, {19, 40, 43}, {70, 70, 1024}}) {
    for (const char trans : {'N', 'T', 'C', 'R'}) {
      SCOPED_TRACE(testing::Message() << trans << ' ' << rows << " by " << columns);
      const bool transposed = trans == 'T' || trans == 'C';
      // The larger side counts as columns, because a transposed argument for a 19 by 40 result is
      // itself 40 by 19.
      const index_t size = ld * std::max(rows, columns);
      const auto a = whole_numbers<T>(size, 3), b = whole_numbers<T>(size, 5);
      // The expected vectors start as copies of what the results hold beforehand, so elements
      // outside the rectangle must come back unchanged.
      std::vector<T> sum = a, apart = b, expected = a, exchanged = a, expected_apart = b, expected_exchanged = a;
      for (index_t j = 0; j < columns; ++j) {
        for (index_t i = 0; i < rows; ++i) {
          expected[i + j * ld] = alpha * a[i + j * ld] + beta * operated(trans, b, ld, i, j);
          expected_apart[i + j * ld] = alpha * operated(trans, a, ld, i, j) + beta * operated(trans, b, ld, i, j);
        }
      }
      // The trailing 1s are one for each letter argument, in the manner of Fortran's string
      // lengths.
      add('C', 'N', trans, rows, columns, alpha, a.data(), ld, beta, b.data(), ld, sum.data(), ld, 1, 1, 1);
      EXPECT_EQ(sum, expected);
      // The result may replace the first argument because that one isn't transposed: an element is
      // read at the place where it is written.
      sum = a;
      add('C', 'N', trans, rows, columns, alpha, sum.data(), ld, beta, b.data(), ld, sum.data(), ld, 1, 1, 1);
      EXPECT_EQ(sum, expected);
      add('C', trans, trans, rows, columns, alpha, a.data(), ld, beta, b.data(), ld, apart.data(), ld, 1, 1, 1);
      EXPECT_EQ(apart, expected_apart);

      // In place, 19 by 40 turns into 40 rows and 19 columns. What the old rectangle had beyond
      // these columns isn't cleared: (5, 30) keeps its old value.
      for (index_t j = 0; j < (transposed ? rows : columns); ++j) {
        for (index_t i = 0; i < (transposed ? columns : rows); ++i)
          expected_exchanged[i + j * ld] = alpha * operated(trans, a, ld, i, j);
      }
      in_place('C', trans, rows, columns, alpha, exchanged.data(), ld, ld, 1, 1);
      EXPECT_EQ(exchanged, expected_exchanged);
    }
  }
}
TEST(Transposition, SumsAndInPlaceEqualPlainLoops) {
  expect_sums_and_exchanges<float>(nuq_trans_nuq_somatadd, nuq_trans_nuq_simatcopy);
  expect_sums_and_exchanges<double>(nuq_trans_nuq_domatadd, nuq_trans_nuq_dimatcopy);
  expect_sums_and_exchanges<cfloat>(nuq_trans_nuq_comatadd, nuq_trans_nuq_cimatcopy);
  expect_sums_and_exchanges<cdouble>(nuq_trans_nuq_zomatadd, nuq_trans_nuq_zimatcopy);
}

TEST(Transposition, InPlaceRunsOnlyWhereBlocksGoEvenly) {
  alignas(64) static float a[64 * 64];
  // Static, because the kernel has to become a plain function pointer and so can't capture.
  static std::atomic<int> calls;
  const auto kernel = [](std::uint64_t, void*, index_t, int, index_t) { ++calls; };
  const auto run = [&](std::uint64_t n, float* at, index_t lda, int threads) {
    calls = 0;
    const with_threads count(threads);
    // A result of 1 comes with one kernel call for each thread, a result of 0 with none.
    const int done = nuq_trans_nuq_simatcopy_square_t_par(n, at, lda, kernel);
    EXPECT_EQ(calls, done ? threads : 0);
    return done;
  };
  // 16 floats fill 64 bytes: a side of 32 has two such blocks for two threads, 48 has three, and
  // 40 has two and a half. a + 8 starts 32 bytes off the alignment.
  EXPECT_EQ(run(32, a, 32, 2), 1);
  EXPECT_EQ(run(48, a, 48, 2), 0);
  EXPECT_EQ(run(40, a, 48, 2), 0);
  EXPECT_EQ(run(32, a + 8, 32, 2), 0);
  EXPECT_EQ(run(32, a, 32, 1), 0);
}

TEST(Jacobian, HasTheDerivativesAndRefusesBadArguments) {
  const index_t n = 5, m = 3;
  const double x[] = {0, -2, 1e-9, 3, 0.5}, eps = 1e-5;
  // Calls may overlap on several threads, so the function writes to nothing but its own f.
  const auto function = [](index_t*, index_t* n, double* x, double* f) {
    f[0] = f[1] = f[2] = 0;
    for (index_t j = 0; j < *n; ++j) f[0] += (j + 1) * x[j], f[1] += x[j] * x[j], f[2] += std::sin(x[j]);
  };
  in_every_team([&] {
    double jac[15];
    EXPECT_EQ(nuq_trs_djacobi(function, &n, &m, jac, x, &eps), 1501);
    for (index_t j = 0; j < n; ++j) {
      // jac is stored by columns, so x[1] = -2 has 2, -4 and cos(-2) in jac[3] to jac[5]. A
      // one-sided difference of x * x with a step of 1e-5 would be off by 1e-5, so the tolerance
      // asks for a two-sided one.
      EXPECT_NEAR(jac[3 * j], j + 1, 1e-8);
      EXPECT_NEAR(jac[3 * j + 1], 2 * x[j], 1e-8);
      EXPECT_NEAR(jac[3 * j + 2], std::cos(x[j]), 1e-8);
    }
  });
  double jac[15];
  const double zero = 0, nan = std::nan("");
  const index_t none = 0;
  EXPECT_EQ(nuq_trs_djacobi(function, &none, &m, jac, x, &eps), 1502);
  EXPECT_EQ(nuq_trs_djacobi(function, &n, &m, jac, x, &zero), 1502);
  // NaN compares false with everything, so a check written as eps <= 0 would let it through.
  EXPECT_EQ(nuq_trs_djacobi(function, &n, &m, jac, x, &nan), 1502);
  EXPECT_EQ(nuq_trs_djacobi(nullptr, &n, &m, jac, x, &eps), 1502);
  const float y[] = {1, 2, 3, 4, 5}, single_eps = 0.01f;
  float single[15];
  const auto with_context = [](index_t* m, index_t*, float* x, float* f, void* factor) {
    for (index_t i = 0; i < *m; ++i) f[i] = *static_cast<float*>(factor) * x[i];
  };
  float factor = 3;
  // A null context must be refused before the function reads its factor through it.
  EXPECT_EQ(nuq_trs_sjacobix(with_context, &n, &m, single, y, &single_eps, nullptr), 1502);
  EXPECT_EQ(nuq_trs_sjacobix(with_context, &n, &m, single, y, &single_eps, &factor), 1501);
  EXPECT_NEAR(single[0], 3, 1e-4);
  // Result 1 doesn't depend on x[0], so equal values are subtracted and exactly 0 is left.
  EXPECT_EQ(single[1], 0);
  // 2^62 doubles take 2^65 bytes, more than 64 bits can count. The call must notice before it
  // writes, since jac has only 15 places.
  const index_t absurd = index_t{1} << 62;
  const with_threads two(2);  // whose numbers together would wrap around to few
  EXPECT_EQ(nuq_trs_djacobi(function, &n, &absurd, jac, x, &eps), 1503);
  // With good arguments, a failed allocation gives 1503 too and not the 1502 of bad ones.
  controls().fail_allocation = 1;
  EXPECT_EQ(nuq_trs_djacobi(function, &n, &m, jac, x, &eps), 1503);
}

}  // namespace
}  // namespace nuq::test
