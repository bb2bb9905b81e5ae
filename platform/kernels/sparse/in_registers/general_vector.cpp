#include "platform/kernels/sparse/in_registers/general_vector.hpp"

#include "platform/kernels/sparse/in_registers/eight_sums.hpp"

namespace nuq::sparse {
namespace {

// The products with the values' real parts, and those with their imaginary parts before they are turned by a right angle.
template <class T>
struct two_sums {
  using one = side_by_side<T, 1>;
  typename one::numbers real, imaginary;

  NUQ_INLINE_IN_CLONES void add(const T* value, const T* x) {
    const auto* const parts = reinterpret_cast<const real_of<T>*>(value);
    real += parts[0] * one::at(x);
    imaginary += parts[1] * one::at(x);
  }
};

// Every other entry has sums of its own, because an addition waits for the one before it. Long rows have eight.
template <class T, class I>
NUQ_INLINE_IN_CLONES void multiply_row(const csr_rows<T, I>& a, index_t i, const T* x,
                                       typename side_by_side<T, 1>::numbers& sum) {
  constexpr index_t long_enough = 16;
  two_sums<T> even{}, odd{};
  const index_t end = a.ends[i] - a.origin;
  index_t p = a.starts[i] - a.origin;
  sum = {};
  if (end - p >= long_enough) {
    eight_sums<T> eight{};
    for (; p + 8 <= end; p += 8) eight.template add<0>(a.values + p, x, a.columns + p);
    eight.join();
    eight.add_total(reinterpret_cast<real_of<T>*>(&sum));
  }
#pragma clang loop unroll(disable)
  for (; p + 2 <= end; p += 2) {
    even.add(a.values + p, x + a.columns[p]);
    odd.add(a.values + p + 1, x + a.columns[p + 1]);
  }
  if (p < end) even.add(a.values + p, x + a.columns[p]);
  sum += even.real + odd.real;
  side_by_side<T, 1>::add_turned(sum, even.imaginary + odd.imaginary, 1);
}

template <class T, class I>
NUQ_INLINE_IN_CLONES void multiply_rows(csr_rows<T, I> a, range rows, factors<T> by, const T* x, T* y) {
  using one = side_by_side<T, 1>;
  for (index_t i = rows.start; i < rows.start + rows.length; ++i) {
    typename one::numbers sum;
    multiply_row(a, i, x, sum);
    one::multiply(sum, by.alpha);
    one::add_old(sum, by, one::at(y + i));
    one::at(y + i) = sum;
  }
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_GENERAL_VECTOR(T, I)                                                                                 \
  void multiply_all(const csr_rows<T, I>& a, range rows, factors<T> by, const T* x, T* y);                       \
  NUQ_PROCESSOR_CLONES void multiply_all(const csr_rows<T, I>& a, range rows, factors<T> by, const T* x, T* y) { \
    multiply_rows(a, rows, by, x, y);                                                                            \
  }                                                                                                              \
  void multiply_general_vector(const csr_rows<T, I>& a, range rows, T alpha, const T* x, T beta, T* y) {         \
    multiply_all(a, rows, factors<T>{alpha, beta}, x - a.base, y);                                               \
  }
NUQ_FOR_EACH_COMPLEX_ROW_TYPE(NUQ_GENERAL_VECTOR)

}  // namespace nuq::sparse
