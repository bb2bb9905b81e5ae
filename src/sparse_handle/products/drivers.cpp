/*
 * Runs the kernels of products on threads, by dividing a matrix's stored lines into parts. Where a
 * line writes just its own places of the result, for_own_lines lets kernels write there directly
 * and apply beta themselves. Where lines may write anywhere, scatter_lines hands each part an
 * output and takes beta, and the kernels get a beta of one. Some kernels want whole arrays with
 * absolute line numbers, others pointers moved to their first line, so offsets and kernel must be
 * changed together.
 */
#include "sparse_handle/products/drivers.hpp"

#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/products/dot.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/products/scattered_lines.hpp"

namespace nuq {
namespace {

template <class I>
constexpr I first(range lines) {
  return static_cast<I>(lines.start);
}
template <class I>
constexpr I last(range lines) {
  return static_cast<I>(lines.end());
}

// Caps the threads of a scattered product at most_copies, but just while nuq_serv_get_dynamic() is
// on; otherwise the full number stands.
int copies_now() {
  const int threads = nuq_serv_get_max_threads();
  return threads > most_copies && nuq_serv_get_dynamic() ? most_copies : threads;
}

// Settled at compile time, so csr and csc share the two methods below and differ in this pointer
// alone.
template <class T, class I, storage_format format>
inline constexpr auto* line_kernel =
    format == storage_format::csr ? sparse_kernel::csr_mv_def_ker<T, I> : sparse_kernel::csc_mv_def_ker<T, I>;

}  // namespace

template <storage_format format>
template <class T, class I>
int compressed_lines<format>::own_mv(int operation, I lines, I, sparse_matrix_descriptor of, I base, const T* values,
                                     const I* indices, const I* starts, const I* ends, const T* x, T* y, T alpha, T beta) {
  for_own_lines(parts_of<T>(static_cast<const I*>(nullptr), starts, ends, lines), [&](range part) {
    line_kernel<T, I, format>(first<I>(part), last<I>(part), base, starts, ends, indices, values, x, y, operation, of, alpha,
                              beta);
  });
  return NUQ_SPARSE_SUCCESS;
}

template <storage_format format>
template <class T, class I>
int compressed_lines<format>::scattered_mv(int operation, I lines, I length, sparse_matrix_descriptor of, I base,
                                           const T* values, const I* indices, const I* starts, const I* ends, const T* x, T* y,
                                           T alpha, T beta) {
  const sized_parts work = scattered_parts<T, I>(copies_now(), entries_about(starts, ends, lines));
  // beta goes to scatter_lines and the kernels get one instead: several parts may add to the same
  // place of y, and each would scale again. The 1 before length is the block size, which
  // xbsr_mv_t_def passes in that position.
  scatter_lines<T, I>(work, {starts, ends, indices, base, lines, 1, length}, beta, y, [&](range part, T* output) {
    line_kernel<T, I, format>(first<I>(part), last<I>(part), base, starts, ends, indices, values, x, output, operation, of,
                              alpha, T{1});
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int xbsr_mv_n_def(int operation, I rows, I, sparse_matrix_descriptor of, I block_layout, I block_size, I base, const T* values,
                  const I* indices, const I* starts, const I* ends, const T* x, T* y, T alpha, T beta) {
  // Widened before multiplying: blocks of order 50000 have 2.5 billion elements, more than a
  // signed 32-bit integer holds.
  const index_t elements = index_t{block_size} * block_size;
  for_own_lines(parts_of<T>(static_cast<const I*>(nullptr), starts, ends, rows, elements), [&](range part) {
    sparse_kernel::bsr_mv_def_ker<T, I>(first<I>(part), last<I>(part), base, starts, ends, indices, values, x, y, operation, of,
                                        block_layout, block_size, alpha, beta);
  });
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int xbsr_mv_t_def(int operation, I rows, I columns, sparse_matrix_descriptor of, I block_layout, I block_size, I base,
                  const T* values, const I* indices, const I* starts, const I* ends, const T* x, T* y, T alpha, T beta) {
  // columns counts blocks, but y is made of elements: 1000 columns of blocks of order 4 make a
  // length of 4000.
  const index_t elements = index_t{block_size} * block_size, length = index_t{columns} * block_size;
  // Unlike copies_now, this caps the copies whatever nuq_serv_get_dynamic() says.
  const int most = std::min(nuq_serv_get_max_threads(), most_copies);
  const sized_parts work = scattered_parts<T, I>(most, entries_about(starts, ends, rows), elements);
  scatter_lines<T, I>(work, {starts, ends, indices, base, rows, block_size, length}, beta, y, [&](range part, T* output) {
    sparse_kernel::bsr_mv_def_ker<T, I>(first<I>(part), last<I>(part), base, starts, ends, indices, values, x, output,
                                        operation, of, block_layout, block_size, alpha, T{1});
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int xcsr_ng_n_mv(I rows, I, const I* starts, const I* indices, const T* values, const T* x, T* y, const I* partition, I base,
                 T alpha, T beta) {
  // With a beta of zero the old y has no part in the result, so that case has a kernel to itself.
  const auto kernel = beta == T{} ? sparse_kernel::csr_ng_n_mv_ker<T, I> : sparse_kernel::csr_ng_n_mv_ker_beta<T, I>;
  for_own_lines(parts_of<T>(partition, starts, starts + 1, rows), [&](range part) {
    // Where the entries of the part's first line begin, counted from 0: 10 for a start of 11 and a
    // base of 1.
    const index_t from = part.start, position = starts[from] - base;
    // The kernel without values is given whole y and starts, but the other one has both moved to
    // its first line; mixing these up would shift the result. x - base lets indices address x as
    // they are: with a base of 1, index 1 reaches x[0].
    if (!values)
      sparse_kernel::csr_ng_n_mv_ker_b<T, I>(first<I>(part), last<I>(part), base, y, x - base, starts, indices + position, beta,
                                             alpha);
    else if (part.length > 0)
      kernel(first<I>(part), last<I>(part), base, y + from, x - base, values + position, starts + from, indices + position,
             beta, alpha);
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int xcsr_ng_t_mv(I rows, I columns, const I* starts, const I* indices, const T* values, const T* x, T* y, const I*, I base,
                 T alpha, T beta) {
  const sized_parts work = scattered_parts<T, I>(copies_now(), entries_about(starts, starts + 1, rows));
  scatter_lines<T, I>(work, {starts, starts + 1, indices, base, rows, 1, columns}, beta, y, [&](range part, T* output) {
    // For an empty part, starts isn't read and the position is 0.
    const index_t from = part.start, position = part.length > 0 ? starts[from] - base : 0;
    // This kernel is told how many lines it has, not which, so x, starts, values and indices begin
    // at the part's first line. x moves along because in the transposed product a line takes one
    // element of x, while output stays whole, since entries may go to any column.
    sparse_kernel::csr_ng_t_mv_ker<T, I>(static_cast<I>(part.length), columns, base, output, x + from, values + position,
                                         starts + from, indices + position, T{1}, alpha);
  });
  return NUQ_SPARSE_SUCCESS;
}

// y and the dot product come from one pass: a kernel writes its own lines of y and leaves its
// share of the sum, and sum_of_parts adds the shares. Unlike xcsr_ng_n_mv, this has no kernel for
// null values, so they must be given.
template <class T, class I>
int xcsr_ng_n_dotmv(I rows, I, const I* starts, const I* indices, const T* values, const T* x, T* y, T* d, const I* partition,
                    I base, T alpha, T beta) {
  const auto kernel = beta == T{} ? sparse_kernel::csr_ng_n_dotmv_ker<T, I> : sparse_kernel::csr_ng_n_dotmv_ker_beta<T, I>;
  const line_parts<I> parts = parts_of_sum<T>(partition, starts, starts + 1, rows);
  *d = sum_of_parts<T>(parts.threads, parts.count, [&](int part) {
    const range own = parts[part];
    T share{};
    // An empty part adds zero to the sum, and no pointers are moved for it.
    if (own.length < 1) return share;
    const index_t from = own.start, position = starts[from] - base;
    kernel(first<I>(own), last<I>(own), base, y + from, &share, x - base, values + position, starts + from, indices + position,
           beta, alpha);
    return share;
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int xbsr_ng_n_mv(I rows, I, I block_size, const I* starts, const I* indices, const T* values, const T* x, T* y,
                 const I* partition, I base, I block_layout, T alpha, T beta) {
  // Indexed by the block layout, where zero means the first kernel and anything else the second.
  static constexpr std::array by_layout{sparse_kernel::bsr0ng_n_mv_ker<T, I>, sparse_kernel::bsr1ng_n_mv_ker<T, I>};
  const auto kernel = by_layout[block_layout != 0];
  for_own_lines(parts_of<T>(partition, starts, starts + 1, rows, index_t{block_size} * block_size), [&](range part) {
    kernel(first<I>(part), last<I>(part), block_size, base, y, x, values, starts, indices, beta, alpha);
  });
  return NUQ_SPARSE_SUCCESS;
}

namespace {

// bsr_nt_n_mv and xbsr_nblt_n_mv differ in their kernels alone and share this loop. Lines are
// taken to end where the next ones start, so the matrix must be packed. Which triangle counts is
// left to the kernel, through the descriptor.
template <class T, class I>
int own_triangle_lines(family::handle::bsr_triangle_mv<T, I>* kernel, I rows, I block_size, const I* starts, const I* indices,
                       const T* values, const T* x, T* y, const I* partition, I base, sparse_matrix_descriptor of, T alpha,
                       T beta) {
  for_own_lines(parts_of<T>(partition, starts, starts + 1, rows, index_t{block_size} * block_size), [&](range part) {
    kernel(first<I>(part), last<I>(part), block_size, base, y, x, values, starts, indices, of, beta, alpha);
  });
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace

template <class T, class I>
int bsr_nt_n_mv(I rows, I, I block_size, const I* starts, const I* indices, const T* values, const T* x, T* y,
                const I* partition, I base, I block_layout, sparse_matrix_descriptor of, T alpha, T beta) {
  static constexpr std::array by_layout{sparse_kernel::bsr0nt_n_mv_ker<T, I>, sparse_kernel::bsr1nt_n_mv_ker<T, I>};
  return own_triangle_lines<T, I>(by_layout[block_layout != 0], rows, block_size, starts, indices, values, x, y, partition,
                                  base, of, alpha, beta);
}
template <class T, class I>
int xbsr_nblt_n_mv(I rows, I, I block_size, const I* starts, const I* indices, const T* values, const T* x, T* y,
                   const I* partition, I base, I block_layout, sparse_matrix_descriptor of, T alpha, T beta) {
  // The same choice as in bsr_nt_n_mv, from another pair of kernels.
  static constexpr std::array by_layout{sparse_kernel::bsr0nblt_n_mv_ker<T, I>, sparse_kernel::bsr1nblt_n_mv_ker<T, I>};
  return own_triangle_lines<T, I>(by_layout[block_layout != 0], rows, block_size, starts, indices, values, x, y, partition,
                                  base, of, alpha, beta);
}

template <class T, class I>
int csr_ng_n_mm_c(I rows, I, I n, const T* values, const I* indices, const I* starts, const I* ends, const T* b, I ldb, T* c,
                  I ldc, I base, const I* partition, T alpha, T beta) {
  // A part takes whole rows of C, across all n columns, so n goes into the measure of the work.
  for_own_lines(parts_of<T>(partition, starts, ends, rows, 1, n), [&](range part) {
    sparse_kernel::csr_ng_n_mm_c_ker<T, I>(first<I>(part), last<I>(part), n, values, indices, starts, ends, b, ldb, c, ldc,
                                           base, alpha, beta);
  });
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int csr_ng_n_mm_f(I rows, I, I n, const T* values, const I* indices, const I* starts, const I* ends, const T* b, I ldb, T* c,
                  I ldc, I base, const I* partition, T alpha, T beta) {
  // A kernel gets a range of lines and a range of columns here. b and c move to the first of those
  // columns, but not to the first line, which the kernel finds by its number.
  for_own_lines_by_columns(parts_of<T>(partition, starts, ends, rows, 1, n), n, [&](range part, range columns) {
    const index_t j = columns.start;
    // b also moves back by the base, so that indices need no change: for column 8, an ldb of 100
    // and a base of 1 it is b + 799, and index 1 reaches b[800], the top of that column.
    sparse_kernel::csr_ng_n_mm_f_ker<T, I>(first<I>(part), last<I>(part), static_cast<I>(columns.length), values, indices,
                                           starts, ends, b + j * ldb - base, ldb, c + j * ldc, ldc, base, alpha, beta);
  });
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int bsr_ng_n_mm(I rows, I columns, I n, I block_size, I block_layout, const I* starts, const I* indices, const T* values,
                I by_columns, const T* b, I ldb, T* c, I ldc, const I* partition, I base, T alpha, T beta) {
  // by_columns tells the layout of B and C, and block_layout that of the blocks. The kernel takes
  // both along with the base, so they can be combined without the pairing that the classic kernels
  // ask for.
  for_own_lines(parts_of<T>(partition, starts, starts + 1, rows, index_t{block_size} * block_size, n), [&](range part) {
    sparse_kernel::bsr_ng_n_mm_rows<T, I>(first<I>(part), last<I>(part), columns, n, block_size, block_layout, starts, indices,
                                          values, by_columns, b, ldb, c, ldc, base, alpha, beta);
  });
  return NUQ_SPARSE_SUCCESS;
}

// Gives dot_of the shape of an exported driver, with the result through a pointer. For complex
// types it is x that is conjugated, so exchanging x and y changes the result.
template <class T, class I>
void dot(I n, const T* x, const T* y, T* d) {
  *d = dot_of<T>(n, x, y);
}

// Procedures in other files call these.
#define NUQ_INSTANTIATE_LINES(p, T, w, I)                                         \
  template decltype(csr_lines::own_mv<T, I>) csr_lines::own_mv<T, I>;             \
  template decltype(csc_lines::own_mv<T, I>) csc_lines::own_mv<T, I>;             \
  template decltype(csr_lines::scattered_mv<T, I>) csr_lines::scattered_mv<T, I>; \
  template decltype(csc_lines::scattered_mv<T, I>) csc_lines::scattered_mv<T, I>;
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE_LINES)
#define NUQ_INSTANTIATE_WIDTHS(T, name)                           \
  template decltype(name<T, std::int32_t>) name<T, std::int32_t>; \
  template decltype(name<T, std::int64_t>) name<T, std::int64_t>;
#define NUQ_INSTANTIATE(name, type)    \
  NUQ_INSTANTIATE_WIDTHS(float, name)  \
  NUQ_INSTANTIATE_WIDTHS(double, name) \
  NUQ_INSTANTIATE_WIDTHS(cfloat, name) \
  NUQ_INSTANTIATE_WIDTHS(cdouble, name)
NUQ_PRODUCT_DRIVERS(NUQ_INSTANTIATE)

}  // namespace nuq

// The list of drivers is expanded twice, to instantiate them and to export them under their own
// names, so a driver added to it gets both. The members of csr_lines and csc_lines are exported
// one by one below, with names that tell the storage and the way of writing y.
#define NUQ_EXPORT_DRIVER(name, type) NUQ_SPARSE_EXPORT(name, name)
NUQ_PRODUCT_DRIVERS(NUQ_EXPORT_DRIVER)
NUQ_SPARSE_EXPORT(xcsr_mv_n_def, csr_lines::own_mv)
NUQ_SPARSE_EXPORT(xcsc_mv_n_def, csc_lines::own_mv)
NUQ_SPARSE_EXPORT(xcsr_mv_t_def, csr_lines::scattered_mv)
NUQ_SPARSE_EXPORT(xcsc_mv_t_def, csc_lines::scattered_mv)
NUQ_SPARSE_EXPORT(dot, dot)
