/*
 * Computes the largest-element, column-sum, row-sum and Frobenius norms, going to the serial
 * kernel when threads don't pay and cutting the matrix among a region's threads otherwise. General
 * matrices are cut into column slices, or row slices for the row sums, and the serial kernel runs
 * on each slice. For one stored triangle, triangle_norm adds what the missing mirror image would
 * contribute. Partial results meet either in largest_answer, in whatever order threads finish, or
 * in squares_of, which adds them by rank once the region has ended. The caller's work array holds
 * the sums, so threads must write disjoint parts of it.
 */
#include <nuq/service.h>

#include <atomic>

#include "blas/shared_kernels.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/split.hpp"
#include "lapack/kernels.hpp"
#include "threading/paying_threads.hpp"

// Norms of general, symmetric and Hermitian matrices. Whatever contains a NaN has the norm NaN.
namespace nuq {
namespace {

using ints = const index_t*;
constexpr index_t smallest_for_threads = 128;  // columns

enum class norm_kind { largest, columns, rows, squares, unknown };
norm_kind kind_of(const char* letter) {
  if (same_letter(letter, 'M')) return norm_kind::largest;
  if (same_letter(letter, 'O') || *letter == '1') return norm_kind::columns;
  if (same_letter(letter, 'I')) return norm_kind::rows;
  if (same_letter(letter, 'F') || same_letter(letter, 'E')) return norm_kind::squares;
  return norm_kind::unknown;
}

// The largest of the threads' answers; a NaN is larger than all numbers.
template <class R>
class largest_answer {
 public:
  // A failed exchange reloads `before`, so the condition is tested again against the newer answer.
  // Once a NaN is stored neither half of the condition can hold, and it stays.
  void take(R value) {
    R before = answer_.load(std::memory_order_relaxed);
    while ((value > before || (std::isnan(value) && !std::isnan(before))) &&
           !answer_.compare_exchange_weak(before, value, std::memory_order_relaxed)) {
    }
  }
  R get() const { return answer_.load(std::memory_order_relaxed); }

 private:
  // Norms are never negative, so 0 is a neutral start, also for threads whose share is empty.
  std::atomic<R> answer_{0};
};

// A sum of squares that overflows only where its root does: scale² · sum.
struct sum_of_squares {
  // With scale 0 the root is 0 whatever the sum; the first nonzero value replaces the scale and
  // leaves the sum at 1.
  double scale = 0;
  double sum = 1;

  void add(double value) {
    if (value == scale) {  // also when both are infinite, which have no ratio
      if (value != 0) sum += 1;
    } else if (value > scale) {
      // The old sum is rescaled to the new largest value. Adding 3 and then 4 gives 1 + 1 · (3/4)²
      // = 1.5625 with scale 4, so the root is 4 · 1.25 = 5.
      sum = 1 + sum * (scale / value) * (scale / value);
      scale = value;
    } else if (value != 0) {
      // A NaN fails both comparisons above and lands here: it turns the sum into NaN, which no
      // later value can undo.
      sum += (value / scale) * (value / scale);
    }
  }
  double root() const { return scale * std::sqrt(sum); }
};

// Parts of `total` sums, cut between cache lines: threads add to their own sums all the time.
template <class R>
range own_sums(const R* sums, index_t total, int parts, int part) {
  constexpr index_t line = 64 / sizeof(R);
  // How many elements past a cache line's start the array begins. Doubles that begin 16 bytes into
  // a line have a skew of 2 out of 8.
  const index_t skew = static_cast<index_t>(reinterpret_cast<std::uintptr_t>(sums) / sizeof(R) % line);
  return split::rounded_up(total, parts, part, line, skew);
}

template <class T>
int norm_threads(index_t m, index_t n) {
  // Only columns count here: a matrix with a million rows and 100 columns stays on one thread.
  if (n < smallest_for_threads) return 1;
  const double elements = static_cast<double>(m) * static_cast<double>(n);
  return paying_threads(nuq_serv_get_max_threads(), elements, elements * sizeof(T));
}

// The threads' sums of squares, added up in their order: each calls add_columns(sum, rank, size).
template <class AddColumns>
sum_of_squares squares_of(int threads, const AddColumns& add_columns) {
  constexpr int most = 256;
  double roots[most];
  // The region may run with fewer threads than asked for, so only the first `granted` roots are
  // read below; the others were never set. The minimum keeps each rank inside the array.
  const int granted = run_region(std::min(threads, most), [&](int rank, int size) {
    sum_of_squares own;
    add_columns(own, rank, size);
    roots[rank] = own.root();
  });
  sum_of_squares all;
  for (int i = 0; i < granted; ++i) all.add(roots[i]);
  return all;
}

template <class T>
real_of<T> lange(const char* norm, ints m, ints n, const T* a, ints lda, real_of<T>* work) {
  if (*m == 0 || *n == 0) return 0;
  const int threads = norm_threads<T>(*m, *n);
  if (threads <= 1) return xlange(norm, m, n, a, lda, work);

  const norm_kind kind = kind_of(norm);
  // Here an unknown letter gives 0 before any thread starts.
  if (kind == norm_kind::unknown) return 0;
  if (kind == norm_kind::squares) {
    const sum_of_squares all = squares_of(threads, [&](auto& sum, int rank, int size) {
      const range columns = split::balanced(*n, size, rank);
      // The kernel returns a root, and add() squares it again relative to the scale, so slices
      // combine into the norm of the whole.
      if (columns.length > 0) sum.add(xlange(norm, m, &columns.length, a + columns.start * *lda, lda, work));
    });
    return static_cast<real_of<T>>(all.root());
  }
  largest_answer<real_of<T>> answer;
  run_region(threads, [&](int rank, int size) {
    const int part = split::spread(rank, size);
    if (kind == norm_kind::rows) {
      // A row's sum needs all its columns, so the cut is by rows: each thread finishes its own
      // sums in its own part of `work`, and the largest of them is the norm.
      const range rows = own_sums(work, *m, size, part);
      if (rows.length > 0) answer.take(xlange(norm, &rows.length, n, a + rows.start, lda, work + rows.start));
    } else {
      const range columns = split::balanced(*n, size, part);
      // All threads pass the same `work` here, which is possible because LAPACK's general norms
      // use it for row sums only.
      if (columns.length > 0) answer.take(xlange(norm, m, &columns.length, a + columns.start * *lda, lda, work));
    }
  });
  return answer.get();
}

// Symmetric and Hermitian matrices, of which one triangle is stored. A Hermitian diagonal is real, whatever its imaginary
// parts hold.
template <class T, bool hermitian>
class triangle_norm {
  using real = real_of<T>;
  // Wide enough for the squares of a complex element's parts.
  using wide = std::conditional_t<!is_complex<T>, T, std::conditional_t<sizeof(real) == sizeof(float), double, long double>>;

