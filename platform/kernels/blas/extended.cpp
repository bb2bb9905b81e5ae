// Matrix-vector products in extended precision: y := alpha * op(A) * (x + tail) + beta * y, rounded once. The tail, which half
// of the routines have, holds what x lost when it was rounded.
//
// The last argument asks for the least precision of the sums. They always have twice that of double, which is the most there
// is.

#include <algorithm>
#include <cmath>

#include "blas/extended/stubs.hpp"
#include "blas/split.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// A sum of products that keeps what each rounding takes away.
struct long_sum {
  double value = 0, lost = 0;

  void add(double a, double b) {
    const double product = a * b, sum = value + product, added = sum - value;
    lost += std::fma(a, b, -product) + ((value - (sum - added)) + (product - added));
    value = sum;
  }
  void add(double factor, const long_sum& other) {
    add(factor, other.value);
    if (std::isfinite(other.value)) add(factor, other.lost);
  }
  double rounded() const { return std::isfinite(value) ? value + lost : value; }
};

template <class T>
struct element_sum {
  long_sum sum;
  void add(T a, const auto& b) { sum.add(a, b); }
  void add(T a, const element_sum& b) { sum.add(a, b.sum); }
  T rounded() const { return static_cast<T>(sum.rounded()); }
};
template <class R>
struct element_sum<std::complex<R>> {
  using T = std::complex<R>;
  long_sum re, im;
  void add(T a, T b) { add_parts(a, b.real(), b.imag()); }
  void add(T a, const element_sum& b) { add_parts(a, b.re, b.im); }
  T rounded() const { return {static_cast<R>(re.rounded()), static_cast<R>(im.rounded())}; }

 private:
  void add_parts(T a, const auto& b_re, const auto& b_im) {
    re.add(a.real(), b_re), re.add(-a.imag(), b_im);
    im.add(a.real(), b_im), im.add(a.imag(), b_re);
  }
};

// The caller's arguments, all addresses, from the first to the last.
class arguments {
 public:
  explicit arguments(void* const* first) : next_(first) {}
  template <class T>
  T* array() {
    return static_cast<T*>(*next_++);
  }
  template <class T = index_t>
  T number() {
    return *array<const T>();
  }
  // A letter, or the standard's code for it: their lowest bytes differ, so integers of any width do.
  char option() {
    const char given = number<char>();
    constexpr char letters[][2] = {{111, 'N'}, {112, 'T'}, {113, 'C'}, {121, 'U'}, {122, 'L'}};
    for (const auto& [code, letter] : letters)
      if (given == code) return letter;
    return upper(given);
  }

 private:
  void* const* next_;
};

// Each matrix tells its size, which columns of a row of op(A) it has, and their elements.
template <class T>
struct stored {
  const T* a = nullptr;
  index_t ld = 0;
  T operator()(index_t i, index_t j) const { return a[i + j * ld]; }
};

template <class T>
struct general {
  char trans;
  index_t m, n;
  stored<T> a;

  explicit general(arguments& given) : trans(given.option()), m(given.number()), n(given.number()) {}
  index_t rows() const { return trans == 'N' ? m : n; }
  index_t columns() const { return trans == 'N' ? n : m; }
  range columns_of(index_t) const { return {0, columns()}; }
  T operator()(index_t i, index_t j) const { return trans == 'N' ? a(i, j) : trans == 'C' ? conjugate(a(j, i)) : a(j, i); }
};

template <class T>
struct band : general<T> {
  index_t below, above;

  explicit band(arguments& given) : general<T>(given), below(given.number()), above(given.number()) {}
  range columns_of(index_t i) const {
    const index_t left = this->trans == 'N' ? below : above, right = this->trans == 'N' ? above : below;
    const index_t first = std::max<index_t>(i - left, 0), end = std::min(i + right + 1, this->columns());
    return {first, end - first};
  }
  T operator()(index_t i, index_t j) const {
    if (this->trans == 'N') return this->a(above + i - j, j);
    const T element = this->a(above + j - i, i);
    return this->trans == 'C' ? conjugate(element) : element;
  }
};

template <class T, bool hermitian>
struct symmetric {
  char uplo;
  index_t n;
  stored<T> a;

  explicit symmetric(arguments& given) : uplo(given.option()), n(given.number()) {}
  index_t rows() const { return n; }
  index_t columns() const { return n; }
  range columns_of(index_t) const { return {0, n}; }
  T operator()(index_t i, index_t j) const {
    if (hermitian && i == j) return std::real(a(i, i));
    if (uplo == 'U' ? i <= j : i >= j) return a(i, j);
    return hermitian ? conjugate(a(j, i)) : a(j, i);
  }
};

template <class T, class Matrix, bool has_tail>
void multiply(void* const* list) {
  arguments given(list);
  Matrix matrix(given);
  const T alpha = given.number<T>();
  matrix.a.a = given.array<const T>();
  matrix.a.ld = given.number();
  const T* const x = given.array<const T>();
  const T* const tail = has_tail ? given.array<const T>() : nullptr;
  const index_t incx = given.number();
  const T beta = given.number<T>();
  T* const y = given.array<T>();
  const index_t incy = given.number();
  if (matrix.rows() < 1 || matrix.columns() < 1) return;

  constexpr index_t together = 4;  // sums that don't wait for each other
  for (index_t i = 0; i < matrix.rows(); ++i) {
    element_sum<T> result, sums[together];
    const range row = matrix.columns_of(i);
    for (index_t j = row.start; alpha != T{} && j < row.end(); ++j) {
      const T element = matrix(i, j);
      element_sum<T>& sum = sums[j % together];
      sum.add(element, *part_of(x, matrix.columns(), {j, 1}, incx));
      if (has_tail) sum.add(element, *part_of(tail, matrix.columns(), {j, 1}, incx));
    }
    for (const element_sum<T>& sum : sums) result.add(alpha, sum);
    T& target = *part_of(y, matrix.rows(), {i, 1}, incy);
    if (beta != T{}) result.add(beta, target);
    target = result.rounded();
  }
}

template <class T>
using symmetric_matrix = symmetric<T, false>;
template <class T>
using hermitian_matrix = symmetric<T, true>;

#define ROW(stub, count, matrix, T, has_tail) \
  NUQ_KERNEL(nuq_xblas_blas_##stub, family::from_list<count, multiply<T, matrix<T>, has_tail>>()),
#define K(name, T, family_type)                                                                                        \
  ROW(name##gemv_x, 12, general, T, false)                                                                             \
  ROW(name##gemv2_x, 13, general, T, true) ROW(name##gbmv_x, 14, band, T, false) ROW(name##gbmv2_x, 15, band, T, true) \
      ROW(name##symv_x, 11, symmetric_matrix, T, false) ROW(name##symv2_x, 12, symmetric_matrix, T, true)
const kernel_rows all_types = {NUQ_SDCZ(, , )};
#undef K
#define K(name, T, family_type) \
  ROW(name##hemv_x, 11, hermitian_matrix, T, false) ROW(name##hemv2_x, 12, hermitian_matrix, T, true)
const kernel_rows complex_types = {NUQ_CZ(, , )};
#undef K
#undef ROW

}  // namespace
}  // namespace nuq
