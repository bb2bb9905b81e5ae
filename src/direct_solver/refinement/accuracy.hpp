#pragma once

#include "direct_solver/refinement/residual.hpp"

namespace nuq::solver {

// What one pass over the matrix says of a solution: it has nothing but rounding errors, a correction may gain some digits, or
// it takes more to know.
enum class accuracy : char { exact, improvable, unknown };

// Rounding errors of a solution that needs no correction. Of a long row as many come from adding up its residual.
inline constexpr double most_lost = 8;

// Looks at solutions of op(A) x = b. The largest residual of a row counts against the largest sum of terms that any row adds
// up: no correction lowers what rounding leaves of these.
template <class T, class I>
class accuracy_check {
 public:
  accuracy_check(const kept_system<I>& system, transposition op, const T* values);

  // `found` gets an answer for each column.
  void run(int threads, std::int64_t columns, const T* b, const T* x, accuracy* found) const;

  product_letters letters;
  std::int64_t n;
  const I *start, *columns;
  const T* values;
  bool has_own, has_mirrored;                // an entry counts in its own row, and in that of its column
  real_of<T> sign_of_own, sign_of_mirrored;  // of imaginary parts
};

#define NUQ_ACCURACY_CHECK(T, I) extern template class accuracy_check<T, I>;
#define NUQ_EACH_WIDE_MATRIX(do_) \
  do_(double, std::int32_t) do_(double, std::int64_t) do_(cdouble, std::int32_t) do_(cdouble, std::int64_t)
NUQ_EACH_WIDE_MATRIX(NUQ_ACCURACY_CHECK)
#undef NUQ_ACCURACY_CHECK

}  // namespace nuq::solver
