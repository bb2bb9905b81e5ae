#include <nuq/service.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// How two solved halves of a tridiagonal eigenproblem become one. They are joined by a term rho z z^T: laed2 sets aside the
// eigenvalues that it leaves alone, laed3 solves for the others and multiplies their vectors into those of the halves.
namespace nuq {
namespace {

// Smaller merges are left to one thread.
template <class T>
constexpr index_t largest_deflation_for_one_thread = sizeof(T) == 8 ? 100 : 200;
template <class T>
constexpr index_t largest_solution_for_one_thread = sizeof(T) == 8 ? 400 : 1000;

// Which rows of a column of Q hold anything, or that its eigenvalue is settled.
enum column_type : index_t { first_half = 1, both_halves = 2, second_half = 3, settled = 4 };

// Goes through the eigenvalues in ascending order and divides them: those to be solved for come first in `order`, the settled
// ones last, in descending order. Rows and columns count from 1 in the arrays that callers see.
template <class T>
class deflation {
 public:
  deflation(index_t n, T* d, T* q, index_t ldq, T* z, T* poles, T* weights, index_t* order, index_t* types, T rho, T tolerance)
      : n_(n),
        d_(d),
        q_(q),
        ldq_(ldq),
        z_(z),
        poles_(poles),
        weights_(weights),
        order_(order),
        types_(types),
        rho_(rho),
        tolerance_(tolerance),
        first_settled_(n) {}

  void run(const index_t* ascending) {
    constexpr index_t none = -1;
    index_t previous = none;  // not yet known whether it stays
    for (index_t i = 0; i < n_; ++i) {
      const index_t column = ascending[i] - 1;
      if (rho_ * std::abs(z_[column]) <= tolerance_) {
        settle(column);
        continue;
      }
      if (previous != none && !is_joined(previous, column)) keep(previous);
      previous = column;
    }
    if (previous != none) keep(previous);
  }

 private:
  void keep(index_t column) {
    poles_[kept_] = d_[column];
    weights_[kept_] = z_[column];
    order_[kept_++] = column + 1;
  }

  void settle(index_t column) {
    types_[column] = settled;
    index_t place = --first_settled_;
    for (; place + 1 < n_ && d_[column] < d_[order_[place + 1] - 1]; ++place) order_[place] = order_[place + 1];
    order_[place] = column + 1;
  }

  // Two eigenvalues so close that a rotation may move the whole of z onto the second. The first is settled then.
  bool is_joined(index_t previous, index_t next) {
    const T length = std::hypot(z_[next], z_[previous]), c = z_[next] / length, s = -z_[previous] / length;
    if (!(std::abs((d_[next] - d_[previous]) * c * s) <= tolerance_)) return false;
    z_[next] = length;
    z_[previous] = 0;
    if (types_[next] != types_[previous]) types_[next] = both_halves;
    const index_t step = 1;
    xrot(&n_, q_ + previous * ldq_, &step, q_ + next * ldq_, &step, &c, &s);
    const T rotated = d_[previous] * c * c + d_[next] * s * s;
    d_[next] = d_[previous] * s * s + d_[next] * c * c;
    d_[previous] = rotated;
    settle(previous);
    return true;
  }

