// What the eigensolvers do with the caller's matrices before they begin: checks, hints for the products to come, and the forms
// that the direct solver takes.

#include "sparse_handle/eigen/handles.hpp"
#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {
namespace {

// Both matrices must have the same element type, base, format and kind, so that the solvers can
// treat them alike. A problem with one matrix passes it twice, as the singular values do. Null
// comes first, then the type, since the later checks read through the typed handle.
template <class T, class I>
int check_input(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, sparse_matrix_handle<I>* b,
                sparse_matrix_descriptor of_b, int may_be_rectangular) {
  if (!a || !b) return NUQ_SPARSE_MISSING;
  if (!typed<T>(a) || !typed<T>(b)) return NUQ_SPARSE_INVALID;
  const auto lacks_values = [](const auto* matrix) {
    return !typed<T>(matrix)->storage || typed<T>(matrix)->storage->lacks_values();
  };
  if (lacks_values(a) || lacks_values(b)) return NUQ_SPARSE_NOT_SUPPORTED;
  if (a->one_based != b->one_based || a->format != b->format) return NUQ_SPARSE_NOT_SUPPORTED;
  if (a->format != storage_format::csr && a->format != storage_format::bsr) return NUQ_SPARSE_NOT_SUPPORTED;
  const auto is_square = [](const auto* matrix) { return matrix->rows == matrix->columns; };
  // Only singular values make sense for rectangular matrices; a pencil needs two square ones of
  // one order.
  if (!may_be_rectangular && !(is_square(a) && is_square(b) && a->rows == b->rows)) return NUQ_SPARSE_INVALID;
  if (of_a.type != of_b.type) return NUQ_SPARSE_NOT_SUPPORTED;
  if (of_a.type != NUQ_SPARSE_GENERAL && (of_a.fill != of_b.fill || of_a.diagonal != of_b.diagonal)) {
    return NUQ_SPARSE_NOT_SUPPORTED;
  }
  // Blocks by rows go with indices from 0, blocks by columns with indices from 1.
  const bool usual = a->format == storage_format::csr || (a->layout_base_xor == 0 && b->layout_base_xor == 0);
  return usual ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NOT_SUPPORTED;
}

// Hints only make products faster: what they answer doesn't matter.
constexpr int many = 100;

// The answers to the hints are dropped, but that of optimize is returned, and callers stop if it
// isn't success. Products with the transposed matrix are announced only for two_sided 1, which the
// search for singular values passes because a Gram matrix needs both.
template <class T, class I>
int expect_vectors(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, int two_sided) {
  handles::set_memory_hint(a, NUQ_SPARSE_MEMORY_AGGRESSIVE);
  handles::set_mv_hint(a, NUQ_SPARSE_AS_IS, of_a, I{many});
  if (two_sided == 1) handles::set_mv_hint(a, NUQ_SPARSE_TRANSPOSED, of_a, I{many});
  return handles::optimize(a);
}

// As expect_vectors, with a second hint for products with blocks of 100 vectors stored by rows.
template <class T, class I>
int expect_blocks(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, int two_sided) {
  for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED}) {
    if (operation == NUQ_SPARSE_TRANSPOSED && two_sided != 1) continue;
    handles::set_mv_hint(a, operation, of_a, I{many});
    handles::set_mm_hint(a, operation, of_a, NUQ_SPARSE_ROW_MAJOR, I{many}, I{many});
  }
  return handles::optimize(a);
}

