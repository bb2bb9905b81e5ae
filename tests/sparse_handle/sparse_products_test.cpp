/*
 * Checks products and sums of sparse matrices, mostly by comparing them exactly with dense
 * arithmetic on small matrices. Products of two factors (spmm, sp2m), with the own transpose
 * (syrk) and of three factors (sypr) arrive in a new handle, which expect_product compares, checks
 * for sorted lines and destroys. expect_steps repeats a product through several sequences of
 * requests that complete one handle. Other tests spread the entries of small matrices over very
 * many lines or columns and compare with the small result instead. The rest covers failing
 * allocations, operands that don't fit and more entries than an index can count.
 */
#include "sparse_handle/sparse_products/two_stage.hpp"
#include "sparse_handle/storage/order.hpp"
#include "sparse_handle/support/factors.hpp"
#include "sparse_handle/support/products.hpp"
#include "support/switches.hpp"

// Products of two and three sparse matrices against dense ones, at once and in steps.
namespace nuq::test {
namespace {

// What syrk keeps: whole blocks on the diagonal.
template <class T>
matrix<T> upper_half(matrix<T> a, index_t block_size) {
  // i / block_size * block_size is the first column of the diagonal block in row i. For i = 5 and
  // blocks of 2 it is 4, so columns 0 to 3 are cleared while 4 and 5 stay, though 4 lies below the
  // diagonal.
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < i / block_size * block_size; ++j) a(i, j) = T{};
  return a;
}

template <class Pair>
class SparseProducts : public handle_test<Pair> {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
  using call = api<T, I>;
  using handle = sparse_matrix_handle<I>;

