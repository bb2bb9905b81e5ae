// Steps of the block LU smoother on what `optimize` has prepared: teams walk the task graph. The formula stands in lu.cpp.

#include "sparse_handle/exports.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/optimize/partition.hpp"
#include "sparse_handle/smooth/calls.hpp"
#include "sparse_handle/smooth/lu_record.hpp"
#include "sparse_handle/smooth/sweep_both_ways.hpp"

namespace nuq {
namespace {

// `begin` fills `rest` from the old x, `forward` turns it into `correction`, and `backward`
// finishes the correction and adds it to x. As `begin` multiplies by whole rows of the matrix, no
// x may change until all threads have done their share.
template <class T, class I>
struct block_step {
  const storage_record<T, I>& a;
  const lu_smoother_optimal_data<T, I>& data;
  const T *added, *inverses;
  T* x;
  const T* b;
  T *rest, *correction;

  void begin(range blocks) const {
    // With more threads than blocks some shares are empty, for example one of four when there are
    // three blocks.
    if (blocks.length < 1) return;
    // With `first_row` = 0, 5, 9, the share of block 1 alone begins at row 5 and has 9 - 5 = 4
    // rows.
    const index_t first = data.graph.first_row[blocks.start];
    const range rows{first, data.graph.first_row[blocks.end()] - first};
    // Counts elements of a vector, not rows: row 5 with blocks of 4 gives 20. `added` has 16
    // elements a row of blocks, so its offset is 20 * 4 = 80.
    const index_t start = rows.start * a.block_size;
    constexpr auto* multiply = sparse_kernel::bsr_ng_avx521_sp_mv<T, I>;  // for any processor, whatever its name says
    // The factor zero makes this overwrite the fresh memory of `rest` with -A * x. The diagonal
    // kernel then adds b and D * x, so the two calls can't change places. x goes in whole, because
    // the columns may lie in any share.
    multiply(length(rows), a.columns, a.block_size, &a.starts[rows.start], a.indices.get(), a.values.get(), x, rest + start,
             a.base, a.block_layout, T{-1}, T{});
    sparse_kernel::block_diag_mv_ker<T, I>(0, length(rows), a.block_size, added + start * a.block_size, x + start, b + start,
                                           rest + start);
  }
  // The vectors and the triangle go in whole, with the block's first row beside them: the rows
  // read corrections of earlier blocks, which the graph must have finished.
  void forward(index_t block) const {
    const range rows = data.graph.rows(block);
    sparse_kernel::bsr_ng_fused_lower_solve<T, I>(1, length(rows), inverses, a.block_size, static_cast<I>(rows.start), 0,
                                                  data.lower.values.get(), data.lower.starts.get(), data.lower.columns.get(),
                                                  rest, correction, &data);
  }
  // Reads corrections of later blocks, never their x, so x can be updated at once and `finish` has
  // nothing left to do.
  void backward(index_t block) const {
    const range rows = data.graph.rows(block);
    sparse_kernel::bsr_ng_fused_upper_solve<T, I>(0, length(rows), inverses, a.block_size, static_cast<I>(rows.start), 0,
                                                  data.upper.values.get(), data.upper.starts.get(), data.upper.columns.get(),
                                                  correction, x, rest, &data);
  }
  void finish(range) const {}

 private:
  static I length(range rows) { return static_cast<I>(rows.length); }
};

}  // namespace

// `matrix` and `data` must agree: `begin` reads the values of the matrix, the sweeps the copies in
// `data`. After a change of values the record has to be made again, or one step mixes old and new
// ones.
template <class T, class I>
int prepared_lu_step(const storage_record<T, I>* matrix, const lu_smoother_optimal_data<T, I>* data, const T* added,
                     const T* inverses, T* x, const T* b) {
  const storage_record<T, I>& a = *matrix;
  // The product is formed in `index_t`, not in I: 600,000,000 rows with blocks of 4 make
  // 2,400,000,000 elements, more than a signed 32-bit number holds.
  const index_t length = index_t{a.rows} * a.block_size;
  const work_array<T> rest = make_work<T>(length), correction = make_work<T>(length);
  // x has not been touched yet, so it keeps its values here.
  if (!rest || !correction) return NUQ_SPARSE_NO_MEMORY;
  const int threads =
      data->graph.may_be_shared() ? paying_for_stages<T, I>(data->graph.meetings(), a.entries() / 2, a.block_elements()) : 1;
  sweep_both_ways(data->graph, threads, block_step<T, I>{a, *data, added, inverses, x, b, rest.get(), correction.get()});
  return NUQ_SPARSE_SUCCESS;
}

// Follows the pointers to the record without tests. It may be called only after
// `inspect_bsr_lu_smoother` has succeeded for this matrix.
template <class T, class I>
int prepared_lu_smoother(int, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor, const T* added,
                         const T* inverses, T* x, const T* b) {
  const storage_record<T, I>* const matrix = typed<T>(handle)->storage.get();
  return prepared_lu_step<T, I>(matrix, matrix->optimized->lu_smoother.get(), added, inverses, x, b);
}

// The values may have changed since the last time: they are copied again.
template <class T, class I>
int inspect_bsr_lu_smoother(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || matrix->format != storage_format::bsr) return NUQ_SPARSE_INVALID;
  if (node->operation != NUQ_SPARSE_AS_IS || node->descriptor.type != NUQ_SPARSE_GENERAL) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!matrix->storage) return NUQ_SPARSE_INTERNAL;
  storage_record<T, I>& a = *matrix->storage;
  // The step passes on `starts` but no ends, so each row must end where the next begins.
  if (a.rows > a.columns || !a.is_packed() || a.lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  optimized_data<T, I>* const data = provide_optimized(a);
  if (!data) return NUQ_SPARSE_NO_MEMORY;
  data->lu_smoother = make_lu_record(a);
  if (!data->lu_smoother) {  // hints served earlier have lost their data too
    // All these hints lead to the one record of the matrix, which the assignment above has just
    // replaced by null. A procedure left in place would follow that null pointer.
    for (hint_node<I>* other = handle->hints[lu_smoother_hint].get(); other; other = other->next.get())
      other->procedure = nullptr;
    return NUQ_SPARSE_NO_MEMORY;
  }
  node->procedure = reinterpret_cast<typename hint_node<I>::any_function>(prepared_lu_smoother<T, I>);
  return NUQ_SPARSE_SUCCESS;
}
template <class I>
int inspect_any_bsr_lu_smoother(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&]<class T>(typed_handle<T, I>&) { return inspect_bsr_lu_smoother<T, I>(handle, node); });
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(optimize_bsr_lu_smoother, inspect_bsr_lu_smoother)
NUQ_SPARSE_EXPORT_UNTYPED(optimize_bsr_lu_smoother, inspect_any_bsr_lu_smoother)
NUQ_SPARSE_EXPORT(optimized_bsr_lu_smoother_ng, prepared_lu_smoother)
NUQ_SPARSE_EXPORT(bsr__g_n_lu_smoother, prepared_lu_step)
