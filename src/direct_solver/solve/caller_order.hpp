#pragma once

#include "blas/scalar.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"

// The ways of vectors from the caller's order into the factor's and back, column behind column. Places and rows count from 0.
namespace nuq::solver {

template <class T, class I>
struct caller_rows {
  const I* permutation;
  const I* exchanged;         // null: the permutation alone
  const real_of<T>* scaling;  // null: values stay as they are
  bool divides;

  std::int64_t at(std::int64_t place) const {
    const std::int64_t row = permutation[place] - 1;
    return exchanged != nullptr ? exchanged[row] - 1 : row;
  }
  T scaled(T value, std::int64_t row) const {
    if (scaling == nullptr) return value;
    return divides ? value / scaling[row] : value * scaling[row];
  }
};

// Threads share the rows of every column, or whole columns.
template <bool by_rows>
struct vector_shares {
  std::int64_t first, n, columns;  // the rows from `first` on

  template <class Visit>  // visit(start of the column, its first row, one past its last)
  void each(int rank, int size, Visit&& visit) const {
    const auto cut = [&](std::int64_t count, int part) { return count * part / size; };
    const std::int64_t rows = std::max<std::int64_t>(n - first, 0);
    const std::int64_t begin = by_rows ? 0 : cut(columns, rank), end = by_rows ? columns : cut(columns, rank + 1);
    for (std::int64_t j = begin; j < end; ++j) {
      by_rows ? visit(j * n, first + cut(rows, rank), first + cut(rows, rank + 1)) : visit(j * n, first, first + rows);
    }
  }
};

template <bool by_rows, class T, class I>
void gather(int threads, const vector_shares<by_rows>& shares, const caller_rows<T, I>& rows, const T* b, T* inner) {
  run_team(threads, [&](int rank, int size) {
    shares.each(rank, size, [&](std::int64_t column, std::int64_t begin, std::int64_t end) {
      for (std::int64_t i = begin; i < end; ++i) inner[column + i] = rows.scaled(b[column + rows.at(i)], rows.at(i));
    });
  });
}

template <bool by_rows, class T, class I>
void scatter(int threads, const vector_shares<by_rows>& shares, const caller_rows<T, I>& rows, const T* inner, T* x) {
  run_team(threads, [&](int rank, int size) {
    shares.each(rank, size, [&](std::int64_t column, std::int64_t begin, std::int64_t end) {
      for (std::int64_t i = begin; i < end; ++i) x[column + rows.at(i)] = rows.scaled(inner[column + i], rows.at(i));
    });
  });
}

// `work`: a column for each thread, or one for all that share its rows.
template <bool by_rows, class T, class I>
void scatter_in_place(int threads, const vector_shares<by_rows>& shares, const caller_rows<T, I>& rows, T* inner, T* work) {
  nuq_barrier barrier{};
  run_team(threads, [&](int rank, int size) {
    const auto meet = [&] {
      if (by_rows) nuq_barrier_wait(&barrier, rank, size);
    };
    T* const moved = by_rows ? work : work + rank * shares.n;
    shares.each(rank, size, [&](std::int64_t column, std::int64_t begin, std::int64_t end) {
      for (std::int64_t i = begin; i < end; ++i) moved[rows.at(i)] = rows.scaled(inner[column + i], rows.at(i));
      meet();
      for (std::int64_t i = begin; i < end; ++i) inner[column + rows.at(i)] = moved[rows.at(i)];
      meet();
    });
  });
}

}  // namespace nuq::solver
