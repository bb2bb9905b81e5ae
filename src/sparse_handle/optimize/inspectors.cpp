#include "sparse_handle/optimize/inspectors.hpp"

// One row for each kind of hint; columns: coordinates, CSR, CSC, BSR.
#define NUQ_INSPECTORS(w)     \
  {{                          \
      {}, /* mv */            \
      {}, /* dotmv */         \
      {}, /* mm */            \
      {}, /* sv */            \
      {}, /* sm */            \
      {}, /* symgs */         \
      {}, /* lu_smoother */   \
  }}

nuq::inspector_table<std::int32_t> nuq_sparse_inspectors_i4 = NUQ_INSPECTORS(i4);
nuq::inspector_table<std::int64_t> nuq_sparse_inspectors_i8 = NUQ_INSPECTORS(i8);
