/*
 * Batched updates y += alpha * x are compared with plain loops over the same vectors. One test
 * passes groups that each have a length, steps, a factor and a number of vectors of their own, and
 * finds the vectors through arrays of pointers. The other passes one group whose vectors lie at
 * fixed strides in a single buffer. The expected values are worked out once, and each team then
 * starts from a fresh copy of y.
 */
#include "blas/drivers.hpp"
#include "support/strided.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
class AxpyBatch : public testing::Test {};
TYPED_TEST_SUITE(AxpyBatch, all_types);

template <class I, class T>
void check_groups() {
  // The second group has a count of -3, for which the loops below make no vectors, so the pointer
  // arrays hold 50 + 3 + 2 + 4 = 59 entries and the driver must not step over any for that group.
  // The fourth group does have entries, but its vectors are empty.
  const std::vector<I> n = {100, 7, 9000, 0, 5}, incx = {1, -2, 3, 1, 1}, incy = {2, 1, -1, 1, 1}, sizes = {50, -3, 3, 2, 4};
  const std::vector<T> alpha = {2, 3, make_value<T>(-1, 2), 5, 0};
  std::vector<strided<T>> x, y, wanted;
  for (std::size_t group = 0; group < n.size(); ++group) {
    for (I i = 0; i < sizes[group]; ++i) {
      x.emplace_back(n[group], incx[group], 2 * i + 1);
      y.emplace_back(n[group], incy[group], 2 * i + 2);
      wanted.push_back(y.back());
      for (I k = 0; k < n[group]; ++k) wanted.back()[k] += alpha[group] * x.back()[k];
    }
  }
  in_every_team([&] {
    std::vector<strided<T>> got = y;
    std::vector<const T*> x_array;
    std::vector<T*> y_array;
    for (auto& vector : x) x_array.push_back(vector.data());
    for (auto& vector : got) y_array.push_back(vector.data());
    const I groups = n.size();
    driver::axpy_batch(n.data(), alpha.data(), x_array.data(), incx.data(), y_array.data(), incy.data(), &groups, sizes.data(),
                       sizeof(I) == 4);
    EXPECT_EQ(got, wanted);
  });
}

TYPED_TEST(AxpyBatch, UpdatesEveryVectorOfEveryGroup) {
  check_groups<std::int64_t, TypeParam>();
  check_groups<std::int32_t, TypeParam>();
}

TYPED_TEST(AxpyBatch, FindsStridedVectors) {
  const TypeParam alpha = make_value<TypeParam>(2, 1);
  const index_t count = 30, incx = -1, incy = 2;
  for (index_t n : {index_t{100}, index_t{9000}}) {
    // For n = 100 the x vectors start 103 apart, which leaves three elements between them that
    // belong to nobody. stridey is -201, so the y vectors run down through memory from last = 29 *
    // 201 = 5829, each spanning 199 places at step 2.
    const index_t stridex = n + 3, stridey = -(2 * n + 1);
    const auto x = whole_numbers<TypeParam>(count * stridex, 1), y = whole_numbers<TypeParam>(-count * stridey, 2);
    const index_t last = -(count - 1) * stridey;  // the first vector stands at the end
    auto wanted = y;
    // x has step -1, so its element k stands at n - 1 - k, although the pointer handed over is the
    // lowest address of the vector.
    for (index_t i = 0; i < count; ++i)
      for (index_t k = 0; k < n; ++k) wanted[last + i * stridey + k * incy] += alpha * x[i * stridex + n - 1 - k];
    in_every_team([&] {
      auto got = y;
      driver::axpy_batch_strided(&n, &alpha, x.data(), &incx, &stridex, got.data() + last, &incy, &stridey, &count);
      EXPECT_EQ(got, wanted);
    });
  }
}

}  // namespace
}  // namespace nuq::test
