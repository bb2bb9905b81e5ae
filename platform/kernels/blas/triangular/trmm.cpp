// Triangular products. With few columns of B, or few rows when A stands on the right, the BLAS underneath takes longer to copy
// A into panels than to multiply: then A is read here as it is stored, once for all of B.

#include "blas/kernels.hpp"
#include "blas/round_up.hpp"
#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/blas/triangular/small_triangle.hpp"
#include "platform/kernels/registry.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// result -= M * x, where M is A or its transpose. x and the result hold B's rows in groups, each with as many of its columns as
// a register takes.
template <class T>
struct narrow_product {
  index_t order;
  const T* a;
  index_t lda;
  bool lower;  // the stored triangle
  bool unit;
  bool transposed;
  index_t groups;
  const row<T>* x;
  row<T>* result;
};

template <class T>
NUQ_INLINE_IN_CLONES const real_of<T>* factor_at(const T* element) {
  return reinterpret_cast<const real_of<T>*>(element);
}

// Some columns of A, all with the same rows.
template <int columns, class T>
NUQ_INLINE_IN_CLONES void multiply_columns(const narrow_product<T>& p, index_t column, index_t first, index_t end,
                                           const row<T>* x, row<T>* result) {
  const T* a = p.a + column * p.lda;
  row<T> own[columns];
  if (p.transposed) {
    for (int c = 0; c < columns; ++c) own[c] = result[column + c];
    for (index_t i = first; i < end; ++i) {
      const row<T> from = x[i];
      for (int c = 0; c < columns; ++c) subtract(own[c], factor_at(a + i + c * p.lda), from);
    }
    for (int c = 0; c < columns; ++c) result[column + c] = own[c];
  } else {
    for (int c = 0; c < columns; ++c) own[c] = x[column + c];
    for (index_t i = first; i < end; ++i) {
      row<T> sum = result[i];
      for (int c = 0; c < columns; ++c) subtract(sum, factor_at(a + i + c * p.lda), own[c]);
      result[i] = sum;
    }
  }
}

// The small triangle in which these columns meet the diagonal. Beside it anything may be stored.
template <class T>
NUQ_INLINE_IN_CLONES void multiply_diagonal(const narrow_product<T>& p, index_t first, index_t end, const row<T>* x,
                                            row<T>* result) {
  constexpr real_of<T> one[] = {1, 0};
  for (index_t j = first; j < end; ++j)
    for (index_t i = p.lower ? j : first; i < (p.lower ? end : j + 1); ++i) {
      const auto* factor = i == j && p.unit ? one : factor_at(p.a + i + j * p.lda);
      if (p.transposed)
        subtract(result[j], factor, x[i]);
      else
        subtract(result[i], factor, x[j]);
    }
}

template <int columns, class T>
NUQ_INLINE_IN_CLONES index_t multiply_some(const narrow_product<T>& p, index_t column) {
  for (; column + columns <= p.order; column += columns) {
    const index_t end = column + columns;
    for (index_t group = 0; group < p.groups; ++group) {
      const row<T>* x = p.x + group * p.order;
      row<T>* result = p.result + group * p.order;
      multiply_diagonal(p, column, end, x, result);
      multiply_columns<columns>(p, column, p.lower ? end : 0, p.lower ? p.order : column, x, result);
    }
  }
  return column;
}

template <class T>
NUQ_INLINE_IN_CLONES void multiply_all(const narrow_product<T>& p) {
  constexpr int in_registers = is_complex<T> ? 4 : 8;
  multiply_some<1>(p, multiply_some<in_registers>(p, 0));
}

#define K(name, T, family) \
  NUQ_PROCESSOR_CLONES void multiply(const narrow_product<T>& p) { multiply_all(p); }
NUQ_SDCZ(, , )
#undef K

// B with the steps between its rows, of which there are as many as A has, and between the few others.
template <class T>
struct narrow_matrix {
  T* b;
  index_t order;
  index_t others;
  index_t row_step;
  index_t other_step;

  static constexpr index_t width = sides<real_of<T>>::count;
  index_t groups() const { return quotient_up(others, width); }

  // Calls visit(element, its real numbers in the rows).
  template <class Visit>
  void for_each(row<T>* rows, const Visit& visit) const {
    for (index_t first = 0; first < others; first += width)
      for (index_t i = 0; i < order; ++i, ++rows) {
        const index_t end = std::min(first + width, others);
        for (index_t j = first; j < end; ++j)
          visit(b[i * row_step + j * other_step], reinterpret_cast<real_of<T>*>(rows) + j - first);
      }
  }
};