  // make(request, &handle), in every sequence of steps: each must leave the same product in sorted lines.
  template <class Make>
  static void expect_steps(const matrix<T>& expected, const Make& make) {
    // The third sequence asks for the rest twice: the second time the product is already complete
    // and must come out the same.
    const std::vector<int> sequences[] = {{NUQ_SPARSE_WHOLE},
                                          {NUQ_SPARSE_ROW_POINTER, NUQ_SPARSE_REST},
                                          {NUQ_SPARSE_WHOLE_PATTERN, NUQ_SPARSE_REST, NUQ_SPARSE_REST},
                                          {NUQ_SPARSE_ROW_POINTER, NUQ_SPARSE_REST_OF_PATTERN, NUQ_SPARSE_REST}};
    for (const auto& sequence : sequences) {
      SCOPED_TRACE(testing::PrintToString(sequence));
      // One pointer goes through all steps of a sequence, so a later request finds the handle of
      // the first. It starts as null for each sequence, since expect_product destroys the finished
      // handle.
      handle* result = nullptr;
      for (const int request : sequence) ASSERT_EQ(make(request, &result), 0);
      expect_product(expected, result);
    }
  }
  static void expect_product(const matrix<T>& expected, handle* result) {
    // There is no tolerance, so the inputs need numbers whose products and sums aren't rounded.
    EXPECT_EQ(dense_of<T>(result), expected);
    const storage_record<T, I>& record = *typed<T>(result)->storage;
    for (I line = 0; line < record.lines(); ++line) {
      // starts count from the base, so the pointer is moved back by it: with base 1 the first
      // entry has position 1. Taking starts[line + 1] as the end of a line also demands a result
      // without gaps.
      const I* const indices = record.indices.get() - record.base;
      EXPECT_TRUE(std::is_sorted(indices + record.starts[line], indices + record.starts[line + 1]));
      // is_sorted lets equal neighbours pass. This finds them, so the indices of a line must rise
      // strictly and no entry may be stored twice.
      EXPECT_EQ(std::adjacent_find(indices + record.starts[line], indices + record.starts[line + 1]),
                indices + record.starts[line + 1]);
    }
    // Takes the handle over: callers mustn't use `result` afterwards.
    call::destroy(result);
  }
};
TYPED_TEST_SUITE(SparseProducts, handle_types);

// Pairs of storages: other bases, gaps, blocks of other layouts.
std::vector<std::pair<storage_case, storage_case>> pairs() {
  using enum storage_format;
  // Blocks of 2 need even sizes, so a test that goes through these pairs has to choose its rows
  // and columns accordingly.
  const storage_case by_rows{.format = bsr, .block_size = 2},
      by_columns{.format = bsr, .base = 1, .block_size = 2, .block_layout = NUQ_SPARSE_COLUMN_MAJOR, .gaps = true};
  const storage_case rows{.format = csr}, with_gaps{.format = csr, .base = 1, .gaps = true};
  return {{rows, with_gaps},  {with_gaps, rows},     {with_gaps, with_gaps}, {{.format = csc}, {.format = csc, .base = 1}},
          {by_rows, by_rows}, {by_rows, by_columns}, {by_columns, by_rows},  {by_columns, by_columns}};
}

TYPED_TEST(SparseProducts, OfTwo) {
  NUQ_HANDLE_TYPES;
  for (const auto& [case_a, case_b] : pairs())
    for (const int of_a : every_operation)
      for (const int of_b : every_operation)
        for (const int threads : {1, 3}) {
          SCOPED_TRACE(testing::Message() << case_a << " * " << case_b << ", " << of_a << ", " << of_b);
          const with_threads use(threads);
          // The sizes are swapped where an operation transposes, so that the factors are 12 by 16
          // and 16 by 10 once it is applied, and the product is 12 by 10.
          const auto a = of_a == NUQ_SPARSE_AS_IS ? some_entries<T>(12, 16, 1) : some_entries<T>(16, 12, 1);
          const auto b = of_b == NUQ_SPARSE_AS_IS ? some_entries<T>(16, 10, 2) : some_entries<T>(10, 16, 2);
          const matrix_under_test<T, I> x(a, case_a), y(b, case_b);
          this->expect_steps(product(apply(of_a, a), apply(of_b, b)), [&](int request, auto** c) {
            return call::sp2m(of_a, as_stored, x.handle(), of_b, as_stored, y.handle(), request, c);
          });
        }
}

// One thread learns from a few rows how much room all need: here the one in the middle misleads it.
TYPED_TEST(SparseProducts, OfRowsThatNeedMoreRoomThanExpected) {
  NUQ_HANDLE_TYPES;
  matrix<T> a(12, 12), b(12, 12);
  for (index_t i = 0; i < 12; ++i) {
    // Each row but 6 picks one full row of b and so needs 12 entries. Row 6 picks rows 0 to 5 of
    // b, which hold only column 0, and its six products fall together into one entry, 1 + 2 + ...
    // + 6 = 21.
    a(i, i == 6 ? 0 : 6 + i % 6) = T{2};
    for (index_t j = 0; j < 12; ++j) {
      // Also replaces the 2 just put at a(6, 0), so row 6 ends up with ones in columns 0 to 5.
      if (j < 6) a(6, j) = T{1};
      if (i >= 6 || j == 0) b(i, j) = static_cast<T>(i + j + 1);
    }
  }
  const with_threads use(1);
  const matrix_under_test<T, I> x(a, {}), y(b, {.base = 1});
  sparse_matrix_handle<I>* c = nullptr;
  ASSERT_EQ(call::spmm(NUQ_SPARSE_AS_IS, x.handle(), y.handle(), &c), 0);
  this->expect_product(product(a, b), c);
}

// As on a grid, each row meets its columns as the one before does, not in order, but for two: one of them has the same first
// and last column.
TYPED_TEST(SparseProducts, OfRowsThatRepeatEachOther) {
  NUQ_HANDLE_TYPES;
  matrix<T> a(30, 33), b(33, 38);
  // Row i takes rows i and i + 3 of b and gets columns i, i + 3, i + 5 and i + 8, so row 11 has
  // 11, 14, 16 and 19. Row 12 takes row 14 in place of 15 and gets 12, 14, 17 and 19, which isn't
  // row 11 moved on by one.
  for (index_t i = 0; i < 30; ++i) a(i, i) = T{2}, a(i, i == 12 ? i + 2 : i + 3) = static_cast<T>(i + 1);
  // Row 20 of the product takes rows 20 and 23 of b. Moved on from row 19 it would have columns
  // 20, 23, 25 and 28, but row 23 begins at column 24, which gives 20, 24, 25 and 28: the ends
  // agree and only an inner column differs.
  for (index_t i = 0; i < 33; ++i) b(i, i == 23 ? i + 1 : i) = T{3}, b(i, i + 5) = static_cast<T>(i + 2);
  const with_threads use(1);
  const matrix_under_test<T, I> x(a, {}), y(b, {.base = 1});
  sparse_matrix_handle<I>* c = nullptr;
  ASSERT_EQ(call::spmm(NUQ_SPARSE_AS_IS, x.handle(), y.handle(), &c), 0);
  this->expect_product(product(a, b), c);
}

TYPED_TEST(SparseProducts, WithTheOwnTranspose) {
  NUQ_HANDLE_TYPES;
  for (const auto& [case_a, other] : pairs())
    for (const int operation : every_operation)
      for (const int threads : {1, 3}) {
        if (case_a.format == storage_format::csc) continue;
        SCOPED_TRACE(testing::Message() << case_a << ", " << operation);
        const with_threads use(threads);
        // t is made the same way for every operation, unlike in OfThree, where the type of the
        // middle matrix decides.
        const auto a = some_entries<T>(12, 16, 1), t = transposed(a, true);
        const matrix_under_test<T, I> x(a, case_a);
        sparse_matrix_handle<I>* c = nullptr;
        ASSERT_EQ(call::syrk(operation, x.handle(), &c), 0);
        // As it stands, a is 12 by 16 and the result 12 by 12; the other operations put t first
        // and give 16 by 16. upper_half then drops the part that syrk doesn't store.
        this->expect_product(upper_half(operation == NUQ_SPARSE_AS_IS ? product(a, t) : product(t, a), case_a.block_size), c);
      }
}

TYPED_TEST(SparseProducts, OfThree) {
  NUQ_HANDLE_TYPES;
  for (const auto& [case_a, case_b] : pairs())
    for (const int operation : every_operation)
      for (const nuq_sparse_descriptor of :
           {nuq_sparse_descriptor{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT},
            nuq_sparse_descriptor{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_UNIT},
            nuq_sparse_descriptor{NUQ_SPARSE_HERMITIAN, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT}}) {
        if (case_a.format == storage_format::csc) continue;
        SCOPED_TRACE(testing::Message() << case_a << " * " << case_b << ", " << operation << ", " << of.type);
        const with_threads use(3);
        const bool as_is = operation == NUQ_SPARSE_AS_IS;
        // The outer matrix turns with the operation so that it fits the 10 by 10 one in the
        // middle, and the result is 6 by 6 either way.
        const auto a = as_is ? some_entries<T>(6, 10, 1) : some_entries<T>(10, 6, 1), b = some_entries<T>(10, 10, 2);
        // whole is the matrix that the descriptor means, made from the named triangle, so b itself
        // needn't be symmetric. The transposed and the conjugated operation share one expected
        // product, since only the type decides about t. Both triangles are expected, unlike for
        // syrk.
        const auto t = transposed(a, of.type == NUQ_SPARSE_HERMITIAN), whole = meant(NUQ_SPARSE_AS_IS, of, b);
        const matrix_under_test<T, I> x(a, case_a), y(b, case_b);
        this->expect_steps(as_is ? product(product(a, whole), t) : product(product(t, whole), a), [&](int request, auto** c) {
          return call::sypr(operation, x.handle(), y.handle(), of, c, request);
        });
      }
}

// The same entries far apart, with lines and columns without any between them.
template <class T, class I>
struct spread_matrix {
  // Needs a record without gaps, as the end of each line is taken from the start of the next.
  // Starts and indices are copied, while the values are passed on from the record itself.
  spread_matrix(const storage_record<T, I>& of, I step)
      : starts(of.rows * step + 1), indices(of.indices.get(), of.indices.get() + of.entries()) {
    for (I line = 0; line < of.rows * step; ++line) starts[line + 1] = of.starts[line / step + 1];
    starts[0] = of.base;
    // The base comes off before the scaling and is put back after it: in base 1 with step 65000,
    // index 3 becomes 2 * 65000 + 1 = 130001.
    for (I& index : indices) index = (index - of.base) * step + of.base;
    const I rows = of.rows * step, columns = of.columns * step;
    if (of.format == storage_format::bsr)
      api<T, I>::create_bsr(&handle, of.base, of.block_layout ? NUQ_SPARSE_COLUMN_MAJOR : NUQ_SPARSE_ROW_MAJOR, rows, columns,
                            of.block_size, starts.data(), starts.data() + 1, indices.data(), of.values.get());
    else
      api<T, I>::create_csr(&handle, of.base, rows, columns, starts.data(), starts.data() + 1, indices.data(), of.values.get());
  }
  // The body runs before the members are destroyed, so the handle goes before the arrays it was
  // made from.
  ~spread_matrix() { api<T, I>::destroy(handle); }

