/*
 * Each problem pairs a storage with a set of letters. A dense matrix is generated for it, the
 * reference result is computed from what the letters mean, and the same matrix is packed into the
 * storage's arrays and handed to the routine with the raw letters. The members of routines differ
 * in the argument lists they assemble, while check_product and check_solve prepare the operands
 * and compare them, guards included. The macros at the end bind the list of routine names to these
 * members and define the tests.
 */
#pragma once

#include <nuq/sparse_blas.h>

#include "sparse_blas/routing/letters_and_storages.hpp"
#include "sparse_blas/routing/routines.hpp"
#include "support/teams.hpp"

// Calls every classic sparse routine of an element type with every combination of letters, and compares with the dense matrix
// that they mean. All numbers are small and whole, so that results are exact.
namespace nuq::test {

// The flag is_vector matters beyond the shape: vectors are never laid out by rows, and coordinate
// products treat unknown letters differently for them.
struct problem {
  storage stored_as;
  letters with;
  bool is_vector;
};

inline std::ostream& operator<<(std::ostream& out, const problem& p) {
  return out << "storage " << static_cast<int>(p.stored_as) << ", letters " << p.with.operation << ' ' << p.with.descriptor;
}

template <class T>
matrix<T> matrix_for(const letters& l, index_t m, index_t k) {
  matrix<T> stored = some_entries<T>(m, k, 3);
  // The generator may put 2i on a complex diagonal. The 2 that replaces it is still a power of
  // two, so divisions stay exact.
  if (l.kind() == 'H')  // such a matrix has a real diagonal
    for (index_t i = 0; i < std::min(m, k); ++i) stored(i, i) = T{2};
  return stored;
}

// call(stored, m, n, k, alpha, b, beta, c)
template <class T, class Call>
void check_product(const problem& p, index_t m, index_t n, index_t k, T alpha, T beta, const Call& call) {
  SCOPED_TRACE(testing::Message() << p << ", " << m << " rows, " << k << " columns, beta " << beta);
  const matrix<T> stored = matrix_for<T>(p.with, m, k);
  const meaning means = in_product(p.stored_as, p.with);
  // Letters without a meaning get a matrix of zeros, which still passes through dense so that a
  // has the transposed shape where needed and b and c get their right sizes.
  const matrix<T> a =
      means.is_known ? dense(means, stored) : dense({.code = {}, .transposed = means.transposed}, matrix<T>(m, k));
  const char layout =
      !p.is_vector && p.with.by_rows() && p.stored_as != storage::dia && p.stored_as != storage::sky ? 'c' : 'f';
  const operand<T> b(*a.columns(), n, layout, 5);
  operand<T> c(*a.rows(), n, layout, 6), expected = c;
  // With unknown letters c must stay as it was, except in these products, which still scale it: a
  // is zero there, so expected becomes beta * c, or zeros if beta is 0.
  const bool is_scaled_here = p.stored_as == storage::dia || (p.stored_as == storage::coo && p.is_vector);
  if (means.is_known || is_scaled_here) add_product(alpha, a, b, beta, expected);
  // A kernel that multiplied the old c by 0 would keep what isn't a number and fail the
  // comparison. Where nothing is to be computed, c keeps its whole numbers, which must come back
  // unchanged.
  if (beta == T{} && (means.is_known || is_scaled_here))
    c = operand<T>(*a.rows(), n, layout, std::vector<T>(*a.rows() * n, not_a_number<T>()));
  call(stored, m, n, k, alpha, b, beta, c);
  EXPECT_EQ(c, expected);
}

// The right-hand sides are made from the solution. call(stored, m, n, alpha, b, c)
template <class T, class Call>
void check_solve(const problem& p, index_t m, index_t n, T alpha, const Call& call) {
  SCOPED_TRACE(testing::Message() << p << ", " << m << " rows, alpha " << alpha);
  const matrix<T> stored = matrix_for<T>(p.with, m, m);
  const char layout =
      !p.is_vector && p.with.by_rows() && p.stored_as != storage::dia && p.stored_as != storage::sky ? 'c' : 'f';
  const operand<T> solution(m, n, layout, 5);
  operand<T> b(m, n, layout, 7), c(m, n, layout, std::vector<T>(m * n, not_a_number<T>())), expected = c;
  // Beta is 0 here, so the numbers that b was built with are overwritten. With a diagonal entry 2
  // and a solution 3, b is 6, and the routine must return alpha * 3 exactly.
  add_product(T{1}, dense(in_solve(p.stored_as, p.with), stored), solution, T{}, b);
  for (index_t i = 0; i < m; ++i)
    for (index_t j = 0; j < n; ++j) expected(i, j) = alpha * solution(i, j);
  call(stored, m, n, alpha, b, c);
  EXPECT_EQ(c, expected);
}

template <class T, class I>
struct routines {
  // This is only a reference, so the list must outlive the object; in the macros it is the
  // parameter of check_all.
  const std::vector<letters>& all;

