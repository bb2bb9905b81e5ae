#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/kernels.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// Rows and columns of B on the way to upper bidiagonal form. Column i becomes a reflector with the vector v, row i then one
// with the vector u, and the rest of the matrix is B - V Y^H - X U^H, which is never formed here: later rows, columns and
// products are corrected instead. V and U^H stay in B's place. A matrix with more columns than rows is the adjoint of such a B,
// whose X is Y and whose Y is X.
namespace nuq {
namespace {

template <class T>
struct matrix_view {
  T* a;
  index_t lda;
  bool is_adjoint;  // of what is stored

  T get(index_t i, index_t j) const { return is_adjoint ? conjugate(a[j + i * lda]) : a[i + j * lda]; }
  void set(index_t i, index_t j, T value) const {
    (is_adjoint ? a[j + i * lda] : a[i + j * lda]) = is_adjoint ? conjugate(value) : value;
  }
  matrix_view adjoint() const { return {a, lda, !is_adjoint}; }

  // y := beta * y + alpha * (these rows and columns) * x
  void multiply(range rows, range columns, T alpha, const T* x, T beta, T* y) const {
    const index_t one = 1;
    if (rows.length == 0) return;
    if (beta == T{}) std::fill_n(y, rows.length, T{});
    if (columns.length == 0) return;
    if (is_adjoint) {
      xgemv("C", &columns.length, &rows.length, &alpha, a + columns.start + rows.start * lda, &lda, x, &one, &beta, y, &one);
    } else {
      xgemv("N", &rows.length, &columns.length, &alpha, a + rows.start + columns.start * lda, &lda, x, &one, &beta, y, &one);
    }
  }
};

template <class T>
struct bidiagonal {
  real_of<T>*d, *e;
  T *column_tau, *row_tau;
};

template <class T>
class panel {
 public:
  panel(index_t m, index_t n, index_t nb, matrix_view<T> b, matrix_view<T> x, matrix_view<T> y, bidiagonal<T> out, int threads)
      : m_(m), n_(n), nb_(nb), b_(b), x_(x), y_(y), out_(out), work_(make_work<T>(m + n + 4 * nb * threads)) {}
  explicit operator bool() const { return work_ != nullptr; }

  void reduce(int rank, int size) {
    const auto meet = [&] { nuq_barrier_wait(&meeting_, rank, size); };
    for (index_t i = 0; i < nb_; ++i) {
      const range rows = share({i, m_ - i}, rank, size), columns = share({i + 1, n_ - i - 1}, rank, size);
      // The column, and its reflector.
      T* const column = v() + rows.start;
      for (index_t r = 0; r < rows.length; ++r) column[r] = b_.get(rows.start + r, i);
      correct(b_, y_, rows, i, i, rank, column);
      correct(x_, b_.adjoint(), rows, i, i, rank, column);
      meet();
      if (rank == 0) reflect(v(), {i, m_ - i}, out_.d + i, out_.column_tau + i);
      meet();
      for (index_t r = 0; r < rows.length; ++r) b_.set(rows.start + r, i, column[r]);
      if (i + 1 == n_) {
        if (rank == 0) b_.set(i, i, out_.d[i]);
        return;
      }
      // y, and what it does to the row.
      T* const y = &y_.a[columns.start + i * y_.lda];
      b_.adjoint().multiply(columns, {i, m_ - i}, T{1}, v() + i, T{}, y);
      b_.adjoint().multiply({0, i}, rows, T{1}, column, T{}, own(rank));
      x_.adjoint().multiply({0, i}, rows, T{1}, column, T{}, own(rank) + nb_);
      meet();
      finish(y_, b_.adjoint(), columns, i, i, out_.column_tau[i], rank, size, y);
      T* const row = u() + columns.start;
      for (index_t c = 0; c < columns.length; ++c) row[c] = conjugate(b_.get(i, columns.start + c));
      correct(y_, b_, columns, i, i + 1, rank, row);
      correct(b_.adjoint(), x_, columns, i, i, rank, row);
      meet();
      if (rank == 0) reflect(u(), {i + 1, n_ - i - 1}, out_.e + i, out_.row_tau + i);
      meet();
      // x, without the row that is done.
      const range rest = share({i + 1, m_ - i - 1}, rank, size);
      T* const x = &x_.a[rest.start + i * x_.lda];
      for (index_t c = 0; c < columns.length; ++c) b_.set(i, columns.start + c, conjugate(row[c]));
      b_.multiply(rest, {i + 1, n_ - i - 1}, T{1}, u() + i + 1, T{}, x);
      y_.adjoint().multiply({0, i + 1}, columns, T{1}, row, T{}, own(rank));
      b_.multiply({0, i}, columns, T{1}, row, T{}, own(rank) + nb_);
      meet();
      finish(b_, x_, rest, i + 1, i, out_.row_tau[i], rank, size, x);
    }
  }

