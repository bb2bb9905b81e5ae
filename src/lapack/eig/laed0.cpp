#include <nuq/service.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>
#include <utility>

#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// Eigenvalues and eigenvectors of a symmetric tridiagonal matrix by divide and conquer. The matrix is halved again and again,
// the small problems at the bottom are solved, and pairs of solved problems merged until one is left. Merges side by side run
// on a thread each as long as they are small; the last ones, which are most of the work, share all threads.
namespace nuq {
namespace {

constexpr index_t smallest_leaf = 25;
constexpr index_t largest_merge_for_one_thread = 600;

// Problems side by side on the diagonal, kept as the rows at which they end. Their sizes differ by one at most, and the last is
// one of the largest.
class subproblems {
 public:
  subproblems(index_t* ends, index_t n, index_t largest) : ends_(ends) {
    for (ends_[0] = n; ends_[count_ - 1] > largest; count_ *= 2) {
      for (index_t i = count_ - 1; i >= 0; --i) {
        const index_t size = ends_[i];
        ends_[2 * i + 1] = (size + 1) / 2;
        ends_[2 * i] = size / 2;
      }
    }
    std::partial_sum(ends_, ends_ + count_, ends_);
  }

  index_t count() const { return count_; }
  range operator[](index_t i) const {
    const index_t start = i == 0 ? 0 : ends_[i - 1];
    return {start, ends_[i] - start};
  }
  void join_pairs() {
    count_ /= 2;
    for (index_t i = 0; i < count_; ++i) ends_[i] = ends_[2 * i + 1];
  }

 private:
  index_t* const ends_;
  index_t count_ = 1;
};

template <class R>
class divide_and_conquer {
 public:
  // work has n (n + 4) elements, iwork 5 n + 2.
  divide_and_conquer(int threads, index_t n, R* d, R* e, R* q, index_t ldq, R* work, index_t* iwork)
      : threads_(threads),
        n_(n),
        d_(d),
        e_(e),
        q_(q),
        ldq_(ldq),
        caller_{work, iwork},
        sorted_(iwork + 4 * n + 2),
        parts_(iwork, n, leaf_size()) {
    if (threads <= 1 || parts_.count() == 1) return;
    index_t largest = (n + 1) / 2;
    while (largest > largest_merge_for_one_thread) largest = (largest + 1) / 2;
    slice_ = std::max(largest, parts_[parts_.count() - 1].length);
    reals_ = make_work<R>(threads * slice_ * (slice_ + 4));
    integers_ = make_work<index_t>(threads * slice_ * 4);
  }

  // The eigenvalues ascend in d, with their vectors in q. Returns LAPACK's info.
  index_t run() {
    for (index_t i = 1; i < parts_.count(); ++i) {
      const index_t row = parts_[i].start;
      d_[row - 1] -= std::abs(e_[row - 1]);
      d_[row] -= std::abs(e_[row - 1]);
    }
    index_t info = on_each(1, [this](range rows, buffers b) { return solve_leaf(rows, b.reals); });
    while (info == 0 && parts_.count() > 1) {
      info = on_each(2, [this](range rows, buffers b) { return merge(rows, b); });
      parts_.join_pairs();
    }
    if (info == 0) sort();
    return info;
  }

 private:
  struct buffers {
    R* reals;
    index_t* integers;
  };

  static index_t leaf_size() { return std::max(smallest_leaf, routine<R>("LAED0").tuning(query::leaf, " ", 0, 0, 0, 0)); }

