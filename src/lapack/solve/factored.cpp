/*
 * Tests the arguments of a solve, estimates how many threads its right-hand sides are worth and
 * hands the columns of B to an unthreaded routine. Wrong arguments are refused before an empty
 * system returns, and both come before any estimate. `solve_columns` then calls the given function
 * once with the caller's `info`, or once per thread with neighbouring columns of B and a status
 * that is dropped. Factors and pivots are only read, so threads can share them. Routines that
 * differ in little but kernel or argument places meet in shared helpers.
 */
#include "lapack/common/exports.hpp"
#include "lapack/kernels.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/lapack/routines.hpp"

// Solves with LU, Cholesky and diagonal pivoting factors of band, tridiagonal and symmetric matrices.
namespace nuq {
namespace {

using ints = const index_t*;

index_t at_least_1(ints n) { return std::max<index_t>(*n, 1); }

template <class T>
void gttrs(const char* trans, ints n, ints nrhs, const T* dl, const T* d, const T* du, const T* du2, ints ipiv, T* b, ints ldb,
           index_t* info) {
  constexpr routine<T> self("GTTRS");
  // Each pair is an argument's place in the parameter list, from 1 on, and the condition that
  // makes it wrong.
  if (self.refuses(info, {{1, !is_one_of(trans, "NTC")}, {2, *n < 0}, {3, *nrhs < 0}, {10, *ldb < at_least_1(n)}})) return;
  if (*n == 0 || *nrhs == 0) return;
  // `solving_threads` asks this only for two columns or more with enough work for two threads, so
  // small solves skip the query.
  const auto crossover = [&] { return self.tuning(query::crossover, " ", *n, *nrhs); };
  // A column of B needs five arrays of about n elements: the multipliers, the diagonal, two
  // superdiagonals and the pivots.
  solve_columns(solving_threads<T>(*nrhs, 5.0 * *n, crossover), nrhs, b, ldb, info, [=](ints count, T* x, index_t* status) {
    core::xgttrs(trans, n, count, dl, d, du, du2, ipiv, x, ldb, status);
  });
}

// Few columns of a small matrix: the blocked routine would take longer to begin than the unblocked one to end.
constexpr bool is_small_band(index_t n, index_t nrhs) {
  // With n = 120, 5 columns are few and 6 are not; above 200 rows even one column takes the
  // blocked routine.
  return n <= 100 ? nrhs <= 8 : n <= 150 ? nrhs <= 5 : n <= 200 && nrhs <= 2;
}

template <class T>
void gbtrs(const char* trans, ints n, ints kl, ints ku, ints nrhs, const T* ab, ints ldab, ints ipiv, T* b, ints ldb,
           index_t* info) {
  constexpr routine<T> self("GBTRS");
  if (self.refuses(info, {{1, !is_one_of(trans, "NTC")},
                          {2, *n < 0},
                          {3, *kl < 0},
                          {4, *ku < 0},
                          {5, *nrhs < 0},
                          {7, *ldab < 2 * *kl + *ku + 1},
                          {10, *ldb < at_least_1(n)}})) {
    return;
  }
  if (*n == 0 || *nrhs == 0) return;
  if (is_small_band(*n, *nrhs)) return core::gbts2(trans, n, kl, ku, nrhs, ab, ldab, ipiv, b, ldb, info);
  const auto crossover = [&] { return self.tuning(query::crossover, " ", *n, *kl + *ku, *nrhs); };
  // A column of the factor has kl multipliers, the diagonal and kl + ku elements above it, as
  // interchanges widen U: 6 for kl = 2 and ku = 1.
  const double elements = static_cast<double>(*n) * (2 * *kl + *ku + 1);
  solve_columns(solving_threads<T>(*nrhs, elements, crossover), nrhs, b, ldb, info, [=](ints count, T* x, index_t* status) {
    core::xgbtrs(trans, n, kl, ku, count, ab, ldab, ipiv, x, ldb, status);
  });
}

template <class T>
void pbtrs(const char* uplo, ints n, ints kd, ints nrhs, const T* ab, ints ldab, T* b, ints ldb, index_t* info) {
  constexpr routine<T> self("PBTRS");
  if (self.refuses(info, {{1, !is_one_of(uplo, "UL")},
                          {2, *n < 0},
                          {3, *kd < 0},
                          {4, *nrhs < 0},
                          {6, *ldab < *kd + 1},
                          {8, *ldb < at_least_1(n)}})) {
    return;
  }
  if (*n == 0 || *nrhs == 0) return;
  const auto crossover = [&] { return self.tuning(query::crossover, " ", *n, *kd, *nrhs); };
  // Counted twice because a column of B goes through the triangle and then through its transpose.
  const double elements = 2.0 * *n * (*kd + 1);
  solve_columns(solving_threads<T>(*nrhs, elements, crossover), nrhs, b, ldb, info,
                [=](ints count, T* x, index_t* status) { core::xpbtrs(uplo, n, kd, count, ab, ldab, x, ldb, status); });
}

// Shared by the real and the complex routine, which test their own arguments first and pass the
// kernel call as `solve`.
template <class T, class Solve>
void solve_tridiagonal(const routine<T>& self, ints n, ints nrhs, T* b, ints ldb, index_t* info, const Solve& solve) {
  if (*n == 0 || *nrhs == 0) return;
  const auto crossover = [&] { return self.tuning(query::crossover, " ", *n, *nrhs); };
  // The off-diagonal is read in both sweeps and the diagonal once, which makes about 3 n.
  solve_columns(solving_threads<T>(*nrhs, 3.0 * *n, crossover), nrhs, b, ldb, info, solve);
}

template <class T>
void pttrs(ints n, ints nrhs, const T* d, const T* e, T* b, ints ldb, index_t* info) {
  constexpr routine<T> self("PTTRS");
  if (self.refuses(info, {{1, *n < 0}, {2, *nrhs < 0}, {6, *ldb < at_least_1(n)}})) return;
  solve_tridiagonal(self, n, nrhs, b, ldb, info,
                    [=](ints count, T* x, index_t* status) { core::xpttrs(n, count, d, e, x, ldb, status); });
}

// The diagonal is real even for complex matrices. The leading uplo moves every other argument one
// place on from the real routine.
template <class T>
void complex_pttrs(const char* uplo, ints n, ints nrhs, const real_of<T>* d, const T* e, T* b, ints ldb, index_t* info) {
  constexpr routine<T> self("PTTRS");
  if (self.refuses(info, {{1, !is_one_of(uplo, "UL")}, {2, *n < 0}, {3, *nrhs < 0}, {7, *ldb < at_least_1(n)}})) return;
  solve_tridiagonal(self, n, nrhs, b, ldb, info,
                    [=](ints count, T* x, index_t* status) { core::xpttrs(uplo, n, count, d, e, x, ldb, status); });
}

// The unthreaded routines go through the factor column by column of A, for all of their columns of B at once: by several short
// calls, which each thread would make again for a few columns.
template <class T, class Solve>
void solve_indefinite(ints n, ints nrhs, T* b, ints ldb, index_t* info, const Solve& solve) {
  constexpr index_t crossover = 4, smallest_for_threads = 24'000;  // columns and bytes of B
  if (*n == 0 || *nrhs == 0) return;
  // Both limits must be reached: with 8-byte elements, 3 columns of 1000 rows stay on one thread,
  // and so do 4 columns of 700 rows, 22,400 bytes.
  const bool is_small = *nrhs < crossover || *n * *nrhs * index_t{sizeof(T)} < smallest_for_threads;
  // The solve passes twice through a triangle of about n * n / 2 elements.
  const int threads = is_small ? 1 : solving_threads<T>(*nrhs, static_cast<double>(*n) * *n);
  solve_columns(threads, nrhs, b, ldb, info, solve);
}

template <class T, class Kernel>
void solve_packed(const routine<T>& self, const Kernel& kernel, const char* uplo, ints n, ints nrhs, const T* ap, ints ipiv,
                  T* b, ints ldb, index_t* info) {
  if (self.refuses(info, {{1, !is_one_of(uplo, "UL")}, {2, *n < 0}, {3, *nrhs < 0}, {7, *ldb < at_least_1(n)}})) return;
  solve_indefinite(n, nrhs, b, ldb, info,
                   [&](ints count, T* x, index_t* status) { kernel(uplo, n, count, ap, ipiv, x, ldb, status); });
}
template <class T>
void sptrs(const char* uplo, ints n, ints nrhs, const T* ap, ints ipiv, T* b, ints ldb, index_t* info) {
  solve_packed<T>(routine<T>("SPTRS"), core::xsptrs, uplo, n, nrhs, ap, ipiv, b, ldb, info);
}
template <class T>
void hptrs(const char* uplo, ints n, ints nrhs, const T* ap, ints ipiv, T* b, ints ldb, index_t* info) {
  solve_packed<T>(routine<T>("HPTRS"), core::xhptrs, uplo, n, nrhs, ap, ipiv, b, ldb, info);
}

template <class T, class Kernel>
void solve_full(const routine<T>& self, const Kernel& kernel, const char* uplo, ints n, ints nrhs, const T* a, ints lda,
                ints ipiv, T* b, ints ldb, index_t* info) {
  if (self.refuses(
          info,
          {{1, !is_one_of(uplo, "UL")}, {2, *n < 0}, {3, *nrhs < 0}, {5, *lda < at_least_1(n)}, {8, *ldb < at_least_1(n)}})) {
    return;
  }
  // The pivots go whole to each call: interchanges concern rows, so a thread applies all of them
  // to its own columns.
  solve_indefinite(n, nrhs, b, ldb, info,
                   [&](ints count, T* x, index_t* status) { kernel(uplo, n, count, a, lda, ipiv, x, ldb, status); });
}
template <class T>
void sytrs(const char* uplo, ints n, ints nrhs, const T* a, ints lda, ints ipiv, T* b, ints ldb, index_t* info) {
  solve_full<T>(routine<T>("SYTRS"), core::xsytrs, uplo, n, nrhs, a, lda, ipiv, b, ldb, info);
}
template <class T>
void hetrs(const char* uplo, ints n, ints nrhs, const T* a, ints lda, ints ipiv, T* b, ints ldb, index_t* info) {
  solve_full<T>(routine<T>("HETRS"), core::xhetrs, uplo, n, nrhs, a, lda, ipiv, b, ldb, info);
}

// Tridiagonal LU without row interchanges, as the kernel library's factorization leaves it.
template <class T>
void dttrsb(const char* trans, ints n, ints nrhs, const T* dl, const T* d, const T* du, T* b, ints ldb, index_t* info) {
  constexpr routine<T> self("DTTRSB");
  constexpr index_t smallest_for_threads = 8000;  // elements of B
  // n = 0 may come with ldb = 0 here; the other routines ask for at least 1.
  if (self.refuses(info, {{1, !is_one_of(trans, "NTC")}, {2, *n < 0}, {3, *nrhs < 0}, {8, *ldb < *n}})) return;
  if (*n == 0 || *nrhs == 0) return;
  int threads = *n * *nrhs < smallest_for_threads ? 1 : solving_threads<T>(*nrhs, 3.0 * *n);
  if (threads > 1) {
    const index_t available = threads, unused = -1, ask = query::crossover;
    const char name[] = {upper(type_letter<T>), 'D', 'T', 'T', 'R', 'S', 'B', 0};
    // The query takes the thread count, so it has to follow `solving_threads` and cannot be its
    // crossover. An answer above the number of columns means one thread.
    if (nuq_lapack_ilaenv_dttrsb(&ask, name, trans, n, nrhs, &available, &unused) > *nrhs) threads = 1;
  }
  solve_columns(threads, nrhs, b, ldb, info,
                [=](ints count, T* x, index_t* status) { xdttrsb(trans, n, count, dl, d, du, x, ldb, status); });
}

}  // namespace
}  // namespace nuq

// Real and complex `pttrs` have different parameters, hence two templates behind one name; the
// Hermitian solves are exported for complex types alone.
NUQ_LAPACK_EXPORT(gttrs, gttrs)
NUQ_LAPACK_EXPORT(gbtrs, gbtrs)
NUQ_LAPACK_EXPORT(pbtrs, pbtrs)
NUQ_LAPACK_EXPORT_SD(pttrs, pttrs)
NUQ_LAPACK_EXPORT_CZ(pttrs, complex_pttrs)
NUQ_LAPACK_EXPORT(sptrs, sptrs)
NUQ_LAPACK_EXPORT_COMPLEX(hptrs)
NUQ_LAPACK_EXPORT(sytrs, sytrs)
NUQ_LAPACK_EXPORT_COMPLEX(hetrs)
NUQ_LAPACK_EXPORT(dttrsb, dttrsb)
