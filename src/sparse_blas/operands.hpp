#pragma once

#include "blas/times.hpp"
#include "sparse_blas/drivers/frame.hpp"

// Dense operands before and after a kernel's work: c := beta * c, c := alpha * b, c := c + alpha * b. They are lines of
// neighbours, rows or columns; short lines need one loop over all of them, not a call for each.
namespace nuq::sparse_operands {

struct lines {
  index_t count, length;
};
constexpr lines lines_of(index_t rows, index_t columns, bool by_rows) {
  return by_rows ? lines{rows, columns} : lines{columns, rows};
}
// Lines without gaps are one: a few columns by rows would take longer to begin than to copy.
constexpr lines joined(lines all, index_t ldb, index_t ldc) {
  return all.count > 0 && ldb == all.length && ldc == all.length ? lines{1, all.count * all.length} : all;
}

// body(line, first element, number of elements), shared among threads where the lines are long enough together.
template <class T, class Body>
void over_lines(lines all, const Body& body) {
  if (all.count < 1 || all.length < 1) return;
  const index_t total = all.count * all.length;
  // A solve that follows is often one thread's work: what its caches hold shouldn't lie in others.
  const double bytes = std::max(2.0 * sizeof(T) * static_cast<double>(total) - near_bytes, 0.0);
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, bytes);
  run_team(threads, [&](int rank, int size) {
    range rest = split::balanced(total, size, rank);
    index_t line = rest.start / all.length, first = rest.start % all.length;
    for (; rest.length > 0; ++line, first = 0) {
      const index_t count = std::min(all.length - first, rest.length);
      body(line, first, count);
      rest.length -= count;
    }
  });
}

// A beta of 0 doesn't read c, which may hold anything.
template <class T>
void scale(T beta, T* c, index_t count) {
  if (beta == T{}) {
    std::fill_n(c, count, T{});
  } else if (beta != T{1}) {
    for (index_t i = 0; i < count; ++i) c[i] = times(beta, c[i]);
  }
}
template <class T>
void scale(lines all, T beta, T* c, index_t ldc) {
  if (beta == T{1}) return;
  over_lines<T>(joined(all, ldc, ldc),
                [&](index_t line, index_t first, index_t count) { scale(beta, c + line * ldc + first, count); });
}

// to := alpha * from, which don't overlap. Alpha is a copy: no store can change it. Two complex numbers at once: a loop for one
// reaches just beyond a line from which processors fetch code, and takes twice as long wherever it begins with one.
template <class T>
void multiply(T alpha, const T* from, T* to, index_t count) {
#pragma clang loop unroll_count(is_complex<T> ? 2 : 1)
  for (index_t i = 0; i < count; ++i) to[i] = times(alpha, from[i]);
}

// b and c may be the same. Then the loop for two arrays would find that they overlap, and take one number at a time.
template <class T>
void copy(lines all, T alpha, const T* b, index_t ldb, T* c, index_t ldc) {
  if (alpha == T{} || (b == c && ldb == ldc)) return scale(all, alpha, c, ldc);
  over_lines<T>(joined(all, ldb, ldc), [&](index_t line, index_t first, index_t count) {
    const T* from = b + line * ldb + first;
    T* to = c + line * ldc + first;
    if (alpha == T{1})
      std::copy_n(from, count, to);
    else
      multiply(alpha, from, to, count);
  });
}

// A diagonal is as long as the shorter side of its matrix. Multiplies by beta what c has behind that, and returns the length.
template <class I, class T>
I diagonal_length(I rows_of_c, I other_side, index_t n, bool by_rows, T beta, T* c, index_t ldc) {
  const I length = std::max<I>(std::min(rows_of_c, other_side), 0);
  scale(lines_of(index_t{rows_of_c} - length, n, by_rows), beta, c + length * (by_rows ? ldc : 1), ldc);
  return length;
}

template <class T>
void add(lines all, T alpha, const T* b, index_t ldb, T* c, index_t ldc) {
  over_lines<T>(joined(all, ldb, ldc), [&](index_t line, index_t first, index_t count) {
    const T* from = b + line * ldb + first;
    T* to = c + line * ldc + first;
    for (index_t i = 0; i < count; ++i) to[i] += times(alpha, from[i]);
  });
}

}  // namespace nuq::sparse_operands
