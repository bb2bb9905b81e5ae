// Products with a vector that nothing has been prepared for: straight from the matrix as the caller gave it.

#include "sparse_blas/operands.hpp"
#include "sparse_handle/products/calls.hpp"
#include "sparse_handle/products/dot.hpp"
#include "sparse_handle/products/drivers.hpp"

namespace nuq {
namespace {

constexpr bool is_mirrored(int type) { return type == NUQ_SPARSE_SYMMETRIC || type == NUQ_SPARSE_HERMITIAN; }
constexpr bool is_diagonal(int type) { return type == NUQ_SPARSE_DIAGONAL || type == NUQ_SPARSE_BLOCK_DIAGONAL; }

// The result's places that a line writes are its own, or any.
constexpr bool writes_own_lines(int type, bool lines_are_rows) {
  // A mirrored entry at row 2 and column 5 adds to y[2] and y[5], so its line reaches into the
  // places of others. Lines that are columns do so too, unless just the diagonal counts.
  return is_diagonal(type) || (!is_mirrored(type) && lines_are_rows);
}

// How many lines take part in the product, and y behind them.
template <class T, class I>
I lines_of_product(const storage_record<T, I>& a, int type, bool lines_are_rows, T beta, T* y) {
  // A diagonal matrix with more rows than columns has places of y behind its last diagonal block:
  // 4 by 2 blocks of order 3 leave y[6] to y[11]. y is described to diagonal_length as a dense
  // matrix by rows, block_size wide, so that one row of it is one block.
  if (!is_diagonal(type) || a.rows == a.columns) return a.lines();
  const I rows_of_y = lines_are_rows ? a.lines() : a.width(), other_side = lines_are_rows ? a.width() : a.lines();
  return sparse_operands::diagonal_length(rows_of_y, other_side, a.block_size, true, beta, y, a.block_size);
}

template <class T, class I>
int bsr_mv(const storage_record<T, I>& a, bool lines_are_rows, const vector_product<T, I>& p) {
  if (a.lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  // This driver takes neither ends nor a descriptor, hence the conditions of packed lines and a
  // general matrix. Its partition is null, as nothing has been prepared.
  if (p.of.type == NUQ_SPARSE_GENERAL && lines_are_rows && a.is_packed())
    return xbsr_ng_n_mv<T, I>(a.rows, a.columns, a.block_size, a.starts.get(), a.indices.get(), a.values.get(), p.x, p.y,
                              nullptr, a.base, a.block_layout, p.alpha, p.beta);
  const auto driver = writes_own_lines(p.of.type, lines_are_rows) ? xbsr_mv_n_def<T, I> : xbsr_mv_t_def<T, I>;
  const I rows = lines_of_product(a, p.of.type, lines_are_rows, p.beta, p.y);
  return driver(p.operation, rows, a.columns, p.of, a.block_layout, a.block_size, a.base, a.values.get(), a.indices.get(),
                a.starts.get(), a.ends(), p.x, p.y, p.alpha, p.beta);
}

// Columns are the rows of the transposed matrix.
template <class T, class I>
int compressed_mv(const storage_record<T, I>& a, bool lines_are_rows, const vector_product<T, I>& p) {
  const bool conjugated = p.operation == NUQ_SPARSE_CONJUGATED;
  // The two drivers for this case aren't told the operation: they multiply by rows or scatter by
  // columns, but can't conjugate.
  const bool is_plain = p.of.type == NUQ_SPARSE_GENERAL && a.is_packed() && !conjugated;
  if (is_plain && lines_are_rows)
    return xcsr_ng_n_mv<T, I>(a.lines(), a.width(), a.starts.get(), a.indices.get(), a.values.get(), p.x, p.y, nullptr, a.base,
                              p.alpha, p.beta);
  // Comes after the first driver because that one has a kernel for matrices without values; the
  // ways below are closed to them.
  if (a.lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  if (is_plain)
    return xcsr_ng_t_mv<T, I>(a.lines(), a.width(), a.starts.get(), a.indices.get(), a.values.get(), p.x, p.y, nullptr, a.base,
                              p.alpha, p.beta);
  const bool own = writes_own_lines(p.of.type, lines_are_rows), by_columns = a.format == storage_format::csc;
  const auto driver = own ? (by_columns ? csc_lines::own_mv<T, I> : csr_lines::own_mv<T, I>)
                          : (by_columns ? csc_lines::scattered_mv<T, I> : csr_lines::scattered_mv<T, I>);
  // An own-line driver scales y in the lines it is given, so what lies behind them is dealt with
  // here.
  const I lines = lines_of_product(a, p.of.type, lines_are_rows, p.beta, p.y);
  return driver(p.operation, lines, a.width(), p.of, a.base, a.values.get(), a.indices.get(), a.starts.get(), a.ends(), p.x,
                p.y, p.alpha, p.beta);
}

}  // namespace

template <class T, class I>
int default_mv(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x, T beta,
               T* y) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !is_meaningful(of, *handle)) return NUQ_SPARSE_INVALID;
  if (matrix->coo) return coo_mv<T, I>(*matrix->coo, {operation, alpha, of, x, beta, y});
  if (!matrix->storage) return NUQ_SPARSE_INTERNAL;
  // Makes a conjugated real product plain, so that compressed_mv can use the drivers that don't
  // conjugate. Coordinates have left by now, and named_form does the same for them.
  if (!is_complex<T> && operation == NUQ_SPARSE_CONJUGATED) operation = NUQ_SPARSE_TRANSPOSED;
  // Stored lines are rows of op(A) for csr as it is, and for csc transposed or conjugated;
  // otherwise they are its columns. Blocks go with csr here.
  const bool lines_are_rows = (operation == NUQ_SPARSE_AS_IS) != (matrix->format == storage_format::csc);
  const auto multiply = matrix->format == storage_format::bsr ? bsr_mv<T, I> : compressed_mv<T, I>;
  return multiply(*matrix->storage, lines_are_rows, {operation, alpha, of, x, beta, y});
}

template <class T, class I>
int default_dotmv(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, const T* x,
                  T beta, T* y, T* d) {
  const int status = default_mv(operation, alpha, handle, of, x, beta, y);
  // y has to be finished first, as the sum is over the new y. Its length is the rows of op(A), and
  // x must have as many elements. On failure d is left as it was.
  if (status == NUQ_SPARSE_SUCCESS) *d = dot_of(sizes_of(*typed<T>(handle), operation).rows, x, y);
  return status;
}

#define NUQ_INSTANTIATE(p, T, w, I)                     \
  template decltype(default_mv<T, I>) default_mv<T, I>; \
  template decltype(default_dotmv<T, I>) default_dotmv<T, I>;
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

// For nodes, though no inspector installs them: the usual way serves such calls anyway.
template <class T, class I>
int default_csr_mv(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                   sparse_matrix_descriptor of, const T* x, T beta, T* y) {
  return default_mv(operation, alpha, handle, of, x, beta, y);
}
// The node is ignored here too, and d is set just on success, as default_dotmv has it.
template <class T, class I>
int default_csr_dotmv(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                      sparse_matrix_descriptor of, const T* x, T beta, T* y, T* d) {
  return default_dotmv(operation, alpha, handle, of, x, beta, y, d);
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(default_mv_procedure, default_mv)
NUQ_SPARSE_EXPORT(default_csr_mv, default_csr_mv)
NUQ_SPARSE_EXPORT(default_csr_dotmv, default_csr_dotmv)
