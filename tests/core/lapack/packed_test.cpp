/*
 * Moves windows of a triangular matrix between packed and full storage. The first test compares
 * ppunpack with an index formula, element by element; the second lets threads pack all windows at
 * once and expects the packed array to come back whole.
 */
#include <gtest/gtest.h>
#include <omp.h>

#include <numeric>
#include <vector>

#include "platform/core/lapack/routines.hpp"

namespace nuq::test {
namespace {

const index_t n = 40;

// Gives an index from 0 for i and j counted from 1. In lower storage with n = 40, element (2, 2)
// is at 1 + 1 * 78 / 2 = 40, right behind the 40 elements of column 1.
index_t position(bool upper, index_t i, index_t j) {
  return upper ? i - 1 + j * (j - 1) / 2 : i - 1 + (j - 1) * (2 * n - j) / 2;
}

TEST(PackedWindow, UnpacksTheStoredElementsAlone) {
  std::vector<double> ap(n * (n + 1) / 2);
  std::iota(ap.begin(), ap.end(), 1.);
  for (const bool upper : {true, false}) {
    // The last window names one row more than the matrix has.
    for (const auto& [i, j, rows, columns] :
         {std::array<index_t, 4>{1, 1, n, n}, {5, 9, 7, 3}, {9, 5, 3, 7}, {n - 2, n - 2, 4, 3}}) {
      // The spare row, like the elements outside the triangle, must keep its -1.
      const index_t ldb = rows + 1;
      std::vector<double> b(ldb * columns, -1), expected = b;
      for (index_t c = 0; c < columns; ++c) {
        for (index_t r = 0; r < rows; ++r) {
          const bool stored = i + r <= n && (upper ? i + r <= j + c : i + r >= j + c);
          if (stored) expected[r + c * ldb] = ap[position(upper, i + r, j + c)];
        }
      }
      core::ppunpack(upper ? "U" : "L", ap.data(), &n, &i, &j, &rows, &columns, b.data(), &ldb);
      EXPECT_EQ(b, expected) << i << " " << j << (upper ? " U" : " L");
    }
  }
}

// A window that wrote beyond its part would undo what its neighbour has packed.
TEST(PackedWindow, NeighboursArePackedAtTheSameTime) {
  std::vector<cdouble> ap(n * (n + 1) / 2), full(n * n), result(ap.size());
  for (std::size_t i = 0; i < ap.size(); ++i) ap[i] = {double(i), -double(i)};
  const index_t one = 1, width = 8;
  for (const char* uplo : {"U", "l"}) {
    core::ppunpack(uplo, ap.data(), &n, &one, &one, &n, &n, full.data(), &n);
    // A single run might happen to hide a clash between threads.
    for (int repeat = 0; repeat < 50; ++repeat) {
      std::fill(result.begin(), result.end(), 0);
#pragma omp parallel for collapse(2) num_threads(8)
      for (index_t i = 1; i <= n; i += width) {
        for (index_t j = 1; j <= n; j += width) {
          core::pppack(uplo, result.data(), &n, &i, &j, &width, &width, &full[i - 1 + (j - 1) * n], &n);
        }
      }
      ASSERT_EQ(result, ap);
    }
  }
}

}  // namespace
}  // namespace nuq::test
