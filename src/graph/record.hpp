#pragma once

#include <nuq/graph.h>

#include <cstdint>
#include <new>

#include "platform/core/services.h"

// The records behind the handles of nuq/graph.h. A number `..._owned` is 1 where the record releases the array. Operations read
// a record from many threads, but change it on the calling thread only, outside parallel regions.

// Rows in blocks with similar patterns: a companion of a matrix's rows.
struct nuq_graph_vbsr {
  std::int64_t block_buf_size, dot_buf_size, fill_buf_size, nblocks;
  void* row_blocks;
  std::uint32_t row_blocks_type;
  void* block_ia;
  std::uint32_t block_ia_type;
  void* block_ia_aux;
  std::uint32_t block_ia_aux_type;
  void* spare_array_1;
  std::uint32_t spare_array_1_type;
  void* spare_array_2;
  std::uint32_t spare_array_2_type;
};
using nuq_graph_vbsr_t = nuq_graph_vbsr*;

// The same entries by rows (CSR), by columns (CSC), or both.
struct nuq_graph_matrix {
  std::int64_t nrows, ncols, nnz;
  void* csr_ptr;
  std::uint32_t csr_ptr_owned, csr_ptr_type;
  void* csr_idx;
  std::uint32_t csr_idx_owned, csr_idx_type;
  void* csr_val;
  std::uint32_t csr_val_owned, csr_val_type;
  void* csc_ptr;
  std::uint32_t csc_ptr_owned, csc_ptr_type;
  void* csc_idx;
  std::uint32_t csc_idx_owned, csc_idx_type;
  void* csc_val;
  std::uint32_t csc_val_owned, csc_val_type;

  // Made from the above by operations and kept for later ones.
  // The indices as 32-bit numbers. Where `..._idx` has 32 bits this is the same array, which is released once; else it is null
  // or an owned copy. Whoever installs an index array sets this too.
  void* csr_idx32;
  std::uint32_t csr_idx32_owned;
  void* csc_idx32;
  std::uint32_t csc_idx32_owned;
  std::int64_t nempty_rows = -1, nempty_cols = -1;  // -1: not counted yet
  std::int64_t* csr_balancing;  // csr_nparts + 1 borders between ranges of rows with about equally many entries
  std::int64_t csr_nparts;
  std::int64_t* csc_balancing;
  std::int64_t csc_nparts;
  nuq_graph_vbsr_t csr_vbsr, csc_vbsr;
  // 1: this half was made from the other one, and goes when that changes.
  std::uint32_t csr_derived, csc_derived;
};

struct nuq_graph_vector {
  std::int64_t length;
  std::int32_t kind = -1, format = -1;  // both -1 unset, 0 dense, 1 sparse
  void* values;
  std::uint32_t values_owned, value_type;
  void* indices;  // ascending
  std::uint32_t indices_owned, index_type;
  std::int64_t nnz;
};

struct nuq_graph_descriptor {
  std::uint32_t output, mask, input0, input1, aux0, aux1;
};

