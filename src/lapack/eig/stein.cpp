/*
 * Checks the caller's arguments, clears Z, and finds vectors one group of eigenvalues after
 * another. A group lies inside one diagonal block of the matrix. Within it, each vector comes from
 * a factorization of the shifted block and repeated solutions from a random start, and is made
 * orthogonal to the earlier vectors whose eigenvalues are close, so a group has to be solved in
 * ascending order by one thread. Threads fetch groups from a shared counter and write to separate
 * columns of Z. Failures are marked by column in ifail and packed to its front at the end.
 */
#include <nuq/service.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <limits>

#include "blas/round_up.hpp"
#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// Eigenvectors of a symmetric tridiagonal matrix by inverse iteration, for eigenvalues that the caller has found. Vectors of
// close eigenvalues are made orthogonal to each other, so that one thread has to compute them all: threads take the
// eigenvalues in groups that begin and end at wide gaps.
namespace nuq {
namespace {

constexpr index_t smallest_order_for_threads = 1000;
constexpr index_t step = 1;

// The matrix and the eigenvalues as the caller passes them, without copies. Block numbers count
// from 1, and isplit holds the last row of each block, also counted from 1, which makes it the end
// of the block when rows count from 0. With isplit = {3, 7}, block 2 has the rows from 3 up to but
// not including 7.
template <class T>
struct tridiagonal_blocks {
  const T *d, *e;
  index_t m;
  const T* w;
  const index_t *iblock, *isplit;

  // Numbers below 1 mark eigenvalues that haven't converged. They get no vector.
  index_t first_converged() const {
    // The block numbers have been checked to ascend, so all numbers below 1 stand in front and
    // everything from here on has a block.
    return std::find_if(iblock, iblock + m, [](index_t block) { return block > 0; }) - iblock;
  }
  range rows_of(index_t j) const {
    const index_t block = iblock[j], start = block == 1 ? 0 : isplit[block - 2];
    return {start, isplit[block - 1] - start};
  }
  // The largest sum of absolute values in a row. Off-diagonal elements at the edges of the block
  // are left out, as they would couple it to its neighbours.
  T norm(range rows) const {
    T largest = 0;
    for (index_t i = rows.start; i < rows.end(); ++i) {
      const T left = i > rows.start ? std::abs(e[i - 1]) : 0, right = i + 1 < rows.end() ? std::abs(e[i]) : 0;
      largest = std::max(largest, left + std::abs(d[i]) + right);
    }
    return largest;
  }
  // Eigenvalues at least this far apart have vectors that are orthogonal by themselves.
  static T wide_gap(T norm) { return norm / 1000; }

  // A group of about `share` eigenvalues that begins with the first one.
  range group_from(index_t first, index_t share) const {
    const T gap = wide_gap(norm(rows_of(first)));
    const auto is_apart = [&](index_t j) {
      return w[j] - w[j - 1] > std::max(100 * std::numeric_limits<T>::epsilon() * std::abs(w[j - 1]), gap);
    };
    // A group ends with its block at the latest, even if it is smaller than the share. Past the
    // share it goes on until a wide gap, so it may also be much larger. If the share is m, the
    // group is always the whole rest of the block.
    index_t end = first + 1;
    while (end < m && iblock[end] == iblock[first] && (end - first < share || !is_apart(end))) ++end;
    return {first, end - first};
  }
};

// What one thread needs: five vectors, as many pivots, and random numbers for the first guesses.
template <class T>
class inverse_iteration {
 public:
  inverse_iteration(const tridiagonal_blocks<T>& matrix, index_t n, T* work, index_t* pivots, T* z, index_t ldz, index_t* ifail)
      : matrix_(matrix),
        x_(work),
        above_(x_ + n),
        below_(above_ + n),
        diagonal_(below_ + n),
        fill_(diagonal_ + n),
        pivots_(pivots),
        z_(z),
        ldz_(ldz),
        ifail_(ifail) {}

  // The generator goes on from where it stopped unless it is set again. Setting it for each group
  // makes the guesses depend on the group and not on the thread that takes it.
  void start_from(index_t seed) { seed_ = {seed, 1, 1, 1}; }

