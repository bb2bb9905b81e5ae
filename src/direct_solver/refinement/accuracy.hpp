#pragma once

#include "direct_solver/refinement/residual.hpp"

namespace nuq::solver {

// Rounding errors that a solution may leave without being worth a correction: in each row of its own terms, so that a huge one,
// as a penalty makes it, excuses no other, and of the largest terms of all. Long rows lose more, and their corrections take
// longest.
struct rounding_limits {
  static constexpr double of_own = 256 * std::numeric_limits<double>::epsilon();
  double of_largest = 8 * std::numeric_limits<double>::epsilon();

  void allow_rows_of(std::int64_t length) { of_largest *= 1 + static_cast<double>(length) / 40; }
};

// Whether solutions of op(A) x = b have nothing but rounding errors, by one pass over the matrix.
template <class T, class I>
class accuracy_check {
 public:
  accuracy_check(const kept_system<I>& system, transposition op, const T* values);

  // Answers for each column. It is false as well where only a longer look would tell.
  void run(int threads, std::int64_t columns, const T* b, const T* x, bool* is_exact) const;

  // y = op(A) x, and what each row adds up where the elements of x have these sizes, by one pass as well. False: no memory.
  bool multiply_with_terms(int threads, std::int64_t columns, const T* x, const T* sizes, T* y, T* terms) const;

  rounding_limits limits;
  product_letters letters;
  std::int64_t n;
  const I *start, *columns;
  const T* values;
  bool has_own, has_mirrored;                // an entry counts in its own row, and in that of its column
  real_of<T> sign_of_own, sign_of_mirrored;  // of imaginary parts

 private:
  template <class Visit>
  bool each_strip(int threads, std::int64_t columns, std::int64_t strips_of_room, const Visit& visit) const;
};

#define NUQ_ACCURACY_CHECK(T, I) extern template class accuracy_check<T, I>;
#define NUQ_EACH_WIDE_MATRIX(do_) \
  do_(double, std::int32_t) do_(double, std::int64_t) do_(cdouble, std::int32_t) do_(cdouble, std::int64_t)
NUQ_EACH_WIDE_MATRIX(NUQ_ACCURACY_CHECK)
#undef NUQ_ACCURACY_CHECK

}  // namespace nuq::solver