extern "C" {
// `keep` is 0 where the record's own arrays are to be released, 1 for new memory and for arrays that have moved elsewhere.
NUQ_VISIBLE nuq_graph_status nuq_graph_matrix_set_to_default_thr(nuq_graph_matrix_t matrix, std::uint32_t keep);
NUQ_VISIBLE nuq_graph_status nuq_graph_vector_set_to_default_thr(nuq_graph_vector_t vector, std::uint32_t keep);
// Both records name the same arrays afterwards: one of them must forget them.
NUQ_VISIBLE nuq_graph_status nuq_graph_matrix_shallow_copy_internals_thr(nuq_graph_matrix_t destination,
                                                                         nuq_graph_matrix_t source);
// The rows become columns: no array is touched.
NUQ_VISIBLE nuq_graph_status nuq_graph_swap_with_transpose_thr(nuq_graph_matrix_t matrix);
NUQ_VISIBLE nuq_graph_status nuq_graph_descriptor_copy_thr(nuq_graph_descriptor_t destination, nuq_graph_descriptor_t source);

NUQ_VISIBLE nuq_graph_status nuq_graph_internal_vbsr_create_internal(nuq_graph_vbsr_t* record);
NUQ_VISIBLE nuq_graph_status nuq_graph_internal_vbsr_destroy_internal(nuq_graph_vbsr_t* record);

NUQ_VISIBLE std::uint32_t nuq_graph_compute_semiring_data_type_thr(std::uint32_t semiring);
NUQ_VISIBLE std::uint32_t nuq_graph_sizeof_type(std::uint32_t type);

// Makes the missing half of a matrix: direction 0 the columns from the rows, 1 the rows from the columns.
NUQ_VISIBLE nuq_graph_status nuq_graph_create_transposed_format_thr(nuq_graph_matrix_t matrix, std::uint32_t direction,
                                                                    std::uint32_t wide_indices, std::uint32_t structure_only);
}

namespace nuq::graph {

enum flag : std::uint32_t {
  structure_only = 1,  // of any word but `mask`'s values: they aren't read
  keep_structure = 2,  // of `output`
  complement = 4,      // of `mask`
  transposed = 8       // of an input
};

struct array_fields {
  void*& data;
  std::uint32_t &owned, &type;
};

// One half of a matrix, so that what holds for rows needs to be written once: its lines are the rows of a CSR half, the columns
// of a CSC half.
struct half_fields {
  std::int64_t lines, positions;
  array_fields ptr, idx, val;
  void*& idx32;
  std::uint32_t& idx32_owned;
  std::int64_t& nempty;
  std::int64_t*& balancing;
  std::int64_t& nparts;
  nuq_graph_vbsr_t& vbsr;
  std::uint32_t& derived;

  bool complete() const { return ptr.data && idx.data && val.data; }
  bool absent() const { return !ptr.data && !idx.data && !val.data; }
};

enum side { csr, csc };
constexpr side other(side s) { return s == csr ? csc : csr; }

half_fields half(nuq_graph_matrix& matrix, side s);

// What operations ask first: a matrix without entries needs no arrays, one whose values aren't read no values.
inline bool usable(const half_fields& half, std::int64_t nnz, bool unread = false) {
  if (half.ptr.data && half.idx.data) return half.val.data || unread;
  return !half.ptr.data && !half.idx.data && nnz == 0 && (!half.val.data || unread);
}

// Columns made from these rows get indices as wide as the caller's, even if the record has narrow ones for its own use.
inline bool has_wide_rows(const nuq_graph_matrix& m) { return m.csr_idx && m.csr_idx_type == NUQ_GRAPH_INDEX_INT64; }

// Releases the arrays that the record owns in this half; the half is absent then.
void drop_arrays(half_fields half);
// Puts new arrays, which the record owns from now on, in the place of the half's old ones.
struct new_array {
  void* data;
  std::uint32_t type;
};
void adopt(half_fields half, new_array ptr, new_array idx, new_array val);

inline void release(void*& data, std::uint32_t& owned) {
  if (owned) nuq_serv_free(data);
  data = nullptr;
  owned = 0;
}

template <class Record>
nuq_graph_status create(Record** handle) {
  if (!handle) return NUQ_GRAPH_INVALID;
  void* memory = nuq_serv_malloc(sizeof(Record), 4096);
  if (!memory) return NUQ_GRAPH_NO_MEMORY;
  *handle = new (memory) Record{};
  return NUQ_GRAPH_SUCCESS;
}

template <class Record, class Release>
nuq_graph_status destroy(Record** handle, Release&& release_arrays) {
  if (!handle) return NUQ_GRAPH_INVALID;
  if (!*handle) return NUQ_GRAPH_NULL;
  release_arrays(*handle);
  nuq_serv_free(*handle);
  *handle = nullptr;
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace nuq::graph