// Without memory for the rows nothing is done. A conjugated A multiplies the conjugate of B instead.
template <class T>
bool multiply_narrow(narrow_product<T> p, T alpha, bool conjugated, const narrow_matrix<T>& b) {
  constexpr index_t width = narrow_matrix<T>::width;
  const index_t rows = b.groups() * b.order;
  const work_array<row<T>> work = make_work<row<T>>(2 * rows);
  if (!work) return false;
  std::fill_n(work.get(), 2 * rows, row<T>{});
  b.for_each(work.get(), [=](const T& element, real_of<T>* numbers) {
    // One isn't multiplied by: that would make NaN of the parts beside an infinite one.
    const T scaled = alpha == T{1} ? -element : -alpha * element;
    numbers[0] = std::real(scaled);
    if constexpr (is_complex<T>) numbers[width] = conjugated ? -scaled.imag() : scaled.imag();
  });
  p.x = work.get();
  p.result = work.get() + rows;
  p.groups = b.groups();
  multiply(p);
  b.for_each(p.result, [=](T& element, const real_of<T>* numbers) {
    if constexpr (is_complex<T>)
      element = T(numbers[0], conjugated ? -numbers[width] : numbers[width]);
    else
      element = numbers[0];
  });
  return true;
}

// With over half a register empty the BLAS is as fast, in complex types with any place empty: trmm_bench.cpp shows it.
template <class T>
bool is_narrow(index_t order, index_t others) {
  constexpr index_t width = sides<real_of<T>>::count;
  const index_t in_last_register = (others - 1) % width + 1;
  return order >= 256 && others >= 1 && others <= 2 * width && in_last_register >= (is_complex<T> ? width : width / 2);
}

// Some rows of L * x, from the last to the first, so that each product finds x above it as it was.
template <int rows, class T>
NUQ_INLINE_IN_CLONES void multiply_rows(const small_triangle<T>& s, row<T>* x, index_t first) {
  constexpr index_t parts = is_complex<T> ? 2 : 1;
  row<T> sum[rows] = {};
  const auto* factors = s.elements + first * parts;
  for (index_t p = 0; p < first; ++p, factors += s.order * parts)
    for (int r = 0; r < rows; ++r) add(sum[r], factors + r * parts, x[p]);
  for (int p = 0; p < rows; ++p, factors += s.order * parts)
    for (int r = p; r < rows; ++r) add(sum[r], factors + r * parts, x[first + p]);
  for (int r = 0; r < rows; ++r) x[first + r] = sum[r];
}

template <class T>
NUQ_INLINE_IN_CLONES void multiply_all_rows(const small_triangle<T>& s, row<T>* x) {
  constexpr int rows = is_complex<T> ? 3 : 6;
  index_t end = s.order;
  for (; end >= rows; end -= rows) multiply_rows<rows>(s, x, end - rows);
  for (; end > 0; --end) multiply_rows<1>(s, x, end - 1);
}

#define K(name, T, family)                                                                        \
  NUQ_PROCESSOR_CLONES void multiply(const small_triangle<T>& s) {                                \
    for_each_side(s, [&](row<T>* x) __attribute__((always_inline)) { multiply_all_rows(s, x); }); \
  }
NUQ_SDCZ(, , )
#undef K

template <class T>
void multiply_exactly(const triangular_problem<T, op_trmm>& p) {
  constexpr index_t largest = small_triangle<T>::largest;
  if (p.order() > largest) return p.run_in_halves(largest, xgemm, multiply_exactly<T>);
  multiply(small_triangle<T>(p));
}

// x - x is 0, all bits of it, for finite numbers only.
template <int bytes, class R>
NUQ_INLINE_IN_CLONES bool has_only_finite(index_t rows, index_t columns, const R* x, index_t ld) {
  typedef R numbers __attribute__((vector_size(bytes), aligned(sizeof(R))));
  typedef std::int64_t bits __attribute__((vector_size(bytes)));
  constexpr index_t width = bytes / sizeof(R);
  bits found[4] = {};
  const auto look_at = [&](int k, const R* some) __attribute__((always_inline)) {
    const numbers own = *reinterpret_cast<const numbers*>(some);
    found[k] |= reinterpret_cast<bits>(own - own);
  };
  bool found_alone = false;
  for (index_t j = 0; j < columns; ++j, x += ld) {
    index_t i = 0;
    for (; i + 4 * width <= rows; i += 4 * width)
      for (int k = 0; k < 4; ++k) look_at(k, x + i + k * width);
    for (; i + width <= rows; i += width) look_at(0, x + i);
    if (i == rows) continue;
    if (rows >= width)
      look_at(1, x + rows - width);
    else
      for (; i < rows; ++i) found_alone |= x[i] - x[i] != 0;
  }
  const bits all = (found[0] | found[1]) | (found[2] | found[3]);
  std::int64_t any = found_alone;
  for (int i = 0; i < bytes / 8; ++i) any |= all[i];
  return any == 0;
}
template <class R>
NUQ_INLINE_IN_CLONES bool has_only_finite(index_t rows, index_t columns, const R* x, index_t ld) {
  if (ld == rows) rows *= columns, columns = 1;
  return rows * sizeof(R) < 32 ? has_only_finite<16>(rows, columns, x, ld) : has_only_finite<32>(rows, columns, x, ld);
}
NUQ_PROCESSOR_CLONES bool all_finite(index_t rows, index_t columns, const float* x, index_t ld) {
  return has_only_finite(rows, columns, x, ld);
}
NUQ_PROCESSOR_CLONES bool all_finite(index_t rows, index_t columns, const double* x, index_t ld) {
  return has_only_finite(rows, columns, x, ld);
}

