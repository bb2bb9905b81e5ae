#include "lapack/band/bulges.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/workspace.hpp"

// The tridiagonal form of a band matrix, without the transformation.
namespace nuq {
namespace {

// The lower triangle of the same matrix in the place of the upper one, whose diagonal is in row 2 * kd. Column by column
// nothing is overwritten that is still needed.
template <class T>
void make_lower(index_t n, index_t kd, T* ab, index_t ldab) {
  for (index_t j = 0; j < n; ++j) {
    for (index_t k = 0; k <= std::min(kd, n - 1 - j); ++k) ab[k + j * ldab] = conjugate(ab[2 * kd - 1 - k + (j + k) * ldab]);
  }
}

template <class T>
void hbrdbn(const char* uplo, const index_t* n, const index_t* kd, T* ab, const index_t* ldab, real_of<T>* d, real_of<T>* e,
            T* work, const index_t* lwork, index_t* info) {
  constexpr index_t no_memory = -100;
  const int threads = std::max(1, nuq_serv_get_max_threads());
  const index_t length = std::max<index_t>(1, threads * *kd);
  const bool is_upper = same_letter(uplo, 'U'), is_question = *lwork == -1;
  const bool is_short = !is_question && *lwork < length;
  *info = !is_upper && !same_letter(uplo, 'L') ? -1 : *n < 0 ? -2 : *kd < 0 ? -3 : *ldab < 2 * *kd ? -5 : is_short ? -9 : 0;
  if (*info != 0) return;
  answer_length(work, length);
  if (is_question || *n == 0) return;
  const auto read_upper_triangle = [&] {
    if (is_upper && *kd > 0) make_lower(*n, *kd, ab, *ldab);
  };
  if (*kd <= 1 || *n == 1) {
    read_upper_triangle();
    return copy_tridiagonal(*n, *kd, ab, *ldab, d, e, [](index_t, T) {});
  }
  const bulge_chase<T> chase(*n, *kd, ab, *ldab, d, e);
  if (!chase) {
    *info = no_memory;
    return;
  }
  read_upper_triangle();
  chase.begin();
  run_region(threads_for_sweeps(threads, *n, *kd), [&](int rank, int size) {
    constexpr index_t longest = 64;  // short pieces of the caller's array would lie on cache lines of several threads
    T own[longest];
    T* const scratch = *kd <= longest ? own : work + rank * *kd;
    for (index_t j = rank; j < chase.sweeps(*n); j += size) {
      chase.sweep(j, scratch, [](index_t, index_t, const T*, T) {});
    }
  });
  chase.finish();
  answer_length(work, length);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(sbrdbn, hbrdbn)
