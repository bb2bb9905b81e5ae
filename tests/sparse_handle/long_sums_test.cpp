/*
 * Runs the different products on matrices whose result comes down to one long sum, and compares
 * that with the exact total. The fixture holds arrays of ones, zeros and ascending numbers, which
 * `make` and the tests combine into such matrices. These arrays are shared by the handles of a
 * test, so they live as long as the fixture, and a test that needs other `values` changes them
 * before it makes a handle.
 */
#include "sparse_handle/support/api.hpp"

// Sums of many terms, the first of which are so large that single precision has no digits for the others, if they join the sum
// one by one.
namespace nuq::test {
namespace {

constexpr index_t terms = 200000, large_terms = 16;
// The total is 16 * 16777216 + 199984 = 268635440. After the large terms a float sum stands at
// 2^28, where neighbours are 32 apart, so each further 1 is lost. Sixteen partial sums that take
// terms in turn would each start with a large one too.
constexpr double large = 1 << 24, total = large_terms * large + terms - large_terms;
constexpr double tolerance = 1e-4;  // of the total, of which the small terms are 7e-4
constexpr nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, NUQ_SPARSE_NON_UNIT};

template <class T>
class LongSums : public testing::Test {
 public:
  using I = std::int32_t;
  using call = api<T, I>;
  using handle = std::unique_ptr<sparse_matrix_handle<I>, decltype(call::destroy)>;

  const with_threads on_one{1};  // the others would have sums of their own
  // The widest operand, for one line of 2 by 2 blocks, takes 400000 of these ones.
  std::vector<T> ones = std::vector<T>(3 * terms, T{1}), values = std::vector<T>(terms, T{1});
  // `counts` runs from 0 to `terms` inclusive, so it serves both as ascending indices and as the
  // bounds of lines with one entry each.
  std::vector<I> zeros = std::vector<I>(terms), counts = std::vector<I>(terms + 1), all{0, terms};

  LongSums() {
    std::fill_n(values.begin(), large_terms, static_cast<real_of<T>>(large));
    std::iota(counts.begin(), counts.end(), 0);
  }

  // One line with all entries, or as many lines with one entry in the same column. Blocks stand for a row beside an empty one.
  handle make(storage_format format, bool one_line) {
    sparse_matrix_handle<I>* made = nullptr;
    // CSC takes these lines as columns, so its matrix is the transpose of the others and callers
    // must choose the operation to match.
    const I lines = one_line ? 1 : terms, width = one_line ? terms : 1;
    I *const starts = one_line ? all.data() : counts.data(), *const indices = one_line ? counts.data() : zeros.data();
    if (format == storage_format::coo)
      call::create_coo(&made, 0, lines, width, terms, (one_line ? zeros : counts).data(), indices, values.data());
    else if (format == storage_format::csc)
      call::create_csc(&made, 0, width, lines, starts, starts + 1, indices, values.data());
    else if (format == storage_format::csr)
      call::create_csr(&made, 0, lines, width, starts, starts + 1, indices, values.data());
    else
      call::create_bsr(&made, 0, NUQ_SPARSE_ROW_MAJOR, lines, width, 2, starts, starts + 1, indices, blocks().data());
    return {made, call::destroy};
  }
  static void expect_total(T sum) { EXPECT_NEAR(std::real(sum) / total, 1, tolerance); }

