#pragma once

#include "sparse_handle/kernels/families.hpp"

// Typed prototypes of the dispatch stubs behind the sparse handles: nuq_sparse_d_csr_ng_n_mv_ker_i4 and its like.
extern "C" {
#define K(name, type, index, family_type) nuq::family::handle::family_type<type, index> nuq_sparse_##name;
#include "sparse_handle/kernels/kernels.def"
#undef K
}
