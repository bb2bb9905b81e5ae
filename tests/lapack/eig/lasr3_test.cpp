/*
 * Applies several sequences of plane rotations to a matrix in one call and compares the result
 * with applying them one after the other by the plain routine. A helper builds the rotations and
 * the matrix, runs both ways and allows for rounding, since the order of operations may differ.
 * The tests vary side, direction and the length in relation to the number of sequences, then use
 * larger groups and failing allocations.
 */
#include <cmath>

#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/teams.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct RotationSequences : testing::Test {};
TYPED_TEST_SUITE(RotationSequences, real_types);

template <class T>
void expect_same_as_one_by_one(const char* side, const char* pivot, const char* direct, index_t length, index_t others,
                               index_t k) {
  SCOPED_TRACE(testing::Message() << side << pivot << direct << ", " << length << " x " << others << ", k = " << k);
  const bool from_left = *side == 'L' || *side == 'l';
  // Columns 2j and 2j + 1 hold the cosines and sines of sequence j; the integer division gives
  // both the same angle. For i = 1, columns 2 and 3 hold cos 8 and sin 8. A sequence has length -
  // 1 rotations, so the last row is spare.
  matrix<T> cs = filled<T>(length, 2 * k, [&](index_t i, index_t j) {
    const double angle = static_cast<double>((i + 1) * (j / 2 + 3));
    if (i % 5 == 0) return T(j % 2 == 0);  // no rotation
    return static_cast<T>(j % 2 == 0 ? std::cos(angle) : std::sin(angle));
  });
  const index_t m = from_left ? length : others, n = from_left ? others : length;
  matrix<T> a(m, n, fractions<T>(m * n, 1)), expected = a;
  // Sequences don't commute in general, so their order, 0 first, is part of what is checked.
  for (index_t j = 0; j < k; ++j) {
    core::lasr(side, pivot, direct, &m, &n, &cs(0, 2 * j), &cs(0, 2 * j + 1), expected.data(), expected.ld());
  }
  index_t unused = 0;
  driver::lasr3(side, pivot, direct, &m, &n, &k, cs.data(), cs.ld(), a.data(), a.ld(), static_cast<T*>(nullptr), &unused,
                &unused);
  EXPECT_LT(error(a, expected), sound);
}

// A crossover of 0 leaves no problem too small for the way that large ones take, so tiny shapes
// test it too.
const std::vector<tuning_answer> always = {{"STEQR", query::crossover, 0}, {"BDSQR", query::crossover, 0}};

TYPED_TEST(RotationSequences, AreTheSameOneByOne) {
  const with_tuning tuning(always);
  in_every_team([] {
    for (const char* side : {"L", "R"}) {
      for (const char* direct : {"F", "B"}) {
        for (const index_t k : {1, 7, 8, 11}) {
          // Lengths below, at and just past multiples of k. For k = 8 they are 2, 8, 9, 16, 17, 25
          // and 40; for k = 1 one of them is 1, where there is nothing to rotate.
          for (const index_t length : {index_t{2}, k, k + 1, 2 * k, 2 * k + 1, 3 * k + 1, 5 * k}) {
            expect_same_as_one_by_one<TypeParam>(side, "V", direct, length, 23, k);
          }
        }
      }
    }
    expect_same_as_one_by_one<TypeParam>("l", "v", "f", 20, 23, 8);
    expect_same_as_one_by_one<TypeParam>("R", "T", "B", 20, 23, 8);
  });
}

TYPED_TEST(RotationSequences, InGroups) {
  const with_tuning tuning(always);
  const with_threads count(4);
  for (const char* side : {"L", "R"}) {
    for (const char* direct : {"F", "B"}) expect_same_as_one_by_one<TypeParam>(side, "V", direct, 150, 600, 65);
  }
  // Without memory the result must still be the same, not an error.
  with_each_allocation_failing([] { expect_same_as_one_by_one<TypeParam>("L", "V", "F", 30, 40, 9); });
}

}  // namespace
}  // namespace nuq::test