  sparse_matrix_handle<I>* handle = nullptr;
  std::vector<I> starts, indices;
};

TEST(SparseResults, OfFewEntriesAmongVeryManyLines) {
  using T = double;
  using I = std::int32_t;
  using call = api<T, I>;
  auto a = some_entries<T>(8, 10, 1);
  const auto b = some_entries<T>(10, 10, 2);
  // In blocks of 2 these columns make up block column 2, and rows 2 and 3 make up block row 1, so
  // both storages have an unused line of B and an empty line of A.
  for (index_t i = 0; i < 8; ++i) a(i, 4) = a(i, 5) = T{};  // B has lines that A doesn't meet
  for (index_t j = 0; j < 10; ++j) a(2, j) = a(3, j) = T{};
  const nuq_sparse_descriptor symmetric{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT};
  const with_threads use(3);
  for (const storage_case& c : {storage_case{.base = 1}, {.format = storage_format::bsr, .block_size = 2}}) {
    const matrix_under_test<T, I> x(a, c), y(b, c);
    // The factor block_size keeps the number of lines equal in both storages: 8 * 65000 rows and 4
    // * 130000 block rows are both 520000.
    const I step = 65000 * c.block_size;
    const spread_matrix<T, I> far_x(*typed<T>(x.handle())->storage, step), far_y(*typed<T>(y.handle())->storage, step);
    // Spreading doesn't change which entries meet, so the far result must be the near one spread
    // by the same step, with equal values in the same order. No dense matrix of the large size is
    // needed.
    const auto expect_spread = [&](const auto& multiply) {
      sparse_matrix_handle<I>*near = nullptr, *far = nullptr;
      ASSERT_EQ(multiply(x.handle(), y.handle(), &near), 0);
      ASSERT_EQ(multiply(far_x.handle, far_y.handle, &far), 0);
      const spread_matrix<T, I> expected(*typed<T>(near)->storage, step);
      const storage_record<T, I>& result = *typed<T>(far)->storage;
      EXPECT_EQ(std::vector<I>(result.starts.get(), result.starts.get() + result.rows + 1), expected.starts);
      EXPECT_EQ(std::vector<I>(result.indices.get(), result.indices.get() + result.entries()), expected.indices);
      // Each entry of a blocked result carries block_size * block_size values.
      EXPECT_TRUE(std::equal(result.values.get(), result.values.get() + result.entries() * c.block_size * c.block_size,
                             typed<T>(near)->storage->values.get()));
      call::destroy(near), call::destroy(far);
    };
    for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_CONJUGATED}) {
      SCOPED_TRACE(testing::Message() << c << ", " << operation);
      expect_spread([&](auto* first, auto*, auto** to) { return call::syrk(operation, first, to); });
      if (operation == NUQ_SPARSE_AS_IS)
        expect_spread([&](auto* first, auto* second, auto** to) {
          return call::sypr(operation, first, second, symmetric, to, NUQ_SPARSE_WHOLE);
        });
    }
  }
}

