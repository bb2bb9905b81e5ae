// The matrix record: who owns which array, and what a new array makes out of date.

#include <utility>

#include "graph/record.hpp"
#include "graph/types.hpp"

namespace nuq::graph {

// The result holds references into the matrix, so functions that take it by value still change the
// record. Lines are rows for csr and columns for csc: a matrix of 2 rows and 3 columns has 2 lines
// in the one half and 3 in the other.
half_fields half(nuq_graph_matrix& m, side s) {
  if (s == csr)
    return {m.nrows,
            m.ncols,
            {m.csr_ptr, m.csr_ptr_owned, m.csr_ptr_type},
            {m.csr_idx, m.csr_idx_owned, m.csr_idx_type},
            {m.csr_val, m.csr_val_owned, m.csr_val_type},
            m.csr_idx32,
            m.csr_idx32_owned,
            m.nempty_rows,
            m.csr_balancing,
            m.csr_nparts,
            m.csr_vbsr,
            m.csr_derived};
  return {m.ncols,
          m.nrows,
          {m.csc_ptr, m.csc_ptr_owned, m.csc_ptr_type},
          {m.csc_idx, m.csc_idx_owned, m.csc_idx_type},
          {m.csc_val, m.csc_val_owned, m.csc_val_type},
          m.csc_idx32,
          m.csc_idx32_owned,
          m.nempty_cols,
          m.csc_balancing,
          m.csc_nparts,
          m.csc_vbsr,
          m.csc_derived};
}

namespace {

// The index array and its 32-bit view may be one block.
void release_indices(half_fields& h) {
  // Both flags can be set for one block, as adopt() does. Clearing the view's flag leaves a single
  // owner, else the block would be freed twice.
  if (h.idx32 == h.idx.data) h.idx32_owned = 0;
  release(h.idx32, h.idx32_owned);
  release(h.idx.data, h.idx.owned);
}

// All of this was worked out from arrays that are about to change. `nempty` goes to -1 rather than
// 0, since 0 could be a real count.
void drop_preparations(half_fields& h) {
  h.nempty = -1;
  nuq_serv_free(h.balancing);
  h.balancing = nullptr;
  h.nparts = 0;
  nuq_graph_internal_vbsr_destroy_internal(&h.vbsr);
}

// The first pointer is subtracted, so they needn't start at 0: pointers 1, 3, 6 of two lines give
// 5 entries. The type must have been checked before, for whatever isn't int64 is read as 32 bits
// wide.
std::int64_t entries(const half_fields& h) {
  if (h.ptr.type == type_code<std::int64_t>) {
    const auto* ptr = static_cast<const std::int64_t*>(h.ptr.data);
    return ptr[h.lines] - ptr[0];
  }
  const auto* ptr = static_cast<const std::uint32_t*>(h.ptr.data);
  return static_cast<std::int32_t>(ptr[h.lines] - ptr[0]);
}

bool is_index_type(std::uint32_t type) { return type == type_code<std::int32_t> || type == type_code<std::int64_t>; }

// An array that the half holds already may have new contents. Whose it is stays as it was.
void install(new_array given, array_fields& field) {
  if (given.data != field.data) release(field.data, field.owned);
  field.data = given.data;
  field.type = given.type;
}

void install_indices(new_array given, half_fields& h) {
  if (given.data != h.idx.data) release_indices(h);
  // The same 64-bit array may come again with new contents. It stays then, but a separate 32-bit
  // view of it is out of date and has to go.
  if (h.idx32 != given.data) release(h.idx32, h.idx32_owned);
  install(given, h.idx);
  const bool is_narrow = given.type == type_code<std::int32_t>;
  h.idx32 = is_narrow ? given.data : nullptr;
  h.idx32_owned = is_narrow ? h.idx.owned : 0;
}

void drop_half(half_fields h) {
  drop_arrays(h);
  drop_preparations(h);
}

// A null address means that the array isn't given, and the half keeps the one it has. Pointers
// come first because the number of entries follows from them alone.
nuq_graph_status install_arrays(nuq_graph_matrix& m, half_fields& h, new_array ptr, new_array idx, new_array val) {
  if (ptr.data) {
    install(ptr, h.ptr);
    if (!is_index_type(ptr.type)) return NUQ_GRAPH_INVALID;
    m.nnz = entries(h);
  }
  if (idx.data) {
    install_indices(idx, h);
    if (!is_index_type(idx.type)) return NUQ_GRAPH_INVALID;
  } else if (!h.idx.data && is_index_type(idx.type)) {
    h.idx.type = idx.type;  // an empty array may have no address, but its type counts for products
  }
  if (val.data) install(val, h.val);
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status set_half(nuq_graph_matrix* m, side s, std::int64_t nrows, std::int64_t ncols, new_array ptr, new_array idx,
                          new_array val) {
  if (!m) return NUQ_GRAPH_NULL;
  if (nrows < 1 || ncols < 1) return NUQ_GRAPH_INVALID;
  const bool resized = nrows != m->nrows || ncols != m->ncols;
  m->nrows = nrows;
  m->ncols = ncols;

  // Taken after the dimensions are stored: entries() looks for the last pointer at the number of
  // lines, which must be the new one.
  half_fields h = half(*m, s);
  // The same dimensions without arrays leave preparations and the opposite half alone. Otherwise
  // an opposite half marked as derived goes, as it mirrors what is being replaced; one that isn't
  // marked stays, and keeping it in step is up to the caller.
  if (resized || ptr.data || idx.data || val.data) {
    drop_preparations(h);
    half_fields opposite = half(*m, other(s));
    if (opposite.derived) drop_half(opposite);
  }
  const nuq_graph_status status = install_arrays(*m, h, ptr, idx, val);
  // A half that owns none of its arrays no longer counts as derived, so a later change of the
  // other half won't drop it.
  if (!h.ptr.owned && !h.idx.owned && !h.val.owned) h.derived = 0;
  return status;
}

}  // namespace

void drop_arrays(half_fields h) {
  release(h.ptr.data, h.ptr.owned);
  release_indices(h);
  release(h.val.data, h.val.owned);
  h.ptr.type = h.idx.type = h.val.type = 0;
  h.derived = 0;
}

// The half becomes the owner of the new arrays. They must not be ones that it owns already, since
// those are released first.
void adopt(half_fields h, new_array ptr, new_array idx, new_array val) {
  drop_arrays(h);
  const auto own = [](array_fields field, new_array array) {
    field.data = array.data;
    field.owned = 1;
    field.type = array.type;
  };
  own(h.ptr, ptr);
  own(h.idx, idx);
  own(h.val, val);
  if (idx.type != type_code<std::int32_t>) return;
  h.idx32 = idx.data;
  h.idx32_owned = 1;
}

}  // namespace nuq::graph

using namespace nuq::graph;

nuq_graph_status nuq_graph_matrix_create_internal(nuq_graph_matrix_t* matrix) { return create(matrix); }

nuq_graph_status nuq_graph_matrix_destroy_internal(nuq_graph_matrix_t* matrix) {
  return destroy(matrix, [](nuq_graph_matrix_t m) { nuq_graph_matrix_set_to_default_thr(m, 0); });
}

nuq_graph_status nuq_graph_matrix_set_to_default_thr(nuq_graph_matrix_t matrix, std::uint32_t keep) {
  if (!matrix) return NUQ_GRAPH_INVALID;
  // With `keep` set the record forgets its arrays without freeing them, as it must when a shallow
  // copy goes on using them. Otherwise they're released before the assignment below wipes their
  // addresses.
  if (!keep)
    for (side s : {csr, csc}) drop_half(half(*matrix, s));
  *matrix = nuq_graph_matrix{};
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status nuq_graph_matrix_set_csr_internal(nuq_graph_matrix_t matrix, std::int64_t nrows, std::int64_t ncols,
                                                   void* row_ptr, std::uint32_t row_ptr_type, void* col_idx,
                                                   std::uint32_t col_idx_type, void* values, std::uint32_t value_type) {
  return set_half(matrix, csr, nrows, ncols, {row_ptr, row_ptr_type}, {col_idx, col_idx_type}, {values, value_type});
}

nuq_graph_status nuq_graph_matrix_set_csc_internal(nuq_graph_matrix_t matrix, std::int64_t nrows, std::int64_t ncols,
                                                   void* col_ptr, std::uint32_t col_ptr_type, void* row_idx,
                                                   std::uint32_t row_idx_type, void* values, std::uint32_t value_type) {
  return set_half(matrix, csc, nrows, ncols, {col_ptr, col_ptr_type}, {row_idx, row_idx_type}, {values, value_type});
}

// The width of the answer depends on the property: 64 bits for the three sizes, one byte for
// whether a half is usable. The caller must provide room to match.
nuq_graph_status nuq_graph_matrix_get_property_internal(nuq_graph_matrix_t matrix, std::uint32_t property, void* answer) {
  if (!matrix) return NUQ_GRAPH_NULL;
  if (!answer) return NUQ_GRAPH_INVALID;
  switch (property) {
    case NUQ_GRAPH_ROWS: *static_cast<std::int64_t*>(answer) = matrix->nrows; break;
    case NUQ_GRAPH_COLUMNS: *static_cast<std::int64_t*>(answer) = matrix->ncols; break;
    case NUQ_GRAPH_ENTRIES: *static_cast<std::int64_t*>(answer) = matrix->nnz; break;
    case NUQ_GRAPH_HAS_CSR: *static_cast<std::uint8_t*>(answer) = usable(half(*matrix, csr), matrix->nnz); break;
    case NUQ_GRAPH_HAS_CSC: *static_cast<std::uint8_t*>(answer) = usable(half(*matrix, csc), matrix->nnz); break;
    default: return NUQ_GRAPH_UNSUPPORTED;
  }
  return NUQ_GRAPH_SUCCESS;
}

// Both records then hold the same addresses and ownership flags, so only one of them may release
// the arrays; the other is reset with `keep` set. What the destination held before is overwritten,
// not released.
nuq_graph_status nuq_graph_matrix_shallow_copy_internals_thr(nuq_graph_matrix_t destination, nuq_graph_matrix_t source) {
  if (!destination || !source) return NUQ_GRAPH_NULL;
  *destination = *source;
  return NUQ_GRAPH_SUCCESS;
}

// The rows of a matrix are the columns of its transpose, so no entry moves: 2 by 3 with row arrays
// becomes 3 by 2 with the same arrays as columns. A second call restores the matrix. A field that
// belongs to a half must be exchanged here, else it would describe the wrong one. The matrix must
// not be null.
nuq_graph_status nuq_graph_swap_with_transpose_thr(nuq_graph_matrix_t matrix) {
  half_fields rows = half(*matrix, csr), columns = half(*matrix, csc);
  const auto exchange = [](array_fields a, array_fields b) {
    std::swap(a.data, b.data);
    std::swap(a.owned, b.owned);
    std::swap(a.type, b.type);
  };
  std::swap(matrix->nrows, matrix->ncols);
  exchange(rows.ptr, columns.ptr);
  exchange(rows.idx, columns.idx);
  exchange(rows.val, columns.val);
  std::swap(rows.idx32, columns.idx32);
  std::swap(rows.idx32_owned, columns.idx32_owned);
  std::swap(rows.nempty, columns.nempty);
  std::swap(rows.balancing, columns.balancing);
  std::swap(rows.nparts, columns.nparts);
  std::swap(rows.vbsr, columns.vbsr);
  std::swap(rows.derived, columns.derived);
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status nuq_graph_internal_vbsr_create_internal(nuq_graph_vbsr_t* record) { return create(record); }

nuq_graph_status nuq_graph_internal_vbsr_destroy_internal(nuq_graph_vbsr_t* record) {
  return destroy(record, [](nuq_graph_vbsr_t v) {
    for (void* array : {v->row_blocks, v->block_ia, v->block_ia_aux, v->spare_array_1, v->spare_array_2}) nuq_serv_free(array);
  });
}
