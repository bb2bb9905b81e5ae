#include <nuq/service.h>

#include <functional>

#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/split.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

// Copying and filling a matrix, or one of its triangles. Each thread takes whole columns.
namespace nuq {
namespace {

constexpr index_t largest_for_one_thread = 10000;  // elements

// visit(column, rows) for the columns of an m x n matrix, or of the triangle that uplo names. The triangle begins `distance`
// elements from the diagonal.
template <class Visit>
void on_columns(int threads, const char* uplo, index_t m, index_t n, index_t distance, const Visit& visit) {
  const auto each = [&](range columns, const auto& rows) {
    for (index_t j = columns.start; j < columns.end(); ++j) visit(j, rows(j));
  };
  const auto above = [=](index_t j) { return range{0, std::min(j + 1 - distance, m)}; };
  const auto below = [=](index_t j) { return clipped(j + distance, m, m); };
  const auto all = [=](index_t) { return range{0, m}; };
  const bool is_upper = same_letter(uplo, 'U'), is_lower = same_letter(uplo, 'L');
  run_team(threads, [&](int rank, int size) {
    if (!is_upper && !is_lower) return each(split::balanced(n, size, rank), all);
    const index_t columns = is_upper ? n : std::min(m, n);
    for (const range half : split::paired_halves(columns, size, split::spread(rank, size))) {
      is_upper ? each(half, above) : each(half, below);
    }
  });
}

// Of the matrix or of the triangle that uplo names.
double elements(const char* uplo, index_t m, index_t n) {
  const double all = static_cast<double>(m) * static_cast<double>(n), least = static_cast<double>(std::min(m, n));
  const double below = least * static_cast<double>(m) - least * (least - 1) / 2;
  return same_letter(uplo, 'L') ? below : same_letter(uplo, 'U') ? all - below + least : all;
}

// They are read, written or both.
template <class T>
int threads_for(const char* uplo, index_t m, index_t n, int times) {
  return paying_threads(nuq_serv_get_max_threads(), 0, times * elements(uplo, m, n) * sizeof(T));
}

// Whole columns count, so that two triangles of one array overlap.
template <class T>
bool overlap(const T* a, index_t a_length, const T* b, index_t b_length) {
  const std::less<const T*> before;
  return before(b, a + a_length) && before(a, b + b_length);
}

template <class T>
void lacpy(const char* uplo, const index_t* m, const index_t* n, const T* a, const index_t* lda, T* b, const index_t* ldb) {
  if (*m <= 0 || *n <= 0) return;
  const int threads = *m * *n <= largest_for_one_thread ? 1 : threads_for<T>(uplo, *m, *n, 2);
  if (threads <= 1 || overlap(a, *lda * *n, b, *ldb * *n)) return core::xlacpy(uplo, m, n, a, lda, b, ldb);
  on_columns(threads, uplo, *m, *n, 0, [&](index_t column, range rows) {
    const T* const from = a + column * *lda + rows.start;
    std::copy_n(from, rows.length, b + column * *ldb + rows.start);
  });
}

template <class T>
void laset(const char* uplo, const index_t* m, const index_t* n, const T* alpha, const T* beta, T* a, const index_t* lda) {
  if (*m <= 0 || *n <= 0) return;
  constexpr routine<T> self("LASET");
  const int threads = *m * *n <= largest_for_one_thread ? 1 : threads_for<T>(uplo, *m, *n, 1);
  if (threads <= 1 || self.tuning(query::scheme, uplo, *m, *n, threads) == 0 ||
      self.tuning(query::crossover, uplo, *m, *n, threads) > *n) {
    return core::xlaset(uplo, m, n, alpha, beta, a, lda);
  }
  const T value = *alpha, diagonal = *beta;
  on_columns(threads, uplo, *m, *n, 1,
             [&](index_t column, range rows) { std::fill_n(a + column * *lda + rows.start, rows.length, value); });
  const bool is_full = !same_letter(uplo, 'U') && !same_letter(uplo, 'L');
  if (is_full && value == diagonal) return;
  for (index_t i = 0; i < std::min(*m, *n); ++i) a[i + i * *lda] = diagonal;
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(lacpy, lacpy)
NUQ_LAPACK_EXPORT(laset, laset)
