#pragma once

#include "blas/gemm/engine/shared_a.hpp"
#include "blas/level3/rank_k/choice.hpp"
#include "blas/level3/rank_k/partial_triangles.hpp"
#include "threading/shared_pieces.hpp"
#include "threading/work_array.hpp"

// C := alpha * op(A) * op(B) + beta * C on one triangle of C, by a team whose every thread calls the same function. Blocks of C
// are described by where the diagonal passes: at column - row = offset.
namespace nuq {

template <class T>
struct triangle_product {
  gemm_params<T> params;
  blas_matrix a;  // op(A), as many rows as C
  blas_matrix b;  // op(B)
  blas_matrix c;

  bool is_lower() const { return params.uplo_code == 1; }
  // The columns of a thread hold as many elements as those of every other.
  range share_of_columns(const thread_info& ti) const {
    return split::equal_areas(c.cols, c.cols, ti.team, ti.index, is_lower() ? slope::falling : slope::rising);
  }
};

// A block whose product the kernels declined as a whole: at most one square on the diagonal and two rectangles. With two
// factors the square isn't symmetric until the second product has been added, which the kernels learn from a code of its own.
template <class T>
void update_in_parts(const triangle_product<T>& block, index_t offset, const kernel_info<T>& ki) {
  const auto& [params, a, b, c] = block;
  const index_t row = std::clamp<index_t>(-offset, 0, c.rows), column = std::clamp<index_t>(offset, 0, c.cols);
  const index_t order = std::min(c.rows - row, c.cols - column);
  const auto multiply = [&](std::int32_t operation, range rows, range columns) {
    if (rows.length < 1 || columns.length < 1) return;
    gemm_params<T> piece = params;
    piece.operation = operation;
    const blas_matrix a_rows = rows_of(a, rows), b_columns = columns_of(b, columns);
    const blas_matrix target = block_of(c, rows.start, columns.start, rows.length, columns.length);
    ki.whole(&piece, &a_rows, &b_columns, &target);
  };
  const range diagonal{row, order}, whole{0, c.cols};
  const std::int32_t square = params.operation == op_syr2k   ? op_syr2k_square
                              : params.operation == op_her2k ? op_her2k_square
                                                             : params.operation;
  multiply(square, diagonal, {column, order});
  if (block.is_lower()) {
    multiply(op_general, diagonal, {0, column});
    multiply(op_general, {row + order, c.rows - row - order}, whole);
  } else {
    multiply(op_general, diagonal, {column + order, c.cols - column - order});
    multiply(op_general, {0, row}, whole);
  }
}

// `packed` holds op(A) for the kernels, if it was packed.
template <class T>
void update_block(const triangle_product<T>& block, index_t offset, const buffer_info* packed, const kernel_info<T>& ki) {
  if (ki.rank_k(&block.params, &block.a, &block.b, &block.c, offset, packed, &ki)) update_in_parts(block, offset, ki);
}

// Every thread takes columns of its own: nobody waits for anybody.
template <class T>
void update_own_columns(const triangle_product<T>& p, const thread_info& ti, const kernel_info<T>& ki) {
  const range columns = p.share_of_columns(ti);
  if (columns.length < 1) return;
  const range rows = p.is_lower() ? range{columns.start, p.c.rows - columns.start} : range{0, columns.end()};
  update_block<T>({p.params, rows_of(p.a, rows), columns_of(p.b, columns),
                   block_of(p.c, rows.start, columns.start, rows.length, columns.length)},
                  rows.start - columns.start, nullptr, ki);
}

// For a small C and a long k: each thread forms the whole triangle for its slice of k, the first one in C, the others apart.
// Then all add the partial results to C together.
template <class T>
void update_in_slices_of_k(const triangle_product<T>& p, const thread_info& ti, const kernel_info<T>& ki) {
  const thread_subset team = subset_of(ti, 0);
  const index_t n = p.c.rows;
  work_array<T> owned;
  if (team.rank == 0) {
    owned = make_work<T>((team.size - 1) * n * n);
    ti.subset0_buffers->base = owned.get();
  }
  team.meet();
  T* const work = static_cast<T*>(ti.subset0_buffers->base);
  if (nuq_serv_check_ptr_and_warn(work, "SYRK")) return update_own_columns(p, ti, ki);

  const range depth = split::slice_of_k(p.a.cols, team.size, team.rank);
  triangle_product<T> slice{p.params, columns_of(p.a, depth), rows_of(p.b, depth), p.c};
  if (team.rank > 0) {
    slice.params.beta = {};
    slice.c.base = reinterpret_cast<char*>(work + (team.rank - 1) * n * n);
    slice.c.ld = n;
  }
  update_block<T>(slice, 0, nullptr, ki);
  team.meet();
  add_partial_triangles(!p.is_lower(), n, p.share_of_columns(ti), reinterpret_cast<T*>(p.c.base), p.c.ld, work, team.size - 1);
  team.meet();  // the work matrices are no longer read
}

// The threads pack each block of A together and update columns from the one copy: first each thread its own, about half of an
// equal share, then whichever of the `loose` pieces are left, so that slow cores do less.
template <class T>
void update_from_shared_copy(const triangle_product<T>& p, const thread_subset& team, const kernel_info<T>& ki,
                             const buffer_info& shared, buffer_info& own, shared_pieces* loose) {
  const index_t n = p.c.rows, k = p.a.cols;
  triangle_product<T> block = p;
  for (index_t k0 = 0; k0 < k; k0 += shared.kb) {
    const index_t depth = std::min(shared.kb, k - k0);
    for (index_t i0 = 0; i0 < n; i0 += shared.mb) {
      const index_t rows = std::min(shared.mb, n - i0);
      // The triangle's part of these rows: the block on the diagonal and what lies beside it.
      const range part = p.is_lower() ? range{0, i0 + rows} : range{i0, n - i0};
      // Of equal areas and about 64 columns: narrower ones would cost the kernels more than they save in waiting.
      const int pieces_each = static_cast<int>(std::clamp<index_t>(part.length / team.size / 64, 1, 8));
      const int own_pieces = (pieces_each + 1) / 2;
      const slope work = p.is_lower() ? slope::falling : slope::rising;
      const auto piece = [&](int i) { return split::equal_areas(rows, part.length, pieces_each * team.size, i, work); };
      const auto update = [&](int first, int count) {
        const index_t start = piece(first).start, columns = piece(first + count - 1).end() - start;
        const index_t column = part.start + start;
        if (columns < 1) return;
        block.b = block_of(p.b, k0, column, depth, columns);
        block.c = block_of(p.c, i0, column, rows, columns);
        update_block(block, i0 - column, &own, ki);
      };
      block.a = block_of(p.a, i0, k0, rows, depth);
      own.packed_a = block_of(shared.packed_a, 0, 0, depth, rows);
      team.meet();  // nobody reads the previous copy any more
      if (team.rank == 0) loose->offer((pieces_each - own_pieces) * team.size);
      pack_a_part(block.params, ki, block.a, own.packed_a, team.size, team.rank);
      team.meet();
      update(own_pieces * team.rank, own_pieces);
      for (int i = loose->take(); i >= 0; i = loose->take()) update(own_pieces * team.size + i, 1);
    }
    block.params.beta = 1;
  }
  team.meet();
}

// With buffers for that. Without memory for them the threads go without.
template <class T, index_t most_rows = 160000 / sizeof(T)>
void update_with_shared_a(const triangle_product<T>& p, const thread_info& ti, const kernel_info<T>& ki, shared_pieces* loose) {
  const thread_subset team = subset_of(ti, 0);
  const auto prepare = [&](buffer_info* buffer, buffer_kind kind) {
    engine_stubs<T>::initialize_buffers(&p.a, &p.b, &ki.map, buffer);
    if (kind) buffer->kind = kind;
    buffer->mb = std::min(p.c.rows, most_rows);
    buffer->allocate(buffer);
    if (!buffer->base) report_failure(ti);
  };
  buffer_info& shared = *ti.subset0_buffers;
  if (team.rank == 0) prepare(&shared, buffer_panel_a);
  buffer_info own;  // what the kernels need beside the shared copy
  prepare(&own, buffer_kind{});
  team.meet();

  if (any_failed(ti))
    update_own_columns(p, ti, ki);
  else
    update_from_shared_copy(p, team, ki, shared, own, loose);
  own.release(&own);
  if (team.rank == 0) shared.release(&shared);
}

}  // namespace nuq
