// LU factorizations column by column, with partial pivoting. The archive's multiply by 1 / pivot, which is infinite for the
// smallest pivots. Its routines call getf2_k for small matrices and for each narrow panel of large ones: the linker finds that
// here before it looks into the archive.
//
// Columns of a full matrix go in groups of four. A group takes in all earlier ones before it is factored itself, four columns
// at a time, so that an element is loaded once for sixteen operations.

#include <algorithm>
#include <limits>

#include "blas/magnitude.hpp"
#include "blas/split.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "threading/dispatch/precisions.h"
#include "threading/exported_function.hpp"
#include "threading/local_threads.hpp"

namespace nuq {
namespace {

constexpr index_t group = 4;

// C loses A U. Where A has more than one column it has a whole group.
template <class T>
struct update {
  index_t rows, depth, columns;
  const T *a, *u;
  T* c;
  index_t ld;  // of all three
};

// Plain loops over the rows: compilers make vectors of them.
template <index_t depth, index_t columns, class R>
NUQ_INLINE_IN_CLONES void subtract(index_t rows, const R* a, const R* u, R* c, index_t ld) {
#pragma clang loop vectorize(assume_safety) interleave(disable)
  for (index_t i = 0; i < rows; ++i) {
    for (index_t j = 0; j < columns; ++j) {
      R sum = c[i + j * ld];
      for (index_t k = 0; k < depth; ++k) sum -= a[i + k * ld] * u[k + j * ld];
      c[i + j * ld] = sum;
    }
  }
}
template <index_t depth, index_t columns, class R>
NUQ_INLINE_IN_CLONES void subtract(index_t rows, const std::complex<R>* complex_a, const std::complex<R>* complex_u,
                                   std::complex<R>* complex_c, index_t complex_ld) {
  const R *const a = reinterpret_cast<const R*>(complex_a), *const u = reinterpret_cast<const R*>(complex_u);
  R* const c = reinterpret_cast<R*>(complex_c);
  const index_t ld = 2 * complex_ld;
#pragma clang loop vectorize(assume_safety) interleave(disable)
  for (index_t i = 0; i < 2 * rows; i += 2) {
    for (index_t j = 0; j < columns; ++j) {
      R re = c[i + j * ld], im = c[i + j * ld + 1];
      for (index_t k = 0; k < depth; ++k) {
        const R a_re = a[i + k * ld], a_im = a[i + k * ld + 1], u_re = u[2 * k + j * ld], u_im = u[2 * k + j * ld + 1];
        re -= a_re * u_re - a_im * u_im;
        im -= a_re * u_im + a_im * u_re;
      }
      c[i + j * ld] = re;
      c[i + j * ld + 1] = im;
    }
  }
}

template <index_t depth, class T>
NUQ_INLINE_IN_CLONES void subtract(const update<T>& p) {
  if (p.columns == group) return subtract<depth, group>(p.rows, p.a, p.u, p.c, p.ld);
  for (index_t j = 0; j < p.columns; ++j) subtract<depth, 1>(p.rows, p.a, p.u + j * p.ld, p.c + j * p.ld, p.ld);
}

// The first of the largest elements, as LAPACK compares them: first the block that has it.
template <class T>
NUQ_INLINE_IN_CLONES index_t largest(index_t rows, const T* x) {
  using R = real_of<T>;
  constexpr index_t together = 16, block = 16 * together;
  R most = abs1(x[0]);
  index_t found = 0;
  if (rows < 2 * together) {
    for (index_t i = 1; i < rows; ++i) {
      const R size = abs1(x[i]);
      if (size > most) most = size, found = i;
    }
    return found;
  }
  if (most != most) return 0;
  for (index_t start = 0; start < rows; start += block) {
    const index_t end = std::min(start + block, rows);
    R best[together] = {};
    index_t i = start;
    for (; i + together <= end; i += together) {
      for (index_t l = 0; l < together; ++l) {
        const R size = abs1(x[i + l]);
        best[l] = best[l] < size ? size : best[l];
      }
    }
    for (; i < end; ++i) best[0] = std::max(best[0], abs1(x[i]));
    const R size = *std::max_element(best, best + together);
    if (size > most) most = size, found = start;
  }
  // Its place, again by vectors.
  const auto is_among = [&](index_t start) __attribute__((always_inline)) {
    bool is = false;
    for (index_t l = 0; l < together; ++l) is |= abs1(x[start + l]) == most;
    return is;
  };
  while (found + together <= rows && !is_among(found)) found += together;
  while (abs1(x[found]) != most) ++found;
  return found;
}

template <class R>
NUQ_INLINE_IN_CLONES void multiply(index_t rows, R* x, R factor) {
  for (index_t i = 0; i < rows; ++i) x[i] *= factor;
}
template <class R>
NUQ_INLINE_IN_CLONES void multiply(index_t rows, std::complex<R>* x, std::complex<R> factor) {
  R* const parts = reinterpret_cast<R*>(x);
  const R re = factor.real(), im = factor.imag();
  for (index_t i = 0; i < 2 * rows; i += 2) {
    const R x_re = parts[i], x_im = parts[i + 1];
    parts[i] = x_re * re - x_im * im;
    parts[i + 1] = x_re * im + x_im * re;
  }
}

#define K(name, T, family)                                                                                  \
  NUQ_PROCESSOR_CLONES void run(const update<T>& p) { p.depth == 1 ? subtract<1>(p) : subtract<group>(p); } \
  NUQ_PROCESSOR_CLONES index_t find_pivot(index_t rows, const T* x) { return largest(rows, x); }            \
  NUQ_PROCESSOR_CLONES void scale(index_t rows, T* x, const T* factor) { multiply(rows, x, *factor); }
NUQ_SDCZ(, , )
#undef K

template <class R>
R reciprocal(R x) {
  return 1 / x;
}
// In far less time than the general division takes.
template <class R>
std::complex<R> reciprocal(std::complex<R> x) {
  const bool is_turned = std::abs(x.real()) < std::abs(x.imag());
  const R larger = is_turned ? x.imag() : x.real(), ratio = (is_turned ? x.real() : x.imag()) / larger;
  const R result = 1 / larger / (1 + ratio * ratio);
  return is_turned ? std::complex<R>(result * ratio, -result) : std::complex<R>(result, -result * ratio);
}

template <class T>
void divide(index_t rows, T* x, T pivot) {
  if (abs1(pivot) >= std::numeric_limits<real_of<T>>::min()) {
    const T factor = reciprocal(pivot);
    return scale(rows, x, &factor);
  }
  for (index_t i = 0; i < rows; ++i) x[i] /= pivot;
}

// A matrix whose element (i, j) is a[i + j * ld]. Its pivots are rows counted from `first_row`.
template <class T>
struct factorization {
  const index_t m, n;
  T* const a;
  const index_t ld;
  index_t* const pivots;
  const index_t first_row = 1;
  index_t info = 0;

