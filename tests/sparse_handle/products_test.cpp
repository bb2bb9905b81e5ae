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

  // body(product, storage, operation, descriptor) for everything that a call may name.
  template <class Body>
  void for_each_call(const Body& body) {
    auto square = some_entries<T>(12, 12, 3);
    for (index_t i = 0; i < 12; ++i) square(i, i) = T{2};  // real, as Hermitian matrices have it
    const auto wide = some_entries<T>(6, 18, 4);
    for (const storage_case& c : every_case()) {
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
    this->for_each_call([](const auto& product, const storage_case& c, int, const nuq_sparse_descriptor&) {
      const int status = c.pattern ? NUQ_SPARSE_NOT_SUPPORTED : 0;
      for (const scale<T>& s : scales<T>()) product.expect_mv(s, status);
    });
  });
}

}  // namespace
}  // namespace nuq::test
