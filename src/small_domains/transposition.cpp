// Scaled copies and transpositions of matrices, piece by piece on several threads.

#include <nuq/service.h>

#include <atomic>
#include <bit>

#include "blas/split.hpp"
#include "small_domains/kernels/transposition.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

using square_kernel = void(std::uint64_t n, void* a, index_t lda, int thread, index_t threads);

// In place the caller's kernel shares out blocks of a cache line's width, if they go evenly among the threads. 0: nothing is
// done.
template <class T>
int transpose_square(std::uint64_t n, void* a, index_t lda, square_kernel* kernel) {
  // Elements in 64 bytes: 16 for float, 8 for double.
  constexpr std::uint64_t line = 64 / sizeof(T);
  // With the start aligned and both n and lda whole multiples of a line, blocks of that width
  // begin on line boundaries in every row, so two threads don't write to the same line. On 0 the
  // caller still has the transposition to do.
  if (n % line != 0 || lda % static_cast<index_t>(line) != 0 || reinterpret_cast<std::uintptr_t>(a) % 64 != 0) return 0;
  // Counts each element as read and written once. In floating point the product can't wrap round
  // for a huge n.
  const double bytes = 2.0 * static_cast<double>(n) * static_cast<double>(n) * sizeof(T);
  std::atomic<int> is_done{0};
  run_team(paying_threads(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_ALL), 0, bytes), [&](int rank, int size) {
    // All threads test the same numbers, so either all of them call the kernel or none does, and
    // the matrix is never left half transposed. For doubles, n = 64 makes 8 blocks: 4 threads go
    // ahead, 3 do nothing and the result is 0.
    if (size < 2 || n / line % size != 0) return;
    kernel(n, a, lda, rank, size);
    // The decision is common to the team, so one thread can report for all.
    if (rank == 0) is_done.store(1, std::memory_order_relaxed);
  });
  return is_done.load(std::memory_order_relaxed);
}

// Rows and columns are those of the source A, also when the result is transposed.
struct piece {
  range rows, columns;
};

// Blocks of equal size where all sizes are powers of two, otherwise bands of whole lines of the result.
piece piece_of(index_t rows, index_t columns, bool split_rows, int threads, int thread) {
  const auto halves = [](index_t x) { return std::has_single_bit(static_cast<std::uint64_t>(x)); };
  // The last condition leaves at least one element for each thread, so the halving below never
  // brings a side to zero.
  if (halves(threads) && halves(rows) && halves(columns) && threads <= rows * columns) {
    // The longer side is halved until there is a block for each thread; across counts the blocks
    // side by side. 4 rows, 8 columns and 8 threads end with blocks of 2 by 2, four across, and
    // thread 5 gets rows 2 to 3 and columns 2 to 3.
    index_t height = rows, width = columns, across = 1;
    for (int left = threads; left > 1; left /= 2) {
      if (height >= width)
        height /= 2;
      else
        width /= 2, across *= 2;
    }
    return {{thread / across * height, height}, {thread % across * width, width}};
  }
  // 10 lines on 4 threads give lengths 2, 2, 3, 3 and starts 0, 2, 4, 7. With fewer lines than
  // threads the first threads get an empty band, which copy skips.
  const index_t total = split_rows ? rows : columns, each = total / threads, longer = total % threads;
  const index_t before = std::max<index_t>(0, thread - (threads - longer));  // the last ones take one line more
  const range band{thread * each + before, each + (thread >= threads - longer ? 1 : 0)};
  return split_rows ? piece{band, {0, columns}} : piece{{0, rows}, band};
}

template <class T, class Kernel>
void copy(const Kernel& kernel, char order, char trans, index_t rows, index_t columns, T alpha, const T* a, index_t lda,
          index_t inca, T* b, index_t ldb, index_t incb) {
  const bool by_rows = same_letter(&order, 'R'), transposed = same_letter(&trans, 'C') || same_letter(&trans, 'T');
  // An unknown letter for the order or the operation ends the call with B untouched.
  if (!by_rows && !same_letter(&order, 'C')) return;
  if (!transposed && !same_letter(&trans, 'R') && !same_letter(&trans, 'N')) return;

  const double bytes = 2.0 * static_cast<double>(rows) * static_cast<double>(columns) * sizeof(T);
  const int threads = paying_threads(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_ALL), 0, bytes);
  run_team(threads, [&](int rank, int size) {
    // Rows are split when they are the lines of B: in row order without transposition, or in
    // column order with it. Otherwise columns are split, so bands of different threads are whole
    // lines of B.
    const auto [r, c] = piece_of(rows, columns, by_rows != transposed, size, rank);
    if (r.length <= 0 || c.length <= 0) return;
    // Lines of A and of B, and elements within them.
    const index_t line = by_rows ? r.start : c.start, element = by_rows ? c.start : r.start;
    // In row order a piece that starts at row 2 and column 3 is read from a + 2 * lda + 3 * inca.
    // Transposed, it goes to b + 3 * ldb + 2 * incb: line and element change places in B only.
    const T* const from = a + line * lda + element * inca;
    T* const to = transposed ? b + element * ldb + line * incb : b + line * ldb + element * incb;
    // The lengths stay those of A, and the kernel gets both letters as they came, so it does the
    // transposing within the piece.
    kernel(order, trans, r.length, c.length, alpha, from, lda, inca, to, ldb, incb);
  });
}

}  // namespace
}  // namespace nuq

// The square form works with a kernel that the caller passes in, while the copying form is tied to
// the omatcopy2_seq kernel of its own precision.
#define NUQ_TRANSPOSITION(p, T)                                                                                         \
  extern "C" NUQ_VISIBLE int nuq_trans_nuq_##p##imatcopy_square_t_par(uint64_t n, void* a, int64_t lda,                 \
                                                                      nuq::square_kernel* kernel) {                     \
    return nuq::transpose_square<T>(n, a, lda, kernel);                                                                 \
  }                                                                                                                     \
  extern "C" NUQ_VISIBLE void nuq_trans_nuq_##p##omatcopy2_par(char order, char trans, uint64_t rows, uint64_t columns, \
                                                               T alpha, const T* a, int64_t lda, int64_t inca, T* b,    \
                                                               int64_t ldb, int64_t incb) {                             \
    nuq::copy(nuq_trans_nuq_##p##omatcopy2_seq, order, trans, rows, columns, alpha, a, lda, inca, b, ldb, incb);        \
  }
NUQ_TRANSPOSITION(s, float)
NUQ_TRANSPOSITION(d, double)
NUQ_TRANSPOSITION(c, nuq::cfloat)
NUQ_TRANSPOSITION(z, nuq::cdouble)
