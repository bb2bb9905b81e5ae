#pragma once

#include <algorithm>
#include <mutex>
#include <sstream>

#include "blas/gemm/engine/records.hpp"
#include "blas/kernels/families.hpp"
#include "platform/core/services.h"
#include "tests/support/kernels.hpp"

// What the engine asked of its kernels during a call: the proof of the strategy that ran.
namespace nuq::test {

struct kernel_log {
  int records = 0;       // filled: one for each thread of a region, one in all for the split in three dimensions
  int blocks = 0;        // multiplied without shared copies
  int shared_panels = 0; // of A, each by one thread
  int shared_tiles = 0;  // with both operands packed
  index_t rows = 0;      // of the largest block
  index_t cols = 0;
  index_t depth = 0;

  // Without what depends on the kernels' block sizes.
  std::string text() const {
    std::ostringstream out;
    if (records == 1) out << "3d ";
    if (blocks) out << blocks << " blocks " << rows << 'x' << cols << 'x' << depth;
    if (shared_panels) out << "shared panels for " << cols << " columns";
    if (shared_tiles) out << "shared tiles of " << rows << " rows";
    return out.str();
  }
};

inline std::mutex log_lock;
inline kernel_log log;

inline void log_block(int kernel_log::*kind, const blas_matrix& c, index_t depth) {
  const std::lock_guard guard(log_lock);
  ++(log.*kind);
  log.rows = std::max(log.rows, c.rows);
  log.cols = std::max(log.cols, c.cols);
  log.depth = std::max(log.depth, depth);
}

template <class T>
struct logged_kernels {
  using op = kernel_operations<T>;
  inline static family::kernel_info_f<T>* initialize;
  inline static kernel_info<T> real;

  static void entry(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c,
                    const buffer_info* buffer, const kernel_info<T>* info) {
    log_block(buffer ? &kernel_log::shared_panels : &kernel_log::blocks, *c, a->cols);
    real.entry(params, a, b, c, buffer, info);
  }
  static void multiply(const T* one, const blas_matrix* a, const blas_matrix* b, const T* beta, const blas_matrix* c,
                       const void* offsets, const std::int32_t* offset_code) {
    log_block(&kernel_log::shared_tiles, *c, a->rows);
    real.multiply(one, a, b, beta, c, offsets, offset_code);
  }
  static void fill(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c,
                   const kernel_map* map, kernel_info<T>* info) {
    initialize(params, a, b, c, map, info);
    const std::lock_guard guard(log_lock);
    ++log.records;
    real = *info;
    info->entry = entry;
    info->multiply = multiply;
  }
  // Before the first call of the type's engine.
  static void install() {
    if (initialize) return;
    const std::string name = std::string(1, type_letter<T>) + "gemm_initialize_kernel_info";
    initialize = reinterpret_cast<family::kernel_info_f<T>*>(nuq_serv_load_fun(("nuq_blas_avx2_" + name).c_str()));
    set_kernel(name.c_str(), fill);
  }
};

}  // namespace nuq::test
