// Blocks of neighbouring rows of a matrix, made once for many products whose mask is the matrix itself.

#include "graph/product/blocks.hpp"

#include <nuq/service.h>

#include <atomic>

#include "graph/drivers.hpp"
#include "graph/kernels/stubs.hpp"
#include "graph/product/long_lines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq::graph {
namespace {

using std::int32_t;
using std::int64_t;

// The kernels hand back 64 bits, but only the low 32 tell success from failure. The cast drops the
// upper half, so 0 and 0x100000000 both count as success, while 1 doesn't.
nuq_graph_status status_of(int64_t kernel_result) {
  return static_cast<int32_t>(kernel_result) == 0 ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_FAILED;
}

}  // namespace

extern "C" {
// For one pointer type p and one index type i this makes two wrappers with untyped pointers, so
// that the functions of each kind share one signature and fit into one table. Both let the kernel
// write its counts into locals and copy them out only on success, so after a failure the caller's
// numbers are as they were. The row pointers and column indices are all that is read of the
// matrix, which is why one kernel name with a fixed value type serves here.
#define NUQ_DEFINE(p, i)                                                                                                   \
  NUQ_VISIBLE nuq_graph_status nuq_graph_vbsr_compute_row_blocking_thr_##p##_##i(                                          \
      int64_t nrows, const void* row_ptr, const void* col_idx, void* row_blocks, int64_t* nblocks, int64_t parameter) {    \
    int64_t found = 0;                                                                                                     \
    const nuq_graph_status status = status_of(nuq_graph_vbsr_compute_row_blocking_def_##p##_##i##_fp32(                    \
        nrows, static_cast<const token::p*>(row_ptr), static_cast<const token::i*>(col_idx),                               \
        static_cast<token::p*>(row_blocks), &found, parameter));                                                           \
    if (status == NUQ_GRAPH_SUCCESS) *nblocks = found;                                                                     \
    return status;                                                                                                         \
  }                                                                                                                        \
  NUQ_VISIBLE nuq_graph_status nuq_graph_vbsr_compute_ia_arrays_thr_##p##_##i(                                             \
      int64_t nrows, const void* row_ptr, const void* col_idx, const void* row_blocks, int64_t nblocks, int64_t parameter, \
      void* block_ia, void* block_ia_aux, int64_t* block_buf_size, int64_t* fill_buf_size, int64_t* dot_buf_size) {        \
    int64_t sizes[3] = {};                                                                                                 \
    const nuq_graph_status status = status_of(nuq_graph_vbsr_compute_ia_arrays_def_##p##_##i##_fp32(                       \
        nrows, static_cast<const token::p*>(row_ptr), static_cast<const token::i*>(col_idx),                               \
        static_cast<const token::p*>(row_blocks), nblocks, parameter, static_cast<token::p*>(block_ia),                    \
        static_cast<token::p*>(block_ia_aux), &sizes[0], &sizes[1], &sizes[2]));                                           \
    if (status != NUQ_GRAPH_SUCCESS) return status;                                                                        \
    *block_buf_size = sizes[0];                                                                                            \
    *fill_buf_size = sizes[1];                                                                                             \
    *dot_buf_size = sizes[2];                                                                                              \
    return status;                                                                                                         \
  }
// The four pairs of types made here must cover the names that the two tables further down take the
// address of.
NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_DEFINE)
}

namespace {

// Everything that the record gets; it destroys what is in it, filled or not.
nuq_graph_status fill(nuq_graph_vbsr& v, const nuq_graph_matrix& m) {
  // A pointer takes 8 or 4 bytes, as in the matrix. The parameter is 10 below 1000 rows and 32
  // from there on (999 rows give 10, 1000 give 32), and both steps below get the same one.
  const int64_t width = m.csr_ptr_type == type_code<int64_t> ? 8 : 4, parameter = m.nrows < 1000 ? 10 : 32;
  const int slot = blocks_slot(m.csr_ptr_type, m.csr_idx_type);
  // All three arrays take the matrix's pointer type, because the kernels of the chosen slot write
  // their results in that width.
  v.row_blocks_type = v.block_ia_type = v.block_ia_aux_type = m.csr_ptr_type;
  // The number of blocks isn't known yet, so there is room for the worst case, in which each row
  // is a block of its own, and for the closing border after the last block. With 5 rows of 8-byte
  // pointers that is 48 bytes.
  v.row_blocks = nuq_serv_malloc((m.nrows + 1) * width, 4096);
  if (!v.row_blocks) return NUQ_GRAPH_NO_MEMORY;
  // This step must come first: it finds the borders and nblocks, and the next two arrays are sized
  // by nblocks.
  nuq_graph_status status = nuq_graph_vbsr_compute_row_blocking_thr_funcptr_table[slot](m.nrows, m.csr_ptr, m.csr_idx,
                                                                                        v.row_blocks, &v.nblocks, parameter);
  // Whatever has been allocated so far stays in the record on this and the other early returns.
  // The caller destroys the record, so nothing is freed here.
  if (status != NUQ_GRAPH_SUCCESS) return status;
  // One entry more than there are blocks, since a block's count is the difference between its own
  // start and the next one.
  v.block_ia = nuq_serv_malloc((v.nblocks + 1) * width, 4096);
  v.block_ia_aux = nuq_serv_malloc((v.nblocks + 1) * width, 4096);
  if (!v.block_ia || !v.block_ia_aux) return NUQ_GRAPH_NO_MEMORY;
  // Besides the two arrays this measures the three buffer sizes from which multiply_blocks
  // allocates each thread's work space.
  return nuq_graph_vbsr_compute_ia_arrays_thr_funcptr_table[slot](m.nrows, m.csr_ptr, m.csr_idx, v.row_blocks, v.nblocks,
                                                                  parameter, v.block_ia, v.block_ia_aux, &v.block_buf_size,
                                                                  &v.fill_buf_size, &v.dot_buf_size);
}

}  // namespace

