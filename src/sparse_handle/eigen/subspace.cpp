/*
 * Finds the k largest or smallest eigenvalues of a matrix, or of a pencil with a second matrix b,
 * by solving for everything inside an interval and keeping the wanted end. find_by_subspace leads:
 * for a small order it takes the whole number range as the interval, otherwise choose_interval
 * estimates one, and solve_interval runs the FEAST routines on it. Where no interval can be had,
 * or a small pencil comes out too inaccurate, find_one_by_one solves the same request with
 * krylovshur.
 */
#include "sparse_handle/eigen/subspace.hpp"

#include "platform/core/eigen/routines.hpp"
#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {
namespace {

// One-based rows with the core layer's integers.
template <class T, class I>
struct long_rows {
  // Borrowed, while the indices are converted copies: the array behind it must outlive this
  // record.
  const T* values = nullptr;
  work_array<index_t> rows, columns;

  bool take(I n, const T* from_values, const I* from_rows, const I* from_columns) {
    // The difference counts the entries whatever the base: for two rows, starts of 1, 3 and 6 give
    // 5.
    const I entries = from_rows[n] - from_rows[0];
    values = from_values;
    rows = make_work<index_t>(n + 1);
    columns = make_work<index_t>(entries);
    if (!rows || !columns) return false;
    eigen_routines<T, I>::convert_to_long(n + 1, from_rows, rows.get());
    eigen_routines<T, I>::convert_to_long(entries, from_columns, columns.get());
    return true;
  }
};

constexpr int no_eigenvalues = 1415;

template <class T, class I>
struct counted_interval {
  T lower, upper;
  I count = 0;
};

// The first one may hold a few less than it should.
template <class T, class I>
bool choose_interval(const subspace_request<T, I>& r, counted_interval<T, I>& chosen) {
  using routines = eigen_routines<T, I>;
  auto& [lower, upper, count] = chosen;
  // Asks for more until the interval holds k: from 10 it goes on to 13, 17 and 22. The added 1
  // keeps small numbers growing, as 1 / 4 is 0. Once the whole order has been asked for, the last
  // interval is accepted even if it holds fewer than k, or none.
  for (I wanted = r.k; count < r.k; wanted += wanted / 4 + 1) {
    const I error = r.b ? routines::gvcount(r.which, r.n, r.a, r.of_a, r.b, r.factor, wanted, &count, &lower, &upper)
                        : routines::evcount(r.which, r.n, r.a, r.of_a, wanted, &count, &lower, &upper);
    if (error != 0) return false;
    if (wanted >= r.n) break;
  }
  return true;
}

template <class T, class I>
int solve_interval(const subspace_request<T, I>& r, const counted_interval<T, I>& chosen) {
  // `a.values` points into this triangle, so it has to live until the solver is done.
  triangle_rows<T, I> triangle;
  if (const int status = triangle.take(r.a, r.of_a)) return status;
  long_rows<T, I> a, b;
  if (!a.take(r.n, triangle.values.get(), triangle.rows.get(), triangle.columns.get())) return NUQ_SPARSE_NO_MEMORY;
  if (r.b && !b.take(r.n, r.factor.values, r.factor.rows, r.factor.columns)) return NUQ_SPARSE_NO_MEMORY;

  index_t words[core::feast_words];
  // This fills in the defaults, so the settings below have to follow it.
  nuq_feast_feastinit(words);
  if (!r.b) words[1] = 16;
  words[2] = words[6] = accuracy_of<T>(r.parameters);
  words[3] = r.parameters[NUQ_SPARSE_EIG_LIMIT];

  const index_t n = r.n, count = chosen.count;
  eigenpair_arrays<T> results;
  index_t m = 0, loops = 0, info = 0;
  T accuracy;
  // The count may be low, so there is room to spare: for 40 eigenvalues 50 columns, or 60 with a
  // second matrix. If that isn't enough the room doubles, up to n, where a larger one can't help.
  for (index_t m0 = std::min(count + count / (r.b ? 2 : 4), n);; m0 = std::min(2 * m0, n)) {
    if (!results.make_room(m0, n)) return NUQ_SPARSE_NO_MEMORY;
    const auto solve = [&](const auto& routine, auto... second) {
      routine("U", &n, a.values, a.rows.get(), a.columns.get(), second..., words, &accuracy, &loops, &chosen.lower,
              &chosen.upper, &m0, results.values.get(), results.vectors.get(), &m, results.residuals.get(), &info);
    };
    r.b ? solve(core::scsrgv, b.values, b.rows.get(), b.columns.get()) : solve(core::scsrev);
    if (info != core::not_enough_room || m0 >= n) break;
  }
  // Up to here nothing has been written to the caller's arrays. After a success `found` may be
  // less than k.
  if (info != 0) return NUQ_SPARSE_INTERNAL;
  *r.found = static_cast<I>(results.take_end(r.which, m, r.k, n, r.values, r.vectors, r.residuals));
  return NUQ_SPARSE_SUCCESS;
}

// That needs no interval.
template <class T, class I>
int find_one_by_one(const subspace_request<T, I>& r) {
  I parameters[NUQ_SPARSE_EIG_PARAMETERS];
  std::copy_n(r.parameters, NUQ_SPARSE_EIG_PARAMETERS, parameters);
  // The limit may be the default that find_by_subspace put in for the other method, so it isn't
  // carried over. The copy keeps these changes from the caller.
  parameters[NUQ_SPARSE_EIG_SPACE] = parameters[NUQ_SPARSE_EIG_LIMIT] = 0;
  parameters[NUQ_SPARSE_EIG_VECTORS] = r.vectors != nullptr;
  return eigen_routines<T, I>::krylovshur(r.which, r.which, r.n, r.n, r.a, r.b ? r.b : r.a, r.of_a, r.of_a, r.factor, r.k,
                                          r.found, r.values, r.vectors, r.residuals, parameters, r.b != nullptr, 0);
}

}  // namespace

