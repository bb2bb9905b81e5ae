#pragma once

#include "direct_solver/solve/by_rows.hpp"
#include "direct_solver/solve/column_blocks.hpp"
#include "direct_solver/solve/solve_part.hpp"
#include "direct_solver/solve/team.hpp"

namespace nuq::solver {

// Solves op(A) x = b for vectors in the matrix's order, one column behind the other. The record and the factor are only read,
// so any number of these can run at the same time. Where the forward sweep doesn't run, b is the result of the steps before;
// where the backward sweep doesn't, x is for those to come: both have the factor's rows in the places of the matrix's.
template <class T, class I>
class permuted_solve {
 public:
  permuted_solve(const solver_record<I>& record, const factor_set<I>& set, const solve_rules& rules, int threads)
      : record_(record), set_(set), rules_(rules), threads_(threads), n_(record.scalar_order) {
    rules_.pivoting = set.pivoting;
  }

  // A status. b and x may be the same; after a failure x is as before, but for whole blocks of columns.
  int run(std::int64_t step, std::int64_t columns, const T* b, T* x) const {
    if (step == step::all && goes_by_rows(columns)) {
      const work_array<T> inverse = inverse_pivots();
      if (inverse) return run_by_rows(inverse.get(), columns, b, x);
    }
    return run(solve_part<I>(step, record_.supernode_count), columns, b, x);
  }
  int run(const solve_part<I>& part, std::int64_t columns, const T* b, T* x) const {
    return run(part, columns, b, x, [&](const columns_view<T>& inner) { return solve_on_team(sweeps(part, inner), threads_); });
  }
  // With a factor that isn't in memory: solve(vectors in the factor's order) answers with a status.
  template <class Solve>
  int run(const solve_part<I>& part, std::int64_t columns, const T* b, T* x, Solve&& solve,
          factor_reads from = factor_reads::memory) const {
    const std::int64_t at_once = std::min(columns, columns_at_once<T>(n_, from));
    const work_array<T> inner = make_work<T>(n_ * at_once);
    if (!inner) return status::out_of_memory;
    return each_column_block(columns, at_once, [&](std::int64_t first, std::int64_t count) -> int {
      gather(part, count, b + first * n_, inner.get());
      if (const int error = solve(columns_view<T>{inner.get(), n_, count}); error != status::done) return error;
      scatter(part, count, inner.get(), x + first * n_);
      return status::done;
    });
  }

  // One by one: into the factor's order, the solve there, and back.
  void gather(const solve_part<I>& part, std::int64_t columns, const T* b, T* inner) const {
    const side rows = part.forward.empty() ? side{} : side_of(!rules_.transposed);
    each_place(columns, rows, [&](std::int64_t j, std::int64_t place, std::int64_t row, real_of<T> scale) {
      inner[j * n_ + place] = place < part.first_read ? T(0) : b[j * n_ + row] * scale;
    });
  }
  solve_call<T, I> sweeps(const solve_part<I>& part, const columns_view<T>& inner) const {
    solve_call<T, I> call{record_.template factor<T>(set_), rules_, inner, record_.dissection()};
    call.forward = part.forward;
    call.diagonal = part.diagonal;
    call.backward = part.backward;
    return call;
  }
  void scatter(const solve_part<I>& part, std::int64_t columns, const T* inner, T* x) const {
    const side rows = part.backward.empty() ? side{} : side_of(rules_.transposed);
    each_place(columns, rows, [&](std::int64_t j, std::int64_t place, std::int64_t row, real_of<T> scale) {
      if (place >= part.first_written) x[j * n_ + row] = inner[j * n_ + place] * scale;
    });
  }

 private:
  // Where a column of the factor has few numbers, its panels are narrow, and most time goes to the ways between them. But many
  // threads that share one strip's panels are ahead of one that has them all.
  bool goes_by_rows(std::int64_t columns) const {
    constexpr std::int64_t least_columns = 4, most_numbers = 64, most_threads = 4;
    return columns >= least_columns && record_.value_count <= most_numbers * n_ &&
           solve_by_rows<T, I>::suits(rules_, record_.shape()) &&
           threads_by_size(threads_, time_for(bytes_by_rows(columns)), nuq_core_least_share) <= most_threads * strips(columns);
  }
  double bytes_by_rows(std::int64_t columns) const {
    return 2.0 * static_cast<double>((record_.value_count + record_.u_value_count) * columns) * sizeof(T);
  }
  static std::int64_t strips(std::int64_t columns) { return (columns + strip<T>::width - 1) / strip<T>::width; }

