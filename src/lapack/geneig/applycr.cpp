/*
 * Applies stored sequences of rotations to the columns of Q and Z, for the reduction to
 * Hessenberg-triangular form and for the QZ iteration. Both exported entries hand their arguments
 * on to apply and differ in the order within a sequence, where a sequence starts in the arrays,
 * the routine name used for tuning and the choice of threads. At the end the batch counts as
 * empty, so that the caller can fill it again.
 */
#include <nuq/service.h>

#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/geneig/rotations.hpp"
#include "threading/reproducibility.hpp"

// Q and Z go through a batch of rotations. Every thread has rows of its own, which are independent.
namespace nuq {
namespace {

// The rotations of a sequence run up the matrix in the reduction to Hessenberg form, and down it in the QZ iteration.
enum class direction { up, down };

// `last` is exclusive: 2 and 5 give 4, 3, 2 on the way up and 2, 3, 4 on the way down.
template <class Turn>
void for_each_rotation(direction way, index_t first, index_t last, const Turn& turn) {
  if (way == direction::up) {
    for (index_t i = last - 1; i >= first; --i) turn(i);
  } else {
    for (index_t i = first; i < last; ++i) turn(i);
  }
}

template <class T>
void apply(const routine<T>& self, direction way, int threads, index_t* nbat, const index_t* n, const index_t* wantq, T* q,
           const index_t* ldq, const index_t* wantz, T* z, const index_t* ldz, const index_t* jfirst, const index_t* jlast,
           real_of<T>* cq, real_of<T>* cz, T* sq, T* sz, T* zscale) {
  if (*nbat > 0 && (*wantq != 0 || *wantz != 0)) {
    const index_t height = std::max<index_t>(1, self.tuning(query::block, " ", *n, threads)), unit = 1;
    // Rotation i of sequence k is element k * n + skew + i. With n = 10 the second sequence starts
    // at 11 on the way up and at 10 on the way down.
    const index_t skew = way == direction::up ? 1 : 0;
    const auto for_each_sequence = [&](range rows, const auto& turn_all) {
      // Sequences don't commute, so each block of rows takes them in order of k. Blocks are
      // independent, so one can finish before the next begins.
      for_each_block(rows, height, false, [&](range block) {
        for (index_t k = 0; k < *nbat; ++k) turn_all(block, k, k * *n + skew);
      });
    };
    run_region(threads, [&](int rank, int size) {
      const range rows = split::balanced(*n, size, rank);
      if (*wantq != 0) {
        for_each_sequence(rows, [&, q = rotated_matrix<T>{q, *ldq}](range block, index_t k, index_t start) {
          const rotations<T> left{cq + start, sq + start};
          for_each_rotation(way, jfirst[k] - 1, jlast[k] - 1,
                            [&](index_t i) { q.turn_columns_back(left, i, block.start, block.end()); });
        });
      }
      if (*wantz != 0) {
        for_each_sequence(rows, [&, z = rotated_matrix<T>{z, *ldz}](range block, index_t k, index_t start) {
          const rotations<T> right{cz + start, sz + start};
          // The factor must come after the earlier sequences and before the rotations of its own.
          // With jlast below jfirst there are no rotations and the sequence just scales column
          // jlast - 1.
          if (zscale[k] != T{1}) xscal(&block.length, zscale + k, &z(block.start, jlast[k] - 1), &unit);
          for_each_rotation(way, jfirst[k] - 1, jlast[k] - 1,
                            [&](index_t i) { z.turn_columns(right, i, block.start, block.end()); });
        });
      }
    });
    std::fill_n(zscale, *nbat, T{1});
  }
  *nbat = 0;
}

template <class T>
void gghrd_applycr(auto... arguments) {
  const int threads = reproducibility::is_off() ? nuq_serv_get_max_threads() : 1;
  apply(routine<T>("GGHRD"), direction::up, threads, arguments...);
}

template <class T>
void hgeqz_applycr(auto... arguments) {
  apply(routine<T>("HGEQZ"), direction::down, nuq_serv_get_max_threads(), arguments...);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT_COMPLEX(gghrd_applycr)
NUQ_LAPACK_EXPORT_COMPLEX(hgeqz_applycr)
