#pragma once

#include "blas/gemm/engine/pack.hpp"
#include "blas/low_precision/operands.hpp"
#include "blas/packed/format.hpp"
#include "blas/round_up.hpp"
#include "platform/core/services.h"

// Operands as panels for the kernels.
namespace nuq::packed {

template <class T>
using product_call = std::conditional_t<is_low_precision<T>, low_precision_call<T>, gemm_call<T>>;

// The kernels for operands that are packed for later, and the record that tells how these lie in memory.
template <class T>
struct packed_kernels {
  kernel_info<T> info;
  buffer_info buffer;

  packed_kernels(const product_call<T>& g, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c, int threads) {
    constexpr int for_later = 2;
    thread_info ti;
    initialize_thread_info(&ti, nuq_serv_cpu_detect(), threads, threads);
    const gemm_params<T> params = params_of(g);
    engine_stubs<T>::map_thread(&ti, &info.map);
    info.map.mode = for_later;
    engine_stubs<T>::initialize_kernel_info(&params, &a, &b, &c, &info.map, &info);
    engine_stubs<T>::initialize_buffers(&a, &b, &info.map, &buffer);
  }
};

// An operand whose panels are in memory, one for each block of k. Rows of op(A), or columns of op(B), are the columns of its
// panels.
struct stored_panels {
  blas_matrix view;
  index_t together;  // columns whose elements lie side by side
  index_t width;     // of all columns
  index_t k;
  index_t block;  // of k
  index_t k_unroll;
  index_t ld = 0;  // 0: each panel is as long as it is deep
  header* head = nullptr;

  // As its caller packed it, or is about to.
  template <class T>
  stored_panels(packed_kernels<T>& kernels, bool is_a, const void* buffer, index_t length, index_t depth) : k(depth) {
    const kernel_map& map = kernels.info.map;
    kernels.buffer.kind = is_a ? buffer_panel_a : buffer_panel_b;
    kernels.buffer.setup(const_cast<void*>(buffer), &kernels.buffer);
    head = reinterpret_cast<header*>(kernels.buffer.packed_header);
    view = is_a ? kernels.buffer.packed_a : kernels.buffer.packed_b;
    together = is_a ? map.m_unroll : map.n_unroll;
    width = round_up(length, together);
    k_unroll = map.k_unroll;
  }
  // An ordinary matrix that lies in memory like one panel.
  stored_panels(const blas_matrix& matrix, index_t length, index_t depth)
      : view(matrix), together(1), width(length), k(depth), block(at_least_one(depth)), k_unroll(1), ld(matrix.ld) {}

  void set_block(index_t length) { block = view.rows = length; }
  index_t end_of_block(index_t p) const { return std::min(p / block * block + block, k); }

  // `rows` belong to one block of k. Columns are asked for in multiples of those that lie together.
  blas_matrix panel(range rows, range columns) const {
    const index_t start = rows.start / block * block;
    blas_matrix part = view;
    part.rows = rows.length;
    part.cols = columns.length;
    part.ld = ld ? ld : round_up(std::min(block, k - start), k_unroll);
    const index_t first = columns.start * part.ld + (rows.start - start) * together;
    part.base = view.at(0, start / block * width) + first * view.element_size;
    return part;
  }
};

}  // namespace nuq::packed
