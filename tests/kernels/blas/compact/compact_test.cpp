// Small matrices go through the compact layout and back; in between each is compared with plain loops.

#include <gtest/gtest.h>

#include <string>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

// Checks the compact product and the compact triangular solve, and packing and unpacking along
// with them. A batch holds count matrices of one shape beside their compact copy. A test fills the
// matrices, works out what to expect, packs, runs the kernel on the compact copies, unpacks and
// compares. pack has to follow the last change to matrices, and a kernel's result shows in
// matrices after unpack.
constexpr detail::kernel_family<nuq_blas_xsgemm_compact, nuq_blas_xdgemm_compact, nuq_blas_xcgemm_compact,
                                nuq_blas_xzgemm_compact>
    multiply;
// Packed operands are arrays of reals for complex types as well, so alpha's type is what tells
// cfloat's routine from float's. It has to be passed as a T.
constexpr detail::kernel_family<nuq_blas_xstrsm_compact, nuq_blas_xdtrsm_compact, nuq_blas_xctrsm_compact,
                                nuq_blas_xztrsm_compact>
    solve;

// Packing takes pointers to reals and nothing of type T, so its routine can't be found from the
// arguments and is looked up by T.
template <class T>
struct pack_stubs;
#define K(name, T, family)                                              \
  template <>                                                           \
  struct pack_stubs<T> {                                                \
    static constexpr auto* pack = nuq_blas_x##name##gepack_compact;     \
    static constexpr auto* unpack = nuq_blas_x##name##geunpack_compact; \
  };
NUQ_SDCZ(, , )
#undef K

constexpr int by_columns = 102, by_rows = 101, none = 111, transposed = 112, conjugated = 113;
constexpr index_t count = 19;  // the last pack of every width stays incomplete

// A batch of matrices of one shape, and its compact copy, which doesn't begin at a vector's boundary.
template <class T>
struct batch {
  using real = real_of<T>;
  int layout;
  index_t rows, columns, ld, compact_ld;
  std::vector<std::vector<T>> matrices;
  // Room for 32 matrices of 12 by 12 with two reals an element, and one more real for the shift in
  // packed(). In packs of 4, 8 or 16, 19 matrices take up 20, 24 or 32 places.
  std::vector<real> storage;

  batch(int layout_, index_t rows_, index_t columns_, unsigned seed)
      : layout(layout_), rows(rows_), columns(columns_), ld(12), compact_ld(11), storage(32 * 12 * 12 * 2 + 1) {
    for (index_t l = 0; l < count; ++l) matrices.push_back(test::whole_numbers<T>(ld * ld, seed + l));
  }
  // With an ld of 12, element (2, 1) is at 2 + 12 = 14 by columns and at 1 + 24 = 25 by rows.
  T& at(index_t l, index_t i, index_t j) { return matrices[l][layout == by_columns ? i + j * ld : j + i * ld]; }
  // The pointers lead into matrices and hold until one of those is resized. In pack and unpack the
  // temporary vector lives until the call is over.
  std::vector<real*> addresses() {
    std::vector<real*> result;
    for (auto& matrix : matrices) result.push_back(reinterpret_cast<real*>(matrix.data()));
    return result;
  }
  real* packed() { return storage.data() + 1; }
  void pack(int format) {
    pack_stubs<T>::pack(layout, rows, columns, addresses().data(), ld, packed(), compact_ld, format, count);
  }
  void unpack(int format) {
    pack_stubs<T>::unpack(layout, rows, columns, addresses().data(), ld, packed(), compact_ld, format, count);
  }
  // Element (i, j) of the operand.
  T op(int trans, index_t l, index_t i, index_t j) {
    return trans == none ? at(l, i, j) : trans == transposed ? at(l, j, i) : conjugate(at(l, j, i));
  }
};

template <class T>
class CompactLayout : public testing::Test {};
TYPED_TEST_SUITE(CompactLayout, test::all_types);

template <class Body>
void for_each_format(Body&& body) {
  for (const int layout : {by_columns, by_rows})
    for (const int format : {181, 182, 183, 0}) {
      SCOPED_TRACE((layout == by_rows ? "rows, format " : "columns, format ") + std::to_string(format));
      body(layout, format);
    }
}

TYPED_TEST(CompactLayout, Products) {
  using T = TypeParam;
  const index_t m = 5, n = 9, k = 3;
  const T alpha = test::make_value<T>(2, 1);
  for_each_format([&](int layout, int format) {
    for (const int transa : {none, transposed, conjugated})
      for (const int transb : {none, transposed, conjugated})
        for (const T beta : {T{0}, T{3}}) {
          SCOPED_TRACE(std::to_string(transa) + " " + std::to_string(transb));
          batch<T> a(layout, transa == none ? m : k, transa == none ? k : m, 1),
              b(layout, transb == none ? k : n, transb == none ? n : k, 2);
          // expected starts as a full copy of c, and the comparison covers the ld * ld elements of
          // each matrix, so a write beside the 5 by 9 block shows up too.
          batch<T> c(layout, m, n, 3), expected = c;
          for (index_t l = 0; l < count; ++l)
            for (index_t i = 0; i < m; ++i)
              for (index_t j = 0; j < n; ++j) {
                T sum{};
                for (index_t p = 0; p < k; ++p) sum += a.op(transa, l, i, p) * b.op(transb, l, p, j);
                expected.at(l, i, j) = alpha * sum + beta * c.at(l, i, j);
              }
          for (batch<T>* operand : {&a, &b, &c}) operand->pack(format);
          multiply(layout, transa, transb, m, n, k, alpha, a.packed(), a.compact_ld, b.packed(), b.compact_ld, beta, c.packed(),
                   c.compact_ld, format, count);
          c.unpack(format);
          EXPECT_EQ(c.matrices, expected.matrices);
        }
  });
}