TEST(SparseResults, OfFewEntriesInVeryManyColumns) {
  using call = api<double, int>;
  constexpr int step = 130000;
  const matrix_under_test<double, int> x(some_entries<double>(8, 10, 1), {.base = 1});
  const matrix_under_test<double, int> y(some_entries<double>(10, 10, 2), {.base = 1});
  const storage_record<double, int>& stored = *typed<double>(y.handle())->storage;
  std::vector<int> columns(stored.indices.get(), stored.indices.get() + stored.entries());
  // Columns count from 1, so 3 becomes 2 * 130000 + 1 = 260001. The rows stay where they are,
  // which lets the far handle use the starts and values of y.
  for (int& column : columns) column = (column - 1) * step + 1;
  sparse_matrix_handle<int>* far_y = nullptr;
  call::create_csr(&far_y, 1, 10, 10 * step, stored.starts.get(), stored.starts.get() + 1, columns.data(), stored.values.get());
  const with_threads use(3);
  for (const auto& steps : {std::vector<int>{NUQ_SPARSE_WHOLE},
                            {NUQ_SPARSE_ROW_POINTER, NUQ_SPARSE_REST},
                            {NUQ_SPARSE_WHOLE_PATTERN, NUQ_SPARSE_REST}}) {
    SCOPED_TRACE(testing::PrintToString(steps));
    sparse_matrix_handle<int>*near = nullptr, *far = nullptr;
    // Both products go through the steps side by side, each keeping its own handle between the
    // requests.
    for (const int request : steps) {
      const auto multiply = [&](auto* right, auto** to) {
        return call::sp2m(NUQ_SPARSE_AS_IS, as_stored, x.handle(), NUQ_SPARSE_AS_IS, as_stored, right, request, to);
      };
      ASSERT_EQ(multiply(y.handle(), &near), 0);
      ASSERT_EQ(multiply(far_y, &far), 0);
    }
    const storage_record<double, int>&expected = *typed<double>(near)->storage, &result = *typed<double>(far)->storage;
    // Has to hold before the loop: equal starts mean equal numbers of entries, so that `result`
    // can be read at each i.
    ASSERT_TRUE(std::equal(expected.starts.get(), expected.starts.get() + 9, result.starts.get()));
    for (int i = 0; i < expected.entries(); ++i) {
      EXPECT_EQ(result.indices[i], (expected.indices[i] - 1) * step + 1);
      EXPECT_EQ(result.values[i], expected.values[i]);
    }
    call::destroy(near), call::destroy(far);
  }
  call::destroy(far_y);
}

