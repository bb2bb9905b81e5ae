#pragma once

#include "blas/gemm/engine/partition.hpp"
#include "blas/round_up.hpp"
#include "threading/shared_pieces.hpp"

// Blocks of C that the threads of a team multiply on their own, each for itself. Those who are done help the others.
namespace nuq {

class shared_block {
 public:
  // C := alpha * A * B + beta * C. Where `adds` is false, C gets the product alone. `packed` is the thread's own record of what
  // the team has packed for this step.
  template <class T>
  void multiply(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c, bool adds,
                const buffer_info* packed, const kernel_info<T>& ki) {
    pieces_.wait_for_all();  // of an earlier block
    a_ = a;
    b_ = b;
    c_ = c;
    adds_ = adds;
    const index_t row_pieces = c.rows / fewest_rows, column_pieces = c.cols / fewest_columns;
    by_rows_ = row_pieces > column_pieces;
    parts_ = c.rows * c.cols * a.cols < worth_cutting ? 1 : parts_of(std::max(row_pieces, column_pieces));
    across_ = packed && parts_ > 1 && std::min(row_pieces, column_pieces) > 1 ? 2 : 1;
    pieces_.offer(1 + parts_ / 2 * across_);
    help(params, packed, ki);
  }

  template <class T>
  void help(const gemm_params<T>& params, const buffer_info* packed, const kernel_info<T>& ki) {
    for (int piece; (piece = pieces_.take()) >= 0; pieces_.finish()) {
      gemm_params<T> own = params;
      if (!adds_) own.beta = {};
      if constexpr (is_low_precision<T>) {
        if (!c_.offsets) own.offset_code = offset_none;
      }
      multiply_piece(own, piece, packed, ki);
    }
  }

  void wait_for_all() const { pieces_.wait_for_all(); }

 private:
  static constexpr index_t worth_cutting = 1 << 21;  // multiplications
  // Kernels take more time for narrower pieces. Short rows of A lie on too many pages.
  static constexpr index_t fewest_rows = 128, fewest_columns = 24;

  static int parts_of(index_t most) { return most >= 8 ? 8 : most >= 4 ? 4 : 1; }

  // The first piece is half of the block: few cuts where all cores are equally fast. The others are one part of the longer
  // side each, cut once more across. The places depend on the block alone, so that the result is the same whoever takes a
  // piece.
  range along(index_t total, index_t granule, int piece) const {
    if (piece > 0) piece = 1 + (piece - 1) / across_;
    const auto border = [&](int part) { return std::min(round_up(total * part / parts_, granule), total); };
    const int first_small = parts_ / 2;
    const index_t start = piece == 0 ? 0 : border(first_small + piece - 1);
    return {start, border(std::max(first_small + piece, 1)) - start};
  }

  range across(index_t total, index_t granule, int piece) const {
    return piece == 0 ? range{0, total} : split::rounded_up(total, across_, (piece - 1) % across_, granule);
  }

  template <class T>
  void multiply_piece(const gemm_params<T>& params, int piece, const buffer_info* packed, const kernel_info<T>& ki) const {
    const range rows = by_rows_ ? along(c_.rows, ki.map.mr, piece) : across(c_.rows, ki.map.mr, piece);
    const range columns = by_rows_ ? across(c_.cols, ki.map.nr, piece) : along(c_.cols, ki.map.nr, piece);
    if (rows.length < 1 || columns.length < 1) return;
    const blas_matrix a = block_of(a_, rows.start, 0, rows.length, a_.cols);
    const blas_matrix b = block_of(b_, 0, columns.start, b_.rows, columns.length);
    const blas_matrix c = block_of(c_, rows.start, columns.start, rows.length, columns.length);
    if (!packed) return ki.entry(&params, &a, &b, &c, nullptr, &ki);
    buffer_info part = *packed;
    part.packed_a = columns_of(packed->packed_a, rows);
    ki.entry(&params, &a, &b, &c, &part, &ki);
  }

  shared_pieces pieces_;
  blas_matrix a_{};
  blas_matrix b_{};
  blas_matrix c_{};
  bool adds_ = true;
  bool by_rows_ = false;
  int parts_ = 1;
  int across_ = 1;
};

template <class T>
void help_others(shared_block* blocks, int rank, int size, const gemm_params<T>& params, const buffer_info* packed,
                 const kernel_info<T>& ki) {
  for (int other = 1; other < size; ++other) blocks[(rank + other) % size].help(params, packed, ki);
  blocks[rank].wait_for_all();
}

// The blocks of a team whose threads keep step. Returns when nobody works on this thread's block any more.
template <class T>
void multiply_together(shared_block* blocks, int rank, int size, const gemm_params<T>& params, const blas_matrix& a,
                       const blas_matrix& b, const blas_matrix& c, bool adds, const buffer_info* packed,
                       const kernel_info<T>& ki) {
  blocks[rank].multiply(params, a, b, c, adds, packed, ki);
  help_others(blocks, rank, size, params, packed, ki);
}

}  // namespace nuq
