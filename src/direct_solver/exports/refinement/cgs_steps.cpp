/*
 * Makes the single steps of conjugate gradients squared callable from outside, for real and
 * complex numbers. Each call builds a short-lived iteration over the caller's arrays, so all that
 * lasts from step to step is in those arrays, the scalars and the iteration number. The caller
 * runs the loop: after _i, each round is _a, v = M^-1 A p, _b, and r -= M^-1 A v.
 */
#include "direct_solver/exports/refinement/cgs_steps.hpp"

#include "direct_solver/exports/refinement/exports.hpp"

namespace nuq::solver::cgs {
namespace {

// Owns and copies nothing. `numbers` is read as one record of seven scalars for each vector, so it
// needs room for 7 * vectors elements.
template <class T, class I>
iteration<T> iteration_of(const I* vectors, const I* n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, T* numbers,
                          std::int64_t threads) {
  return {*n, *vectors, r, x, q, p, v, shadow, reinterpret_cast<scalars<T>*>(numbers), static_cast<int>(threads)};
}

}  // namespace
}  // namespace nuq::solver::cgs

// _a raises the number before its step sees it, so the first call after _i works with 1, which
// skips the tests. _b takes the number as _a left it and must not be called first.
#define NUQ_STEPS(name, T, I)                                                                                                 \
  void name##_i(const I* vectors, const I* n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, I* status, I* number,      \
                T* scalars, const void*, const void*, const void*) {                                                          \
    *status = *number = 0;                                                                                                    \
    nuq::solver::cgs::iteration_of(vectors, n, r, x, q, p, v, shadow, scalars, 1).start();                                    \
  }                                                                                                                           \
  void name##_a(const I* vectors, const I* n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, I* status, I* number,      \
                T* scalars, const void*, const void*, const void*, const I* threads) {                                        \
    *status = nuq::solver::cgs::iteration_of(vectors, n, r, x, q, p, v, shadow, scalars, *threads).next_direction(++*number); \
  }                                                                                                                           \
  void name##_b(const I* vectors, const I* n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, I* status, I* number,      \
                T* scalars, const void*, const void*, const void*, const I* threads) {                                        \
    *status = nuq::solver::cgs::iteration_of(vectors, n, r, x, q, p, v, shadow, scalars, *threads).correct(*number);          \
  }
#define NUQ_BUILD(prefix, R, I) \
  NUQ_STEPS(prefix##cgs, R, I)  \
  NUQ_STEPS(prefix##c_cgs, std::complex<R>, I)
NUQ_FOR_EACH_REFINEMENT_BUILD(NUQ_BUILD)
