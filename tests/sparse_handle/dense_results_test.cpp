/*
 * Multiplies sparse matrices into a dense array and compares the result with the same product of
 * dense matrices. The tests hand expect_sum the expected product and a lambda with the sparse
 * call. It fills a target, works out the scaled sum, runs the lambda for each scale, layout and
 * number of threads, and compares the whole target. The last test goes through the combinations
 * that are refused, and through failing allocations.
 */
#include "sparse_handle/support/factors.hpp"
#include "sparse_handle/support/products.hpp"

// Products of sparse matrices into a caller's dense one, whose old elements aren't read where beta is 0.
namespace nuq::test {
namespace {

template <class Pair>
class DenseResults : public handle_test<Pair> {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
  using call = api<T, I>;

  // make(scale, c, layout, ldc) adds `expected` to a matrix with room beyond each line, in both layouts and all scales.
  // `upper`: what stands below the diagonal is left alone.
  template <class Make>
  static void expect_sum(const matrix<T>& expected, bool upper, const Make& make) {
    for (const scale<T>& s : scales<T>())
      for (const int layout : {NUQ_SPARSE_ROW_MAJOR, NUQ_SPARSE_COLUMN_MAJOR})
        for (const int threads : {1, 3}) {
          SCOPED_TRACE(testing::Message() << "layout " << layout << ", beta " << s.beta << ", " << threads << " threads");
          const with_threads use(threads);
          auto c = operand<T>(*expected.rows(), *expected.columns(), layout == NUQ_SPARSE_ROW_MAJOR ? 'c' : 'f', 6);
          // Starts as a copy, so whatever the call has to leave alone is expected with its old
          // value.
          auto result = c;
          for (index_t i = 0; i < *expected.rows(); ++i)
            for (index_t j = upper ? i : 0; j < *expected.columns(); ++j) {
              // Where beta is 0 the old element counts as zero and isn't multiplied, which leaves
              // alpha times the product.
              const T before = s.beta == T{} ? T{} : s.beta * c(i, j);
              result(i, j) = before + s.alpha * expected(i, j);
              // NaN times 0 is NaN again, and NaN equals nothing, so a call that reads the old
              // element fails the comparison. With `upper`, the elements below the diagonal must
              // keep their numbers: they are compared too, and NaN there would fail even if left
              // alone.
              if (s.beta == T{}) c(i, j) = std::numeric_limits<real_of<T>>::quiet_NaN();
            }
          EXPECT_EQ(make(s, c.data(), layout, static_cast<I>(c.ld())), 0);
          EXPECT_EQ(c, result);
        }
  }
};
TYPED_TEST_SUITE(DenseResults, handle_types);

TYPED_TEST(DenseResults, OfTwo) {
  NUQ_HANDLE_TYPES;
  using enum storage_format;
  const storage_case by_rows{.format = bsr, .block_size = 2},
      by_columns{.format = bsr, .base = 1, .block_size = 2, .block_layout = NUQ_SPARSE_COLUMN_MAJOR, .gaps = true};
  // The factors of a pair have the same format but different bases, and blocks differ in their
  // layout as well.
  const std::pair<storage_case, storage_case> pairs[] = {{{.format = csr}, {.format = csr, .base = 1, .gaps = true}},
                                                         {{.format = csr, .base = 1}, {.format = csr}},
                                                         {{.format = csc}, {.format = csc, .base = 1}},
                                                         {by_rows, by_columns},
                                                         {by_columns, by_rows}};
  for (const auto& [case_a, case_b] : pairs)
    for (const int of_a : every_operation)
      for (const int of_b : every_operation) {
        SCOPED_TRACE(testing::Message() << case_a << " * " << case_b << ", " << of_a << ", " << of_b);
        // The stored shapes are turned along with the operation. After it a is 6 by 8 and b is 8
        // by 10, so each product fits and is 6 by 10.
        const auto a = of_a == NUQ_SPARSE_AS_IS ? some_entries<T>(6, 8, 1) : some_entries<T>(8, 6, 1);
        const auto b = of_b == NUQ_SPARSE_AS_IS ? some_entries<T>(8, 10, 2) : some_entries<T>(10, 8, 2);
        const matrix_under_test<T, I> x(a, case_a), y(b, case_b);
        this->expect_sum(product(apply(of_a, a), apply(of_b, b)), false, [&](const scale<T>& s, T* c, int layout, I ldc) {
          return call::sp2md(of_a, as_stored, x.handle(), of_b, as_stored, y.handle(), s.alpha, s.beta, c, layout, ldc);
        });
      }
}

TYPED_TEST(DenseResults, WithTheOwnTranspose) {
  NUQ_HANDLE_TYPES;
  for (const storage_case& storage :
       {storage_case{.format = storage_format::csr}, storage_case{.format = storage_format::csr, .base = 1, .gaps = true}})
    for (const int operation : every_operation) {
      SCOPED_TRACE(testing::Message() << storage << ", " << operation);
      const auto a = some_entries<T>(20, 12, 1), t = transposed(a, true);
      const matrix_under_test<T, I> x(a, storage);
      const bool as_is = operation == NUQ_SPARSE_AS_IS;
      // Taken as it is, 20 by 12 times its transpose gives 20 by 20. The other operations put the
      // transpose first and give 12 by 12. The result is symmetric, or Hermitian for complex
      // numbers, and just its upper triangle is written.
      this->expect_sum(as_is ? product(a, t) : product(t, a), true, [&](const scale<T>& s, T* c, int layout, I ldc) {
        return call::syrkd(operation, x.handle(), s.alpha, s.beta, c, layout, ldc);
      });
      // `left` is the matrix after the operation, and b is square with as many rows as `left` has
      // columns: 12 as it is, 20 otherwise. b needn't be symmetric here, so this product is
      // expected in full.
      const auto left = as_is ? a : t;
      const auto b = some_entries<T>(*left.columns(), *left.columns(), 3);
      this->expect_sum(product(product(left, b), transposed(left, true)), false,
                       [&](const scale<T>& s, T* c, int layout, I ldc) {
                         // Built inside the lambda because it needs the layout of the result,
                         // which changes from call to call. syprd refuses two different layouts.
                         auto middle = operand<T>(*b.rows(), *b.rows(), layout == NUQ_SPARSE_ROW_MAJOR ? 'c' : 'f', 6);
                         for (index_t i = 0; i < *b.rows(); ++i)
                           for (index_t j = 0; j < *b.rows(); ++j) middle(i, j) = b(i, j);
                         return call::syprd(operation, x.handle(), middle.data(), layout, static_cast<I>(middle.ld()), s.alpha,
                                            s.beta, c, layout, ldc);
                       });
    }
}

TYPED_TEST(DenseResults, Refusals) {
  NUQ_HANDLE_TYPES;
  const matrix_under_test<T, I> a(some_entries<T>(4, 6, 1), {.format = storage_format::csr}),
      columns(some_entries<T>(6, 4, 1), {.format = storage_format::csc}),
      odd_blocks(some_entries<T>(4, 4, 1), {.format = storage_format::bsr, .base = 1, .block_size = 2});
  std::vector<T> c(36, T{7});
  const int by_rows = NUQ_SPARSE_ROW_MAJOR, as_is = NUQ_SPARSE_AS_IS;
  const auto multiply = [&](const auto& x, const auto& y) {
    return call::spmmd(as_is, x.handle(), y.handle(), by_rows, c.data(), 6);
  };
  // 4 by 6 times 4 by 6 doesn't fit, which makes the arguments invalid. The next two products
  // would fit, but their storage isn't supported: rows with columns, and blocks that count from 1
  // with the layout left at its default.
  EXPECT_EQ(multiply(a, a), NUQ_SPARSE_INVALID);
  EXPECT_EQ(multiply(a, columns), NUQ_SPARSE_NOT_SUPPORTED);
  EXPECT_EQ(multiply(odd_blocks, odd_blocks), NUQ_SPARSE_NOT_SUPPORTED);
  EXPECT_EQ(call::spmmd(as_is, a.handle(), nullptr, by_rows, c.data(), 6), NUQ_SPARSE_MISSING);
  EXPECT_EQ(call::syrkd(as_is, columns.handle(), T{1}, T{}, c.data(), by_rows, 6), NUQ_SPARSE_NOT_SUPPORTED);
  EXPECT_EQ(call::syprd(as_is, a.handle(), c.data(), by_rows, 6, T{1}, T{}, c.data(), NUQ_SPARSE_COLUMN_MAJOR, 6),
            NUQ_SPARSE_NOT_SUPPORTED);
  // The refused calls mustn't have written to the result, nor syprd to c as its middle matrix.
  EXPECT_EQ(c, std::vector<T>(36, T{7}));
  with_each_allocation_failing([&] {
    // The transpose of a times a is 6 by 6 and fits into c. An allocation that fails may come back
    // as either of two errors.
    const int status = call::spmmd(NUQ_SPARSE_TRANSPOSED, a.handle(), a.handle(), by_rows, c.data(), 6);
    EXPECT_TRUE(status == 0 || status == NUQ_SPARSE_INTERNAL || status == NUQ_SPARSE_NO_MEMORY) << status;
  });
}

}  // namespace
}  // namespace nuq::test
