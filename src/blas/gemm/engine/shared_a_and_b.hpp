#pragma once

#include <optional>

#include "blas/gemm/engine/reduce.hpp"
#include "blas/gemm/engine/shared_a.hpp"
#include "blas/round_up.hpp"
#include "threading/work_array.hpp"

// For a grid of threads: each row of the grid shares a packed panel of A, each column one of B. A thread belongs to both
// groups and multiplies the two panels into its own block of C.
namespace nuq {

// to := to + from, or to := from, on the triangle that the views describe; everywhere without one.
template <class Combine>
void combine_matrices(const blas_matrix& from, const blas_matrix& to, Combine&& combine) {
  for (index_t j = 0; j < to.cols; ++j) {
    const bool upper = to.flags & flag_upper, lower = !upper && (from.flags & flag_lower);
    const index_t first = lower ? j : 0, last = upper ? std::min(to.rows, j + 1) : to.rows;
    for (index_t i = first; i < last; ++i) {
      combine(*reinterpret_cast<const float*>(from.at(i, j)), reinterpret_cast<float*>(to.at(i, j)));
    }
  }
}
inline void add_matrix(const blas_matrix& from, const blas_matrix& to) {
  combine_matrices(from, to, [](float value, float* sum) { *sum += value; });
}
inline void assign_matrix(const blas_matrix& from, const blas_matrix& to) {
  combine_matrices(from, to, [](float value, float* copy) { *copy = value; });
}

// The many-core processor is slow on a C whose columns fall on the same cache sets: there the tile is multiplied apart.
class detached_tile {
 public:
  detached_tile(const blas_matrix& c, index_t rows, index_t cols)
      : rows_(std::min(rows, c.rows)), ld_(round_up(rows_, 128) + 16) {
    memory_ = make_work<float>(ld_ * cols, 4096);
  }
  explicit operator bool() const { return memory_ != nullptr; }

  // C := A * B + beta * C for packed panels; beta is 0 or 1.
  void multiply(const kernel_info<float>& ki, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                float beta) const {
    for (index_t i = 0; i < c.rows; i += rows_) {
      const range rows{i, std::min(rows_, c.rows - i)};
      const blas_matrix tile = make_matrix<float>("N", rows.length, c.cols, memory_.get(), ld_);
      const blas_matrix part = columns_of(a, rows);
      const float one = 1, zero = 0;
      ki.multiply(&one, &part, &b, &zero, &tile, nullptr, nullptr);
      if (beta == 1)
        add_matrix(tile, rows_of(c, rows));
      else
        assign_matrix(tile, rows_of(c, rows));
    }
  }

 private:
  index_t rows_;
  index_t ld_;
  work_array<float> memory_;
};

template <class T>
void multiply_shared_panels(gemm_params<T>* params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                            const thread_info& ti, const kernel_info<T>& ki) {
  const thread_subset row = subset_of(ti, 0), column = subset_of(ti, 1);
  const buffer_info &panel_a = *ti.subset0_buffers, &panel_b = *ti.subset1_buffers;
  const index_t tile_width = panel_b.mb, k = a.cols;
  std::optional<detached_tile> apart;
  if constexpr (std::is_same_v<T, float>) {
    if (ti.many_core == 1 && c.ld % 128 == 0) apart.emplace(c, std::min(192 * ki.map.mr, panel_a.mb), tile_width);
    if (apart && !*apart) apart.reset();
    if (apart && params->beta != 0 && params->beta != 1) {
      ki.scale(&c, &params->beta, offset_none);
      params->beta = 1;
    }
  }
  for (index_t k0 = 0; k0 < k; k0 += panel_a.kb) {
    const index_t depth = std::min(panel_a.kb, k - k0);
    for (index_t i0 = 0; i0 < ti.panel_height; i0 += panel_a.mb) {
      const range rows = clipped(i0, panel_a.mb, a.rows);
      const blas_matrix packed_a = block_of(panel_a.packed_a, 0, 0, depth, rows.length);
      row.meet();  // nobody reads the previous panel any more
      pack_a_part(*params, ki, block_of(a, rows.start, k0, rows.length, depth), packed_a, row.size, row.rank);
      row.meet();
      for (index_t j0 = 0; j0 < b.cols; j0 += panel_b.nb) {
        const range columns = clipped(j0, panel_b.nb, b.cols);
        const blas_matrix packed_b = block_of(panel_b.packed_b, 0, 0, depth, columns.length);
        column.meet();
        pack_b_part(*params, ki, block_of(b, k0, columns.start, depth, columns.length), packed_b, column.size, column.rank);
        column.meet();
        for (index_t j = 0; rows.length > 0 && j < columns.length; j += tile_width) {
          const range tile = clipped(j, tile_width, columns.length);
          const blas_matrix to = block_of(c, rows.start, columns.start + tile.start, rows.length, tile.length);
          if constexpr (std::is_same_v<T, float>) {
            if (apart) {
              apart->multiply(ki, packed_a, columns_of(packed_b, tile), to, k0 > 0 ? 1 : params->beta);
              continue;
            }
          }
          multiply_packed(*params, ki, packed_a, columns_of(packed_b, tile), to, k0 == 0);
        }
      }
    }
  }
}

template <class T>
void with_shared_a_and_b(gemm_params<T>* params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                         thread_info* ti, const kernel_info<T>& ki) {
  const thread_subset row = subset_of(*ti, 0), column = subset_of(*ti, 1);
  buffer_info &panel_a = *ti->subset0_buffers, &panel_b = *ti->subset1_buffers;
  // Threads of a grid column meet in every step, so all grid rows take the steps of the tallest one.
  const index_t tallest = ti->panel_height;
  if (row.rank == 0) {
    prepare_panel_a(a, b, ki, row.size, tallest, &panel_a);
    panel_a.kind = buffer_panel_a;
    panel_a.allocate(&panel_a);
    if (!panel_a.base) report_failure(*ti);
  }
  if (column.rank == 0) {
    engine_stubs<T>::initialize_buffers(&a, &b, &ki.map, &panel_b);
    panel_b.mb = panel_b.nb;  // from here on the width of a tile
    panel_b.nb = std::min(2 * column.size * panel_b.nb, round_up(b.cols, ki.map.nr));
    panel_b.kind = buffer_panel_b;
    panel_b.allocate(&panel_b);
    if (!panel_b.base) report_failure(*ti);
  }
  whole_team(*ti).meet();  // now no thread can report a failure any more
  if (any_failed(*ti)) {
    ki.whole(params, &a, &b, &c);
  } else {
    multiply_shared_panels(params, a, b, c, *ti, ki);
    row.meet();
    column.meet();
  }
  if (row.rank == 0) panel_a.release(&panel_a);
  if (column.rank == 0) panel_b.release(&panel_b);
}

}  // namespace nuq
