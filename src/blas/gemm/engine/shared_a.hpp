#pragma once

#include "blas/gemm/engine/pack.hpp"
#include "blas/gemm/engine/region.hpp"
#include "blas/kernels.hpp"
#include "blas/round_up.hpp"

// The threads of a subset multiply the same rows of A by columns of B of their own. They pack each panel of A once, together,
// and every kernel reads the shared copy.
namespace nuq {

inline constexpr int most_panels_shared = 10;  // default panels in one shared panel

// A panel as high as `threads` default panels, if there are so many rows.
template <class T>
void prepare_panel_a(const blas_matrix& a, const blas_matrix& b, const kernel_info<T>& ki, int threads, index_t m,
                     buffer_info* panel) {
  engine_stubs<T>::initialize_buffers(&a, &b, &ki.map, panel);
  panel->mb = std::min(std::min(threads, most_panels_shared) * panel->mb, round_up(m, ki.map.mr));
}

template <class T>
void with_shared_a(gemm_params<T>* params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c, thread_info* ti,
                   const kernel_info<T>& ki, const subset_records& subsets) {
  const thread_subset subset = subset_of(*ti, 0);
  shared_block* const blocks = subsets.blocks + ti->subset0_group * ti->team;
  shared_pieces& packing = subsets.packing[ti->subset0_group];
  const int packing_pieces = 4 * ti->a_sharers;
  buffer_info& shared = *ti->subset0_buffers;
  if (subset.rank == 0) {
    prepare_panel_a(a, b, ki, subset.size, a.rows, &shared);
    shared.kind = buffer_panel_a;
    shared.allocate(&shared);
    if (!shared.base) report_failure(*ti);
  }
  buffer_info own;  // what the kernel needs beside the shared panel
  prepare_panel_a(a, b, ki, subset.size, a.rows, &own);
  own.allocate(&own);
  if (!own.base) report_failure(*ti);
  whole_team(*ti).meet();  // now no thread can report a failure any more

  if (any_failed(*ti)) {
    ki.whole(params, &a, &b, &c);
  } else {
    const index_t m = a.rows, k = a.cols;
    [[maybe_unused]] std::int32_t offset_code = offset_none;
    if constexpr (is_low_precision<T>) offset_code = params->offset_code;
    for (index_t k0 = 0; k0 < k; k0 += shared.kb) {
      const index_t depth = std::min(shared.kb, k - k0);
      if (k0 > 0) params->beta = detail::one<T>;
      if constexpr (is_low_precision<T>) params->offset_code = k0 + depth == k ? offset_code : offset_none;
      const blas_matrix b_block = block_of(b, k0, 0, depth, b.cols);
      for (index_t i0 = 0; i0 < m; i0 += shared.mb) {
        const index_t rows = std::min(shared.mb, m - i0);
        const blas_matrix a_block = block_of(a, i0, k0, rows, depth), c_block = block_of(c, i0, 0, rows, c.cols);
        const blas_matrix panel = block_of(shared.packed_a, 0, 0, depth, rows);
        if (subset.rank == 0) packing.offer(packing_pieces);
        subset.meet();  // nobody reads the previous panel any more
        for (int piece; (piece = packing.take()) >= 0;) pack_a_part(*params, ki, a_block, panel, packing_pieces, piece);
        subset.meet();
        own.packed_a = panel;
        multiply_together(blocks, subset.rank, subset.size, *params, a_block, b_block, c_block, true, &own, ki);
      }
    }
    subset.meet();
  }
  own.release(&own);
  if (subset.rank == 0) shared.release(&shared);
}

}  // namespace nuq
