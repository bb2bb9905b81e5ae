/*
 * Multiplies sparse handles with vectors and dense matrices and checks both the result and the
 * returned status. The fixture's for_each_call walks through storages, operations and descriptors,
 * pairs the handle with the dense matrix that dense_of reads from it, and passes the resulting
 * product_call to a body. The bodies work out which status a combination deserves and leave the
 * comparison to expect_mv, expect_dotmv or expect_mm. The other tests build their own matrices,
 * for large blocks, results shared between threads, bad arguments and failing allocations.
 */
#include <atomic>

#include "sparse_handle/support/products.hpp"
#include "support/teams.hpp"

// Products of a handle for which nothing has been prepared.

namespace nuq::test {
namespace {

template <class Pair>
class HandleProducts : public handle_test<Pair> {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;

  // Adds blocks stored by columns, once with base 0 and once with base 1, and a pattern without
  // values. The orders 3 and 6 divide the sides of both matrices in for_each_call: 12 is 4 or 2
  // blocks, and 6 by 18 is 2 by 6 or 1 by 3 blocks.
  static std::vector<storage_case> product_cases() {
    std::vector<storage_case> cases = every_case();
    cases.push_back({.format = storage_format::bsr, .block_size = 3, .block_layout = NUQ_SPARSE_COLUMN_MAJOR});
    cases.push_back({.format = storage_format::bsr, .base = 1, .block_size = 6, .block_layout = NUQ_SPARSE_COLUMN_MAJOR});
    cases.push_back({.format = storage_format::csr, .pattern = true});
    return cases;
  }