  // step(rows, buffers) for every `together` neighbours: side by side if there are buffers for that.
  template <class Step>
  index_t on_each(index_t together, const Step& step) {
    const index_t steps = parts_.count() / together;
    const auto run_step = [&](index_t i, buffers b) -> index_t {
      const index_t start = parts_[together * i].start;
      const range rows = {start, parts_[together * i + together - 1].end() - start};
      return step(rows, b) == 0 ? 0 : (rows.start + 1) * (n_ + 1) + rows.end();
    };
    const index_t largest = n_ - parts_[together * (steps - 1)].start;
    if (steps == 1 || largest > slice_ || !reals_ || !integers_) {
      index_t info = 0;
      for (index_t i = 0; i < steps && info == 0; ++i) info = run_step(i, {caller_.reals, caller_.integers + parts_.count()});
      return info;
    }
    // Equal problems may take very different times: in some, most eigenvalues are settled at once. The last failure is
    // reported, whoever had it.
    std::atomic<index_t> next{0}, info{0};
    run_region(threads_, [&](int rank, int) {
      const buffers own = {reals_.get() + rank * slice_ * (slice_ + 4), integers_.get() + rank * slice_ * 4};
      for (index_t i = next++; i < steps; i = next++) {
        const index_t failure = run_step(i, own);
        index_t seen = info;
        while (seen < failure && !info.compare_exchange_weak(seen, failure)) {
        }
      }
    });
    return info;
  }

  index_t solve_leaf(range rows, R* work) const {
    for (index_t j = rows.start; j < rows.end(); ++j) std::fill_n(q_ + j * ldq_, n_, R(0));
    index_t info;
    core::steqr("I", &rows.length, d_ + rows.start, e_ + rows.start, diagonal_block(rows), &ldq_, work, &info);
    std::iota(sorted_ + rows.start, sorted_ + rows.end(), 1);
    return info;
  }

  index_t merge(range rows, buffers b) const {
    const index_t first = rows.length / 2;
    R link = e_[rows.start + first - 1];
    index_t info;
    core::laed1(&rows.length, d_ + rows.start, diagonal_block(rows), &ldq_, sorted_ + rows.start, &link, &first, b.reals,
                b.integers, &info);
    return info;
  }

  R* diagonal_block(range rows) const { return q_ + rows.start * (ldq_ + 1); }

  void sort() const {
    // Merges leave equal eigenvalues out of order by a rounding error.
    for (index_t i = 1; i < n_; ++i) {
      for (index_t j = i; j > 0 && d_[sorted_[j] - 1] < d_[sorted_[j - 1] - 1]; --j) std::swap(sorted_[j], sorted_[j - 1]);
    }
    R *const values = caller_.reals, *const vectors = values + n_;
    run_team(threads_, [&](int rank, int size) {
      const range columns = split::balanced(n_, size, rank);
      for (index_t i = columns.start; i < columns.end(); ++i) {
        const index_t from = sorted_[i] - 1;
        values[i] = d_[from];
        std::copy_n(q_ + from * ldq_, n_, vectors + i * n_);
      }
    });
    driver::lacpy("A", &n_, &n_, vectors, &n_, q_, &ldq_);
    std::copy_n(values, n_, d_);
  }

