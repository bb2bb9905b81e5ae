// An interval at one end of the spectrum that holds about as many eigenvalues as are wanted, and their exact number. Random
// vectors tell where it ends; the signs of two factorizations tell how many there are. If that is too far off, more moments
// make the estimate sharper.

#include "sparse_handle/eigen/count.hpp"

#include "sparse_handle/eigen/solver.hpp"

namespace nuq {
namespace {

// Halves the stretch from `first` to `last` until the expansion counts `target` eigenvalues at
// *point. find_point passes two neighbouring points of the wanted end, `last` being the farther
// one from it, so for 'L' the search runs downwards; taking the middle as first + (last - first) /
// 2 works either way.
template <class T, class I>
I bisect(I degree, const std::complex<T>* coefficients, I target, T* point, T center, T half_width, T first, T last) {
  const auto count_at = [&](T x) {
    // The angle is counted from the centre: x = center gives 0, x = center - half_width / 2 gives
    // 2 pi / 3 - pi / 2 = pi / 6. An x farther than half_width from the centre has no arc cosine.
    const double angle = std::acos(static_cast<double>((x - center) / half_width)) - std::numbers::pi / 2;
    double sum = 0;
    for (index_t j = 0; j < degree; ++j) {
      const double turn = static_cast<double>(j) * angle;
      sum += static_cast<double>(coefficients[j].real()) * std::cos(turn) +
             static_cast<double>(coefficients[j].imag()) * std::sin(turn);
    }
    // Cut off, not rounded: a sum of 12.9 counts as 12, so a target of 12 is met from 12 up to
    // just below 13.
    return static_cast<I>(sum);
  };
  *point = last;
  // Even the far end has no more than wanted, so it is the answer as it stands. Past this line the
  // count at `last` is above the target, and the loop keeps it so.
  if (count_at(last) <= target) return 0;
  for (int step = 0; step < 1000; ++step) {
    *point = first + (last - first) / 2;
    const I count = count_at(*point);
    // The middle equals one of the ends once no number of type T lies between them; further
    // halving would change nothing.
    if (count == target || *point == first || *point == last) break;
    (count > target ? last : first) = *point;
  }
  return 0;
}

// Errors are negative, to tell them from answers.
template <class I>
I as_error(int status) {
  return static_cast<I>(status > 0 ? -status : status);
}

// The positive eigenvalues of A - shift X, X being the identity or the second matrix of a pencil.
template <class T, class I>
I count_above(T shift, I n, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, const sparse_matrix_handle<I>* x,
              I& count) {
  sparse_matrix_handle<I>* made = nullptr;
  const int status = handles::add(NUQ_SPARSE_AS_IS, x, -shift, a, &made);
  // Owned before the status is looked at, so that each return below gives the sum back.
  const handles::own<I> shifted(made);
  if (status != NUQ_SPARSE_SUCCESS) return as_error<I>(status);
  triangle_rows<T, I> upper;
  if (const int failure = upper.take(made, of_a, 1 - shift)) return as_error<I>(failure);

  void* solver[solver_words] = {};
  I parameters[solver_words];
  set_parameters<T>(parameters);
  parameters[NUQ_PDS_CHECK_VALUES] = 1;
  const b_factor_record<T, I> matrix{upper.rows.get(), upper.columns.get(), upper.values.get(), solver, nullptr, parameters};
  // By Sylvester's law of inertia the factorization has as many positive pivots as A - shift X has
  // positive eigenvalues. With a positive definite X, that is how many eigenvalues of the pencil
  // lie above the shift.
  const I error = call_solver(matrix, I{NUQ_PDS_ANALYSE_AND_FACTOR}, n);
  count = parameters[NUQ_PDS_POSITIVE_EIGENVALUES];
  // Runs after a failed factorization too, as the solver may hold memory by then. The first error
  // is the one reported.
  const I other_error = call_solver(matrix, I{NUQ_PDS_RELEASE}, n);
  return error != NUQ_PDS_DONE ? error : other_error;
}

// Eigenvalues above the lower end, without those above the upper end.
template <class T, class I>
I count_between(I n, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, const sparse_matrix_handle<I>* x, T lower,
                T upper, I* count) {
  // With 10 eigenvalues above `lower` and 4 above `upper`, 6 lie between. Each number takes a
  // factorization of its own, and *count is written only if both succeed.
  I above_lower = 0, above_upper = 0;
  if (const I error = count_above(upper, n, a, of_a, x, above_upper)) return error;
  if (const I error = count_above(lower, n, a, of_a, x, above_lower)) return error;
  *count = above_lower - above_upper;
  return 0;
}

// Both checks answer 1 if the number is near enough to the target, 0 if not, or an error.
template <class T, class I>
I check_matrix(I n, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, I target, I* count, T lower, T upper) {
  // The identity gets A's index base, format, block size and layout, as it is to be added to A.
  const storage_record<T, I>& like = *typed<T>(a)->storage;
  I *rows = nullptr, *columns = nullptr;
  T* values = nullptr;
  if (const I error = eigen_routines<T, I>::dcreate_identity_matrix(n, like.base, like.block_size, &rows, &columns, &values)) {
    return error;
  }
  // Declared before the handle that is built on these arrays, so they are freed after it.
  const work_array<I> own_rows(rows), own_columns(columns);
  const work_array<T> own_values(values);
  sparse_matrix_handle<I>* made = nullptr;
  // The block format counts its rows in blocks: 12 rows with blocks of 3 make 4.
  const I blocks = n / like.block_size;
  const int layout = like.block_layout ? NUQ_SPARSE_COLUMN_MAJOR : NUQ_SPARSE_ROW_MAJOR;
  const int status =
      a->format == storage_format::csr
          ? handles::create_csr(&made, like.base, n, n, rows, rows + 1, columns, values)
          : handles::create_bsr(&made, like.base, layout, blocks, blocks, like.block_size, rows, rows + 1, columns, values);
  const handles::own<I> identity(made);
  if (status != NUQ_SPARSE_SUCCESS) return as_error<I>(status);
  if (const I error = count_between(n, a, of_a, made, lower, upper, count)) return error;
  // Off by a third either way is near enough: for a target of 40, numbers from 27 to 53 pass. The
  // division drops the remainder, so a target of 2 has to be met exactly.
  return std::abs(*count - target) <= target / 3;
}

// Here B stands where check_matrix puts the identity. Only a surplus is accepted: for a target of
// 40, numbers from 40 to 59 pass, but 39 doesn't.
template <class T, class I>
I check_pencil(I n, sparse_matrix_handle<I>* a, sparse_matrix_handle<I>* b, sparse_matrix_descriptor of_a, I target, I* count,
               T lower, T upper) {
  if (const I error = count_between(n, a, of_a, b, lower, upper, count)) return error;
  return target <= *count && *count - target < target / 2;
}

constexpr int random_vectors = 100;

struct degrees {
  int first, last;
};

// find_moments(degree, known, moments, even, odd, end) and check(target, lower, upper) are those of a matrix or of a pencil.
template <class T, class I, class Moments, class Check>
I count_at_end(I n, I target, degrees terms, wanted_end<T> end, T* lower, T* upper, const Moments& find_moments,
               const Check& check) {
  const index_t elements = static_cast<index_t>(n) * random_vectors;
  const auto even = make_work<T>(elements), odd = make_work<T>(elements), moments = make_work<T>(terms.last);
  if (!even || !odd || !moments) return -1;
  *lower = end.lower;
  *upper = end.upper;
  // The minimum turns both answers of the check, 1 and 0, into success and lets negative errors
  // through.
  if (target >= n) return std::min<I>(check(target, *lower, *upper), 0);  // no estimate is needed to have them all
  // Since this doesn't start out negative, find_point can't answer no_interval here: if no point
  // has fewer than `target`, it searches between points 1 and 2, or from the place of the round
  // before.
  index_t place = 1;
  I known = 0;
  for (I degree = terms.first; degree <= terms.last; degree *= 2) {
    if (const I error = find_moments(degree, &known, moments.get(), even.get(), odd.get(), end)) return error;
    work_array<std::complex<T>> coefficients;
    // Only the bound away from the wanted end moves. `end` keeps the bounds of the whole spectrum,
    // so each round starts from these and not from the last guess.
    T* const inner = *end.which == 'L' ? lower : upper;
    if (const I error = find_point<T, I>(end, degree, moments.get(), target, coefficients, place, inner)) return error;
    if (const I answer = check(target, *lower, *upper)) return answer > 0 ? 0 : answer;
  }
  return 0;  // the number is exact all the same
}

template <class T, class I>
I count_of_matrix(const char* which, I n, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, I k, I* count, T* lower,
                  T* upper) {
  using routines = eigen_routines<T, I>;
  if (*which != 'L' && *which != 'S') return -1;
  T least, greatest;
  if (routines::estimate_eig_interval(a, of_a, n, n, 0, &least, &greatest) != NUQ_SPARSE_SUCCESS) return 1;
  const T rounding = 100 * std::numeric_limits<T>::epsilon() * std::max(std::abs(least), std::abs(greatest));
  // Bounds that differ by rounding alone leave no width to divide by in the expansion. Written as
  // a negation, the test also catches bounds that aren't numbers.
  if (!(greatest - least > rounding)) return 1;
  const auto moments = [&](I degree, I* known, T* to, T* even, T* odd, const wanted_end<T>& end) {
    return routines::cheb_pol_ev(random_vectors, n, n, degree, known, a, of_a, to, even, odd, 0, end.center(),
                                 end.half_width());
  };
  const auto check = [&](I target, T from, T to) { return routines::sylvestr_check_ev(n, a, of_a, target, count, from, to); };
  // For k = 30 the target is 40. Bounds of 0 and 10 are widened to -0.5 and 10.5, and the degree
  // goes from 1024 to 8192 in up to four rounds.
  return count_at_end<T, I>(n, std::min<I>(k + k / 3, n), {1024, 8192}, wanted_end<T>::around(which, least, greatest, 1.1),
                            lower, upper, moments, check);
}

// Takes B twice over: its factor serves the estimate and the moments, B itself the exact count,
// where a multiple of it is subtracted from A.
template <class T, class I>
I count_of_pencil(const char* which, I n, sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, sparse_matrix_handle<I>* b,
                  b_factor_record<T, I> factor, I k, I* count, T* lower, T* upper) {
  using routines = eigen_routines<T, I>;
  if (*which != 'L' && *which != 'S') return -1;
  T least, greatest;
  if (routines::estimate_eig_interval_gv(a, of_a, n, &least, &greatest, factor) != NUQ_SPARSE_SUCCESS) return -1;
  const auto moments = [&](I degree, I* known, T* to, T* even, T* odd, const wanted_end<T>& end) {
    return routines::cheb_pol_gv(random_vectors, n, degree, known, a, factor.rows, of_a, factor.columns, factor.values,
                                 factor.solver, factor.permutation, factor.parameters, to, even, odd, end.center(),
                                 end.half_width());
  };
  const auto check = [&](I target, T from, T to) {
    return routines::sylvestr_check_gv(n, a, b, of_a, target, count, from, to);
  };
  // The target exceeds k by a tenth, 33 for k = 30, and by nothing below k = 10. As check_pencil
  // accepts no fewer than the target, an accepted interval holds at least k eigenvalues, or all n.
  return count_at_end<T, I>(n, std::min<I>(k + k / 10, n), {128, 512}, wanted_end<T>::around(which, least, greatest, 1.05),
                            lower, upper, moments, check);
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(bisection, bisect)
NUQ_EIGEN_EXPORT(sylvestr_check_ev, check_matrix)
NUQ_EIGEN_EXPORT(sylvestr_check_gv, check_pencil)
NUQ_EIGEN_EXPORT(evcount, count_of_matrix)
NUQ_EIGEN_EXPORT(gvcount, count_of_pencil)
