#pragma once

#include <nuq/sparse.h>

namespace nuq {

using sparse_matrix_descriptor = ::nuq_sparse_descriptor;

}  // namespace nuq