TYPED_TEST(CompactLayout, TriangularSolves) {
  using T = TypeParam;
  constexpr int left = 141, right = 142, upper = 121, lower = 122, nonunit = 131, unit = 132;
  const index_t m = 5, n = 6;
  // The imaginary unit differs from its conjugate, so a solve that mixes up transposed and
  // conjugated already fails on the diagonal.
  const T turn = is_complex<T> ? test::make_value<T>(0, 1) : T{-1};
  for_each_format([&](int layout, int format) {
    for (const int side : {left, right})
      for (const int uplo : {upper, lower})
        for (const int trans : {none, transposed, conjugated})
          for (const int diag : {nonunit, unit}) {
            SCOPED_TRACE(std::to_string(side) + " " + std::to_string(uplo) + " " + std::to_string(trans) + " " +
                         std::to_string(diag));
            const index_t order = side == left ? m : n;
            batch<T> a(layout, order, order, 1), x(layout, m, n, 2), b = x;
            for (index_t l = 0; l < count; ++l) {
              for (index_t i = 0; i < order; ++i) a.at(l, i, i) = i % 2 ? T{2} * turn : turn;  // keeps every step exact
              // Gives element (i, j) of op(A) as the solver has to see it. row and column are
              // those in storage: (1, 0) of a transposed A is stored at (0, 1) and so belongs to
              // the upper triangle. Elements outside the triangle count as zero and a unit
              // diagonal as one, though the array is filled there too.
              const auto triangle = [&](index_t i, index_t j) {
                const index_t row = trans == none ? i : j, column = trans == none ? j : i;
                if (uplo == upper ? row > column : row < column) return T{0};
                return i == j && diag == unit ? T{1} : a.op(trans, l, i, j);
              };
              for (index_t i = 0; i < m; ++i)
                for (index_t j = 0; j < n; ++j) {
                  T sum{};
                  for (index_t p = 0; p < order; ++p)
                    sum += side == left ? triangle(i, p) * x.at(l, p, j) : x.at(l, i, p) * triangle(p, j);
                  b.at(l, i, j) = sum;
                }
            }
            // b was made from x as it was before this doubling, and the solve gets an alpha of 2,
            // so 2 * x is what it must return.
            for (auto& matrix : x.matrices)
              for (T& value : matrix) value *= T{2};
            a.pack(format);
            b.pack(format);
            solve(layout, side, uplo, trans, diag, m, n, T{2}, a.packed(), a.compact_ld, b.packed(), b.compact_ld, format,
                  count);
            b.unpack(format);
            for (index_t l = 0; l < count; ++l)
              for (index_t i = 0; i < m; ++i)
                for (index_t j = 0; j < n; ++j) EXPECT_EQ(b.at(l, i, j), x.at(l, i, j)) << l << " " << i << " " << j;
          }
  });
}

// Squares of such diagonal elements are infinite, or zero. An alpha of zero makes every triangle do.
TYPED_TEST(CompactLayout, SolvesWithExtremeDiagonals) {
  using T = TypeParam;
  const index_t one = 1;
  // For float, 2^90 squared is 2^180, past the largest float just below 2^128, and 2^-180 is below
  // the smallest. 2^800 does the same to double.
  const real_of<T> large = std::ldexp(real_of<T>{1}, sizeof(real_of<T>) == 4 ? 90 : 800);
  for (const auto& [size, alpha] : {std::pair{large, T{3}}, {1 / large, T{3}}, {0, T{0}}}) {
    const T diagonal = test::make_value<T>(size, size);
    batch<T> a(by_columns, one, one, 1), b(by_columns, one, one, 2);
    for (auto& matrix : a.matrices) matrix.assign(matrix.size(), diagonal);
    for (auto& matrix : b.matrices) matrix.assign(matrix.size(), diagonal);
    a.pack(182);
    b.pack(182);
    solve(by_columns, 141, 122, none, 131, one, one, alpha, a.packed(), a.compact_ld, b.packed(), b.compact_ld, 182, count);
    b.unpack(182);
    // b equals the diagonal, so the quotient is 1 and alpha remains. In the last pair both are
    // zero, and the result must be zero, not 0 / 0.
    for (index_t l = 0; l < count; ++l) EXPECT_EQ(b.at(l, 0, 0), alpha);
  }
}

}  // namespace
}  // namespace nuq