  T* at(index_t i, index_t j) const { return a + i + j * ld; }

  void exchange(index_t i, index_t other, range columns) const {
    if (i == other) return;
    for (index_t j = columns.start; j < columns.end(); ++j) std::swap(*at(i, j), *at(other, j));
  }

  // Column k, with `below` elements under the diagonal. What is interchanged, and what then loses its part, is for the caller
  // to say when the pivot is known.
  template <class Reach>
  void eliminate(index_t k, index_t below, const Reach& reach) {
    const index_t pivot_row = k + find_pivot(below + 1, at(k, k));
    pivots[k] = pivot_row + first_row;
    const T pivot = *at(pivot_row, k);
    if (pivot == T{}) {
      if (info == 0) info = k + 1;
      return;
    }
    const range columns = reach(pivot_row);
    exchange(k, pivot_row, columns);
    if (below == 0) return;
    divide(below, at(k + 1, k), pivot);
    run(update<T>{below, 1, columns.end() - k - 1, at(k + 1, k), at(k, k + 1), at(k + 1, k + 1), ld});
  }

  // What the first columns, already factored, do to these.
  void take_in(index_t factored, range columns) const {
    for (index_t i = 0; i < factored; ++i) exchange(i, pivots[i] - first_row, columns);
    for (index_t k = 0; k < factored; k += group) {
      const index_t end = std::min(k + group, factored);
      for (index_t j = columns.start; j < columns.end(); ++j) {
        for (index_t i = k + 1; i < end; ++i) {
          for (index_t p = k; p < i; ++p) *at(i, j) -= *at(i, p) * *at(p, j);
        }
      }
      if (end == m) return;
      run(update<T>{m - end, group, columns.length, at(end, k), at(k, columns.start), at(end, columns.start), ld});
    }
  }

