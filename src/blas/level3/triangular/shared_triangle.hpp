#pragma once

#include "blas/gemm/engine/shared_a.hpp"
#include "blas/round_up.hpp"

// A triangular product by threads that have a part of B each, columns or with A on the right rows. The triangle is packed block
// by block, once for all of them.
namespace nuq {
namespace detail {

// Lines are what meets an index of the triangle: rows of B, or with A on the right its columns.
template <class T>
class shared_triangle {
 public:
  shared_triangle(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const kernel_info<T>& ki)
      : params_(params), a_(a), b_(b), ki_(ki), left_(params.side_code == 0) {
    const bool lower = !(a.flags & flag_upper) == ((a.flags & flag_notrans) != 0);
    later_lines_ = lower == left_;
  }

  // Two blocks of the triangle: the threads pack the next one while others still multiply. Blocks are higher than the kernels
  // need them, so that the threads seldom meet and seldom pack the same part of B again.
  void allocate_triangle(const thread_subset& team, buffer_info* buffer) const {
    initialize(buffer);
    index_t& lines = left_ ? buffer->mb : buffer->nb;
    lines = 2 * round_up(std::min(std::min(team.size, most_panels_shared) * lines, a_.rows), granule());
    buffer->kind = left_ ? buffer_panel_a : buffer_panel_b;
    buffer->allocate(buffer);
  }
  void allocate_own(buffer_info* buffer) const {
    initialize(buffer);
    (left_ ? buffer->nb : buffer->mb) *= 4;  // the kernels read a block of the triangle anew for each part of B
    buffer->kind = left_ ? buffer_panel_b : buffer_panel_a;
    buffer->allocate(buffer);
  }

  // Panel after panel of B's lines is multiplied into all lines of the result that it reaches, which take the place of B's. The
  // order keeps the old values of lines that are still to be multiplied: a panel comes after those that its lines reach, and
  // its own lines are the last that it is multiplied into.
  void multiply(const thread_subset& team, const buffer_info& triangle, const buffer_info& own) const {
    const range all{0, a_.rows}, part{0, left_ ? b_.cols : b_.rows};
    const index_t height = (left_ ? triangle.mb : triangle.nb) / 2;
    index_t place = 0;
    for_each_block(all, triangle.kb, later_lines_, [&](range panel) {
      const range reached = later_lines_ ? range{panel.start, all.end() - panel.start} : range{0, panel.end()};
      for_each_block(reached, height, later_lines_, [&](range lines) {
        const packed_block block{panel, lines, place};
        pack_triangle(block, split::rounded_up(lines.length, team.size, team.rank, granule()), triangle);
        team.meet();  // the block is complete, and nobody reads the one before it any more
        for_each_block(part, left_ ? own.nb : own.mb, false, [&](range some) { multiply_block(block, some, triangle, own); });
        place = height - place;
      });
    });
  }

 private:
  struct packed_block {
    range panel;
    range lines;
    index_t place;  // of its first line in the buffer
  };

  // Packed panels are cut at its multiples alone.
  index_t granule() const { return left_ ? ki_.map.mr : ki_.map.nr; }

  void initialize(buffer_info* buffer) const {
    const blas_matrix &first = left_ ? a_ : b_, &second = left_ ? b_ : a_;
    engine_stubs<T>::initialize_buffers(&first, &second, &ki_.map, buffer);
    buffer->kb = round_up(buffer->kb, granule());
  }

  blas_matrix block(const blas_matrix& x, range lines, range across) const {
    return left_ ? block_of(x, lines.start, across.start, lines.length, across.length)
                 : block_of(x, across.start, lines.start, across.length, lines.length);
  }
  // Packed blocks are as deep as the panel, whichever operand they come from.
  blas_matrix packed_triangle(const buffer_info& buffer, index_t depth, range lines) const {
    return block_of(left_ ? buffer.packed_a : buffer.packed_b, 0, lines.start, depth, lines.length);
  }
  blas_matrix packed_lines(const buffer_info& buffer, index_t depth, index_t count) const {
    return block_of(left_ ? buffer.packed_b : buffer.packed_a, 0, 0, depth, count);
  }

  void pack_triangle(const packed_block& to, range some, const buffer_info& triangle) const {
    if (some.length < 1) return;
    const range lines{to.lines.start + some.start, some.length};
    const index_t offset = lines.start - to.panel.start;
    const blas_matrix source = block(a_, lines, to.panel);
    const blas_matrix packed = packed_triangle(triangle, to.panel.length, {to.place + some.start, some.length});
    (left_ ? ki_.pack_a : ki_.pack_b)(&source, &packed, &one<T>, &offset, nullptr);
    if (params_.diag_code == 0) ki_.unit_diagonal(&packed, offset);
  }

  // What a panel contributes to some lines of the result, in a part of what the thread has of them.
  void multiply_block(const packed_block& by, range some, const buffer_info& triangle, const buffer_info& own) const {
    const range panel = by.panel, lines = by.lines;
    const blas_matrix from = block(b_, panel, some), factor = packed_lines(own, panel.length, some.length);
    (left_ ? ki_.pack_b : ki_.pack_a)(&from, &factor, &one<T>, &zero_word, nullptr);
    const auto run = [&](range part, const auto& kernel, auto... extra) {
      if (part.length < 1) return;
      const blas_matrix to = block(b_, part, some);
      const blas_matrix packed = packed_triangle(triangle, panel.length, {by.place + part.start - lines.start, part.length});
      kernel(&one<T>, left_ ? &packed : &factor, left_ ? &factor : &packed, &one<T>, &to, extra...);
    };
    const index_t edge = std::clamp(later_lines_ ? panel.end() : panel.start, lines.start, lines.end());
    const range before{lines.start, edge - lines.start}, behind{edge, lines.end() - edge};
    const range inside = later_lines_ ? before : behind, outside = later_lines_ ? behind : before;
    run(inside, ki_.multiply_triangle, inside.start - panel.start);
    run(outside, ki_.multiply, nullptr, nullptr);
  }

  const gemm_params<T>& params_;
  const blas_matrix& a_;
  const blas_matrix& b_;
  const kernel_info<T>& ki_;
  const bool left_;
  bool later_lines_;  // a line of B reaches those behind it, not those before it
};

}  // namespace detail

// Called by every thread of subset 0 with its part of B, which may be empty.
template <class T>
void multiply_with_shared_triangle(gemm_params<T>* params, const blas_matrix& a, const blas_matrix& b, const thread_info& ti,
                                   const kernel_info<T>& ki) {
  if (params->alpha != T{1}) ki.scale(&b, &params->alpha, offset_none);
  if (params->alpha == T{}) return;
  params->alpha = 1;

  const thread_subset team = subset_of(ti, 0);
  const detail::shared_triangle<T> product(*params, a, b, ki);
  buffer_info& triangle = *ti.subset0_buffers;
  buffer_info own;
  if (team.rank == 0) {
    product.allocate_triangle(team, &triangle);
    if (!triangle.base) report_failure(ti);
  }
  product.allocate_own(&own);
  if (!own.base) report_failure(ti);
  team.meet();  // now no thread can report a failure any more
  if (any_failed(ti)) {
    ki.whole(params, &a, &b, nullptr);
  } else {
    product.multiply(team, triangle, own);
    team.meet();
  }
  own.release(&own);
  if (team.rank == 0) triangle.release(&triangle);
}

}  // namespace nuq
