#pragma once

#include <atomic>

// The thread settings of the process. Everything starts as not set; the environment fills what no caller has set before the
// first query. Threads read and write single values without a lock: a query sees the old or the new one.
namespace nuq {

inline constexpr int not_set = -1;
inline constexpr int domain_count = 5;  // by NUQ_DOMAIN_ code, NUQ_DOMAIN_ALL first

class setting {
 public:
  constexpr explicit setting(int value) : value_(value) {}
  operator int() const { return value_.load(std::memory_order_relaxed); }
  setting& operator=(int value) {
    value_.store(value, std::memory_order_relaxed);
    return *this;
  }

 private:
  std::atomic<int> value_;
};

struct thread_settings {
  setting num_threads[domain_count]{setting(not_set), setting(not_set), setting(not_set), setting(not_set), setting(not_set)};
  setting nuq_dynamic{not_set};
  setting nuq_num_stripes{not_set};

  // Message-passing processes that share the machine.
  setting mpi_safety{not_set};  // what nuq_serv_mpi_safe was told: 0 or 1
  setting nuq_mpi_ppn{not_set};
  setting nuq_mpi_thread_level{not_set};
  setting omp_num_threads{not_set};  // OMP_NUM_THREADS: did the user choose the runtime's own count?

  // Read together with the environment.
  setting cpu_packages{not_set};
  setting cores_per_package{not_set};
  setting physical_cores{not_set};
  setting logical_cores{1};
  setting hyper_threading{not_set};
};

extern thread_settings settings;

}  // namespace nuq
