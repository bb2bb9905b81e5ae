/*
 * Multiplies the m x n matrix a from the right by the reflectors in v and tau, in place. Inside
 * one parallel region the threads first share out the blocks, which staircase::join turns into
 * pairs of matrices in common storage. After a barrier each thread takes its own rows through all
 * the blocks, last block first, without further waiting, since a product from the right treats
 * rows independently. If memory is short, the reflectors are applied singly with the caller's work
 * array.
 */
#include <nuq/service.h>

#include <algorithm>

#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/kernels.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// A matrix times the reflectors of a reduction by sweeps. Each block of nb reflectors becomes I + Y V^H; then every thread
// applies all blocks to rows of its own.
namespace nuq {
namespace {

// Reflectors of length 1 turn a number in the complex plane. The double complex routine applies them, the others leave them
// out.
template <class T>
inline constexpr index_t shortest = std::is_same_v<T, cdouble> ? 1 : 2;

// Reflector c begins in row c and has min(nb, n - c) elements, stored from row c of v in column c
// mod nb. The first element is read from there too, so it must be present.
template <class T>
class staircase {
 public:
  staircase(index_t n, index_t nb, const T* tau, const T* v, index_t ldv) : n_(n), nb_(nb), tau_(tau), v_(v), ldv_(ldv) {}

  // For n = 10, nb = 4 and a shortest length of 2 there are 9 reflectors in 3 blocks of 4, 4 and
  // 1. Needs n >= shortest, which laeh2 checks.
  index_t blocks() const { return (n_ - shortest<T>) / nb_ + 1; }
  index_t block_length() const { return nb_ * (4 * nb_ + 1); }

  // V in full, and Y = -V T, where T is the triangular factor of the block's reflectors.
  void join(index_t block, T* storage) const {
    const T one = 1, zero = 0;
    const index_t unit = 1, ld = 2 * nb_, first = block * nb_, rows = window(block);
    T *const full = storage, *const y = full + ld * nb_, *const products = y + ld * nb_;
    // The products below read full rectangles, so the places above and below the shifted vectors
    // must be zero.
    std::fill_n(storage, block_length(), T{});
    for (index_t i = 0; i < count(block); ++i) {
      const index_t length = std::min(nb_, n_ - first - i);
      T *const vector = full + i + i * ld, *const target = y + i * ld;
      if (length < shortest<T>) continue;
      std::copy_n(v_ + first + i + i * ldv_, length, vector);
      // H_1 ... H_i = (I + Y V^H) (I - tau v v^H)
      const T factor = -tau_[first + i];
      std::transform(vector, vector + length, target + i, [=](T value) { return factor * value; });
      if (i == 0) continue;
      // Multiplying out adds the column -tau v + Y V^H (-tau v) to Y. `target` holds -tau v
      // already, and `products` takes the i inner products.
      xgemv("C", &rows, &i, &one, full, &ld, target, &unit, &zero, products, &unit);
      xgemv("N", &rows, &i, &one, y, &ld, products, &unit, &one, target, &unit);
    }
  }

  void apply(index_t block, const T* storage, range rows, T* a, index_t lda, T* product) const {
    const T one = 1, zero = 0;
    const index_t ld = 2 * nb_, columns = window(block), reflectors = count(block);
    T* const part = a + rows.start + block * nb_ * lda;
    xgemm("N", "N", &rows.length, &reflectors, &columns, &one, part, &lda, storage + ld * nb_, &ld, &zero, product,
          &rows.length);
    xgemm("N", "C", &rows.length, &columns, &reflectors, &one, product, &rows.length, storage, &ld, &one, part, &lda);
  }

  // The same without memory.
  void apply_one_by_one(range rows, T* a, index_t lda, T* work) const {
    const T one = 1, zero = 0;
    const index_t unit = 1;
    // Same order as with joined blocks: last block first, but forward within a block. Neighbouring
    // blocks overlap, so their order matters: with nb = 4, block 0 acts on columns 0 to 6 and
    // block 1 from column 4 on.
    for (index_t block = blocks() - 1; block >= 0; --block) {
      for (index_t i = 0; i < count(block); ++i) {
        const index_t column = block * nb_ + i, length = std::min(nb_, n_ - column);
        const T *const vector = v_ + column + i * ldv_, factor = -tau_[column];
        T* const part = a + rows.start + column * lda;
        if (length < shortest<T> || rows.length == 0) continue;
        // The threads share `work`, and each writes just the elements of its own rows.
        xgemv("N", &rows.length, &length, &one, part, &lda, vector, &unit, &zero, work + rows.start, &unit);
        xgerc(&rows.length, &length, &factor, work + rows.start, &unit, vector, &unit, part, &lda);
      }
    }
  }

 private:
  index_t count(index_t block) const { return std::min(nb_, n_ + 1 - shortest<T> - block * nb_); }
  // The block's last reflector begins nb - 1 rows down and has up to nb elements, which makes 2 nb
  // - 1.
  index_t window(index_t block) const { return std::min(2 * nb_ - 1, n_ - block * nb_); }

  const index_t n_, nb_;
  const T *const tau_, *const v_;
  const index_t ldv_;
};

template <class T>
void laeh2(const index_t* m, const index_t* n, const index_t* nb, const T* tau, const T* v, const index_t* ldv, T* a,
           const index_t* lda, T* work) {
  constexpr index_t rows_at_once = 128;
  if (*m < 1 || std::min(*n, *nb) < shortest<T>) return;
  const staircase<T> reflectors(*n, *nb, tau, v, *ldv);
  const double operations = 4 * static_cast<double>(*m) * static_cast<double>(*n) * static_cast<double>(*nb);
  const int threads = std::max(1, paying_threads(nuq_serv_get_max_threads(), operations, 0));
  const index_t length = reflectors.block_length();
  const work_array<T> blocks = make_work<T>(reflectors.blocks() * length),
                      products = make_work<T>(threads * rows_at_once * *nb);
  nuq_barrier meeting;
  run_region(threads, [&](int rank, int size) {
    const range rows = split::balanced(*m, size, rank);
    // All threads see the same two pointers, so either all return here or all reach the barrier.
    if (!blocks || !products) return reflectors.apply_one_by_one(rows, a, *lda, work);
    for (index_t block = rank; block < reflectors.blocks(); block += size) reflectors.join(block, &blocks[block * length]);
    // Every thread reads the blocks that the others have joined, so none may go on before all are
    // complete.
    nuq_barrier_wait(&meeting, rank, size);
    for_each_block(rows, rows_at_once, false, [&](range part) {
      for (index_t block = reflectors.blocks() - 1; block >= 0; --block) {
        reflectors.apply(block, &blocks[block * length], part, a, *lda, &products[rank * rows_at_once * *nb]);
      }
    });
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(laeh2, laeh2)
