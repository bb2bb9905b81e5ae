#pragma once

#include "blas/packed/panels.hpp"
#include "blas/round_up.hpp"
#include "threading/work_array.hpp"

// The product of a tile of C, by one thread.
namespace nuq::packed {

// Where a thread gets the panels of an operand from: out of memory, or as copies made now, one at a time. The copies of a few
// columns stay on the stack, and so do all others when there is no memory: they are narrow then, and the call slower.
template <class T>
class panel_source {
 public:
  explicit panel_source(const stored_panels& stored) : stored_(&stored) {}
  // `length` is that of the whole operand.
  panel_source(const packed_kernels<T>& kernels, const blas_matrix& matrix, bool is_a, index_t depth, index_t width,
               index_t length)
      : matrix_(matrix),
        copy_(is_a ? kernels.info.pack_a : kernels.info.pack_b),
        is_a_(is_a),
        depth_(depth),
        view_(is_a ? kernels.buffer.packed_a : kernels.buffer.packed_b) {
    const index_t together = is_a ? kernels.info.map.m_unroll : kernels.info.map.n_unroll;
    width_ = std::min(width, round_up(length, together));
    const auto bytes = [&] { return depth_ * width_ * view_.element_size; };
    if (bytes() > most_on_stack) memory_ = make_work<char>(bytes(), 4096);
    if (bytes() > most_on_stack && !memory_) {
      width_ = std::max<index_t>(together, 4);
      depth_ = most_on_stack / (width_ * view_.element_size) / kernels.info.map.k_unroll * kernels.info.map.k_unroll;
    }
    view_.base = memory_ ? memory_.get() : few_;
  }

  // Where the panels that begin at p must end.
  index_t end(index_t p) const { return stored_ ? stored_->end_of_block(p) : p + depth_; }
  index_t columns_at_once(index_t length) const { return stored_ ? length : std::min(length, width_); }

  // Rows of op(A), or columns of op(B), are the columns of the panel.
  blas_matrix panel(range rows, range columns) const {
    if (stored_) return stored_->panel(rows, columns);
    blas_matrix copy = view_;
    copy.rows = copy.ld = rows.length;
    copy.cols = columns.length;
    const blas_matrix source = is_a_ ? block_of(matrix_, columns.start, rows.start, columns.length, rows.length)
                                     : block_of(matrix_, rows.start, columns.start, rows.length, columns.length);
    copy_(&source, &copy, &detail::one<T>, &detail::zero_word, nullptr);
    return copy;
  }

 private:
  const stored_panels* stored_ = nullptr;
  blas_matrix matrix_{};
  typename kernel_operations<T>::pack_fn copy_{};
  bool is_a_{};
  index_t depth_{};
  index_t width_{};
  blas_matrix view_{};
  work_array<char> memory_;
  static constexpr index_t most_on_stack = 16384;
  alignas(64) char few_[most_on_stack];
};

struct tile {
  range rows;
  range columns;
  range depth;
};

// C view := alpha * A * B + beta * C view. Each panel is copied once: the other operand's is as long as the tile.
template <class T>
void multiply_tile(const packed_kernels<T>& kernels, const panel_source<T>& a, const panel_source<T>& b, const tile& t,
                   const blas_matrix& c, scalar_of<T> alpha, scalar_of<T> beta, std::int32_t offset_code) {
  const index_t row_step = a.columns_at_once(t.rows.length), column_step = b.columns_at_once(t.columns.length);
  index_t p = t.depth.start;
  do {  // once even without depth, for beta's sake
    const range depth{p, std::min({a.end(p), b.end(p), t.depth.end()}) - p};
    for (index_t i = 0; i < t.rows.length; i += row_step) {
      const range rows = clipped(i, row_step, t.rows.length);
      const blas_matrix panel_a = a.panel(depth, {t.rows.start + i, rows.length});
      for (index_t j = 0; j < t.columns.length; j += column_step) {
        const range columns = clipped(j, column_step, t.columns.length);
        const blas_matrix panel_b = b.panel(depth, {t.columns.start + j, columns.length});
        const blas_matrix target = block_of(c, i, j, rows.length, columns.length);
        kernels.info.multiply(&alpha, &panel_a, &panel_b, &beta, &target, target.offsets, &offset_code);
      }
    }
    beta = 1;
    offset_code = offset_none;
    p = depth.end();
  } while (p < t.depth.end());
}

}  // namespace nuq::packed
