// Triangular solves that nothing has been prepared for: straight from the matrix as the caller gave it.

#include "blas/round_up.hpp"
#include "sparse_handle/exports.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/optimize/ways.hpp"
#include "sparse_handle/products/entry.hpp"
#include "sparse_handle/products/form_of.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/solve/block_system.hpp"
#include "sparse_handle/solve/calls.hpp"
#include "sparse_handle/solve/classic.hpp"
#include "sparse_handle/solve/dense_columns.hpp"
#include "sparse_handle/storage/from_coo.hpp"
#include "threading/barrier.hpp"

namespace nuq {
namespace {

// Right-hand sides of either layout; a vector is a matrix of one column.
template <class T, class I>
struct right_hand_sides {
  bool by_rows;
  const T* x;
  I columns, ldx;
  T* y;
  I ldy;

  bool is_vector() const { return columns == 1 && (!by_rows || (ldx == 1 && ldy == 1)); }
  void copy(index_t rows, T alpha) const {
    copy_scaled(rows, columns, alpha, columns_by(by_rows, x, ldx), columns_by(by_rows, y, ldy));
  }
};

// Symmetric matrices too are solved by the triangle that the fill mode names: callers have factors there.
template <class T>
form form_of_solve(int operation, sparse_matrix_descriptor of, bool lines_are_columns, bool by_rows) {
  if (of.type != NUQ_SPARSE_DIAGONAL) of.type = NUQ_SPARSE_TRIANGULAR;
  form f = form_of(!is_complex<T> && operation == NUQ_SPARSE_CONJUGATED ? int{NUQ_SPARSE_TRANSPOSED} : operation, of,
                   lines_are_columns);
  f.base = by_rows ? 0 : 1;
  f.layout = by_rows ? 'c' : 'f';
  if (f.kind == 'd') f.upper = f.unit = false;
  return f;
}

// In solves by rows, which take two cache lines of them as fast as one.
template <class T>
constexpr index_t sides_at_once = 128 / sizeof(T);

// Right-hand sides by rows, in groups that stand apart: each thread solves for some without writing near what others write.
// solve(vectors, their number, ld) works in place. False when memory is short.
template <class T, class I, class Solve>
bool solve_in_groups(const right_hand_sides<T, I>& sides, index_t rows, T alpha, int threads, const Solve& solve) {
  constexpr index_t width = sides_at_once<T>;
  const index_t groups = quotient_up(index_t{sides.columns}, width);
  const work_array<T> vectors = make_work<T>(groups * rows * width);
  if (!vectors) return false;
  nuq_barrier barrier;
  run_team(threads, [&](int rank, int size) {
    // copy(rows, columns, their place in a group) for this thread's rows, a few at a time: whole lines of y are written.
    const auto copy_own_rows = [&](const auto& copy) {
      for_each_block(split::proportional(rows, size, rank), 256, false, [&](range some) {
        for (index_t group = 0; group < groups; ++group)
          copy(some, range{group * width, std::min(width, sides.columns - group * width)},
               dense_columns<T>{&vectors[(group * rows + some.start) * width], width, 1});
      });
    };
    const auto meet = [&] { nuq_barrier_wait(&barrier, rank, static_cast<std::uint64_t>(size)); };
    copy_own_rows([&](range some, range columns, dense_columns<T> to) {
      copy_scaled<T>(some.length, columns.length, alpha, {sides.x + some.start * sides.ldx + columns.start, sides.ldx, 1}, to);
    });
    meet();
    for (index_t group = rank; group < groups; group += size)
      solve(&vectors[group * rows * width], static_cast<I>(std::min(width, sides.columns - group * width)), I{width});
    meet();
    copy_own_rows([&](range some, range columns, dense_columns<T> from) {
      copy_scaled<T>(some.length, columns.length, T{1}, {from.data, width, 1},
                     {sides.y + some.start * sides.ldy + columns.start, sides.ldy, 1});
    });
  });
  return true;
}

// solve(y, columns, ldy) works in place.
template <class T, class I, class Solve>
void solve_sides(const right_hand_sides<T, I>& sides, I rows, T alpha, index_t entries, const Solve& solve) {
  if (sides.by_rows && sides.columns > sides_at_once<T>) {
    const int threads = paying_for<T, I>(nuq_serv_get_max_threads(), entries, 1, sides.columns);
    if (threads > 1 && solve_in_groups<T, I>(sides, rows, alpha, threads, solve)) return;
  }
  sides.copy(rows, alpha);
  solve(sides.y, sides.columns, sides.ldy);
}

template <class T, class I>
int solve_compressed(const storage_record<T, I>& a, int operation, const sparse_matrix_descriptor& of, T alpha,
                     const right_hand_sides<T, I>& sides) {
  const I lines = a.lines(), other_base = (a.base != 0) == sides.by_rows;
  if (lines < 1 || (of.type == NUQ_SPARSE_DIAGONAL && of.diagonal == NUQ_SPARSE_UNIT)) {
    sides.copy(lines, alpha);
    return NUQ_SPARSE_SUCCESS;
  }
  form f = form_of_solve<T>(operation, of, a.format == storage_format::csc, sides.by_rows);
  if (f.kind == 'd' && f.operation == 's') f.operation = 'c';
  const T one{1};
  const index_t before = index_t{a.starts[0]} - a.base;  // positions count from the first line's start there
  solve_sides(sides, lines, alpha, entries_about(a.starts.get(), a.ends(), lines), [&](T* y, I columns, I ldy) {
    classic_csr_solves<T, I>[slot(f)](&lines, &columns, &one, a.values.get() + before, a.indices.get() + before, a.starts.get(),
                                      a.ends(), y, &ldy, &other_base);
  });
  return NUQ_SPARSE_SUCCESS;
}

// Solves need the entries row by row: threads collect them faster than the classic solves, each of which does it for itself.
// Null when memory is short or an index is wrong.
template <class T, class I>
record_ptr<storage_record<T, I>> collect_rows(const coo_record<T, I>& a) {
  storage_arrays<T, I> made{make_work<I>(a.rows + index_t{1}), {}, make_work<I>(a.nonzeros), make_work<T>(a.nonzeros)};
  const coo_view<T, I> entries{a.rows, a.nonzeros, a.base, a.row_indices.get(), a.column_indices.get(), a.values.get()};
  if (!made.starts || !made.indices || !made.values ||
      rows_from_coo(entries, a.base, false, made.starts.get(), made.indices.get(), made.values.get()) != NUQ_SPARSE_SUCCESS)
    return {};
  return make_storage<T, I>({storage_format::csr, a.rows, a.columns, a.base}, std::move(made));
}

// Exchanged indices make the transposed matrix.
template <class T, class I>
int solve_coordinates(const coo_record<T, I>& a, int operation, const sparse_matrix_descriptor& of, T alpha,
                      const right_hand_sides<T, I>& sides) {
  if (a.rows < 1 || (of.type == NUQ_SPARSE_DIAGONAL && of.diagonal == NUQ_SPARSE_UNIT)) {
    sides.copy(a.rows, alpha);
    return NUQ_SPARSE_SUCCESS;
  }
  // By the size alone, whoever comes: the classic solves add the terms of some rows in another order.
  const double time = time_for(product_bytes<T, I>(a.nonzeros));
  if (threads_by_size(nuq_serv_get_max_threads(), time, nuq_core_least_share) > 1)
    if (const auto rows = collect_rows(a)) return solve_compressed(*rows, operation, of, alpha, sides);
  sides.copy(a.rows, alpha);
  const bool exchanged = operation != NUQ_SPARSE_AS_IS;
  const form f = form_of_solve<T>(operation, of, exchanged, sides.by_rows);
  const T one{1};
  classic_coo_solves<T, I>[slot(f)](&a.rows, &sides.columns, &a.rows, &one, a.values.get(),
                                    (exchanged ? a.column_indices : a.row_indices).get(),
                                    (exchanged ? a.row_indices : a.column_indices).get(), &a.nonzeros, sides.y, &sides.ldy);
  return NUQ_SPARSE_SUCCESS;
}

// Each thread takes some columns at a time and brings them side by side, so that threads never write to the same lines of
// memory and a block is read once for all of them.
template <class T, class I>
int solve_blocks(const storage_record<T, I>& a, int operation, const sparse_matrix_descriptor& of, T alpha,
                 const right_hand_sides<T, I>& sides) {
  if (sides.is_vector() && operation == NUQ_SPARSE_AS_IS && counts_whole_blocks(of.type)) {
    const char part = of.type == NUQ_SPARSE_BLOCK_DIAGONAL ? 'D' : is_upper(of.fill) ? 'U' : 'L';
    return sparse_kernel::bsr_nt_sv_noopt<T, I>(a.rows, a.block_size, a.block_layout, a.values.get(), a.indices.get(),
                                                a.starts.get(), a.ends(), sides.x, sides.y, of.diagonal, a.base, part, alpha);
  }
  constexpr index_t most_at_once = 16;  // with fewer, threads would only read the matrix more often
  const index_t order = a.block_size, rows = a.rows * order, columns = sides.columns;
  const index_t width = std::min(columns, most_at_once), parts = quotient_up(columns, most_at_once);
  const int threads = static_cast<int>(
      std::min<index_t>(parts, paying_for<T, I>(nuq_serv_get_max_threads(), a.entries(), a.block_elements(), columns)));
  const bool in_place = sides.is_vector();
  const work_array<T> vectors = in_place ? nullptr : make_work<T>(threads * rows * width);
  const work_array<T> blocks = make_work<T>(threads * order * order);
  const work_array<std::int64_t> pivots = make_work<std::int64_t>(threads * order);
  if ((!in_place && !vectors) || !blocks || !pivots) return NUQ_SPARSE_NO_MEMORY;

  const block_meaning how{.upper = of.fill != NUQ_SPARSE_LOWER,
                          .unit = of.diagonal == NUQ_SPARSE_UNIT,
                          .transposed = operation != NUQ_SPARSE_AS_IS,
                          .conjugated = is_complex<T> && operation == NUQ_SPARSE_CONJUGATED,
                          .only_diagonal = of.type == NUQ_SPARSE_DIAGONAL || of.type == NUQ_SPARSE_BLOCK_DIAGONAL,
                          .whole_blocks = counts_whole_blocks(of.type),
                          .by_columns = a.block_layout != 0};
  const auto x = columns_by(sides.by_rows, sides.x, sides.ldx);
  const auto y = columns_by(sides.by_rows, sides.y, sides.ldy);
  with_order<2, 3, 4>(order, [&]<int fixed>() {
    const block_system<T, I, fixed> system(view_of(a), how);
    run_team(threads, [&](int rank, int size) {
      T* const own = in_place ? sides.y : &vectors[rank * rows * width];
      for (index_t part = rank; part < parts; part += size) {
        const index_t first = part * width, count = std::min(width, columns - first);
        copy_scaled(rows, count, alpha, x.from(first), {own, count, 1});
        system.solve(own, count, {order, &blocks[rank * order * order], &pivots[rank * order]});
        if (!in_place) copy_scaled(rows, count, T{1}, {own, count, 1}, y.from(first));
      }
    });
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int solve(const typed_handle<T, I>& matrix, int operation, const sparse_matrix_descriptor& of, T alpha,
          const right_hand_sides<T, I>& sides) {
  if (matrix.coo)
    return matrix.coo->lacks_values() ? int{NUQ_SPARSE_NOT_SUPPORTED}
                                      : solve_coordinates(*matrix.coo, operation, of, alpha, sides);
  if (matrix.storage->lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  return (matrix.format == storage_format::bsr ? solve_blocks<T, I> : solve_compressed<T, I>)(*matrix.storage, operation, of,
                                                                                              alpha, sides);
}

// The classic solves of these storages have dense matrices by rows for indices from 0, and by columns for those from 1.
template <class T, class I>
bool pairs(const typed_handle<T, I>& matrix, int layout) {
  const I base = matrix.coo ? matrix.coo->base : matrix.storage->base;
  return (base == 0) == (layout == NUQ_SPARSE_ROW_MAJOR);
}

template <class T, class I>
int check_solve(const typed_handle<T, I>* matrix) {
  if (!matrix) return NUQ_SPARSE_INVALID;
  if (!matrix->coo && !matrix->storage) return NUQ_SPARSE_INTERNAL;
  return matrix->rows == matrix->columns ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INVALID;
}

}  // namespace

template <class T, class I>
int default_trsv(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha, const T* x, T* y) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (const int status = check_solve(matrix)) return status;
  const bool by_rows = !matrix->coo || matrix->coo->base == 0;
  const I ld = by_rows ? 1 : std::max<I>(matrix->rows, 1);
  return solve<T, I>(*matrix, operation, of, alpha, {by_rows, x, 1, ld, y, ld});
}

template <class T, class I>
int default_trsm(int operation, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha, int layout,
                 const T* x, I columns, I ldx, T* y, I ldy) {
  if (const int status = check_call<T>(handle, operation, of, x, y)) return status;
  if (const int status = check_dense<I>(layout, 1, ldx, ldy)) return status;
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (const int status = check_solve(matrix)) return status;
  if (matrix->format != storage_format::csr && !pairs(*matrix, layout)) return NUQ_SPARSE_NOT_SUPPORTED;
  if (matrix->format == storage_format::bsr) {
    if (of.type == NUQ_SPARSE_BLOCK_DIAGONAL) return NUQ_SPARSE_NOT_SUPPORTED;
    if (operation == NUQ_SPARSE_CONJUGATED && of.type != NUQ_SPARSE_DIAGONAL) return NUQ_SPARSE_NOT_SUPPORTED;
  }
  if (columns < 1) return NUQ_SPARSE_SUCCESS;
  return solve<T, I>(*matrix, operation, of, alpha, {layout == NUQ_SPARSE_ROW_MAJOR, x, columns, ldx, y, ldy});
}

#define NUQ_INSTANTIATE(p, T, w, I)                         \
  template decltype(default_trsv<T, I>) default_trsv<T, I>; \
  template decltype(default_trsm<T, I>) default_trsm<T, I>;
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

}  // namespace nuq

NUQ_SPARSE_EXPORT(default_trsv_procedure, default_trsv)
NUQ_SPARSE_EXPORT(default_trsm_procedure, default_trsm)
