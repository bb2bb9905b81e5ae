/*
 * Calls every stub in the table by its address with one oversized argument list, first without a
 * kernel and then with one that records what arrives. The look-up is replaced by a function that
 * notes the names asked for and hands out `answer`. Both are plain functions without captures, so
 * they share their data with the test through the globals. The calls without a kernel must come
 * first, since a stub keeps the kernel it has found.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "support/switches.hpp"
#include "threading/dispatch/all_stubs.hpp"

// The typed prototypes: drivers of one domain call kernels of others, so they must go together.
#include "blas/extended/stubs.hpp"
#include "fft/kernels/stubs.hpp"
#include "graph/kernels/stubs.hpp"
#include "lapack/kernels.hpp"
#include "poisson/kernels/stubs.hpp"
#include "small_domains/kernels/convolution.hpp"
#include "small_domains/kernels/transposition.hpp"
#include "sparse_blas/kernels/stubs.hpp"
#include "sparse_handle/kernels/stubs.hpp"

namespace nuq::test {
namespace {

// More arguments than any stub has. The first six and the scalars travel in registers, the others on the stack.
constexpr std::size_t integers = 28, scalars = 8;
struct arguments {
  std::array<std::int64_t, integers> whole;
  std::array<double, scalars> real;
  bool operator==(const arguments&) const = default;
};

arguments sent, received;
std::vector<std::string> asked;
void* answer;

template <class Integers, class Scalars>
struct with_all_arguments;
// The index packs only count: each i becomes a std::int64_t parameter and each x a double one,
// which spares writing out 36 parameters.
template <std::size_t... i, std::size_t... x>
struct with_all_arguments<std::index_sequence<i...>, std::index_sequence<x...>> {
  static std::int64_t kernel(decltype((void)i, std::int64_t{})... whole, decltype((void)x, double{})... real) {
    received = {{whole...}, {real...}};
    return 4711;
  }
  // Calls the stub under the kernel's own type, so both ends agree where each argument lies,
  // whatever prototype the stub has.
  static std::int64_t call(void* stub) { return reinterpret_cast<decltype(&kernel)>(stub)(sent.whole[i]..., sent.real[x]...); }
};
using all_arguments = with_all_arguments<std::make_index_sequence<integers>, std::make_index_sequence<scalars>>;

// Reports success even when `answer` is null, so a stub has to look at the pointer too.
int answer_look_up(const char* name, void** kernel) {
  asked.emplace_back(name);
  *kernel = answer;
  return 1;
}

TEST(EveryStub, AsksForItsKernelUntilThereIsOneThenPassesEverythingOn) {
  // Each value is different and too wide for 32 bits, so an argument that is cut short or swapped
  // shows.
  for (std::size_t i = 0; i < integers; ++i) sent.whole[i] = -1234567890123 * static_cast<std::int64_t>(i + 1);
  for (std::size_t i = 0; i < scalars; ++i) sent.real[i] = 0.5 + static_cast<double>(i);
  const with look_up(controls().load_kernel, &answer_look_up);

  for (const stub& s : all_stubs) {
    SCOPED_TRACE(s.name());
    void* address = dlsym(RTLD_DEFAULT, s.name().c_str());
    ASSERT_TRUE(address);

    answer = nullptr;
    for (const auto& [cpu_class, branch] : {std::pair{1, "mc3"}, {3, "mc3"}, {4, "avx"}, {5, "avx2"}, {7, "avx512"}}) {
      // Suffix stubs have no branch for class 1: a call there would end the process.
      if (cpu_class == 1 && s.kind == design::suffix) continue;
      const with_cpu_class processor(cpu_class);
      asked.clear();
      // Without a kernel a solver stub answers -1, the others 0.
      ASSERT_EQ(all_arguments::call(address), s.kind == design::solver ? -1 : 0);
      ASSERT_EQ(asked, std::vector(s.form == stub::twice ? 2 : 1, s.kernel(branch)));
    }

    answer = reinterpret_cast<void*>(&all_arguments::kernel);
    arguments expected = sent;
    // Only the low four bytes change, the upper half stays as sent. Index 6 is the first integer
    // that travels on the stack.
    if (s.form == stub::length1) reinterpret_cast<std::int32_t&>(expected.whole[6]) = 1;
    // The first call looks the kernel up, the later one must go straight to it. `asked` is emptied
    // before each, so the check after the loop sees the later call alone.
    for (const char* call : {"first", "later"}) {
      SCOPED_TRACE(call);
      asked.clear();
      // Otherwise the arguments left by the call before could pass for this one's.
      received = {};
      ASSERT_EQ(all_arguments::call(address), 4711);
      ASSERT_EQ(received, expected);
    }
    ASSERT_TRUE(asked.empty()) << "looked up again though it had been found";
  }
}

}  // namespace
}  // namespace nuq::test
