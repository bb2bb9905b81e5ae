#include "platform/kernels/sparse/in_registers/general_entries.hpp"

#include "platform/kernels/sparse/in_registers/side_by_side.hpp"

namespace nuq::sparse {
namespace {

// Neighbours in one row share a sum, where there are some: each would wait for the element that the one before has changed.
// Without them, or with pairs here and there, the look at the next row takes longer than that. A few long rows are enough: one
// full row among short ones makes half of all entries wait.
template <class T, class I>
bool have_neighbours(const coo_entries<T, I>& a, range entries) {
  constexpr index_t far = 4;
  int found = 0;
  const index_t step = entries.length / 32 + 1;
  for (index_t i = entries.start; i + far < entries.end(); i += step)
    if (a.rows[i] == a.rows[i + 1]) found += a.rows[i] == a.rows[i + far] ? 5 : 1;
  return found > 12;
}

template <bool alpha_is_one, class T, class I>
NUQ_INLINE_IN_CLONES void add_each(coo_entries<T, I> a, range entries, T alpha, const T* x, T* y) {
  using one = side_by_side<T, 1>;
  const auto* const values = reinterpret_cast<const real_of<T>(*)[one::parts]>(a.values);
  // A loop for one complex number reaches just beyond a line from which processors fetch code.
#pragma clang loop unroll_count(is_complex<T> ? 2 : 1)
  for (index_t i = entries.start; i < entries.start + entries.length; ++i) {
    const auto& from = one::at(x + a.columns[i]);
    auto product = values[i][0] * from;
    if constexpr (is_complex<T>) one::add_turned(product, from, values[i][1]);
    if constexpr (!alpha_is_one) one::multiply(product, alpha);
    one::at(y + a.rows[i]) += product;
  }
}

template <class T, class I>
NUQ_INLINE_IN_CLONES void add_rows(coo_entries<T, I> a, range entries, T alpha, const T* x, T* y) {
#pragma clang fp contract(off)  // a sum waits for each of its terms, and a fused operation takes longer than an addition
  using one = side_by_side<T, 1>;
  const auto* const values = reinterpret_cast<const real_of<T>(*)[one::parts]>(a.values);
  const index_t end = entries.start + entries.length;
  for (index_t i = entries.start; i < end;) {
    const I row = a.rows[i];
    typename one::numbers sum{}, turned{};
    do {
      const auto& from = one::at(x + a.columns[i]);
      sum += values[i][0] * from;
      if constexpr (is_complex<T>) turned += values[i][1] * from;
    } while (++i < end && a.rows[i] == row);
    if constexpr (is_complex<T>) one::add_turned(sum, turned, 1);
    one::multiply(sum, alpha);
    one::at(y + row) += sum;
  }
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_GENERAL_ENTRIES(T, I)                                                                                         \
  void add_some(const coo_entries<T, I>& a, range entries, bool by_rows, bool alpha_is_one, T alpha, const T* x, T* y);   \
  NUQ_PROCESSOR_CLONES void add_some(const coo_entries<T, I>& a, range entries, bool by_rows, bool alpha_is_one, T alpha, \
                                     const T* x, T* y) {                                                                  \
    if (by_rows) return add_rows(a, entries, alpha, x, y);                                                                \
    alpha_is_one ? add_each<true>(a, entries, alpha, x, y) : add_each<false>(a, entries, alpha, x, y);                    \
  }                                                                                                                       \
  void multiply_general_entries(const coo_entries<T, I>& a, range entries, T alpha, const T* x, T* y) {                   \
    add_some(a, entries, have_neighbours(a, entries), alpha == T{1}, alpha, x - a.base, y - a.base);                      \
  }
NUQ_FOR_EACH_ROW_TYPE(NUQ_GENERAL_ENTRIES)

}  // namespace nuq::sparse