  // body(product, storage, operation, descriptor) for everything that a call may name.
  template <class Body>
  void for_each_call(const Body& body) {
    auto square = some_entries<T>(12, 12, 3);
    for (index_t i = 0; i < 12; ++i) square(i, i) = T{2};  // real, as Hermitian matrices have it
    const auto wide = some_entries<T>(6, 18, 4);
    for (const storage_case& c : product_cases()) {
      // Both handles serve all operations and descriptors of this storage, while the dense
      // counterpart is read anew for each call.
      const matrix_under_test<T, I> a(square, c), b(wide, c);
      const auto run = [&](const auto& matrix, int operation, const nuq_sparse_descriptor& of) {
        SCOPED_TRACE(testing::Message() << c << ", operation " << operation << ", type " << of.type << ", fill " << of.fill
                                        << ", diagonal " << of.diagonal);
        body(product_call<T, I>(matrix, dense_of<T>(matrix.handle()), operation, of), c, operation, of);
      };
      for (const int operation : every_operation) {
        for (const nuq_sparse_descriptor& of : every_descriptor()) run(a, operation, of);
        // This matrix is 6 by 18, so descriptors that need a square one, such as symmetric, are
        // left out for it. BadArgumentsAreNamed checks that they are refused.
        for (const int type : {NUQ_SPARSE_GENERAL, NUQ_SPARSE_TRIANGULAR})
          run(b, operation, {type, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT});
        for (const int diagonal : {NUQ_SPARSE_NON_UNIT, NUQ_SPARSE_UNIT})
          for (const int type : {NUQ_SPARSE_DIAGONAL, NUQ_SPARSE_BLOCK_DIAGONAL}) run(b, operation, {type, 0, diagonal});
      }
    }
  }
};
TYPED_TEST_SUITE(HandleProducts, handle_types);

// Each call has one pair of factors in each team, and all of them in one team or another: regions take long on a busy machine.
TYPED_TEST(HandleProducts, VectorsMeetTheMatrixThatIsMeant) {
  NUQ_HANDLE_TYPES;
  const auto factors = scales<T>();
  std::atomic<std::size_t> team = 0;
  in_every_team([&] {
    // Each team starts one factor further on. Call k takes factor k % n in the first team and (k +
    // 1) % n in the second, so the same call meets different factors from team to team.
    std::size_t turn = team++;
    this->for_each_call([&](const auto& product, const storage_case& c, int operation, const nuq_sparse_descriptor& of) {
      // Rows that follow each other are read as ones.
      const bool counts_ones = !c.gaps && of.type == NUQ_SPARSE_GENERAL && operation == NUQ_SPARSE_AS_IS;
      // A pattern has no values to multiply with, so it is served in the one case where its
      // entries count as ones: general, as it is, without gaps.
      const int status = c.pattern && !counts_ones ? NUQ_SPARSE_NOT_SUPPORTED : 0;
      const scale<T>& s = factors[turn++ % factors.size()];
      product.expect_mv(s, status);
      // Blocks are served by dotmv if base 1 comes with column-major blocks or base 0 with
      // row-major ones. Of the added cases, order 6 with base 1 qualifies and order 3 with base 0
      // doesn't.
      const bool pairs = c.format != storage_format::bsr || (c.base == 1) == (c.block_layout == NUQ_SPARSE_COLUMN_MAJOR);
      const bool fits = product.rows() <= product.columns();
      // The order of the conditions matters: a pattern whose product has more rows than columns is
      // invalid, not unsupported.
      product.expect_dotmv(s, !pairs ? NUQ_SPARSE_NOT_SUPPORTED : !fits ? NUQ_SPARSE_INVALID : status);
    });
  });
}

// The rows of large blocks are multiplied some at a time.
TYPED_TEST(HandleProducts, LargeBlocksTimesAVector) {
  NUQ_HANDLE_TYPES;
  // Whether rows are taken 2, 4 or 8 at a time, a block of 15 leaves a remainder and a block of 8
  // doesn't.
  for (const int order : {8, 15})
    for (const int layout : {NUQ_SPARSE_ROW_MAJOR, NUQ_SPARSE_COLUMN_MAJOR})
      for (const int type : {NUQ_SPARSE_GENERAL, NUQ_SPARSE_TRIANGULAR}) {
        SCOPED_TRACE(testing::Message() << "blocks of " << order << ", layout " << layout << ", type " << type);
        const matrix_under_test<T, I> a(some_entries<T>(3 * order, 3 * order, 3),
                                        {.format = storage_format::bsr, .block_size = order, .block_layout = layout});
        product_call<T, I>(a, dense_of<T>(a.handle()), NUQ_SPARSE_AS_IS, {type, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT})
            .expect_mv({T{2}, T{3}}, 0);
      }
}

// Threads that add to a part of y only have to know which.
TYPED_TEST(HandleProducts, BandsReachTheirPartOfTheResult) {
  NUQ_HANDLE_TYPES;
  const I rows = 1500;
  for (const I block_size : {1, 2}) {
    // Row i has entries in columns i and i + 300, the last 300 rows just the first of them.
    // Transposed, rows 0 to 499 add to y[0] through y[799], so they overlap with what the rows
    // from 500 on add to.
    std::vector<I> starts{0}, indices;
    for (I i = 0; i < rows; ++i) {
      for (const I column : {i, i + 300})
        if (column < rows) indices.push_back(column);
      starts.push_back(static_cast<I>(indices.size()));
    }
    std::vector<T> values(indices.size() * block_size * block_size, T{2});
    sparse_matrix_handle<I>* handle;
    if (block_size == 1)
      call::create_csr(&handle, 0, rows, rows, starts.data(), &starts[1], indices.data(), values.data());
    else
      call::create_bsr(&handle, 0, NUQ_SPARSE_ROW_MAJOR, rows, rows, block_size, starts.data(), &starts[1], indices.data(),
                       values.data());
    const auto x = operand<T>(rows * block_size, 1, 'f', 5);
    // y is made from the same seed on each call, so that runs with different numbers of threads
    // start from equal numbers.
    const auto product = [&](int threads, const nuq_sparse_descriptor& of, T beta) {
      const with_threads count(threads);
      auto y = operand<T>(rows * block_size, 1, 'f', 6);
      EXPECT_EQ(call::mv(NUQ_SPARSE_TRANSPOSED, T{1}, handle, of, x.data(), beta, y.data()), 0);
      return y;
    };
    for (const int type : {NUQ_SPARSE_GENERAL, NUQ_SPARSE_SYMMETRIC})
      for (const T beta : {T{}, T{1}, T{3}})
        for (const int threads : {3, 8}) {
          // All entries lie on or above the diagonal, so the symmetric product uses the whole
          // pattern and mirrors what is off the diagonal. The results must be equal without any
          // tolerance.
          const nuq_sparse_descriptor of{type, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT};
          EXPECT_EQ(product(threads, of, beta), product(1, of, beta)) << threads << " threads, type " << type;
        }
    call::destroy(handle);
  }
}

// Which calls are served; all others must leave C alone.
template <class T>
int status_of_mm(const storage_case& c, int operation, const nuq_sparse_descriptor& of, int layout) {
  const bool blocks = c.format == storage_format::bsr, by_rows = layout == NUQ_SPARSE_ROW_MAJOR;
  if (blocks && (c.base == 0) != (c.block_layout == NUQ_SPARSE_ROW_MAJOR)) return NUQ_SPARSE_NOT_SUPPORTED;
  // The comparison relies on the numeric order of the descriptor types: the block types come last.
  if (c.pattern || of.type >= NUQ_SPARSE_BLOCK_TRIANGULAR) return NUQ_SPARSE_NOT_SUPPORTED;
  if (c.format == storage_format::csr) return 0;
  // General blocks without gaps, taken as they are, accept either layout of the dense matrices.
  // The calls that get past this line need row-major with base 0 or column-major with base 1.
  if (blocks && !c.gaps && of.type == NUQ_SPARSE_GENERAL && operation == NUQ_SPARSE_AS_IS) return 0;
  if (by_rows != (c.base == 0)) return NUQ_SPARSE_NOT_SUPPORTED;
  // For real numbers conjugating changes nothing, so the call counts as transposed and is served.
  const bool conjugates = is_complex<T> && operation == NUQ_SPARSE_CONJUGATED;
  return blocks && conjugates && of.type == NUQ_SPARSE_TRIANGULAR ? NUQ_SPARSE_NOT_SUPPORTED : 0;
}

TYPED_TEST(HandleProducts, DenseMatricesMeetTheMatrixThatIsMeant) {
  NUQ_HANDLE_TYPES;
  const auto factors = scales<T>();
  std::atomic<std::size_t> team = 0;
  in_every_team([&] {
    // The turn advances with each layout, so the row-major and the column-major call of one
    // product get neighbouring factors.
    std::size_t turn = team++;
    this->for_each_call([&](const auto& product, const storage_case& c, int operation, const nuq_sparse_descriptor& of) {
      for (const int layout : {NUQ_SPARSE_ROW_MAJOR, NUQ_SPARSE_COLUMN_MAJOR})
        product.expect_mm(factors[turn++ % factors.size()], layout, 5, status_of_mm<T>(c, operation, of, layout));
    });
  });
}

TYPED_TEST(HandleProducts, BadArgumentsAreNamed) {
  NUQ_HANDLE_TYPES;
  const matrix_under_test<T, I> a(some_entries<T>(6, 18, 3), {});
  const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0}, symmetric{NUQ_SPARSE_SYMMETRIC, 40, 50};
  // Large enough for 18 rows of 3 columns, which is what the valid sizes in the calls below ask
  // for.
  std::vector<T> x(18 * 3), y(18 * 3);
  const auto mv = [&](auto* matrix, int operation, const nuq_sparse_descriptor& of, T* out) {
    return call::mv(operation, T{1}, matrix, of, x.data(), T{}, out);
  };
  // Operation 13 is wrong as well, so this also fixes the order of the checks: missing pointers
  // are reported first.
  EXPECT_EQ(mv(a.handle(), 13, general, nullptr), NUQ_SPARSE_MISSING);
  // The cast is needed because auto* can't be deduced from a plain nullptr.
  EXPECT_EQ(mv(static_cast<sparse_matrix_handle<I>*>(nullptr), 10, general, y.data()), NUQ_SPARSE_MISSING);
  EXPECT_EQ(mv(a.handle(), 13, general, y.data()), NUQ_SPARSE_INVALID);
  EXPECT_EQ(mv(a.handle(), 10, {NUQ_SPARSE_SYMMETRIC, 43, 50}, y.data()), NUQ_SPARSE_INVALID);
  EXPECT_EQ(mv(a.handle(), 10, symmetric, y.data()), NUQ_SPARSE_INVALID);  // it isn't square
  using other = std::conditional_t<std::is_same_v<T, double>, float, double>;
  // The same shape with another type of values: the handle has to know its type and refuse a call
  // for a different one.
  const matrix_under_test<other, I> b(some_entries<other>(6, 18, 3), {});
  EXPECT_EQ(mv(b.handle(), 10, general, y.data()), NUQ_SPARSE_INVALID);
  const auto mm = [&](int layout, I columns, I ldb) {
    return call::mm(10, T{1}, a.handle(), general, layout, x.data(), columns, ldb, T{}, y.data(), 18);
  };
  EXPECT_EQ(mm(103, 3, 18), NUQ_SPARSE_INVALID);
  EXPECT_EQ(mm(NUQ_SPARSE_ROW_MAJOR, 0, 18), NUQ_SPARSE_INVALID);
  EXPECT_EQ(mm(NUQ_SPARSE_ROW_MAJOR, 3, -1), NUQ_SPARSE_INVALID);
}

TYPED_TEST(HandleProducts, MissingMemoryOnlyCostsTime) {
  NUQ_HANDLE_TYPES;
  const matrix_under_test<T, I> a(some_entries<T>(12, 12, 3), {});
  const with_threads count(3);
  for (const int operation : every_operation) {
    // Made before allocations begin to fail, so that the failures meet the products themselves.
    // Under each of them the result still has to be right.
    const product_call<T, I> product(a, dense_of<T>(a.handle()), operation, {NUQ_SPARSE_GENERAL, 0, 0});
    with_each_allocation_failing([&] { product.expect_mv({T{2}, T{3}}); });
    with_each_allocation_failing([&] { product.expect_dotmv({T{2}, T{3}}); });
  }
}

}  // namespace
}  // namespace nuq::test
