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

  static std::vector<storage_case> product_cases() {
    std::vector<storage_case> cases = compressed_cases();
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
      const matrix_under_test<T, I> a(square, c), b(wide, c);
      const auto run = [&](const auto& matrix, int operation, const nuq_sparse_descriptor& of) {
        SCOPED_TRACE(testing::Message() << c << ", operation " << operation << ", type " << of.type << ", fill " << of.fill
                                        << ", diagonal " << of.diagonal);
        body(product_call<T, I>(matrix, dense_of<T>(matrix.handle()), operation, of), c, operation, of);
      };
      for (const int operation : every_operation) {
        for (const nuq_sparse_descriptor& of : every_descriptor()) run(a, operation, of);
        run(b, operation, {NUQ_SPARSE_GENERAL, 0, 0});
      }
    }
  }
};
TYPED_TEST_SUITE(HandleProducts, handle_types);

TYPED_TEST(HandleProducts, VectorsMeetTheMatrixThatIsMeant) {
  NUQ_HANDLE_TYPES;
  in_every_team([&] {
    this->for_each_call([](const auto& product, const storage_case& c, int operation, const nuq_sparse_descriptor& of) {
      // Rows that follow each other are read as ones.
      const bool counts_ones = !c.gaps && of.type == NUQ_SPARSE_GENERAL && operation == NUQ_SPARSE_AS_IS;
      const int status = c.pattern && !counts_ones ? NUQ_SPARSE_NOT_SUPPORTED : 0;
      for (const scale<T>& s : scales<T>()) {
        product.expect_mv(s, status);
        const bool pairs = c.format != storage_format::bsr || (c.base == 1) == (c.block_layout == NUQ_SPARSE_COLUMN_MAJOR);
        const bool fits = product.rows() <= product.columns();
        product.expect_dotmv(s, !pairs ? NUQ_SPARSE_NOT_SUPPORTED : !fits ? NUQ_SPARSE_INVALID : status);
      }
    });
  });
}

TYPED_TEST(HandleProducts, MissingMemoryOnlyCostsTime) {
  NUQ_HANDLE_TYPES;
  const matrix_under_test<T, I> a(some_entries<T>(12, 12, 3), {});
  const with_threads count(3);
  for (const int operation : every_operation) {
    const product_call<T, I> product(a, dense_of<T>(a.handle()), operation, {NUQ_SPARSE_GENERAL, 0, 0});
    with_each_allocation_failing([&] { product.expect_mv({T{2}, T{3}}); });
    with_each_allocation_failing([&] { product.expect_dotmv({T{2}, T{3}}); });
  }
}

}  // namespace
}  // namespace nuq::test
