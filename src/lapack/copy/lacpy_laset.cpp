/*
 * Copies a matrix or sets it to constants, on several threads where enough bytes are moved, and
 * otherwise through the core routines. Both drivers estimate the elements, choose the threads and
 * then hand column ranges to share_columns. Sizes of zero or below return at once, with nothing
 * reported.
 */
#include <nuq/service.h>

#include <functional>

#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/split.hpp"
#include "lapack/copy/columns.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

// Copying and filling a matrix, or one of its triangles. Each thread takes whole columns.
namespace nuq {
namespace {

// body(columns) on each thread's share.
template <class Body>
void share_columns(int threads, const char* uplo, index_t m, index_t n, const Body& body) {
  const bool is_triangle = same_letter(uplo, 'U') || same_letter(uplo, 'L');
  run_team(threads, [&](int rank, int size) {
    if (!is_triangle) return body(split::balanced(n, size, rank));
    // Columns of a triangle differ in length, hence the pairs: of 8 upper columns, one of two
    // members takes 0, 1, 6 and 7, the other 2 to 5, with 18 elements each.
    for (const range half : split::paired_halves(columns_of_part(uplo, m, n), size, split::spread(rank, size))) body(half);
  });
}

// Of the matrix or of the triangle that uplo names.
double elements(const char* uplo, index_t m, index_t n) {
  // For m = 5 and n = 3, `below` is 3 * 5 - 3 = 12, that is 5 + 4 + 3. The upper part has 15 - 12
  // + 3 = 6, since both include the diagonal.
  const double all = static_cast<double>(m) * static_cast<double>(n), least = static_cast<double>(std::min(m, n));
  const double below = least * static_cast<double>(m) - least * (least - 1) / 2;
  return same_letter(uplo, 'L') ? below : same_letter(uplo, 'U') ? all - below + least : all;
}

// They are read, written or both.
template <class T>
int threads_for(const char* uplo, index_t m, index_t n, int times) {
  constexpr double most_for_one_thread = 10'000;
  const double count = elements(uplo, m, n);
  return count <= most_for_one_thread ? 1 : paying_threads(nuq_serv_get_max_threads(), 0, times * count * sizeof(T));
}

// Whole columns count, so that two triangles of one array overlap.
template <class T>
bool overlap(const T* a, index_t a_length, const T* b, index_t b_length) {
  // std::less orders pointers into different arrays too, where a plain < promises nothing.
  const std::less<const T*> before;
  return before(b, a + a_length) && before(a, b + b_length);
}

template <class T>
void lacpy(const char* uplo, const index_t* m, const index_t* n, const T* a, const index_t* lda, T* b, const index_t* ldb) {
  if (*m <= 0 || *n <= 0) return;
  const int threads = threads_for<T>(uplo, *m, *n, 2);
  // With overlapping arrays a thread could read elements that another has already overwritten.
  if (threads <= 1 || overlap(a, *lda * *n, b, *ldb * *n)) return core::xlacpy(uplo, m, n, a, lda, b, ldb);
  share_columns(threads, uplo, *m, *n, [=](range columns) { copy_columns(uplo, *m, columns, a, *lda, b, *ldb); });
}

template <class T>
void laset(const char* uplo, const index_t* m, const index_t* n, const T* alpha, const T* beta, T* a, const index_t* lda) {
  if (*m <= 0 || *n <= 0) return;
  constexpr routine<T> self("LASET");
  const int threads = threads_for<T>(uplo, *m, *n, 1);
  if (threads <= 1 || self.tuning(query::scheme, uplo, *m, *n, threads) == 0 ||
      self.tuning(query::crossover, uplo, *m, *n, threads) > *n) {
    return core::xlaset(uplo, m, n, alpha, beta, a, lda);
  }
  // Read before anything is written, so the fill can't change them even if they point into a.
  const T value = *alpha, diagonal = *beta;
  share_columns(threads, uplo, *m, *n, [=](range columns) { fill_columns(uplo, *m, columns, value, a, *lda); });
  const bool is_full = !same_letter(uplo, 'U') && !same_letter(uplo, 'L');
  // The fill has put `value` on the diagonal of a full matrix. In a triangle it left the diagonal
  // out, which therefore has to be set in any case, and after the fill for a full one.
  if (is_full && value == diagonal) return;
  fill_diagonal(*m, *n, diagonal, a, *lda);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(lacpy, lacpy)
NUQ_LAPACK_EXPORT(laset, laset)
