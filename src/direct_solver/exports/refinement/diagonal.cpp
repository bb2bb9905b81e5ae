// Divides right-hand sides by a diagonal matrix that has no zeros.

#include "direct_solver/exports/refinement/cgs_steps.hpp"
#include "direct_solver/exports/refinement/exports.hpp"

namespace nuq::solver {
namespace {

// The first zero, counted from 1, or 0.
template <class T>
std::int64_t first_zero(std::int64_t n, const T* d) {
  // For 2, 0, 5 the index is 1 and the result 2. Without a zero the search ends at n, which gives
  // 0, as does an empty diagonal.
  const std::int64_t i = std::find(d, d + n, T(0)) - d;
  return i < n ? i + 1 : 0;
}

// By d or by its conjugates.
template <class T, class I>
void divide(const I* n, const I* vectors, const T* d, T* b, T* x, const I* error, const I* copies, const I* scales,
            const I* threads, bool by_conjugates) {
  // The error must have been set by now: with a zero in d neither x nor b is touched.
  if (*error != 0 || *scales != 1) return;
  const std::int64_t rows = *n, columns = *vectors;
  each_element(static_cast<int>(*threads), rows, 2 * columns * sizeof(T), [&](std::int64_t i) {
    const T divisor = by_conjugates ? conjugate(d[i]) : d[i];
    // For complex numbers the quotient goes through a wider type: a float divisor of size 1e30 has
    // the squared size 1e60, which only fits there.
    for (std::int64_t c = 0; c < columns; ++c) x[c * rows + i] = cgs::quotient(b[c * rows + i], divisor);
  });
  // Waits until all rows are divided, since b is the source until then.
  if (*copies == 1) std::copy_n(x, rows * columns, b);
}

// Counts signs only up to the first zero: 3, -1, 0, 4 gives error -3, one positive and one other.
// The counts and the error are written even if `scales` keeps the division from happening. An
// element that isn't a number counts among the others.
template <class T, class I>
void divide_real(const I* n, const I* vectors, const T* d, T* b, T* x, I* error, const I* copies, const I* scales,
                 const I* threads, I* positive, I* others) {
  const std::int64_t zero = first_zero(*n, d), scanned = zero > 0 ? zero - 1 : *n;
  *error = static_cast<I>(-zero);
  *positive = static_cast<I>(std::count_if(d, d + scanned, [](T value) { return value > 0; }));
  *others = static_cast<I>(scanned - *positive);
  divide(n, vectors, d, b, x, error, copies, scales, threads, false);
}

// Complex elements have no sign to count. The conjugates serve conjugate-transposed systems, as
// that transpose of a diagonal matrix is just its conjugate.
template <class T, class I>
void divide_complex(const I* n, const I* vectors, const T* d, T* b, T* x, I* error, const I* copies, const I* scales,
                    const I* threads, const I* by_conjugates) {
  *error = static_cast<I>(-first_zero(*n, d));
  divide(n, vectors, d, b, x, error, copies, scales, threads, *by_conjugates == 1);
}

}  // namespace
}  // namespace nuq::solver

#define NUQ_DIAGONALS(prefix, R, I)                                                                               \
  void prefix##diag_zarelo(const I* n, const I* vectors, const I*, const void*, const R* d, R* b, R* x, I* error, \
                           const I* copies, const I* scales, const I* threads, I* positive, I* others) {          \
    nuq::solver::divide_real(n, vectors, d, b, x, error, copies, scales, threads, positive, others);              \
  }                                                                                                               \
  void prefix##c_diag_zarelo(const I* n, const I* vectors, const I*, const void*, const std::complex<R>* d,       \
                             std::complex<R>* b, std::complex<R>* x, I* error, const I* copies, const I* scales,  \
                             const I* threads, const I* by_conjugates) {                                          \
    nuq::solver::divide_complex(n, vectors, d, b, x, error, copies, scales, threads, by_conjugates);              \
  }
// Real and complex functions differ in their last arguments: two counts that are written, against
// one flag that is read.
NUQ_FOR_EACH_REFINEMENT_BUILD(NUQ_DIAGONALS)
