#pragma once

#include "platform/kernels/sparse/add_diagonal.hpp"
#include "platform/kernels/sparse/csr.hpp"

// The kernels of DIA matrices. Products go diagonal by diagonal, since these are long loops over neighbours.
namespace nuq::sparse {

template <class T, class I>
struct diagonals {
  const T* values;
  index_t ld;
  const I* distances;
  index_t count;
};

// c := c + alpha * op(A) * b for a range of rows of c; b has k rows. The sums of a stretch of rows stay in the nearest cache
// while all diagonals pass.
template <class T, class I>
[[gnu::noinline]] void multiply_some_diagonals(const usage& how, const diagonals<T, I>& a, range rows, range columns, index_t m,
                                               index_t k, T alpha, const T* b, index_t ldb, T* c, index_t ldc) {
  constexpr index_t stretch = 512;
  for_each_block(rows, stretch, false, [&](range part) {
    for (index_t j = columns.start; j < columns.end(); ++j) {
      const T* from = b + j * ldb;
      T sums[stretch] = {};
      // Row i of the result meets row i + shift of b. A mirrored value stands in that row's place, others in place i.
      const auto add = [&](const T* values, index_t shift, bool mirrored, bool negate, bool conjugate) {
        const index_t start = std::max(part.start, -shift), end = std::min(part.end(), k - shift);
        const real_of<T> sign = negate ? -1 : 1;
        if (start < end)
          add_diagonal(end - start, sign, conjugate ? -sign : sign, values + start + (mirrored ? shift : 0),
                       from + start + shift, sums + start - part.start);
      };
      for (index_t d = 0; d < a.count; ++d) {
        const index_t distance = a.distances[d];
        const T* values = a.values + d * a.ld;
        if (!how.counted.holds(0, distance)) continue;
        const bool once = how.both() && distance == 0;
        if (how.direct) add(values, distance, false, how.negate_direct, once ? how.conjugate_diagonal : how.conjugate_direct);
        if (how.mirrored && !once) add(values, -distance, true, how.negate_mirrored, how.conjugate_mirrored);
      }
      if (how.ones)
        for (index_t i = part.start; i < std::min({part.end(), m, k}); ++i) sums[i - part.start] += from[i];
      for (index_t i = 0; i < part.length; ++i) c[part.start + i + j * ldc] += times(alpha, sums[i]);
    }
  });
}

// So many that the sums get long are taken in slices.
template <class T, class I>
void multiply_diagonals(usage how, const diagonals<T, I>& a, range rows, range columns, index_t m, index_t k, T alpha,
                        const T* b, index_t ldb, T* c, index_t ldc) {
  const auto multiply = [&](range some) {
    multiply_some_diagonals<T, I>(how, {a.values + some.start * a.ld, a.ld, a.distances + some.start, some.length}, rows,
                                  columns, m, k, alpha, b, ldb, c, ldc);
    how.ones = false;
  };
  if (a.count <= long_line) return multiply({0, a.count});
  for_each_block({0, a.count}, slice_length, false, multiply);
}

template <class T, class I>
[[gnu::noinline]] void dia_mv_range(const form& f, const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                    const T* values, const I* ld, const I* distances, const I* count, const T* x, T* y) {
  multiply_diagonals<T, I>(usage_of(f), {values, *ld, distances, *count}, range_from(first, last), {0, 1}, *m, *k, *alpha, x, 0,
                           y, 0);
}

// The caller has multiplied c by beta.
template <class T, class I>
[[gnu::noinline]] void dia_mm_range(const form& f, const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                    const T* values, const I* ld, const I* distances, const I* count, const T* b, const I* ldb,
                                    const T*, T* c, const I* ldc) {
  multiply_diagonals<T, I>(usage_of(f), {values, *ld, distances, *count}, {0, *m}, range_from(first, last), *m, *k, *alpha, b,
                           *ldb, c, *ldc);
}

// A solve of one vector isn't told the number of diagonals: the first of the words that find_diag leaves is that number.
template <class T, class I>
void find_diag(const I*, const I* count, I* found1, I* found2, I* found3, I* found4, I* unused) {
  *found1 = *count;
  *found2 = *found3 = *found4 = *unused = 0;
}

template <class T, class I>
[[gnu::noinline]] void solve_diagonals(const form& f, const diagonals<T, I>& a, index_t m, range columns, T* c, index_t ldc) {
  solve<dia_rows<T, I>, false>({a.values, a.ld, a.distances, a.count, m}, f, T{1}, c, ldc).run(m, columns);
}

template <class T, class I>
[[gnu::noinline]] void dia_sm_range(const form& f, const I* first, const I* last, const I* m, const T* values, const I* ld,
                                    const I* distances, const I* count, T* c, const I* ldc, const I*, const I*, const I*,
                                    const I*) {
  solve_diagonals<T, I>(f, {values, *ld, distances, *count}, *m, range_from(first, last), c, *ldc);
}

template <class T, class I>
[[gnu::noinline]] void dia_sv(const form& f, const I* m, const T* values, const I* ld, const I* distances, T* y,
                              const I* found1, const I*, const I*, const I*) {
  solve_diagonals<T, I>(f, {values, *ld, distances, *found1}, *m, {0, 1}, y, 0);
}

template <class T, class I>
[[gnu::noinline]] void dia_diagonal_sm(const form& f, const I* m, const I* n, const T* values, const I* ld, const I* distances,
                                       const I* count, T* c, const I* ldc) {
  solve_diagonals<T, I>(f, {values, *ld, distances, *count}, *m, {0, *n}, c, *ldc);
}

template <class T, class I>
[[gnu::noinline]] void dia_diagonal_sv(const form& f, const I* m, const T* values, const I* ld, const I* distances,
                                       const I* count, T* y) {
  solve_diagonals<T, I>(f, {values, *ld, distances, *count}, *m, {0, 1}, y, 0);
}

}  // namespace nuq::sparse
