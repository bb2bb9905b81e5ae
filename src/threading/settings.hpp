#pragma once

#include <atomic>

// The thread settings of the process. Everything starts as not set; the environment fills what no caller has set before the
// first query. Threads read and write single values without a lock: a query sees the old or the new one.
namespace nuq {

inline constexpr int not_set = -1;
inline constexpr int domain_count = 5;  // by NUQ_DOMAIN_ code, NUQ_DOMAIN_ALL first

class setting {
 public:
  constexpr explicit setting(int value = not_set) : value_(value) {}
  operator int() const { return value_.load(std::memory_order_relaxed); }
  setting& operator=(int value) {
    value_.store(value, std::memory_order_relaxed);
    return *this;
  }

 private:
  std::atomic<int> value_;
};

struct thread_settings {
  setting num_threads[domain_count];
  setting nuq_dynamic;
  setting nuq_num_stripes;

  // Message-passing processes that share the machine.
  setting mpi_safety;  // what nuq_serv_mpi_safe was told: 0 or 1
  setting nuq_mpi_ppn;
  setting nuq_mpi_thread_level;
  setting omp_num_threads;  // OMP_NUM_THREADS: did the user choose the runtime's own count?

  // Read together with the environment.
  setting cpu_packages;
  setting cores_per_package;
  setting physical_cores;
  setting logical_cores;
  setting hyper_threading;
};

extern thread_settings settings;

}  // namespace nuq