  // Each thread takes a strip at a time.
  int run_by_rows(const T* inverse, std::int64_t columns, const T* b, T* x) const {
    const factor<T, I> all = record_.template factor<T>(set_);
    const int threads =
        static_cast<int>(std::min<std::int64_t>(strips(columns), paying_threads(threads_, 0, bytes_by_rows(columns))));
    const work_array<strip<T>> rooms = make_work<strip<T>>(threads * n_);
    if (!rooms) return status::out_of_memory;
    const side of_b = side_of(!rules_.transposed), of_x = side_of(rules_.transposed);
    run_team(threads, [&](int rank, int size) {
      strip<T>* const inner = rooms.get() + rank * n_;
      for (std::int64_t first = rank * strip<T>::width; first < columns; first += size * strip<T>::width) {
        const auto from = strip_columns(b + first * n_, columns - first, n_);
        const auto to = strip_columns(x + first * n_, columns - first, n_);
        each_row(of_b, [&](std::int64_t place, std::int64_t row, real_of<T> scale) {
          for (int j = 0; j < strip<T>::width; ++j) inner[place].set(j, from[j][row] * scale);
        });
        solve_by_rows<T, I>{all, rules_, inverse}.run(inner);
        each_row(of_x, [&](std::int64_t place, std::int64_t row, real_of<T> scale) {
          for (int j = 0; j < strip<T>::width; ++j) to[j][row] = inner[place].at(j) * scale;
        });
      }
    });
    return status::done;
  }

  // Null: no memory, or some pivot has no inverse.
  work_array<T> inverse_pivots() const {
    work_array<T> inverse = make_work<T>(n_);
    if (!inverse) return nullptr;
    const factor<T, I> all = record_.template factor<T>(set_);
    for (I s = 1; s <= all.count; ++s) {
      const panel<T, I> p = panel_of(all, s);
      for (position k = 0; k < p.width; ++k) {
        const divisor<T> pivot(p.values[k * (p.height + 1)]);
        if (pivot.inverse() == nullptr) return nullptr;
        inverse[p.first_column - 1 + k] = *pivot.inverse();
      }
    }
    return inverse;
  }

  // What the matrix's rows and columns went through on their way to the factor. A right-hand side belongs to the rows of op(A)
  // and a solution to its columns; only an unsymmetric matrix tells them apart.
  struct side {
    const I* exchanged;         // null: stayed in their places
    const real_of<T>* scaling;  // null: as they were
  };
  side side_of(bool rows) const {
    const real_of<T>* const scaling = record_.template scaling_of<real_of<T>>(set_);
    if (!rules_.unsymmetric) return {nullptr, scaling};
    return {rows ? record_.second_permutation.data() : nullptr, rows && scaling != nullptr ? scaling + n_ : scaling};
  }

  // visit(place in the factor's order, row of the matrix, its scale factor)
  template <class Visit>
  void each_row(const side& rows, const Visit& visit) const {
    for (std::int64_t place = 0; place < n_; ++place) {
      const std::int64_t row = row_at(place, rows);
      visit(place, row, rows.scaling != nullptr ? rows.scaling[row] : real_of<T>(1));
    }
  }

  // visit(column of the vectors, place in the factor's order, row of the matrix, its scale factor), on threads where that pays.
  // A few places for one column after the other: the same row of several may share its place in caches.
  template <class Visit>
  void each_place(std::int64_t columns, const side& rows, Visit&& visit) const {
    constexpr std::int64_t together = 256;
    const double bytes = static_cast<double>(n_) * static_cast<double>(2 * columns * sizeof(T) + sizeof(I));
    run_team(paying_threads(threads_, 0, bytes), [&](int rank, int size) {
      const std::int64_t last = n_ * (rank + 1) / size;
      for (std::int64_t first = n_ * rank / size; first < last; first += together) {
        const std::int64_t end = std::min(first + together, last);
        for (std::int64_t j = 0; j < columns; ++j) {
          for (std::int64_t place = first; place < end; ++place) {
            const std::int64_t row = row_at(place, rows);
            visit(j, place, row, rows.scaling != nullptr ? rows.scaling[row] : real_of<T>(1));
          }
        }
      }
    });
  }
  std::int64_t row_at(std::int64_t place, const side& rows) const {
    const std::int64_t block = record_.block_size;
    const std::int64_t column =
        block == 1 ? record_.permutation[place] - 1 : (record_.permutation[place / block] - 1) * block + place % block;
    return rows.exchanged != nullptr ? rows.exchanged[column] - 1 : column;
  }

  const solver_record<I>& record_;
  const factor_set<I>& set_;
  solve_rules rules_;
  int threads_;
  std::int64_t n_;
};

}  // namespace nuq::solver
