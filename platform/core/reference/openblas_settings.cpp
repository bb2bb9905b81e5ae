#include <string_view>

#include "platform/core/reference/blas.hpp"
#include "threading/found_once.hpp"

// OpenBLAS reads its settings through these functions of its own object file; ours stand in for it. It always works on the
// calling thread alone: splitting a call among threads is the threading layer's business. The caller's OPENBLAS_ variables
// keep their meaning for the BLAS that the caller itself has loaded.
extern "C" {
char* openblas_get_corename();

int openblas_verbose() { return 0; }
unsigned int openblas_thread_timeout() { return 0; }
int openblas_block_factor() { return 0; }
int openblas_num_threads_env() { return 1; }
int openblas_goto_num_threads_env() { return 1; }
int openblas_omp_num_threads_env() { return 1; }
int openblas_omp_adaptive_env() { return 0; }
void openblas_read_env() {}

// At the end of the process it would forget its kernels, under the hands of threads that still calculate.
void __wrap_gotoblas_dynamic_quit() {}

int nuq_ref_has_wide_kernels() {
  static constinit nuq::found_once<bool> answer;
  return answer.get([] {
    const std::string_view processor = openblas_get_corename();
    return processor == "SkylakeX" || processor == "Cooperlake";
  });
}
}