  void factor_full() {
    for_each_block({0, n}, group, false, [&](range columns) {
      take_in(std::min(columns.start, m), columns);
      for (index_t k = columns.start; k < std::min(columns.end(), m); ++k) {
        eliminate(k, m - k - 1, [&](index_t) { return range{0, columns.end()}; });
      }
    });
  }

  // Interchanges reach further right than the band did.
  void factor_band(index_t kl, index_t ku) {
    index_t reached = 0;
    for (index_t k = 0; k < std::min(m, n); ++k) {
      eliminate(k, std::min(kl, m - k - 1), [&](index_t pivot_row) {
        reached = std::max(reached, std::min(pivot_row + ku + 1, n));
        return range{k, reached - k};
      });
    }
  }
};

// How the archive hands a factorization on.
struct archive_call {
  void *a, *b;
  index_t* pivots;
  void *d, *alpha, *beta;
  index_t m, n, k, lda;
};

template <class T>
index_t getf2(const archive_call* call, const index_t* columns) {
  const range part = columns ? range{columns[0], columns[1] - columns[0]} : range{0, call->n};
  T* const a = static_cast<T*>(call->a) + part.start * (call->lda + 1);
  factorization<T> f{call->m - part.start, part.length, a, call->lda, call->pivots + part.start, part.start + 1};
  f.factor_full();
  return f.info;
}

// With a leading dimension one smaller than that of its array, a band is an ordinary matrix.
template <class T>
void gbtf2(const index_t* m, const index_t* n, const index_t* kl, const index_t* ku, T* ab, const index_t* ldab, index_t* ipiv,
           index_t* info) {
  const index_t above = *kl + *ku;
  if (routine<T>("GBTF2").refuses(info, {{1, *m < 0}, {2, *n < 0}, {3, *kl < 0}, {4, *ku < 0}, {6, *ldab < *kl + above + 1}})) {
    return;
  }
  // Interchanges fill the room that the caller has left above the band.
  for (index_t j = *ku + 1; j < *n; ++j) std::fill(ab + std::max<index_t>(above - j, 0) + j * *ldab, ab + *kl + j * *ldab, T{});
  factorization<T> f{*m, *n, ab + above, *ldab - 1, ipiv};
  f.factor_band(*kl, *ku);
  *info = f.info;
}

template <class T>
void gbtrf_alone(const index_t* m, const index_t* n, const index_t* kl, const index_t* ku, T* ab, const index_t* ldab,
                 index_t* ipiv, index_t* info) {
  const local_threads alone(1);
  driver::gbtrf(m, n, kl, ku, ab, ldab, ipiv, info);
}

}  // namespace
}  // namespace nuq

#define NUQ_UNBLOCKED_LU(letter, T)                                                                                        \
  extern "C" nuq::index_t letter##getf2_k(const nuq::archive_call* call, const nuq::index_t*, const nuq::index_t* columns, \
                                          void*, void*, nuq::index_t) {                                                    \
    return nuq::getf2<T>(call, columns);                                                                                   \
  }                                                                                                                        \
  NUQ_EXPORT_AS(nuq_lapack_##letter##gbtf2, ::nuq::gbtf2<T>)                                                               \
  NUQ_EXPORT_AS(nuq_lapack_x##letter##gbtrf, ::nuq::gbtrf_alone<T>)
NUQ_UNBLOCKED_LU(s, float)
NUQ_UNBLOCKED_LU(d, double)
NUQ_UNBLOCKED_LU(c, nuq::cfloat)
NUQ_UNBLOCKED_LU(z, nuq::cdouble)