  const index_t n_;
  T *const d_, *const q_;
  const index_t ldq_;
  T *const z_, *const poles_, *const weights_;
  index_t *const order_, *const types_;
  const T rho_, tolerance_;
  index_t kept_ = 0, first_settled_;
};

template <class T>
void laed2(index_t* k, const index_t* n, const index_t* n1, T* d, T* q, const index_t* ldq, index_t* indxq, T* rho, T* z,
           T* dlamda, T* w, T* q2, index_t* indx, index_t* indxc, index_t* indxp, index_t* coltyp, index_t* info) {
  const index_t order = *n, first = *n1, second = order - first, ld = *ldq, step = 1;
  const double bytes = 2.0 * static_cast<double>(order * order) * sizeof(T);
  const int threads = order <= largest_deflation_for_one_thread<T> ? 1 : paying_threads(nuq_serv_get_max_threads(), 0, bytes);
  if (threads <= 1) return core::xlaed2(k, n, n1, d, q, ldq, indxq, rho, z, dlamda, w, q2, indx, indxc, indxp, coltyp, info);
  constexpr routine<T> self("LAED2");
  if (self.refuses(info, {{6, ld < order}, {3, first < 1 || first > order / 2}})) return;

  // The second half's part of z takes the sign of rho; then z gets length 1.
  const T scale = 1 / std::sqrt(T(2)), second_scale = *rho < 0 ? -scale : scale;
  for (index_t i = 0; i < order; ++i) z[i] *= i < first ? scale : second_scale;
  *rho = std::abs(2 * *rho);

  for (index_t i = first; i < order; ++i) indxq[i] += first;
  for (index_t i = 0; i < order; ++i) dlamda[i] = d[indxq[i] - 1];
  core::lamrg(&first, &second, dlamda, &step, &step, indxc);
  for (index_t i = 0; i < order; ++i) indx[i] = indxq[indxc[i] - 1];

  const T largest_weight = std::abs(z[xiamax(n, z, &step) - 1]), largest_value = std::abs(d[xiamax(n, d, &step) - 1]);
  const T tolerance = 4 * std::numeric_limits<T>::epsilon() * std::max(largest_value, largest_weight);
  const auto with_columns = [&](const auto& visit) {
    run_team(threads, [&](int rank, int size) {
      const range columns = split::balanced(order, size, rank);
      for (index_t i = columns.start; i < columns.end(); ++i) visit(i, q + (indx[i] - 1) * ld, d[indx[i] - 1]);
    });
  };
  if (*rho * largest_weight <= tolerance) {
    *k = 0;
    with_columns([&](index_t i, const T* column, T value) {
      std::copy_n(column, order, q2 + i * order);
      dlamda[i] = value;
    });
    driver::lacpy("A", n, n, q2, n, q, ldq);
    std::copy_n(dlamda, order, d);
    return;
  }

  std::fill_n(coltyp, first, first_half);
  std::fill_n(coltyp + first, second, second_half);
  deflation<T>(order, d, q, ld, z, dlamda, w, indxp, coltyp, *rho, tolerance).run(indx);

  std::array<index_t, 4> counts{};
  for (index_t i = 0; i < order; ++i) ++counts[coltyp[i] - 1];
  std::array<index_t, 4> next = {0, counts[0], counts[0] + counts[1], order - counts[3]};
  for (index_t i = 0; i < order; ++i) {
    const index_t place = next[coltyp[indxp[i] - 1] - 1]++;
    indx[place] = indxp[i];
    indxc[place] = i + 1;
  }
  *k = order - counts[3];

  // Q2 has the upper rows of the columns that have any, then the lower rows, then whole columns of settled eigenvalues.
  const index_t with_upper = counts[0] + counts[1], with_lower = counts[1] + counts[2];
  T* const lower_rows = q2 + with_upper * first;
  T* const settled_columns = lower_rows + with_lower * second;
  with_columns([&](index_t i, const T* column, T value) {
    z[i] = value;
    if (i >= *k) {
      std::copy_n(column, order, settled_columns + (i - *k) * order);
      return;
    }
    if (i < with_upper) std::copy_n(column, first, q2 + i * first);
    if (i >= counts[0]) std::copy_n(column + first, second, lower_rows + (i - counts[0]) * second);
  });
  if (*k < order) {
    driver::lacpy("A", n, &counts[3], settled_columns, n, q + *k * ld, ldq);
    std::copy(z + *k, z + order, d + *k);
  }
  std::copy(counts.begin(), counts.end(), coltyp);
}

// The roots of the secular equation and the vectors that belong to them, in the order of the packed columns. Nonzero when a
// root wasn't found.
template <class T>
index_t solve(int threads, index_t k, T* d, T* q, index_t ldq, const T* rho, const T* poles, const index_t* indx, T* w,
              index_t* status, T* vectors) {
  run_region(threads, [&](int rank, int size) {
    const range roots = split::balanced(k, size, rank);
    for (index_t j = roots.start; j < roots.end(); ++j) {
      const index_t number = j + 1;
      core::laed4(&k, &number, poles, w, q + j * ldq, rho, d + j, status + j);
    }
  });
  const index_t* const failed = std::find_if(status, status + k, [](index_t code) { return code != 0; });
  if (failed != status + k) return *failed;
  if (k == 1) return 0;
  if (k == 2) {
    for (index_t j = 0; j < k; ++j) {
      T* const column = q + j * ldq;
      const std::array<T, 2> found = {column[0], column[1]};
      for (index_t i = 0; i < k; ++i) column[i] = found[indx[i] - 1];
    }
    return 0;
  }

  // The roots are exact for slightly different weights. With these, the vectors are orthogonal however close the roots are.
  run_team(threads, [&](int rank, int size) {
    const range rows = split::balanced(k, size, rank);
    T* const products = vectors;  // one element for each row
    for (index_t i = rows.start; i < rows.end(); ++i) products[i] = q[i + i * ldq];
    for (index_t j = 0; j < k; ++j) {
      const T* const column = q + j * ldq;
      for (index_t i = rows.start; i < std::min(j, rows.end()); ++i) products[i] *= column[i] / (poles[i] - poles[j]);
      for (index_t i = std::max(j + 1, rows.start); i < rows.end(); ++i) products[i] *= column[i] / (poles[i] - poles[j]);
    }
    for (index_t i = rows.start; i < rows.end(); ++i) w[i] = std::copysign(std::sqrt(-products[i]), w[i]);
  });
  run_region(threads, [&](int rank, int size) {
    const range columns = split::balanced(k, size, rank);
    T* const vector = vectors + rank * k;
    const index_t step = 1;
    for (index_t j = columns.start; j < columns.end(); ++j) {
      T* const column = q + j * ldq;
      for (index_t i = 0; i < k; ++i) vector[i] = w[i] / column[i];
      const T length = xnrm2(&k, vector, &step);
      for (index_t i = 0; i < k; ++i) column[i] = vector[indx[i] - 1] / length;
    }
  });
  return 0;
}

// Rows of Q := packed columns times those rows of the solution that belong to them.
template <class T>
void multiply(index_t rows, index_t k, index_t depth, const T* packed, const T* solution, index_t ldq, T* s, T* q) {
  const T one = 1, zero = 0;
  if (depth == 0) return driver::laset("A", &rows, &k, &zero, &zero, q, &ldq);
  driver::lacpy("A", &depth, &k, solution, &ldq, s, &depth);
  driver::gemm("N", "N", &rows, &k, &depth, &one, packed, &rows, s, &depth, &zero, q, &ldq);
}

template <class T>
void laed3(const index_t* k, const index_t* n, const index_t* n1, T* d, T* q, const index_t* ldq, const T* rho, T* dlamda,
           const T* q2, const index_t* indx, const index_t* ctot, T* w, T* s, index_t* info) {
  const auto on_one_thread = [=] { core::xlaed3(k, n, n1, d, q, ldq, rho, dlamda, q2, indx, ctot, w, s, info); };
  constexpr double operations_for_each_element = 50;  // of the solution, divisions counted as several
  const double operations = operations_for_each_element * static_cast<double>(*k) * static_cast<double>(*k);
  const int threads = *n <= largest_solution_for_one_thread<T> ? 1 : paying_threads(nuq_serv_get_max_threads(), operations, 0);
  if (threads <= 1) return on_one_thread();
  constexpr routine<T> self("LAED3");
  if (self.refuses(info, {{1, *k < 0}, {2, *n < *k}, {6, *ldq < std::max<index_t>(*n, 1)}}) || *k == 0) return;

  const work_array<T> vectors = make_work<T>(*k * threads);
  const work_array<index_t> status = make_work<index_t>(*k);
  if (!vectors || !status) return on_one_thread();
  *info = solve(threads, *k, d, q, *ldq, rho, dlamda, indx, w, status.get(), vectors.get());
  if (*info != 0) return;
  // The lower rows first: they overwrite rows of the solution that the upper ones don't need.
  const index_t with_upper = ctot[0] + ctot[1], with_lower = ctot[1] + ctot[2], second = *n - *n1;
  multiply(second, *k, with_lower, q2 + *n1 * with_upper, q + ctot[0], *ldq, s, q + *n1);
  multiply(*n1, *k, with_upper, q2, q, *ldq, s, q);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT_REAL(laed2)
NUQ_LAPACK_EXPORT_REAL(laed3)
