// A program that isn't linked with the library but loads it, as interpreters do.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <stdexcept>
#include <thread>
#include <vector>

namespace {

class loaded_library {
 public:
  explicit loaded_library(const char* path) : handle_(dlopen(path, RTLD_NOW | RTLD_LOCAL)) {
    if (!handle_) throw std::runtime_error(dlerror());
  }
  ~loaded_library() { dlclose(handle_); }
  loaded_library(const loaded_library&) = delete;
  loaded_library& operator=(const loaded_library&) = delete;

  template <class Function>
  Function* function(const char* name) const {
    return reinterpret_cast<Function*>(dlsym(handle_, name));
  }

 private:
  void* handle_;
};

bool is_loaded(const char* path) {
  void* handle = dlopen(path, RTLD_NOW | RTLD_NOLOAD);
  if (handle) dlclose(handle);
  return handle;
}

// Threads that used the library live on while it is unloaded and loaded again, and end without it.
TEST(Loading, ThreadsOutliveTheLibrary) {
  constexpr int rounds = 3, threads = 4;
  std::atomic<int> round{0}, done{0};
  int (*set_threads)(int) = nullptr;
  std::atomic<bool> clean{true};
  std::vector<std::thread> users;
  for (int i = 0; i < threads; ++i) {
    users.emplace_back([&] {
      for (int mine = 1; mine <= rounds; ++mine) {
        while (round < mine) std::this_thread::yield();
        if (set_threads(5) != 0) clean = false;  // nothing is left from the round before
        ++done;
      }
    });
  }
  for (int r = 1; r <= rounds; ++r) {
    {
      const loaded_library library(NUQ_THREAD_LIBRARY);
      set_threads = library.function<int(int)>("nuq_serv_set_num_threads_local");
      round = r;
      while (done < r * threads) std::this_thread::yield();
    }
    EXPECT_FALSE(is_loaded(NUQ_THREAD_LIBRARY));
  }
  for (std::thread& user : users) user.join();
  EXPECT_TRUE(clean);
}

// The kernels need the library, and the teams of a call wait for the next one.
TEST(Loading, ProductsAfterTheLibraryWasClosedAndOpenedAgain) {
  using gemm =
      void(const char*, const char*, const std::int64_t*, const std::int64_t*, const std::int64_t*, const double*,
           const double*, const std::int64_t*, const double*, const std::int64_t*, const double*, double*, const std::int64_t*);
  constexpr std::int64_t order = 300;
  constexpr double one = 1, zero = 0;
  const std::vector<double> ones(order * order, 1);
  for (int round = 0; round < 3; ++round) {
    std::vector<double> c(order * order);
    const loaded_library library(NUQ_THREAD_LIBRARY);
    std::thread([&] {
      library.function<gemm>("nuq_blas_dgemm")("N", "N", &order, &order, &order, &one, ones.data(), &order, ones.data(), &order,
                                               &zero, c.data(), &order);
    }).join();
    EXPECT_EQ(c, std::vector<double>(order * order, order));
  }
}

#ifdef NUQ_GCC_CALLER
TEST(Loading, FindsTheRuntimeOfACallerThatComesLater) {
  const loaded_library library(NUQ_THREAD_LIBRARY);
  const auto max_threads = library.function<int()>("nuq_serv_get_max_threads");
  library.function<void(int)>("nuq_serv_set_dynamic")(1);
  max_threads();
  const loaded_library caller(NUQ_GCC_CALLER);
  std::this_thread::sleep_for(std::chrono::milliseconds(30));  // looked for once a clock tick
  EXPECT_EQ(caller.function<int(int (*)())>("threads_inside_a_region")(max_threads), 1);
}
#endif

}  // namespace