// The entries on the diagonal and right of it, in the order in which they are stored, as one-based rows. Places that are stored
// as several summands become one: the solver knows no sums.
template <class T, class I>
int copy_upper_triangle(const storage_record<T, I>& a, I** rows, I** columns, T** values) {
  // All stored entries are the upper limit, as those left of the diagonal and repeated ones drop
  // out.
  const index_t n = a.rows, most = a.entries();
  work_array<I> starts = make_work<I>(n + 1), indices = make_work<I>(most);
  work_array<T> sums = make_work<T>(most);
  const auto behind = make_work<I>(a.columns);  // where the column's last entry stands, counted from 1
  if (!starts || !indices || !sums || !behind) return NUQ_SPARSE_NO_MEMORY;
  // 0 means that the column has no entry yet: starts[0] is 1, so the test below fails for it.
  std::fill_n(behind.get(), a.columns, I{});
  starts[0] = 1;
  I end = 0;
  for (index_t row = 0; row < n; ++row) {
    for (index_t e = a.starts[row] - a.base; e < a.ends()[row] - a.base; ++e) {
      const index_t column = a.indices[e] - a.base;
      if (column < row) continue;
      // A position from an earlier row is smaller than this row's start, so `behind` needs no
      // clearing between rows. If row 0 stores columns 0, 2, 2, they get positions 1 and 2, and
      // the third is added to sums[1]. Row 1 then starts at 3, and column 2, still at 2, gets a
      // new entry there.
      if (behind[column] >= starts[row]) {
        sums[behind[column] - 1] += a.values[e];
        continue;
      }
      indices[end] = static_cast<I>(column + 1);
      sums[end] = a.values[e];
      behind[column] = ++end;
    }
    // An empty row gets the same start as the next one.
    starts[row + 1] = end + 1;
  }
  *rows = starts.release();
  *columns = indices.release();
  *values = sums.release();
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int convert_to_upper(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, I** rows, I** columns, T** values) {
  if (of_a.type != NUQ_SPARSE_GENERAL && of_a.type != NUQ_SPARSE_SYMMETRIC) return NUQ_SPARSE_NOT_SUPPORTED;
  const typed_handle<T, I>* source = typed<T>(a);
  if (!source || !source->storage || source->format != storage_format::csr) return NUQ_SPARSE_INVALID;
  // Owns the transposed copy until the end, because `source` may point into it. Transposing turns
  // a stored lower triangle into the upper one that the copy reads.
  handles::own<I> transposed;
  if (of_a.type == NUQ_SPARSE_SYMMETRIC && of_a.fill == NUQ_SPARSE_LOWER) {
    if (const int status = handles::to_rows(a, NUQ_SPARSE_TRANSPOSED, transposed)) return status;
    source = typed<T>(transposed.get());
  }
  if (source->storage->lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  return copy_upper_triangle(*source->storage, rows, columns, values);
}

template <class T, class I>
void widen(I count, const I* source, std::int64_t* destination) {
  each_element<index_t>(count, 2, [=](index_t i) { destination[i] = source[i]; });
}

// Takes the rows, columns and values of `b` and adds what the solver keeps. `b` changes only after
// success, and its owner must then have the solver release its memory and free the three arrays.
template <class T, class I>
int factorize(I n, b_factor_record<T, I>* b) {
  work_array<void*> solver = make_work<void*>(solver_words);
  work_array<I> permutation = make_work<I>(n), parameters = make_work<I>(solver_words);
  if (!solver || !permutation || !parameters) return NUQ_SPARSE_NO_MEMORY;
  std::fill_n(solver.get(), solver_words, nullptr);
  set_parameters<T>(parameters.get());
  // Must follow set_parameters, which clears all the words. Rows from convert_to_upper begin with
  // 1, so this gives 0 for them.
  parameters[NUQ_PDS_ZERO_BASED] = b->rows[0] != 1;
  const b_factor_record<T, I> factor{b->rows, b->columns, b->values, solver.get(), permutation.get(), parameters.get()};
  for (const I phase : {I{NUQ_PDS_ANALYSE}, I{NUQ_PDS_FACTOR}}) {
    if (call_solver(factor, phase, n) == NUQ_PDS_DONE) continue;
    // The solver's own memory has to go before the work arrays with its handle do.
    call_solver(factor, I{NUQ_PDS_RELEASE}, n);
    return NUQ_SPARSE_NOT_SUPPORTED;
  }
  // With replaced pivots the factor belongs to a slightly different matrix, so it is refused even
  // though the solver reports no error.
  if (parameters[NUQ_PDS_REPLACED_PIVOTS] > 0) {
    call_solver(factor, I{NUQ_PDS_RELEASE}, n);
    return NUQ_SPARSE_INTERNAL;
  }
  *b = factor;
  // From here `b` holds these pointers; without the release they would be freed on return.
  static_cast<void>(solver.release());
  static_cast<void>(permutation.release());
  static_cast<void>(parameters.release());
  return NUQ_SPARSE_SUCCESS;
}

// The identity in square blocks, one for each row of blocks. `n` must be a multiple of
// `block_size`. The answer is -1 without memory, and the outputs then stay as they were.
template <class T, class I>
I make_identity(I n, I base, I block_size, I** rows, I** columns, T** values) {
  const index_t blocks = n / block_size, elements = static_cast<index_t>(block_size) * block_size;
  work_array<I> starts = make_work<I>(blocks + 1), indices = make_work<I>(blocks);
  work_array<T> ones = make_work<T>(blocks * elements);
  if (!starts || !indices || !ones) return -1;
  for (index_t i = 0; i <= blocks; ++i) starts[i] = static_cast<I>(base + i);
  // Block i stands in column i, so its index equals the start of its row.
  std::copy_n(starts.get(), blocks, indices.get());
  // With n = 6 and blocks of 2 there are 3 blocks of 4 elements, and i % 4 % 3 is 0 for the first
  // and last of each, its diagonal. Rows or columns first makes no difference here.
  for (index_t i = 0; i < blocks * elements; ++i) ones[i] = i % elements % (block_size + 1) == 0 ? T{1} : T{};
  *rows = starts.release();
  *columns = indices.release();
  *values = ones.release();
  return 0;
}

}  // namespace
}  // namespace nuq

// Other files call these by the exported names, with the types in eigen_functions, so a changed
// signature has to change there too.
NUQ_EIGEN_EXPORT(check_input_data, check_input)
NUQ_EIGEN_EXPORT(optimize_krylov, expect_vectors)
NUQ_EIGEN_EXPORT(optimize_subiter, expect_blocks)
NUQ_EIGEN_EXPORT(convert_to_upper_tr, convert_to_upper)
NUQ_EIGEN_EXPORT(convert_to_long, widen)
NUQ_EIGEN_EXPORT(factorize_matrix, factorize)
NUQ_EIGEN_EXPORT(dcreate_identity_matrix, make_identity)