// Tells whether multiply_blocks may be called at all. That function checks nothing itself, so each
// assumption it makes about types, sizes and options has to be covered here. When the answer is
// no, multiply_masked computes the product row by row instead.
bool has_blocks_for(const nuq_graph_matrix& a, const nuq_graph_matrix& b, const operand& columns_of_b,
                    const nuq_graph_descriptor& words) {
  // Here & binds tighter than &&, so the first term is the test of one bit. The way by blocks
  // never removes entries without a product, so it fits only when the mask's whole pattern is to
  // stay.
  const bool plain = words.output & keep_structure && words.input0 == 0 && words.input1 == 0 && words.mask == 0;
  const bool square = a.nrows == a.ncols && b.nrows == b.ncols && b.ncols >= a.ncols;
  // The arrays are cast to 64-bit pointers and indices and 32-bit values without another look, so
  // both inputs must have exactly these types.
  const auto typed = [](std::uint32_t ptr, std::uint32_t idx, std::uint32_t val) {
    return ptr == type_code<int64_t> && idx == type_code<int64_t> && val == type_code<int32_t>;
  };
  // The record is there only if A was prepared beforehand and has entries. It is tested first, so
  // a matrix that was never prepared is turned down at once.
  return a.csr_vbsr && plain && square && typed(a.csr_ptr_type, a.csr_idx_type, a.csr_val_type) &&
         typed(columns_of_b.ptr_type, columns_of_b.idx_type, columns_of_b.val_type);
}

// Threads draw blocks of A's rows from a shared counter. Each copies its block into buffers of its
// own, multiplies it by the columns of B, and writes the values straight to their places in C. The
// pattern of C is only read, so it must be complete before the call. A block goes to one thread
// alone, so the writes into c_val need no lock.
nuq_graph_status multiply_blocks(const nuq_graph_matrix& a, const operand& columns_of_b, const int64_t* c_ptr,
                                 const int64_t* c_idx, int32_t* c_val) {
  const nuq_graph_vbsr& v = *a.csr_vbsr;
  const auto* const borders = static_cast<const int64_t*>(v.row_blocks);
  const auto* const starts = static_cast<const int64_t*>(v.block_ia);
  const auto* const b_ptr = static_cast<const int64_t*>(columns_of_b.ptr);
  const auto* const b_idx = static_cast<const int64_t*>(columns_of_b.idx);
  const auto* const b_val = static_cast<const int32_t*>(columns_of_b.val);
  // The counter does nothing but hand out block numbers, and no other data is published through
  // it, so relaxed order is enough.
  std::atomic<int64_t> next{0};
  // Threads only ever set this to false, so it doesn't matter which of them does so first or how
  // many do.
  std::atomic<bool> complete{true};
  // The work is put at 100 for each entry of A, so a million entries count as 1e8. From that and
  // the largest number of threads comes the size of the team.
  run_team(paying_threads(nuq_serv_get_max_threads(), 0, 100.0 * static_cast<double>(a.nnz)), [&](int, int) {
    // The buffers are allocated inside the team because each thread needs its own set. Their sizes
    // come from the preparation, which measured them for the blocks of this very matrix.
    const work_array<int64_t> indices = make_work<int64_t>(v.block_buf_size, 4096),
                              fill1 = make_work<int64_t>(v.fill_buf_size, 4096),
                              fill2 = make_work<int64_t>(v.fill_buf_size, 4096),
                              dot64 = make_work<int64_t>(v.dot_buf_size, 4096);
    const work_array<int32_t> values = make_work<int32_t>(v.block_buf_size, 4096),
                              dot32 = make_work<int32_t>(v.dot_buf_size, 4096);
    // A thread without all of its buffers leaves before it draws a block, so no block is lost to
    // it. The others may still finish every block, but the product is reported as out of memory
    // all the same.
    if (!indices || !fill1 || !fill2 || !dot64 || !values || !dot32) {
      complete = false;
      return;
    }
    // fetch_add returns the number before the addition. Each thread draws one number too many
    // before it stops: with 3 blocks and 2 threads the counter ends at 5, which does no harm.
    for (int64_t block; (block = next.fetch_add(1, std::memory_order_relaxed)) < v.nblocks;) {
      // With borders 0, 3, 4 and starts 0, 5, 9, block 0 is rows 0 to 2 with a count of 5, and
      // block 1 is row 3 alone with a count of 4.
      const int64_t row = borders[block], rows = borders[block + 1] - row, count = starts[block + 1] - starts[block];
      // Only the row pointers are moved on to the block's first row. They hold offsets into the
      // whole index and value arrays, so those two are passed from their beginning.
      nuq_graph_vbsr_fill_block_def_i64_i64_i32(rows, count, static_cast<const int64_t*>(a.csr_ptr) + row,
                                                static_cast<const int64_t*>(a.csr_idx), static_cast<const int32_t*>(a.csr_val),
                                                fill1.get(), fill2.get(), indices.get(), values.get());
      const int64_t entries = entries_in_ascending_lines(count);
      // The entries of a single row lie side by side in C, so its kernel gets the address of the
      // first one. With several rows the kernel needs C's pointers and indices to find each place,
      // and the two dot buffers as work space.
      if (rows == 1)
        nuq_graph_plus_times_int32_sparse_dot_def_i64_i64_i32(entries, indices.get(), values.get(), b_ptr, b_idx, b_val,
                                                              c_val + c_ptr[row]);
      else
        nuq_graph_plus_times_int32_vbsr_sparse_dot_def_i64_i64_i32(entries, rows, indices.get(), values.get(), b_ptr, b_idx,
                                                                   b_val, dot64.get(), dot32.get(), c_ptr + row, c_idx, c_val);
    }
    // The kernel's memory for this thread goes back.
    nuq_graph_plus_times_int32_sparse_dot_def_i64_i64_i32(0, nullptr, nullptr, b_ptr, b_idx, b_val, nullptr);
  });
  return complete ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_NO_MEMORY;
}

}  // namespace nuq::graph

