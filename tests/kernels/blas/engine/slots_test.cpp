/*
 * Compares the functions that kernel_info and buffer_info point to with plain loops. A test wraps
 * its arrays in views, describes the product with make_gemm_params and lets make_info set up the
 * functions. Where panels are needed, make_buffer allocates them, cut fits them to the product,
 * and the test packs, multiplies and releases them. Results are compared as whole arrays, which
 * also shows writes outside the wanted part.
 */
#include <gtest/gtest.h>

#include <limits>
#include <string>

#include "blas/gemm/engine/records.hpp"
#include "blas/kernels.hpp"
#include "blas/split.hpp"
#include "support/numbers.hpp"
#include "support/switches.hpp"

namespace nuq {
namespace {

// It limits the sides as well: an operand has ld * ld values, and make_buffer plans for ld by ld.
// The longest side below is 66.
constexpr index_t ld = 70;  // of every matrix here

// The view's at already accounts for a transposition, but an address can't express a conjugate, so
// the flag is looked at here.
template <class T>
T get(const blas_matrix& view, index_t row, index_t column) {
  const T value = *reinterpret_cast<T*>(view.at(row, column));
  return view.flags & flag_conjtrans ? conjugate(value) : value;
}

// view points into values, which is declared first and so exists when view is made. A copy of an
// operand would have a view of the original's values.
template <class T>
struct operand {
  std::vector<T> values;
  blas_matrix view;

