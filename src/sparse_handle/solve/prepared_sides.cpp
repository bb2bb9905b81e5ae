// Triangular solves of CSR matrices with several right-hand sides, on what `optimize` prepares for those with one: a team walks
// the task graph where neighbouring rows need each other, and takes wide levels where the pattern has no order.

#include "sparse_handle/optimize/inspectors.hpp"
#include "sparse_handle/solve/calls.hpp"
#include "sparse_handle/solve/prepare_level_rows.hpp"
#include "sparse_handle/solve/prepare_sweeps.hpp"
#include "sparse_handle/solve/several_sides.hpp"
#include "sparse_handle/solve/walk.hpp"

namespace nuq {
namespace {

// Any layout other than NUQ_SPARSE_ROW_MAJOR is taken as by columns, for x and y alike.
template <class T, class I>
several_sides<T> make_sides(int layout, T alpha, const T* x, I columns, I ldx, T* y, I ldy) {
  const bool by_rows = layout == NUQ_SPARSE_ROW_MAJOR;
  return {columns, alpha, columns_by(by_rows, x, ldx), columns_by(by_rows, y, ldy)};
}

// Solves block by block on the task graph of the sweeps that inspect_sides has provided. With too
// few threads or too little memory, default_trsm gets the same arguments and does all the work.
template <class T, class I>
int graph_trsm(const hint_node<I>*, int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
               int layout, const T* x, I columns, I ldx, T* y, I ldy) {
  const symgs_optimal_data<T, I>& a = sweeps_of<T>(handle, of.fill);
  several_sides<T> sides = make_sides(layout, alpha, x, columns, ldx, y, ldy);
  // More sides don't make the rows more: in a small system each thread had better take some sides, which is the usual way.
  const int threads = paying_for_stages<T, I>(a.graph.meetings(), a.entries / 2);
  // Threads are counted first, so that small systems ask for no memory. Rows keep their numbers
  // here, hence `true`: y by rows can hold the unknowns itself when its columns fill vectors of 4,
  // as 8 columns do. With 6, the unknowns get their own memory, 8 places a row.
  if (threads < 2 || !sides.provide_unknowns(a.rows, true))
    return default_trsm<T, I>(operation, handle, of, alpha, layout, x, columns, ldx, y, ldy);
  const bool forward = !solves_upper(operation, of);
  const sliced_triangle<T, I>& t = forward ? a.lower : a.upper;
  // Slices and single rows are both passed on; t.row_starts is null when the diagonals have every
  // entry, and solve_rows then skips that part.
  const triangle_rows<T, I> rows{forward,
                                 of.diagonal == NUQ_SPARSE_UNIT,
                                 t.starts.get(),
                                 t.columns.get(),
                                 t.values.get(),
                                 t.row_starts.get(),
                                 t.row_columns.get(),
                                 t.row_values.get(),
                                 a.reciprocal.get()};
  // An upper triangle numbers its slices from the last rows on. Of 10 slices, the one that is
  // number 3 from the top is 9 - 3 = 6 there, and solve_rows counts down from it to 5 for the
  // block's next 8 rows.
  const index_t last_slice = a.first_slice[a.graph.blocks] - 1;
  const auto as_it_is = [](index_t row) { return row; };
  graph_walk<I> walk(a.graph, forward);
  run_team(threads, [&](int rank, int size) {
    walk.run(rank, size, [&](index_t block) {
      const range own = a.graph.rows(block);
      const index_t slice = a.first_slice[block];
      // The right-hand sides of one call stand in an array for most_rows rows, so a block must not
      // have more than 64.
      sides.solve(rows, own, forward ? slice : last_slice - slice, as_it_is);
      // Blocks that wait for this one read its unknowns from `sides` and not from y, so the order
      // of storing doesn't matter to them.
      sides.store(own, as_it_is);
    });
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int level_trsm(const hint_node<I>*, int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha,
               int layout, const T* x, I columns, I ldx, T* y, I ldy) {
  const level_rows<T, I>& a =
      *level_rows_of(record_of_solve(*typed<T>(handle), operation, of.type), solves_upper(operation, of));
  several_sides<T> sides = make_sides(layout, alpha, x, columns, ldx, y, ldy);
  // Unknowns in the order of levels gather their right-hand sides from anywhere, and go back there: that takes as long as a few
  // threads save.
  constexpr int fewest_threads = 5;
  const int threads = paying_for_stages<T, I>(a.levels->stages, a.starts[a.rows()]);
  // The unknowns stand in the order of levels, which y doesn't have, so they can't be found in
  // place.
  if (threads < fewest_threads || !sides.provide_unknowns(a.rows(), false))
    return default_trsm<T, I>(operation, handle, of, alpha, layout, x, columns, ldx, y, ldy);
  // The order of levels already puts each row after those it needs, so an upper triangle is solved
  // forward too. There are no slices: all entries stand by rows.
  const triangle_rows<T, I> rows{true,
                                 of.diagonal == NUQ_SPARSE_UNIT,
                                 nullptr,
                                 nullptr,
                                 nullptr,
                                 a.starts.get(),
                                 a.columns.get(),
                                 a.values.get(),
                                 a.reciprocal.get()};
  level_walk<I> walk(*a.levels);
  nuq_barrier barrier;
  run_team(threads, [&](int rank, int size) {
    walk.run(rank, size, [&](range some) {
      // A thread's part of a level can be of any length and is cut to what one call of solve has
      // room for. row_order leads from a place in the levels to the caller's row of x.
      for_each_block(some, sides.most_rows, false,
                     [&](range own) { sides.solve(rows, own, 0, [&](index_t k) { return a.levels->row_order[k]; }); });
    });
    // The rows that a thread stores may have been solved by any other, so all must be done first.
    // Where y is x, storing earlier would also overwrite right-hand sides that are still to be
    // read.
    nuq_barrier_wait(&barrier, rank, static_cast<std::uint64_t>(size));
    sides.store(split::proportional(a.rows(), size, rank), [&](index_t row) { return a.place[row]; });
  });
  return NUQ_SPARSE_SUCCESS;
}

// The usual way serves whatever this refuses.
template <class T, class I>
int inspect_sides(typed_handle<T, I>& matrix, hint_node<I>& node) {
  const sparse_matrix_descriptor& of = node.descriptor;
  // For real numbers the conjugated operation is the transposed one, and isn't refused.
  const bool conjugates = is_complex<T> && node.operation == NUQ_SPARSE_CONJUGATED;
  if (of.type == NUQ_SPARSE_GENERAL || !has_triangle(of.type) || of.fill == NUQ_SPARSE_FULL || conjugates ||
      !may_copy(matrix, node) || !matrix.storage || matrix.storage->lacks_values())
    return NUQ_SPARSE_NOT_SUPPORTED;
  // Once there are sweeps, their graph alone decides: if it doesn't pay, levels aren't tried.
  if (provide_sweeps(matrix, of, true) == NUQ_SPARSE_SUCCESS)
    return sweeps_of<T>(&matrix, of.fill).graph.pays() ? install(&node, graph_trsm<T, I>) : int{NUQ_SPARSE_NOT_SUPPORTED};
  if (reads_transposed(node.operation, of.type) && provide_transposed(matrix, node.operation)) return NUQ_SPARSE_NOT_SUPPORTED;
  // level_trsm looks its rows up with the same operation and type, so both must choose the record
  // alike.
  storage_record<T, I>& record = record_of_solve(matrix, node.operation, of.type);
  const bool is_ready = provide_usable_diagonal(matrix, record, of) == NUQ_SPARSE_SUCCESS &&
                        provide_level_rows(record, solves_upper(node.operation, of)) == NUQ_SPARSE_SUCCESS;
  return is_ready ? install(&node, level_trsm<T, I>) : int{NUQ_SPARSE_NOT_SUPPORTED};
}

}  // namespace

template <class I>
int inspect_csr_trsm(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&]<class T>(typed_handle<T, I>& matrix) { return inspect_sides(matrix, *node); });
}
template inspector<std::int32_t> inspect_csr_trsm<std::int32_t>;
template inspector<std::int64_t> inspect_csr_trsm<std::int64_t>;

}  // namespace nuq
