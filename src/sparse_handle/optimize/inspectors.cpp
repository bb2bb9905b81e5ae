/*
 * Declares the exported inspectors and gathers them in two tables, one for each index width. A
 * table is indexed by the values of `hint_kind` and `storage_format`, so the order of its rows and
 * columns must follow those enumerations. A null entry means that the combination has no
 * inspector, and has to be tested for before a call.
 */
#include "sparse_handle/optimize/inspectors.hpp"

// The exported inspectors, each for handles of every element type.
extern "C" {
// `inspector` is a function type, so these lines declare functions, not variables.
// `optimize_csr_mv` becomes `nuq_sparse_optimize_csr_mv_i4` and `nuq_sparse_optimize_csr_mv_i8`,
// the names that the table below pastes together again.
#define NUQ_DECLARE(name)                              \
  nuq::inspector<std::int32_t> nuq_sparse_##name##_i4; \
  nuq::inspector<std::int64_t> nuq_sparse_##name##_i8;
NUQ_DECLARE(optimize_csr_mv)
NUQ_DECLARE(optimize_csr_dotmv)
NUQ_DECLARE(optimize_csr_mm)
NUQ_DECLARE(optimize_bsr_mv)
NUQ_DECLARE(optimize_bsr_mm)
NUQ_DECLARE(optimize_csr_trsv)
NUQ_DECLARE(optimize_bsr_trsv)
NUQ_DECLARE(optimize_bsr_trsm)
NUQ_DECLARE(optimize_csr_symgs)
NUQ_DECLARE(optimize_bsr_lu_smoother)
#undef NUQ_DECLARE
}

// One row for each kind of hint; columns: coordinates, CSR, CSC, BSR.
#define NUQ_INSPECTORS(w, I)                                                                                        \
  {                                                                                                                 \
    {                                                                                                               \
      {nullptr, nuq_sparse_optimize_csr_mv_##w, nullptr, nuq_sparse_optimize_bsr_mv_##w},         /* mv */          \
          {nullptr, nuq_sparse_optimize_csr_dotmv_##w, nullptr, nullptr},                         /* dotmv */       \
          {nullptr, nuq_sparse_optimize_csr_mm_##w, nullptr, nuq_sparse_optimize_bsr_mm_##w},     /* mm */          \
          {nullptr, nuq_sparse_optimize_csr_trsv_##w, nullptr, nuq_sparse_optimize_bsr_trsv_##w}, /* sv */          \
          {nullptr, nuq::inspect_csr_trsm<I>, nullptr, nuq_sparse_optimize_bsr_trsm_##w},         /* sm */          \
          {nullptr, nuq_sparse_optimize_csr_symgs_##w, nullptr, nullptr},                         /* symgs */       \
          {nullptr, nullptr, nullptr, nuq_sparse_optimize_bsr_lu_smoother_##w},                   /* lu_smoother */ \
    }                                                                                                               \
  }

// The suffix and the index type must agree; a mixed pair doesn't compile, as the handles are of
// different types. The C linkage comes from the declaration in the header.
nuq::inspector_table<std::int32_t> nuq_sparse_inspectors_i4 = NUQ_INSPECTORS(i4, std::int32_t);
nuq::inspector_table<std::int64_t> nuq_sparse_inspectors_i8 = NUQ_INSPECTORS(i8, std::int64_t);