TEST(SparseResults, SumsOfSortedRowsNeedNoMemoryForEachColumn) {
  using call = api<double, int>;
  constexpr int far = 1'999'999'999;
  // Both matrices share the starts and the ones. Column `far` makes them 2000000000 wide, which
  // still fits an int.
  int starts[] = {0, 3}, twice_in_a[] = {5, 5, far}, twice_in_b[] = {5, 7, 7};
  double ones[] = {1, 1, 1};
  sparse_matrix_handle<int>*a = nullptr, *b = nullptr, *c = nullptr;
  call::create_csr(&a, 0, 1, far + 1, starts, starts + 1, twice_in_a, ones);
  call::create_csr(&b, 0, 1, far + 1, starts, starts + 1, twice_in_b, ones);
  // Set only once the operands exist. An array with an element for each of the two billion columns
  // would go beyond this limit, so add has to do without one.
  const with<std::int64_t> little_memory(controls().fail_every_larger, 1 << 20);
  ASSERT_EQ(call::add(NUQ_SPARSE_AS_IS, a, 1.0, b, &c), 0);
  const storage_record<double, int>& sum = *typed<double>(c)->storage;
  // Three fives become two, and both sevens stay: the 5 of b joins one of those in a, while
  // entries repeated within one operand are left as they are.
  EXPECT_EQ(std::vector(sum.indices.get(), sum.indices.get() + sum.entries()), (std::vector{5, 5, 7, 7, far}));
  for (auto* handle : {a, b, c}) call::destroy(handle);
}

