#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/tridiag/columns.hpp"
#include "threading/paying_threads.hpp"

// Reduction to tridiagonal form column by column. The matrix is read and written once for each: a column's update waits until
// the next one's product, which takes each block of columns right after its update.
namespace nuq {
namespace {

template <class T>
class reduction {
 public:
  reduction(const triangle<T>& t, real_of<T>* d, real_of<T>* e, T* tau, int threads)
      : matrix_(t), d_(d), e_(e), tau_(tau), w_(make_work<T>(t.n)), team_(t, threads, 0) {}
  explicit operator bool() const { return w_ && team_; }

  // Until a matrix of order `rest` is left, at least 1.
  void reduce(index_t rest, int rank, int size) {
    for (index_t order = matrix_.n - 1; order >= rest; --order) {
      const column_step<T> step(matrix_, order);
      if (rank == 0) {
        if (order + 1 < matrix_.n) update_next_column(order + 1);
        d_[step.column] = std::real(step.v[step.column]);
        step.v[step.column] = d_[step.column];
        step.make_reflector(matrix_, e_, tau_);
      }
      team_.meet(rank, size);
      const T tau = tau_[step.place];
      if (tau == T{}) {
        for (const int part : {rank, 2 * size - 1 - rank}) catch_up(order, split::balanced(order, 2 * size, part));
        team_.meet(rank, size);
        continue;
      }
      team_.multiply(step, rank, size, [&](range columns) { catch_up(order, columns); });
      team_.meet(rank, size);
      const range rows = shared_rows(step.rows, rank, size);
      team_.add_up(rows, size, w_.get());
      team_.finish(rows, rank, size, step, tau, w_.get());
      team_.meet(rank, size);
    }
    for (const int part : {rank, 2 * size - 1 - rank})
      update(split::balanced(rest, 2 * size, part), column_step<T>(matrix_, rest));
  }

  // The last column's v still has its 1 where e belongs.
  void restore_last(index_t rest) const { restore(column_step<T>(matrix_, rest)); }

 private:
  void restore(const column_step<T>& step) const { step.v[step.head] = e_[step.place]; }

  // The column next to the one before, whose reflector comes out of a matrix of that order.
  void update_next_column(index_t order) const {
    const column_step<T> before(matrix_, order);
    update({order - 1, 1}, before);
    restore(before);
  }

  // Columns of the matrix that this step leaves, by the reflector of the step before.
  void catch_up(index_t order, range columns) const {
    if (order + 1 < matrix_.n) update(columns, column_step<T>(matrix_, order + 1));
  }

  // Columns are counted from the short ones on.
  void update(range columns, const column_step<T>& before) const {
    if (columns.length == 0 || tau_[before.place] == T{}) return;
    const T minus_one = -1;
    const index_t one = 1, order = columns.end(), corner = matrix_.corner(order);
    her2_nb(matrix_.uplo(), &order, &columns.length, &minus_one, before.v + corner, &one, w_.get() + corner, &one,
            &matrix_.at(corner, corner), &matrix_.lda);
  }

  const triangle<T> matrix_;
  real_of<T>*const d_, *const e_;
  T* const tau_;
  const work_array<T> w_;
  column_team<T> team_;
};

template <class T>
void hetd3(const char* uplo, const index_t* n, T* a, const index_t* lda, real_of<T>* d, real_of<T>* e, T* tau, index_t* info) {
  *info = 0;
  if (*n < 1) return;
  constexpr routine<T> self("SYTD2", "HETD2");
  const triangle<T> matrix{same_letter(uplo, 'U'), *n, a, *lda};
  const index_t rest = std::max<index_t>(1, self.tuning(query::crossover, uplo, *n));
  const double elements = static_cast<double>(*n) * static_cast<double>(*n) * static_cast<double>(*n) / 6;
  int threads = nuq_serv_get_max_threads();
  if (nuq_serv_get_dynamic()) {
    threads = static_cast<int>(std::min<index_t>(threads, self.tuning(query::thread_cap, uplo, *n, *n - 1, threads)));
  }
  threads = paying_threads_that_meet(threads, 4 * elements, 2 * elements * sizeof(T));
  const auto on_one_thread = [&](index_t order) {
    const index_t first = matrix.corner(order);
    core::hetd2(matrix.uplo(), &order, &matrix.at(first, first), lda, d + first, e + first, tau + first, info);
  };
  if (threads <= 1 || *n <= rest) return on_one_thread(*n);
  reduction<T> columns(matrix, d, e, tau, threads);
  if (!columns) return on_one_thread(*n);
  run_region(threads, [&](int rank, int size) { columns.reduce(rest, rank, size); });
  columns.restore_last(rest);
  on_one_thread(rest);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(sytd3, hetd3)