  const int threads_;
  const index_t n_;
  R *const d_, *const e_, *const q_;
  const index_t ldq_;
  const buffers caller_;
  index_t* const sorted_;  // where each problem's eigenvalues stand, in ascending order
  subproblems parts_;
  index_t slice_ = 0;  // the largest problem for which each thread has buffers
  work_array<R> reals_;
  work_array<index_t> integers_;
};

// The merges compare eigenvalues with components of unit vectors, so that a matrix of another size is brought to theirs.
// Factors of two change no digit.
template <class R>
index_t solve_scaled(int threads, index_t n, R* d, R* e, R* q, index_t ldq, R* work, index_t* iwork) {
  R norm = 0;
  for (index_t i = 0; i < n; ++i) norm = std::max({norm, std::abs(d[i]), i + 1 < n ? std::abs(e[i]) : 0});
  const int size = norm > 0 && std::isfinite(norm) ? std::ilogb(norm) : 0;
  const auto scale = [&](int exponent) {
    if (exponent == 0) return;
    for (index_t i = 0; i < n; ++i) d[i] = std::scalbn(d[i], exponent);
    for (index_t i = 0; i + 1 < n; ++i) e[i] = std::scalbn(e[i], exponent);
  };
  scale(-size);
  const index_t info = divide_and_conquer<R>(threads, n, d, e, q, ldq, work, iwork).run();
  scale(size);
  return info;
}

// Q := Q Z, as many rows at a time as `store` has.
template <class T>
void multiply(index_t rows, index_t n, T* q, index_t ldq, const real_of<T>* z, T* store, index_t ldstore) {
  using R = real_of<T>;
  constexpr index_t reals = is_complex<T> ? 2 : 1;  // a complex row is two real ones to a real Z
  const R one = 1, zero = 0;
  const index_t real_ldq = reals * ldq, real_ldstore = reals * ldstore;
  for (index_t row = 0; row < rows; row += ldstore) {
    const index_t count = std::min(ldstore, rows - row), real_count = reals * count;
    driver::gemm("N", "N", &real_count, &n, &n, &one, reinterpret_cast<const R*>(q + row), &real_ldq, z, &n, &zero,
                 reinterpret_cast<R*>(store), &real_ldstore);
    driver::lacpy("A", &count, &n, store, &ldstore, q + row, &ldq);
  }
}

// For a matrix that Q has reduced to tridiagonal form. One large product at the end costs less than carrying Q through all
// merges, and keeps every thread busy.
template <class T>
index_t solve_reduced(int threads, index_t rows, index_t n, real_of<T>* d, real_of<T>* e, T* q, index_t ldq, T* store,
                      index_t ldstore, real_of<T>* work, index_t* iwork) {
  real_of<T>* const z = work;
  const index_t info = solve_scaled(threads, n, d, e, z, n, work + n * n, iwork);
  if (info == 0) multiply(rows, n, q, ldq, z, store, ldstore);
  return info;
}

int threads_for(index_t n) {
  const double order = static_cast<double>(n);
  return paying_threads(nuq_serv_get_max_threads(), order * order * order, 0);
}

template <class T>
void laed0(const index_t* icompq, const index_t* qsiz, const index_t* n, T* d, T* e, T* q, const index_t* ldq, T* qstore,
           const index_t* ldqs, T* work, index_t* iwork, index_t* info) {
  enum { values_alone, of_reduced_matrix, of_tridiagonal_matrix };
  const index_t order = *n, least = std::max<index_t>(order, 1);
  if (routine<T>("LAED0").refuses(info, {{1, *icompq < values_alone || *icompq > of_tridiagonal_matrix},
                                         {2, *icompq == of_reduced_matrix && *qsiz < std::max<index_t>(order, 0)},
                                         {3, order < 0},
                                         {7, *ldq < least},
                                         {9, *ldqs < least}}) ||
      order == 0) {
    return;
  }
  if (*icompq == values_alone) {
    core::sterf(n, d, e, info);  // without vectors there is nothing to share out
    if (*info > 0) *info = 2 * order + 1;
    return;
  }
  const int threads = threads_for(order);
  *info = *icompq == of_tridiagonal_matrix ? solve_scaled(threads, order, d, e, q, *ldq, work, iwork)
                                           : solve_reduced(threads, *qsiz, order, d, e, q, *ldq, qstore, *ldqs, work, iwork);
}

template <class T>
void complex_laed0(const index_t* qsiz, const index_t* n, real_of<T>* d, real_of<T>* e, T* q, const index_t* ldq, T* qstore,
                   const index_t* ldqs, real_of<T>* rwork, index_t* iwork, index_t* info) {
  const index_t order = *n, least = std::max<index_t>(order, 1);
  if (routine<T>("LAED0").refuses(
          info, {{1, *qsiz < std::max<index_t>(order, 0)}, {2, order < 0}, {6, *ldq < least}, {8, *ldqs < least}}) ||
      order == 0) {
    return;
  }
  *info = solve_reduced(threads_for(order), *qsiz, order, d, e, q, *ldq, qstore, *ldqs, rwork, iwork);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT_SD(laed0, laed0)
NUQ_LAPACK_EXPORT_CZ(laed0, complex_laed0)