  // Marks the vectors that haven't converged. They are stored all the same.
  void solve(range group) {
    const range rows = matrix_.rows_of(group.start);
    const T norm = matrix_.norm(rows), least_distance = 10 * std::numeric_limits<T>::epsilon();
    // The first column of the run of close eigenvalues that j belongs to. It starts anew with each
    // group, so vectors of other groups are never looked at.
    index_t first_close = group.start;
    T previous = 0;
    for (index_t j = group.start; j < group.end(); ++j) {
      T* const vector = z_ + rows.start + j * ldz_;
      if (rows.length == 1) {
        *vector = 1;
        continue;
      }
      T value = matrix_.w[j];
      if (j > group.start) {
        // Equal eigenvalues would give the same vector again.
        const T distance = least_distance * std::abs(value);
        // The distance is kept from the shifted predecessor, so shifts add up: 2, 2, 2 become 2, 2
        // + 20 eps and 2 + 40 eps. Only the local value changes, the caller's w stays as it is.
        if (value - previous < distance) value = previous + distance;
        if (std::abs(value - previous) > matrix_.wide_gap(norm)) first_close = j;
      }
      factor(rows, value);
      if (!iterate(rows, norm, z_ + rows.start + first_close * ldz_, j - first_close)) ifail_[j] = j + 1;
      // The vector is stored with length 1 and its largest component positive. Later vectors of
      // the run rely on that length when they subtract their components along it.
      const T length = xnrm2(&rows.length, x_, &step), sign = x_[largest(rows.length)] < 0 ? T(-1) : T(1);
      for (index_t i = 0; i < rows.length; ++i) vector[i] = x_[i] * (sign / length);
      previous = value;
    }
  }

 private:
  // Kernels find none among NaNs.
  index_t largest(index_t n) const { return std::max<index_t>(xiamax(&n, x_, &step), 1) - 1; }

  // Factors the block minus value times the identity. The factors overwrite the three diagonals,
  // so these are copied from the matrix again for each eigenvalue. iterate needs both them and the
  // random vector left in x_.
  void factor(range rows, T value) {
    constexpr index_t between_minus_one_and_one = 2;
    core::larnv(&between_minus_one_and_one, seed_.data(), &rows.length, x_);
    std::copy_n(matrix_.d + rows.start, rows.length, diagonal_);
    std::copy_n(matrix_.e + rows.start, rows.length - 1, above_);
    std::copy_n(matrix_.e + rows.start, rows.length - 1, below_);
    const T automatic = 0;
    index_t info;
    core::lagtf(&rows.length, diagonal_, &value, above_, below_, &automatic, fill_, pivots_, &info);
  }

  // False if the vector hasn't grown enough in five solutions.
  bool iterate(range rows, T norm, const T* close_vectors, index_t close) {
    constexpr int most_solutions = 5, enough_growths = 3;
    const index_t n = rows.length, perturbing_small_pivots = -1;
    const T order = static_cast<T>(n), grown = std::sqrt(T(0.1) / order);
    // Before each solution the largest component of x_ is brought to this size, so growth is
    // measured from the same start every time.
    const T scale = order * norm * std::max(std::numeric_limits<T>::epsilon(), std::abs(diagonal_[n - 1]));
    T smallest_pivot = 0;  // chosen by the first solution
    for (int solutions = 0, growths = 0; solutions < most_solutions; ++solutions) {
      const T factor = scale / std::abs(x_[largest(n)]);
      xscal(&n, &factor, x_, &step);
      index_t info;
      core::lagts(&perturbing_small_pivots, &n, diagonal_, above_, below_, fill_, pivots_, x_, &smallest_pivot, &info);
      // Each component is computed from what the previous subtraction left. This is repeated after
      // every solution, since solving brings the close vectors back in.
      for (index_t i = 0; i < close; ++i) {
        const T* const other = close_vectors + i * ldz_;
        const T component = -xdot(&n, x_, &step, other, &step);
        xaxpy(&n, &component, other, &step, x_, &step);
      }
      // The threshold is 0.01 for 1000 rows. Growth is judged after the subtractions, so only what
      // is left counts. The three growths needn't follow each other, but three solutions are the
      // least.
      if (std::abs(x_[largest(n)]) >= grown && ++growths == enough_growths) return true;
    }
    return false;
  }