 public:
  triangle_norm(const char* uplo, index_t n, const T* a, index_t lda, int threads)
      : uplo_(uplo), is_upper_(same_letter(uplo, 'U')), n_(n), a_(a), lda_(lda), threads_(threads) {}

  template <class Kernel>
  real largest(const Kernel& kernel, real* work) const {
    largest_answer<real> answer;
    run_region(threads_, [&](int rank, int size) {
      // Each range of columns splits into a triangle on the diagonal and the rectangle of stored
      // rows beside it. For columns 20 to 29 of an upper triangle, the kernel takes the triangle
      // at (20, 20) and xlange the rows 0 to 19.
      for (const range columns : split::paired_halves(n_, size, split::spread(rank, size))) {
        if (columns.length == 0) continue;
        answer.take(kernel("M", uplo_, &columns.length, at(columns.start, columns.start), &lda_, work));
        const range rest = outside(columns);
        if (rest.length > 0)
          answer.take(xlange("M", &rest.length, &columns.length, at(rest.start, columns.start), &lda_, work));
      }
    });
    return answer.get();
  }

  // Each sum belongs to one thread, which adds its elements in an order of their own: the same bits on every team.
  real columns(real* sums) const {
    run_region(threads_, [&](int rank, int size) {
      const int part = split::spread(rank, size);
      const index_t half = n_ / 2;
      add_up(own_sums(sums, half, size, part), sums);
      // The second half is dealt out in reverse: of 4 threads, part 0 takes the first piece of the
      // first half and the last piece of the second. The range counts from `half`, hence the shift
      // below.
      range second = own_sums(sums + half, n_ - half, size, size - 1 - part);
      second.start += half;
      add_up(second, sums);
    });
    real answer = 0;
    for (index_t j = 0; j < n_; ++j) {
      // Once the answer is NaN, no number compares larger, so it remains.
      if (sums[j] > answer || std::isnan(sums[j])) answer = sums[j];
    }
    return answer;
  }

