#pragma once

#include <nuq/export.h>

#include "sparse_handle/records.hpp"

namespace nuq {

// Prepares the handle for one announced kind of call and leaves the way that serves it in the node. The answer
// NUQ_SPARSE_NOT_SUPPORTED means that the call's usual way is the best there is.
template <class I>
using inspector = int(sparse_matrix_handle<I>* handle, hint_node<I>* node);

template <class I>
struct inspector_table {
  inspector<I>* of[hint_kinds][4];  // [hint_kind][storage_format]
};

// Solves with several right-hand sides, of CSR matrices.
template <class I>
inspector<I> inspect_csr_trsm;

}  // namespace nuq

// `optimize` takes its inspectors from here. Not constant: tests put their own into it.
extern "C" {
extern NUQ_VISIBLE nuq::inspector_table<std::int32_t> nuq_sparse_inspectors_i4;
extern NUQ_VISIBLE nuq::inspector_table<std::int64_t> nuq_sparse_inspectors_i8;
}