// Our own products and, for the triangles along the diagonal, the BLAS underneath. With A on the left it may be as fast alone,
// once B has more columns than repay the reading of A in place.
template <class T>
void multiply_in_halves(const triangular_problem<T, op_trmm>& p) {
  const bool slow_library = strips_beat_the_library();
  const index_t largest_base = slow_library ? 48 : 256;
  if (p.order() <= largest_base || (p.left() && p.others() > 256 && !slow_library)) return p.pass_to(reference::trmm);
  p.run_in_halves(largest_base, xgemm, multiply_in_halves<T>);
}

// The BLAS underneath fills its registers with zeros beside the triangle. 0 * NaN would reach lines of the result that don't
// depend on an infinite or missing number in B. It is faster only where B doesn't fill our registers or, with A on the left, in
// single precision and for many lines across a small triangle.
constexpr index_t small_order = 128, many_lines = 256;
template <class T>
bool suits_the_library(const triangular_problem<T, op_trmm>& p) {
  if (p.alpha == T{}) return true;
  constexpr index_t parts = is_complex<T> ? 2 : 1;
  constexpr index_t width = sides<real_of<T>>::count;
  const bool fills_rows = p.order() >= (is_complex<T> ? 1 : 6);  // that are multiplied together
  if (!p.left() && p.others() >= width && fills_rows && p.order() <= small_order) return false;
  const bool fills_registers = p.others() >= width && (is_complex<T> || p.order() >= 32);
  const bool is_wide = !is_complex<T> && p.others() >= many_lines && p.order() <= small_order;
  if (sizeof(real_of<T>) == sizeof(double) && fills_registers && !is_wide) return false;
  return all_finite(p.m * parts, p.n, reinterpret_cast<const real_of<T>*>(p.b), p.ldb * parts);
}

// With zeros beside the triangle, for a real B without infinite numbers.
template <class T>
void multiply_tiny_triangle(const triangular_problem<T, op_trmm>& p) {
  T triangle[tiny_order * tiny_order], b[tiny_order * tiny_order];
  const index_t n = p.order(), down = p.transa == 'N' ? 1 : p.lda, right = p.transa == 'N' ? p.lda : 1;
  std::fill_n(triangle, n * n, T{});
  for (index_t j = 0; j < n; ++j) {
    for (index_t i = p.is_lower() ? j : 0; i < (p.is_lower() ? n : j + 1); ++i) {
      triangle[i + j * n] = p.a[i * down + j * right];
    }
    if (p.diag == 'U') triangle[j + j * n] = 1;
  }
  for (index_t j = 0; j < p.n; ++j) std::copy_n(p.b + j * p.ldb, p.m, b + j * p.m);
  if (p.left())
    gemm('N', 'N', p.m, p.n, n, p.alpha, triangle, n, b, p.m, T{}, p.b, p.ldb);
  else
    gemm('N', 'N', p.m, p.n, n, p.alpha, b, p.m, triangle, n, T{}, p.b, p.ldb);
}

template <class T>
bool is_tiny(const triangular_problem<T, op_trmm>& p) {
  return !is_complex<T> && p.alpha != T{} && std::max(p.m, p.n) <= tiny_order && !reaches_next_page(p.b, p.m, p.n, p.ldb);
}

template <class T>
void trmm(const char* side, const char* uplo, const char* transa, const char* diag, const index_t* m, const index_t* n,
          const T* alpha, const T* a, const index_t* lda, T* b, const index_t* ldb, int, int, int, int) {
  const auto p = make_triangular_problem<op_trmm, T>(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  const bool is_sound = p.lda >= p.order() && p.ldb >= p.m;
  if (!is_sound) return p.pass_to(reference::trmm);  // which reports it
  if (p.alpha != T{} && is_narrow<T>(p.order(), p.others())) {
    const bool left = p.left();
    const narrow_product<T> product{p.order(), a,       p.lda,  p.uplo == 'L', p.diag == 'U', left != (p.transa == 'N'),
                                    0,         nullptr, nullptr};
    const narrow_matrix<T> rows{b, p.order(), p.others(), left ? 1 : p.ldb, left ? p.ldb : 1};
    if (multiply_narrow(product, p.alpha, p.transa == 'C', rows)) return;
  }
  // Across a small triangle so many lines at a time that they are still in the cache when they have been searched.
  for (range some{0, 0}; some.start < p.others(); some.start += some.length) {
    const index_t rest = p.others() - some.start;
    some.length = p.order() > small_order || rest < 2 * many_lines ? rest : many_lines;
    const auto part = p.lines_across(some);
    if (!suits_the_library(part))
      multiply_exactly(part);
    else if (is_tiny(part))
      multiply_tiny_triangle(part);
    else
      multiply_in_halves(part);
  }
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##trmm, trmm<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