TEST(SparseResults, DenseOnesOfFewEntriesInVeryManyColumns) {
  const matrix_under_test<double, int> near(some_entries<double>(8, 10, 1), {.base = 1});
  const storage_record<double, int>& stored = *typed<double>(near.handle())->storage;
  std::vector<int> columns(stored.indices.get(), stored.indices.get() + stored.entries());
  // A product with the own transpose depends on which rows share columns, not on where these lie,
  // so moving them apart must leave all 64 numbers unchanged.
  for (int& column : columns) column = (column - 1) * 130000 + 1;
  sparse_matrix_handle<int>* far = nullptr;
  nuq_sparse_d_create_csr_i4(&far, 1, 8, 1300000, stored.starts.get(), stored.starts.get() + 1, columns.data(),
                             stored.values.get());
  const with_threads use(3);
  for (const double alpha : {1.0, 2.0}) {
    std::vector<double> expected(64, 3), c = expected;
    ASSERT_EQ(nuq_sparse_d_syrkd_i4(NUQ_SPARSE_AS_IS, near.handle(), alpha, 2, expected.data(), NUQ_SPARSE_ROW_MAJOR, 8), 0);
    ASSERT_EQ(nuq_sparse_d_syrkd_i4(NUQ_SPARSE_AS_IS, far, alpha, 2, c.data(), NUQ_SPARSE_ROW_MAJOR, 8), 0);
    EXPECT_EQ(c, expected);
  }
  nuq_sparse_destroy_i4(far);

  // The last row stands in front of a long first one.
  constexpr int length = 100'000;
  // Row 0 takes positions 1 to 100000 and row 1 position 0. The end of the last row is therefore 1
  // and says nothing about the number of entries, which is 100001.
  int starts[] = {1, 0}, ends[] = {length + 1, 1};
  std::vector<int> apart(length + 1);
  for (int i = 0; i < length; ++i) apart[i + 1] = 13 * i;
  std::vector<double> ones(length + 1, 1);
  nuq_sparse_d_create_csr_i4(&far, 0, 2, 13 * length, starts, ends, apart.data(), ones.data());
  double c[4] = {};
  ASSERT_EQ(nuq_sparse_d_syrkd_i4(NUQ_SPARSE_AS_IS, far, 1, 0, c, NUQ_SPARSE_ROW_MAJOR, 2), 0);
  // Row 0 times itself adds up 100000 ones. The rows share only column 0, which gives the 1 beside
  // it, and the element below the diagonal stays 0.
  EXPECT_EQ(std::vector(c, c + 4), (std::vector<double>{length, 1, 0, 1}));
  nuq_sparse_destroy_i4(far);
}

template <class T>
matrix<T> sum(T alpha, const matrix<T>& a, const matrix<T>& b) {
  // alpha scales a, not b. The sizes are taken from b alone, so a must have the same.
  matrix<T> c = b;
  for (index_t i = 0; i < *c.rows(); ++i)
    for (index_t j = 0; j < *c.columns(); ++j) c(i, j) += alpha * a(i, j);
  return c;
}

TYPED_TEST(SparseProducts, SumsOfTwo) {
  NUQ_HANDLE_TYPES;
  auto storages = pairs();
  const storage_case in_order{.base = 1, .sorted = true}, rising{.sorted = true, .repeated = false},
      with_gaps{.base = 1, .gaps = true, .sorted = true, .repeated = false};
  storages.insert(storages.end(), {{in_order, in_order}, {in_order, rising}, {rising, with_gaps}});
  for (const auto& [case_a, case_b] : storages)
    for (const int operation : every_operation)
      for (const int threads : {1, 3}) {
        SCOPED_TRACE(testing::Message() << case_a << " + " << case_b << ", " << operation);
        const with_threads use(threads);
        // Stored the other way round for the operations that transpose, so that both terms are 12
        // by 16.
        const auto a = operation == NUQ_SPARSE_AS_IS ? some_entries<T>(12, 16, 1) : some_entries<T>(16, 12, 1);
        const auto b = some_entries<T>(12, 16, 2);
        const matrix_under_test<T, I> x(a, case_a), y(b, case_b);
        sparse_matrix_handle<I>* c = nullptr;
        const bool by_columns = case_a.format == storage_format::csc;
        ASSERT_EQ(call::add(operation, x.handle(), T{3}, y.handle(), &c), by_columns ? NUQ_SPARSE_NOT_SUPPORTED : 0);
        // A refused sum leaves no handle to look into, so the checks below must be skipped.
        if (by_columns) continue;
        EXPECT_EQ(dense_of<T>(c), sum(T{3}, apply(operation, a), b));
        const auto& record = *typed<T>(c)->storage;
        // A sorted result may lack the mark, but where the mark is set the lines really have to be
        // in order.
        EXPECT_TRUE(!record.sorted || is_sorted(view_of(record)));
        // With b in order the mark is required, unless a is taken as it stands and isn't in order
        // itself. An unsorted a that is transposed therefore has to give sorted lines too.
        if (case_b.sorted) EXPECT_TRUE(record.sorted || (operation == NUQ_SPARSE_AS_IS && !case_a.sorted));
        call::destroy(c);
      }
}

