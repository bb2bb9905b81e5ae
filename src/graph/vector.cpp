// The vector record.

#include "graph/record.hpp"

using namespace nuq::graph;

namespace {

// A null array leaves the slot as it was, old type included: `given_type` counts only together
// with an array.
void install(void* given, std::uint32_t given_type, void*& data, std::uint32_t& owned, std::uint32_t& type) {
  if (!given) return;
  // An array handed in again must outlive the call, so it isn't released, and its ownership flag
  // stays for the caller of `install` to settle.
  if (given != data) release(data, owned);
  data = given;
  type = given_type;
}

}  // namespace

nuq_graph_status nuq_graph_vector_create_internal(nuq_graph_vector_t* vector) { return create(vector); }

nuq_graph_status nuq_graph_vector_destroy_internal(nuq_graph_vector_t* vector) {
  // Passes 0 for `keep`, so arrays that the vector owns go before the record does.
  return destroy(vector, [](nuq_graph_vector_t v) { nuq_graph_vector_set_to_default_thr(v, 0); });
}

// With `keep` set, the record forgets its arrays without releasing them: the caller needs pointers
// of its own to them beforehand.
nuq_graph_status nuq_graph_vector_set_to_default_thr(nuq_graph_vector_t vector, std::uint32_t keep) {
  if (!vector) return NUQ_GRAPH_INVALID;
  if (!keep) {
    // Must come before the record is overwritten, which loses both pointers and ownership flags.
    release(vector->values, vector->values_owned);
    release(vector->indices, vector->indices_owned);
  }
  *vector = nuq_graph_vector{};
  return NUQ_GRAPH_SUCCESS;
}

// An index array that the vector held stays until the next reset; nothing reads it.
nuq_graph_status nuq_graph_vector_set_dense_internal(nuq_graph_vector_t vector, std::int64_t length, void* values,
                                                     std::uint32_t value_type) {
  if (!vector) return NUQ_GRAPH_NULL;
  // Arguments are checked before anything changes, so a refused call leaves the old contents in
  // place.
  if (length < 1 || !values) return NUQ_GRAPH_INVALID;
  install(values, value_type, vector->values, vector->values_owned, vector->value_type);
  vector->values_owned = 0;  // the vector's own array, handed in again, is the caller's from now on
  vector->value_type = value_type;
  vector->length = vector->nnz = length;
  vector->kind = vector->format = 0;
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status nuq_graph_vector_set_sparse_internal(nuq_graph_vector_t vector, std::int64_t length, std::int64_t nnz,
                                                      void* indices, std::uint32_t index_type, void* values,
                                                      std::uint32_t value_type) {
  if (!vector) return NUQ_GRAPH_NULL;
  if (length < 1 || nnz < 1 || nnz > length) return NUQ_GRAPH_INVALID;
  // Null stands for the array already held, which then needs room for `nnz` entries. For example,
  // a vector holding fp32 values (code 3) that gets only new indices keeps code 3, whatever
  // `value_type` says.
  if ((!indices && !vector->indices) || (!values && !vector->values)) return NUQ_GRAPH_INVALID;
  install(values, value_type, vector->values, vector->values_owned, vector->value_type);
  install(indices, index_type, vector->indices, vector->indices_owned, vector->index_type);
  vector->length = length;
  vector->nnz = nnz;
  vector->kind = vector->format = 1;
  return NUQ_GRAPH_SUCCESS;
}

// Hands out the vector's own array, not a copy, and ownership stays as it is. Null outputs are
// skipped; on failure none is written.
nuq_graph_status nuq_graph_vector_get_dense_internal(nuq_graph_vector_t vector, std::int64_t* length, void** values,
                                                     std::uint32_t* value_type) {
  if (!vector) return NUQ_GRAPH_NULL;
  if (vector->format != 0) return NUQ_GRAPH_UNSUPPORTED;
  if (length) *length = vector->length;
  if (values) *values = vector->values;
  if (value_type) *value_type = vector->value_type;
  return NUQ_GRAPH_SUCCESS;
}

// The format decides, not which arrays are there: a vector last set as dense is refused.
nuq_graph_status nuq_graph_vector_get_sparse_internal(nuq_graph_vector_t vector, std::int64_t* length, std::int64_t* nnz,
                                                      void** indices, std::uint32_t* index_type, void** values,
                                                      std::uint32_t* value_type) {
  if (!vector) return NUQ_GRAPH_NULL;
  if (vector->format != 1) return NUQ_GRAPH_UNSUPPORTED;
  if (length) *length = vector->length;
  if (nnz) *nnz = vector->nnz;
  if (indices) *indices = vector->indices;
  if (index_type) *index_type = vector->index_type;
  if (values) *values = vector->values;
  if (value_type) *value_type = vector->value_type;
  return NUQ_GRAPH_SUCCESS;
}

// The property fixes how many bytes `answer` must have: eight for the counts, one for the
// yes-or-no questions. An unknown property leaves it untouched.
nuq_graph_status nuq_graph_vector_get_property_internal(nuq_graph_vector_t vector, std::uint32_t property, void* answer) {
  if (!vector) return NUQ_GRAPH_NULL;
  if (!answer) return NUQ_GRAPH_INVALID;
  const nuq_graph_vector& v = *vector;
  const auto number = [&](std::int64_t value) { *static_cast<std::int64_t*>(answer) = value; };
  const auto yes = [&](bool value) { *static_cast<std::uint8_t*>(answer) = value; };
  switch (property) {
    case NUQ_GRAPH_ROWS: number(v.length); break;
    case NUQ_GRAPH_COLUMNS: number(1); break;
    case NUQ_GRAPH_ENTRIES: number(v.kind > 0 ? v.nnz : v.length); break;
    // Sparse vectors can pass too: with 5 entries for length 5, every position can have its value.
    case NUQ_GRAPH_HAS_DENSE: yes(v.values && v.nnz == v.length); break;
    // Both arrays, or neither with no entries, which is an empty vector. One array alone means no.
    case NUQ_GRAPH_HAS_SPARSE: yes(v.values && v.indices ? true : !v.values && !v.indices && v.nnz == 0); break;
    default: return NUQ_GRAPH_UNSUPPORTED;
  }
  return NUQ_GRAPH_SUCCESS;
}
