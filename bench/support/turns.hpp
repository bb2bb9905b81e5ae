#pragma once

#include <benchmark/benchmark.h>
#include <dlfcn.h>
#include <nuq/service.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <type_traits>
#include <vector>

extern "C" void kmp_set_blocktime(int milliseconds) __attribute__((weak));

// Compares our call with Debian's threaded OpenBLAS, or another open library, and with one call of our kernel. The reference
// brings an OpenMP runtime of its own, so it lives in a process of its own, and everybody measures in turns: the machine's
// changes of mood hit all. It is loaded when the benchmark runs: nobody needs it to build.
namespace nuq::bench {

using seconds = std::chrono::duration<double>;

// Seconds for one call, from a burst that is long against the clock and against waking the threads.
template <class Call>
double burst(const Call& call) {
  using clock = std::chrono::steady_clock;
  call();
  for (long calls = 1;; calls *= 4) {
    const auto start = clock::now();
    for (long i = 0; i < calls; ++i) call();
    const double taken = seconds(clock::now() - start).count();
    if (taken > 0.01) return taken / calls;
  }
}

// A call that overwrites its operands. Their restoration isn't measured.
template <class Restore, class Call>
struct in_place {
  Restore restore;
  Call call;
  void operator()() const { restore(), call(); }
};

template <class Restore, class Call>
double burst(const in_place<Restore, Call>& step) {
  using clock = std::chrono::steady_clock;
  step();
  long calls = 0;
  for (double taken = 0;;) {
    step.restore();
    const auto start = clock::now();
    step.call();
    taken += seconds(clock::now() - start).count();
    ++calls;
    if (taken > 0.01) return taken / calls;
  }
}

// Threads that have just worked spin for a while: not for long, or they disturb the next in turn.
inline void spin_briefly() {
  if (kmp_set_blocktime) kmp_set_blocktime(5);
}
// The next in turn starts when they sleep.
inline void settle() { std::this_thread::sleep_for(std::chrono::milliseconds(12)); }

// The reference's functions, OpenBLAS with 32-bit integers as a rule: library.get<void(...)>("daxpy_").
class reference_library {
 public:
  explicit reference_library(const char* file = "/usr/lib/x86_64-linux-gnu/openblas-openmp/libopenblas.so.0",
                             const char* package = "libopenblas0-openmp")
      : handle_(dlopen(file, RTLD_NOW | RTLD_LOCAL)) {
    if (!handle_) std::fprintf(stderr, "install %s: %s\n", package, dlerror()), std::_Exit(1);
  }
  template <class Function>
  Function* get(const char* name) const {
    return reinterpret_cast<Function*>(dlsym(handle_, name));
  }

 private:
  void* handle_;
};

// prepare(openblas), or prepare() which loads another library, returns the call to measure. The child has copies of all data
// that stand when it is made.
class reference_process {
 public:
  template <class Prepare>
  explicit reference_process(const Prepare& prepare) {
    if (pipe(to_child_) || pipe(from_child_) || (child_ = fork()) < 0) std::perror("reference process"), std::exit(1);
    if (child_ > 0) return;
    close(to_child_[1]);  // so that the parent's end ends the child
    spin_briefly();       // a forked runtime starts from its defaults again
    const auto call = [&] {
      if constexpr (std::is_invocable_v<Prepare, reference_library>)
        return prepare(reference_library());
      else
        return prepare();
    }();
    for (char turn; read(to_child_[0], &turn, 1) == 1;) {
      const double taken = burst(call);
      settle();
      if (write(from_child_[1], &taken, sizeof taken) != sizeof taken) break;
    }
    std::_Exit(0);
  }
  ~reference_process() {
    for (int end : {to_child_[0], to_child_[1], from_child_[0], from_child_[1]}) close(end);
    waitpid(child_, nullptr, 0);
  }
  reference_process(const reference_process&) = delete;
  reference_process& operator=(const reference_process&) = delete;