// The plain product of infinite complex numbers isn't a number.
TYPED_TEST(SparseProducts, SumsKeepInfiniteNumbers) {
  NUQ_HANDLE_TYPES;
  constexpr auto infinity = std::numeric_limits<real_of<T>>::infinity();
  auto a = some_entries<T>(12, 12, 1);
  // With alpha = 1 + 0i the plain formula gives 1 * inf - 0 * inf for the real part, which is NaN,
  // and a NaN would fail the equality below.
  a(3, 4) = a(8, 0) = make_value<T>(infinity, infinity);
  for (const storage_case& c : {storage_case{.repeated = false}, storage_case{.sorted = true, .repeated = false}})
    for (const int threads : {1, 3}) {
      const with_threads use(threads);
      const matrix_under_test<T, I> x(a, c), y(some_entries<T>(12, 12, 2), c);
      sparse_matrix_handle<I>* sum = nullptr;
      ASSERT_EQ(call::add(NUQ_SPARSE_AS_IS, x.handle(), T{1}, y.handle(), &sum), 0);
      // The local handle hides the function of the same name, hence the full qualification.
      EXPECT_EQ(dense_of<T>(sum), ::nuq::test::sum(T{1}, a, some_entries<T>(12, 12, 2))) << c << ", threads " << threads;
      call::destroy(sum);
    }
}

TYPED_TEST(SparseProducts, SumsOfUnequalSizesLeaveTheCallersHandle) {
  NUQ_HANDLE_TYPES;
  const matrix_under_test<T, I> x(some_entries<T>(8, 6, 1), {}), y(some_entries<T>(8, 8, 2), {});
  for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED}) {
    // c starts as the handle of y to show whether a refused call overwrites the caller's pointer.
    // As it stands, x is 8 by 6 and differs from y in its columns; transposed it is 6 by 8 and
    // differs in its rows.
    sparse_matrix_handle<I>* c = y.handle();
    EXPECT_EQ(call::add(operation, x.handle(), T{3}, y.handle(), &c), NUQ_SPARSE_INVALID);
    EXPECT_EQ(c, y.handle());
  }
}

// Rows of equal columns have a way of their own.
TYPED_TEST(SparseProducts, SumsWithItself) {
  NUQ_HANDLE_TYPES;
  // Square, so that a can also be added to its own transpose.
  const auto a = some_entries<T>(8, 8, 1);
  const with_threads use(3);
  for (const storage_case& storage : {storage_case{}, storage_case{.base = 1, .sorted = true},
                                      storage_case{.format = storage_format::bsr, .block_size = 2, .sorted = true}})
    for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED}) {
      SCOPED_TRACE(testing::Message() << storage << ", " << operation);
      const matrix_under_test<T, I> x(a, storage);
      // Each round must end with the full sum or with no handle at all: a half-made one would show
      // up as a c that isn't null.
      with_each_allocation_failing([&] {
        sparse_matrix_handle<I>* c = nullptr;
        const int status = call::add(operation, x.handle(), T{3}, x.handle(), &c);
        if (status == 0)
          EXPECT_EQ(dense_of<T>(c), sum(T{3}, apply(operation, a), a));
        else
          EXPECT_TRUE(status == NUQ_SPARSE_NO_MEMORY && !c);
        call::destroy(c);
      });
    }
}

TYPED_TEST(SparseProducts, FailuresLoseNothing) {
  NUQ_HANDLE_TYPES;
  const auto a = some_entries<T>(8, 8, 1);
  const matrix_under_test<T, I> x(a, {.format = storage_format::csr});
  const nuq_sparse_descriptor symmetric{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_UNIT};
  const auto expected = product(a, a);
  const with_threads use(3);
  with_each_allocation_failing([&] {
    sparse_matrix_handle<I>*c = nullptr, *square = nullptr, *triple = nullptr;
    int status = call::sp2m(NUQ_SPARSE_AS_IS, as_stored, x.handle(), NUQ_SPARSE_AS_IS, as_stored, x.handle(),
                            NUQ_SPARSE_ROW_POINTER, &c);
    // c alone has to tell whether there is something to go on with.
    EXPECT_EQ(status == 0, c != nullptr);
    // A second try finds the row pointer that the first one has read.
    for (int tries = status = NUQ_SPARSE_NO_MEMORY; c && status != 0 && tries > 0; --tries)
      status =
          call::sp2m(NUQ_SPARSE_AS_IS, as_stored, x.handle(), NUQ_SPARSE_AS_IS, as_stored, x.handle(), NUQ_SPARSE_REST, &c);
    // Once the row pointer exists, the tries must complete the product, so a failed
    // NUQ_SPARSE_REST mustn't spoil the handle. status was set to NUQ_SPARSE_NO_MEMORY so that the
    // loop runs at least once, and the same value limits the number of tries.
    if (c) {
      EXPECT_EQ(status, 0);
      EXPECT_EQ(dense_of<T>(c), expected);
    }
    // These are asked for in one step, so there is nothing to take up again: they succeed or
    // report the lack of memory, and no other status will do.
    for (const int each : {call::syrk(NUQ_SPARSE_TRANSPOSED, x.handle(), &square),
                           call::sypr(NUQ_SPARSE_AS_IS, x.handle(), x.handle(), symmetric, &triple, NUQ_SPARSE_WHOLE)})
      EXPECT_TRUE(each == 0 || each == NUQ_SPARSE_NO_MEMORY) << each;
    for (auto* handle : {c, square, triple}) call::destroy(handle);
  });
}

