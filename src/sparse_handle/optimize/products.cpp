// The inspectors of products, and the procedures that they install, under their exported names.

#include "sparse_handle/optimize/inspect.hpp"

namespace nuq {

using csr_mv_inspector = product_inspector<mv_hint, storage_format::csr>;
using csr_dotmv_inspector = product_inspector<dotmv_hint, storage_format::csr>;
using csr_mm_inspector = product_inspector<mm_hint, storage_format::csr>;
using bsr_mv_inspector = product_inspector<mv_hint, storage_format::bsr>;
using bsr_mm_inspector = product_inspector<mm_hint, storage_format::bsr>;

}  // namespace nuq

// Exports two entries for a product: `inspect_typed` for callers who know the element type, and
// `inspect` for those who have only the handle. The argument is pasted in two places: `csr_mv`
// gives the exported name `optimize_csr_mv` and the alias `csr_mv_inspector`, so a new product
// needs an alias above before it can be listed below. The names must also agree with those that
// inspectors.cpp declares, because its tables refer to them.
#define NUQ_INSPECTOR(name)                                           \
  NUQ_SPARSE_EXPORT(optimize_##name, name##_inspector::inspect_typed) \
  NUQ_SPARSE_EXPORT_UNTYPED(optimize_##name, name##_inspector::inspect)
// The list settles which pairs of kind and format exist. Blocks have no `dotmv` here, in agreement
// with the null entry in the table. As the way is known only at run time, an inspector
// instantiates its procedures for all five ways, even the two triangles that `way_of` gives to
// blocks alone. The procedures exported after the inspectors are the members of `prepared` that
// these install, with the way written out as the template argument.
NUQ_INSPECTOR(csr_mv)
NUQ_INSPECTOR(csr_dotmv)
NUQ_INSPECTOR(csr_mm)
NUQ_INSPECTOR(bsr_mv)
NUQ_INSPECTOR(bsr_mm)

// One name for each triangle that a symmetric matrix may be stored by; the call's descriptor tells it anyway.
NUQ_SPARSE_EXPORT(optimized_csr_mv_ng, prepared<::nuq::way::rows>::csr_mv)
NUQ_SPARSE_EXPORT(optimized_csr_mv_tg, prepared<::nuq::way::transposed>::csr_mv)
NUQ_SPARSE_EXPORT(optimized_csr_mv_nsln, prepared<::nuq::way::general>::csr_mv)
NUQ_SPARSE_EXPORT(optimized_csr_mv_nsun, prepared<::nuq::way::general>::csr_mv)
NUQ_SPARSE_EXPORT(optimized_csr_dotmv_ng, prepared<::nuq::way::rows>::csr_dotmv)
NUQ_SPARSE_EXPORT(optimized_csr_dotmv_tg, prepared<::nuq::way::transposed>::csr_dotmv)
NUQ_SPARSE_EXPORT(optimized_csr_dotmv_nsln, prepared<::nuq::way::general>::csr_dotmv)
NUQ_SPARSE_EXPORT(optimized_csr_dotmv_nsun, prepared<::nuq::way::general>::csr_dotmv)
NUQ_SPARSE_EXPORT(optimized_csr_mm_ng, prepared<::nuq::way::rows>::csr_mm)
NUQ_SPARSE_EXPORT(optimized_csr_mm_tg, prepared<::nuq::way::transposed>::csr_mm)
NUQ_SPARSE_EXPORT(optimized_csr_mm_sym, prepared<::nuq::way::general>::csr_mm)
NUQ_SPARSE_EXPORT(optimized_bsr_mm_ng, prepared<::nuq::way::rows>::bsr_mm)
NUQ_SPARSE_EXPORT(optimized_bsr_mm_tg, prepared<::nuq::way::transposed>::bsr_mm)
NUQ_SPARSE_EXPORT(optimized_bsr_mm_sym, prepared<::nuq::way::general>::bsr_mm)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_ng, prepared<::nuq::way::rows>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_tg, prepared<::nuq::way::transposed>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_sym, prepared<::nuq::way::general>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_nt_n, prepared<::nuq::way::triangle>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_ntblt_, prepared<::nuq::way::triangle>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_tt_n, prepared<::nuq::way::transposed_triangle>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_bsr_mv_tblt_, prepared<::nuq::way::transposed_triangle>::bsr_mv)
NUQ_SPARSE_EXPORT(optimized_esb_mv_ng, prepared<::nuq::way::rows>::esb_mv)
NUQ_SPARSE_EXPORT(optimized_esb_mv_tg, prepared<::nuq::way::transposed>::esb_mv)
NUQ_SPARSE_EXPORT(optimized_esb_dotmv_ng, prepared<::nuq::way::rows>::esb_dotmv)
NUQ_SPARSE_EXPORT(optimized_esb_dotmv_tg, prepared<::nuq::way::transposed>::esb_dotmv)
NUQ_SPARSE_EXPORT(optimized_dia_mv_ng, prepared<::nuq::way::rows>::dia_mv)
NUQ_SPARSE_EXPORT(optimized_dia_mv_tg, prepared<::nuq::way::transposed>::dia_mv)
