/*
 * Reduces a matrix pair panel by panel, keeping the rotations of a panel to apply them to Q and Z
 * at its end. Small problems, a single useful thread, a demand for reproducible results or a lack
 * of memory lead to the one-threaded core routine instead. Otherwise all threads go through the
 * columns of a panel together in reduce_column, where barriers separate the rotations of rows from
 * those of columns and a chain passes on the latter as they arise. The batch holds as many
 * sequences as a panel has columns at most.
 */
#include <nuq/service.h>

#include "blas/round_up.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/drivers.hpp"
#include "lapack/geneig/rotations.hpp"
#include "threading/reproducibility.hpp"

// Reduction of a pair of matrices, the second one upper triangular, to Hessenberg and triangular form. Each column of the first
// is reduced by rotations of rows. These make the second one a Hessenberg matrix, which rotations of columns turn back into a
// triangle.
namespace nuq {
namespace {

template <class T>
class reduced_pair {
 public:
  // Rows and columns from `end` on have their form already.
  reduced_pair(index_t n, index_t end, rotated_matrix<T> a, rotated_matrix<T> b, index_t width)
      : n_(n), end_(end), width_(width), a_(a), b_(b) {}

  // Every thread of the region must call this for the same k, with the same chain and barrier.
  // Column k + 1 may start when all have passed the last barrier, since its rotations are made
  // from what this call leaves in A.
  void reduce_column(index_t k, rotations<T> left, rotations<T> right, rotation_chain& chain, nuq_barrier& meeting, int rank,
                     int size) const {
    const index_t first = k + 1;
    if (rank == 0) {
      // Goes upwards because rotation i gathers a(i + 1, k) into a(i, k), which rotation i - 1
      // then eliminates in turn.
      for (index_t i = end_ - 2; i >= first; --i) left.make(i, a_(i, k), a_(i + 1, k));
    }
    // The other threads read the rotations that rank 0 has just made.
    nuq_barrier_wait(&meeting, rank, size);
    for_each_own_block(first, n_, rank, size, [&](range columns) {
      for (index_t i = end_ - 2; i >= first; --i) {
        a_.turn_rows(left, i, columns.start, columns.end());
        // Row i of the triangle starts at column i. Turning it with row i + 1 fills b(i + 1, i),
        // which the rotations of columns remove below.
        b_.turn_rows(left, i, std::max(columns.start, i), columns.end());
      }
    });
    // Rotations of columns mix columns that belong to different threads, so all rotations of rows
    // must be complete.
    nuq_barrier_wait(&meeting, rank, size);
    const index_t blocks = quotient_up(end_, width_);
    const auto turn = [&](rotated_matrix<T> matrix, range rows, index_t given_by) {
      for_each_rotation(first, given_by, [&](index_t i) { matrix.turn_columns(right, i, rows.start, rows.end()); });
    };
    chain.run(
        blocks, rank, size, [&](index_t block, index_t before) { turn(b_, rows_of(block), before); },
        [&](index_t block) {
          // Row i + 1 of B must have been through the rotations of all lower rows before it can
          // give rotation i. Blocks further up catch up on those through the first callback.
          for_each_rotation(first, block, [&](index_t i) {
            right.make(i, b_(i + 1, i + 1), b_(i + 1, i));
            b_.turn_columns(right, i, rows_of(block).start, i + 1);
          });
        });
    // B alone determines the rotations, so the rows of A merely follow, in blocks that need
    // nothing from each other.
    for_each_own_block(0, end_, rank, size,
                       [&](range rows) { chain.follow(blocks, [&](index_t before) { turn(a_, rows, before); }); });
    nuq_barrier_wait(&meeting, rank, size);
  }

 private:
  template <class Visit>
  void for_each_own_block(index_t start, index_t end, int rank, int size, const Visit& visit) const {
    // Blocks are dealt out in turn: from 1 on, with width 4 and two threads, rank 0 has 1 to 4 and
    // 9 to 12, rank 1 has 5 to 8 and 13 to 16.
    for (index_t i = start + rank * width_; i < end; i += size * width_) visit(range{i, std::min(width_, end - i)});
  }

