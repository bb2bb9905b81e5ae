/*
 * Gives every family of sparse kernels a function type, so that declarations, tables of stubs and
 * callers can agree on one signature. The aliases take the element type T and the integer type I,
 * even where a signature uses only one of them or neither, so that all can be named in the same
 * way. Longer signatures are partly built from shorter ones through `with`, which appends
 * arguments, so a change to the shorter one reaches them too. Parameter names are only for the
 * reader: the compiler sees the types and their order, and can't notice two neighbours of one type
 * that are swapped.
 */
#pragma once

#include "blas/scalar.hpp"
#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/element_types.hpp"
#include "threading/dispatch/addresses.hpp"

namespace nuq {

// The signatures only need pointers to these, so declarations are enough and users of this header
// don't pull in the records.
template <class I> struct sparse_matrix_handle;
template <class T, class I> struct diagonal_data;
template <class T, class I> struct symgs_optimal_data;
template <class T, class I> struct lu_smoother_optimal_data;

}  // namespace nuq

// One function type for each family of kernels behind the sparse handles, over the element and the integer type. Scalars, sizes
// and codes go by value; an `int` result is a status, 0 for success. Most kernels compute the rows from `first` up to `last`,
// counted from 0, `last` excluded; `base` is the index base of the arrays before it or after it.
namespace nuq::family::handle {

using descriptor = sparse_matrix_descriptor;
// The type of a handle doesn't tell its element type. That comes from the kernel that is called,
// so a caller has to pick the kernel that fits the matrix.
template <class I> using handle = sparse_matrix_handle<I>;

namespace detail {
// Left without a body, so that `with` over anything but a plain function type fails to compile. A
// noexcept function type doesn't match the form below either.
template <class Function, class... More> struct longer;
// Takes a function type apart and puts it together with the new arguments at the end: int(I, T)
// with T* becomes int(I, T, T*). Arguments can't be put in front or in the middle this way, which
// is why some longer families below are written out.
template <class Result, class... Arguments, class... More> struct longer<Result(Arguments...), More...> {
  using type = Result(Arguments..., More...);
};
}  // namespace detail
// The arguments of another family, then more.
template <class Function, class... More> using with = typename detail::longer<Function, More...>::type;

// Handles: making them over the caller's arrays, reading them, changing values.
template <class T, class I> using create_coo = int(handle<I>** created, int base, I rows, I columns, I nonzeros, I* row_indices,
                                                   I* column_indices, T* values);
// With separate starts and ends the rows may have gaps between them or stand in any order. For
// packed rows the ends are the starts moved on by one: from 0, 2, 5 the first row has entries 0
// and 1, the second 2 to 4.
template <class T, class I> using create_csr = int(handle<I>** created, int base, I rows, I columns, I* starts, I* ends,
                                                   I* indices, T* values);
// Sizes and indices count blocks here: 10 block rows with a block size of 3 are 30 rows, and each
// stored column index stands for 9 values.
template <class T, class I> using create_bsr = int(handle<I>** created, int base, int block_layout, I block_rows,
                                                   I block_columns, I block_size, I* starts, I* ends, I* columns, T* values);
// The counterpart of create_csr, with a pointer for each answer. The matrix is const, but the
// arrays come out as pointers to elements that aren't, so the type doesn't keep a caller from
// changing them.
template <class T, class I> using export_csr = int(const handle<I>* matrix, int* base, I* rows, I* columns, I** starts,
                                                   I** ends, I** indices, T** values);
// Sizes come out in blocks, as create_bsr takes them. The layout is needed to read the values: it
// tells whether a block is stored by rows or by columns.
template <class T, class I> using export_bsr = int(const handle<I>* matrix, int* base, int* block_layout, I* block_rows,
                                                   I* block_columns, I* block_size, I** starts, I** ends, I** columns,
                                                   T** values);
template <class T, class I> using set_value = int(handle<I>* matrix, I row, I column, T value);
// The three arrays run in step: element i of each together names one entry and its new value.
template <class T, class I> using update_values = int(handle<I>* matrix, I count, const I* rows, const I* columns,
                                                      const T* values);
// The product goes into the caller's dense array, so there is no handle to create; `layout` and
// `ldc` say where an element of it stands.
template <class T, class I> using spmmd = int(int operation, const handle<I>* a, const handle<I>* b, int layout, T* c, I ldc);

// Handles of every element type.
template <class T, class I> using copy = int(const handle<I>* source, descriptor, handle<I>** created);
// T isn't used: these kernels take handles of every element type, and the parameter only keeps the
// form of the other families.
template <class T, class I> using on_handle = int(handle<I>* matrix);
template <class T, class I> using get_error_info = addresses<2, int>;
template <class T, class I> using convert_csr = int(const handle<I>* source, int operation, handle<I>** created);
template <class T, class I> using convert_bsr = int(const handle<I>* source, I block_size, int block_layout, int operation,
                                                    handle<I>** created);
template <class T, class I> using set_verbose_mode = int(int mode);
template <class T, class I> using set_vector_hint = int(handle<I>* matrix, int operation, descriptor, I calls);
// The form for several vectors needs their layout and number as well. Both come before `calls`,
// and as `columns` and `calls` have the same type, a swap would compile.
template <class T, class I> using set_matrix_hint = int(handle<I>* matrix, int operation, descriptor, int layout, I columns,
                                                        I calls);
template <class T, class I> using set_code_hint = int(handle<I>* matrix, int code);
template <class T, class I> using spmm = int(int operation, const handle<I>* a, const handle<I>* b, handle<I>** c);
// Each factor has its own operation and descriptor here, where spmm has one operation and no
// descriptor.
template <class T, class I> using sp2m = int(int operation_a, descriptor of_a, const handle<I>* a, int operation_b,
                                             descriptor of_b, const handle<I>* b, int request, handle<I>** c);
template <class T, class I> using syrk = int(int operation, const handle<I>* a, handle<I>** c);
template <class T, class I> using sypr = int(int operation, const handle<I>* a, const handle<I>* b, descriptor of_b,
                                             handle<I>** c, int request);

// Matrix times vector. Arrays begin at the call's first row unless named otherwise. `x_by_column` is moved back by the base: a
// stored column leads to its element.
template <class T, class I> using csr_mv = void(I first, I last, I base, T* y, const T* x_by_column, const T* values,
                                                const I* starts, const I* columns, T beta, T alpha);
// Without an array of values, only the places of the entries can count. y and the starts are whole
// here: for a call that begins with row 100 the result goes to whole_y[100], while csr_mv would
// put it in y[0].
template <class T, class I> using csr_pattern_mv = void(I first, I last, I base, T* whole_y, const T* x_by_column,
                                                        const I* whole_starts, const I* columns, T beta, T alpha);
// A row of a transposed product adds to elements all over y, so y is whole. Threads that share the
// rows can't share one y: each needs a copy, and add_copies or merge_copies brings these together.
template <class T, class I> using csr_transposed_mv = void(I rows, I length, I base, T* whole_y, const T* x, const T* values,
                                                           const I* starts, const I* columns, T beta, T alpha);
// One call sees only its own rows, so its dot product is a share, and the shares of all calls have
// to be added up.
template <class T, class I> using csr_dotmv = void(I first, I last, I base, T* y, T* dot, const T* x_by_column,
                                                   const T* values, const I* starts, const I* columns, T beta, T alpha);
// The general form: it also takes an operation, a descriptor and separate row ends. Beware of the
// order when changing from csr_mv: here x stands before y and alpha before beta, there it is the
// other way round. The compiler accepts swapped scalars.
template <class T, class I> using csr_mv_any = int(I first, I last, I base, const I* starts, const I* ends, const I* indices,
                                                   const T* values, const T* x, T* y, int operation, descriptor, T alpha,
                                                   T beta);
// As csr_mv_any, with the layout before the size of the blocks. Both are of type I, so the order
// needs care.
template <class T, class I> using bsr_mv_any = int(I first, I last, I base, const I* starts, const I* ends, const I* columns,
                                                   const T* values, const T* x, T* y, int operation, descriptor, I block_layout,
                                                   I block_size, T alpha, T beta);
// Takes beta before alpha as csr_mv does, but a plain x instead of one moved back by the base.
template <class T, class I> using bsr_mv = void(I first, I last, I block_size, I base, T* y, const T* x, const T* values,
                                                const I* starts, const I* columns, T beta, T alpha);
// The descriptor is needed here to tell which triangle is meant and how its diagonal counts.
template <class T, class I> using bsr_triangle_mv = void(I first, I last, I block_size, I base, T* y, const T* x,
                                                         const T* values, const I* starts, const I* columns, descriptor, T beta,
                                                         T alpha);
// Here alpha comes before beta, unlike in the kernels for plain CSR rows above.
template <class T, class I> using dia_mv = void(I slabs, I rest, I columns, const I* starts, const I* offsets, const T* values,
                                                const T* x, T* y, T alpha, T beta);
// Adds up the threads' copies for the elements of one range. With 4 copies of length 1000, a call
// for elements 250 to 500 reads 250 numbers of each copy, and no other range writes to the same
// part of y.
template <class T, class I> using add_copies = void(I first, I last, I length, I count, const T* copies, T* y);
// Scales besides: beta belongs to what y held before, so each element must be merged by just one
// call.
template <class T, class I> using merge_copies = void(I first, I last, I length, I count, const T* copies, T* y, T alpha,
                                                      T beta);
// Slices of 4 or 8 rows; the families for any height begin with it. `rest`: rows of the last slice, if the call has that.
template <class T, class I> using esb_mv = void(I first, I last, I rest, I slices, const T* values, const I* columns,
                                                const I* starts, const I* ends, const T* x, T* y, I zero, T alpha, T beta);
// The height stands in front, so this can't be made from esb_mv by `with`: a change to one has to
// be repeated in the other. In slices of 8, 21 rows make two full slices and one with a rest of 5.
template <class T, class I> using esb_mv_any = void(I height, I first, I last, I rest, I slices, const T* values,
                                                    const I* columns, const I* starts, const I* ends, const T* x, T* y, I zero,
                                                    T alpha, T beta);
// esb_mv with `dot` put in after y. As in csr_dotmv, a call can only give the share of its own
// rows.
template <class T, class I> using esb_dotmv = void(I first, I last, I rest, I slices, const T* values, const I* columns,
                                                   const I* starts, const I* ends, const T* x, T* y, T* dot, I zero, T alpha,
                                                   T beta);
// Has to stay in step with esb_dotmv, just as esb_mv_any with esb_mv.
template <class T, class I> using esb_dotmv_any = void(I height, I first, I last, I rest, I slices, const T* values,
                                                       const I* columns, const I* starts, const I* ends, const T* x, T* y,
                                                       T* dot, I zero, T alpha, T beta);

// Matrix times dense matrix. CSR by columns has `b` moved back by the base.
template <class T, class I> using csr_mm = int(I first, I last, I n, const T* values, const I* columns, const I* starts,
                                               const I* ends, const T* b, I ldb, T* c, I ldc, I base, T alpha, T beta);
// Two layouts are at work: `block_layout` is that of the blocks in the sparse matrix, `by_columns`
// that of the dense ones. Unlike csr_mm this has no row ends, so the block rows have to be packed.
template <class T, class I> using bsr_mm = int(I first, I last, I block_columns, I n, I block_size, I block_layout,
                                               const I* starts, const I* columns, const T* values, I by_columns, const T* b,
                                               I ldb, T* c, I ldc, I base, T alpha, T beta);

// Triangular solves, one row or block row a call; `at` is its place in `order`.
template <class T, class I> using csr_diagonal_sv = int(I unit, I row, const T* values, const I* columns, const I* starts,
                                                        const I* diagonal, const T* x, T* y, I base, T alpha);
// The row to solve is order[at]: with an order of 2, 0, 1 the first call solves row 2. One array
// of row bounds is enough beside `diagonal`: a lower triangle runs from the row's start to its
// diagonal, an upper one from there to its end. The caller must pass the bounds that fit the
// triangle.
template <class T, class I> using csr_level_sv = int(I unit, I at, const T* values, const I* columns, const I* starts_or_ends,
                                                     const I* order, const I* diagonal, const T* x, T* y, I base, T alpha);
// Only the diagonal blocks take part, so there are no columns or starts. Block rows don't depend
// on each other here and can be solved in any order.
template <class T, class I> using bsr_diagonal_sv = int(int transposed, I row, I block_size, const T* values, const T* x, T* y,
                                                        const diagonal_data<T, I>* diagonal, T alpha);
// `diagonal` is the record of the diagonal blocks here; the places of the diagonal entries, which
// csr_level_sv calls `diagonal`, are in `positions`.
template <class T, class I> using bsr_level_sv = int(I unit, I at, I block_size, I block_layout, const T* values,
                                                     const I* columns, const I* starts_or_ends, const I* order,
                                                     const I* positions, const T* x, T* y, I base,
                                                     const diagonal_data<T, I>* diagonal, int type, I transposed, T alpha);
// The exception in this group: it solves for all block rows in one call, and so has neither
// `order` nor `at`. Its `diagonal` is a code and not a record.
template <class T, class I> using bsr_whole_sv = int(I rows, I block_size, I block_layout, const T* values, const I* columns,
                                                     const I* starts, const I* ends, const T* x, T* y, int diagonal, I base,
                                                     char part, T alpha);
// For n right-hand sides. There are no leading dimensions, so the distance between rows or columns
// of x and y can only follow from `rows`, n and the block size.
template <class T, class I> using bsr_diagonal_sm = int(I row, I rows, I block_size, int layout, I n, const T* x, T* y,
                                                        const diagonal_data<T, I>* diagonal, T alpha);

// Steps of the block LU smoother.
template <class T, class I> using smoother_product = int(I rows, I columns, I block_size, const I* starts, const I* indices,
                                                         const T* values, const T* x, T* y, I base, I block_layout, T alpha,
                                                         T beta);
template <class T, class I> using smoother_diagonal = int(I zero, I rows, I block_size, const T* blocks, const T* x, const T* b,
                                                          T* product);
// `from` isn't const in the fused and triangular steps, so a caller can't count on its contents
// after the call.
template <class T, class I> using smoother_fused = int(I forward, I rows, const T* blocks, I block_size, I first_row, I zero,
                                                       const T* values, const I* starts, const I* columns, T* from, T* to,
                                                       const lu_smoother_optimal_data<T, I>* data);
// Differs from smoother_fused in that the result goes to x, with `work` as an extra vector.
template <class T, class I> using smoother_fused_last = int(I forward, I rows, const T* blocks, I block_size, I first_row,
                                                            I zero, const T* values, const I* starts, const I* columns, T* from,
                                                            T* x, T* work, const lu_smoother_optimal_data<T, I>* data);
// A lower step comes before the upper one: for L U z = r, first L w = r is solved, then U z = w.
// So `to` of this step is what smoother_upper takes as `from`.
template <class T, class I> using smoother_lower = int(I zero, I rows, const T* blocks, I block_size, I block_layout,
                                                       const T* values, const I* starts, const I* indices, T* from, T* to);
// Has `columns` besides, which moves the arguments after it by one place against smoother_lower.
template <class T, class I> using smoother_upper = int(I zero, I rows, I columns, const T* blocks, I block_size, I block_layout,
                                                       const T* values, const I* starts, const I* indices, T* from, T* x);

// Sparse times sparse, in two passes: `_count` stores the length of row i at counts[i + 1], the others fill the rows. `marks`
// and `scratch` belong to the calling thread. The forms for blocks have the block size besides.
template <class T, class I> using spmm_count = void(I first, I last, I* marks, const I* a_starts, const I* a_ends, const T* a,
                                                    const I* a_columns, const I* b_starts, const I* b_ends, const I* b_columns,
                                                    I* counts);
// Runs after the counting pass, which tells how much room c and its columns need. Counts stored
// one place ahead become row starts by a running sum: lengths of 3, 0 and 2 stand as 0, 3, 0, 2
// and turn into 0, 3, 3, 5. Threads can't share `marks`, or one would take another's columns for
// its own.
template <class T, class I> using spmm_fill = void(I n, I dense_rows, I first, I last, I* marks, const I* a_starts,
                                                   const I* a_ends, const T* a, const I* a_columns, const I* b_starts,
                                                   const I* b_ends, const I* b_columns, const T* b, I b_base, I c_base,
                                                   I* c_starts, T* c, I* c_columns);
template <class T, class I> using bsr_spmm_fill = with<spmm_fill<T, I>, I>;
template <class T, class I> using syrk_count = void(I* marks, I* scratch, I first, I last, I x_base, const T* x,
                                                    const I* x_columns, const I* x_starts, const I* x_ends, I y_base,
                                                    const T* y, const I* y_columns, const I* y_starts, const I* y_ends,
                                                    I* counts, std::int64_t* costs);
// Takes the two factors in the same order as syrk_count, so that both passes see the same pattern.
// If they didn't, the rows would not fit the room that was counted.
template <class T, class I> using syrk_fill = void(I* marks, I* scratch, I first, I last, I x_base, const T* x,
                                                   const I* x_columns, const I* x_starts, const I* x_ends, I y_base, const T* y,
                                                   const I* y_columns, const I* y_starts, const I* y_ends, I c_base, T* c,
                                                   I* c_columns, I* c_starts);
template <class T, class I> using bsr_syrk_fill = with<syrk_fill<T, I>, I>;
// Three factors, x, b and y, with the symmetric one in the middle. Each has its own base, as they
// may come from different handles.
template <class T, class I> using sypr_count = void(I* marks, I* scratch, I* order, I first, I last, I x_base, const T* x,
                                                    const I* x_columns, const I* x_starts, const I* x_ends, I b_base,
                                                    const T* b, const I* b_columns, const I* b_starts, const I* b_ends,
                                                    I y_base, const T* y, const I* y_columns, const I* y_starts,
                                                    const I* y_ends, I* counts, std::int64_t* costs);
// Needs `values` besides the integer scratch: a row of x times b has to be kept before it can be
// multiplied by y.
template <class T, class I> using sypr_fill = void(I* marks, I* scratch, T* values, I* order, I first, I last, I rows, I x_base,
                                                   const T* x, const I* x_columns, const I* x_starts, const I* x_ends, I b_base,
                                                   const T* b, const I* b_columns, const I* b_starts, const I* b_ends, I y_base,
                                                   const T* y, const I* y_columns, const I* y_starts, const I* y_ends, I c_base,
                                                   T* c, I* c_columns, I* c_starts);
// Written out since `with` wouldn't do: it lacks the `rows` of sypr_fill as well as having the
// block size at the end.
template <class T, class I> using bsr_sypr_fill = void(I* marks, I* scratch, T* values, I* order, I first, I last, I x_base,
                                                       const T* x, const I* x_columns, const I* x_starts, const I* x_ends,
                                                       I b_base, const T* b, const I* b_columns, const I* b_starts,
                                                       const I* b_ends, I y_base, const T* y, const I* y_columns,
                                                       const I* y_starts, const I* y_ends, I c_base, T* c, I* c_columns,
                                                       I* c_starts, I block_size);

// Sums, one row a call: every array begins at that row.
template <class T, class I> using add_sorted = void(I block_size, I columns, I a_base, I b_base, I c_base, I a_layout,
                                                    I b_layout, I c_layout, const I* a_start, const I* a_end,
                                                    const I* a_columns, const T* a, const I* b_start, const I* b_end,
                                                    const I* b_columns, const T* b, I* c_columns, T* c, T alpha);
// Two sorted rows can be merged by walking along both: columns 1, 4 and 2, 4 give 1, 2, 4. Without
// an order a column that comes up again has to be looked up, which is what `work` is for. Neither
// form returns a length, so the room for the row must be known before.
template <class T, class I> using add_unsorted = void(I block_size, I columns, I a_base, I b_base, I c_base, I a_layout,
                                                      I b_layout, I c_layout, const I* a_start, const I* a_end,
                                                      const I* a_columns, const T* a, const I* b_start, const I* b_end,
                                                      const I* b_columns, const T* b, I* c_columns, T* c, I* work, T alpha);

// Sparse times sparse into a dense matrix. spmmd has one row of A a call; forms with alpha take it last.
template <class T, class I> using spmmd_rows = int(I count, const I* a_columns, const T* a, I n, I b_base, const T* b,
                                                   const I* b_starts, const I* b_ends, const I* b_columns, T* c, T beta);
// Ends in beta, then alpha.
template <class T, class I> using spmmd_rows_alpha = with<spmmd_rows<T, I>, T>;
// With c stored by columns, neighbours in a row of c stand `ldc` apart: column 3 is at c[3 * ldc].
// There is no argument for beta or the base of b, so the caller has to deal with both.
template <class T, class I> using spmmd_columns = int(I count, const I* a_columns, const T* a, const T* b, const I* b_starts,
                                                      const I* b_ends, const I* b_columns, T* c, I ldc);
template <class T, class I> using spmmd_columns_alpha = with<spmmd_columns<T, I>, T>;
// Each matrix has its own block layout, as the two may differ. The scalars end in beta, alpha, as
// in spmmd_rows_alpha.
template <class T, class I> using bsr_spmmd_rows = int(I count, const I* a_columns, const T* a, I n, I b_base, const T* b,
                                                       const I* b_starts, const I* b_ends, const I* b_columns, T* c, I a_layout,
                                                       I b_layout, I block_size, I ldc, T beta, T alpha);
// Like spmmd_columns it has no beta.
template <class T, class I> using bsr_spmmd_columns = int(I count, const I* a_columns, const T* a, const T* b,
                                                          const I* b_starts, const I* b_ends, const I* b_columns, T* c, I ldc,
                                                          I a_layout, I b_layout, I block_size, T alpha);
// The factor and its transpose both come as rows, a and t. `scratch` is written to, so calls on
// several threads need one each.
template <class T, class I> using syrkd = void(I first, I last, I m, I a_base, const T* a, const I* a_columns,
                                               const I* a_starts, const I* a_ends, I t_base, const T* t, const I* t_columns,
                                               const I* t_starts, const I* t_ends, I* scratch, T* c, I ldc, T beta);
// Here alpha stands before beta, while spmmd_rows_alpha has it last, so `with` can't make this
// one. Both are of type T and a swap would compile.
template <class T, class I> using syrkd_alpha = void(I first, I last, I m, I a_base, const T* a, const I* a_columns,
                                                     const I* a_starts, const I* a_ends, I t_base, const T* t,
                                                     const I* t_columns, const I* t_starts, const I* t_ends, I* scratch, T* c,
                                                     I ldc, T alpha, T beta);
// Needs no transposed matrix: the product is a sum over the rows of a, each giving the products of
// its entries in pairs. A row with 2 in column 0 and 3 in column 2 adds 4 at (0, 0), 6 at (0, 2)
// and 9 at (2, 2).
template <class T, class I> using syrkd_transposed = void(I first, I last, I k, I base, const T* a, const I* columns,
                                                          const I* starts, const I* ends, T* c, I ldc, T beta);
template <class T, class I> using syrkd_transposed_alpha = void(I first, I last, I k, I base, const T* a, const I* columns,
                                                                const I* starts, const I* ends, T* c, I ldc, T alpha, T beta);
// The middle factor b is dense. `scratch` holds elements and not indices here, and again belongs
// to one call at a time.
template <class T, class I> using syprd = void(I first, I last, I m, I k, I base, const T* a, const I* columns, const I* starts,
                                               const I* ends, const T* b, I ldb, T* c, I ldc, T* scratch, T alpha, T beta);

// Gauss-Seidel steps and solves over a task graph: one task a call, in slices of `height` rows, the last of `rest` rows unless
// that is 0. Arrays begin at the task's first slice or row, `x` is whole; `in_` arrays have the entries that stand by rows.
template <class T, class I> using symgs = int(I rows, I base, const T* values, const I* starts, const I* ends, const I* columns,
                                              const T* b, T* x, descriptor, T alpha);
// Like symgs, but with y besides for the product with the new x, which saves a separate pass over
// the matrix.
template <class T, class I> using symgs_mv = int(I rows, I base, const T* values, const I* starts, const I* ends,
                                                 const I* columns, const T* b, T* x, T* y, descriptor, T alpha);
// In slices of 8, 20 rows are 3 slices with a rest of 4, and 24 rows are 3 slices with a rest of
// 0, not 8.
template <class T, class I> using forward_product = void(I height, I slices, I rest, const I* columns, const T* values,
                                                         const I* starts, const T* x, T* product);
// x is whole because columns lead to any row, while `x_task` begins at the task's own first row:
// if that is row 96, x_task[0] belongs to x[96].
template <class T, class I> using backward_product = void(I height, I slices, I rest, const I* columns, const T* values,
                                                          const I* starts, const T* x, T* y, const T* x_task,
                                                          const T* diagonal);
// Reads elements of x that other tasks have solved for, so a task may only start when those that
// it depends on are done. Only the forward solve takes `outer_widths`, so the two lists of
// arguments are not interchangeable.
template <class T, class I> using forward_solve = void(I height, I slices, I rest, const I* columns, const T* values,
                                                       const I* starts, const I* outer_widths, const I* in_masks,
                                                       const I* in_starts, const I* in_columns, const T* in_values, const T* b,
                                                       T* x, T* x_task);
// Goes through the graph the other way: the tasks that come last in a forward solve are the first
// here.
template <class T, class I> using backward_solve = void(I height, I slices, I rest, const I* columns, const T* values,
                                                        const I* starts, const I* in_masks, const I* in_starts,
                                                        const I* in_columns, const T* in_values, const T* b, T* x, T* x_task);
// Then the reciprocal diagonal; in front of it the sweep vector, the product vector, or y.
template <class T, class I> using forward_solve_scaled = with<forward_solve<T, I>, const T*>;
// Appended are the sweep vector, which is written, and then the reciprocal diagonal. With
// reciprocals a row ends in a product instead of a division: a diagonal element of 4 is passed as
// 0.25.
template <class T, class I> using forward_sweep = with<forward_solve<T, I>, T*, const T*>;
// One more vector that is only read stands before the reciprocal diagonal. Both have the type
// const T*, so a swap would compile.
template <class T, class I> using forward_sweep_add = with<forward_solve<T, I>, T*, const T*, const T*>;
template <class T, class I> using backward_sweep = with<backward_solve<T, I>, const T*>;
// y comes before the reciprocal diagonal, so that backward_sweep and this one differ in the place
// of their last argument.
template <class T, class I> using backward_sweep_mv = with<backward_solve<T, I>, T*, const T*>;
// The whole solve on one thread; the one for upper triangles gets `first_row`, `b` and `reciprocal` from the last slice on.
template <class T, class I> using whole_solve = void(I slices, const I* first_row, const I* first_slice, const I* starts,
                                                     const I* columns, const T* values, const T* b, T* x, const T* reciprocal);
// No size is passed, so the order of the tile is fixed in the kernel, and the caller has to choose
// the kernel that fits.
template <class T, class I> using dense_solve = void(const T* tile, const T* b, T* x, const T* reciprocal);
// Products from what the Gauss-Seidel analysis keeps.
template <class T, class I> using symgs_data_mv_whole = void(const diagonal_data<T, I>*, const symgs_optimal_data<T, I>*,
                                                             descriptor, const T* x, T* y);
template <class T, class I> using symgs_data_mv = with<symgs_data_mv_whole<T, I>, I>;  // the thread's number
template <class T, class I> using symgs_data_dotmv_whole = with<symgs_data_mv_whole<T, I>, T*>;
// The thread's number comes first, then the address for the dot product. One thread can only give
// its share of that.
template <class T, class I> using symgs_data_dotmv = with<symgs_data_mv_whole<T, I>, I, T*>;
// The addresses have no element types, so the compiler can't check their order; caller and kernel
// have to agree on it.
template <class T, class I> using all_mv = void(I, I, I, void*, void*, void*, void*, void*, void*, void*, void*, void*, void*);
// The address for the dot product goes last.
template <class T, class I> using all_dotmv = with<all_mv<T, I>, void*>;

// Without a known meaning.
template <class T, class I> using placeholder = void(I, T);
template <class T, class I> using ee_init = addresses<1, std::int64_t>;

}  // namespace nuq::family::handle
