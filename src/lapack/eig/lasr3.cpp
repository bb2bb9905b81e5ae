#include <nuq/service.h>

#include <algorithm>

#include "blas/round_up.hpp"
#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// Sequences of plane rotations, one after the other, each of which turns all pairs of neighbouring rows or columns. Rotations
// move every element once for each sequence. With enough sequences it pays to multiply those of one window of rows together:
// the small matrix that results is applied to the window as a product.
namespace nuq {
namespace {

constexpr index_t fewest_sequences_for_products = 8;
constexpr index_t sequences_together = 64;
constexpr index_t product_width = 256;  // rows or columns that a thread takes at a time
constexpr index_t elements_in_cache = 32768;

template <class T>
struct rotation_call {
  const char *side, *pivot, *direct;
  index_t m, n;
  T* a;
  index_t lda;
  bool from_left = *side == 'L';
  index_t length = from_left ? m : n;  // rows or columns that are turned
  index_t others = from_left ? n : m;  // lines across them, which threads share out

  T* at(index_t turned, index_t other) const { return from_left ? a + turned + other * lda : a + other + turned * lda; }

  void turn(range lines, index_t sequences, const T* cs, index_t ldcs) const {
    const index_t rows = from_left ? m : lines.length, columns = from_left ? lines.length : n;
    for (index_t j = 0; j < sequences; ++j) {
      const T* const c = cs + 2 * j * ldcs;
      core::lasr(side, pivot, direct, &rows, &columns, c, c + ldcs, at(0, lines.start), &lda);
    }
  }
};

// The rotations of k sequences by windows of 2k rows, each of which begins k rows after the one before. A window takes the
// rotations that need nothing from later windows: with each sequence they begin and end one row earlier, or later when the
// sequences run backwards.
template <class T>
class windows {
 public:
  windows(bool forward, index_t length, index_t k, const T* cs, index_t ldcs)
      : forward_(forward), length_(length), k_(k), cs_(cs), ldcs_(ldcs), count_(std::max<index_t>((length - 1) / k, 1)) {}

  index_t count() const { return count_; }
  range rows(index_t window) const {
    const index_t start = window * k_;
    return {start, window + 1 == count_ ? length_ - start : 2 * k_};
  }

  // The transposed product of a window's rotations.
  void multiply(index_t window, T* product) const {
    const range own = rows(window);
    const index_t step = 1;
    std::fill_n(product, own.length * own.length, T(0));
    for (index_t i = 0; i < own.length; ++i) product[i + i * own.length] = 1;
    for (index_t j = 0; j < k_; ++j) {
      const index_t first = cut(window, j) - own.start, end = cut(window + 1, j) - own.start;
      const T* const c = cs_ + 2 * j * ldcs_ + own.start;
      for (index_t done = first; done < end; ++done) {
        const index_t i = forward_ ? done : first + end - 1 - done;
        if (c[i] == 1 && c[i + ldcs_] == 0) continue;
        // Nothing else is filled yet.
        const index_t top = forward_ ? first : std::max<index_t>(i - j, 0);
        const index_t filled = (forward_ ? std::min(own.length, i + j + 2) : end + 1) - top;
        T* const column = product + top + i * own.length;
        xrot(&filled, column, &step, column + own.length, &step, c + i, c + i + ldcs_);
      }
    }
  }

 private:
  // The first rotation of sequence j that belongs to a window.
  index_t cut(index_t window, index_t j) const {
    if (window == 0) return 0;
    if (window == count_) return length_ - 1;
    return forward_ ? (window + 1) * k_ - j - 1 : window * k_ + j;
  }

