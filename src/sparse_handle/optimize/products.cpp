// The inspectors of products, and the procedures that they install, under their exported names.

#include "sparse_handle/optimize/inspect.hpp"

namespace nuq {

using csr_mv_inspector = product_inspector<mv_hint, storage_format::csr>;
using csr_dotmv_inspector = product_inspector<dotmv_hint, storage_format::csr>;
using csr_mm_inspector = product_inspector<mm_hint, storage_format::csr>;
using bsr_mv_inspector = product_inspector<mv_hint, storage_format::bsr>;
using bsr_mm_inspector = product_inspector<mm_hint, storage_format::bsr>;

}  // namespace nuq

#define NUQ_SPARSE_ARGS_inspect(T, I) ::nuq::sparse_matrix_handle<I>*handle, ::nuq::hint_node<I>*node
#define NUQ_SPARSE_PASS_inspect handle, node
#define NUQ_INSPECTOR(name)                                                    \
  NUQ_SPARSE_EXPORT(optimize_##name, inspect, name##_inspector::inspect_typed) \
  NUQ_SPARSE_EXPORT_UNTYPED(optimize_##name, inspect, name##_inspector::inspect)
NUQ_INSPECTOR(csr_mv)
NUQ_INSPECTOR(csr_dotmv)
NUQ_INSPECTOR(csr_mm)
NUQ_INSPECTOR(bsr_mv)
NUQ_INSPECTOR(bsr_mm)

// One name for each triangle that a symmetric matrix may be stored by; the call's descriptor tells it anyway.
NUQ_SPARSE_EXPORT(optimized_csr_mv_ng, node_mv, prepared<::nuq::way::rows>::csr_mv)
NUQ_SPARSE_EXPORT(optimized_csr_mv_tg, node_mv, prepared<::nuq::way::transposed>::csr_mv)
NUQ_SPARSE_EXPORT(optimized_csr_mv_nsln, node_mv, prepared<::nuq::way::general>::csr_mv)
NUQ_SPARSE_EXPORT(optimized_csr_mv_nsun, node_mv, prepared<::nuq::way::general>::csr_mv)
NUQ_SPARSE_EXPORT(optimized_csr_dotmv_ng, node_dotmv, prepared<::nuq::way::rows>::csr_dotmv)
NUQ_SPARSE_EXPORT(optimized_csr_dotmv_tg, node_dotmv, prepared<::nuq::way::transposed>::csr_dotmv)
NUQ_SPARSE_EXPORT(optimized_csr_dotmv_nsln, node_dotmv, prepared<::nuq::way::general>::csr_dotmv)
NUQ_SPARSE_EXPORT(optimized_csr_dotmv_nsun, node_dotmv, prepared<::nuq::way::general>::csr_dotmv)
NUQ_SPARSE_EXPORT(optimized_csr_mm_ng, node_mm, prepared<::nuq::way::rows>::csr_mm)
NUQ_SPARSE_EXPORT(optimized_csr_mm_tg, node_mm, prepared<::nuq::way::transposed>::csr_mm)
NUQ_SPARSE_EXPORT(optimized_csr_mm_sym, node_mm, prepared<::nuq::way::general>::csr_mm)
NUQ_SPARSE_EXPORT(optimized_bsr_mm_ng, node_mm, prepared<::nuq::way::rows>::bsr_mm)
NUQ_SPARSE_EXPORT(optimized_bsr_mm_tg, node_mm, prepared<::nuq::way::transposed>::bsr_mm)
NUQ_SPARSE_EXPORT(optimized_bsr_mm_sym, node_mm, prepared<::nuq::way::general>::bsr_mm)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_ng, node_mv, prepared<::nuq::way::rows>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_tg, node_mv, prepared<::nuq::way::transposed>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_sym, node_mv, prepared<::nuq::way::general>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_nt_n, node_mv, prepared<::nuq::way::triangle>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_ntblt_, node_mv, prepared<::nuq::way::triangle>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_tt_n, node_mv, prepared<::nuq::way::transposed_triangle>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_tblt_, node_mv, prepared<::nuq::way::transposed_triangle>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_esb_mv_ng, node_mv, prepared<::nuq::way::rows>::esb_mv)
NUQ_SPARSE_EXPORT(optimized_esb_mv_tg, node_mv, prepared<::nuq::way::transposed>::esb_mv)
NUQ_SPARSE_EXPORT(optimized_esb_dotmv_ng, node_dotmv, prepared<::nuq::way::rows>::esb_dotmv)
NUQ_SPARSE_EXPORT(optimized_esb_dotmv_tg, node_dotmv, prepared<::nuq::way::transposed>::esb_dotmv)
NUQ_SPARSE_EXPORT(optimized_dia_mv_ng, node_mv, prepared<::nuq::way::rows>::dia_mv)
NUQ_SPARSE_EXPORT(optimized_dia_mv_tg, node_mv, prepared<::nuq::way::transposed>::dia_mv)