 private:
  static range share(range whole, int rank, int size) {
    const range part = split::balanced(whole.length, size, rank);
    return {whole.start + part.start, part.length};
  }
  T* v() const { return work_.get(); }
  T* u() const { return work_.get() + m_; }
  T* own(int rank) const { return work_.get() + m_ + n_ + rank * 4 * nb_; }

  // target := target - (these rows of `left`) * (row i of `right`)^H, over the columns that are done.
  void correct(matrix_view<T> left, matrix_view<T> right, range rows, index_t i, index_t done, int rank, T* target) const {
    T* const factors = own(rank) + 2 * nb_;
    for (index_t k = 0; k < done; ++k) factors[k] = conjugate(right.get(i, k));
    left.multiply(rows, {0, done}, T{-1}, factors, T{1}, target);
  }

  // The vector of x or y from a product with the matrix as it was: minus two others, whose factors all members have parts of.
  void finish(matrix_view<T> first, matrix_view<T> second, range rows, index_t first_count, index_t second_count, T tau,
              int rank, int size, T* target) const {
    T* const sums = own(rank) + 2 * nb_;
    std::fill_n(sums, 2 * nb_, T{});
    for (int member = 0; member < size; ++member) {
      for (index_t k = 0; k < first_count; ++k) sums[k] += own(member)[k];
      for (index_t k = 0; k < second_count; ++k) sums[nb_ + k] += own(member)[nb_ + k];
    }
    first.multiply(rows, {0, first_count}, T{-1}, sums, T{1}, target);
    second.multiply(rows, {0, second_count}, T{-1}, sums + nb_, T{1}, target);
    std::transform(target, target + rows.length, target, [&](T value) { return tau * value; });
  }

  static void reflect(T* vector, range part, real_of<T>* length, T* tau) {
    const index_t one = 1;
    T* const head = vector + part.start;
    core::larfg(&part.length, head, head + (part.length > 1 ? 1 : 0), &one, tau);
    *length = std::real(*head);
    *head = T{1};
  }

  const index_t m_, n_, nb_;
  const matrix_view<T> b_, x_, y_;
  const bidiagonal<T> out_;
  const work_array<T> work_;
  nuq_barrier meeting_;
};

template <class T>
void labrd(const index_t* m, const index_t* n, const index_t* nb, T* a, const index_t* lda, real_of<T>* d, real_of<T>* e,
           T* tauq, T* taup, T* x, const index_t* ldx, T* y, const index_t* ldy) {
  if (*m <= 0 || *n <= 0) return;
  const auto on_one_thread = [&] { core::xlabrd(m, n, nb, a, lda, d, e, tauq, taup, x, ldx, y, ldy); };
  const double elements = 2 * static_cast<double>(*m) * static_cast<double>(*n) * static_cast<double>(*nb);
  const int threads = paying_threads(nuq_serv_get_max_threads(), elements, elements * sizeof(T));
  // For each column the threads read the matrix twice and meet six times.
  constexpr double least_matrix = 2.4e6;  // bytes
  if (nuq_core_least_share > 0 && elements * sizeof(T) < 2 * least_matrix * static_cast<double>(*nb)) return on_one_thread();
  if (threads <= 1 || *n < routine<T>("LABRD").tuning(query::crossover, " ", *m, *n, threads)) return on_one_thread();
  const matrix_view<T> matrix{a, *lda, false}, x_view{x, *ldx, false}, y_view{y, *ldy, false};
  const bool is_tall = *m >= *n;
  panel<T> whole(std::max(*m, *n), std::min(*m, *n), *nb, is_tall ? matrix : matrix.adjoint(), is_tall ? x_view : y_view,
                 is_tall ? y_view : x_view, {d, e, is_tall ? tauq : taup, is_tall ? taup : tauq}, threads);
  if (!whole) return on_one_thread();
  run_region(threads, [&](int rank, int size) { whole.reduce(rank, size); });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(labrd, labrd)
