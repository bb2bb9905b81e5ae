#pragma once

#include <nuq/export.h>

#include "direct_solver/exports/behind_handle/factor_and_solve.hpp"

// Refinement of solutions, and conjugate gradients squared. Vectors stand one behind the other.
// Everything goes by address.
//
// X(prefix of the names, type of real numbers, type of the integers)
#define NUQ_FOR_EACH_REFINEMENT_BUILD(X) \
  X(nuq_pds_, double, std::int64_t)      \
  X(nuq_pds_sp_, float, std::int64_t)    \
  X(nuq_pds_lp64_, double, std::int32_t) \
  X(nuq_pds_lp64_sp_, float, std::int32_t)

namespace nuq::solver::refined {

// y = op(A) x. operation: 1 transposed, 2 conjugate-transposed. The matrix consists of blocks of order `block_size`, n of them
// in a row; its arrays count from 1, its blocks stand by rows with `by_row` 1.
template <class T, class I>
using product = void(const I* operation, const I* n, const I* vectors, const I* matrix_type, const I* by_row,
                     const I* parameters, const I* start, const I* columns, const T* values, const T* x, T* y, const void*,
                     const I* block_size);

// x = b / d, row by row. error: 0, or minus the number of the first row where d is 0; b and x are left alone then. Only with
// `scales` 1 anything is divided, and with `copies` 1 the result then replaces b. Real numbers: how many elements of d are
// positive, and how many others there are before the first 0. Complex ones: 1 divides by the conjugates.
template <class T, class I, class... Last>
using diagonal = void(const I* n, const I* vectors, const I*, const void*, const T* d, T* b, T* x, I* error, const I* copies,
                      const I* scales, const I* threads, Last... last);

// One step of conjugate gradients squared: cgs_steps.hpp has what happens. `scalars` are seven for each vector. status: 0, or
// why the iteration can't go on.
template <class T, class I>
using first_step = void(const I* vectors, const I* n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, I* status,
                        I* iteration, T* scalars, const void*, const void*, const void*);
template <class T, class I>
using next_step = void(const I* vectors, const I* n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, I* status,
                       I* iteration, T* scalars, const void*, const void*, const void*, const I* threads);

// What the solver and the whole iteration tell each other.
struct cgs_state {
  std::int64_t numbers_in_value = 2;  // real ones
  std::int64_t prints = 0;            // a line for each iteration
  std::int64_t matrix_type = 13;
  std::int64_t threads = 1;
  std::int64_t most_growth = 1;  // of a correction against the first residual: beyond it the iteration diverges
  std::int64_t most_iterations = 150;
  std::int64_t stagnates_from = 150;  // the iteration from which one correction must have been small
  std::int64_t failed = 0;            // written
  std::int64_t error = 0;             // the solver's, written: -2 work of another length, -3 a solve failed
  std::int64_t operation = 0;         // 1 transposed, 2 conjugate-transposed
};

// Solves op(A) x = b with the factor of another matrix M that is near to A. On entry x is M^-1 b, where M stands for op(M), on
// return the solution; `shadow` may be a copy of what x is on entry. The matrix counts from 1. tolerances[12]: how small a
// correction ends the iteration, against the first residual. work: 5 L + 9 K + 2 K threads real numbers, where K is twice
// the number of vectors and L is K times n. With `copies` `shadow` gets the solution too.
//
// status: 0, 1 to 4 as the steps, -1 diverges, -2 stagnates, -3 too many iterations, -4 work of another length.
template <class T, class I>
using whole_cgs = void(const I* n, const I* vectors, const T* values, const I* start, const I* columns, T* shadow, T* x,
                       void* const* handle, const I* factor_number, const void*, const void*, const void*, const void*,
                       const void*, const void*, const void*, const void*, const void*, const void*, I* status,
                       cgs_state* state, const double* tolerances, const void*, real_of<T>* work, const I* length,
                       I* iterations, const I* copies, const void*, const void*, const void*, const void*, const void*,
                       const void*, const void*);

}  // namespace nuq::solver::refined

extern "C" {
#define NUQ_DECLARE_FOR(prefix, c, kind, T, I)                                                                                 \
  /* Corrects x, which a function that factors and solves has written, with the same arguments. Entry 7 of the parameters says \
     how often at most, entry 6 gets how often. */                                                                             \
  NUQ_VISIBLE nuq::solver::fused::function<T, I> prefix##iter_ref_par_##kind;                                                  \
  NUQ_VISIBLE nuq::solver::fused::function<T, I> prefix##iter_ref_seq_##kind;                                                  \
  NUQ_VISIBLE nuq::solver::fused::function<T, I> prefix##iter_ref_par_nrhs_##kind;                                             \
  NUQ_VISIBLE nuq::solver::fused::function<T, I> prefix##iter_ref_seq_nrhs_##kind;                                             \
  NUQ_VISIBLE nuq::solver::refined::product<T, I> prefix##c##amuxy_zarelo;                                                     \
  NUQ_VISIBLE nuq::solver::refined::first_step<T, I> prefix##c##cgs_i;                                                         \
  NUQ_VISIBLE nuq::solver::refined::next_step<T, I> prefix##c##cgs_a;                                                          \
  NUQ_VISIBLE nuq::solver::refined::next_step<T, I> prefix##c##cgs_b;
#define NUQ_DECLARE(prefix, R, I)                                                                 \
  NUQ_DECLARE_FOR(prefix, , real, R, I)                                                           \
  NUQ_DECLARE_FOR(prefix, c_, cmplx, std::complex<R>, I)                                          \
  NUQ_VISIBLE nuq::solver::refined::diagonal<R, I, I*, I*> prefix##diag_zarelo;                   \
  NUQ_VISIBLE nuq::solver::refined::diagonal<std::complex<R>, I, const I*> prefix##c_diag_zarelo; \
  NUQ_VISIBLE nuq::solver::refined::whole_cgs<std::complex<R>, I> prefix##c_pre_cgs_zarelo;
NUQ_FOR_EACH_REFINEMENT_BUILD(NUQ_DECLARE)
#undef NUQ_DECLARE
#undef NUQ_DECLARE_FOR
}
