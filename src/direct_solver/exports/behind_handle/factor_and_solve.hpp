#pragma once

#include <nuq/export.h>

#include <type_traits>

#include "blas/scalar.hpp"

// Functions that give an analysed matrix new values, solve with it, or both: factor_and_solve.def has their names. Those with
// `seq` run on the calling thread, those with `nrhs` take as many right-hand sides as the record says, all others one.
//
// phase: 12, 22 factor; 13, 23 factor and solve; 33 solve, or in three steps 331, 332, 333. parameters: entry 13 grows by the
// replaced pivots; with entry 38 equal to 1 only the rows in `changes` may have other values than before: their number, then
// two words for each, the first being the row, counted from 0. Pivots up to `smallest_pivot` are replaced. The handle is the
// caller's. error, also the result: as the solver's main entry has it; after an error x is as before. Phase 22 with no changes
// at all leaves it alone.
namespace nuq::solver::fused {

template <class T, class I>
using function = I(const I* factor_number, const I* phase, I* parameters, const I* rows, const I* columns, const T* values,
                   const real_of<T>* smallest_pivot, const I* changes, T* x, const T* b, void* const* handle,
                   const I* message_level, I* error);

// The value types behind the ends of the names.
template <bool Single>
using real = std::conditional_t<Single, float, double>;
template <bool Single>
using cmplx = std::conditional_t<Single, cfloat, cdouble>;

}  // namespace nuq::solver::fused

// X(whole name, type of the numbers, type of the integers, runs on the calling thread, takes several right-hand sides, rest of
// the row)
#define NUQ_FUSED_FORMS(X, build, name, end, T, I, ...)       \
  X(build##name##_##end, T, I, false, false, __VA_ARGS__)     \
  X(build##name##_seq_##end, T, I, true, false, __VA_ARGS__)  \
  X(build##name##_nrhs_##end, T, I, false, true, __VA_ARGS__) \
  X(build##name##_seq_nrhs_##end, T, I, true, true, __VA_ARGS__)
#define NUQ_FUSED_NAMES(X, name, end, ...)                                                                    \
  NUQ_FUSED_FORMS(X, nuq_pds_pds_, name, end, nuq::solver::fused::end<false>, std::int64_t, __VA_ARGS__)      \
  NUQ_FUSED_FORMS(X, nuq_pds_sp_pds_, name, end, nuq::solver::fused::end<true>, std::int64_t, __VA_ARGS__)    \
  NUQ_FUSED_FORMS(X, nuq_pds_lp64_pds_, name, end, nuq::solver::fused::end<false>, std::int32_t, __VA_ARGS__) \
  NUQ_FUSED_FORMS(X, nuq_pds_lp64_sp_pds_, name, end, nuq::solver::fused::end<true>, std::int32_t, __VA_ARGS__)

extern "C" {
#define NUQ_DECLARE(name, T, I, ...) NUQ_VISIBLE nuq::solver::fused::function<T, I> name;
#define K(name, end, ...) NUQ_FUSED_NAMES(NUQ_DECLARE, name, end, __VA_ARGS__)
#include "direct_solver/exports/behind_handle/factor_and_solve.def"
#undef K
#undef NUQ_DECLARE
}
