// Hints: which calls will come, and how often. `optimize` makes use of them.

#include "platform/kernels/registry.hpp"
#include "sparse_handle/codes.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/records.hpp"

namespace nuq {
namespace {

// Keeps a linked list of hints on the matrix handle for each kind of call. The setters pack their
// arguments into a node, and add_hint checks it, then either updates the node that same_call finds
// or appends a new one, so that a list never gets two nodes for the same call. The memory hint is
// a single code on the handle instead.
template <class I>
bool same_call(const hint_node<I>& a, const hint_node<I>& b) {
  // The numbers of calls and of dense columns are left out: a hint for 8 columns and a later one
  // for 16 share a node, which then says 16.
  return a.operation == b.operation && a.descriptor.type == b.descriptor.type && a.descriptor.fill == b.descriptor.fill &&
         a.descriptor.diagonal == b.descriptor.diagonal && a.dense_layout == b.dense_layout;
}

// The same hint again only changes how many calls are expected.
template <class I>
int add_hint(sparse_matrix_handle<I>* matrix, hint_kind kind, hint_node<I> hint) {
  if (!matrix) return NUQ_SPARSE_MISSING;
  if (!is_operation(hint.operation) || !is_descriptor(hint.descriptor)) return NUQ_SPARSE_INVALID;
  // `place` points to a link rather than a node. Where the search ends without a match, it is the
  // empty link to fill, be it the head of the list or the last node's.
  record_ptr<hint_node<I>>* place = &matrix->hints[kind];
  while (*place && !same_call(**place, hint)) place = &(*place)->next;
  if (*place) {
    (*place)->expected_calls = hint.expected_calls;
    (*place)->dense_columns = hint.dense_columns;
    return NUQ_SPARSE_SUCCESS;
  }
  *place = make_record<hint_node<I>>(std::move(hint));
  // Without memory the link stays empty, and the earlier hints are still intact.
  return *place ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

template <class I, hint_kind kind>
int set_vector_hint(sparse_matrix_handle<I>* matrix, int operation, sparse_matrix_descriptor descriptor, I calls) {
  return add_hint(matrix, kind, hint_node<I>{operation, descriptor, calls});
}

template <class I, hint_kind kind>
int set_matrix_hint(sparse_matrix_handle<I>* matrix, int operation, sparse_matrix_descriptor descriptor, int layout, I columns,
                    I calls) {
  // A missing handle is let through, so that add_hint reports it as missing before anything else
  // is called invalid.
  if (matrix && !is_dense_layout(layout)) return NUQ_SPARSE_INVALID;
  return add_hint(matrix, kind, hint_node<I>{operation, descriptor, calls, layout, columns});
}

template <class I>
int set_memory_hint(sparse_matrix_handle<I>* matrix, int code) {
  if (!matrix) return NUQ_SPARSE_MISSING;
  // An unknown code leaves the earlier one in place.
  if (code != NUQ_SPARSE_MEMORY_NONE && code != NUQ_SPARSE_MEMORY_AGGRESSIVE) return NUQ_SPARSE_INVALID;
  matrix->memory_hint = code;
  return NUQ_SPARSE_SUCCESS;
}

#define NUQ_HINTS(w, I)                                                                      \
  NUQ_KERNEL(nuq_sparse_set_mv_hint_##w, set_vector_hint<I, mv_hint>),                       \
      NUQ_KERNEL(nuq_sparse_set_dotmv_hint_##w, set_vector_hint<I, dotmv_hint>),             \
      NUQ_KERNEL(nuq_sparse_set_sv_hint_##w, set_vector_hint<I, sv_hint>),                   \
      NUQ_KERNEL(nuq_sparse_set_symgs_hint_##w, set_vector_hint<I, symgs_hint>),             \
      NUQ_KERNEL(nuq_sparse_set_lu_smoother_hint_##w, set_vector_hint<I, lu_smoother_hint>), \
      NUQ_KERNEL(nuq_sparse_set_mm_hint_##w, set_matrix_hint<I, mm_hint>),                   \
      NUQ_KERNEL(nuq_sparse_set_sm_hint_##w, set_matrix_hint<I, sm_hint>),                   \
      NUQ_KERNEL(nuq_sparse_set_memory_hint_##w, set_memory_hint<I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_WIDTH(NUQ_HINTS)};

}  // namespace
}  // namespace nuq
