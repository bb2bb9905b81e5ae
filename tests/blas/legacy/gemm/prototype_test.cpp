/*
 * Checks which strategy the older gemm picks for a processor kind, thread count and shape, without
 * forming any product. The function choice fills in a kernel description and a prototype, lets
 * get_prototype decide, and writes the outcome as one line of text, which the test compares with a
 * table.
 */
#include <gtest/gtest.h>

#include "blas/legacy/gemm/prototype.hpp"

namespace nuq::test {
namespace {

// Strategy, pack code, threads at work, grid and block rows.
template <class T>
std::string choice(int api, cpu_kind kind, index_t threads, index_t m, index_t n, index_t k) {
  gemm_kernel_desc<T> desc{};
  // Comes first because get_prototype is handed the description.
  legacy_gemm<T>::get_optimal_kernel(&desc);
  gemm_prototype<T> proto{};
  // These four members are the input of the decision. The others start as zero, so a 0 in the text
  // can also mean that get_prototype left the member alone.
  proto.nthreads = threads;
  proto.api = api;
  proto.cpu_kind = kind;
  proto.cache_size = 1 << 20;
  legacy_gemm<T>::get_prototype(&m, &n, &k, &desc, &proto);
// Expands to one comparison per strategy in the list and writes the name of the matching member as
// text. It uses the variable text, which must therefore be declared before the list is expanded.
#define NUQ_STRATEGY_TEXT(name, member, ...) \
  if (proto.strategy == legacy_gemm<T>::member) text = #member;
  // Stays if no member of legacy_gemm matches, as with the strategy that is a function of its own
  // for double.
  std::string text = "A of rows";
  NUQ_LEGACY_STRATEGIES(NUQ_STRATEGY_TEXT, )
  for (const index_t number : {index_t{proto.pack_code}, proto.nthreads, proto.grid_rows, proto.grid_cols, proto.mb}) {
    text += " " + std::to_string(number);
  }
  return text;
}

TEST(LegacyPrototype, FollowsProcessorAndShape) {
  const auto s = choice<float>;
  const auto d = choice<double>;
  const auto c = choice<cfloat>;
  const auto z = choice<cdouble>;
  // In "with_b_of_columns 32 4 2 2 0" the pack code is 32, four threads work on a grid of 2 by 2,
  // and mb is 0. That row offers five threads, so one stays idle. Neighbouring rows often differ
  // in one input to show where the choice turns: with kind_avx2, going from 8 threads to 7 or from
  // 2000 rows to 4000 replaces the balanced grid by rows.
  const struct {
    std::string (*choose)(int, cpu_kind, index_t, index_t, index_t, index_t);
    int api;
    cpu_kind kind;
    index_t threads, m, n, k;
    const char* expected;
  } rows[] = {
      {d, 1, kind_avx2, 8, 2000, 1000, 500, "on_balanced_grid 128 8 4 2 0"},
      {d, 1, kind_avx2, 8, 4000, 1000, 500, "by_rows 0 8 0 0 0"},
      {d, 1, kind_avx2, 7, 2000, 1000, 500, "by_rows 0 7 0 0 0"},
      {s, 1, kind_avx2, 4, 101, 100, 51, "on_balanced_grid 128 4 2 2 0"},
      {d, 1, kind_other, 4, 100, 200, 300, "by_columns 0 4 0 0 0"},

      {d, 1, kind_plain_2, 9, 10000, 4000, 256, "with_shared_b 32 8 0 0 512"},
      {d, 1, kind_plain_2, 4, 900, 200, 10, "on_grid 4 4 4 1 0"},
      {s, 1, kind_plain_2, 5, 900, 200, 10, "on_grid 4 4 2 2 0"},
      {c, 1, kind_plain_2, 5, 900, 200, 10, "with_b_of_columns 32 4 2 2 0"},

      {d, 1, kind_large_cache_2, 7, 2000, 2000, 500, "by_columns 0 7 0 0 0"},
      {d, 1, kind_large_cache_2, 8, 8000, 2000, 512, "with_own_copies 64 8 0 0 704"},
      {d, 1, kind_small_cache_2, 8, 1000, 1000, 150, "with_own_copies 64 8 0 0 448"},
      {d, 1, kind_small_cache_2, 24, 3000, 3000, 1000, "on_grid_in_blocks 0 24 2 12 200"},
      {d, 1, kind_small_cache_2, 24, 400, 3000, 1000, "on_grid 4 24 2 12 0"},
      {s, 1, kind_small_cache_2, 24, 7000, 3000, 512, "with_own_copies 64 24 0 0 1024"},
      {s, 1, kind_small_cache_2, 24, 900, 900, 600, "on_grid_in_blocks 0 24 2 12 200"},
      {c, 1, kind_large_cache_2, 4, 700, 700, 700, "with_b_of_columns 32 4 2 2 0"},
      {z, 1, kind_large_cache_2, 4, 400, 400, 200, "with_own_copies 64 4 0 0 512"},

      {d, 1, kind_mc3, 40, 5000, 5000, 1000, "A of rows 16 40 5 8 384"},
      {d, 1, kind_avx, 8, 5000, 5000, 1000, "A of rows 8 8 2 4 5000"},
      {d, 1, kind_avx, 7, 5000, 500, 1000, "by_rows 0 7 0 0 0"},
      {d, 1, kind_avx, 4, 300, 500, 1000, "on_grid 128 4 2 2 0"},
      {s, 1, kind_avx, 16, 300, 500, 1000, "on_grid 2 16 4 4 0"},
      {s, 1, kind_mc3, 7, 2000, 2000, 2000, "by_columns 0 7 0 0 0"},
      {z, 1, kind_mc3, 5, 300, 500, 100, "with_b_of_columns 32 4 2 2 0"},
      {z, 1, kind_avx, 5, 300, 700, 100, "by_columns 0 4 0 0 0"},

      {d, 0, kind_barcelona, 8, 1000, 1000, 100, "on_grid 4 8 4 2 1024"},
      {z, 0, kind_bulldozer, 6, 3000, 1000, 100, "on_grid 4 6 6 1 1024"},
      {c, 0, kind_bulldozer, 8, 1000, 1000, 100, "by_columns 0 8 0 0 0"},
  };
  for (const auto& r : rows) {
    // The left side is a std::string, so the characters are compared and not the addresses.
    EXPECT_EQ(r.choose(r.api, r.kind, r.threads, r.m, r.n, r.k), r.expected)
        << "kind " << r.kind << ", " << r.threads << " threads, " << r.m << 'x' << r.n << 'x' << r.k;
  }
}

}  // namespace
}  // namespace nuq::test
