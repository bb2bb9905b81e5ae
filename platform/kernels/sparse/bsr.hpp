/*
 * Translates the pointer arguments of block sparse row kernels into a matrix view, a form and
 * operands, and hands them to the shared `multiply` and `solve`. Ranges and sizes arrive in blocks
 * and are scaled to element rows on the way. The kernels with a base as template parameter go
 * through `add_blocks` or `solve_blocks`, where that base also fixes the layout of the dense
 * matrices. The range kernels for one vector take their base from the form at run time.
 */
#pragma once

#include "platform/kernels/sparse/csr.hpp"

// The kernels of matrices of square blocks. All add to their result; only the general product of a vector applies beta.
namespace nuq::sparse {

// The last field is the position at which the first row starts, base included. An empty matrix
// gets 0 instead, so that its starts are not read.
template <class T, class I>
bsr_rows<T, I> bsr_matrix(index_t m, index_t lb, const T* values, const I* columns, const I* starts, const I* ends, int base) {
  return {values, columns, starts, ends, lb, base == 0, base, m > 0 ? index_t{starts[0]} : 0};
}

// Block rows become element rows: a start of 2 and a length of 3 with blocks of 4 give start 8 and
// length 12.
template <class I>
range element_rows(const I* first, const I* last, index_t lb) {
  const range blocks = range_from(first, last);
  return {blocks.start * lb, blocks.length * lb};
}

template <class T, class I>
[[gnu::noinline]] void bsr_mv_range(const form& f, const I* first, const I* last, const I* m, const I* lb, const T* alpha,
                                    const T* values, const I* columns, const I* starts, const I* ends, const T* x,
                                    const T* beta, T* y) {
  // A vector is one column, so both leading dimensions are 0 and the column range is {0, 1}.
  multiply<runs::any, false>(bsr_matrix(*m, *lb, values, columns, starts, ends, f.base),
                             operands<T>{usage_of(f), 0, *alpha, x, 0, *beta, y, 0}, element_rows(first, last, *lb), {0, 1});
}

// For an upper triangle, x and y begin at the first block row of the range.
template <class T, class I>
[[gnu::noinline]] void bsr_symv_range(const form& f, const I* first, const I* last, const I* m, const I* lb, const T* alpha,
                                      const T* values, const I* columns, const I* starts, const I* ends, const T* x, T* y) {
  auto a = bsr_matrix(*m, *lb, values, columns, starts, ends, f.base);
  range rows = element_rows(first, last, *lb);
  if (f.upper) {
    // Moving the row pointers and raising the base by the same number makes the first block row of
    // the range row 0 and its block column 0 as well. With first = 3 and base 1, the base becomes
    // 3 and block column 3 lands at the start of x. The position of the first element was taken
    // before the move and must stay that of the whole matrix, since the starts still count from
    // there.
    const index_t before = *first - 1;
    a.starts += before, a.ends += before, a.base += before;
    rows.start = 0;
  }
  multiply<runs::any, false>(a, operands<T>{usage_of(f), 0, *alpha, x, 0, T{1}, y, 0}, rows, {0, 1});
}

// What the kernels below have in common: blocks and dense matrices by rows at base 0, by columns at base 1.
template <int base, class T, class I>
[[gnu::noinline]] void add_blocks(const form& f, bool own_ones, index_t m, index_t n, index_t lb, T alpha, const T* values,
                                  const I* columns, const I* starts, const I* ends, const T* b, index_t ldb, T* c,
                                  index_t ldc) {
  const auto a = bsr_matrix(m, lb, values, columns, starts, ends, base);
  // The base is known at compile time here, so the layout is a template argument and not a test
  // inside the loops. Rows are counted in elements, m * lb of them, while n is already a number of
  // dense columns.
  multiply<runs::any, base == 0>(a, operands<T>{usage_of(f, own_ones), m * lb, alpha, b, ldb, T{1}, c, ldc}, {0, m * lb},
                                 {0, n});
}

// One column stands without gaps, whatever leading dimension comes with it, unless the caller says that it counts.
template <class I>
index_t step_of(const I* n, const I* ld, const I* counts) {
  // By rows, the leading dimension is the distance between neighbours in a column. With n = 1 and
  // a leading dimension of 100, the second element is therefore read at 1, or at 100 if `counts`
  // is set.
  return *n == 1 && !*counts ? 1 : *ld;
}

// Callers of the one-based kernels below pass one column at a time, whatever number of columns they name.
template <int base>
constexpr index_t columns_of(index_t n) {
  return base == 0 ? n : 1;
}

// `plain` is an index into the three letters: 0 gives t, 1 gives n and 2 gives c, and no other
// value is allowed. Unlike the kernels for special matrices below, this one takes all n columns at
// either base.
template <class T, class I, int base>
void bsrmmgen(const I* plain, const I* m, const I* n, const I* lb, const T* alpha, const T* values, const I* columns,
              const I* starts, const I* ends, const T* b, const I* ldb, T* c, const I* ldc, const I* has_steps) {
  const form f{base, "tnc"[*plain], 'g', false, false, 'f'};
  add_blocks<base>(f, true, *m, *n, *lb, *alpha, values, columns, starts, ends, b, step_of(n, ldb, has_steps), c,
                   step_of(n, ldc, has_steps));
}

// No argument asks for the transpose. For a skew matrix that is the negative, which a caller can
// express by the sign of alpha.
template <class T, class I, int base>
void bsrmmskew(const I* lower, const I* m, const I* n, const I* lb, const T* alpha, const T* values, const I* columns,
               const I* starts, const I* ends, const T* b, const I* ldb, T* c, const I* ldc, const I* has_steps) {
  const form f{base, 'n', 'a', !*lower, false, 'f'};
  add_blocks<base>(f, true, *m, columns_of<base>(*n), *lb, *alpha, values, columns, starts, ends, b, step_of(n, ldb, has_steps),
                   c, step_of(n, ldc, has_steps));
}

// Only the diagonal counts, so there is no choice of triangle or transpose. A zero in `non_unit`
// stands for a diagonal of ones, which the product adds itself.
template <class T, class I, int base>
void bsrmmdiag(const I* non_unit, const I* m, const I* n, const I* lb, const T* alpha, const T* values, const I* columns,
               const I* starts, const I* ends, const T* b, const I* ldb, T* c, const I* ldc, const I* has_steps) {
  const form f{base, 'n', 'd', false, !*non_unit, 'f'};
  add_blocks<base>(f, true, *m, columns_of<base>(*n), *lb, *alpha, values, columns, starts, ends, b, step_of(n, ldb, has_steps),
                   c, step_of(n, ldc, has_steps));
}

// `plain` is a yes or no here, not an index as in bsrmmgen: any nonzero value means the matrix as
// it stands, and zero its transpose without conjugation.
template <class T, class I, int base>
void bsrmmtr(const I* plain, const I* lower, const I* non_unit, const I* m, const I* n, const I* lb, const T* alpha,
             const T* values, const I* columns, const I* starts, const I* ends, const T* b, const I* ldb, T* c, const I* ldc,
             const I* has_steps) {
  const form f{base, *plain ? 'n' : 't', 't', !*lower, !*non_unit, 'f'};
  add_blocks<base>(f, true, *m, columns_of<base>(*n), *lb, *alpha, values, columns, starts, ends, b, step_of(n, ldb, has_steps),
                   c, step_of(n, ldc, has_steps));
}

// The callers of these two add a unit diagonal themselves.
template <class T, class I, int base>
void bsrmmsym(const I* conjugated, const I* lower, const I* non_unit, const I* m, const I* n, const I* lb, const T* alpha,
              const T* values, const I* columns, const I* starts, const I* ends, const T* b, const I* ldb, T* c, const I* ldc,
              const I* has_steps) {
  // A symmetric matrix equals its transpose, so its conjugate cannot be had by transposing, as in
  // bsrmmher, and needs a letter of its own.
  const form f{base, *conjugated ? 's' : 'n', 's', !*lower, !*non_unit, 'f'};
  add_blocks<base>(f, false, *m, columns_of<base>(*n), *lb, *alpha, values, columns, starts, ends, b,
                   step_of(n, ldb, has_steps), c, step_of(n, ldc, has_steps));
}

template <class T, class I, int base>
void bsrmmher(const I* conjugated, const I* lower, const I* non_unit, const I* m, const I* n, const I* lb, const T* alpha,
              const T* values, const I* columns, const I* starts, const I* ends, const T* b, const I* ldb, T* c, const I* ldc,
              const I* has_steps) {
  // If the element at (0, 1) is 1+2i, the one at (1, 0) is 1-2i, so swapping the indices already
  // conjugates.
  const form f{base, *conjugated ? 't' : 'n', 'h', !*lower, !*non_unit, 'f'};  // the conjugate is the transpose
  add_blocks<base>(f, false, *m, columns_of<base>(*n), *lb, *alpha, values, columns, starts, ends, b,
                   step_of(n, ldb, has_steps), c, step_of(n, ldc, has_steps));
}

// Solves in place: c brings the right-hand sides and takes the solutions, with a factor of one. As
// in `add_blocks`, the base selects the layout and the rows are counted in elements.
template <int base, class T, class I>
[[gnu::noinline]] void solve_blocks(const form& f, index_t m, index_t n, index_t lb, const T* values, const I* columns,
                                    const I* starts, const I* ends, T* c, index_t ldc) {
  const auto a = bsr_matrix(m, lb, values, columns, starts, ends, base);
  solve<bsr_rows<T, I>, base == 0>(a, f, T{1}, c, ldc).run(m * lb, {0, n});
}

// `lower` is the triangle of the system, which is the transposed matrix for bsc_gauss.
template <class T, class I, int base>
void bsr_gauss(const I* lower, const I* non_unit, const I* m, const I* n, const I* lb, const T* values, const I* columns,
               const I* starts, const I* ends, T* c, const I* ldc, const I* has_steps) {
  const form f{base, 'n', 't', !*lower, !*non_unit, 'f'};
  solve_blocks<base>(f, *m, *n, *lb, values, columns, starts, ends, c, step_of(n, ldc, has_steps));
}

template <class T, class I, int base>
void bsc_gauss(const I* lower, const I* non_unit, const I* m, const I* n, const I* lb, const T* values, const I* columns,
               const I* starts, const I* ends, T* c, const I* ldc, const I* has_steps) {
  // Columns read as rows show the transposed matrix, so a lower system is stored as an upper
  // triangle, and the flag is the opposite of that in bsr_gauss. For a lower matrix of 2 by 2, the
  // first column holds rows 0 and 1, which look like columns 0 and 1 of row 0.
  const form f{base, 't', 't', *lower != 0, !*non_unit, 'f'};
  solve_blocks<base>(f, *m, *n, *lb, values, columns, starts, ends, c, step_of(n, ldc, has_steps));
}

// Solves with the diagonal alone, which is never taken as ones. At base 1 it handles one column
// for each call, whereas the two triangular solves above take all n.
template <class T, class I, int base>
void bsr_invdiag(const I* m, const I* n, const I* lb, const T* values, const I* columns, const I* starts, const I* ends, T* c,
                 const I* ldc, const I* has_steps) {
  const form f{base, 'n', 'd', false, false, 'f'};
  solve_blocks<base>(f, *m, columns_of<base>(*n), *lb, values, columns, starts, ends, c, step_of(n, ldc, has_steps));
}

}  // namespace nuq::sparse
