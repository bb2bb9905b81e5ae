// Products with dense matrices that nothing has been prepared for.

#include "sparse_blas/operands.hpp"
#include "sparse_handle/products/calls.hpp"
#include "sparse_handle/products/classic.hpp"
#include "sparse_handle/products/classic_blocks.hpp"
#include "sparse_handle/products/drivers.hpp"
#include "sparse_handle/products/form_of.hpp"

namespace nuq {
namespace {

// The form under which a driver has its name: real types have no conjugated forms.
template <class T>
constexpr form named_form(int operation, const sparse_matrix_descriptor& of, bool lines_are_columns, int base, int layout) {
  sparse_matrix_descriptor named = of;
  if (!is_complex<T>) {
    if (of.type == NUQ_SPARSE_HERMITIAN) named.type = NUQ_SPARSE_SYMMETRIC;
    if (operation == NUQ_SPARSE_CONJUGATED) operation = NUQ_SPARSE_TRANSPOSED;
  }
  form f = form_of(operation, named, lines_are_columns);
  // General and diagonal matrices have no triangle to choose, so upper is cleared whatever the
  // descriptor's fill says. A unit diagonal is the same matrix transposed or conjugated, so it is
  // looked up as 'n'.
  if (f.kind == 'g' || f.kind == 'd') f.upper = false;
  if (f.kind == 'd' && f.unit) f.operation = 'n';
  f.base = base;
  f.layout = layout == NUQ_SPARSE_ROW_MAJOR ? 'c' : 'f';
  return f;
}

// The classic routines of these storages have dense matrices by rows for indices from 0, and by columns for those from 1.
constexpr bool pairs(int base, int layout) { return (base == 0) == (layout == NUQ_SPARSE_ROW_MAJOR); }

// Serves csr and csc with the csr drivers: columns are handed over as the rows of the transposed
// matrix, and named_form is told so, to name the operation accordingly. A form that lacks a driver
// is refused through its null slot, before C is touched.
template <class T, class I>
int compressed_mm(const storage_record<T, I>& a, const dense_product<T, I>& p) {
  const bool by_columns = a.format == storage_format::csc;
  if (by_columns && !pairs(a.base, p.layout)) return NUQ_SPARSE_NOT_SUPPORTED;
  form f = named_form<T>(p.operation, p.of, by_columns, a.base, p.layout);
  // Transposing changes neither symmetric nor diagonal matrices, so here the form 's' can take the
  // driver of 'c'.
  if (f.operation == 's' && (f.kind == 's' || f.kind == 'd')) f.operation = 'c';
  const auto driver = classic_drivers<T, I, classic_storage::csr>[slot(f)];
  if (!driver) return NUQ_SPARSE_NOT_SUPPORTED;
  I lines = a.lines(), width = a.width();
  // Of a diagonal matrix that isn't square, the shorter side takes part: 3 lines of a 5 by 3
  // matrix. The rows of C behind it, 2 here, get nothing from A, so diagonal_length is given beta
  // and C as well.
  if (f.kind == 'd' && lines != width) {
    const bool as_is = p.operation == NUQ_SPARSE_AS_IS;
    lines = width = sparse_operands::diagonal_length(as_is ? a.rows : a.columns, as_is ? a.columns : a.rows, p.n,
                                                     p.layout == NUQ_SPARSE_ROW_MAJOR, p.beta, p.c, p.ldc);
  }
  // Positions count from the first line's start there.
  const index_t before = lines > 0 ? index_t{a.starts[0]} - a.base : 0;
  driver(&lines, &p.n, &width, &p.alpha, a.values.get() + before, a.indices.get() + before, a.starts.get(), a.ends(), p.b,
         &p.ldb, p.c, &p.ldc, &p.beta);
  return NUQ_SPARSE_SUCCESS;
}

// Exchanged indices make the transposed matrix.
template <class T, class I>
int coo_mm(const coo_record<T, I>& a, const dense_product<T, I>& p) {
  // Row 1, column 5 of a 4 by 6 matrix becomes row 5, column 1 of a 6 by 4 one, with no entry
  // moved. A conjugate transposed Hermitian matrix is itself, so its indices stay as they are.
  const bool exchanged =
      p.operation == NUQ_SPARSE_TRANSPOSED || (p.operation == NUQ_SPARSE_CONJUGATED && p.of.type != NUQ_SPARSE_HERMITIAN);
  form f = named_form<T>(p.operation, p.of, exchanged, a.base, p.layout);
  // The exchange has already done a transposition, and the conjugate transposed matrix is the
  // matrix itself, so what remains is the plain product.
  if (f.kind == 'h') f.operation = 'n';
  const auto driver = classic_drivers<T, I, classic_storage::coo>[slot(f)];
  if (!driver) return NUQ_SPARSE_NOT_SUPPORTED;
  const auto& rows = exchanged ? a.column_indices : a.row_indices;
  const auto& columns = exchanged ? a.row_indices : a.column_indices;
  const I m = exchanged ? a.columns : a.rows, k = exchanged ? a.rows : a.columns;
  driver(&m, &p.n, &k, &p.alpha, a.values.get(), rows.get(), columns.get(), &a.nonzeros, p.b, &p.ldb, p.c, &p.ldc, &p.beta);
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int storage_mm(const storage_record<T, I>& a, const dense_product<T, I>& p) {
  const bool by_rows = p.layout == NUQ_SPARSE_ROW_MAJOR;
  // bsr_ng_n_mm has no argument for ends and takes a line to end where the next one starts, so
  // gaps between lines rule it out.
  const bool as_stored = p.of.type == NUQ_SPARSE_GENERAL && p.operation == NUQ_SPARSE_AS_IS && a.is_packed();
  if (a.format == storage_format::bsr) {
    if (as_stored)
      return bsr_ng_n_mm<T, I>(a.rows, a.columns, p.n, a.block_size, a.block_layout, a.starts.get(), a.indices.get(),
                               a.values.get(), !by_rows, p.b, p.ldb, p.c, p.ldc, nullptr, a.base, p.alpha, p.beta);
    // The classic block kernels have the base tied to the layout, while bsr_ng_n_mm takes them
    // separately.
    return pairs(a.base, p.layout) ? classic_bsr_mm(a, p) : NUQ_SPARSE_NOT_SUPPORTED;
  }
  if (as_stored && a.format == storage_format::csr)
    return (by_rows ? csr_ng_n_mm_c<T, I> : csr_ng_n_mm_f<T, I>)(a.rows, a.columns, p.n, a.values.get(), a.indices.get(),
                                                                 a.starts.get(), a.ends(), p.b, p.ldb, p.c, p.ldc, a.base,
                                                                 nullptr, p.alpha, p.beta);
  return compressed_mm(a, p);
}

}  // namespace

// Goes by what the handle holds: coordinates go to coo_mm, other formats to storage_mm, and a
// handle with neither is an internal error. Matrices without values are refused here, so the
// functions above can count on having them.
template <class T, class I>
int default_mm(int operation, T alpha, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, int layout,
               const T* b, I n, I ldb, T beta, T* c, I ldc) {
  const typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || !is_meaningful(of, *handle)) return NUQ_SPARSE_INVALID;
  if (of.type == NUQ_SPARSE_BLOCK_TRIANGULAR || of.type == NUQ_SPARSE_BLOCK_DIAGONAL) return NUQ_SPARSE_NOT_SUPPORTED;
  if (matrix->coo) {
    const coo_record<T, I>& a = *matrix->coo;
    if (a.lacks_values() || !pairs(a.base, layout)) return NUQ_SPARSE_NOT_SUPPORTED;
    return coo_mm<T, I>(a, {operation, alpha, of, layout, b, n, ldb, beta, c, ldc});
  }
  if (!matrix->storage) return NUQ_SPARSE_INTERNAL;
  if (matrix->storage->lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  return storage_mm<T, I>(*matrix->storage, {operation, alpha, of, layout, b, n, ldb, beta, c, ldc});
}

// A vector is a matrix of one column, in the layout that the base asks for. Blocks are single entries here.
template <class T, class I>
int coo_mv(const coo_record<T, I>& a, vector_product<T, I> p) {
  if (a.lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  // With blocks of one entry, block triangles and block diagonals are plain ones, which have forms
  // to look up. p is passed by value, so the caller's descriptor stays as it was.
  if (p.of.type == NUQ_SPARSE_BLOCK_TRIANGULAR) p.of.type = NUQ_SPARSE_TRIANGULAR;
  if (p.of.type == NUQ_SPARSE_BLOCK_DIAGONAL) p.of.type = NUQ_SPARSE_DIAGONAL;
  const int layout = a.base == 0 ? NUQ_SPARSE_ROW_MAJOR : NUQ_SPARSE_COLUMN_MAJOR;
  // By rows, the elements of a single column are 1 apart. By columns, ld has to cover the longer
  // of x and y, so it is 6 for a 4 by 6 matrix, and at least 1 for an empty one.
  const I ld = a.base == 0 ? 1 : std::max<I>({a.rows, a.columns, 1});
  return coo_mm<T, I>(a, {p.operation, p.alpha, p.of, layout, p.x, 1, ld, p.beta, p.y, ld});
}

template <class T, class I>
int default_csr_mm(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                   sparse_matrix_descriptor of, int layout, const T* b, I n, I ldb, T beta, T* c, I ldc) {
  return default_mm(operation, alpha, handle, of, layout, b, n, ldb, beta, c, ldc);
}

// The templates are defined in this file, so their instances for other files have to be made here.
// decltype saves writing the signatures again.
#define NUQ_INSTANTIATE(p, T, w, I)                     \
  template decltype(default_mm<T, I>) default_mm<T, I>; \
  template decltype(coo_mv<T, I>) coo_mv<T, I>;         \
  template decltype(default_csr_mm<T, I>) default_csr_mm<T, I>;
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

}  // namespace nuq

NUQ_SPARSE_EXPORT(default_mm_procedure, default_mm)
NUQ_SPARSE_EXPORT(default_csr_mm, default_csr_mm)
