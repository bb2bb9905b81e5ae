// A forked child keeps one thread of its parent and none of the others, whatever they were doing.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <link.h>
#include <nuq/blas.h>
#include <nuq/service.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <thread>

#include "support/new_process.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

int products_of_a_team() {
  const std::int64_t one = 1;
  const double factor = 1, two = 2, three = 3;
  std::atomic<int> sum{0};
  run_parts(4, 100, [&](long) {
    double product = 0;
    nuq_blas_dgemm("N", "N", &one, &one, &one, &factor, &two, &one, &three, &one, &factor, &product, &one);
    sum += static_cast<int>(product);
  });
  return sum;
}

TEST(Fork, ChildOfAThreadedParentHasTeamsOfItsOwn) {
  const int answer = test::in_new_process([] {
    products_of_a_team();
    return test::in_new_process(products_of_a_team);
  });
  EXPECT_EQ(answer, 600);
}

// The first call reads the settings, starts the OpenMP runtime and loads the kernels. Under the thread sanitizer the runtime
// also starts a tool that tells it of barriers. That one can't do with a fork before it is ready, and isn't ours.
TEST(Fork, MayHappenAtAnyMomentOfAnotherThreadsFirstCall) {
  for (int microseconds = 0; microseconds < 8000; microseconds += 400) {
    SCOPED_TRACE(testing::Message() << microseconds << " µs after its start");
    const int answer = test::in_new_process([=] {
      setenv("OMP_TOOL", "disabled", 1);
      std::thread first([] {
        nuq_serv_get_max_threads();
        products_of_a_team();
      });
      usleep(microseconds);
      const int in_child = test::in_new_process(products_of_a_team);
      first.join();
      return in_child;
    });
    EXPECT_EQ(answer, 600);
  }
}

}  // namespace
}  // namespace nuq

#ifdef NUQ_LOADER_CAN_BE_REPLACED
namespace {

using visit_library = int (*)(dl_phdr_info*, std::size_t, void*);
std::atomic<bool> next_is_slow{false}, in_loader{false};
visit_library visit;

int visit_slowly(dl_phdr_info* library, std::size_t size, void* data) {
  in_loader = true;
  usleep(20'000);
  return visit(library, size, data);
}

}  // namespace

// Found before the loader's own, whose lock it holds longer when a test wants it.
extern "C" NUQ_VISIBLE int dl_iterate_phdr(visit_library caller, void* data) {
  static const auto original = reinterpret_cast<int (*)(visit_library, void*)>(dlsym(RTLD_NEXT, "dl_iterate_phdr"));
  if (!next_is_slow.exchange(false)) return original(caller, data);
  visit = caller;
  return original(visit_slowly, data);
}

namespace nuq {
namespace {

// The thread-count queries ask the loader again and again whether another OpenMP runtime has come.
TEST(Fork, ChildFindsTheLoaderFree) {
  const int answer = test::in_new_process([] {
    nuq_serv_set_num_threads(1);
    nuq_serv_get_max_threads();
    std::atomic<bool> stop{false};
    next_is_slow = true;
    std::thread other([&] {
      while (!stop) nuq_serv_get_max_threads();
    });
    while (!in_loader) std::this_thread::yield();
    const int in_child = test::in_new_process(nuq_serv_get_max_threads);
    stop = true;
    other.join();
    return in_child;
  });
  EXPECT_EQ(answer, 1);
}

}  // namespace
}  // namespace nuq
#endif