  double turn() {
    double taken = 0;
    if (write(to_child_[1], "", 1) != 1 || read(from_child_[0], &taken, sizeof taken) != sizeof taken) std::exit(1);
    return taken;
  }

 private:
  int to_child_[2], from_child_[2];
  pid_t child_;
};

// After a fork, each page is copied when this process writes to it again.
template <class Call>
void regain_pages(const Call& call) {
  using clock = std::chrono::steady_clock;
  for (const auto start = clock::now(); clock::now() - start < std::chrono::milliseconds(200);) call();
}

inline double median(std::vector<double> values) {
  std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
  return values[values.size() / 2];
}

// One row: microseconds of ours, of one kernel call and of the reference, and how many times ours is as fast.
template <class Ours, class Kernel, class Prepare>
void compare(benchmark::State& state, const Ours& ours, const Kernel& kernel, const Prepare& prepare) {
  spin_briefly();
  reference_process reference(prepare);
  regain_pages(ours);
  regain_pages(kernel);
  std::vector<double> taken[3];
  for (auto _ : state) {
    taken[0].push_back(burst(ours));
    state.SetIterationTime(taken[0].back());
    settle();
    taken[1].push_back(burst(kernel));
    taken[2].push_back(reference.turn());
  }
  const double own = median(taken[0]);
  state.counters["us"] = own * 1e6;
  state.counters["kernel_us"] = median(taken[1]) * 1e6;
  state.counters["reference_us"] = median(taken[2]) * 1e6;
  state.counters["times_kernel"] = median(taken[1]) / own;
  state.counters["times_reference"] = median(taken[2]) / own;
  state.counters["threads"] = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS);
}

// Seconds for each of two calls of this process.
template <class Ours, class Other>
std::array<double, 2> measure_both(benchmark::State& state, const Ours& ours, const Other& other) {
  std::vector<double> taken[2];
  for (auto _ : state) {
    taken[0].push_back(burst(ours));
    state.SetIterationTime(taken[0].back());
    settle();
    taken[1].push_back(burst(other));
  }
  return {median(taken[0]), median(taken[1])};
}

// One row for two calls that use no other threads: GFLOP/s of each, and how many times ours is as fast.
template <class Ours, class Other>
void compare_kernels(benchmark::State& state, double flops, const Ours& ours, const Other& other) {
  const auto [own, reference] = measure_both(state, ours, other);
  state.counters["gflops"] = flops * 1e-9 / own;
  state.counters["reference_gflops"] = flops * 1e-9 / reference;
  state.counters["times_reference"] = reference / own;
}

// One row for a threaded routine and its unthreaded twin: microseconds of each, and how many times ours is as fast.
template <class Ours, class Twin>
void compare_with_twin(benchmark::State& state, const Ours& ours, const Twin& twin) {
  spin_briefly();
  const auto [own, unthreaded] = measure_both(state, ours, twin);
  state.counters["us"] = own * 1e6;
  state.counters["twin_us"] = unthreaded * 1e6;
  state.counters["times_twin"] = unthreaded / own;
  state.counters["threads"] = nuq_serv_get_max_threads();
}

// One row: milliseconds of ours and of the reference, and how many times ours is as fast.
template <class Ours>
void take_turns(benchmark::State& state, const Ours& ours, reference_process& reference) {
  std::vector<double> own, theirs;
  for (auto _ : state) {
    own.push_back(burst(ours));
    state.SetIterationTime(own.back());
    settle();
    theirs.push_back(reference.turn());
  }
  state.counters["ms"] = median(own) * 1e3;
  state.counters["reference_ms"] = median(theirs) * 1e3;
  state.counters["times_reference"] = median(theirs) / median(own);
  state.counters["threads"] = nuq_serv_get_max_threads();
}

// Rounds of turns, not of calls.
inline void in_turns(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(9)->Unit(benchmark::kMicrosecond);
}

}  // namespace nuq::bench
