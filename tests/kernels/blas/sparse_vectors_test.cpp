/*
 * Checks the routines that combine a short vector x with the elements of y named by an index list:
 * gathering, scattering, adding, dot products and rotation. Each routine works on its own copy,
 * and one loop over the first nz indices builds all expected vectors except those of the rotation.
 * Whole vectors are compared, so x beyond nz must stay too. With nz = 0 nothing may change and the
 * dot products are 0.
 */
#include <gtest/gtest.h>

#include "blas/kernels/stubs.hpp"
#include "blas/typed_calls.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

template <class T>
class SparseVectors : public testing::Test {};
TYPED_TEST_SUITE(SparseVectors, test::all_types);

// Each use defines a constant with the plain name that stands for the routines of the four element
// types, so ROUTINES(gthr) makes gthr out of nuq_blas_sgthr and its three relatives.
#define ROUTINES(name) \
  constexpr detail::kernel_family<nuq_blas_s##name, nuq_blas_d##name, nuq_blas_c##name, nuq_blas_z##name> name;
ROUTINES(gthr)
ROUTINES(gthrz)
ROUTINES(sctr)
ROUTINES(axpyi)
constexpr detail::kernel_family<nuq_blas_sdoti, nuq_blas_ddoti> doti;
constexpr detail::kernel_family<nuq_blas_sroti, nuq_blas_droti> roti;
constexpr detail::kernel_family<nuq_blas_cdotci, nuq_blas_zdotci> dotci;
constexpr detail::kernel_family<nuq_blas_cdotui, nuq_blas_zdotui> dotui;

// Elements of y that no index names must stay.
TYPED_TEST(SparseVectors, TouchTheirElementsAlone) {
  using T = TypeParam;
  // The indices are out of order but distinct: with a duplicate, scattering would depend on which
  // write came last. 12 names the last element of y.
  const std::vector<index_t> indices = {7, 1, 12, 3, 10, 4};  // counted from 1
  const auto x = test::whole_numbers<T>(6, 1), y = test::whole_numbers<T>(12, 2);
  const T alpha = test::make_value<T>(3, -2);
  for (const index_t nz : {0, 1, 6}) {
    SCOPED_TRACE(nz);
    auto gathered = x, cleared = y, scattered = y, added = y, from_cleared = x;
    gthr(&nz, const_cast<T*>(y.data()), gathered.data(), indices.data());
    gthrz(&nz, cleared.data(), from_cleared.data(), indices.data());
    sctr(&nz, x.data(), indices.data(), scattered.data());
    axpyi(&nz, &alpha, x.data(), indices.data(), added.data());

    auto expected_x = x, expected_cleared = y, expected_scattered = y, expected_sum = y;
    T plain{}, conjugated{};
    for (index_t i = 0; i < nz; ++i) {
      // With nz = 1 the only index is 7, so y[6] is gathered into x[0] and the other five elements
      // of x stay.
      const index_t at = indices[i] - 1;
      expected_x[i] = y[at];
      expected_cleared[at] = 0;
      expected_scattered[at] = x[i];
      expected_sum[at] += alpha * x[i];
      plain += x[i] * y[at];
      conjugated += conjugate(x[i]) * y[at];
    }
    EXPECT_EQ(gathered, expected_x);
    EXPECT_EQ(from_cleared, expected_x);
    EXPECT_EQ(cleared, expected_cleared);
    EXPECT_EQ(scattered, expected_scattered);
    EXPECT_EQ(added, expected_sum);
    if constexpr (is_complex<T>) {
      T result;
      // The complex dot products write through their first argument instead of returning a value.
      dotui(&result, &nz, x.data(), indices.data(), y.data());
      EXPECT_EQ(result, plain);
      dotci(&result, &nz, x.data(), indices.data(), y.data());
      EXPECT_EQ(result, conjugated);
    } else {
      EXPECT_EQ(doti(&nz, x.data(), indices.data(), y.data()), plain);
      auto turned_x = x, turned_y = y;
      // 2 and 3 are no true rotation but keep the two terms apart. Both results use the old
      // values: x = 1 and y = 1 give 5 and -1.
      const T c = 2, s = 3;
      roti(&nz, turned_x.data(), indices.data(), turned_y.data(), &c, &s);
      for (index_t i = 0; i < nz; ++i) {
        EXPECT_EQ(turned_x[i], c * x[i] + s * y[indices[i] - 1]);
        EXPECT_EQ(turned_y[indices[i] - 1], c * y[indices[i] - 1] - s * x[i]);
      }
    }
  }
}

}  // namespace
}  // namespace nuq
