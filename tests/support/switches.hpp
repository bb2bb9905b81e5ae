#pragma once

#include <nuq/service.h>

#include <climits>

#include "platform/core/test_controls.h"
#include "threading/local_threads.hpp"
#include "threading/other_programs.hpp"

// Test switches that go back to normal at the end of their scope.
namespace nuq::test {

template <class T>
class with {
 public:
  with(T& place, T value) : place_(place), before_(place) { place = value; }
  ~with() { place_ = before_; }
  with(const with&) = delete;
  with& operator=(const with&) = delete;

 private:
  T& place_;
  T before_;
};

inline nuq_test_controls& controls() { return *nuq_core_test_controls(); }

struct with_cpu_class : with<int> {
  explicit with_cpu_class(int cpu_class) : with(controls().cpu_class, cpu_class) {}
};
// Regions are granted fewer threads than they ask for.
struct with_granted : with<int> {
  explicit with_granted(int threads) : with(nuq_core_region_cap, threads) {}
};
// Other tests may hold the cores, which teams leave out: here the system tells nothing of them.
class with_idle_cores {
 public:
  with_idle_cores() { nuq_core_other_programs.begin_anew(); }
  ~with_idle_cores() { nuq_core_other_programs.begin_anew(); }

 private:
  const with<const char*> no_system_{controls().system_root, "/none"};
};
struct with_kernel_interface : with<int> {
  explicit with_kernel_interface(int version) : with(controls().kernel_interface, version) {}
};

// Whether routines may take fewer threads than they were given.
class with_dynamic {
 public:
  explicit with_dynamic(bool on) : before_(nuq_serv_get_dynamic()) { nuq_serv_set_dynamic(on); }
  ~with_dynamic() { nuq_serv_set_dynamic(before_); }
  with_dynamic(const with_dynamic&) = delete;
  with_dynamic& operator=(const with_dynamic&) = delete;

 private:
  int before_;
};

// The calling thread's own thread count, which wins over every other setting and over the number of cores.
using with_threads = local_threads;

// Runs `call` with the first event failing that `countdown` counts, then the second, and so on until none fails any more.
template <class Call>
void with_each_failing(std::int64_t& countdown, Call&& call, int step = 1) {
  for (int n = 1; n < 1000 * step; n += step) {
    countdown = n;
    call();
    const bool failed_one = countdown <= 0;
    countdown = 0;
    if (!failed_one) return;
  }
}
template <class Call>
void with_each_allocation_failing(Call&& call) {
  with_each_failing(controls().fail_allocation, call);
}
template <class Call>
void with_each_transfer_failing(Call&& call, int step = 1) {
  with_each_failing(controls().fail_transfer, call, step);
}

}  // namespace nuq::test
