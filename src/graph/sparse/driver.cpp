// A matrix times a sparse vector, for records: the half that is needed, what the types must be, and what becomes of y.

#include <algorithm>

#include "graph/drivers.hpp"
#include "graph/sparse/product.hpp"
#include "graph/types.hpp"

namespace nuq::graph::sparse {
namespace {

using std::int32_t;
using std::int64_t;
using std::uint32_t;

// Later products may read values that this one doesn't: they come along where there are any.
nuq_graph_status open_columns(nuq_graph_matrix& a, bool wide, bool reads) {
  // Values may be absent when this product doesn't read them, hence the negated flag.
  if (usable(half(a, csc), a.nnz, !reads)) return NUQ_GRAPH_SUCCESS;
  if (!usable(half(a, csr), a.nnz, !reads)) return NUQ_GRAPH_INVALID;
  // The new half gets 64-bit indices just where both x and the rows have them. One wide side alone
  // isn't enough, and the check of types in multiply then decides.
  return nuq_graph_create_transposed_format_thr(&a, 0, wide && a.csr_idx_type == type_code<int64_t>, !a.csr_val);
}

// Without entries a mask lets everything through: so callers know it from an unset one.
mask_view view(const nuq_graph_vector* mask, bool complemented) {
  // The complement flag is dropped too, so an empty mask lets everything through even when it is
  // complemented.
  if (!mask || mask->nnz == 0) return {};
  return {mask->nnz, mask->indices, mask->values, mask->index_type, mask->value_type, mask->nnz == mask->length, complemented};
}

// y must be dense, with a 32-bit integer for each row, which `joins` has made sure of. Rows
// without a product keep their value: where y holds 7, a product of 5 gives 5 and one of 9 leaves
// 7. y keeps its own arrays, so those of the product are freed here.
void keep_less(nuq_graph_vector& y, const result& product, uint32_t index_type) {
  int32_t* const least = static_cast<int32_t*>(y.values);
  with_index_type(index_type, [&]<class I>(I) {
    for (int64_t i = 0; i < product.nnz; ++i) {
      int32_t& held = least[static_cast<const I*>(product.indices)[i]];
      held = std::min(held, static_cast<const int32_t*>(product.values)[i]);
    }
  });
  nuq_serv_free(product.indices);
  nuq_serv_free(product.values);
}

// x and the mask may be y itself: its arrays go last.
void replace(nuq_graph_vector& y, int64_t length, const result& product, uint32_t index_type, uint32_t value_type) {
  // The types and the length come by value, so they outlive this reset even where x is y.
  nuq_graph_vector_set_to_default_thr(&y, 0);
  y.length = length;
  y.nnz = product.nnz;
  y.indices = product.indices;
  y.values = product.values;
  // The product's arrays now belong to y and must not be freed by the caller.
  y.indices_owned = y.values_owned = 1;
  y.index_type = index_type;
  y.value_type = value_type;
  // `joins` asks for format 0, so a y filled here can't be the target of NUQ_GRAPH_KEEP_LESS as it
  // stands.
  y.kind = y.format = 1;
}

// Every check and the product itself come before y is written, so a failure leaves y as it was.
// The matrix may still have gained its columns by then.
nuq_graph_status multiply(ring over, uint32_t result_type, nuq_graph_vector& y, const nuq_graph_vector* mask,
                          uint32_t accumulator, nuq_graph_matrix& a, const nuq_graph_vector& x,
                          const nuq_graph_descriptor* descriptor) {
  const bool joins = accumulator == NUQ_GRAPH_KEEP_LESS && over == ring::min_plus_i32 && y.length == a.nrows && y.format == 0;
  if (accumulator != NUQ_GRAPH_REPLACE && !joins) return NUQ_GRAPH_UNSUPPORTED;
  const mask_view rows = view(mask, descriptor && descriptor->mask & complement);
  if (rows.nnz > 0 && mask->length != a.nrows) return NUQ_GRAPH_INVALID;
  const bool reads = !(descriptor && descriptor->input0 & structure_only);

  // A matrix without entries skips the product: this stays at zero entries, which empties y or,
  // when joining, changes nothing in it.
  result product{};
  if (a.nnz > 0) {
    nuq_graph_status status = open_columns(a, x.index_type == type_code<int64_t>, reads);
    if (status != NUQ_GRAPH_SUCCESS) return status;
    // The operands carry one index type and one value type for matrix and x together, so the two
    // must agree. Value types don't matter when the matrix counts by structure.
    if (a.csc_idx_type != x.index_type || (reads && a.csc_val_type != x.value_type)) return NUQ_GRAPH_UNSUPPORTED;
    // Rows are an extra that allows a search by rows. If they are missing or differ in type from
    // the columns, null is passed and the product has to do without them.
    const bool has_rows =
        usable(half(a, csr), a.nnz, !reads) && a.csr_idx_type == a.csc_idx_type && (!reads || a.csr_val_type == a.csc_val_type);
    status = multiply({over, reads, a.csc_ptr_type, a.csc_idx_type, x.value_type, a.csc_ptr, a.csc_idx, a.csc_val, x.nnz,
                       x.indices, x.values, a.nrows, has_rows ? &a : nullptr},
                      rows, product);
    if (status != NUQ_GRAPH_SUCCESS) return status;
  }
  if (joins)
    keep_less(y, product, x.index_type);
  else
    replace(y, a.nrows, product, x.index_type, result_type);
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace
}  // namespace nuq::graph::sparse

using namespace nuq::graph::sparse;
using std::uint32_t;

// These are the `sparse` entries of the semiring table. The last two arguments are part of the
// common signature and aren't read.
#define NUQ_DRIVER_OF(name, over, result_type)                                                                                 \
  nuq_graph_status nuq_graph_mxspv_##name##_thr(nuq_graph_vector_t y, nuq_graph_vector_t mask, uint32_t accumulator,           \
                                                nuq_graph_matrix_t a, nuq_graph_vector_t x, nuq_graph_descriptor_t descriptor, \
                                                uint32_t, uint32_t) {                                                          \
    return multiply(ring::over, result_type, *y, mask, accumulator, *a, *x, descriptor);                                       \
  }
NUQ_DRIVER_OF(plus_times_fp32, plus_times_fp32, NUQ_GRAPH_FP32)
NUQ_DRIVER_OF(plus_times_int32, plus_times_i32, NUQ_GRAPH_INT32)
NUQ_DRIVER_OF(min_plus_int32, min_plus_i32, NUQ_GRAPH_INT32)
NUQ_DRIVER_OF(any_times_fp32, any_times_fp32, NUQ_GRAPH_FP32)
NUQ_DRIVER_OF(any_times_int32, any_times_i32, NUQ_GRAPH_INT32)
NUQ_DRIVER_OF(any_pair_bool, any_pair_bl, NUQ_GRAPH_BOOL)
