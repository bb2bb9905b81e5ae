#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/tridiag/columns.hpp"
#include "threading/paying_threads.hpp"

// A panel of columns on the way to tridiagonal form. The rest of the matrix isn't touched: what the panel's earlier columns do
// to it is made good in each later column and in each product, so that one update by the whole panel can follow.
namespace nuq {
namespace {

template <class T>
class panel {
 public:
  panel(const triangle<T>& t, index_t nb, real_of<T>* e, T* tau, T* w, index_t ldw, int threads)
      : matrix_(t), nb_(nb), e_(e), tau_(tau), w_(w), ldw_(ldw), team_(t, threads, 4 * nb) {}
  explicit operator bool() const { return static_cast<bool>(team_); }

  void reduce(int rank, int size) {
    for (index_t done = 0; done < nb_; ++done) {
      const column_step<T> step(matrix_, matrix_.n - 1 - done);
      bring_up_to_date(step, done, rank, size);
      if (step.order == 0) return;
      team_.meet(rank, size);
      if (rank == 0) {
        step.make_reflector(matrix_, e_, tau_);
        step.v[step.head] = T{1};  // without a reflection too
      }
      team_.meet(rank, size);
      multiply(step, done, rank, size);
      team_.meet(rank, size);
      make_w(step, done, rank, size);
      team_.meet(rank, size);
    }
  }

 private:
  // The columns that are done, of the matrix and of W.
  const T* vectors(const column_step<T>& step) const { return &matrix_.at(0, matrix_.is_upper ? step.column + 1 : 0); }
  T* column_of_w(const column_step<T>& step) const {
    return w_ + (matrix_.is_upper ? step.column - (matrix_.n - nb_) : step.column) * ldw_;
  }
  const T* done_w(const column_step<T>& step) const { return matrix_.is_upper ? column_of_w(step) + ldw_ : w_; }

  // target := target - V * x - W * y in some rows.
  void subtract(const column_step<T>& step, index_t done, range rows, const T* x, const T* y, T* target) const {
    const T one = 1, minus_one = -1;
    const index_t unit = 1;
    if (done == 0 || rows.length == 0) return;
    xgemv("N", &rows.length, &done, &minus_one, vectors(step) + rows.start, &matrix_.lda, x, &unit, &one, target + rows.start,
          &unit);
    xgemv("N", &rows.length, &done, &minus_one, done_w(step) + rows.start, &ldw_, y, &unit, &one, target + rows.start, &unit);
  }

  void bring_up_to_date(const column_step<T>& step, index_t done, int rank, int size) const {
    T *const x = team_.extra(rank), *const y = x + nb_;
    for (index_t k = 0; k < done; ++k) {
      x[k] = conjugate(done_w(step)[step.column + k * ldw_]);
      y[k] = conjugate(vectors(step)[step.column + k * matrix_.lda]);
    }
    const range rows = shared_rows({matrix_.corner(step.order + 1), step.order + 1}, rank, size);
    subtract(step, done, rows, x, y, step.v);
    if (rows.start <= step.column && step.column < rows.end()) step.v[step.column] = std::real(step.v[step.column]);
  }

  // Besides A * v the member's part of W^H * v and V^H * v.
  void multiply(const column_step<T>& step, index_t done, int rank, int size) const {
    const T one = 1, zero = 0;
    const index_t unit = 1;
    team_.multiply(step, rank, size, [](range) {});
    const range rows = shared_rows(step.rows, rank, size);
    T *const x = team_.extra(rank), *const y = x + nb_;
    std::fill_n(x, 2 * nb_, zero);
    if (done == 0 || rows.length == 0) return;
    xgemv("C", &rows.length, &done, &one, done_w(step) + rows.start, &ldw_, step.v + rows.start, &unit, &zero, x, &unit);
    xgemv("C", &rows.length, &done, &one, vectors(step) + rows.start, &matrix_.lda, step.v + rows.start, &unit, &zero, y,
          &unit);
  }

  void make_w(const column_step<T>& step, index_t done, int rank, int size) {
    T *const sums = team_.extra(rank) + 2 * nb_, *const w = column_of_w(step);
    std::fill_n(sums, 2 * nb_, T{});
    for (int member = 0; member < size; ++member) {
      for (index_t k = 0; k < 2 * nb_; ++k) sums[k] += team_.extra(member)[k];
    }
    const range rows = shared_rows(step.rows, rank, size);
    team_.add_up(rows, size, w);
    subtract(step, done, rows, sums, sums + nb_, w);
    team_.finish(rows, rank, size, step, tau_[step.place], w);
  }

  const triangle<T> matrix_;
  const index_t nb_;
  real_of<T>* const e_;
  T* const tau_;
  T* const w_;
  const index_t ldw_;
  column_team<T> team_;
};

template <class T>
void latrd(const char* uplo, const index_t* n, const index_t* nb, T* a, const index_t* lda, real_of<T>* e, T* tau, T* w,
           const index_t* ldw) {
  if (*n < 1) return;
  const auto on_one_thread = [&] { core::xlatrd(uplo, n, nb, a, lda, e, tau, w, ldw); };
  const double elements = static_cast<double>(*nb) * static_cast<double>(*n) * static_cast<double>(*n) / 2;
  const int threads = paying_threads(nuq_serv_get_max_threads(), 2 * elements, elements * sizeof(T));
  // For each column the threads read the triangle once and meet five times. It pays earlier within a reduction, where each
  // thread has a part of the matrix in its caches.
  constexpr double least_triangle = 1e6;  // bytes
  if (nuq_core_least_share > 0 && elements * sizeof(T) < least_triangle * static_cast<double>(*nb)) return on_one_thread();
  if (threads <= 1 || *n > routine<T>("LATRD").tuning(query::crossover, uplo, *n)) return on_one_thread();
  panel<T> whole({same_letter(uplo, 'U'), *n, a, *lda}, *nb, e, tau, w, *ldw, threads);
  if (!whole) return on_one_thread();
  run_region(threads, [&](int rank, int size) { whole.reduce(rank, size); });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(latrd, latrd)