  const tridiagonal_blocks<T> matrix_;
  T *const x_, *const above_, *const below_, *const diagonal_, *const fill_;
  index_t* const pivots_;
  T* const z_;
  const index_t ldz_;
  index_t* const ifail_;
  std::array<index_t, 4> seed_{1, 1, 1, 1};
};

// False if there is no memory for the threads.
template <class T>
bool solve_on_threads(int threads, const tridiagonal_blocks<T>& matrix, index_t n, T* z, index_t ldz, index_t* ifail) {
  // Each group has at least one eigenvalue, so there are at most m groups, and one more element
  // for the end of the last.
  const work_array<index_t> starts = make_work<index_t>(matrix.m + 1);
  const work_array<T> vectors = make_work<T>(threads * 5 * n);
  const work_array<index_t> pivots = make_work<index_t>(threads * n);
  // Nothing has been written to z or ifail yet, so the caller can start over on one thread.
  if (!starts || !vectors || !pivots) return false;
  const index_t share = quotient_up(matrix.m, threads);
  index_t groups = 0;
  for (starts[0] = matrix.first_converged(); starts[groups] < matrix.m; ++groups) {
    starts[groups + 1] = matrix.group_from(starts[groups], share).end();
  }
  std::atomic<index_t> next{0};
  run_region(static_cast<int>(std::min<index_t>(threads, groups)), [&](int rank, int) {
    inverse_iteration<T> own(matrix, n, vectors.get() + rank * 5 * n, pivots.get() + rank * n, z, ldz, ifail);
    // Blocks that end early can make more groups than threads, and groups differ in size, so each
    // thread takes the next one when it is done.
    for (index_t group = next++; group < groups; group = next++) {
      constexpr index_t seeds = 4000;  // they stay below 4096
      own.start_from(group % seeds + 5);
      own.solve({starts[group], starts[group + 1] - starts[group]});
    }
  });
  return true;
}

template <class T>
void stein(const index_t* n, const T* d, const T* e, const index_t* m, const T* w, const index_t* iblock, const index_t* isplit,
           T* z, const index_t* ldz, T* work, index_t* iwork, index_t* ifail, index_t* info) {
  std::fill_n(ifail, std::max<index_t>(*m, 0), 0);
  index_t unsorted = 0;  // the argument that is out of order
  // The arrays are read only if m is acceptable. Eigenvalues have to ascend within a block, but
  // may drop from one block to the next.
  for (index_t j = 1; j < *m && *m <= *n && unsorted == 0; ++j) {
    if (iblock[j] < iblock[j - 1])
      unsorted = 6;
    else if (iblock[j] == iblock[j - 1] && w[j] < w[j - 1])
      unsorted = 5;
  }
  if (routine<T>("STEIN").refuses(info, {{1, *n < 0},
                                         {4, *m < 0 || *m > *n},
                                         {9, *ldz < std::max<index_t>(*n, 1)},
                                         {6, unsorted == 6},
                                         {5, unsorted == 5}}) ||
      *m == 0) {
    return;
  }
  if (*n == 1) {
    *z = 1;
    return;
  }
  const T zero = 0;
  // Only the rows of an eigenvalue's own block are written later. The zeros remain in all other
  // rows, and in the columns of eigenvalues without a block.
  driver::laset("A", n, m, &zero, &zero, z, ldz);
  const tridiagonal_blocks<T> matrix{d, e, *m, w, iblock, isplit};
  constexpr double operations_for_each_element = 50;
  const double operations = operations_for_each_element * static_cast<double>(*n) * static_cast<double>(*m);
  const int threads = *n < smallest_order_for_threads ? 1 : paying_threads(nuq_serv_get_max_threads(), operations, 0);
  if (threads <= 1 || !solve_on_threads(threads, matrix, *n, z, *ldz, ifail)) {
    inverse_iteration<T> all(matrix, *n, work, iwork, z, *ldz, ifail);
    for (range group{matrix.first_converged(), 0}; group.end() < *m;) {
      // With m as the share, each pass takes a whole block, using the caller's work arrays.
      group = matrix.group_from(group.end(), *m);
      all.solve(group);
    }
  }
  // Moves the marked columns to the front in ascending order: {0, 2, 0, 4} gives {2, 4, 0, 0} and
  // info 2. The tail has to be cleared because remove leaves it unspecified.
  index_t* const failed = std::remove(ifail, ifail + *m, 0);
  *info = failed - ifail;
  std::fill(failed, ifail + *m, 0);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT_REAL(stein)
