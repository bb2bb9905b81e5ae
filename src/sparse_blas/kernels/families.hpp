/*
 * Spells out the call signatures of the classic sparse kernels as alias templates; nothing here
 * runs. The lists in kernels/grammar.h pair a kernel's name with an element type and a family, and
 * the family applied to that type and an integer type gives the function's type. Lengths, flags
 * and scalars all travel as pointers to const, so two swapped arguments of one type still compile:
 * an alias has to agree with its kernel place by place. Some families depend on others: find_diag
 * comes before the DIA solves, and products that write to outputs of their own need a helper to
 * add these up.
 */
#pragma once

#include "blas/scalar.hpp"
#include "threading/dispatch/addresses.hpp"

// One function type for each family of classic sparse kernels, over the element and the integer type. Everything goes by
// address, and no kernel returns anything but `allocate`. A range kernel begins with the first and the last index of its part,
// both from 1 and inclusive; an empty part has last < first.
namespace nuq::family::spblas {

// CSR: values, columns, and for each row its start and its end, counted from the first row's start. beta comes last.
template <class T, class I> using csr_mv = void(const I* m, const I* k, const T* alpha, const T* values, const I* columns,
                                                const I* starts, const I* ends, const T* x, T* y, const T* beta);
// Ten indices for two threads are 1 to 5 and 6 to 10. As both ends count, a part that began at 5
// again would do that index twice.
template <class T, class I> using csr_mv_range = void(const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                                      const T* values, const I* columns, const I* starts, const I* ends,
                                                      const T* x, T* y, const T* beta);
// n, the number of columns of b and c, stands between m and k, so the arguments after m are not
// where csr_mv has them.
template <class T, class I> using csr_mm = void(const I* m, const I* n, const I* k, const T* alpha, const T* values,
                                                const I* columns, const I* starts, const I* ends, const T* b, const I* ldb,
                                                T* c, const I* ldc, const T* beta);
// The whole m, n and k are passed besides the part, so they stay the same for every thread; only
// first and last differ.
template <class T, class I> using csr_mm_range = void(const I* first, const I* last, const I* m, const I* n, const I* k,
                                                      const T* alpha, const T* values, const I* columns, const I* starts,
                                                      const I* ends, const T* b, const I* ldb, T* c, const I* ldc,
                                                      const T* beta);
// The solves find the right-hand sides, already multiplied by alpha, in their last array.
template <class T, class I> using csr_sm_range = void(const I* first, const I* last, const I* m, const I* n, const T* alpha,
                                                      const T* values, const I* columns, const I* starts, const I* ends, T* c,
                                                      const I* ldc, const I* base);
// Without a range, because one right-hand side is solved in order: an unknown needs those before
// it. y is overwritten with the solution, so a caller who still needs the right-hand side keeps a
// copy.
template <class T, class I> using csr_sv = void(const I* m, const T* alpha, const T* values, const I* columns, const I* starts,
                                                const I* ends, T* y);

// COO: a range of entries for vectors, of columns for matrices.
template <class T, class I> using coo_mv = void(const I* m, const I* k, const T* alpha, const T* values, const I* rows,
                                                const I* columns, const I* nonzeros, const T* x, T* y);
// An alias of the same type, so the compiler cannot tell a solve from a product; mixing them up
// shows only in the results.
template <class T, class I> using coo_sv = coo_mv<T, I>;  // y holds alpha * x on entry
// Entries come in any order, so two parts may hold entries of one row. Parts that run at once
// therefore need a y each, to be summed afterwards. There is no beta: y has to be scaled before.
template <class T, class I> using coo_mv_range = void(const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                                      const T* values, const I* rows, const I* columns, const I* nonzeros,
                                                      const T* x, T* y);
// There is no n, since first and last already name the columns to work on. Different columns of c
// don't overlap, so each part can apply beta to its own.
template <class T, class I> using coo_mm_range = void(const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                                      const T* values, const I* rows, const I* columns, const I* nonzeros,
                                                      const T* b, const I* ldb, T* c, const I* ldc, const T* beta);
// Takes two writable work arrays in place of beta. Threads that run at once must not share them;
// copy_buffered is the one that takes beta together with such an array.
template <class T, class I> using coo_mm_buffered = void(const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                                         const T* values, const I* rows, const I* columns, const I* nonzeros,
                                                         const T* b, const I* ldb, T* c, const I* ldc, T* work1, T* work2);
// `same` stands where the products have k. There is no b: c brings the right-hand sides and takes
// the solutions, for the columns of this part.
template <class T, class I> using coo_sm_range = void(const I* first, const I* last, const I* m, const I* same, const T* alpha,
                                                      const T* values, const I* rows, const I* columns, const I* nonzeros, T* c,
                                                      const I* ldc);

// DIA: values by diagonals, their leading dimension, distances and number. find_diag gives the solves four of its results.
template <class T, class I> using find_diag = void(const I* distances, const I* diagonals, I* found1, I* found2, I* found3,
                                                   I* found4, I* unused);
// ld is the step from one diagonal to the next in values: with ld 5 the third diagonal begins at
// values[10]. Without beta, y must be scaled before the first part adds to it.
template <class T, class I> using dia_mv_range = void(const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                                      const T* values, const I* ld, const I* distances, const I* diagonals,
                                                      const T* x, T* y);
// beta stands before c and ldc here, while csr_mm_range and coo_mm_range have it at the end.
template <class T, class I> using dia_mm_range = void(const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                                      const T* values, const I* ld, const I* distances, const I* diagonals,
                                                      const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
// Needs the four results of find_diag, so that must have run on the same distances. No alpha is
// passed, so c has to be multiplied by it already.
template <class T, class I> using dia_sm_range = void(const I* first, const I* last, const I* m, const T* values, const I* ld,
                                                      const I* distances, const I* diagonals, T* c, const I* ldc,
                                                      const I* found1, const I* found2, const I* found3, const I* found4);
// The number of diagonals is not passed: which ones take part has to follow from the four found
// values, so stale ones lead to wrong diagonals.
template <class T, class I> using dia_sv = void(const I* m, const T* values, const I* ld, const I* distances, T* y,
                                                const I* found1, const I* found2, const I* found3, const I* found4);
// Takes the list of distances and its length instead of results of find_diag, so no search has to
// come first. Only the main diagonal, at distance 0, matters to a diagonal solve.
template <class T, class I> using dia_diagonal_sm = void(const I* m, const I* n, const T* values, const I* ld,
                                                         const I* distances, const I* diagonals, T* c, const I* ldc);
// As dia_diagonal_sm for one vector, so n and ldc fall away; y is divided in place.
template <class T, class I> using dia_diagonal_sv = void(const I* m, const T* values, const I* ld, const I* distances,
                                                         const I* diagonals, T* y);

// BSR: as CSR, of square blocks of order lb. `zero` points to a 0.
template <class T, class I> using bsr_mv_range = void(const I* first, const I* last, const I* m, const I* lb, const T* alpha,
                                                      const T* values, const I* columns, const I* starts, const I* ends,
                                                      const T* x, const T* beta, T* y);
// One stored triangle stands for both: a block at row 2, column 7 adds to both parts of y. A range
// thus writes outside its own rows, so parts that run at once need separate outputs, and beta
// cannot be left to them.
template <class T, class I> using bsr_symv_range = void(const I* first, const I* last, const I* m, const I* lb, const T* alpha,
                                                        const T* values, const I* columns, const I* starts, const I* ends,
                                                        const T* x, T* y);
// No beta is passed, so c must be scaled before the call. With lb 3 each stored block takes 9
// values, so the third one begins at values[18].
template <class T, class I> using bsr_mm = void(const I* kind, const I* m, const I* n, const I* lb, const T* alpha,
                                                const T* values, const I* columns, const I* starts, const I* ends, const T* b,
                                                const I* ldb, T* c, const I* ldc, const I* zero);
// The two flags after kind move the rest along: m is the fourth argument here but the second of
// bsr_mm.
template <class T, class I> using bsr_triangle_mm = void(const I* kind, const I* lower, const I* non_unit, const I* m,
                                                         const I* n, const I* lb, const T* alpha, const T* values,
                                                         const I* columns, const I* starts, const I* ends, const T* b,
                                                         const I* ldb, T* c, const I* ldc, const I* zero);
// The solves step through c by its leading dimension, also when n is 1: for one vector by rows that must be 1.
template <class T, class I> using bsr_sm = void(const I* lower, const I* non_unit, const I* m, const I* n, const I* lb,
                                                const T* values, const I* columns, const I* starts, const I* ends, T* c,
                                                const I* ldc, const I* zero);
// Has no flags for triangle or unit diagonal, as neither means anything for a solve with the
// diagonal blocks as stored.
template <class T, class I> using bsr_diagonal_sm = void(const I* m, const I* n, const I* lb, const T* values, const I* columns,
                                                         const I* starts, const I* ends, T* c, const I* ldc, const I* zero);

// Skyline: values and pointers. Flags are nonzero for yes.
template <class T, class I> using sky_mm = void(const I* plain, const I* first, const I* last, const I* n, const I* lower,
                                                const I* non_unit, const T* alpha, const T* values, const I* pointers,
                                                const T* b, const I* ldb, T* c, const I* ldc);
// Neither `plain` nor `lower` is needed: a symmetric matrix equals its transpose, and its lower
// triangle by rows is the same as its upper one by columns.
template <class T, class I> using sky_symmetric_mm = void(const I* first, const I* last, const I* n, const I* non_unit,
                                                          const T* alpha, const T* values, const I* pointers, const T* b,
                                                          const I* ldb, T* c, const I* ldc);
// Here transposing and the choice of triangle do matter, as both turn the sign: a stored 5 at (2,
// 1) means -5 at (1, 2). There is no non_unit, because the diagonal of an antisymmetric matrix is
// zero.
template <class T, class I> using sky_antisymmetric_mm = void(const I* plain, const I* first, const I* last, const I* n,
                                                              const I* lower, const T* alpha, const T* values,
                                                              const I* pointers, const T* b, const I* ldb, T* c, const I* ldc);
// `one` and `m` stand where the products have first and last. y is both right-hand side and
// solution, and there is no alpha to apply.
template <class T, class I> using sky_sv = void(const I* plain, const I* one, const I* lower, const I* non_unit, const I* m,
                                                const T* values, const I* pointers, T* y);

// Sums and products of CSR matrices with one row pointer of m + 1 entries. Stage 1 counts entries, 2 fills them, 0 does both.
template <class T, class I> using csr_add = void(const I* first, const I* last, const I* stage, const I* sort, const T* a,
                                                 const I* ja, const I* ia, const T* beta, const T* b, const I* jb, const I* ib,
                                                 T* c, I* jc, I* ic, const I* capacity, I* status);
// Takes the whole m and n rather than a range: a row of a transposed matrix gathers entries from
// any stored row, so a part of the rows would not be enough.
template <class T, class I> using csr_add_transposed = void(const I* conjugate, const I* m, const I* n, const I* stage,
                                                            const I* sort, const T* a, const I* ja, const I* ia, const T* beta,
                                                            const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic,
                                                            const I* capacity, const I* four, I* status);
// Used in two stages, the first must fill ic before c and jc can be given their size. Two rows
// with 2 and 3 entries make 1, 3, 6 in ic from base 1, so both arrays need 5 places.
template <class T, class I> using csr_multiply = void(const I* first, const I* last, const I* k, const I* stage, const I* sort,
                                                      const T* a, const I* ja, const I* ia, const T* b, const I* jb,
                                                      const I* ib, T* c, I* jc, I* ic, const I* capacity, const I* zero,
                                                      const I* one, I* status);
// Has no `sort` argument, unlike csr_multiply and the large variant below, so a caller cannot ask
// for sorted rows here.
template <class T, class I> using csr_multiply_transposed = void(const I* conjugate, const I* m, const I* n, const I* k,
                                                                 const I* stage, const I* four, const T* a, const I* ja,
                                                                 const I* ia, const T* b, const I* jb, const I* ib, T* c, I* jc,
                                                                 I* ic, const I* capacity, I* status);
template <class T, class I> using csr_multiply_transposed_large = void(const I* conjugate, const I* m, const I* n, const I* k,
                                                                       const I* stage, const I* sort, const I* four_thousand,
                                                                       const T* a, const I* ja, const I* ia, const T* b,
                                                                       const I* jb, const I* ib, T* c, I* jc, I* ic,
                                                                       const I* capacity, const int* threads, I* status);
// The size of a dense result is known beforehand, so there is no stage, capacity or status.
template <class T, class I> using csr_multiply_dense = void(const I* conjugate, const I* first, const I* last, const I* k,
                                                            const T* a, const I* ja, const I* ia, const T* b, const I* jb,
                                                            const I* ib, T* c, const I* ldc);
// No range: row i of A adds to the rows of c that its column indices name, so two parts of A's
// rows could write to the same place.
template <class T, class I> using csr_multiply_dense_transposed = void(const I* conjugate, const I* m, const I* n, const I* k,
                                                                       const T* a, const I* ja, const I* ia, const T* b,
                                                                       const I* jb, const I* ib, T* c, const I* ldc);
// Values move together with their columns: columns 5, 2 with values a, b become 2, 5 with b, a. ia
// stays const because no entry leaves its row, and parts of different rows touch different
// entries.
template <class T, class I> using csr_sort_rows = void(const I* first, const I* last, const I* ia, I* ja, T* a);
// Depends on neither T nor I; what a caller has to pass follows from addresses in
// threading/dispatch/addresses.hpp.
template <class T, class I> using csr_symmvs = addresses<9>;

// Helpers on vectors.
template <class T, class I> using set_scalar = void(T* value);
// The length goes by address too, unlike that of std::fill_n.
template <class T, class I> using set_zero = void(T* first, const I* count);
// The answer is written to flag, since the kernel returns nothing; flag must point to an I, not to
// a bool.
template <class T, class I> using is_zero = void(const T* value, I* flag);
// c and work have leading dimensions of their own, so the buffer can be packed more tightly than
// the caller's matrix.
template <class T, class I> using copy_buffered = void(const I* m, const I* n, T* c, const I* ldc, const T* work,
                                                       const I* ldwork, const T* beta);
// The range divides the places of y, not the copies: each part writes its own stretch, so parts
// can run at once. They may start only when every thread has finished its copy.
template <class T, class I> using add_copies = void(const I* first, const I* last, const I* threads, const I* length,
                                                    const T* copies, T* y);
// `count`: threads when lower triangles are added, values of the slice when upper ones are.
template <class T, class I> using add_slices = void(const I* count, const I* chunk, const I* slice, const I* length,
                                                    const T* const* buffers, T* y);
template <class T, class I> using allocate = void*(const std::int64_t* bytes);
// Takes the address of the pointer, not the block itself. As that pointer is const here, it keeps
// its old value and must not be used or released again.
template <class T, class I> using release = void(void* const* block);

// Converters; `job` tells direction and bases.
template <class T, class I> using convert_csr_csc = void(const I* job, const I* m, T* a, I* ja, I* ia, T* columns, I* rows,
                                                         I* pointers, I* status);
// Both sets of arrays are writable because job decides which one is read. `nonzeros` is writable
// too, as one direction may have to report it.
template <class T, class I> using convert_csr_coo = void(const I* job, const I* m, T* a, I* ja, I* ia, I* nonzeros, T* values,
                                                         I* rows, I* columns, I* status);
// `stride` is the step between blocks in values, so it must leave room for lb * lb of them: at
// least 4 for lb 2.
template <class T, class I> using convert_csr_bsr = void(const I* job, const I* m, const I* lb, const I* stride, T* a, I* ja,
                                                         I* ia, T* values, I* columns, I* pointers, I* status);
// The rest_ arrays form a second CSR matrix, for entries that the chosen diagonals don't cover, so
// that these are not lost.
template <class T, class I> using convert_csr_dia = void(const I* job, const I* m, T* a, I* ja, I* ia, T* values, const I* ld,
                                                         I* distances, I* diagonals, T* rest_a, I* rest_ja, I* rest_ia,
                                                         I* status);
// `pointers` bounds each row or column of the skyline; its zeros inside the profile take places in
// values as well.
template <class T, class I> using convert_csr_sky = void(const I* job, const I* m, T* a, I* ja, I* ia, T* values, I* pointers,
                                                         I* status);
// Needs n besides m, since a dense array doesn't tell where its columns end, while CSR rows end
// where ia says.
template <class T, class I> using convert_dense_csr = void(const I* job, const I* m, const I* n, T* dense, const I* ld, T* a,
                                                           I* ja, I* ia, I* status);

}  // namespace nuq::family::spblas