  template <storage s, class Function, class... Before, class... Behind>
  static void call(Function* function, const arrays<s, T, I>& a, std::tuple<Before...> before,
                   std::tuple<const T*, const char*> factor, std::tuple<Behind...> behind) {
    // All routines share this order: letters and sizes, what the storage puts before alpha (such
    // as the block order of bsrmv), alpha and the descriptor, the storage's arrays, then the dense
    // operands. The tuples hold pointers to the callers' locals, which live until the routine
    // returns.
    std::apply(function, std::tuple_cat(before, a.order(), factor, a.described(), behind));
  }

  // Block routines count their sizes in blocks. The division rounds down, so sizes have to be
  // multiples of block_order.
  static constexpr index_t in_blocks(storage s, index_t size) { return s == storage::bsr ? size / block_order : size; }

  // Only some kinds have a meaning for other shapes than squares.
  static bool may_have_any_shape(storage s, const letters& l) {
    return s != storage::sky && (l.kind() == 'G' || l.kind() == 'D' || l.kind() == 'T');
  }
  template <class Body>
  void for_each_problem(storage s, bool is_vector, const Body& body) const {
    // The fixed seed repeats the same choices in every run. Each set of letters gets one draw of
    // alpha, beta and, where the shape is free, 4 or 8 columns beside 6 rows, as trying all
    // combinations would multiply the calls.
    std::mt19937 engine(1);
    const T alphas[] = {alpha_of<T>(), T{1}, T{}}, some_betas[] = {T{}, make_value<T>(-1, 3), T{1}};
    for (const letters& l : all) {
      const index_t columns = !may_have_any_shape(s, l) ? 6 : engine() % 2 ? 4 : 8;
      body(problem{s, l, is_vector}, index_t{6}, columns, alphas[engine() % 3], some_betas[engine() % 3]);
    }
  }

