/*
 * Checks that copying and filling change the requested part of a matrix and leave the rest as it
 * was. A helper runs a check for the listed shapes and letters in every team; the check builds the
 * expected result element by element and compares whole matrices, so a write outside the part
 * shows too. The last test copies between overlapping places of one array, where the order of
 * columns decides the result.
 */
#include "lapack/drivers.hpp"
#include "support/matrix.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Copying : testing::Test {};
TYPED_TEST_SUITE(Copying, all_types);

struct shape {
  index_t m, n;
};
// One thread, just more than one thread's share, wide and tall.
constexpr shape shapes[] = {{7, 5}, {73, 137}, {90, 250}, {250, 90}};

// What each letter stands for: elements above the diagonal, on it and below it.
struct part {
  const char* uplo;
  bool above, below;
  // The diagonal belongs to both triangles: (3, 3) is copied for U and for l, while (2, 5) lies
  // above it and is left alone for l.
  bool contains(index_t i, index_t j) const { return i == j || (i < j ? above : below); }
};
constexpr part parts[] = {{"U", true, false}, {"l", false, true}, {"X", true, true}};

template <class Check>
void for_each_part(const Check& check) {
  in_every_team([&] {
    for (const shape& s : shapes) {
      for (const part& p : parts) {
        SCOPED_TRACE(testing::Message() << p.uplo << " of " << s.m << " x " << s.n);
        check(s.m, s.n, p);
      }
    }
  });
}

TYPED_TEST(Copying, TouchesNothingButItsPart) {
  for_each_part([](index_t m, index_t n, const part& p) {
    const matrix<TypeParam> a(m, n, 1);
    matrix<TypeParam> b(m, n, 2), expected = b;
    for (index_t j = 0; j < n; ++j) {
      for (index_t i = 0; i < m; ++i) {
        if (p.contains(i, j)) expected(i, j) = a(i, j);
      }
    }
    driver::lacpy(p.uplo, &m, &n, a.data(), a.ld(), b.data(), b.ld());
    EXPECT_EQ(b, expected);
  });
}

TYPED_TEST(Copying, FillsItsPartAndTheDiagonal) {
  const TypeParam alpha = 5, beta = 6;
  for_each_part([&](index_t m, index_t n, const part& p) {
    matrix<TypeParam> a(m, n, 1), expected = a;
    for (index_t j = 0; j < n; ++j) {
      for (index_t i = 0; i < m; ++i) {
        if (p.contains(i, j)) expected(i, j) = i == j ? beta : alpha;
      }
    }
    driver::laset(p.uplo, &m, &n, &alpha, &beta, a.data(), a.ld());
    EXPECT_EQ(a, expected);
  });
}

// A team would read columns that another member has overwritten.
TEST(Lacpy, CopiesWithinOneArrayInOrder) {
  const with_threads eight(8);
  const index_t n = 200;
  // The source starts one column after the target, so source column j is target column j + 1 and
  // must be read before it is written. The last 200 of the 40200 numbers stay as they are.
  std::vector<double> a = whole_numbers<double>(n * (n + 1), 1), expected = a;
  std::copy_n(a.begin() + n, n * n, expected.begin());
  driver::lacpy("A", &n, &n, a.data() + n, &n, a.data(), &n);
  EXPECT_EQ(a, expected);
}

}  // namespace
}  // namespace nuq::test
