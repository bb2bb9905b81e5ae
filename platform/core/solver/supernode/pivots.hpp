#pragma once

#include <nuq/service.h>

#include <algorithm>
#include <atomic>
#include <cmath>

#include "platform/core/solver/records.hpp"

// Pivots of one diagonal block: their replacement when they are too small, and the exchanges that they stand for. Entries are
// local, from 1.
namespace nuq::solver {

// What a factorisation counts. Unsymmetric and complex symmetric matrices have no signs to count.
struct pivot_counts {
  std::int64_t replaced = 0;
  std::int64_t negative = 0;
  std::int64_t positive = 0;
  std::int64_t zero = 0;      // after any replacement: there is no solution
  std::int64_t infinite = 0;  // or no numbers
  std::int64_t small = 0;     // that weren't replaced, but may cost solutions more than a quarter of their digits

  bool have_factor() const { return zero == 0 && infinite == 0; }

  void add_sign(double pivot) { ++(pivot < 0 ? negative : positive); }
  pivot_counts& operator+=(const pivot_counts& other) {
    replaced += other.replaced;
    negative += other.negative;
    positive += other.positive;
    zero += other.zero;
    infinite += other.infinite;
    small += other.small;
    return *this;
  }
  // In the words that callers have for them.
  template <class I>
  void add_to(I* all_replaced, I* all_negative, I* all_positive) const {
    *all_replaced += static_cast<I>(replaced);
    *all_negative += static_cast<I>(negative);
    *all_positive += static_cast<I>(positive);
  }
  template <class I>
  void write_to(I* all_replaced, I* all_negative, I* all_positive) const {
    *all_replaced = *all_negative = *all_positive = 0;
    add_to(all_replaced, all_negative, all_positive);
  }
  // For the threads of a team, each of which has counted its own.
  void add_of_thread(const pivot_counts& own) {
    const auto add = [](std::int64_t& sum, std::int64_t part) {
      std::atomic_ref(sum).fetch_add(part, std::memory_order_relaxed);
    };
    add(replaced, own.replaced);
    add(negative, own.negative);
    add(positive, own.positive);
    add(zero, own.zero);
    add(infinite, own.infinite);
    add(small, own.small);
  }
};

// What small pivots are. Refinement mends what their replacement changes.
struct pivot_limits {
  double usual;  // up to this size another row or column goes first, and by this a pivot is replaced
  double least;  // where it is no larger than that

  pivot_limits(double all = 0) : usual(all), least(all) {}
  pivot_limits(double usual, double least) : usual(usual), least(least) {}
  bool operator==(const pivot_limits&) const = default;
};

// For values up to `size`. A pivot only has to go where it may be nothing but rounding errors itself, or up to 10^-digits, if
// the caller says how many: parts that leaks tie to the ground have pivots of the leaks' size. But what takes its place is the
// square root of the rounding error or larger: so solutions show whether the matrix is singular.
template <class R>
pivot_limits limits_of_pivots(double size, std::int64_t digits = 0) {
  constexpr double rounding = std::numeric_limits<R>::epsilon();
  const double least = digits > 0 ? std::pow(10.0, -static_cast<double>(digits)) : 100 * rounding;
  return {size * std::max(std::sqrt(rounding), least), size * least};
}

template <class T>
bool is_finite(T value) {
  return value - value == T(0);
}

// Asks the handler that a user may have installed. It sees the size of a complex pivot, which keeps its direction. What isn't a
// number isn't small either.
template <class T>
bool replace_small_pivot(T& pivot, pivot_limits limits) {
  const double before = is_complex<T> && std::imag(pivot) != 0 ? std::abs(pivot) : std::real(pivot);
  if (!(std::abs(before) <= limits.least)) return false;
  double after = before;
  if (nuq_serv_zarelo_pivot(&before, &after, &limits.usual) == 0) return false;
  if (is_complex<T> && before > 0) {
    pivot *= static_cast<real_of<T>>(after / before);
  } else {
    pivot = T(static_cast<real_of<T>>(after));
  }
  return true;
}

// By a pivot of this size a solution loses as many digits: a quarter of them where its square is as small as the usual limit.
template <class T>
void count_pivot(T& pivot, pivot_limits limits, pivot_counts& counts) {
  const real_of<T> size = std::abs(pivot);
  if (pivot != T(0) && size > limits.least && size * size > limits.usual && is_finite(pivot)) return;  // as nearly all are
  ++(replace_small_pivot(pivot, limits) ? counts.replaced : counts.small);
  if (pivot == T(0)) ++counts.zero;
  if (!is_finite(pivot)) ++counts.infinite;
}

// Exchanges of one kind for a block of `width` rows: calls exchange(i, j), from 0, in the order of elimination or backwards.
template <class I, class Exchange>
void each_exchange(bool bunch_kaufman, bool backwards, std::int64_t width, const I* entries, Exchange&& exchange) {
  const auto call = [&](std::int64_t i, std::int64_t other) {
    if (other != i) exchange(i, other);
  };
  if (!bunch_kaufman) {
    for (std::int64_t k = 0; k + 1 < width; ++k) {
      const std::int64_t i = backwards ? width - 2 - k : k;
      call(i, entries[i] - 1);
    }
  } else if (backwards) {
    for (std::int64_t i = width - 1; i >= 0; i -= entries[i] > 0 ? 1 : 2) call(i, std::abs(entries[i]) - 1);
  } else {
    for (std::int64_t i = 0; i < width; i += entries[i] > 0 ? 1 : 2) {
      call(entries[i] > 0 ? i : i + 1, std::abs(entries[i]) - 1);
    }
  }
}

template <class T, class I>
void exchange_rows(bool bunch_kaufman, bool backwards, std::int64_t width, const I* entries, std::int64_t columns, T* x,
                   std::int64_t ldx) {
  each_exchange(bunch_kaufman, backwards, width, entries, [&](std::int64_t i, std::int64_t other) {
    for (std::int64_t j = 0; j < columns; ++j) std::swap(x[j * ldx + i], x[j * ldx + other]);
  });
}

// The columns of the rows below a block follow the block's.
template <class T, class I>
void exchange_columns(bool bunch_kaufman, std::int64_t rows, std::int64_t width, T* a, std::int64_t lda, const I* entries) {
  each_exchange(bunch_kaufman, false, width, entries, [&](std::int64_t i, std::int64_t other) {
    std::swap_ranges(a + i * lda, a + i * lda + rows, a + other * lda);
  });
}

// All panels of a factor, for the vectors between two steps of a solve, which stand in natural order.
template <class T, class I>
void exchange_all(bool bunch_kaufman, bool backwards, I count, const I* first_column, const blocks& shape, const I* pivots,
                  std::int64_t columns, T* x, std::int64_t ldx) {
  for (I k = 0; k < count; ++k) {
    const I s = backwards ? count - 1 - k : k;
    const std::int64_t first = shape.before(first_column[s]);
    exchange_rows(bunch_kaufman, backwards, shape.before(first_column[s + 1]) - first, pivots + first, columns, x + first, ldx);
  }
}

}  // namespace nuq::solver
