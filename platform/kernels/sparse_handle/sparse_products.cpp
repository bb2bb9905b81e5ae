// Products of handles whose result is a new handle: the operands' lines go to a threaded driver, and its arrays become the
// result.

#include "platform/kernels/registry.hpp"
#include "sparse_handle/codes.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/make_handle.hpp"
#include "sparse_handle/sparse_products/drivers.hpp"
#include "sparse_handle/sparse_products/operand.hpp"

namespace nuq {
namespace {

constexpr bool is_request(int code) { return code >= NUQ_SPARSE_WHOLE && code <= NUQ_SPARSE_REST_OF_PATTERN; }
// These two requests fill a result that an earlier call made; the others make a new one.
constexpr bool continues(int request) { return request == NUQ_SPARSE_REST || request == NUQ_SPARSE_REST_OF_PATTERN; }

template <class I>
bool same_shape(const storage_shape<I>& a, const storage_shape<I>& b) {
  // The base isn't compared, since a driver that goes on with an earlier result is given the base
  // of that one.
  return a.format == b.format && a.rows == b.rows && a.columns == b.columns && a.block_size == b.block_size &&
         a.block_layout == b.block_layout;
}

// driver(base, values, columns, starts) makes the arrays of a new handle, or what is missing in that of an earlier call. A
// failed driver leaves none of its own.
template <class T, class I, class Driver>
int deliver(int request, const storage_shape<I>& shape, const sparse_matrix_handle<I>& like, sparse_matrix_handle<I>** result,
            const Driver& driver) {
  if (continues(request)) {
    typed_handle<T, I>* const earlier = typed<T>(*result);
    // Comes before the storage is looked at, so that the checks and pointers below concern what
    // this call leaves in place.
    if (earlier) earlier->return_to_given_arrays();
    if (!earlier || !earlier->storage || !earlier->storage->is_packed() || !same_shape<I>(*earlier->storage, shape))
      return NUQ_SPARSE_INVALID;
    storage_record<T, I>& record = *earlier->storage;
    I *starts = record.starts.get(), *columns = record.indices.get();
    T* values = record.values.get();
    if (const int status = driver(record.base, &values, &columns, &starts)) return status;
    // The record owns its arrays already, and wrapping an unchanged pointer again would free the
    // array in use. So only a new one is taken over. The starts stay those of the earlier call.
    if (columns != record.indices.get()) record.indices = work_array<I>(columns);
    if (values != record.values.get()) record.values = work_array<T>(values);
    // What was derived from the earlier entries no longer fits. A failed driver has returned
    // above, before this.
    earlier->drop_derived(matrix_change::entries);
    return NUQ_SPARSE_SUCCESS;
  }
  // *result is written last, when nothing can fail any more, so a failure leaves the null that
  // `check` put there.
  I *starts = nullptr, *columns = nullptr;
  T* values = nullptr;
  if (const int status = driver(shape.base, &values, &columns, &starts)) return status;
  // The arrays get their owners before the handle is made, so they are freed if there is no memory
  // for it.
  auto handle = make_handle<T, I>(shape, {work_array<I>(starts), {}, work_array<I>(columns), work_array<T>(values)});
  if (!handle) return NUQ_SPARSE_NO_MEMORY;
  // Nothing here looks at the order of the entries, so drivers have to deliver sorted lines for
  // this to hold.
  handle->storage->sorted = true;
  handle->memory_hint = like.memory_hint;
  handle->cpu_branch = like.cpu_branch;
  *result = handle.release();
  return NUQ_SPARSE_SUCCESS;
}

// The checks that all have in common. A new result is null until there is one.
template <class I>
int check(const sparse_matrix_handle<I>* a, const sparse_matrix_handle<I>* b, int operation, int request,
          sparse_matrix_handle<I>** result) {
  if (!a || !b || !result) return NUQ_SPARSE_MISSING;
  if (!is_operation(operation) || !is_request(request)) return NUQ_SPARSE_INVALID;
  // Requests that continue keep *result, as it is their input. For the others, different value
  // types leave null behind, while a wrong code has returned before and leaves *result as it was.
  if (!continues(request)) *result = nullptr;
  // Equal value types let the callers use typed<T>(b) with the T that was found for `a`.
  return a->value_type == b->value_type ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INVALID;
}
// For the other requests, find_operand is told that the pattern is enough.
constexpr bool needs_values(int request) { return request == NUQ_SPARSE_WHOLE || request == NUQ_SPARSE_REST; }

template <class I>
int sp2m(int operation_a, sparse_matrix_descriptor of_a, const sparse_matrix_handle<I>* a, int operation_b,
         sparse_matrix_descriptor of_b, const sparse_matrix_handle<I>* b, int request, sparse_matrix_handle<I>** result) {
  if (const int status = check(a, b, operation_a, request, result)) return status;
  // `check` takes a single operation, so that of B is tested here.
  if (!is_operation(operation_b)) return NUQ_SPARSE_INVALID;
  if (!is_as_stored(of_a) || !is_as_stored(of_b) || a->format != b->format) return NUQ_SPARSE_NOT_SUPPORTED;
  return with_type(*a, [&]<class T>(const typed_handle<T, I>& left) -> int {
    line_view<T, I> x, y;
    if (const int status = find_operand(left, operation_a, needs_values(request), x)) return status;
    if (const int status = find_operand(*typed<T>(b), operation_b, needs_values(request), y)) return status;
    storage_shape<I> shape = *left.storage;
    const storage_shape<I>& other = *typed<T>(b)->storage;
    if (shape.block_size != other.block_size) return NUQ_SPARSE_NOT_SUPPORTED;
    // The block driver needs the layout of each operand, so both are kept before the shape's is
    // merged. The base is merged in the same way: with 1 and 0 the result counts from 0, as 1 & 0
    // is 0.
    const I a_layout = shape.block_layout, b_layout = other.block_layout;
    shape.base &= other.base;
    shape.block_layout &= other.block_layout;
    // Columns of entries are the rows of the transposes, whose product has its factors exchanged.
    const bool by_columns = shape.format == storage_format::csc;
    // From here on x is the view of B and y that of A. With A of 2 x 3 and B of 3 x 4, both as
    // they are, x has 4 lines of width 3 and y has 3 lines of width 2. The inner sizes agree, and
    // the result gets y.width = 2 rows and x.lines = 4 columns.
    if (by_columns) std::swap(x, y);
    if (x.width != y.lines) return NUQ_SPARSE_INVALID;
    shape.rows = static_cast<I>(by_columns ? y.width : x.lines);
    shape.columns = static_cast<I>(by_columns ? x.lines : y.width);
    // `base` is the merged one for a new handle, but that of the earlier result if the request
    // continues it, so the driver has to get the argument and not shape.base.
    return deliver<T>(request, shape, *a, result, [&](I base, T** values, I** columns, I** starts) {
      // Both drivers begin with the same arguments; for blocks, the two layouts and the block size
      // follow.
      const auto call = [&](auto* driver, auto... blocks) {
        return driver(static_cast<I>(x.lines), static_cast<I>(y.width), x.base, x.values, x.indices, x.starts, x.ends, y.base,
                      y.values, y.indices, y.starts, y.ends, base, values, columns, starts, request, blocks...);
      };
      return shape.format == storage_format::bsr ? call(product_drivers<T, I>::bsr_spmm, a_layout, b_layout, shape.block_size)
                                                 : call(product_drivers<T, I>::csr_spmm);
    });
  });
}

template <class I>
int spmm(int operation, const sparse_matrix_handle<I>* a, const sparse_matrix_handle<I>* b, sparse_matrix_handle<I>** result) {
  // The operation concerns A alone, and B goes in as it is.
  const sparse_matrix_descriptor general{NUQ_SPARSE_GENERAL, NUQ_SPARSE_FULL, NUQ_SPARSE_NON_UNIT};
  return sp2m(operation, general, a, NUQ_SPARSE_AS_IS, general, b, NUQ_SPARSE_WHOLE, result);
}

// A and its transpose, for products of a matrix with both.
template <class T, class I>
int find_both(const typed_handle<T, I>& a, int transposition, bool with_values, line_view<T, I>& as_is,
              line_view<T, I>& transposed) {
  if (a.format != storage_format::csr && a.format != storage_format::bsr) return NUQ_SPARSE_NOT_SUPPORTED;
  if (const int status = find_operand(a, NUQ_SPARSE_AS_IS, with_values, as_is)) return status;
  return find_operand(a, transposition, with_values, transposed);
}
template <class I>
storage_shape<I> square(storage_shape<I> shape, int operation) {
  // A times its transpose has A's rows on both sides, the transpose times A has A's columns: a 4 x
  // 6 matrix gives 4 x 4 as it is and 6 x 6 otherwise. The size is chosen before either field is
  // set.
  return shape.rows = shape.columns = operation == NUQ_SPARSE_AS_IS ? shape.rows : shape.columns, shape;
}

template <class I>
int syrk(int operation, const sparse_matrix_handle<I>* a, sparse_matrix_handle<I>** result) {
  if (const int status = check(a, a, operation, NUQ_SPARSE_WHOLE, result)) return status;
  return with_type(*a, [&]<class T>(const typed_handle<T, I>& matrix) -> int {
    line_view<T, I> x, t;
    if (const int status = find_both(matrix, NUQ_SPARSE_CONJUGATED, true, x, t)) return status;
    const storage_shape<I> shape = square<I>(*matrix.storage, operation);
    return deliver<T>(NUQ_SPARSE_WHOLE, shape, *a, result, [&](I base, T** values, I** columns, I** starts) {
      // CSR goes to the block driver as well, with the layout and block size that its shape holds.
      return product_drivers<T, I>::bsr_syrk(NUQ_SPARSE_WHOLE, operation, static_cast<I>(x.lines), static_cast<I>(x.width),
                                             x.base, x.values, x.indices, x.starts, x.ends, t.base, t.values, t.indices,
                                             t.starts, t.ends, base, values, columns, starts, shape.block_layout,
                                             shape.block_size);
    });
  });
}

// The transpose is conjugated for a Hermitian B and plain for a symmetric one, so that the result is of B's kind.
template <class I>
int sypr(int operation, const sparse_matrix_handle<I>* a, const sparse_matrix_handle<I>* b, sparse_matrix_descriptor of_b,
         sparse_matrix_handle<I>** result, int request) {
  if (const int status = check(a, b, operation, request, result)) return status;
  if (!is_descriptor(of_b)) return NUQ_SPARSE_INVALID;
  if (a->format != b->format) return NUQ_SPARSE_NOT_SUPPORTED;
  const int transposition = of_b.type == NUQ_SPARSE_HERMITIAN ? NUQ_SPARSE_CONJUGATED : NUQ_SPARSE_TRANSPOSED;
  return with_type(*a, [&]<class T>(const typed_handle<T, I>& matrix) -> int {
    line_view<T, I> x, t;
    if (const int status = find_both(matrix, transposition, needs_values(request), x, t)) return status;
    const typed_handle<T, I>& middle = *typed<T>(b);
    // B doesn't go through find_operand, so its storage is tested before its block size and layout
    // are read.
    if (!middle.storage) return NUQ_SPARSE_INTERNAL;
    storage_shape<I> shape = square<I>(*matrix.storage, operation);
    if (shape.block_size != middle.storage->block_size) return NUQ_SPARSE_NOT_SUPPORTED;
    const I a_layout = shape.block_layout, b_layout = middle.storage->block_layout;
    shape.block_layout &= b_layout;
    // B reaches the driver as a handle with its descriptor, not as a view of lines. The base of a
    // new result is A's alone, unlike in sp2m.
    return deliver<T>(request, shape, *a, result, [&](I base, T** values, I** columns, I** starts) {
      const auto call = [&](auto* driver, auto... blocks) {
        return driver(request, operation, static_cast<I>(x.lines), static_cast<I>(x.width), x.base, x.values, x.indices,
                      x.starts, x.ends, 0, t.values, t.indices, t.starts, t.ends, of_b, &middle, base, values, columns, starts,
                      blocks...);
      };
      return shape.format == storage_format::bsr ? call(product_drivers<T, I>::bsr_sypr, a_layout, b_layout, shape.block_size)
                                                 : call(product_drivers<T, I>::csr_sypr);
    });
  });
}

// The value type isn't part of these names: with_type finds it in the handle at run time, so one
// kernel per index width is enough.
#define NUQ_PRODUCTS(w, I)                                                            \
  NUQ_KERNEL(nuq_sparse_spmm_##w, spmm<I>), NUQ_KERNEL(nuq_sparse_sp2m_##w, sp2m<I>), \
      NUQ_KERNEL(nuq_sparse_syrk_##w, syrk<I>), NUQ_KERNEL(nuq_sparse_sypr_##w, sypr<I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_WIDTH(NUQ_PRODUCTS)};

}  // namespace
}  // namespace nuq