  template <storage s, class Function>
  void mv(Function* function) const {
    for_each_problem(s, true, [&](const problem& p, index_t rows, index_t columns, T factor, T scale) {
      check_product(
          p, rows, 1, columns, factor, scale,
          [&](const matrix<T>& stored, index_t m, index_t, index_t k, T alpha, const operand<T>& x, T beta, operand<T>& y) {
            // Letters that mean storage by rows go with base 0, the others with base 1.
            const arrays<s, T, I> a(stored, in_product(s, p.with).code.upper, !p.with.by_rows(), m == k);
            const I rows_or_blocks = in_blocks(s, m), columns_or_blocks = in_blocks(s, k);
            call(function, a, std::tuple(&p.with.operation, &rows_or_blocks, &columns_or_blocks),
                 {&alpha, p.with.descriptor.c_str()}, std::tuple(x.data(), &beta, y.data()));
          });
    });
  }
  template <storage s, class Function>
  void mm(Function* function) const {
    for_each_problem(s, false, [&](const problem& p, index_t rows, index_t columns, T factor, T scale) {
      check_product(p, rows, 3, columns, factor, scale,
                    [&](const matrix<T>& stored, index_t m, index_t count, index_t k, T alpha, const operand<T>& b, T beta,
                        operand<T>& c) {
                      const arrays<s, T, I> a(stored, in_product(s, p.with).code.upper, !p.with.by_rows(), m == k);
                      const I rows_or_blocks = in_blocks(s, m), columns_or_blocks = in_blocks(s, k), n = count;
                      // The leading dimensions exceed the used length by 2: a c of 6 rows and 3
                      // columns has 5 by rows and 8 by columns. A routine that assumed dense
                      // packing would hit the guards.
                      const I ldb = b.ld(), ldc = c.ld();
                      call(function, a, std::tuple(&p.with.operation, &rows_or_blocks, &n, &columns_or_blocks),
                           {&alpha, p.with.descriptor.c_str()}, std::tuple(b.data(), &ldb, &beta, c.data(), &ldc));
                    });
    });
  }
  template <storage s, class Function>
  void sv(Function* function) const {
    // A solve needs a square matrix and has no beta, so the drawn column count and the last factor
    // are ignored.
    for_each_problem(s, true, [&](const problem& p, index_t rows, index_t, T factor, T) {
      check_solve(p, rows, 1, factor,
                  [&](const matrix<T>& stored, index_t m, index_t, T alpha, const operand<T>& x, operand<T>& y) {
                    const arrays<s, T, I> a(stored, in_solve(s, p.with).code.upper, !p.with.by_rows(), true);
                    const I rows_or_blocks = in_blocks(s, m);
                    call(function, a, std::tuple(&p.with.operation, &rows_or_blocks), {&alpha, p.with.descriptor.c_str()},
                         std::tuple(x.data(), y.data()));
                  });
    });
  }
  template <storage s, class Function>
  void sm(Function* function) const {
    for_each_problem(s, false, [&](const problem& p, index_t rows, index_t, T factor, T) {
      check_solve(p, rows, 3, factor,
                  [&](const matrix<T>& stored, index_t m, index_t count, T alpha, const operand<T>& b, operand<T>& c) {
                    const arrays<s, T, I> a(stored, in_solve(s, p.with).code.upper, !p.with.by_rows(), true);
                    const I rows_or_blocks = in_blocks(s, m), n = count, ldb = b.ld(), ldc = c.ld();
                    call(function, a, std::tuple(&p.with.operation, &rows_or_blocks, &n), {&alpha, p.with.descriptor.c_str()},
                         std::tuple(b.data(), &ldb, c.data(), &ldc));
                  });
    });
  }