  // Blocks of rows count from the last one. Row i + 1 gives rotation i.
  range rows_of(index_t block) const {
    // With end_ = 10 and width 4, block 0 has rows 6 to 9, block 1 rows 2 to 5 and block 2 rows 0
    // and 1.
    const index_t end = end_ - block * width_, start = std::max<index_t>(0, end - width_);
    return {start, end - start};
  }
  template <class Visit>
  void for_each_rotation(index_t first, index_t block, const Visit& visit) const {
    // The lowest i is one above the block, as its first row gives that rotation. Rows 6 to 9 give
    // rotations 8 down to 5.
    const range rows = rows_of(block);
    for (index_t i = rows.end() - 2; i >= std::max(first, rows.start - 1); --i) visit(i);
  }

  const index_t n_, end_, width_;
  const rotated_matrix<T> a_, b_;
};

template <class T>
void gghrd(const char* compq, const char* compz, const index_t* n, const index_t* ilo, const index_t* ihi, T* a,
           const index_t* lda, T* b, const index_t* ldb, T* q, const index_t* ldq, T* z, const index_t* ldz, index_t* info) {
  constexpr routine<T> self("GGHRD");
  const int most = nuq_serv_get_max_threads();
  const int useful = static_cast<int>(std::min<index_t>(self.tuning(query::thread_cap, " ", *n, most), most));
  const bool is_small = *n < self.tuning(query::crossover, " ", *n, most);
  const auto on_one_thread = [&] { core::gghrd2(compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, info); };
  if (is_small || useful <= 1 || !reproducibility::is_off()) return on_one_thread();

  const bool makes_q = same_letter(compq, 'I'), has_q = makes_q || same_letter(compq, 'V');
  const bool makes_z = same_letter(compz, 'I'), has_z = makes_z || same_letter(compz, 'V');
  const index_t least = std::max<index_t>(1, *n);
  if (self.refuses(info, {{1, !has_q && !same_letter(compq, 'N')},
                          {2, !has_z && !same_letter(compz, 'N')},
                          {3, *n < 0},
                          {4, *ilo < 1},
                          {5, *ihi > *n || *ihi < *ilo - 1},
                          {7, *lda < least},
                          {9, *ldb < least},
                          {11, *ldq < (has_q ? least : 1)},
                          {13, *ldz < (has_z ? least : 1)}})) {
    return;
  }
  const index_t width = std::max<index_t>(1, self.tuning(query::block, " ", *n, most));
  rotation_batch<T> batch(*n, width, 1);
  const work_array<rotation_chain> chains = make_work<rotation_chain>(width);
  // Nothing has been written to the matrices yet, so the core routine can still start from the
  // caller's input.
  if (!batch || !chains) return on_one_thread();

  const T zero = 0, one = 1;
  if (makes_q) driver::laset("F", n, n, &zero, &one, q, ldq);
  if (makes_z) driver::laset("F", n, n, &zero, &one, z, ldz);
  // The rotations read b(i + 1, i) as part of the pair, so whatever the caller left below the
  // diagonal has to become zero.
  for (index_t j = 0; j + 1 < *n; ++j) std::fill_n(b + j + 1 + j * *ldb, *n - 1 - j, zero);

  const reduced_pair<T> pair(*n, *ihi, {a, *lda}, {b, *ldb}, width);
  const int threads = nuq_serv_get_dynamic() != 0 ? useful : most;
  // The last two active columns need no reduction: ilo = 1 and ihi = 5 give columns 0, 1 and 2.
  // The length is cut off at zero for ranges of one row or none.
  for_each_block({*ilo - 1, std::max<index_t>(0, *ihi - 1 - *ilo)}, width, false, [&](range columns) {
    std::uninitialized_default_construct_n(chains.get(), columns.length);
    nuq_barrier meeting;
    run_region(threads, [&](int rank, int size) {
      for (index_t k = 0; k < columns.length; ++k) {
        pair.reduce_column(columns.start + k, batch.left(k), batch.right(k), chains[k], meeting, rank, size);
      }
    });
    // Rotations k + 1 to ihi - 2 belong to column k; the second bound is exclusive. Q and Z can
    // wait until here because no rotation is computed from them.
    for (index_t k = columns.start; k < columns.end(); ++k) batch.keep(k + 1, *ihi - 1);
    batch.apply(driver::gghrd_applycr, has_q, q, ldq, has_z, z, ldz);
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT_COMPLEX(gghrd)
