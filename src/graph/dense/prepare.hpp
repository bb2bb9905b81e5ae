#pragma once

#include "graph/record.hpp"

extern "C" {
// Cuts n lines into nparts parts with about equally many entries, and counts the lines without any. Not 0: failed.
NUQ_VISIBLE std::int32_t nuq_graph_create_balancing_thr(std::int64_t n, std::int32_t nparts, const void* pointer,
                                                        std::int32_t pointer_type, std::int64_t* borders, std::int64_t* nempty);
// Which rows have entries, for a matrix that has only its columns: leaves row pointers, without a half to them, in the record.
NUQ_VISIBLE nuq_graph_status nuq_graph_compute_csr_ia_and_nempty_rows_thr(nuq_graph_matrix_t matrix);
}
