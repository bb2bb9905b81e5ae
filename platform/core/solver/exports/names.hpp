#pragma once

// The names of functions that are exported for several types. A row (stem, ...) becomes K(name, ..., type of the numbers, type
// of the integers) for each of them; who includes the list says what K does.
#define NUQ_SOLVER_NAMES(single, double, stem, ...)         \
  K(nuq_pds_##stem, __VA_ARGS__, double, std::int64_t)      \
  K(nuq_pds_sp_##stem, __VA_ARGS__, single, std::int64_t)   \
  K(nuq_pds_lp64_##stem, __VA_ARGS__, double, std::int32_t) \
  K(nuq_pds_lp64_sp_##stem, __VA_ARGS__, single, std::int32_t)
#define NUQ_SOLVER_REAL(stem, ...) NUQ_SOLVER_NAMES(float, double, stem, __VA_ARGS__)
#define NUQ_SOLVER_COMPLEX(stem, ...) NUQ_SOLVER_NAMES(nuq::cfloat, nuq::cdouble, stem, __VA_ARGS__)
// Real and complex functions whose names end in _real and _cmplx.
#define NUQ_SOLVER_BOTH(stem, ...)          \
  NUQ_SOLVER_REAL(stem##_real, __VA_ARGS__) \
  NUQ_SOLVER_COMPLEX(stem##_cmplx, __VA_ARGS__)