template <class T, class I>
int find_by_subspace(subspace_request<T, I> r) {
  // The request is a copy, but its parameters are still the caller's, who sees this default.
  if (r.parameters[NUQ_SPARSE_EIG_LIMIT] == 0) r.parameters[NUQ_SPARSE_EIG_LIMIT] = subspace_limit;
  if (r.n <= core::dense_order) {
    // All n eigenvalues lie in this range, so the count is exact and one round of solve_interval
    // has enough room. The lower end is `lowest`, as `min` would be the smallest positive number.
    const int status = solve_interval<T, I>(r, {std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max(), r.n});
    if (status != NUQ_SPARSE_SUCCESS || !r.b) return status;
    // A dense pencil is solved with the factor of B: there small eigenvalues drown beside those of tiny masses.
    const bool has_drowned = r.residuals[r.k - 1] > std::sqrt(std::numeric_limits<T>::epsilon());
    // The bound is about 1.5e-8 for double and 3.5e-4 for float. The second solve writes over the
    // results of the first.
    return has_drowned ? find_one_by_one(r) : status;
  }
  // Products with several vectors need rows of entries.
  handles::own<I> rows_of_a, rows_of_b;
  if (const int status = handles::use_rows(r.a, rows_of_a)) return status;
  if (const int status = r.b ? handles::use_rows(r.b, rows_of_b) : 0) return status;
  if (const int status = eigen_routines<T, I>::optimize_subiter(r.a, r.of_a, 0)) return status;

  counted_interval<T, I> interval;
  if (!choose_interval(r, interval)) return find_one_by_one(r);  // there is none for a multiple of the identity
  // A count below k is good enough to go on with; only an empty interval is a failure.
  if (interval.count > 0) return solve_interval(r, interval);
  nuq_serv_print(0, no_eigenvalues, 0);
  return NUQ_SPARSE_INTERNAL;
}

// The template's body is in this file alone, so other files can link only to the types listed
// here.
#define NUQ_INSTANTIATE(p, T, w, I) template int find_by_subspace(subspace_request<T, I>);
NUQ_EIGEN_EACH_TYPE(NUQ_INSTANTIATE)
#undef NUQ_INSTANTIATE

}  // namespace nuq
