/*
 * Solves groups of triangular systems, each group with its own shape, letters and alpha. The
 * caller's arrays are gathered in one batch record, which builds a group whenever it is asked for
 * one. A lone problem goes to the threaded driver. Otherwise the estimated work sets the number of
 * threads, which share out chunks of right-hand sides if several groups yield enough of them, and
 * whole problems if not.
 */
#include "blas/batch/plan.hpp"
#include "blas/drivers.hpp"
#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/threads.hpp"

// Many independent triangular systems in one call. Right-hand sides don't depend on each other, so a long row of them can be
// cut anywhere: they are columns of B when A stands on the left, rows otherwise.
namespace nuq::batch {
namespace {

template <class T>
struct trsm_group {
  index_t problems;
  const char* side;
  const char* uplo;
  const char* transa;
  const char* diag;
  index_t m, n;
  const T* alpha;
  const T* const* a;
  index_t lda;
  T* const* b;
  index_t ldb;

  bool is_left() const { return same_letter(side, 'L'); }
  index_t right_sides() const { return std::max<index_t>(is_left() ? n : m, 0); }

  // The start of `part` counts columns of B on the left side and rows on the right, hence the step
  // of ldb or 1. Its length is passed by address, which `part` allows as this call's own copy.
  template <class Trsm>
  void solve(const Trsm& trsm, index_t problem, range part) const {
    const bool left = is_left();
    trsm(side, uplo, transa, diag, left ? &m : &part.length, left ? &part.length : &n, alpha, a[problem], &lda,
         b[problem] + part.start * (left ? ldb : 1), &ldb);
  }
};

template <class T>
struct trsm_groups {
  index_t count;
  integers sizes;
  const char* side;
  const char* uplo;
  const char* transa;
  const char* diag;
  integers m, n;
  const T* alpha;
  const T* const* a;
  integers lda;
  T* const* b;
  integers ldb;

  // a and b go on without + g, because solve() indexes them with the problem's number in the whole
  // batch.
  trsm_group<T> operator[](index_t g) const {
    return {
        std::max<index_t>(sizes[g], 0), side + g, uplo + g, transa + g, diag + g, m[g], n[g], alpha + g, a, lda[g], b, ldb[g]};
  }
};

template <class T>
int threads_for(const trsm_groups<T>& batch) {
  double work = 0;
  for (index_t g = 0; g < batch.count; ++g) {
    const trsm_group<T> group = batch[g];
    // This is the order of A: on the left with m = 100 and n = 20, 2000 / 20 = 100. The 1 prevents
    // a division by zero.
    const index_t order = group.m * group.n / std::max<index_t>(group.right_sides(), 1);
    work += static_cast<double>(group.problems) * product_work<T>(order, order, group.right_sides()) / 2;
  }
  return std::max(blas_threads(work), 1);
}

template <class T>
void solve(const trsm_groups<T>& batch) {
  if (is_single_problem(batch)) return batch[0].solve(driver::trsm, 0, {0, batch[0].right_sides()});
  const int threads = threads_for(batch);
  if (threads > 1 && batch.count > 1) {
    const numbering right_sides(batch, [](const trsm_group<T>& group) { return group.right_sides(); });
    const index_t chunk = right_sides.long_chunk();
    // With fewer chunks than threads, some threads would get none. A total of 12000 right-hand
    // sides, at most 200 a problem, gives chunks of 288 and 42 of them.
    if (right_sides.chunks(chunk) >= threads) {
      return right_sides.share_chunks(
          threads, chunk, [](const trsm_group<T>& group, index_t problem, range part) { group.solve(xtrsm, problem, part); });
    }
  }
  share_problems(batch, threads,
                 [](const trsm_group<T>& group, index_t problem) { group.solve(xtrsm, problem, {0, group.right_sides()}); });
}

template <class T>
void trsm_batch(const char* side_array, const char* uplo_array, const char* transa_array, const char* diag_array,
                const void* m_array, const void* n_array, const T* alpha_array, const T* const* a_array, const void* lda_array,
                T* const* b_array, const void* ldb_array, const void* group_count, const void* group_size_array, int narrow) {
  const auto array = [&](const void* values) { return integers(values, narrow != 0); };
  solve(trsm_groups<T>{array(group_count)[0], array(group_size_array), side_array, uplo_array, transa_array, diag_array,
                       array(m_array), array(n_array), alpha_array, a_array, array(lda_array), b_array, array(ldb_array)});
}

}  // namespace
}  // namespace nuq::batch

NUQ_EXPORT_SDCZ(, trsm_batch, batch::trsm_batch)