  real squares() const {
    auto all = squares_of(threads_, [&](auto& sum, int rank, int size) {
      for (const range own : split::paired_halves(n_, size, split::spread(rank, size))) {
        for (index_t j = own.start; j < own.end(); ++j) {
          const range rows = off_diagonal(j);
          const index_t one = 1;
          if (rows.length > 0) sum.add(xlange("F", &rows.length, &one, at(rows.start, j), &lda_, nullptr));
        }
      }
    });
    // Must come before the diagonal, whose elements count once. For a 2 × 2 matrix of ones, the
    // sum 1 becomes 2, the diagonal makes it 4, and the root is 2.
    if (all.scale != 0) all.sum *= 2;  // each element stands for its mirror image too
    for (index_t j = 0; j < n_; ++j) {
      // |z|² is re² + im², so the two parts can be added as separate values without forming the
      // magnitude.
      if constexpr (is_complex<T> && !hermitian) all.add(std::abs(at(j, j)->imag()));
      all.add(std::abs(std::real(*at(j, j))));
    }
    return static_cast<real>(all.root());
  }

 private:
  const T* at(index_t i, index_t j) const { return a_ + i + j * lda_; }
  // Stored rows that belong to all of the columns but not to the triangle on their diagonal.
  range outside(range columns) const { return is_upper_ ? range{0, columns.start} : range{columns.end(), n_ - columns.end()}; }
  // For n = 5 and j = 3 these are rows 0 to 2 of an upper triangle and row 4 of a lower one. The
  // range may be empty.
  range off_diagonal(index_t j) const { return outside({j, 1}); }

  static wide magnitude(T value) {
    if constexpr (is_complex<T>) {
      const wide re = value.real(), im = value.imag();
      // The wider type keeps the squares in range for float parts: 3e38 squared is 9e76, far
      // beyond float but not double.
      return std::sqrt(re * re + im * im);
    } else {
      return std::abs(value);
    }
  }

  void add_up(range own, real* sums) const {
    if (own.length <= 0) return;
    for (index_t j = own.start; j < own.end(); ++j) {
      real sum = 0;
      const range rows = off_diagonal(j);
      for (index_t i = rows.start; i < rows.end(); ++i) sum = static_cast<real>(sum + magnitude(*at(i, j)));
      const wide diagonal = hermitian ? wide(std::abs(std::real(*at(j, j)))) : magnitude(*at(j, j));
      // Assigns rather than adds, so `work` needs no clearing, but this loop must finish before
      // the mirrored elements are added.
      sums[j] = static_cast<real>(sum + diagonal);
    }
    // The mirrored elements: those of the own rows in other columns.
    const range others = is_upper_ ? range{own.start + 1, n_ - own.start - 1} : range{0, own.end() - 1};
    // Going through k in rising order gives each sum its elements in an order that depends on its
    // index alone, not on where the ranges were cut. With an upper triangle, n = 10 and own sums 4
    // to 7, k runs from 5 to 9: column 5 adds only to sum 4, column 9 to all four.
    for (index_t k = others.start; k < others.end(); ++k) {
      const index_t first = is_upper_ ? own.start : std::max(k + 1, own.start);
      const index_t end = is_upper_ ? std::min(own.end(), k) : own.end();
      for (index_t i = first; i < end; ++i) sums[i] = static_cast<real>(sums[i] + magnitude(*at(i, k)));
    }
  }

  const char* const uplo_;
  const bool is_upper_;
  const index_t n_;
  const T* const a_;
  const index_t lda_;
  const int threads_;
};

template <class T, bool hermitian, class Kernel>
real_of<T> norm_of_triangle(const Kernel& kernel, const char* norm, const char* uplo, ints n, const T* a, ints lda,
                            real_of<T>* work) {
  if (*n == 0) return 0;
  const int threads = norm_threads<T>(*n, *n);
  if (threads <= 1) return kernel(norm, uplo, n, a, lda, work);
  const triangle_norm<T, hermitian> triangle(uplo, *n, a, *lda, threads);
  switch (kind_of(norm)) {
    case norm_kind::largest: return triangle.largest(kernel, work);
    case norm_kind::columns:
    // Mirrored elements have equal magnitudes, so row sums and column sums are the same. Both need
    // room for n sums in `work`.
    case norm_kind::rows: return triangle.columns(work);
    case norm_kind::squares: return triangle.squares();
    case norm_kind::unknown: break;
  }
  return 0;
}

template <class T>
real_of<T> lansy(const char* norm, const char* uplo, ints n, const T* a, ints lda, real_of<T>* work) {
  return norm_of_triangle<T, false>(xlansy, norm, uplo, n, a, lda, work);
}
// The `true` makes the threaded paths ignore the diagonal's imaginary parts, in agreement with the
// serial Hermitian kernel.
template <class T>
real_of<T> lanhe(const char* norm, const char* uplo, ints n, const T* a, ints lda, real_of<T>* work) {
  return norm_of_triangle<T, true>(xlanhe, norm, uplo, n, a, lda, work);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(lange, lange)
NUQ_LAPACK_EXPORT(lansy, lansy)
NUQ_LAPACK_EXPORT_COMPLEX(lanhe)
