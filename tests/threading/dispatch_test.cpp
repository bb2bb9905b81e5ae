/*
 * Tests what single stubs do in special cases: a real kernel, first calls at the same moment,
 * look-ups that find nothing, change their answer or throw, and processors without a branch. Most
 * tests replace controls().load_kernel for a scope, which works only on stubs that haven't found a
 * kernel yet in this process. So each test needs stubs that no earlier one has resolved, or a
 * process of its own.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <array>
#include <barrier>
#include <cstdio>
#include <stdexcept>
#include <string_view>
#include <thread>
#include <vector>

#include "blas/kernels/stubs.hpp"
#include "support/switches.hpp"
#include "threading/dispatch/all_stubs.hpp"

// Takes its sizes as int, while the kernel behind it reads index_t. The four ints at the end are
// the lengths of the character arguments.
extern "C" void nuq_blas_xdtrmm_4vml(const char* side, const char* uplo, const char* transa, const char* diag, const int* m,
                                     const int* n, const double* alpha, const double* a, const int* lda, double* b,
                                     const int* ldb, int, int, int, int);

namespace nuq::test {
namespace {

// Stubs pass on whatever they get: a test may call them with arguments of its own.
template <class Function>
Function* stub_as(const std::string& name) {
  // The process must export the name, or dlsym gives null.
  return reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, name.c_str()));
}

// Every look-up finds this kernel, or none.
template <class Function>
struct with_kernel : with<decltype(nuq_test_controls::load_kernel)> {
  // The look-up must be a plain function pointer, so the kernel goes through a static member, one
  // for each Function type.
  explicit with_kernel(Function* kernel) : with(controls().load_kernel, &answer) { found = reinterpret_cast<void*>(kernel); }
  static int answer(const char*, void** kernel) {
    *kernel = found;
    return 1;
  }
  static inline void* found;
};

TEST(Dispatch, FirstCallReachesTheKernelLibrary) {
  const index_t one = 1;
  const double alpha = 3, beta = 2, a = 5, b = 7;
  double c = 11;
  nuq_blas_xdgemm("N", "N", &one, &one, &one, &alpha, &a, &one, &b, &one, &beta, &c, &one, 1, 1);
  EXPECT_EQ(c, 3 * 5 * 7 + 2 * 11);
}

// Races the look-up 200 times: at every stub the barrier holds the threads until all eight are
// there, so that their first calls coincide.
TEST(Dispatch, EightThreadsMakeTheFirstCallTogether) {
  using counting_kernel = void(int* calls);
  // The plus turns the lambda into a function pointer, from which the template argument is
  // deduced.
  const with_kernel kernel(+[](int* calls) { ++*calls; });
  std::vector<counting_kernel*> stubs;
  for (const stub& s : all_stubs) {
    if (std::string_view(s.prefix) == "nuq_graph_" && stubs.size() < 200) {
      stubs.push_back(stub_as<counting_kernel>(s.name()));
    }
  }
  constexpr int threads = 8;
  std::barrier together(threads);
  std::array<int, threads> calls{};
  std::vector<std::jthread> team;
  for (int& own : calls) {
    // Each thread counts in its own element, so the kernel's increment needs no lock.
    team.emplace_back([&] {
      for (counting_kernel* stub : stubs) {
        together.arrive_and_wait();
        stub(&own);
      }
    });
  }
  // Joins the threads, which must be done before their counts are read.
  team.clear();
  for (const int own : calls) EXPECT_EQ(own, 200);
}

TEST(Dispatch, FloatingResultIsZeroWithoutAKernel) {
  const with_kernel<void> none(nullptr);
  const auto norm = stub_as<double(double left_in_the_result_register)>("nuq_lapack_ps_xdlansy");
  // The first floating argument and a floating result share a register on x86-64. A stub that
  // merely returned would answer 7.5.
  EXPECT_EQ(norm(7.5), 0);
}

// The look-ups of these stubs end with different answers when the kernel library changes in between.
TEST(Dispatch, SecondLookUpCounts) {
  static int look_ups;
  const auto product = stub_as<int()>("nuq_blas_nuq_dgemm_jit");
  // The first look-up finds a kernel that answers 1, the second finds none. The 0 shows that the
  // second one decides.
  const with found_once(
      controls().load_kernel, +[](const char*, void** kernel) {
        *kernel = look_ups++ == 0 ? reinterpret_cast<void*>(+[] { return 1; }) : nullptr;
        return 1;
      });
  EXPECT_EQ(product(), 0);
  EXPECT_EQ(look_ups, 2);
  // The stub has kept neither answer, so it looks again and finds this kernel.
  const with_kernel found(+[] { return 2; });
  EXPECT_EQ(product(), 2);
}

TEST(Dispatch, TriangularMultiplyWidensItsSizes) {
  static std::array<index_t, 4> sizes;
  const with_kernel<family::trmm_f<double>> kernel(
      [](const char*, const char*, const char*, const char*, const index_t* m, const index_t* n, const double*, const double*,
         const index_t* lda, double*, const index_t* ldb, int, int, int, int) { sizes = {*m, *n, *lda, *ldb}; });
  // A stub that read eight bytes for a size would take in the -1 next to it: 3 would become
  // -4294967293.
  const int with_neighbours[] = {3, -1, 4, -1, 5, -1, 6, -1};
  const double one = 1;
  double a = 1, b = 1;
  nuq_blas_xdtrmm_4vml("L", "U", "N", "N", &with_neighbours[0], &with_neighbours[2], &one, &a, &with_neighbours[4], &b,
                       &with_neighbours[6], 1, 1, 1, 1);
  EXPECT_EQ(sizes, (std::array<index_t, 4>{3, 4, 5, 6}));
}

// Debuggers, profilers and exceptions see the caller behind a first call.
TEST(Dispatch, FirstCallCanBeUnwound) {
  // The exception passes through the stub's own frame, which needs unwind information for that.
  // The stub must be unresolved, or nothing would throw.
  const with broken(controls().load_kernel, +[](const char*, void**) -> int { throw std::runtime_error("no library"); });
  double x = 1;
  EXPECT_THROW(nuq_blas_drotg(&x, &x, &x, &x), std::runtime_error);
}

TEST(DispatchDeathTest, ProcessorsWithoutKernelsEndTheProcess) {
  // In this style the child starts the program anew and runs only this test, so stubs that earlier
  // tests resolved are unresolved there.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Runs in the child alone, so its switches needn't be set back.
  const auto first_call_on = [](int cpu_class, const char* stub) {
    controls().on_message = [](int id, std::int64_t number, const char*) {
      std::fprintf(stderr, "message %d of class %d", id, static_cast<int>(number));
    };
    controls().cpu_class = cpu_class;
    stub_as<void()>(stub)();
  };
  for (const int cpu_class : {2, 6, 8, -1}) {
    // The anchors demand that the message is all the child writes to stderr.
    const std::string message = "^message 1213 of class " + std::to_string(cpu_class) + "$";
    EXPECT_EXIT(first_call_on(cpu_class, "nuq_blas_xdgemmt"), testing::ExitedWithCode(1), message);
    EXPECT_EXIT(first_call_on(cpu_class, "nuq_graph_sort1_def_i64_i64_i64"), testing::ExitedWithCode(2), message);
  }
  // Class 1 has a branch for infix stubs, "mc3", but none for suffix stubs, so only the graph stub
  // is tried here.
  EXPECT_EXIT(first_call_on(1, "nuq_graph_sort1_def_i64_i64_i64"), testing::ExitedWithCode(2), "^message 1213 of class 1$");
}

}  // namespace
}  // namespace nuq::test