  const bool forward_;
  const index_t length_, k_;
  const T* const cs_;
  const index_t ldcs_, count_;
};

template <class T>
void apply(const rotation_call<T>& call, range rows, const T* product, range lines, T* copy) {
  const T one = 1, zero = 0;
  T* const part = call.at(rows.start, lines.start);
  if (call.from_left) {
    core::xlacpy("A", &rows.length, &lines.length, part, &call.lda, copy, &rows.length);
    xgemm("T", "N", &rows.length, &lines.length, &rows.length, &one, product, &rows.length, copy, &rows.length, &zero, part,
          &call.lda);
  } else {
    core::xlacpy("A", &lines.length, &rows.length, part, &call.lda, copy, &lines.length);
    xgemm("N", "N", &lines.length, &rows.length, &rows.length, &one, copy, &lines.length, product, &rows.length, &zero, part,
          &call.lda);
  }
}

// step(lines) for each piece of a thread's share of the lines across.
template <class Step>
void on_pieces(index_t lines, index_t width, int rank, int size, const Step& step) {
  const range own = split::balanced(lines, size, rank);
  for (index_t start = own.start; start < own.end(); start += width) step(range{start, std::min(width, own.end() - start)});
}

// False if there is no memory for the products.
template <class T>
bool turn_by_products(int threads, const rotation_call<T>& call, index_t sequences, const T* cs, index_t ldcs) {
  const bool forward = *call.direct == 'F';
  const index_t groups = quotient_up(sequences, sequences_together), most = quotient_up(sequences, groups);
  const work_array<T> products = make_work<T>(4 * most * (call.length + most));
  const work_array<T> copies = make_work<T>(threads * 2 * most * product_width);
  if (!products || !copies) return false;
  for (index_t group = 0; group < groups; ++group) {
    const range own = split::balanced(sequences, groups, group);
    const index_t k = own.length;
    const windows<T> all(forward, call.length, k, cs + 2 * own.start * ldcs, ldcs);
    const auto product = [&](index_t window) { return products.get() + window * 4 * k * k; };
    nuq_barrier multiplied;
    nuq_barrier_init(&multiplied);
    threads = run_region(threads, [&](int rank, int size) {
      for (index_t window = rank; window < all.count(); window += size) all.multiply(window, product(window));
      nuq_barrier_wait(&multiplied, rank, size);
      on_pieces(call.others, product_width, rank, size, [&](range lines) {
        for (index_t i = 0; i < all.count(); ++i) {
          const index_t window = forward ? i : all.count() - 1 - i;
          apply(call, all.rows(window), product(window), lines, copies.get() + rank * 2 * most * product_width);
        }
      });
    });
  }
  return true;
}

template <class T>
void lasr3(const char* side, const char* pivot, const char* direct, const index_t* m, const index_t* n, const index_t* k,
           const T* cs, const index_t* ldcs, T* a, const index_t* lda, T*, const index_t*, index_t*) {
  const rotation_call<T> call{side, pivot, direct, *m, *n, a, *lda};
  if (call.length <= 1 || call.others <= 0 || *k <= 0) return;
  const routine<T> solver(call.from_left ? "BDSQR" : "STEQR");  // for which such sequences are made
  enum : index_t { for_threads = 1, for_products = 3 };
  const auto exceeds = [&](index_t crossover) {
    return call.others > solver.tuning(query::crossover, " ", crossover, -1, -1, -1);
  };
  const bool is_usual = *pivot == 'V' && (*side == 'L' || *side == 'R') && (*direct == 'F' || *direct == 'B');
  constexpr double operations_for_each_element = 6;
  const double operations =
      operations_for_each_element * static_cast<double>(*k) * static_cast<double>(*m) * static_cast<double>(*n);
  const int threads = is_usual && exceeds(for_threads) ? paying_threads(nuq_serv_get_max_threads(), operations, 0) : 1;
  if (threads <= 1) return call.turn({0, call.others}, *k, cs, *ldcs);

  if (*k >= fewest_sequences_for_products && exceeds(for_products) && turn_by_products(threads, call, *k, cs, *ldcs)) return;
  const index_t width = std::max<index_t>(elements_in_cache / call.length, 8);
  run_region(threads, [&](int rank, int size) {
    on_pieces(call.others, width, rank, size, [&](range lines) { call.turn(lines, *k, cs, *ldcs); });
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT_SD(lasr3, lasr3)
NUQ_LAPACK_EXPORT_SD(lasr3_csd, lasr3)
