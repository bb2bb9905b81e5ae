// Products of sparse matrices into a caller's dense matrix. Each row of the result belongs to one thread.

#include "sparse_handle/codes.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/sparse_products/filled_lines.hpp"
#include "sparse_handle/sparse_products/operand.hpp"
#include "sparse_handle/sparse_products/own_product.hpp"
#include "sparse_handle/sparse_products/rows_by_cost.hpp"

namespace nuq {
namespace {

// Of all rows, the first failure that was seen.
class first_failure {
 public:
  // Kernels on several threads may report at once. The exchange succeeds only while the stored
  // value is still success, so a later failure can't replace an earlier one. Relaxed order is
  // enough, as the status guards no other data.
  void note(int status) {
    int none = NUQ_SPARSE_SUCCESS;
    if (status != none) status_.compare_exchange_strong(none, status, std::memory_order_relaxed);
  }
  int status() const { return status_; }

 private:
  std::atomic<int> status_ = NUQ_SPARSE_SUCCESS;
};

// Line by line, as C lies in memory.
template <class T>
void scale_all(T* c, index_t ldc, index_t lines, index_t length, T beta) {
  if (beta == T{1}) return;
  // Each element is read and written, hence the factor 2: 1000 lines of 1000 doubles count as
  // 16,000,000 bytes. The leading 2.0 makes the whole product floating, so that large sizes can't
  // overflow.
  const double bytes = 2.0 * sizeof(T) * static_cast<double>(lines) * static_cast<double>(length);
  run_team(paying_threads(nuq_serv_get_max_threads(), 0, bytes), [&](int rank, int size) {
    const range mine = split::proportional(lines, size, rank);
    // The view is told that C lies by rows whatever its layout, because a line here is whatever is
    // contiguous. For a C by columns the caller passes columns as lines.
    for (index_t line = mine.start; line < mine.end(); ++line) dense_view<T>(c, true, ldc).scale(line, {0, length}, beta);
  });
}

// Adds alpha A B to beta C, one row of A (or row of blocks) for each kernel call. By rows, the
// kernel gets beta and scales its own row of C. By columns, the kernels take no beta, so C has to
// be scaled in full before the first of them runs. Sizes in the views count blocks, while n and
// ldc count elements.
template <class T, class I>
int multiply(const line_view<T, I>& a, const line_view<T, I>& b, bool has_blocks, I a_layout, I b_layout, T* c, bool by_rows,
             I ldc, T alpha, T beta) {
  const I size = static_cast<I>(a.block_size);
  // The width of C in elements: a B of 3 blocks by size 2 gives n = 6.
  const index_t n = b.width * size, elements = a.block_elements();
  constexpr index_t clears_at_once = 8;
  // Besides the lengths of the rows of B that it meets, a row costs a fixed amount for its n
  // elements of C, even if it has no entries. With n = 100 that is 1 + 100 / 8 = 13.
  const rows_by_cost rows(a, bytes_of_product<T>(size), length_in(b), 1 + n / clears_at_once);
  // This has to stay ahead of the scaling, so that a lack of memory leaves C as it was.
  if (!rows) return NUQ_SPARSE_NO_MEMORY;
  const dense_view<T> result(c, by_rows, ldc);
  if (!by_rows) scale_all<T>(c, ldc, n, a.lines * size, beta);

  // The kernels are told no base for A, and none for B by columns: indices lead into the arrays as they are.
  const T* const b_values = b.values - b.base * elements;
  // Columns of A choose rows of B, so the row pointers of B are shifted by the base of A, but its
  // columns by its own. If A has base 1, column 1 reads b.starts[0]; if B has base 1, a start of 1
  // leads to b.indices[0].
  const I *const b_columns = b.indices - b.base, *const b_starts = b.starts - a.base, *const b_ends = b.ends - a.base;
  first_failure failure;
  rows.run([&](int) {
    return [&](index_t first, index_t last) {
      for (index_t row = first; row < last; ++row) {
        const index_t start = a.first(row);
        const I* const at = a.indices + start;
        const T* const values = a.values + start * elements;
        const I count = static_cast<I>(a.last(row) - start), width = static_cast<I>(n);
        // Moved back by the base of B, since its columns are used unshifted. With blocks of size 2
        // and base 1, row 3 points at element row 6, column -2, so that block column 1 lands on
        // column 0. The pointer itself may lie ahead of the row and is only a start to count from.
        T* const to = &result(row * size, -index_t{b.base} * size);
        const auto along_row = [&](auto* kernel, auto... more) {
          failure.note(kernel(count, at, values, width, b.base, b_values, b_starts, b_ends, b_columns, to, more...));
        };
        const auto down_columns = [&](auto* kernel, auto... more) {
          failure.note(kernel(count, at, values, b_values, b_starts, b_ends, b_columns, to, ldc, more...));
        };
        // The flag decides, not the block size: blocks of size 1 still go to the block kernels,
        // which take alpha whatever its value. Without blocks, an alpha of 1 has kernels of its
        // own that don't take it.
        if (has_blocks)
          by_rows ? along_row(sparse_kernel::bsr_ng_n_spmmd_c_ker<T, I>, a_layout, b_layout, size, ldc, beta, alpha)
                  : down_columns(sparse_kernel::bsr_ng_n_spmmd_f_ker<T, I>, a_layout, b_layout, size, alpha);
        else if (alpha == T{1})
          by_rows ? along_row(sparse_kernel::csr_ng_n_spmmd_c_ker<T, I>, beta)
                  : down_columns(sparse_kernel::csr_ng_n_spmmd_f_ker<T, I>);
        else
          by_rows ? along_row(sparse_kernel::csr_ng_n_spmmd_alf_c_ker<T, I>, beta, alpha)
                  : down_columns(sparse_kernel::csr_ng_n_spmmd_alf_f_ker<T, I>, alpha);
      }
    };
  });
  // A failure in one row doesn't stop the others, so C may have been changed when this isn't
  // success.
  return failure.status();
}

}  // namespace

// Here `columns` is the width of B and C. The width of A and the number of rows of B aren't among
// the arguments; their places in the views hold 0, and multiply doesn't read them.
template <class T, class I>
int csr_spmmd(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends, I b_base,
              const T* b, const I* b_columns, const I* b_starts, const I* b_ends, T* c, int layout, I ldc, T alpha, T beta) {
  return multiply<T, I>({rows, 0, a_base, 1, a_starts, a_ends, a_columns, a},
                        {0, columns, b_base, 1, b_starts, b_ends, b_columns, b}, false, 0, 0, c, layout == NUQ_SPARSE_ROW_MAJOR,
                        ldc, alpha, beta);
}
// Rows and columns count blocks; multiply turns them into elements by the block size, while ldc is
// in elements already.
template <class T, class I>
int bsr_spmmd(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends, I b_base,
              const T* b, const I* b_columns, const I* b_starts, const I* b_ends, T* c, int layout, I ldc, I a_layout,
              I b_layout, I block_size, T alpha, T beta) {
  return multiply<T, I>({rows, 0, a_base, block_size, a_starts, a_ends, a_columns, a},
                        {0, columns, b_base, block_size, b_starts, b_ends, b_columns, b}, true, a_layout, b_layout, c,
                        layout == NUQ_SPARSE_ROW_MAJOR, ldc, alpha, beta);
}

// Here `columns` is the width of A, which is also the number of rows of B, and C is `rows` by
// `rows`. If few rows of B are filled, the inner dimension is first renumbered to those alone, and
// the function calls itself on the smaller problem.
template <class T, class I>
int csr_syrkd(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends, I b_base,
              const T* b, const I* b_columns, const I* b_starts, const I* b_ends, T* c, int layout, I ldc, T alpha, T beta) {
  const line_view<T, I> left{rows, columns, a_base, 1, a_starts, a_ends, a_columns, a};
  const line_view<T, I> right{columns, rows, b_base, 1, b_starts, b_ends, b_columns, b};
  // Lines in any order may reach further than the last one does.
  if (rows > 0 && split::one_pointer(a_starts, a_ends) && has_few_filled(right)) {
    const filled_lines<I> all(rows), inner(right);
    if (!all || !inner) return NUQ_SPARSE_NO_MEMORY;
    // Both factors must use the same new inner numbers: the columns of A and the rows of B go
    // through `inner`, the outer sides through `all`.
    const renumbered_lines<T, I> x(left, all, inner), y(right, inner, all);
    if (!x || !y) return NUQ_SPARSE_NO_MEMORY;
    // Only indices and pointers are new; the values are passed on as they were. If 10 of 1,000,000
    // rows of B are filled, `columns` becomes 10, and so does the scratch of each thread. x and y
    // own what the call reads and must outlive it.
    return csr_syrkd<T, I>(rows, static_cast<I>(inner.count()), a_base, a, x.view.indices, x.view.starts, x.view.ends, b_base,
                           b, y.view.indices, y.view.starts, y.view.ends, c, layout, ldc, alpha, beta);
  }
  const rows_by_cost shares(left, bytes_of_product<T>(I{1}), length_in(right));
  const thread_scratch<I> passed(shares.threads(), columns);
  if (!shares || !passed) return NUQ_SPARSE_NO_MEMORY;
  const bool by_rows = layout != NUQ_SPARSE_COLUMN_MAJOR;
  shares.run([&](int rank) {
    // The scratch is taken once, when a thread's worker is made, and serves whatever ranges that
    // worker is given. It has one index for each row of B.
    return [&, scratch = passed.fresh(rank)](index_t first, index_t last) {
      const auto call = [&](auto* kernel, auto... scalars) {
        // Unlike in multiply, the arrays go in unshifted, along with their bases.
        kernel(static_cast<I>(first), static_cast<I>(last), rows, a_base, a, a_columns, a_starts, a_ends, b_base, b, b_columns,
               b_starts, b_ends, scratch, c, ldc, scalars...);
      };
      if (alpha == T{1})
        call(by_rows ? sparse_kernel::csr__g_n_syrkd_c_ker<T, I> : sparse_kernel::csr__g_n_syrkd_f_ker<T, I>, beta);
      else
        call(by_rows ? sparse_kernel::csr__g_n_syrkd_alf_c_ker<T, I> : sparse_kernel::csr__g_n_syrkd_alf_f_ker<T, I>, alpha,
             beta);
    };
  });
  return NUQ_SPARSE_SUCCESS;
}

// Each thread owns stripes of C's rows: no element is added to by two threads, and the sums are the same for any number of
// them.
template <class T, class I>
int csr_t_syrkd(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends, T* c,
                int layout, I ldc, T alpha, T beta) {
  const line_view<T, I> lines{rows, columns, a_base, 1, a_starts, a_ends, a_columns, a};
  const dense_view<T> result(c, layout != NUQ_SPARSE_COLUMN_MAJOR, ldc);
  // Half of the square is the triangle to be scaled, and each row of A adds about half the square
  // of its length. With 100 columns that is 5000, and a row of 10 entries adds 50. Doubles keep
  // the squares from overflowing.
  double products = static_cast<double>(columns) * static_cast<double>(columns) / 2;
  for (index_t row = 0; row < rows; ++row) {
    const double length = static_cast<double>(lines.last(row) - lines.first(row));
    products += length * length / 2;
  }
  constexpr index_t stripe = 8;  // a line of memory where C stands by columns
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, bytes_of_product<T>(I{1}) * products);
  run_team(threads, [&](int rank, int size) {
    // Exactly one member owns each row of C. With 3 members, rows 0 to 7 belong to rank 0, 8 to 15
    // to rank 1, 16 to 23 to rank 2, and 24 to 31 to rank 0 again. Dealing stripes out in turn
    // evens out the rows of a triangle, which differ in length.
    multiply_by_transpose(lines, result, alpha, beta, [&](index_t row) { return row / stripe % size == rank; });
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int csr_syprd(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends, const T* b,
              int b_layout, I ldb, T* c, int c_layout, I ldc, T alpha, T beta) {
  const line_view<T, I> lines{rows, columns, a_base, 1, a_starts, a_ends, a_columns, a};
  // A row of A B takes as many operations as B is wide for each entry, and then all of A once more.
  const rows_by_cost shares(lines, bytes_of_product<T>(I{1}), [&](index_t) { return index_t{columns}; }, 1 + lines.entries());
  // Room for one row of A B per thread, as wide as the square B, so that threads don't share
  // intermediate sums.
  const thread_scratch<T> middle(shares.threads(), columns);
  if (!shares || !middle) return NUQ_SPARSE_NO_MEMORY;
  const bool by_rows = b_layout == NUQ_SPARSE_ROW_MAJOR && c_layout == NUQ_SPARSE_ROW_MAJOR;
  const auto kernel = by_rows ? sparse_kernel::csr__g_n_syprd_c_ker<T, I> : sparse_kernel::csr__g_n_syprd_f_ker<T, I>;
  shares.run([&](int rank) {
    return [&, rank](index_t first, index_t last) {
      kernel(static_cast<I>(first), static_cast<I>(last), rows, columns, a_base, a, a_columns, a_starts, a_ends, b, ldb, c, ldc,
             middle.of(rank), alpha, beta);
    };
  });
  return NUQ_SPARSE_SUCCESS;
}

namespace {

// Whoever can't get a transpose has no record to work with, whatever the reason.
template <class T, class I>
int find_factor(const sparse_matrix_handle<I>* a, int operation, line_view<T, I>& lines) {
  const int status = find_operand(*typed<T>(a), operation, true, lines);
  return status == NUQ_SPARSE_NO_MEMORY ? NUQ_SPARSE_INTERNAL : status;
}

// Blocks pass if block_layout is 1 together with base 1, or neither is 1. Base 0 with block_layout
// 1 is refused; formats without blocks always pass.
template <class I>
bool has_usual_blocks(const storage_shape<I>& shape) {
  return shape.format != storage_format::bsr || (shape.block_layout == 1) == (shape.base == 1);
}

}  // namespace

// Turns both handles into views of lines, with any transposition applied, and leaves the product
// to multiply. Null handles must be refused first, since the later checks read them, and C isn't
// touched until all checks have passed.
template <class T, class I>
int multiply_handles(int operation_a, sparse_matrix_descriptor of_a, const sparse_matrix_handle<I>* a, int operation_b,
                     sparse_matrix_descriptor of_b, const sparse_matrix_handle<I>* b, T alpha, T beta, T* c, int layout,
                     I ldc) {
  if (!a || !b || !c) return NUQ_SPARSE_MISSING;
  if (!is_dense_layout(layout) || !is_operation(operation_a) || !is_operation(operation_b) || ldc < 0)
    return NUQ_SPARSE_INVALID;
  if (!typed<T>(a) || !typed<T>(b)) return NUQ_SPARSE_INVALID;
  if (!is_as_stored(of_a) || !is_as_stored(of_b) || a->format != b->format) return NUQ_SPARSE_NOT_SUPPORTED;
  line_view<T, I> x, y;
  if (const int status = find_factor<T>(a, operation_a, x)) return status;
  if (const int status = find_factor<T>(b, operation_b, y)) return status;
  const storage_record<T, I>&left = *typed<T>(a)->storage, &right = *typed<T>(b)->storage;
  if (!has_usual_blocks<I>(left) || !has_usual_blocks<I>(right)) return NUQ_SPARSE_NOT_SUPPORTED;
  // Columns of entries are the rows of the transposes, whose product has its factors exchanged and the other layout.
  const bool by_columns = a->format == storage_format::csc;
  // left and right still describe A and B after this. That does no harm, since their block layouts
  // matter only for bsr, which is never swapped.
  if (by_columns) std::swap(x, y);
  // Tested after the swap, so that one comparison serves both cases. For a 3 by 5 A and a 5 by 2 B
  // by columns, x is B with 2 lines of width 5, and y is A with 5 lines of width 3.
  if (x.width != y.lines) return NUQ_SPARSE_INVALID;
  if (x.block_size != y.block_size) return NUQ_SPARSE_NOT_SUPPORTED;
  return multiply<T, I>(x, y, a->format == storage_format::bsr, left.block_layout, right.block_layout, c,
                        (layout == NUQ_SPARSE_ROW_MAJOR) != by_columns, ldc, alpha, beta);
}

// As it is, A is multiplied by its conjugate transpose, and C has the order of A's rows. For any
// other operation the transpose comes first, and C has the order of A's columns.
template <class T, class I>
int multiply_by_own(int operation, const sparse_matrix_handle<I>* a, T alpha, T beta, T* c, int layout, I ldc) {
  if (!a || !c) return NUQ_SPARSE_MISSING;
  if (!is_operation(operation) || ldc < 0 || !typed<T>(a)) return NUQ_SPARSE_INVALID;
  if (a->format != storage_format::csr) return NUQ_SPARSE_NOT_SUPPORTED;
  line_view<T, I> x, t;
  if (const int status = find_factor<T>(a, NUQ_SPARSE_AS_IS, x)) return status;
  const I rows = static_cast<I>(x.lines), columns = static_cast<I>(x.width);
  // This way works from the rows of A alone, so it returns before a transpose is asked for.
  if (operation != NUQ_SPARSE_AS_IS)
    return csr_t_syrkd<T, I>(rows, columns, x.base, x.values, x.indices, x.starts, x.ends, c, layout, ldc, alpha, beta);
  if (const int status = find_factor<T>(a, NUQ_SPARSE_CONJUGATED, t)) return status;
  return csr_syrkd<T, I>(rows, columns, x.base, x.values, x.indices, x.starts, x.ends, t.base, t.values, t.indices, t.starts,
                         t.ends, c, layout, ldc, alpha, beta);
}

template <class T, class I>
int multiply_around(int operation, const sparse_matrix_handle<I>* a, const T* b, int b_layout, I ldb, T alpha, T beta, T* c,
                    int c_layout, I ldc) {
  if (!a || !b || !c) return NUQ_SPARSE_MISSING;
  if (!is_operation(operation) || ldb < 0 || ldc < 0 || !typed<T>(a)) return NUQ_SPARSE_INVALID;
  if (b_layout != c_layout || a->format != storage_format::csr) return NUQ_SPARSE_NOT_SUPPORTED;
  line_view<T, I> x;
  // A plain transposition is treated like a conjugated one.
  const int transposition = operation == NUQ_SPARSE_AS_IS ? NUQ_SPARSE_AS_IS : NUQ_SPARSE_CONJUGATED;
  if (const int status = find_factor<T>(a, transposition, x)) return status;
  // Sizes come from the view, not the handle: after a transposition its lines are the columns of
  // A.
  return csr_syprd<T, I>(static_cast<I>(x.lines), static_cast<I>(x.width), x.base, x.values, x.indices, x.starts, x.ends, b,
                         b_layout, ldb, c, c_layout, ldc, alpha, beta);
}

}  // namespace nuq

// The exported name comes first, then the template behind it. The drivers among these are declared
// in drivers.hpp, so their parameters must change in both places together.
NUQ_SPARSE_EXPORT(csr_ng_n_spmmd, csr_spmmd)
NUQ_SPARSE_EXPORT(bsr_ng_n_spmmd, bsr_spmmd)
NUQ_SPARSE_EXPORT(csr__g_n_syrkd, csr_syrkd)
NUQ_SPARSE_EXPORT(csr__g_t_syrkd, csr_t_syrkd)
NUQ_SPARSE_EXPORT(csr__g_n_syprd, csr_syprd)
NUQ_SPARSE_EXPORT(sp2md, multiply_handles)
NUQ_SPARSE_EXPORT(syrkd, multiply_by_own)
NUQ_SPARSE_EXPORT(syprd, multiply_around)
