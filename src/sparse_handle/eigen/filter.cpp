// The eigenvalues of an operator between two numbers, by subspace iteration. The core layer iterates; what it asks for is done
// here: products, and a polynomial of the operator that is near 1 between the numbers and near 0 elsewhere.

#include <numbers>

#include "platform/core/eigen/routines.hpp"
#include "sparse_handle/eigen/operators.hpp"
#include "sparse_handle/eigen/settings.hpp"

namespace nuq {
namespace {

constexpr int no_angle = -6;

// The Chebyshev series of the function that is 1 between `from` and `to`. It lives on an interval that begins where the
// spectrum does and is twice as wide.
template <class T>
class band_filter {
 public:
  // The spectrum falls on the left half of the interval. For lower = 0 and upper = 10, half_width_
  // is 10.01 and center_ is 10.005, so the interval runs from -0.005 to 20.015 and 10 maps to
  // about -0.0005. The factor 1.001 keeps the lower end inside, where acos is defined.
  band_filter(index_t degree, T lower, T upper) : degree_(degree) {
    const T middle = (lower + upper) / 2;
    half_width_ = static_cast<T>(static_cast<double>(upper - lower) * 1.001);
    center_ = middle + half_width_ / 2;
  }

  // 0, or why it can't.
  int set_band(T from, T to) {
    coefficients_ = make_work<T>(degree_);
    if (!coefficients_) return -1;
    const double first = angle_of(from), last = angle_of(to);
    // acos gives NaN outside -1 to 1, so a limit beyond the interval ends here, before any
    // coefficient is computed.
    if (std::isnan(first) || std::isnan(last)) return no_angle;
    // The cosine falls as the angle grows, so first > last when from < to. A band as wide as the
    // interval has the angles pi and 0, which makes this coefficient 1 and the others 0 up to
    // rounding.
    coefficients_[0] = static_cast<T>((first - last) / std::numbers::pi);
    for (index_t j = 1; j < degree_; ++j) {
      const double k = static_cast<double>(j);
      coefficients_[j] = static_cast<T>((std::sin(k * first) - std::sin(k * last)) * 2 / (k * std::numbers::pi));
    }
    return 0;
  }

  // Runs on one number the recurrence that apply runs on vectors, T(j) = 2x T(j-1) - T(j-2); x =
  // 0.5 gives 1, 0.5, -0.5. Both read coefficients_[1] untested, so degree_ must be at least 2.
  T value_at(T eigenvalue) const {
    const T x = (eigenvalue - center_) / half_width_;
    T older{1}, newer = x, sum = coefficients_[0] + coefficients_[1] * x;
    for (index_t j = 2; j < degree_; ++j) {
      older = std::exchange(newer, 2 * x * newer - older);
      sum += coefficients_[j] * newer;
    }
    return sum;
  }

  // target := p(M) source, for a block of vectors. Polynomials of even and of odd degree take turns in two blocks.
  int apply(linear_operator<T>& m, index_t vectors, const T* source, T* target) const {
    const index_t elements = m.size * vectors;
    const auto even = make_work<T>(elements), odd = make_work<T>(elements), product = make_work<T>(elements);
    if (!even || !odd || !product || !m.make_room(vectors)) return -1;
    const T center = center_, scale = 1 / half_width_;
    if (m.apply(vectors, source, product.get()) != NUQ_SPARSE_SUCCESS) return -1;
    each_element<T>(elements, 5, [&, w = product.get(), t0 = even.get(), t1 = odd.get()](index_t i) {
      t0[i] = source[i];
      t1[i] = (w[i] - source[i] * center) * scale;
      target[i] = coefficients_[0] * t0[i] + coefficients_[1] * t1[i];
    });
    for (index_t j = 2; j < degree_; ++j) {
      // The polynomial of degree j replaces that of degree j - 2 in its block, so nothing is
      // copied: for j = 2 the even block turns from T(0) into T(2), while the odd one holds T(1).
      T *const older = j % 2 == 0 ? even.get() : odd.get(), *const newer = j % 2 == 0 ? odd.get() : even.get();
      if (m.apply(vectors, newer, product.get()) != NUQ_SPARSE_SUCCESS) return -1;
      each_element<T>(elements, 5, [=, w = product.get(), factor = coefficients_[j]](index_t i) {
        older[i] = (w[i] - newer[i] * center) * (2 * scale) - older[i];
        target[i] += factor * older[i];
      });
    }
    return 0;
  }

 private:
  double angle_of(T x) const { return std::acos(static_cast<double>((x - center_) / half_width_)); }