using namespace nuq::graph;

// The order of the four must match blocks_slot: 64-bit pointers come before 32-bit ones, and
// within each pair 32-bit indices come first. A different order would send arrays to a kernel that
// reads them in the wrong width.
#define NUQ_TABLE(name, type)                                                                                        \
  constexpr std::array<type*, 4> nuq_graph_vbsr_##name##_thr_funcptr_table = {                                       \
      nuq_graph_vbsr_##name##_thr_i64_i32, nuq_graph_vbsr_##name##_thr_i64_i64, nuq_graph_vbsr_##name##_thr_i32_i32, \
      nuq_graph_vbsr_##name##_thr_i32_i64};
NUQ_TABLE(compute_row_blocking, row_blocking)
NUQ_TABLE(compute_ia_arrays, block_measures)

nuq_graph_status nuq_graph_convert_to_vbsr_thr(nuq_graph_matrix_t matrix) {
  // Blocks that are there already are kept, so another call costs nothing.
  if (matrix->csr_vbsr) return NUQ_GRAPH_SUCCESS;
  const half_fields rows = half(*matrix, csr);
  if (!usable(rows, matrix->nnz)) return NUQ_GRAPH_UNSUPPORTED;
  if (rows.absent()) return NUQ_GRAPH_SUCCESS;  // no entries, no blocks
  nuq_graph_vbsr_t record = nullptr;
  if (nuq_graph_internal_vbsr_create_internal(&record) != NUQ_GRAPH_SUCCESS) return NUQ_GRAPH_FAILED;
  // The record is filled while the matrix doesn't know of it yet. So a record found in a matrix is
  // a complete one, and has_blocks_for needs to test only the pointer.
  const nuq_graph_status status = fill(*record, *matrix);
  // On success the matrix takes the record over. Otherwise it is destroyed here with whatever
  // arrays it got, and the matrix stays without blocks.
  if (status == NUQ_GRAPH_SUCCESS)
    matrix->csr_vbsr = record;
  else
    nuq_graph_internal_vbsr_destroy_internal(&record);
  return status;
}

// Preparation is optional. Where the processor test says no, this succeeds without making blocks,
// and later products take the way by rows. The matrix is checked before the processor, so an
// unusable one is reported in either case.
nuq_graph_status nuq_graph_optimize_mxm_thr(nuq_graph_matrix_t matrix) {
  if (!usable(half(*matrix, csr), matrix->nnz)) return NUQ_GRAPH_UNSUPPORTED;
  if (!nuq_serv_orvex_cpu()) return NUQ_GRAPH_SUCCESS;
  // Each failure becomes the same general one here, lack of memory included. A caller who needs
  // the exact reason has to call the conversion itself.
  return nuq_graph_convert_to_vbsr_thr(matrix) == NUQ_GRAPH_SUCCESS ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_FAILED;
}
