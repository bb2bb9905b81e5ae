// The table of semirings: a new one has its row here.

#include "graph/semirings.hpp"

#include <algorithm>
#include <iterator>

namespace nuq::graph {
namespace {

// A field that a row leaves out keeps the default of the struct: FP32 values, NUQ_GRAPH_REPLACE,
// no change of code in vxm, null drivers. Semirings share drivers by way of their unread inputs:
// PLUS_PAIR_INT32 runs the plus_times mxm with both inputs unread, and MIN_SECOND_INT32 runs the
// dense min_plus driver with the first one unread. A row such as ANY_FIRST_FP32 has no driver of
// its own, but in_vxm leads to ANY_SECOND_FP32, which has two. Named fields must stand in the
// order in which the struct declares them.
constexpr semiring semirings[] = {
    {.code = NUQ_GRAPH_PLUS_TIMES_FP32,
     .mxm = nuq_graph_mxm_plus_times_fp32_dispatch_thr,
     .dense = nuq_graph_mxv_plus_times_fp32_thr,
     .sparse = nuq_graph_mxspv_plus_times_fp32_thr},
    {.code = NUQ_GRAPH_PLUS_TIMES_INT32,
     .value_type = NUQ_GRAPH_INT32,
     .mxm = nuq_graph_mxm_plus_times_int32_dispatch_thr,
     .dense = nuq_graph_mxv_plus_times_int32_thr,
     .sparse = nuq_graph_mxspv_plus_times_int32_thr},
    {.code = NUQ_GRAPH_PLUS_TIMES_INT64, .value_type = NUQ_GRAPH_INT64, .mxm = nuq_graph_mxm_plus_times_int64_dispatch_thr},
    {.code = NUQ_GRAPH_PLUS_FIRST_FP32,
     .second_unread = true,
     .in_vxm = NUQ_GRAPH_PLUS_SECOND_FP32,
     .mxm = nuq_graph_mxm_plus_times_fp32_dispatch_thr},
    {.code = NUQ_GRAPH_PLUS_SECOND_FP32,
     .first_unread = true,
     .any_matrix_type = true,
     .accumulator = NUQ_GRAPH_ADD,
     .mxm = nuq_graph_mxm_plus_times_fp32_dispatch_thr,
     .dense = nuq_graph_mxv_plus_times_fp32_thr},
    {.code = NUQ_GRAPH_MIN_PLUS_INT32,
     .value_type = NUQ_GRAPH_INT32,
     .accumulator = NUQ_GRAPH_KEEP_LESS,
     .dense = nuq_graph_mxv_min_plus_int32_thr,
     .sparse = nuq_graph_mxspv_min_plus_int32_thr},
    {.code = NUQ_GRAPH_ANY_FIRST_FP32, .in_vxm = NUQ_GRAPH_ANY_SECOND_FP32},
    {.code = NUQ_GRAPH_ANY_FIRST_INT32, .in_vxm = NUQ_GRAPH_ANY_SECOND_INT32},
    {.code = NUQ_GRAPH_ANY_SECOND_FP32,
     .first_unread = true,
     .dense = nuq_graph_mxv_any_times_fp32_thr,
     .sparse = nuq_graph_mxspv_any_times_fp32_thr},
    {.code = NUQ_GRAPH_ANY_SECOND_INT32,
     .value_type = NUQ_GRAPH_INT32,
     .first_unread = true,
     .any_matrix_type = true,
     .dense = nuq_graph_mxv_any_times_int32_thr,
     .sparse = nuq_graph_mxspv_any_times_int32_thr},
    {.code = NUQ_GRAPH_ANY_PAIR_BOOL,
     .value_type = NUQ_GRAPH_BOOL,
     .first_unread = true,
     .second_unread = true,
     .sparse = nuq_graph_mxspv_any_pair_bool_thr},
    {.code = NUQ_GRAPH_PLUS_PAIR_INT32,
     .first_unread = true,
     .second_unread = true,
     .mxm = nuq_graph_mxm_plus_times_int32_dispatch_thr},
    {.code = NUQ_GRAPH_PLUS_PAIR_INT64,
     .first_unread = true,
     .second_unread = true,
     .mxm = nuq_graph_mxm_plus_times_int64_dispatch_thr},
    {.code = NUQ_GRAPH_MIN_SECOND_INT32,
     .value_type = NUQ_GRAPH_INT32,
     .first_unread = true,
     .any_matrix_type = true,
     .accumulator = NUQ_GRAPH_KEEP_LESS,
     .dense = nuq_graph_mxv_min_plus_int32_thr},
    {.code = NUQ_GRAPH_MIN_FIRST_INT32, .value_type = NUQ_GRAPH_INT32, .in_vxm = NUQ_GRAPH_MIN_SECOND_INT32},

    // Not in use, but their types are settled.
    {1, NUQ_GRAPH_FP64},
    {6, NUQ_GRAPH_BOOL},
    {8, NUQ_GRAPH_INT64},
    {10, NUQ_GRAPH_FP64},
    {11, NUQ_GRAPH_INT32},
    {12, NUQ_GRAPH_INT64},
    {14, NUQ_GRAPH_FP64},
    {25, NUQ_GRAPH_INT64},
    {27, NUQ_GRAPH_INT64},
    {28, NUQ_GRAPH_INT32},
};

}  // namespace

semiring find_semiring(std::uint32_t code) {
  // The search goes from the top and stops at the first match, so a second row with the same code
  // would never be found.
  const semiring* const found =
      std::find_if(std::begin(semirings), std::end(semirings), [&](const semiring& s) { return s.code == code; });
  // The row is copied out, so a caller may change what it gets without touching the table. The
  // fallback keeps the code that was asked for and has null for mxm, dense and sparse, which
  // callers must test before a call.
  return found == std::end(semirings) ? semiring{code} : *found;
}

}  // namespace nuq::graph

// A code without a row is answered with NUQ_GRAPH_FP32, the default of value_type, and not with an
// error.
std::uint32_t nuq_graph_compute_semiring_data_type_thr(std::uint32_t semiring) {
  return nuq::graph::find_semiring(semiring).value_type;
}