  // The routines with fewer letters: `run` passes those that there are.
  template <storage s, class Run>
  static void simple_product(const letters& l, const Run& run) {
    // These routines have neither alpha nor beta, so the reference takes 1 and 0, and the old
    // result must not be read. The letters l describe the equivalent call with a full descriptor.
    const problem p{s, l, true};
    check_product(p, 6, 1, 6, T{1}, T{},
                  [&](const matrix<T>& stored, index_t, index_t, index_t, T, const operand<T>& x, T, operand<T>& y) {
                    const arrays<s, T, I> a(stored, in_product(s, l).code.upper, !l.by_rows(), false);
                    run(a, in_blocks(s, 6), x.data(), y.data());
                  });
  }
  template <storage s, class Function>
  void gemv(Function* function, int base) const {
    for (const char operation : {'N', 'T', 'C', 'n', 'x'}) {
      // In block storage every letter but N, in either case, is expected to act as T, so C
      // transposes without conjugating. The routine itself still gets the original letter.
      const char seen = s == storage::bsr && upper(operation) != 'N' ? 'T' : operation;
      simple_product<s>({seen, base ? "GLNF" : "GLNC"}, [&](const arrays<s, T, I>& a, I m, const T* x, T* y) {
        std::apply(function, std::tuple_cat(std::tuple(&operation, &m), a.order(), a.simple(), std::tuple(x, y)));
      });
    }
  }
  template <storage s, class Function>
  void symv(Function* function, int base) const {
    for (const char triangle : {'L', 'U', 'u', 'x'})
      simple_product<s>({'N', {'S', triangle, 'N', base ? 'F' : 'C'}}, [&](const arrays<s, T, I>& a, I m, const T* x, T* y) {
        std::apply(function, std::tuple_cat(std::tuple(&triangle, &m), a.order(), a.simple(), std::tuple(x, y)));
      });
  }
  template <storage s, class Function>
  void trsv(Function* function, int base) const {
    // The 3 * 4 * 3 = 36 combinations include unknown letters in each position; in_solve decides
    // what they stand for in the reference.
    for (const char triangle : {'L', 'U', 'x'})
      for (const char operation : {'N', 'T', 'C', 'x'})
        for (const char diagonal : {'N', 'U', 'x'}) {
          const letters l{operation, {'T', triangle, diagonal, base ? 'F' : 'C'}};
          check_solve(problem{s, l, true}, 6, 1, T{1},
                      [&](const matrix<T>& stored, index_t, index_t, T, const operand<T>& x, operand<T>& y) {
                        const arrays<s, T, I> a(stored, in_solve(s, l).code.upper, base, false);
                        const I m = in_blocks(s, 6);
                        std::apply(function, std::tuple_cat(std::tuple(&triangle, &operation, &diagonal, &m), a.order(),
                                                            a.simple(), std::tuple(x.data(), y.data())));
                      });
        }
  }
};

inline std::vector<letters> combinations(const std::string& operations, const std::string& kinds, const std::string& triangles,
                                         const std::string& diagonals, const std::string& bases) {
  // The size is the product of the string lengths: the first test below makes 5 * 8 * 3 * 3 * 2 =
  // 720 sets of letters, the second 3 * 5 * 2 = 30.
  std::vector<letters> all;
  for (const char operation : operations)
    for (const char kind : kinds)
      for (const char triangle : triangles)
        for (const char diagonal : diagonals)
          for (const char base : bases) all.push_back({operation, {kind, triangle, diagonal, base}});
  return all;
}

}  // namespace nuq::test

// The calls for all names of an element type.
#define NUQ_CHECK(name, routine, T, I, stored_as)                                         \
  if (!testing::Test::HasFailure()) {                                                     \
    SCOPED_TRACE(#name);                                                                  \
    nuq::test::routines<T, I>{all}.template routine<nuq::test::storage::stored_as>(name); \
  }
// Like the macro above, this one relies on a variable named all where it is expanded, and skips
// the remaining routines once one has failed. The simple routines make their own letters and need
// just the base.
#define NUQ_CHECK_SIMPLE(name, routine, T, I, stored_as, base)                                  \
  if (!testing::Test::HasFailure()) {                                                           \
    SCOPED_TRACE(#name);                                                                        \
    nuq::test::routines<T, I>{all}.template routine<nuq::test::storage::stored_as>(name, base); \
  }
// The macro defines check_all and two tests under fixed names, so a source file can use it only
// once. All letters, unknown ones included, are tried on one thread; the teams repeat a small set
// of valid ones.
#define NUQ_TEST_ROUTINES(t, T)                                                                                            \
  void check_all(const std::vector<nuq::test::letters>& all){NUQ_SPBLAS_ROUTINES(NUQ_CHECK, NUQ_CHECK_SIMPLE, t, T)} TEST( \
      ClassicSparseRoutines, TakeTheirLetters) {                                                                           \
    const nuq::test::with_threads count(1);                                                                                \
    check_all(nuq::test::combinations("NTCnx", "GSHTADXg", "LUx", "NUx", "CF"));                                           \
  }                                                                                                                        \
  TEST(ClassicSparseRoutines, AgreeInEveryTeam) {                                                                          \
    nuq::test::in_every_team([] { check_all(nuq::test::combinations("NTC", "GSTAD", "L", "N", "CF")); });                  \
  }