  index_t degree_;
  T center_, half_width_;
  // Empty until set_band has run, so value_at and apply must come after it.
  work_array<T> coefficients_;
};

template <class T>
struct found_eigenpairs {
  T *values, *vectors, *residuals;
  index_t count;
};

// Calls the core routine in a loop. Each call returns a request, which the switch carries out on
// the shared arrays before calling again, until the request is `finished` or something fails.
template <class T>
index_t iterate(linear_operator<T>& m, T size_of_m, index_t m0, band_filter<T>& filter, index_t* parameters, T from, T to,
                found_eigenpairs<T>& found) {
  const index_t n = m.size, elements = n * m0;
  const auto points = make_work<T>(m0), work = make_work<T>(elements), second_work = make_work<T>(2 * elements);
  const auto projected = make_work<T>(m0 * m0), second_projected = make_work<T>(m0 * m0);
  found.count = m0;
  if (!points || !work || !second_work || !projected || !second_projected || !m.make_room(m0)) return -1;
  std::fill_n(found.vectors, elements, T{});
  if (const int failure = filter.set_band(from, to)) return failure;

  enum : index_t {
    begin = -1,
    finished = 0,
    multiply_vectors = 30,
    copy_vectors = 40,
    apply_filter = -100,
    tell_filter = -101
  };
  // The core routine gets these by address on every call, so they must outlive a single pass of
  // the loop.
  index_t request = begin, size = m0, loops = 0, info = 0;
  T accuracy{};
  while (true) {
    core::srci_pfilter(&request, &n, &size_of_m, work.get(), second_work.get(), projected.get(), second_projected.get(),
                       parameters, &accuracy, &loops, &from, &to, &size, found.values, found.vectors, &found.count,
                       found.residuals, &info, points.get());
    // The first column is counted from 1: with n = 100 and parameters[23] = 3 the block starts at
    // element 200.
    const index_t start = (parameters[23] - 1) * n, vectors = parameters[24];
    int failure = 0;
    switch (request) {
      case multiply_vectors: failure = m.apply(vectors, found.vectors + start, work.get() + start) ? -1 : 0; break;
      case copy_vectors: std::copy_n(found.vectors + start, vectors * n, work.get() + start); break;
      case apply_filter: failure = filter.apply(m, vectors, work.get(), found.vectors); break;
      case tell_filter:
        for (index_t i = 0; i < size; ++i) points[i] = filter.value_at(found.values[i]);
        break;
      case -2:
      case 10:
      case 11: break;
      case finished:
        // At the end work holds the vectors by rows of m0 numbers, and they are turned into
        // columns: with m0 = 3, entry 2 of vector 1 comes from work[7]. A negative info skips
        // this.
        for (index_t j = 0; info >= 0 && j < m0; ++j)
          for (index_t i = 0; i < n; ++i) found.vectors[j * n + i] = work[i * m0 + j];
        return info;
      default: return 1;
    }
    if (failure != 0) return failure;
  }
}

template <class T, class I>
I find_in_band(const char* side, I rows, I columns, I k, sparse_matrix_handle<I>* a, T* values, sparse_matrix_descriptor of_a,
               T* vectors, T* residuals, I* found, I, I of_gram_matrix, const I* parameters, T from, T to, T lower, T upper) {
  const index_t degree = or_default(parameters[NUQ_SPARSE_EIG_DEGREE], 1024);
  if (degree < 2) return -1;
  const gram form = of_gram_matrix != 1 ? gram::none : *side == 'R' ? gram::of_columns : gram::of_rows;
  matrix_operator<T, I> m(a, of_a, form, rows, columns);
  const index_t digits = accuracy_of<T>(parameters);
  // iterate reads entries 23 and 24 of this array after each core call; they start at 0 here and
  // are the core's to fill in.
  index_t words[core::feast_words] = {};
  words[1] = 8;
  words[2] = words[6] = digits;
  words[3] = or_default(parameters[NUQ_SPARSE_EIG_LIMIT], subspace_limit);
  words[10] = words[29] = 1;
  words[30] = parameters[NUQ_SPARSE_EIG_ABSOLUTE];
  band_filter<T> filter(degree, lower, upper);
  found_eigenpairs<T> results{values, vectors, residuals, 0};
  // The subspace is half as large again as k, up to the operator's size: k = 5 gives 7. `vectors`
  // needs room for that many columns, not just k.
  const index_t info = iterate<T>(m, std::max(std::abs(lower), std::abs(upper)), std::min<index_t>(k + k / 2, m.size), filter,
                                  words, from, to, results);
  *found = static_cast<I>(results.count);
  return static_cast<I>(info);
}

}  // namespace
}  // namespace nuq

NUQ_EIGEN_EXPORT(feast_polynomial, find_in_band)