 private:
  std::vector<T>& blocks() {
    // Entry i goes to place 4 * i, the top left of its block. The vector is a member so that it is
    // still there after `make` returns.
    blocks_.assign(4 * terms, T{});
    for (index_t i = 0; i < terms; ++i) blocks_[4 * i] = values[i];
    return blocks_;
  }
  std::vector<T> blocks_;
};
using single_types = testing::Types<float, cfloat>;
TYPED_TEST_SUITE(LongSums, single_types);

TYPED_TEST(LongSums, Products) {
  using T = TypeParam;
  using call = typename TestFixture::call;
  for (const storage_format format : {storage_format::csr, storage_format::csc, storage_format::coo, storage_format::bsr})
    for (const bool one_line : {true, false})
      for (const bool is_prepared : {false, true}) {
        SCOPED_TRACE(testing::Message() << "format " << static_cast<int>(format) << (one_line ? ", one line" : ", one column")
                                        << (is_prepared ? ", prepared" : ""));
        const auto a = this->make(format, one_line);
        // A stored row is used as it is and a stored column transposed, so y[0] is the long sum in
        // each combination.
        const int operation = one_line == (format == storage_format::csc) ? NUQ_SPARSE_TRANSPOSED : NUQ_SPARSE_AS_IS;
        if (is_prepared) {
          call::set_mv_hint(a.get(), operation, general, 1000);
          call::optimize(a.get());
        }
        std::vector<T> y(6);
        ASSERT_EQ(call::mv(operation, T{1}, a.get(), general, this->ones.data(), T{}, y.data()), 0);
        this->expect_total(y[0]);
        // Beta is zero, so the result of `mv` still in y doesn't count.
        ASSERT_EQ(call::mm(operation, T{1}, a.get(), general, NUQ_SPARSE_ROW_MAJOR, this->ones.data(), 1, 1, T{}, y.data(), 1),
                  0);
        this->expect_total(y[0]);
      }
}

// Only one column of a square matrix is full: nothing but its entries tells that its sum is long.
TYPED_TEST(LongSums, FullColumnAmongOthers) {
  using T = TypeParam;
  using I = typename TestFixture::I;
  using call = typename TestFixture::call;
  std::vector<I> starts{0}, indices;
  std::vector<T> values;
  for (I i = 0; i < terms; ++i) {
    // The last line skips this entry, as its diagonal is already in the last column. That makes
    // 399999 entries, about two a line, while the last column has 200000.
    if (i + 1 < terms) indices.push_back(i), values.push_back(T{1});
    indices.push_back(terms - 1), values.push_back(this->values[i]);
    starts.push_back(static_cast<I>(indices.size()));
  }
  sparse_matrix_handle<I>* a = nullptr;
  call::create_csr(&a, 0, terms, terms, starts.data(), &starts[1], indices.data(), values.data());
  std::vector<T> y(terms);
  ASSERT_EQ(call::mv(NUQ_SPARSE_TRANSPOSED, T{1}, a, general, this->ones.data(), T{}, y.data()), 0);
  this->expect_total(y.back());
  // As the upper half of a symmetric matrix, the last column is mirrored into the last row, so the
  // same sum arises without transposing.
  ASSERT_EQ(call::mv(NUQ_SPARSE_AS_IS, T{1}, a, {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT},
                     this->ones.data(), T{}, y.data()),
            0);
  this->expect_total(y.back());
  call::destroy(a);
}

TYPED_TEST(LongSums, DotProducts) {
  using T = TypeParam;
  using call = typename TestFixture::call;
  sparse_matrix_handle<std::int32_t>* a = nullptr;
  // This is a diagonal matrix, with the same numbers as starts, ends and indices. So y equals
  // `values` for both operations, and only the dot product is a long sum.
  call::create_csr(&a, 0, terms, terms, this->counts.data(), &this->counts[1], this->counts.data(), this->values.data());
  std::vector<T> y(terms);
  for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED}) {
    T dot{};
    ASSERT_EQ(call::dotmv(operation, T{1}, a, general, this->ones.data(), T{}, y.data(), &dot), 0);
    this->expect_total(dot);
  }
  call::destroy(a);
}

TYPED_TEST(LongSums, ProductsWithTheTranspose) {
  using T = TypeParam;
  using I = typename TestFixture::I;
  using call = typename TestFixture::call;
  // The products square the entries: 4096 * 4096 = 2^24, so the total stays the same.
  std::fill_n(this->values.begin(), large_terms, static_cast<real_of<T>>(std::sqrt(large)));
  const auto expect_entry = [&](int status, sparse_matrix_handle<I>* c) {
    ASSERT_EQ(status, 0);
    this->expect_total(typed<T>(c)->storage->values[0]);
    call::destroy(c);
  };
  for (const bool one_line : {true, false}) {
    const auto a = this->make(storage_format::csr, one_line);
    // A row times its transpose, or a transposed column times the column, is a single element.
    const int operation = one_line ? NUQ_SPARSE_AS_IS : NUQ_SPARSE_TRANSPOSED;
    T c{};
    ASSERT_EQ(call::syrkd(operation, a.get(), T{1}, T{}, &c, NUQ_SPARSE_ROW_MAJOR, 1), 0);
    this->expect_total(c);
    sparse_matrix_handle<I>* product = nullptr;
    expect_entry(call::syrk(operation, a.get(), &product), product);
    // These two multiply by the matrix itself. For one row, that either doesn't fit or gives
    // 200000 by 200000 elements.
    if (one_line) continue;
    ASSERT_EQ(call::spmmd(operation, a.get(), a.get(), NUQ_SPARSE_COLUMN_MAJOR, &c, 1), 0);
    this->expect_total(c);
    expect_entry(call::spmm(operation, a.get(), a.get(), &product), product);
  }
}

// The first line has only the last entry, the other one has all of them, in the same column: the middle factor is one element.
TYPED_TEST(LongSums, ProductsAroundDenseMatrices) {
  using T = TypeParam;
  using I = typename TestFixture::I;
  using call = typename TestFixture::call;
  // The two lines share the last stored entry, which needs separate arrays for starts and ends.
  // Entries in the same place add up, so the lines amount to 1 and the total.
  I starts[] = {terms - 1, 0}, ends[] = {terms, terms};
  sparse_matrix_handle<I>* a = nullptr;
  call::create_csr(&a, 0, 2, 1, starts, ends, this->zeros.data(), this->values.data());
  for (const int layout : {NUQ_SPARSE_ROW_MAJOR, NUQ_SPARSE_COLUMN_MAJOR}) {
    T c[4]{};
    ASSERT_EQ(call::syprd(NUQ_SPARSE_AS_IS, a, this->ones.data(), layout, 1, T{1}, T{}, c, layout, 2), 0);
    // The result has 1 and total squared on its diagonal and the total beside it. Row 0, column 1
    // is place 1 by rows and place 2 by columns.
    this->expect_total(c[layout == NUQ_SPARSE_ROW_MAJOR ? 1 : 2]);
  }
  call::destroy(a);
}

}  // namespace
}  // namespace nuq::test