TYPED_TEST(SparseProducts, UnfitOperandsAreRefused) {
  NUQ_HANDLE_TYPES;
  const matrix_under_test<T, I> a(some_entries<T>(4, 6, 1), {}),
      blocks(some_entries<T>(6, 6, 1), {.format = storage_format::bsr, .block_size = 2});
  const matrix_under_test<T, I> empty(matrix<T>(0, 4), {.sorted = true});
  sparse_matrix_handle<I>* c = nullptr;
  const auto multiply = [&](const auto& x, const auto& y) { return call::spmm(NUQ_SPARSE_AS_IS, x.handle(), y.handle(), &c); };
  EXPECT_EQ(multiply(a, a), NUQ_SPARSE_INVALID);
  // Here the sizes fit, 4 by 6 and 6 by 6, so it is the mixture of formats that is refused. The
  // product of a with itself fails earlier because 6 columns would meet 4 rows.
  EXPECT_EQ(multiply(a, blocks), NUQ_SPARSE_NOT_SUPPORTED);
  EXPECT_EQ(call::spmm(NUQ_SPARSE_AS_IS, a.handle(), nullptr, &c), NUQ_SPARSE_MISSING);
  // Transposing the second factor makes the sizes fit, which leaves the triangular descriptor as
  // the reason to refuse.
  EXPECT_EQ(call::sp2m(NUQ_SPARSE_AS_IS, {NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT}, a.handle(),
                       NUQ_SPARSE_TRANSPOSED, as_stored, a.handle(), NUQ_SPARSE_WHOLE, &c),
            NUQ_SPARSE_NOT_SUPPORTED);
  const nuq_sparse_descriptor no_triangle{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_FULL, NUQ_SPARSE_NON_UNIT};
  EXPECT_EQ(call::sypr(NUQ_SPARSE_AS_IS, blocks.handle(), blocks.handle(), no_triangle, &c, NUQ_SPARSE_WHOLE),
            NUQ_SPARSE_INTERNAL);
  // None of the refused calls may have stored a handle.
  EXPECT_EQ(c, nullptr);
  // A matrix without rows is a proper operand: 0 by 4 times 4 by 6 gives 0 by 6, and the result
  // still has to know its columns.
  ASSERT_EQ(multiply(empty, a), 0);
  EXPECT_EQ(std::tuple(c->rows, c->columns), std::tuple(0, 6));
  call::destroy(c);
}

// Every product and sum counts its rows like that.
TEST(SparseResults, HaveAsManyEntriesAsTheIndicesCanCount) {
  int *starts = nullptr, *columns = nullptr;
  double* values = nullptr;
  // Fills lengths[1] to lengths[3] and returns 0 for success. Three rows of 2^30 entries make
  // 3221225472, beyond the largest int, 2147483647; the first two alone, 2^31, are already one too
  // many.
  const auto count = [](int* lengths) { return std::fill_n(lengths + 1, 3, 1 << 30), 0; };
  EXPECT_EQ((make_in_steps<double, int>(NUQ_SPARSE_ROW_POINTER, 3, 1, {0, &values, &columns, &starts}, count,
                                        [](auto...) { return 0; })),
            NUQ_SPARSE_INTERNAL);
  // The failure has to come before anything is handed over, so the caller has nothing to free.
  EXPECT_EQ(starts, nullptr);
}

}  // namespace
}  // namespace nuq::test