  operand(char trans, index_t rows, index_t columns, unsigned seed)
      : values(test::whole_numbers<T>(ld * ld, seed)), view(make_matrix(&trans, rows, columns, values.data(), ld)) {}
};

// C := alpha * op(A) * op(B) + beta * C in plain loops, where wanted(i, j).
template <class T, class Wanted>
std::vector<T> expected_c(T alpha, const blas_matrix& a, const blas_matrix& b, T beta, const operand<T>& c, Wanted&& wanted) {
  // Elements that aren't wanted keep c's value and aren't scaled by beta either. The same goes for
  // the padding below the rows.
  std::vector<T> result = c.values;
  for (index_t j = 0; j < c.view.cols; ++j)
    for (index_t i = 0; i < c.view.rows; ++i) {
      if (!wanted(i, j)) continue;
      T sum{};
      for (index_t p = 0; p < a.cols; ++p) sum += get<T>(a, i, p) * get<T>(b, p, j);
      result[i + j * ld] = alpha * sum + beta * result[i + j * ld];
    }
  return result;
}

// The map has to be filled first, since initialize_kernel_info takes it as input. c may be null,
// as it is for the triangular product.
template <class T>
kernel_info<T> make_info(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix* c) {
  thread_info thread{};
  kernel_info<T> info{};
  engine_stubs<T>::map_thread(&thread, &info.map);
  engine_stubs<T>::initialize_kernel_info(&params, &a, &b, c, &info.map, &info);
  return info;
}

// Both operands are given as ld by ld, which leaves room for the products below whatever their
// shape. The kind is set between initialize_buffers and allocate, which gets nothing but the
// buffer. The caller has to release the result.
template <class T>
buffer_info make_buffer(const kernel_info<T>& info, buffer_kind kind) {
  buffer_info buffer;
  blas_matrix deep{};
  deep.cols = deep.rows = ld;
  engine_stubs<T>::initialize_buffers(&deep, &deep, &info.map, &buffer);
  buffer.kind = kind;
  buffer.allocate(&buffer);
  return buffer;
}

// In a packed view the rows run along the depth, and the columns along the rows of op(A) or the
// columns of op(B). With m = 61 and k = 13 the whole of A is thus 13 rows and 61 columns. In the
// calls below first is 0, mr or nr.
blas_matrix cut(const blas_matrix& packed, index_t depth, index_t first, index_t columns) {
  blas_matrix view = packed;
  view.base = packed.at(0, first);
  view.rows = depth;
  view.cols = columns;
  return view;
}

template <class T>
class EngineSlots : public testing::Test {
 protected:
  const T alpha = test::make_value<T>(2, 1), beta = test::make_value<T>(3, -1), one = 1;
  const index_t zero = 0;
};
using element_types = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(EngineSlots, element_types);

TYPED_TEST(EngineSlots, PackedPanelsMultiplyLikeTheirSources) {
  using T = TypeParam;
  for (const int cpu_class : {4, 5, 7})
    for (const char transa : {'N', 'T', 'C'})
      for (const char transb : {'N', 'T', 'C'}) {
        SCOPED_TRACE(transa + std::string(1, transb) + std::to_string(cpu_class));
        // Has to stand before make_info, which sets up the functions, and lasts until the
        // iteration ends.
        const test::with_cpu_class cpu(cpu_class);
        const index_t m = 61, n = 18, k = 13;
        const operand<T> a(transa, m, k, 1), b(transb, k, n, 2);
        operand<T> c('N', m, n, 3);
        const auto everywhere = expected_c(this->alpha, a.view, b.view, this->beta, c, [](auto...) { return true; });
        const auto params = make_gemm_params(&transa, &transb, this->alpha, this->beta, op_general);
        const kernel_info<T> info = make_info(params, a.view, b.view, &c.view);
        buffer_info panel_a = make_buffer(info, buffer_panel_a), panel_b = make_buffer(info, buffer_panel_b);

        // Packed by two threads, each its share.
        const index_t rows = info.map.mr, columns = info.map.nr;
        for (const range part : {range{0, rows}, {rows, m - rows}}) {
          const blas_matrix source = block_of(a.view, part.start, 0, part.length, k);
          const blas_matrix packed = cut(panel_a.packed_a, k, part.start, part.length);
          // alpha goes into the packed A here, so pack_b and multiply get a one. Passed twice, it
          // would be squared.
          info.pack_a(&source, &packed, &params.alpha, &this->zero, nullptr);
        }
        for (const range part : {range{0, columns}, {columns, n - columns}}) {
          const blas_matrix source = block_of(b.view, 0, part.start, k, part.length);
          const blas_matrix packed = cut(panel_b.packed_b, k, part.start, part.length);
          info.pack_b(&source, &packed, &this->one, &this->zero, nullptr);
        }
        const std::vector<T> before = c.values;
        const blas_matrix whole_a = cut(panel_a.packed_a, k, 0, m);
        info.multiply(&this->one, &whole_a, &panel_b.packed_b, &params.beta, &c.view, nullptr, nullptr);
        EXPECT_EQ(c.values, everywhere);

        // c.view goes on pointing at these numbers, since assigning a vector of the same size
        // keeps the storage.
        c.values = before;
        panel_a.packed_a = whole_a;
        // This view lacks A's first 16 rows, while C and the panel have all 61. The result can be
        // right only if entry takes A from the panel.
        const blas_matrix part_of_a = block_of(a.view, 16, 0, m - 16, k);
        info.entry(&params, &part_of_a, &b.view, &c.view, &panel_a, &info);
        EXPECT_EQ(c.values, everywhere) << "entry with a packed A";

        c.values = before;
        info.whole(&params, &a.view, &b.view, &c.view);
        EXPECT_EQ(c.values, everywhere) << "whole product";
        panel_a.release(&panel_a);
        panel_b.release(&panel_b);
      }
}

// Such a buffer is the caller's. Each block of the depth follows the one before it, as deep as it is and whole strips wide.
TYPED_TEST(EngineSlots, OperandPackedForLaterProducts) {
  using T = TypeParam;
  const index_t m = 7, n = 5, k = 9, depth = 6;
  const operand<T> a('T', m, k, 1), b('N', k, n, 2);
  operand<T> c('N', m, n, 3);
  const auto expected = expected_c(this->alpha, a.view, b.view, T{1}, c, [](auto...) { return true; });
  const auto params = make_gemm_params<T>("T", "N", this->alpha, 1, op_general);
  kernel_info<T> info = make_info(params, a.view, b.view, &c.view);
  // The functions are set up again below because the first setup went by the map's former mode.
  info.map.mode = 2;
  engine_stubs<T>::initialize_kernel_info(&params, &a.view, &b.view, &c.view, &info.map, &info);
  buffer_info buffer, panel_b = make_buffer(info, buffer_panel_b);
  engine_stubs<T>::initialize_buffers(&a.view, &b.view, &info.map, &buffer);
  buffer.kind = buffer_panel_a;
  // m rounded up to whole strips: 7 becomes 8 with an m_unroll of 4, and 16 with one of 16.
  const index_t width = (m + info.map.m_unroll - 1) / info.map.m_unroll * info.map.m_unroll;
  std::vector<T> memory(width * k + 300);
  // The memory is handed over from its second element on, so setup has to find an aligned place
  // for the header itself, within the 300 spare elements.
  buffer.setup(memory.data() + 1, &buffer);
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(buffer.packed_header) % 128, 0U);
  // Has to precede block(), whose at() steps over columns of this depth: the block that starts at
  // 6 lies width columns on, behind 6 * width elements. It is 3 deep, the rest of k = 9.
  buffer.packed_a.rows = depth;
  const auto block = [&](index_t start) {
    blas_matrix view = buffer.packed_a;
    view.base = buffer.packed_a.at(0, start / depth * width);
    view.rows = std::min(depth, k - start);
    view.cols = m;
    return view;
  };
  // The later block is packed first, so its place must follow from its start and not from what was
  // packed before.
  for (const index_t start : {depth, index_t{0}}) {
    const blas_matrix source = block_of(a.view, 0, start, m, std::min(depth, k - start)), packed = block(start);
    info.pack_a(&source, &packed, &params.alpha, &this->zero, nullptr);
  }
  for (const index_t start : {index_t{0}, depth}) {
    const blas_matrix packed_a = block(start), source = block_of(b.view, start, 0, packed_a.rows, n);
    blas_matrix packed_b = panel_b.packed_b;
    packed_b.rows = packed_a.rows;
    packed_b.cols = n;
    info.pack_b(&source, &packed_b, &this->one, &this->zero, nullptr);
    // Both passes add to C, with a one for beta, so the two blocks of the depth sum up to the
    // whole product.
    info.multiply(&this->one, &packed_a, &packed_b, &this->one, &c.view, nullptr, nullptr);
  }
  EXPECT_EQ(c.values, expected);
  // buffer isn't released, as its memory belongs to the vector.
  panel_b.release(&panel_b);
}

// One row stored for op(A)', as short as can be: the views' functions can't tell it from a column.
TYPED_TEST(EngineSlots, LeadingDimensionOfOne) {
  using T = TypeParam;
  const index_t n = 4;
  const auto a = test::whole_numbers<T>(n, 1), b = test::whole_numbers<T>(n, 2);
  for (const char* trans : {"T", "X"}) {
    std::vector<T> c(n * n), expected(n * n);
    for (index_t j = 0; j < n; ++j)
      for (index_t i = 0; i < n; ++i) expected[i + j * n] = a[i] * b[j];
    const blas_matrix view_a = make_matrix(trans, n, 1, a.data(), 1), view_b = make_matrix("N", 1, n, b.data(), 1);
    const blas_matrix view_c = make_matrix(nullptr, n, n, c.data(), n);
    const auto params = make_gemm_params<T>(trans, "N", 1, 0, op_general);
    make_info(params, view_a, view_b, &view_c).whole(&params, &view_a, &view_b, &view_c);
    EXPECT_EQ(c, expected) << trans;
  }
}

TYPED_TEST(EngineSlots, RankKEntryWritesItsPartOfTheTriangle) {
  using T = TypeParam;
  const char transa = 'N', transb = 'T';
  for (const int lower : {0, 1})
    for (const index_t offset : {-60, -7, 0, 5, 60})
      for (const bool packed : {false, true}) {
        SCOPED_TRACE((lower ? "lower, offset " : "upper, offset ") + std::to_string(offset) + (packed ? ", packed" : ""));
        // j - i runs from -49 to 40, so the outer offsets select everything or nothing: with -60
        // the lower part is empty and the upper one is the whole of C.
        const index_t m = 50, n = 41, k = 6;
        const operand<T> a(transa, m, k, 1), b(transb, k, n, 2);
        operand<T> c('N', m, n, 3);
        const auto expected = expected_c(this->alpha, a.view, b.view, this->beta, c,
                                         [&](index_t i, index_t j) { return lower ? j - i <= offset : j - i >= offset; });
        auto params = make_gemm_params(&transa, &transb, this->alpha, this->beta, op_gemmt);
        params.uplo_code = lower;
        const kernel_info<T> info = make_info(params, a.view, b.view, &c.view);
        buffer_info panel = make_buffer(info, buffer_panel_a);
        panel.packed_a = cut(panel.packed_a, k, 0, m);
        info.pack_a(&a.view, &panel.packed_a, &params.alpha, &this->zero, nullptr);
        EXPECT_EQ(info.rank_k(&params, &a.view, &b.view, &c.view, offset, packed ? &panel : nullptr, &info), 0);
        EXPECT_EQ(c.values, expected);
        panel.release(&panel);
      }
}

TYPED_TEST(EngineSlots, HermitianUpdateKeepsTheDiagonalReal) {
  using T = TypeParam;
  if constexpr (is_complex<T>) {
    const index_t n = 40, k = 3;
    // Both use seed 1, so b is the conjugate transpose of a and their product is Hermitian.
    const operand<T> a('N', n, k, 1), b('C', k, n, 1);
    operand<T> c('N', n, n, 2);
    auto expected = expected_c(T{2}, a.view, b.view, T{3}, c, [](index_t i, index_t j) { return i >= j; });
    // beta * C can leave an imaginary part on the diagonal, as c's numbers are arbitrary there.
    // The update has to drop it.
    for (index_t i = 0; i < n; ++i) expected[i + i * ld].imag(0);
    auto params = make_gemm_params("N", "C", T{2}, T{3}, op_herk);
    params.uplo_code = 1;
    make_info(params, a.view, b.view, &c.view).whole(&params, &a.view, &b.view, &c.view);
    EXPECT_EQ(c.values, expected);
  }
}

// A block of a triangular op(A), packed with whatever stands beside the triangle, overwrites its rows or columns of B.
TYPED_TEST(EngineSlots, TriangleTileReadsItsTriangleOnly) {
  using T = TypeParam;
  const T nan = std::numeric_limits<real_of<T>>::quiet_NaN();
  for (const int cpu_class : {4, 7}) {
    const test::with_cpu_class cpu(cpu_class);
    for (const int side : {0, 1})
      for (const char trans : {'N', 'T', 'C'})
        for (const bool stored_lower : {false, true})
          for (const bool unit : {false, true}) {
            SCOPED_TRACE((side ? "right " : "left ") + std::string(1, trans) + (stored_lower ? " lower" : " upper") +
                         (unit ? " unit" : ""));
            // The tile covers 6 to 60 of 66, so some of the depth lies before its diagonal and
            // some behind.
            const index_t order = 66, start = 6, part = 55, others = 11;
            operand<T> a(trans, order, order, 1);
            a.view.flags |= stored_lower ? flag_lower : flag_upper;
            // A NaN that enters a sum spreads to the result and compares equal to nothing, so
            // using an element from outside the triangle fails the test.
            for (index_t j = 0; j < order; ++j)
              for (index_t i = 0; i < order; ++i)
                if ((stored_lower ? i < j : i > j) || (unit && i == j)) a.values[i + j * ld] = nan;
            const operand<T> b('N', side ? others : order, side ? order : others, 2);
            const index_t m = side ? others : part, n = side ? part : others;
            operand<T> c('N', m, n, 3);

            auto expected = c.values;
            for (index_t j = 0; j < n; ++j)
              for (index_t i = 0; i < m; ++i) {
                T sum{};
                for (index_t p = 0; p < order; ++p) {
                  const index_t row = side ? p : start + i, column = side ? start + j : p;
                  // Transposing swaps the triangles: a stored lower one with trans 'T' makes op(A)
                  // upper, so lower is false and the next line skips row > column.
                  const bool diagonal = row == column, lower = stored_lower == (trans == 'N');
                  if (!diagonal && lower == (row < column)) continue;
                  const T factor = diagonal && unit ? T{1} : get<T>(a.view, row, column);
                  sum += factor * (side ? get<T>(b.view, i, p) : get<T>(b.view, p, j));
                }
                // C's former value has no part in this, though the call below passes a one where
                // multiply takes beta.
                expected[i + j * ld] = sum;
              }

            gemm_params<T> params = make_gemm_params(&trans, nullptr, this->one, this->one, op_trmm);
            params.side_code = side;
            params.diag_code = unit ? 0 : 1;
            const kernel_info<T> info = make_info(params, a.view, b.view, nullptr);
            buffer_info buffer_a = make_buffer(info, buffer_panel_a), buffer_b = make_buffer(info, buffer_panel_b);
            // The depth is the whole order, 66. The tile's 55 rows go into packed_a on the left
            // side, its 55 columns into packed_b on the right.
            const blas_matrix packed_a = cut(buffer_a.packed_a, order, 0, m), packed_b = cut(buffer_b.packed_b, order, 0, n);
            const blas_matrix block = side ? block_of(a.view, 0, start, order, part) : block_of(a.view, start, 0, part, order);
            info.pack_a(side ? &b.view : &block, &packed_a, &this->one, &start, nullptr);
            info.pack_b(side ? &block : &b.view, &packed_b, &this->one, &start, nullptr);
            // Packing copied the NaNs of a unit diagonal, so this has to come after it and before
            // the product.
            if (unit) info.unit_diagonal(side ? &packed_b : &packed_a, start);
            // start says where the diagonal crosses the depth: the tile's first row or column
            // meets it at 6, the last at 60.
            info.multiply_triangle(&this->one, &packed_a, &packed_b, &this->one, &c.view, start);
            EXPECT_EQ(c.values, expected);
            buffer_a.release(&buffer_a);
            buffer_b.release(&buffer_b);
          }
  }
}

TYPED_TEST(EngineSlots, ScalingByZeroClearsNaN) {
  using T = TypeParam;
  operand<T> c('N', 5, 4, 1);
  // Element (3, 0) lies within the 5 by 4 block. Zero times NaN is NaN, so a beta of zero has to
  // store zeros and not multiply.
  c.values[3] = std::numeric_limits<real_of<T>>::quiet_NaN();
  auto expected = c.values;
  for (index_t j = 0; j < 4; ++j) std::fill_n(expected.begin() + j * ld, 5, T{});
  const auto params = make_gemm_params<T>(nullptr, nullptr, 1, 0, op_general);
  make_info(params, c.view, c.view, &c.view).scale(&c.view, &params.beta, 0);
  EXPECT_EQ(c.values, expected);
}

TYPED_TEST(EngineSlots, FailedBufferIsNullAndMayBeReleased) {
  const operand<TypeParam> a('N', 5, 4, 1);
  const auto info = make_info(make_gemm_params<TypeParam>(nullptr, nullptr, 1, 0, op_general), a.view, a.view, &a.view);
  for (const buffer_kind kind : {buffer_kind{}, buffer_panel_a, buffer_panel_b, buffer_slices_a, buffer_slices_b}) {
    // Set anew for each kind, and after make_info, so that the failure falls to the buffer.
    test::controls().fail_allocation = 1;
    buffer_info buffer = make_buffer(info, kind);
    EXPECT_EQ(buffer.base, nullptr) << kind;
    buffer.release(&buffer);
  }
}

TEST(KernelInterface, AnswersTwoUnlessATestWantsAnother) {
  EXPECT_EQ(nuq_blas_get_kernel_api_version(), 2);
  const test::with_kernel_interface older(1);
  EXPECT_EQ(nuq_blas_get_kernel_api_version(), 1);
}

}  // namespace
}  // namespace nuq
